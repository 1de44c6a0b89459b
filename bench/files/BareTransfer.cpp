// The least that a program can be which gets a file from a server: what the messenger's transfers are
// measured against. Arguments: the address, the access token, the file of trusted certificates, and where the
// file goes. Prints how many seconds it took.
#include <curl/curl.h>

#include <cstdio>
#include <string>

#include "bench/Figures.h"

int main(int argc, char** argv) {
    if (argc != 5) return 2;
    CURL* curl = curl_easy_init();
    std::FILE* file = std::fopen(argv[4], "wb");
    if (!file) return 1;
    curl_slist* headers =
        curl_slist_append(nullptr, ("Authorization: Bearer " + std::string(argv[2])).c_str());
    curl_easy_setopt(curl, CURLOPT_URL, argv[1]);
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(curl, CURLOPT_CAINFO, argv[3]);
    curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, file);
    CURLcode result = CURLE_OK;
    const double time = MillisecondsOf([&] {
        result = curl_easy_perform(curl);
        std::fclose(file);
    });
    std::printf("%.4f\n", time / 1000);
    curl_slist_free_all(headers);
    curl_easy_cleanup(curl);
    return result;
}
