// What every benchmark says at its end.
#pragma once

#include <algorithm>
#include <cstdio>
#include <vector>

inline double Median(std::vector<double> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// The line that `script/bench` promises for each figure.
inline void PrintFigure(const char* name, double ours, double bare) {
    std::printf("figure\t%s\t%.4g\t%.4g\t%.3f\n", name, ours, bare, ours / bare);
}
