#include "messenger/common/WhiteSpace.h"

#include <gtest/gtest.h>

TEST(WhiteSpace, OfAnyScriptSeparatesWords) {
    const QString text = QString::fromUtf16(u"\u3000가\t\u00A0 나\uFEFF");
    EXPECT_EQ(CollapseWhitespace(text), " 가 나 ");
    EXPECT_EQ(TrimUnicodeSpace(text), QString::fromUtf16(u"가\t\u00A0 나"));
    EXPECT_EQ(TrimUnicodeSpace("\n \u2003"), "");
    EXPECT_EQ(CollapseWhitespace(QString::fromUtf16(u"\u200B")).size(), 1);  // joins, doesn't separate
}
