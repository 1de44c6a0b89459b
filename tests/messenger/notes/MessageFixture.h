// The notes of the user "me", who is signed in: a real store, and the servers in the test's hands. What pages
// hear stands in one row (TakeHeard()), and "ready" among it.
#pragma once

#include <gmock/gmock.h>

#include <string>

#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/notes/MessageHandler.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

class MessageFixture : public HandlerFixture {
protected:
    MessageFixture() {
        Join(notes);
        notes.SetReadyCallback([this] { bridge.heard += "ready"; });
        OpenStores("me");
        servers.SignIn("me");
    }
    ~MessageFixture() override { CSubscribeMgr::GetInstance().Clear(); }

    // A request of a page, whose callback id is 1. All that it sets off has happened, but for the servers'
    // answers.
    using Command = void (CMessageHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request) {
        (notes.*command)({.callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    // One that "kim" has sent to the user.
    static void Receive(const std::string& code, const std::string& contents = "text") {
        Json::Value note;
        note["messageCode"] = code;
        note["sendUserId"] = "kim";
        note["contents"] = contents;
        Store().UpsertMessageJson(note, MessageRole::Receive);
    }

    static CMessageDB& Store() { return *DBMgr::GetInstance().Get<CMessageDB>(); }
    static std::string StoredNotes() { return SelectValues(Store(), "messageCode", "messages"); }
    static int64_t GetState(const std::string& code) {
        return JsonGetInt64(Store().GetMessageRow(code), "state");
    }

    CUserDirectory directory;
    CSyncSeqEngine engine{servers.router};
    CMessageHandler notes{directory, engine};
};
