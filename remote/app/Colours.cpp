#include "remote/app/Colours.h"

#include <QGuiApplication>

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
    const char* good;
    const char* busy;
    const char* busyGround;
    const char* goodGround;
};
constexpr Colours kLight = {"#f4f6fa", "#ffffff", "#dfe4ec", "#1b2430", "#667085", "#2f62e0",
                            "#cf3535", "#1a7f48", "#a85c00", "#fff4e0", "#e6f6ec"};
constexpr Colours kDark = {"#171f28", "#202a35", "#33404e", "#eef2f7", "#9aa7b6", "#4b86f5",
                           "#e05a5a", "#3fbf7a", "#f0a030", "#33291a", "#1b3326"};

constexpr char kStyleSheet[] = R"(
    QWidget { background: %1; color: %4; }
    QFrame[role] QLabel, QFrame[role] .QWidget, QPushButton[role="choice"] QWidget { background: transparent; }

    QLabel[role="headline"] { font-size: 28px; font-weight: bold; }
    QLabel[role="title"] { font-size: 22px; font-weight: bold; }
    QLabel[role="state"] { font-weight: bold; }
    QLabel[role="detail"] { color: %5; }
    QLabel[role="error"] { color: %7; }
    QLabel[role="good"] { color: %10; }
    QLabel[role="busy"] { color: %11; }
    QLabel[role="number"] { font-size: 64px; font-weight: bold; color: %6; }

    QPushButton { border: 1px solid %3; border-radius: 6px; padding: 5px 14px; outline: none; }
    QPushButton:hover, QPushButton:focus { border-color: %6; }
    QPushButton:disabled { color: %5; border-color: %3; }
    QPushButton[role="main"] { background: %6; border-color: %6; color: white; }
    QPushButton[role="stop"] { background: %7; border-color: %7; color: white; }
    QPushButton[role="main"]:focus, QPushButton[role="stop"]:focus { border-color: %4; }
    QPushButton[role="main"]:disabled { background: %3; border-color: %3; color: %5; }
    QPushButton[role="icon"] { background: transparent; border: none; padding: 5px; }
    QPushButton[role="icon"]:hover, QPushButton[role="icon"]:focus { background: %3; }

    QFrame[role="card"], QPushButton[role="choice"] {
        background: %2; border: 1px solid %3; border-radius: 10px;
    }
    QPushButton[role="choice"]:hover, QPushButton[role="choice"]:focus { border-color: %6; }
    QFrame[role="notice"], QFrame[role="error notice"] { border: 1px solid %6; border-radius: 8px; }
    QFrame[role="error notice"] { border-color: %7; }
    QFrame[role="window"] { background: %2; border: 2px solid %6; }
    QFrame[role="band"] { background: %2; border-bottom: 1px solid %3; }
    QFrame[role="waiting band"] { background: %8; }
    QFrame[role="joined band"] { background: %9; }
    QFrame[role="window"] QFrame[role="card"], QFrame[role="band"] QFrame[role="card"] {
        border: none; border-radius: 0;
    }

    QLineEdit { background: %2; border: 1px solid %3; border-radius: 6px; padding: 6px 10px; }
    QLineEdit:focus { border-color: %6; }
    QLineEdit[role="code"] { font-size: 30px; min-height: 36px; padding: 10px; }
    QLineEdit[role="code"] QLabel { font-size: 20px; }

    QMenu { background: %2; border: 1px solid %3; padding: 4px; }
    QMenu::item { background: transparent; padding: 5px 20px; }
    QMenu::item:selected { background: %6; color: white; }
    QMenu::item:disabled { background: transparent; color: %5; }

    QScrollBar:vertical { width: 10px; }
    QScrollBar::handle { background: %3; border-radius: 3px; margin-left: 4px; min-height: 40px; }
    QScrollBar::handle:hover { background: %5; }
    QScrollBar::add-line, QScrollBar::sub-line { height: 0; }
    QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }

    QProgressBar { background: %3; border: none; border-radius: 3px; max-height: 6px; }
    QProgressBar::chunk { background: %6; border-radius: 3px; }
    QProgressBar[role="thin"] { border-radius: 1px; max-height: 3px; }
)";

const Colours& Choose(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < 128 ? kDark : kLight;
}

}  // namespace

QColor GetColour(Tone tone) {
    const Colours& colours = Choose(QGuiApplication::palette());
    switch (tone) {
        case Tone::Text:
            return colours.text;
        case Tone::Faint:
            return colours.faint;
        case Tone::Accent:
            return colours.accent;
        case Tone::OnAccent:
            return Qt::white;
        case Tone::Good:
            return colours.good;
        case Tone::Busy:
            return colours.busy;
        case Tone::Error:
            return colours.warning;
        case Tone::Surface:
            return colours.surface;
        case Tone::Line:
            return colours.line;
    }
    return {};
}

QString MakeStyleSheet(const QPalette& palette) {
    const Colours& colours = Choose(palette);
    return QString(kStyleSheet)
        .arg(colours.ground, colours.surface, colours.line, colours.text, colours.faint, colours.accent,
             colours.warning, colours.busyGround, colours.goodGround)
        .arg(colours.good, colours.busy);
}

}  // namespace rc
