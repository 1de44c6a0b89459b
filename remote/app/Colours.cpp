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
    const char* warning;
};
constexpr Colours kLight = {"#f4f6fa", "#ffffff", "#dfe4ec", "#1b2430", "#667085", "#2f62e0", "#d33a3a"};
constexpr Colours kDark = {"#171f28", "#202a35", "#33404e", "#eef2f7", "#9aa7b6", "#4b86f5", "#e05a5a"};

constexpr char kStyleSheet[] = R"(
    QWidget { background: %1; color: %4; }
    #band, #band QWidget, #card, #card QWidget { background: %2; }
    #band { border-bottom: 1px solid %3; }
    #card { border: 2px solid %7; }
    QLabel[role="title"] { font-size: 22px; font-weight: bold; }
    QLabel[role="state"] { font-weight: bold; }
    QLabel[role="detail"] { color: %5; }
    QLabel[role="number"] { font-size: 64px; font-weight: bold; color: %6; }
    QLabel[role="live"] { color: %7; }
    QLineEdit { background: %2; border: 1px solid %3; border-radius: 6px; padding: 6px 10px; }
    QLineEdit { min-width: 190px; }
    QLineEdit:focus { border-color: %6; }
    QPushButton { border: 1px solid %3; border-radius: 6px; padding: 5px 14px; }
    QPushButton:hover, QPushButton:focus { border-color: %6; }
    QPushButton:disabled { color: %5; border-color: %3; }
    QPushButton[role="main"], #band QPushButton[role="main"], #card QPushButton[role="main"] {
        background: %6; border-color: %6; color: white;
    }
    #card QPushButton[role="stop"] { background: %7; border-color: %7; color: white; }
    QPushButton[role="display"], #card QPushButton[role="display"] { background: %3; padding: 0; }
    #card QPushButton[role="shown display"] { background: %6; color: white; padding: 0; }
    QProgressBar { border: none; border-radius: 3px; max-height: 6px; background: %3; }
    #band QProgressBar, #card QProgressBar { background: %3; }
    QProgressBar::chunk { border-radius: 3px; background: %6; }
)";

}  // namespace

QString MakeStyleSheet(const QPalette& palette) {
    const Colours& colours = palette.color(QPalette::Window).lightness() < 128 ? kDark : kLight;
    return QString(kStyleSheet)
        .arg(colours.ground, colours.surface, colours.line, colours.text, colours.faint, colours.accent,
             colours.warning);
}

}  // namespace rc
