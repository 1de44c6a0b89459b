// What pages change in the buddy list. The server is asked first. What it accepts is stored here too, before
// the page is answered: it reads the list anew then.

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr char kTopLevel[] = "0";

std::string GetText(const Json::Value& request, const char* member) {
    return JsonScalarToString(JsonGetMember(request, member));
}

// As the page wrote it, which may be a number.
Json::Value CopyMember(const Json::Value& request, const char* member, const char* fallback = "") {
    const Json::Value& value = JsonGetMember(request, member);
    return value.isNull() ? Json::Value(fallback) : value;
}

// Where the page says that the group is, or else where it is stored.
std::string GetGroupParent(const Json::Value& request) {
    std::string parent = GetText(request, "buddyParent");
    OrgDB* org = DBMgr::GetInstance().Get<OrgDB>();
    if (parent.empty() && org) parent = org->GetBuddyParent(GetText(request, "buddyId"));
    return parent.empty() ? kTopLevel : parent;
}

Json::Value DescribePlace(const Json::Value& buddyId, const Json::Value& parent) {
    Json::Value buddy;
    buddy["buddyId"] = buddyId;
    buddy["buddyParent"] = parent;
    return buddy;
}

Json::Value DescribeBuddy(const Json::Value& buddyId, const Json::Value& parent, const Json::Value& name,
                          BuddyType type) {
    Json::Value buddy = DescribePlace(buddyId, parent);
    buddy["buddyName"] = name;
    buddy["buddyType"] = type;
    return buddy;
}

Json::Value ListOf(const Json::Value& buddy) {
    Json::Value list = Json::arrayValue;
    list.append(buddy);
    return list;
}

auto Insert(const Json::Value& buddy) {
    return [buddy](OrgDB& org) { org.UpsertBuddies(ListOf(buddy)); };
}

auto Remove(const Json::Value& buddy) {
    return [buddy](OrgDB& org) { org.DeleteBuddies(ListOf(buddy)); };
}

void MarkAsFavourite(const std::string& channelCode, CChatDB::Bits change) {
    PostStoreJob<CChatDB>(
        [=](CChatDB& store) { store.SetChannelStateBits(channelCode, CChatDB::kChannelFavorite, change); });
}

}  // namespace

struct COrgSyncHandler::BuddyEdit {
    uint16_t command;    // asks the server for it
    const char* notice;  // what it is called when others are told
    Json::Value buddy;
    std::function<void(OrgDB&)> store;
    std::function<void()> then = [] {};
};

void COrgSyncHandler::EditBuddies(const JsRequestContext& context, BuddyEdit edit) {
    Json::Value body = edit.buddy;
    body["userId"] = GetOwnUserId().toStdString();
    router_->SendRaw(edit.command, body, InSession([=, this](const Json::Value& reply) {
                         if (!IsErrorCodeZero(reply)) {
                             return Refuse(context, GetJsonErrorCode(reply),
                                           JsonGetCString(reply, "errorMessage"));
                         }
                         ChangeBuddies(edit.store, [=, this] {
                             edit.then();
                             NotifyBuddyChanged(edit.notice, edit.buddy);
                             Answer(context, reply);
                         });
                     }),
                     [=, this](int code, const QString& message) { Refuse(context, code, message); });
}

void COrgSyncHandler::NotifyBuddyChanged(const char* action, const Json::Value& buddy) {
    Json::Value notice = DescribePlace(GetText(buddy, "buddyId"), GetText(buddy, "buddyParent"));
    notice["action"] = action;
    router_->SendRaw(KelCommand::SetBuddyChanged, notice, {}, {});
}

// ---- People

void COrgSyncHandler::addBuddy(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value buddy =
        DescribeBuddy(CopyMember(request, "userId"), CopyMember(request, "buddyParent", kTopLevel),
                      CopyMember(request, "buddyName"), kBuddyPerson);
    const QString userId = QString::fromStdString(GetText(buddy, "buddyId"));
    EditBuddies(context, {.command = KelCommand::BuddyAdd,
                          .notice = "add",
                          .buddy = buddy,
                          .store = Insert(buddy),
                          .then = [=] { CSubscribeMgr::GetInstance().AddRef(userId, Subscribe::Now); }});
}

void COrgSyncHandler::removeBuddy(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value buddy =
        DescribePlace(CopyMember(request, "userId"), CopyMember(request, "buddyParent", kTopLevel));
    EditBuddies(context,
                {.command = KelCommand::BuddyDel, .notice = "del", .buddy = buddy, .store = Remove(buddy)});
}

// ---- Groups, whose ids the pages choose

void COrgSyncHandler::addBuddyGroup(const JsRequestContext& context, const Json::Value& request) {
    const std::string groupId = GetText(request, "buddyId");
    const std::string name(TrimBlanks(GetText(request, "buddyName")));
    const std::string parent = GetText(request, "buddyParent");
    if (groupId.empty()) return Refuse(context, -1, "missing buddyId");
    if (name.empty()) return Refuse(context, -1, "missing buddyName");

    const Json::Value group = DescribeBuddy(groupId, parent.empty() ? kTopLevel : parent, name, kBuddyGroup);
    EditBuddies(
        context,
        {.command = KelCommand::BuddyAdd, .notice = "addGroup", .buddy = group, .store = Insert(group)});
}

void COrgSyncHandler::deleteBuddyGroup(const JsRequestContext& context, const Json::Value& request) {
    EditBuddies(context, {.command = KelCommand::BuddyDel,
                          .notice = "del",
                          .buddy = DescribePlace(CopyMember(request, "buddyId"), GetGroupParent(request)),
                          .store = [groupId = GetText(request, "buddyId")](OrgDB& org) {
                              org.DeleteBuddyEverywhere(groupId);
                          }});
}

void COrgSyncHandler::renameBuddyGroup(const JsRequestContext& context, const Json::Value& request) {
    const std::string groupId = GetText(request, "buddyId");
    const std::string given = GetText(request, "buddyName");
    const std::string name(TrimBlanks(given.empty() ? GetText(request, "name") : given));
    if (groupId.empty()) return Refuse(context, -1, "missing buddyId");
    if (name.empty()) return Refuse(context, -1, "missing buddyName");

    const std::string parent = GetGroupParent(request);
    Json::Value group = DescribePlace(groupId, parent);
    group["buddyName"] = name;
    EditBuddies(context, {.command = KelCommand::BuddyMod,
                          .notice = "modGroup",
                          .buddy = group,
                          .store = [=](OrgDB& org) { org.RenameBuddy(groupId, parent, name); }});
}

// ---- Rooms

void COrgSyncHandler::addChannelFavorite(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const std::string name = GetText(request, "channelName");
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");

    const Json::Value room =
        DescribeBuddy(channelCode, kTopLevel, name.empty() ? channelCode : name, kBuddyChannel);
    EditBuddies(context, {.command = KelCommand::BuddyAdd,
                          .notice = "addFavorite",
                          .buddy = room,
                          .store = Insert(room),
                          .then = [=] { MarkAsFavourite(channelCode, CChatDB::Bits::Set); }});
}

void COrgSyncHandler::removeChannelFavorite(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const Json::Value room = DescribePlace(channelCode, kTopLevel);
    EditBuddies(context, {.command = KelCommand::BuddyDel,
                          .notice = "delFavorite",
                          .buddy = room,
                          .store = Remove(room),
                          .then = [=] { MarkAsFavourite(channelCode, CChatDB::Bits::Clear); }});
}
