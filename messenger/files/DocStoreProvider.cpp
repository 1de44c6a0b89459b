#include "messenger/files/DocStoreProvider.h"

#include "messenger/common/Text.h"
#include "messenger/files/PapyraProvider.h"

std::string DocStoreConfig::GetParameter(const QString& name) const {
    const auto found = parameters.find(name);
    return found == parameters.end() ? "" : CStringToUtf8String(found->second);
}

const DocStoreProviders& GetDocStoreProviders() {
    static const DocStoreProviders providers = [] {
        const auto papyra = std::make_shared<const CPapyraProvider>();
        return DocStoreProviders{{papyra->GetName(), papyra}};
    }();
    return providers;
}
