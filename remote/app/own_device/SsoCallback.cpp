#include "remote/app/own_device/SsoCallback.h"

#include <openssl/crypto.h>

#include <QUrl>

#include "remote/app/own_device/SsoLogin.h"

namespace rc {

namespace {

constexpr char kPath[] = "/callback";
constexpr int kSecretBytes = 24;

struct Page {
    const char* title;
    const char* text;
};
constexpr Page kRejected = {"잘못된 요청이에요", "이 창을 닫고 qz_remote 에서 다시 로그인해 주세요."};
constexpr Page kFailed = {"로그인하지 못했어요", "이 창을 닫고 qz_remote 화면의 안내를 확인해 주세요."};
constexpr Page kSignedIn = {"로그인 완료", "이 창을 닫고 qz_remote 로 돌아가세요."};

std::string Write(const Page& page) {
    return QString(R"(<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<title>%1</title>
<body style="margin: 30vh 24px; text-align: center; font-family: sans-serif">
<h1>%1</h1>
<p>%2</p>
)")
        .arg(page.title, page.text)
        .toStdString();
}

// Takes as long for a nearly right one.
bool IsSame(const std::string& one, const std::string& other) {
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

std::string GetItem(const QUrlQuery& query, const char* name) {
    return query.queryItemValue(name, QUrl::FullyDecoded).toStdString();
}

}  // namespace

std::string SsoCallback::GetEntrance() const {
    return "http://" + GetHost() + "/";
}

std::string SsoCallback::GetReturnAddress() const {
    return "http://" + GetHost() + kPath;
}

std::string SsoCallback::Get(const char* name) const {
    return GetItem(query_, name);
}

asio::awaitable<void> SsoCallback::Answer(HttpExchange& exchange) {
    // A stranger's page may have made its own host's name lead here, to read the answers.
    const bool isPlain = exchange.GetMethod() == "GET" && exchange.GetHeader("Host") == GetHost();
    if (isPlain && exchange.GetTarget() == "/") co_return co_await SendToLogin(exchange);

    const QUrl target = QUrl::fromEncoded(QByteArray::fromStdString(exchange.GetTarget()));
    const QUrlQuery query(target);
    const bool isPath = target.path() == kPath;
    const bool isFirst =
        isPath && isPlain && IsExpected(exchange, GetItem(query, "state")) && !std::exchange(isTaken_, true);

    const Page& page = !isFirst ? kRejected : GetItem(query, "error").empty() ? kSignedIn : kFailed;
    const int status = isFirst ? 200 : isPath ? 400 : 404;
    const std::string body = Write(page);
    co_await exchange.Answer(status, "text/html; charset=utf-8", body);
    if (!isFirst) co_return;
    // Not before the browser has its page: the port closes soon.
    PostToUi(anchor_.GetTarget(), [this, query] {
        query_ = query;
        hasCome_.Fire();
    });
}

asio::awaitable<void> SsoCallback::SendToLogin(HttpExchange& exchange) {
    // Each has a name of its own, so that a browser keeps those of all its visits.
    const std::string cookie = "sign-in" + std::to_string(states_.size()) + "=" + RandomToken(kSecretBytes);
    const std::string state = RandomToken(kSecretBytes);
    states_[cookie] = state;
    const std::string address = makeLoginUrl_(GetReturnAddress(), state);
    co_await exchange.Redirect(address, cookie + "; Path=" + kPath + "; HttpOnly; SameSite=Lax");
}

bool SsoCallback::IsExpected(const HttpExchange& exchange, const std::string& state) const {
    const std::string_view cookies = exchange.GetHeader("Cookie");
    for (const QByteArray& cookie : QByteArray(cookies.data(), cookies.size()).split(';')) {
        const auto visit = states_.find(cookie.trimmed().toStdString());
        if (visit != states_.end() && IsSame(visit->second, state)) return true;
    }
    return false;
}

}  // namespace rc
