#include "messenger/chat/BurnHandler.h"

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr char kBurnCaps[] = "burn1";
constexpr int kMaxDocGenBytes = 256;

// A sweep comes a little after its deadline, so that it finds it passed, and at least once a minute: somebody
// may set the machine's clock.
constexpr int64_t kSweepDelayMs = 50;
constexpr int64_t kLongestPauseMs = 60'000;

bool HasBurnCaps(const Json::Value& caps) {
    return caps.isArray() && std::find(caps.begin(), caps.end(), Json::Value(kBurnCaps)) != caps.end();
}

// A refusal is an answer here, which holds as long as the connection; only errors are worth another try. So
// its code doesn't stay where it would make an error of it. (SendRaw() would wait for ever for a lost
// answer.)
struct CapsResponse : CKelResponseBase {
    int refusal = 0;
    bool canBurn = false;

    void Parse(const Json::Value& body) override {
        CKelResponseBase::Parse(body);
        refusal = std::exchange(code, 0);
        canBurn = refusal == 0 && HasBurnCaps(JsonGetMember(body, "caps"));
    }
};

}  // namespace

// ---- The connection

void CBurnHandler::OnSessionStart() {
    OnConnectionLost();
    connection_ = std::make_unique<Connection>();
    isActive_ = true;
    SendCapsUpdate();
    RunDeadlineSweep();
}

void CBurnHandler::OnConnectionLost() {
    capsRepetition_.Reset();
    if (connection_) SetPromoted(false);
    connection_ = nullptr;
}

void CBurnHandler::OnReset() {
    isActive_ = false;
    nextReadInFlight_ = nextReadAgain_ = false;
    retryPauseMs_ = 0;
    deadlineTimer_.Stop();
    CBurnCaptureGuard::Instance().ReleaseAll();
    OnConnectionLost();
}

void CBurnHandler::declareCaps(const JsRequestContext& context, const Json::Value& request) {
    const char* source = context.HasSourceWindow() ? "popup" : "main";
    const Json::Value& caps = JsonGetMember(request, "caps");
    const std::string docGen = JsonGetString(request, "docGen");
    if (!caps.isArray() || docGen.empty() || docGen.size() > kMaxDocGenBytes) {
        return DebugLog(
            QString("[Burn] declareCaps 무시 — caps 배열/docGen 형식 아님 (from=%1)").arg(source));
    }
    const bool canBurn = HasBurnCaps(caps);
    WindowCapsRegistry& registry = WindowCapsRegistry::Instance();
    registry.SetWindowBurnCaps(
        context.sourceWindow, QString::fromStdString(docGen),
        canBurn ? WindowCapsRegistry::BurnCaps::Yes : WindowCapsRegistry::BurnCaps::No);
    DebugLog(QString("[Burn] declareCaps %1 from=%2 (선언 창 %3개)")
                 .arg(canBurn ? kBurnCaps : "(없음)", source)
                 .arg(registry.CountBurnCapableWindows()));
    if (context.HasCallbackId()) Answer(context);
}

void CBurnHandler::SendCapsUpdate() {
    if (!connection_) return;
    if (connection_->capsInFlight) {
        connection_->capsAgain = true;
        return;
    }
    const bool wanted = WindowCapsRegistry::Instance().CountBurnCapableWindows() > 0;
    if (wanted == connection_->promoted || (wanted && connection_->refused)) return;

    Json::Value body;
    body["caps"] = Json::arrayValue;
    if (wanted) body["caps"].append(kBurnCaps);
    connection_->capsInFlight = true;  // before the request: its error may come at once
    const UiAnchor::Target connection = connection_->life.GetTarget();
    router_->Send<CapsResponse>(
        KelCommand::CapsUpdate, body,
        WhileAlive(connection,
                   [=, this](const CapsResponse& reply) {
                       const bool granted = wanted && reply.canBurn;
                       if (wanted && !granted) {
                           DebugLog(QString("[Burn] CapsUpdate 승격 실패 errorCode=%1 — 이 연결은 무cap")
                                        .arg(reply.refusal));
                           connection_->refused = true;
                       }
                       capsRepetition_.Reset();
                       OnCapsUpdated(granted);
                   }),
        WhileAlive(connection, [=, this](int code, const QString& message) {
            if (wanted) {
                DebugLog(
                    QString("[Burn] CapsUpdate 전송 실패 err=%1 %2 — 잠시 뒤 다시").arg(code).arg(message));
                capsRepetition_.Schedule();
            }
            OnCapsUpdated(false);
        }));
}

void CBurnHandler::OnCapsUpdated(bool granted) {
    connection_->capsInFlight = false;
    SetPromoted(granted);
    if (std::exchange(connection_->capsAgain, false)) SendCapsUpdate();
}

void CBurnHandler::SetPromoted(bool promoted) {
    if (promoted != connection_->promoted) {
        DebugLog(QString("[Burn] 연결 승격 %1").arg(promoted ? "ON (burn1)" : "OFF"));
    }
    connection_->promoted = promoted;
    router_->SetBurnCaps(promoted);
}

// ---- Deadlines

bool CBurnHandler::OnPush(int commandCode, const Json::Value& body) {
    if (commandCode != KelPush::ChatBurnDeadlineEvent) return false;
    const bool isOwnExpiry = !GetOwnUserId().isEmpty() && JsonGetCString(body, "userId") == GetOwnUserId();
    const CChatDB::BurnDeadlines deadlines{.room = JsonGetInt64(body, "roomDeadline"),
                                           .expire = isOwnExpiry ? JsonGetInt64(body, "expireAt") : 0,
                                           .serverTime = JsonGetInt64(body, "serverTime")};
    if (deadlines.room <= 0 && deadlines.expire <= 0) return true;
    PostStoreJob<CChatDB>([deadlines, channelCode = JsonGetString(body, "channelCode"),
                           chatCode = JsonGetString(body, "chatCode")](CChatDB& store) {
        store.MergeBurnDeadlines(channelCode, chatCode, deadlines);
    });
    ScheduleNextDeadline();
    return true;
}

void CBurnHandler::OnDeleteChatPush(const Json::Value& push) {
    CBurnCaptureGuard::Instance().Release(JsonGetString(push, "channelCode"),
                                          JsonGetString(push, "chatCode"));
}

void CBurnHandler::ScheduleNextDeadline() {
    if (!isActive_) return;
    if (nextReadInFlight_) {
        nextReadAgain_ = true;
        return;
    }
    nextReadInFlight_ = true;
    AskStore<CChatDB>(
        GetSession(), [](CChatDB& store) { return std::optional(store.GetNextBurnDeadline()); },
        [this](std::optional<int64_t> untilNextMs) {
            nextReadInFlight_ = false;
            untilNextMs == 0 ? RunDeadlineSweep() : ArmDeadlineTimer(untilNextMs.value_or(-1));
            if (std::exchange(nextReadAgain_, false)) ScheduleNextDeadline();
        });
}

struct CBurnHandler::Sweep {
    std::optional<std::vector<CChatDB::BurnKey>> erased;  // no value when it has failed
    int64_t untilNextMs = -1;                             // there is no next one
};

void CBurnHandler::RunDeadlineSweep() {
    if (!isActive_) return;
    const int64_t now = ServerNowMs();
    // What was opened while the disk was full stands on the screen without a deadline in the store.
    AskStore<CChatDB>(
        GetSession(),
        [onScreen = CBurnCaptureGuard::Instance().GetExpired(now)](CChatDB& store) {
            Sweep sweep{store.PurgeExpiredBurnChats(onScreen), store.GetNextBurnDeadline()};
            // Somebody reads the store: its log still has what was erased.
            if (store.CheckpointIfRequested()) sweep.untilNextMs = 0;
            return sweep;
        },
        [this, now](const Sweep& sweep) { OnSweepDone(sweep, now); });
}

void CBurnHandler::OnSweepDone(const Sweep& sweep, int64_t sweptUntil) {
    if (sweep.erased) {
        for (const auto& [channelCode, chatCode] : *sweep.erased) EmitSelfDestruct(channelCode, chatCode);
        if (!sweep.erased->empty()) DebugLog(QString("[Burn] 마감 정리 %1건").arg(sweep.erased->size()));
        CBurnCaptureGuard::Instance().ReleaseExpired(sweptUntil);
    }
    // The disk may be full for hours.
    const bool isDone = sweep.erased && sweep.untilNextMs != 0;
    retryPauseMs_ = isDone ? 0 : std::clamp(2 * retryPauseMs_, kSweepDelayMs, kLongestPauseMs);
    ArmDeadlineTimer(sweep.untilNextMs, retryPauseMs_);
}

void CBurnHandler::EmitSelfDestruct(const std::string& channelCode, const std::string& chatCode) {
    CBurnCaptureGuard::Instance().Release(channelCode, chatCode);
    Json::Value chat;
    chat["channelCode"] = channelCode;
    chat["chatCode"] = chatCode;
    chat["reason"] = "SELF_DESTRUCT";
    bridge_->EmitKelPush("DeleteChatEvent", chat);
}

void CBurnHandler::ArmDeadlineTimer(int64_t untilNextMs, int64_t shortestPauseMs) {
    // A chat that was deleted some other way may have left its entry in the guard.
    if (const std::optional<int64_t> onScreen = CBurnCaptureGuard::Instance().GetNextDeadline()) {
        const int64_t untilGone = std::max<int64_t>(0, *onScreen - ServerNowMs());
        untilNextMs = untilNextMs < 0 ? untilGone : std::min(untilNextMs, untilGone);
    }
    deadlineTimer_.Stop();
    if (untilNextMs < 0) return;
    const int64_t pauseMs = std::clamp(untilNextMs + kSweepDelayMs, shortestPauseMs, kLongestPauseMs);
    deadlineTimer_.StartOnce(std::chrono::milliseconds(pauseMs));
}
