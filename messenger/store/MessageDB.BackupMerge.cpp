// What a moved-aside message.db still holds.

#include "messenger/store/MessageDB.h"
#include "messenger/common/Log.h"
#include "messenger/store/BackupMerge.h"

namespace {

const DeletionLog kDeletions = {"messageEvents", "DEL", "command IN ('DEL', 'RETRIEVE')", {"messageCode"}};

const std::string kIsRetrieved = "COALESCE(b.state, 0) & " + std::to_string(kMessageRetrieved);

}  // namespace

void CMessageDB::IndexDeletions() {
    kDeletions.CreateIndex(*this);
}

void CMessageDB::NoteDeletion(std::string_view messageCode) {
    kDeletions.Note(*this, {messageCode});
}

int CMessageDB::MergeBackupMessages(const QString& file) {
    BackupMerge merge(*this, file);
    const std::string isDeleted = merge.MergeDeletions(kDeletions);
    const int messages = merge.MergeBackupTable("messages", "NOT " + isDeleted + " AND NOT " + kIsRetrieved);
    const int attachments =
        merge.MergeBackupTable("attachs", "b.messageCode IN (SELECT messageCode FROM main.messages)");
    DebugLog(QString("[BakMerge] messages +%1, attachs +%2 ← %3").arg(messages).arg(attachments).arg(file));
    return messages + attachments;
}
