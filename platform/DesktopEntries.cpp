#include "platform/DesktopEntries.h"

#include <glib.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <QStandardPaths>
#include <cerrno>
#include <memory>

#include "platform/Folders.h"

namespace {

constexpr char kEntry[] = "Desktop Entry";
constexpr char kDefaults[] = "Default Applications";
constexpr char kAssociations[] = "Added Associations";

// By this, desktops know whose the open windows are: else a pinned program has a second icon.
constexpr char kWindowClass[] = "StartupWMClass";

QString GetMenuDir() {
    return GetLocalAppDataDir() + "/applications";
}
QString GetAutostartDir() {
    return GetAppDataDir() + "/autostart";
}
// Where the desktop keeps which entry opens what.
QString GetLinkList() {
    return GetAppDataDir() + "/mimeapps.list";
}

QString GetLinkType(const QString& scheme) {
    return "x-scheme-handler/" + scheme;
}

// The format of all these files. What isn't there reads as empty.
class KeyFile {
public:
    KeyFile() = default;
    explicit KeyFile(const QString& path) {
        const auto flags =
            static_cast<GKeyFileFlags>(G_KEY_FILE_KEEP_COMMENTS | G_KEY_FILE_KEEP_TRANSLATIONS);
        isRead_ = g_key_file_load_from_file(file_.get(), QFile::encodeName(path).constData(), flags, nullptr);
    }

    bool IsRead() const { return isRead_; }

    QString Get(const char* group, const QString& key) const {
        const std::unique_ptr<char, decltype(&g_free)> text(
            g_key_file_get_string(file_.get(), group, key.toUtf8().constData(), nullptr), g_free);
        return QString::fromUtf8(text.get());
    }
    QStringList GetList(const char* group, const QString& key) const {
        return Get(group, key).split(';', Qt::SkipEmptyParts);
    }
    QStringList GetKeys(const char* group) const {
        QStringList keys;
        const std::unique_ptr<char*, decltype(&g_strfreev)> found(
            g_key_file_get_keys(file_.get(), group, nullptr, nullptr), g_strfreev);
        for (char** key = found.get(); key && *key; ++key) keys.append(QString::fromUtf8(*key));
        return keys;
    }

    // An empty text isn't written, and removes what was there.
    void Set(const char* group, const QString& key, const QString& text) {
        const QByteArray name = key.toUtf8();
        if (text.isEmpty()) {
            g_key_file_remove_key(file_.get(), group, name.constData(), nullptr);
        } else {
            g_key_file_set_string(file_.get(), group, name.constData(), text.toUtf8().constData());
        }
    }
    void SetList(const char* group, const QString& key, const QStringList& texts) {
        Set(group, key, texts.isEmpty() ? QString() : texts.join(';') + ';');
    }

    // 0, or the system's error code.
    int Save(const QString& path) const {
        gsize length = 0;
        const std::unique_ptr<char, decltype(&g_free)> text(g_key_file_to_data(file_.get(), &length, nullptr),
                                                            g_free);
        CreateDirectoryTree(QFileInfo(path).path());
        return ReplaceFile(path, {text.get(), static_cast<qsizetype>(length)});
    }

private:
    std::unique_ptr<GKeyFile, decltype(&g_key_file_unref)> file_{g_key_file_new(), g_key_file_unref};
    bool isRead_ = false;
};

// Quoted only where it must be: some desktops can't read a quoted program.
QString QuoteArgument(QString argument) {
    static const QRegularExpression reserved("[\\s\"'\\\\><~|&;$*?#()`]|^$");
    static const QRegularExpression escaped("([\"`$\\\\])");
    argument.replace('%', "%%");
    return argument.contains(reserved) ? '"' + argument.replace(escaped, "\\\\1") + '"' : argument;
}

QString MakeCommand(const QString& program, const QStringList& arguments) {
    QStringList words;
    for (const QString& word : QStringList(program) + arguments) words.append(QuoteArgument(word));
    return words.join(' ');
}

int WriteEntry(const QString& path, const DesktopEntry& entry) {
    if (entry.program.contains('%')) return EINVAL;

    KeyFile file;
    const auto set = [&](const char* key, const QString& text) { file.Set(kEntry, key, text); };
    set("Type", "Application");
    set("Name", entry.name);
    set("Icon", entry.icon);
    set("Exec", MakeCommand(entry.program, entry.arguments) + (entry.schemes.isEmpty() ? "" : " %u"));
    set("TryExec", entry.neededProgram);
    set(kWindowClass, QFileInfo(entry.program).fileName());
    set("Categories", "Network;");
    set("NoDisplay", entry.isInMenu ? "" : "true");

    QStringList types;
    for (const QString& scheme : entry.schemes) types.append(GetLinkType(scheme));
    file.SetList(kEntry, "MimeType", types);

    QStringList actions;
    for (const DesktopEntry::Action& action : entry.actions) {
        const QByteArray group = "Desktop Action " + action.id.toUtf8();
        file.Set(group.constData(), "Name", action.name);
        file.Set(group.constData(), "Exec", MakeCommand(action.program, action.arguments));
        actions.append(action.id);
    }
    file.SetList(kEntry, "Actions", actions);
    return file.Save(path);
}

// Empty for an entry that can't be read.
QString GetProgram(const KeyFile& entry) {
    char** words = nullptr;
    if (!g_shell_parse_argv(entry.Get(kEntry, "Exec").toUtf8().constData(), nullptr, &words, nullptr))
        return {};
    const QString program = QString::fromUtf8(words[0]);
    g_strfreev(words);
    return program;
}

bool LacksNeededProgram(const KeyFile& entry) {
    const QString needed = entry.Get(kEntry, "TryExec");
    return !needed.isEmpty() && QStandardPaths::findExecutable(needed).isEmpty();
}

bool IsSwitchedOff(const KeyFile& entry) {
    return entry.Get(kEntry, "Hidden") == "true" ||
           entry.Get(kEntry, "X-GNOME-Autostart-enabled") == "false" || LacksNeededProgram(entry);
}

// A path as it is written, and as it is once links are followed.
QStringList GetSpellings(const QString& path) {
    QStringList spellings = {QDir::cleanPath(path)};
    const QString resolved = QFileInfo(path).canonicalFilePath();
    if (!resolved.isEmpty()) spellings.append(resolved);
    return spellings;
}

bool LiesIn(const QString& program, const QString& folder) {
    if (!QDir::isAbsolutePath(program)) return false;  // one that the desktop looks for in $PATH
    for (const QString& programPath : GetSpellings(program)) {
        for (const QString& folderPath : GetSpellings(folder)) {
            if (programPath.startsWith(folderPath + '/')) return true;
        }
    }
    return false;
}

// Returns the names of the files.
QStringList RemoveEntriesOf(const QString& folder, const QString& place) {
    QStringList removed;
    for (const QString& file : QDir(place).entryList({"*.desktop"}, QDir::Files)) {
        const QString path = place + '/' + file;
        if (LiesIn(GetProgram(KeyFile(path)), folder) && QFile::remove(path)) removed.append(file);
    }
    return removed;
}

QString FindEntryThatOpens(const QString& type) {
    for (const QString& file : QDir(GetMenuDir()).entryList({"*.desktop"}, QDir::Files)) {
        const KeyFile entry(GetMenuDir() + '/' + file);
        if (!IsSwitchedOff(entry) && entry.GetList(kEntry, "MimeType").contains(type)) return file;
    }
    return {};
}

// A link whose entry is gone would go nowhere, whoever else can open it.
void HandOverLinks(const QStringList& removedEntries) {
    KeyFile list(GetLinkList());
    if (removedEntries.isEmpty() || !list.IsRead()) return;
    for (const char* group : {kDefaults, kAssociations}) {
        for (const QString& type : list.GetKeys(group)) {
            QStringList entries = list.GetList(group, type);
            if (entries.removeIf([&](const QString& entry) { return removedEntries.contains(entry); }) == 0)
                continue;
            if (entries.isEmpty()) entries = FindEntryThatOpens(type).split(';', Qt::SkipEmptyParts);
            list.SetList(group, type, entries);
        }
    }
    list.Save(GetLinkList());
}

}  // namespace

bool WriteDesktopEntry(const QString& fileName, const DesktopEntry& entry) {
    if (WriteEntry(GetMenuDir() + '/' + fileName, entry) != 0) return false;
    if (entry.schemes.isEmpty()) return true;

    KeyFile list(GetLinkList());
    if (!list.IsRead() && QFile::exists(GetLinkList())) return false;
    for (const QString& scheme : entry.schemes) list.Set(kDefaults, GetLinkType(scheme), fileName);
    return list.Save(GetLinkList()) == 0;
}

void CompleteDesktopEntry(const QString& fileName) {
    const QString path = GetMenuDir() + '/' + fileName;
    KeyFile entry(path);
    if (!entry.IsRead() || !entry.Get(kEntry, kWindowClass).isEmpty()) return;
    entry.Set(kEntry, kWindowClass, QFileInfo(GetProgram(entry)).fileName());
    entry.Save(path);
}

QString GetNeededProgram(const QString& fileName) {
    const QString needed = KeyFile(GetMenuDir() + '/' + fileName).Get(kEntry, "TryExec");
    return QFileInfo::exists(needed) ? needed : QString();
}

bool HasEntryEnded(const QString& fileName) {
    return LacksNeededProgram(KeyFile(GetMenuDir() + '/' + fileName));
}

QString FindLinkProgram(const QString& scheme) {
    for (const QString& file : KeyFile(GetLinkList()).GetList(kDefaults, GetLinkType(scheme))) {
        const KeyFile entry(QStandardPaths::locate(QStandardPaths::ApplicationsLocation, file));
        if (!entry.IsRead() || IsSwitchedOff(entry)) continue;
        const QString program = QStandardPaths::findExecutable(GetProgram(entry));
        if (!program.isEmpty()) return program;
    }
    return {};
}

bool HasAutostartEntry(const QString& fileName) {
    const KeyFile entry(GetAutostartDir() + '/' + fileName);
    return entry.IsRead() && !IsSwitchedOff(entry);
}

QString FindAutostartProgram(const QString& fileName) {
    return HasAutostartEntry(fileName) ? GetProgram(KeyFile(GetAutostartDir() + '/' + fileName)) : QString();
}

int WriteAutostartEntry(const QString& fileName, const DesktopEntry& entry) {
    return WriteEntry(GetAutostartDir() + '/' + fileName, entry);
}

int RemoveAutostartEntry(const QString& fileName) {
    const QByteArray path = QFile::encodeName(GetAutostartDir() + '/' + fileName);
    return unlink(path.constData()) == 0 || errno == ENOENT ? 0 : errno;
}

void RemoveDesktopEntriesOf(const QString& folder) {
    if (folder.isEmpty()) return;
    RemoveEntriesOf(folder, GetAutostartDir());
    HandOverLinks(RemoveEntriesOf(folder, GetMenuDir()));
}
