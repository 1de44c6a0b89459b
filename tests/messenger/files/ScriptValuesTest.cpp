#include "messenger/files/ScriptValues.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "messenger/common/Json.h"

namespace {

TEST(ScriptValues, ReadNumbersAsScriptsDo) {
    for (const auto& [value, number] :
         std::vector<std::pair<const char*, std::string>>{{R"("")", "0"},         {"null", "0"},
                                                          {"true", "1"},          {R"(" 12.50 ")", "12.5"},
                                                          {R"("0xff")", "255"},   {R"("0b101")", "5"},
                                                          {R"("0x")", "null"},    {R"("-0x1")", "null"},
                                                          {R"("0b2")", "null"},   {R"("1e")", "null"},
                                                          {R"("+.5e1")", "5"},    {R"("1,000")", "null"},
                                                          {R"("inf")", "null"},   {R"("Infinity")", "null"},
                                                          {R"("1e999")", "null"}, {"[]", "0"},
                                                          {"[[]]", "0"},          {R"(["7"])", "7"},
                                                          {"[true]", "null"},     {"[1,2]", "null"},
                                                          {"{}", "null"}}) {
        const double read = JsonToNumber(ParseJsonUtf8(value));
        EXPECT_EQ(JsonToUtf8(JsonNumberOrNull(read)), number) << value;
    }
    EXPECT_EQ(JsonToNumber("-Infinity"), -std::numeric_limits<double>::infinity());
}

TEST(ScriptValues, WriteWhatScriptsWouldShow) {
    for (const auto& [value, text] :
         std::vector<std::pair<const char*, const char*>>{{"5.0", "5"},
                                                          {"0.1", "0.1"},
                                                          {"0.30000000000000004", "0.30000000000000004"},
                                                          {"1e21", "1e+21"},
                                                          {"123456789012345678", "123456789012345678"},
                                                          {R"([null, "a", [1, true]])", ",a,1,true"},
                                                          {"{}", "[object Object]"},
                                                          {"null", "null"}}) {
        EXPECT_EQ(JsonValueToDisplayText(ParseJsonUtf8(value)), text) << value;
    }
}

}  // namespace
