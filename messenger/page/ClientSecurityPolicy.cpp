#include "messenger/page/ClientSecurityPolicy.h"

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

namespace {

struct Policy {
    bool isDevtoolsDenied = false;
    QString userId;
    int generation = 0;  // an answer to an older question says nothing any more
};

Policy& GetPolicy() {
    static Policy policy;
    return policy;
}

}  // namespace

void FetchClientSecurityPolicy(CHttpClient& client, const QString& userId) {
    Policy& policy = GetPolicy();
    if (policy.userId != userId) policy.isDevtoolsDenied = false;
    policy.userId = userId;
    CHttpRequest request;
    request.path = GetDefaultRestPath(KelCommand::GetClientConfig) + "?clientSecurity=1";
    client.Send(std::move(request), [&policy, generation = ++policy.generation](const CHttpResponse& answer) {
        if (generation != policy.generation) return;
        policy.isDevtoolsDenied = answer.IsHttpSuccess() && ParseClientSecurityPolicy(answer.body);
    });
}

void ResetClientSecurityPolicy() {
    Policy& policy = GetPolicy();
    policy.isDevtoolsDenied = false;
    policy.userId.clear();
    ++policy.generation;
}

bool IsDevtoolsDenied() {
    return GetPolicy().isDevtoolsDenied;
}

bool ParseClientSecurityPolicy(const Json::Value& body) {
    const Json::Value& policy = JsonGetMember(body, "clientSecurity");
    const QString devtools = JsonGetCString(JsonGetMember(policy, "items"), "devtools");
    return JsonGetInt(policy, "v") == 1 && JsonGetString(policy, "status") == "ok" &&
           JsonGetString(policy, "device") == "PC" &&
           devtools.trimmed().compare("deny", Qt::CaseInsensitive) == 0;
}
