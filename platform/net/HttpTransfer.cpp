#include "platform/net/HttpTransfer.h"

#include <openssl/ssl.h>

#include <QDebug>
#include <exception>
#include <utility>

#include "platform/net/HttpUrl.h"
#include "platform/net/TrustedRoots.h"

namespace {

constexpr int kExpectationFailed = 417;

// An exception must not travel through libcurl.
template <typename Call>
auto RunGuarded(Call call) -> decltype(call()) {
    try {
        return call();
    } catch (const std::exception& error) {
        qWarning("A callback of an HTTP request threw: %s", error.what());
    } catch (...) {
        qWarning("A callback of an HTTP request threw");
    }
    return decltype(call())();
}

CURLcode UseTrustedRoots(CURL*, void* context, void*) {
    SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), GetTrustedRoots());
    return CURLE_OK;
}

}  // namespace

HttpTransfer::HttpTransfer(HttpPool::Id id, HttpRequest request, std::function<void(HttpAnswer)> onAnswer,
                           HttpConnections& connections)
    : id_(id), request_(std::move(request)), onAnswer_(std::move(onAnswer)), connections_(connections) {}

HttpTransfer::~HttpTransfer() {
    if (easy_) curl_multi_remove_handle(connections_.GetMulti(), easy_);
    curl_easy_cleanup(easy_);
    curl_slist_free_all(headers_);
}

bool HttpTransfer::Start() {
    easy_ = curl_easy_init();
    const auto url = JoinUrl({request_.origin, request_.target});
    if (!url) ownProblem_ = "The request's address isn't one";
    if (!url || !SetHeaders()) return false;
    Set(CURLOPT_URL, url->c_str());
    Set(CURLOPT_PRIVATE, this);
    Set(CURLOPT_ERRORBUFFER, problem_);
    SetMethodAndBody();
    SetProtocol(*url);
    SetLimits();
    Set(CURLOPT_PREREQFUNCTION, &OnSending);
    Set(CURLOPT_PREREQDATA, this);
    Set(CURLOPT_HEADERFUNCTION, &OnHeader);
    Set(CURLOPT_HEADERDATA, this);
    Set(CURLOPT_WRITEFUNCTION, &OnBody);
    Set(CURLOPT_WRITEDATA, this);
    connections_.Serve(easy_);
    return curl_multi_add_handle(connections_.GetMulti(), easy_) == CURLM_OK;
}

bool HttpTransfer::StartAgain(CURLcode result) {
    if (result != CURLE_ABORTED_BY_CALLBACK || progress_ != Progress::Unsent) return false;
    curl_multi_remove_handle(connections_.GetMulti(), easy_);
    return curl_multi_add_handle(connections_.GetMulti(), easy_) == CURLM_OK;
}

bool HttpTransfer::IsSafeToRepeat() const {
    return request_.method == "GET" || request_.method == "HEAD";
}

bool HttpTransfer::SetHeaders() {
    for (const auto& [name, value] : request_.headers) {
        const std::string line = value.empty() ? name + ";" : name + ": " + value;
        if (line.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) {
            ownProblem_ = "A header holds a line break";
            return false;
        }
        headers_ = curl_slist_append(headers_, line.c_str());
    }
    // Without these libcurl calls every body a form, and waits a second for leave to send a large one.
    headers_ = curl_slist_append(headers_, "Content-Type:");
    headers_ = curl_slist_append(headers_, "Expect:");
    Set(CURLOPT_HTTPHEADER, headers_);
    return true;
}

void HttpTransfer::SetMethodAndBody() {
    const std::string& method = request_.method;
    if (method == "HEAD") Set(CURLOPT_NOBODY, 1L);
    if (!IsSafeToRepeat()) {
        Set(CURLOPT_POST, 1L);
        if (request_.readBody) {
            Set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t{request_.readBodySize});
            Set(CURLOPT_READFUNCTION, &OnReadBody);
            Set(CURLOPT_READDATA, this);
        } else {
            Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
            Set(CURLOPT_POSTFIELDS, request_.body.data());
        }
    }
    if (IsSafeToRepeat() || method == "POST") {
        Set(CURLOPT_FOLLOWLOCATION, request_.redirects == HttpRequest::Redirects::Follow ? 1L : 0L);
    } else {
        Set(CURLOPT_CUSTOMREQUEST, method.c_str());
    }
}

void HttpTransfer::SetProtocol(const std::string& url) {
    Set(CURLOPT_PROTOCOLS_STR, "https,http");
    Set(CURLOPT_REDIR_PROTOCOLS_STR, url.starts_with("https:") ? "https" : "https,http");
    Set(CURLOPT_MAXREDIRS, 10L);
    // With HTTP/2, a server that recycles its connection turns away requests that are already under way.
    Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    Set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
    Set(CURLOPT_CAINFO, static_cast<const char*>(nullptr));
    Set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
    Set(CURLOPT_SSL_CTX_FUNCTION, &UseTrustedRoots);
}

void HttpTransfer::SetLimits() {
    Set(CURLOPT_CONNECTTIMEOUT_MS, long{request_.limits.connect.count()});
    Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    Set(CURLOPT_LOW_SPEED_TIME, long{request_.limits.silence.count()});
    Set(CURLOPT_TIMEOUT_MS, long{request_.limits.whole.count()});
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L);  // nobody waits for a name look-up
}

int HttpTransfer::OnSending(void* data, char*, char*, int, int localPort) {
    auto* transfer = static_cast<HttpTransfer*>(data);
    Progress& progress = transfer->progress_;
    const bool isOpen = transfer->connections_.Use(localPort);
    if (progress == Progress::Unsent && !isOpen) return CURL_PREREQFUNC_ABORT;  // and StartAgain() follows
    if (progress == Progress::Unanswered && !transfer->IsSafeToRepeat()) {
        // When a kept connection closes without an answer, libcurl sends the request again. The server may
        // have acted on the first one all the same, and a chat would arrive twice.
        transfer->ownProblem_ = "The server closed the connection without an answer";
        return CURL_PREREQFUNC_ABORT;
    }
    // libcurl would ask a server that doesn't know "Expect" ten times more, with the same header.
    if (transfer->GetStatus() == kExpectationFailed) return CURL_PREREQFUNC_ABORT;
    progress = Progress::Unanswered;
    return CURL_PREREQFUNC_OK;
}

size_t HttpTransfer::OnReadBody(char* buffer, size_t, size_t size, void* data) {
    auto* transfer = static_cast<HttpTransfer*>(data);
    const size_t read = RunGuarded([&] { return transfer->request_.readBody(buffer, size); });
    transfer->readSize_ += read;
    if (read > 0 || transfer->readSize_ == transfer->request_.readBodySize) return read;
    transfer->ownProblem_ = "The request's body ended too early";
    return CURL_READFUNC_ABORT;
}

size_t HttpTransfer::OnHeader(char*, size_t, size_t size, void* data) {
    static_cast<HttpTransfer*>(data)->progress_ = Progress::Answered;
    return size;
}

size_t HttpTransfer::OnBody(char* bytes, size_t, size_t size, void* data) {
    auto* transfer = static_cast<HttpTransfer*>(data);
    const auto& writeBody = transfer->request_.writeBody;
    HttpAnswer& answer = transfer->answer_;
    const bool isTaken = RunGuarded([&] {
        if (!writeBody) return answer.body.append(bytes, size), true;
        if (answer.status == 0) transfer->NoteStatusAndHeaders();
        return writeBody(answer, {bytes, size});
    });
    return isTaken ? size : 0;
}

void HttpTransfer::Finish(CURLcode result) {
    if (result == CURLE_OK) {
        if (answer_.status == 0) NoteStatusAndHeaders();
    } else {
        answer_ = {};
        answer_.failure = DescribeFailure(result);
    }
    RunGuarded([&] { onAnswer_(std::move(answer_)); });
}

int HttpTransfer::GetStatus() const {
    long status = 0;
    curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int>(status);
}

void HttpTransfer::NoteStatusAndHeaders() {
    answer_.status = GetStatus();
    curl_header* header = nullptr;
    while ((header = curl_easy_nextheader(easy_, CURLH_HEADER, -1, header))) {
        answer_.headers.emplace_back(header->name, header->value);
    }
}

HttpAnswer::Failure HttpTransfer::DescribeFailure(CURLcode result) const {
    curl_off_t received = 0;
    curl_off_t expected = -1;
    curl_easy_getinfo(easy_, CURLINFO_SIZE_DOWNLOAD_T, &received);
    curl_easy_getinfo(easy_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &expected);
    std::string text = ownProblem_.empty() ? problem_ : ownProblem_;
    if (text.empty()) text = curl_easy_strerror(result);
    return {.code = result,
            .text = std::move(text),
            .isSent = progress_ != Progress::Unsent,
            .status = GetStatus(),
            .received = received,
            .expected = expected};
}
