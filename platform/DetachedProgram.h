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

// The same for a program of ours, which begins with TakeArguments(), or hands its environment on, as the
// updater does. Every user of the PC can see what programs are started with, and links hold secrets: those
// among the arguments go by the environment, which only its own user can read.
bool StartOwnProgram(const QString& program, const QStringList& arguments, const QString& folder = {},
                     EngineSettings settings = EngineSettings::PassOn);

// The links that a program of ours has started this one with. Any other may come from a page of the web. To
// be called before TakeArguments().
QStringList GetOwnLinks();

// What this program was started with, links included, whichever way they came. From then on neither other
// users nor programs that are started from here can see these. The first thing in main(): other threads read
// the environment at any time.
QStringList TakeArguments(int argc, char** argv);

// Whether an argument is a link that a program was started with.
bool IsLink(const QString& argument);

// Opens an address in the program that this desktop has for it.
bool OpenAddress(const QUrl& address);
