#include "messenger/shell/BrowserArguments.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "messenger/common/AppSettings.h"

TEST(BrowserArguments, AddWhatTheOrganisationSaysOfTheGraphicsCard) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("app.ini");
    AppSettings::UseFile(path);
    const QString always = BuildBrowserArguments();

    for (const auto& [level, added] : std::vector<std::pair<QByteArray, QString>>{
             {"0", ""},
             {"2", " --disable-gpu --disable-gpu-compositing"},
             {"7", " --disable-gpu --disable-gpu-compositing --use-gl=angle --use-angle=swiftshader"}}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("[dev]\ndisableGpu=" + level + "\n");
        file.close();
        AppSettings::UseFile(path);
        EXPECT_EQ(BuildBrowserArguments(), always + added) << level.data();
    }
}
