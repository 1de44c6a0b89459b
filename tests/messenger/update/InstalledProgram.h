// An installed program of version 1.4.2, and the server that tells it of the organisation's policy.
#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <atomic>
#include <mutex>
#include <string>

#include "tests/local_server/LocalServer.h"
#include "tests/platform/update/FakeUpdateManager.h"

class InstalledProgram : public ::testing::Test {
protected:
    InstalledProgram() {
        QDir().mkpath(folder);
        Write("current/update.json", R"({"updateUrl":")" + server_.GetOrigin() + R"(/feed/linux/"})");
    }

    void Write(const QString& name, const std::string& contents) const {
        QFile file(home_.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(contents.data(), static_cast<qint64>(contents.size()));
    }
    bool Exists(const QString& name) const { return QFile::exists(home_.filePath(name)); }

    // What the server answers from here on.
    void SetPolicy(const std::string& body, const std::string& status = "200 OK") {
        const std::lock_guard guard(lock_);
        answer_ =
            "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }

    FakeReleases releases{"1.4.2", {}, {}, {}, {}};
    std::atomic<int> timesAsked = 0;

private:
    void Serve(LocalServer::Connection& connection) {
        while (connection.ReadRequest().head.starts_with("GET /feed/policy/version.json ")) {
            ++timesAsked;
            connection.Write([this] {
                const std::lock_guard guard(lock_);
                return answer_;
            }());
        }
    }

    QTemporaryDir home_;
    std::mutex lock_;
    std::string answer_;
    LocalServer server_{[this](LocalServer::Connection& connection) { Serve(connection); }};

protected:
    const QString folder = home_.filePath("current");
};
