#include "messenger/bridge/PacketHandler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QProcess>
#include <future>

#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"
#include "tests/messenger/bridge/SignInFixture.h"
#include "tests/messenger/page/FakeJsBridge.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using Peer = LocalServer::Connection;

namespace {

constexpr char kKey[] = "28dbc3bc49ffd87dcfa509b11d422BE7";

// Somebody else's SEED, which knows nothing of ours.
std::string RunOpenSsl(const QString& direction, const std::string& iv, const std::string& text) {
    QProcess process;
    process.start("openssl", {"enc", direction, "-seed-cbc", "-provider", "legacy", "-provider", "default",
                              "-K", kKey, "-iv", QByteArray::fromStdString(iv).toHex()});
    process.write(text.data(), text.size());
    process.closeWriteChannel();
    EXPECT_TRUE(process.waitForFinished() && process.exitCode() == 0)
        << process.readAllStandardError().data();
    return process.readAllStandardOutput().toStdString();
}

std::string MakePeersPacket(const std::string& text) {
    const std::string iv = "sixteen letters!";
    const std::string encrypted = RunOpenSsl("-e", iv, text);
    return std::string{0, 0, 0, char(iv.size() + encrypted.size())} + iv + encrypted;
}

std::string ReadPacket(Peer& peer) {
    const std::string length = peer.Read(4);
    return peer.Read(static_cast<uint8_t>(length[3]));
}

// Real lines to servers of the test's own, the session's and the page's, and all that is heard of them in one
// row.
class PacketHandler : public testing::Test, IKelSessionListener {
protected:
    PacketHandler() {
        kelClient.SetListener(this);
        handler.SetBridge(&bridge);
    }

    using Command = void (CPacketHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request = "{}") {
        (handler.*command)({}, ParseJsonUtf8(request));
    }
    void Connect(int port) {
        Ask(&CPacketHandler::connect, R"({"data":{"host":"localhost","port":)" + std::to_string(port) + "}}");
    }
    // The session's server accepts HI, and has one push to send.
    void SignIn() {
        kelServer = std::make_unique<LocalServer>([toldToPush = push.get_future().share()](Peer& peer) {
            peer.Write("WhoAU?\n");
            std::string hi = peer.Read(kWireHeaderSize);
            hi += peer.Read(GetWireFrameSize(hi).value() - kWireHeaderSize);
            std::string_view rest = hi;
            const WireFrame request = ParseWireFrame(rest).value();
            peer.Write(MakeWireFrame(request.command, request.id, "{}").value());
            toldToPush.wait();
            peer.Write(MakeWireFrame(0x0280, 0, R"({"contents":"chat"})").value());
            while (true) peer.ReadRecord();
        });
        kelClient.HiAsync("localhost", kelServer->GetPort(), "u1", "token", {});
        ASSERT_TRUE(WaitUntil([this] { return kelClient.IsSignedIn(); }));
        TakeHeard();
    }
    bool Hears(const QString& text) {
        return WaitUntil([&] { return bridge.heard.contains(text); });
    }
    std::vector<std::string> TakeHeard() {
        std::vector<std::string> heard;
        for (const QString& text : bridge.TakeHeard()) heard.push_back(text.toStdString());
        return heard;
    }

    std::unique_ptr<LocalServer> kelServer;
    std::promise<void> push;
    FakeJsBridge bridge;
    NetworkThread network;
    NetworkManager kelLine{network};
    KelClient kelClient{kelLine};
    CPacketHandler handler{network, kelClient, *this};

private:
    void OnPush(int, const Json::Value& body) override { bridge.heard += "push " + JsonToCString(body); }
    void OnConnectionState(KelConnection connection) override {
        bridge.heard += connection == KelConnection::Up ? "session up" : "session down";
    }
    void OnTransportStatus(KelTransportState state) override {
        bridge.heard += QString("status %1").arg(static_cast<int>(state));
    }
    void OnTransportError(int code) override { bridge.heard += QString("error %1").arg(code); }
};

class SignedInPacketHandler : public SignInFixture {};

}  // namespace

TEST_F(PacketHandler, ExchangesPacketsWithThePagesServerWhileTheSessionGoesOn) {
    SignIn();
    std::promise<std::string> received;
    const std::string answer = MakePeersPacket("답 \"1\"");
    LocalServer server([&](Peer& peer) {
        received.set_value(ReadPacket(peer));
        peer.Write(answer);
        while (true) peer.ReadRecord();
    });
    Connect(server.GetPort());
    ASSERT_TRUE(Hears("status 2"));
    EXPECT_THAT(TakeHeard(), ElementsAre("status 1", R"(main {"event":"connected"})", "status 2"));

    Ask(&CPacketHandler::setSeedKey, R"({"key":")" + std::string(kKey) + "\"}");
    for (const std::string& wrong : {std::string(kKey) + "0", "z" + std::string(kKey + 1), std::string()}) {
        Ask(&CPacketHandler::setSeedKey, R"({"key":")" + wrong + "\"}");
    }
    const char* const refusal = R"-(main {"event":"error","message":"키 길이 오류 (32 hex chars)"})-";
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(main {"event":"seedKeySet"})", refusal, refusal, refusal));

    Ask(&CPacketHandler::send, R"({"data":"물음"})");
    const std::string packet = received.get_future().get();
    EXPECT_EQ(RunOpenSsl("-d", packet.substr(0, 16), packet.substr(16)), "물음");
    ASSERT_TRUE(Hears(R"(main {"event":"data","payload":"답 \"1\""})"));
    push.set_value();
    ASSERT_TRUE(Hears(R"(push {"contents":"chat"})"));
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(main {"event":"sent"})", testing::_, testing::_));

    Ask(&CPacketHandler::disconnect);
    EXPECT_FALSE(kelClient.IsConnected());
    EXPECT_THAT(TakeHeard(), ElementsAre("session down", R"(main {"event":"disconnected"})"));
    Ask(&CPacketHandler::send, R"({"data":"물음"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(main {"event":"error","message":"전송 실패"})"));
}

TEST_F(PacketHandler, SaysWhyItDidntWork) {
    uint16_t closedPort;
    {
        LocalServer server([](Peer&) {});
        closedPort = server.GetPort();
    }
    Ask(&CPacketHandler::connect, R"({"host":"localhost","port":)" + std::to_string(closedPort) + "}");
    ASSERT_TRUE(Hears("status 3"));
    EXPECT_THAT(TakeHeard(), ElementsAre("status 1", "error 10061",
                                         R"(main {"event":"error","message":"연결 실패"})", "status 3"));
}

TEST_F(PacketHandler, KeepsNeitherLineNorKeyForTheNextUser) {
    const std::string packet = MakePeersPacket("secret");
    LocalServer server([&](Peer& peer) {
        if (peer.GetNumber() == 0) peer.Write(packet);
        while (true) peer.ReadRecord();
    });
    Ask(&CPacketHandler::setSeedKey, R"({"key":")" + std::string(kKey) + "\"}");
    Connect(server.GetPort());
    ASSERT_TRUE(Hears(R"(main {"event":"data","payload":"secret"})"));
    TakeHeard();
    handler.Reset();
    ASSERT_TRUE(Hears("status 0"));

    Connect(server.GetPort());
    ASSERT_TRUE(Hears("status 2"));
    TakeHeard();
    Ask(&CPacketHandler::send, R"({"data":"mine"})");
    ASSERT_TRUE(Hears("error 0"));
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(main {"event":"error","message":"전송 실패"})", "error 0"));
}

TEST_F(SignedInPacketHandler, EndsASessionThatComesBackButBeginsNone) {
    CompleteLogin();
    Ask(R"({"action":"disconnect"})");
    EXPECT_EQ(page.posts, QStringList({R"({"event":"kelDisconnected"})", R"({"event":"disconnected"})"}));
    clock.Advance(3s);
    EXPECT_TRUE(servers.IsWaiting("RefreshToken"));

    Ask(R"({"action":"logout"})");
    TakeCalls();
    servers.TakeAsked();
    Ask(R"({"action":"disconnect"})");
    ExpectNobodySignsInLater();
}
