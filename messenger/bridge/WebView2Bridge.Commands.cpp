#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/bridge/AutoSyncHandler.h"
#include "messenger/bridge/DesktopHandler.h"
#include "messenger/bridge/HttpRouteHandler.h"
#include "messenger/bridge/KelSendHandler.h"
#include "messenger/bridge/MainWindowHandler.h"
#include "messenger/bridge/NotificationHandler.h"
#include "messenger/bridge/PacketHandler.h"
#include "messenger/bridge/PageApiHandler.h"
#include "messenger/bridge/PopupHandler.h"
#include "messenger/bridge/ServerSession.h"
#include "messenger/bridge/UcHandler.h"
#include "messenger/channels/RoomHandler.h"
#include "messenger/chat/BurnHandler.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/directory/ConfigHandler.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/files/CollectionHandler.h"
#include "messenger/files/FileHandler.h"
#include "messenger/files/ThumbnailHandler.h"
#include "messenger/files/UploadChunkHandler.h"
#include "messenger/files/UrlMetaHandler.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/mentions/MentionHandler.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/page/Answers.h"
#include "messenger/page/LocalPrefsHandler.h"
#include "messenger/page/SettingsHandler.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/update/UpdateHandler.h"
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
        {"connect", CommandOf(packetHandler_.get(), &CPacketHandler::connect)},
        {"disconnect", CommandOf(packetHandler_.get(), &CPacketHandler::disconnect)},
        {"send", CommandOf(packetHandler_.get(), &CPacketHandler::send)},
        {"setSeedKey", CommandOf(packetHandler_.get(), &CPacketHandler::setSeedKey)},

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
        {"setTrayMenuState", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::setTrayMenuState)},
        {"finishApp", CommandOf(mainWindowHandler_.get(), &CMainWindowHandler::finishApp)},

        {"windowShake", CommandOf(desktopHandler_.get(), &CDesktopHandler::windowShake)},
        {"pokeBanner", CommandOf(desktopHandler_.get(), &CDesktopHandler::pokeBanner)},
        {"openExternalUrl", CommandOf(desktopHandler_.get(), &CDesktopHandler::openExternalUrl)},

        {"openWindow", ofSession(CommandOf(popupHandler_.get(), &CPopupHandler::openWindow))},
        {"focusWindow", CommandOf(popupHandler_.get(), &CPopupHandler::focusWindow)},
        {"closeWindow", CommandOf(popupHandler_.get(), &CPopupHandler::closeWindow)},
        {"openUrl", CommandOf(popupHandler_.get(), &CPopupHandler::openUrl)},
        {"dragOutChat", ofSession(CommandOf(popupHandler_.get(), &CPopupHandler::dragOutChat))},
        {"navigateMain", CommandOf(popupHandler_.get(), &CPopupHandler::navigateMain)},
        {"listPanelWindows", CommandOf(popupHandler_.get(), &CPopupHandler::listPanelWindows)},
        {"getPoppedPostits", CommandOf(popupHandler_.get(), &CPopupHandler::getPoppedPostits)},
        {"setPostitWindowsVisible", CommandOf(popupHandler_.get(), &CPopupHandler::setPostitWindowsVisible)},
        {"showNotification", CommandOf(toastHandler_.get(), &CNotificationHandler::showNotification)},
        {"requestAttention", CommandOf(toastHandler_.get(), &CNotificationHandler::requestAttention)},

        {"getAutoStartEnabled", CommandOf(settings_.get(), &CSettingsHandler::getAutoStartEnabled)},
        {"setAutoStartEnabled", CommandOf(settings_.get(), &CSettingsHandler::setAutoStartEnabled)},
        {"getNotificationPosition", CommandOf(settings_.get(), &CSettingsHandler::getNotificationPosition)},
        {"setNotificationPosition", CommandOf(settings_.get(), &CSettingsHandler::setNotificationPosition)},
        {"getLocalPrefs", CommandOf(prefs_.get(), &CLocalPrefsHandler::getLocalPrefs)},
        {"setLocalPrefs", CommandOf(prefs_.get(), &CLocalPrefsHandler::setLocalPrefs)},

        {"captureArea", CommandOf(captureHandler_.get(), &CCaptureHandler::captureArea)},
        {"cancelCaptureArea", CommandOf(captureHandler_.get(), &CCaptureHandler::cancelCaptureArea)},
        {"releaseCaptureTemp", CommandOf(captureHandler_.get(), &CCaptureHandler::releaseCaptureTemp)},

        {"login", CommandOf(this, &Bridge::login)},
        {"autoLogin", CommandOf(this, &Bridge::autoLogin)},
        {"logout", CommandOf(this, &Bridge::logout)},
        {"checkPortalTicket", CommandOf(login_.get(), &CLoginHandler::CheckPortalTicket)},
        {"ssoLogin", CommandOf(login_.get(), &CLoginHandler::QrLogin)},
        {"getClientState", CommandOf(this, &Bridge::getClientState)},
        {"SetCredential", CommandOf(login_.get(), &CLoginHandler::SetCredential)},
        {"GetCredential", CommandOf(login_.get(), &CLoginHandler::GetCredential)},

        {"getOrgList", CommandOf(orgSync_.get(), &COrgSyncHandler::getOrgList)},
        {"getOrgSubList", CommandOf(orgSync_.get(), &COrgSyncHandler::getOrgSubList)},
        {"searchUsers", CommandOf(orgSync_.get(), &COrgSyncHandler::searchUsers)},
        {"openUserDetail", CommandOf(orgSync_.get(), &COrgSyncHandler::openUserDetail)},
        {"getUserBatch", CommandOf(orgSync_.get(), &COrgSyncHandler::getUserBatch)},
        {"getMyPart", CommandOf(orgSync_.get(), &COrgSyncHandler::getMyPart)},
        {"getDept", CommandOf(orgSync_.get(), &COrgSyncHandler::getDept)},
        {"setNick", CommandOf(orgSync_.get(), &COrgSyncHandler::setNick)},
        {"checkPhoto", CommandOf(orgSync_.get(), &COrgSyncHandler::checkPhoto)},
        {"setPhotoNotFound", CommandOf(orgSync_.get(), &COrgSyncHandler::setPhotoNotFound)},
        {"syncBuddy", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::syncBuddy))},
        {"addBuddy", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::addBuddy))},
        {"removeBuddy", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::removeBuddy))},
        {"addBuddyGroup", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::addBuddyGroup))},
        {"deleteBuddyGroup", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::deleteBuddyGroup))},
        {"renameBuddyGroup", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::renameBuddyGroup))},
        {"addChannelFavorite", ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::addChannelFavorite))},
        {"removeChannelFavorite",
         ofSession(CommandOf(orgSync_.get(), &COrgSyncHandler::removeChannelFavorite))},

        {"getUserConfig", CommandOf(config_.get(), &CConfigHandler::getUserConfig)},
        {"setUserConfig", ofSession(CommandOf(config_.get(), &CConfigHandler::setUserConfig))},
        {"setUserDisplayMode", ofSession(CommandOf(config_.get(), &CConfigHandler::setUserDisplayMode))},
        {"setUserSortMode", ofSession(CommandOf(config_.get(), &CConfigHandler::setUserSortMode))},
        {"changeStatus", ofSession(CommandOf(presence_.get(), &CPresenceHandler::changeStatus))},
        {"changeStatusMessage", ofSession(CommandOf(config_.get(), &CConfigHandler::changeStatusMessage))},
        {"updateProfile", ofSession(CommandOf(config_.get(), &CConfigHandler::updateProfile))},

        {"getChannelList", CommandOf(rooms_.get(), &CRoomHandler::getChannelList)},
        {"syncChannel", CommandOf(rooms_.get(), &CRoomHandler::getChannelList)},
        {"openChannel", ofSession(CommandOf(rooms_.get(), &CRoomHandler::openChannel))},
        {"getChannel", ofSession(CommandOf(rooms_.get(), &CRoomHandler::getChannel))},
        {"findChannelByMembers", ofSession(CommandOf(rooms_.get(), &CRoomHandler::findChannelByMembers))},
        {"addChannelMember", CommandOf(rooms_.get(), &CRoomHandler::addChannelMember)},
        {"removeChannelMember", CommandOf(rooms_.get(), &CRoomHandler::removeChannelMember)},
        {"removeChannel", CommandOf(rooms_.get(), &CRoomHandler::removeChannel)},
        {"setChannelName", CommandOf(rooms_.get(), &CRoomHandler::setChannelName)},
        {"setRoomNotification", ofSession(CommandOf(rooms_.get(), &CRoomHandler::setRoomNotification))},
        {"setChannelPin", ofSession(CommandOf(rooms_.get(), &CRoomHandler::setChannelPin))},
        {"createChatRoom", ofSession(CommandOf(rooms_.get(), &CRoomHandler::createChatRoom))},
        {"createGroupChatRoom", CommandOf(rooms_.get(), &CRoomHandler::createGroupChatRoom)},
        {"focusChannel", CommandOf(rooms_.get(), &CRoomHandler::focusChannel)},
        {"createConference", CommandOf(rooms_.get(), &CRoomHandler::createConference)},
        {"joinConference", CommandOf(rooms_.get(), &CRoomHandler::joinConference)},
        {"listConference", CommandOf(rooms_.get(), &CRoomHandler::listConference)},
        {"inviteConference", CommandOf(rooms_.get(), &CRoomHandler::inviteConference)},
        {"getChannelSummaries", ofSession(CommandOf(rooms_.get(), &CRoomHandler::getChannelSummaries))},

        {"sendChat", CommandOf(chat_.get(), &CChatHandler::sendChat)},
        {"readChat", CommandOf(chat_.get(), &CChatHandler::readChat)},
        {"getChatList", CommandOf(chat_.get(), &CChatHandler::getChatList)},
        {"peekChatList", CommandOf(chat_.get(), &CChatHandler::peekChatList)},
        {"getChatAround", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatAround))},
        {"getChatEntryWindow", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatEntryWindow))},
        {"getChatWindowBefore", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatWindowBefore))},
        {"getChatWindowAfter", ofSession(CommandOf(chat_.get(), &CChatHandler::getChatWindowAfter))},
        {"exportChat", ofSession(CommandOf(chat_.get(), &CChatHandler::exportChat))},
        {"searchChatMessages", ofSession(CommandOf(chat_.get(), &CChatHandler::searchChatMessages))},
        {"searchChatListByUser", ofSession(CommandOf(chat_.get(), &CChatHandler::searchChatListByUser))},
        {"modChat", ofSession(CommandOf(chat_.get(), &CChatHandler::modChat))},
        {"deleteChat", CommandOf(chat_.get(), &CChatHandler::deleteChat)},
        {"deleteChatLocal", ofSession(CommandOf(chat_.get(), &CChatHandler::deleteChatLocal))},
        {"toggleReaction", CommandOf(chat_.get(), &CChatHandler::toggleReaction)},
        {"toggleVote", CommandOf(chat_.get(), &CChatHandler::toggleVote)},
        {"closeVote", CommandOf(chat_.get(), &CChatHandler::closeVote)},
        {"typingChat", CommandOf(chat_.get(), &CChatHandler::typingChat)},
        {"pinMessage", ofSession(CommandOf(chat_.get(), &CChatHandler::pinMessage))},
        {"unpinMessage", ofSession(CommandOf(chat_.get(), &CChatHandler::unpinMessage))},

        {"declareCaps", CommandOf(burn_.get(), &CBurnHandler::declareCaps)},
        {"openChat", ofSession(CommandOf(burn_.get(), &CBurnHandler::openChat))},
        {"setLocalRetention", CommandOf(retention_.get(), &CLocalRetentionHandler::setLocalRetention)},

        {"sendMessage", ofSession(CommandOf(notes_.get(), &CMessageHandler::sendMessage))},
        {"syncMessage", ofSession(CommandOf(notes_.get(), &CMessageHandler::syncMessage))},
        {"readMessage", ofSession(CommandOf(notes_.get(), &CMessageHandler::readMessage))},
        {"readAllMessages", ofSession(CommandOf(notes_.get(), &CMessageHandler::readAllMessages))},
        {"deleteMessage", ofSession(CommandOf(notes_.get(), &CMessageHandler::deleteMessage))},
        {"retrieveMessage", ofSession(CommandOf(notes_.get(), &CMessageHandler::retrieveMessage))},
        {"getMessageDetail", ofSession(CommandOf(notes_.get(), &CMessageHandler::getMessageDetail))},
        {"getMessageCounts", ofSession(CommandOf(notes_.get(), &CMessageHandler::getMessageCounts))},
        {"searchMessageListByUser",
         ofSession(CommandOf(notes_.get(), &CMessageHandler::searchMessageListByUser))},
        {"openMessageSendWindow",
         ofSession(CommandOf(notes_.get(), &CMessageHandler::openMessageSendWindow))},
        {"sendMessageToRoomMembers",
         ofSession(CommandOf(notes_.get(), &CMessageHandler::sendMessageToRoomMembers))},

        {"syncNoti", ofSession(CommandOf(notifications_.get(), &CNotiHandler::syncNoti))},
        {"getNotiCounts", ofSession(CommandOf(notifications_.get(), &CNotiHandler::getNotiCounts))},
        {"loadMoreNotis", ofSession(CommandOf(notifications_.get(), &CNotiHandler::loadMoreNotis))},
        {"readNoti", ofSession(CommandOf(notifications_.get(), &CNotiHandler::readNoti))},
        {"readAllNotis", ofSession(CommandOf(notifications_.get(), &CNotiHandler::readAllNotis))},
        {"deleteNoti", ofSession(CommandOf(notifications_.get(), &CNotiHandler::deleteNoti))},

        {"uploadFile", ofSession(CommandOf(files_.get(), &CFileHandler::uploadFile))},
        {"uploadProfilePhoto", ofSession(CommandOf(files_.get(), &CFileHandler::uploadProfilePhoto))},
        {"deleteProfilePhoto", ofSession(CommandOf(files_.get(), &CFileHandler::deleteProfilePhoto))},
        {"uploadFileChunked", ofSession(CommandOf(files_.get(), &CFileHandler::uploadFileChunked))},
        {"pauseUpload", ofSession(CommandOf(files_.get(), &CFileHandler::pauseUpload))},
        {"resumeUpload", ofSession(CommandOf(files_.get(), &CFileHandler::resumeUpload))},
        {"cancelUpload", ofSession(CommandOf(files_.get(), &CFileHandler::cancelUpload))},
        {"pickFile", ofSession(CommandOf(files_.get(), &CFileHandler::pickFile))},
        {"resolveDroppedFiles", ofSession(CommandOf(files_.get(), &CFileHandler::resolveDroppedFiles))},
        {"downloadFileResumable", ofSession(CommandOf(files_.get(), &CFileHandler::downloadFileResumable))},
        {"pauseDownload", ofSession(CommandOf(files_.get(), &CFileHandler::pauseDownload))},
        {"resumeDownload", ofSession(CommandOf(files_.get(), &CFileHandler::resumeDownload))},
        {"cancelDownload", ofSession(CommandOf(files_.get(), &CFileHandler::cancelDownload))},
        {"downloadFile", ofSession(CommandOf(files_.get(), &CFileHandler::downloadFile))},
        {"saveAs", ofSession(CommandOf(files_.get(), &CFileHandler::saveAs))},
        {"saveImageFile", ofSession(CommandOf(files_.get(), &CFileHandler::saveImageFile))},
        {"openFile", ofSession(CommandOf(files_.get(), &CFileHandler::openFile))},
        {"previewFile", ofSession(CommandOf(files_.get(), &CFileHandler::openFile))},
        {"openFileLocation", ofSession(CommandOf(files_.get(), &CFileHandler::openFileLocation))},
        {"checkFileExists", ofSession(CommandOf(files_.get(), &CFileHandler::checkFileExists))},
        {"relocateFiles", ofSession(CommandOf(files_.get(), &CFileHandler::relocateFiles))},
        {"getThumbnail", ofSession(CommandOf(thumbnails_.get(), &CThumbnailHandler::getThumbnail))},
        {"getOriginalImage", ofSession(CommandOf(files_.get(), &CFileHandler::getOriginalImage))},

        {"chat.collection", CommandOf(collection_.get(), &CCollectionHandler::OnChatCollection)},
        {"chat.collection.fetchOlder",
         CommandOf(collection_.get(), &CCollectionHandler::OnChatCollectionFetchOlder)},

        {"uploadChunkBegin", ofSession(CommandOf(chunks_.get(), &CUploadChunkHandler::uploadChunkBegin))},
        {"uploadChunkPart", ofSession(CommandOf(chunks_.get(), &CUploadChunkHandler::uploadChunkPart))},
        {"uploadChunkCommit", ofSession(CommandOf(chunks_.get(), &CUploadChunkHandler::uploadChunkCommit))},
        {"uploadChunkAbort", ofSession(CommandOf(chunks_.get(), &CUploadChunkHandler::uploadChunkAbort))},

        {"fetchExternal", ofSession(CommandOf(previews_.get(), &CUrlMetaHandler::fetchExternal))},

        {"getAllIssues", ofSession(CommandOf(projects_.get(), &CProjectSync::getAllIssues))},
        {"syncThread", ofSession(CommandOf(projects_.get(), &CProjectSync::syncThread))},
        {"getThreadsByChannel", ofSession(CommandOf(projects_.get(), &CProjectSync::getThreadsByChannel))},
        {"getThreadsByIssue", ofSession(CommandOf(projects_.get(), &CProjectSync::getThreadsByIssue))},
        {"getThreadComments", ofSession(CommandOf(projects_.get(), &CProjectSync::getThreadComments))},

        // These say themselves that nobody is signed in.
        {"mention.candidates", CommandOf(mentions_.get(), &CMentionHandler::OnMentionCandidates)},
        {"mention.list", CommandOf(mentions_.get(), &CMentionHandler::OnMentionList)},
        {"mention.count", CommandOf(mentions_.get(), &CMentionHandler::OnMentionCount)},
        {"mention.markReviewed", CommandOf(mentions_.get(), &CMentionHandler::OnMentionMarkReviewed)},
        {"mention.markAllReviewed", CommandOf(mentions_.get(), &CMentionHandler::OnMentionMarkAllReviewed)},
        {"mention.openSource", CommandOf(mentions_.get(), &CMentionHandler::OnMentionOpenSource)},
        {"palette.capabilities", CommandOf(mentions_.get(), &CMentionHandler::OnPaletteCapabilities)},
        {"search.query", CommandOf(mentions_.get(), &CMentionHandler::OnSearchQuery)},
        {"search.cancel", CommandOf(mentions_.get(), &CMentionHandler::OnSearchCancel)},
        {"palette.query", CommandOf(mentions_.get(), &CMentionHandler::OnPaletteQuery)},

        {"kelSend", CommandOf(kelSend_.get(), &CKelSendHandler::kelSend)},
        {"apiPost", CommandOf(pageApi_.get(), &CPageApiHandler::apiPost)},
        {"httpRequest", CommandOf(httpRoute_.get(), &CHttpRouteHandler::httpRequest)},
        {"getNativeCallCapabilities", CommandOf(uc_.get(), &CUcHandler::getNativeCallCapabilities)},
        {"ucViewReady", CommandOf(uc_.get(), &CUcHandler::ucViewReady)},

        {"getSyncStatus", CommandOf(autoSync_.get(), &CAutoSyncHandler::getSyncStatus)},
        {"fullSync", CommandOf(autoSync_.get(), &CAutoSyncHandler::fullSync)},
        {"repairSync", CommandOf(autoSync_.get(), &CAutoSyncHandler::repairSync)},

        {"checkForUpdate", CommandOf(update_.get(), &CUpdateHandler::checkForUpdate)},
        {"applyUpdate", CommandOf(update_.get(), &CUpdateHandler::applyUpdate)},
        {"getAppVersion", CommandOf(update_.get(), &CUpdateHandler::getAppVersion)},

        {"getAppInfo", CommandOf(this, &Bridge::getAppInfo)},
        {"broadcastTheme", CommandOf(this, &Bridge::broadcastTheme)},
        {"broadcastSkin", CommandOf(this, &Bridge::broadcastSkin)},
        {"broadcastPush", CommandOf(this, &Bridge::broadcastPush)},
        {"getZoomFactor", CommandOf(this, &Bridge::getZoomFactor)},
        {"setZoomFactor", ofSession(CommandOf(this, &Bridge::setZoomFactor))},
        {"hardReload", CommandOf(this, &Bridge::hardReload)},
        {"getPopupContext", CommandOf(this, &Bridge::getPopupContext)},
        {"jsLog", CommandOf(this, &Bridge::jsLog)},
    };
    // Keeps the command above where an extension's has the same name.
    commandTable_.insert(extensions.GetCommands().begin(), extensions.GetCommands().end());
}

QStringList CWebView2Bridge::GetActions() const {
    QStringList actions;
    for (const auto& [action, command] : commandTable_) actions += action;
    return actions;
}
