// What the screens are put together from. Tests find a widget by its object name. UI thread.
#pragma once

#include <QBoxLayout>
#include <QDialog>
#include <QFrame>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <functional>
#include <vector>

#include "remote/app/Icons.h"

namespace rc {

// Plain text, whatever stands in it. The roles are those of Colours.h.
QLabel* MakeText(const QString& text, const char* role);
QLabel* MakeParagraph(const QString& text, const char* role);    // which may take several lines
QLabel* MakeCentredText(const QString& text, const char* role);  // the same

// For a tool tip that shows the text as it is. Qt would guess whether it is HTML.
QString MakeTip(const QString& text);

// The widget, once it has its object name.
template <typename Widget>
Widget* WithKey(const char* key, Widget* widget) {
    widget->setObjectName(key);
    return widget;
}

// For a widget that is there already.
void SetRole(QWidget* widget, const char* role);

// A line or a few, cut off with "…" where the room ends. For what comes from outside, and may be of any
// length.
class CutText : public QLabel {
public:
    CutText(const QString& text, const char* role, int maxLines = 1);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QStringList Cut(int width) const;

    int maxLines_;
};

// Ignores the second half of a double click: by then, another button may have taken the place of the first.
class SingleClickButton : public QPushButton {
protected:
    void mouseDoubleClickEvent(QMouseEvent*) override {}
};

// As wide as its text. A click leaves the keyboard where it was.
QPushButton* MakeButton(const QString& text, const char* role, std::function<void()> onClick);

// With a tip in place of the text, which is also what it is called for those who can't see it.
QPushButton* MakeIconButton(const QString& icon, const QString& tip, std::function<void()> onClick,
                            Tone tone = Tone::Text);

// Side by side, with some room above.
QWidget* MakeButtonRow(const std::vector<QPushButton*>& buttons);

// A button as large as what it tells, with a picture before that and one behind it; the first may be null.
class CardButton : public SingleClickButton {
public:
    CardButton(QWidget* before, const QString& title, const QString& description, QWidget* behind);

    QSize sizeHint() const override { return layout()->sizeHint(); }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override { return layout()->heightForWidth(width); }
};

// A setting: on or off.
class Switch : public CardButton {
public:
    Switch(const QString& title, const QString& description, QWidget* before = nullptr);
};

// Something is under way.
class Spinner : public QWidget {
public:
    explicit Spinner(int size);

protected:
    void timerEvent(QTimerEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    int angle_ = 0;
};

// One below the other, from the left edge on.
QWidget* MakeColumn(const std::vector<QWidget*>& rows);

// One below the other, in the middle of a page, and no wider than that.
QWidget* MakeCentredPage(const std::vector<QWidget*>& rows, int maxWidth);

// Gives all of a widget's room to what it contains.
void Fill(QWidget& widget, QWidget* content);

// For what may be higher than the window.
QScrollArea* MakeScrollArea(QWidget* content);

// Asks in a window of its own, by "취소" and a button with that text, and holds nothing up. It goes with the
// answer, which accepted() and rejected() tell.
enum class EnterMeans { Cancel, Accept };
QDialog* MakeDialog(QWidget* parent, const QString& title, const std::vector<QWidget*>& rows,
                    const QString& accept, EnterMeans enterMeans);

// Before a widget is hidden: Qt would give the keyboard to the next button, and somebody who is typing could
// press it.
void LetGoOfKeyboard(QWidget& widget);

// Puts a widget into the layout, in the place of a former one, and shows it at once; either may be null. The
// former one may still be calling, so it goes when the event loop runs.
void Replace(QWidget*& former, QWidget* widget, QLayout& layout);

// A frame with that role around them.
QFrame* MakeFrame(const char* role, const std::vector<QWidget*>& rows);

}  // namespace rc
