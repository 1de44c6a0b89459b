#include "messenger/directory/OrgModel.h"

#include <utility>

#include "messenger/common/Json.h"

namespace {

std::string GetParentId(const Json::Value& dept) {
    return JsonScalarToString(JsonGetMember(dept, "parentDept"));
}

}  // namespace

// Usually there is nothing here yet, so it takes no time.
void OrgModel::TakeOver(OrgModel& stored) {
    for (const auto& [deptId, dept] : depts_) {
        if (!stored.depts_.contains(deptId)) stored.PutDept(deptId, dept);
    }
    for (const auto& [userId, entry] : directory_.GetEntries()) {
        if (!stored.directory_.FindUser(userId)) ListUser(stored.usersByDept_, userId, entry);
    }
    directory_.TakeOver(std::move(stored.directory_));
    depts_ = std::move(stored.depts_);
    childDepts_ = std::move(stored.childDepts_);
    usersByDept_ = std::move(stored.usersByDept_);
}

void OrgModel::PutDept(const std::string& deptId, Json::Value dept) {
    RemoveDept(deptId);
    childDepts_[GetParentId(dept)].insert(deptId);
    depts_[deptId] = std::move(dept);
}

const Json::Value& OrgModel::MergeDept(const std::string& deptId, const Json::Value& update) {
    Json::Value dept = Json::objectValue;
    if (const auto known = depts_.find(deptId); known != depts_.end()) dept = known->second;
    for (const std::string& member : update.getMemberNames()) dept[member] = update[member];
    PutDept(deptId, std::move(dept));
    return depts_[deptId];
}

bool OrgModel::RemoveDept(const std::string& deptId) {
    const auto dept = depts_.find(deptId);
    if (dept == depts_.end()) return false;
    RemoveFromIndex(childDepts_, GetParentId(dept->second), deptId);
    depts_.erase(dept);
    return true;
}

void OrgModel::PutUser(const std::string& userId, const Json::Value& user) {
    UnlistUser(userId);
    directory_.UpsertUser(userId, user);
    ListUser(usersByDept_, userId, *directory_.FindUser(userId));
}

Json::Value OrgModel::MergeUser(const std::string& userId, const Json::Value& update) {
    UnlistUser(userId);
    Json::Value user = directory_.MergeUser(userId, update);
    ListUser(usersByDept_, userId, *directory_.FindUser(userId));
    return user;
}

bool OrgModel::RemoveUser(const std::string& userId) {
    if (!directory_.FindUser(userId)) return false;
    UnlistUser(userId);
    directory_.RemoveUser(userId);
    return true;
}

void OrgModel::Clear() {
    depts_.clear();
    childDepts_.clear();
    usersByDept_.clear();
}

Json::Value OrgModel::BuildOrgList() const {
    Json::Value list;
    list["resultCode"] = 0;
    list["depts"] = Json::arrayValue;
    // Servers write both for a department that has none above it.
    AppendChildDepts(list["depts"], "");
    AppendChildDepts(list["depts"], "0");
    return list;
}

Json::Value OrgModel::BuildOrgSubList(const std::string& deptId) const {
    Json::Value list;
    list["resultCode"] = 0;
    list["depts"] = Json::arrayValue;
    AppendChildDepts(list["depts"], deptId);

    Json::Value& users = list["users"] = Json::arrayValue;
    if (const auto userIds = usersByDept_.find(deptId); userIds != usersByDept_.end()) {
        for (const std::string& userId : userIds->second) {
            const UserEntry* entry = directory_.FindUser(userId);
            if (!entry) continue;
            Json::Value& user = users.append(entry->GetJson());
            JsonMergeUserInfo(user);
            if (!entry->GetNick().empty()) user["nick"] = entry->GetNick();
        }
    }
    list["userList"] = users;
    return list;
}

void OrgModel::AppendChildDepts(Json::Value& depts, const std::string& parentId) const {
    const auto children = childDepts_.find(parentId);
    if (children == childDepts_.end()) return;
    for (const std::string& deptId : children->second) depts.append(depts_.at(deptId));
}

void OrgModel::ListUser(IdLists& lists, const std::string& userId, const UserEntry& entry) {
    if (!entry.GetDeptId().empty()) lists[entry.GetDeptId()].insert(userId);
}

void OrgModel::UnlistUser(const std::string& userId) {
    if (const UserEntry* entry = directory_.FindUser(userId)) {
        RemoveFromIndex(usersByDept_, entry->GetDeptId(), userId);
    }
}

void OrgModel::RemoveFromIndex(IdLists& lists, const std::string& key, const std::string& id) {
    const auto list = lists.find(key);
    if (list == lists.end()) return;
    list->second.erase(id);
    if (list->second.empty()) lists.erase(list);
}
