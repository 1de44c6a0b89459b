#include "messenger/page/Preferences.h"

#include <gtest/gtest.h>

#include <QMap>

#include "messenger/common/Config.h"

namespace {

class PreferencesTest : public testing::Test {
protected:
    PreferencesTest() {
        ProvideConfig({[this](const QString& key) { return config_.value(key); },
                       [this](const QString& key, const QString& value) { config_[key] = value; }});
    }
    ~PreferencesTest() override { ProvideConfig({}); }

    QMap<QString, QString> config_;
};

}  // namespace

TEST_F(PreferencesTest, AreTheDefaultWhenTheStoredValueIsNoneOfTheirs) {
    for (const auto& [stored, factor] : std::vector<std::pair<QString, double>>{
             {"", 1}, {"large", 1}, {"-1", 1}, {"nan", 1}, {"0.5", 0.75}, {"1.25", 1.25}, {"2", 1.5}}) {
        config_["zoomFactor"] = stored;
        EXPECT_EQ(GetZoomFactor(), factor) << stored.toStdString();
    }
    for (const auto& [stored, position] : std::vector<std::pair<QString, QString>>{
             {"top-left", "top-left"}, {"Top-Left", "bottom-right"}, {"", "bottom-right"}}) {
        config_["morvanetalk.notification.position"] = stored;
        EXPECT_EQ(GetNotificationPosition(), position);
    }
}

TEST_F(PreferencesTest, TheDeviceIdIsMadeOnceAndKept) {
    const QString id = GetDeviceId();
    EXPECT_EQ(id.size(), 36);
    EXPECT_EQ(GetDeviceId(), id);
    EXPECT_EQ(config_.value("morvanetalk.deviceid"), id);
}
