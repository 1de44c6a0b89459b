// Store files that were moved aside. Those that are done go into a folder beside them: "merged", for a month,
// or "corrupt" when no key opens them. The others are tried again by the next run.

#include <QDateTime>
#include <QDir>
#include <QRegularExpression>
#include <algorithm>
#include <mutex>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/StoreFiles.h"
#include "platform/Clock.h"

namespace {

constexpr char kMerged[] = "merged";
constexpr char kCorrupt[] = "corrupt";

struct BakFile {
    QString path;
    QString storeName;  // "chats.db"
    int copy = 0;
};

std::optional<BakFile> ParseBakFileName(const QFileInfo& file) {
    static const QRegularExpression kName(R"(^(.+\.db)_bak(?: \((\d+)\))?$)");
    const QRegularExpressionMatch name = kName.match(file.fileName());
    if (!name.hasMatch()) return {};
    return BakFile{file.filePath(), name.captured(1), name.captured(2).toInt()};
}

// The newest first: of a row that several have, the first one counts.
std::vector<BakFile> ListBakFiles(const QString& folder) {
    std::vector<BakFile> files;
    for (const QFileInfo& entry : QDir(folder).entryInfoList({"*.db_bak*"}, QDir::Files)) {
        if (const auto file = ParseBakFileName(entry)) files.push_back(*file);
    }
    std::stable_sort(files.begin(), files.end(),
                     [](const BakFile& one, const BakFile& other) { return one.copy > other.copy; });
    return files;
}

template <typename Store>
Store& GetSoundStore() {
    Store* store = DBMgr::GetInstance().Get<Store>();
    if (!store || store->IsDamaged()) throw SqliteException(SQLITE_CANTOPEN, "the store isn't open");
    return *store;
}

enum class Outcome { Merged, Corrupt, Later };

// Adds to the result what has come back.
Outcome MergeBakFile(const BakFile& file, const QString& userId, BakMergeResult& result) {
    if (userId.isEmpty() || userId != GetCurrentUserId()) return Outcome::Later;
    try {
        if (file.storeName == GetStoreFileName(StoreKind::Chat)) {
            result.chats += GetSoundStore<CChatDB>().MergeBackupFile(file.path, userId.toStdString());
        } else if (file.storeName == GetStoreFileName(StoreKind::Message)) {
            result.notes += GetSoundStore<CMessageDB>().MergeBackupMessages(file.path);
        } else if (file.storeName == GetStoreFileName(StoreKind::Noti)) {
            result.notis += GetSoundStore<CNotiDB>().MergeBackupNotis(file.path);
        }
        return Outcome::Merged;
    } catch (const SqliteException& error) {
        const bool isCorrupt = IsUnreadableFile(error.GetCode());
        DebugLog(QString("[BakMerge] %1 — %2: %3")
                     .arg(isCorrupt ? "어떤 비밀번호로도 안 열림 (손상·복구 불가)" : "실패(일시)", file.path,
                          error.what()));
        return isCorrupt ? Outcome::Corrupt : Outcome::Later;
    }
}

// Once for each account: chats that an earlier version has left out. The files stay where they are.
void MergeAgain(const QString& folder, const QString& userId, BakMergeResult& result) {
    int merged = 0;
    result.isRescanComplete = true;
    const std::vector<BakFile> files = ListBakFiles(folder);
    for (const BakFile& file : files) {
        if (file.storeName != GetStoreFileName(StoreKind::Chat)) continue;
        const Outcome outcome = MergeBakFile(file, userId, result);
        if (outcome == Outcome::Merged) ++merged;
        if (outcome == Outcome::Later) result.isRescanComplete = false;
    }
    if (files.empty()) return;
    DebugLog(QString("[BakMerge] merged/ 재병합 — chats 백업 %1개, 바뀐 행 %2, %3")
                 .arg(merged)
                 .arg(result.chats)
                 .arg(result.isRescanComplete ? "완료(표식 저장)" : "일시 실패 있음(다음 로그인 재시도)"));
}

// They still hold what people have deleted since.
void DeleteOldFiles(const QString& folder) {
    constexpr int64_t kMonthMs = 30LL * 24 * 60 * 60 * 1000;
    for (const QFileInfo& file : QDir(folder).entryInfoList(QDir::Files)) {
        const int64_t movedAtMs = file.metadataChangeTime().toMSecsSinceEpoch();
        if (ServerNowMs() - movedAtMs > kMonthMs) QFile::remove(file.filePath());
    }
}

}  // namespace

BakMergeResult DBMgr::MergeBackups(const QString& userId, BakRescan rescan) {
    static std::mutex running;
    const std::unique_lock run(running, std::try_to_lock);
    const QString folder = GetAccountFolder();
    BakMergeResult result;
    if (!run || folder.isEmpty()) return result;
    const QString merged = folder + "/" + kMerged;
    rescan == BakRescan::Once ? MergeAgain(merged, userId, result) : DeleteOldFiles(merged);

    const std::vector<BakFile> files = ListBakFiles(folder);
    if (files.empty()) return result;
    DebugLog(QString("[BakMerge] 시작 — 백업 파일 %1개 (%2)").arg(files.size()).arg(folder));
    const int64_t startedMs = TickMs();
    std::map<Outcome, int> count;
    for (const BakFile& file : files) {
        const Outcome outcome = MergeBakFile(file, userId, result);
        ++count[outcome];
        if (outcome == Outcome::Later) continue;
        MoveToBakSubfolder(file.path, outcome == Outcome::Corrupt ? kCorrupt : kMerged);
    }
    DebugLog(
        QString("[BakMerge] 완료 — 병합 %1, 손상 %2(corrupt/ 격리), 일시실패 %3(제자리 보존), 바뀐 행 %4, "
                "%5ms")
            .arg(count[Outcome::Merged])
            .arg(count[Outcome::Corrupt])
            .arg(count[Outcome::Later])
            .arg(result.chats + result.notes + result.notis)
            .arg(TickMs() - startedMs));
    return result;
}
