#include "messenger/windows/PagePolicies.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDesktopServices>
#include <QEvent>
#include <QMessageBox>
#include <QPushButton>

#include "messenger/common/Config.h"
#include "messenger/windows/ExternalBrowser.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/windows/FakeProgram.h"
#include "tests/platform/web/FakePageHost.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using namespace std::chrono_literals;

namespace {

// Stands in for the desktop: notes what it is asked to open.
class Desktop : public QObject {
    Q_OBJECT
public:
    Desktop() {
        for (const char* scheme : kSchemes) QDesktopServices::setUrlHandler(scheme, this, "Open");
    }
    ~Desktop() override {
        for (const char* scheme : kSchemes) QDesktopServices::unsetUrlHandler(scheme);
    }
    QStringList opened;

public Q_SLOTS:
    void Open(const QUrl& url) { opened.append(url.toString(QUrl::FullyEncoded)); }

private:
    static constexpr const char* kSchemes[] = {"http", "https", "file", "qzremote"};
};

class PagePoliciesTest : public ::testing::Test {
protected:
    ManualClock clock_;
    Desktop desktop_;
    FakePageHost page_;
};

TEST_F(PagePoliciesTest, AFailingPageIsRecoveredTwiceAMinuteThenGivenUpOnce) {
    QStringList done;
    ProcessFailedPolicyState state;
    InstallProcessFailedPolicy(
        page_, state, "main", [&] { done += "recover"; }, [&] { done += "give up"; });
    for (int i = 0; i < 4; ++i) page_.FailProcess();
    EXPECT_THAT(done, ElementsAre("recover", "recover", "give up"));

    clock_.Advance(61s);
    page_.FailProcess();
    EXPECT_EQ(done.size(), 4);
    EXPECT_EQ(done.last(), "recover");
}

TEST_F(PagePoliciesTest, ANewWindowOpensInTheBrowserAndADoubleClickOpensOne) {
    InstallNewWindowPolicy(page_, "main");
    page_.RequestNewWindow(QUrl("https://one.example/?q=한글"));
    clock_.Advance(1999ms);
    page_.RequestNewWindow(QUrl("https://one.example/?q=한글"));
    EXPECT_THAT(desktop_.opened, ElementsAre("https://one.example/?q=%ED%95%9C%EA%B8%80"));

    clock_.Advance(1ms);
    page_.RequestNewWindow(QUrl("https://one.example/?q=한글"));
    page_.RequestNewWindow(QUrl("https://two.example/"));
    EXPECT_EQ(desktop_.opened.size(), 3);
}

TEST_F(PagePoliciesTest, OnlyWebAddressesReachTheBrowser) {
    InstallNewWindowPolicy(page_, "main");
    InstallForeignDownloadPolicy(page_, "main");
    for (const char* address : {"file:///etc/passwd", "qzremote://view?nonce=1", "about:blank", ""}) {
        page_.RequestNewWindow(QUrl(address));
        page_.OfferFile(QUrl(address));
    }
    EXPECT_THAT(desktop_.opened, IsEmpty());
    EXPECT_FALSE(IsSafeHttpUrl("https://host/a b"));
    EXPECT_FALSE(IsSafeHttpUrl("https://host/\"--flag"));
}

TEST_F(PagePoliciesTest, AnOutsidePagesFileIsTheBrowsersBusiness) {
    InstallForeignDownloadPolicy(page_, "popup");
    page_.OfferFile(QUrl("https://one.example/report.pdf"));
    EXPECT_THAT(desktop_.opened, ElementsAre("https://one.example/report.pdf"));
}

TEST_F(PagePoliciesTest, AnAddressOpensInTheBrowserThatThePageNamesAndInNoOther) {
    const FakeProgram edge("microsoft-edge", "");
    for (const auto& [url, browser, result] : std::vector<std::tuple<QString, QString, BrowserResult>>{
             {"", "", BrowserResult::NoAddress},
             {"javascript:alert()", "", BrowserResult::NoWebAddress},
             {"https://a b", "edge", BrowserResult::NoWebAddress},
             {"https://a", "firefox", BrowserResult::UnknownBrowser},
             {"https://a", "chrome", BrowserResult::NotInstalled},
             {"HTTPS://a/", "Default", BrowserResult::Success},
             {"https://b/?q=$(id)", " Edge", BrowserResult::Success}}) {
        EXPECT_EQ(OpenInExternalBrowser(url, browser), result) << url.toStdString();
    }
    EXPECT_THAT(desktop_.opened, ElementsAre("https://a/"));
    EXPECT_TRUE(WaitUntil([&] { return edge.GetArguments() == "https://b/?q=$(id)"; }));
}

TEST_F(PagePoliciesTest, OnlyOurPagesStartTheRemoteControlProgramAndItLearnsTheServer) {
    ProvideConfig({[](const QString& key) {
                       return key == "quorvel.rest.base-url" ? QString("https://app.example") : QString();
                   },
                   {}});
    InstallExternalSchemePolicy(page_, "main");
    for (const char* initiator : {"https://evil.example", "https://app.example:444", "null", ""}) {
        page_.Launch(QUrl("qzremote://view?nonce=1"), QUrl(initiator));
    }
    EXPECT_THAT(desktop_.opened, IsEmpty());

    for (const char* address : {"qzremote://view?nonce=1", "qzremote://own", "qzremote://own?be=given"}) {
        for (int click = 0; click < 2; ++click) page_.Launch(QUrl(address), QUrl("https://app.example"));
    }
    page_.Launch(QUrl("qzremote://own"), QUrl("morvane://html"));
    ProvideConfig({});
    EXPECT_THAT(desktop_.opened,
                ElementsAre("qzremote://view?nonce=1&be=https%3A%2F%2Fapp.example%3A443",
                            "qzremote://own?be=https%3A%2F%2Fapp.example%3A443", "qzremote://own?be=given",
                            "qzremote://own?be=https%3A%2F%2Fapp.example%3A443"));
}

TEST_F(PagePoliciesTest, TheUserIsAskedOnceForEachDevice) {
    using enum MediaDevice;
    InstallMediaRequestPolicy(page_);
    const auto request = [&](const std::vector<MediaDevice>& devices, const QString& button) {
        QString outcome;
        page_.RequestMedia(devices, [&](bool isAllowed) { outcome += isAllowed ? "allowed" : "refused"; });
        if (const auto* question = page_.GetWidget()->findChild<QMessageBox*>()) {
            outcome += question->text() + " ";
            for (QAbstractButton* choice : question->buttons()) {
                if (choice->text() == button) choice->click();
            }
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        return outcome;
    };
    EXPECT_EQ(request({Microphone}, "허용"), "MorvaneTalk에서 마이크를 사용하도록 허용할까요? allowed");
    EXPECT_EQ(request({Microphone}, ""), "allowed");
    EXPECT_EQ(request({Microphone, Camera}, "차단"),
              "MorvaneTalk에서 카메라를 사용하도록 허용할까요? refused");
    EXPECT_EQ(request({Microphone, Camera}, ""), "refused");
    EXPECT_EQ(request({Microphone}, ""), "allowed");
}

}  // namespace

#include "PagePoliciesTest.moc"
