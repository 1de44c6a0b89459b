// What the program can do for a page: names that each new document finds in window.QZ_SHELL_CAPABILITIES, so
// that a front end newer or older than the program uses only what is there. Any thread.
#pragma once

#include <QString>

// The platform that pages are told. Front ends know this one, and what it is for them works here too.
inline constexpr char kPagePlatform[] = "windows";

// The enabled capabilities, separated by single spaces: the program's own, then the extra ones.
QString GetShellCapabilities(const QString& extraNames = {});

// The document-creation script that announces them.
QString BuildShellCapabilitiesScript(const QString& extraNames = {});

bool IsShellCapabilityDisabled(const QString& name);
bool IsPushAllDirectEnabled();

// Whether the word is one of the list's, which are separated by spaces or tabs.
bool HasCapabilityWord(const QString& list, const QString& word);
