// The desktop's clipboard, for files and texts. What lies there stays with the program that put it there,
// which may be slow or hang. So the clipboard has a thread of its own, and nobody waits for another program.
// Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <chrono>
#include <cstdint>
#include <functional>

// A program that says nothing for so long, while its content is asked for, is given up.
inline constexpr int64_t kClipboardPatienceMs = 5000;

class Clipboard {
public:
    virtual ~Clipboard() = default;

    // Another number whenever a program, this one included, has put something there or taken it away. Never
    // waits.
    virtual uint64_t GetChangeCount() const = 0;

    // Both return at once and answer later, once, on the clipboard's thread, which must not be held up. The
    // answer is empty when nothing of the kind is there, or when it doesn't arrive whole.
    virtual void ReadFiles(std::function<void(const QStringList& paths)> onRead) = 0;
    virtual void ReadText(std::function<void(const QString& text)> onRead) = 0;

    // Replace what is there; GetChangeCount() has counted that when they return. They wait for the X server:
    // not for the UI thread. False when there is no clipboard.
    virtual bool WriteFiles(const QStringList& paths) = 0;
    virtual bool WriteText(const QString& text) = 0;

    // Whether exactly these files, written here, are still what any program would paste. Never waits.
    virtual bool HoldsFiles(const QStringList& paths) const = 0;

    // ---- For typing where a text can only be pasted. What the user has copied comes back a second after the
    // last one, and nothing else here tells of them.

    // Puts the text there, and has the keys pressed that paste it once programs know of it. False when none
    // reads it in this time.
    enum class Shortcut { Usual, OfTerminals };  // Shift+Insert, and with Ctrl
    virtual bool Paste(const QString& text, const std::function<void(Shortcut shortcut)>& press,
                       std::chrono::milliseconds patience) = 0;

    // Before anything else is pressed: brings back at once what the user has copied, and waits a moment until
    // programs know of that. The next text replaces what is selected, but not what was so before a click.
    enum class Next { Key, Click };
    virtual void GiveBack(Next next) = 0;

    // ----

    // For the program's end: leaves what was written here to the desktop's clipboard manager, if it takes it
    // within half a second. Nothing is read or written from then on.
    virtual void HandOver() = 0;
};

// The one of this user's session. Without an X server it is always empty and takes nothing.
Clipboard& GetDesktopClipboard();
