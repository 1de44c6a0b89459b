#include "messenger/windows/FrameTheme.h"

#include <QApplication>
#include <QRegularExpression>
#include <QWidget>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"

namespace {

constexpr char kFrameBorder[] = "morvanetalk.frame.border";

QString ReadHexColor(const Json::Value& theme, const char* member) {
    static const QRegularExpression form("^#[0-9A-Fa-f]{6}\\z");
    const Json::Value& color = JsonGetMember(theme, member);
    const QString text = color.isString() ? JsonGetCString(theme, member) : QString();
    return form.match(text).hasMatch() ? text.toUpper() : QString();
}

// What counts of it. Null for a light theme, which has no colours of its own.
Json::Value ParseFrameTheme(const Json::Value& theme) {
    if (JsonGetMember(theme, "dark") != Json::Value(true)) return {};
    Json::Value parsed;
    parsed["dark"] = true;
    const QString active = ReadHexColor(theme, "frameColor");
    const QString inactive = ReadHexColor(theme, "frameColorInactive");
    if (!active.isEmpty()) parsed["frameColor"] = active.toStdString();
    if (!active.isEmpty() && !inactive.isEmpty()) parsed["frameColorInactive"] = inactive.toStdString();
    return parsed;
}

Json::Value LoadFrameTheme() {
    return ParseFrameTheme(ParseJsonText(GetConfig(kFrameBorder)));
}

}  // namespace

void BroadcastFrameTheme(const Json::Value& theme) {
    const Json::Value parsed = ParseFrameTheme(theme);
    const QString setting = parsed.isNull() ? QString() : JsonToCString(parsed);
    if (setting == GetConfig(kFrameBorder)) return;
    SetConfig(kFrameBorder, setting);
    for (QWidget* window : QApplication::topLevelWidgets()) window->update();
}

QColor ApplyFrameColor(bool isActive) {
    const Json::Value theme = LoadFrameTheme();
    if (theme.isNull()) return isActive ? QColor(180, 180, 180) : QColor(210, 210, 210);
    const QString inactive = JsonGetCString(theme, "frameColorInactive");
    const QString color = isActive || inactive.isEmpty() ? JsonGetCString(theme, "frameColor") : inactive;
    if (!color.isEmpty()) return QColor(color);
    return isActive ? QColor(90, 90, 90) : QColor(60, 60, 60);
}

QColor GetInnerRimColor() {
    return LoadFrameTheme().isNull() ? QColor(240, 244, 249) : QColor(32, 34, 37);
}
