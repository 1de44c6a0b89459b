// Which installation this process is. Several can live side by side for one user; the name keeps their files,
// sockets and stored logins apart.
#pragma once

#include <QString>

// The name that the program's place gives it: the folder it lies in, or that folder's parent where the folder
// is only "Release", "Debug", "current" or "next"; "MorvaneTalk" where neither says anything.
QString ComputeInstanceName(const QString& programPath);

// This process's instance name, computed once.
QString GetInstanceName();

// The instance name, then "_" and the suffix when there is one.
QString MakeInstanceObjectName(const QString& suffix);
QString MakeTokenCredentialName();
QString MakeRestartCredentialName();
QString MakeStoreKeyName();

// The instance's data folder, and a file in it. The folder is made when it is missing.
QString GetInstanceDataDir();
QString GetDataFilePath(const QString& name);
