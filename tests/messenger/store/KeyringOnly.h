// A machine where the keyring alone has the stores' key, before the messenger's first start:
//
//     FakeKeyring keyring;
//     const KeyringOnly machine(keyring);
#pragma once

#include <QDir>

#include "messenger/common/ProcessState.h"
#include "messenger/store/DBMgr.h"
#include "tests/messenger/store/TemporaryStore.h"

class KeyringOnly {
public:
    explicit KeyringOnly(Keyring& keyring) {
        BeginAnew([&] { DbKeyProvider::GetInstance().SetSources("", keyring); });
    }
    ~KeyringOnly() { BeginAnew(UseTestKey); }

private:
    static void BeginAnew(const std::function<void()>& setKey) {
        DBMgr::GetInstance().Shutdown();
        GetAppExitingFlag() = false;
        QDir(DBMgr::GetCommonFolder()).removeRecursively();
        setKey();
        DBMgr::GetInstance().OpenCommonStore();
    }
};
