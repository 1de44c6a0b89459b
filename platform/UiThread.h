// The way from any thread back to the UI thread. Calls run there one after the other, in the order in which
// they were posted.
#pragma once

#include <functional>
#include <memory>

// For functions that only the UI thread may call: a development build ends when another one does.
void ExpectUiThread();

// A member of every object that takes posted calls. Calls for an object that is gone are destroyed unrun.
class UiAnchor {
public:
    // What a worker keeps of the receiver: copyable, usable on any thread, and empty by default (calls posted
    // to an empty target are dropped).
    class Target {
    public:
        Target() = default;

        // Whether the receiver is still there. The answer is only good on the UI thread.
        bool IsAlive() const {
            ExpectUiThread();
            return !life_.expired();
        }

    private:
        friend class UiAnchor;
        explicit Target(std::weak_ptr<const bool> life) : life_(std::move(life)) {}
        std::weak_ptr<const bool> life_;
    };

    UiAnchor() = default;
    UiAnchor(const UiAnchor&) = delete;
    UiAnchor& operator=(const UiAnchor&) = delete;

    Target GetTarget() const { return Target(life_); }

private:
    std::shared_ptr<const bool> life_ = std::make_shared<const bool>(true);
};

// Runs the call. Exceptions from it are logged and end here: the event loop can't take them.
void RunGuarded(const std::function<void()>& call);

// Runs the call on the UI thread, guarded, and never before this function has returned. It is destroyed
// there, too; once the application has ended, at once.
void PostToUi(UiAnchor::Target receiver, std::function<void()> call);
