// A bridge with a page and a window to talk to, and a session whose servers the test plays. A test adds its
// own commands and handlers as extensions, before the first request makes the bridge.
#pragma once

#include <gtest/gtest.h>

#include <QJSEngine>
#include <QStringList>
#include <memory>

#include "messenger/bridge/ServerSession.h"
#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/login/CredentialStore.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "tests/messenger/net/FakeNetwork.h"
#include "tests/messenger/page/FakeMainWindow.h"
#include "tests/platform/FakeKeyring.h"
#include "tests/platform/web/FakePageHost.h"

class BridgeTest : public ::testing::Test {
protected:
    BridgeTest() { page.Load(QUrl("https://front.example/")); }

    CWebView2Bridge& Bridge() {
        if (!bridge) {
            bridge = std::make_unique<CWebView2Bridge>(session, credentials, popups, toast, extensions);
            bridge->Attach(page, window);
        }
        return *bridge;
    }

    // The page functions that the program has called since the last time, in order, as "name(argument)".
    QStringList TakeCalls() { return TakeCalls(page); }
    static QStringList TakeCalls(FakePageHost& page) {
        QJSEngine engine;
        engine.evaluate(
            "calls = [];"
            "window = new Proxy({}, {get: (_, name) => value => "
            "    calls.push(name + '(' + JSON.stringify(value) + ')')});");
        for (const QString& script : page.scripts) {
            const QJSValue result = engine.evaluate(script);
            EXPECT_FALSE(result.isError()) << script.toStdString() << ": " << result.toString().toStdString();
        }
        page.scripts.clear();
        return engine.evaluate("calls").toVariant().toStringList();
    }

    QStringList CallsAfter(const QString& request) {
        Bridge();
        page.SendMessage(request);
        return TakeCalls();
    }

    FakeNetwork servers;
    ServerSession session{{&servers.transport, servers.sendHttp}};
    KelClient& kelClient = session.GetKelClient();
    CHttpClient& httpClient = session.GetHttpClient();
    CUserDirectory& userDirectory = session.GetUserDirectory();
    FakeKeyring keyring;
    CredentialStore credentials{keyring};

    FakePageHost page;
    FakeMainWindow window;
    std::vector<FakePageHost*> popupPages;  // of the windows that are open
    CPopupWindowPool popups{[this] {
        auto popupPage = std::make_unique<FakePageHost>();
        popupPages.push_back(popupPage.get());
        return popupPage;
    }};
    FakePageHost* toastPage = nullptr;  // from the first card to the sign-out
    CNotificationFrame toast{[this] {
        auto newPage = std::make_unique<FakePageHost>();
        toastPage = newPage.get();
        return newPage;
    }};
    CExtensionRegistry extensions;
    std::unique_ptr<CWebView2Bridge> bridge;
};
