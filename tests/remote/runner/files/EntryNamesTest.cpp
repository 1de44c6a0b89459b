#include "remote/runner/files/EntryNames.h"

#include <gtest/gtest.h>

#include <QList>
#include <vector>

using namespace rcfile;

TEST(EntryNames, AreRefusedWhenAnySystemCouldTakeThemForSomethingElse) {
    for (const auto& [name, fault] :
         std::vector<std::pair<std::string, NameFault>>{{"사진/2026/여름.jpg", NameFault::None},
                                                        {std::string(255, 'a'), NameFault::None},
                                                        {"console/NULL/COM0/com10.txt", NameFault::None},
                                                        {"", NameFault::Empty},
                                                        {"a/", NameFault::Empty},
                                                        {"a//b", NameFault::Empty},
                                                        {"/a", NameFault::Absolute},
                                                        {"a/./b", NameFault::Dots},
                                                        {"a/../b", NameFault::Dots},
                                                        {"..", NameFault::Dots},
                                                        {"a:b", NameFault::ForbiddenByte},
                                                        {"a\\b", NameFault::ForbiddenByte},
                                                        {"a\tb", NameFault::ForbiddenByte},
                                                        {"con", NameFault::DeviceName},
                                                        {"x/com1.log", NameFault::DeviceName},
                                                        {"Aux.tar.gz", NameFault::DeviceName},
                                                        {"name.", NameFault::EndsInDotOrSpace},
                                                        {"name /a", NameFault::EndsInDotOrSpace},
                                                        {std::string(256, 'a'), NameFault::TooLong},
                                                        {std::string(1025, 'a'), NameFault::TooLong}}) {
        EXPECT_EQ(ValidateEntryName(name), fault) << name;
    }
}

TEST(EntryNames, MeanTheSameHoweverTheyWereTyped) {
    EXPECT_EQ(NormalizeNameNfc("e\u0301"), "\u00E9");
    EXPECT_EQ(CaseFoldKey("STRASSE"), CaseFoldKey("straße"));
    EXPECT_NE(CaseFoldKey("İ"), CaseFoldKey("i"));
    EXPECT_NE(CaseFoldKey("ı"), CaseFoldKey("i"));
    EXPECT_EQ(CaseFoldKey("\u2C2F"), "\u2C2F") << "younger than the table that both ends share";
}

TEST(EntryNames, FoldAsManyCharactersAsTheOtherEndDoes) {
    int folded = 0, toSeveral = 0;
    for (char32_t character = 1; character < 0x20000; ++character) {
        if (character == 0xD800) character = 0xE000;
        const QString name = QStringView(QChar::fromUcs4(character)).toString();
        if (name.normalized(QString::NormalizationForm_C) != name) continue;
        const std::string key = CaseFoldKey(name.toStdString());
        folded += key != name.toStdString();
        toSeveral += DecodeName(key)->toUcs4().size() > 1;
    }
    EXPECT_EQ(folded, 1477);
    EXPECT_EQ(toSeveral, 102);
}

TEST(CaseConflicts, FindsFoldersThatDifferByCaseToo) {
    CaseConflicts names;
    EXPECT_TRUE(names.Accept("Dir/a.txt"));
    EXPECT_TRUE(names.Accept("Dir/b.txt"));
    EXPECT_FALSE(names.Accept("dir/c.txt"));
    EXPECT_TRUE(names.Accept("\uFEFFREADME.txt"));
    EXPECT_TRUE(names.Accept("README.txt"));
    EXPECT_FALSE(names.Accept("Readme.txt"));
}
