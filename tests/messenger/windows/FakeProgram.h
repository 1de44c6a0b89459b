// While it exists, the test finds only this program, a shell script, and what the script itself needs.
#pragma once

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

class FakeProgram {
public:
    FakeProgram(const QString& name, const QByteArray& script) {
        QFile file(folder_.filePath(name));
        file.open(QFile::WriteOnly);
        file.write("#!/bin/sh\nPATH=/usr/bin:/bin\ncd " + folder_.path().toUtf8() +
                   "\necho \"$*\" > arguments\nexec >> output\n" + script + "\n");
        file.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        qputenv("PATH", folder_.path().toUtf8());
    }
    ~FakeProgram() { qputenv("PATH", path_); }
    FakeProgram(const FakeProgram&) = delete;
    FakeProgram& operator=(const FakeProgram&) = delete;

    QString GetArguments() const { return Read("arguments").trimmed(); }  // of the last start
    QString GetOutput() const { return Read("output"); }                  // of all starts

private:
    QString Read(const QString& name) const {
        QFile file(folder_.filePath(name));
        return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
    }

    const QTemporaryDir folder_;
    const QByteArray path_ = qgetenv("PATH");
};
