#include <QDir>
#include <QGuiApplication>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <utility>

#include "bench/Figures.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"
#include "tests/platform/FakeKeyring.h"

namespace {

double longestEvent = 0;

class TimedApplication : public QGuiApplication {
public:
    using QGuiApplication::QGuiApplication;

    bool notify(QObject* receiver, QEvent* event) override {
        if (receiver->thread() != thread()) return QGuiApplication::notify(receiver, event);
        bool isHandled = false;
        const double time = MillisecondsOf([&] { isHandled = QGuiApplication::notify(receiver, event); });
        longestEvent = std::max(longestEvent, time);
        return isHandled;
    }
};

}  // namespace

double TakeLongestEvent() {
    return std::exchange(longestEvent, 0);
}

CChatDB& OpenNewAccount() {
    DBMgr& stores = DBMgr::GetInstance();
    if (const QString last = stores.GetAccountFolder(); !last.isEmpty()) {
        stores.CloseAccountStores();
        QDir(last).removeRecursively();
    }
    SetAccountUserId(kOwnUser);
    stores.InitPath(kOwnUser);
    return *stores.Get<CChatDB>();
}

void PrintRow(const char* name, double ours, double bare) {
    std::printf("%-24s%12.4g, bare %12.4g, ratio %.2f\n", name, ours, bare, ours / bare);
    std::fflush(stdout);
}

int main(int argc, char** argv) {
    const TimedApplication application(argc, argv);
    const QTemporaryDir folder;
    qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
    FakeKeyring keyring;
    DbKeyProvider::GetInstance().SetSources("raw:" + QString("5a").repeated(32), keyring);
    MeasureFirstSync();
    MeasureOpenRoom();
    MeasureRoomQuestions();
}
