// While it lives, a window that waits for the answer to a question leaves the keyboard with the question,
// however often somebody clicks into it. UI thread.
#pragma once

#include <QObject>
#include <set>

class BlockedWindows : public QObject {
public:
    BlockedWindows();

    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    std::set<QObject*> windows_;  // that take the keyboard otherwise
};
