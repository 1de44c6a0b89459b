// Who may talk to the program.

#include <gmock/gmock.h>

#include <optional>

#include "tests/platform/web/PageTest.h"

using ::testing::IsEmpty;
using namespace std::chrono_literals;

namespace {

// Speaks the web channel's protocol without the program's script: asks for what there is, sends, also when it
// goes, and notes all that it receives.
constexpr char kForeignPage[] = R"html(<script>
    window.heard = [];
    window.addEventListener('message', e => heard.push(e.data));
    const transport = qt.webChannelTransport;
    transport.onmessage = e => heard.push(typeof e.data === 'string' ? e.data : JSON.stringify(e.data));
    function speak() {
        transport.send(JSON.stringify({type: 3, id: 1}));
        transport.send(JSON.stringify(
            {type: 6, id: 2, object: 'inbox', method: 'Post', args: [['from a foreign page']]}));
    }
    speak();
    window.addEventListener('pagehide', speak);
</script>)html";

class TrustTest : public PageTest {
protected:
    TrustTest() {
        server_.Serve("page", "<script>window.heard = [];</script>");
        foreign_.Serve("page", kForeignPage);
    }

    void FollowLinkTo(const QUrl& address) { page_->RunScript("location = '" + address.toString() + "'"); }

    PageServer foreign_;
};

TEST_F(TrustTest, AForeignPageReceivesNothingAndIsNotHeard) {
    page_->SetDocumentScript("secret", "window.secret = 'token';");
    for (const QUrl& elsewhere : {foreign_.GetUrl("page"), foreign_.GetUrl("page", "localhost")}) {
        Load("page");
        ASSERT_EQ(LookInto("secret"), "token");
        FollowLinkTo(elsewhere);
        ASSERT_TRUE(WaitForResult());
        ASSERT_EQ(page_->GetAddress(), elsewhere);

        std::optional<QString> answer;
        page_->RunScript("heard.push('a script')", [&](const QString& json) { answer = json; });
        page_->PostJson(R"("a post")");
        Wait(100ms);
        EXPECT_EQ(answer, QString());
        const QString heard = LookInto("heard.join()");
        EXPECT_TRUE(heard.contains("Post")) << "the protocol works: " << heard.toStdString();
        EXPECT_FALSE(heard.contains("a script") || heard.contains("a post")) << heard.toStdString();
        EXPECT_EQ(LookInto("[typeof secret, typeof (window.chrome || {}).webview].join()"),
                  "undefined,undefined");
    }
    Load("page");
    EXPECT_THAT(messages_, IsEmpty());
}

// What was meant for the old page must not run in the one that a link opens meanwhile.
TEST_F(TrustTest, WhatIsSentWhileALinkOpensNeverReachesTheForeignPage) {
    for (int i = 0; i < 10; ++i) {
        Load("page");
        FollowLinkTo(foreign_.GetUrl("page"));
        WaitUntil([&] {
            page_->RunScript("heard.push('a script')");
            page_->PostJson(R"("a post")");
            return !results_.empty();
        });
        ASSERT_TRUE(WaitForResult());
        const QString heard = LookInto("heard.join()");
        EXPECT_FALSE(heard.contains("a script") || heard.contains("a post")) << heard.toStdString();
    }
    EXPECT_THAT(messages_, IsEmpty());
}

TEST_F(TrustTest, AFrameHasNoWayToTheProgram) {
    server_.Serve("frame", R"html(<script>
        parent.frameSees = [typeof qt, typeof (window.chrome || {}).webview].join();
    </script>)html");
    server_.Serve("page", "<iframe src='frame'></iframe>");
    Load("page");
    EXPECT_EQ(LookInto("frameSees"), "undefined,undefined");
}

TEST_F(TrustTest, SomebodyElsesPageIsNotTrustedEvenAtATrustedAddress) {
    server_.Serve("page", kForeignPage);
    page_->LoadForeign(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
    page_->PostJson(R"("a post")");
    Wait(100ms);
    EXPECT_EQ(LookInto("typeof (window.chrome || {}).webview"), "undefined");
    EXPECT_FALSE(LookInto("heard.join()").contains("a post"));
    EXPECT_THAT(messages_, IsEmpty());
}

// The address that the program itself chose is trusted, and a link to a trusted one is too.
TEST_F(TrustTest, ATrustedPageThatALinkOpensIsServedAsWell) {
    foreign_.Serve("chosen", "<script>chrome.webview.postMessage('chosen');</script>");
    server_.Serve("linked", "<script>chrome.webview.postMessage('linked ' + given);</script>");
    page_->SetDocumentScript("given", "window.given = 1;");
    page_->Load(foreign_.GetUrl("chosen"));
    ASSERT_TRUE(WaitForResult());
    FollowLinkTo(server_.GetUrl("linked"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(messages_.join(' '), "chosen linked 1");
}

}  // namespace
