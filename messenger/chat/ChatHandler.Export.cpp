#include <QDateTime>

#include "messenger/chat/ChatExport.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/OrgDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

struct RoomNames {
    std::string title;    // above the chats
    std::string subject;  // in the file's name
};

// A direct room is called after the other one in it.
std::string FindPeerName(CChatDB& store, const std::string& channelCode, const std::string& userId) {
    for (const Json::Value& member : store.GetActiveMemberIds(channelCode)) {
        const std::string peerId = JsonGetString(member, "userId");
        if (peerId.empty() || peerId == userId) continue;
        OrgDB* people = DBMgr::GetInstance().Get<OrgDB>();
        const std::string name = people ? people->GetUserInfo(peerId) : "";
        return name.empty() ? peerId : name;
    }
    return {};
}

RoomNames ReadRoomNames(CChatDB& store, const std::string& channelCode, const std::string& userId) {
    const Json::Value room = store.GetChannelJson(channelCode);
    const bool isDirect = JsonGetCString(room, "channelType").compare("DM", Qt::CaseInsensitive) == 0;
    const std::string peer = isDirect ? FindPeerName(store, channelCode, userId) : "";
    std::string title = JsonGetString(room, "channelName");
    if (title.empty()) title = JsonGetString(room, "masterChannelName");
    return {.title = title.empty() ? peer : title, .subject = peer.empty() ? title : peer};
}

QString SuggestFileName(const std::string& subject) {
    return "[대화]" + Utf8StringToCString(subject) + "_" +
           QDateTime::currentDateTime().toString("yyyyMMddhhmmsszzz") + ".txt";
}

}  // namespace

void CChatHandler::exportChat(const JsRequestContext& context, const Json::Value& request) {
    ChatExport wanted{.channelCode = JsonGetString(request, "channelCode"),
                      .userId = GetOwnUserId().toStdString()};
    if (wanted.channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    const auto read = [wanted](CChatDB& store) {
        return ReadRoomNames(store, wanted.channelCode, wanted.userId);
    };
    AskStore<CChatDB>(GetSession(), read, [=, this](const RoomNames& names) mutable {
        wanted.title = names.title;
        const std::string& subject = names.subject.empty() ? wanted.channelCode : names.subject;
        dialogs_.AskWhereToSave({.name = SuggestFileName(subject),
                                 .filter = "텍스트 파일 (*.txt);;모든 파일 (*)",
                                 .suffix = "txt"},
                                [=, this](const QString& path) mutable {
                                    wanted.path = path;
                                    ExportChat(context, wanted);
                                });
    });
}

void CChatHandler::ExportChat(const JsRequestContext& context, const ChatExport& wanted) {
    Json::Value answer = SuccessAnswer();
    if (wanted.path.isEmpty()) {
        answer["canceled"] = true;
        return Answer(context, answer);
    }
    answer["path"] = CStringToUtf8String(wanted.path);
    RunDetachedWithReply(
        GetSession(), [=] { return WriteChatExport(wanted); },
        [=, this](const QString& problem) {
            problem.isEmpty() ? Answer(context, answer) : Refuse(context, -1, problem);
        });
}
