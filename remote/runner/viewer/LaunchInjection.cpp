#include "remote/runner/viewer/LaunchInjection.h"

#include "remote/common/Json.h"

namespace rc {

namespace {

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
        text.replace(at, from.size(), to);
    }
}

}  // namespace

std::string BuildLaunchPayloadJson(const std::string& reply) {
    rcjson::Value value;
    if (!rcjson::Parse(reply, value) || !value.IsObject()) return "";
    const std::string rest = reply.substr(reply.find('{') + 1);
    const char* separator = value.AsObject().empty() ? "" : ",";
    return R"({"type":"qzremote:launch")" + (separator + rest);
}

std::string BuildLaunchInjectionScript(const std::string& payload, const std::string& targetOrigin) {
    std::string literal = payload;
    // In JSON these are ordinary characters, in older scripts line ends.
    ReplaceAll(literal, "\u2028", "\\u2028");
    ReplaceAll(literal, "\u2029", "\\u2029");
    return "(function(){var p=" + literal + ";var o='" + targetOrigin +
           "';var n=0;var pump=function(){if(window.__qzRemoteLaunchReady||++n>200){window.postMessage(p,o);"
           "return;}setTimeout(pump,25);};pump();})();";
}

}  // namespace rc
