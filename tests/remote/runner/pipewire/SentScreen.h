// What a desktop sends by PipeWire, with all that this needs.
#pragma once

#include <pipewire/pipewire.h>

#include <QImage>
#include <QProcess>
#include <QTemporaryDir>

#include "tests/platform/OwnBus.h"

// Programs find it for as long as it is there.
class PipeWireServer {
public:
    PipeWireServer();
    ~PipeWireServer() { Stop(); }

    // A descriptor of the caller's.
    int Connect() const;

    void Stop();

private:
    void Start(QProcess& process, const QString& program);

    const QTemporaryDir folder_;
    const OwnBus bus_;
    QProcess server_, manager_;
};

// A monitor. Its last picture comes first, and what finds no room on the way is lost.
class SentScreen {
public:
    explicit SentScreen(QSize size);
    ~SentScreen();

    uint32_t GetStream() const;

    void Fill(const QRect& place, QColor colour);
    void Grow(QSize size);

    void Unplug();

private:
    // ---- Under the loop's lock
    void MakeRoom();
    void Send();

    pw_thread_loop* loop_ = nullptr;
    pw_stream* stream_ = nullptr;
    QImage picture_;
};
