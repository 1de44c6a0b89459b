#include "remote/app/PrivacyButtons.h"

#include "remote/app/Widgets.h"

namespace rc {

QWidget* MakePrivacyButtons(RemoteCore& core, const std::vector<PrivacyPane>& missing) {
    auto* all = new QWidget;
    auto* row = new QHBoxLayout(all);
    row->setContentsMargins(0, 4, 0, 0);
    for (const PrivacyPane pane : missing) {
        row->addWidget(MakeButton(GetDisplayName(pane) + " 설정", "main",
                                  [&core, pane] { core.OpenPrivacySettings(pane); }));
    }
    row->addStretch();
    return all;
}

}  // namespace rc
