// The configuration for those who live below the store that keeps it: texts by key, some of this installation
// and some of the signed-in user. UI thread.
#pragma once

#include <QString>
#include <functional>

// Empty for a key that isn't set, and as long as there is no store.
QString GetConfig(const QString& key);

// Sets a key of this installation.
void SetConfig(const QString& key, const QString& value);

// How the store answers the two. It says so when it is there, and takes it back ({}) before it goes.
struct ConfigAccess {
    std::function<QString(const QString& key)> get;
    std::function<void(const QString& key, const QString& value)> set;
};
void ProvideConfig(ConfigAccess access);
