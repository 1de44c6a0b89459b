#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/login/LoginHandler.h"

bool CLoginHandler::IsFeatureDisabled(const QString& feature) const {
    if (JsonGetCString(lastLoginResult_, "userId") != router_->GetUserId()) return false;
    const Json::Value& disabled = JsonGetMember(lastLoginResult_, "disabledFeatures");
    return disabled.isArray() &&
           std::find(disabled.begin(), disabled.end(), Json::Value(feature.toStdString())) != disabled.end();
}
