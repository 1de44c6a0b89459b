#include "messenger/common/CrashHandler.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QFile>
#include <QTemporaryDir>
#include <atomic>
#include <csignal>
#include <functional>
#include <thread>

#include "messenger/common/FixedText.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "platform/Clock.h"
#include "platform/ManualClock.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

volatile int* volatile nowhere = reinterpret_cast<int*>(0x10);
volatile int zero = 0;

void WriteToNowhere() {
    *nowhere = 1;
}

int Overflow(int depth) {
    volatile char locals[2000];
    locals[depth % sizeof locals] = 1;
    return zero ? 0 : Overflow(depth + 1) + locals[0];
}

void CallFreedMemory() {
    reinterpret_cast<void (*)()>(0x7000'0000'1234)();
}

// The way along the stack leads to where nothing is.
void CrashOverADamagedStack() {
    auto* frame = static_cast<uintptr_t*>(__builtin_frame_address(0));
    frame[0] = frame[1] = 0x7000'0000'1234;
    *nowhere = 1;
}

void OnWorker(const std::function<void()>& crash) {
    std::thread(crash).join();
}

class CrashHandler : public testing::Test {
protected:
    CrashHandler() { qputenv("XDG_CONFIG_HOME", home_.path().toUtf8()); }

    // Lets a copy of this process crash, and returns the lines that it leaves.
    std::vector<Json::Value> ReadLinesAfter(const std::function<void()>& crash) {
        const pid_t child = fork();
        if (child == 0) {
            dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);  // where the sanitizers report the crash, too
            InstallCrashHandler();
            crash();
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_NE(status, 0);

        QFile file(GetCrashBufferPath());
        std::vector<Json::Value> lines;
        if (!file.open(QIODevice::ReadOnly)) return lines;
        for (const QByteArray& line : file.readAll().split('\n')) {
            if (!line.isEmpty()) lines.push_back(ParseJsonStrict(line.toStdString()));
        }
        file.remove();
        return lines;
    }

    Json::Value ReadLineAfter(const std::function<void()>& crash) {
        const std::vector<Json::Value> lines = ReadLinesAfter(crash);
        EXPECT_EQ(lines.size(), 1u);
        return lines.empty() ? Json::Value() : lines[0];
    }

    QTemporaryDir home_;
};

}  // namespace

TEST_F(CrashHandler, LeavesOneLineOfEachCrash) {
    struct Case {
        std::function<void()> crash;
        std::string errorType, message;
        std::string stackTrace = "#0 \\S+\\+0x[0-9a-f]+\n#1 \\S+\\+0x[0-9a-f]+\n.*";
    };
    for (const auto& [crash, errorType, message, stackTrace] : std::vector<Case>{
             {WriteToNowhere, "EXCEPTION_ACCESS_VIOLATION",
              "access violation writing 0x10 \\(pc 0x[0-9a-f]+\\)"},
             {[] { OnWorker(WriteToNowhere); }, "EXCEPTION_ACCESS_VIOLATION",
              "access violation writing 0x10 .*"},
             {CallFreedMemory, "EXCEPTION_ACCESS_VIOLATION",
              "access violation executing 0x700000001234 \\(pc 0x700000001234\\)",
              "#0 0x700000001234\n#1 messenger_common_tests\\+0x[0-9a-f]+\n"},
             {CrashOverADamagedStack, "EXCEPTION_ACCESS_VIOLATION", "access violation writing 0x10 .*",
              "#0 messenger_common_tests\\+0x[0-9a-f]+\n"},
             {[] { Overflow(0); }, "EXCEPTION_STACK_OVERFLOW", "code 0xc00000fd at 0x[0-9a-f]+"},
             {[] { zero = 7 / zero; }, "EXCEPTION_INT_DIVIDE_BY_ZERO", "code 0xc0000094 at 0x[0-9a-f]+"},
             {abort, "EXCEPTION_UNKNOWN", "code 0x00000006 at 0x[0-9a-f]+"},
             {[] { OnWorker(abort); }, "EXCEPTION_UNKNOWN", "code 0x00000006 at 0x[0-9a-f]+"},
             {[] { __builtin_trap(); }, "EXCEPTION_ILLEGAL_INSTRUCTION", "code 0xc000001d at 0x[0-9a-f]+"},
             {[] { asm("int3"); }, "EXCEPTION_UNKNOWN", "code 0x00000005 at 0x[0-9a-f]+"},
             {[] { kill(getpid(), SIGSEGV); }, "EXCEPTION_ACCESS_VIOLATION",
              "code 0xc0000005 at 0x[0-9a-f]+"},
         }) {
        SCOPED_TRACE(errorType + " " + message);
        const Json::Value line = ReadLineAfter(crash);
        EXPECT_EQ(JsonGetString(line, "errorType"), errorType);
        EXPECT_THAT(JsonGetString(line, "message"), MatchesRegex(message));
        EXPECT_THAT(JsonGetString(line, "stackTrace"), MatchesRegex(stackTrace));
        EXPECT_THAT(JsonGetString(line, "stackTrace"), Not(HasSubstr("0xffffffffffffffff")));
    }
}

TEST_F(CrashHandler, LeavesOneLineWhenSeveralThreadsCrashAtOnce) {
    ReadLineAfter([] {
        std::atomic<int> ready = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([&] {
                for (++ready; ready < 8;) continue;
                WriteToNowhere();
            });
        }
        for (std::thread& thread : threads) thread.join();
    });
}

TEST_F(CrashHandler, TellsWhenAndForWhom) {
    struct Case {
        const char* timeZone;
        QString user;
        bool isServerTimeKnown;
        std::string time, clock, toldUser;
    };
    for (const Case& expected :
         {Case{"UTC-9", "u1", true, "2026-03-01 09:30:00 +09:00", "server", "u1"},
          Case{"UTC+3:30", "\"하\\나\"\n\x01", false, "2026-02-28 21:00:00 -03:30", "pc", "\"하\\나\"\n\x01"},
          Case{"UTC", "x" + QString("가").repeated(60), false, "2026-03-01 00:30:00 +00:00", "pc",
               "x" + QString("가").repeated(42).toStdString()}}) {
        SCOPED_TRACE(expected.time);
        const Json::Value line = ReadLineAfter([&] {
            qputenv("TZ", expected.timeZone);
            tzset();
            const ManualClock clock(1'772'325'000'000);
            if (expected.isServerTimeKnown) SetServerClock(UnixMs());
            SetCrashUser(expected.user);
            abort();
        });
        const Json::Value context = ParseJsonStrict(JsonGetString(line, "context"));
        EXPECT_EQ(JsonGetString(context, "crashAt"), expected.time);
        EXPECT_EQ(JsonGetString(context, "crashClock"), expected.clock);
        EXPECT_EQ(JsonGetString(context, "crashUser"), expected.toldUser);
    }
}

TEST(FixedText, LeavesRoomToCloseAStringThatDoesNotFit) {
    for (const char* text : {"a", "\"", "\x01"}) {
        FixedText<100> json;
        json.Append("{\"a\":\"");
        for (int i = 0; i < 100; ++i) json.AppendJsonEscaped(text);
        json.Append("\"}\n");
        EXPECT_TRUE(ParseJsonStrict(json.Get()).isObject()) << json.Get();
    }
}
