// Signing in by a code, wherever that comes from.
#include <QFile>

#include "tests/remote/app/own_device/StandbyFixture.h"

using rc::OwnDevicePhase;
using PairAnswer = rc::IOwnDeviceController::PairAnswer;
using namespace std::chrono_literals;

namespace {

class PairingTest : public StandbyFixture {
protected:
    PairingTest() {
        Start();
        EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    }

    rc::QrPairView GetQrView() const { return controller_->qrView.Get().value_or(rc::QrPairView()); }

    void OpenLink(const std::string& code, const std::string& server = "") {
        controller_->StandbyFromMessenger(server, code);
        Settle();
    }
    static void LeaveFile(const std::string& text) {
        ReplaceFile(rc::OwnDeviceStore::GetDefaultFolder() + "/own_device_pair.json",
                    QByteArray::fromStdString(text));
    }

    // "" when the code isn't taken.
    std::string Type(const std::string& text) {
        std::optional<bool> isTaken;
        controller_->RedeemPairCode(text, [&](bool taken) { isTaken = taken; });
        RunFor(20s);
        EXPECT_TRUE(isTaken);
        return *isTaken ? backend_.requests.back().body->at("code").AsString() : "";
    }
};

TEST_F(PairingTest, TakesATypedCodeHoweverItIsWritten) {
    for (const char* text : {"", "abcd-123", "abcd-12345", "abcd_123", "가나다라마바사아"}) {
        EXPECT_EQ(Type(text), "") << text;
        EXPECT_EQ(GetMessage(), "코드는 메신저에 보이는 8자리예요. 다시 확인해 주세요.");
    }
    EXPECT_TRUE(backend_.requests.empty());

    backend_.answers["redeem"] = [](const auto&) {
        return FakeBackend::Reply{.status = 400, .json = {{"error", "code_EXPIRED"}}};
    };
    EXPECT_EQ(Type(" abcd-12 34"), "ABCD1234");
    EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    EXPECT_EQ(GetMessage(), "코드가 만료됐어요(10분). 메신저에서 새 코드를 받아 주세요.");

    backend_.answers["redeem"] = [](const auto&) { return FakeBackend::Reply{.after = 1h}; };
    EXPECT_EQ(Type("ABCD1235"), "ABCD1235");
    EXPECT_TRUE(GetMessage().starts_with("서버에 연결하지 못해 등록하지 못했어요.")) << GetMessage();

    backend_.answers["redeem"] = [this](const auto&) { return backend_.IssueTokens(); };
    controller_->RedeemPairCode("ABCD1236", [](bool) {});
    Settle();
    EXPECT_TRUE(desktop_.login);
    EXPECT_FALSE(controller_->pairQuestion.Get());
}

// Whoever made the link may have made the code for himself.
TEST_F(PairingTest, AsksWhoseDeviceThisPcBecomesWhenALinkBringsTheCode) {
    OpenLink("ABCD1234");
    EXPECT_EQ(controller_->pairQuestion.Get(), (rc::PairQuestion{.name = "김하나", .server = kServer}));
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Pairing);
    RunFor(1h);
    EXPECT_FALSE(desktop_.login);

    controller_->AnswerPairQuestion(PairAnswer::Cancel);
    Settle();
    EXPECT_FALSE(controller_->pairQuestion.Get());
    EXPECT_EQ(controller_->state.Get(), rc::OwnDeviceState{.phase = OwnDevicePhase::SignedOut});
    EXPECT_TRUE(backend_.liveTokens.empty());
    EXPECT_FALSE(desktop_.login);

    OpenLink("ABCD1235");
    controller_->AnswerPairQuestion(PairAnswer::Register);
    Settle();
    EXPECT_TRUE(desktop_.login);
    EXPECT_EQ(backend_.liveTokens.size(), 1);
}

// By the user, or with the program: nobody has said yes.
TEST_F(PairingTest, TakesAnEndForANo) {
    for (const bool endsProgram : {false, true}) {
        OpenLink(endsProgram ? "ABCD1234" : "ABCD1235");
        EXPECT_EQ(backend_.liveTokens.size(), 1);
        if (endsProgram) {
            EXPECT_TRUE(Dispose());
        } else {
            controller_->SignOut();
            Settle();
            EXPECT_FALSE(controller_->pairQuestion.Get());
        }
        EXPECT_TRUE(backend_.liveTokens.empty());
        EXPECT_FALSE(desktop_.login);
    }
}

TEST_F(PairingTest, RevokesALoginThatComesTooLate) {
    for (const bool endsProgram : {false, true}) {
        backend_.answers["redeem"] = [this](const auto&) {
            FakeBackend::Reply reply = backend_.IssueTokens();
            reply.after = 5s;
            return reply;
        };
        controller_->RedeemPairCode("ABCD1234", [](bool) {});
        RunFor(1s);
        EXPECT_EQ(GetPhase(), OwnDevicePhase::Pairing);
        if (endsProgram) {
            EXPECT_TRUE(Dispose());
        } else {
            controller_->SignOut();
            RunFor(10s);
            EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
        }
        EXPECT_TRUE(backend_.liveTokens.empty());
        EXPECT_FALSE(desktop_.login);
    }
}

TEST_F(PairingTest, SendsACodeOnlyWhereItBelongs) {
    CreateDirectoryTree(GetSharedDataDir() + "/remote");
    ReplaceFile(rc::TrustedServers::DefaultPath(), R"({"servers": ["https://known.example"]})");
    int number = 1000;
    for (const auto& [server, origin] : std::vector<std::pair<std::string, std::string>>{
             {R"(,"be":"https://unknown.example")", ""},
             {R"(,"be":"https://remote.example:8443")", ""},
             {R"(,"be":"http://remote.example")", ""},
             {R"(,"be":" ")", ""},
             {R"(,"be":7)", ""},
             {R"(,"be":" https://KNOWN.example/ ")", "https://known.example:443"},
             {"", kServer}}) {
        const int64_t before = backend_.CountRequests("redeem");
        backend_.answers["redeem"] = [](const auto&) { return FakeBackend::Reply{.status = 400}; };
        LeaveFile(R"({"code":"ABCD)" + std::to_string(++number) + "\"" + server + "}");
        RunFor(5s);
        const bool isSent = backend_.CountRequests("redeem") > before;
        EXPECT_EQ(isSent ? backend_.requests.back().origin : "", origin) << server;
        EXPECT_FALSE(GetMessage().empty());
        controller_->state.Set({.phase = OwnDevicePhase::SignedOut});
    }
    QFile::remove(rc::TrustedServers::DefaultPath());
}

TEST_F(PairingTest, TriesACodeOnce) {
    backend_.answers["redeem"] = [](const auto&) { return FakeBackend::Reply{.status = 500}; };
    OpenLink("ABCD1234");
    LeaveFile(R"({"code":"abcd-1234"})");
    OpenLink("ABCD1234");
    RunFor(10s);
    EXPECT_EQ(backend_.CountRequests("redeem"), 1);
}

TEST_F(PairingTest, ForgetsALinkThatHadToWaitTooLong) {
    const auto answerAfter = [this](std::chrono::minutes time) {
        RunFor(time);
        controller_->AnswerPairQuestion(PairAnswer::Cancel);
        RunFor(5s);
    };
    OpenLink("ABCD1234");
    OpenLink("ABCD1235");
    answerAfter(9min);
    EXPECT_TRUE(controller_->pairQuestion.Get());

    OpenLink("ABCD1236");
    LeaveFile(R"({"code":"ABCD1237"})");
    answerAfter(11min);
    EXPECT_EQ(backend_.CountRequests("redeem"), 3);
    EXPECT_FALSE(controller_->pairQuestion.Get());
    EXPECT_TRUE(desktop_.login);  // by the file, which nobody is asked about
}

TEST_F(PairingTest, FollowsThePhoneThatApprovesACode) {
    rcjson::Object status = {{"status", "PENDING"}};
    backend_.answers["status"] = [&](const auto&) { return FakeBackend::Reply{.json = status}; };
    const auto begin = [&] {
        status = {{"status", "PENDING"}};
        controller_->StartQrPair();
        RunFor(3s);
        EXPECT_EQ(GetQrView().qrUrl, "https://qr");
    };
    for (const auto& [word, error] : std::vector<std::pair<const char*, std::string>>{
             {"REJECTED", "폰에서 등록을 거절했어요."},
             {"EXPIRED", "QR 이 만료됐어요. [QR 로 등록] 을 다시 눌러 주세요."},
             {"APPROVED",
              "폰에서 승인됐지만 등록 코드를 받지 못했어요. [QR 로 등록] 을 다시 눌러 주세요."}}) {
        begin();
        status = {{"status", word}};
        RunFor(2s);
        EXPECT_EQ(GetQrView(), rc::QrPairView{.error = QString::fromStdString(error)});
    }

    begin();
    RunFor(178s);
    EXPECT_TRUE(GetQrView().error.startsWith("QR 이 만료됐어요."));

    begin();
    controller_->CancelQrPair();
    const size_t requests = backend_.requests.size();
    RunFor(1min);
    EXPECT_EQ(backend_.requests.size(), requests);

    begin();
    status = {{"status", "APPROVED"}, {"error", "later"}};
    RunFor(2s);
    EXPECT_TRUE(GetQrView().scanned);
    status = {{"status", "APPROVED"}, {"code", "abcd1234"}};
    RunFor(2s);
    EXPECT_TRUE(desktop_.login);
    EXPECT_FALSE(controller_->qrView.Get());
}

TEST_F(PairingTest, SaysWhyThereIsNoCodeForThePhone) {
    for (const auto& [reply, error] : std::vector<std::pair<FakeBackend::Reply, std::string>>{
             {{.status = 409, .json = {{"error", "qr_off"}}}, "이 서버는 QR 등록이 꺼져 있어요."},
             {{.status = 409, .json = {{"error", "x"}}}, "QR 을 만들지 못했어요 (409)."},
             {{.status = 200}, "QR 을 만들지 못했어요 (502)."},
             {{.failure = "tls"}, "서버에 연결하지 못해 QR 을 만들지 못했어요."}}) {
        backend_.answers["initiate"] = [&](const auto&) { return reply; };
        controller_->StartQrPair();
        Settle();
        EXPECT_TRUE(GetQrView().error.startsWith(QString::fromStdString(error))) << error;
    }
}

}  // namespace
