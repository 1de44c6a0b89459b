// The data files that an earlier program has left for this one, one for each of its users.

#include <QDir>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/PrevDataFile.h"

namespace {

// Each commit is a job of its own, for the lane has others to serve. They come by way of the UI thread: when
// that waits for the end of all jobs, it waits for one commit.
void ImportInSteps(std::shared_ptr<PrevDataFile> file, const UiAnchor::Target& receiver) {
    PostDbJob(DBQueue::Lane::General, [file = std::move(file), receiver]() mutable {
        if (!file->ImportNext()) return;
        PostToUi(receiver,
                 [file = std::move(file), receiver]() mutable { ImportInSteps(std::move(file), receiver); });
    });
}

}  // namespace

void DBMgr::ImportPrevData() {
    WhenStoresOpen([this](const QString& trouble) {
        if (!trouble.isEmpty()) return DebugLog("[PrevData] 가져오기 불가 — " + trouble);
        const QDir folder(GetCommonFolder() + "/prevData");
        for (const QString& name : folder.entryList({"*.sql"}, QDir::Files)) {
            ImportInSteps(std::make_shared<PrevDataFile>(folder.filePath(name)), anchor_.GetTarget());
        }
    });
}
