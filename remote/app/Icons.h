// The small pictures in the screens: "icons/<name>.svg", drawn as sharp as the monitor is, in a colour that
// follows the desktop's theme. UI thread.
#pragma once

#include <QIcon>
#include <QString>
#include <QWidget>

#include "remote/app/Colours.h"

namespace rc {

// For buttons.
QIcon MakeIcon(const QString& name, Tone tone = Tone::Text);

class IconView : public QWidget {
public:
    IconView(const QString& name, int size, Tone tone);

    void Show(const QString& name, Tone tone);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QIcon icon_;
};

}  // namespace rc
