#include "remote/app/OwnDeviceScreen.h"

#include <QVBoxLayout>

#include "remote/app/Widgets.h"

namespace rc {

OwnDeviceScreen::OwnDeviceScreen(RemoteCore&, IOwnDeviceController&, std::function<void()>) {
    constexpr int kMaxWidth = 460;
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(MakeCentredPage({MakeText("내 기기 대기", "title")}, kMaxWidth));
}

}  // namespace rc
