#include <utility>

#include "messenger/login/LoginHandler.h"

void CLoginHandler::SettleRefresh(TokenRefresh outcome) {
    refreshInProgress_ = false;
    for (const CHttpClient::RefreshCallback& onDone : std::exchange(refreshWaiters_, {})) onDone(outcome);
}
