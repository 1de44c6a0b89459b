#include "messenger/mentions/LocalIndexer.h"

#include "tests/messenger/mentions/IndexTest.h"

namespace {

class LocalIndexerTest : public IndexTest {};

}  // namespace

TEST_F(LocalIndexerTest, FindsWhatChatsSayAndWhatTheirFilesAreCalled) {
    Join("R1");
    Say("R1", {"c1", "<p>회의 <b>자료</b></p>"});
    Say("R1", {"c2", "plan.pdf", R"({"fileName":" plan.pdf\n"})", 8});
    Say("R1", {"c3", "보세요", R"({"files":[{"name":"a.png"},{"fileName":"  ","name":"b.png"},5]})", 2});
    Say("R1", {"c4", "not a file", R"({"fileName":"x.pdf"})"});
    for (const int hidden : {32, 64, 32769, 6, 99})
        Say("R1", {"h" + std::to_string(hidden), "x", "{}", hidden});
    Say("R1", {.code = "c5", .contents = "deleted", .state = -1});
    Drain();
    EXPECT_EQ(
        Docs(),
        "chat c1 [회의 자료]; chat c3 [보세요]; chat c4 [not a file]; file c2 [plan.pdf]; file c3 [a.png]; ");

    chats->MarkChatDeleted("R1", "c3");
    chats->DeleteChat("R1", "c2");
    Say("R1", {"c1", "고쳤습니다"});
    Drain();
    EXPECT_EQ(Docs(), "chat c1 [고쳤습니다]; chat c4 [not a file]; ");
}
