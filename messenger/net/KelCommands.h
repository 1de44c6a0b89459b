// Every command that the messenger sends to its servers and every push that it gets from them, by the numbers
// that travel on the wire. Any thread.
#pragma once

#include <QString>
#include <cstdint>
#include <span>

namespace KelCommand {
enum Code : uint16_t {
#define KEL_COMMAND(code, name, path) name = code,
#define KEL_UNLISTED(code, name, path) name = code,
#include "messenger/net/KelCommands.def"
};
}  // namespace KelCommand

namespace KelPush {
enum Code : uint16_t {
#define KEL_PUSH(code, name) name = code,
#include "messenger/net/KelCommands.def"
};
}  // namespace KelPush

struct KelCommandRow {
    uint16_t code;
    const char* name;      // "" when neither pages nor the server's settings may call it by name
    const char* restPath;  // "" when it always travels as a Kel frame
};
std::span<const KelCommandRow> GetKelCommandTable();

// The command that a page or a setting names, in any letter case; 0 when there is none.
uint16_t CommandCodeByName(const QString& name);

// The built-in REST path of a command, empty when it has none. Paths that the server's configuration sets
// instead are known to the request router.
QString GetDefaultRestPath(uint16_t code);

// The name under which the pages know a push, "" for one that they don't.
const char* GetPushEventName(uint16_t code);

// The commands that change rooms, chats or notes. How far a room has been read isn't among them: pages say
// that by themselves, again and again.
bool ChangesConversations(uint16_t code);

// The commands that a page's generic REST call hands to the project service, and those that it first asks the
// local project store to answer.
bool IsProjectServiceCommand(uint16_t code);
bool IsProjectLocalReadCommand(uint16_t code);
