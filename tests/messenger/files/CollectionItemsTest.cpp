#include "messenger/files/CollectionItems.h"

#include <gmock/gmock.h>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

constexpr CollectionKind kKinds[] = {CollectionKind::Photo, CollectionKind::File, CollectionKind::Link,
                                     CollectionKind::Vote};

// All that a chat gives, by these members of each item.
std::vector<std::string> Extract(const CollectionRow& row, const std::vector<const char*>& members) {
    std::vector<std::string> found;
    for (const CollectionKind kind : kKinds) {
        const auto items = ExtractItems(row, kind, {.userId = "me", .nowMs = 1000});
        EXPECT_EQ(CountItems(row, kind), items.size());
        for (const CollectionItem& item : items) {
            std::string text;
            for (const char* member : members) text += JsonToUtf8(item.json[member]) + " ";
            found.push_back(text);
        }
    }
    return found;
}

TEST(CollectionItems, ArePhotosOrFilesByNameAndSize) {
    struct Case {
        int64_t chatType;
        const char* contents;
        const char* additional;
        const char* name;
        bool isPhoto = false;
    };
    for (const Case& test : std::initializer_list<Case>{
             {kChatPhoto, "x", R"({"url":"/u","fileName":"a.JPG","fileSize":12000000})", "a.JPG", true},
             {kChatPhoto, "x", R"({"url":"/u","fileName":"a.jpg","fileSize":"40000000"})", "a.jpg"},
             {kChatFile, "png", R"({"url":"/u"})", "png", true},
             {1, "[전달] 김하나: [전달] 이두리: 📎 표.xlsx", R"({"url":"/u"})", "표.xlsx"},
             {1, "표.xlsx", R"({"url":"/u"})", nullptr},
             {kChatFile | kChatHtml, "표.xlsx", R"({"url":"/u"})", nullptr},
             {kChatFile, "표.xlsx", R"({"url":"","fileId":"f"})", nullptr},
             {kChatFile, "표.xlsx", R"({"url":"/u",})", nullptr},
             {kChatFile, "표.xlsx", R"({"url":"/u"} {})", nullptr},
             {kChatFile, "표.xlsx", R"(["url"])", nullptr}}) {
        const CollectionRow row{
            .contents = test.contents, .additional = test.additional, .chatType = test.chatType};
        std::vector<std::string> expected;
        if (test.name) expected = {std::string("\"") + test.name + "\" "};
        EXPECT_EQ(Extract(row, {"fileName"}), expected) << test.additional;
        EXPECT_EQ(CountItems(row, CollectionKind::Photo), test.isPhoto) << test.additional;
    }
}

TEST(CollectionItems, TellOfAPhotoWhatThePageNeeds) {
    const CollectionRow row{
        .chatCode = "c",
        .sendDate = 5,
        .contents = "a.png",
        .additional = R"({"url":"/u","fileId":"f","fileSize":"0x10","thumbnail":"/t","imgW":4.0,
                                              "imgH":"","album":{"id":7,"i":"1","n":3},"expireAt":true})",
        .chatType = kChatPhoto,
        .localPath = "/a.png"};
    const auto items = ExtractItems(row, CollectionKind::Photo, {});
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(items[0].json,
              ParseJsonUtf8(R"({"chatCode":"c","sendUserId":null,"sendDate":5,"fileId":"f","url":"/u",
        "fileName":"a.png","fileSize":16,"thumbnail":"/t","imgW":4,"imgH":null,"album":{"id":"7","i":1,"n":3},
        "expireAt":1,"localPath":null,"localThumbPath":null})"));
    EXPECT_EQ(items[0].localPath, "/a.png");
}

TEST(CollectionItems, AreTheLinksThatTheSenderHasWritten) {
    const std::string quote = R"(<div data-quote-id="1"><div>https://quoted.example</div><div></div></div>)";
    for (const auto& [contents, urls] : std::vector<std::pair<std::string, std::vector<std::string>>>{
             {"(HTTPS://a.example/x_(y). 그리고 https://a.example/x_(y))",
              {"HTTPS://a.example/x_(y)", "https://a.example/x_(y)"}},
             {"http://a.example http://a.example!", {"http://a.example"}},
             {"http://a.b http://a.bc", {"http://a.bc"}},
             {"https://한글.example:8080/경로?q=1#끝 https://한국어a.example",
              {"https://한글.example:8080/경로?q=1#끝", "https://한국어"}},
             {quote + "https://own.example", {"https://own.example"}},
             {"<a href=\"https://hidden.example\">https://shown.example</a>", {"https://shown.example"}},
             {"https://a.example:x", {"https://a.example"}},
             {"http:// https:/a.example ftp://a.example", {}}}) {
        std::vector<std::string> expected;
        for (const std::string& url : urls) expected.push_back("\"" + url + "\" ");
        EXPECT_EQ(Extract({.contents = contents}, {"url"}), expected) << contents;
    }
    EXPECT_THAT(Extract({.contents = "<p>보세요\n &amp;lt;b&amp;gt; https://a.example</p>"}, {"text"}),
                ElementsAre("\"보세요 <b> https://a.example\" "));
}

TEST(CollectionItems, ShowHowAVoteStands) {
    const std::vector<const char*> members = {"title",       "closed",     "closeAt",
                                              "optionCount", "voterCount", "myVoted"};
    for (
        const auto& [vote, described] : std::vector<std::pair<const char*, const char*>>{
            {R"({"title":"📊 점심?","options":["a","b"],"votes":{"0":["u1","me"],"1":["u1",7, 7.0, null, ""]}})",
             R"("점심?" false null 2 3 true )"},
            {R"({"subject":5,"items":[1],"votes":["u1",true,{},{}],"closed":1})",
             R"("5" true null 1 4 false )"},
            {R"({"closeAt":"1000"})", R"("질문" true 1000 0 0 false )"},
            {R"({"closeAt":1000.5})", R"("질문" false 1000.5 0 0 false )"},
            {R"({"closeAt":"1e3"})", R"("질문" false null 0 0 false )"},
            {R"([])", R"("질문" false null 0 0 false )"}}) {
        const std::string additional = std::string("{\"vote\":") + vote + "}";
        EXPECT_THAT(Extract({.contents = "📊 질문", .additional = additional}, members),
                    ElementsAre(described));
    }
    EXPECT_THAT(Extract({.contents = "📊", .additional = R"({"vote":{}})"}, {"title"}),
                ElementsAre("\"투표\" "));
    EXPECT_THAT(Extract({.contents = "x", .additional = R"({"vote":"yes"})"}, {"title"}), IsEmpty());
}

}  // namespace
