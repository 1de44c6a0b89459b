// How long a feature waits for the answer to a small request, when there is a connection already: from the UI
// thread to the server and back to the UI thread, beside libcurl called in place.
#include <curl/curl.h>

#include <QEventLoop>
#include <chrono>

#include "bench/Figures.h"
#include "bench/net/NetBench.h"
#include "messenger/common/Json.h"
#include "messenger/net/HttpClient.h"
#include "platform/net/HttpPool.h"
#include "tests/local_server/LocalServer.h"

namespace {

constexpr int kCalls = 5000;
constexpr char kPath[] = "/api/comm/sendchat";
constexpr char kBody[] = R"({"channelCode":"CH1","contents":"안녕하세요","sendUserId":"u1"})";
constexpr char kAnswer[] = R"({"chatCode":"CT1","dateTime":1700000000000,"errorCode":0})";

void AnswerAll(LocalServer::Connection& connection) {
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Type: application/json\r\nContent-Length: " +
                               std::to_string(sizeof kAnswer - 1) + "\r\n\r\n" + kAnswer;
    while (true) {
        connection.ReadRequest();
        connection.Write(answer);
    }
}

class OurClient {
public:
    explicit OurClient(const std::string& origin) {
        client_.Open(QString::fromStdString(origin));
        client_.SetAccessToken("token");
    }

    void Call() {
        QEventLoop loop;
        client_.Send(CHttpRequest::MakePost(kPath, body_), [&](const CHttpResponse& response) {
            if (!response.IsOk()) qFatal("%s", qPrintable(response.error));
            loop.quit();
        });
        loop.exec();
    }

private:
    const Json::Value body_ = ParseJsonUtf8(kBody);
    HttpPool pool_;
    CHttpClient client_{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        pool_.Send(std::move(request), std::move(onAnswer));
    }};
};

class BareCurl {
public:
    explicit BareCurl(const std::string& origin) {
        headers_ = curl_slist_append(headers_, "Content-Type: application/json");
        headers_ = curl_slist_append(headers_, "Authorization: Bearer token");
        curl_easy_setopt(curl_, CURLOPT_URL, (origin + kPath).c_str());
        curl_easy_setopt(curl_, CURLOPT_CAINFO, getenv("SSL_CERT_FILE"));
        curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, headers_);
        curl_easy_setopt(curl_, CURLOPT_POSTFIELDS, kBody);
        curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, &OnBody);
        curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &answer_);
    }
    ~BareCurl() {
        curl_easy_cleanup(curl_);
        curl_slist_free_all(headers_);
    }

    void Call() {
        answer_.clear();
        if (curl_easy_perform(curl_) != CURLE_OK || answer_ != kAnswer) qFatal("The bare call failed");
    }

private:
    static size_t OnBody(char* bytes, size_t, size_t size, void* answer) {
        static_cast<std::string*>(answer)->append(bytes, size);
        return size;
    }

    CURL* curl_ = curl_easy_init();
    curl_slist* headers_ = nullptr;
    std::string answer_;
};

template <typename Client>
double MicrosecondsOfCall(Client& client) {
    const auto start = std::chrono::steady_clock::now();
    client.Call();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

void MeasureRestCall() {
    const LocalServer server(&AnswerAll);
    OurClient ours(server.GetOrigin());
    BareCurl bare(server.GetOrigin());
    ours.Call();
    bare.Call();
    std::vector<double> ourTimes, bareTimes;
    for (int call = 0; call < kCalls; ++call) {
        ourTimes.push_back(MicrosecondsOfCall(ours));
        bareTimes.push_back(MicrosecondsOfCall(bare));
    }
    const double our = Median(ourTimes), theirs = Median(bareTimes);
    std::printf(
        "A REST call on a warm connection, median of %d: %.0f µs, bare libcurl %.0f µs, %.0f µs more\n",
        kCalls, our, theirs, our - theirs);
    PrintFigure("rest-call", our, theirs);
}
