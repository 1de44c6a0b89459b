#include "messenger/net/KelCommands.h"

#include <gtest/gtest.h>

#include <set>

TEST(CommandCodeByName, FindsWholeNamesInAnyLetterCase) {
    for (const auto& [name, code] : std::vector<std::pair<QString, int>>{{"login", 0x0101},
                                                                         {"GETALLNICK", 0x0502},
                                                                         {"NOOP", 0x0A09},
                                                                         {"Login ", 0},
                                                                         {"", 0},
                                                                         {"SendChatEvent", 0},
                                                                         {"UploadFile", 0},
                                                                         {"CapsUpdate", 0}}) {
        EXPECT_EQ(CommandCodeByName(name), code) << name.toStdString();
    }
}

TEST(KelCommandTable, NamesNoCommandAndNoCodeTwice) {
    std::set<int> codes;
    std::set<QString> names;
    for (const KelCommandRow& row : GetKelCommandTable()) {
        EXPECT_TRUE(codes.insert(row.code).second) << row.name;
        EXPECT_TRUE(!*row.name || names.insert(QString(row.name).toLower()).second) << row.name;
    }
}

TEST(GetPushEventName, KnowsPushesOnly) {
    EXPECT_STREQ(GetPushEventName(0x0285), "TypingChatEvent");
    EXPECT_STREQ(GetPushEventName(0x0105), "setConfig");
    EXPECT_STREQ(GetPushEventName(0x02B3), "");
    EXPECT_STREQ(GetPushEventName(KelCommand::SendChat), "");
}

TEST(ProjectCommands, AreSplitBetweenTheServiceAndTheLocalStore) {
    for (const int code : {0x0231, 0x023C, 0x0241, 0x0247, 0x0251, 0x0258, 0x0F10, 0x0F12, 0x0F15}) {
        EXPECT_TRUE(IsProjectServiceCommand(code) && !IsProjectLocalReadCommand(code)) << std::hex << code;
    }
    for (const int code : {0x0F13, 0x0F14}) {
        EXPECT_TRUE(IsProjectLocalReadCommand(code) && !IsProjectServiceCommand(code)) << std::hex << code;
    }
    for (const int code : {0x0230, 0x023D, 0x0248, 0x0259, 0x0F16}) {
        EXPECT_FALSE(IsProjectServiceCommand(code) || IsProjectLocalReadCommand(code)) << std::hex << code;
    }
}
