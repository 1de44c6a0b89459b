// The user search of the pages: who of the directory fits a keyword, company by company in the order that the
// page wants, and of them as many as it shows. UI thread.
#pragma once

#include <json/value.h>

#include <string>

#include "messenger/directory/UserDirectory.h"

struct UserSearchResult {
    std::string json;  // {"users":[...]}; with a limit also "total" and "hasMore"
    Json::Value userIds = Json::arrayValue;
};

// The request has a "keyword" that isn't empty, and may have "types" (names of search fields), "companyCode",
// "companyOrder" (codes in capitals, the first companies first), "limit" and "offset".
UserSearchResult SearchUsers(const CUserDirectory& directory, const Json::Value& request);
