#include "messenger/windows/ExternalBrowser.h"

#include <QStandardPaths>
#include <QUrl>
#include <map>

#include "messenger/windows/PagePolicies.h"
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
