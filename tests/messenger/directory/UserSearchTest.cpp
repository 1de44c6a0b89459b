#include "messenger/directory/UserSearch.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"

namespace {

// Users in the order of `names`, which is not that of their ids.
CUserDirectory MakeColleagues(const std::vector<std::string>& names) {
    CUserDirectory directory;
    for (size_t i = 0; i < names.size(); ++i) {
        Json::Value user;
        user["userName"] = names[i];
        user["userOrder"] = Json::UInt64(i);
        directory.UpsertUser(std::to_string(names.size() - i), user);
    }
    return directory;
}

std::string Search(const CUserDirectory& directory, const std::string& request) {
    return SearchUsers(directory, ParseJsonUtf8(request)).json;
}

// The ids that are found, in order.
std::string FoundIds(const CUserDirectory& directory, const std::string& request) {
    std::string ids;
    for (const Json::Value& userId : SearchUsers(directory, ParseJsonUtf8(request)).userIds) {
        ids += userId.asString();
    }
    return ids;
}

}  // namespace

TEST(UserSearch, GivesThePageThatWasAskedForAndHowManyThereAre) {
    const CUserDirectory directory = MakeColleagues({"kim a", "kim b", "lee", "kim c"});
    for (const auto& [range, ids, end] : std::vector<std::tuple<std::string, std::string, std::string>>{
             {R"("limit":2)", "43", R"(],"total":3,"hasMore":true})"},
             {R"("limit":2,"offset":2)", "1", R"(],"total":3,"hasMore":false})"},
             {R"("limit":2,"offset":7)", "", R"({"users":[],"total":3,"hasMore":false})"},
             {R"("limit":1e30,"offset":1)", "31", R"(],"total":3,"hasMore":false})"},
             {R"("limit":0,"offset":2)", "134", "}]}"},
             {R"("limit":"2")", "134", "}]}"},
             {R"("limit":-2)", "134", "}]}"},
             {R"("limit":2.5)", "134", "}]}"}}) {
        const std::string request = R"({"keyword":"KIM",)" + range + "}";
        EXPECT_EQ(FoundIds(directory, request), ids) << range;
        EXPECT_TRUE(Search(directory, request).ends_with(end)) << Search(directory, request);
    }
}

TEST(UserSearch, DescribesTheUsersAsThePagesKnowThem) {
    CUserDirectory directory;
    directory.UpsertUser("u", ParseJsonUtf8(R"({"userId":"u","userInfo":{"userName":"김"}})"));
    directory.UpsertUser("v", ParseJsonUtf8(R"({"userId":"v","nick":"친구","userName":"김"})"));
    EXPECT_EQ(Search(directory, R"({"keyword":"김"})"),
              R"({"users":[{"userId":"u","userName":"김"},{"nick":"친구","userId":"v","userName":"김"}]})");
}

TEST(UserSearch, ListsTheCompaniesAsThePageWantsThem) {
    CUserDirectory directory;
    for (const auto& [userId, user] : std::vector<std::pair<std::string, std::string>>{
             {"1", R"({"userName":"김","userOrder":3,"companyCode":"a"})"},
             {"2", R"({"userName":"김","userOrder":2,"deptId":"B:_1"})"},
             {"3", R"({"userName":"김","userOrder":1,"companyCode":"C"})"},
             {"4", R"({"userName":"김","userOrder":1,"userInfo":{"companyCode":"B"}})"},
             {"5", R"({"userName":"김","userOrder":2,"companyCode":"B","userInfo":{}})"},
             {"6", R"({"userName":"김","userOrder":0})"}}) {
        directory.UpsertUser(userId, ParseJsonUtf8(user));
    }
    EXPECT_EQ(FoundIds(directory, R"({"keyword":"김","companyOrder":["","B",1,"A","B"]})"), "425163");
    EXPECT_EQ(FoundIds(directory, R"({"keyword":"김","companyOrder":["b","a"]})"), "634251");
    // A company that the request is limited to is compared as it stands, and only where the details are.
    EXPECT_EQ(FoundIds(directory, R"({"keyword":"김","companyCode":"B"})"), "4");
    EXPECT_EQ(FoundIds(directory, R"({"keyword":"김","companyCode":"a","types":["userName"]})"), "1");
}
