#include "messenger/common/AppSettings.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

namespace {

class AppSettingsTest : public testing::Test {
protected:
    AppSettings Read(const QByteArray& text) {
        Write(text);
        return AppSettings(path_);
    }
    void Write(const QByteArray& text) {
        QFile file(path_);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    }

    QTemporaryDir folder_;
    QString path_ = folder_.filePath("app.ini");
};

}  // namespace

TEST_F(AppSettingsTest, ReadsWhatAnOrganisationWrites) {
    AppSettings settings = Read(
        "\xEF\xBB\xBF; settled in March\r\n"
        "[APP]\r\n"
        " displayName = \"가온 메신저, 본사\" \r\n"
        "displayName=second\r\n"
        "vendor=Acme\r\n"
        "launchAfterInstall=0\r\n"
        "[server]\r\n"
        "restUrl=https://talk.example/a?b=c;d\r\n"
        ";skin=other\r\n");

    EXPECT_EQ(settings.GetDisplayName(), "가온 메신저, 본사");
    EXPECT_EQ(settings.GetUsersFolderName(), "users/Acme");
    EXPECT_EQ(settings.GetRestUrl(), "https://talk.example/a?b=c;d");
    EXPECT_EQ(settings.GetSkin(), "qz");
    EXPECT_TRUE(settings.IsLaunchAfterInstallDisabled());
}

TEST_F(AppSettingsTest, KeepsNumbersInTheirRanges) {
    struct Case {
        QByteArray written;
        int probeMs, stallMs, disableGpu;
    };
    for (const Case& expected : {Case{"", 1000, 6000, 0}, Case{"-5", 0, 1000, 0}, Case{"10", 10, 1000, 3},
                                 Case{"99999999999999999999", 30000, 120000, 3}, Case{"2 fast", 2, 1000, 2},
                                 Case{"fast", 0, 1000, 0}}) {
        const QByteArray& value = expected.written;
        const AppSettings settings =
            Read("[dev]\npopupProbeMs=" + value + "\npopupStallMs=" + value + "\ndisableGpu=" + value);
        EXPECT_EQ(settings.GetPopupProbeMs(), expected.probeMs) << value.constData();
        EXPECT_EQ(settings.GetPopupStallMs(), expected.stallMs) << value.constData();
        EXPECT_EQ(settings.GetDisableGpu(), expected.disableGpu) << value.constData();
    }
}

TEST_F(AppSettingsTest, WithoutTheFileKeepsTheDefaultsAndAsksForTheServerAgain) {
    AppSettings settings(path_);
    EXPECT_EQ(settings.GetDisplayName(), "MorvaneTalk");
    EXPECT_EQ(settings.GetUsersFolderName(), "users");
    EXPECT_EQ(settings.GetRestUrl(), "");
    EXPECT_FALSE(settings.IsLaunchAfterInstallDisabled());
    EXPECT_TRUE(settings.IsCollectDiskCheckEnabled());

    Write("[app]\ndisplayName=Late\n[server]\nrestUrl=https://first\n[dev]\ndbReopenOnRelogin=1");
    EXPECT_EQ(settings.GetDisplayName(), "MorvaneTalk");
    EXPECT_EQ(settings.GetRestUrl(), "https://first");
    EXPECT_EQ(settings.GetDevString("dbReopenOnRelogin"), "1");

    Write("[server]\nrestUrl=https://second");
    EXPECT_EQ(settings.GetRestUrl(), "https://first");
}
