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
    void ReadText(std::function<void(const QString& text)> onRead) override { onRead(GetText()); }
    bool WriteFiles(const QStringList& paths) override {
        const std::lock_guard lock(mutex_);
        files_ = paths;
        text_.clear();
        ++changeCount_;
        return true;
    }
    bool WriteText(const QString& text) override {
        WriteFiles({});
        const std::lock_guard lock(mutex_);
        text_ = text;
        return true;
    }
    bool HoldsFiles(const QStringList& paths) const override { return paths == GetFiles(); }
    bool Paste(const QString&, const std::function<void(Shortcut)>&, std::chrono::milliseconds) override {
        return false;
    }
    void GiveBack(Next) override {}
    void HandOver() override {}

    QStringList GetFiles() const {
        const std::lock_guard lock(mutex_);
        return files_;
    }

    QString GetText() const {
        const std::lock_guard lock(mutex_);
        return text_;
    }

private:
    mutable std::mutex mutex_;
    QString text_;
    QStringList files_;
    uint64_t changeCount_ = 0;
};
