#include "messenger/directory/UserDirectory.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "messenger/common/Json.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

CUserDirectory MakeDirectory(const std::vector<std::pair<std::string, std::string>>& users) {
    CUserDirectory directory;
    for (const auto& [userId, json] : users) directory.UpsertUser(userId, ParseJsonUtf8(json));
    return directory;
}

std::vector<std::string> FindUsers(const CUserDirectory& directory, const std::string& keyword,
                                   const std::string& types = "") {
    std::vector<std::string> found;
    for (const auto* user :
         directory.FindByKeyword(keyword, directory.SelectSearchFields(ParseJsonUtf8(types)))) {
        found.push_back(user->first);
    }
    return found;
}

UserSortKey SortKeyOf(const std::string& json) {
    return MakeUserSortKey(ParseJsonUtf8(json));
}

}  // namespace

TEST(UserDirectory, ReplacesWhatIsKnownOfAUserOrMergesIntoItAndKeepsTheNick) {
    CUserDirectory directory = MakeDirectory({{"u", R"({"nick":"김","a":1,"userInfo":{"x":1,"y":2}})"}});

    EXPECT_EQ(JsonToUtf8(directory.MergeUser("u", ParseJsonUtf8(R"({"b":2,"userInfo":{"x":3}})"))),
              R"({"a":1,"b":2,"nick":"김","userInfo":{"x":3}})");
    directory.SetNick("u", "이");
    directory.MergeUser("u", {});
    directory.UpsertUser("u", ParseJsonUtf8(R"({"b":3})"));
    EXPECT_EQ(directory.FindUser("u")->GetJsonText(), R"({"b":3,"nick":"이"})");
    directory.SetNick("u", "");
    EXPECT_EQ(directory.FindUser("u")->GetJsonText(), R"({"b":3})");
}

// With fifty thousand people it takes a while to collect them, and all day long somebody's status changes.
TEST(UserDirectory, CollectsTheNamesAnewOnlyWhenOneHasChanged) {
    CUserDirectory directory = MakeDirectory({{"a", R"({"userName":"김"})"}, {"b", R"({"userName":"이"})"}});
    const auto names = directory.GetNames();
    directory.MergeUser("a", ParseJsonUtf8(R"({"statusMessage":"회의 중"})"));
    directory.SetNick("stranger", "별명");
    EXPECT_EQ(directory.GetNames(), names);

    const auto isNewAfter = [&](const std::function<void()>& change) {
        const auto former = directory.GetNames();
        change();
        return directory.GetNames() != former;
    };
    EXPECT_TRUE(isNewAfter([&] { directory.MergeUser("a", ParseJsonUtf8(R"({"userName":"박"})")); }));
    EXPECT_EQ(CUserDirectory::FindName(*directory.GetNames(), "a")->name, "박");
    EXPECT_EQ(CUserDirectory::FindName(*names, "a")->name, "김");
    EXPECT_TRUE(isNewAfter([&] { directory.UpsertUser("c", Json::objectValue); }));
    EXPECT_TRUE(isNewAfter([&] { directory.RemoveUser("b"); }));
    EXPECT_EQ(CUserDirectory::FindName(*directory.GetNames(), "b"), nullptr);
    EXPECT_TRUE(isNewAfter([&] { directory.TakeOver(MakeDirectory({{"b", "{}"}})); }));
    EXPECT_TRUE(isNewAfter([&] { directory.Clear(); }));
}

TEST(UserDirectory, KnowsNothingOfStrangersAndLittleOfSomebodyWithANickOnly) {
    CUserDirectory directory;
    EXPECT_EQ(directory.FindUser("u"), nullptr);
    EXPECT_EQ(directory.GetUserName("u"), "");
    directory.ClearPhotoNotFound("u");
    EXPECT_FALSE(directory.IsPhotoNotFound("u"));
    EXPECT_TRUE(directory.IsEmpty());

    directory.SetNick("u", "별명");
    directory.SetPhotoNotFound("u", true);
    EXPECT_TRUE(directory.IsPhotoNotFound("u"));
    EXPECT_TRUE(directory.FindUser("u")->GetJson().isNull());
    EXPECT_EQ(directory.FindUser("u")->GetJsonText(), R"({"nick":"별명"})");
    EXPECT_THAT(FindUsers(directory, "별명"), IsEmpty());
    EXPECT_THAT(directory.SearchPeople("u", 0, 9), IsEmpty());
}

TEST(UserDirectory, ShowsAsMuchOfAUserAsIsKnown) {
    for (const auto& [user, name, line] : std::vector<std::tuple<std::string, std::string, std::string>>{
             {R"({"userName":"N","companyName":"C","posName":"P","deptName":"D"})", "N", "N C P(D)"},
             {R"({"userInfo":{"userName":"N","deptName":"D"}})", "N", "N(D)"},
             {R"({"userName":"","userInfo":{"userName":"N","positionName":"P"}})", "", "N P"},
             {R"({"companyName":"C","deptName":"D"})", "", ""},
             {R"({"userName":3,"userInfo":[1]})", "", ""}}) {
        const CUserDirectory directory = MakeDirectory({{"u", user}});
        EXPECT_EQ(directory.GetUserName("u"), name) << user;
        EXPECT_EQ(directory.GetDisplayName("u"), line) << user;
    }
}

TEST(UserDirectory, NamesThePeopleOfABuddyListAndLeavesTheRest) {
    const CUserDirectory directory = MakeDirectory({{"u", R"({"userName":"김"})"}, {"7", "{}"}});
    for (const auto& [buddy, isNamed] :
         std::vector<std::pair<std::string, bool>>{{R"({"buddyType":0,"buddyId":"u"})", true},
                                                   {R"({"buddyType":"00","buddyId":"u"})", true},
                                                   {R"({"buddyType":"U","buddyId":"","userId":"u"})", true},
                                                   {R"({"buddyType":1,"buddyId":"u"})", false},
                                                   {R"({"buddyType":"G","buddyId":"u"})", false},
                                                   {R"({"buddyType":"","buddyId":"u"})", false},
                                                   {R"({"buddyId":"u"})", false},
                                                   {R"({"buddyType":0,"buddyId":7})", false},
                                                   {R"("u")", false}}) {
        Json::Value list = ParseJsonUtf8("[" + buddy + "]");
        directory.FillBuddyNames(list);
        Json::Value expected = ParseJsonUtf8(buddy);
        if (isNamed) expected["buddyName"] = "김";
        EXPECT_EQ(list[0], expected) << buddy;
    }
}

TEST(UserDirectory, SearchesTheFieldsThatTheServerNames) {
    CUserDirectory directory;
    for (const auto& [list, applied, isDefault] : std::vector<std::tuple<std::string, std::string, bool>>{
             {" userId, companyCode ,adminYN,", "userName,deptName,posName,email,companyName,phone,mobile",
              true},
             {"phone,email,phone", "email,phone", false},
             {" userName,\tmobile", "userName,mobile", false}}) {
        const CUserDirectory::AppliedSearchKeys keys = directory.SetSearchKeys(list);
        EXPECT_EQ(keys.list, applied) << list;
        EXPECT_EQ(keys.isDefault, isDefault) << list;
        const int revision = directory.GetRevision();
        directory.SetSearchKeys(applied);
        EXPECT_EQ(directory.GetRevision(), revision) << list;
    }

    directory.UpsertUser("u", ParseJsonUtf8(R"({"email":"A@x","userInfo":{"userName":"Kim"}})"));
    EXPECT_THAT(FindUsers(directory, "a@x"), IsEmpty());
    directory.SetSearchKeys("email");
    EXPECT_THAT(FindUsers(directory, "a@x"), ElementsAre("u"));
    EXPECT_THAT(FindUsers(directory, "kim"), IsEmpty());
}

TEST(UserDirectory, MatchesAKeywordWithinOneFieldOfThoseAskedFor) {
    const CUserDirectory directory =
        MakeDirectory({{"u", R"({"userName":"top","deptName":"영업1팀","userInfo":
                   {"userName":"ABCdef","email":"u@example","mobile":"010-1234-5678"}})"}});
    for (const auto& [keyword, types, isFound] : std::vector<std::tuple<std::string, std::string, bool>>{
             {"Abc", "", true},
             {"top", "", false},  // what "userInfo" says counts
             {"영업", "", true},
             {"0101234-5", "", true},
             {"-", "", false},
             {"영업", R"(["email"])", false},
             {"u@ex", R"(["email"])", true},
             {"u@ex", R"(["userName",3])", false},
             {"u@ex", R"(["unknown"])", true},
             {"5678", R"(["mobile"])", true},
             {"5678", R"(["phone"])", false},
             {"-", R"(["mobile"])", false}}) {
        EXPECT_EQ(!FindUsers(directory, keyword, types).empty(), isFound) << keyword << types;
    }
}

TEST(UserDirectory, FindsPeopleByNameBeforeLoginIdAndDepartment) {
    const CUserDirectory directory = MakeDirectory({{"1", R"({"userName":"다른이","loginId":"abc"})"},
                                                    {"2", R"({"userName":"zabc"})"},
                                                    {"3", R"({"userName":"xy abc"})"},
                                                    {"4", R"({"userName":"ABCDE"})"},
                                                    {"5", R"({"userName":"abc"})"},
                                                    {"6", R"({"userName":"abcda","deptName":"abc"})"},
                                                    {"7", R"({"userName":"한국인"})"},
                                                    {"8", R"({"userName":"이","deptName":"한국지사"})"}});
    EXPECT_THAT(directory.SearchPeople(" Abc ", 0, 9), ElementsAre("5", "6", "4", "3", "2", "1"));
    EXPECT_THAT(directory.SearchPeople(" Abc ", 0, 2), ElementsAre("5", "6"));
    EXPECT_THAT(directory.SearchPeople(" Abc ", 2, 3), ElementsAre("4", "3", "2"));
    EXPECT_THAT(directory.SearchPeople(" Abc ", 7, 2), IsEmpty());
    EXPECT_THAT(directory.SearchPeople("ㅎㄱ", 0, 9), ElementsAre("7", "8"));
    EXPECT_THAT(directory.SearchPeople(" ", 0, 9), IsEmpty());
}

TEST(UserSortKey, ReadsTheOrderThatTheOrganisationGave) {
    using Order = UserSortKey::Order;
    for (const auto& [userOrder, kind, number, text] :
         std::vector<std::tuple<std::string, Order, int64_t, std::string>>{
             {R"(" 12 ")", Order::Number, 12, ""},
             {"3.0", Order::Number, 3, ""},
             {R"("+5")", Order::Number, 5, ""},
             {R"("0999999")", Order::Number, 999999, ""},
             {R"("-9223372036854775808")", Order::Number, INT64_MIN, ""},
             {R"("9223372036854775808")", Order::Text, 0, "9223372036854775808"},
             {R"("10a")", Order::Text, 0, "10a"},
             {R"("+-5")", Order::Text, 0, "+-5"},
             {"5.5", Order::Text, 0, "5.5"},
             {R"(" 999999")", Order::None, 0, ""},
             {R"(" ")", Order::None, 0, ""},
             {"true", Order::None, 0, ""},
             {"[1]", Order::None, 0, ""}}) {
        const UserSortKey key = SortKeyOf(R"({"userOrder":)" + userOrder + "}");
        EXPECT_EQ(key.orderKind, kind) << userOrder;
        EXPECT_EQ(key.orderNumber, number) << userOrder;
        EXPECT_EQ(key.orderText, text) << userOrder;
    }
}

TEST(UserSortKey, ListsByOrderThenByNameAsKoreanReadersExpect) {
    const std::vector<std::string> inOrder = {
        R"({"userOrder":2,"userName":"힣"})",
        R"({"userOrder":"10","userName":"가"})",
        R"({"userOrder":"10a","userName":"가"})",
        R"({"userName":""})",
        R"({"userName":"1팀"})",
        R"({"userName":"Anna"})",
        R"({"userName":"bob"})",
        R"({"userName":"Zoe"})",
        R"({"userInfo":{"userName":"가나"}})",
        R"({"userName":"각"})",
        R"({"userName":"김철수"})",
        R"({"userName":"낌"})",
        R"({"userName":"이수"})",
        R"({"userName":"이수진"})",
        R"({"userOrder":"","userName":"한지민"})",
    };
    std::vector<UserSortKey> keys;
    std::ranges::transform(inOrder, std::back_inserter(keys), SortKeyOf);
    for (size_t a = 0; a < keys.size(); ++a) {
        for (size_t b = 0; b < keys.size(); ++b) {
            EXPECT_EQ(CompareUserSortKeys(keys[a], keys[b]), a < b ? -1 : a > b) << inOrder[a] << inOrder[b];
        }
    }
}

TEST(UserSortKey, TakesTheCompanyFromItsCodeOrFromTheDepartment) {
    EXPECT_EQ(SortKeyOf(R"({"companyCode":"aB1","deptId":"x:_7"})").companyKey, "AB1");
    EXPECT_EQ(SortKeyOf(R"({"companyCode":"","deptId":"abc:_7"})").companyKey, "ABC");
    EXPECT_EQ(SortKeyOf(R"({"deptId":"abc"})").companyKey, "ABC");
    EXPECT_EQ(SortKeyOf("{}").companyKey, "");
}
