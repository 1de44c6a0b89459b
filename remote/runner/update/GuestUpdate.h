// Brings the version that the backend asks for: downloads its installer, and starts it when the organisation
// has signed it. When that fails, the browser opens the address. UI thread, and it never waits.
#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <memory>
#include <string>

#include "platform/DetachedProgram.h"
#include "remote/common/Settings.h"
#include "remote/runner/update/InstallerFile.h"

namespace rc {

// Whether this program can install what lies at the address; else it is for the browser.
bool InstallerFileName(const std::string& address);

struct UpdateHooks {
    std::function<void(const std::string& text)> status;  // for the user

    // The installer runs. It asks this program to end, and opens the new one in its place: not when this one
    // has ended before.
    std::function<void()> quit;

    // Tests put their own in place of these.
    std::function<bool(const QString& program, const QStringList& arguments)> run =
        [](const QString& program, const QStringList& arguments) {
            return StartDetached(program, arguments);
        };
    std::function<bool(const QUrl& address)> openInBrowser = &OpenAddress;
    QString settings = FindSettingsFile("update.json");  // with the organisation's key
    QString folder = UpdateTempFolder();
};

class GuestUpdate {
public:
    explicit GuestUpdate(UpdateHooks hooks);
    ~GuestUpdate();  // Cancel()

    // The address is https, on the backend's own host: whoever calls has checked that. False when not even
    // the browser could be opened. Does nothing while an installer is on its way.
    bool DownloadAndRunUpdate(const std::string& address);

    // Nothing is started, opened or told any more.
    void Cancel();

private:
    struct Attempt;
    void DownloadInstaller();
    void RunInstallerSilently(InstallerFile& installer);
    bool OpenDownloadUrlInBrowser(const std::string& address);
    void ReportUpdateFailure(const std::string& reason);

    const UpdateHooks hooks_;
    std::unique_ptr<Attempt> attempt_;
};

}  // namespace rc
