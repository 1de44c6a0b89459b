#include "platform/SingleInstance.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QDataStream>
#include <QDeadlineTimer>
#include <QFile>
#include <QLocalSocket>
#include <QThread>

#include "platform/Folders.h"

namespace {

constexpr char kTaken = '+';
constexpr int kPauseMs = 20;

// Whether the instance that listens there has confirmed the message.
bool TryHandOver(const QString& socketPath, const QString& message, const QDeadlineTimer& deadline) {
    QLocalSocket socket;
    socket.connectToServer(socketPath);
    if (!socket.waitForConnected(deadline.remainingTime())) return false;
    QDataStream stream(&socket);
    stream << message;
    char answer = 0;
    return socket.waitForReadyRead(deadline.remainingTime()) && socket.getChar(&answer) && answer == kTaken;
}

}  // namespace

SingleInstance::SingleInstance(const QString& folder) {
    CreateDirectoryTree(folder);
    folder_ = open(QFile::encodeName(folder).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    lockFile_ = openat(folder_, "instance.lock", O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    server_.setSocketOptions(QLocalServer::UserAccessOption);
    QObject::connect(&server_, &QLocalServer::newConnection, &server_, [this] {
        while (QLocalSocket* sender = server_.nextPendingConnection()) {
            QObject::connect(sender, &QLocalSocket::readyRead, sender, [this, sender] { Receive(*sender); });
            QObject::connect(sender, &QLocalSocket::disconnected, sender, &QObject::deleteLater);
        }
    });
}

SingleInstance::~SingleInstance() {
    StopListening();
    if (lockFile_ >= 0) close(lockFile_);
    if (folder_ >= 0) close(folder_);
}

SingleInstance::Start SingleInstance::Claim(const QString& message, std::chrono::milliseconds patience) {
    if (lockFile_ < 0) return Start::NoFolder;
    const QDeadlineTimer deadline(patience);
    while (true) {
        if (TryLock()) {
            Listen();
            return Start::Only;
        }
        if (TryHandOver(GetSocketPath(), message, deadline)) return Start::HandedOver;
        if (deadline.hasExpired()) return Start::Failed;
        QThread::msleep(kPauseMs);
    }
}

bool SingleInstance::HandOver(const QString& message, std::chrono::milliseconds patience) {
    const QDeadlineTimer deadline(patience);
    while (!TryHandOver(GetSocketPath(), message, deadline)) {
        if (deadline.hasExpired()) return false;
        QThread::msleep(kPauseMs);
    }
    return true;
}

bool SingleInstance::TakeOver(std::chrono::milliseconds patience) {
    if (!KeepOthersOut(patience)) return false;
    Listen();
    return true;
}

bool SingleInstance::KeepOthersOut(std::chrono::milliseconds patience) {
    const QDeadlineTimer deadline(patience);
    while (!TryLock()) {
        if (deadline.hasExpired()) return false;
        QThread::msleep(kPauseMs);
    }
    return true;
}

bool SingleInstance::TryLock() {
    return flock(lockFile_, LOCK_EX | LOCK_NB) == 0;
}

bool SingleInstance::GiveWay(const QString& message, std::chrono::milliseconds patience) {
    StopListening();
    flock(lockFile_, LOCK_UN);
    return HandOver(message, patience);
}

void SingleInstance::Listen() {
    if (server_.isListening()) return;
    QLocalServer::removeServer(GetSocketPath());  // left by a crash
    if (!server_.listen(GetSocketPath())) {
        qWarning("Later starts can't reach this one: %s", qPrintable(server_.errorString()));
    }
}

void SingleInstance::Receive(QLocalSocket& sender) {
    QDataStream stream(&sender);
    stream.startTransaction();
    QString message;
    stream >> message;
    if (!stream.commitTransaction()) return;  // the rest is still to come

    sender.putChar(kTaken);
    sender.flush();  // the message may be this program's end
    sender.disconnectFromServer();
    if (receiver_) {
        receiver_(message);
    } else {
        waiting_.append(message);
    }
}

void SingleInstance::SetReceiver(std::function<void(const QString&)> receiver) {
    receiver_ = std::move(receiver);
    for (const QString& message : std::exchange(waiting_, {})) receiver_(message);
}

void SingleInstance::StopListening() {
    server_.close();
    for (QLocalSocket* sender : server_.findChildren<QLocalSocket*>()) sender->abort();
}

// Through the open folder, because a socket's path may have no more than 107 bytes.
QString SingleInstance::GetSocketPath() const {
    return QString("/proc/self/fd/%1/instance.socket").arg(folder_);
}
