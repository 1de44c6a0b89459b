#include "remote/runner/files/StagingArea.h"

#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QStandardPaths>
#include <algorithm>
#include <atomic>
#include <cerrno>

#include "platform/Clock.h"
#include "platform/FileNames.h"
#include "platform/Folders.h"
#include "remote/common/Log.h"

namespace rcfile {

namespace {

// Beside each transfer's folder lies one of these, of the same name: locked while the folder is filled, or
// for one that stays.
constexpr char kFilling[] = ".lock";
constexpr char kKept[] = ".kept";

constexpr char kPart[] = ".part";  // a landing folder that isn't complete

constexpr qint64 kCopyStep = 1024 * 1024;  // between two looks whether to stop

QString ChooseRoot(const QString& root) {
    const QString chosen = root.isEmpty() ? qEnvironmentVariable("QZ_REMOTE_FILE_STAGING") : root;
    if (QDir::isAbsolutePath(chosen)) return QDir::cleanPath(chosen);
    return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/qz_remote/file-staging";
}

QString MakeFolderName() {
    const uint32_t number = QRandomGenerator::global()->generate() ^ static_cast<uint32_t>(getpid());
    return QString::asprintf("%llu-%08x", static_cast<unsigned long long>(TickMs()), number);
}

// A folder among the user's own, hidden, for what is on its way from another disk.
QString MakeLandingPath(const QString& target) {
    static std::atomic<int> landings;
    return target + QString("/.qzf1-%1-%2-%3").arg(getpid()).arg(TickMs()).arg(landings++);
}

// Only what is called so is ever deleted.
bool IsFolderName(const QString& name) {
    static const QRegularExpression pattern(QRegularExpression::anchoredPattern("[0-9]+-[0-9a-f]{8}"));
    return pattern.match(name).hasMatch();
}
bool IsLandingPath(const QString& path) {
    static const QRegularExpression pattern(
        QRegularExpression::anchoredPattern("\\.qzf1-[0-9]+-[0-9]+-[0-9]+"));
    return QDir::isAbsolutePath(path) && pattern.match(QFileInfo(path).fileName()).hasMatch();
}

bool CopyFile(const QString& from, const QString& to, const std::stop_token& stop) {
    QFile source(from), target(to);
    if (!source.open(QIODevice::ReadOnly | QIODevice::Unbuffered) ||
        !target.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered))
        return false;
    while (!stop.stop_requested()) {
        const QByteArray bytes = source.read(kCopyStep);
        if (bytes.isEmpty()) break;
        if (target.write(bytes) != bytes.size()) return false;
    }
    target.close();  // some file systems find only now that the disk is full
    return target.error() == QFile::NoError && source.error() == QFile::NoError && !stop.stop_requested();
}

QStringList ListPaths(const QString& folder) {
    QStringList paths = QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    for (QString& path : paths) path.prepend(folder + "/");
    return paths;
}

// One file, or a folder with all that is in it.
bool CopyTree(const QString& from, const QString& to, const std::stop_token& stop) {
    if (!QFileInfo(from).isDir()) return CopyFile(from, to, stop);
    if (!QDir().mkdir(to)) return false;
    return std::ranges::all_of(ListPaths(from), [&](const QString& path) {
        return CopyTree(path, to + "/" + QFileInfo(path).fileName(), stop);
    });
}

// Copies them to the landing folder, which is there only once it is complete. Empty when that fails.
QStringList CopyToLanding(const QStringList& paths, const QString& landing, const std::stop_token& stop) {
    const QString part = landing + kPart;
    if (!QDir().mkdir(part)) {
        rc::Log(rc::LogLevel::Warn, "[qz_remote] 수신 파일 반영 실패 — 임시 디렉토리 생성 실패");
        return {};
    }
    const bool isComplete = std::ranges::all_of(paths, [&](const QString& path) {
        return CopyTree(path, part + "/" + QFileInfo(path).fileName(), stop);
    });
    if (isComplete && RenameWithoutReplacing(part, landing)) return ListPaths(landing);
    rc::Log(rc::LogLevel::Warn, "[qz_remote] 수신 파일 반영 실패 — 항목 준비 실패, 전체 취소");
    RemoveTree(part);
    return {};
}

// Moves within one disk: all, or none. 0, or the system's error code.
int Land(const QStringList& paths, const QString& target) {
    QStringList landed;
    for (const QString& path : paths) {
        const QFileInfo name(path);
        const QString extension = name.suffix().isEmpty() ? "" : "." + name.suffix();
        int error = 0;
        const QString place =
            TakeFreeName(target, name.completeBaseName(), extension, [&](const QString& free) {
                const bool hasMoved = RenameWithoutReplacing(path, free);
                error = errno;
                return hasMoved;
            });
        if (place.isEmpty()) {
            for (qsizetype i = 0; i < landed.size(); ++i) RenameWithoutReplacing(landed[i], paths[i]);
            if (error != EXDEV) {
                rc::Log(rc::LogLevel::Warn, "[qz_remote] 수신 파일 반영 실패 — 착지 실패, %d건 회수",
                        static_cast<int>(landed.size()));
            }
            return error;
        }
        landed += place;
    }
    return 0;
}

}  // namespace

// A transfer's folder that nobody else fills or deletes.
class StagingArea::HeldFolder {
public:
    explicit HeldFolder(const QString& path) : path_(path), lock_(path + kFilling) {}

    bool Create() {
        return Hold(QIODevice::NewOnly) && mkdir(QFile::encodeName(path_).constData(), 0700) == 0;
    }

    // False while somebody fills it.
    bool TakeOver() { return Hold(QIODevice::ExistingOnly); }

    // Before so many items go to where the landing folder is, or would be.
    bool NoteLanding(const QString& landing, qsizetype items) {
        const QByteArray note = QByteArray::number(items) + " " + landing.toUtf8();
        return lock_.write(note) == note.size();
    }

    // For what a program has left that was killed meanwhile. When some items have landed, the others follow.
    void EndLanding() {
        const QString note = QString::fromUtf8(lock_.readAll());
        const QString landing = note.section(' ', 1);
        if (!IsLandingPath(landing)) return;
        RemoveTree(landing + kPart);
        const QStringList left = ListPaths(QFileInfo::exists(landing) ? landing : path_);
        if (left.size() < note.section(' ', 0, 0).toInt()) Land(left, QFileInfo(landing).path());
        RemoveTree(landing);
    }

    void Delete() {
        if (RemoveTree(path_)) lock_.remove();
    }

    void Keep() { RenameWithoutReplacing(path_ + kFilling, path_ + kKept); }

private:
    bool Hold(QIODevice::OpenMode mode) {
        return lock_.open(QIODevice::ReadWrite | QIODevice::Unbuffered | mode) &&
               flock(lock_.handle(), LOCK_EX | LOCK_NB) == 0 && lock_.exists();
    }

    const QString path_;
    QFile lock_;
};

StagingArea::StagingArea(const QString& root) : root_(ChooseRoot(root)) {}
StagingArea::~StagingArea() = default;

QString StagingArea::CreateTransferFolder() {
    CreateDirectoryTree(root_);
    const QString name = MakeFolderName();
    const QString path = root_ + "/" + name;
    auto folder = std::make_unique<HeldFolder>(path);
    if (!folder->Create()) {
        rc::Log(rc::LogLevel::Warn, "[qz_kvm] 스테이징 세션 개설 실패");
        return {};
    }
    filling_[name] = std::move(folder);
    return path;
}

void StagingArea::Release(const QString& folder) {
    if (const auto held = filling_.extract(QFileInfo(folder).fileName())) held.mapped()->Delete();
}

void StagingArea::RetainForClipboard(const QString& folder) {
    const auto held = filling_.extract(QFileInfo(folder).fileName());
    if (!held) return;
    const QStringList keptBefore = FindFolders(kKept);
    held.mapped()->Keep();
    for (const QString& kept : keptBefore) {
        if (RemoveTree(kept)) QFile::remove(kept + kKept);
    }
    DeleteAbandoned();
}

void StagingArea::DeleteAbandoned() {
    for (const QString& path : FindFolders(kFilling)) {
        HeldFolder folder(path);
        if (!folder.TakeOver()) continue;
        folder.EndLanding();
        folder.Delete();
    }
}

bool StagingArea::Holds(const QString& path) const {
    return path.startsWith(root_ + "/");
}

// Those of ours, by what lies beside them.
QStringList StagingArea::FindFolders(const char* mark) const {
    QStringList folders;
    for (const QFileInfo& file : QDir(root_).entryInfoList({QString("*") + mark}, QDir::Files)) {
        const QString name = file.completeBaseName();
        if (IsFolderName(name)) folders += root_ + "/" + name;
    }
    return folders;
}

int StagingArea::MoveStagedToTarget(const QStringList& stagedPaths, const QString& target,
                                    const std::stop_token& stop) {
    if (stagedPaths.isEmpty() || target.isEmpty()) return 0;
    const auto held = filling_.find(QFileInfo(QFileInfo(stagedPaths.first()).path()).fileName());
    const QString landing = MakeLandingPath(target);
    if (held == filling_.end() || !held->second->NoteLanding(landing, stagedPaths.size())) return 0;

    QDir().mkpath(target);
    int error = Land(stagedPaths, target);
    if (error == EXDEV) {
        const QStringList copies = CopyToLanding(stagedPaths, landing, stop);
        error = copies.isEmpty() ? EIO : Land(copies, target);
        RemoveTree(landing);
    }
    return error == 0 ? stagedPaths.size() : 0;
}

QString DownloadsFolder() {
    return QStandardPaths::writableLocation(QStandardPaths::DownloadLocation);
}

}  // namespace rcfile
