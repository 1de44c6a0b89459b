#include "messenger/login/PortalLaunch.h"

#include <gtest/gtest.h>

TEST(PortalLaunch, TakesTheTicketOfAnOpenUrlAndLeavesThePendingOneOtherwise) {
    for (const auto& [url, ticket] :
         std::vector<std::pair<QString, QString>>{{"s://OPEN?t=abc", "abc"},
                                                  {"s://open/?t=abc", "abc"},
                                                  {"s://open?x=1&&t=a%2Bb+c", "a+b+c"},
                                                  {"s://open?t=a&t=b", "a"},
                                                  {"s://open?t=%EA%B0%80", "\u00ea\u00b0\u0080"},
                                                  {"s://open", "earlier"},
                                                  {"s://opened?t=x", "earlier"},
                                                  {"s://open?T=abc", "earlier"},
                                                  {"s://open?t=", "earlier"},
                                                  {"s://other?t=x", "earlier"},
                                                  {"open?t=x", "earlier"}}) {
        PendingPortalTicket() = "earlier";
        EXPECT_EQ(ParsePortalLaunchUrl(url), ticket != "earlier") << url.toStdString();
        EXPECT_EQ(PendingPortalTicket(), ticket) << url.toStdString();
    }
}
