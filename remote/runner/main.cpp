#include <unistd.h>

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QThreadPool>
#include <cstdlib>

#include "platform/BlockedWindows.h"
#include "platform/Clipboard.h"
#include "platform/DesktopTheme.h"
#include "platform/DetachedProgram.h"
#include "platform/DialogTexts.h"
#include "platform/ExitSignals.h"
#include "platform/Folders.h"
#include "platform/FreshKeys.h"
#include "platform/IniFile.h"
#include "platform/KeyringWindow.h"
#include "platform/RemoteProgram.h"
#include "platform/Syllables.h"
#include "platform/WebEnvironment.h"
#include "platform/update/Installation.h"
#include "remote/app/core/FileLog.h"
#include "remote/common/Origin.h"
#include "remote/common/Settings.h"
#include "remote/runner/NewerVersion.h"
#include "remote/runner/RunnerWindow.h"
#include "remote/runner/SingleInstanceOwner.h"
#include "remote/runner/desktop/PipeWireModule.h"
#include "remote/runner/viewer/LaunchUrl.h"

namespace {

constexpr std::chrono::milliseconds kExitPatience(800);

// Of the organisation's own server, the only one that links may lead to.
std::string GetServer() {
    const IniFile settings(rc::FindSettingsFile("app.ini"));
    const std::string origin = rc::NormalizeOrigin(settings.GetText("server", "restUrl").toStdString());
    return rc::NormalizeBackendBaseUrl(origin);  // nothing but https
}

void ApplyTheme(bool isDark) {
    const QPalette dark(QColor(0x20, 0x2a, 0x35), QColor(0x17, 0x1f, 0x28));
    QApplication::setPalette(isDark ? dark : QPalette());
}

// What the user copies goes to the PC that he sees, and any page of the web can open a link to its maker's.
bool MustAsk(const std::string& launchUrl, const QStringList& ownLinks) {
    return rc::ParseLaunchUrl(launchUrl).kind == rc::LaunchKind::View &&
           !ownLinks.contains(QString::fromStdString(launchUrl));
}

// False also when the program is to end meanwhile.
bool AskUser() {
    QMessageBox question(QMessageBox::Question, "QZ Remote",
                         "링크가 다른 PC의 화면을 열려고 합니다.\n"
                         "열려 있는 동안 이 PC에서 복사한 글과 파일이 그 PC로 전달됩니다. 열까요?");
    const QPushButton* yes = question.addButton("예", QMessageBox::YesRole);
    question.setDefaultButton(question.addButton("아니오", QMessageBox::NoRole));
    QObject::connect(&question, &QDialog::finished, &question,
                     [&] { QCoreApplication::exit(question.clickedButton() == yes ? 1 : 0); });
    question.open();
    return QApplication::exec() == 1;
}

int Run(rc::SingleInstanceOwner& owner, const std::string& launchUrl, const QStringList& ownLinks) {
    QThreadPool::globalInstance()->start([] { RefreshRemoteProgram(GetProgramPath()); });
    const DesktopThemeWatch theme(ApplyTheme);
    const Syllables syllables;
    const BlockedWindows blockedWindows;
    const FreshKeys keys;            // a viewer could be holding one down
    rc::PipeWireModule::Instance();  // this version's
    rc::OpenLogFile();
    const std::string server = GetServer();
    rc::Log(rc::Logger::App, rc::LogLevel::Info, "qz_remote 기동 (be=" + server + ")");
    HoldKeyringQuestions();
    if (rc::GetFirstWindow() == rc::FirstWindow::InTray) ShowKeyringQuestionsAbove(0);
    CatchExitSignals(QCoreApplication::quit, kExitPatience);
    if (MustAsk(launchUrl, ownLinks) && !AskUser()) return 0;

    rc::RunnerWindow window(owner, server);
    if (!launchUrl.empty()) window.HandleLaunch(launchUrl);
    owner.SetReceiver({.activate = [&] { window.ComeToFront(); },
                       .launch = [&](const std::string& url) { window.HandleLaunch(url); }});

    // When the desktop's screen is gone, Qt ends the process in the middle of everything. Other threads would
    // crash over what the usual way out takes down under them.
    std::atexit([] {
        if (qApp) _exit(EXIT_FAILURE);
    });
    const int result = QApplication::exec();
    EndWithin(kExitPatience);
    // Received files can still be pasted. The application waits for this, while all else ends.
    QThreadPool::globalInstance()->start([] { GetDesktopClipboard().HandOver(); });
    return result;
}

}  // namespace

int main(int argc, char** argv) {
    const QStringList ownLinks = GetOwnLinks();
    const QStringList arguments = TakeArguments(argc, argv);
    if (arguments.contains(kAfterUpdate)) return 0;  // it was to show that it can start here
    const std::string launchUrl = rc::FindLaunchUrl(arguments);
    PrepareWebEnvironment();
    // For the web engine's processes. They code live video on many threads, and with a heap for each they
    // would keep 20 MB more of every session.
    qputenv("MALLOC_ARENA_MAX", "2");
    const QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);  // it may be hidden in the tray
    QApplication::setWindowIcon(QIcon(":/remote/icon.png"));
    TranslateDialogs();

    rc::SingleInstanceOwner owner;
    if (rc::IsOwnDeviceStart(launchUrl)) {
        const SingleInstance::Start start = owner.TryAcquire(launchUrl);
        if (start != SingleInstance::Start::Only) return start == SingleInstance::Start::HandedOver ? 0 : 1;
    }
    return Run(owner, launchUrl, ownLinks);
}
