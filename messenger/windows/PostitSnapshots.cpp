#include "messenger/windows/PostitSnapshots.h"

#include <QDir>

#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "messenger/store/StoreJobs.h"

void SavePostitSnapshot(const PostitWindow& window) {
    if (window.id <= 0 || window.bounds.isEmpty()) return;
    PostStoreJob<CUserSettingDB>([window](CUserSettingDB& store) {
        if (!store.SavePostitWindow(window)) DebugLog("[Postit] 스냅샷 기록 실패 (setting.db postitWindows)");
    });
}

void RemovePostitSnapshot(int64_t id) {
    if (id <= 0) return;
    PostStoreJob<CUserSettingDB>([id](CUserSettingDB& store) {
        if (!store.DeletePostitWindow(id)) DebugLog("[Postit] 스냅샷 제거 실패 (setting.db postitWindows)");
    });
}

void LoadPostitSnapshots(UiAnchor::Target receiver,
                         std::function<void(const std::vector<PostitWindow>& windows)> onLoaded) {
    AskStore<CUserSettingDB>(
        std::move(receiver),
        [](CUserSettingDB& store) {
            std::optional<std::vector<PostitWindow>> windows = store.LoadPostitWindows();
            if (!windows) DebugLog("[Postit] 스냅샷 조회 실패 (setting.db postitWindows)");
            return std::move(windows).value_or(std::vector<PostitWindow>());
        },
        [onLoaded = std::move(onLoaded)](std::vector<PostitWindow> windows) {
            std::erase_if(windows, [](const PostitWindow& window) {
                return window.id <= 0 || window.bounds.isEmpty();
            });
            onLoaded(windows);
        });
}

void DeleteOldPostitSnapshotFiles() {
    QDir folder(GetInstanceDataDir());
    const QStringList files = folder.entryList({"postit_popped_*.json*"}, QDir::Files | QDir::Hidden);
    if (files.isEmpty()) return;
    const auto deleted =
        std::ranges::count_if(files, [&](const QString& file) { return folder.remove(file); });
    DebugLog(QString("[Postit] 옛 위치의 스냅샷 파일 %1개 삭제").arg(deleted));
}
