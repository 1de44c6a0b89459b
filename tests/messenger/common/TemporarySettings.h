// An app.ini of the test's own, for as long as this lives.
#pragma once

#include <gtest/gtest.h>

#include <QTemporaryFile>

#include "messenger/common/AppSettings.h"

class TemporarySettings {
public:
    explicit TemporarySettings(const char* text) {
        EXPECT_TRUE(file_.open());
        file_.write(text);
        file_.close();
        AppSettings::UseFile(file_.fileName());
    }
    ~TemporarySettings() { AppSettings::UseFile("/no/such/file"); }

private:
    QTemporaryFile file_;
};
