#include "messenger/common/SearchText.h"

#include <gtest/gtest.h>

TEST(SearchText, RanksWhatBeginsWithTheQueryBeforeWhatContainsIt) {
    struct Case {
        const char* candidate;
        const char* query;
        int rank;
    };
    for (const auto& [candidate, query, rank] : std::vector<Case>{
             {"Kim Min-su", " kim  MIN-su ", 0},
             {"Kim Min-su", "KIM", 1},
             {"Kim Min-su", "min", 2},
             {"Kim Min-su", "su", 2},
             {"Kim Min-su", "in", 3},
             {"Kim Min-su", "min-", 3},       // more than one word
             {"Kim Min-su", "min-su x", -1},  // longer than the text
             {"abab-ab", "b-ab", 3},
             {"xab(ab", "ab", 2},  // the better place is the later one
             {"개발1팀·서울", "서울", 2},
             {"김\t\u3000민수", "김 민수", 0},
             {"Émile", "émile", -1},  // only ASCII letters ignore case
             {"가나다", "ㄱㄴ", 4},
             {"가나다", " ㄴ ㄷ ", 5},
             {"가 나", "ㄱㄴ", 4},
             {"가나다", "ㄱㄷ", -1},
             {"까치", "ㄱ", -1},
             {"까치", "ㄲ", 4},
             {"힣", "ㅎ", 4},
             {"가a", "ㄱa", -1},  // initial consonants mixed with other letters
             {"ㄱㄴ 모임", "ㄱㄴ", 1},
             {"가", "", -1},
             {"가", " \n", -1},
             {"", "가", -1},
         }) {
        EXPECT_EQ(SearchText(candidate).MatchRank(SearchQuery(query)), rank) << candidate << " / " << query;
    }
}

TEST(SearchText, HighlightsTheFirstEightPlaces) {
    using Ranges = std::vector<MatchRange>;
    EXPECT_EQ(FindMatchRanges("aaaa", "AA"), (Ranges{{0, 2}, {2, 4}}));
    EXPECT_EQ(FindMatchRanges("김 KIM", " kim "), (Ranges{{2, 5}}));
    EXPECT_EQ(FindMatchRanges(QString(20, 'a'), "a").size(), 8);
    EXPECT_TRUE(FindMatchRanges("a  b", "a b").empty());  // places are those of the text as it stands
    EXPECT_TRUE(FindMatchRanges("a b", " ").empty());
}
