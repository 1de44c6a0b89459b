// The caption that a page draws for its window. The page tells where the mouse is there, and the window is
// moved, resized or maximised accordingly. Points are in page pixels, from the page's upper left corner. UI
// thread.
#pragma once

#include <Qt>

class FramelessWindow;
class PageHost;

class PageCaption {
public:
    // Both outlive it.
    PageCaption(FramelessWindow& window, PageHost& page, int height)
        : window_(window), page_(page), height_(height) {}

    void SetHeight(int height);  // 1 to 300; nothing happens for another one

    void OnMouseMove(int x, int y);  // the page gets to know where the upper edge resizes
    void OnMouseDown(int x, int y);  // begins to move or to resize the window
    void ToggleMaximize(int y);

private:
    Qt::Edges HitTestPagePoint(int x, int y) const;

    FramelessWindow& window_;
    PageHost& page_;
    int height_;
    Qt::Edges hitEdges_;  // under the mouse, as the page knows
};
