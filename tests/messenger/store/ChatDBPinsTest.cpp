#include "messenger/store/ChatJson.h"
#include "tests/messenger/store/RoomsTest.h"

namespace {

// What the server, and whoever has pinned it for himself, goes on saying of the chat "100".
constexpr char kPinned[] =
    R"({"localPins":[{"chatCode":"100","contents":"secret"},"200"],)"
    R"("pinnedMessages":[{"chatCode":"100","contents":"secret"},{"chatCode":"unknown","contents":"older"}]})";

class ChatDBPinsTest : public RoomsTest {
protected:
    ChatDBPinsTest() { AddRoom("room", "GROUP"); }

    std::string Pin() {
        store->SetChannelAdditional("room", ParseJsonUtf8(kPinned));
        return GetPins();
    }
    std::string GetPins() { return JsonToUtf8(store->GetChannelAdditional("room")); }
    void Receive(const std::string& members) {
        store->UpsertChatsJson(
            ParseJsonUtf8(R"([{"channelCode":"room","chatCode":"100","sendDate":100,)" + members + "}]"),
            "kim");
    }
};

}  // namespace

TEST_F(ChatDBPinsTest, LosesThoseOfADeletedChatByWhateverRoadItGoesAndTakesThemNoMore) {
    const std::vector<std::function<void()>> roads = {
        [this] { store->MarkChatDeleted("room", "100"); },
        [this] { store->DeleteChat("room", "100"); },
        [this] { store->DeleteChatHere("room", "100"); },
        [this] { store->UpdateChatFromJson("room", "100", ParseJsonUtf8(R"({"state":-1})")); },
        [this] { Receive(R"("state":-1)"); },
        [this] { store->Exec("DELETE FROM chats"), Receive(R"("state":-1,"chatType":32769)"); },
        [this] {
            Receive(R"("chatType":32769,"burn":{"expireAt":1})");
            store->PurgeExpiredBurnChats();
        }};
    for (size_t road = 0; road < roads.size(); ++road) {
        store->Exec("DELETE FROM chats; DELETE FROM chatEvents");
        Receive(R"("contents":"secret")");
        EXPECT_EQ(Pin(), kPinned);
        roads[road]();
        const std::string rest =
            R"({"localPins":["200"],"pinnedMessages":[{"chatCode":"unknown","contents":"older"}]})";
        EXPECT_EQ(GetPins(), rest) << road;
        EXPECT_EQ(Pin(), rest) << road;
    }
}

TEST_F(ChatDBPinsTest, HasNoTextOfWhatDisappearsWhicheverComesFirst) {
    Pin();
    Receive(R"("chatType":32769,"contents":"secret")");
    for (const std::string& pins : {GetPins(), Pin()}) {
        EXPECT_EQ(pins.find("secret"), std::string::npos) << pins;
        EXPECT_NE(pins.find(kBurnPlaceholderText), std::string::npos) << pins;
    }
}
