#include "messenger/windows/PageCaption.h"

#include <utility>

#include "messenger/page/Preferences.h"
#include "messenger/windows/FramelessWindow.h"
#include "platform/web/PageHost.h"

namespace {

constexpr int kResizeBorder = 5;  // of the upper edge, in page pixels

// Gives the whole page one mouse pointer, or its own ones back ('').
constexpr char kSetPagePointer[] =
    "(function(c){var d=document;if(!d.head)return;var s=d.getElementById('__qz_rcur');"
    "if(!s){s=d.createElement('style');s.id='__qz_rcur';d.head.appendChild(s);}"
    "s.textContent=c?('*{cursor:'+c+' !important}'):'';})('%1')";

const char* GetPagePointer(Qt::Edges edges) {
    if (edges == Qt::TopEdge) return "ns-resize";
    if (edges == (Qt::TopEdge | Qt::LeftEdge)) return "nwse-resize";
    if (edges == (Qt::TopEdge | Qt::RightEdge)) return "nesw-resize";
    return "";
}

}  // namespace

void PageCaption::SetHeight(int height) {
    if (height >= 1 && height <= 300) height_ = height;
}

// The edges that a press here resizes. The rim of the window has all but the upper one.
Qt::Edges PageCaption::HitTestPagePoint(int x, int y) const {
    if (!window_.IsResizable() || y < 0 || y >= kResizeBorder) return {};
    const int right = static_cast<int>(page_.GetWidget()->width() / GetZoomFactor());
    if (x < kResizeBorder) return Qt::TopEdge | Qt::LeftEdge;
    if (x >= right - kResizeBorder) return Qt::TopEdge | Qt::RightEdge;
    return Qt::TopEdge;
}

void PageCaption::OnMouseMove(int x, int y) {
    const Qt::Edges edges = HitTestPagePoint(x, y);
    if (edges == std::exchange(hitEdges_, edges)) return;
    page_.RunScript(QString(kSetPagePointer).arg(GetPagePointer(edges)));
}

void PageCaption::OnMouseDown(int x, int y) {
    if (const Qt::Edges edges = HitTestPagePoint(x, y)) {
        window_.StartResize(edges);
    } else if (y < height_) {
        window_.StartMove();
    }
}

void PageCaption::ToggleMaximize(int y) {
    if (y < height_) window_.ToggleMaximize();
}
