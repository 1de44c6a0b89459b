// A relay gone mad: real messages, damaged at random. What this finds shows as a crash, a sanitizer's report
// or an exception.
#include <gtest/gtest.h>

#include "platform/Clock.h"
#include "remote/runner/line/Hello.h"
#include "remote/runner/line/ResumeToken.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "tests/Damage.h"
#include "tests/remote/runner/line/TestRelay.h"

namespace {

const std::vector<std::string> kReplies = {
    R"({"errorCode":0,"v":1,"resume":{"resumeToken":"r.eyJleHAiOjE4MDAwMDAwMDB9.x","epoch":1}})",
    R"({"errorCode":0,"v":1,"selectedFeatures":["fileTransfer"],"selectedMediaTypes":[1]})",
    R"({"errorCode":2,"errorMessage":"세션 종료"})"};

}  // namespace

TEST(Fuzz, NoReplyOfTheRelayIsTooOddToBeRead) {
    rc::ResumeToken token("ctrl");
    Damage::RepeatWithSeeds([&](Damage& damage) {
        std::string body = damage.PickOne(kReplies);
        damage.Apply(body);
        const rc::HelloResult result = rc::ReadHelloReply(body);
        token.ApplyResumeFromJson(result.reply);
        token.Take();
    });
}

TEST(Fuzz, NoStreamOfFramesIsTooOddForAChannel) {
    rc::TlsRelayChannel channel(std::chrono::milliseconds(100));
    Damage::RepeatWithSeeds([&](Damage& damage) {
        std::string stream = MakeWireFrame(rc::RC_HELLO, 1, damage.PickOne(kReplies)).value();
        for (const uint16_t command : {rc::RC_HELLO, uint16_t{0x5203}, rc::RC_HELLO, uint16_t{0x5230}}) {
            stream += MakeWireFrame(command, 1, damage.PickOne(kReplies)).value();
        }
        damage.Apply(stream);

        std::atomic<bool> isDown = false;
        TestRelay relay([&](TestRelay::Connection& connection) { connection.GetLine().Write(stream); });
        channel.SetCallbacks({.onFrame = [](const rc::Frame& frame) { ASSERT_LT(frame.body.size(), 10'000); },
                              .onStatus =
                                  [&](bool connected, bool, const std::string&) {
                                      if (connected) return;
                                      isDown = true;
                                      isDown.notify_one();
                                  }});
        channel.Start({.host = "localhost", .port = relay.GetPort(), .tokenDeadlineMs = TickMs() + 60'000});
        isDown.wait(false);
        channel.Stop();
    });
}
