#include "remote/app/ViewerScreen.h"

#include <QClipboard>
#include <QGuiApplication>

#include "tests/remote/app/ScreenTest.h"

using rcjson::Object;

namespace {

constexpr int kGeneration = 4;

class ViewerScreenTest : public ScreenTest {
protected:
    ViewerScreenTest() {
        runner_.answers["attachViewer"] = rc::MethodAnswer::Success(Object{{"result", "attached"}});
        scheme_.Attach([](const auto&) {}, [](const auto&) {});
    }

    void Open() {
        Show(new rc::ViewerScreen(core_, scheme_, kGeneration,
                                  rc::RemoteServer::Fallback("https://talk.example"),
                                  {.onAttached = [this] { ++attached_; },
                                   .onEnded = [this](const QString& detail) { ended_ = detail; },
                                   .onClose = [this] { ++closes_; }}),
             kViewerWindow);
        runner_.WaitForCall("attachViewer");
        EXPECT_TRUE(WaitUntil([&] { return attached_ == 1; }));
    }
    int WaitForInset() { return static_cast<int>(runner_.WaitForCall("setViewerInset").GetInt("height")); }

    int attached_ = 0;
    int closes_ = 0;
    QString ended_;
};

}  // namespace

TEST_F(ViewerScreenTest, SaysWhyThereIsNothingToSee) {
    Open();
    SavePicture(stage_, "viewer-loading");
    runner_.TellViewerEvent(kGeneration - 1, "peerEnded");
    EXPECT_TRUE(Shows("뷰어 로드 중…"));
    for (const auto& [event, code, text, canRetry] : {std::tuple("httpError", 502, "HTTP 502", true),
                                                      {"resourceError", -106, "WebView 오류 -106", true},
                                                      {"originMismatch", 0, "뷰어 페이지 출처 불일치", true},
                                                      {"exchangeFailed", 0, "세션 연결 실패", false},
                                                      {"noNonce", 0, "접속 티켓 없음", false}}) {
        runner_.TellViewerEvent(kGeneration, event, code);
        EXPECT_TRUE(Shows(text)) << event;
        EXPECT_EQ(FindButton("다시 시도") != nullptr, canRetry) << event;
        SavePicture(stage_, QString("viewer-") + event);
    }
    runner_.TellViewerEvent(kGeneration, "httpError", 500);
    EXPECT_FALSE(FindButton("다시 시도")) << "the ticket is spent";

    runner_.TellViewerEvent(kGeneration, "peerEnded");
    EXPECT_EQ(ended_, "peerEnded");
    SavePicture(stage_, "viewer-ended");
    runner_.TellViewerEvent(kGeneration, "httpError", 500);
    Click("창 닫기");
    EXPECT_EQ(closes_, 1);
    runner_.TellViewerEvent(kGeneration, "hostPermissionDenied");
    EXPECT_TRUE(Shows("시스템 설정 > 개인정보 보호 및 보안"));
    SavePicture(stage_, "viewer-permission");
}

TEST_F(ViewerScreenTest, BringsTheVersionThatTheServerAsksFor) {
    constexpr char kRefusal[] = "새 버전이 나왔어요.";
    Object report = {
        {"state", "error"}, {"detail", kRefusal}, {"updateAvailable", true}, {"updateDownload", true}};
    Open();
    runner_.TellState(report);
    EXPECT_TRUE(Shows("뷰어 로드 중…")) << "whatever an earlier session was refused for";
    runner_.TellViewerEvent(kGeneration, "exchangeFailed", 0, kRefusal);
    EXPECT_TRUE(Shows(kRefusal));
    SavePicture(stage_, "viewer-update");
    Click("새 버전 설치");  // it can't be had
    EXPECT_TRUE(WaitUntil([&] { return Shows("새 버전 설치를 시작하지 못했어요"); }));

    runner_.answers["openGuestUpdate"] = rc::MethodAnswer::Success(true);
    Click("새 버전 설치");
    report["state"] = "notice";
    report["detail"] = "새 버전을 받는 중이에요…";
    runner_.TellState(report);
    EXPECT_TRUE(Shows("새 버전을 받는 중이에요…"));
    report["updateLaunched"] = true;
    runner_.TellState(report);
    EXPECT_FALSE(FindButton("새 버전 설치")) << "it is being installed";
}

TEST_F(ViewerScreenTest, LoadsThePageAgain) {
    runner_.answers["attachViewer"] = rc::MethodAnswer::Error("FAILED", "");
    Open();
    EXPECT_TRUE(Shows("attach 실패"));
    runner_.answers["attachViewer"] = rc::MethodAnswer::Success(Object{{"result", "staleGeneration"}});
    Click("다시 시도");
    runner_.WaitForCall("attachViewer");
    EXPECT_TRUE(Shows("뷰어 로드 중…"));
    EXPECT_EQ(attached_, 1);
}

TEST_F(ViewerScreenTest, LeavesRoomForGuestAndFiles) {
    Open();
    EXPECT_FALSE(runner_.calls.contains("setViewerInset"));
    runner_.TellGuest({{"joined", false},
                       {"connectCode", "123456"},
                       {"inviteUrl", "https://talk.example/i/1"},
                       {"expiresIn", 599}});
    EXPECT_EQ(WaitForInset(), 108);
    EXPECT_TRUE(Shows("링크 유효 9분"));
    SavePicture(stage_, "viewer-guest-invited");
    Click("코드 복사");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "123456");
    EXPECT_TRUE(Shows("접속 코드 복사됨"));
    EXPECT_TRUE(WaitUntil([&] { return Shows("링크 유효 9분"); }));

    runner_.TellViewerFileEvent(FakeRunner::MakeOffer());
    EXPECT_EQ(WaitForInset(), 232);
    SavePicture(stage_, "viewer-file-ask");
    Click("수락");
    EXPECT_EQ(WaitForInset(), 108);
    runner_.TellGuest({{"joined", true}, {"label", "김손님"}});
    EXPECT_TRUE(Shows("김손님 연결됨"));
    SavePicture(stage_, "viewer-guest-joined");

    runner_.TellLaunch({{"mode", "viewer"}, {"gen", kGeneration + 1}});
    EXPECT_FALSE(Shows("김손님")) << "he belongs to the session before";
    EXPECT_EQ(WaitForInset(), 44);

    runner_.TellGuest({{"connectCode", "654321"}});
    EXPECT_EQ(WaitForInset(), 108);
    Click("닫기");
    EXPECT_FALSE(Shows("접속 코드 654321"));
    EXPECT_EQ(WaitForInset(), 44);
}

TEST_F(ViewerScreenTest, SendsFilesOnceTheyCanGo) {
    Open();
    EXPECT_FALSE(FindButton("파일 보내기")->isEnabled());
    runner_.TellViewerFileEvent({{"kind", "channel"}, {"ready", true}});
    Click("파일 보내기");
    runner_.WaitForCall("pickViewerFiles");
    runner_.TellViewerFileEvent(FakeRunner::MakeProgress(1));
    EXPECT_FALSE(Shows("창에 파일을 끌어놓아도"));
    SavePicture(stage_, "viewer-file-progress");
    runner_.TellViewerFileEvent(FakeRunner::MakeProgress(2, "전송 완료"));
    runner_.TellViewerFileEvent({{"kind", "error"}, {"reason", "oversize"}});
    EXPECT_TRUE(Shows("전송 상한(256MB)을 넘습니다"));
    EXPECT_FALSE(Shows("전송 완료"));
    SavePicture(stage_, "viewer-file-error");
}
