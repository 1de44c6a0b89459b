#include "remote/runner/SingleInstanceOwner.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <QThread>

#include "tests/WaitUntil.h"

using Start = SingleInstance::Start;

namespace {

// What another process would do, while this one goes on with its events.
void InLaterStart(const std::function<void()>& action) {
    const std::unique_ptr<QThread> process(QThread::create(action));
    process->start();
    while (!process->wait(1)) QCoreApplication::processEvents();
}

}  // namespace

TEST(OwnDeviceStart, IsOneWithoutALinkOrWithALinkToAnOwnPc) {
    const QString own = "qzremote://own?code=abcd1234", tooLong = own + QString(4096, ' ');
    for (const auto& [arguments, launchUrl, isOwnDeviceStart] :
         std::vector<std::tuple<QStringList, QString, bool>>{
             {{}, "", true},
             {{"--flag", own, "qzremote://view?nonce=n"}, own, true},
             {{"qzremote://view?nonce=n", own}, "qzremote://view?nonce=n", false},
             {{"QZREMOTE://view?nonce=n", "qzremote:/"}, "", true},
             {{"qzremote://"}, "qzremote://", false},
             {{tooLong}, tooLong, true}}) {
        const std::string found = rc::FindLaunchUrl(arguments);
        EXPECT_EQ(found, launchUrl.toStdString());
        EXPECT_EQ(rc::IsOwnDeviceStart(found), isOwnDeviceStart) << found;
    }
}

TEST(SingleInstanceOwner, TakesWhatLaterStartsAskForOnceItHasAWindow) {
    const QTemporaryDir session;
    rc::SingleInstanceOwner owner(session.path());
    ASSERT_EQ(owner.TryAcquire(""), Start::Only);
    InLaterStart([&] {
        rc::SingleInstanceOwner later(session.path());
        EXPECT_EQ(later.TryAcquire("qzremote://own?code=abcd1234"), Start::HandedOver);
        EXPECT_EQ(later.TryAcquire("qzremote://view?nonce=n"), Start::HandedOver);
    });

    int activations = 0;
    std::vector<std::string> launches;
    owner.SetReceiver({.activate = [&] { ++activations; },
                       .launch = [&](const std::string& url) { launches.push_back(url); }});
    EXPECT_EQ(activations, 2);
    EXPECT_EQ(launches, std::vector<std::string>{"qzremote://own?code=abcd1234"}) << "and no other link";
}

TEST(SingleInstanceOwner, IsActivatedByOthersButNotByItself) {
    const QTemporaryDir session;
    rc::SingleInstanceOwner owner(session.path());
    rc::SingleInstanceOwner other(session.path());
    std::vector<bool> answers;
    const auto ask = [&](rc::SingleInstanceOwner& who) {
        const size_t before = answers.size();
        who.ActivateOwner([&](bool isActivated) { answers.push_back(isActivated); });
        ASSERT_TRUE(WaitUntil([&] { return answers.size() > before; }));
    };
    ask(other);
    ASSERT_EQ(owner.TryAcquire(""), Start::Only);
    ask(owner);
    ask(other);
    owner.StopListening();
    ask(other);
    EXPECT_EQ(answers, std::vector<bool>({false, false, true, false}));
}
