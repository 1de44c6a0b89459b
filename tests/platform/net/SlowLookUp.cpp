// Names that end in ".slow" take five seconds to be looked up in this program, whoever asks.

#include <dlfcn.h>
#include <netdb.h>

#include <chrono>
#include <string_view>
#include <thread>

extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** found) {
    static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (name && std::string_view(name).ends_with(".slow")) {
        std::this_thread::sleep_for(std::chrono::seconds(5));
        return EAI_NONAME;
    }
    return system(name, service, hints, found);
}
