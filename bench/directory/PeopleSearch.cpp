// The pages' people search over a large organisation, beside nothing but looking for the keyword in the same
// texts, one after the other.
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "bench/Figures.h"
#include "bench/directory/People.h"
#include "messenger/common/Json.h"
#include "messenger/directory/UserSearch.h"

namespace {

constexpr int kPeople = 20'000;
constexpr int kRepeats = 51;

double MedianMilliseconds(const std::function<void()>& work) {
    std::vector<double> times;
    for (int i = 0; i < kRepeats; ++i) times.push_back(MillisecondsOf(work));
    return Median(times);
}

}  // namespace

int main() {
    CUserDirectory directory;
    std::vector<std::string> texts;
    for (int number = 0; number < kPeople; ++number) {
        const Json::Value user = MakeUser(number);
        directory.UpsertUser(user["userId"].asString(), user);
        std::string& text = texts.emplace_back();
        for (const Json::Value& value : user["userInfo"]) text += value.asString() + '\n';
    }

    std::printf("Searching %d people, the first 50 wanted, median in ms\n%-32s%10s%10s%10s\n", kPeople, "",
                "first", "ours", "bare");
    volatile int found = 0;     // so that the bare search really happens
    double ours = 0, bare = 0;  // of the keyword that takes longest
    for (const char* keyword : {"김민서", "민", "0101234", "company", "nobody"}) {
        Json::Value request;
        request["keyword"] = keyword;
        request["limit"] = 50;
        const auto search = [&] { SearchUsers(directory, request); };
        const double first = MillisecondsOf(search);
        const double searched = MedianMilliseconds(search);
        const double scanned = MedianMilliseconds([&] {
            for (const std::string& text : texts) {
                if (text.find(keyword) != std::string::npos) found = found + 1;
            }
        });
        std::printf("%-32s%10.2f%10.2f%10.2f\n", keyword, first, searched, scanned);
        if (searched > ours) ours = searched, bare = scanned;
    }
    PrintFigure("search-users", ours, bare);
}
