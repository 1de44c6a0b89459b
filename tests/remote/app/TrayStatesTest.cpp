#include "remote/app/TrayStates.h"

#include <gtest/gtest.h>

using rc::CoreState;
using rc::OwnDevicePhase;
using rc::TrayMode;

TEST(TrayStates, TellHowTheSessionStands) {
    for (const auto& [mode, state, expected] : std::vector<std::tuple<TrayMode, CoreState, rc::TrayState>>{
             {TrayMode::Chooser, CoreState::Idle, {.status = "QZ Remote"}},
             {TrayMode::Guest, CoreState::Waiting, {.status = "게스트 지원 대기 중"}},
             {TrayMode::Guest,
              CoreState::AwaitingApproval,
              {.status = "게스트 지원 — 허용 대기", .canDisconnect = true}},
             {TrayMode::Share,
              CoreState::Connected,
              {.status = "원격 지원 중", .active = true, .canDisconnect = true}},
             {TrayMode::Share, CoreState::Ended, {.status = "QZ Remote"}}}) {
        EXPECT_EQ(rc::TrayStateFor(mode, {}, {.state = state}, {}), expected) << expected.status;
    }
    EXPECT_FALSE(rc::TrayStateFor(TrayMode::None, {}, {.state = CoreState::Connected}, {}));
}

TEST(TrayStates, TellWhoSeesThisPcFromAnotherOfTheUsersOwn) {
    const auto stateFor = [](const rc::AutoStartStatus& autoStart, const rc::OwnDeviceState& device) {
        return *rc::TrayStateFor(TrayMode::OwnDevice, autoStart, {}, device);
    };
    const rc::AutoStartStatus off{.supported = true};
    EXPECT_EQ(stateFor(off, {.phase = OwnDevicePhase::Waiting}),
              (rc::TrayState{.status = "내 기기 대기 중", .autoStart = false}));
    EXPECT_EQ(stateFor({}, {.phase = OwnDevicePhase::Connecting, .viewerLabel = "내 휴대폰"}),
              (rc::TrayState{.status = "연결 중: 내 휴대폰", .canDisconnect = true}));
    EXPECT_EQ(stateFor({}, {.phase = OwnDevicePhase::Connected}),
              (rc::TrayState{.status = "연결 중: 원격", .active = true, .canDisconnect = true}));
}
