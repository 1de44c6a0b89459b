// A set of files and folders as one stream of bytes, the way it travels between two PCs. Numbers are
// big-endian:
//
//     "QZF1", entry count (4)
//     for each entry: 1 for a folder, else 0 (1), length of its name (2), size of its content (8), name,
//     content
//
// Content is never held in memory whole. Writer and reader serve one transfer each, and belong to its thread.
#pragma once

#include <QFile>
#include <QString>
#include <QStringList>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "remote/runner/files/Digest.h"
#include "remote/runner/files/EntryNames.h"

namespace rcfile {

inline constexpr uint32_t kMaxEntries = 8192;
inline constexpr uint64_t kMaxContainerSize = 256 * 1024 * 1024;

struct FileEntry {
    std::string name;
    bool isDirectory = false;
    uint64_t size = 0;  // of a folder: 0
    QString localPath{};
    uint64_t modifiedNs = 0;  // since 1970; of a folder: 0
};

// What somebody sends, in the order in which it goes out.
struct Manifest {
    std::vector<FileEntry> entries;
    uint64_t totalBytes = 0;  // of the whole container
    uint32_t fileCount = 0;   // without the folders
};

// How many bytes this entry takes in a container, and how many a container has without any.
uint64_t GetContainerSize(const FileEntry& entry);
inline constexpr uint64_t kEmptyContainerSize = 8;

// "photos" of "photos/2026/1.jpg".
std::string GetTopLevelName(std::string_view name);

// Over names and sizes alone: the sender tells it before any content flows.
class ManifestDigest {
public:
    explicit ManifestDigest(uint32_t entryCount);
    void AddEntry(const FileEntry& entry);
    std::string Finish() { return digest_.Finish(); }

private:
    Digest digest_;
};
std::string ComputeManifestDigest(const Manifest& manifest);

class ContainerWriter {
public:
    explicit ContainerWriter(const Manifest& manifest);

    // The next bytes, at most so many; empty once nothing more will come.
    std::string Read(size_t capacity);

    // The stream stops where it is when a file can't be read; nothing stands in for what is missing.
    enum class Failure { None, OpenFailed, ShortRead };
    Failure GetFailure() const { return failure_; }

    // Of everything that was read. Once, at the end.
    std::string FinishDigest() { return digest_.Finish(); }

private:
    void BeginNextEntry();
    void ReadContent(std::string& bytes, size_t capacity);
    void Fail(Failure failure);

    const std::vector<FileEntry> entries_;
    size_t next_ = 0;     // entry
    std::string header_;  // what of it is still to be read
    QFile file_;
    uint64_t contentLeft_ = 0;
    bool isDone_ = false;
    Failure failure_ = Failure::None;
    Digest digest_;
};

// A set that has come whole.
struct ReceivedSet {
    QString folder;
    QStringList topLevelPaths;  // in this folder
    std::vector<std::string> topLevelNames;
    uint32_t fileCount = 0;
    std::string manifestDigest;
    std::string streamDigest;
};

// Checks everything that comes, and writes the content into a folder that exists and is empty. What a
// rejected stream leaves there is its owner's to delete.
class ContainerReader {
public:
    explicit ContainerReader(const QString& folder) : folder_(folder) {}

    void Feed(std::string_view bytes);

    // Nothing when the container isn't complete, or isn't what the sender sent.
    std::optional<ReceivedSet> Finish(std::string_view expectedStreamDigest);

    // The numbers are known from the log.
    enum class Rejection {
        None = 0,
        NotAContainer = 1,
        WrongNumber = 2,  // of entries or bytes
        TooManyEntries = 3,
        WrongName = 4,
        NameTwice = 5,  // perhaps in other letters
        CantWrite = 6,
        Incomplete = 8,
        TooLong = 9,
        WrongDigest = 10,
    };
    Rejection GetRejection() const { return rejection_; }

    uint64_t GetBytesFed() const { return bytesFed_; }
    uint32_t GetEntryCount() const { return entryCount_; }  // as the stream says it

private:
    enum class State { StreamHeader, EntryHeader, Name, Content, Complete };

    size_t GetNeeded() const;  // bytes before Step() can go on
    Rejection Step();
    Rejection ReadStreamHeader();
    Rejection ReadEntryHeader();
    Rejection ReadName();
    Rejection CreateEntry();
    Rejection WriteContent(std::string_view& bytes);
    Rejection AdvanceEntry();
    void Reject(Rejection rejection);
    QString GetPath(const std::string& name) const;

    const QString folder_;
    State state_ = State::StreamHeader;
    Rejection rejection_ = Rejection::None;
    std::string waiting_;  // the beginning of a header or a name
    uint64_t bytesFed_ = 0;
    Digest streamDigest_;
    std::optional<ManifestDigest> manifestDigest_;

    uint32_t entryCount_ = 0;
    uint32_t entriesCompleted_ = 0;
    FileEntry entry_;
    size_t nameSize_ = 0;
    uint64_t contentLeft_ = 0;
    QFile file_;

    std::set<std::string> names_;
    CaseConflicts caseConflicts_;
    std::vector<std::string> topLevelNames_;
    uint32_t fileCount_ = 0;
};

}  // namespace rcfile
