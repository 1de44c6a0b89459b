#include "remote/app/Colours.h"

namespace rc {

namespace {

struct Colours {
    const char* ground;
    const char* surface;
    const char* line;
    const char* text;
    const char* faint;
    const char* accent;
};
constexpr Colours kLight = {"#f4f6fa", "#ffffff", "#dfe4ec", "#1b2430", "#667085", "#2f62e0"};
constexpr Colours kDark = {"#171f28", "#202a35", "#33404e", "#eef2f7", "#9aa7b6", "#4b86f5"};

constexpr char kStyleSheet[] = R"(
    QWidget { background: %1; color: %4; }
    QWidget#band, QWidget#band QWidget { background: %2; }
    QFrame#band { border-bottom: 1px solid %3; }
    QLabel[role="title"] { font-size: 22px; font-weight: bold; }
    QLabel[role="state"] { font-weight: bold; }
    QLabel[role="detail"] { color: %5; }
    QPushButton { border: 1px solid %3; border-radius: 6px; padding: 5px 14px; }
    QPushButton:hover, QPushButton:focus { border-color: %6; }
    QPushButton:disabled { color: %5; border-color: %3; }
    QWidget#band QPushButton[role="main"] { background: %6; border-color: %6; color: white; }
    QProgressBar { border: none; border-radius: 3px; max-height: 6px; background: %3; }
    QWidget#band QProgressBar { background: %3; }
    QProgressBar::chunk { border-radius: 3px; background: %6; }
)";

}  // namespace

QString MakeStyleSheet(const QPalette& palette) {
    const Colours& colours = palette.color(QPalette::Window).lightness() < 128 ? kDark : kLight;
    return QString(kStyleSheet)
        .arg(colours.ground, colours.surface, colours.line, colours.text, colours.faint, colours.accent);
}

}  // namespace rc
