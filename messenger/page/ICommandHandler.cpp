#include "messenger/page/ICommandHandler.h"

void ICommandHandler::Reset() {
    session_ = std::make_unique<UiAnchor>();
    OnReset();
}
