// Signing in by the ticket of the company portal, and what panels ask about the session.

#include <QMessageBox>
#include <QPushButton>
#include <utility>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/Preferences.h"
#include "messenger/store/DBMgr.h"
#include "platform/WhileAlive.h"

namespace {

constexpr char kPortalLogin[] = "checkPortalTicket";

QString GetLoginId(const CLoginResponse& reply) {
    return JsonGetCString(reply.raw, "loginId", reply.userId);
}

}  // namespace

void CLoginHandler::CheckPortalTicket(const JsRequestContext& context, const Json::Value&) {
    const bool isPending = !PendingPortalTicket().isEmpty();
    DebugLog(QString("[PortalLaunch] FE 게이트 checkPortalTicket 수신 — pending=%1").arg(isPending));
    if (!isPending) return AnswerWithoutTicket(context);

    // A ticket is good once: it stays here until the stores can take the account.
    DBMgr::GetInstance().WhenStoresOpen(
        WhileAlive(anchor_.GetTarget(), [this, context](const QString& trouble) {
            if (!trouble.isEmpty()) return Refuse(context, -1, trouble);
            const QString ticket = std::exchange(PendingPortalTicket(), {});
            if (ticket.isEmpty()) return AnswerWithoutTicket(context);
            context.Settle();
            SendSsoLogin(ticket);
        }));
}

void CLoginHandler::AnswerWithoutTicket(const JsRequestContext& context) {
    // The page was loaded anew while its ticket is on the way: the answer will reach this one.
    if (!ticketExchange_.replyName.isEmpty() || replyNames_.contains(kPortalLogin)) return context.Settle();
    if (kelClient_.IsSignedIn()) {
        Answer(context, GetLastLoginResult());
        return StartDeferredAutoSync();
    }
    Json::Value answer;
    answer["hasTicket"] = false;
    Answer(context, answer);
}

void CLoginHandler::SendSsoLogin(const QString& ticket) {
    SessionLog("[Login] 시도 (SSO)");
    delete accountQuestion_.data();
    ticketExchange_ = {.number = ticketExchange_.number + 1, .replyName = kPortalLogin};
    Json::Value body;
    body["ticket"] = ticket.toStdString();
    body["deviceId"] = GetDeviceId().toStdString();
    body["deviceType"] = "pc";
    AddClientIp(body);
    BeginSignIn(httpClient_, CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::LoginSso), body),
                [this, number = ticketExchange_.number](const CHttpResponse& response) {
                    if (number == ticketExchange_.number) OnSsoLoginResponse(response);
                });
}

void CLoginHandler::OnSsoLoginResponse(const CHttpResponse& response) {
    if (ticketExchange_.replyName.isEmpty()) return;  // a password was typed meanwhile
    CLoginResponse reply;
    reply.Parse(response.body);
    if (!response.IsOk() || reply.accessToken.isEmpty() || reply.userId.isEmpty()) {
        SessionLog(QString("[Login] 실패 — SSO HTTP %1 errorCode=%2")
                       .arg(response.status)
                       .arg(response.GetErrorCode()));
        Json::Value error = response.body.isObject() ? response.body : Json::objectValue;
        if (IsErrorCodeZero(error)) error["errorCode"] = response.GetFailureCode();
        error["httpStatus"] = response.status;
        return bridge_->Reject({.action = std::exchange(ticketExchange_.replyName, {})}, error);
    }

    const QString target = JsonGetCString(response.body, "target");
    const QString lastUser = GetConfig(kLastUser);
    if (reply.userId == lastUser) {
        return kelClient_.IsSignedIn() ? KeepSession(target) : ContinueSsoLogin(reply, target);
    }
    // Whether somebody stays signed in is known to the keyring, which may first ask its user for a password.
    const auto onLoaded = [=, this, number = ticketExchange_.number] {
        if (number != ticketExchange_.number || ticketExchange_.replyName.isEmpty()) return;
        const bool isHere = !GetCurrentUserId().isEmpty() || !sessionRefreshToken_.isEmpty();
        const bool mayStay =
            credentials_.StaysSignedIn() || (credentials_.IsTurnedAway() && !lastUser.isEmpty());
        isHere || mayStay ? AskForOtherAccount(reply, target) : ContinueSsoLogin(reply, target);
    };
    credentials_.WhenLoaded(WhileAlive(anchor_.GetTarget(), onLoaded));
}

// Any page of the web can open such a link with a ticket for its maker's account. What the user writes next
// would go out in that name.
void CLoginHandler::AskForOtherAccount(const CLoginResponse& reply, const QString& target) {
    IMainWindow* window = bridge_->GetMainWindow();
    auto* question = new QMessageBox(window ? window->GetWidget() : nullptr);
    question->setAttribute(Qt::WA_DeleteOnClose);
    question->setIcon(QMessageBox::Question);
    question->setWindowTitle("다른 계정으로 로그인");
    question->setTextFormat(Qt::PlainText);
    question->setText(QString("링크가 다른 계정(%1)으로 로그인하려고 합니다.\n"
                              "지금 계정에서 로그아웃하고 그 계정으로 로그인할까요?")
                          .arg(GetLoginId(reply)));
    const QPushButton* yes = question->addButton("예", QMessageBox::YesRole);
    question->setDefaultButton(question->addButton("아니오", QMessageBox::NoRole));
    const auto onAnswer = [=, this](int) {
        accountQuestion_.clear();
        if (question->clickedButton() != yes) return KeepSession({});
        credentials_.DeleteRefreshToken();  // else the next start would sign the other one in again
        ContinueSsoLogin(reply, target);
    };
    QObject::connect(question, &QDialog::finished, question, WhileAlive(anchor_.GetTarget(), onAnswer));
    accountQuestion_ = question;
    question->open();
}

void CLoginHandler::KeepSession(const QString& target) {
    // The page then signs in by the kept login.
    if (GetCurrentUserId().isEmpty())
        return AnswerWithoutTicket({.action = std::exchange(ticketExchange_.replyName, {})});
    Json::Value answer;
    answer["alreadyLoggedIn"] = true;
    if (!target.isEmpty()) answer["target"] = target.toStdString();
    Answer({.action = std::exchange(ticketExchange_.replyName, {})}, answer);
}

void CLoginHandler::ContinueSsoLogin(const CLoginResponse& reply, const QString& target) {
    ticketExchange_.replyName.clear();
    ClearSessionCredential();
    LoginAttempt attempt = StartAttempt(kPortalLogin);
    loginMethodLabel_ = "SSO";
    attempt.loginId = GetLoginId(reply);
    attempt.target = target;
    TakeOverLine(attempt, reply.userId);
    EnterWithTokens(attempt, reply, "/auth/login/sso");
}

Json::Value CLoginHandler::GetLastLoginResult() const {
    Json::Value result = lastLoginResult_;
    // The one that came with the sign-in may have run out since.
    if (result.isMember("accessToken")) result["accessToken"] = httpClient_.GetAccessToken().toStdString();
    return result;
}

void CLoginHandler::GetClientState(const JsRequestContext& context, const Json::Value&) {
    const QString userId = GetOwnUserId();
    const QString accessToken = httpClient_.GetAccessToken();
    const bool isUsable =
        !userId.isEmpty() && !accessToken.isEmpty() && JsonGetCString(lastLoginResult_, "userId") == userId;
    Json::Value state = isUsable ? lastLoginResult_ : Json::objectValue;
    if (isUsable) state["accessToken"] = accessToken.toStdString();
    state.removeMember("refreshToken");
    state["errorCode"] = 0;
    state["needLogin"] = !isUsable;
    DebugLog(QString("[Panel] getClientState → needLogin=%1").arg(!isUsable));
    bridge_->ResolveToSource(context, state);
}
