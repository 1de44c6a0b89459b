// The account's projects with their members, rooms and issues, the threads on chats and issues with their
// comments, and the calendar: project.db.
//
// Codes, ids and texts are UTF-8, times are Unix milliseconds of the server's clock, dates "2027-01-31". The
// four streams that the server tells its changes in have their cursors under "project", "issue", "thread" and
// "cal" (GetSyncVersion).
//
// Any thread may call; bulk work runs on the database queue's Project lane. Writers take arrays of objects as
// the server sends them, pass over those without a key, and give the number of rows written, -1 when any of
// them failed. They count their failures (Database::GetBatchToken): whoever applies a batch gives it up then.
// Readers give arrays with an object for each row, keyed by column name, NULL as "".
//
// A topic a file, in the order of the declarations: ProjectDB.cpp (the file and its schema), then
// ProjectDB.Projects.cpp, .Issues.cpp, .Threads.cpp, .Comments.cpp, .Calendar.cpp, .Events.cpp (projects and
// issues) and .ThreadEvents.cpp.
#pragma once

#include <json/value.h>

#include <atomic>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/Database.h"
#include "messenger/store/StoreJson.h"

class CProjectDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Project;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Project;

    explicit CProjectDB(const StoreLocation& location);

    // ---- Projects (ProjectDB.Projects.cpp)

    Json::Value GetProjectsJson();
    Json::Value GetProjectsOfUserJson(std::string_view userId);
    Json::Value GetProjectJson(std::string_view projectCode);  // one row or none
    Json::Value GetProjectMembersJson(std::string_view projectCode);
    Json::Value GetProjectChannelsJson(std::string_view projectCode);

    // What an object lacks is NULL afterwards.
    int UpsertProjectJson(const Json::Value& projects);
    int UpsertProjectMember(const Json::Value& members);
    int UpsertProjectChannel(const Json::Value& channels);

    void DeleteProjectMember(std::string_view projectCode, std::string_view userId);
    // Deletes all other members. An empty list deletes none.
    void PruneProjectMembers(std::string_view projectCode, const Json::Value& keepUserIds);
    // With its issues and their threads, or nothing at all.
    void DeleteProjectCascade(std::string_view projectCode);

    // Projects that the user has joined, whose older issues must still be fetched: the stream of issues
    // doesn't bring them. The mark of one that has gone waits until he comes back, and isn't listed.
    void MarkIssuesPending(std::string_view projectCode);
    void ClearIssuesPending(std::string_view projectCode);
    std::vector<std::string> ListProjectsJoinedSince(int64_t date, std::string_view userId);
    std::vector<std::string> ListIssuesPending();

    // ---- Issues (ProjectDB.Issues.cpp). "assigneeUserIds" is an array, or missing.

    // Of all stored projects, as a text: it takes a tenth of the time, and there may be a hundred thousand.
    std::string GetIssuesJson();
    Json::Value GetProjectIssuesJson(std::string_view projectCode);
    Json::Value GetAssignedIssuesJson(std::string_view userId);
    Json::Value GetSubIssuesJson(std::string_view parentIssueCode);
    Json::Value GetIssueJson(std::string_view issueCode);   // one row or none
    std::string GetIssueTitle(std::string_view issueCode);  // empty when it isn't stored
    int CountProjectIssues(std::string_view projectCode);

    // An issue without a "description", "labels", "threadCode" or "commentCount" keeps the stored one.
    int UpsertIssueJson(const Json::Value& issues);
    // With its threads, or nothing at all. Sub-issues stay.
    void DeleteIssueCascade(std::string_view issueCode);

    // ---- Threads on chats and on issues (ProjectDB.Threads.cpp). "participants" of a chat's thread is an
    // array.

    Json::Value GetChannelThreadsJson(std::string_view channelCode);
    Json::Value GetChatThreadJson(std::string_view threadCode);
    Json::Value GetChatThreadOfChatJson(std::string_view chatCode);  // one row or none

    // One page of all threads, newest first. No value when it couldn't be read.
    struct ThreadFeed {
        Json::Value rows = Json::arrayValue;
        bool hasMore = false;
    };
    std::optional<ThreadFeed> GetThreadFeedJson(int limit, int offset);

    // What an object lacks, a stored thread keeps. The text of a deleted chat never comes back, and that of a
    // disappearing one is never stored.
    int UpsertChatThreadJson(const Json::Value& threads);
    // What an object lacks is NULL afterwards.
    int UpsertIssueThreadJson(const Json::Value& threads);
    // News of the chat that the thread is about. The same holds for its text.
    void UpdateChatThreadChat(std::string_view threadCode, const Json::Value& news);
    void SetThreadParticipants(std::string_view threadCode, const Json::Value& userIds);
    void AddThreadParticipant(std::string_view threadCode, std::string_view userId);
    // An issue takes a thread as its own as long as it has none.
    void LinkIssueThread(std::string_view issueCode, std::string_view threadCode);

    // The chats are deleted: their threads stay, without their text. The number of threads changed.
    int MarkChatThreadsDeleted(const std::vector<std::string>& chatCodes);
    // The chat is one that disappears, which its thread may not have known.
    void MarkChatThreadsDisappearing(std::string_view chatCode, int64_t chatType);

    void DeleteChatThreadCascade(std::string_view threadCode);
    void DeleteChatThreadsOfChat(std::string_view chatCode);
    void DeleteChatThreadsOfRoom(std::string_view channelCode);

    // ---- Comments (ProjectDB.Comments.cpp)

    Json::Value GetThreadCommentsJson(std::string_view threadCode);  // oldest first
    // As the server has counted them; -1 when nobody knows.
    int GetThreadCommentCount(std::string_view threadCode);
    // Changes with each change to the thread's comments: "ids", "contents" and "commentCount".
    Json::Value GetThreadCommentDigestJson(std::string_view threadCode);

    int UpsertThreadComment(const Json::Value& comments);
    int UpdateCommentContents(int64_t commentId, std::string_view contents);
    void SetChatThreadCommentCount(std::string_view threadCode, int64_t count);
    void SetIssueThreadCommentCount(std::string_view threadCode, int64_t count);  // also of its issue
    // These are all that the thread has. In the caller's transaction.
    void ReplaceThreadComments(std::string_view threadCode, const Json::Value& comments);
    void DeleteThreadComments(std::string_view threadCode);
    // False when it isn't stored.
    bool DeleteComment(int64_t commentId);
    bool DeleteCommentAndDecrement(int64_t commentId);  // the count of a thread on a chat

    // ---- Calendar (ProjectDB.Calendar.cpp). An entry belongs to each day from "eventDate" to "endDate".

    Json::Value GetCalEventsOfUser(std::string_view userId);
    Json::Value GetCalEventsOfDay(std::string_view userId, std::string_view date);
    Json::Value GetCalEventsOfMonth(std::string_view userId, int year, int month);

    int UpsertCalEventJson(const Json::Value& entries);
    void DeleteCalEvent(std::string_view calCode);

    // ---- What the server tells: arrays of events, oldest first. An event that can't be read is logged and
    // passed over. Applying one twice changes nothing.

    enum class Members { Keep, Prune };  // of an event with a project: those that it doesn't name
    struct ProjectApplyOutcome {
        bool issuesChanged = false;               // a project is gone, and its issues with it
        std::vector<std::string> joinedProjects;  // that the user was added to
    };
    ProjectApplyOutcome ApplyProjectEvents(const Json::Value& events, std::string_view ownUserId,
                                           Members others);
    void ApplyIssueEvents(const Json::Value& events);
    void ApplyThreadEvents(const Json::Value& events);
    void ApplyCalendarEvents(const Json::Value& events);

    // Whether the stream of threads has come to its end since this object was made.
    bool AreThreadsSynced() const { return threadsSynced_; }
    void SetThreadsSynced() { threadsSynced_ = true; }

private:
    void FillSchema(SchemaStatements& schema) const override;

    template <typename... Values>
    Json::Value RowsToJson(std::string_view sql, const Values&... values) {
        SqlStatement statement = PrepareQuery(sql);
        return RowsToJson(statement.BindAll(values...));
    }
    static Json::Value RowsToJson(SqlStatement& statement);

    int UpsertRows(std::string_view sql, const Json::Value& array, const BindElement& bind);

    static Json::Value IssueRows(Json::Value rows);
    static Json::Value ThreadRows(Json::Value rows);
    int UpdateChatThreads(std::string_view sql, const Json::Value& threads);
    bool IsChatTextStored(std::string_view threadCode);  // which must leave the log when it is erased

    // A column that holds a list as text: the array itself in the rows, and what without one.
    enum class WithoutList { Empty, Nothing };
    static void ExpandList(Json::Value& rows, const char* member, WithoutList without);
    static std::optional<std::string> ListOrNull(const Json::Value& object, const char* member);

    // All of them or none. They delete what belongs to the key, their only value, ?1.
    bool RunAtomically(std::initializer_list<const char*> statements, std::string_view key);

    static void ApplyEach(const Json::Value& events, const std::function<void(const Json::Value&)>& apply);
    void ApplyProjectEvent(const Json::Value& event, std::string_view ownUserId, Members others,
                           ProjectApplyOutcome& outcome);
    void ForgetProject(const std::string& projectCode);
    std::vector<std::string> ListLeftProjectsWithIssues();
    void ApplyIssueEvent(const Json::Value& event);
    void ApplyThreadEvent(const Json::Value& event);
    void ApplyNewComment(const Json::Value& event);
    void ApplyCommentChange(const Json::Value& event);
    void ApplyThreadNews(const std::string& threadCode, const Json::Value& event);
    void ApplyCalendarEvent(const Json::Value& event);

    std::atomic<bool> threadsSynced_ = false;
};
