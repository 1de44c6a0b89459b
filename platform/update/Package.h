// A release as it is passed around: a signed zip "MorvaneTalk-1.2.0-full.nupkg", whose "lib/app/" is the
// whole program. The setup program is one, too. Workers call this.
#pragma once

#include <QByteArray>
#include <QString>

// Empty for every other name: this is also what keeps a received name from leaving its folder.
QString GetPackageVersion(const QString& fileName);
QString MakePackageName(const QString& version);

// Takes one file of the program out of the package, "Update". False when it isn't there, or can't be written.
bool UnpackFile(const QString& package, const QString& name, const QString& target);
QByteArray ReadPackagedFile(const QString& package, const QString& name);

// Throws an UpdateError unless this key has signed the package, and it holds that version.
void CheckPackage(const QString& package, const QByteArray& publicKey, const QString& version);

// Unpacks the program of a package that was checked into a new folder, in place of what is there. The file
// "version" comes last, when all the rest has reached the disk: a folder with it is whole. When this fails it
// throws an UpdateError and leaves no folder.
void UnpackPackage(const QString& package, const QString& version, const QString& folder);
