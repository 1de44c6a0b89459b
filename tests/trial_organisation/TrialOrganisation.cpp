#include "tests/trial_organisation/TrialOrganisation.h"

#include <gtest/gtest.h>

#include <QStringList>
#include <future>
#include <memory>

#include "messenger/common/Json.h"
#include "tests/WaitUntil.h"

using namespace std::chrono_literals;

namespace {

// Ends it while there is still an application.
class RunningOrganisation : public testing::Environment {
public:
    void SetUp() override { organisation = std::make_unique<TrialOrganisation>(); }
    void TearDown() override { organisation.reset(); }

    std::unique_ptr<TrialOrganisation> organisation;
};

auto* const running =
    static_cast<RunningOrganisation*>(testing::AddGlobalTestEnvironment(new RunningOrganisation));

}  // namespace

TrialOrganisation& TrialOrganisation::Get() {
    return *running->organisation;
}

TrialOrganisation::TrialOrganisation() {
    process_.setWorkingDirectory(SOURCE_FOLDER);
    process_.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process_.start("python3", {"-m", "trial", "--folder", folder_.path()});
    while (!process_.canReadLine()) {
        if (!process_.waitForReadyRead()) qFatal("The stand-in organisation doesn't start");
    }
    const Json::Value addresses = ParseJsonUtf8(process_.readLine().toStdString());
    restUrl_ = JsonGetCString(addresses, "rest");
    kelPort_ = JsonGetCString(addresses, "kel").section(':', 1).toInt();
    qputenv("SSL_CERT_FILE", JsonGetCString(addresses, "authority").toUtf8());
}

TrialOrganisation::~TrialOrganisation() {
    process_.closeWriteChannel();
    process_.waitForFinished();
}

Json::Value TrialOrganisation::Do(const std::string& path, const std::string& json) {
    return Call({.method = "POST", .target = path, .body = json});
}

QStringList TrialOrganisation::TakeHeard() {
    QStringList heard;
    for (const Json::Value& text : Call({.target = "/trial/heard"})) heard += text.asCString();
    return heard;
}

Json::Value TrialOrganisation::Call(HttpRequest request) {
    request.origin = restUrl_.toStdString();
    std::promise<HttpAnswer> given;
    std::future<HttpAnswer> received = given.get_future();
    pool_.Send(std::move(request), [&](HttpAnswer answer) { given.set_value(std::move(answer)); });
    WaitUntil([&] { return received.wait_for(0s) == std::future_status::ready; });
    const HttpAnswer answer = received.get();
    EXPECT_EQ(answer.status / 100, 2) << answer.failure.text;
    return ParseJsonUtf8(answer.body);
}
