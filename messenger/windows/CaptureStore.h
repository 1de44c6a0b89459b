// The pictures that pages have taken of the screen. Each is a PNG file that lives until its page needs it no
// longer: the window releases it, shows another document, is hidden or closed, or the user signs out. What a
// crash leaves behind, the next start deletes.
//
// A page shows a picture by its preview URL and never learns the file's path. Only the window that has taken
// it can, and only for the user who was signed in then.
//
// One for the process. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <map>

#include "messenger/page/JsRequestContext.h"
#include "platform/web/LocalFileScheme.h"

class CaptureStore {
public:
    // The host of the preview URLs, among the local pages'.
    static constexpr char kHost[] = "capture";

    static CaptureStore& Instance();

    // Before the first page: deletes what an earlier run has left.
    static void CleanupLeftovers();

    // ---- A picture's id, which is a random GUID, and what follows from it

    static QString NewId();
    static bool IsValidId(const QString& id);
    static QString ShortId(const QString& id);     // for the log; "-" for what isn't an id
    static QString PathForId(const QString& id);   // empty when the folder can't be made
    static QString PreviewUrl(const QString& id);  // for the page

    // ---- The pictures

    // From here on the window can load the picture, whose file is written. False when it isn't.
    bool Add(const QString& id, WindowId owner, const QString& account);

    // Deletes the picture if it is this window's.
    void Release(const QString& id, WindowId window);
    void ReleaseForWindow(WindowId window);
    void ReleaseAll();

    // Deletes the file, whether the picture was added or not.
    void Discard(const QString& id);

    // ---- The windows' pages

    // The document that has taken the pictures can't show them any more. The callback hears of it first: it
    // may be taking the next one.
    enum class OwnerGone { Hidden, Destroyed, Navigated };
    void OnOwnerGone(WindowId window, OwnerGone reason);
    using OwnerGoneCallback = std::function<void(WindowId window, OwnerGone reason)>;
    void SetOwnerGoneCallback(OwnerGoneCallback onOwnerGone) { onOwnerGone_ = std::move(onOwnerGone); }

    // The file that a page gets for this request; empty for none.
    QString OnResourceRequested(const LocalFileRequest& request) const;

private:
    struct Entry {
        WindowId owner = kMainWindow;
        QString account;
    };
    QString Judge(const LocalFileRequest& request, const QString& id) const;

    std::map<QString, Entry> entries_;
    OwnerGoneCallback onOwnerGone_;
};
