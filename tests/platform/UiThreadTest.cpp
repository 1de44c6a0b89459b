#include "platform/UiThread.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <memory>
#include <stdexcept>
#include <thread>

TEST(PostToUi, RunsCallsInOrderOnTheUiThreadAndDropsThoseOfAReceiverThatIsGone) {
    const UiAnchor living;
    auto dying = std::make_unique<UiAnchor>();
    const auto payload = std::make_shared<int>(0);
    std::string ran;

    std::thread([&, dyingTarget = dying->GetTarget()] {
        PostToUi(living.GetTarget(), [&] { ran += "a"; });
        PostToUi(dyingTarget, [&, payload] { ran += "never"; });
        PostToUi(living.GetTarget(), [] { throw std::runtime_error("expected by this test"); });
        PostToUi(living.GetTarget(), [&] { ran += "b"; });
    }).join();
    dying.reset();
    EXPECT_EQ(ran, "");
    QCoreApplication::processEvents();

    EXPECT_EQ(ran, "ab");
    EXPECT_EQ(payload.use_count(), 1);
}

TEST(PostToUi, DestroysEveryCallOnTheUiThread) {
    struct Payload {
        ~Payload() { *isElsewhere |= std::this_thread::get_id() != uiThread; }
        std::thread::id uiThread;
        bool* isElsewhere;
    };
    const UiAnchor anchor;
    bool isElsewhere = false;
    int ran = 0;
    constexpr int kCalls = 20'000;
    std::thread poster([&, uiThread = std::this_thread::get_id()] {
        for (int i = 0; i < kCalls; ++i) {
            std::shared_ptr<Payload> payload(new Payload{uiThread, &isElsewhere});
            PostToUi(anchor.GetTarget(), [&ran, payload = std::move(payload)] { ++ran; });
        }
    });
    while (ran < kCalls) QCoreApplication::processEvents();
    poster.join();
    EXPECT_FALSE(isElsewhere);
}
