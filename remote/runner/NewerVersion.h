// While this program stands by, for weeks perhaps, updates put other versions in its place. One of them takes
// over when the backend refuses this one. UI thread.
#pragma once

namespace rc {

class SingleInstanceOwner;

// What the other one does with its window.
enum class FirstWindow {
    Shown,
    InTray,  // nobody has asked for it
};

// Starts it. False when there is none. This program then ends: the other one waits for that.
bool StartNewerVersion(SingleInstanceOwner& owner, FirstWindow window);

// How this program was started.
FirstWindow GetFirstWindow();

}  // namespace rc
