// The two handlers of rooms with an account's real stores and servers that the test plays. What the pages
// hear and the ready events stand in one row (TakeHeard()).
#pragma once

#include <gmock/gmock.h>

#include "messenger/channels/RoomHandler.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

class ChannelFixture : public HandlerFixture {
protected:
    ChannelFixture() {
        MakeHandler();
        OpenStores("me");
        servers.SignIn("me");
    }
    ~ChannelFixture() override {
        handler->Reset();
        CSubscribeMgr::GetInstance().Clear();
    }

    // As after a restart of the program: only the stores know what was.
    void MakeHandler() {
        if (handler) handler->Reset();
        handler = std::make_unique<CChannelSyncHandler>(cache);
        roomHandler = std::make_unique<CRoomHandler>(cache, directory, *handler);
        Join(*handler);
        Join(*roomHandler);
        handler->SetReadyCallback([this](const QString& name) { bridge.heard += name; });
    }

    CChatDB& GetChatDB() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    std::string GetStoredRooms() { return SelectValues(GetChatDB(), "channelCode", "channels"); }

    CChannelCache cache;
    CUserDirectory directory;
    std::unique_ptr<CChannelSyncHandler> handler;
    std::unique_ptr<CRoomHandler> roomHandler;
};
