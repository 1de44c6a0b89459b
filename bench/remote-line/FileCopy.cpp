// How fast a set of files gets from one end of a session to the other, from the moment in which it is
// accepted until it lies among the user's downloads. Beside it the least that a copy can be: both ends hash
// all bytes, one reads them from the files, one writes them to another, and OpenSSL carries them. Both go
// through the same relay.
#include <openssl/evp.h>

#include <QCoreApplication>
#include <QDir>
#include <QEventLoop>
#include <QTemporaryDir>
#include <cstdio>
#include <fstream>

#include "bench/Figures.h"
#include "bench/remote-line/Forwarder.h"
#include "remote/runner/files/StagingArea.h"
#include "remote/runner/files/ViewerFileClient.h"
#include "remote/runner/line/TlsRelayChannel.h"
#include "tests/local_server/Authority.h"
#include "tests/platform/FakeClipboard.h"

using asio::ip::tcp;

namespace {

constexpr int kFiles = 16;
constexpr size_t kFileSize = 16'000'000;
constexpr double kMegabytes = kFiles * kFileSize / 1e6;
constexpr size_t kStep = 64 * 1024;

void Expect(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

// ---- Ours

class Participant {
public:
    Participant(uint16_t port, std::function<void(const rcjson::Value& event)> onEvent)
        : client_([] { return std::make_unique<rc::TlsRelayChannel>(); }, clipboard_) {
        client_.SetEventSink(std::move(onEvent));
        rc::ExchangeResult session;
        session.relayHost = "localhost";
        session.relayPort = port;
        client_.Start(session, 1);
    }
    rc::ViewerFileClient* operator->() { return &client_; }

private:
    FakeClipboard clipboard_;
    rc::ViewerFileClient client_;
};

double MeasureOurs(const QString& folder) {
    double time = 0;
    Forwarder relay;
    {
        QEventLoop loop;
        const auto quitWhenReady = [&](const rcjson::Value& event) {
            if (event.GetBool("ready")) loop.quit();
        };
        Participant sender(relay.GetPort(), quitWhenReady);
        loop.exec();
        Participant receiver(relay.GetPort(), quitWhenReady);
        loop.exec();

        int64_t askId = 0;
        std::string outcome;
        receiver->SetEventSink([&](const rcjson::Value& event) {
            askId = event.GetInt("askId", askId);
            outcome = event.GetString("outcome");
            if (event.GetString("kind") == "ask" || !outcome.empty()) loop.quit();
        });
        sender->SendFiles({folder});
        loop.exec();
        time = MillisecondsOf([&] {
            receiver->RespondFileAsk(askId, true);
            loop.exec();
        });
        Expect(outcome == "다운로드 폴더에 저장됨 (1개)", outcome.c_str());
    }
    QDir(rcfile::DownloadsFolder()).removeRecursively();
    return kMegabytes / time * 1000;
}

// ---- Bare

class BareLine {
public:
    explicit BareLine(uint16_t port) {
        socket_.connect({asio::ip::address_v4::loopback(), port});
        ssl_ = SSL_new(tls_.native_handle());
        SSL_set_fd(ssl_, socket_.native_handle());
        SSL_set_read_ahead(ssl_, 1);
        SSL_set_default_read_buffer_len(ssl_, 4 * kStep);
        Expect(SSL_connect(ssl_) == 1, "No bare connection");
        char welcome[100];
        SSL_write(ssl_, "hello", 5);
        SSL_read(ssl_, welcome, sizeof welcome);
    }
    ~BareLine() { SSL_free(ssl_); }

    void Send(const QString& folder) {
        std::vector<char> bytes(kStep);
        for (int number = 0; number < kFiles; ++number) {
            std::ifstream file(QDir(folder).filePath(QString::number(number)).toStdString());
            while (file.read(bytes.data(), bytes.size()), file.gcount() > 0) {
                EVP_DigestUpdate(hash_, bytes.data(), file.gcount());
                SSL_write(ssl_, bytes.data(), file.gcount());
            }
        }
    }

    void Receive(const QString& path) {
        std::ofstream file(path.toStdString());
        std::vector<char> bytes(kStep);
        for (size_t left = kFiles * kFileSize; left > 0;) {
            size_t size = 0;
            while (size < std::min(left, bytes.size())) {
                size += SSL_read(ssl_, bytes.data() + size, std::min(left, bytes.size()) - size);
            }
            EVP_DigestUpdate(hash_, bytes.data(), size);
            file.write(bytes.data(), size);
            left -= size;
        }
    }

private:
    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_client};
    tcp::socket socket_{context_};
    SSL* ssl_ = nullptr;
    EVP_MD_CTX* const hash_ = [] {
        EVP_MD_CTX* hash = EVP_MD_CTX_new();
        EVP_DigestInit_ex(hash, EVP_sha256(), nullptr);
        return hash;
    }();
};

double MeasureBare(const QString& folder) {
    const QString copy = folder + "-copy";
    double time = 0;
    Forwarder relay;
    {
        BareLine sender(relay.GetPort()), receiver(relay.GetPort());
        time = MillisecondsOf([&] {
            std::thread sending([&] { sender.Send(folder); });
            receiver.Receive(copy);
            sending.join();
        });
    }
    QFile::remove(copy);
    return kMegabytes / time * 1000;
}

}  // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("HOME", home.path().toUtf8());
    const QCoreApplication application(argc, argv);
    Authority::GetTrusted();

    const QString folder = home.filePath("set");
    QDir().mkpath(folder);
    for (int number = 0; number < kFiles; ++number) {
        std::ofstream(QDir(folder).filePath(QString::number(number)).toStdString())
            << std::string(kFileSize, 'x');
    }
    const auto [ours, bare] =
        GetBestRates([&] { return MeasureOurs(folder); }, [&] { return MeasureBare(folder); });
    std::printf("MB a second of %.0f MB in %d files: %.0f from acceptance to landing, %.0f by a bare copy\n",
                kMegabytes, kFiles, ours, bare);
    PrintFigure("file-copy", ours, bare);
}
