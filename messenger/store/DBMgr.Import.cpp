// The data files that an earlier program has left for this one, one for each of its users.

#include <QDir>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/PrevDataFile.h"

namespace {

// "1" from an import's beginning to its end.
constexpr char kIsImporting[] = "morvanetalk.prevdata.importing";

using Files = std::vector<std::shared_ptr<PrevDataFile>>;

// Each commit is a job of its own, for the lane has others to serve. They come by way of the UI thread: when
// that waits for the end of all jobs, it waits for one commit.
void ImportInSteps(Files files, const UiAnchor::Target& receiver, const std::function<void()>& onDone) {
    if (files.empty()) return onDone();
    PostDbJob(DBQueue::Lane::General, [files = std::move(files), receiver, onDone]() mutable {
        if (!files.back()->ImportNext()) files.pop_back();
        PostToUi(receiver, [files = std::move(files), receiver, onDone]() mutable {
            ImportInSteps(std::move(files), receiver, onDone);
        });
    });
}

}  // namespace

void DBMgr::ImportPrevData() {
    WhenStoresOpen([this](const QString& trouble) {
        if (!trouble.isEmpty()) return DebugLog("[PrevData] 가져오기 불가 — " + trouble);
        const QDir folder(GetCommonFolder() + "/prevData");
        Files files;
        for (const QString& name : folder.entryList({"*.sql"}, QDir::Files)) {
            files.push_back(std::make_shared<PrevDataFile>(folder.filePath(name)));
        }
        if (files.empty()) return;
        SetConfig(kIsImporting, "1");
        ImportInSteps(std::move(files), anchor_.GetTarget(), [this] {
            SetConfig(kIsImporting, {});
            if (onImported_) onImported_();
        });
    });
}

void DBMgr::ResumePrevDataImport() {
    WhenStoresOpen([this](const QString&) {
        if (GetConfig(kIsImporting) == "1") ImportPrevData();
    });
}
