// SHA-256 as both ends of a file transfer compute it: over a byte 3, and then what is to be told. 32 bytes.
// Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace rcfile {

class Digest {
public:
    Digest();
    ~Digest();

    void Add(std::string_view bytes);
    void AddNumber(uint64_t number, int size);  // big-endian

    // Once, at the end.
    std::string Finish();

private:
    struct Deleter {
        void operator()(evp_md_ctx_st* context) const;
    };
    std::unique_ptr<evp_md_ctx_st, Deleter> context_;
};

// False also for two empty ones.
bool DigestsEqual(std::string_view one, std::string_view other);

}  // namespace rcfile
