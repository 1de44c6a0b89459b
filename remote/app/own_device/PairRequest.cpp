#include "remote/app/own_device/PairRequest.h"

#include <QString>

#include "remote/common/Json.h"

namespace rc {

namespace {

constexpr size_t kCodeSize = 8;

}  // namespace

std::string PairRequest::NormalizeCode(std::string_view text) {
    QString code = QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
    code.removeIf([](QChar character) { return character.isSpace() || character == '-'; });
    const std::string normalized = code.toUpper().toStdString();
    constexpr char kAllowed[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    const bool isCode =
        normalized.size() == kCodeSize && normalized.find_first_not_of(kAllowed) == std::string::npos;
    return isCode ? normalized : "";
}

PairRequest PairRequest::Parse(const std::string& text) {
    rcjson::Value content;
    if (!rcjson::Parse(text, content)) return {};
    PairRequest request = {.code = NormalizeCode(content.GetString("code"))};
    const rcjson::Value* server = content.Find("be");
    if (request.code.empty() || !server) return request;
    request.server = QString::fromStdString(server->AsString()).trimmed().toStdString();
    request.badServer = request.server.empty();
    return request;
}

}  // namespace rc
