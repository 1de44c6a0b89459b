// The room that the program's window takes on the screen. UI thread.
#pragma once

#include <QWidget>

namespace rc {

class WindowRoom {
public:
    explicit WindowRoom(QWidget& view) : view_(view) {}  // in the window; outlives this

    enum class Kind {
        Wide,      // for the picture of another PC
        Page,      // for something to read
        Question,  // the same, above all other windows until it is answered
        Card,      // small, in a corner, without a frame, above all others and on all workspaces
    };
    // The user may have moved the window: it stays there while its kind does.
    void Take(Kind kind);

    // How high the card is. It grows away from the screen's edge.
    void SetCardHeight(int height);

    bool IsCard() const { return kind_ == Kind::Card; }

private:
    QWidget& view_;
    Kind kind_ = Kind::Wide;
};

}  // namespace rc
