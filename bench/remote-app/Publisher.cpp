// What publishes a screen in the remote-control program, with `run` as the runner.
#include <QApplication>

#include "bench/remote-app/Lines.h"
#include "platform/web/WebEngine.h"
#include "remote/app/publisher/WebRtcPublisherHost.h"
#include "remote/runner/desktop/Displays.h"

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    WebEngine engine({.switches = "--disable-gpu"});
    rc::MethodChannel channel;
    rc::MethodChannel::End& runner = channel.GetRunnerEnd();
    runner.SetHandler([](const std::string& method, const rcjson::Value& call, const auto& reply) {
        reply(rc::MethodAnswer::Success());
        if (method == "publish") WriteLine(call.GetString("body"));
        if (method == "failed") std::fprintf(stderr, "%s\n", call.GetString("message").c_str());
    });
    rc::WebRtcPublisherHost host(channel.GetAppEnd(), [&] { return engine.CreatePage(); });
    host.Attach();

    int epoch = 0;
    const LineReader reader([&](const std::string& line) {
        rcjson::Value message;
        rcjson::Parse(line, message);
        if (message.GetString("op") == "answer")
            return runner.Invoke("signal", rcjson::Object{{"epoch", epoch}, {"body", line}});
        if (message.GetString("op") == "stop") return runner.Invoke("stop", rcjson::Object{{"epoch", epoch}});
        rcjson::Object start = message.AsObject();
        start["epoch"] = ++epoch;
        start["deviceName"] = rc::ListMonitors().front().name;
        runner.Invoke("start", start);
    });
    WriteLine("{}");
    return application.exec();
}
