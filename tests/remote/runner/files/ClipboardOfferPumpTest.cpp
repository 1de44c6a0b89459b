#include "remote/runner/files/ClipboardOfferPump.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>
#include <optional>
#include <utility>
#include <vector>

#include "platform/Folders.h"
#include "remote/runner/files/StagingArea.h"
#include "tests/platform/FakeClipboard.h"

using namespace rcfile;
using Send = ClipboardOfferPump::Send;

namespace {

class ClipboardOfferPumpTest : public ::testing::Test {
protected:
    QString Make(const QString& name) const {
        ReplaceFile(folder_.filePath(name), "content");
        return folder_.filePath(name);
    }

    // As this program does, or another one.
    QString MakeReceived() const {
        QDir(folder_.path()).mkpath("staging/transfer");
        return Make("staging/transfer/3");
    }

    void RunPosted() {
        for (const auto& call : std::exchange(posted_, {})) call();
    }

    // What the next two ticks offer: the clipboard answers between them.
    std::vector<QStringList> Tick(Send answer = Send::Sent) {
        std::vector<QStringList> offers;
        for (int i = 0; i < 2; ++i) {
            pump_->Tick([&](const QStringList& paths) {
                offers.push_back(paths);
                return answer;
            });
            RunPosted();
        }
        return offers;
    }

    const QTemporaryDir folder_;
    const QString one_ = Make("1");
    const QString two_ = Make("2");
    const QString received_ = MakeReceived();
    StagingArea staging_{folder_.filePath("staging")};
    FakeClipboard clipboard_;
    std::vector<std::function<void()>> posted_;
    std::optional<ClipboardOfferPump> pump_{std::in_place, clipboard_, staging_,
                                            [this](auto call) { posted_.push_back(std::move(call)); }};
};

using Offers = std::vector<QStringList>;

}  // namespace

TEST_F(ClipboardOfferPumpTest, OffersWhatIsCopiedOnce) {
    clipboard_.WriteFiles({one_});
    pump_->Prime();
    RunPosted();
    EXPECT_EQ(Tick(), Offers()) << "it lay there before the session";

    clipboard_.WriteFiles({one_, two_});
    EXPECT_EQ(Tick(), Offers({{one_, two_}}));
    clipboard_.WriteFiles({one_, two_});
    EXPECT_EQ(Tick(), Offers());
    clipboard_.WriteFiles({});
    EXPECT_EQ(Tick(), Offers());
    clipboard_.WriteFiles({one_, two_});
    EXPECT_EQ(Tick(Send::Refused), Offers({{one_, two_}}));
    EXPECT_EQ(Tick(), Offers());
}

TEST_F(ClipboardOfferPumpTest, OffersASetUntilItIsTakenOrReplaced) {
    clipboard_.WriteFiles({one_});
    EXPECT_EQ(Tick(Send::Busy), Offers({{one_}}));
    EXPECT_EQ(Tick(Send::Busy), Offers({{one_}, {one_}}));
    clipboard_.WriteFiles({two_});
    Tick(Send::Busy);
    EXPECT_EQ(Tick(), Offers({{two_}}));
}

TEST_F(ClipboardOfferPumpTest, KnowsWhatCameFromTheOtherEnd) {
    ASSERT_TRUE(WriteClipboardFiles(clipboard_, {received_}));
    EXPECT_EQ(Tick(), Offers()) << "offered back, or to another customer";
    pump_->NoteWritten({received_}, "digest");
    EXPECT_TRUE(pump_->IsLastPublished("digest"));
    EXPECT_FALSE(pump_->IsLastPublished("another"));

    clipboard_.WriteFiles({two_});
    EXPECT_FALSE(pump_->IsLastPublished("digest")) << "something else would be pasted";
    EXPECT_FALSE(WriteClipboardFiles(clipboard_, {folder_.filePath("missing")}));
}

TEST_F(ClipboardOfferPumpTest, OffersWhatIsCopiedWhileReceivedFilesAreNoted) {
    ASSERT_TRUE(WriteClipboardFiles(clipboard_, {received_}));
    clipboard_.WriteFiles({two_});
    pump_->NoteWritten({received_}, "digest");
    EXPECT_EQ(Tick(), Offers({{two_}}));
}

TEST_F(ClipboardOfferPumpTest, IgnoresAnswersThatComeTooLate) {
    clipboard_.WriteFiles({one_});
    pump_->Tick({});
    ASSERT_TRUE(WriteClipboardFiles(clipboard_, {received_}));
    pump_->NoteWritten({received_}, "digest");
    RunPosted();
    EXPECT_EQ(Tick(), Offers());

    clipboard_.WriteFiles({one_});
    pump_->Tick({});
    pump_.reset();
    RunPosted();
}
