// A screen that is sent by PipeWire, as a desktop does it: with the last picture first, and without what
// finds no room on the way.
#pragma once

#include <pipewire/pipewire.h>

#include <QImage>
#include <QProcess>
#include <QTemporaryDir>

#include "tests/platform/OwnBus.h"

class SentScreen {
public:
    explicit SentScreen(QSize size);
    ~SentScreen();

    // What whoever wants to see it needs: a connection of his own, and the stream's number.
    int Connect() const;
    uint32_t GetStream() const;

    void Fill(const QRect& place, QColor colour);
    void Grow(QSize size);

    // With all that it needs.
    void Stop();

private:
    void Start(QProcess& process, const QString& program);

    // ---- Under the loop's lock
    void MakeRoom();
    void Send();

    const QTemporaryDir folder_;
    const OwnBus bus_;
    QProcess server_, manager_;
    pw_thread_loop* loop_ = nullptr;
    pw_stream* stream_ = nullptr;
    QImage picture_;
};
