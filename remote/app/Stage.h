// All that the program's window shows: one screen at a time, in the colours of the desktop. UI thread.
#pragma once

#include <QWidget>

namespace rc {

class Stage : public QWidget {
public:
    Stage();

    // Takes the place of the former one, which may still be calling: it goes when the event loop runs.
    void Show(QWidget* screen);
    QWidget* GetScreen() const { return screen_; }

protected:
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void ApplyColours();

    QWidget* screen_ = nullptr;
};

}  // namespace rc
