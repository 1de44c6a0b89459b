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
    ApplyColours();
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
