// What the benchmarks share: taking times, and what every one says at its end.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <vector>

inline double MillisecondsOf(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

inline double Median(std::vector<double> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// The best of five rounds, in which both take turns: other programs use this machine, too.
struct BestRates {
    double ours = 0, bare = 0;
};
inline BestRates GetBestRates(const std::function<double()>& ours, const std::function<double()>& bare) {
    BestRates best;
    for (int round = 0; round < 5; ++round) {
        best.ours = std::max(best.ours, ours());
        best.bare = std::max(best.bare, bare());
    }
    return best;
}

// The line that `script/bench` promises for each figure.
inline void PrintFigure(const char* name, double ours, double bare) {
    std::printf("figure\t%s\t%.4g\t%.4g\t%.3f\n", name, ours, bare, ours / bare);
}

// The same for people.
inline void PrintRow(const char* name, double ours, double bare) {
    std::printf("%-24s%12.4g, bare %12.4g, ratio %.2f\n", name, ours, bare, ours / bare);
    std::fflush(stdout);
}
