#include "remote/app/Stage.h"

#include <QEvent>
#include <QVBoxLayout>
#include <utility>

#include "remote/app/Colours.h"
#include "remote/app/Widgets.h"

namespace rc {

Stage::Stage() {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
}

void Stage::Show(QWidget* screen) {
    Replace(screen_, screen, *layout());
    screen_->setFocus();
    ApplyColours();
}

// Without a widget that has the keyboard, Qt would give it to the first button: somebody who is typing could
// press it.
bool Stage::event(QEvent* event) {
    if (event->type() == QEvent::WindowActivate && screen_ && !window()->focusWidget()) screen_->setFocus();
    return QWidget::event(event);
}

void Stage::changeEvent(QEvent* event) {
    if (event->type() == QEvent::PaletteChange) ApplyColours();
    QWidget::changeEvent(event);
}

// Not to this widget itself: it would no longer hear when the desktop's theme changes.
void Stage::ApplyColours() {
    const QString style = MakeStyleSheet(palette());
    if (screen_ && screen_->styleSheet() != style) screen_->setStyleSheet(style);
}

}  // namespace rc
