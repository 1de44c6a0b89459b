// The room that the program's window takes on the screen. Sizes are those of its content, in logical pixels.
// UI thread.
#pragma once

#include <QRect>
#include <vector>

class QWidget;

namespace rc {

enum class WindowMode {
    Page,    // something to read, or a few things to do
    Viewer,  // the picture of another PC
    Picker,  // a question that stays above all other windows
    Card,    // small, without a frame, above all others and on all workspaces
};

class WindowPlacement {
public:
    explicit WindowPlacement(QWidget& window) : window_(window) {}  // outlives it

    // In the middle of the display that has the mouse pointer.
    void Take(WindowMode mode);

    // In its corner, above the cards of other sessions. Afterwards, only the size changes: the card stays in
    // the corner that the user has put it in.
    void TakeCard(QSize size);

    // ---- Geometry alone

    // A window that no work area holds moves into the nearest one. A few pixels beyond its edge don't matter.
    static QRect Clamp(const QRect& window, const std::vector<QRect>& workAreas);
    static QRect FindNearest(const QRect& window, const std::vector<QRect>& workAreas);  // there is one

    // The edges stay that are next to the work area's own.
    static QRect Resize(const QRect& window, QSize size, const QRect& workArea);

    static QRect Centre(QSize size, const QRect& workArea);

    // Above these, if there is room.
    static QRect StackUp(const QRect& card, std::vector<QRect> others, const QRect& workArea);

private:
    void ChangeTo(WindowMode mode);
    void Place(const QRect& place);

    QWidget& window_;
    WindowMode mode_ = WindowMode::Viewer;
};

}  // namespace rc
