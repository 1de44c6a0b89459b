// Says a short Korean phrase when the user is poked. It needs the program espeak-ng; without it, it is
// silent. UI thread.
#pragma once

#include <QProcess>
#include <QString>

#include "platform/Timer.h"

class CPokeVoice {
public:
    ~CPokeVoice() { Stop(); }

    bool IsReady() const;

    // Of these two only a summons may interrupt the other.
    enum class Kind { Poke = 1, Summons = 2 };

    // Begins to speak, and doesn't wait for the end. The level, 1 to 5, says how loudly the phrase complains;
    // a summons says the text, if there is one. False when another phrase goes on, or nothing can be said.
    bool Speak(Kind kind, int level, const QString& text);
    void Stop();

private:
    QProcess speech_;  // runs as long as the phrase is heard
    Kind currentKind_ = Kind::Poke;
    Timer limit_{[this] { Stop(); }};  // a program that hangs would silence all later phrases
};

// What a colleague has written, as far as it can be read aloud: one line of at most 40 characters.
QString MakeSpeakableText(QString text);
