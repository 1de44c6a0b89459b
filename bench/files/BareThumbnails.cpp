// The least that a program can be which fetches many small pictures, four at a time over kept connections.
// Arguments: the access token, the file of trusted certificates, and the addresses. The first four only make
// the connections. Prints how many milliseconds the others took.
#include <curl/curl.h>

#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "bench/Figures.h"

namespace {

constexpr int kAtOnce = 4;

size_t Drop(char*, size_t size, size_t count, void*) {
    return size * count;
}

void FetchAll(CURLM* pool, std::span<char*> addresses, curl_slist* headers, const char* authority) {
    std::vector<CURL*> transfers;
    for (const char* address : addresses) {
        CURL* transfer = transfers.emplace_back(curl_easy_init());
        curl_easy_setopt(transfer, CURLOPT_URL, address);
        curl_easy_setopt(transfer, CURLOPT_HTTPHEADER, headers);
        curl_easy_setopt(transfer, CURLOPT_CAINFO, authority);
        curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, Drop);
        curl_multi_add_handle(pool, transfer);
    }
    for (int running = 1; running > 0;) {
        curl_multi_perform(pool, &running);
        if (running > 0) curl_multi_poll(pool, nullptr, 0, 1000, nullptr);
    }
    for (CURL* transfer : transfers) {
        curl_multi_remove_handle(pool, transfer);
        curl_easy_cleanup(transfer);
    }
}

}  // namespace

int main(int argc, char** argv) {
    const std::span<char*> arguments(argv, argc);
    if (argc < 3 + kAtOnce) return 2;
    CURLM* pool = curl_multi_init();
    curl_multi_setopt(pool, CURLMOPT_MAX_TOTAL_CONNECTIONS, long{kAtOnce});
    curl_slist* headers =
        curl_slist_append(nullptr, ("Authorization: Bearer " + std::string(argv[1])).c_str());
    FetchAll(pool, arguments.subspan(3, kAtOnce), headers, argv[2]);
    const double time =
        MillisecondsOf([&] { FetchAll(pool, arguments.subspan(3 + kAtOnce), headers, argv[2]); });
    std::printf("%.2f\n", time);
    curl_multi_cleanup(pool);
    curl_slist_free_all(headers);
}
