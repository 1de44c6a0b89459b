// Everybody in the organisation whom the signed-in user can see, in memory: names and display lines for all
// who need them, and the two searches. The organisation sync fills it and keeps it up to date, signing out
// clears it.
//
// The server session owns it. UI thread. Ids and texts are UTF-8. No reading operation makes an entry, and
// none fails: what isn't known is empty.
//
// A topic a file: UserDirectory.cpp, .SearchKeys.cpp (search fields and each user's search data), .People.cpp
// (SearchPeople), and UserSortKey.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/common/SearchText.h"
#include "messenger/directory/UserSortKey.h"

// The fields that a search is limited to: a flag for each search field and for each phone field.
struct SearchFieldMasks {
    std::vector<bool> fieldMask;
    std::vector<bool> phoneMask;
};

class UserEntry {
public:
    // False for somebody of whom only a nick or a missing photo is known.
    bool IsDescribed() const { return !description_.empty(); }
    // As the server described the user: top-level members, and more in an object "userInfo"; or null. It is
    // kept as text, which takes a sixth of the memory, and read anew each time.
    Json::Value GetJson() const;

    // What is asked of many users at once, so that it needs no reading.
    const std::string& GetUserName() const { return userName_; }
    const std::string& GetDeptId() const { return deptId_; }
    const std::string& GetCompanyCode() const { return companyCode_; }
    const UserSortKey& GetSortKey() const { return sortKey_; }
    const std::string& GetNick() const { return nick_; }
    int64_t GetInfoVersion() const { return infoVersion_; }  // the server's, of the description; 0: none

    // As pages get the user: with the members of "userInfo" at the top, and the nick. Made when it is first
    // asked for after a change.
    const std::string& GetJsonText() const;

private:
    friend class CUserDirectory;

    std::string description_;  // JSON
    std::string userName_;
    std::string deptId_;
    std::string companyCode_;
    UserSortKey sortKey_;
    int64_t infoVersion_ = 0;
    std::string nick_;
    bool photoNotFound_ = false;

    // The values of the search fields in lower case, each followed by the byte 1.
    std::string searchText_;
    std::string phoneText_;
    SearchText nameKey_;
    SearchText loginIdKey_;
    SearchText deptKey_;

    mutable std::string jsonText_;
};

struct UserName {
    std::string userId, name;
};

class CUserDirectory {
public:
    using Entries = std::map<std::string, UserEntry, std::less<>>;  // by user id

    CUserDirectory();

    // ---- Who is there

    // Stores the user in place of what was known. The nick stays unless the new object has one.
    void UpsertUser(const std::string& userId, const Json::Value& user);
    // Replaces the members that the update has, "userInfo" as a whole. Returns the user as it is now.
    Json::Value MergeUser(const std::string& userId, const Json::Value& update);
    void SetNick(const std::string& userId, const std::string& nick);
    void RemoveUser(std::string_view userId);
    void Clear();
    // Stores all these users. Another thread may have filled that directory: it costs hardly any time here
    // when both have the same search keys.
    void TakeOver(CUserDirectory&& users);

    bool IsEmpty() const { return entries_.empty(); }
    // One more with every change that a search could notice.
    int GetRevision() const { return revision_; }
    const Entries& GetEntries() const { return entries_; }
    // Null without an entry. Good until the next change.
    const UserEntry* FindUser(std::string_view userId) const;
    // Empty without an entry.
    QString GetCompanyCode(const QString& userId) const;

    // ---- Names

    std::string GetUserName(std::string_view userId) const;
    // Everybody's by user id, as they are now, for jobs too: a later change leaves these alone. The same list
    // until somebody comes, goes or is called otherwise.
    using Names = std::vector<UserName>;
    std::shared_ptr<const Names> GetNames() const;
    // Null when such a list doesn't have the user.
    static const UserName* FindName(const Names& names, std::string_view userId);
    // "name company position(department)", as far as they are known.
    std::string GetDisplayName(std::string_view userId) const;
    // Gives the people in a buddy list the names that they have here.
    void FillBuddyNames(Json::Value& buddies) const;

    // ---- Photos that a page didn't find, so that none asks for them again

    void SetPhotoNotFound(const std::string& userId, bool notFound);
    bool IsPhotoNotFound(std::string_view userId) const;
    void ClearPhotoNotFound(std::string_view userId);

    // ---- Search

    // Which fields a user search looks at: a list with commas, as the server sets it. A list that names no
    // usable field stands for the default one.
    struct AppliedSearchKeys {
        std::string list;
        bool isDefault = false;
    };
    AppliedSearchKeys SetSearchKeys(std::string_view list);
    const std::string& GetSearchKeys() const { return searchKeyList_; }

    // Limits a search to the fields in an array of names. Nothing when that names none: then all count.
    std::optional<SearchFieldMasks> SelectSearchFields(const Json::Value& types) const;

    // Everybody with the keyword in a search field, or in a phone number, however its digits are grouped; by
    // user id. Without masks, all fields count. Good until the next change.
    std::vector<const Entries::value_type*> FindByKeyword(
        std::string_view typed, const std::optional<SearchFieldMasks>& masks = {}) const;

    // The people whose name, login id or department fits what was typed, initial consonants included; the
    // best first. Of them `count`, from the place `begin` on: naming everybody would take most of the time.
    std::vector<std::string> SearchPeople(const QString& query, size_t begin, size_t count) const;

private:
    // The search texts of all users in one piece: going from user to user would take most of a search's time.
    struct SearchTexts {
        struct Row {
            const Entries::value_type* user;
            uint32_t phoneStart;
            uint32_t end;  // where the next one starts
        };
        const CUserDirectory* madeFor = nullptr;  // not for a copy of it
        int revision = 0;
        std::string text;
        std::vector<Row> rows;
    };

    void Describe(UserEntry& entry, const Json::Value& user);
    void RebuildSearchIndex(UserEntry& entry, const Json::Value& user) const;
    const SearchTexts& GetSearchTexts() const;

    Entries entries_;
    int revision_ = 0;
    std::vector<std::string> searchFields_;
    std::vector<std::string> phoneFields_;
    std::string searchKeyList_;  // both, joined
    mutable SearchTexts searchTexts_;
    mutable std::shared_ptr<const Names> names_;  // null: to be collected anew
};
