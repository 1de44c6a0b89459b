#include "messenger/windows/ExternalBrowser.h"

#include <QStandardPaths>
#include <QUrl>
#include <algorithm>
#include <map>

#include "platform/DetachedProgram.h"
#include "platform/Folders.h"

namespace {

QString FindFirstProgram(const QStringList& names) {
    for (const QString& name : names) {
        const QString path = QStandardPaths::findExecutable(name);
        if (!path.isEmpty()) return path;
    }
    return {};
}

}  // namespace

bool IsSafeHttpUrl(const QString& url) {
    const bool isWeb =
        url.startsWith("http://", Qt::CaseInsensitive) || url.startsWith("https://", Qt::CaseInsensitive);
    return isWeb && std::none_of(url.begin(), url.end(),
                                 [](QChar c) { return c <= QChar(' ') || c == '"' || c == QChar(0x7F); });
}

BrowserResult OpenInExternalBrowser(const QString& url, const QString& browser) {
    static const std::map<QString, QStringList> programs = {
        {"edge", {"microsoft-edge", "microsoft-edge-stable"}},
        {"chrome", {"google-chrome", "google-chrome-stable", "chromium"}},
    };
    if (url.isEmpty()) return BrowserResult::NoAddress;
    if (!IsSafeHttpUrl(url)) return BrowserResult::NoWebAddress;
    const QString name = browser.trimmed().toLower();
    const auto started = [](bool isStarted) {
        return isStarted ? BrowserResult::Success : BrowserResult::NotStarted;
    };
    if (name.isEmpty() || name == "default") return started(OpenAddress(QUrl(url)));
    const auto known = programs.find(name);
    if (known == programs.end()) return BrowserResult::UnknownBrowser;
    const QString program = FindFirstProgram(known->second);
    if (program.isEmpty()) return BrowserResult::NotInstalled;
    return started(StartDetached(program, {url}, GetUserProfileDir()));
}
