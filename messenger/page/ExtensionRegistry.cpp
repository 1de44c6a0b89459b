#include "messenger/page/ExtensionRegistry.h"

CExtensionRegistry& CExtensionRegistry::Instance() {
    static CExtensionRegistry registry;
    return registry;
}
