#include "messenger/shell/InstallationHooks.h"

#include <QDir>
#include <QMessageBox>
#include <QPushButton>
#include <QStandardPaths>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "platform/Keyring.h"
#include "platform/RemoteProgram.h"
#include "platform/SingleInstance.h"
#include "platform/update/Installation.h"

namespace {

// Only a "yes" deletes them.
UserData AskAboutUserData() {
    QMessageBox question(QMessageBox::Question, AppSettings::Get().GetDisplayName() + " 제거",
                         "사용자 데이터(대화/쪽지)도 함께 삭제할까요?\n\n"
                         "[예]   모든 데이터 완전 삭제\n"
                         "[아니오] 앱만 제거, 데이터는 보존");
    question.setWindowFlag(Qt::WindowStaysOnTopHint);
    const QPushButton* yes = question.addButton("예", QMessageBox::YesRole);
    QPushButton* no = question.addButton("아니오", QMessageBox::NoRole);
    question.setDefaultButton(no);  // it may come while the user types somewhere else
    question.setEscapeButton(no);
    question.exec();
    return question.clickedButton() == yes ? UserData::Delete : UserData::Keep;
}

// Wherever its pages' data lie, the web engine has a file with a random number in a folder of its own choice.
void RemoveEngineFolder() {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
    DeleteFolderTree(folder + "/QtWebEngine");
    QDir().rmdir(folder);  // if it is empty
}

void RemoveMessenger() {
    // Who starts it meanwhile, by a link say, would go on in the folders that are being deleted.
    SingleInstance instance(GetInstanceDataDir());
    instance.TakeOver(std::chrono::milliseconds(0));
    RemoveTraces(GetDesktopKeyring(), AskAboutUserData());
}

}  // namespace

bool RunInstallationHook(const QStringList& arguments) {
    const QString hook = arguments.value(0);
    if (hook == kBeforeUninstall) RemoveMessenger();
    if (hook == kFirstRun) return AppSettings::Get().IsLaunchAfterInstallDisabled();
    if (hook == kAfterUpdate) CompleteDesktopEntry(GetInstanceName() + ".desktop");
    // Otherwise it is enough that the program starts: that shows that it can. The desktop sees new entries by
    // itself.
    return hook == kBeforeUninstall || hook == kAfterInstall || hook == kAfterUpdate;
}

void RemoveTraces(Keyring& keyring, UserData userData) {
    const QString folder = GetLocalAppDataDir() + "/" + GetInstanceName();
    const bool hasRemoteProgram = FindLinkProgram("qzremote").startsWith(folder + "/");
    RemoveDesktopEntriesOf(folder);
    // Also where the folder is a link to another disk.
    for (const char* webData : {"/WebView2", "/WebView2_Debug", "/thumbs"}) RemoveTree(folder + webData);
    RemoveEngineFolder();
    if (userData == UserData::Delete) DeleteFolderTree(GetAppDataDir() + "/" + GetInstanceName());

    // Without the key, chats that stay couldn't be read.
    QStringList secrets = {GetInstanceName(), MakeTokenCredentialName(), MakeRestartCredentialName()};
    if (userData == UserData::Delete) secrets.append(MakeStoreKeyName());
    if (userData == UserData::Delete && hasRemoteProgram) {
        secrets.append(MakeRemoteSecretName(kRemoteLoginKey));
        DeleteFolderTree(GetRemoteDataDir());
    }
    for (const QString& name : secrets) {
        if (!keyring.Delete(name)) break;  // its user doesn't unlock it, and isn't asked a second time
    }
}

void RepairRemoteAppScheme(const QString& messengerDir) {
    const QString program = FindRemoteProgram(messengerDir);
    if (program.isEmpty() || !FindLinkProgram("qzremote").isEmpty()) return;
    RegisterRemoteProgram(program, GetNeededProgram(GetInstanceName() + ".desktop"));
    DebugLog("[RemoteScheme] qzremote:// 등록 복구 → " + program);
}
