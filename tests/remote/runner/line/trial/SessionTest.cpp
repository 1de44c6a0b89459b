// Both ends of a session at the stand-in relay, on the channels that showing a desktop needs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "platform/Clock.h"
#include "platform/ManualClock.h"
#include "platform/UiThread.h"
#include "remote/runner/line/BackendClient.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "tests/WaitUntil.h"
#include "tests/trial_organisation/TrialOrganisation.h"

using namespace std::chrono_literals;

namespace {

constexpr uint16_t kEndSession = 0x5204;
constexpr uint16_t kInput = 0x5211;
constexpr uint16_t kFileOffer = 0x5230;

class Channel {
public:
    Channel(const rc::ExchangeResult& session, const char* name) {
        channel.SetCallbacks({.onFrame = [this](const rc::Frame& frame) { Note(frame.body); },
                              .onStatus = [this](bool, bool, const std::string& message) { Note(message); }});
        channel.Start({.host = session.relayHost,
                       .port = session.relayPort,
                       .channel = name,
                       .sessionToken = session.sessionToken,
                       .tokenDeadlineMs = TickMs() + 600'000,
                       .features = {session.role, "input"},
                       .mediaTypes = {1},
                       .mediaChannel = name == std::string("media")});
    }
    ~Channel() { channel.Stop(); }

    bool Hears(const std::string& awaited) {
        return WaitUntil([&] { return std::ranges::count(heard, awaited) > 0; });
    }

    std::vector<std::string> heard;  // frames and news

private:
    void Note(const std::string& text) {
        PostToUi(anchor_.GetTarget(), [this, text] { heard.push_back(text); });
    }

    UiAnchor anchor_;

public:
    rc::TlsRelayChannel channel{200ms};
};

struct Ends {
    rc::ExchangeResult host, viewer;
};

Ends MakeSession() {
    TrialOrganisation& organisation = TrialOrganisation::Get();
    const Json::Value secrets =
        organisation.Do("/trial/remote/found", R"({"viewer_id":"u1","host_id":"u2"})");
    const auto exchange = [&](const char* role) {
        rc::BackendClient backend;
        std::optional<rc::ExchangeResult> result;
        backend.BackendExchange(organisation.GetRestUrl().toStdString(), secrets[role].asString(),
                                [&](const rc::ExchangeResult& given) { result = given; });
        EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
        EXPECT_EQ(result->error, "");
        return *result;
    };
    return {exchange("host"), exchange("viewer")};
}

}  // namespace

TEST(RelaySession, SurvivesEveryDropUntilTheHostEndsIt) {
    const Ends ends = MakeSession();
    Channel hostCtrl(ends.host, "ctrl"), hostMedia(ends.host, "media");
    ASSERT_TRUE(hostCtrl.Hears("ctrl") && hostMedia.Hears("media"));
    Channel viewerCtrl(ends.viewer, "ctrl"), viewerMedia(ends.viewer, "media");
    EXPECT_TRUE(hostCtrl.Hears(
        R"({"event": "participantJoined", "selectedFeatures": ["input"], "selectedMediaTypes": [1]})"));

    const std::vector<Channel*> all = {&hostCtrl, &hostMedia, &viewerCtrl, &viewerMedia};
    for (int drop = 0; drop < 10; ++drop) {
        ASSERT_TRUE(viewerCtrl.Hears("ctrl") && viewerMedia.Hears("media"));
        ASSERT_TRUE(hostCtrl.Hears("ctrl") && hostMedia.Hears("media"));
        const std::string picture = std::to_string(drop) + std::string(50'000, 'x');
        EXPECT_TRUE(hostMedia.channel.SendMedia(drop, picture, true));
        viewerCtrl.channel.SendFrame(kInput, 1, "key " + std::to_string(drop));
        EXPECT_TRUE(viewerMedia.Hears(picture));
        EXPECT_TRUE(hostCtrl.Hears("key " + std::to_string(drop)));

        for (Channel* channel : all) channel->heard.clear();
        TrialOrganisation::Get().Do("/trial/relay/drop");
        for (Channel* channel : all) EXPECT_TRUE(channel->Hears("연결 끊김 — 재접속 시도"));
    }

    std::atomic<bool> isClosed = false;
    ASSERT_TRUE(hostCtrl.Hears("ctrl") && viewerCtrl.Hears("ctrl"));
    hostCtrl.channel.SendFrame(kEndSession, 1, R"({"reason":"hostEnded"})");
    hostCtrl.channel.FlushAndClose([&] { isClosed = true; });
    EXPECT_TRUE(WaitUntil([&] { return isClosed.load(); }));
    EXPECT_TRUE(viewerCtrl.Hears(R"({"reason":"hostEnded"})"));
    EXPECT_TRUE(viewerCtrl.Hears("relay HELLO 거부(2)"));
    EXPECT_TRUE(viewerCtrl.channel.IsSessionOver());
}

// By then the session's own token has expired, and each resume token that this PC knows of seems to have.
TEST(RelaySession, OutlivesARelayThatIsRestartedAfterTwentyMinutesAndRefusesEveryFirstHello) {
    TrialOrganisation& organisation = TrialOrganisation::Get();
    ManualClock clock(UnixMs());
    const Ends ends = MakeSession();
    Channel hostCtrl(ends.host, "ctrl"), hostFile(ends.host, "file");
    Channel viewerCtrl(ends.viewer, "ctrl"), viewerFile(ends.viewer, "file");
    const std::vector<Channel*> all = {&hostCtrl, &hostFile, &viewerCtrl, &viewerFile};
    ASSERT_TRUE(WaitUntil([&] {
        return std::ranges::all_of(all, [](const Channel* one) { return one->channel.IsConnected(); });
    }));

    clock.Advance(20min);
    for (Channel* channel : all) channel->heard.clear();
    organisation.Do("/trial/faults", R"({"relay":"refuse 5"})");
    organisation.Do("/trial/relay/drop");
    for (Channel* channel : all) EXPECT_TRUE(channel->Hears("relay HELLO 거부(5)"));
    organisation.Do("/trial/faults");

    ASSERT_TRUE(hostCtrl.Hears("ctrl") && viewerCtrl.Hears("ctrl"));
    viewerFile.channel.SendFrame(kFileOffer, 1, "보고서.pdf");
    EXPECT_TRUE(hostFile.Hears("보고서.pdf"));
}
