#include "remote/runner/files/TransferEndpoint.h"

#include <gmock/gmock.h>

#include <QTemporaryDir>

#include "platform/Folders.h"
#include "platform/UiThread.h"
#include "remote/runner/files/FileSet.h"
#include "remote/runner/files/TransferMessages.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/JoinedChannels.h"

using namespace rcfile;
using ::testing::ElementsAre;

TEST(TransferEndpoint, AsksWhoShowsHisPcAboutWhatSomebodySendsBeforeWhatHeHasMerelyCopied) {
    const QTemporaryDir folder;
    for (const char* name : {"copied", "sent"}) ReplaceFile(folder.filePath(name), "x");
    std::vector<std::string> told;
    int64_t askId = 0;
    const auto hear = [&](const rcjson::Value& event) {
        const std::string kind = event.GetString("kind");
        if (kind == "error" || kind == "askClosed") told.push_back(kind);
        if (kind != "ask") return;
        askId = event.GetInt("askId");
        told.push_back(event.Find("names")->AsArray().front().AsString());
    };
    const UiAnchor anchor;
    FakeClipboard clipboard;
    JoinedChannels line;
    TransferEndpoint host(
        line.Make(JoinedChannels::Host), clipboard,
        {.session = {}, .end = End::Host, .mayAsk = [] { return true; }},
        [&](const rcjson::Object& event) { PostToUi(anchor.GetTarget(), [&hear, event] { hear(event); }); });
    const auto wait = [&](size_t count) { return WaitUntil([&] { return told.size() == count; }); };
    const auto viewer = line.Make(JoinedChannels::Viewer);
    viewer->Start({.channel = "file"});
    host.Start();
    host.SendFiles({"nothing"}, "explicit");
    ASSERT_TRUE(wait(1)) << "so it has begun";

    clipboard.WriteFiles({folder.filePath("copied")});
    ASSERT_TRUE(WaitUntil([&] {
        host.Tick();
        return told.size() == 2;
    }));
    const Manifest sent = CollectEntries({folder.filePath("sent")}).manifest;
    viewer->SendJson(RC_FILE_OFFER, 0, WriteOffer(MakeOffer(1, "explicit", sent, "")));
    ASSERT_TRUE(wait(4));
    host.Tick();
    host.SendFiles({"nothing"}, "explicit");
    ASSERT_TRUE(wait(5));
    host.RespondFileAsk(askId, false);
    host.Tick();
    ASSERT_TRUE(wait(6));
    EXPECT_THAT(told, ElementsAre("error", "copied", "askClosed", "sent", "error", "copied"));
}
