// Servers whose authority the engine doesn't know.

#include <gmock/gmock.h>

#include "tests/local_server/LocalServer.h"
#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;

namespace {

class CertificateTest : public PageTest {
protected:
    // The hosts that the program was asked about.
    QStringList LoadFrom(const ServerCertificate& certificate, bool isGood) {
        LocalServer server(
            [](LocalServer::Connection& connection) {
                connection.ReadRequest();
                connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 4\r\nConnection: close\r\n\r\npage");
                connection.SayGoodbye();
            },
            certificate);
        QStringList hosts;
        checkCertificate = [&](const QString& host, const QList<QSslCertificate>& chain) {
            EXPECT_EQ(chain.value(0), QSslCertificate(QByteArray::fromStdString(certificate.certificate)));
            hosts += host;
            return isGood;
        };
        page_->Load(QUrl(QString::fromStdString(server.GetOrigin())));
        EXPECT_TRUE(WaitForResult());
        return hosts;
    }
};

TEST_F(CertificateTest, TheProgramDecides) {
    Authority unknown;
    EXPECT_THAT(LoadFrom(unknown.Issue("localhost"), false), ElementsAre("localhost"));
    EXPECT_FALSE(result_.IsSuccess());
    EXPECT_THAT(LoadFrom(unknown.Issue("localhost"), true), ElementsAre("localhost"));
    EXPECT_TRUE(result_.IsSuccess());
}

}  // namespace
