// While this program stands by, for weeks perhaps, updates put other versions in its place. One of them takes
// over when the backend refuses this one.
#pragma once

namespace rc {

class SingleInstanceOwner;

// Whether there is one that can start on this machine. Waits for its answer: workers ask.
bool HasNewerVersion();

// What the other one does with its window.
enum class FirstWindow {
    Shown,
    InTray,  // nobody has asked for it
};

// Starts it. This program then ends: the other one waits for that. False when it can't be started. UI thread.
bool StartNewerVersion(SingleInstanceOwner& owner, FirstWindow window);

// How this program was started.
FirstWindow GetFirstWindow();

}  // namespace rc
