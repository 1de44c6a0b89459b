// Where the main page goes, and the error page that covers it when it doesn't get there.

#include "messenger/net/ServerAddress.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/store/DBMgr.h"
#include "tests/messenger/common/TemporarySettings.h"
#include "tests/messenger/shell/FrameFixture.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class Navigation : public FrameFixture {
protected:
    Navigation() {
        page_->answer = [this](const QString&) { return rootProbe_; };
    }

    // The reason that the error page shows; empty while the main page is seen.
    QString ShownError() {
        if (pages_.size() < 2 || !pages_[1]->GetWidget()->isVisible()) return {};
        return pages_[1]->address.query().section('&', 0, 0).section('=', 1);
    }

    bool Navigate(const QString& address = "https://front.example/index.html") {
        return page_->StartNavigation({.address = address});
    }

    QString rootProbe_ = "\"1\"";
};

}  // namespace

TEST_F(Navigation, ShowsWhyThePageCannotBeSeen) {
    for (const auto& [result, reason] : std::vector<std::pair<NavigationResult, QString>>{
             {{}, ""},
             {{.error = LoadError::Cancelled}, ""},
             {{.error = LoadError::Disconnected}, "network"},
             {{.error = LoadError::TimedOut}, "timeout"},
             {{.error = LoadError::Other}, "unavailable"},
             {{}, ""},
             {{.httpStatus = 503}, "unavailable"},
             {{.httpStatus = 403}, ""},
             {{.error = LoadError::Other, .httpStatus = 500}, "unavailable"}}) {
        page_->CompleteNavigation(result);
        EXPECT_EQ(ShownError(), reason) << result.httpStatus << " " << static_cast<int>(result.error);
    }
}

TEST_F(Navigation, DoesNotWaitForAServerThatSaysNothing) {
    clock_.Advance(std::chrono::seconds(15));
    EXPECT_EQ(ShownError(), "timeout");
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
}

TEST_F(Navigation, KeepsTheErrorUntilTheFrontEndStands) {
    page_->CompleteNavigation({.error = LoadError::TimedOut});
    rootProbe_ = "\"0\"";
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "timeout");
    rootProbe_ = "\"1\"";
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
}

TEST_F(Navigation, CoversAPageThatCameInPlaceOfTheFrontEndAndNoOther) {
    rootProbe_ = "\"0\"";
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "unavailable");

    rootProbe_ = "\"1\"";
    page_->CompleteNavigation();
    rootProbe_ = "\"0\"";
    page_->address = QUrl("https://front.example/report.html");
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
}

TEST_F(Navigation, GivesAPageUpThatCrashesAgainAndAgain) {
    page_->CompleteNavigation();
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(ShownError(), "");
        page_->FailProcess();
    }
    EXPECT_EQ(page_->reloads, 2);
    EXPECT_EQ(ShownError(), "render-crash");

    pages_[1]->FailProcess();
    EXPECT_EQ(pages_[1]->reloads, 1) << "the error page, too, must not stay empty";

    pages_[1]->Launch(QUrl("qzmaint://retry"), {});
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
    page_->FailProcess();
    EXPECT_EQ(page_->reloads, 3) << "after another try by the user";
}

TEST_F(Navigation, StopsAPageThatLoadsItselfOverAndOverUntilTheUserTriesAgain) {
    const QUrl appPage = page_->address;
    page_->CompleteNavigation();
    for (int i = 0; i < 6; ++i) EXPECT_TRUE(Navigate());
    EXPECT_TRUE(page_->StartNavigation({.address = QUrl("https://front.example/"), .isRedirect = true}));
    EXPECT_TRUE(Navigate("qzremote://open"));
    EXPECT_FALSE(Navigate());
    EXPECT_EQ(ShownError(), "reload-loop");
    clock_.Advance(std::chrono::hours(1));
    EXPECT_FALSE(Navigate());

    page_->address.clear();
    pages_[1]->Launch(QUrl("QZMAINT://Retry/"), {});
    EXPECT_EQ(page_->address, appPage);
    EXPECT_TRUE(Navigate());
}

TEST_F(Navigation, CountsOnlyWhatFollowsInAHurry) {
    for (int i = 0; i < 20; ++i) {
        EXPECT_TRUE(Navigate());
        clock_.Advance(std::chrono::milliseconds(1700));
    }
}

TEST_F(Navigation, LeavesTheErrorPageWhereItIs) {
    page_->CompleteNavigation({.error = LoadError::Other});
    EXPECT_TRUE(pages_[1]->StartNavigation({.address = pages_[1]->address}));
    EXPECT_FALSE(pages_[1]->StartNavigation({.address = QUrl("https://front.example/")}));
    EXPECT_FALSE(pages_[1]->StartNavigation({.address = QUrl("morvane://html/other.html")}));
    page_->address.clear();
    pages_[1]->Launch(QUrl("qzmaint://format"), {});
    EXPECT_EQ(page_->address, QUrl());
    EXPECT_EQ(ShownError(), "unavailable");
}

// It goes on trying, unseen.
TEST_F(Navigation, LeavesThePageAloneThatStandsAgain) {
    page_->CompleteNavigation({.error = LoadError::Other});
    page_->CompleteNavigation();
    page_->address.clear();
    pages_[1]->Launch(QUrl("qzmaint://retry"), {});
    EXPECT_EQ(page_->address, QUrl());
}

TEST_F(Navigation, ServesTheErrorPagesCaption) {
    page_->CompleteNavigation({.error = LoadError::Other});
    pages_[1]->SendMessage("not JSON");
    pages_[1]->SendMessage(R"({"action":"finishApp"})");
    EXPECT_EQ(exits_, 0);
    pages_[1]->SendMessage(R"({"action":"windowMinimize"})");
    EXPECT_TRUE(frame_.isMinimized());
}

TEST_F(Navigation, LoadsThePageOnceWithoutAVersionThatTheServerLacks) {
    UseTestKey();
    DBMgr::GetInstance().OpenCommonStore();
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://front.example");
    DBMgr::GetInstance().SetConfig("FRONTEND_VERSION", "ver-9");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    const QUrl ownAddress = page_->address;
    EXPECT_TRUE(ownAddress.path().endsWith("/ver-9/index.html"));

    page_->address = QUrl("https://elsewhere.example/a-dead-link");
    page_->CompleteNavigation({.error = LoadError::Other, .httpStatus = 404});
    EXPECT_EQ(ShownError(), "unavailable");
    EXPECT_EQ(GetEffectiveFrontendVersion(), "ver-9");

    page_->address = ownAddress;
    page_->CompleteNavigation();
    page_->CompleteNavigation({.error = LoadError::Other, .httpStatus = 404});
    EXPECT_FALSE(page_->address.path().contains("ver-9"));
    EXPECT_EQ(ShownError(), "");
    page_->CompleteNavigation({.error = LoadError::Other, .httpStatus = 404});
    EXPECT_EQ(ShownError(), "unavailable");
    DBMgr::GetInstance().ResetServerConfig();
}

TEST_F(Navigation, ForgetsWhatTheServerLacksOnceThePageStandsWithoutIt) {
    UseTestKey();
    DBMgr& stores = DBMgr::GetInstance();
    stores.OpenCommonStore();
    stores.SetConfig("quorvel.rest.base-url", "https://front.example");
    stores.SetConfig("FRONTEND_SKIN", "blue");
    stores.SetConfig("FRONTEND_VERSION", "ver-9");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    const auto getPath = [&] { return page_->address.path(); };
    EXPECT_EQ(getPath(), "/static/blue/ver-9/index.html");

    // A server that is being worked on says the same of every address.
    rootProbe_ = "\"0\"";
    page_->CompleteNavigation({.httpStatus = 403});
    EXPECT_EQ(getPath(), "/static/blue/index.html");
    page_->CompleteNavigation();
    EXPECT_EQ(getPath(), "/static/qz/index.html");
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "unavailable");
    pages_[1]->Launch(QUrl("qzmaint://retry"), {});
    EXPECT_EQ(getPath(), "/static/blue/ver-9/index.html");

    page_->CompleteNavigation({.httpStatus = 404});
    rootProbe_ = "\"1\"";
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://front.example/static/blue/index.html");

    page_->CompleteNavigation({.httpStatus = 404});  // loaded anew
    page_->CompleteNavigation();
    EXPECT_EQ(GetFrontendSkin(), "");
    stores.ResetServerConfig();
}

TEST_F(Navigation, FindsThePageAtTheServersOtherAddress) {
    UseTestKey();
    DBMgr::GetInstance().OpenCommonStore();
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://front.example");
    const TemporarySettings settings("[server]\nrestUrl=https://app.example\n");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    const auto getHost = [&] { return page_->address.host(); };

    const auto retry = [&] { pages_[1]->Launch(QUrl("qzmaint://retry"), {}); };

    page_->CompleteNavigation({.error = LoadError::Other});
    EXPECT_EQ(getHost(), "app.example");
    EXPECT_EQ(ShownError(), "") << "the user needn't know";
    page_->CompleteNavigation({.httpStatus = 503});
    EXPECT_EQ(ShownError(), "unavailable");
    for (const char* host : {"front.example", "app.example", "front.example"}) {
        retry();
        EXPECT_EQ(getHost(), host) << "one that says nothing must not keep the other from its turn";
    }
    page_->CompleteNavigation();
    EXPECT_EQ(GetRestBaseUrl(), "https://front.example");

    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://new.example");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    clock_.Advance(std::chrono::seconds(15));
    EXPECT_EQ(ShownError(), "timeout");
    retry();
    page_->CompleteNavigation();
    EXPECT_EQ(ShownError(), "");
    EXPECT_EQ(GetRestBaseUrl(), "https://app.example") << "where other windows find their pages, too";

    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://slow.example");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    page_->StartDocument();
    clock_.Advance(std::chrono::minutes(1));
    EXPECT_EQ(ShownError(), "");
    DBMgr::GetInstance().ResetServerConfig();
}

TEST_F(Navigation, ForgetsAVersionThatTheServerLacksAlsoWhenItLeadsToAnother) {
    UseTestKey();
    DBMgr::GetInstance().OpenCommonStore();
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://front.example");
    DBMgr::GetInstance().SetConfig("FRONTEND_VERSION", "gone");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    page_->CompleteNavigation({.httpStatus = 404});
    page_->address = page_->address.toString().replace("index.html", "ver-2/index.html");
    page_->CompleteNavigation();
    EXPECT_FALSE(frame_.NavigateToIndexIfChanged()) << "it would be loaded anew whenever the line comes back";
    DBMgr::GetInstance().ResetServerConfig();
}

TEST_F(Navigation, LoadsNothingAnewWhenTheServerHasLedToTheRightVersion) {
    UseTestKey();
    DBMgr::GetInstance().OpenCommonStore();
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://front.example");
    DBMgr::GetInstance().SetConfig("FRONTEND_VERSION", "ver-1");
    ASSERT_TRUE(frame_.NavigateToIndexIfChanged());
    page_->address = page_->address.toString().replace("ver-1", "ver-2");
    page_->CompleteNavigation();
    DBMgr::GetInstance().SetConfig("FRONTEND_VERSION", "ver-2");
    EXPECT_FALSE(frame_.NavigateToIndexIfChanged());
    DBMgr::GetInstance().ResetServerConfig();
}
