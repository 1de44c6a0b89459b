#include "remote/runner/files/FileSet.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <algorithm>
#include <filesystem>
#include <set>

#include "remote/common/Log.h"

namespace rcfile {

namespace {

FileEntry MakeEntry(const QString& path, const std::string& name, const struct stat& status) {
    FileEntry entry{.name = name, .isDirectory = S_ISDIR(status.st_mode), .localPath = path};
    if (entry.isDirectory) return entry;
    entry.size = status.st_size;
    const timespec& modified = status.st_mtim;
    if (modified.tv_sec >= 0) entry.modifiedNs = uint64_t(modified.tv_sec) * 1'000'000'000 + modified.tv_nsec;
    return entry;
}

class Collector {
public:
    CollectFault AddChosen(QString path) {
        while (path.endsWith('/')) path.chop(1);
        const std::string name = NormalizeNameNfc(path.section('/', -1));
        if (ValidateEntryName(name) != NameFault::None) return CollectFault::WrongName;
        return Add(path, name);
    }

    // What is in the folders. These come to stand in the same list, and so are read in their turn.
    CollectFault AddContents() {
        for (size_t i = 0; i < entries_.size(); ++i) {
            if (!entries_[i].isDirectory) continue;
            const CollectFault fault = AddContents(FileEntry(entries_[i]));
            if (fault != CollectFault::None) return fault;
        }
        return CollectFault::None;
    }

    std::vector<FileEntry> TakeEntries() { return std::move(entries_); }
    int GetSkippedLinks() const { return skippedLinks_; }

private:
    CollectFault AddContents(const FileEntry& folder) {
        std::error_code error;
        // Read bit by bit: it may hold any number of files.
        std::filesystem::directory_iterator item(folder.localPath.toStdString(), error);
        for (; !error && item != std::filesystem::directory_iterator(); item.increment(error)) {
            const std::optional<QString> itsName = DecodeName(item->path().filename().native());
            if (!itsName) return CollectFault::WrongName;
            const std::string name = folder.name + "/" + NormalizeNameNfc(*itsName);
            if (ValidateEntryName(name) != NameFault::None) return CollectFault::WrongName;
            const CollectFault fault = Add(folder.localPath + "/" + *itsName, name);
            if (fault != CollectFault::None) return fault;
        }
        return error ? CollectFault::Unreadable : CollectFault::None;
    }

    CollectFault Add(const QString& path, const std::string& name) {
        struct stat status;
        const QByteArray file = QFile::encodeName(path);
        if (lstat(file.constData(), &status) != 0) return CollectFault::Unreadable;
        if (!S_ISDIR(status.st_mode) && !S_ISREG(status.st_mode)) {
            ++skippedLinks_;
            return CollectFault::None;
        }
        if (access(file.constData(), R_OK) != 0) return CollectFault::Unreadable;
        if (!names_.insert(name).second) {
            const bool isChosen = name.find('/') == std::string::npos;
            return isChosen ? CollectFault::DuplicateTopLevel : CollectFault::WrongName;
        }
        if (!caseConflicts_.Accept(name)) return CollectFault::WrongName;
        if (entries_.size() == kMaxEntries) return CollectFault::TooManyEntries;
        entries_.push_back(MakeEntry(path, name, status));
        return CollectFault::None;
    }

    std::vector<FileEntry> entries_;
    std::set<std::string> names_;
    CaseConflicts caseConflicts_;
    int skippedLinks_ = 0;
};

}  // namespace

CollectedEntries CollectEntries(const QStringList& paths) {
    Collector collector;
    CollectFault fault = CollectFault::None;
    for (const QString& path : paths) {
        fault = collector.AddChosen(path);
        if (fault != CollectFault::None) return {fault, {}};
    }
    fault = collector.AddContents();
    if (fault != CollectFault::None) return {fault, {}};

    Manifest manifest{.entries = collector.TakeEntries(), .totalBytes = kEmptyContainerSize};
    if (manifest.entries.empty()) return {CollectFault::Unreadable, {}};
    std::ranges::sort(manifest.entries, {}, &FileEntry::name);
    for (const FileEntry& entry : manifest.entries) {
        manifest.totalBytes += GetContainerSize(entry);
        if (manifest.totalBytes > kMaxContainerSize) return {CollectFault::TooLarge, {}};
        manifest.fileCount += !entry.isDirectory;
    }
    if (collector.GetSkippedLinks() > 0) {
        rc::Log(rc::LogLevel::Info, "[qz_kvm] 심볼릭 링크 %d건 건너뜀", collector.GetSkippedLinks());
    }
    return {CollectFault::None, std::move(manifest)};
}

std::string FileSetFingerprint(const Manifest& manifest) {
    Digest digest;
    digest.AddNumber(manifest.entries.size(), 4);
    for (const FileEntry& entry : manifest.entries) {
        digest.AddNumber(entry.isDirectory, 1);
        digest.AddNumber(entry.name.size(), 2);
        digest.AddNumber(entry.size, 8);
        digest.AddNumber(entry.modifiedNs, 8);
        digest.Add(entry.name);
    }
    return digest.Finish();
}

}  // namespace rcfile
