#include "messenger/sync/SyncSeqRecords.h"

#include <algorithm>
#include <limits>

#include "messenger/common/Json.h"

namespace {

const std::string kRoomPrefix = "room/";
constexpr uint64_t kMaxSeq = std::numeric_limits<int64_t>::max() - 1;

template <typename List>
void Append(List& list, const List& more) {
    list.insert(list.end(), more.begin(), more.end());
}

std::optional<SyncSeqEnvelope> ParseEnvelope(const Json::Value& entry) {
    const auto from = JsonToSeq(JsonGetMember(entry, "from"));
    const auto to = JsonToSeq(JsonGetMember(entry, "to"));
    if (!from || !to || *to < *from) return {};
    SyncSeqEnvelope envelope{JsonGetString(entry, "d"), JsonGetString(entry, "s"), JsonGetString(entry, "g"),
                             *from, *to};
    if (envelope.domain.empty() || envelope.gen.empty()) return {};
    if (envelope.domain == "room" && envelope.room.empty()) return {};
    return envelope;
}

}  // namespace

std::string MakeStreamKey(const std::string& domain, const std::string& room) {
    return domain == "room" ? kRoomPrefix + room : domain;
}

std::string StreamDomain(const std::string& stream) {
    return stream.substr(0, stream.find('/'));
}

std::string StreamRoomCode(const std::string& stream) {
    const size_t slash = stream.find('/');
    return slash == std::string::npos ? std::string() : stream.substr(slash + 1);
}

QString StreamLogName(const std::string& stream) {
    return QString::fromStdString(stream.starts_with(kRoomPrefix) ? stream.substr(0, 13) : stream);
}

QString ShortGen(const std::string& gen) {
    return QString::fromStdString(gen.substr(0, 8));
}

std::vector<SyncSeqEnvelope> ParseSyncSeqEnvelopes(const Json::Value& list) {
    std::vector<SyncSeqEnvelope> envelopes;
    if (!list.isArray()) return envelopes;
    for (const Json::Value& entry : list) {
        if (auto envelope = ParseEnvelope(entry)) envelopes.push_back(std::move(*envelope));
    }
    return envelopes;
}

std::string EnvelopeStreamKey(const SyncSeqEnvelope& envelope) {
    return MakeStreamKey(envelope.domain, envelope.room);
}

EnvelopeVerdict JudgeEnvelope(const std::optional<SyncStreamRow>& cursor, const SyncSeqEnvelope& envelope) {
    if (!cursor || cursor->gen != envelope.gen) return EnvelopeVerdict::Undecidable;
    if (cursor->seq >= envelope.to) return EnvelopeVerdict::Covered;
    if (cursor->state != "LIVE" || envelope.from <= cursor->seq) return EnvelopeVerdict::Undecidable;
    return envelope.from == cursor->seq + 1 ? EnvelopeVerdict::Next : EnvelopeVerdict::Gap;
}

bool SyncSeqAfter::IsEmpty() const {
    return !roomsChanged && !chatsChanged && deletedNoteContents.empty() && roomListTouchedRooms.empty() &&
           affectedRooms.empty() && roomsWithChatChanges.empty() && destroyedRooms.empty() &&
           revivedDirectRooms.empty() && roomsToRestore.empty() && deletedChatCodes.empty();
}

void MergeRoomListChanges(const RoomChangeSet& changes, SyncSeqAfter& after) {
    Append(after.roomListTouchedRooms, changes.affectedRooms);
    MergeRoomChanges(changes, {}, after);
}

void MergeRoomChanges(const RoomChangeSet& changes, const std::string& room, SyncSeqAfter& after) {
    after.roomsChanged |= changes.roomsChanged;
    after.chatsChanged |= changes.chatsChanged;
    Append(after.affectedRooms, changes.affectedRooms);
    Append(after.affectedRooms, changes.leftRooms);
    if (changes.chatsChanged && !room.empty()) after.roomsWithChatChanges.push_back(room);
    Append(after.destroyedRooms, changes.destroyedRooms);
    Append(after.revivedDirectRooms, changes.revivedDirectRooms);
    Append(after.roomsToRestore, changes.roomsToRestore);
    Append(after.deletedChatCodes, changes.deletedChatCodes);
}

std::optional<int64_t> JsonToSeq(const Json::Value& value) {
    uint64_t number = 0;
    if (value.type() == Json::intValue && value.asInt64() >= 0) {
        number = value.asUInt64();
    } else if (value.type() == Json::uintValue) {
        number = value.asUInt64();
    } else if (value.isString()) {
        const std::string digits = value.asString();
        if (digits.empty() || digits.size() > 19 ||
            !std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; })) {
            return {};
        }
        number = std::stoull(digits);
    } else {
        return {};
    }
    return number <= kMaxSeq ? std::optional(static_cast<int64_t>(number)) : std::nullopt;
}

bool JsonSeqOutOfRange(const Json::Value& object, const char* member) {
    const Json::Value& value = JsonGetMember(object, member);
    return !value.isNull() && !JsonToSeq(value);
}

bool AnyItemSeqOutOfRange(const Json::Value& items) {
    return std::any_of(items.begin(), items.end(), [](const Json::Value& item) {
        return JsonSeqOutOfRange(item, "seq") || JsonSeqOutOfRange(item, "iv");
    });
}

int JsonErrorCode(const Json::Value& reply) {
    const Json::Value& code = JsonGetMember(reply, "errorCode");
    return code.type() != Json::realValue && code.isInt() ? code.asInt() : -1;
}

const Json::Value* JsonGetObjectArray(const Json::Value& object, const char* member) {
    const Json::Value& array = JsonGetMember(object, member);
    if (!array.isArray()) return nullptr;
    const bool onlyObjects = std::all_of(array.begin(), array.end(),
                                         [](const Json::Value& element) { return element.isObject(); });
    return onlyObjects ? &array : nullptr;
}

int64_t JsonItemVersion(const Json::Value& item) {
    if (const auto version = JsonToSeq(JsonGetMember(item, "iv"))) return *version;
    return JsonToSeq(JsonGetMember(item, "seq")).value_or(0);
}

bool IsGoneItem(const Json::Value& item) {
    return JsonGetMember(item, "gone") == Json::Value(true);
}

bool IsChannelKindItem(const Json::Value& item) {
    return JsonGetString(item, "kind") == "channel";
}
