#include "messenger/page/FrontendSearch.h"

#include <gtest/gtest.h>

#include <QMap>

#include "messenger/common/Config.h"
#include "messenger/page/FrontendUrls.h"
#include "tests/messenger/common/TemporarySettings.h"

// A server moves, and later once more. What goes to an address where none is left may be swallowed by a
// firewall, and each start that asks there first takes long.
TEST(FrontendSearch, BeginsEachStartAtTheInstallationsServerUnlessOnlyThatOfTheSettingsHadThePage) {
    const TemporarySettings settings("[server]\nrestUrl=https://installed\n");
    QMap<QString, QString> config;
    ProvideConfig({[&](const QString& key) { return config.value(key); },
                   [&](const QString& key, const QString& value) { config[key] = value; }});
    struct Start {
        QString configured;
        QString hasPage;
        QString askedFirst;
    };
    const QString installed = "https://installed", moved = "https://moved",
                  movedAgain = "https://moved-again";
    for (const auto& [configured, hasPage, askedFirst] :
         std::vector<Start>{{"", installed, installed},
                            {moved, installed, installed},
                            {moved, moved, installed},
                            {moved, moved, moved},
                            {moved, installed, moved},
                            {moved, installed, installed},
                            {moved, moved, installed},
                            {movedAgain, movedAgain, installed},
                            {movedAgain, movedAgain, movedAgain},
                            {installed, installed, installed}}) {
        config["quorvel.rest.base-url"] = configured;
        FrontendSearch search;
        search.BeginAtStart();
        const auto getServer = [&] { return GetUrlOrigin(search.GetUrl("index.html")); };
        EXPECT_EQ(getServer(), askedFirst) << configured.toStdString() << " " << hasPage.toStdString();
        if (getServer() != hasPage) search.TurnToOtherServer();
        EXPECT_EQ(getServer(), hasPage);
        search.OnFound();
    }
    ProvideConfig({});
}
