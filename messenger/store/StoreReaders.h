// The connections that a store's queries read over, so that none of them waits for a writer or for the disk
// that it writes to. Each query has one to itself: a second one would see the data as they were when the
// first began, and wait for the first's steps. Any thread.
#pragma once

#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "messenger/store/SqliteConnection.h"

class StoreReaders {
public:
    // Reads the file that the writer has open when the first query comes.
    explicit StoreReaders(const SqliteConnection& writer) : writer_(writer) {}

    // An idle one, if possible one that has compiled the query before, or a new one. Null when none can be
    // opened.
    std::unique_ptr<SqliteConnection> Take(std::string_view sql);
    void GiveBack(std::unique_ptr<SqliteConnection> reader);

    // Of those that nobody uses.
    void ReleaseMemory();

    // Before the writer is closed.
    void Close();

private:
    const SqliteConnection& writer_;
    std::mutex lock_;
    std::vector<std::unique_ptr<SqliteConnection>> idle_;
};
