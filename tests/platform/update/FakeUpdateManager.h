// Plays the releases of a program, and writes down what is done with them.
#pragma once

#include "platform/update/IUpdateManager.h"

struct FakeReleases {
    QString current;
    std::optional<Release> pending;
    std::optional<Release> offered;
    QString error;  // what every operation but the first two throws; none when empty
    QStringList done;
};

class FakeUpdateManager final : public IUpdateManager {
public:
    explicit FakeUpdateManager(FakeReleases& releases) : releases_(releases) {}

    static UpdateManagerFactory MakeFactory(FakeReleases& releases) {
        return [&](const QString&) { return std::make_unique<FakeUpdateManager>(releases); };
    }

    QString GetCurrentVersion() override { return releases_.current; }
    std::optional<Release> GetPendingRestart() override { return releases_.pending; }
    std::optional<Release> CheckForUpdates(const QString& latest) override {
        Note("check " + latest);
        return releases_.offered;
    }
    void Download(const Release& release, const Progress& onProgress) override {
        Note("download " + release.version);
        for (const int percent : {0, 50, 100}) onProgress(percent);
    }
    void WaitExitThenApply(const Release& release, const QStringList& arguments) override {
        Note(("apply " + release.version + " " + arguments.join(' ')).trimmed());
    }

private:
    void Note(const QString& what) {
        releases_.done += what;
        if (!releases_.error.isEmpty()) throw UpdateError(releases_.error.toStdString());
    }

    FakeReleases& releases_;
};
