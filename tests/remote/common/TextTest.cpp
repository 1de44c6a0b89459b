#include "remote/common/Text.h"

#include <gtest/gtest.h>

#include <vector>

TEST(TruncateForLog, KeepsEightBytes) {
    EXPECT_EQ(rc::TruncateForLog("12345678"), "12345678");
    EXPECT_EQ(rc::TruncateForLog("123456789"), "12345678…");
}

TEST(NormalizeConnectCode, FindsTheSixDigitsAsPeopleWriteThem) {
    for (const auto& [text, code] : std::vector<std::pair<std::string, std::string>>{{"12 34-56", "123456"},
                                                                                     {"123456\n", "123456"},
                                                                                     {"i0o-l2 3", "100123"},
                                                                                     {"o12_345", "012345"},
                                                                                     {"1234567", ""},
                                                                                     {"12345", ""},
                                                                                     {"12345a", ""},
                                                                                     {"123%3456", ""}}) {
        EXPECT_EQ(rc::NormalizeConnectCode(text), code) << text;
    }
}

TEST(Text, ShowsANameAsItIsMeantWhateverStandsInIt) {
    for (const auto& [name, shown] :
         std::vector<std::pair<std::string, std::string>>{{"<b>김하나</b>", "<b>김하나</b>"},
                                                          {" 김\n\t하나\u2028", "김 하나"},
                                                          {"\u202E나하김\u2066\x1B", "나하김"},
                                                          {"𠮷野", "𠮷野"},
                                                          {" \u200B \u3164", ""}}) {
        EXPECT_EQ(rc::MakeReadable(name).toStdString(), shown);
    }
}
