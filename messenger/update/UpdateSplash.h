// The small window that people see while an update is applied: a picture, a bar and how far it has come.
// Shown from construction to destruction. UI thread.
#pragma once

#include <QColor>
#include <QImage>
#include <QWidget>

class UpdateSplash : public QWidget {
public:
    // With the picture "launcher.png" of this folder, whose size is then the window's.
    explicit UpdateSplash(const QString& programDir);

    void SetProgress(int percent);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const QImage picture_;
    int percent_ = 0;
};

// "#rrggbb" or "#rrggbbaa", with or without the "#"; anything else gives the fallback.
QColor ParseHexColor(const QString& text, const QColor& fallback);
