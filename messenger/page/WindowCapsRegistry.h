// Which windows show pages that know how to treat disappearing messages. Each page declares it for itself; a
// page that hasn't gets such messages without their contents (BurnRedaction.h).
//
// One for the process. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <map>

#include "messenger/page/JsRequestContext.h"

class WindowCapsRegistry {
public:
    static WindowCapsRegistry& Instance();

    // Called whenever the number of such windows has changed: the server wants to know whether there is one.
    void SetChangedCallback(std::function<void()> onChanged) { onChanged_ = std::move(onChanged); }

    // Takes a page's latest declaration; docGen is the page's own name for its document. True when the number
    // of windows has changed.
    enum class BurnCaps { No, Yes };
    bool SetWindowBurnCaps(WindowId window, const QString& docGen, BurnCaps caps);

    // The window shows another document, or is gone.
    bool Forget(WindowId window);

    bool HasBurnSupport(WindowId window) const { return docGens_.contains(window); }
    int CountBurnCapableWindows() const { return static_cast<int>(docGens_.size()); }
    QString GetWindowDocGen(WindowId window) const;

private:
    std::map<WindowId, QString> docGens_;
    std::function<void()> onChanged_;
};
