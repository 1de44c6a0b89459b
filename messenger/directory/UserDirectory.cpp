#include "messenger/directory/UserDirectory.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

#include "messenger/common/Json.h"
#include "platform/UiThread.h"

namespace {

std::string ReadUserName(const Json::Value& user) {
    const Json::Value& own = JsonGetMember(user, "userName");
    return JsonScalarToString(own.isString() ? own
                                             : JsonGetMember(JsonGetMember(user, "userInfo"), "userName"));
}

std::string ReadCompanyCode(const Json::Value& user) {
    const Json::Value& userInfo = JsonGetMember(user, "userInfo");
    return JsonGetString(userInfo.isObject() ? userInfo : user, "companyCode");
}

std::string GetDisplayField(const Json::Value& user, const char* name) {
    const std::string own = JsonGetString(user, name);
    return own.empty() ? JsonGetString(JsonGetMember(user, "userInfo"), name) : own;
}

// A buddy list also holds groups, rooms and departments. Servers name the types by number or by letter.
bool IsPerson(const Json::Value& buddyType) {
    const std::string type = JsonScalarToString(buddyType);
    const bool isNumber = std::isdigit(static_cast<unsigned char>(type[0])) || type[0] == '-';
    return isNumber ? std::strtol(type.c_str(), nullptr, 10) == 0 : type[0] == 'U';
}

}  // namespace

CUserDirectory::CUserDirectory() {
    SetSearchKeys("");
}

void CUserDirectory::UpsertUser(const std::string& userId, const Json::Value& user) {
    UserEntry& entry = entries_[userId];
    entry.nick_ = JsonGetString(user, "nick", entry.nick_);
    Describe(entry, user);
}

Json::Value CUserDirectory::MergeUser(const std::string& userId, const Json::Value& update) {
    UserEntry& entry = entries_[userId];
    Json::Value user = entry.IsDescribed() ? entry.GetJson() : Json::objectValue;
    if (update.isObject()) {
        for (const std::string& name : update.getMemberNames()) user[name] = update[name];
    }
    entry.nick_ = JsonGetString(update, "nick", entry.nick_);
    Describe(entry, user);
    return user;
}

void CUserDirectory::Describe(UserEntry& entry, const Json::Value& user) {
    std::string userName = ReadUserName(user);
    if (user.isObject() != entry.IsDescribed() || userName != entry.userName_) names_.reset();
    entry.description_ = user.isObject() ? JsonToUtf8(user) : "";
    entry.description_.shrink_to_fit();  // the writer reserves as much again
    entry.userName_ = std::move(userName);
    entry.deptId_ = JsonScalarToString(JsonGetMember(user, "deptId"));
    entry.companyCode_ = ReadCompanyCode(user);
    entry.sortKey_ = MakeUserSortKey(user);
    entry.infoVersion_ = JsonGetInt64(user, "infoVer");
    entry.jsonText_.clear();
    RebuildSearchIndex(entry, user);
    ++revision_;
}

void CUserDirectory::SetNick(const std::string& userId, const std::string& nick) {
    UserEntry& entry = entries_[userId];
    if (entry.nick_ == nick) return;
    entry.nick_ = nick;
    entry.jsonText_.clear();
}

void CUserDirectory::RemoveUser(std::string_view userId) {
    ExpectUiThread();
    if (const auto entry = entries_.find(userId); entry != entries_.end()) entries_.erase(entry);
    names_.reset();
    ++revision_;
}

void CUserDirectory::Clear() {
    ExpectUiThread();
    entries_.clear();
    names_.reset();
    ++revision_;
}

void CUserDirectory::TakeOver(CUserDirectory&& users) {
    ExpectUiThread();
    users.SetSearchKeys(searchKeyList_);
    for (const auto& [userId, known] : entries_) {
        const auto entry = users.entries_.find(userId);
        if (entry == users.entries_.end()) continue;
        if (entry->second.nick_.empty()) entry->second.nick_ = known.nick_;
        entry->second.photoNotFound_ = known.photoNotFound_;
    }
    users.entries_.merge(entries_);
    entries_ = std::move(users.entries_);
    names_.reset();
    ++revision_;
}

const UserEntry* CUserDirectory::FindUser(std::string_view userId) const {
    const auto entry = entries_.find(userId);
    return entry == entries_.end() ? nullptr : &entry->second;
}

QString CUserDirectory::GetCompanyCode(const QString& userId) const {
    const UserEntry* entry = FindUser(userId.toStdString());
    return entry ? QString::fromStdString(entry->GetCompanyCode()) : QString();
}

std::string CUserDirectory::GetUserName(std::string_view userId) const {
    ExpectUiThread();
    const UserEntry* entry = FindUser(userId);
    return entry ? entry->GetUserName() : "";
}

std::shared_ptr<const CUserDirectory::Names> CUserDirectory::GetNames() const {
    ExpectUiThread();
    if (names_) return names_;
    const auto names = std::make_shared<Names>();
    names->reserve(entries_.size());
    for (const auto& [userId, entry] : entries_) {
        if (entry.IsDescribed()) names->push_back({userId, entry.userName_});
    }
    names_ = names;
    return names_;
}

const UserName* CUserDirectory::FindName(const Names& names, std::string_view userId) {
    const auto found = std::ranges::lower_bound(names, userId, {}, &UserName::userId);
    return found != names.end() && found->userId == userId ? &*found : nullptr;
}

std::string CUserDirectory::GetDisplayName(std::string_view userId) const {
    ExpectUiThread();
    const UserEntry* entry = FindUser(userId);
    if (!entry) return {};
    const Json::Value user = entry->GetJson();
    std::string line = GetDisplayField(user, "userName");
    if (line.empty()) return {};

    const std::string company = GetDisplayField(user, "companyName");
    std::string position = GetDisplayField(user, "posName");
    if (position.empty()) position = GetDisplayField(user, "positionName");
    const std::string dept = GetDisplayField(user, "deptName");
    if (!company.empty()) line += " " + company;
    if (!position.empty()) line += " " + position;
    if (!dept.empty()) line += "(" + dept + ")";
    return line;
}

void CUserDirectory::FillBuddyNames(Json::Value& buddies) const {
    if (!buddies.isArray()) return;
    for (Json::Value& buddy : buddies) {
        if (!IsPerson(JsonGetMember(buddy, "buddyType"))) continue;
        std::string userId = JsonScalarToString(JsonGetMember(buddy, "buddyId"));
        if (userId.empty()) userId = JsonScalarToString(JsonGetMember(buddy, "userId"));
        const std::string name = GetUserName(userId);
        if (!name.empty()) buddy["buddyName"] = name;
    }
}

void CUserDirectory::SetPhotoNotFound(const std::string& userId, bool notFound) {
    entries_[userId].photoNotFound_ = notFound;
}

bool CUserDirectory::IsPhotoNotFound(std::string_view userId) const {
    const UserEntry* entry = FindUser(userId);
    return entry && entry->photoNotFound_;
}

void CUserDirectory::ClearPhotoNotFound(std::string_view userId) {
    if (const auto entry = entries_.find(userId); entry != entries_.end()) {
        entry->second.photoNotFound_ = false;
    }
}

Json::Value UserEntry::GetJson() const {
    return ParseJsonUtf8(description_);
}

const std::string& UserEntry::GetJsonText() const {
    if (jsonText_.empty()) {
        Json::Value user = GetJson();
        JsonMergeUserInfo(user);
        if (!nick_.empty()) user["nick"] = nick_;
        jsonText_ = JsonToUtf8(user);
    }
    return jsonText_;
}
