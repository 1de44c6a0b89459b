// Keeps the text on this PC's clipboard and that on the viewer's the same. What lay here before somebody came
// is never sent. Any thread; nothing here waits for another program.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

class Clipboard;

namespace rc {

class ClipboardSync {
public:
    // `send` may be called on any thread until this object is gone.
    ClipboardSync(Clipboard& clipboard, std::function<void(const std::string& text)> send);
    ~ClipboardSync();
    ClipboardSync(const ClipboardSync&) = delete;
    ClipboardSync& operator=(const ClipboardSync&) = delete;

    // Once a second or more often, while the viewer may read the clipboard.
    void Poll();

    // He may not: next time it begins anew with what lies there then.
    void Pause();

    // What he has copied.
    void Apply(const std::string& text);

private:
    struct State;
    const std::shared_ptr<State> state_;
};

}  // namespace rc
