// Whether a server is who it says, for connections that aren't TlsStream's own: the web engine asks. Any
// thread.
#pragma once

#include <string>
#include <vector>

namespace rc {

// Empty when a trusted root vouches for the certificate, now and for this host; else what is wrong with it,
// for the user.
std::string VerifyPemServerCertificate(const std::string& leafPem,
                                       const std::vector<std::string>& intermediatePems,
                                       const std::string& host);

}  // namespace rc
