#include "remote/app/core/ShareSource.h"

#include <algorithm>
#include <limits>

#include "remote/app/core/ChannelCalls.h"
#include "remote/app/core/Names.h"

namespace rc {

namespace {

int ReadLength(const rcjson::Value& entry, std::string_view key) {
    return static_cast<int>(
        std::clamp<int64_t>(ReadNumber(entry, key).value_or(0), 0, std::numeric_limits<int>::max()));
}

QByteArray Decode(const std::string& base64) {
    const auto decoded = QByteArray::fromBase64Encoding(QByteArray::fromStdString(base64),
                                                        QByteArray::AbortOnBase64DecodingErrors);
    return decoded ? *decoded : QByteArray();
}

std::optional<ShareSource> ParseDisplay(const rcjson::Value& entry) {
    const std::optional<int64_t> id = ReadNumber(entry, "id");
    if (!id) return {};
    ShareSource display{.kind = ShareSourceKind::Display,
                        .id = *id,
                        .label = ReadText(entry, "name"),
                        .width = ReadLength(entry, "width"),
                        .height = ReadLength(entry, "height"),
                        .primary = entry.GetBool("primary"),
                        .sourceId = entry.GetString("sourceId")};
    if (display.label.isEmpty()) {
        display.label = display.primary ? "주 디스플레이" : "디스플레이 " + QString::number(*id);
    }
    return display;
}

std::optional<ShareSource> ParseWindow(const rcjson::Value& entry, const IconCache& icons) {
    const std::optional<int64_t> id = ReadNumber(entry, "id");
    const QString app = ReadText(entry, "app");
    const QString title = ReadText(entry, "title");
    if (!id || (title.isEmpty() && app.isEmpty())) return {};
    const rcjson::Value* iconKey = entry.Find("iconKey");
    const bool isCached = iconKey && iconKey->IsString();
    const auto icon = isCached ? icons.find(iconKey->AsString()) : icons.end();
    return ShareSource{.kind = ShareSourceKind::Window,
                       .id = *id,
                       .label = title.isEmpty() ? app : title,
                       .app = app,
                       .width = ReadLength(entry, "width"),
                       .height = ReadLength(entry, "height"),
                       .sourceId = entry.GetString("sourceId"),
                       .hidden = entry.GetBool("hidden"),
                       .icon = icon != icons.end() ? icon->second
                               : isCached          ? QByteArray()
                                                   : Decode(entry.GetString("icon"))};
}

std::vector<ShareSource> ParseAll(const rcjson::Value& answer, std::string_view key, auto parse) {
    std::vector<ShareSource> sources;
    for (const rcjson::Value& entry : answer.GetArray(key)) {
        if (std::optional<ShareSource> source = parse(entry)) sources.push_back(std::move(*source));
    }
    return sources;
}

}  // namespace

std::string GetName(ShareSourceKind kind) {
    static constexpr std::string_view kKinds[] = {"full", "display", "window"};
    return std::string(GetName(kKinds, kind));
}

QString ShareSource::GetKey() const {
    return QString::fromStdString(GetName(kind)) + ":" + QString::number(id);
}

QString ShareSource::GetChoiceLabel() const {
    const bool needsApp = kind == ShareSourceKind::Window && !app.isEmpty() && app != label;
    return needsApp ? app + " — " + label : label;
}

QString ShareSource::GetDetail() const {
    if (hidden) return "숨겨진 창 — 시작하면 앞으로 가져옵니다";
    return width > 0 && height > 0 ? QString("%1 × %2").arg(width).arg(height) : "";
}

bool ShareSource::IsSame(const ShareSource& other) const {
    return kind == other.kind && sourceId == other.sourceId && (!sourceId.empty() || id == other.id);
}

bool ShareSource::IsShownLike(const ShareSource& other) const {
    const auto look = [](const ShareSource& source) {
        return std::tuple(source.GetKey(), source.sourceId, source.label, source.app, source.width,
                          source.height, source.hidden, source.icon.isEmpty());
    };
    return look(*this) == look(other);
}

ShareSourceList ShareSourceList::Parse(const rcjson::Value& answer, IconCache& icons) {
    for (const auto& [key, value] : answer.GetObject("icons")) {
        const QByteArray icon = Decode(value.AsString());
        if (!icon.isEmpty()) icons.emplace(key, icon);
    }
    ShareSourceList list{
        .displays = ParseAll(answer, "displays", ParseDisplay),
        .windows = ParseAll(answer, "windows",
                            [&](const rcjson::Value& entry) { return ParseWindow(entry, icons); }),
        .windowsError = ReadText(answer, "windowsError")};
    if (answer.GetBool("supportsFull", true) && list.displays.size() > 1) {
        list.allDisplays = ShareSource{.kind = ShareSourceKind::Full,
                                       .label = QString("모든 모니터 (%1대)").arg(list.displays.size())};
    }
    return list;
}

std::vector<ShareSource> ShareSourceList::GetAll() const {
    std::vector<ShareSource> all;
    if (allDisplays) all.push_back(*allDisplays);
    all.insert(all.end(), displays.begin(), displays.end());
    all.insert(all.end(), windows.begin(), windows.end());
    return all;
}

bool ShareSourceList::IsShownLike(const ShareSourceList& other) const {
    return std::ranges::equal(GetAll(), other.GetAll(), &ShareSource::IsShownLike) &&
           windowsError == other.windowsError;
}

}  // namespace rc
