// Tells the pages of new versions while the program runs, and starts it anew for one when a page asks. The
// new process brings itself up to date before it has a window (ColdGate.h). The bridge owns it. UI thread.
//
// The pages hear of it as pushes: "updateAvailable", "forceUpdate" (this version isn't supported any more),
// and who asks also "updateNotFound" and "updateError".
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "messenger/page/ICommandHandler.h"
#include "messenger/update/VersionPolicy.h"
#include "platform/Timer.h"
#include "platform/net/HttpPool.h"
#include "platform/update/IUpdateManager.h"

class UpdateSplash;

// How it starts the program anew. That start waits until this one has ended.
inline constexpr char kRestartAfterUpdate[] = "--restart-after-update";

class CUpdateHandler final : public ICommandHandler {
public:
    // This program, as it is installed. Tests play another one.
    struct Program {
        QString folder;
        QString version;
        UpdateManagerFactory makeManager;
        std::function<bool(const QStringList& arguments)> start;  // once more; false when it can't be

        static Program Get();
    };
    explicit CUpdateHandler(Program program = Program::Get());
    ~CUpdateHandler() override;

    // How the new process signs in a user who doesn't stay signed in: by a login that is kept for it, and the
    // argument that tells it so, which is empty when there is none.
    struct LoginHandoff {
        std::function<void(std::function<void(const QString& argument)> onKept)> keep;
        std::function<void()> drop;
    };
    void SetLoginHandoffProvider(LoginHandoff handoff) { loginHandoff_ = std::move(handoff); }

    // The first page is there: from now on it looks for new versions every 20 minutes.
    void OnAppStart();

    // A setup program exchanges this one, and starts the new one itself.
    void MakeWay();

    // Named like their actions. The first two are answered by pushes.
    void checkForUpdate(const JsRequestContext& context, const Json::Value& request);
    void applyUpdate(const JsRequestContext& context, const Json::Value& request);
    void getAppVersion(const JsRequestContext& context, const Json::Value& request);

private:
    bool LoadUpdateConfig();
    void CheckPeriodically();
    void StartPolicyFetch();
    void OnPolicyFetched(const std::optional<VersionPolicy>& policy, const QString& installedVersion);
    void EvaluatePolicy(const QString& installedVersion, bool isAskedFor);
    Json::Value BuildUpdateInfo(bool isMandatory) const;
    void EmitPush(const char* event, const Json::Value& data) const;
    void EmitError(const char* message) const;
    void Restart(const QString& resumeArgument);

    const Program program_;
    LoginHandoff loginHandoff_;
    std::optional<UpdateConfig> config_;
    VersionPolicy policy_;             // the last one
    std::unique_ptr<HttpPool> fetch_;  // while one is under way
    bool isAskedFor_ = false;          // a page waits for the outcome
    Timer checkTimer_{[this] { CheckPeriodically(); }};
    Timer handoffPatience_{[this] { Restart({}); }};
    std::unique_ptr<UpdateSplash> splash_;  // while the program makes way for the new process
    UiAnchor anchor_;
};
