#include "platform/DesktopEntries.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include "platform/Folders.h"

namespace {

// Entries of programs that write down what they were started with.
class DesktopEntriesTest : public testing::Test {
protected:
    void TearDown() override {
        QDir(GetLocalAppDataDir() + "/applications").removeRecursively();
        QDir(GetAppDataDir()).removeRecursively();
    }

    QString MakeProgram(const QString& path) {
        const QString program = root_.filePath(path);
        CreateDirectoryTree(QFileInfo(program).path());
        Write(program, "#!/bin/sh\nprintf '%s|' \"$@\" > \"$0.started\"\n");
        QFile::setPermissions(program, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        return program;
    }

    static void Write(const QString& path, const QByteArray& text) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
        file.write(text);
    }
    static QByteArray Read(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    static QString Run(const QString& program, const QStringList& arguments) {
        QProcess process;
        process.start(program, arguments);
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
    }

    // The desktop's own tools open a link, and the program hears of it.
    static QByteArray Open(const QString& tool, const QStringList& arguments, const QString& program) {
        QFile::remove(program + ".started");
        Run(tool, arguments);
        for (int i = 0; i < 100 && Read(program + ".started").isEmpty(); ++i) usleep(20'000);
        return Read(program + ".started");
    }

    static DesktopEntry OpenerOf(const QString& scheme, const QString& program) {
        return {.name = "앱", .icon = "", .program = program, .schemes = {scheme}};
    }

    const QTemporaryDir root_;
};

}  // namespace

TEST_F(DesktopEntriesTest, LetTheDesktopsOwnToolsOpenALink) {
    for (const QString folder : {"plain", "with a blank", "$HOME's \"`quotes`\" \\ (가)"}) {
        const QString program = MakeProgram(folder + "/program");
        DesktopEntry entry = OpenerOf("varnetalk", program);
        entry.arguments = {"--portal", "100% \"$HOME\" \\ `ls`"};
        ASSERT_TRUE(WriteDesktopEntry("A.desktop", entry));

        EXPECT_EQ(FindLinkProgram("varnetalk"), program);
        EXPECT_EQ(Open("gio", {"open", "varnetalk://x?a=1&b=%20"}, program),
                  "--portal|100% \"$HOME\" \\ `ls`|varnetalk://x?a=1&b=%20|");
    }
    const QString program = MakeProgram("plain/program");
    ASSERT_TRUE(WriteDesktopEntry("A.desktop", OpenerOf("varnetalk", program)));
    EXPECT_EQ(Run("xdg-mime", {"query", "default", "x-scheme-handler/varnetalk"}), "A.desktop");
    EXPECT_EQ(Open("env", {"DISPLAY=:0", "xdg-open", "varnetalk://x?a=1"}, program), "varnetalk://x?a=1|");
}

TEST_F(DesktopEntriesTest, LeaveOtherChoicesOfTheUserAsTheyAre) {
    CreateDirectoryTree(GetAppDataDir());
    const QString list = GetAppDataDir() + "/mimeapps.list";
    Write(list, "");
    EXPECT_TRUE(WriteDesktopEntry("A.desktop", OpenerOf("a", "/bin/true")));
    Write(list,
          "# mine\n[Default Applications]\ntext/html=browser.desktop;\nx-scheme-handler/a=old.desktop\n");
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(WriteDesktopEntry("A.desktop", OpenerOf("a", MakeProgram("program"))));
    EXPECT_EQ(Read(list),
              "# mine\n\n[Default Applications]\ntext/html=browser.desktop;\nx-scheme-handler/a=A.desktop\n");
}

TEST_F(DesktopEntriesTest, OpenNothingOnceTheirProgramOrTheNeededOneIsGone) {
    const QString package = MakeProgram("package/setup");
    DesktopEntry entry = OpenerOf("varnetalk", MakeProgram("program"));
    entry.neededProgram = package;
    ASSERT_TRUE(WriteDesktopEntry("A.desktop", entry));
    ASSERT_EQ(WriteAutostartEntry("A.desktop", entry), 0);
    EXPECT_EQ(GetNeededProgram("A.desktop"), package);
    EXPECT_EQ(FindLinkProgram("varnetalk"), entry.program);
    EXPECT_TRUE(HasAutostartEntry("A.desktop"));

    QFile::remove(package);
    EXPECT_EQ(GetNeededProgram("A.desktop"), "");
    EXPECT_EQ(FindLinkProgram("varnetalk"), "");
    EXPECT_FALSE(HasAutostartEntry("A.desktop"));

    entry.neededProgram.clear();
    ASSERT_TRUE(WriteDesktopEntry("A.desktop", entry));
    EXPECT_EQ(FindLinkProgram("varnetalk"), entry.program);
    QFile::remove(entry.program);
    EXPECT_EQ(FindLinkProgram("varnetalk"), "");
}

TEST_F(DesktopEntriesTest, StartWithTheSessionUnlessTheDesktopHasSwitchedThemOff) {
    const DesktopEntry entry = {
        .name = "앱", .icon = "", .program = MakeProgram("program"), .arguments = {"--autostart"}};
    const QString file = GetAppDataDir() + "/autostart/A.desktop";
    EXPECT_EQ(RemoveAutostartEntry("A.desktop"), 0);
    for (const QByteArray off : {"Hidden=true\n", "X-GNOME-Autostart-enabled=false\n"}) {
        EXPECT_EQ(WriteAutostartEntry("A.desktop", entry), 0);
        EXPECT_TRUE(HasAutostartEntry("A.desktop"));
        Write(file, Read(file) + off);
        EXPECT_FALSE(HasAutostartEntry("A.desktop")) << off.constData();
    }
    EXPECT_EQ(RemoveAutostartEntry("A.desktop"), 0);
    EXPECT_FALSE(QFile::exists(file));

    QDir(GetAppDataDir() + "/autostart").removeRecursively();
    Write(GetAppDataDir() + "/autostart", "in the way");
    EXPECT_EQ(WriteAutostartEntry("A.desktop", entry), ENOTDIR);
}

TEST_F(DesktopEntriesTest, OfARemovedProgramGoAndThoseOfItsNeighbourTakeOverTheLinks) {
    const QString program = MakeProgram("MorvaneTalk/current/program");
    const QString neighbour = MakeProgram("MorvaneTalk2/current/program");
    const QString user = MakeProgram("bin/program");
    for (const auto& [file, entry] : std::vector<std::pair<QString, DesktopEntry>>{
             {"B.desktop", OpenerOf("varnetalk", neighbour)},
             {"user.desktop", {.name = "x", .icon = "", .program = user, .arguments = {program}}},
             {"A.desktop", OpenerOf("varnetalk", program)},
             {"copy.desktop", OpenerOf("other", program)}}) {
        ASSERT_TRUE(WriteDesktopEntry(file, entry));
        ASSERT_EQ(WriteAutostartEntry(file, entry), 0);
    }
    RemoveDesktopEntriesOf("");
    EXPECT_EQ(FindLinkProgram("varnetalk"), program);

    // As the home folder's name may be a link.
    QFile::link(root_.path(), root_.filePath("home"));
    RemoveDesktopEntriesOf(root_.filePath("home/MorvaneTalk"));
    for (const QString& place : {GetLocalAppDataDir() + "/applications", GetAppDataDir() + "/autostart"}) {
        EXPECT_EQ(QDir(place).entryList(QDir::Files), QStringList({"B.desktop", "user.desktop"}));
    }
    EXPECT_EQ(FindLinkProgram("varnetalk"), neighbour);
    EXPECT_EQ(FindLinkProgram("other"), "");
    EXPECT_EQ(Open("gio", {"open", "varnetalk://x"}, neighbour), "varnetalk://x|");
}

TEST_F(DesktopEntriesTest, StayWhenTheirProgramIsOnlyNamedLikeOneInTheFolder) {
    const QString folder = QFileInfo(MakeProgram("MorvaneTalk/sh")).path();
    const QString entry = GetLocalAppDataDir() + "/applications/other.desktop";
    CreateDirectoryTree(QFileInfo(entry).path());
    Write(entry, "[Desktop Entry]\nExec=sh -c true\n");
    const QString before = QDir::currentPath();
    QDir::setCurrent(folder);
    RemoveDesktopEntriesOf(folder);
    QDir::setCurrent(before);
    EXPECT_TRUE(QFile::exists(entry));
}
