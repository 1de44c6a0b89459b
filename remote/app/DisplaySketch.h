// The monitors as they stand beside each other, each a button. UI thread.
#pragma once

#include <QWidget>
#include <functional>

#include "remote/common/Json.h"

namespace rc {

class DisplaySketch : public QWidget {
public:
    // Of what "listShareSources" has answered. The one that is shown already is marked; -1 when there is
    // none.
    DisplaySketch(const rcjson::Value& sources, int64_t shownId, std::function<void(int64_t id)> onChosen);
};

}  // namespace rc
