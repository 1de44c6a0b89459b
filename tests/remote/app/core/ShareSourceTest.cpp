#include "remote/app/core/ShareSourceChannel.h"

#include "tests/remote/app/FakeRunner.h"

using rcjson::Array;
using rcjson::Object;

TEST(ShareSourceList, KeepsWhatMakesSense) {
    rc::IconCache icons;
    const Object answer = {
        {"icons", Object{{"editor", "UE5H"}, {"bad", "?"}}},
        {"displays",
         Array{Object{{"id", 2.0}, {"primary", true}}, Object{{"id", "2"}}, Object{{"id", 3}}, 7}},
        {"windows", Array{Object{{"id", 5}, {"app", "Editor"}, {"iconKey", "editor"}},
                          Object{{"id", 6}, {"app", "Editor"}, {"title", "notes"}}, Object{{"id", 7}}}}};
    const rc::ShareSourceList list = rc::ShareSourceList::Parse(answer, icons);
    QStringList labels;
    for (const rc::ShareSource& source : list.GetAll()) {
        labels.append(source.GetKey() + " " + source.GetChoiceLabel());
    }
    EXPECT_EQ(labels, QStringList({"full:0 모든 모니터 (2대)", "display:2 주 디스플레이",
                                   "display:3 디스플레이 3", "window:5 Editor", "window:6 Editor — notes"}));
    EXPECT_EQ(list.windows[0].icon, "PNG");
    EXPECT_EQ(icons.size(), 1u);
    EXPECT_TRUE(rc::ShareSourceList::Parse("no list", icons).GetAll().empty());
}

TEST(ShareSourceChannel, KeepsAChoiceOnlyWhenTheRunnerHasTakenIt) {
    FakeRunner runner;
    rc::ShareSourceChannel sources(runner.channels.core.GetAppEnd());
    const rc::ShareSource window{.kind = rc::ShareSourceKind::Window, .id = 5, .label = "notes"};
    const auto select = [&] {
        bool isAnswered = false;
        sources.Select(window, {.approved = {}, .keepAwake = true}, [&](const auto&) { isAnswered = true; });
        EXPECT_TRUE(WaitUntil([&] { return isAnswered; }));
    };
    runner.answers["selectShareSource"] = rc::MethodAnswer::Error("SOURCE_GONE", "");
    select();
    EXPECT_FALSE(sources.selection.keepAwake);
    runner.answers.clear();
    select();
    EXPECT_TRUE(sources.selection.keepAwake);
    EXPECT_EQ(runner.WaitForCall("selectShareSource"),
              rcjson::Value(
                  Object{{"kind", "window"},
                         {"id", 5},
                         {"keepAwake", true},
                         {"approved", Array{Object{{"kind", "window"}, {"id", 5}, {"label", "notes"}}}}}));
}

TEST(ShareSourceChannel, HearsNoAnswerOnceItHasGone) {
    FakeRunner runner;
    bool isAnswered = false;
    rc::ShareSourceChannel(runner.channels.core.GetAppEnd()).List([&](const auto&...) { isAnswered = true; });
    runner.WaitForCall("listShareSources");
    runner.TellState("idle");  // the answer has come by then
    EXPECT_FALSE(isAnswered);
}
