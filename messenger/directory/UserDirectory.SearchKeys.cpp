#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/directory/UserDirectory.h"

namespace {

constexpr std::string_view kDefaultSearchKeys = "userName,deptName,posName,phone,mobile,email,companyName";
constexpr char kEndOfValue = '\x01';

bool IsPhoneField(std::string_view name) {
    return name == "phone" || name == "mobile";
}

bool IsSearchable(std::string_view name) {
    return !name.empty() && name != "userId" && name != "companyCode" && name != "adminYN";
}

struct SearchFields {
    std::vector<std::string> general;
    std::vector<std::string> phone;
};

SearchFields ParseSearchKeyList(std::string_view list) {
    SearchFields fields;
    for (size_t start = 0, end = 0; end != std::string_view::npos; start = end + 1) {
        end = list.find(',', start);
        const std::string_view name = TrimBlanks(list.substr(start, end - start));
        std::vector<std::string>& names = IsPhoneField(name) ? fields.phone : fields.general;
        if (IsSearchable(name) && std::ranges::find(names, name) == names.end()) names.emplace_back(name);
    }
    return fields;
}

std::string GetIndexField(const Json::Value& user, const std::string& name) {
    const Json::Value& detail = JsonGetMember(JsonGetMember(user, "userInfo"), name.c_str());
    return detail.isString() ? detail.asString() : JsonGetString(user, name.c_str());
}

SearchText MakeSearchText(const std::string& text) {
    return SearchText(Utf8StringToCString(text));
}

void AppendLowerAscii(std::string& text, std::string_view value) {
    for (const char byte : value) text += byte >= 'A' && byte <= 'Z' ? static_cast<char>(byte | 0x20) : byte;
}

std::vector<bool> MakeMask(const std::vector<std::string>& fields, const Json::Value& names) {
    std::vector<bool> mask;
    for (const std::string& field : fields) {
        mask.push_back(std::find(names.begin(), names.end(), Json::Value(field)) != names.end());
    }
    return mask;
}

bool HasFlag(const std::vector<bool>& mask) {
    return std::ranges::find(mask, true) != mask.end();
}

// ---- While a search runs over everybody

bool Contains(std::string_view text, std::string_view key) {
    return !key.empty() && text.find(key) != std::string_view::npos;
}

bool MatchInSelectedFields(std::string_view text, const std::vector<bool>& mask, std::string_view key) {
    for (const bool isSelected : mask) {
        const size_t end = text.find(kEndOfValue);
        if (isSelected && Contains(text.substr(0, end), key)) return true;
        text.remove_prefix(end + 1);
    }
    return false;
}

}  // namespace

CUserDirectory::AppliedSearchKeys CUserDirectory::SetSearchKeys(std::string_view list) {
    SearchFields fields = ParseSearchKeyList(list);
    const bool isDefault = fields.general.empty() && fields.phone.empty();
    if (isDefault) fields = ParseSearchKeyList(kDefaultSearchKeys);

    std::string applied;
    for (const auto* names : {&fields.general, &fields.phone}) {
        for (const std::string& name : *names) applied += (applied.empty() ? "" : ",") + name;
    }
    if (applied != searchKeyList_) {
        searchKeyList_ = applied;
        searchFields_ = std::move(fields.general);
        phoneFields_ = std::move(fields.phone);
        for (auto& [userId, entry] : entries_) RebuildSearchIndex(entry, entry.GetJson());
        ++revision_;
    }
    return {std::move(applied), isDefault};
}

void CUserDirectory::RebuildSearchIndex(UserEntry& entry, const Json::Value& user) const {
    entry.searchText_.clear();
    for (const std::string& name : searchFields_) {
        AppendLowerAscii(entry.searchText_, GetIndexField(user, name));
        entry.searchText_ += kEndOfValue;
    }
    entry.phoneText_.clear();
    for (const std::string& name : phoneFields_) {
        AppendLowerAscii(entry.phoneText_, GetIndexField(user, name));
        entry.phoneText_ += kEndOfValue;
    }
    std::erase(entry.phoneText_, '-');

    const std::string userName = GetIndexField(user, "userName");
    entry.nameKey_ = MakeSearchText(userName.empty() ? GetIndexField(user, "userId") : userName);
    entry.loginIdKey_ = MakeSearchText(GetIndexField(user, "loginId"));
    entry.deptKey_ = MakeSearchText(GetIndexField(user, "deptName"));
}

std::optional<SearchFieldMasks> CUserDirectory::SelectSearchFields(const Json::Value& types) const {
    if (!types.isArray()) return {};
    SearchFieldMasks masks{MakeMask(searchFields_, types), MakeMask(phoneFields_, types)};
    if (!HasFlag(masks.fieldMask) && !HasFlag(masks.phoneMask)) return {};
    return masks;
}

const CUserDirectory::SearchTexts& CUserDirectory::GetSearchTexts() const {
    if (searchTexts_.madeFor == this && searchTexts_.revision == revision_) return searchTexts_;
    searchTexts_.madeFor = this;
    searchTexts_.revision = revision_;
    std::string& text = searchTexts_.text;
    text.clear();
    searchTexts_.rows.clear();
    for (const Entries::value_type& user : entries_) {
        text += user.second.searchText_;
        const auto phoneStart = static_cast<uint32_t>(text.size());
        text += user.second.phoneText_;
        searchTexts_.rows.push_back({&user, phoneStart, static_cast<uint32_t>(text.size())});
    }
    return searchTexts_;
}

std::vector<const CUserDirectory::Entries::value_type*> CUserDirectory::FindByKeyword(
    std::string_view typed, const std::optional<SearchFieldMasks>& masks) const {
    std::string keyword;
    AppendLowerAscii(keyword, typed);
    std::string phoneKeyword = keyword;
    std::erase(phoneKeyword, '-');

    std::vector<const Entries::value_type*> found;
    const SearchTexts& texts = GetSearchTexts();
    const std::string_view all = texts.text;
    uint32_t start = 0;
    for (const auto& [user, phoneStart, end] : texts.rows) {
        const std::string_view fields = all.substr(start, phoneStart - start);
        const std::string_view phones = all.substr(phoneStart, end - phoneStart);
        const bool matches = masks ? MatchInSelectedFields(fields, masks->fieldMask, keyword) ||
                                         MatchInSelectedFields(phones, masks->phoneMask, phoneKeyword)
                                   : Contains(fields, keyword) || Contains(phones, phoneKeyword);
        if (matches) found.push_back(user);
        start = end;
    }
    return found;
}
