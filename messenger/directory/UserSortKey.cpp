#include "messenger/directory/UserSortKey.h"

#include <unicode/ucol.h>

#include <QString>
#include <algorithm>
#include <array>
#include <charconv>
#include <tuple>

#include "messenger/common/Json.h"

namespace {

constexpr std::string_view kBlanks = " \t\r\n\v\f";
constexpr std::string_view kNoOrder = "999999";

const Json::Value& GetUserField(const Json::Value& user, const char* name) {
    const Json::Value& own = JsonGetMember(user, name);
    const Json::Value& detail = JsonGetMember(JsonGetMember(user, "userInfo"), name);
    const bool isOwnEmpty = own.isNull() || own == Json::Value("");
    return isOwnEmpty && !detail.isNull() ? detail : own;
}

std::string JsonToText(const Json::Value& value) {
    return value.isString() ? value.asString() : std::string();
}

void ParseUserOrder(const Json::Value& userOrder, UserSortKey& key) {
    const bool isFraction = userOrder.isNumeric() && !userOrder.isIntegral();
    std::string text = isFraction ? JsonToUtf8(userOrder) : JsonScalarToString(userOrder);
    text.erase(0, text.find_first_not_of(kBlanks));
    text.erase(text.find_last_not_of(kBlanks) + 1);
    if (text.empty() || text == kNoOrder) return;

    const char* const end = text.data() + text.size();
    const bool hasPlus = text[0] == '+' && text[1] != '-';
    const auto [rest, error] = std::from_chars(text.data() + hasPlus, end, key.orderNumber);
    if (error == std::errc() && rest == end) {
        key.orderKind = UserSortKey::Order::Number;
    } else {
        key.orderKind = UserSortKey::Order::Text;
        key.orderNumber = 0;
        key.orderText = std::move(text);
    }
}

std::string GetCompanyKey(const Json::Value& user) {
    std::string company = JsonToText(GetUserField(user, "companyCode"));
    if (company.empty()) {
        company = JsonToText(GetUserField(user, "deptId"));
        company.resize(std::min(company.size(), company.find(":_")));
    }
    std::ranges::transform(company, company.begin(),
                           [](char byte) { return byte >= 'a' && byte <= 'z' ? byte - ('a' - 'A') : byte; });
    return company;
}

// Names in Latin letters come before Korean ones, as people here know it from every list; ICU's Korean rules
// by themselves would put them last.
UCollator* OpenKoreanCollator() {
    UErrorCode error = U_ZERO_ERROR;
    UCollator* collator = ucol_open("ko", &error);
    const int32_t usualScriptOrder = UCOL_REORDER_CODE_NONE;
    ucol_setReorderCodes(collator, &usualScriptOrder, 1, &error);
    return U_SUCCESS(error) ? collator : nullptr;
}

}  // namespace

std::string MakeKoSortKey(std::string_view text) {
    static const UCollator* const collator = OpenKoreanCollator();
    if (!collator || text.empty()) return {};
    const std::u16string units = QString::fromUtf8(text).toStdU16String();
    // More than names need; what comes after doesn't change their order.
    std::array<char, 256> key;
    const int32_t size =
        ucol_getSortKey(collator, units.data(), static_cast<int32_t>(units.size()),
                        reinterpret_cast<uint8_t*>(key.data()), static_cast<int32_t>(key.size()));
    return {key.data(), std::min<size_t>(size, key.size())};
}

UserSortKey MakeUserSortKey(const Json::Value& user) {
    UserSortKey key;
    ParseUserOrder(GetUserField(user, "userOrder"), key);
    key.koKey = MakeKoSortKey(JsonToText(GetUserField(user, "userName")));
    key.companyKey = GetCompanyKey(user);
    return key;
}

int CompareUserSortKeys(const UserSortKey& a, const UserSortKey& b) {
    const auto order = std::tie(a.orderKind, a.orderNumber, a.orderText, a.koKey) <=>
                       std::tie(b.orderKind, b.orderNumber, b.orderText, b.koKey);
    return order < 0 ? -1 : order > 0;
}
