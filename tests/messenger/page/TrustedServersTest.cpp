#include "messenger/page/TrustedServers.h"

#include <gtest/gtest.h>

#include <QFile>

namespace {

class TrustedServersTest : public testing::Test {
protected:
    TrustedServersTest() { QFile::remove(GetTrustedServersPath()); }

    static void Write(const QByteArray& content) {
        QFile file(GetTrustedServersPath());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    static QByteArray Read() {
        QFile file(GetTrustedServersPath());
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("missing");
    }
};

}  // namespace

TEST_F(TrustedServersTest, TheNewestGoesLastAndWhatIsNoListIsReplaced) {
    for (const auto& [before, after] : std::vector<std::pair<QByteArray, QByteArray>>{
             {R"({"servers":["b","a","c"]})", R"({"servers":["b","c","a"],"version":1})"},
             {R"({"servers":["a","b",7,"b"]})", R"({"servers":["b","a"],"version":1})"},
             {R"({"version":2,"servers":["b","a",7,"b"]})", R"({"version":2,"servers":["b","a",7,"b"]})"},
             {R"({"servers":{"x":"b"}})", R"({"servers":["a"],"version":1})"},
             {R"(["b"])", R"({"servers":["a"],"version":1})"},
             {R"({"servers":["b")", R"({"servers":["a"],"version":1})"}}) {
        Write(before);
        EXPECT_TRUE(RecordTrustedServer("a"));
        EXPECT_EQ(Read(), after);
    }
}

TEST_F(TrustedServersTest, KeepsTheNewest32) {
    EXPECT_FALSE(RecordTrustedServer(""));
    EXPECT_EQ(Read(), "missing");
    for (int i = 0; i < 34; ++i) EXPECT_TRUE(RecordTrustedServer("server" + QString::number(i)));
    EXPECT_TRUE(Read().startsWith(R"({"servers":["server2","server3",)"));
    EXPECT_TRUE(Read().endsWith(R"("server33"],"version":1})"));
}
