// Shows a web address in a browser of the user's, outside the program. UI thread.
#pragma once

#include <QString>

// Whether this is a plain web address that can be handed to a browser.
bool IsSafeHttpUrl(const QString& url);

// As the pages know them.
enum class BrowserResult {
    Success = 0,
    NoAddress = -1,
    NoWebAddress = -2,
    UnknownBrowser = -3,
    NotInstalled = -4,
    NotStarted = -5,
};

// The browser is "edge", "chrome", or "default", which may be left out.
BrowserResult OpenInExternalBrowser(const QString& url, const QString& browser);
