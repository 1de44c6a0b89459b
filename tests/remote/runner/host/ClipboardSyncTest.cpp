#include "remote/runner/host/ClipboardSync.h"

#include <gtest/gtest.h>

#include "tests/platform/FakeClipboard.h"

namespace rc {
namespace {

// Texts lie with a program that answers when the test wants it to.
class SlowClipboard : public FakeClipboard {
public:
    void ReadText(std::function<void(const QString& text)> onRead) override {
        questions.push_back([onRead = std::move(onRead), text = GetText()] { onRead(text); });
    }
    void Answer() {
        for (const auto& question : std::exchange(questions, {})) question();
    }

    std::vector<std::function<void()>> questions;
};

class ClipboardSyncTest : public testing::Test {
protected:
    // What the viewer gets of it.
    std::vector<std::string> Copy(const QString& text) {
        sent_.clear();
        clipboard_.WriteText(text);
        sync_.Poll();
        clipboard_.Answer();
        return sent_;
    }

    using Texts = std::vector<std::string>;
    Texts sent_;
    SlowClipboard clipboard_;
    ClipboardSync sync_{clipboard_, [this](const std::string& text) { sent_.push_back(text); }};
};

TEST_F(ClipboardSyncTest, SendsWhatIsCopiedFromThenOnAlsoWhileTheOldProgramHangs) {
    clipboard_.WriteText("before");
    sync_.Poll();
    EXPECT_EQ(Copy("new"), Texts{"new"});

    sync_.Pause();
    EXPECT_EQ(Copy("while a window was shown"), Texts{});
    EXPECT_EQ(Copy("after"), Texts{"after"});
}

TEST_F(ClipboardSyncTest, PutsTheSameTextThereAgainWhenSomethingElseHasTakenItsPlace) {
    Copy("");
    for (const QString& other : {QString(), QString(1024 * 1024 + 1, 'x')}) {
        sync_.Apply("A");
        EXPECT_EQ(clipboard_.GetText(), "A");
        EXPECT_EQ(Copy(other), Texts{});
    }
    sync_.Apply("A");
    EXPECT_EQ(clipboard_.GetText(), "A");
    EXPECT_EQ(Copy("A"), Texts{}) << "it came from there";
}

}  // namespace
}  // namespace rc
