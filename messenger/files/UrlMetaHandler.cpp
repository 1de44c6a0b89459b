#include "messenger/files/UrlMetaHandler.h"

#include <QByteArray>
#include <QRegularExpression>
#include <QStringDecoder>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/page/PageHttp.h"
#include "platform/WhileAlive.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t kLongestBody = 1 << 20;  // a preview needs no more

// What came before the connection ended, for whatever reason.
struct Page {
    std::string contentType;
    std::string body;
};

Json::Value MakeFailure(const std::string& requestTag, const char* problem) {
    Json::Value event = MakeHttpResponseEvent(requestTag, 0);
    event["error"] = problem;
    return event;
}

// By what the server says of the page, else by what the page says itself: older Korean ones aren't UTF-8.
QString DecodePage(const Page& page) {
    static const QRegularExpression charset(R"re(charset\s*=\s*["']?([^\s"';]+))re",
                                            QRegularExpression::CaseInsensitiveOption);
    const QString told = charset.match(QString::fromStdString(page.contentType)).captured(1);
    QStringDecoder decoder;
    if (!told.isEmpty()) decoder = QStringDecoder(told.toLatin1().constData());
    if (!decoder.isValid()) decoder = QStringDecoder::decoderForHtml(page.body);
    return decoder.isValid() ? decoder(page.body) : QString::fromStdString(page.body);
}

Json::Value MakeAnswer(const std::string& requestTag, int status, const Page& page) {
    Json::Value event = MakeHttpResponseEvent(requestTag, status);
    const bool isPicture =
        QString::fromStdString(page.contentType).startsWith("image/", Qt::CaseInsensitive) &&
        !page.body.empty();
    event["data"] = isPicture ? QByteArray::fromStdString(page.body).toBase64().toStdString()
                              : DecodePage(page).toStdString();
    if (!isPicture) return event;
    event["encoding"] = "base64";
    event["headers"]["content-type"] = page.contentType;
    return event;
}

}  // namespace

void CUrlMetaHandler::fetchExternal(const JsRequestContext& context, const Json::Value& request) {
    context.Settle();  // the event is all that the page hears
    const QString url = JsonGetCString(request, "url");
    const std::string requestTag = JsonGetString(request, "requestTag");
    const bool isWebPage =
        url.startsWith("http://", Qt::CaseInsensitive) || url.startsWith("https://", Qt::CaseInsensitive);
    if (url.isEmpty()) return Tell(context, MakeFailure(requestTag, "url 누락"));
    if (!isWebPage) return Tell(context, MakeFailure(requestTag, "http(s):// URL only"));
    std::optional<HttpRequest> fetch = transfers_.MakeRequest("GET", url);
    if (!fetch) return Tell(context, MakeFailure(requestTag, "URL 파싱 실패"));

    const auto page = std::make_shared<Page>();
    fetch->headers = {{"User-Agent", CStringToUtf8String(AppSettings::Get().GetPreviewUserAgent())},
                      {"Accept", "text/html,application/xhtml+xml"},
                      {"Accept-Language", "ko,en;q=0.8"}};
    fetch->limits = {.connect = 5s, .silence = 5s};
    fetch->writeBody = [page](const HttpAnswer& begun, std::string_view bytes) {
        page->contentType = begun.GetHeader("Content-Type");
        page->body += bytes;
        return page->body.size() < kLongestBody;
    };
    const auto onAnswer = [=, this](const HttpAnswer& answer) {
        const int status = GetHttpStatus(answer);
        Tell(context, status ? MakeAnswer(requestTag, status, *page)
                             : MakeFailure(requestTag, "WinHttpSendRequest 실패"));
    };
    transfers_.Send([request = *fetch] { return request; }, WhileAlive(anchor_.GetTarget(), onAnswer),
                    CTransferClient::Token::Never);
}

void CUrlMetaHandler::Tell(const JsRequestContext& context, const Json::Value& event) const {
    const bool isThere = bridge_->PostToSource(context, JsonToCString(event));
    DebugLog(QString("[ExtFetch] httpResponse → %1%2 (tag=%3 status=%4 bytes=%5)")
                 .arg(context.HasSourceWindow() ? "POPUP" : "MAIN", isThere ? "" : " skip(창 닫힘)",
                      JsonGetCString(event, "requestTag"))
                 .arg(JsonGetInt(event, "statusCode"))
                 .arg(JsonGetString(event, "data").size()));
}
