// Who is in a room, and which part of its history the own user's membership leaves in the file.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/GoneChats.h"
#include "messenger/store/StoreJson.h"

namespace {

// What stays of a room's "additional" when its history goes: no server has the pins that the user has set for
// himself. He may have set one since he joined, and the next synchronisation tells of the join once more,
// perhaps with a later time.
std::optional<std::string> SelectPinsOfStoredChats(CChatDB& store, std::string_view channelCode) {
    const Json::Value additional = store.GetChannelAdditional(channelCode);
    Json::Value kept;
    for (const Json::Value& pin : JsonGetMember(additional, "localPins")) {
        if (store.GetChatType(channelCode, ChatCodeOfPin(pin))) kept["localPins"].append(pin);
    }
    return kept.isNull() ? std::nullopt : std::optional(JsonToCompactText(kept));
}

// Whether the user has left since `stored`, known here or not, and come back. RejoinRoom() stores a moment
// less than the time at which he joined.
bool IsLaterMembership(const MemberRow& row, const MemberRow& stored) {
    if (!stored.IsActive()) return row.registDate > stored.unregistDate;
    return stored.registDate > 0 && row.registDate > stored.registDate + 1;
}

}  // namespace

void CChatDB::AddMember(std::string_view channelCode, std::string_view userId, int64_t registDate) {
    UpsertMemberRow(channelCode, userId, {registDate, 0});
}

void CChatDB::AddMemberIfAbsent(std::string_view channelCode, std::string_view userId, int64_t registDate) {
    if (channelCode.empty() || userId.empty()) return;
    Write(
        "INSERT OR IGNORE INTO channelMembers (channelCode, userId, registDate, unregistDate) "
        "VALUES (?,?,?,0)",
        channelCode, userId, registDate);
}

void CChatDB::SetMemberLeft(std::string_view channelCode, std::string_view userId) {
    Write(
        "INSERT INTO channelMembers (channelCode, userId, unregistDate) VALUES (?,?,?) "
        "ON CONFLICT (channelCode, userId) DO UPDATE SET unregistDate=excluded.unregistDate",
        channelCode, userId, ServerNowMs());
}

void CChatDB::UpsertMember(std::string_view channelCode, std::string_view userId, int64_t leaveDate) {
    if (channelCode.empty() || userId.empty() || IsOutdated(channelCode, userId, leaveDate)) return;
    const int64_t left = leaveDate > 0 ? leaveDate : ServerNowMs();
    SetMemberWindow(channelCode, userId, {left, left});
    ResetRoomHistory(channelCode, left + 1);
    SetPinnedDate(channelCode, 0);
    NoteLeftRoom(*this, channelCode);
}

bool CChatDB::RejoinRoom(std::string_view channelCode, std::string_view userId, int64_t joinDate) {
    if (channelCode.empty() || userId.empty() || IsOutdated(channelCode, userId, joinDate - 1)) return false;
    // The message that tells of the join may bear its very time.
    const int64_t joined = (joinDate > 0 ? joinDate : ServerNowMs()) - 1;
    ResetRoomHistory(channelCode, joined);
    SetMemberWindow(channelCode, userId, {joined, 0});
    return true;
}

bool CChatDB::IsOutdated(std::string_view channelCode, std::string_view userId, int64_t date) {
    const std::optional<MembershipWindow> window = GetMemberWindow(channelCode, userId);
    if (date <= 0 || !window || !window->member) return false;
    if (window->member->IsActive()) return date <= window->member->registDate;
    return date < window->member->unregistDate && !IsDirectRoom(channelCode);
}

void CChatDB::SetMemberWindow(std::string_view channelCode, std::string_view userId,
                              const MemberRow& window) {
    Write(
        "INSERT INTO channelMembers (channelCode, userId, registDate, unregistDate) VALUES (?,?,?,?) "
        "ON CONFLICT (channelCode, userId) DO UPDATE SET "
        "registDate=excluded.registDate, unregistDate=excluded.unregistDate",
        channelCode, userId, window.registDate, window.unregistDate);
}

bool CChatDB::UpsertMemberRow(std::string_view channelCode, std::string_view userId, const MemberRow& row) {
    return Write(
               "INSERT INTO channelMembers (channelCode, userId, registDate, unregistDate) VALUES (?,?,?,?) "
               "ON CONFLICT (channelCode, userId) DO UPDATE SET "
               "registDate=COALESCE(NULLIF(excluded.registDate,0), registDate), "
               "unregistDate=excluded.unregistDate",
               channelCode, userId, row.registDate, row.unregistDate) >= 0;
}

bool CChatDB::ApplyOwnMemberRow(std::string_view channelCode, std::string_view userId, MemberRow row) {
    const std::optional<MembershipWindow> window = GetMemberWindow(channelCode, userId);
    if (!window) {
        NoteWriteFailure();
        return false;
    }
    const std::optional<MemberRow>& stored = window->member;
    const bool isDirect = IsDirectRoom(channelCode);
    if (stored && !isDirect && row.IsActive() && IsLaterMembership(row, *stored)) {
        RejoinRoom(channelCode, userId, row.registDate);
        return true;
    }
    if (stored && !stored->IsActive()) {
        const bool isLaterLeave = !row.IsActive() && row.unregistDate > stored->unregistDate;
        if (!isLaterLeave) return false;
    }
    // He may have come back while the page that says so was on its way.
    const bool isOutdated = stored && !row.IsActive() && row.unregistDate < stored->registDate;
    if (isOutdated) return false;
    // What a direct room lost when the user left it doesn't come back.
    if (stored && isDirect) row.registDate = std::max(row.registDate, stored->registDate);
    UpsertMemberRow(channelCode, userId, row);
    if (!row.IsActive()) NoteLeftRoom(*this, channelCode);
    return false;
}

void CChatDB::ResetRoomHistory(std::string_view channelCode, int64_t before) {
    const int deleted = Write("DELETE FROM chats WHERE channelCode=? AND sendDate < ?", channelCode, before);
    if (deleted > 0) RequestCheckpoint();
    Write("DELETE FROM chatEvents WHERE channelCode=? AND sendDate < ?", channelCode, before);
    Write(
        "UPDATE channels SET lastChatDate=0, lastChatContents=NULL, unreadCount=0, additional=? "
        "WHERE channelCode=?",
        SelectPinsOfStoredChats(*this, channelCode), channelCode);
}

bool CChatDB::RejoinDirectRoomIfLeft(std::string_view channelCode, std::string_view userId, int64_t date) {
    if (channelCode.empty() || userId.empty() || !IsDirectRoom(channelCode)) return false;
    const auto window = GetMemberWindow(channelCode, userId);
    if (!window || (window->member && window->member->IsActive())) return false;
    RejoinRoom(channelCode, userId, date);
    return true;
}

bool CChatDB::ReviveDirectRoom(std::string_view channelCode, std::string_view userId, int64_t chatDate) {
    if (channelCode.empty() || userId.empty()) return false;
    const auto window = GetMemberWindow(channelCode, userId);
    if (!window) NoteWriteFailure();  // taken for no member, the chat would be passed over
    const int64_t left = window && window->member ? window->member->unregistDate : 0;
    if (left <= 0 || left >= chatDate || !IsDirectRoom(channelCode)) return false;
    RejoinRoom(channelCode, userId, left + 2);  // everything up to the leave stays deleted
    return true;
}

bool CChatDB::ChannelExists(std::string_view channelCode) {
    return Prepare("SELECT 1 FROM channels WHERE channelCode=?").BindAll(channelCode).NextRow();
}

bool CChatDB::IsDirectRoom(std::string_view channelCode) {
    return Prepare("SELECT 1 FROM channels WHERE channelCode=? AND UPPER(channelType)='DM'")
        .BindAll(channelCode)
        .NextRow();
}

bool CChatDB::HasMemberRow(std::string_view channelCode, std::string_view userId) {
    return Prepare("SELECT 1 FROM channelMembers WHERE channelCode=? AND userId=?")
        .BindAll(channelCode, userId)
        .NextRow();
}

std::optional<MemberRowMap> CChatDB::GetMemberRows(std::string_view channelCode) {
    if (channelCode.empty()) return {};
    SqlStatement query = Prepare(
        "SELECT userId, registDate, unregistDate FROM channelMembers WHERE channelCode=? AND userId<>''");
    query.BindAll(channelCode);
    MemberRowMap members;
    while (query.NextRow()) members[std::string(query.GetText(0))] = {query.GetInt64(1), query.GetInt64(2)};
    return query.IsComplete() ? std::optional(std::move(members)) : std::nullopt;
}

std::map<std::string, int64_t> CChatDB::GetMembershipsOfUser(std::string_view userId) {
    std::map<std::string, int64_t> memberships;
    if (userId.empty()) return memberships;
    SqlStatement query = PrepareQuery("SELECT channelCode, unregistDate FROM channelMembers WHERE userId=?");
    query.BindAll(userId);
    while (query.NextRow()) memberships[std::string(query.GetText(0))] = query.GetInt64(1);
    return query.IsComplete() ? memberships : std::map<std::string, int64_t>();
}
