#include "remote/runner/files/ViewerFileClient.h"

#include <chrono>
#include <utility>

#include "remote/common/Log.h"
#include "remote/runner/files/TransferEndpoint.h"

using namespace std::chrono_literals;

namespace rc {

ViewerFileClient::ViewerFileClient(RelayChannelFactory makeChannel, Clipboard& clipboard)
    : makeChannel_(std::move(makeChannel)), clipboard_(clipboard), ticker_([this] { endpoint_->Tick(); }) {}

ViewerFileClient::~ViewerFileClient() {
    Stop();
}

void ViewerFileClient::Start(const ExchangeResult& result, int32_t generation) {
    Stop();
    endpoint_ = std::make_unique<rcfile::TransferEndpoint>(
        makeChannel_(), clipboard_,
        rcfile::TransferEndpoint::Config{.session = result,
                                         .end = rcfile::End::Viewer,
                                         .generation = generation,
                                         .logPrefix = "[file] viewer: ",
                                         .senderName = result.peerUserName},
        [this, receiver = anchor_.GetTarget(), run = ++run_](const rcjson::Object& event) {
            PostToUi(receiver, [this, run, event] { Tell(run, event); });
        });
    if (!endpoint_->Start()) {
        return Log(LogLevel::Warn, "[file] 뷰어 파일 채널 기동 실패 — 파일전송 비활성");
    }
    ticker_.StartRepeating(1s);
}

void ViewerFileClient::Stop() {
    ticker_.Stop();
    ++run_;
    std::erase_if(endings_,
                  [](const auto& ending) { return ending.wait_for(0s) == std::future_status::ready; });
    if (endpoint_) endings_.push_back(rcfile::EndInBackground(std::move(endpoint_)));
}

// A session that has been stopped has nothing more to say, but for the question that it takes back.
void ViewerFileClient::Tell(int run, const rcjson::Value& event) {
    if (sink_ && (run == run_ || event.GetString("kind") == "askClosed")) sink_(event);
}

void ViewerFileClient::SendFiles(const QStringList& paths, const std::string& mode) {
    if (endpoint_) return endpoint_->SendFiles(paths, mode);
    if (paths.isEmpty()) return;
    PostToUi(anchor_.GetTarget(), [this] {
        Tell(run_, rcjson::Object{{"kind", "error"}, {"reason", "notReady"}});
    });
}

void ViewerFileClient::RespondFileAsk(int64_t askId, bool accept) {
    if (endpoint_) endpoint_->RespondFileAsk(askId, accept);
}

void ViewerFileClient::CancelTransfer() {
    if (endpoint_) endpoint_->CancelTransfer();
}

}  // namespace rc
