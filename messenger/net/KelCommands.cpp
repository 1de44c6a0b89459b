#include "messenger/net/KelCommands.h"

#include <algorithm>

namespace {

constexpr KelCommandRow kCommands[] = {
#define KEL_COMMAND(code, name, path) {code, #name, path},
#define KEL_UNLISTED(code, name, path) {code, "", path},
#include "messenger/net/KelCommands.def"
};

struct PushRow {
    uint16_t code;
    const char* eventName;
};

constexpr PushRow kPushes[] = {
#define KEL_PUSH(code, name) {code, #name},
#include "messenger/net/KelCommands.def"
};

bool IsBetween(uint16_t code, uint16_t first, uint16_t last) {
    return first <= code && code <= last;
}

}  // namespace

std::span<const KelCommandRow> GetKelCommandTable() {
    return kCommands;
}

uint16_t CommandCodeByName(const QString& name) {
    if (name.isEmpty()) return 0;
    const auto row = std::ranges::find_if(kCommands, [&](const KelCommandRow& candidate) {
        return name.compare(QLatin1String(candidate.name), Qt::CaseInsensitive) == 0;
    });
    return row == std::end(kCommands) ? 0 : row->code;
}

QString GetDefaultRestPath(uint16_t code) {
    const auto row = std::ranges::find(kCommands, code, &KelCommandRow::code);
    return row == std::end(kCommands) ? QString() : QString(row->restPath);
}

const char* GetPushEventName(uint16_t code) {
    const auto row = std::ranges::find(kPushes, code, &PushRow::code);
    return row == std::end(kPushes) ? "" : row->eventName;
}

bool ChangesConversations(uint16_t code) {
    switch (code) {
        case KelCommand::SendChat:
        case KelCommand::DeleteChat:
        case KelCommand::ModChat:
        case KelCommand::ReactionChat:
        case KelCommand::ToggleVote:
        case KelCommand::CloseVote:
        case KelCommand::PinMessage:
        case KelCommand::UnpinMessage:
        case KelCommand::OpenChat:
        case KelCommand::MakeChannel:
        case KelCommand::AddChannelMember:
        case KelCommand::DestroyChannel:
        case KelCommand::RemoveChannelMember:
        case KelCommand::ModChannel:
        case KelCommand::RemoveChannel:
        case KelCommand::SetChannel:
        case KelCommand::MuteChannel:
        case KelCommand::JoinConference:
        case KelCommand::InviteConference:
        case KelCommand::SendMessage:
        case KelCommand::ReadMessage:
        case KelCommand::DeleteMessage:
        case KelCommand::RetrieveMessage:
            return true;
        default:
            return false;
    }
}

bool IsProjectServiceCommand(uint16_t code) {
    return IsBetween(code, KelCommand::SyncProject, KelCommand::GetSprints) ||
           IsBetween(code, KelCommand::SyncIssue, KelCommand::GetTodos) ||
           IsBetween(code, KelCommand::SyncThread, KelCommand::DeleteThreadComment) ||
           IsBetween(code, KelCommand::GetMyIssues, KelCommand::GetIssueThreads) ||
           code == KelCommand::DeleteChatThread;
}

bool IsProjectLocalReadCommand(uint16_t code) {
    return code == KelCommand::GetChatThread || code == KelCommand::GetThread;
}
