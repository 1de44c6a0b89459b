#include "remote/app/HostScreen.h"

#include <QVBoxLayout>

#include "remote/app/Widgets.h"

namespace rc {

HostScreen::HostScreen(RemoteCore&, Actions, std::optional<QString>) {
    auto* rows = new QVBoxLayout(this);
    rows->addWidget(MakeCentredText("QZ Remote", "title"));
}

}  // namespace rc
