#include "remote/common/MethodChannel.h"

#include <utility>

namespace rc {

MethodChannel::MethodChannel() {
    runner_.other_ = &app_;
    app_.other_ = &runner_;
}

void MethodChannel::End::Invoke(std::string method, rcjson::Value arguments, Reply onAnswer) {
    Reply reply = [caller = anchor_.GetTarget(), onAnswer = std::move(onAnswer)](MethodAnswer answer) {
        if (!onAnswer) return;
        PostToUi(caller, [onAnswer, answer = std::move(answer)]() mutable { onAnswer(std::move(answer)); });
    };
    PostToUi(other_->anchor_.GetTarget(),
             [callee = other_, method = std::move(method), arguments = std::move(arguments),
              reply = std::move(reply)] { callee->Handle(method, arguments, reply); });
}

void MethodChannel::End::Handle(const std::string& method, const rcjson::Value& arguments,
                                const Reply& reply) {
    const Handler handler = handler_;  // it may replace itself
    if (!handler) return reply({MethodAnswer::Kind::NoHandler, {}, {}, {}});
    handler(method, arguments, reply);
}

}  // namespace rc
