// The servers that the messenger works with, told to the remote-control program: it takes only these for the
// organisation's own. They stand in a small file, the newest last:
// {"servers":["https://host:443"],"version":1}.
#pragma once

#include <QString>

// Makes this the newest of them; the oldest of more than 32 go. False when the file doesn't say so
// afterwards. UI thread.
bool RecordTrustedServer(const QString& origin);

// The same file for every installation of this user, as there is one remote-control program.
QString GetTrustedServersPath();
