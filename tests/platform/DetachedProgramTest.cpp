#include "platform/DetachedProgram.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <QFile>
#include <QTemporaryDir>

#include "tests/WaitUntil.h"

TEST(DetachedProgram, GetsNoneOfOurOpenFiles) {
    const QTemporaryDir folder;
    const int ours = open("/dev/null", O_RDONLY);  // as libraries leave them
    ASSERT_TRUE(StartDetached("/bin/sh", {"-c", "ls -l /proc/$$/fd > files; mv files done"}, folder.path()));
    QFile files(folder.filePath("done"));
    ASSERT_TRUE(WaitUntil([&] { return files.exists(); }));
    ASSERT_TRUE(files.open(QIODevice::ReadOnly));
    EXPECT_FALSE(files.readAll().contains(" " + QByteArray::number(ours) + " -> /dev/null"));
    close(ours);
    EXPECT_FALSE(StartDetached("/no/such/program", {}));
}
