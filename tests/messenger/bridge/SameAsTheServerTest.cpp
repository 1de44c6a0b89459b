// After whatever has happened, the pages show what the server has: the program goes through random courses
// beside a model of its server. One that fails is told without the steps that it doesn't need.
//
// The suite plays a few. To look for faults, play thousands of others, with the release build and in memory:
//
//     export TMPDIR=/dev/shm COURSES=1000-1999
//     build/release/bin/messenger_bridge_tests --gtest_filter='SameAsTheServer.*'

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <random>
#include <string>
#include <vector>

#include "tests/messenger/bridge/Course.h"

namespace {

using Steps = std::vector<unsigned>;

// What happened and what differs, or nothing.
std::string Play(ModelServer::Changes changes, const Steps& steps) {
    Course course(changes);
    for (const unsigned step : steps) course.Play(step);
    const std::string difference = course.End();
    return difference.empty() ? "" : course.told + difference;
}

// Leaves out what isn't needed to fail: the half first, single steps in the end.
std::string Shorten(ModelServer::Changes changes, Steps steps, std::string failure) {
    for (size_t length = steps.size() / 2; length > 0; length /= 2) {
        for (size_t begin = 0; begin < steps.size();) {
            Steps fewer = steps;
            fewer.erase(fewer.begin() + begin, fewer.begin() + std::min(begin + length, steps.size()));
            const std::string still = Play(changes, fewer);
            if (still.empty()) {
                begin += length;
            } else {
                steps = fewer;
                failure = still;
            }
        }
    }
    return failure;
}

void PlayCourses(ModelServer::Changes changes) {
    unsigned first = 1;
    unsigned last = 8;
    if (const char* courses = getenv("COURSES")) sscanf(courses, "%u-%u", &first, &last);
    for (unsigned number = first; number <= last; ++number) {
        std::mt19937 chance(number);
        Steps steps(30);  // more would mend again what a few have broken
        std::ranges::generate(steps, [&] { return chance() % 1'000'000; });
        const std::string failure = Play(changes, steps);
        if (failure.empty()) continue;
        std::cout << "Course " << number << " fails, and is being shortened" << std::endl;
        ADD_FAILURE() << "course " << number << ":\n" << Shorten(changes, steps, failure);
    }
}

}  // namespace

TEST(SameAsTheServer, WithAllEventsInOneRow) {
    PlayCourses(ModelServer::Changes::InOneRow);
}

TEST(SameAsTheServer, WithNumberedChanges) {
    PlayCourses(ModelServer::Changes::Numbered);
}

TEST(SameAsTheServer, WithNumberedChangesThatOnlyTheOthersHearOf) {
    PlayCourses(ModelServer::Changes::NumberedForOthers);
}
