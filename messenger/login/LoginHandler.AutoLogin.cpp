#include "messenger/login/LoginHandler.h"

void CLoginHandler::AutoLogin(const Json::Value&) {
    bridge_->RejectError("_autoLoginReject", -1, "자동 로그인을 사용할 수 없음");
    bridge_->OnReconnectAttemptFailed();
}
