// The order in which people are listed: by the number or text that the organisation gave them, then by name
// as a Korean reader expects it. Any thread.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

struct UserSortKey {
    enum class Order { Number, Text, None } orderKind = Order::None;  // numbers come first
    int64_t orderNumber = 0;
    std::string orderText;
    std::string koKey;
    std::string companyKey;  // in capitals. Not part of the order: the user search sorts by it before
};

UserSortKey MakeUserSortKey(const Json::Value& user);

// -1, 0 or 1.
int CompareUserSortKeys(const UserSortKey& a, const UserSortKey& b);

// Bytes that order texts as the Korean locale does.
std::string MakeKoSortKey(std::string_view text);
