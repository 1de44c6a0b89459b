#include "platform/FreshKeys.h"

#include <xcb/xcb.h>

#include <QCoreApplication>

FreshKeys::FreshKeys() {
    QCoreApplication::instance()->installNativeEventFilter(this);
}

bool FreshKeys::nativeEventFilter(const QByteArray& type, void* message, qintptr*) {
    if (type != "xcb_generic_event_t") return false;
    const auto& event = *static_cast<const xcb_key_press_event_t*>(message);
    const uint8_t key = event.detail;
    switch (event.response_type) {
        case XCB_FOCUS_IN:
            pressed_.reset();
            return false;
        case XCB_KEY_RELEASE:
            if (!pressed_[key]) {
                releasedKey_ = key;
                releasedAt_ = event.time;
            }
            pressed_.reset(key);
            return false;
        case XCB_KEY_PRESS: {
            const bool isRepeated = key == releasedKey_ && event.time == releasedAt_;
            pressed_.set(key, !isRepeated);
            return isRepeated;
        }
    }
    return false;
}
