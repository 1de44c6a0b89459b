#include "messenger/files/UrlMetaHandler.h"
#include "tests/messenger/files/FileFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class LinkPreview : public FileFixture {
protected:
    LinkPreview() { Join(previews); }

    void Fetch(const std::string& url) {
        previews.fetchExternal({}, ParseJsonUtf8(R"({"requestTag":"t","url":")" + url + "\"}"));
    }
    // The event that follows this answer, whose server breaks it off or sends it whole.
    std::string Answer(int status, const std::string& type, const std::string& body, bool isWhole = true) {
        HttpAnswer answer;
        answer.status = status;
        answer.headers = {{"Content-Type", type}};
        if (!body.empty()) sent.back().Give(answer, body);
        if (!isWhole) {
            answer = {};
            answer.failure.status = status;
        }
        sent.back().End(answer);
        return TakeHeard().back();
    }

    CUrlMetaHandler previews{transfers};
};

}  // namespace

TEST_F(LinkPreview, IsToldInOneEventWhateverTheServerDoes) {
    struct Case {
        const char* url;
        int status;
        const char* type;
        const char* body;
        const char* event;
    };
    for (const Case& each : std::vector<Case>{
             {"HTTPS://site.example/a?b", 200, "text/html", "<p>가", R"("data":"<p>가",)"},
             {"http://old.example", 200, "text/html; charset=EUC-KR", "<p>\xb0\xa1", R"("data":"<p>가",)"},
             {"http://old.example", 200, "text/html", "<meta charset=euc-kr>\xb0\xa1",
              R"("data":"<meta charset=euc-kr>가",)"},
             {"http://site.example", 404, "text/html", "none", R"("data":"none",)"},
             {"http://site.example/x.png", 200, "Image/PNG", "hallo",
              R"("data":"aGFsbG8=","encoding":"base64",)"},
             {"http://nobody.example", 0, "", "", R"("error":"WinHttpSendRequest 실패",)"},
         }) {
        Fetch(each.url);
        std::string event = std::string("source {") + each.event + R"("event":"httpResponse",)";
        if (std::string(each.type).starts_with("Image"))
            event += R"("headers":{"content-type":"Image/PNG"},)";
        event += R"("requestTag":"t","statusCode":)" + std::to_string(each.status) + "}";
        EXPECT_EQ(Answer(each.status, each.type, each.body), event);
    }
}

TEST_F(LinkPreview, RefusesWhatIsNoWebPage) {
    for (const char* url : {"", "ftp://site.example", "/api/org", "https://"}) Fetch(url);
    EXPECT_THAT(sent, IsEmpty());
    EXPECT_THAT(TakeHeard(),
                ElementsAre(testing::HasSubstr("url 누락"), testing::HasSubstr("http(s):// URL only"),
                            testing::HasSubstr("http(s):// URL only"), testing::HasSubstr("URL 파싱 실패")));
}

TEST_F(LinkPreview, ReadsNoMoreThanItNeedsAndNeverShowsTheToken) {
    servers.httpClient.SetTokens("secret", "secret");
    Fetch("https://rest.example/api/chat/delete");
    EXPECT_EQ(sent[0].GetHeader("Authorization"), "");
    HttpAnswer begun;
    begun.status = 200;
    EXPECT_TRUE(sent[0].Give(begun, std::string((1 << 20) - 1, 'a')));
    EXPECT_FALSE(sent[0].Give(begun, "aa"));
    begun = {};
    begun.failure.status = 200;
    sent[0].End(begun);
    EXPECT_EQ(ParseJsonUtf8(TakeHeard().back().substr(7))["data"].asString().size(), (1u << 20) + 1);
}
