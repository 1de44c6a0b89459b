#include "remote/app/Texts.h"

#include <gtest/gtest.h>

#include <QRegularExpression>

namespace {

// What a user can read: whole Korean words, and no name of the program's own.
bool IsReadable(const QString& text) {
    static const QRegularExpression names("[a-z]{4,}");
    return !text.isEmpty() && !text.contains(names);
}

}  // namespace

TEST(Texts, HaveWordsForEachEnd) {
    for (const char* result : {"exchangeFailed", "noNonce", "originMismatch", "httpError", "resourceError",
                               "localEnded", "peerEnded", "connectionLost", "somethingNew"}) {
        const rc::Message message = rc::DescribeSessionEnd(result, 404);
        EXPECT_TRUE(IsReadable(message.title) && IsReadable(message.detail)) << result;
    }
    EXPECT_TRUE(rc::DescribeSessionEnd("httpError", 404).detail.contains("404"));
}

TEST(Texts, HaveWordsForEachEndOfShowingThisPc) {
    for (const char* reason : {"localEnded", "peerEnded", "connectionLost", "somethingNew"}) {
        EXPECT_TRUE(IsReadable(rc::DescribeHostEnd(reason).title)) << reason;
    }
    for (const char* error : {"nonce 미보유 — 메신저에서 원격제어를 다시 시작하세요", "BE 요청 전송 실패",
                              "relay media 채널 기동 실패", "peer answer 세대 오류", ""}) {
        const rc::Message message = rc::DescribeHostError(error, rc::Seen::Yes);
        EXPECT_TRUE(IsReadable(message.title) && IsReadable(message.detail)) << error;
    }
}
