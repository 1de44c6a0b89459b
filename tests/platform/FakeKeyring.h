// A keyring in memory, for tests. It can be made to give no answer.
#pragma once

#include <latch>
#include <map>
#include <mutex>

#include "platform/Clock.h"
#include "platform/Keyring.h"

class FakeKeyring : public Keyring {
public:
    Answer Read(const QString& name, KeyringItem& item) override {
        const std::lock_guard guard(lock_);
        ++reads;
        if (!answers) return Answer::NoAnswer;
        const auto found = items.find(name);
        if (found == items.end()) return Answer::None;
        item = found->second;
        return Answer::Found;
    }

    bool Write(const QString& name, const std::string& secret) override {
        const std::lock_guard guard(lock_);
        if (answers) items[name] = {secret, UnixMs()};
        return answers;
    }

    bool Delete(const QString& name) override {
        const std::lock_guard guard(lock_);
        if (answers) items.erase(name);
        return answers;
    }

    void GiveUp() override {}

    // Also while somebody writes.
    bool Holds(const QString& name) {
        const std::lock_guard guard(lock_);
        return items.contains(name);
    }

    std::map<QString, KeyringItem> items;
    bool answers = true;
    int reads = 0;

private:
    std::mutex lock_;
};

// One that answers when its user has unlocked it.
class LockedKeyring : public FakeKeyring {
public:
    Answer Read(const QString& name, KeyringItem& item) override {
        unlocked.wait();
        return FakeKeyring::Read(name, item);
    }
    void GiveUp() override {
        answers = false;
        unlocked.count_down();
    }
    std::latch unlocked{1};
};
