// How long this machine keeps chats, notes and notifications: what a policy says, and the forms in which the
// page hands it over, the account's configuration keeps it and the logs tell it. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <array>
#include <bitset>
#include <cstdint>
#include <string>

#include "messenger/store/Retention.h"

// What a policy has a rule for; each lies in a store of its own.
enum RetentionDomain { kRetainedChats, kRetainedNotes, kRetainedNotis, kRetentionDomains };
using RetentionDomains = std::bitset<kRetentionDomains>;
inline constexpr RetentionDomains kAllRetentionDomains((1 << kRetentionDomains) - 1);

struct RetentionDomainNames {
    const char* member;  // for pages and in the stored form
    const char* label;   // for the logs
};
inline constexpr RetentionDomainNames kRetentionNames[] = {
    {"chat", "대화"}, {"message", "쪽지"}, {"noti", "알림"}};

struct RetentionDomainRule {
    int days = 0;  // 0 = nothing is deleted
    PurgeScope scope = PurgeScope::All;
    bool calendarDay = false;  // today counts as one; else a day is 24 hours

    bool operator==(const RetentionDomainRule&) const = default;
};

// By itself it keeps everything.
struct LocalRetentionPolicy {
    std::string userId;
    std::string source;  // "user", or "company" for a rule of the organisation
    bool locked = false;
    std::array<RetentionDomainRule, kRetentionDomains> rules;

    bool HasAnyDays() const;
    bool operator==(const LocalRetentionPolicy&) const = default;
};

// From a page. The error tells it what is wrong; it is empty for a policy that is whole and this user's.
struct ParsedRetentionPolicy {
    LocalRetentionPolicy policy;
    QString error;
};
ParsedRetentionPolicy ParseRetentionPolicy(const Json::Value& value, const QString& ownUserId);

// The stored form. What can't be read gives the policy that keeps everything.
QString RetentionPolicyToJson(const LocalRetentionPolicy& policy);
LocalRetentionPolicy ParseStoredRetentionPolicy(const QString& text);

// What was sent before this time, in Unix milliseconds, may go. It follows from the server's time, and days
// are those of the organisation, whatever this machine's clock and time zone say.
int64_t ComputeRetentionCutoff(int64_t serverTime, const RetentionDomainRule& rule);

// ---- For the logs

// What stands there for the account.
QString GetRetentionAccountTag();
QString DescribeScope(PurgeScope scope);
QString DescribeBasis(const RetentionDomainRule& rule);
QString DescribeRetentionPolicy(const LocalRetentionPolicy& policy);
QString QuoteRetentionPolicy(const LocalRetentionPolicy& policy);  // in the page's words
