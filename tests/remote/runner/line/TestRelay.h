// A relay that does what a test says. Each connection begins with the channel's HELLO; what follows runs on a
// thread of the connection's own, until the function returns and the connection breaks.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/net/WireFrame.h"
#include "remote/common/Json.h"
#include "remote/runner/line/RelayChannel.h"
#include "tests/local_server/LocalServer.h"

class TestRelay {
public:
    static constexpr char kWelcome[] = R"({"errorCode":0,"v":1})";

    class Connection {
    public:
        explicit Connection(LocalServer::Connection& line) : line_(line), hello(Read()) {}

        void Send(uint16_t command, std::string_view body, uint32_t id = 1) {
            line_.Write(MakeWireFrame(command, id, body).value());
        }
        void Accept(std::string_view reply = kWelcome) { Send(rc::RC_HELLO, reply); }

        rc::Frame Read() {
            const std::string header = line_.Read(kWireHeaderSize);
            const std::string bytes = header + line_.Read(*GetWireFrameSize(header) - kWireHeaderSize);
            std::string_view rest = bytes;
            const WireFrame frame = ParseWireFrame(rest).value();
            return {frame.command, frame.id, std::string(frame.body)};
        }

        LocalServer::Connection& GetLine() { return line_; }
        int GetNumber() const { return line_.GetNumber(); }

    private:
        LocalServer::Connection& line_;

    public:
        const rc::Frame hello;
    };

    explicit TestRelay(std::function<void(Connection&)> serve,
                       const ServerCertificate& certificate = Authority::GetTrusted().Issue("localhost"))
        : server_(
              [serve = std::move(serve)](LocalServer::Connection& line) {
                  Connection connection(line);
                  serve(connection);
              },
              certificate) {}

    LocalServer& GetServer() { return server_; }
    uint16_t GetPort() const { return server_.GetPort(); }

private:
    LocalServer server_;
};
