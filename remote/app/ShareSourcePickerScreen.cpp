#include "remote/app/ShareSourcePickerScreen.h"

#include <QVBoxLayout>

#include "remote/app/Widgets.h"

namespace rc {

ShareSourcePickerScreen::ShareSourcePickerScreen(RemoteCore&, ShareSourceChannel&, Round, Actions) {
    auto* rows = new QVBoxLayout(this);
    rows->addWidget(MakeCentredText("공유할 대상 선택", "title"));
}

}  // namespace rc
