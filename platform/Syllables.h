// While it lives, the syllable that an input method has underlined goes into the text before a click, or
// another window, can change where it belongs, and only once; and web pages show it until then. UI thread.
#pragma once

#include <QObject>
#include <QString>

class QInputMethodEvent;

class Syllables : public QObject {
public:
    Syllables();

    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void PutIntoText();
    bool IsRepeated(const QInputMethodEvent& input);
    bool PrepareForPage(QInputMethodEvent& input) const;

    QString underlined_;
    QString ended_;  // by us, and nothing has been underlined since
};
