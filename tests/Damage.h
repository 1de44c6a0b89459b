// Random damage to what comes from outside, for tests that nothing is too odd to be read.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <random>
#include <string>
#include <vector>

class Damage {
public:
    // Runs the test again and again, with other damage each time, for five seconds or for as many as
    // MORVANE_FUZZ_SECONDS says.
    static void RepeatWithSeeds(const std::function<void(Damage& damage)>& test) {
        using std::chrono::steady_clock;
        const char* seconds = std::getenv("MORVANE_FUZZ_SECONDS");
        const auto end = steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 5);
        for (unsigned seed = 1; steady_clock::now() < end && !testing::Test::HasFailure(); ++seed) {
            SCOPED_TRACE(seed);
            Damage damage(seed);
            test(damage);
        }
    }

    explicit Damage(unsigned seed) : random_(seed) {}

    template <typename Item>
    const Item& PickOne(const std::vector<Item>& items) {
        return items[Number(items.size() - 1)];
    }

    void Apply(std::string& text) {
        for (size_t times = Number(4); times > 0; --times) {
            const size_t at = Number(text.size());
            const size_t length = Number(12);
            switch (Number(3)) {
                case 0:
                    text.replace(at, length, PickOne(kOddities));
                    break;
                case 1:
                    text.erase(at, length);
                    break;
                case 2:
                    text.insert(at, text.substr(Number(text.size()), length));
                    break;
                default:
                    if (at < text.size()) text[at] = static_cast<char>(Number(255));
            }
        }
    }

    size_t Number(size_t highest) { return std::uniform_int_distribution<size_t>(0, highest)(random_); }

private:
    inline static const std::vector<std::string> kOddities = {"null",
                                                              "true",
                                                              "-1",
                                                              "1e999",
                                                              "0.5",
                                                              "18446744073709551615",
                                                              "-9223372036854775809",
                                                              "[",
                                                              "]",
                                                              "{",
                                                              "}",
                                                              "\"",
                                                              ",",
                                                              ":",
                                                              "\\u0000",
                                                              "\\ud800",
                                                              "\xFF\xFE",
                                                              "\xEF\xBB\xBF",
                                                              R"("errorCode":)",
                                                              R"("nowTime":)",
                                                              R"("configs":)",
                                                              std::string(2000, '[')};

    std::mt19937 random_;
};
