#include "messenger/chat/RetentionPolicy.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/store/DBMgr.h"

namespace {

constexpr int64_t kHour = 3'600'000;
constexpr int64_t kDay = 24 * kHour;
constexpr int64_t kTimeZone = 9 * kHour;  // the organisation's, which knows no summer time

struct Check {
    bool isPassed;
    const char* error;
};

template <size_t Count>
QString FindError(const Check (&checks)[Count]) {
    const Check* failed = std::ranges::find(checks, false, &Check::isPassed);
    return failed == std::end(checks) ? QString() : failed->error;
}

QString FindErrorInRule(const Json::Value& rule) {
    if (!rule.isObject()) return " 없음";
    const Json::Value& scope = JsonGetMember(rule, "scope");
    const Json::Value& basis = JsonGetMember(rule, "basis");
    return FindError({
        {JsonGetInt(rule, "days", -1) >= 0, ".days 는 0 이상 정수여야 한다"},
        {scope.isString(), ".scope 없음"},
        {scope == "all" || scope == "read", ".scope 는 'all' 또는 'read' 여야 한다"},
        {!rule.isMember("basis") || basis == "rolling24h" || basis == "calendarDay",
         ".basis 는 'rolling24h' 또는 'calendarDay' 여야 한다"},
    });
}

QString FindErrorInPolicy(const Json::Value& value, const QString& ownUserId) {
    const Json::Value& source = JsonGetMember(value, "source");
    const QString error = FindError({
        {value.isObject(), "형식 오류"},
        {JsonGetInt(value, "v") == 1, "v 는 1 이어야 한다"},
        {JsonGetString(value, "device") == "pc", "device 는 'pc' 여야 한다"},
        {JsonGetString(value, "basis") == "rolling24h", "basis 는 'rolling24h' 여야 한다"},
        {JsonGetCString(value, "userId") == ownUserId, "userId 가 로그인 계정과 다르다"},
        {source.isString(), "source 없음"},
        {source == "user" || source == "company", "source 는 'user' 또는 'company' 여야 한다"},
        {JsonGetMember(value, "locked").isBool(), "locked 는 true/false 여야 한다"},
    });
    if (!error.isEmpty()) return error;
    for (const RetentionDomainNames& domain : kRetentionNames) {
        const QString errorInRule = FindErrorInRule(JsonGetMember(value, domain.member));
        if (!errorInRule.isEmpty()) return domain.member + errorInRule;
    }
    return {};
}

const char* GetScopeName(const RetentionDomainRule& rule) {
    return rule.scope == PurgeScope::ReadOnly ? "read" : "all";
}

// Of either form. A rule without days has -1.
LocalRetentionPolicy ReadPolicy(const Json::Value& value) {
    LocalRetentionPolicy policy{.userId = JsonGetString(value, "userId"),
                                .source = JsonGetString(value, "source"),
                                .locked = JsonGetBool(value, "locked"),
                                .rules = {}};
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        const Json::Value& rule = JsonGetMember(value, kRetentionNames[domain].member);
        const bool readOnly = JsonGetString(rule, "scope") == "read";
        policy.rules[domain] = {.days = JsonGetInt(rule, "days", -1),
                                .scope = readOnly ? PurgeScope::ReadOnly : PurgeScope::All,
                                .calendarDay = JsonGetString(rule, "basis") == "calendarDay"};
    }
    return policy;
}

}  // namespace

bool LocalRetentionPolicy::HasAnyDays() const {
    return std::ranges::any_of(rules, [](const RetentionDomainRule& rule) { return rule.days > 0; });
}

ParsedRetentionPolicy ParseRetentionPolicy(const Json::Value& value, const QString& ownUserId) {
    const QString error = FindErrorInPolicy(value, ownUserId);
    if (!error.isEmpty()) return {{}, error};
    return {ReadPolicy(value), {}};
}

QString RetentionPolicyToJson(const LocalRetentionPolicy& policy) {
    Json::Value value;
    value["v"] = 1;
    value["userId"] = policy.userId;
    value["source"] = policy.source;
    value["locked"] = policy.locked;
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        const RetentionDomainRule& rule = policy.rules[domain];
        Json::Value& stored = value[kRetentionNames[domain].member];
        stored["days"] = rule.days;
        stored["scope"] = GetScopeName(rule);
        if (rule.calendarDay) stored["basis"] = "calendarDay";
    }
    return JsonToCString(value);
}

LocalRetentionPolicy ParseStoredRetentionPolicy(const QString& text) {
    const LocalRetentionPolicy policy = ReadPolicy(ParseJsonText(text));
    const bool isWhole =
        std::ranges::all_of(policy.rules, [](const RetentionDomainRule& rule) { return rule.days >= 0; });
    return isWhole ? policy : LocalRetentionPolicy();
}

int64_t ComputeRetentionCutoff(int64_t serverTime, const RetentionDomainRule& rule) {
    if (!rule.calendarDay) return serverTime - serverTime % kHour - rule.days * kDay;
    const int64_t today = (serverTime + kTimeZone) / kDay;
    return (today - (rule.days - 1)) * kDay - kTimeZone;
}

QString GetRetentionAccountTag() {
    const QString folder = DBMgr::GetInstance().GetAccountFolder();
    return folder.section('/', -1, -1, QString::SectionSkipEmpty).left(8);
}

QString DescribeScope(PurgeScope scope) {
    return scope == PurgeScope::ReadOnly ? "읽은 것만" : "다 지우기";
}

QString DescribeBasis(const RetentionDomainRule& rule) {
    return rule.calendarDay ? "날짜 기준" : "24시간 기준";
}

QString DescribeRetentionPolicy(const LocalRetentionPolicy& policy) {
    QString text = policy.source == "company" ? "회사 고정" : "사용자 설정";
    if (policy.locked) text += "(잠금)";
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        const RetentionDomainRule& rule = policy.rules[domain];
        text += QString(" | ") + kRetentionNames[domain].label;
        text +=
            rule.days > 0
                ? QString(" %1일·%2·%3").arg(rule.days).arg(DescribeBasis(rule), DescribeScope(rule.scope))
                : QString(" 삭제 안 함");
    }
    return text;
}

QString QuoteRetentionPolicy(const LocalRetentionPolicy& policy) {
    QString text;
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        const RetentionDomainRule& rule = policy.rules[domain];
        text += QString("%1 %2·%3·%4 ")
                    .arg(kRetentionNames[domain].label)
                    .arg(rule.days)
                    .arg(GetScopeName(rule), rule.calendarDay ? "calendarDay" : "rolling24h");
    }
    return text + "(" + QString::fromStdString(policy.source) + (policy.locked ? ",locked)" : ")");
}
