// The cards for files that every screen uses: the question whether they may come or go, and how far a
// transfer is. UI thread.
#pragma once

#include <QFrame>
#include <functional>

#include "remote/app/core/FileTransferBus.h"

namespace rc {

class FileAskCard : public QFrame {
public:
    FileAskCard(const FileAsk& ask, std::function<void(bool accept)> onAnswer);
};

class FileProgressBar : public QWidget {
public:
    FileProgressBar(const FileProgress& progress, std::function<void()> onCancel);
};

}  // namespace rc
