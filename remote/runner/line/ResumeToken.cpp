#include "remote/runner/line/ResumeToken.h"

#include <QByteArray>

#include "remote/common/Json.h"

namespace rc {

std::optional<int64_t> ReadTokenExpiry(std::string_view token) {
    const size_t first = token.find('.');
    const size_t second = first == std::string_view::npos ? first : token.find('.', first + 1);
    if (second == std::string_view::npos) return {};
    const std::string_view middle = token.substr(first + 1, second - first - 1);
    const auto decoded = QByteArray::fromBase64Encoding(QByteArray(middle.data(), middle.size()),
                                                        QByteArray::Base64UrlEncoding |
                                                            QByteArray::AbortOnBase64DecodingErrors |
                                                            QByteArray::OmitTrailingEquals);
    rcjson::Value content;
    if (!decoded || !rcjson::Parse((*decoded).toStdString(), content)) return {};
    const int64_t expiry = content.GetInt("exp");
    return expiry > 0 ? std::optional(expiry) : std::nullopt;
}

}  // namespace rc
