#include "messenger/store/MessageJson.h"

#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

namespace {

int64_t BitIf(bool applies, MessageStateBit bit) {
    return applies ? int64_t{bit} : 0;
}

}  // namespace

MessageRole MessageRoleOfEventType(std::string_view eventType) {
    if (eventType == "SEND") return MessageRole::Send;
    return eventType == "RECEIVE" ? MessageRole::Receive : MessageRole::None;
}

MessageRole MessageRoleOf(const Json::Value& note) {
    return MessageRoleOfEventType(JsonGetString(note, "eventType"));
}

int64_t MessageStateFromJson(const Json::Value& note, MessageRole role) {
    return JsonNumberMember(note, JsonHasNonNull(note, "messageState") ? "messageState" : "state") |
           BitIf(role == MessageRole::Receive && JsonGetBool(note, "read"), kMessageRead) |
           BitIf(JsonNumberMember(note, "sendDate") > 0, kMessageDated) |
           BitIf(JsonGetBool(note, "retrieved"), kMessageRetrieved) |
           BitIf(MessageScheduleDate(note) > 0, kMessageScheduled) |
           BitIf(JsonGetBool(note, "individual"), kMessageIndividual) |
           BitIf(JsonGetBool(note, "important"), kMessageImportant);
}

int64_t ComputeNewNoteState(const Json::Value& note) {
    const std::string contents = JsonGetString(note, "contents");
    const auto contains = [&](const char* text) { return contents.find(text) != std::string::npos; };
    const auto hasList = [&](const char* member) {
        return !JsonToCompactString(JsonGetMember(note, member)).empty();
    };
    return kMessageNew | BitIf(contains("http://") || contains("https://"), kMessageHasLink) |
           BitIf(hasList("attachs") || hasList("attachInfo"), kMessageHasAttachments);
}

int64_t MessageScheduleDate(const Json::Value& note) {
    return JsonNumberMember(note, JsonHasNonNull(note, "scheduleDate") ? "scheduleDate" : "scheduledDate");
}

std::string JsonToCompactString(const Json::Value& value) {
    if (!value.isString()) {
        const bool isList = value.isArray() || value.isObject();
        return isList && !value.empty() ? JsonToCompactText(value) : "";
    }
    const std::string text = value.asString();
    const size_t first = text.find_first_not_of(" \t\r\n");
    if (first == std::string::npos) return "";
    const std::string trimmed = text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
    return trimmed == "[]" ? "" : trimmed;
}
