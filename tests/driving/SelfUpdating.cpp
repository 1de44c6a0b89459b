// A program that does nothing but keep itself up to date. It stands in the messenger's place where a test is
// about installations, and notes in the home folder what it was started for.
#include <QCoreApplication>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>

#include "platform/Folders.h"
#include "platform/SingleInstance.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Installation.h"

namespace {

QByteArray ReadBesideProgram(const QString& name) {
    QFile file(GetProgramDir() + "/" + name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void Note(const QString& what) {
    QFile notes(GetUserProfileDir() + "/notes");
    if (notes.open(QIODevice::Append)) notes.write(what.toUtf8() + "\n");
}

// Whether the updater goes on from here.
bool Update(const QStringList& arguments) {
    const QJsonDocument settings = QJsonDocument::fromJson(ReadBesideProgram("update.json"));
    const auto manager = MakeUpdateManager(settings["updateUrl"].toString());
    try {
        std::optional<Release> release = manager->GetPendingRestart();
        if (!release) {
            release = manager->CheckForUpdates("999");
            if (!release) return false;
            manager->Download(*release, [](int) {});
        }
        manager->WaitExitThenApply(*release, arguments);
        return true;
    } catch (const UpdateError& error) {
        Note(QString("error ") + error.what());
        return false;
    }
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments().mid(1);
    const QString version = QString::fromUtf8(ReadBesideProgram("version")).trimmed();
    for (const char* hook : {kAfterInstall, kAfterUpdate, kBeforeUninstall}) {
        if (!arguments.contains(hook)) continue;
        Note(version + " " + hook);
        return 0;
    }

    SingleInstance instance(GetAppDataDir() + "/MorvaneTalk");
    if (instance.Claim(arguments.join(' ')) != SingleInstance::Start::Only) return 0;
    const QString successor = FindSuccessor();
    if (!successor.isEmpty()) return QProcess::startDetached(successor, arguments) ? 0 : 1;
    if (Update(arguments)) return 0;
    instance.SetReceiver([](const QString& message) {
        if (message == kMakeWay) QCoreApplication::quit();
    });
    Note((version + " runs " + arguments.join(' ')).trimmed());
    return QCoreApplication::exec();
}
