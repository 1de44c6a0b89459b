// How the viewer page gets its session. Any thread.
#pragma once

#include <string>

namespace rc {

// The backend's reply as it came, marked as what the page waits for: {"type":"qzremote:launch",…}. Empty when
// the reply isn't an object.
std::string BuildLaunchPayloadJson(const std::string& reply);

// Posts the payload to the page's own window as soon as the page is ready, or after five seconds. The origin
// is the page's: no other document ever receives it.
std::string BuildLaunchInjectionScript(const std::string& payload, const std::string& targetOrigin);

}  // namespace rc
