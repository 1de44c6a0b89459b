#include "remote/app/GuestScreen.h"

#include <QVBoxLayout>

#include "remote/app/Widgets.h"

namespace rc {

GuestScreen::GuestScreen(RemoteCore&, GuestStart) {
    auto* rows = new QVBoxLayout(this);
    rows->addWidget(MakeCentredText("원격지원 연결", "title"));
}

}  // namespace rc
