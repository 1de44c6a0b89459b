#include "messenger/page/BurnRedaction.h"

#include <gtest/gtest.h>

#include <vector>

#include "messenger/page/WindowCapsRegistry.h"

namespace {

const QString kHidden = R"("contents":"🔥 자동 삭제 메시지 — 앱을 업데이트하면 볼 수 있어요")";

}  // namespace

TEST(BurnRedaction, TakesTheContentsOutOfDisappearingMessagesOnly) {
    for (
        const auto& [chat, shown] : std::vector<std::pair<QString, QString>>{
            {R"({"chatType":32769,"contents":"a","burn":{},"htmlContents":"a","thumbUrl":"a","imageUrl":"a",)"
             R"("media":[],"preview":"a","og":{},"sendDate":5})",
             R"({"chatType":32769,)" + kHidden + R"(,"redacted":true,"sendDate":5})"},
            {R"({"chatType":32770,"contents":"image.png","additional":{"path":"a"}})",
             R"({"additional":{},"chatType":32770,)" + kHidden + R"(,"redacted":true})"},
            {R"({"chatType":"BURN","contents":"a","additional":"{}"})",
             R"({"additional":"","chatType":"BURN",)" + kHidden + R"(,"redacted":true})"},
            {R"({"burn":{"expireAt":1},"chatType":1,"contents":"a"})",
             R"({"chatType":1,)" + kHidden + R"(,"redacted":true})"},
            {R"({"contents":"a","redacted":true})", "{" + kHidden + R"(,"redacted":true})"},
            {R"({"additional":"a","chatContents":"a","chatPreview":"a","chatType":32769,"commentCount":2})",
             R"({"additional":"","chatContents":"","chatPreview":"","chatType":32769,"commentCount":2})"},
            {R"({"chatContents":"a","chatType":1,"x":{"chatType":32769}})", ""},
            {R"({"chatType":32769,"contents":"","state":-1})", ""},
            {R"({"chatType":32769,"lastChatDate":1})", ""},
            {R"({"chatType":65537,"contents":"a \"chatType\":32769 \"burn\""})", ""},
            {R"({"burn":true,"chatType":1,"contents":"a","redacted":false})", ""}}) {
        const QString expected = shown.isEmpty() ? chat : shown;
        EXPECT_EQ(RedactBurnText(chat), expected);
        EXPECT_EQ(RedactBurnText(R"({"data":[1,[)" + chat + "]]}"), R"({"data":[1,[)" + expected + "]]}");
    }
}

TEST(BurnRedaction, LooksIntoATextOnlyWhenItMayHoldADisappearingMessage) {
    for (const auto& [json, mayContain] : std::vector<std::pair<QString, bool>>{
             {R"({"chatType":1},{"chatType":32769})", true},
             {R"({"chatType" : "32776"})", true},
             {R"({"chatType":98304})", true},
             {R"({"chatType":16385},{"chatType":65536},{"chatType":"TEXT"},{"chatType":-1})", false},
             {R"("chatType")", false},
             {R"({"contents":"32769 burn redacted"})", false}}) {
        EXPECT_EQ(MayContainBurnContent(json), mayContain) << json.toStdString();
    }
    const QString broken = R"({"chatType":32769,"contents":"a")";
    EXPECT_EQ(RedactBurnText(broken), broken);
}

TEST(WindowCapsRegistry, TellsWhenTheNumberOfCapableWindowsChanges) {
    using BurnCaps = WindowCapsRegistry::BurnCaps;
    WindowCapsRegistry registry;
    std::vector<int> counts;
    registry.SetChangedCallback([&] { counts.push_back(registry.CountBurnCapableWindows()); });

    registry.SetWindowBurnCaps(kMainWindow, "doc1", BurnCaps::Yes);
    registry.SetWindowBurnCaps(kMainWindow, "doc2", BurnCaps::Yes);
    EXPECT_EQ(registry.GetWindowDocGen(kMainWindow), "doc2");
    registry.SetWindowBurnCaps(7, "doc", BurnCaps::Yes);
    registry.SetWindowBurnCaps(7, "doc", BurnCaps::No);
    registry.Forget(7);
    registry.Forget(kMainWindow);
    EXPECT_EQ(counts, std::vector<int>({1, 2, 1, 0}));
    EXPECT_FALSE(registry.HasBurnSupport(kMainWindow));
}
