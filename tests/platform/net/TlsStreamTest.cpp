#include "platform/net/TlsStream.h"

#include <gtest/gtest.h>

#include <asio/co_spawn.hpp>
#include <asio/use_future.hpp>
#include <chrono>
#include <future>

#include "platform/net/NetworkThread.h"
#include "tests/local_server/LocalServer.h"

using namespace std::chrono_literals;
using Reason = TlsEnd::Reason;
using Connection = LocalServer::Connection;

namespace {

// Whether the call is over long before any limit that isn't a test's own.
template <typename Call>
bool IsQuick(Call call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    return std::chrono::steady_clock::now() - start < 1s;
}

// Places where connecting gets stuck: a name that is looked up for long, a listener whose queue is full, and
// one that says nothing after accepting.
class StuckServers {
public:
    StuckServers() {
        deaf_.open(asio::ip::tcp::v4());
        deaf_.bind({asio::ip::address_v4::loopback(), 0});
        deaf_.listen(0);
        filling_.connect(deaf_.local_endpoint());
    }

    struct Place {
        std::string host;
        uint16_t port;
        Reason step;
    };
    std::vector<Place> GetAll() const {
        return {{"server.slow", 443, Reason::LookUp},
                {"localhost", deaf_.local_endpoint().port(), Reason::Connect},
                {"localhost", silent_.local_endpoint().port(), Reason::Handshake}};
    }

private:
    asio::io_context context_;
    asio::ip::tcp::acceptor deaf_{context_};
    asio::ip::tcp::socket filling_{context_};
    asio::ip::tcp::acceptor silent_{context_, {asio::ip::address_v4::loopback(), 0}};
};

class TlsStreamTest : public testing::Test {
protected:
    // What the coroutine returns, once it has run on the network thread.
    template <typename Result>
    Result Run(asio::awaitable<Result> coroutine) {
        return asio::co_spawn(network_.GetExecutor(), std::move(coroutine), asio::use_future).get();
    }

    bool Connect(const std::string& host, uint16_t port) { return Run(stream_.Connect(host, port, {})); }
    std::string Read() { return std::string(Run(stream_.Read())); }
    bool Write(std::vector<std::string> parts) { return Run(stream_.Write(std::move(parts), 5s)); }

    NetworkThread network_;
    TlsStream stream_{network_.GetExecutor()};
};

}  // namespace

TEST_F(TlsStreamTest, SendsManyPartsInFewRecordsAndBringsEveryByteBack) {
    std::atomic<int> records = 0;
    const LocalServer server([&](Connection& connection) {
        while (true) {
            const std::string record = connection.ReadRecord();
            ++records;
            connection.Write(record);
        }
    });
    ASSERT_TRUE(Connect("localhost", server.GetPort())) << stream_.GetEnd().text;
    std::vector<std::string> parts(1000, std::string(200, 'x'));
    parts.push_back("and a large one" + std::string(300'000, 'y'));
    std::string sent;
    for (const std::string& part : parts) sent += part;

    ASSERT_TRUE(Write(std::move(parts)));
    std::string received;
    while (received.size() < sent.size()) received += Read();

    EXPECT_TRUE(received == sent);
    EXPECT_LT(records, 40);
}

TEST_F(TlsStreamTest, AcceptsTheAddressThatACertificateNames) {
    const LocalServer server([](Connection& connection) { connection.Write("welcome"); },
                             Authority::GetTrusted().Issue("127.0.0.1"));

    EXPECT_TRUE(Connect("127.0.0.1", server.GetPort())) << stream_.GetEnd().text;
    EXPECT_EQ(Read(), "welcome");
}

TEST_F(TlsStreamTest, RefusesACertificateThatDoesNotVouchForTheServer) {
    Authority& trusted = Authority::GetTrusted();
    for (const auto& [certificate, text] : std::vector<std::pair<ServerCertificate, std::string>>{
             {trusted.Issue("other.example"), "hostname mismatch"},
             {trusted.Issue("localhost", Authority::Validity::Expired), "certificate has expired"},
             {Authority().Issue("localhost"), "certificate signature failure"}}) {
        const LocalServer server([](Connection&) {}, certificate);
        TlsStream stream(network_.GetExecutor());

        EXPECT_FALSE(Run(stream.Connect("localhost", server.GetPort(), {})));

        EXPECT_EQ(stream.GetEnd().reason, Reason::Certificate);
        EXPECT_EQ(stream.GetEnd().text, text);
    }
}

TEST_F(TlsStreamTest, HandsOverTheLastBytesAndThenSaysHowThePeerEnded) {
    struct Case {
        void (*end)(Connection&);
        Reason reason;
        int code;
    };
    for (const auto& [end, reason, code] : std::vector<Case>{
             {[](Connection&) {}, Reason::PeerClosed, 0},
             {[](Connection& connection) { connection.SayGoodbye(); }, Reason::CloseNotify, 0},
             {[](Connection& connection) { connection.Reset(); }, Reason::Socket, ECONNRESET}}) {
        const LocalServer server([end = end](Connection& connection) {
            connection.Write("first");
            connection.ReadUntil("go on");
            connection.Write("last");
            end(connection);
        });
        TlsStream stream(network_.GetExecutor());
        ASSERT_TRUE(Run(stream.Connect("localhost", server.GetPort(), {})));
        EXPECT_EQ(Run(stream.Read()), "first");
        EXPECT_TRUE(Run(stream.Write({"go on"}, 5s)));

        EXPECT_EQ(Run(stream.Read()), "last");
        EXPECT_EQ(Run(stream.Read()), "");

        EXPECT_EQ(stream.GetEnd().reason, reason);
        EXPECT_EQ(stream.GetEnd().code, code);
    }
}

TEST_F(TlsStreamTest, StillHandsOverWhatThePeerSentWhenSendingToItFails) {
    const LocalServer server([](Connection& connection) {
        connection.Write("last");
        connection.Reset();
    });
    ASSERT_TRUE(Connect("localhost", server.GetPort()));

    while (Write({"anybody there?"})) std::this_thread::sleep_for(1ms);

    EXPECT_EQ(Read(), "last");
    EXPECT_EQ(Read(), "");
    EXPECT_EQ(stream_.GetEnd().reason, Reason::Socket);
}

TEST_F(TlsStreamTest, GivesUpEachStepOfConnectingAfterItsLimit) {
    const StuckServers stuck;
    for (const auto& [host, port, step] : stuck.GetAll()) {
        TlsStream stream(network_.GetExecutor());

        EXPECT_TRUE(IsQuick([&] { EXPECT_FALSE(Run(stream.Connect(host, port, {50ms, 50ms, 50ms}))); }));

        EXPECT_EQ(stream.GetEnd().reason, step);
        EXPECT_EQ(stream.GetEnd().code, ETIMEDOUT);
    }
}

TEST_F(TlsStreamTest, StopsConnectingAtOnceWhenItIsClosed) {
    const StuckServers stuck;
    for (const auto& [host, port, step] : stuck.GetAll()) {
        TlsStream stream(network_.GetExecutor());
        auto isConnected =
            asio::co_spawn(network_.GetExecutor(), stream.Connect(host, port, {}), asio::use_future);
        std::this_thread::sleep_for(50ms);

        network_.Post([&] { stream.Close(); });

        EXPECT_TRUE(IsQuick([&] { EXPECT_FALSE(isConnected.get()); })) << host;
        EXPECT_EQ(stream.GetEnd().reason, Reason::Closed);
    }
}

TEST_F(TlsStreamTest, SaysWhyAServerCannotBeReached) {
    EXPECT_FALSE(Connect("nobody.invalid", 443));
    EXPECT_EQ(stream_.GetEnd().reason, Reason::LookUp);

    uint16_t closedPort = 0;
    {
        closedPort = LocalServer([](Connection&) {}).GetPort();
    }
    TlsStream stream(network_.GetExecutor());
    EXPECT_FALSE(Run(stream.Connect("localhost", closedPort, {})));
    EXPECT_EQ(stream.GetEnd().reason, Reason::Connect);
    EXPECT_EQ(stream.GetEnd().code, ECONNREFUSED);
}

TEST_F(TlsStreamTest, SaysWhenTheServerAsksForACertificate) {
    for (const bool asks : {false, true}) {
        LocalServer server([](Connection& connection) { connection.ReadRecord(); });
        if (asks) server.AskForCertificates();
        TlsStream stream(network_.GetExecutor());

        Run(stream.Connect("localhost", server.GetPort(), {}));

        EXPECT_EQ(stream.WasAskedForCertificate(), asks);
    }
}

TEST_F(TlsStreamTest, ReachesAnAddressOfTheNewKindOnlyWhenAllowed) {
    asio::io_context context;
    const asio::ip::tcp::acceptor silent(context, {asio::ip::address_v6::loopback(), 0});
    for (const auto& [addresses, lastStep] : std::vector<std::pair<TlsStream::Addresses, Reason>>{
             {TlsStream::Addresses::IPv4, Reason::LookUp}, {TlsStream::Addresses::All, Reason::Handshake}}) {
        TlsStream stream(network_.GetExecutor(), addresses);

        Run(stream.Connect("::1", silent.local_endpoint().port(), {5s, 5s, 50ms}));

        EXPECT_EQ(stream.GetEnd().reason, lastStep) << stream.GetEnd().text;
    }
}

// Closing at once would discard it, because something from the server is still unread.
TEST_F(TlsStreamTest, LosesNothingWhenItSaysGoodbyeAndReadsToTheEnd) {
    std::promise<size_t> taken;
    const LocalServer server([&](Connection& connection) {
        connection.Write("never read by itself");
        std::this_thread::sleep_for(50ms);
        size_t size = 0;
        try {
            while (true) size += connection.ReadRecord().size();
        } catch (const std::system_error&) {
            taken.set_value(size);
        }
    });
    ASSERT_TRUE(Connect("localhost", server.GetPort()));
    ASSERT_TRUE(Write({std::string(3'000'000, 'x')}));

    Run(stream_.SayGoodbye(5s));
    while (!Read().empty()) {
    }

    EXPECT_EQ(taken.get_future().get(), 3'000'000);
}

TEST_F(TlsStreamTest, GoesOnAfterAReadThatWaitedInVain) {
    const LocalServer server([](Connection& connection) {
        connection.ReadUntil("ask");
        connection.Write("answer");
    });
    ASSERT_TRUE(Connect("localhost", server.GetPort()));

    EXPECT_EQ(Run(stream_.Read(30ms)), "");
    EXPECT_EQ(stream_.GetEnd().reason, Reason::None);

    ASSERT_TRUE(Write({"ask"}));
    EXPECT_EQ(Run(stream_.Read(5s)), "answer");
}

TEST_F(TlsStreamTest, GivesUpSendingToAPeerThatTakesNothing) {
    std::promise<void> isOver;
    const LocalServer server([&](Connection&) { isOver.get_future().wait(); });
    ASSERT_TRUE(Connect("localhost", server.GetPort()));

    EXPECT_FALSE(Run(stream_.Write({std::string(50'000'000, 'x')}, 100ms)));

    EXPECT_EQ(stream_.GetEnd().reason, Reason::Socket);
    EXPECT_EQ(stream_.GetEnd().code, ETIMEDOUT);
    isOver.set_value();
}

TEST_F(TlsStreamTest, LeavesMegabytesToTheSystemUnlessItIsToldNotTo) {
    std::promise<void> isOver;
    const LocalServer server([&](Connection&) { isOver.get_future().wait(); });
    ASSERT_TRUE(Connect("localhost", server.GetPort()));

    EXPECT_TRUE(Run(stream_.Write({std::string(1'000'000, 'x')}, 100ms)));
    stream_.LimitBacklog();
    EXPECT_FALSE(Run(stream_.Write({std::string(1'000'000, 'x')}, 100ms)));
    isOver.set_value();
}

TEST(NetworkThread, EndsWithoutWaitingForALookUpOrAServer) {
    const LocalServer server([](Connection& connection) { connection.ReadRecord(); });
    auto network = std::make_unique<NetworkThread>();
    const auto waitForever = [](NetworkThread& network, std::string host,
                                uint16_t port) -> asio::awaitable<void> {
        TlsStream stream(network.GetExecutor());
        co_await stream.Connect(host, port, {});
        co_await stream.Read();
    };
    network->Start(waitForever(*network, "localhost", server.GetPort()));
    network->Start(waitForever(*network, "server.slow", 443));
    std::this_thread::sleep_for(100ms);

    EXPECT_TRUE(IsQuick([&] { network.reset(); }));
}
