// What of this PC may be shown: displays and windows, as the runner lists them. Any thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "remote/common/Json.h"

namespace rc {

enum class ShareSourceKind {
    Full,  // all displays as one picture
    Display,
    Window,
};
std::string GetName(ShareSourceKind kind);  // the runner's: "display"

struct ShareSource {
    ShareSourceKind kind = ShareSourceKind::Display;
    int64_t id = 0;   // the runner's
    QString label{};  // the display's name, or the window's title
    QString app{};    // the window's program; may be empty
    int width = 0;    // 0 when unknown
    int height = 0;
    bool primary = false;
    std::string sourceId{};  // the runner's, which nothing else ever gets; empty when there is none
    bool hidden = false;
    QByteArray icon{};  // a picture's file; may be empty

    QString GetKey() const;          // "window:7": tells it from the others in its list
    QString GetChoiceLabel() const;  // "Editor — notes.txt"
    QString GetDetail() const;       // "1920 × 1080"

    // Also in another list, where its number may have become that of another display or window.
    bool IsSame(const ShareSource& other) const;

    // What it looks like in a list: all but the icon, and whether it has one.
    bool IsShownLike(const ShareSource& other) const;
};

using IconCache = std::map<std::string, QByteArray, std::less<>>;  // by the runner's keys

struct ShareSourceList {
    std::optional<ShareSource> allDisplays{};
    std::vector<ShareSource> displays{};
    std::vector<ShareSource> windows{};
    QString windowsError{};  // why there are no windows, or not all

    // Of the runner's answer. Entries that make no sense are left out; new icons go into the cache.
    static ShareSourceList Parse(const rcjson::Value& answer, IconCache& icons);

    std::vector<ShareSource> GetAll() const;  // in this order
    bool IsShownLike(const ShareSourceList& other) const;
};

}  // namespace rc
