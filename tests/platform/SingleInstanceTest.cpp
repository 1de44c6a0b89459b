#include "platform/SingleInstance.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>
#include <functional>
#include <memory>

using namespace std::chrono_literals;
using Start = SingleInstance::Start;

namespace {

class SingleInstanceTest : public testing::Test {
protected:
    // What another process would do, while this one goes on with its events.
    template <typename Result>
    Result InLaterStart(std::function<Result(SingleInstance&)> action) {
        Result result;
        const std::unique_ptr<QThread> process(QThread::create([&] {
            SingleInstance later(folder_);
            result = action(later);
        }));
        process->start();
        while (!process->wait(1)) QCoreApplication::processEvents();
        return result;
    }

    Start HandOver(const QString& message, std::chrono::milliseconds patience = 5s) {
        return InLaterStart<Start>([&](SingleInstance& later) { return later.Claim(message, patience); });
    }

    QTemporaryDir root_;
    // Longer than a socket's path may be.
    QString folder_ = root_.path() + "/" + QString(60, 'a') + "/" + QString(60, 'b');
};

}  // namespace

TEST_F(SingleInstanceTest, LaterStartsHandOverAndTheirMessagesWaitForTheReceiver) {
    SingleInstance running(folder_);
    ASSERT_EQ(running.Claim("unused"), Start::Only);
    const QString longMessage = "qz://" + QString(300'000, u'가');

    EXPECT_EQ(HandOver("first\nline"), Start::HandedOver);
    EXPECT_EQ(HandOver(""), Start::HandedOver);
    QStringList received;
    running.SetReceiver([&](const QString& message) { received.append(message); });
    EXPECT_EQ(received, QStringList({"first\nline", ""}));

    EXPECT_EQ(HandOver(longMessage), Start::HandedOver);
    EXPECT_EQ(received.value(2), longMessage);
}

TEST_F(SingleInstanceTest, ALaterStartTakesThePlaceOfAnEndingInstance) {
    auto ending = std::make_unique<SingleInstance>(folder_);
    ASSERT_EQ(ending->Claim(""), Start::Only);
    ending->StopListening();

    EXPECT_EQ(HandOver("nobody listens", 100ms), Start::Failed);

    QTimer::singleShot(100ms, [&] { ending.reset(); });
    EXPECT_EQ(HandOver("would be lost"), Start::Only);
}

TEST_F(SingleInstanceTest, ASuccessorWaitsForTheEndInsteadOfHandingOver) {
    auto old = std::make_unique<SingleInstance>(folder_);
    ASSERT_EQ(old->Claim(""), Start::Only);

    EXPECT_FALSE(InLaterStart<bool>([](SingleInstance& successor) { return successor.TakeOver(100ms); }));
    old.reset();
    EXPECT_TRUE(InLaterStart<bool>([](SingleInstance& successor) { return successor.TakeOver(0ms); }));
}

TEST_F(SingleInstanceTest, AnOutdatedStartHandsOverToTheOneThatComesInItsPlace) {
    SingleInstance next(folder_);
    QTimer::singleShot(100ms, [&] { EXPECT_EQ(next.Claim("", 0ms), Start::Only); });
    EXPECT_TRUE(InLaterStart<bool>([](SingleInstance& outdated) {
        return outdated.Claim("") == Start::Only && outdated.GiveWay("varnetalk://1");
    }));
    next.SetReceiver([](const QString& message) { EXPECT_EQ(message, "varnetalk://1"); });
    next.StopListening();
    EXPECT_EQ(HandOver("nobody listens", 0ms), Start::Failed);
    next.Listen();
    EXPECT_EQ(HandOver("varnetalk://1"), Start::HandedOver);
}

TEST_F(SingleInstanceTest, StartsAtOnceAfterACrashThatLeftTheSocket) {
    { SingleInstance makesTheFolder(folder_); }
    QFile socket(folder_ + "/instance.socket");
    ASSERT_TRUE(socket.open(QIODevice::WriteOnly));

    SingleInstance running(folder_);
    ASSERT_EQ(running.Claim("", 0ms), Start::Only);
    EXPECT_EQ(HandOver("heard"), Start::HandedOver);
}

TEST_F(SingleInstanceTest, SaysAtOnceWhenTheFolderCannotBeUsed) {
    SingleInstance nowhere("/proc/no/such/folder");
    EXPECT_EQ(nowhere.Claim(""), Start::NoFolder);
}
