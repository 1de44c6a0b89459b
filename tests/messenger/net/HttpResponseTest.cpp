#include "messenger/net/HttpResponse.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/net/KelResponses.h"
#include "messenger/net/ResponseHandlers.h"

namespace {

CHttpResponse Answer(int status, const std::string& body, const QString& error = {}) {
    return {.status = status, .body = ParseJsonUtf8(body), .rawBody = body, .error = error};
}

}  // namespace

TEST(HttpResponse, JudgesStatusAndErrorCodeTogether) {
    struct Case {
        int status;
        std::string body;
        int errorCode;
        bool ok, hasResult;
        int failureCode;
    };
    for (const Case& expected : std::vector<Case>{{200, R"({"errorCode":null})", 0, true, true, -999},
                                                  {200, R"({"errorCode":12.0})", 12, false, true, -999},
                                                  {200, R"({"errorCode":"12"})", -1, false, true, -999},
                                                  {200, R"({"errorCode":3000000000})", -1, false, true, -999},
                                                  {204, "", 0, true, false, -999},
                                                  {400, R"({"errorCode":5})", 5, false, true, 400},
                                                  {400, "{}", 0, false, false, 400},
                                                  {0, R"({"errorCode":5})", 5, false, false, -999}}) {
        const CHttpResponse response = Answer(expected.status, expected.body);
        EXPECT_EQ(response.GetErrorCode(), expected.errorCode) << expected.body;
        EXPECT_EQ(response.IsOk(), expected.ok) << expected.body;
        EXPECT_EQ(response.HasJsonResult(), expected.hasResult) << expected.body;
        EXPECT_EQ(response.GetFailureCode(), expected.failureCode) << expected.body;
    }
}

TEST(TypedRestAnswer, ReachesExactlyOneOfItsCallbacks) {
    struct Case {
        CHttpResponse response;
        std::string heard;
    };
    for (const Case& expected :
         std::vector<Case>{{Answer(200, R"({"nowTime":5})"), "ok 5"},
                           {Answer(200, R"({"resultCode":-2,"nowTime":5})"), "ok 5"},
                           {Answer(200, R"({"errorCode":7,"errorMessage":"x"})"), "error 7 x"},
                           {Answer(200, ""), "error -999 서버 응답 본문이 비어 있음"},
                           {Answer(200, "[]"), "error -999 서버 응답이 JSON 객체가 아님"},
                           {Answer(500, "raw"), "error 500 raw"},
                           {Answer(401, R"({"errorCode":-2})"), R"(error 401 {"errorCode":-2})"},
                           {Answer(0, "", "deadline"), "error 0 deadline"}}) {
        std::string heard;
        const HttpCallback handler = MakeHttpResponseHandler<CTimeResponse>(
            [&](const CTimeResponse& time) { heard += "ok " + std::to_string(time.nowTime); },
            [&](int code, const QString& text) {
                heard += "error " + std::to_string(code) + " " + text.toStdString();
            });
        handler(expected.response);
        EXPECT_EQ(heard, expected.heard);

        MakeHttpResponseHandler<CTimeResponse>({}, {})(expected.response);  // nobody listens: nothing happens
    }
}
