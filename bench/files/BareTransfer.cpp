// The least that a program can be which gets a file from a server, or sends one as a form: what the
// messenger's transfers are measured against. Arguments: "get" or "send", the address, the access token, the
// file of trusted certificates, and the file. Prints how many seconds it took, and what its memory grew by,
// in MB.
#include <curl/curl.h>

#include <cstdio>
#include <fstream>
#include <string>

#include "bench/Figures.h"

namespace {

// The largest that this process has been.
double GetPeakMegabytes() {
    std::ifstream status("/proc/self/status");
    std::string word;
    double kilobytes = 0;
    while (status >> word && word != "VmHWM:") continue;
    status >> kilobytes;
    return kilobytes / 1024;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 6) return 2;
    const bool sends = argv[1] == std::string("send");
    CURL* curl = curl_easy_init();
    std::FILE* target = std::fopen(sends ? "/dev/null" : argv[5], "wb");  // for the answer
    if (!target) return 1;
    curl_slist* headers =
        curl_slist_append(nullptr, ("Authorization: Bearer " + std::string(argv[3])).c_str());
    curl_mime* form = curl_mime_init(curl);
    if (sends) {
        curl_mimepart* part = curl_mime_addpart(form);
        curl_mime_name(part, "file");
        curl_mime_filedata(part, argv[5]);
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, form);
        headers = curl_slist_append(headers, "Expect:");
    }
    curl_easy_setopt(curl, CURLOPT_URL, argv[2]);
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(curl, CURLOPT_CAINFO, argv[4]);
    curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, target);
    CURLcode result = CURLE_OK;
    const double memoryBefore = GetPeakMegabytes();
    const double time = MillisecondsOf([&] {
        result = curl_easy_perform(curl);
        std::fclose(target);
    });
    std::printf("%.4f %.1f\n", time / 1000, GetPeakMegabytes() - memoryBefore);
    curl_mime_free(form);
    curl_slist_free_all(headers);
    curl_easy_cleanup(curl);
    return result;
}
