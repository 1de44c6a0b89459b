#include "messenger/bridge/PopupHandler.h"

#include <QRegularExpression>
#include <QUrl>
#include <utility>

#include "messenger/bridge/ServerSession.h"
#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Clock.h"

namespace {

constexpr QSize kUrlWindowSize(485, 638);
constexpr QSize kDraggedSize(420, 640);
constexpr QPoint kGrabbedAt(kDraggedSize.width() / 2, 30);

bool IsRoom(const QString& typeName) {
    return typeName == "chat" || typeName == "channel" || typeName == "channelroom";
}

// The first of these members that says something.
QString GetFirstText(const Json::Value& request, const QStringList& members) {
    for (const QString& member : members) {
        const std::string text = JsonScalarToString(JsonGetMember(request, qUtf8Printable(member)));
        if (!text.empty()) return Utf8StringToCString(text);
    }
    return {};
}

// What the note's page finds there. The place is the window's business.
void DescribePostit(Json::Value& initData) {
    for (const char* member : {"liveDrag", "grabX", "grabY", "screenX", "screenY", "absX", "absY", "near"}) {
        initData.removeMember(member);
    }
    initData["frameless"] = true;
    initData["page"] = "memo";
    if (initData.isMember("id")) initData["postitId"] = initData["id"];
}

QString GetWindowKey(const QString& typeName, const Json::Value& request) {
    const QString key =
        GetFirstText(request, {GetWindowPageSpec(typeName).keyParameter, "entityKey", "channelCode"});
    if (!key.isEmpty()) return key;
    return typeName == "debug" ? typeName : typeName + "_" + QString::number(TickMs());
}

}  // namespace

void CPopupHandler::openWindow(const JsRequestContext& context, const Json::Value& request) {
    const QString typeName = GetFirstText(request, {"type", "windowType"});
    const bool isOfMembers = typeName == "channel" && JsonGetCString(request, "channelCode").isEmpty() &&
                             request.isMember("members");
    if (isOfMembers) return FindRoomOfMembers(context, typeName, request);
    if (typeName == "messageRead") return FindNoteSender(context, typeName, request);
    OpenWindow(context, typeName, GetWindowTitle(typeName, request), request);
}

// People who have never talked to each other get a window without a room: the page makes one with the first
// chat.
void CPopupHandler::FindRoomOfMembers(const JsRequestContext& context, const QString& typeName,
                                      const Json::Value& request) {
    AskStore<CChatDB>(
        GetSession(),
        [members = GetMembers(request)](CChatDB& store) {
            return store.FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly);
        },
        [=, this](const std::string& channelCode) {
            Json::Value found = request;
            if (!channelCode.empty()) found["channelCode"] = channelCode;
            OpenWindow(context, typeName, GetWindowTitle(typeName, found), found);
        });
}

void CPopupHandler::FindNoteSender(const JsRequestContext& context, const QString& typeName,
                                   const Json::Value& request) {
    AskStore<CMessageDB>(
        GetSession(),
        [code = JsonGetString(request, "messageCode")](CMessageDB& store) {
            return JsonGetString(store.GetMessageRow(code), "sendUserId");
        },
        [=, this](const std::string& sender) {
            const bool isOwn = !sender.empty() && sender == GetOwnUserId().toStdString();
            OpenWindow(context, typeName, isOwn ? "발신 쪽지" : "수신 쪽지", request);
        });
}

void CPopupHandler::OpenWindow(const JsRequestContext& context, const QString& typeName, const QString& title,
                               const Json::Value& request) {
    const WindowPageSpec spec = GetWindowPageSpec(typeName);
    PopupRequest window{.type = ParseWindowType(typeName), .key = GetWindowKey(typeName, request)};
    Json::Value initData = BuildWindowInitData(request);
    if (window.type == PopupWindowType::Panel) {
        const QString name = JsonGetCString(request, "nav");
        if (!IsValidPanelKey(name)) {
            DebugLog(QString("[Panel] openWindow 거절 — nav 규칙 밖 (len=%1)").arg(name.size()));
            return Refuse(context, -1, "invalid nav");
        }
        window.key = MakePanelWindowName(name);
        initData["page"] = "panel";
        initData.removeMember("x");
        initData.removeMember("y");
    }
    if (window.type == PopupWindowType::Postit) DescribePostit(initData);
    window.page = JsonGetCString(request, "htmlFile", spec.page);
    if (window.page.isEmpty()) window.page = typeName + ".html";
    window.initData = JsonToCString(initData);
    window.size = {JsonGetInt(request, "width", spec.size.width()),
                   JsonGetInt(request, "height", spec.size.height())};
    window.title = title;
    const bool isAskedByPage = context.openRequest != nullptr;  // and so by the user
    if (!isAskedByPage) window.keyboard = PopupRequest::Keyboard::Leave;
    if (window.type == PopupWindowType::Postit) return OpenPostit(context, request, window);
    if (!popups_.OpenWindow(window)) return Refuse(context, -1, "no window");
    context.Settle();
}

void CPopupHandler::focusWindow(const JsRequestContext&, const Json::Value& request) {
    const PopupWindowType type = ParseWindowType(JsonGetCString(request, "windowType"));
    if (CChildFrame* frame = popups_.FindWindow(type, JsonGetCString(request, "entityKey")))
        frame->ShowAndActivateWindow();
}

void CPopupHandler::closeWindow(const JsRequestContext&, const Json::Value& request) {
    const PopupWindowType type = ParseWindowType(JsonGetCString(request, "windowType"));
    const QString key = JsonGetCString(request, "entityKey");
    popups_.CloseWindow(type, key);
    if (type == PopupWindowType::Postit) ForgetAwaitedPostit(key);
}

// With a title, a page of ours shows it above the outside one.
void CPopupHandler::openUrl(const JsRequestContext&, const Json::Value& request) {
    QString url = JsonGetCString(request, "url").trimmed();
    if (url.startsWith("www.", Qt::CaseInsensitive)) url.prepend("https://");  // as people write links
    const QString scheme = QUrl(url).scheme();
    if (url.isEmpty()) return;
    if (!scheme.isEmpty() && scheme != "http" && scheme != "https")
        return DebugLog("[WVLife] openUrl 무시 — 웹 주소가 아님 scheme=" + scheme);
    PopupRequest window{.type = PopupWindowType::Url,
                        .key = GetFirstText(request, {"key", "entityKey", "url"}),
                        .page = url,
                        .size = {JsonGetInt(request, "width", kUrlWindowSize.width()),
                                 JsonGetInt(request, "height", kUrlWindowSize.height())},
                        .title = JsonGetCString(request, "title")};
    if (!window.title.isEmpty()) {
        Json::Value initData;
        initData["title"] = window.title.toStdString();
        const QString themeId = GetConfig("themeId");
        if (!themeId.isEmpty()) initData["themeId"] = themeId.toStdString();
        window.initData = JsonToCString(initData);
        window.contentUrl = std::exchange(window.page, "header.html");
    }
    popups_.OpenWindow(window);
}

void CPopupHandler::dragOutChat(const JsRequestContext&, const Json::Value& request) {
    const QString channelCode = JsonGetCString(request, "channelCode");
    if (channelCode.isEmpty()) return;
    Json::Value room = request;
    room["type"] = "channel";
    room.removeMember("screenX");
    room.removeMember("screenY");
    DebugLog("[DragOut] begin ch=" + channelCode);
    popups_.OpenWindow({.type = PopupWindowType::Chat,
                        .key = channelCode,
                        .page = "chat.html",
                        .initData = JsonToCString(BuildWindowInitData(room)),
                        .size = kDraggedSize,
                        .title = GetRoomTitle(room),
                        .probe = PopupRequest::Probe::Skip});
    CChildFrame* frame = popups_.FindWindow(PopupWindowType::Chat, channelCode);
    const bool isDragged = JsonGetInt(request, "screenX", -1) >= 0 && JsonGetInt(request, "screenY", -1) >= 0;
    if (frame && isDragged) frame->BeginManualDrag(kGrabbedAt);
}

QString CPopupHandler::GetWindowTitle(const QString& typeName, const Json::Value& request) const {
    if (IsRoom(typeName)) return GetRoomTitle(request);
    if (typeName == "issue") {
        const QString title = GetIssueTitle(JsonGetCString(request, "issueCode"));
        if (!title.isEmpty()) return title;
    }
    return typeName == "messageCompose" ? "새 쪽지" : JsonGetCString(request, "displayName");
}

QString CPopupHandler::GetIssueTitle(const QString& issueCode) const {
    CProjectDB* store = GetOwnUserId().isEmpty() ? nullptr : DBMgr::GetInstance().Get<CProjectDB>();
    if (!store) return {};
    static const QRegularExpression breaks("[\\r\\n\\t]");
    const std::string title = store->GetIssueTitle(issueCode.toStdString());
    return Utf8StringToCString(title).replace(breaks, " ").trimmed();
}

void CPopupHandler::RefreshIssueWindowTitles() const {
    for (const QString& issueCode : popups_.ListWindowsOfType(PopupWindowType::Issue)) {
        const QString title = GetIssueTitle(issueCode);
        CChildFrame* frame = popups_.FindWindow(PopupWindowType::Issue, issueCode);
        if (frame && !title.isEmpty()) frame->setWindowTitle(title);
    }
}

QString CPopupHandler::GetRoomTitle(const Json::Value& request) const {
    const CUserDirectory& people = session_.GetUserDirectory();
    const std::string ownId = GetOwnUserId().toStdString();
    const QString displayName = JsonGetCString(request, "displayName");
    const QString channelCode = JsonGetCString(request, "channelCode");
    if (!channelCode.isEmpty()) {
        return session_.GetChannelCache().GetTitle(channelCode, people, ownId, displayName);
    }
    for (const Json::Value& member : GetMembers(request)) {
        if (member == ownId) continue;
        const QString name = Utf8StringToCString(people.GetDisplayName(member.asString()));
        return name.isEmpty() ? displayName : name;
    }
    return displayName;
}

// Ids, separated by commas or in an array, there also as objects with "userId". The user belongs to them.
Json::Value CPopupHandler::GetMembers(const Json::Value& request) const {
    const Json::Value& given = JsonGetMember(request, "members");
    QStringList ids = JsonGetCString(request, "members").split(',');
    if (given.isArray()) {
        for (const Json::Value& member : given) {
            ids +=
                member.isString() ? Utf8StringToCString(member.asString()) : JsonGetCString(member, "userId");
        }
    }
    ids.removeAll("");
    if (!ids.isEmpty() && !ids.contains(GetOwnUserId())) ids += GetOwnUserId();
    Json::Value members = Json::arrayValue;
    for (const QString& id : ids) members.append(id.toStdString());
    return members;
}

// The page finds its request there, and who works with it.
Json::Value CPopupHandler::BuildWindowInitData(const Json::Value& request) const {
    Json::Value data = request;
    for (const char* member : {"action", "width", "height", "htmlFile", "entityKey", "windowType"}) {
        data.removeMember(member);
    }
    data["loginUserId"] = GetOwnUserId().toStdString();
    const QString token = session_.GetHttpClient().GetAccessToken();
    if (!token.isEmpty()) data["token"] = token.toStdString();
    const QString themeId = GetConfig("themeId");
    if (JsonGetString(data, "themeId").empty() && !themeId.isEmpty()) data["themeId"] = themeId.toStdString();
    return data;
}
