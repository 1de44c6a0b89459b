#include "remote/app/ErrorScaffold.h"

#include <utility>

#include "remote/app/Widgets.h"

namespace rc {

QWidget* MakeErrorScaffold(const ErrorText& text, ErrorActions actions) {
    constexpr int kIconSize = 64;
    constexpr int kMaxWidth = 640;
    constexpr int kBarHeight = 44;
    std::vector<QWidget*> rows = {new IconView(text.icon, kIconSize, Tone::Error),
                                  MakeCentredText(text.title, "title"),
                                  MakeCentredText(text.message, "text")};
    if (!text.detail.isEmpty()) rows.push_back(MakeCentredText(text.detail, "detail"));
    const auto addButton = [&](const char* icon, const char* label, std::function<void()> onClick) {
        if (!onClick) return;
        QPushButton* button = MakeButton(label, "main", std::move(onClick));
        button->setIcon(MakeIcon(icon, Tone::OnAccent));
        rows.push_back(button);
    };
    addButton("refresh", "다시 시도", std::move(actions.onRetry));
    addButton("download", "새 버전 설치", std::move(actions.onInstall));
    addButton("close", "창 닫기", std::move(actions.onClose));

    QFrame* bar = MakeFrame("band", {MakeText("QZ Remote", "state")});
    bar->setFixedHeight(kBarHeight);
    auto* page = new QWidget;
    auto* parts = new QVBoxLayout(page);
    parts->setContentsMargins({});
    parts->addWidget(bar);
    parts->addWidget(MakeCentredPage(rows, kMaxWidth), 1);
    return page;
}

}  // namespace rc
