#include "messenger/page/WindowCapsRegistry.h"

WindowCapsRegistry& WindowCapsRegistry::Instance() {
    static WindowCapsRegistry registry;
    return registry;
}

bool WindowCapsRegistry::SetWindowBurnCaps(WindowId window, const QString& docGen, BurnCaps caps) {
    if (caps == BurnCaps::No) return Forget(window);
    const bool isNew = docGens_.insert_or_assign(window, docGen).second;
    if (isNew && onChanged_) onChanged_();
    return isNew;
}

bool WindowCapsRegistry::Forget(WindowId window) {
    const bool wasThere = docGens_.erase(window) != 0;
    if (wasThere && onChanged_) onChanged_();
    return wasThere;
}

QString WindowCapsRegistry::GetWindowDocGen(WindowId window) const {
    const auto docGen = docGens_.find(window);
    return docGen == docGens_.end() ? QString() : docGen->second;
}
