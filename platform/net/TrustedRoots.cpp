#include "platform/net/TrustedRoots.h"

#include <openssl/x509_vfy.h>

X509_STORE* GetTrustedRoots() {
    static X509_STORE* const roots = [] {
        X509_STORE* store = X509_STORE_new();
        X509_STORE_set_default_paths(store);  // reads SSL_CERT_FILE
        return store;
    }();
    return roots;
}
