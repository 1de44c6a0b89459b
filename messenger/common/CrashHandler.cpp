#include "messenger/common/CrashHandler.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <atomic>
#include <chrono>
#include <csignal>

#include "messenger/common/FixedText.h"
#include "messenger/common/Instance.h"
#include "messenger/common/ServerClock.h"
#include "messenger/common/Version.h"
#include "platform/Folders.h"

// Everything below may run in the middle of an allocation or with any lock held: the handler formats into
// memory that exists already, and asks the loader only by _dl_find_object, which takes no lock.
namespace {

constexpr int kCrashSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP};
constexpr int kMaxFrames = 64;
constexpr size_t kHandlerStackSize = 64 * 1024;

// Prepared while the process is well, never destroyed.
struct Facts {
    QByteArray bufferPath;
    QByteArray program;
    QByteArray version;
    struct sigaction earlierActions[NSIG];
};
Facts& facts = *new Facts;
char crashUser[128];  // always ends with a NUL
std::atomic<int> utcOffsetSeconds = 0;

FixedText<20480> crashLine;

struct Crash {
    int signal;
    const siginfo_t& info;
    const greg_t* registers;

    uintptr_t GetPlace() const { return registers[REG_RIP]; }
    uintptr_t GetStackPointer() const { return registers[REG_RSP]; }
    uintptr_t GetAddress() const { return reinterpret_cast<uintptr_t>(info.si_addr); }

    // Not sent by a program, as abort() does.
    bool IsFault() const { return info.si_code > 0; }
};

// Reports from all platforms are read together, so they have the codes and names of the first one.
struct CrashKind {
    uint32_t code;
    std::string_view name;
};
constexpr CrashKind kAccessViolation = {0xC0000005, "EXCEPTION_ACCESS_VIOLATION"};

bool IsStackOverflow(const Crash& crash) {
    constexpr int64_t kLargestFrame = 64 * 1024;
    const int64_t distance = crash.GetAddress() - crash.GetStackPointer();
    return crash.IsFault() && std::abs(distance) < kLargestFrame;
}

CrashKind GetKind(const Crash& crash) {
    switch (crash.signal) {
        case SIGSEGV:
            return IsStackOverflow(crash) ? CrashKind{0xC00000FD, "EXCEPTION_STACK_OVERFLOW"}
                                          : kAccessViolation;
        case SIGBUS:
            return {0xC0000006, "EXCEPTION_IN_PAGE_ERROR"};
        case SIGILL:
            return {0xC000001D, "EXCEPTION_ILLEGAL_INSTRUCTION"};
        case SIGFPE:
            return crash.info.si_code == FPE_FLTDIV ? CrashKind{0xC000008E, "EXCEPTION_FLT_DIVIDE_BY_ZERO"}
                                                    : CrashKind{0xC0000094, "EXCEPTION_INT_DIVIDE_BY_ZERO"};
    }
    return {static_cast<uint32_t>(crash.signal), "EXCEPTION_UNKNOWN"};
}

std::string_view GetAccess(const Crash& crash) {
    constexpr greg_t kWrite = 1 << 1, kExecute = 1 << 4;  // of the processor's page-fault code
    const greg_t code = crash.registers[REG_ERR];
    return code & kExecute ? "executing" : code & kWrite ? "writing" : "reading";
}

void AppendMessage(const Crash& crash, const CrashKind& kind) {
    if (kind.code == kAccessViolation.code && crash.IsFault()) {
        crashLine.Append("access violation ");
        crashLine.Append(GetAccess(crash));
        crashLine.Append(" ");
        crashLine.AppendHex(crash.GetAddress());
        crashLine.Append(" (pc ");
        crashLine.AppendHex(crash.GetPlace());
        crashLine.Append(")");
    } else {
        crashLine.Append("code ");
        crashLine.AppendHex(kind.code, 8);
        crashLine.Append(" at ");
        crashLine.AppendHex(crash.GetPlace());
    }
}

// "2026-03-01 09:30:00 +09:00"
template <size_t kSize>
void AppendLocalTime(FixedText<kSize>& text, int64_t unixMs) {
    using namespace std::chrono;
    const int offset = utcOffsetSeconds;
    const sys_seconds local = floor<seconds>(sys_time<milliseconds>(milliseconds(unixMs))) + seconds(offset);
    const year_month_day date(floor<days>(local));
    const hh_mm_ss time(local - floor<days>(local));
    const hh_mm_ss fromUtc(seconds(std::abs(offset)));
    const auto append = [&](std::string_view before, auto number, size_t digits = 2) {
        text.Append(before);
        text.AppendNumber(number, digits);
    };
    append("", static_cast<int>(date.year()), 4);
    append("-", static_cast<unsigned>(date.month()));
    append("-", static_cast<unsigned>(date.day()));
    append(" ", time.hours().count());
    append(":", time.minutes().count());
    append(":", time.seconds().count());
    append(offset < 0 ? " -" : " +", fromUtc.hours().count());
    append(":", fromUtc.minutes().count());
}

void AppendContext() {
    static FixedText<1024> context;
    context.Append(R"({"os":"Linux","arch":"x64","crashAt":")");
    AppendLocalTime(context, ServerNowMs());
    context.Append(R"(","crashClock":")");
    context.Append(IsServerClockValid() ? "server" : "pc");
    context.Append(R"(","crashUser":")");
    context.AppendJsonEscaped(crashUser);
    context.Append(R"(","exeBase":")");
    context.AppendHex(_r_debug.r_map->l_addr);
    context.Append(R"("})");
    crashLine.AppendJsonEscaped(context.Get());
}

const link_map* FindModule(uintptr_t address) {
    dl_find_object found;
    const bool isThere = _dl_find_object(reinterpret_cast<void*>(address), &found) == 0;
    return isThere ? found.dlfo_link_map : nullptr;
}

void AppendFrame(int number, uintptr_t address) {
    FixedText<512> frame;
    frame.Append("#");
    frame.AppendNumber(number);
    frame.Append(" ");
    if (const link_map* module = FindModule(address)) {
        const std::string_view path = module->l_name;
        frame.Append(path.empty() ? facts.program.constData() : path.substr(path.rfind('/') + 1));
        frame.Append("+");
        address -= module->l_addr;
    }
    frame.AppendHex(address);
    frame.Append("\n");
    crashLine.AppendJsonEscaped(frame.Get());
}

struct StackWalk {
    uintptr_t begin;
    int frames = 0;
};

_Unwind_Reason_Code OnFrame(_Unwind_Context* context, void* data) {
    StackWalk& walk = *static_cast<StackWalk*>(data);
    int isInterrupted = 0;
    const uintptr_t address = _Unwind_GetIPInfo(context, &isInterrupted);
    if (address == 0) return _URC_END_OF_STACK;
    if (walk.frames == 0 && address != walk.begin) return _URC_NO_REASON;  // the handler's own
    // A caller goes on behind its call, which may be the next function already.
    AppendFrame(walk.frames, isInterrupted ? address : address - 1);
    return ++walk.frames < kMaxFrames ? _URC_NO_REASON : _URC_END_OF_STACK;
}

void AppendStackTrace(const Crash& crash) {
    if (FindModule(crash.GetPlace())) {
        StackWalk walk{crash.GetPlace()};
        _Unwind_Backtrace(OnFrame, &walk);
    } else {
        // A call has led to where no code is: only the place that it would return to tells where it came
        // from.
        AppendFrame(0, crash.GetPlace());
        AppendFrame(1, *reinterpret_cast<const uintptr_t*>(crash.GetStackPointer()) - 1);
    }
}

void DescribeCrash(const Crash& crash) {
    const CrashKind kind = GetKind(crash);
    // A full disk may have cut the last line short: this one begins anew.
    crashLine.Append("\n{\"errorType\":\"");
    crashLine.Append(kind.name);
    crashLine.Append(R"(","message":")");
    AppendMessage(crash, kind);
    crashLine.Append(R"(","appVersion":")");
    crashLine.AppendJsonEscaped(facts.version.constData());
    crashLine.Append(R"(","context":")");
    AppendContext();
    crashLine.Append(R"(","stackTrace":")");
    AppendStackTrace(crash);
}

void WriteCrashLine() {
    crashLine.Append("\"}\n");
    const int file = open(facts.bufferPath.constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (file == -1) return;
    [[maybe_unused]] const ssize_t written = write(file, crashLine.Get().data(), crashLine.Get().size());
    close(file);
}

void OnCrash(int signal, siginfo_t* info, void* context) {
    static std::atomic<pid_t> crashedThread = 0;
    pid_t earlierThread = 0;
    const bool isFirst = crashedThread.compare_exchange_strong(earlierThread, gettid());
    while (!isFirst && earlierThread != gettid()) pause();  // the other one is about to end the process

    const Crash crash{signal, *info, static_cast<ucontext_t*>(context)->uc_mcontext.gregs};
    // Otherwise the stack is damaged, and the way along it has crashed: what was found until then must do.
    if (isFirst) DescribeCrash(crash);
    WriteCrashLine();

    for (const int each : kCrashSignals) sigaction(each, &facts.earlierActions[each], nullptr);
    // A fault comes again by itself, with all that a sanitizer or a debugger wants to know of it.
    if (!crash.IsFault() || signal == SIGTRAP) raise(signal);
}

void PrepareStackWalk() {
    // Its first use may allocate.
    _Unwind_Backtrace([](_Unwind_Context*, void*) { return _URC_END_OF_STACK; }, nullptr);

    static char handlerStack[kHandlerStackSize];  // for when the thread's own has overflowed
    const stack_t stack = {.ss_sp = handlerStack, .ss_flags = 0, .ss_size = sizeof handlerStack};
    sigaltstack(&stack, nullptr);
}

}  // namespace

void InstallCrashHandler() {
    CreateDirectoryTree(GetDataFilePath("diag"));
    facts.bufferPath = QFile::encodeName(GetCrashBufferPath());
    facts.program = QFile::encodeName(QFileInfo(GetProgramPath()).fileName());
    facts.version = GetProgramVersion().toUtf8();
    SetCrashUser({});
    PrepareStackWalk();

    struct sigaction action = {};
    action.sa_sigaction = OnCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const int signal : kCrashSignals) sigaction(signal, &action, &facts.earlierActions[signal]);
}

void SetCrashUser(const QString& userId) {
    const QByteArray utf8 = userId.toUtf8();
    qsizetype length = std::min<qsizetype>(utf8.size(), sizeof crashUser - 1);
    while (length < utf8.size() && (utf8[length] & 0xC0) == 0x80) --length;  // no part of a character
    std::memset(crashUser, 0, sizeof crashUser);
    std::memcpy(crashUser, utf8.constData(), length);

    // Summer time may have begun since the last time. The handler can't ask.
    utcOffsetSeconds = QDateTime::currentDateTime().offsetFromUtc();
}

QString GetCrashBufferPath() {
    return GetDataFilePath("diag/crash-buffer.jsonl");
}
