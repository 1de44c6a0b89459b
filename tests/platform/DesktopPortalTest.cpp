#include "platform/DesktopPortal.h"

#include <gtest/gtest.h>

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <vector>

#include "tests/WaitUntil.h"
#include "tests/platform/OwnBus.h"
#include "tests/platform/OwnProcess.h"

using namespace std::chrono_literals;

namespace {

// The desktop, whose user is in the test's hands.
class Desktop : public QDBusVirtualObject {
public:
    Desktop() {
        qputenv("DBUS_SESSION_BUS_ADDRESS", ownBus_.GetAddress());
        bus_ = QDBusConnection::connectToBus(ownBus_.GetAddress(), "desktop");
        bus_.registerVirtualObject("/org/freedesktop/portal/desktop", this, QDBusConnection::SubPath);
        bus_.registerService("org.freedesktop.portal.Desktop");
    }
    ~Desktop() override { QDBusConnection::disconnectFromBus("desktop"); }

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection&) override {
        if (message.member() == "Close") {
            closed = message.path();
        } else {
            question = message;
        }
        return true;
    }

    QString AwaitQuestion() {
        question = {};
        EXPECT_TRUE(WaitUntil([&] { return question.type() == QDBusMessage::MethodCallMessage; }));
        const auto options = qdbus_cast<QVariantMap>(question.arguments().last());
        return QString("/org/freedesktop/portal/desktop/request/%1/%2")
            .arg(question.service().mid(1).replace('.', '_'), options["handle_token"].toString());
    }
    void Accept() { bus_.send(question.createReply()); }
    void Refuse() { bus_.send(question.createErrorReply(QDBusError::AccessDenied, "locked")); }
    void Answer(const QString& request, uint code) {
        QDBusMessage response =
            QDBusMessage::createSignal(request, "org.freedesktop.portal.Request", "Response");
        response << code << QVariantMap{{"uri", "file:///picture"}};
        bus_.send(response);
    }

    QDBusMessage question;
    QString closed;

private:
    const OwnBus ownBus_;
    QDBusConnection bus_{""};
};

void AskTheUser() {
    Desktop desktop;
    DesktopPortal portal;
    std::vector<QString> told;
    const auto ask = [&] {
        portal.Ask("org.freedesktop.portal.Screenshot", "Screenshot", {""}, {{"interactive", false}},
                   [&](const std::optional<QVariantMap>& results) {
                       told.push_back(results ? results->value("uri").toString() : "no");
                   });
        return desktop.AwaitQuestion();
    };
    const auto hasTold = [&] { return !told.empty(); };
    for (const auto& [code, answer] : {std::pair{0u, "file:///picture"}, {1u, "no"}, {2u, "no"}}) {
        const QString request = ask();
        desktop.Accept();
        desktop.Answer(request, code);
        ASSERT_TRUE(WaitUntil(hasTold));
        EXPECT_EQ(std::exchange(told, {}), std::vector<QString>{answer});
    }
    ask();
    desktop.Refuse();
    ASSERT_TRUE(WaitUntil(hasTold));
    EXPECT_EQ(told, std::vector<QString>{"no"});
}

void CallTheQuestionOff() {
    Desktop desktop;
    bool isTold = false;
    auto portal = std::make_unique<DesktopPortal>();
    portal->Ask("org.freedesktop.portal.Screenshot", "Screenshot", {""}, {}, [&](auto) { isTold = true; });
    const QString request = desktop.AwaitQuestion();
    portal.reset();
    Wait(100ms);
    EXPECT_EQ(desktop.closed, "") << "the desktop doesn't know the question yet";
    desktop.Accept();
    EXPECT_TRUE(WaitUntil([&] { return desktop.closed == request; }));
    desktop.Answer(request, 0);
    Wait(100ms);
    EXPECT_FALSE(isTold);
}

}  // namespace

TEST(DesktopPortal, TellsWhatTheUserHasAllowed) {
    RunInOwnProcess(AskTheUser);
}

TEST(DesktopPortal, TakesAQuestionBackOnceTheDesktopKnowsIt) {
    RunInOwnProcess(CallTheQuestionOff);
}
