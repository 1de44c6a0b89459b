// What a moved-aside noti.db still holds.

#include "messenger/store/NotiDB.h"
#include "messenger/common/Log.h"
#include "messenger/store/BackupMerge.h"

namespace {

const DeletionLog kDeletions = {"notiEvents", "DeleteNotiEvent", "command = 'DeleteNotiEvent'", {"notiCode"}};

// The sync engine begins with the whole list: what it lacks has been deleted.
constexpr char kIsListComplete[] = "EXISTS (SELECT 1 FROM main.sync_stream)";

}  // namespace

void CNotiDB::IndexDeletions() {
    kDeletions.CreateIndex(*this);
}

void CNotiDB::NoteDeletion(std::string_view notiCode) {
    kDeletions.Note(*this, {notiCode});
}

int CNotiDB::MergeBackupNotis(const QString& file) {
    BackupMerge merge(*this, file);
    const std::string isDeleted = merge.MergeDeletions(kDeletions);
    const int notis = merge.MergeBackupTable("notis", "NOT " + isDeleted + " AND NOT " + kIsListComplete);
    DebugLog(QString("[BakMerge] notis +%1 ← %2").arg(notis).arg(file));
    return notis;
}
