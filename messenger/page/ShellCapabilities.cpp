#include "messenger/page/ShellCapabilities.h"

#include <QRegularExpression>
#include <QStringList>

#include "messenger/common/Json.h"

namespace {

constexpr char kCapabilities[] =
    "http.request http.auth notify.remote notify.remote.status upload.droppath window.shake "
    "window.pokebanner "
    "window.pokebanner.idlehold upload.chunk org.user.batch tray.menu burn1 message.compose.groups "
    "retention.local retention.local.counts prefs.local chat.collection chat.peek capture.area window.panel "
    "push.all.direct notify.attention chat.search.filter";

// Those that pages mustn't use for now. They stay in the list above.
constexpr char kDisabledCapabilities[] = "";

QStringList SplitNames(const QString& list) {
    static const QRegularExpression separators("[ \t]+");
    return list.split(separators, Qt::SkipEmptyParts);
}

}  // namespace

QString GetShellCapabilities(const QString& extraNames) {
    QStringList names = SplitNames(QString(kCapabilities) + " " + extraNames);
    names.removeIf(IsShellCapabilityDisabled);
    return names.join(' ');
}

QString BuildShellCapabilitiesScript(const QString& extraNames) {
    const QString names = GetShellCapabilities(extraNames);
    const QString resolvesDroppedFiles = HasCapabilityWord(names, "upload.droppath") ? "true" : "false";
    return "window.QZ_SHELL_CAPABILITIES=" + JsStringLiteral(names) +
           ";window.__qzCaps=Object.assign(window.__qzCaps||{},{resolveDroppedFiles:" + resolvesDroppedFiles +
           "});";
}

bool IsShellCapabilityDisabled(const QString& name) {
    return HasCapabilityWord(kDisabledCapabilities, name);
}

bool IsPushAllDirectEnabled() {
    return !IsShellCapabilityDisabled("push.all.direct");
}

bool HasCapabilityWord(const QString& list, const QString& word) {
    return SplitNames(list).contains(word);
}
