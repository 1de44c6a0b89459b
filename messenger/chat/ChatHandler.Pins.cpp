// The chats that stand at the top of a room. The server keeps those that everybody sees ("pinnedMessages"),
// this machine those of the user alone ("localPins"); both lie in the room's "additional".

#include <QDateTime>
#include <algorithm>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"

namespace {

bool IsForUserAlone(const Json::Value& request) {
    return JsonGetString(request, "scope") == "me";
}

auto IsPinOf(const std::string& chatCode) {
    return [=](const Json::Value& pin) { return ChatCodeOfPin(pin) == chatCode; };
}

}  // namespace

void CChatHandler::pinMessage(const JsRequestContext& context, const Json::Value& request) {
    if (!IsForUserAlone(request)) {
        return ChangePins(context, KelCommand::PinMessage, BuildForwardedRequest(request, GetOwnUserId()));
    }
    const std::string channelCode = JsonGetString(request, "channelCode");
    Json::Value pin;
    pin["chatCode"] = JsonGetString(request, "chatCode");
    pin["contents"] = JsonGetString(request, "contents");
    pin["pinnedDate"] = Json::Int64(QDateTime::currentMSecsSinceEpoch());
    ChangeLocalPins(context, channelCode, [pin](Json::Value& pins) {
        if (std::none_of(pins.begin(), pins.end(), IsPinOf(pin["chatCode"].asString()))) pins.append(pin);
    });
}

void CChatHandler::unpinMessage(const JsRequestContext& context, const Json::Value& request) {
    if (!IsForUserAlone(request)) {
        return ChangePins(context, KelCommand::UnpinMessage, BuildForwardedRequest(request));
    }
    const auto isPin = IsPinOf(JsonGetString(request, "chatCode"));
    ChangeLocalPins(context, JsonGetString(request, "channelCode"), [isPin](Json::Value& pins) {
        Json::Value rest = Json::arrayValue;
        for (const Json::Value& pin : pins) {
            if (!isPin(pin)) rest.append(pin);
        }
        pins = rest;
    });
}

void CChatHandler::ChangePins(const JsRequestContext& context, uint16_t command, Json::Value body) {
    body.removeMember("scope");
    const std::string channelCode = JsonGetString(body, "channelCode");
    AskStore<CChatDB>(
        GetSession(),
        [channelCode, chatCode = JsonGetString(body, "chatCode")](CChatDB& store) {
            return IsBurnChat(store.GetChatType(channelCode, chatCode).value_or(0));
        },
        [=, this](bool disappears) mutable {
            // The text must not outlive the chat, neither here nor with the others.
            if (disappears && command == KelCommand::PinMessage) body["contents"] = kBurnPlaceholderText;
            ChangeInTurn(context, command, body, [=, this](const Json::Value& reply) {
                AnswerWithPins(context, channelCode, reply);
            });
        });
}

void CChatHandler::AnswerWithPins(const JsRequestContext& context, const std::string& channelCode,
                                  const Json::Value& reply) {
    if (reply.isMember("pinnedMessages")) {
        Json::Value push;
        push["channelCode"] = channelCode;
        push["pinnedMessages"] = reply["pinnedMessages"];
        channels_.OnPush(KelPush::PinEvent, push);
    }
    AskStore<CChatDB>(
        GetSession(),
        [=](CChatDB& store) {
            Json::Value answer = reply;
            store.CleanPins(channelCode, answer);
            return answer;
        },
        [=, this](const Json::Value& answer) { Answer(context, answer.isNull() ? reply : answer); });
}

void CChatHandler::ChangeLocalPins(const JsRequestContext& context, const std::string& channelCode,
                                   std::function<void(Json::Value& pins)> change) {
    AskStore<CChatDB>(
        GetSession(),
        [=](CChatDB& store) {
            if (!store.ChannelExists(channelCode)) return Json::Value();  // its chats may have come first
            Json::Value additional = store.GetChannelAdditional(channelCode);
            Json::Value& pins = additional["localPins"];
            if (!pins.isArray()) pins = Json::arrayValue;
            change(pins);
            store.CleanPins(channelCode, additional);
            return store.SetChannelAdditionalMember(channelCode, "localPins", pins) ? pins : Json::Value();
        },
        [=, this](const Json::Value& pins) {
            if (pins.isNull()) return Refuse(context, -2, "local chat update failed");
            channelCache_.SetAdditional(QString::fromStdString(channelCode), "localPins", pins);
            Json::Value answer = SuccessAnswer();
            answer["scope"] = "me";
            answer["localPins"] = pins;
            Answer(context, answer);
        });
}
