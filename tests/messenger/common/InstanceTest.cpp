#include "messenger/common/Instance.h"

#include <gtest/gtest.h>

TEST(InstanceName, ComesFromTheFolderUnlessItSaysOnlyHowTheProgramWasBuilt) {
    for (const auto& [program, name] :
         std::vector<std::pair<QString, QString>>{{"/opt/MyTalk/current/Morvane-Talk", "MyTalk"},
                                                  {"/opt/MyTalk/next/Morvane-Talk", "MyTalk"},
                                                  {"/opt/MyTalk/Morvane-Talk", "MyTalk"},
                                                  {"/home/kim/src/bin/Debug/Morvane-Talk", "MorvaneTalk"},
                                                  {"/release/Morvane-Talk", "MorvaneTalk"},
                                                  {"Morvane-Talk", "MorvaneTalk"}}) {
        EXPECT_EQ(ComputeInstanceName(program), name) << program.toStdString();
    }
}
