#include "remote/runner/line/TlsRelayChannel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <future>
#include <mutex>
#include <thread>

#include "platform/Clock.h"
#include "platform/ManualClock.h"
#include "tests/remote/runner/line/TestRelay.h"

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using Connection = TestRelay::Connection;

namespace {

// So long is a second here.
constexpr auto kSecond = 50ms;

std::string Join(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    return text;
}

class TlsRelayChannelTest : public testing::Test {
protected:
    TlsRelayChannelTest() {
        channel_.SetCallbacks(
            {.onFrame = [this](const rc::Frame& frame) { Note(frame.body); },
             .onHelloAccepted = [this](const rcjson::Value& reply) { Note(rcjson::Serialize(reply)); },
             .onStatus =
                 [this](bool connected, bool final, const std::string& message) {
                     Note((connected ? "up: " : final ? "over: " : "down: ") + message);
                 }});
    }

    bool Start(uint16_t port) {
        news_.clear();
        return channel_.Start(MakeConfig(port));
    }

    static rc::RelayChannelConfig MakeConfig(uint16_t port) {
        return {.host = "localhost",
                .port = port,
                .channel = "ctrl",
                .sessionToken = "session",
                .tokenDeadlineMs = TickMs() + 60'000,
                .features = {"a", "b"},
                .mediaTypes = {1}};
    }

    void Note(std::string news) {
        const std::lock_guard lock(mutex_);
        news_.push_back(std::move(news));
        hasNews_.notify_all();
    }

    // All that the channel told until it told this; takes it out.
    std::string WaitFor(const std::string& awaited) {
        std::unique_lock lock(mutex_);
        const auto find = [&] { return std::ranges::find(news_, awaited); };
        if (!hasNews_.wait_for(lock, 10s, [&] { return find() != news_.end(); })) {
            ADD_FAILURE() << "The channel never told this: " << awaited;
            return Join(news_);
        }
        const auto end = find() + 1;
        const std::string told = Join({news_.begin(), end});
        news_.erase(news_.begin(), end);
        return told;
    }

    std::mutex mutex_;
    std::condition_variable hasNews_;
    std::vector<std::string> news_;
    rc::TlsRelayChannel channel_{kSecond};
};

}  // namespace

TEST_F(TlsRelayChannelTest, SaysHelloAndCarriesFramesBothWays) {
    TestRelay relay([&](Connection& connection) {
        EXPECT_EQ(connection.hello.id, 1);
        EXPECT_EQ(connection.hello.body,
                  R"({"channel":"ctrl","features":["a","b"],"maxV":1,"mediaTypes":[1],"minV":1,)"
                  R"("token":"session","v":1})");
        // The first frames come in one piece with the reply, the next one byte by byte.
        connection.GetLine().Write(*MakeWireFrame(rc::RC_HELLO, 1, TestRelay::kWelcome) +
                                   *MakeWireFrame(7, 1, "first") + *MakeWireFrame(7, 2, ""));
        const std::string slow = *MakeWireFrame(7, 3, "slow");
        for (const char& byte : slow) connection.GetLine().Write({&byte, 1});
        while (true) connection.Send(8, connection.Read().body + "!");
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    EXPECT_FALSE(Start(relay.GetPort()));

    EXPECT_EQ(WaitFor("slow"), "{\"errorCode\":0,\"v\":1}\nup: ctrl\nfirst\n\nslow\n");
    EXPECT_TRUE(channel_.IsConnected());
    EXPECT_EQ(channel_.NextRequestId(), 2);

    channel_.SendFrame(7, 1, "one");
    EXPECT_TRUE(channel_.SendMedia(2, "two", false));
    EXPECT_EQ(WaitFor("two!"), "one!\ntwo!\n");
    channel_.Stop();
    EXPECT_FALSE(channel_.IsConnected());

    ASSERT_TRUE(Start(relay.GetPort()));
    EXPECT_EQ(WaitFor("up: ctrl"), "{\"errorCode\":0,\"v\":1}\nup: ctrl\n");
}

TEST_F(TlsRelayChannelTest, TakesItsPlaceAgainAfterEveryDropAndSendsWhatWaits) {
    TestRelay relay([&](Connection& connection) {
        const std::string number = std::to_string(connection.GetNumber());
        connection.Accept(R"({"errorCode":0,"resume":{"resumeToken":"first","epoch":1}})");
        connection.Send(rc::RC_HELLO, R"({"resume":{"resumeToken":"next)" + number + R"(","epoch":2}})");
        connection.Send(rc::RC_HELLO, R"({"resume":{"resumeToken":"late","epoch":1}})");
        connection.Send(7, connection.hello.body);
        connection.Send(7, connection.Read().body);
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    channel_.SendFrame(7, 1, "0");
    for (int drop = 0; drop < 10; ++drop) {
        const std::string number = std::to_string(drop);
        const std::string told = WaitFor(number);
        const std::string ticket =
            drop == 0 ? R"("token":"session")"
                      : R"("resume":{"resumeToken":"next)" + std::to_string(drop - 1) + R"("})";
        EXPECT_THAT(told, testing::HasSubstr(ticket));
        EXPECT_EQ(WaitFor("down: 연결 끊김 — 재접속 시도"), "down: 연결 끊김 — 재접속 시도\n");
        EXPECT_FALSE(channel_.SendMedia(1, "nobody is there", true));
        channel_.SendFrame(7, 1, std::to_string(drop + 1));
    }
}

TEST_F(TlsRelayChannelTest, TriesAgainOnlyWhenTheRelayMayAcceptLater) {
    struct Case {
        std::string reply;
        std::string told;
        bool isSessionOver = false;
    };
    for (const auto& [reply, told, isSessionOver] :
         std::vector<Case>{{R"({"errorCode":2})", "over: relay HELLO 거부(2)", true},
                           {R"({"errorCode":3})", "over: relay HELLO 거부(3)"},
                           {R"({"errorCode":6})", "over: relay HELLO 거부(6)"},
                           {R"({"errorCode":0,"v":2})", "over: 지원하지 않는 프로토콜 버전(2)"},
                           {R"({"errorCode":5})", "down: relay HELLO 거부(5)"},
                           {R"({"v":1})", "down: relay HELLO 거부(-1)"},
                           {R"([0])", "down: HELLO 응답 파싱 실패"}}) {
        TestRelay relay([&](Connection& connection) { connection.Accept(reply); });
        ASSERT_TRUE(Start(relay.GetPort()));

        EXPECT_EQ(WaitFor(told), told + "\n");
        EXPECT_EQ(channel_.IsSessionOver(), isSessionOver);
        if (told.starts_with("down")) {
            EXPECT_EQ(WaitFor(told), told + "\n");
        }
        EXPECT_FALSE(channel_.WasLost());
        channel_.Stop();
    }
}

TEST_F(TlsRelayChannelTest, SaysWhatIsWrongWithARelay) {
    struct Case {
        std::string told;
        std::function<void(LocalServer::Connection&)> serve;
        ServerCertificate certificate = Authority::GetTrusted().Issue("localhost");
    };
    const auto stay = [](LocalServer::Connection& line) {
        while (true) line.ReadRecord();
    };
    for (const auto& [told, serve, certificate] : std::vector<Case>{
             {"HELLO 응답 전 연결 종료", [](auto& line) { line.ReadRecord(); }},
             {"HELLO 응답 시간 초과", stay},
             {"HELLO 이전 프레임 수신", [](auto& line) { line.Write(*MakeWireFrame(7, 1, "{}")); }},
             {"HELLO 응답 캐리지 위반", [](auto& line) { line.Write("\x52\x01\x80\x00\x01\x00\x00\x01"sv); }},
             {"TLS 핸드셰이크 실패", stay, Authority::GetTrusted().Issue("other.example")},
             {"TLS 핸드셰이크 실패", stay,
              Authority::GetTrusted().Issue("localhost", Authority::Validity::Expired)}}) {
        const LocalServer server(serve, certificate);
        ASSERT_TRUE(Start(server.GetPort()));
        EXPECT_EQ(WaitFor("down: " + told), "down: " + told + "\n");
        channel_.Stop();
    }

    LocalServer curious(stay);
    curious.AskForCertificates();
    ASSERT_TRUE(Start(curious.GetPort()));
    WaitFor("down: relay 가 클라이언트 인증서를 요구함");
    channel_.Stop();

    asio::io_context context;
    const asio::ip::tcp::acceptor silent(context, {asio::ip::address_v4::loopback(), 0});
    ASSERT_TRUE(Start(silent.local_endpoint().port()));
    WaitFor("down: 핸드셰이크 수신 실패");
}

TEST_F(TlsRelayChannelTest, GivesUpWhenNothingCanBringTheSessionBack) {
    ManualClock clock;
    auto relay = std::make_unique<TestRelay>([&](Connection& connection) {
        connection.Accept();
        connection.Read();
    });
    const uint16_t port = relay->GetPort();

    ASSERT_TRUE(Start(port));
    WaitFor("up: ctrl");
    relay.reset();
    WaitFor("down: 연결 끊김 — 재접속 시도");
    clock.Advance(300 * kSecond);
    WaitFor("down: relay 연결 실패");
    clock.Advance(1ms);
    WaitFor("over: 세션 복구 실패(grace 만료)");
    EXPECT_TRUE(channel_.WasLost());
    channel_.Stop();

    ASSERT_TRUE(Start(port));
    WaitFor("down: relay 연결 실패");
    clock.Advance(60s);
    WaitFor("over: 세션 수립 실패(토큰 만료)");
    EXPECT_FALSE(channel_.WasLost());
}

TEST_F(TlsRelayChannelTest, OffersItsLastTokenUntilTheRelayRefusesIt) {
    ManualClock clock;
    const std::string token = "r.eyJleHAiOjE3fQ.x";  // expired in 1970, as this PC sees it
    const std::vector<std::string> replies = {TestRelay::kWelcome, R"({"errorCode":5})", "",
                                              R"({"errorCode":3})"};
    TestRelay relay([&](Connection& connection) {
        const bool hasToken = connection.hello.body.find(token) != std::string::npos;
        EXPECT_EQ(hasToken, connection.GetNumber() > 0);
        const std::string& reply = replies.at(connection.GetNumber());
        if (reply.empty()) return;
        connection.Accept(reply);
        connection.Read();
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    WaitFor("up: ctrl");
    channel_.SetResumeToken(token, 1);
    clock.Advance(20min);
    channel_.SendFrame(7, 1, "drop the line");

    EXPECT_EQ(WaitFor("over: relay HELLO 거부(3)"),
              "down: 연결 끊김 — 재접속 시도\ndown: relay HELLO 거부(5)\n"
              "down: HELLO 응답 전 연결 종료\nover: relay HELLO 거부(3)\n");
    EXPECT_TRUE(channel_.WasLost());
}

TEST_F(TlsRelayChannelTest, IsLostWithoutAnyTokenToComeBackWith) {
    ManualClock clock;
    TestRelay relay([&](Connection& connection) {
        connection.Accept();
        connection.Read();
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    WaitFor("up: ctrl");
    clock.Advance(60s);
    channel_.SendFrame(7, 1, "drop the line");

    EXPECT_EQ(WaitFor("over: 재접속 자격 소진"), "down: 연결 끊김 — 재접속 시도\nover: 재접속 자격 소진\n");
    EXPECT_TRUE(channel_.WasLost());
    channel_.SendFrame(7, 1, "too late");
    std::promise<void> isPosted;
    channel_.Post([&] { isPosted.set_value(); });
    isPosted.get_future().get();
}

TEST_F(TlsRelayChannelTest, ClosesOnceTheRelayHasEverything) {
    std::promise<size_t> taken;
    TestRelay relay([&](Connection& connection) {
        connection.Accept();
        connection.Send(7, "never read by itself");
        size_t size = 0;
        try {
            while (true) size += connection.Read().body.size();
        } catch (const std::system_error&) {
            taken.set_value(size);
        }
    });
    rc::TlsRelayChannel channel(5s);
    std::promise<void> isConnected, isClosed;
    channel.SetCallbacks({.onHelloAccepted = [&](const rcjson::Value&) { isConnected.set_value(); }});
    ASSERT_TRUE(channel.Start(MakeConfig(relay.GetPort())));
    isConnected.get_future().get();

    for (int i = 0; i < 30; ++i) channel.SendFrame(7, 1, std::string(100'000, 'x'));
    channel.FlushAndClose([&] { isClosed.set_value(); });
    channel.SendFrame(7, 1, "too late");

    isClosed.get_future().get();
    EXPECT_EQ(taken.get_future().get(), 3'000'000);
}

TEST_F(TlsRelayChannelTest, DoesNotWaitForARelayThatReadsNothing) {
    std::promise<void> isOver;
    std::atomic<int> connections = 0;
    TestRelay relay([&](Connection& connection) {
        ++connections;
        connection.Accept();
        if (connection.GetNumber() == 0) return isOver.get_future().wait();
        while (true) connection.Send(7, std::to_string(connection.Read().id));
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    WaitFor("up: ctrl");

    // More than what the system and the queue hold.
    for (int i = 1; i <= 20; ++i) channel_.SendFrame(7, i, std::string(1'000'000, 'x'));
    WaitFor("down: 연결 끊김 — 재접속 시도");
    WaitFor("20");
    isOver.set_value();
}

TEST_F(TlsRelayChannelTest, LeavesALineWhoseOtherEndIsGoneWithoutAWord) {
    TestRelay relay([&](Connection& connection) {
        connection.Accept();
        connection.Read();
        connection.GetLine().FallSilent();
        connection.Read();
    });
    ASSERT_TRUE(Start(relay.GetPort()));
    channel_.SendFrame(7, 1, "the last thing to be sent");
    WaitFor("down: 연결 끊김 — 재접속 시도");
    WaitFor("up: ctrl");
}

TEST_F(TlsRelayChannelTest, StopsAtOnceAtAnyMoment) {
    TestRelay relay([&](Connection& connection) {
        connection.Accept();
        while (true) connection.Send(7, connection.Read().body);
    });
    std::atomic<bool> isOver = false;
    std::thread sender([&] {
        while (!isOver) {
            channel_.SendFrame(7, channel_.NextRequestId(), "frame");
            channel_.SendMedia(1, std::string(1000, 'x'), false);
        }
    });
    for (int round = 0; round < 60; ++round) {
        ASSERT_TRUE(Start(relay.GetPort()));
        std::this_thread::sleep_for(round * 200us);
        if (round % 3 == 0) channel_.FlushAndClose([] {});

        const auto start = std::chrono::steady_clock::now();
        channel_.Stop();
        EXPECT_LT(std::chrono::steady_clock::now() - start, 500ms);
        const size_t told = news_.size();
        std::this_thread::sleep_for(1ms);
        EXPECT_EQ(news_.size(), told);
    }
    isOver = true;
    sender.join();
}
