#include "remote/app/core/SchemeChannel.h"
#include "tests/remote/app/FakeRunner.h"

using rcjson::Object;

TEST(LaunchSignal, IsReadFromWhateverTheRunnerSends) {
    for (const auto& [payload, signal] : std::vector<std::pair<rcjson::Value, std::string>>{
             {Object{{"mode", "guest"}, {"code", ""}, {"server", ""}}, "mode=guest#0"},
             {Object{{"mode", "viewer"}, {"gen", "7"}, {"server", "https://a:443"}},
              "mode=viewer#0 server=https://a:443"},
             {Object{{"mode", "own"}, {"gen", 7}, {"code", "secret"}}, "mode=own#7+code"},
             {Object{{"mode", "somethingNew"}}, "error=invalidScheme"},
             {Object{{"mode", 1}, {"error", "missingNonce"}}, "error=missingNonce"},
             {Object{{"mode", "host"}, {"trustHost", false}}, "error=trustUnavailable"},
             {Object{}, ""},
             {"host", ""}}) {
        const std::optional<rc::LaunchSignal> decoded = rc::DecodeLaunchPayload(payload);
        EXPECT_EQ(decoded ? rc::ToString(*decoded) : "", signal);
    }
}

TEST(SchemeChannel, PrefersALaterLaunchToTheFirst) {
    FakeRunner runner;
    runner.answers["getInitialLaunch"] = rc::MethodAnswer::Success(Object{{"mode", "guest"}});
    rc::SchemeChannel scheme(runner.channels.scheme.GetAppEnd());
    std::vector<std::string> launches;
    bool hasInitial = false;
    scheme.Attach([&](const rc::LaunchSignal& signal) { launches.push_back(rc::ToString(signal)); },
                  [&](const auto&) { hasInitial = true; });
    runner.TellLaunch({{"mode", "viewer"}, {"gen", 2}});
    EXPECT_EQ(launches, std::vector<std::string>{"mode=viewer#2"});
    runner.TellLaunch({});
    EXPECT_EQ(launches.size(), 1u);
    EXPECT_FALSE(hasInitial);
}
