#include "remote/runner/host/MediaConfig.h"

#include <gtest/gtest.h>

namespace rc {

TEST(MediaConfig, FollowsTheViewerAsFarAsThePictureMay) {
    struct Case {
        std::string request;
        QSize size;
        MediaConfig config;
    };
    for (const auto& [json, size, config] :
         std::vector<Case>{{R"({"targetBitrateKbps":100})", {1920, 1080}, {200, 30}},
                           {R"({"targetBitrateKbps":50000,"maxFps":75})", {1920, 1080}, {8000, 60}},
                           {R"({"targetBitrateKbps":50000})", {2560, 1600}, {20000, 30}},
                           {R"({"targetBitrateKbps":1e12})", {}, {4000, 30}},
                           {R"({"maxFps":12.5})", {1920, 1080}, {3000, 30}},
                           {R"({"maxFps":-5,"targetBitrateKbps":"9"})", {1920, 1080}, {3000, 30}}}) {
        rcjson::Value body;
        ASSERT_TRUE(rcjson::Parse(json, body));
        EXPECT_EQ(ApplyRequest({3000, 30}, ParseMediaConfig(body), size), config) << json;
    }
}

TEST(MediaConfig, AnswersOnlyWithAnIdThatIsOne) {
    for (const auto& [id, kept] :
         std::vector<std::pair<std::string, std::string>>{{"a-1", "a-1"},
                                                          {std::string(128, 'x'), std::string(128, 'x')},
                                                          {std::string(129, 'x'), ""},
                                                          {"a b", ""}}) {
        EXPECT_EQ(ParseMediaConfig(rcjson::Object{{"configRequestId", id}}).configRequestId, kept);
    }
}

}  // namespace rc
