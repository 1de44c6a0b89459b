#include "messenger/page/FrontendSearch.h"

#include <utility>

#include "messenger/common/Config.h"
#include "messenger/common/Log.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/FrontendUrls.h"

namespace {

constexpr char kFoundAt[] = "client.frontend.found-at";  // the server, when the other one had no page last

}  // namespace

void FrontendSearch::BeginAtStart() {
    const QString configured = GetConfiguredRestUrl();
    const bool isFoundThere = !configured.isEmpty() && configured == GetConfig(kFoundAt);
    Begin(isFoundThere ? configured : GetInstalledRestUrl());
}

void FrontendSearch::Begin(const QString& server) {
    server_ = server;
    without_ = Without::Nothing;
    hasTurned_ = false;
}

void FrontendSearch::BeginElsewhere() {
    Begin(server_);
    TurnToOtherServer();
}

QString FrontendSearch::GetUrl(const QString& page) const {
    const QString skin = without_ == Without::VersionAndSkin ? QString() : GetFrontendSkin();
    const QString version = without_ == Without::Nothing ? GetEffectiveFrontendVersion() : QString();
    return BuildStaticPageUrl(server_, skin, version, page);
}

bool FrontendSearch::LeaveOutNext() {
    if (without_ == Without::Nothing && !GetEffectiveFrontendVersion().isEmpty()) {
        without_ = Without::Version;
        return true;
    }
    if (without_ == Without::VersionAndSkin || GetFrontendSkin().isEmpty()) return false;
    without_ = Without::VersionAndSkin;
    return true;
}

bool FrontendSearch::TurnToOtherServer() {
    const QString other = GetOtherRestUrl(server_);
    if (hasTurned_ || other.isEmpty()) return false;
    Begin(other);
    hasTurned_ = true;
    return true;
}

void FrontendSearch::OnFound() {
    if (std::exchange(hasTurned_, false)) {
        TurnToRestUrl(server_);
        SetConfig(kFoundAt, server_);
    }
    const Without without = std::exchange(without_, Without::Nothing);
    if (without == Without::Version) BlockFrontendCombo();
    if (without == Without::VersionAndSkin) {
        DebugLog("[SPA] 서버에 없는 스킨 잊음: " + GetFrontendSkin());
        SetConfig("FRONTEND_SKIN", {});
    }
}
