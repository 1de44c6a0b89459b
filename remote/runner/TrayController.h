// The program's icon in the tray, on the channel "tray". The screens say what it shows, and hear by "action"
// what the user has chosen in its menu. While they have hidden the window, it comes up by itself for as long
// as a session runs, without taking the keyboard. UI thread.
#pragma once

#include <QMenu>
#include <QSystemTrayIcon>
#include <optional>

#include "platform/UiThread.h"
#include "remote/common/MethodChannel.h"

class QWidget;

namespace rc {

class TrayController {
public:
    // Both outlive it. The icon is there from the first "update" on.
    TrayController(MethodChannel::End& channel, QWidget& window);
    ~TrayController();
    TrayController(const TrayController&) = delete;
    TrayController& operator=(const TrayController&) = delete;

    // Brings the window to the front because the user wants it: it then stays when the session ends.
    void OpenWindow();

private:
    struct Status {
        std::string text;
        bool isActive = false;
        bool canDisconnect = false;
        std::optional<bool> autoStart;  // unknown: the menu doesn't offer it
    };
    static Status ReadStatus(const rcjson::Value& arguments);

    void HandleMethodCall(const std::string& method, const rcjson::Value& arguments,
                          const MethodChannel::Reply& reply);
    void Apply(const Status& status);
    void Remove();
    void ShowStatus();
    void FillMenu();
    void ShowForSession(bool isActive);
    bool IsShown() const;
    void ShowNoticeOnce();

    MethodChannel::End& channel_;
    QWidget& window_;
    Status status_;
    QMenu menu_;
    std::optional<QSystemTrayIcon> icon_;
    bool wasActive_ = false;
    bool isHiddenToTray_ = false;
    bool isShownForSession_ = false;
    UiAnchor anchor_;
};

}  // namespace rc
