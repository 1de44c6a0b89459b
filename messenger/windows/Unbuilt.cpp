// What the headers declare and nobody has built yet. Each says so in the log when it is asked for; whoever
// builds one takes it out of here.

#include "messenger/common/Log.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"

namespace {

void Refuse(const char* operation) {
    DebugLog(QString("[WVLife] ★ %1 — 아직 지원하지 않음").arg(operation));
}

}  // namespace

// clang-format off

// The suspended life
void CPopupWindowPool::SuspendAllForLogout() { Refuse("SuspendAllForLogout"); }
void CPopupWindowPool::OnFrameStalled(CChildFrame&, const QString&, Reissue) { Refuse("OnFrameStalled"); }
void CPopupWindowPool::OnQuarantineAlive(CChildFrame&) { Refuse("OnQuarantineAlive"); }
void CChildFrame::SuspendHide(Suspend) { Refuse("SuspendHide"); }
void CChildFrame::TrySuspend() { Refuse("TrySuspend"); }
void CChildFrame::ResumeShow() { Refuse("ResumeShow"); }
void CChildFrame::Repurpose(const PopupRequest&) { Refuse("Repurpose"); }
void CChildFrame::BlankForLogout() { Refuse("BlankForLogout"); }
void CChildFrame::MarkFreshLoad() { Refuse("MarkFreshLoad"); }
void CChildFrame::MarkReissued() { Refuse("MarkReissued"); }
void CChildFrame::StartProbe(std::chrono::milliseconds, const ProbeCallback& onDone) {
    Refuse("StartProbe");
    onDone(*this, false, "not supported");
}
void CChildFrame::Quarantine(const QString&, CloseNotice) { Refuse("Quarantine"); }
void CChildFrame::EndQuarantine() { Refuse("EndQuarantine"); }
