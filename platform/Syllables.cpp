#include "platform/Syllables.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QInputMethodEvent>

namespace {

bool IsEmpty(const QInputMethodEvent& input) {
    return input.preeditString().isEmpty() && input.commitString().isEmpty() &&
           input.replacementLength() == 0;
}

}  // namespace

Syllables::Syllables() {
    qApp->installEventFilter(this);
}

bool Syllables::eventFilter(QObject* receiver, QEvent* event) {
    const QEvent::Type type = event->type();
    const bool isLeaving = type == QEvent::MouseButtonPress || type == QEvent::FocusAboutToChange;
    if (isLeaving && receiver->isWindowType()) PutIntoText();
    if (type != QEvent::InputMethod) return false;
    auto& input = static_cast<QInputMethodEvent&>(*event);
    if (IsRepeated(input) || (receiver->inherits("QQuickWidget") && !PrepareForPage(input))) return true;
    underlined_ = input.preeditString();
    return false;
}

void Syllables::PutIntoText() {
    if (underlined_.isEmpty()) return;
    const QString ended = underlined_;
    QGuiApplication::inputMethod()->commit();  // ibus gives it to the text only so,
    QGuiApplication::inputMethod()->reset();   // and fcitx5 only so
    ended_ = ended;
}

// ibus brings once more what was ended, or twice.
bool Syllables::IsRepeated(const QInputMethodEvent& input) {
    if (!input.preeditString().isEmpty()) ended_.clear();
    return !input.commitString().isEmpty() && input.commitString() == ended_;
}

// False when the page must not get it.
bool Syllables::PrepareForPage(QInputMethodEvent& input) const {
    // A word that becomes Hanja is replaced from some way before the underlined text. The engine counts from
    // its end.
    if (input.replacementLength() > 0) {
        const int start = input.replacementStart() - static_cast<int>(underlined_.size());
        input.setCommitString(input.commitString(), start, input.replacementLength());
    }
    if (!IsEmpty(input)) return true;
    // The engine ends the underlining only when it has posted such an event to itself. By then ibus-hangul
    // may have begun the next syllable, which would be gone. The posted one is known by a mark that means
    // nothing to the engine.
    constexpr int kMark = 1;
    const bool isPosted = input.replacementStart() == kMark;
    input.setCommitString({}, kMark, 0);
    return !isPosted || underlined_.isEmpty();
}
