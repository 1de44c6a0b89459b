#include "remote/runner/files/Container.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "platform/Folders.h"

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
        while (!writer.IsDone()) stream += writer.Read(5);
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
