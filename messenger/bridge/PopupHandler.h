// What pages and the server ask of the windows beside the main one. Answered is what concerns open panels and
// notes, and a request for a window that can't be opened. The bridge owns it. UI thread.
//
// A topic a file: rooms, outside pages and all others in PopupHandler.cpp, panels in .Panels.cpp, notes on
// the desktop in .Postits.cpp, what the server opens in .Pushes.cpp.
#pragma once

#include <vector>

#include "messenger/page/ICommandHandler.h"
#include "messenger/store/UserSettingDB.h"
#include "platform/Timer.h"

class CChannelSyncHandler;
class CPopupWindowPool;
class ServerSession;

class CPopupHandler final : public ICommandHandler {
public:
    // All three outlive it.
    CPopupHandler(ServerSession& session, CPopupWindowPool& popups, CChannelSyncHandler& channelSync)
        : session_(session), popups_(popups), channelSync_(channelSync) {}

    // Named like their actions. What the window shows is in the request's "type", or else in "windowType".
    void openWindow(const JsRequestContext& context, const Json::Value& request);
    void focusWindow(const JsRequestContext& context, const Json::Value& request);
    void closeWindow(const JsRequestContext& context, const Json::Value& request);
    void openUrl(const JsRequestContext& context, const Json::Value& request);
    // The user drags a room out of the main window: its own one appears under the mouse and follows it.
    void dragOutChat(const JsRequestContext& context, const Json::Value& request);

    // A panel leads the main page somewhere.
    void navigateMain(const JsRequestContext& context, const Json::Value& request);
    void listPanelWindows(const JsRequestContext& context, const Json::Value& request);
    void getPoppedPostits(const JsRequestContext& context, const Json::Value& request);
    void setPostitWindowsVisible(const JsRequestContext& context, const Json::Value& request);

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    // After issues have changed: their open windows have their titles.
    void RefreshIssueWindowTitles() const;

    // Brings back the notes that were on the desktop at the end of the user's last session. Once for each
    // sign-in; nothing happens when only the connection is new.
    void RestorePostits();

private:
    void OnReset() override {
        isPostitRestorePending_ = true;
        awaitedPostits_.clear();
    }

    // Both go on with OpenWindow() when the store has answered.
    void FindRoomOfMembers(const JsRequestContext& context, const QString& typeName,
                           const Json::Value& request);
    void FindNoteSender(const JsRequestContext& context, const QString& typeName, const Json::Value& request);

    void OpenWindow(const JsRequestContext& context, const QString& typeName, const QString& title,
                    const Json::Value& request);
    QString GetWindowTitle(const QString& typeName, const Json::Value& request) const;
    QString GetIssueTitle(const QString& issueCode) const;  // one line; empty when it isn't known
    QString GetRoomTitle(const Json::Value& request) const;
    Json::Value GetMembers(const Json::Value& request) const;
    Json::Value BuildWindowInitData(const Json::Value& request) const;

    void OnDmPushOpen(const QString& targetId);
    void OnChannelPushOpen(const QString& channelCode);
    void OpenRoom(const QString& channelCode);
    void FetchAndOpenRoom(const QString& channelCode);

    void OpenPostit(const JsRequestContext& context, const Json::Value& request, PopupRequest window);
    QRect FindPostitPlace(const JsRequestContext& context, const Json::Value& request, QSize size) const;
    void RestoreNextPostit();
    void ForgetAwaitedPostit(const QString& key);

    ServerSession& session_;
    CPopupWindowPool& popups_;
    CChannelSyncHandler& channelSync_;
    bool isPostitRestorePending_ = true;
    std::vector<PostitWindow> awaitedPostits_;  // that come back, the next one last
    Timer postitRestore_{[this] { RestoreNextPostit(); }};
};
