// The organisation as this account knows it: org.db, with the departments, their people and the account's own
// buddy list. Objects have the members that the server uses. Ids and texts are UTF-8.
//
// Any thread may call; bulk work runs on the database queue's Org lane. Reads don't wait for writers.
//
// What writes an array returns the number of rows written, and -1 when any of them failed: don't move the
// sync cursor then. Begin a transaction around it, or each row waits for the disk by itself. Elements without
// an id are passed over.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "messenger/store/Database.h"

// What is remembered between two full fetches of the organisation, so that an incomplete one doesn't delete
// it. COrgSyncHandler gives the values their meaning.
struct OrgResyncGuardState {
    int32_t kind = 0;
    int64_t streak = 0;
    int64_t ratioStreak = 0;
    uint64_t keySet = 0;
    bool baselinePresent = false;
    uint64_t baselineUsers = 0;
    uint64_t baselineDepts = 0;

    bool operator==(const OrgResyncGuardState&) const = default;
};

class OrgDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Org;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Org;

    explicit OrgDB(const StoreLocation& location);

    // ---- Departments: "deptId", "parentDept", "deptName", "deptOrder", "deptStatus", "companyCode"

    Json::Value LoadDepts();
    int UpsertDepts(const Json::Value& depts);    // -1 also for nothing to write; keeps a code it isn't given
    int DeleteDepts(const Json::Value& deptIds);  // an array of ids

    // ---- People: "userId", "deptId", "userOrder", "userInfo" (the profile, an object) and "infoVer", the
    // profile's version, when there is one

    Json::Value LoadUsers();
    int UpsertUsers(const Json::Value& users);  // -1 also for nothing to write
    int DeleteUsers(const Json::Value& userIds);

    // The name in a person's profile; empty for somebody unknown.
    std::string GetUserInfo(std::string_view userId);
    // The whole profile, by the user id or else by the login id. Null when there is none.
    Json::Value FindUserInfo(std::string_view userId, std::string_view loginId);

    // ---- Buddies: "buddyId", "buddyParent", "buddyName", "buddyType", "buddyOrder"
    //
    // People, groups, channels and links, each possibly under several parents. Numbers of rows, -1 on a
    // failure.

    // People come with "posName", "deptName", "phone" and "mobile" of their profile.
    Json::Value LoadBuddies();
    std::string GetBuddyParent(std::string_view buddyId);  // the first one

    int UpsertBuddies(const Json::Value& buddies);
    int DeleteBuddies(const Json::Value& buddies);  // by "buddyId" and "buddyParent"
    int DeleteAllBuddies();
    int DeleteBuddyEverywhere(std::string_view buddyId);
    int DeleteBuddy(std::string_view buddyId, std::string_view buddyParent);
    int RenameBuddy(std::string_view buddyId, std::string_view buddyParent, std::string_view newName);
    // False when there is no such buddy under `from`, and on a failure; it is still there then.
    bool MoveBuddy(std::string_view buddyId, std::string_view from, std::string_view to);

    // ---- The guard of full fetches. A baseline once stored stays until the guard is cleared.

    OrgResyncGuardState LoadResyncGuard();
    void SeedResyncBaseline(uint64_t users, uint64_t depts);
    void SaveResyncGuard(const OrgResyncGuardState& state);
    void ClearResyncGuard();

private:
    void FillSchema(SchemaStatements& schema) const override;
    bool HasUserInfoVerColumn();
    int DeleteIds(std::string_view sql, const Json::Value& ids);
    void LogPrepareFailure(SqlStatement& statement, const QString& what);

    // False in a file whose upgrade stopped before it.
    bool hasInfoVer_ = false;
};
