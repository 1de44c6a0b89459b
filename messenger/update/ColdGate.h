// Brings the installation up to date before the program has a window. It asks for the version policy while
// the rest of the program starts, and decides last of all, so that a start without an update loses no time.
// Only after a crash, or a start that came to nothing, it decides first: the rest may crash or hang again.
//
// With an update, people see the splash until the updater has taken over: it waits for this process to end,
// exchanges the program and starts it again. One that didn't work is told once, and that start goes on with
// the old version. The same release gets another try a day later, when the user asks for it, after a crash,
// or when the old version isn't supported any more. A local of the start, to its end. UI thread.
#pragma once

#include <QStringList>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>

#include "messenger/update/VersionPolicy.h"
#include "platform/net/HttpPool.h"
#include "platform/update/IUpdateManager.h"

class UpdateSplash;

// Among the arguments that this gate gives the updater for the program, so both have it.
inline constexpr char kStartedByUpdater[] = "--started-by-updater";

// How long an updater that has just taken over may go on; 0 when none has, or it is gone, as after the
// desktop's end, and so is the program that it started. Any other start is one too many meanwhile.
std::chrono::seconds GetTimeForUpdater(const QString& programDir);

class ColdGate {
public:
    // This program, as it is installed.
    struct Program {
        QString folder;
        QString version;
        UpdateManagerFactory makeManager;

        static Program Get();
    };
    // What the new version is started with. Asked for at the last moment.
    using RestartArguments = std::function<QStringList()>;
    // Runs on a worker, right before the updater takes over.
    using BeforeRestart = std::function<void()>;

    // Begins to ask. Without an "update.json" beside the program, nothing happens here or later. Who wants
    // the update waits longer for a slow server, and sees the splash meanwhile.
    enum class Start { Ordinary, ForUpdate };
    explicit ColdGate(Start start, Program program = Program::Get());
    ~ColdGate();

    // Whether the program has crashed, or its last start never came to an end.
    bool IsAfterCrash() const { return isAfterCrash_; }

    // True when this process has to end now: for an update, or because its version isn't supported any more.
    bool Decide(const RestartArguments& getArguments, const BeforeRestart& beforeRestart);

private:
    struct Found {
        QString installedVersion;  // empty for a program that nobody has installed
        std::optional<Release> pending;
    };
    Found LookAround() const;
    bool TellOfFailedUpdate() const;  // true when there was one
    bool HasFailedLately(const QString& version) const;
    std::optional<VersionPolicy> GetPolicy();
    std::optional<Release> Download(const QString& latest);
    bool Apply(const std::optional<Release>& release, const RestartArguments& getArguments,
               const BeforeRestart& beforeRestart);
    // Works on a thread of its own. False when that failed.
    bool RunBehindSplash(const std::function<void(std::atomic<int>& percent)>& work);

    const Start start_;
    const Program program_;
    std::optional<UpdateConfig> config_;
    bool isAfterCrash_ = false;
    std::future<Found> found_;
    std::future<std::optional<std::string>> policy_;
    std::unique_ptr<HttpPool> http_;
    std::unique_ptr<UpdateSplash> splash_;
};
