// A real encrypted store in a folder that goes with the test:
//
//     TemporaryStore<CNotiDB> store;
//     store->UpsertNotiJson(...);
#pragma once

#include <QTemporaryDir>
#include <memory>
#include <typeinfo>

#include "messenger/store/Database.h"
#include "messenger/store/DbKeyProvider.h"
#include "tests/platform/FakeKeyring.h"

// Takes no time, unlike a passphrase.
inline constexpr char kTestKey[] = "raw:5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a";

inline void UseTestKey() {
    static FakeKeyring keyring;
    DbKeyProvider::GetInstance().SetSources(kTestKey, keyring);
}

template <typename Store>
class TemporaryStore {
public:
    TemporaryStore() {
        UseTestKey();
        Reopen();
    }

    Store* operator->() { return store_.get(); }
    Store& operator*() { return *store_; }

    // Closes the store; nobody has the file open then.
    void Close() { store_.reset(); }
    // As after a restart of the program.
    void Reopen() {
        Close();
        store_ = std::make_unique<Store>(GetLocation());
    }

    StoreLocation GetLocation() const {
        return {folder_.filePath("store.db"),
                GetTemplateFolder().filePath(typeid(Store).name() + QString(".db")), "kim"};
    }

private:
    // One for the whole test program: a template takes longer to make than to copy.
    static const QTemporaryDir& GetTemplateFolder() {
        static const QTemporaryDir folder;
        return folder;
    }

    QTemporaryDir folder_;
    std::unique_ptr<Store> store_;
};
