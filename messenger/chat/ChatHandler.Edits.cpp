#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"

void CChatHandler::modChat(const JsRequestContext& context, const Json::Value& request) {
    Json::Value body;
    for (const char* member : {"channelCode", "chatCode", "contents"}) {
        body[member] = JsonGetString(request, member);
    }
    body["htmlContents"] = request.get("htmlContents", "");
    body["sendUserId"] = request.get("sendUserId", GetOwnUserId().toStdString());
    const Json::Value& additional = JsonGetMember(request, "additional");
    if (additional.isObject()) body["additional"] = additional;
    changeQueue_.Add(JsonGetString(body, "channelCode"), [=, this](const auto& done) {
        router_->Post(KelCommand::ModChat, body, InSession([=, this](const CHttpResponse& response) {
                          done();
                          OnModChatResponse(context, body, response);
                      }));
    });
}

// The server tells the others; here it is as if it had told us.
void CChatHandler::OnModChatResponse(const JsRequestContext& context, const Json::Value& body,
                                     const CHttpResponse& response) {
    if (!response.HasJsonResult()) return Refuse(context, response.GetFailureCode(), "modChat 요청 실패");
    // Only an explicit 0 says that it is done.
    if (const int code = JsonGetInt(response.body, "errorCode", -1)) {
        return Refuse(context, code, JsonGetCString(response.body, "errorMessage"));
    }
    syncEngine_.OnOwnChange(JsonGetString(body, "channelCode"));

    Json::Value edit;
    for (const char* member : {"channelCode", "chatCode", "contents", "additional"}) {
        if (body.isMember(member)) edit[member] = body[member];
    }
    edit["modUserId"] = GetOwnUserId().toStdString();
    const int64_t modDate = JsonGetInt64(response.body, "dateTime");
    edit["modDate"] = Json::Int64(modDate > 0 ? modDate : ServerNowMs());
    AskStore<CChatDB>(
        GetSession(),
        [channelCode = JsonGetString(body, "channelCode"),
         chatCode = JsonGetString(body, "chatCode")](CChatDB& store) {
            const auto found = store.GetChatsByKeys({{channelCode, chatCode}});
            return found && !found->empty() ? (*found)[0] : Json::Value();
        },
        [=, this](const Json::Value& stored) mutable {
            // Deleted meanwhile, it has no text any more.
            if (JsonGetInt(stored, "state") == kChatDeleted) return Answer(context, response.body);
            // Its kind says whether every window may show it.
            for (const char* member : {"sendDate", "chatType"}) {
                if (JsonGetInt64(stored, member) > 0) edit[member] = stored[member];
            }
            OnPush(KelPush::ModChatEvent, edit);
            bridge_->EmitKelPush("ModChatEvent", edit);
            Answer(context, response.body);
        });
}
