#include "platform/Task.h"

#include <QDebug>

void Tasks::Run(Task<void> task) {
    ExpectUiThread();
    running_.push_back(Guard(std::move(task)));
    running_.back().frame_.resume();
}

Task<void> Tasks::Guard(Task<void> task) {
    try {
        co_await task;
    } catch (const std::exception& error) {
        qWarning("A task threw: %s", error.what());
    } catch (...) {
        qWarning("A task threw");
    }
    // Whoever has resumed it is still on the stack.
    PostToUi(anchor_.GetTarget(), [this] {
        std::erase_if(running_, [](const Task<void>& ended) { return ended.frame_.done(); });
    });
}
