#include "messenger/mentions/MentionKeys.h"

#include <QByteArray>
#include <string>

#include "messenger/common/Json.h"

namespace {

constexpr size_t kMaxSourceType = 16;
constexpr size_t kMaxId = 200;
constexpr size_t kMaxCursor = 600;

// [eventTime, containerId, sourceId]
Json::Value DecodeCursor(const std::string& text) {
    if (text.size() > kMaxCursor) return {};
    QByteArray base64 = QByteArray::fromStdString(text.substr(0, text.find('=')));
    base64.replace('+', '-').replace('/', '_');
    const auto json = QByteArray::fromBase64Encoding(
        base64, QByteArray::Base64UrlEncoding | QByteArray::AbortOnBase64DecodingErrors);
    return json ? ParseJsonUtf8((*json).toStdString()) : Json::Value();
}

std::optional<MentionCursorKey> MakeCursor(const Json::Value& eventTime, const Json::Value& containerId,
                                           const Json::Value& sourceId) {
    if (!eventTime.isInt64() || !containerId.isString() || !sourceId.isString()) return {};
    return MentionCursorKey{eventTime.asInt64(), containerId.asString(), sourceId.asString()};
}

}  // namespace

std::optional<MentionKey> ParseMentionKey(const Json::Value& value) {
    MentionKey key = {JsonGetShortString(value, "sourceType", kMaxSourceType),
                      JsonGetShortString(value, "containerId", kMaxId),
                      JsonGetShortString(value, "sourceId", kMaxId)};
    if (key.sourceType.empty() || key.containerId.empty() || key.sourceId.empty()) return {};
    return key;
}

Json::Value MentionKeyToJson(const MentionKey& key) {
    Json::Value value;
    value["sourceType"] = key.sourceType;
    value["containerId"] = key.containerId;
    value["sourceId"] = key.sourceId;
    return value;
}

MentionFilter ParseMentionFilter(const Json::Value& value) {
    return {JsonGetString(value, "state") == "unreviewed", JsonGetShortString(value, "channelCode", kMaxId),
            JsonGetShortString(value, "senderId", kMaxId)};
}

std::string EncodeMentionCursor(const MentionCursorKey& cursor) {
    Json::Value place;
    place.append(Json::Int64(cursor.eventTime));
    place.append(cursor.containerId);
    place.append(cursor.sourceId);
    return QByteArray::fromStdString(JsonToUtf8(place))
        .toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals)
        .toStdString();
}

std::optional<MentionCursorKey> ParseMentionCursorKey(const Json::Value& value) {
    if (value.isObject()) {
        return MakeCursor(JsonGetMember(value, "eventTime"), JsonGetMember(value, "containerId"),
                          JsonGetMember(value, "sourceId"));
    }
    const Json::Value place = value.isString() ? DecodeCursor(value.asString()) : Json::Value();
    if (!place.isArray() || place.size() != 3) return {};
    return MakeCursor(place[0], place[1], place[2]);
}
