// Keeps a program to one running instance for each user and data folder: a lock on a file that ends with the
// process, however it ends, and a local socket on which the running instance takes what later starts hand
// over. UI thread.
#pragma once

#include <QLocalServer>
#include <QString>
#include <QStringList>
#include <chrono>
#include <functional>

class SingleInstance {
public:
    enum class Start {
        Only,        // this process is the one instance now, and listens
        HandedOver,  // another instance runs and has taken the message
        Failed,      // another one holds the lock, yet nobody answered in time
        NoFolder,    // the folder can't be written
    };

    // The lock file and the socket lie in this folder, which is made when it is missing.
    explicit SingleInstance(const QString& folder);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;
    SingleInstance& operator=(const SingleInstance&) = delete;

    // Becomes the one instance, or hands the message to the one that runs. While the lock is held and nobody
    // listens (the other one is still starting, or already ending), both are tried in turn.
    Start Claim(const QString& message, std::chrono::milliseconds patience = std::chrono::seconds(10));

    // For a process that doesn't want to be the one instance: hands the message to the one that runs. False
    // when nobody has taken it in time. Any thread.
    bool HandOver(const QString& message, std::chrono::milliseconds patience);

    // For a process that the running instance started to take its place: waits for its end and becomes the
    // one instance. False when the other one still runs; Claim() then makes this an ordinary later start.
    bool TakeOver(std::chrono::milliseconds patience = std::chrono::seconds(10));

    // For who exchanges the program's files: waits until no instance runs. Later starts find nobody
    // listening, and wait in their turn until this object is gone.
    bool KeepOthersOut(std::chrono::milliseconds patience);

    // Who takes the messages of later starts. What arrived before is delivered now, in order.
    void SetReceiver(std::function<void(const QString& message)> receiver);
    QStringList GetWaiting() const { return waiting_; }  // that have arrived, and nobody has taken

    // First step of the way out: later starts find nobody listening and wait for the lock. Who stays after
    // all listens again.
    void StopListening();
    void Listen();

    // For a process that finds itself outdated while another one starts in its place: makes room for that one
    // and hands the message over. False when none came.
    bool GiveWay(const QString& message, std::chrono::milliseconds patience = std::chrono::seconds(5));

private:
    bool TryLock();
    void Receive(QLocalSocket& sender);
    QString GetSocketPath() const;

    int folder_;
    int lockFile_;
    QLocalServer server_;
    std::function<void(const QString&)> receiver_;
    QStringList waiting_;
};
