#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/bridge/MainWindowHandler.h"
#include "messenger/bridge/PopupHandler.h"
#include "messenger/bridge/ServerSession.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/page/Answers.h"
#include "messenger/windows/CaptureHandler.h"

void CWebView2Bridge::BuildCommandTable(const CExtensionRegistry& extensions) {
    using Bridge = CWebView2Bridge;
    // The stores outlive a sign-out, and nobody else may read them.
    const auto ofSession = [this](Command command) -> Command {
        return [this, command = std::move(command)](const JsRequestContext& context,
                                                    const Json::Value& request) {
            if (session_.GetRouter().GetUserId().isEmpty())
                return Reject(context, ErrorAnswer(-1, "not connected"));
            command(context, request);
        };
    };
    commandTable_ = {
        {"focusMainWindow", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::focusMainWindow)},
        {"closeApp", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::closeApp)},
        {"windowMinimize", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::windowMinimize)},
        {"windowMaximize", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::windowMaximize)},
        {"windowRestore", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::windowRestore)},
        {"windowToggleMaximize",
         CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::windowToggleMaximize)},
        {"windowDrag", [](const JsRequestContext&, const Json::Value&) {}},  // "mousedown" moves the window
        {"setCaptionHeight", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::setCaptionHeight)},
        {"mousemove", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::mousemove)},
        {"mousedown", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::mousedown)},
        {"finishApp", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::finishApp)},

        {"openWindow", ofSession(CommandOf(popupHandler_.get(), &CPopupHandler::openWindow))},

        {"captureArea", CommandOf(captureHandler_.get(), &CCaptureHandler::captureArea)},
        {"cancelCaptureArea", CommandOf(captureHandler_.get(), &CCaptureHandler::cancelCaptureArea)},
        {"releaseCaptureTemp", CommandOf(captureHandler_.get(), &CCaptureHandler::releaseCaptureTemp)},

        {"login", CommandOf(this, &Bridge::login)},
        {"autoLogin", CommandOf(this, &Bridge::autoLogin)},
        {"logout", CommandOf(this, &Bridge::logout)},
        {"SetCredential", CommandOf(login_.get(), &CLoginHandler::SetCredential)},
        {"GetCredential", CommandOf(login_.get(), &CLoginHandler::GetCredential)},

        {"getOrgList", CommandOf(orgSync_.get(), &COrgSyncHandler::getOrgList)},
        {"getOrgSubList", CommandOf(orgSync_.get(), &COrgSyncHandler::getOrgSubList)},
        {"searchUsers", CommandOf(orgSync_.get(), &COrgSyncHandler::searchUsers)},
        {"openUserDetail", CommandOf(orgSync_.get(), &COrgSyncHandler::openUserDetail)},
        {"syncBuddy", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::syncBuddy))},

        {"getChannelList", CommandOf(channelSync_.get(), &CChannelSyncHandler::getChannelList)},
        {"syncChannel", CommandOf(channelSync_.get(), &CChannelSyncHandler::getChannelList)},
        {"openChannel", ofSession(CommandOf(channelSync_.get(), &CChannelSyncHandler::openChannel))},
        {"getChannel", ofSession(CommandOf(channelSync_.get(), &CChannelSyncHandler::getChannel))},
        {"findChannelByMembers",
         ofSession(CommandOf(channelSync_.get(), &CChannelSyncHandler::findChannelByMembers))},
        {"removeChannelMember", CommandOf(channelSync_.get(), &CChannelSyncHandler::removeChannelMember)},
        {"removeChannel", CommandOf(channelSync_.get(), &CChannelSyncHandler::removeChannel)},
        {"getChannelSummaries",
         ofSession(CommandOf(channelSync_.get(), &CChannelSyncHandler::getChannelSummaries))},

        {"sendChat", CommandOf(chat_.get(), &CChatHandler::sendChat)},
        {"readChat", CommandOf(chat_.get(), &CChatHandler::readChat)},
        {"getChatList", CommandOf(chat_.get(), &CChatHandler::getChatList)},
        {"peekChatList", CommandOf(chat_.get(), &CChatHandler::peekChatList)},
        {"getChatAround", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatAround))},
        {"getChatEntryWindow", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatEntryWindow))},
        {"getChatWindowBefore", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatWindowBefore))},
        {"getChatWindowAfter", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatWindowAfter))},
        {"createChatRoom", ofSession(CommandOf(chat_.get(), &CChatHandler::createChatRoom))},
        {"createGroupChatRoom", CommandOf(chat_.get(), &CChatHandler::createGroupChatRoom)},

        {"getSyncStatus", CommandOf(this, &Bridge::getSyncStatus)},
        {"fullSync", CommandOf(this, &Bridge::fullSync)},
        {"repairSync", CommandOf(this, &Bridge::repairSync)},

        {"getAppInfo", CommandOf(this, &Bridge::getAppInfo)},
        {"broadcastTheme", CommandOf(this, &Bridge::broadcastTheme)},
        {"broadcastSkin", CommandOf(this, &Bridge::broadcastSkin)},
        {"broadcastPush", CommandOf(this, &Bridge::broadcastPush)},
        {"hardReload", CommandOf(this, &Bridge::hardReload)},
        {"getPopupContext", CommandOf(this, &Bridge::getPopupContext)},
        {"jsLog", CommandOf(this, &Bridge::jsLog)},
    };
    // Keeps the command above where an extension's has the same name.
    commandTable_.insert(extensions.GetCommands().begin(), extensions.GetCommands().end());
}
