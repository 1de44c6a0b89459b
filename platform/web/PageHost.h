// One web page in one window, as the rest of the program sees it: the main view, popups, the toast and the
// error overlay each have one. The page sends strings; the program answers by scripts and JSON messages, and
// only ever to a page it trusts. UI thread.
#pragma once

#include <QString>
#include <QUrl>
#include <functional>

class PageHost {
public:
    virtual ~PageHost() = default;

    // Runs at the start of every new document, before the page's own scripts, in the order added.
    virtual void AddDocumentScript(const QString& name, const QString& source) = 0;

    // Whether a page at this address may send and receive. Asked for each message and each script. A page at
    // the origin of the last Load() is trusted too: the program itself chose it.
    virtual void SetTrustTest(std::function<bool(const QUrl& address)> isTrusted) = 0;

    // Who takes the strings that a trusted page posts. Other kinds of messages, and other pages', are
    // ignored.
    virtual void SetMessageHandler(std::function<void(const QString& text)> handler) = 0;

    virtual void Load(const QUrl& address) = 0;
    virtual void Reload() = 0;
    virtual QUrl GetAddress() const = 0;

    // Runs the script in the page when the page is trusted; else drops it. A document that a link opens
    // meanwhile doesn't run it. The answer is the script's value as JSON text, empty when it didn't run.
    virtual void RunScript(const QString& script,
                           std::function<void(const QString& resultJson)> onResult = {}) = 0;

    // Delivers the JSON text to the page's "message" listeners, under the same rules.
    virtual void PostJson(const QString& json) = 0;

    // A suspended page keeps its document but runs nothing.
    virtual void Suspend() = 0;
    virtual void Resume() = 0;
};
