// Starts programs that go on when this one has ended. Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <QUrl>

// The environment may hold settings of the web engine, as its debugging port, which two programs can't have.
enum class EngineSettings {
    PassOn,  // to this program's next version, say
    Keep,    // from another program that has an engine
};

// They get none of our open files and connections: the web engine's own processes would wait for their end.
// False when the program can't be started.
bool StartDetached(const QString& program, const QStringList& arguments, const QString& folder = {},
                   EngineSettings settings = EngineSettings::PassOn);

// Opens an address in the program that this desktop has for it.
bool OpenAddress(const QUrl& address);
