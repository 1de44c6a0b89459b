// Which class stands behind each store of an account. A new store class adds its line to the table in
// StoreFactory.cpp; DBMgr needs no change for it.
#pragma once

#include <memory>

#include "messenger/store/Database.h"

// "chats.db". The template in the common folder has the same name.
QString GetStoreFileName(StoreKind kind);

bool HasStoreClass(StoreKind kind);

// Null when the store can't be opened now, or has no class yet. Any thread.
std::unique_ptr<Database> MakeStore(StoreKind kind, const StoreLocation& location);

// An entry of the table: a null pointer in place of a store that isn't open.
using StoreFactory = std::unique_ptr<Database> (*)(const StoreLocation& location);

template <typename Store>
std::unique_ptr<Database> OpenStore(const StoreLocation& location) {
    auto store = std::make_unique<Store>(location);
    if (store->IsDamaged()) {  // found out just now: the next opening makes a new file
        store.reset();
        store = std::make_unique<Store>(location);
    }
    if (!store->IsOpen()) return nullptr;
    return store;
}

// Puts another class behind a kind, and gives back the one before. For tests, before any store is made.
StoreFactory SetStoreFactory(StoreKind kind, StoreFactory factory);
