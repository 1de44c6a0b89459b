#include "messenger/windows/PokeVoice.h"

#include <gtest/gtest.h>

#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/windows/FakeProgram.h"

TEST(PokeVoice, ReadsOneShortLineOfWhatAColleagueHasWritten) {
    for (const auto& [text, spoken] :
         std::vector<std::pair<QString, QString>>{{"  지금   회의실로 ", "지금 회의실로"},
                                                  {"\x1b[31m빨리\u202e", "[31m빨리"},
                                                  {" \u3000\u2028", ""},
                                                  {QString(50, u'가'), QString(40, u'가')},
                                                  {QString("😀").repeated(50), QString("😀").repeated(40)},
                                                  {QString(39, u'가') + " 나", QString(39, u'가')},
                                                  {QString(8193, u'가'), ""}}) {
        EXPECT_EQ(MakeSpeakableText(text), spoken);
    }
}

TEST(PokeVoice, IsInterruptedByASummonsAlone) {
    const FakeProgram espeak("espeak-ng", "cat; echo; exec sleep 100");
    ManualClock clock;
    using Kind = CPokeVoice::Kind;
    CPokeVoice voice;
    const auto speak = [&](Kind kind, int level, const QString& text, const QString& heard) {
        return voice.Speak(kind, level, text) && WaitUntil([&] { return espeak.GetOutput() == heard; });
    };
    EXPECT_TRUE(speak(Kind::Poke, 0, "not read", "아야!\n"));
    EXPECT_FALSE(voice.Speak(Kind::Poke, 5, ""));
    EXPECT_TRUE(speak(Kind::Summons, 9, "", "아야!\n살려줘어어!\n"));
    EXPECT_FALSE(voice.Speak(Kind::Poke, 5, ""));
    EXPECT_FALSE(voice.Speak(Kind::Summons, 5, ""));
    clock.Advance(std::chrono::seconds(15));
    EXPECT_TRUE(speak(Kind::Summons, 1, "이리 와", "아야!\n살려줘어어!\n이리 와\n"))
        << "the other one can only hang";
    EXPECT_EQ(espeak.GetArguments(), "-v ko --stdin");
}

TEST(PokeVoice, IsSilentWhereNobodyCanSpeak) {
    const FakeProgram other("other", "");
    CPokeVoice voice;
    EXPECT_FALSE(voice.IsReady());
    EXPECT_FALSE(voice.Speak(CPokeVoice::Kind::Poke, 1, ""));
}
