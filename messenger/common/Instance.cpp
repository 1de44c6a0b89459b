#include "messenger/common/Instance.h"

#include "platform/Folders.h"

namespace {

constexpr char kDefaultName[] = "MorvaneTalk";

bool IsOneOf(const QString& name, std::initializer_list<const char*> names) {
    for (const char* candidate : names) {
        if (name.compare(QLatin1String(candidate), Qt::CaseInsensitive) == 0) return true;
    }
    return false;
}

// The path's last name and what is before it, "" for both where there is no "/".
std::pair<QString, QString> SplitLast(const QString& path) {
    const qsizetype slash = path.lastIndexOf('/');
    if (slash < 0) return {};
    return {path.left(slash), path.mid(slash + 1)};
}

}  // namespace

QString ComputeInstanceName(const QString& programPath) {
    const auto [folder, program] = SplitLast(programPath);
    const auto [parent, folderName] = SplitLast(folder);
    if (folderName.isEmpty()) return kDefaultName;
    if (!IsOneOf(folderName, {"Release", "Debug", "current", "next"})) return folderName;

    const QString parentName = SplitLast(parent).second;
    return parentName.isEmpty() || IsOneOf(parentName, {"bin"}) ? kDefaultName : parentName;
}

QString GetInstanceName() {
    // Never destroyed: other threads may log until the very end.
    static const QString& name = *new QString(ComputeInstanceName(GetProgramPath()));
    return name;
}

QString MakeInstanceObjectName(const QString& suffix) {
    return suffix.isEmpty() ? GetInstanceName() : GetInstanceName() + "_" + suffix;
}

QString MakeTokenCredentialName() {
    return MakeInstanceObjectName("Token");
}
QString MakeRestartCredentialName() {
    return MakeInstanceObjectName("Restart");
}
QString MakeStoreKeyName() {
    return MakeInstanceObjectName("StoreKey");
}

QString GetInstanceDataDir() {
    const QString folder = GetAppDataDir() + "/" + GetInstanceName();
    CreateDirectoryTree(folder);
    return folder;
}

QString GetDataFilePath(const QString& name) {
    return GetInstanceDataDir() + "/" + name;
}
