// The certificate authorities that every connection of ours trusts: the system's, or those of the file that
// SSL_CERT_FILE names. Any thread.
#pragma once

#include <openssl/types.h>

// Loaded once for the whole process, to which it belongs.
X509_STORE* GetTrustedRoots();
