// Keeps this PC from locking its screen and from going to sleep by itself, for as long as it lives. What this
// desktop doesn't offer for it is left out. UI thread.
#pragma once

#include <QString>
#include <memory>

class KeepAwake {
public:
    // The reason is for the user, whose desktop may show it.
    explicit KeepAwake(const QString& reason);
    ~KeepAwake();
    KeepAwake(const KeepAwake&) = delete;
    KeepAwake& operator=(const KeepAwake&) = delete;

private:
    class Holds;
    std::unique_ptr<Holds> holds_;
};
