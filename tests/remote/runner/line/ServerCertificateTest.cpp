#include "remote/runner/line/ServerCertificate.h"

#include <gtest/gtest.h>

#include "tests/local_server/Authority.h"

TEST(VerifyPemServerCertificate, SaysWhatIsWrong) {
    Authority& trusted = Authority::GetTrusted();
    const std::string good = trusted.Issue("relay.example").certificate;
    for (const auto& [certificate, host, problem] :
         std::vector<std::tuple<std::string, std::string, std::string>>{
             {good, "relay.example", ""},
             {trusted.Issue("127.0.0.1").certificate, "127.0.0.1", ""},
             {good, "other.example", "서버 인증서 호스트명 불일치"},
             {good, "127.0.0.1", "서버 인증서 호스트명 불일치"},
             {good, "", "서버 인증서 없음"},
             {trusted.Issue("relay.example", Authority::Validity::Expired).certificate, "relay.example",
              "서버 인증서 유효기간 밖"},
             {Authority().Issue("relay.example").certificate, "relay.example", "서버 인증서 검증 실패"},
             {"-----BEGIN CERTIFICATE-----", "relay.example", "서버 인증서 형식 오류"}}) {
        EXPECT_EQ(rc::VerifyPemServerCertificate(certificate, {"no certificate"}, host), problem) << host;
    }
}

TEST(VerifyPemServerCertificate, FindsTheWayToTheRootThroughWhatTheServerSent) {
    Authority branch(Authority::GetTrusted());
    const std::string leaf = branch.Issue("relay.example").certificate;
    EXPECT_EQ(rc::VerifyPemServerCertificate(leaf, {}, "relay.example"), "서버 인증서 검증 실패");
    EXPECT_EQ(rc::VerifyPemServerCertificate(leaf, {branch.GetCertificate()}, "relay.example"), "");
}
