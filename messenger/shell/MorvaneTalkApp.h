// The application object: it starts everything in one fixed order and releases it in the reverse one. Made by
// main(). UI thread.
#pragma once

#include <QApplication>
#include <memory>

#include "platform/SingleInstance.h"

class CMainFrame;
class CNotificationFrame;
class CPopupWindowPool;
class CredentialStore;
class ServerSession;
class WebEngine;

class CMorvaneTalkApp : public QApplication {
public:
    CMorvaneTalkApp(int& argc, char** argv);
    ~CMorvaneTalkApp() override;

    // False when this start has nothing more to do: the messenger runs already and has been told. Or when it
    // can't go on, and the user has been told.
    bool InitInstance(const QStringList& arguments);

    // After the event loop, or after a start that ended early. Returns the process's exit code.
    int ExitInstance();

protected:
    // The desktop asks the program to end.
    bool event(QEvent* event) override;

private:
    bool BecomeOnlyInstance(const QStringList& arguments, const QString& launchUrl);
    bool GivesWayToUpdater(const QStringList& arguments, const QString& message);
    QStringList TakeRestartArguments(QStringList arguments);
    void StartWebEngine();
    void CreateMainFrame();

    int exitCode_ = 0;

    std::unique_ptr<SingleInstance> instance_;
    std::unique_ptr<CredentialStore> credentials_;
    std::unique_ptr<WebEngine> webEngine_;
    std::unique_ptr<ServerSession> session_;
    std::unique_ptr<CPopupWindowPool> popups_;
    std::unique_ptr<CNotificationFrame> toast_;
    std::unique_ptr<CMainFrame> mainFrame_;
};
