// A clipboard in memory, which answers at once.
#pragma once

#include <mutex>

#include "platform/Clipboard.h"

class FakeClipboard : public Clipboard {
public:
    uint64_t GetChangeCount() const override {
        const std::lock_guard lock(mutex_);
        return changeCount_;
    }
    void ReadFiles(std::function<void(const QStringList& paths)> onRead) override { onRead(GetFiles()); }
    void ReadText(std::function<void(const QString& text)> onRead) override { onRead({}); }
    bool WriteFiles(const QStringList& paths) override {
        const std::lock_guard lock(mutex_);
        files_ = paths;
        ++changeCount_;
        return true;
    }
    bool WriteText(const QString&) override { return WriteFiles({}); }
    bool HoldsFiles(const QStringList& paths) const override { return paths == GetFiles(); }
    void HandOver() override {}

    QStringList GetFiles() const {
        const std::lock_guard lock(mutex_);
        return files_;
    }

private:
    mutable std::mutex mutex_;
    QStringList files_;
    uint64_t changeCount_ = 0;
};
