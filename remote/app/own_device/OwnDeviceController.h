// Signs this PC in as one of its user's own devices, keeps the login, and waits at the backend until another
// of them wants to see it; then it begins the session, and waits again. Of all the processes of a user one
// does so at a time: the one that has the wait lock.
//
// Whatever goes on after a wait asks first whether it still may: a sign-out, a new login or the program's end
// may have overtaken it (IsCurrent(), IsStale()). Tokens that arrive too late are revoked, never dropped.
//
// Each topic has a file, and a section of members that nobody else changes:
//
//     .cpp           the phases, the wait lock, the keyring, logins, the end
//     .Loop.cpp      registering, waiting, pauses, the renewal of the login, sessions
//     .SignOn.cpp    signing in in the browser
//     .Pairing.cpp   signing in by a code: typed, from a link or a file, or approved on the phone
#pragma once

#include <QObject>
#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/Task.h"
#include "platform/Timer.h"
#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/RemoteServer.h"
#include "remote/app/own_device/IOwnDeviceController.h"
#include "remote/app/own_device/OwnDeviceServices.h"

namespace rc {

class SsoLogin;

class OwnDeviceController : public IOwnDeviceController {
public:
    // Both outlive it.
    OwnDeviceController(OwnDeviceServices& services, RemoteCore& core);
    ~OwnDeviceController() override;

    QString GetDeviceName() const override;
    std::string GetServerOrigin() const override { return GetServer().origin; }

    void Start() override;
    void Dispose(std::function<void()> onDrained) override;

    void SignIn() override;
    void CancelSignIn() override;
    void RedeemPairCode(const std::string& text, std::function<void(bool isTaken)> onAnswer) override;
    void StartQrPair() override;
    void CancelQrPair() override;
    void StandbyFromMessenger(const std::string& server, const std::string& code) override;
    void AnswerPairQuestion(PairAnswer answer) override;
    void SignOut() override;

    void ClaimWaiting() override;
    void RetryNow() override;
    void Disconnect() override;
    void Rename(const QString& name) override;
    void SetAutoStart(bool isEnabled) override;

    // ---- Texts

    static QString DescribePairRefusal(const OwnDeviceApiException& refusal);
    static QString DescribeStartRefusal(const std::string& code, const std::string& origin);

private:
    // The stored login's server is no longer one that this PC trusts.
    struct ServerMismatch : std::runtime_error {
        using std::runtime_error::runtime_error;  // what(): its origin
    };

    // ================ The controller: OwnDeviceController.cpp

    // Also when the user has taken this PC off his list.
    using Resume = OwnDeviceApi::Resume;

    // ---- What every topic uses

    void Set(OwnDeviceState state);  // tells it; nothing once disposed
    void SetSignedOut(const QString& message = {});
    // A state of a login. Without a message, it says whether the keyring takes the login.
    OwnDeviceState WithUser(OwnDevicePhase phase, const QString& message = {}) const;

    // Whether nothing has signed in or out since the login had this generation.
    bool IsCurrent(int64_t loginGeneration) const {
        return !isDisposed_ && loginGeneration == loginGeneration_;
    }

    RemoteServer GetServer() const;                               // of the login, else of the profile
    RemoteServer ResolveServer(const std::string& origin) const;  // else the organisation's own
    RemoteServer GetServerFor(const HostTokens& tokens) const;    // throws ServerMismatch

    // Whether this process may stand by; what else there is to say stands in the state then. A user who asks
    // is shown the window that has the lock.
    enum class Claimant { User, Timer };
    Task<bool> TakeWaitLock(Claimant claimant = Claimant::User);

    // Signing in and clearing up after it happen one at a time. The work begins at once, or not at all. False
    // when it didn't run, or when it says so itself.
    bool TryAuthWork(Task<bool> work);
    Task<bool> QueueAuthWork(Task<bool> work);  // waits for its turn

    // The login is this PC's own from now on: stores it, and begins to wait anew.
    Task<> AdoptLogin(HostTokens tokens, RemoteServer server);

    // The same login, by the tokens that the backend has given for the former ones.
    void RenewLogin(const HostTokens& tokens);

    // For tokens that nobody wants any more. The program's end waits for it.
    void Revoke(const RemoteServer& server, const HostTokens& tokens);
    void RunRevocation(Task<> revocation);

    Task<> ExpireLogin(QString message);  // the backend, or this PC, won't have it any more

    // ---- Its own

    Task<> Restore();
    Task<bool> ClearInterruptedRestore(int64_t loginGeneration);
    Task<> TakeUpLogin(StoredLogin login, Resume resume);  // as far as it still serves
    Task<> RetryLockedKeyring();

    Task<bool> FinishSignOut(Shared<bool> before, std::optional<HostTokens> tokens,
                             std::optional<RemoteServer> server);
    Task<> Drain(std::function<void()> onDrained);
    Task<> FinishWork();
    void StopSigningIn();

    Task<bool> DoTakeWaitLock(Claimant claimant);
    Task<> SweepPairClaims();
    Task<> ShowWhoWaits();
    Task<> RetryLock();
    Task<> Claim(Claimant claimant);

    Task<> ChangeAutoStart(bool isEnabled);
    void ChangeProfile(const OwnDeviceProfile& changed);
    Task<> SaveProfile(Shared<> before, OwnDeviceProfile changed);

    // One access to the keyring after the other. Only whoever has the wait lock gets any: for others there is
    // nothing in it.
    template <typename Value>
    Task<Value> InVault(Task<Value> access);

    // Without the keyring, the login lives in memory, and the user is told.
    Task<> Persist(HostTokens tokens, int64_t loginGeneration, MayAsk mayAsk);
    void PersistMeanwhile();  // for the loop: waiting for a silent keyring, nobody could reach this PC
    Task<std::optional<bool>> Store(HostTokens tokens, int64_t loginGeneration, MayAsk mayAsk);

    void BeginLogin(const HostTokens& tokens, const RemoteServer& server);
    void EndLogin();

    // Also at the backend, as far as it listens. Without tokens, the login that is stored.
    Task<> ClearLogin(std::optional<HostTokens> tokens, std::optional<RemoteServer> server);
    Task<> RetryDeletion();
    Task<> EndAtBackend(HostTokens tokens, RemoteServer server);
    static QString DescribeMismatch(const std::string& origin);

    OwnDeviceServices& services_;
    RemoteCore& core_;
    bool isDisposed_ = false;
    QString computerName_;
    Shared<> profileSaved_;
    bool profileFailed_ = false;  // the next start wouldn't know this device any more

    std::optional<HostTokens> tokens_;  // of the login
    std::optional<RemoteServer> server_;
    int64_t loginGeneration_ = 0;  // counts logins that begin and end
    Shared<bool> authWork_;
    std::vector<Shared<>> revocations_;

    std::unique_ptr<WaitLock> lock_;
    Shared<bool> lockAttempt_;
    Shared<> lockRetry_;
    Shared<> claim_;

    Signal vaultChain_ = Signal::Fired();  // the end of the latest access
    bool vaultFailed_ = false;             // the login lives in memory only

    // ================ The loop: OwnDeviceController.Loop.cpp

    // ---- What every topic uses

    void RequestRegister(Resume resume);
    void RunLoop();                   // wakes the one that runs
    void StopLoop();                  // it ends once it has the answer that it waits for
    void WakeUp() { pause_.Fire(); }  // ends its pause
    void ForgetRegistration();        // with the login

    // ---- Its own

    Task<> Loop(int64_t generation);
    bool IsStale(int64_t generation) const {
        return isDisposed_ || generation != loopGeneration_ || !tokens_;
    }

    // One registration, or one wait with its session. False when there is nothing to wait for any more.
    Task<bool> Pass(int64_t generation);
    Task<bool> Register(int64_t generation);
    Task<bool> WaitForViewer(int64_t generation);
    Task<bool> RunSession(WaitResult request, int64_t generation);  // false when the runner refuses it
    void OnCoreStatus();

    Task<> Recover(std::exception_ptr failure);
    Task<> RecoverFromRefusal(int status, std::chrono::seconds retryAfter);
    Task<bool> GiveWayToNewerVersion();  // false when none has been installed since the start
    static std::chrono::seconds BackoffFor(int count);
    Task<> Backoff(QString reason);
    Task<> PauseWithError(QString message, std::chrono::seconds time);
    Task<> Pause(std::chrono::milliseconds time);

    enum class Force { No, Yes };
    Task<bool> FreshTokens(Force force);
    Task<bool> RefreshOrSignOut(HostTokens tokens);
    Task<bool> DoRefresh(HostTokens tokens);

    int64_t loopGeneration_ = 0;
    int64_t runningLoop_ = 0;  // its generation; 0 when none runs
    Signal pause_;
    int failureCount_ = 0;
    int authRejects_ = 0;     // in a row, as are the next two
    int instantReturns_ = 0;  // waits that the backend ended at once
    int unknownDevices_ = 0;  // answers 410

    Shared<bool> registration_;  // the latest request
    bool registered_ = false;
    int64_t registerGeneration_ = 0;
    bool resumeNext_ = false;

    bool forceRefresh_ = false;
    Shared<bool> refreshRun_;
    std::optional<HostTokens> refreshedTokens_;  // that it renews

    std::optional<Signal> sessionDone_;
    bool viewerSeen_ = false;
    bool viewerAttached_ = false;
    QObject coreListener_;

    // ================ Browser sign-on: OwnDeviceController.SignOn.cpp

    Task<bool> DoSignIn();

    Shared<bool> signIn_;               // may still wait for its turn
    std::shared_ptr<SsoLogin> signOn_;  // that runs

    // ================ Pairing: OwnDeviceController.Pairing.cpp

    // ---- What the controller calls

    void EnsurePairPoll();  // looks for a link's or a file's code every 5 seconds, while nobody is signed in
    void CheckPairRequest();
    void DropLaunchPair() { launchPair_.reset(); }
    void StopPairing();  // whatever has begun; an open question is answered with "no"

    // ---- Its own

    void PollPairRequest();
    enum class PairSource { Link, File };
    Task<bool> ConsumePairRequest();
    std::optional<PairRequest> TakeLaunchPair();
    Task<bool> ConsumePair(PairRequest request, int64_t loginGeneration, PairSource source);
    std::optional<RemoteServer> GetExplicitPairServer(const std::string& address) const;
    Task<> RedeemTyped(std::string code, std::function<void(bool isTaken)> onAnswer);
    Task<bool> RedeemInput(std::string code);

    enum class Ask { No, Yes };  // whether the user is asked before the login is adopted
    Task<> Redeem(std::string code, RemoteServer server, int64_t loginGeneration, Ask ask);
    Task<bool> AskUser(PairQuestion question);

    Task<> BeginQrPair(int64_t generation);
    Task<> PollQr(int64_t generation, RemoteServer server, QrPairTicket ticket);
    void FollowQrStatus(const QrPairStatus& answer);
    Task<bool> RedeemQr(std::string code, RemoteServer server);
    bool IsQrCurrent(int64_t generation) const { return !isDisposed_ && generation == qrGeneration_; }
    void EndQrPair(const QString& error);

    struct LaunchPair {
        PairRequest request;
        int64_t arrivedAtMs = 0;
    };
    std::optional<LaunchPair> launchPair_;
    std::set<std::string> seenCodes_;  // all that were tried in this process
    Timer pairPoll_{[this] { PollPairRequest(); }};
    std::optional<Signal> pairAnswered_;  // while the user is asked
    PairAnswer pairAnswer_ = PairAnswer::Cancel;

    int64_t qrGeneration_ = 0;  // counts codes for the phone that begin and end

    // ================

    UiAnchor anchor_;
    Tasks tasks_;  // ends before all that they use
};

}  // namespace rc
