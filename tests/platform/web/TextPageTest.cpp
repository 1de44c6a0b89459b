// Pages that consist of a text of the program's.

#include <gmock/gmock.h>

#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class TextPageTest : public PageTest {
protected:
    void LoadText() {
        page_->LoadText("<title>글</title><script>chrome.webview.postMessage(document.title)</script>");
        ASSERT_TRUE(WaitForResult());
        ASSERT_TRUE(result_.IsSuccess());
    }
};

TEST_F(TextPageTest, ItTalksToTheProgram) {
    LoadText();
    EXPECT_THAT(messages_, ElementsAre("글"));
    QString title;
    page_->RunScript("document.title", [&](const QString& json) { title = json; });
    EXPECT_TRUE(WaitUntil([&] { return title == R"("글")"; })) << title.toStdString();
}

TEST_F(TextPageTest, WhatItLeadsToDoesNot) {
    PageServer foreign;
    foreign.Serve("page", "<script>location = 'about:blank'</script>");
    LoadText();
    messages_.clear();
    page_->RunScript("location = '" + foreign.GetUrl("page").toString() + "'");
    ASSERT_TRUE(WaitUntil([&] { return page_->GetAddress() == QUrl("about:blank"); }));
    page_->RunScript("window.secret = 1");
    EXPECT_EQ(LookInto("typeof secret"), "undefined");
    EXPECT_THAT(messages_, IsEmpty());
}

}  // namespace
