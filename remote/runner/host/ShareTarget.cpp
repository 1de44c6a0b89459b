#include "remote/runner/host/ShareTarget.h"

namespace rc {

namespace {

std::string GetDisplayName(size_t position) {
    return "모니터 " + std::to_string(position + 1);
}

constexpr char kPrimary[] = " · 주 모니터";

}  // namespace

bool ShareTarget::IsSame(const ShareTarget& other) const {
    if (kind != other.kind) return false;
    if (kind == Kind::Display) return display.name == other.display.name;
    return kind == Kind::Everything || window.IsSameWindow(other.window);
}

rcjson::Value DescribeShareSources(const std::vector<DisplayInfo>& displays,
                                   const std::vector<WindowEntry>& windows) {
    rcjson::Array displayList;
    for (const DisplayInfo& display : displays) {
        displayList.push_back(
            rcjson::Object{{"id", display.id},
                           {"sourceId", display.name},
                           {"name", GetDisplayName(displayList.size()) + (display.primary ? kPrimary : "")},
                           {"x", display.place.x()},
                           {"y", display.place.y()},
                           {"width", display.place.width()},
                           {"height", display.place.height()},
                           {"primary", display.primary}});
    }
    rcjson::Array windowList;
    for (const WindowEntry& window : windows) {
        const std::string sourceId = std::to_string(window.handle) + ":" + std::to_string(window.lifetime);
        windowList.push_back(rcjson::Object{{"id", window.handle},
                                            {"app", window.app},
                                            {"title", window.title},
                                            {"sourceId", sourceId},
                                            {"width", window.place.width()},
                                            {"height", window.place.height()}});
    }
    return rcjson::Object{{"displays", displayList}, {"windows", windowList}, {"supportsFull", false}};
}

rcjson::Value DescribeChoices(const std::vector<DisplayInfo>& displays,
                              const std::vector<WindowEntry>& windows) {
    rcjson::Array choices;
    for (const DisplayInfo& display : displays) {
        const std::string size =
            std::to_string(display.place.width()) + "×" + std::to_string(display.place.height());
        choices.push_back(rcjson::Object{{"scope", "display"},
                                         {"displayId", display.id},
                                         {"label", GetDisplayName(choices.size()) + " (" + size + ")" +
                                                       (display.primary ? kPrimary : "")}});
    }
    for (const WindowEntry& window : windows) {
        choices.push_back(
            rcjson::Object{{"scope", "window"},
                           {"windowId", window.handle},
                           {"label", window.title.empty() ? window.app : window.app + " — " + window.title}});
    }
    return choices;
}

rcjson::Value DescribeRect(const QRect& rect) {
    return rcjson::Object{
        {"x", rect.x()}, {"y", rect.y()}, {"width", rect.width()}, {"height", rect.height()}};
}

rcjson::Value DescribeDisplays(const std::vector<DisplayInfo>& displays) {
    rcjson::Array list;
    for (const DisplayInfo& display : displays) {
        rcjson::Object entry = DescribeRect(display.place).AsObject();
        entry["id"] = display.id;
        entry["primary"] = display.primary;
        list.push_back(std::move(entry));
    }
    return list;
}

}  // namespace rc
