#include "remote/runner/line/SendQueue.h"

#include <gtest/gtest.h>

#include "remote/runner/line/RelayChannel.h"

namespace {

// D: a picture that others don't build upon. K: one that they do. M: anything else. Each has a size of 10.
std::string GetLeft(const std::string& frames, size_t limit) {
    rc::SendQueue queue(limit);
    for (size_t number = 0; number < frames.size(); ++number) {
        const char kind = frames[number];
        const uint16_t command = kind == 'M' ? 1 : rc::RC_MEDIA_FRAME;
        queue.Add({"12345678", kind + std::to_string(number), command, kind == 'D'});
    }
    std::string left = queue.IsOverfull() ? "too much: " : "";
    for (const std::string& part : queue.Take(1000))
        if (part.size() == 2) left += part;
    return left;
}

}  // namespace

TEST(SendQueue, LetsPicturesGiveWayAndNothingElse) {
    for (const auto& [frames, limit, left] :
         std::vector<std::tuple<std::string, size_t, std::string>>{{"MDKDM", 50, "M0D1K2D3M4"},
                                                                   {"MDKDM", 40, "M0K2D3M4"},
                                                                   {"MDKDM", 30, "M0K2M4"},
                                                                   {"MDKDM", 20, "too much: M0K2M4"},
                                                                   {"KKKM", 20, "K2M3"},
                                                                   {"KD", 10, "K0"},
                                                                   {"MMM", 20, "too much: M0M1M2"}}) {
        EXPECT_EQ(GetLeft(frames, limit), left) << frames << " " << limit;
    }
}

TEST(SendQueue, GivesWholeFramesUntilTheSizeIsReached) {
    rc::SendQueue queue(100);
    for (const char* body : {"one", "two", "three"}) queue.Add({"h", body});
    EXPECT_EQ(queue.Take(5), (std::vector<std::string>{"h", "one", "h", "two"}));
    EXPECT_EQ(queue.Take(5), (std::vector<std::string>{"h", "three"}));
    EXPECT_TRUE(queue.IsEmpty());
}
