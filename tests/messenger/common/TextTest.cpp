#include "messenger/common/Text.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(Text, ConvertsUpToTheFirstNulAndKeepsAByteOrderMarkOnlyWhenReading) {
    EXPECT_EQ(CStringToUtf8String(QString(QChar(0xFEFF)) + "가" + QChar(0xFEFF) + QChar(0) + "b"),
              "가\xEF\xBB\xBF");
    EXPECT_EQ(Utf8StringToCString("\xEF\xBB\xBF가\0b"s), QChar(0xFEFF) + QString("가"));
    EXPECT_EQ(Utf8ToCStringJson("가\0b"s), QString("가") + QChar(0) + "b");
    EXPECT_EQ(Utf8StringToCString("a\xFF"), QString("a") + QChar(0xFFFD));
}

TEST(Text, SplitsAtACharacter) {
    for (const auto& [text, parts] : std::vector<std::pair<QString, QStringList>>{
             {"a,b", {"a", "b"}}, {"a,b,", {"a", "b", ""}}, {",a", {"", "a"}}, {",", {"", ""}}, {"", {}}}) {
        EXPECT_EQ(SplitByChar(text, ','), parts) << text.toStdString();
    }
}

TEST(Text, SplitsAtATextIntoAtMostSoManyParts) {
    struct Case {
        QString text;
        int maxParts;
        QStringList parts;
    };
    for (const Case& expected : {Case{"a;;b;;", 0, {"a", "b", ""}}, Case{";;", 0, {""}}, Case{"", 0, {}},
                                 Case{"a", 0, {"a"}}, Case{"a;;b;;c", 2, {"a", "b;;c"}},
                                 Case{"a;;", 2, {"a", ""}}, Case{"", 2, {""}}, Case{"a;;b", 1, {"a;;b"}}}) {
        EXPECT_EQ(SplitByString(expected.text, ";;", expected.maxParts), expected.parts)
            << expected.text.toStdString() << " in " << expected.maxParts;
    }
}

TEST(Text, TakesTheFirstOfSeveralEntries) {
    for (const auto& [text, first] : std::vector<std::pair<QString, QString>>{
             {" a , b", "a"}, {"a", "a"}, {" ,b", ""}, {",b", ",b"}, {"", ""}}) {
        EXPECT_EQ(FirstCommaItem(text), first) << text.toStdString();
    }
}
