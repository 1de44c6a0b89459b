// Where the keyring asks its user for the password. KDE's puts the question behind the program's window,
// unless it knows that the question belongs to it.
#pragma once

#include <QWindow>

// Before the keyring is used. Its questions then wait for the program's first window, for half a minute at
// most.
void HoldKeyringQuestions();

// That has come: they lie above it. 0 where none is to come: they don't wait for it.
void ShowKeyringQuestionsAbove(WId window);
