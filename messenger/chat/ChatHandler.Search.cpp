// Searching a room. Pages may leave each condition out, or give it as null, "" or "null".

#include <QRegularExpression>
#include <optional>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/common/WhiteSpace.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kMessagesOnAPage = 500;
constexpr int64_t kInexactFrom = int64_t(1) << 53;  // where pages can't tell whole numbers apart any more

bool HasEmbeddedNul(const Json::Value& value) {
    return value.isString() && value.asString().find('\0') != std::string::npos;
}

// Empty when it is left out; no value for what isn't a text.
std::optional<QString> GetOptionalTrimmedString(const Json::Value& value) {
    if (value.isNull()) return QString();
    if (!value.isString() || HasEmbeddedNul(value)) return {};
    const QString text = TrimUnicodeSpace(Utf8ToCStringJson(value.asString()));
    return text == "null" ? QString() : text;
}

// "1500", "1.5e3"; no value for a text that isn't exactly a whole number which pages can hold.
std::optional<int64_t> ParseExactNonNegativeInteger(const QString& text) {
    static const QRegularExpression number(R"(^([+-]?)(\d*)\.?(\d*)(?:[eE]([+-]?\d{1,10}))?$)");
    static const QRegularExpression zerosInFront("^0+");
    const QRegularExpressionMatch parts = number.match(text);
    QString digits = parts.captured(2) + parts.captured(3);
    if (digits.isEmpty()) return {};
    if (digits.remove(zerosInFront).isEmpty()) return 0;

    int64_t zerosBehind = parts.captured(4).toLongLong() - parts.captured(3).size();
    for (; digits.endsWith('0'); digits.chop(1)) ++zerosBehind;
    const bool isWhole = zerosBehind >= 0 && parts.captured(1) != "-";
    if (!isWhole || digits.size() + zerosBehind > 16) return {};
    const int64_t value = digits.leftJustified(digits.size() + zerosBehind, '0').toLongLong();
    return value < kInexactFrom ? std::optional(value) : std::nullopt;
}

// -1 when it is left out; no value for what isn't a time.
std::optional<int64_t> JsonToTimestamp(const Json::Value& value) {
    if (value.isNumeric()) {
        const bool isTime = value.isInt64() && value.asInt64() >= 0 && value.asInt64() < kInexactFrom;
        return isTime ? std::optional(value.asInt64()) : std::nullopt;
    }
    const auto text = GetOptionalTrimmedString(value);
    if (!text) return {};
    return text->isEmpty() ? -1 : ParseExactNonNegativeInteger(*text);
}

Json::Value BuildSearchReply(const ChatSearchResult& result) {
    Json::Value reply = SuccessAnswer();
    reply["messages"] = result.messages;
    reply["total"] = result.messages.size();
    reply["hasMore"] = result.hasMore;
    reply["nextCursor"] = result.hasMore ? Json::Value(result.nextCursor) : Json::Value();
    return reply;
}

}  // namespace

void CChatHandler::searchChatMessages(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const auto senderId = GetOptionalTrimmedString(JsonGetMember(request, "senderId"));
    const auto from = JsonToTimestamp(JsonGetMember(request, "from"));
    const auto to = JsonToTimestamp(JsonGetMember(request, "to"));
    const auto beforeChatCode = GetOptionalTrimmedString(JsonGetMember(request, "beforeChatCode"));
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    if (HasEmbeddedNul(request["channelCode"])) return Refuse(context, -1, "invalid channelCode");
    if (!senderId) return Refuse(context, -1, "invalid senderId");
    if (!from) return Refuse(context, -1, "invalid from");
    if (!to) return Refuse(context, -1, "invalid to");
    if (!beforeChatCode) return Refuse(context, -1, "invalid beforeChatCode");

    const Json::Value& keyword = JsonGetMember(request, "keyword");
    const bool canBeFound = keyword.isNull() || (keyword.isString() && !HasEmbeddedNul(keyword));
    if (!canBeFound) return Answer(context, BuildSearchReply({}));
    const QString text = Utf8ToCStringJson(JsonGetString(request, "keyword"));
    const ChatSearchFilter filter{.keyword = TrimUnicodeSpace(CollapseWhitespace(text)).toStdString(),
                                  .senderId = senderId->toStdString(),
                                  .fromDate = *from,
                                  .toDate = *to,
                                  .beforeChatCode = beforeChatCode->toStdString()};
    AskStore<CChatDB>(
        GetSession(),
        [=, userId = GetOwnUserId().toStdString()](CChatDB& store) {
            return store.SearchChatsInRoom(channelCode, filter, userId, kMessagesOnAPage);
        },
        [=, this](const ChatSearchResult& result) {
            result.failed ? Refuse(context, -2, "local chat query failed")
                          : Answer(context, BuildSearchReply(result));
        });
}

void CChatHandler::searchChatListByUser(const JsRequestContext& context, const Json::Value& request) {
    Json::Value body;
    body["userId"] = request.get("userId", "");
    router_->Post(KelCommand::SyncChat, body, InSession([=, this](const CHttpResponse& response) {
                      AnswerPost(context, response, "searchChatListByUser 실패");
                  }));
}
