// A small model of the organisation's server: some rooms, in which the user and his colleagues write and
// change things, and the user's boxes: his notes, and what other systems notify him of. It answers what the
// program asks for, tells it of changes, and knows in the end what the pages should show. It never waits and
// draws no lots: what is late or gets lost is up to the test.
//
// It tells of changes in either way: all events in one row, or by the numbers that each stream gives to its
// own. Some servers that do the latter tell everybody, and some not whoever has made the change.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The JSON text, with the next value in place of each "$".
Json::Value Fill(std::string_view text, const std::vector<Json::Value>& values = {});

class ModelServer {
public:
    static inline const std::string kUser = "u1";  // whose program it is; the others are "u2" and "u3"
    static inline const std::string kUsersPhone = "u1's phone";  // he uses it for his boxes alone

    struct Room {
        std::string name = "방";
        std::map<std::string, int64_t> members = {};  // and since when
        Json::Value chats = Json::arrayValue;
        Json::Value pins = Json::arrayValue;
        int64_t readUntil = 0;  // by the user
    };
    // A note, which the user has sent or received, or a notification. One person has read it, or hasn't.
    struct Item {
        bool isNote;
        std::string code;
        std::string sender;
        Json::Value contents;
        int64_t sendDate;
        int64_t readDate = 0;
        bool isGone = false;
    };
    std::map<std::string, Room> rooms;               // "r1" and "r2"
    std::vector<Item> items;                         // of the boxes
    std::deque<std::pair<int, Json::Value>> pushes;  // on their way to the user
    bool isConnected = false;

    enum class Changes { InOneRow, Numbered, NumberedForOthers };
    explicit ModelServer(Changes changes);

    // What this person asks for.
    Json::Value Serve(const std::string& person, const std::string& command, const Json::Value& request);
    // Into the room, or out of it.
    void MoveMember(const std::string& room, const std::string& person);

    // Whether nobody can tell if such a change by the user is newer than one that he is about to hear of. He
    // makes it when he has heard of it, then.
    bool TellsNoOrder(const std::string& command) const;

    // Since when the user belongs to the room, or 0.
    int64_t GetJoined(const std::string& room) const;
    // Whether the user may see the chat.
    bool IsSeen(const Json::Value& chat) const;
    bool IsUnread(const Json::Value& chat) const;
    Json::Value Describe(const std::string& room) const;

private:
    // What people do, each with the answer.
    Json::Value ChangeRoom(const std::string& code, const std::string& person, const std::string& command,
                           const Json::Value& request);
    Json::Value ChangeChat(Json::Value& chat, const std::string& person, const std::string& command,
                           const Json::Value& request);
    Json::Value Send(const std::string& code, const std::string& person, const Json::Value& contents);
    Json::Value Read(const std::string& code, const std::string& person);
    Json::Value Pin(const std::string& code, const std::string& person, const Json::Value& pins);

    // The boxes (ModelServer.Boxes.cpp)
    Json::Value ServeBoxes(const std::string& device, const std::string& command, const Json::Value& request);
    bool ChangeItem(Item& item, const std::string& device, const std::string& command);
    Json::Value Describe(const Item& item) const;
    Json::Value MakeEvent(const Item& item, const char* type) const;
    void TellOfItem(const Item& item, const std::string& device, int push, const char* type);
    void TellWholeBox(const std::string& stream, Json::Value& whole) const;

    // Tells the user's program of it: by a push when the line is up and somebody else did it, and by an event
    // whenever it catches up.
    void TellOfChat(const std::string& person, int push, const Json::Value& news, const char* event,
                    const Json::Value& chat);
    void TellOfRoom(const std::string& code, const std::string& person, int push, const Json::Value& news,
                    const char* event, const Json::Value& members = Json::arrayValue);
    void Tell(const std::string& stream, const std::string& code, const std::string& person, int push,
              Json::Value news, Json::Value event);

    // How the program catches up with all events in one row.
    Json::Value TellEvents(int64_t known, const std::string& kind) const;
    Json::Value TellRooms() const;

    // And by numbers.
    Json::Value TellHeads(const Json::Value& request);
    Json::Value TellDifference(const Json::Value& request);
    Json::Value TellWholeStream(const Json::Value& request);
    Json::Value BeginAnswer(const Json::Value& request) const;
    std::string GetMembership(const std::string& stream) const;
    Json::Value GetNumbered(const std::string& stream, size_t index);
    Json::Value GetLastNumber(const std::string& stream);  // as "syncSeq"; null without numbers

    const Changes changes_;
    int64_t now_ = 1'799'999'000'000;
    int64_t lastNumber_ = 1000;  // of a chat or an event
    std::vector<Json::Value> events_;
    // Each room is one, and so are the list of rooms, "uch", and those of the boxes: "msg", "sentread" (who
    // has read the user's notes) and "noti".
    std::map<std::string, std::vector<Json::Value>> streams_;
};
