// What the screens are put together from. Tests find a widget by its object name. UI thread.
#pragma once

#include <QBoxLayout>
#include <QFrame>
#include <QLabel>
#include <QPushButton>
#include <functional>
#include <vector>

#include "remote/app/Icons.h"

namespace rc {

// Plain text, whatever stands in it. The roles are those of Colours.h.
QLabel* MakeText(const QString& text, const char* role);
QLabel* MakeCentredText(const QString& text, const char* role);  // which may take several lines

// One line, cut off with "…" where the room ends.
class CutText : public QLabel {
public:
    CutText(const QString& text, const char* role);

protected:
    void paintEvent(QPaintEvent* event) override;
};

// As wide as its text. A click leaves the keyboard where it was.
QPushButton* MakeButton(const QString& text, const char* role, std::function<void()> onClick);

// With a tip in place of the text, which is also what it is called for those who can't see it.
QPushButton* MakeIconButton(const QString& icon, const QString& tip, std::function<void()> onClick,
                            Tone tone = Tone::Text);

// One below the other, in the middle of a page, and no wider than that.
QWidget* MakeCentredPage(const std::vector<QWidget*>& rows, int maxWidth);

// A frame with that role around them.
QFrame* MakeFrame(const char* role, const std::vector<QWidget*>& rows);

}  // namespace rc
