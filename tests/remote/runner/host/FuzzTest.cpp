// A viewer gone mad: real commands, damaged at random, on a session that shares its screen. What this finds
// shows as a crash, a sanitizer's report, or a session that doesn't end.
#include <gtest/gtest.h>

#include "remote/runner/files/TransferMessages.h"
#include "remote/runner/host/HostSession.h"
#include "tests/Damage.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"
#include "tests/remote/runner/host/TestViewer.h"

namespace {

using namespace rc;

const std::vector<std::pair<uint16_t, std::string>> kMessages = {
    {RC_KEEP_ALIVE, R"({"resume":[{"channel":"media","resumeToken":"r.e30.x","epoch":3}]})"},
    {RC_SESSION_EVENT, R"({"event":"participantJoined","selectedFeatures":["input","shareScope"],)"
                       R"("selectedMediaTypes":[1],"selectedVideoMediaType":1})"},
    {RC_SESSION_EVENT, R"({"event":"lastViewerLeft"})"},
    {RC_END_SESSION, R"({"reason":"x"})"},
    {RC_SESSION_POLICY, R"({"errorCode":4})"},
    {RC_UNSUPPORTED, "{}"},
    {RC_MEDIA_CONFIG, R"({"targetBitrateKbps":900,"maxFps":60,"configRequestId":"r1"})"},
    {RC_REQUEST_IDR, "{}"},
    {RC_SHARE_SCOPE, R"({"scope":"display","displayId":0,"windowId":5})"},
    {RC_WEBRTC_SIGNAL, R"({"op":"answer","scopeGeneration":1,"id":"r1","mode":"peer"})"},
    {RC_INPUT,
     R"({"events":[{"t":"mm","x":9,"y":65535},{"t":"mb","btn":0,"down":true,"x":1,"y":1},)"
     R"({"t":"kb","hid":4,"down":true},{"t":"mw","x":1,"y":1,"dy":-240},{"t":"text","text":"a"}]})"},
    {RC_CLIPBOARD, R"({"kind":"text","data":"붙여넣기"})"},
    {RC_SPECIAL_INPUT, R"({"action":"lockScreen"})"},
    {rcfile::RC_FILE_OFFER, R"({"transferId":1})"}};

}  // namespace

TEST(Fuzz, NoCommandOfAViewerIsTooOddForASession) {
    const VirtualScreen screen({64, 48});
    FakeClipboard clipboard;
    HostCounters counters;
    Damage::RepeatWithSeeds([&](Damage& damage) {
        TestViewer viewer;
        std::atomic<int> ends = 0;
        std::atomic<bool> isFinished = false;
        ExchangeResult exchange;
        exchange.role = "host";
        HostSession session({.makeChannel = viewer.GetFactory(),
                             .clipboard = clipboard,
                             .publisher = nullptr,
                             .counters = counters,
                             .report = [&](const std::string& state,
                                           const auto&) { ends += state == "ended" || state == "error"; },
                             .onFileEvent = [](const rcjson::Object&) {},
                             .onFinished = [&] { isFinished = true; },
                             .lockScreen = [](auto) {}},
                            {.mode = HostMode::Host, .session = exchange});
        viewer.Join();
        for (size_t count = damage.Number(100); count > 0; --count) {
            auto [command, body] = damage.PickOne(kMessages);
            damage.Apply(body);
            viewer.SendBytes(command, body);
        }
        session.Stop();
        ASSERT_TRUE(WaitUntil([&] { return isFinished.load(); }));
        ASSERT_EQ(ends, 1);
    });
}
