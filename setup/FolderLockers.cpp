#include "setup/FolderLockers.h"

#include <signal.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QThread>
#include <algorithm>

#include "platform/Folders.h"

namespace {

constexpr int kPauseMs = 50;
constexpr size_t kMaxNamedPrograms = 8;

QString GetProcessDir(int pid) {
    return QString("/proc/%1/").arg(pid);
}

QByteArray ReadProcessFile(int pid, const char* name) {
    return ReadFile(GetProcessDir(pid) + name);
}

QString GetProgramOf(int pid) {
    QString program = QFileInfo(GetProcessDir(pid) + "exe").symLinkTarget();
    if (program.endsWith(" (deleted)")) program.chop(10);
    return program;
}

// A script's own file, though the process is that of its shell.
QString GetScriptOf(int pid) {
    const QString script = QFile::decodeName(ReadProcessFile(pid, "cmdline").split(0).value(1));
    return QFileInfo(script).isExecutable() ? script : QString();
}

// `start` ends with "/".
bool HasOpenFileIn(int pid, const QString& start) {
    const QDir openFiles(GetProcessDir(pid) + "fd");
    for (const QFileInfo& file : openFiles.entryInfoList(QDir::Files | QDir::System | QDir::Dirs)) {
        if (file.symLinkTarget().startsWith(start)) return true;
    }
    return ReadProcessFile(pid, "maps").contains(' ' + QFile::encodeName(start));
}

std::vector<int> ListOwnProcesses() {
    std::vector<int> processes;
    for (const QFileInfo& folder : QDir("/proc").entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const int pid = folder.fileName().toInt();
        if (pid > 0 && pid != getpid() && folder.ownerId() == getuid()) processes.push_back(pid);
    }
    return processes;
}

int GetParent(int pid) {
    const QByteArray status = ReadProcessFile(pid, "stat");  // "12 (a name) S 11 …"
    return status.mid(status.lastIndexOf(')') + 2).split(' ').value(1).toInt();
}

bool IsSameApplication(int listed, int ancestor) {
    const QFileInfo program(GetProgramOf(listed));
    const QFileInfo parentProgram(GetProgramOf(ancestor));
    return program.fileName() == "QtWebEngineProcess" ||
           (program.path() + "/").startsWith(parentProgram.path() + "/");
}

bool EndsWithAnother(const FolderLocker& locker, const std::vector<FolderLocker>& lockers) {
    for (int parent = GetParent(locker.pid); parent > 1; parent = GetParent(parent)) {
        const bool isListed =
            std::ranges::any_of(lockers, [&](const FolderLocker& other) { return other.pid == parent; });
        if (isListed && IsSameApplication(locker.pid, parent)) return true;
    }
    return false;
}

}  // namespace

std::vector<FolderLocker> ListFolderLockers(const QString& folder) {
    const QString resolved = QFileInfo(folder).canonicalFilePath();
    if (resolved.isEmpty()) return {};
    const QString start = resolved + "/";
    std::vector<FolderLocker> lockers;
    for (const int pid : ListOwnProcesses()) {
        const QString program = GetProgramOf(pid);
        const QString workingDir = QFileInfo(GetProcessDir(pid) + "cwd").symLinkTarget() + "/";
        if (program.startsWith(start)) {
            lockers.push_back({QFileInfo(program).fileName(), pid, program});
        } else if (const QString script = GetScriptOf(pid); script.startsWith(start)) {
            lockers.push_back({QFileInfo(script).fileName(), pid, script});
        } else if (workingDir.startsWith(start) || HasOpenFileIn(pid, start)) {
            lockers.push_back({QFileInfo(program).fileName(), pid, {}});
        }
    }
    return lockers;
}

std::vector<FolderLocker> EndProgramsIn(const QString& folder, std::chrono::milliseconds patience) {
    std::vector<FolderLocker> lockers = ListFolderLockers(folder);
    for (const FolderLocker& locker : lockers) {
        if (!locker.program.isEmpty()) kill(locker.pid, SIGTERM);
    }
    // Others may have the files from a program that ends: its web processes.
    const QDeadlineTimer deadline(patience);
    while (!lockers.empty() && !deadline.hasExpired()) {
        QThread::msleep(kPauseMs);
        lockers = ListFolderLockers(folder);
    }
    return lockers;
}

std::vector<FolderLocker> DropChildLockers(const std::vector<FolderLocker>& lockers) {
    std::vector<FolderLocker> kept;
    std::ranges::copy_if(lockers, std::back_inserter(kept),
                         [&](const FolderLocker& locker) { return !EndsWithAnother(locker, lockers); });
    return kept;
}

QString BuildLockedFolderMessage(const std::vector<FolderLocker>& lockers, int errorCode) {
    const QString end = QString("\n\n오류 코드: %1").arg(errorCode);
    if (lockers.empty()) {
        return "메신저 설치 폴더가 사용 중이라 재설치를 진행할 수 없습니다.\n\n"
               "사용 중인 프로그램을 찾지 못했습니다. 메신저로 열었던 첨부파일 프로그램과\n"
               "탐색기 창을 모두 닫은 뒤 [다시 시도]를 누르세요.\n"
               "그래도 안 되면 PC를 재부팅한 뒤 설치해 주세요." +
               end;
    }

    std::vector<std::pair<QString, int>> programs;  // with how many of them there are
    for (const FolderLocker& locker : lockers) {
        const auto known = std::ranges::find(programs, locker.label, &std::pair<QString, int>::first);
        if (known == programs.end()) {
            programs.emplace_back(locker.label, 1);
        } else {
            ++known->second;
        }
    }
    QString text = "다음 프로그램이 메신저 설치 폴더를 사용 중이라\n재설치를 진행할 수 없습니다.\n\n";
    for (size_t i = 0; i < std::min(programs.size(), kMaxNamedPrograms); ++i) {
        const auto& [label, count] = programs[i];
        text += "  • " + label + (count > 1 ? QString(" ×%1").arg(count) : QString()) + "\n";
    }
    if (programs.size() > kMaxNamedPrograms) {
        text += QString("  … 외 %1개\n").arg(programs.size() - kMaxNamedPrograms);
    }
    return text + "\n위 프로그램(창)을 닫은 뒤 [다시 시도]를 누르세요." + end;
}
