// While it lives, a key counts only in the window in which it was pressed. The desktop lets a held one repeat
// itself in whatever window gets the keyboard next: there it could answer a question that has just come up.
// UI thread.
#pragma once

#include <QAbstractNativeEventFilter>
#include <bitset>
#include <cstdint>

class FreshKeys : public QAbstractNativeEventFilter {
public:
    FreshKeys();

    // What the X server says, as Qt passes it on.
    bool nativeEventFilter(const QByteArray& type, void* message, qintptr* result) override;

private:
    std::bitset<256> pressed_;  // here, by keycode
    // Of one that was pressed elsewhere, the last release. A repetition is a release and a press of the same
    // moment.
    uint8_t releasedKey_ = 0;
    uint32_t releasedAt_ = 0;
};
