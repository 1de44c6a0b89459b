#include "remote/app/ViewerScreen.h"

#include <QVBoxLayout>

#include "remote/app/Widgets.h"

namespace rc {

ViewerScreen::ViewerScreen(SchemeChannel&, int64_t, RemoteServer, Actions) {
    auto* rows = new QVBoxLayout(this);
    rows->addWidget(MakeCentredText("뷰어 로드 중…", "title"));
}

}  // namespace rc
