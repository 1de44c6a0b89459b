// A whole page that says why there is nothing to see, and what can be done about it. UI thread.
#pragma once

#include <QWidget>
#include <functional>

namespace rc {

struct ErrorText {
    const char* icon;
    QString title;
    QString message;
    QString detail{};  // for whoever is asked for help; may be empty
};

// Without a callback, its button isn't there.
struct ErrorActions {
    std::function<void()> onRetry{};
    std::function<void()> onInstall{};  // a newer version of this program
    std::function<void()> onClose{};
};

QWidget* MakeErrorScaffold(const ErrorText& text, ErrorActions actions = {});

}  // namespace rc
