// A session's login on its way across a restart, for users who don't stay signed in: an item in the keyring,
// marked with a number that only the next process is told. Whoever starts reads it and deletes it. Any
// thread; the keyring may take its time.
#pragma once

#include <QString>
#include <QStringList>
#include <optional>

#include "platform/Keyring.h"

struct ResumeLogin {
    QString userId;
    QString refreshToken;
};

// The argument "--resume=" that tells a start the number; empty without one, and when a link started it.
QString GetResumeArgument(const QStringList& arguments);

// Returns that argument for the next process; empty when the login couldn't be stored.
QString SaveRestartResumeLogin(Keyring& keyring, const ResumeLogin& login);

// The start with these arguments starts the program once more: gives the item another ten minutes.
void TouchRestartResumeLogin(Keyring& keyring, const QStringList& arguments);

// Nothing unless the arguments have the item's number, or no number and no link and the item is new.
std::optional<ResumeLogin> TakeRestartResumeLogin(Keyring& keyring, const QStringList& arguments);
