#include "bench/net/FrameSender.h"

#include <asio/buffer.hpp>
#include <asio/write.hpp>

#include "platform/net/WireFrame.h"
#include "tests/local_server/Authority.h"

namespace {

constexpr size_t kWriteSize = 256 * 1024;

std::string MakeChat() {
    std::string body =
        R"({"channelCode":"CH20260301-1","chatCode":"CT20260301-77","sendUserId":"u2","chatType":1,)"
        R"("sendDate":1772325000000,"contents":")";
    body.append(FrameSender::kFrameSize - kWireHeaderSize - body.size() - 2, 'x');
    return MakeWireFrame(0x0280, 0, body + "\"}").value();
}

}  // namespace

FrameSender::FrameSender(std::function<void(FrameSender&)> serve) {
    const ServerCertificate certificate = Authority::GetTrusted().Issue("localhost");
    tls_.use_certificate(asio::buffer(certificate.certificate), asio::ssl::context::pem);
    tls_.use_private_key(asio::buffer(certificate.key), asio::ssl::context::pem);
    thread_ = std::thread([this, serve = std::move(serve)] {
        Accept();
        serve(*this);
    });
}

FrameSender::~FrameSender() {
    thread_.join();
    SSL_free(ssl_);
}

void FrameSender::Accept() {
    socket_ = acceptor_.accept();
    ssl_ = SSL_new(tls_.native_handle());
    SSL_set_fd(ssl_, socket_.native_handle());
    if (SSL_accept(ssl_) != 1) std::abort();
    SSL_write(ssl_, "WhoAU?\n", 7);

    encrypted_ = BIO_new(BIO_s_mem());
    SSL_set0_wbio(ssl_, encrypted_);
}

void FrameSender::Send(int frames) {
    static const std::string chat = MakeChat();
    for (int frame = 0; frame < frames; ++frame) {
        SSL_write(ssl_, chat.data(), chat.size());
        if (BIO_ctrl_pending(encrypted_) >= kWriteSize) Flush();
    }
    Flush();
}

void FrameSender::Flush() {
    char* bytes = nullptr;
    const size_t size = BIO_get_mem_data(encrypted_, &bytes);
    asio::write(socket_, asio::buffer(bytes, size));
    (void)BIO_reset(encrypted_);
}
