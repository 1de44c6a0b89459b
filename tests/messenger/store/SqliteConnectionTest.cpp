#include "messenger/store/SqliteConnection.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

TEST(SqliteConnection, OpensWhatWasMadeWithAPassphraseAndReadsItOverOthers) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("notes.db");
    SqliteConnection writer;
    writer.OpenWithKey(path, "열쇠 'key'", SqliteConnection::File::New);
    writer.ExecDml("PRAGMA journal_mode = WAL; CREATE TABLE notes (id)");
    writer.OpenWithKey(path, "열쇠 'key'");
    EXPECT_EQ(writer.ExecDml("INSERT INTO notes VALUES (1)"), 1);

    SqliteConnection reader;
    reader.OpenToRead(writer);
    EXPECT_NO_THROW(reader.ExecDml("SELECT id FROM notes"));
    EXPECT_THROW(reader.ExecDml("DELETE FROM notes"), SqliteException);
    writer.OpenWithKey(path, "key");
    EXPECT_THROW(writer.ExecDml("SELECT id FROM notes"), SqliteException);
}
