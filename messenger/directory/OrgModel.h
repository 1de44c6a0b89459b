// The organisation in memory: the departments, and who works in which. The people themselves stand in the
// user directory; the organisation sync changes them through here, so that the lists stay right. UI thread.
// Ids are UTF-8.
#pragma once

#include <json/value.h>

#include <cstddef>
#include <map>
#include <set>
#include <string>

#include "messenger/directory/UserDirectory.h"

class OrgModel {
public:
    // The directory must outlive it.
    explicit OrgModel(CUserDirectory& directory) : directory_(directory) {}

    // Takes in what another thread has read from the store, people included.
    void TakeOver(OrgModel& stored);

    // Put stores the object in place of what was known, Merge replaces the members that the update has and
    // returns the result, Remove is false when there was nothing to remove.
    void PutDept(const std::string& deptId, Json::Value dept);
    const Json::Value& MergeDept(const std::string& deptId, const Json::Value& update);
    bool RemoveDept(const std::string& deptId);
    void PutUser(const std::string& userId, const Json::Value& user);
    Json::Value MergeUser(const std::string& userId, const Json::Value& update);
    bool RemoveUser(const std::string& userId);

    // Forgets the departments; the directory is its owner's to clear.
    void Clear();

    const std::map<std::string, Json::Value>& GetDepts() const { return depts_; }

    // What pages get: the top of the organisation, and one department with its people.
    Json::Value BuildOrgList() const;
    Json::Value BuildOrgSubList(const std::string& deptId) const;

private:
    using IdLists = std::map<std::string, std::set<std::string>>;

    void AppendChildDepts(Json::Value& depts, const std::string& parentId) const;
    static void ListUser(IdLists& lists, const std::string& userId, const UserEntry& entry);
    void UnlistUser(const std::string& userId);
    static void RemoveFromIndex(IdLists& lists, const std::string& key, const std::string& id);

    CUserDirectory& directory_;
    std::map<std::string, Json::Value> depts_;  // by id
    IdLists childDepts_;                        // by parent; those without one under ""
    IdLists usersByDept_;
};
