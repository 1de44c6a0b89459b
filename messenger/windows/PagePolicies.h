// What every window with a page does alike: what its documents find there, and what happens when the page's
// process fails, when the page asks for a window or for the microphone, and when it starts the remote-control
// program. The tag names the kind of window in the log. UI thread.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/web/PageHost.h"

// Opening an address of this scheme starts the remote-control program.
inline constexpr char kRemoteControlScheme[] = "qzremote";

// The error page opens "qzmaint://retry" to have the main page loaded again.
inline constexpr char kRetryScheme[] = "qzmaint";

// What the program can do, and the objects through which the front end calls it.
void InstallPageScripts(PageHost& page);

// How often the page has failed lately. The window keeps it, also when it makes itself a new page.
struct ProcessFailedPolicyState {
    int64_t windowStartMs = 0;  // 0 = no failure counts
    int count = 0;
    bool hasGivenUp = false;
};

// The first two failures within a minute recover the page, the third gives it up, and the rest of the minute
// does nothing more.
void InstallProcessFailedPolicy(PageHost& page, ProcessFailedPolicyState& state, const QString& tag,
                                std::function<void()> recover, std::function<void()> giveUp);

// New windows open in the default browser; the same address again within two seconds is a double click.
void InstallNewWindowPolicy(PageHost& page, const QString& tag);

// For windows that show an outside page: the files that it offers go to the browser, too.
void InstallForeignDownloadPolicy(PageHost& page, const QString& tag);

// Only the messenger's own pages may start the remote-control program, and a double click starts one.
void InstallExternalSchemePolicy(PageHost& page, const QString& tag);

// The user is asked once for the microphone and once for the camera; the answers hold for all windows while
// the program runs.
void InstallMediaRequestPolicy(PageHost& page);
