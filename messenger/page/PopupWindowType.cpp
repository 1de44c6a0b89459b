#include "messenger/page/PopupWindowType.h"

#include <QRegularExpression>
#include <map>

#include "messenger/common/Log.h"

namespace {

const QString kPanelPrefix = "panel_";

}  // namespace

PopupWindowType ParseWindowType(const QString& name) {
    static const std::map<QString, PopupWindowType> types = {
        {"chat", PopupWindowType::Chat},
        {"channel", PopupWindowType::Chat},
        {"channelroom", PopupWindowType::Chat},
        {"issue", PopupWindowType::Issue},
        {"notify", PopupWindowType::Message},
        {"messageread", PopupWindowType::Message},
        {"messagecompose", PopupWindowType::Message},
        {"setting", PopupWindowType::Setting},
        {"profile", PopupWindowType::Profile},
        {"image", PopupWindowType::Image},
        {"postit", PopupWindowType::Postit},
        {"memolist", PopupWindowType::Other},
        {"collect", PopupWindowType::Collect},
        {"panel", PopupWindowType::Panel},
    };
    const auto type = types.find(name.toLower());
    if (type != types.end()) return type->second;
    DebugLog("[WVLife] ParseWindowType 미매핑 '" + name + "' -> Other");
    return PopupWindowType::Other;
}

WindowPageSpec GetWindowPageSpec(const QString& name) {
    static const WindowPageSpec chat = {"chat.html", "channelCode", {800, 600}};
    static const WindowPageSpec message = {"message.html", "messageCode", {560, 640}};
    static const std::map<QString, WindowPageSpec> specs = {
        {"chat", chat},
        {"channel", chat},
        {"channelroom", chat},
        {"issue", {"issue.html", "issueCode", {720, 800}}},
        {"messageRead", message},
        {"messageCompose", message},
        {"postit", {"memo.html", "id", {230, 239}}},
        {"memoList", {"memoList.html", {}, {360, 560}}},
        {"collect", {"collect.html", {}, {480, 760}}},
        {"panel", {"index.html", {}, {1000, 720}}},
    };
    const auto spec = specs.find(name);
    return spec == specs.end() ? WindowPageSpec() : spec->second;
}

bool IsValidPanelKey(const QString& name) {
    static const QRegularExpression form("^[A-Za-z0-9_-]{1,40}\\z");
    return form.match(name).hasMatch();
}

QString MakePanelWindowName(const QString& name) {
    return kPanelPrefix + name;
}

QString ParsePanelWindowKey(const QString& key) {
    return key.startsWith(kPanelPrefix) ? key.sliced(kPanelPrefix.size()) : QString();
}
