#include <random>
#include <thread>

#include "tests/messenger/mentions/IndexTest.h"
#include "tests/messenger/store/KillProcess.h"

namespace {

class IndexKillTest : public IndexTest {
protected:
    // Indexes until it is killed, in one of its next steps.
    void IndexAndDie(int fullSteps, std::chrono::microseconds moment) {
        chats.Reopen();
        assist.Reopen();
        CLocalIndexer interrupted("kim");
        while (fullSteps-- > 0) interrupted.Step(*chats, nullptr, *assist);
        std::thread([moment] {
            std::this_thread::sleep_for(moment);
            raise(SIGKILL);
        }).detach();
        while (true) interrupted.Step(*chats, nullptr, *assist);
    }
};

}  // namespace

// At other moments than always the same: --gtest_shuffle --gtest_repeat=10
TEST_F(IndexKillTest, LeavesAnIndexThatGoesOnWhereItWas) {
    constexpr int kChats = 3000;
    constexpr int kKills = 6;
    Join("R1");
    chats->RunInTransaction([&] {
        for (int number = 0; number < kChats; ++number) {
            const std::string mention = number % 50 == 0 ? Mentioning({"kim"}) : "{}";
            Say("R1", {std::to_string(100'000 + number), "text " + std::to_string(number), mention});
        }
        return true;
    });
    std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
    for (int kill = 0; kill < kKills; ++kill) {
        // Some that are indexed already, and some that aren't.
        chats->ExecBound("UPDATE chats SET contents = contents || ' again' WHERE rowid % 20 = ?", kill);
        chats->ExecBound("DELETE FROM chats WHERE rowid % 100 = ?", 99 - kill);
        chats.Close();
        assist.Close();
        const int fullSteps = random() % 12;
        const std::chrono::microseconds moment(random() % 50'000);
        ASSERT_TRUE(KillWhileWorking([&] { IndexAndDie(fullSteps, moment); }, std::chrono::seconds(60)));
        chats.Reopen();
        assist.Reopen();
    }
    EXPECT_FALSE(Drain().writeFailed);
    EXPECT_TRUE(assist->Exec("INSERT INTO searchFts (searchFts) VALUES ('integrity-check')"));
    const std::string interrupted = Docs() + Mentions();
    assist = {};
    Drain();
    EXPECT_EQ(interrupted, Docs() + Mentions());
}
