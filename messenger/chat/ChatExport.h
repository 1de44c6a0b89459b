// A room's chats as a text file for people, all that are stored and that the user may see; those that
// disappear are left out.
#pragma once

#include <QString>
#include <string>

struct ChatExport {
    std::string channelCode;
    std::string title = {};  // above the chats; may be empty
    std::string userId = {};
    QString path = {};  // of the file, which is replaced when the new one is whole
};

// What went wrong, for the page; empty when the file is there. For worker threads.
QString WriteChatExport(const ChatExport& wanted);
