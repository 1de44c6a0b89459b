// The stores of the signed-in user "kim", with short ways to put rooms and chats into them, to have them
// indexed, and to see what the index has of them.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "messenger/mentions/LocalIndexer.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

class IndexTest : public testing::Test {
protected:
    void Join(const std::string& room, int64_t registDate = 1, int64_t unregistDate = 0) {
        PutMember(*chats, room, "kim", registDate, unregistDate);
    }

    struct Chat {
        std::string code, contents;
        std::string additional = "{}";
        int chatType = 1;
        std::string sender = "lee";
        int64_t date = 100;
        int state = 0;
    };
    void Say(const std::string& room, const Chat& chat) {
        ASSERT_EQ(
            chats->ExecBound("INSERT OR REPLACE INTO chats (channelCode, chatCode, contents, "
                             "additional, chatType, sendUserId, sendDate, state) VALUES (?,?,?,?,?,?,?,?)",
                             room, chat.code, chat.contents, chat.additional, chat.chatType, chat.sender,
                             chat.date, chat.state),
            1);
    }

    // The work of one drain; its last step.
    CLocalIndexer::StepResult Drain() {
        indexer.ForceCheckpointCheck();
        for (int steps = 0; steps < 1000; ++steps) {
            const CLocalIndexer::StepResult result = Step();
            if (!result.more) return result;
        }
        ADD_FAILURE() << "the drain doesn't end";
        return {};
    }
    CLocalIndexer::StepResult Step() { return indexer.Step(*chats, &*notes, *assist); }

    // The documents: "chat c1 [the text]; file c1 [names]; ".
    std::string Docs() {
        EXPECT_EQ(SelectValues(*assist, "doc_id", "search_docs"),
                  SelectValues(*assist, "rowid", "searchFts"));
        const QueryRows rows = *assist->Query(
            "SELECT source_type || ' ' || source_id, title || body FROM search_docs LEFT JOIN "
            "searchFts ON searchFts.rowid = doc_id ORDER BY source_type, source_id");
        std::string docs;
        for (const auto& row : rows) docs += row[0] + " [" + row[1] + "]; ";
        return docs;
    }
    // The chats that mention the user, each with its version and what the user has seen of it: "c1 t1/t1; ".
    std::string Mentions() {
        std::string mentions;
        for (const ListedMention& mention : assist->QueryMentionPage({}, {}, 100)) {
            mentions +=
                mention.key.sourceId + " " + mention.activeVersion + "/" + mention.reviewedVersion + "; ";
        }
        return mentions;
    }

    TemporaryStore<CChatDB> chats;
    TemporaryStore<CMessageDB> notes;
    TemporaryStore<CAssistDB> assist;
    CLocalIndexer indexer{"kim"};
};

// The "additional" of a chat that mentions these users, each by a token of their name.
inline std::string Mentioning(const std::vector<std::string>& users, bool everybody = false) {
    std::string list;
    for (const std::string& user : users) {
        list += (list.empty() ? "" : ",") + (R"({"type":"user","userId":")" + user + R"(","tokenId":")") +
                user + "\"}";
    }
    return R"({"mention":{"schemaVersion":1,"all":)" + std::string(everybody ? "true" : "false") +
           ",\"mentions\":[" + list + "]}}";
}
