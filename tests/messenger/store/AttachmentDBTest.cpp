#include "messenger/store/AttachmentDB.h"

#include <gtest/gtest.h>

#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

TEST(AttachmentDB, GivesAFileToTheLastKeyOnly) {
    TemporaryStore<CAttachmentDB> store;
    EXPECT_TRUE(store->PutPath("a", "/home/김.pdf", 5, 100));
    EXPECT_TRUE(store->PutPath("b", "/home/김.pdf", 6, 100));
    EXPECT_EQ(store->GetPath("a") + store->GetPath("unknown") + store->GetPath(""), "");
    EXPECT_EQ(store->GetFileSize("a"), 0);
    EXPECT_EQ(store->GetPath("b"), "/home/김.pdf");
    EXPECT_EQ(store->GetFileSize("b"), 6);

    store.Reopen();
    EXPECT_TRUE(store->PutPath("a", "/home/김.pdf", 7, 50));
    EXPECT_EQ(store->GetPath("b"), "");
    EXPECT_EQ(store->GetFileSize("a"), 7);
    EXPECT_EQ(SelectValues(*store, "updatedAt", "attachment_paths"), "100 101 ");  // never goes back
    EXPECT_FALSE(store->PutPath("", "/file", 1, 1));
    EXPECT_FALSE(store->PutPath("a", "", 1, 1));
}

TEST(AttachmentDB, TakesNoFileAwayWhenTheNewKeyCanNotBeWritten) {
    TemporaryStore<CAttachmentDB> store;
    EXPECT_TRUE(store->PutPath("a", "/file", 5, 100));
    BreakWrites(*store, "attachment_paths", "INSERT");
    EXPECT_FALSE(store->PutPath("b", "/file", 5, 100));
    EXPECT_EQ(store->GetPath("a"), "/file");
    MendWrites(*store);
    EXPECT_TRUE(store->PutPath("b", "/file", 5, 100));
}
