#include "platform/net/HttpUrl.h"

#include <curl/curl.h>

#include <memory>
#include <string_view>

namespace {

using Url = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;

std::string GetPart(const Url& url, CURLUPart part, unsigned flags = 0) {
    char* text = nullptr;
    if (curl_url_get(url.get(), part, &text, flags) != CURLUE_OK) return "";
    std::string copy = text;
    curl_free(text);
    return copy;
}

// Null for what isn't a plain http or https address.
Url ParseUrl(const std::string& text) {
    Url url(curl_url(), &curl_url_cleanup);
    if (curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_ALLOW_SPACE) != CURLUE_OK)
        return {nullptr, nullptr};
    const std::string scheme = GetPart(url, CURLUPART_SCHEME);
    const bool isPlain = (scheme == "https" || scheme == "http") && GetPart(url, CURLUPART_USER).empty() &&
                         GetPart(url, CURLUPART_PASSWORD).empty();
    return isPlain ? std::move(url) : Url(nullptr, nullptr);
}

std::string Escape(std::string_view target) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string escaped;
    for (const unsigned char byte : target) {
        if (byte > ' ' && byte < 0x7F && byte != '#') {
            escaped += byte;
        } else {
            escaped += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return escaped;
}

}  // namespace

std::optional<HttpUrl> SplitUrl(const std::string& text) {
    const Url url = ParseUrl(text);
    if (!url) return {};
    HttpUrl parts{GetPart(url, CURLUPART_SCHEME) + "://" + GetPart(url, CURLUPART_HOST) + ":" +
                      GetPart(url, CURLUPART_PORT, CURLU_DEFAULT_PORT),
                  GetPart(url, CURLUPART_PATH)};
    const std::string query = GetPart(url, CURLUPART_QUERY);
    if (!query.empty()) parts.target += "?" + query;
    return parts;
}

std::optional<std::string> JoinUrl(const HttpUrl& parts) {
    const auto url = SplitUrl(parts.origin);
    if (!url || !parts.target.starts_with('/')) return {};
    return url->origin + Escape(parts.target);
}
