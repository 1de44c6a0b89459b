#include "messenger/net/NetworkManager.h"

#include <gtest/gtest.h>

#include <asio/ip/tcp.hpp>
#include <functional>
#include <future>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "messenger/net/SeedPacket.h"
#include "platform/net/WireFrame.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"

using namespace std::chrono_literals;
using Peer = LocalServer::Connection;

namespace {

std::string Frame(const std::string& body) {
    return MakeWireFrame(0x0280, 0, body).value();
}

// Only the header of a frame whose body would have that length.
std::string Announce(size_t length) {
    return {'\x02', '\x80', char(length >> 16), char(length >> 8), char(length), 0, 0, 0};
}

// A line to a server of the test's own. Whatever it tells is written down in one row, so that the order
// shows.
class NetworkManagerTest : public testing::Test, IKelTransportListener {
protected:
    NetworkManagerTest() { StartAnew(); }

    void StartAnew() {
        manager.emplace(network, 100ms);
        manager->SetListener(this);
        heard.clear();
    }
    void Connect(const std::function<void(Peer&)>& serve) {
        StartAnew();
        server = std::make_unique<LocalServer>(serve);
        manager->Connect({.host = "localhost", .port = server->GetPort(), .expectWelcome = true});
    }
    void ConnectForPackets(const std::function<void(Peer&)>& serve) {
        StartAnew();
        manager->SetSeedKey({1, 2, 3});
        readsPackets = true;
        server = std::make_unique<LocalServer>(serve);
        manager->Connect(
            {.host = "localhost", .port = server->GetPort(), .framing = KelFraming::SeedPackets});
    }
    void ConnectToGreeter(const std::function<void(Peer&)>& serve) {
        Connect([serve](Peer& peer) {
            peer.Write("WhoAU?\n");
            serve(peer);
        });
    }
    bool Hears(const std::string& end) {
        return WaitUntil([&] { return heard.ends_with(end); });
    }

    std::unique_ptr<LocalServer> server;
    NetworkThread network;
    std::optional<NetworkManager> manager;
    std::string heard;
    bool readsPackets = false;

private:
    void OnTransportState(ConnectAttempt, KelTransportState state) override {
        heard += std::to_string(static_cast<int>(state)) + " ";
    }
    void OnTransportFrames(ConnectAttempt, const std::string& frames) override {
        if (readsPackets) {
            heard += frames + " ";
            return;
        }
        std::string_view rest = frames;
        while (const auto frame = ParseWireFrame(rest)) {
            heard += frame->body.size() < 100 ? std::string(frame->body)
                                              : std::to_string(frame->body.size()) + " bytes";
            heard += " ";
        }
        EXPECT_EQ(rest, "");
    }
    void OnTransportError(ConnectAttempt, int code, const QString& text) override {
        heard += text.toStdString() + " (" + std::to_string(code) + ") ";
    }
};

}  // namespace

TEST_F(NetworkManagerTest, HandsOverAllThatCameBeforeTheEndAndSaysWhyItCame) {
    struct Case {
        std::function<void(Peer&)> end;
        std::string news;
        QString reason;
    };
    for (const auto& [end, news, reason] : std::vector<Case>{
             {[](Peer&) {}, "연결 종료됨 (0) ", "서버가 연결 종료(FIN)"},
             {[](Peer& peer) { peer.SayGoodbye(); }, "연결 종료됨 (0) ", "서버 TLS 종료 통지(close_notify)"},
             {[](Peer& peer) { peer.Write(Announce(4) + "{\"a"); }, "KEL 페이로드 수신 불완전 (0) ",
              "서버가 연결 종료(FIN)"},
             {[](Peer& peer) { peer.Write(Announce(0xA00001)); }, "잘못된 KEL 패킷 길이 (0) ",
              "프로토콜 오류(패킷 길이/불완전 수신)"}}) {
        ConnectToGreeter([end](Peer& peer) {
            peer.Write(Frame("one") + Frame("two"));
            end(peer);
        });

        EXPECT_TRUE(Hears(" 0 ")) << news;
        EXPECT_EQ(heard, "1 2 one two " + news + "0 ");
        EXPECT_EQ(manager->GetDisconnectReasonText(), reason);
        EXPECT_FALSE(manager->SendFrame(1, 1, ""));
    }
}

TEST_F(NetworkManagerTest, NamesASystemErrorByItsKnownNumber) {
    std::promise<void> received;
    ConnectToGreeter([&](Peer& peer) {
        peer.Write(Frame("one"));
        received.get_future().wait();
        peer.Reset();
    });
    ASSERT_TRUE(Hears("one "));
    received.set_value();

    EXPECT_TRUE(Hears("0 "));
    EXPECT_EQ(manager->GetDisconnectReasonText(), "수신 오류 WSA=10054 연결 리셋(RST)");
}

TEST_F(NetworkManagerTest, TakesEveryGreetingAndNoneButRefusesAnotherOne) {
    const std::string connected = "1 2 one ", refused = "1 Welcome 핸드셰이크 실패 (0) 3 ";
    for (const auto& [records, news] : std::vector<std::pair<std::vector<std::string>, std::string>>{
             {{"WhoAU?\n" + Frame("one")}, connected},
             {{"WhoAU?\nWhoAU?\n", Frame("one")}, connected},
             {{"Who", "AU?\n", "WhoAU?", "\n", "WhoAU?\n" + Frame("one")}, connected},
             {{"WhoAU!\n"}, refused},
             {{"Who"}, refused},
             {{}, refused}}) {
        Connect([&records = records](Peer& peer) {
            for (const std::string& record : records) {
                peer.Write(record);
                std::this_thread::sleep_for(1ms);
            }
        });

        EXPECT_TRUE(WaitUntil([&] { return heard.size() >= news.size(); }));
        EXPECT_EQ(heard.substr(0, news.size()), news);
    }

    Connect([](Peer& peer) { peer.Read(1); });
    EXPECT_TRUE(Hears("1 2 "));
}

TEST_F(NetworkManagerTest, GreetsFirstWhereTheServerWantsIt) {
    std::promise<std::string> sent;
    server = std::make_unique<LocalServer>([&](Peer& peer) {
        const std::string greeting = peer.Read(7);
        peer.Write("WhoAU?\n");
        sent.set_value(greeting + peer.Read(10));
    });
    manager->Connect(
        {.host = "localhost", .port = server->GetPort(), .expectWelcome = true, .sendHello = true});
    ASSERT_TRUE(Hears("2 "));
    EXPECT_TRUE(manager->SendFrame(0x0A09, 0x000102, "{}"));

    EXPECT_EQ(sent.get_future().get(), std::string("Hello?\n\x0A\x09\0\0\x02\0\x01\x02{}", 17));
}

TEST_F(NetworkManagerTest, FindsTheFramesWhereverTheRecordsEnd) {
    std::mt19937 random(20260301);
    std::string stream = "WhoAU?\n", expected = "1 2 ";
    for (int number = 0; number < 2000; ++number) {
        std::string body = std::to_string(number);
        if (number % 100 == 0) body.resize(random() % 50'000 + 100, 'x');
        stream += Frame(body);
        expected += (body.size() < 100 ? body : std::to_string(body.size()) + " bytes") + " ";
    }
    Connect([stream, random](Peer& peer) mutable {
        for (size_t sent = 0; sent < stream.size();) {
            const std::string record = stream.substr(sent, random() % 1000 + 1);
            peer.Write(record);
            sent += record.size();
        }
        peer.Read(1);
    });

    EXPECT_TRUE(WaitUntil([&] { return heard.size() >= expected.size(); }));
    EXPECT_EQ(heard, expected);
}

TEST_F(NetworkManagerTest, TakesTheLongestFrameThereIs) {
    ConnectToGreeter([](Peer& peer) {
        peer.Write(Announce(0xA00000) + std::string(0xA00000, 'x') + Frame("one"));
        peer.Read(1);
    });

    EXPECT_TRUE(Hears("10485760 bytes one "));
}

TEST_F(NetworkManagerTest, RefusesFramesWhileTooMuchWaits) {
    for (const auto& [size, limit] : {std::pair(0xF00000, 6), std::pair(10, 1000)}) {
        std::promise<void> end;
        ConnectToGreeter([&](Peer& peer) {
            end.get_future().wait();
            peer.Reset();
        });
        ASSERT_TRUE(Hears("2 "));

        // Too large for any socket's buffer, so that everything behind it waits too.
        EXPECT_TRUE(manager->SendFrame(1, 1, std::string(0xF00000, 'x')));
        int taken = 1;
        while (taken < 2000 && manager->SendFrame(1, 1, std::string(size, 'x'))) ++taken;

        EXPECT_EQ(taken, limit);
        end.set_value();
        EXPECT_TRUE(Hears(" (0) 0 "));
    }
}

TEST_F(NetworkManagerTest, EndsAnAttemptAtOnceWhereverItStands) {
    asio::io_context context;
    asio::ip::tcp::acceptor silent(context, {asio::ip::address_v4::loopback(), 0});
    const KelConnectParams toSilent{.host = "localhost", .port = silent.local_endpoint().port()};

    const ConnectAttempt first = manager->Connect(toSilent);
    const asio::ip::tcp::socket accepted = silent.accept();
    manager->Disconnect();
    manager->Disconnect();
    EXPECT_GT(manager->Connect(toSilent), first);
    manager->Connect(toSilent);

    EXPECT_TRUE(Hears("3 "));
    EXPECT_EQ(heard, "1 0 1 0 1 TLS 핸드셰이크 실패 (0) 3 ");
}

TEST_F(NetworkManagerTest, ReadsPacketsUntilOneCantBeOne) {
    SeedCbcCipher cipher;
    cipher.SetKey({1, 2, 3});
    const auto packet = [&](const std::string& text) {
        return MakeSeedPacket(cipher.Encrypt(text).value()).value();
    };
    const auto length = [](uint32_t size) {
        return std::string{char(size >> 24), char(size >> 16), char(size >> 8), char(size)};
    };
    for (const auto& [sent, news] : std::vector<std::pair<std::string, std::string>>{
             {"", "연결 종료됨 (0) "},
             {length(5) + "12345" + packet("three"), "SEED 복호화 실패 (0) three 연결 종료됨 (0) "},
             {length(0) + packet("three"), "잘못된 패킷 길이 (0) "},
             {length(0xA00001), "잘못된 패킷 길이 (0) "},
             {length(0xA00000), "페이로드 수신 불완전 (0) "},
             {length(0xA00000) + std::string(0xA00000, 'x') + packet("three"),
              "SEED 복호화 실패 (0) three 연결 종료됨 (0) "}}) {
        const std::string stream = packet("one") + packet("two") + sent;
        ConnectForPackets([stream](Peer& peer) {
            peer.Write(stream.substr(0, 50));
            peer.Write(stream.substr(50));
        });

        EXPECT_TRUE(Hears(" 0 ")) << news;
        EXPECT_EQ(heard, "1 2 one two " + news + "0 ");
    }
}
