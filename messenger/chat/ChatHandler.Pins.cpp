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

// A pin may be the chat's code alone.
auto IsPinOf(const std::string& chatCode) {
    return [=](const Json::Value& pin) {
        return (pin.isString() ? pin.asString() : JsonGetString(pin, "chatCode")) == chatCode;
    };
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
    ChangeLocalPins(context, channelCode, [=](CChatDB& store, Json::Value& pins) mutable {
        const std::string chatCode = pin["chatCode"].asString();
        if (std::any_of(pins.begin(), pins.end(), IsPinOf(chatCode))) return;
        // The text of a disappearing chat must not outlive it.
        const bool disappears = IsBurnChat(store.GetChatType(channelCode, chatCode).value_or(0));
        if (disappears) pin["contents"] = kBurnPlaceholderText;
        pins.append(pin);
    });
}

void CChatHandler::unpinMessage(const JsRequestContext& context, const Json::Value& request) {
    if (!IsForUserAlone(request)) {
        return ChangePins(context, KelCommand::UnpinMessage, BuildForwardedRequest(request));
    }
    const auto isPin = IsPinOf(JsonGetString(request, "chatCode"));
    ChangeLocalPins(context, JsonGetString(request, "channelCode"), [isPin](CChatDB&, Json::Value& pins) {
        Json::Value rest = Json::arrayValue;
        for (const Json::Value& pin : pins) {
            if (!isPin(pin)) rest.append(pin);
        }
        pins = rest;
    });
}

void CChatHandler::ChangePins(const JsRequestContext& context, uint16_t command, Json::Value body) {
    body.removeMember("scope");
    ChangeInTurn(context, command, body, [=, this](const Json::Value& reply) {
        if (reply.isMember("pinnedMessages")) {
            Json::Value push;
            push["channelCode"] = JsonGetString(body, "channelCode");
            push["pinnedMessages"] = reply["pinnedMessages"];
            channels_.OnPush(KelPush::PinEvent, push);
        }
        AfterStoreJobs<CChatDB>(GetSession(), [=, this] { Answer(context, reply); });
    });
}

void CChatHandler::ChangeLocalPins(const JsRequestContext& context, const std::string& channelCode,
                                   std::function<void(CChatDB& store, Json::Value& pins)> change) {
    AskStore<CChatDB>(
        GetSession(),
        [=](CChatDB& store) {
            const Json::Value additional = store.GetChannelAdditional(channelCode);
            Json::Value pins = JsonGetMember(additional, "localPins");
            if (!pins.isArray()) pins = Json::arrayValue;
            change(store, pins);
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
