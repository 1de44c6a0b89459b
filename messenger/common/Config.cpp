#include "messenger/common/Config.h"

namespace {

ConfigAccess store;

}  // namespace

QString GetConfig(const QString& key) {
    return store.get ? store.get(key) : QString();
}

void SetConfig(const QString& key, const QString& value) {
    if (store.set) store.set(key, value);
}

void ProvideConfig(ConfigAccess access) {
    store = std::move(access);
}
