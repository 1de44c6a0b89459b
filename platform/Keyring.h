// Secrets in the desktop's keyring, one item for each name. Where no keyring answers, nothing is kept
// anywhere else. Any thread, but a locked keyring may first ask the user for its password: a call then waits
// for that, for a minute at most.
#pragma once

#include <QString>
#include <cstdint>
#include <string>

struct KeyringItem {
    std::string secret;      // any bytes
    int64_t modifiedMs = 0;  // Unix time, to the second
};

class Keyring {
public:
    enum class Answer {
        Found,
        None,      // the keyring holds no such item, or none is installed
        NoAnswer,  // it stayed locked, or can't be reached: nobody knows whether the item exists
    };

    virtual ~Keyring() = default;

    virtual Answer Read(const QString& name, KeyringItem& item) = 0;
    virtual bool Write(const QString& name, const std::string& secret) = 0;  // replaces the item
    virtual bool Delete(const QString& name) = 0;                            // true also when there was none

    // For the program's end: whoever still waits gets no answer, and nobody does from then on.
    virtual void GiveUp() = 0;
};

// The one of this user's session. Whoever may not ask its user gets no answer, and at once, while it is
// locked. He doesn't wait for those who do.
enum class WhenLocked { AskUser, Refuse };
Keyring& GetDesktopKeyring(WhenLocked whenLocked = WhenLocked::AskUser);
