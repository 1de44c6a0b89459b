#include "remote/runner/files/Container.h"

#include <fcntl.h>

#include <QDir>
#include <algorithm>
#include <utility>

#include "platform/Numbers.h"
#include "remote/common/Log.h"

namespace rcfile {

namespace {

constexpr std::string_view kMagic = "QZF1";
constexpr size_t kEntryHeaderSize = 11;

// A sender names the folders, too. One that doesn't could have us make hundreds for each entry.
constexpr size_t kMaxPaths = 2 * kMaxEntries;

// Only a real file: a link may lead anywhere, and a pipe would never end.
bool OpenForReading(QFile& file, const QString& path) {
    const int descriptor =
        open(QFile::encodeName(path).constData(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    return descriptor >= 0 &&
           file.open(descriptor, QIODevice::ReadOnly | QIODevice::Unbuffered, QFile::AutoCloseHandle) &&
           !file.isSequential();
}

}  // namespace

uint64_t GetContainerSize(const FileEntry& entry) {
    return kEntryHeaderSize + entry.name.size() + entry.size;
}

std::string GetTopLevelName(std::string_view name) {
    return std::string(name.substr(0, name.find('/')));
}

ManifestDigest::ManifestDigest(uint32_t entryCount) {
    digest_.Add("QZFM");
    digest_.AddNumber(entryCount, 4);
}

void ManifestDigest::AddEntry(const FileEntry& entry) {
    digest_.AddNumber(entry.isDirectory, 1);
    digest_.AddNumber(entry.name.size(), 2);
    digest_.AddNumber(entry.size, 8);
    digest_.Add(entry.name);
}

std::string ComputeManifestDigest(const Manifest& manifest) {
    ManifestDigest digest(manifest.entries.size());
    for (const FileEntry& entry : manifest.entries) digest.AddEntry(entry);
    return digest.Finish();
}

// ---- Writing

ContainerWriter::ContainerWriter(const Manifest& manifest) : entries_(manifest.entries), header_(kMagic) {
    AppendBigEndian(header_, entries_.size(), 4);
}

std::string ContainerWriter::Read(size_t capacity) {
    std::string bytes;
    while (!isDone_ && bytes.size() < capacity) {
        if (!header_.empty()) {
            const size_t size = std::min(header_.size(), capacity - bytes.size());
            bytes.append(header_, 0, size);
            header_.erase(0, size);
        } else if (contentLeft_ > 0) {
            ReadContent(bytes, capacity);
        } else {
            BeginNextEntry();
        }
    }
    digest_.Add(bytes);
    return bytes;
}

void ContainerWriter::ReadContent(std::string& bytes, size_t capacity) {
    const size_t before = bytes.size();
    bytes.resize(before + std::min<uint64_t>(contentLeft_, capacity - before));
    const qint64 size = file_.read(bytes.data() + before, bytes.size() - before);
    bytes.resize(before + std::max<qint64>(size, 0));
    if (size <= 0) return Fail(Failure::ShortRead);
    contentLeft_ -= size;
}

void ContainerWriter::BeginNextEntry() {
    file_.close();
    if (next_ == entries_.size()) {
        isDone_ = true;
        return;
    }
    const FileEntry& entry = entries_[next_++];
    AppendBigEndian(header_, entry.isDirectory, 1);
    AppendBigEndian(header_, entry.name.size(), 2);
    AppendBigEndian(header_, entry.size, 8);
    header_ += entry.name;
    contentLeft_ = entry.isDirectory ? 0 : entry.size;
    if (contentLeft_ > 0 && !OpenForReading(file_, entry.localPath)) Fail(Failure::OpenFailed);
}

void ContainerWriter::Fail(Failure failure) {
    failure_ = failure;
    rc::Log(rc::LogLevel::Warn, "[qz_kvm] 파일 송신 중단 사유=%d — 0 padding 금지, 전송 실패로 종결",
            static_cast<int>(failure));
    file_.close();
    header_.clear();
    isDone_ = true;
}

// ---- Reading

void ContainerReader::Feed(std::string_view bytes) {
    if (rejection_ != Rejection::None) return;
    bytesFed_ += bytes.size();
    streamDigest_.Add(bytes);
    while (!bytes.empty() && rejection_ == Rejection::None) {
        if (state_ == State::Complete) return Reject(Rejection::TooLong);
        if (state_ == State::Content) {
            Reject(WriteContent(bytes));
            continue;
        }
        const size_t size = std::min(GetNeeded() - waiting_.size(), bytes.size());
        waiting_ += bytes.substr(0, size);
        bytes.remove_prefix(size);
        if (waiting_.size() == GetNeeded()) Reject(Step());
    }
}

size_t ContainerReader::GetNeeded() const {
    switch (state_) {
        case State::StreamHeader:
            return kEmptyContainerSize;
        case State::EntryHeader:
            return kEntryHeaderSize;
        default:
            return nameSize_;
    }
}

ContainerReader::Rejection ContainerReader::Step() {
    switch (state_) {
        case State::StreamHeader:
            return ReadStreamHeader();
        case State::EntryHeader:
            return ReadEntryHeader();
        default:
            return ReadName();
    }
}

ContainerReader::Rejection ContainerReader::ReadStreamHeader() {
    const std::string header = std::exchange(waiting_, {});
    if (!header.starts_with(kMagic)) return Rejection::NotAContainer;
    entryCount_ = ReadBigEndian(std::string_view(header).substr(kMagic.size()));
    if (entryCount_ == 0) return Rejection::WrongNumber;
    if (entryCount_ > kMaxEntries) return Rejection::TooManyEntries;
    manifestDigest_.emplace(entryCount_);
    state_ = State::EntryHeader;
    return Rejection::None;
}

ContainerReader::Rejection ContainerReader::ReadEntryHeader() {
    const std::string bytes = std::exchange(waiting_, {});
    const std::string_view header = bytes;
    entry_ = {.name = {}, .isDirectory = (header[0] & 1) != 0, .size = ReadBigEndian(header.substr(3))};
    nameSize_ = ReadBigEndian(header.substr(1, 2));
    const bool isRight = nameSize_ > 0 && nameSize_ <= kMaxNameSize && entry_.size <= kMaxContainerSize &&
                         (!entry_.isDirectory || entry_.size == 0);
    state_ = State::Name;
    return isRight ? Rejection::None : Rejection::WrongNumber;
}

ContainerReader::Rejection ContainerReader::ReadName() {
    const std::optional<QString> name = DecodeName(std::exchange(waiting_, {}));
    if (!name) return Rejection::WrongName;
    entry_.name = NormalizeNameNfc(*name);
    if (ValidateEntryName(entry_.name) != NameFault::None) return Rejection::WrongName;
    if (!names_.insert(entry_.name).second || !caseConflicts_.Accept(entry_.name))
        return Rejection::NameTwice;
    if (caseConflicts_.GetPathCount() > kMaxPaths) return Rejection::TooManyEntries;

    manifestDigest_->AddEntry(entry_);
    const std::string topLevel = GetTopLevelName(entry_.name);
    if (std::ranges::find(topLevelNames_, topLevel) == topLevelNames_.end())
        topLevelNames_.push_back(topLevel);
    return CreateEntry();
}

ContainerReader::Rejection ContainerReader::CreateEntry() {
    const QString path = GetPath(entry_.name);
    const QString itsFolder = entry_.isDirectory ? path : path.left(path.lastIndexOf('/'));
    if (!QDir().mkpath(itsFolder)) return Rejection::CantWrite;
    if (!entry_.isDirectory) {
        file_.setFileName(path);
        if (!file_.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered)) {
            return Rejection::CantWrite;
        }
        ++fileCount_;
    }
    contentLeft_ = entry_.size;
    state_ = State::Content;
    return contentLeft_ == 0 ? AdvanceEntry() : Rejection::None;
}

ContainerReader::Rejection ContainerReader::WriteContent(std::string_view& bytes) {
    const std::string_view content = bytes.substr(0, std::min<uint64_t>(contentLeft_, bytes.size()));
    const qint64 size = file_.write(content.data(), content.size());
    if (size <= 0) return Rejection::CantWrite;
    bytes.remove_prefix(size);
    contentLeft_ -= size;
    return contentLeft_ == 0 ? AdvanceEntry() : Rejection::None;
}

ContainerReader::Rejection ContainerReader::AdvanceEntry() {
    file_.close();
    ++entriesCompleted_;
    state_ = entriesCompleted_ < entryCount_ ? State::EntryHeader : State::Complete;
    // A disk across the network may say only now that it is full.
    return file_.error() == QFile::NoError ? Rejection::None : Rejection::CantWrite;
}

void ContainerReader::Reject(Rejection rejection) {
    if (rejection == Rejection::None) return;
    rejection_ = rejection;
    file_.close();
    rc::Log(rc::LogLevel::Warn, "[qz_kvm] 파일 컨테이너 거부 사유=%d — 전체 폐기",
            static_cast<int>(rejection));
}

// Names are valid by now: no path leads out of the folder.
QString ContainerReader::GetPath(const std::string& name) const {
    return folder_ + "/" + DecodeName(name).value();
}

std::optional<ReceivedSet> ContainerReader::Finish(std::string_view expectedStreamDigest) {
    file_.close();
    if (rejection_ != Rejection::None) return {};
    if (state_ != State::Complete) {
        rejection_ = Rejection::Incomplete;
        return {};
    }
    ReceivedSet set{.folder = folder_,
                    .topLevelPaths = {},
                    .topLevelNames = topLevelNames_,
                    .fileCount = fileCount_,
                    .manifestDigest = manifestDigest_->Finish(),
                    .streamDigest = streamDigest_.Finish()};
    if (!DigestsEqual(expectedStreamDigest, set.streamDigest)) {
        rejection_ = Rejection::WrongDigest;
        return {};
    }
    for (const std::string& name : topLevelNames_) set.topLevelPaths += GetPath(name);
    return set;
}

}  // namespace rcfile
