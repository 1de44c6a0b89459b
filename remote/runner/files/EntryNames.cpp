#include "remote/runner/files/EntryNames.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include <QList>
#include <QStringDecoder>
#include <algorithm>
#include <array>
#include <string_view>

namespace rcfile {

namespace {

constexpr size_t kMaxPart = 255;
constexpr std::string_view kForbidden = "\"*:<>?\\|\x7F";
constexpr int kUnicodeVersion = 13;

bool IsReservedDeviceName(std::string_view part) {
    constexpr std::array<std::string_view, 4> kDevices = {"CON", "PRN", "AUX", "NUL"};
    std::string name(part.substr(0, part.find('.')));
    for (char& letter : name) {
        if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
    }
    const bool isPort = name.size() == 4 && (name.starts_with("COM") || name.starts_with("LPT")) &&
                        name.back() >= '1' && name.back() <= '9';
    return isPort || std::ranges::find(kDevices, name) != kDevices.end();
}

NameFault ValidatePart(std::string_view part) {
    if (part.empty()) return NameFault::Empty;
    if (part.size() > kMaxPart) return NameFault::TooLong;
    if (part == "." || part == "..") return NameFault::Dots;
    if (part.ends_with('.') || part.ends_with(' ')) return NameFault::EndsInDotOrSpace;
    return IsReservedDeviceName(part) ? NameFault::DeviceName : NameFault::None;
}

QString FoldCase(char32_t character) {
    UVersionInfo age;
    u_charAge(character, age);
    const QString unchanged = QStringView(QChar::fromUcs4(character)).toString();
    if (age[0] > kUnicodeVersion) return unchanged;
    std::array<char16_t, 8> folded;
    UErrorCode error = U_ZERO_ERROR;
    const int size =
        u_strFoldCase(folded.data(), folded.size(), reinterpret_cast<const char16_t*>(unchanged.utf16()),
                      unchanged.size(), U_FOLD_CASE_DEFAULT, &error);
    return QString(reinterpret_cast<const QChar*>(folded.data()), size);
}

}  // namespace

std::string NormalizeNameNfc(const QString& name) {
    return name.normalized(QString::NormalizationForm_C).toStdString();
}

std::optional<QString> DecodeName(std::string_view name) {
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom);
    const QString decoded = decoder(QByteArrayView(name.data(), name.size()));
    return decoder.hasError() ? std::nullopt : std::optional(decoded);
}

NameFault ValidateEntryName(const std::string& name) {
    if (name.empty()) return NameFault::Empty;
    if (name.size() > kMaxNameSize) return NameFault::TooLong;
    if (name.front() == '/') return NameFault::Absolute;
    const bool isForbidden = std::ranges::any_of(name, [](unsigned char character) {
        return character < 0x20 || kForbidden.find(character) != std::string_view::npos;
    });
    if (isForbidden) return NameFault::ForbiddenByte;

    for (std::string_view rest = name;;) {
        const size_t end = rest.find('/');
        const NameFault fault = ValidatePart(rest.substr(0, end));
        if (fault != NameFault::None || end == std::string_view::npos) return fault;
        rest.remove_prefix(end + 1);
    }
}

std::string CaseFoldKey(const std::string& name) {
    QString key;
    for (const char32_t character :
         DecodeName(name).value_or("").normalized(QString::NormalizationForm_C).toUcs4()) {
        key += FoldCase(character);
    }
    return key.toStdString();
}

bool CaseConflicts::Accept(const std::string& name) {
    const std::string key = CaseFoldKey(name);  // with as many "/"
    for (size_t end = 0, keyEnd = 0; end != std::string::npos;) {
        end = name.find('/', end + 1);
        keyEnd = key.find('/', keyEnd + 1);
        const std::string path = name.substr(0, end);
        if (namesByKey_.try_emplace(key.substr(0, keyEnd), path).first->second != path) return false;
    }
    return true;
}

}  // namespace rcfile
