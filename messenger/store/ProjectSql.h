// SQL on the tables of project.db that several of its topics share.
#pragma once

// An issue without a thread takes, of those that it has, the one with the most comments. May go on with an
// "AND".
inline constexpr char kTakeThreadsSql[] =
    "UPDATE issues SET threadCode=(SELECT t.threadCode FROM issueThreads t WHERE "
    "t.issueCode=issues.issueCode AND t.threadCode<>'' ORDER BY COALESCE(t.commentCount,0) DESC, "
    "t.threadCode ASC LIMIT 1), commentCount=COALESCE((SELECT t.commentCount FROM issueThreads t WHERE "
    "t.issueCode=issues.issueCode AND t.threadCode<>'' ORDER BY COALESCE(t.commentCount,0) DESC, "
    "t.threadCode ASC LIMIT 1),commentCount) WHERE (threadCode IS NULL OR threadCode='') AND EXISTS(SELECT 1 "
    "FROM issueThreads t WHERE t.issueCode=issues.issueCode AND t.threadCode<>'')";
