#include "messenger/page/BurnRedaction.h"

#include "messenger/common/Json.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/ChatJson.h"

namespace {

constexpr char kPlaceholder[] = "🔥 자동 삭제 메시지 — 앱을 업데이트하면 볼 수 있어요";
constexpr const char* kTellingMembers[] = {"htmlContents", "burn",    "thumbUrl", "imageUrl",
                                           "media",        "preview", "og"};

bool IsBurnMessage(const Json::Value& chat) {
    return IsBurnChat(ChatTypeFromJson(chat)) || JsonGetMember(chat, "burn").isObject() ||
           JsonGetBool(chat, "redacted");
}

void RedactChat(Json::Value& chat) {
    chat["contents"] = kPlaceholder;
    chat["redacted"] = true;
    if (chat.isMember("additional")) {
        chat["additional"] = chat["additional"].isString() ? Json::Value("") : Json::objectValue;
    }
    for (const char* member : kTellingMembers) chat.removeMember(member);
}

// What a thread says of the chat that it is about.
void RedactThread(Json::Value& thread) {
    for (const char* member : {"chatContents", "chatPreview", "additional"}) {
        if (thread.isMember(member)) thread[member] = "";
    }
}

// A disappearing image or file has its own bit beside that of disappearing, so any number may be one.
bool HasBurnChatType(QStringView json) {
    constexpr QStringView kKey = u"\"chatType\"";
    for (qsizetype at = json.indexOf(kKey); at >= 0; at = json.indexOf(kKey, at)) {
        at += kKey.size();
        QStringView value = json.sliced(at);
        while (value.startsWith(u':') || value.startsWith(u' ') || value.startsWith(u'"'))
            value = value.sliced(1);
        if (value.startsWith(u"BURN")) return true;
        uint32_t type = 0;  // its higher digits may get lost, the bit doesn't
        for (const QChar digit : value) {
            if (digit < u'0' || digit > u'9') break;
            type = type * 10 + (digit.unicode() - u'0');
        }
        if (type & kChatBurn) return true;
    }
    return false;
}

}  // namespace

bool MayContainBurnContent(QStringView json) {
    return json.contains(u"\"burn\"") || json.contains(u"\"redacted\"") || HasBurnChatType(json);
}

bool RedactBurnContents(Json::Value& value) {
    if (!value.isArray() && !value.isObject()) return false;
    const bool isBurnMessage = value.isObject() && IsBurnMessage(value);
    const bool isThread = isBurnMessage && (value.isMember("chatContents") || value.isMember("chatPreview"));
    if (isThread) RedactThread(value);
    const bool isChat =
        isBurnMessage && value.isMember("contents") && JsonGetInt(value, "state") != kChatDeleted;
    if (isChat) RedactChat(value);
    bool isRedacted = isThread || isChat;
    for (Json::Value& member : value) isRedacted |= RedactBurnContents(member);
    return isRedacted;
}

QString RedactBurnText(const QString& json) {
    if (!MayContainBurnContent(json)) return json;
    Json::Value value = ParseJsonText(json);
    return RedactBurnContents(value) ? JsonToCString(value) : json;
}

QString RedactBurnForWindow(WindowId window, const QString& json) {
    return WindowCapsRegistry::Instance().HasBurnSupport(window) ? json : RedactBurnText(json);
}
