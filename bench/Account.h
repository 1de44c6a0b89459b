// Accounts for benchmarks of features: the stores lie in a folder that is gone afterwards.
#pragma once

#include <QDir>
#include <QTemporaryDir>

#include "messenger/common/ProcessState.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"
#include "tests/platform/FakeKeyring.h"

// To be made once, before the first account.
class BenchFolder {
public:
    BenchFolder() {
        qputenv("XDG_CONFIG_HOME", folder_.path().toUtf8());
        DbKeyProvider::GetInstance().SetSources("raw:" + QString("5a").repeated(32), keyring_);
    }

private:
    const QTemporaryDir folder_;
    FakeKeyring keyring_;
};

// This user signs in on a machine that knows nothing of him.
template <typename Store>
Store& OpenNewAccount(const QString& userId) {
    DBMgr& stores = DBMgr::GetInstance();
    if (const QString last = stores.GetAccountFolder(); !last.isEmpty()) {
        stores.CloseAccountStores();
        QDir(last).removeRecursively();
    }
    SetAccountUserId(userId);
    stores.InitPath(userId);
    return *stores.Get<Store>();
}
