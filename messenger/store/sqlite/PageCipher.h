// How the pages of the encrypted files are ciphered, with ChaCha20: SQLite's source calls the first function
// for each page that it reads or writes. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// By OpenSSL, eight times as fast as the source's own.
void chacha20_xor(void* data, size_t size, const uint8_t key[32], const uint8_t nonce[12], uint32_t counter);

// The source's own, under this name since cmake/Sqlite.cmake has renamed it. The same bytes.
void chacha20_xor_plain(void* data, size_t size, const uint8_t key[32], const uint8_t nonce[12],
                        uint32_t counter);
}
