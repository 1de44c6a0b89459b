#include "remote/runner/update/GuestUpdate.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>
#include <QUrl>
#include <optional>
#include <vector>

#include "platform/Folders.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"
#include "tests/platform/update/SigningKey.h"

using Connection = LocalServer::Connection;

namespace rc {
namespace {

constexpr char kName[] = "/files/MorvaneTalk-Setup.run";

class GuestUpdateTest : public testing::Test {
protected:
    GuestUpdateTest() {
        Authority::GetTrusted();
        ReplaceFile(disk_.filePath("update.json"),
                    "{\"publicKey\":\"" + key_.GetPublicKey().toBase64() + "\"}");
    }

    UpdateHooks MakeHooks() {
        return {.status = [this](const std::string& text) { lastStatus_ = text; },
                .quit = [this] { hasQuit_ = true; },
                .run =
                    [this](const QString& program, const QStringList& arguments) {
                        program_ = program;
                        return QProcess::execute(program, arguments) == 0;
                    },
                .openInBrowser =
                    [this](const QUrl& address) {
                        opened_ = address;
                        return hasBrowser_;
                    },
                .settings = disk_.filePath("update.json"),
                .folder = disk_.filePath("update")};
    }
    QStringList ListInstallers() const { return QDir(disk_.filePath("update")).entryList(QDir::Files); }

    static std::string Answer(const QByteArray& installer, const std::string& status = "200 OK") {
        return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(installer.size()) + "\r\n\r\n" +
               installer.toStdString();
    }

    const QTemporaryDir disk_;
    const SigningKey key_;
    const QByteArray installer_ = key_.Sign(ReadFile("/bin/true"));
    std::string lastStatus_;
    bool hasQuit_ = false;
    QString program_;
    QUrl opened_;
    bool hasBrowser_ = true;
    GuestUpdate update_{MakeHooks()};
};

TEST(InstallerFileName, IsThatOfAProgramWhichCanRunHere) {
    EXPECT_TRUE(InstallerFileName("https://host/a/MorvaneTalk-Setup.RUN?v=2#x"));
    for (const char* address :
         {"https://host/a.exe", "https://host/x?/MorvaneTalk-Setup.run", "https://host/"}) {
        EXPECT_FALSE(InstallerFileName(address)) << address;
    }
}

TEST_F(GuestUpdateTest, RunsTheInstallerThatTheOrganisationHasSigned) {
    CreateDirectoryTree(disk_.filePath("update"));
    ReplaceFile(disk_.filePath("update/qz_remote-setup-1-2.run"), "of an earlier attempt");
    const LocalServer server([&](Connection& connection) {
        connection.ReadRequest();
        connection.Write(Answer(installer_));
    });

    EXPECT_TRUE(update_.DownloadAndRunUpdate(server.GetOrigin() + kName));
    EXPECT_EQ(lastStatus_, "새 버전을 받는 중이에요…");

    EXPECT_TRUE(WaitUntil([&] { return hasQuit_; }));
    EXPECT_EQ(ListInstallers(), QStringList(QFileInfo(program_).fileName()));
    EXPECT_EQ(ReadFile(program_), installer_);
    EXPECT_TRUE(opened_.isEmpty());
}

TEST_F(GuestUpdateTest, DeletesWhatItMayNotRunAndOpensTheBrowser) {
    QByteArray changed = installer_;
    changed[changed.size() / 2] = static_cast<char>(~changed[changed.size() / 2]);
    const std::vector<std::string> answers = {
        Answer(changed),
        Answer(SigningKey().Sign(ReadFile("/bin/true"))),
        Answer(key_.Sign("#!/bin/sh\n")),
        Answer(installer_, "404 Not Found"),
        Answer(""),
        Answer(installer_).substr(0, 5000),
        "HTTP/1.1 200 OK\r\nContent-Length: 209715201\r\n\r\nx",
    };
    for (const std::string& answer : answers) {
        const LocalServer server([&](Connection& connection) {
            connection.ReadRequest();
            connection.Write(answer);
            connection.SayGoodbye();
        });
        hasBrowser_ = !hasBrowser_;
        const std::string address = server.GetOrigin() + kName;

        EXPECT_TRUE(update_.DownloadAndRunUpdate(address));

        EXPECT_TRUE(WaitUntil([&] { return lastStatus_.starts_with("자동 설치를 못 했어요."); }));
        EXPECT_EQ(lastStatus_, hasBrowser_
                                   ? "자동 설치를 못 했어요. 브라우저에서 받아 주세요."
                                   : "자동 설치를 못 했어요. 상담원에게 새 버전 설치 방법을 물어봐 주세요.");
        EXPECT_EQ(opened_.toString().toStdString(), address);
        EXPECT_TRUE(WaitUntil([&] { return ListInstallers().isEmpty(); }));
        EXPECT_EQ(program_, "") << answer.substr(0, 100);
    }
}

TEST_F(GuestUpdateTest, StartsNothingOnceItIsCancelled) {
    std::atomic<int> requests = 0;
    const LocalServer server([&](Connection& connection) {
        connection.ReadRequest();
        ++requests;
        connection.Write(Answer(installer_).substr(0, 5000));
        connection.Read(1);
    });
    const std::string address = server.GetOrigin() + kName;
    EXPECT_TRUE(update_.DownloadAndRunUpdate(address));
    EXPECT_TRUE(update_.DownloadAndRunUpdate(address));  // the one that is on its way
    EXPECT_TRUE(WaitUntil([&] { return !ListInstallers().isEmpty(); }));

    update_.Cancel();

    EXPECT_EQ(ListInstallers(), QStringList());
    EXPECT_FALSE(WaitUntil([&] { return hasQuit_ || !opened_.isEmpty(); }, std::chrono::milliseconds(100)));
    EXPECT_EQ(requests, 1);
}

TEST_F(GuestUpdateTest, LeavesOtherAddressesToTheBrowser) {
    EXPECT_TRUE(update_.DownloadAndRunUpdate("https://host.example/download"));
    EXPECT_EQ(opened_, QUrl("https://host.example/download"));
    hasBrowser_ = false;
    EXPECT_FALSE(update_.DownloadAndRunUpdate("https://host.example/download"));
    EXPECT_EQ(lastStatus_, "");
}

}  // namespace
}  // namespace rc
