#include "remote/runner/RunnerWindow.h"

#include <QVBoxLayout>

#include "remote/app/RootView.h"

namespace rc {

RunnerWindow::RunnerWindow() {
    setWindowTitle("QZ Remote");
    resize(1280, 720);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(new RootView(channels_));
}

RunnerWindow::~RunnerWindow() = default;

}  // namespace rc
