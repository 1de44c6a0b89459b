#include "messenger/store/MessageDB.h"
#include "messenger/store/PreviousData.h"
#include "messenger/store/StoreJson.h"

bool CMessageDB::ImportPrevDataMessage(const ImportedMessage& message) {
    const bool isKnown = Prepare(
                             "SELECT 1 FROM messages WHERE messageCode=?1 UNION ALL SELECT 1 FROM "
                             "messageEvents WHERE command IN ('DEL', 'RETRIEVE') AND messageCode=?1")
                             .BindAll(message.messageCode)
                             .NextRow();
    if (isKnown) return true;

    constexpr std::string_view kFormatted = "{RTF}";
    const std::string contents = RestoreBreaks(message.contents);
    const size_t formatted = contents.find(kFormatted);

    Json::Value note;
    note["messageCode"] = message.messageCode;
    note["sendUserId"] = message.sendUserId;
    note["title"] = message.title;
    note["contents"] = contents.substr(0, formatted);
    if (formatted != std::string::npos) note["rtfContents"] = contents.substr(formatted + kFormatted.size());
    note["sendDate"] = message.sendDate;
    note["scheduleDate"] = message.scheduleDate;
    note["receivers"] = message.receivers;
    const auto role = static_cast<MessageRole>(LeadingNumber(message.messageType));
    return RunAtomically([&] {
        return UpsertMessageJson(note, role) &&
               ExecBound("UPDATE messages SET state=? WHERE messageCode=?", LeadingNumber(message.state),
                         message.messageCode) > 0;
    });
}
