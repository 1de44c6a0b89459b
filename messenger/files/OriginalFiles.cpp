#include "messenger/files/OriginalFiles.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>
#include <utility>

#include "messenger/files/CollectionThumbnails.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/DbReply.h"

namespace {

constexpr int64_t kLargestFile = 32 * 1024 * 1024;

// By the name; empty for what isn't a picture.
QByteArray MimeTypeFromExtension(const QString& path) {
    static const std::map<QString, QByteArray> types = {
        {"jpg", "image/jpeg"},  {"jpeg", "image/jpeg"}, {"png", "image/png"},    {"gif", "image/gif"},
        {"webp", "image/webp"}, {"bmp", "image/bmp"},   {"svg", "image/svg+xml"}};
    const auto type = types.find(QFileInfo(path).suffix().toLower());
    return type == types.end() ? QByteArray() : type->second;
}

bool IsPictureUnder(const QString& path, const QString& folder) {
    return !folder.isEmpty() && path.startsWith(folder + "/") && !MimeTypeFromExtension(path).isEmpty();
}

// What stands there now may be a link to anywhere. It is opened once: what is tested is what is served.
std::unique_ptr<QFile> OpenOriginalFile(const QString& path, const QString& folder) {
    const int descriptor = open(QFile::encodeName(path), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    auto file = std::make_unique<QFile>();
    if (descriptor < 0 || !file->open(descriptor, QIODevice::ReadOnly, QFile::AutoCloseHandle)) return {};
    struct stat facts = {};
    const bool isFile = fstat(descriptor, &facts) == 0 && S_ISREG(facts.st_mode);
    const QString place = QFile::symLinkTarget(QString("/proc/self/fd/%1").arg(descriptor));
    const bool mayBeServed = isFile && facts.st_size > 0 && facts.st_size <= kLargestFile &&
                             IsPictureUnder(place, QFileInfo(folder).canonicalFilePath());
    if (!mayBeServed) return {};
    file->moveToThread(qApp->thread());
    return file;
}

}  // namespace

OriginalFiles& OriginalFiles::Instance() {
    static OriginalFiles files;
    return files;
}

QString OriginalFiles::RegisterOriginalFile(const QString& path, const QString& folder) {
    const Entry entry{QDir::cleanPath(path), QDir::cleanPath(folder)};
    if (!IsPictureUnder(entry.path, entry.folder)) return {};
    QUrl& address = addresses_[entry.path];
    if (address.isEmpty()) address = MakeLocalUrl(kHost, "o/" + QUuid::createUuid().toString(QUuid::Id128));
    entries_[address] = entry;
    return address.toString();
}

void OriginalFiles::ClearOriginalFileRegistry() {
    entries_.clear();
    addresses_.clear();
    session_ = std::make_unique<UiAnchor>();
}

void OriginalFiles::OnOriginalFileRequest(const QUrl& address, const Answer& answer) const {
    const QString thumbnail = CollectionThumbnails::ParseName(address);
    if (thumbnail.isEmpty()) {
        const auto entry = entries_.find(address);
        if (entry != entries_.end()) AnswerWithFile(entry->second, answer);
        return;
    }
    if (auto picture = CollectionThumbnails::Instance().Open(thumbnail)) {
        return answer("image/jpeg", std::move(picture));
    }
    const QString cache = GetThumbnailCacheFolder();
    AnswerWithFile({cache + "/" + thumbnail, cache}, answer);
}

void OriginalFiles::AnswerWithFile(const Entry& entry, const Answer& answer) const {
    RunDetachedWithReply(
        session_->GetTarget(), [entry] { return OpenOriginalFile(entry.path, entry.folder); },
        [=](std::unique_ptr<QFile> file) { answer(MimeTypeFromExtension(entry.path), std::move(file)); });
}
