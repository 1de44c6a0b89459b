// Compiled into every executable of the sanitized build: what the sanitizers must overlook in libraries that
// aren't ours.

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

bool DoOthersRun() {
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        if (thread.path().filename() == std::to_string(gettid())) continue;
        std::string state;
        std::getline(std::ifstream(thread.path() / "stat"), state);
        if (state.find(") R ") != std::string::npos) return true;  // behind its name
    }
    return false;
}

}  // namespace

extern "C" {

// Qt WebEngine deletes objects through types of another size whenever a page closes. What is written into the
// locals of a function that has returned is found only when asked for.
const char* __asan_default_options() {
    return "new_delete_type_mismatch=0:detect_stack_use_after_return=1";
}

// The search for leaks crashes now and then when it looks into the thread-local memory of threads that are
// just ending. What only such memory holds is a leak then: the last five, of the printer's library and of
// the loader. These are known by their functions, whose names only llvm's symbolizer and libc6-dbg tell.
//
// The first three leak in a program that does nothing but show an empty page; GLib leaks 8 bytes for each
// item that the keyring finds.
const char* __lsan_default_options() {
    return "print_suppressions=0:use_tls=0";
}
const char* __lsan_default_suppressions() {
    return "leak:libQt6WebEngineCore\n"
           "leak:libfontconfig\n"
           "leak:libudev\n"
           "leak:g_malloc0\n"
           "leak:libcups\n"
           "leak:_dlerror_run\n"
           "leak:_dl_map_object_deps\n"
           "leak:add_to_global_resize\n"
           "leak:add_name_to_object\n";
}

// Qt's threads tell of their end before they give their last memory back, which then looks like a leak.
__attribute__((destructor)) static void LetThreadsEnd() {
    for (int i = 0; i < 1000 && DoOthersRun(); ++i) usleep(1000);
}

// A plugin that Qt unloads at the end takes the last pointers to its memory with it. It stays loaded instead.
int dlclose(void*) {
    return 0;
}

// Without a session bus, D-Bus starts one by a fork of this process, in which the address sanitizer now and
// then waits for a thread that isn't there. The tests that need a bus bring their own.
__attribute__((constructor)) static void StartNoSessionBus() {
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 0);
}
}
