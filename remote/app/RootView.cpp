#include "remote/app/RootView.h"

#include <QVBoxLayout>

namespace rc {

RootView::RootView(MethodChannels& channels) : channels_(channels), state_(new QLabel) {
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(state_, 0, Qt::AlignTop);
    channels_.scheme.GetAppEnd().Invoke("getInitialLaunch", {},
                                        [this](MethodAnswer answer) { OnLaunch(answer.value); });
}

void RootView::OnLaunch(const rcjson::Value& launch) {
    state_->setText(launch.IsObject() ? "" : "메신저에서 원격제어를 시작해 주세요.");
}

}  // namespace rc
