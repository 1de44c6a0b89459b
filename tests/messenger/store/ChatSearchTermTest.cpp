#include "messenger/store/ChatSearchTerm.h"

#include <gtest/gtest.h>

TEST(ChatSearchTerm, ReadsAMessageWithoutItsMarkup) {
    for (const auto& [contents, plain] : std::vector<std::pair<QString, QString>>{
             {"회<b>의</b>실", "회의실"},
             {"<SPAN class=\"x\">a</Span><U>b", "ab"},
             {"첫째<br>둘째<p/>셋째", "첫째 둘째 셋째"},
             {"<blink>a</abbr>b", " a b"},  // begins like an inline tag
             {"<<b>i>", " "},               // what is left of it is a tag again
             {"a < b, a<3, <>, </ x>, <b", "a < b, a<3, <>, </ x>, <b"},
             {"&lt;b&gt;&quot;&#39;&nbsp;&amp;&copy;", "<b>\"' &&copy;"},
             {"&amp;lt;", "&lt;"},
         }) {
        EXPECT_EQ(ChatSearchPlainText(contents), plain) << contents.toStdString();
    }
}

TEST(ChatSearchTerm, FindsWhatPeopleSee) {
    struct Case {
        QString keyword, contents;
        bool found;
    };
    for (const auto& [keyword, contents, found] : std::vector<Case>{
             {"한국", "대한민국", false},
             {"민국", "대한민국", true},
             {"AGENDA", "the agendas", true},
             {"ÉTÉ", "en été", true},
             {"ΟΔΟΣ", "οδος", true},  // ends in another sigma than it would inside a word
             {"İ", "İstanbul", true},
             {"회의  자료", "회의<br>\n자료", true},
             {"회의자료", "회의 자료", false},
             {"ㅎㄱ", "한국어", true},
             {"ㅎㄱ", "한 국", false},
             {"ㅎ ㄱ", "한 국", true},
             {"ㅋㅋ", "ㅋㅋㅋ", true},
             {"ㅎ국", "한국", false},
             {"br", "가<br>나", false},
             {" ", "가&nbsp;나", true},
             {" ", "가나", false},
             {"", "가", false},
         }) {
        EXPECT_EQ(ChatSearchTerm(keyword).Matches(contents), found)
            << keyword.toStdString() << " / " << contents.toStdString();
    }
}

TEST(ChatSearchTerm, ReadsAHugeMessageOfUnclosedTagsAtOnce) {
    // By the square of the length this would take minutes.
    const QString contents = QString("<b").repeated(1'000'000);
    EXPECT_EQ(ChatSearchPlainText(contents).size(), contents.size());
}
