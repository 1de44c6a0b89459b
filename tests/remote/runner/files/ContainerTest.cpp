#include "remote/runner/files/Container.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "platform/Folders.h"
#include "tests/Damage.h"

using namespace rcfile;
using namespace std::string_literals;
using Rejection = ContainerReader::Rejection;

namespace {

class ContainerTest : public ::testing::Test {
protected:
    FileEntry MakeFile(const std::string& name, const QByteArray& content) {
        const QString path = source_.filePath(QString::number(++files_));
        ReplaceFile(path, content);
        return {.name = name, .size = static_cast<uint64_t>(content.size()), .localPath = path};
    }

    static Manifest MakeManifest(std::vector<FileEntry> entries) {
        Manifest manifest{.entries = std::move(entries), .totalBytes = kEmptyContainerSize};
        for (const FileEntry& entry : manifest.entries) {
            manifest.totalBytes += GetContainerSize(entry);
            manifest.fileCount += !entry.isDirectory;
        }
        return manifest;
    }

    static std::string ReadAll(ContainerWriter& writer) {
        std::string stream;
        for (std::string bytes = writer.Read(5); !bytes.empty(); bytes = writer.Read(5)) stream += bytes;
        return stream;
    }

    QByteArray ReadStaged(const char* name) const { return ReadFile(staging_.filePath(name)); }

    QTemporaryDir source_;
    QTemporaryDir staging_;
    int files_ = 0;
};

// One entry as it stands in a stream, with whatever a bad sender may write.
std::string Entry(const std::string& name, const std::string& content = {}, char flags = 0) {
    std::string bytes(1, flags);
    bytes += {static_cast<char>(name.size() >> 8), static_cast<char>(name.size())};
    bytes += std::string(4, '\0');
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(content.size() >> shift);
    return bytes + name + content;
}

std::string Header(uint32_t entries) {
    return "QZF1"s + std::string{static_cast<char>(entries >> 24), static_cast<char>(entries >> 16),
                                 static_cast<char>(entries >> 8), static_cast<char>(entries)};
}

}  // namespace

TEST_F(ContainerTest, BringsFilesAndFoldersAcrossByteForByte) {
    const Manifest manifest = MakeManifest({{.name = "빈 폴더", .isDirectory = true},
                                            MakeFile("사진/여름.jpg", QByteArray(100'000, 'x') + '\0'),
                                            MakeFile("사진/빈.txt", "")});
    ContainerWriter writer(manifest);
    const std::string stream = ReadAll(writer);
    ASSERT_EQ(writer.GetFailure(), ContainerWriter::Failure::None);
    EXPECT_EQ(stream.size(), manifest.totalBytes);

    ContainerReader reader(staging_.path());
    for (size_t at = 0; at < stream.size(); at += 7) reader.Feed(std::string_view(stream).substr(at, 7));
    const auto set = reader.Finish(writer.FinishDigest());

    ASSERT_TRUE(set);
    EXPECT_EQ(set->manifestDigest, ComputeManifestDigest(manifest));
    EXPECT_EQ(set->topLevelNames, (std::vector<std::string>{"빈 폴더", "사진"}));
    EXPECT_EQ(set->fileCount, 2u);
    EXPECT_TRUE(QDir(staging_.filePath("빈 폴더")).exists());
    EXPECT_EQ(ReadStaged("사진/여름.jpg"), QByteArray(100'000, 'x') + '\0');
    EXPECT_TRUE(QFile::exists(staging_.filePath("사진/빈.txt")));
}

TEST_F(ContainerTest, StopsWhereAFileCantBeRead) {
    FileEntry shrunk = MakeFile("a", "abc");
    shrunk.size = 4;
    FileEntry gone = MakeFile("b", "abc");
    QFile::remove(gone.localPath);
    FileEntry link = MakeFile("c", "abc");
    QFile::remove(link.localPath);
    QFile::link("/etc/hostname", link.localPath);
    for (const auto& [entry, failure] : std::vector<std::pair<FileEntry, ContainerWriter::Failure>>{
             {shrunk, ContainerWriter::Failure::ShortRead},
             {gone, ContainerWriter::Failure::OpenFailed},
             {link, ContainerWriter::Failure::OpenFailed}}) {
        ContainerWriter writer(MakeManifest({entry}));
        EXPECT_LT(ReadAll(writer).size(), kEmptyContainerSize + GetContainerSize(entry));
        EXPECT_EQ(writer.GetFailure(), failure) << entry.name;
    }
}

TEST_F(ContainerTest, RejectsWhatNoHonestSenderSends) {
    for (const auto& [stream, rejection] : std::vector<std::pair<std::string, Rejection>>{
             {"QZF2\0\0\0\1"s, Rejection::NotAContainer},
             {Header(0), Rejection::WrongNumber},
             {Header(8193), Rejection::TooManyEntries},
             {Header(1) + Entry(""), Rejection::WrongNumber},
             {Header(1) + Entry(std::string(1025, 'a')), Rejection::WrongNumber},
             {Header(1) + Entry("folder", "content", 1), Rejection::WrongNumber},
             {Header(1) + "\0\0\1\0\0\0\0\x10\0\0\1a"s, Rejection::WrongNumber},
             {Header(1) + Entry("../a"), Rejection::WrongName},
             {Header(1) + Entry("/a"), Rejection::WrongName},
             {Header(1) + Entry("\xC0\xAF"), Rejection::WrongName},
             {Header(1) + Entry("\xED\xA0\x80"), Rejection::WrongName},
             {Header(1) + Entry("\xF4\x90\x80\x80"), Rejection::WrongName},
             {Header(2) + Entry("b") + Entry("b"), Rejection::NameTwice},
             {Header(2) + Entry("README.txt") + Entry("Readme.txt"), Rejection::NameTwice},
             {Header(2) + Entry("c") + Entry("c/d"), Rejection::CantWrite},
             {Header(2) + Entry("e"), Rejection::Incomplete},
             {Header(1) + Entry("f") + "x", Rejection::TooLong},
             {Header(1) + Entry("g"), Rejection::WrongDigest}}) {
        const QTemporaryDir staging;
        ContainerReader reader(staging.path());
        reader.Feed(stream);
        EXPECT_FALSE(reader.Finish("not its digest"));
        EXPECT_EQ(reader.GetRejection(), rejection) << stream;
    }
}

TEST_F(ContainerTest, MakesNoMoreFoldersThanASenderCanMean) {
    const QTemporaryDir inMemory("/dev/shm/XXXXXX");
    std::string deep;
    for (int i = 0; i < 500; ++i) deep += "/a";
    std::string stream = Header(kMaxEntries);
    for (int i = 0; i < 50; ++i) stream += Entry(std::to_string(i) + deep);
    ContainerReader reader(inMemory.path());
    reader.Feed(stream);
    EXPECT_EQ(reader.GetRejection(), Rejection::TooManyEntries);
}

TEST_F(ContainerTest, KeepsWhateverComesInItsFolder) {
    const QTemporaryDir around("/dev/shm/XXXXXX");
    const std::vector<std::string> names = {"a",         "A",   "a/b", "../a", "/a/b", "a/../../b",
                                            "사진/여름", "con", "..",  "a\\b", "ｅ́",   "a."};
    Damage::RepeatWithSeeds([&](Damage& damage) {
        const uint32_t entries = damage.Number(4);
        std::string stream = Header(entries);
        for (uint32_t i = 0; i < entries; ++i) {
            const bool isFolder = damage.Number(3) == 0;
            std::string name = damage.PickOne(names);
            if (damage.Number(3) == 0) damage.Apply(name);
            stream += Entry(name, std::string(isFolder ? 0 : damage.Number(40), 'x'), isFolder);
        }
        if (damage.Number(2) == 0) damage.Apply(stream);

        const QString folder = around.filePath("staging");
        QDir().mkdir(folder);
        ContainerReader reader(folder);
        Digest digest;
        digest.Add(stream);
        for (std::string_view rest = stream; !rest.empty();) {
            const std::string_view piece = rest.substr(0, 1 + damage.Number(20));
            reader.Feed(piece);
            rest.remove_prefix(piece.size());
        }
        const std::optional<ReceivedSet> set = reader.Finish(digest.Finish());
        EXPECT_EQ(set.has_value(), reader.GetRejection() == Rejection::None);
        if (set) {
            for (const QString& path : set->topLevelPaths) EXPECT_TRUE(QFile::exists(path));
        }
        EXPECT_EQ(QDir(around.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
                  QStringList("staging"));
        EXPECT_TRUE(RemoveTree(folder));
    });
}
