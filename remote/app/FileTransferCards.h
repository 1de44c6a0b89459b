// What every screen shows of files: the question whether they may come or go, and how far a transfer is. Each
// follows the bus, which outlives it. UI thread.
#pragma once

#include <QFrame>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <functional>

#include "platform/Timer.h"
#include "remote/app/Icons.h"
#include "remote/app/core/FileTransferBus.h"

namespace rc {

class FileAskCard : public QFrame {
public:
    FileAskCard(const FileAsk& ask, std::function<void(bool accept)> onAnswer);
};

// Shows its content, or in its place the question that waits for an answer.
class FileAware : public QWidget {
public:
    FileAware(FileTransferBus& bus, QWidget* content);

private:
    void Refresh();

    FileTransferBus& bus_;
    QWidget* content_;
    QWidget* question_ = nullptr;
    int64_t askId_ = 0;
};

// Hidden while there is nothing to tell. Why another set can't be sent meanwhile stands there for a moment.
class FileProgressBar : public QWidget {
public:
    explicit FileProgressBar(FileTransferBus& bus);

private:
    void Refresh();

    FileTransferBus& bus_;
    IconView* icon_;
    QLabel* label_;
    QProgressBar* bar_;
    QPushButton* cancel_;
    Timer notice_;  // runs while that stands there
};

}  // namespace rc
