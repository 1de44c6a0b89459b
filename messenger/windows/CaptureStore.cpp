#include "messenger/windows/CaptureStore.h"

#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QUuid>
#include <cerrno>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/FrontendUrls.h"

namespace {

constexpr char kExtension[] = ".png";
constexpr char kAllowed[] = "ok";

bool DeleteFile(const QString& id) {
    if (unlink(QFile::encodeName(CaptureStore::PathForId(id)).constData()) == 0) return true;
    if (errno != ENOENT) {
        DebugLog(QString("[Capture] 임시 파일 삭제 실패 cap=%1 err=%2 (다음 시작 때 정리)")
                     .arg(CaptureStore::ShortId(id))
                     .arg(errno));
    }
    return false;
}

// Nothing for any address that isn't exactly a preview URL.
QString IdFromUrl(const QUrl& address) {
    const QString id = address.path().section('/', 1).section('.', 0, 0);
    return CaptureStore::IsValidId(id) && address == QUrl(CaptureStore::PreviewUrl(id)) ? id : QString();
}

}  // namespace

CaptureStore& CaptureStore::Instance() {
    static CaptureStore store;
    return store;
}

void CaptureStore::CleanupLeftovers() {
    int count = 0;
    for (const QString& name : QDir(GetCaptureTempFolder()).entryList({"*.png"}, QDir::Files)) {
        const QString id = name.chopped(qstrlen(kExtension));
        if (IsValidId(id) && DeleteFile(id)) ++count;
    }
    if (count) DebugLog(QString("[Capture] 시작 정리 — 지난 실행이 남긴 그림 %1개 삭제").arg(count));
}

QString CaptureStore::NewId() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

bool CaptureStore::IsValidId(const QString& id) {
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}"));
    return form.match(id).hasMatch();
}

QString CaptureStore::ShortId(const QString& id) {
    return IsValidId(id) ? id.left(8) : "-";
}

QString CaptureStore::PathForId(const QString& id) {
    const QString folder = IsValidId(id) ? GetCaptureTempFolder() : QString();
    return folder.isEmpty() ? QString() : folder + "/" + id + kExtension;
}

QString CaptureStore::PreviewUrl(const QString& id) {
    return MakeLocalUrl(kHost, id + kExtension);
}

bool CaptureStore::Add(const QString& id, WindowId owner, const QString& account) {
    if (account.isEmpty() || !QFile::exists(PathForId(id))) return false;
    entries_[id] = {owner, account};
    return true;
}

void CaptureStore::Release(const QString& id, WindowId window) {
    const auto entry = entries_.find(id);
    if (entry == entries_.end()) return;
    if (entry->second.owner == window) return Discard(id);
    DebugLog("[Capture] release 거절 — 요청 창의 것이 아님 cap=" + ShortId(id));
}

void CaptureStore::ReleaseForWindow(WindowId window) {
    std::erase_if(entries_, [window](const auto& entry) {
        if (entry.second.owner != window) return false;
        DeleteFile(entry.first);
        return true;
    });
}

void CaptureStore::ReleaseAll() {
    for (const auto& [id, entry] : entries_) DeleteFile(id);
    entries_.clear();
}

void CaptureStore::Discard(const QString& id) {
    DeleteFile(id);
    entries_.erase(id);
}

void CaptureStore::OnOwnerGone(WindowId window, OwnerGone reason) {
    if (onOwnerGone_) onOwnerGone_(window, reason);
    ReleaseForWindow(window);
}

QString CaptureStore::OnResourceRequested(const LocalFileRequest& request) const {
    const QString id = IdFromUrl(request.address);
    const QString verdict = Judge(request, id);
    DebugLog(QString("[Capture] serve %1 cap=%2").arg(verdict, ShortId(id)));
    return verdict == kAllowed ? PathForId(id) : QString();
}

QString CaptureStore::Judge(const LocalFileRequest& request, const QString& id) const {
    if (!IsTrustedPageOrigin(request.initiator.toString())) return "deny:origin";
    const auto entry = entries_.find(id);
    if (entry == entries_.end()) return "deny:unknown";
    if (entry->second.owner != request.window) return "deny:owner";
    if (entry->second.account != GetCurrentUserId()) return "deny:account";
    return kAllowed;
}
