// Windows beside the main one that are only written down: what was asked for, and in which mode.
#pragma once

#include <map>
#include <vector>

#include "messenger/page/IPopupWindows.h"

class FakePopupWindows : public IPopupWindows {
public:
    std::vector<PopupRequest> opened;
    std::map<WindowId, PopupWindowType> types;
    bool suspendsOnClose = false;

    bool OpenWindow(const PopupRequest& request) override {
        opened.push_back(request);
        return true;
    }
    void CloseWindow(PopupWindowType type, const QString& key) override {
        std::erase_if(
            opened, [&](const PopupRequest& request) { return request.type == type && request.key == key; });
    }
    std::optional<PopupWindowType> FindWindowType(WindowId window) override {
        const auto type = types.find(window);
        return type == types.end() ? std::nullopt : std::optional(type->second);
    }
    void SetSuspendOnCloseMode(bool isOn) override { suspendsOnClose = isOn; }
};
