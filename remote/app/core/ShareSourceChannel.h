// What of this PC is shown, on the channel "core": asks the runner for what there is, and tells it what the
// user has chosen. UI thread.
#pragma once

#include <functional>
#include <vector>

#include "platform/UiThread.h"
#include "remote/app/core/ShareSource.h"
#include "remote/common/MethodChannel.h"

namespace rc {

// What the user has chosen last, for the next time that he is asked.
struct ShareSourceSelection {
    std::vector<ShareSource> approved{};
    bool keepAwake = false;  // this PC, while it is shown
};

class ShareSourceChannel {
public:
    explicit ShareSourceChannel(MethodChannel::End& core) : channel_(core) {}  // outlives it

    // The answer is an error when the runner can't list them; then there is no list.
    using OnList = std::function<void(const MethodAnswer& answer, const ShareSourceList& list)>;
    void List(OnList onList);

    // The viewer sees the first one, and may change to the others that are approved: none stands for that one
    // alone. The selection is kept once the runner has taken it.
    void Select(const ShareSource& chosen, ShareSourceSelection selection, MethodChannel::Reply onAnswer);

    void KeepCardOffSharedWindow();

    ShareSourceSelection selection;

private:
    MethodChannel::End& channel_;
    IconCache icons_;
    UiAnchor anchor_;
};

}  // namespace rc
