#include "messenger/common/Images.h"

#include <gtest/gtest.h>

#include <QImage>
#include <QTemporaryDir>

TEST(Images, ThumbnailsKeepTheProportionsAndAreNeverEnlarged) {
    const QTemporaryDir folder;
    const QString source = folder.filePath("source.png");
    const QString target = folder.filePath("target.jpg");
    for (const auto& [size, wanted] : std::vector<std::pair<QSize, QSize>>{
             {{400, 300}, {400, 300}}, {{1440, 900}, {720, 450}}, {{10000, 1}, {720, 1}}}) {
        QImage picture(size, QImage::Format_ARGB32);
        picture.fill(Qt::transparent);
        ASSERT_TRUE(picture.save(source));
        QSize original;
        ASSERT_TRUE(MakeJpegThumbnail(source, target, 720, 80, &original));
        EXPECT_EQ(original, size);
        const QImage thumbnail(target);
        EXPECT_EQ(thumbnail.size(), wanted);
        EXPECT_EQ(thumbnail.pixelColor(0, 0), QColor(Qt::white));
    }
    EXPECT_FALSE(MakeJpegThumbnail(target + "x", target, 720, 80));
}
