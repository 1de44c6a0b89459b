// What one batch of room changes did to the chat store. The sync engine makes an empty one for each batch and
// tells the rest of the program afterwards. Room and chat codes in UTF-8.
#pragma once

#include <string>
#include <vector>

struct RoomChangeSet {
    bool roomsChanged = false;
    bool chatsChanged = false;

    // Each room once.
    std::vector<std::string> affectedRooms;
    std::vector<std::string> leftRooms;
    std::vector<std::string> destroyedRooms;
    std::vector<std::string> revivedDirectRooms;  // the user had left, and a newer chat came
    std::vector<std::string>
        roomsToRestore;  // have chats, but no row of their own or of the user's membership

    std::vector<std::string> deletedChatCodes;
};
