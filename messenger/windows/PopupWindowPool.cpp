#include "messenger/windows/PopupWindowPool.h"

#include <malloc.h>

#include <QCoreApplication>
#include <QEvent>

#include "messenger/common/Log.h"
#include "messenger/store/DBQueue.h"
#include "messenger/windows/PostitSnapshots.h"

namespace {

constexpr std::chrono::seconds kSettlingTime(3);

QString Describe(const PopupRequest& request) {
    return QString("type=%1 key=%2").arg(static_cast<int>(request.type)).arg(request.key);
}

}  // namespace

CPopupWindowPool::~CPopupWindowPool() {
    DestroyAll();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

bool CPopupWindowPool::OpenWindow(const PopupRequest& request) {
    DebugLog("[WVLife] OpenWindow enter " + Describe(request) + " html=" + request.page);
    if (!bridge_) return false;
    if (CChildFrame* frame = FindWindow(request.type, request.key)) {
        if (!request.title.isEmpty()) frame->setWindowTitle(request.title);
        frame->ShowContent(request);
        request.keyboard == PopupRequest::Keyboard::Take ? frame->ShowAndActivateWindow()
                                                         : frame->StartAttentionFlash();
        DebugLog("[WVLife] OpenWindow reuse-existing " + Describe(request));
        return true;
    }
    if (CChildFrame* frame = PickReusableFrame(request)) {
        std::erase(hiddenFrames_, frame);
        frame->Repurpose(request);
        frames_[{request.type, request.key}] = frame;
        DebugLog("[WVLife] OpenWindow repurpose-suspended " + Describe(request));
        return true;
    }
    frames_[{request.type, request.key}] = new CChildFrame(*this, request);
    DebugLog("[WVLife] OpenWindow new-created " + Describe(request));
    return true;
}

// The one that showed the same before, so that it opens where it was, else any that showed the same page. A
// collection or panel never opens in the place of another one.
CChildFrame* CPopupWindowPool::PickReusableFrame(const PopupRequest& request) const {
    const bool hasOwnPlace =
        request.type == PopupWindowType::Collect || request.type == PopupWindowType::Panel;
    CChildFrame* found = nullptr;
    for (CChildFrame* frame : hiddenFrames_) {
        const auto& [type, key] = frame->GetWindowType();
        if (!frame->IsReusable() || type != request.type || frame->GetPageName() != request.page) continue;
        if (key == request.key) return frame;
        if (!hasOwnPlace) found = frame;
    }
    return found;
}

void CPopupWindowPool::CloseWindow(PopupWindowType type, const QString& key) {
    if (type == PopupWindowType::Postit) RemovePostitSnapshot(key.toLongLong());
    if (CChildFrame* frame = FindWindow(type, key)) frame->CloseWindow();
}

void CPopupWindowPool::SuspendAllForLogout() {
    while (!frames_.empty()) frames_.begin()->second->CloseWindow();
}

void CPopupWindowPool::DestroyAll() {
    while (!frames_.empty()) frames_.begin()->second->DestroyWindow();
    PurgeHiddenFrames();
}

void CPopupWindowPool::PurgeHiddenFrames() {
    while (!hiddenFrames_.empty()) hiddenFrames_.back()->DestroyWindow();
}

// Another window may show the same by now.
void CPopupWindowPool::OnFrameDestroyed(const CChildFrame& frame) {
    std::erase_if(frames_, [&](const auto& entry) { return entry.second == &frame; });
    std::erase(hiddenFrames_, &frame);
    memoryTimer_.StartOnce(kSettlingTime);
}

// Each page leaves more than ten megabytes behind, which the allocator would keep all day.
void CPopupWindowPool::ReleaseFreedMemory() {
    PostDbJob(DBQueue::Lane::General, [] { malloc_trim(0); });
}

void CPopupWindowPool::OnFrameSuspended(CChildFrame& frame) {
    OnFrameDestroyed(frame);
    hiddenFrames_.push_back(&frame);
}

// The new window comes first, so that the pages don't take the old one for closed.
void CPopupWindowPool::OnFrameStalled(CChildFrame& frame, const QString& reason, Reissue reissue) {
    const PopupRequest request = frame.GetRequest();
    DebugLog("[DeadFrame] 정지(" + reason + ") → 격리 " + Describe(request) +
             (reissue == Reissue::Yes ? ", 재발행" : ", 재발행 없음"));
    OnFrameDestroyed(frame);
    if (reissue == Reissue::Yes && OpenWindow(request) && frame.IsReissued()) {
        FindWindow(request.type, request.key)->MarkReissued();
    }
    frame.CloseWindow();
}

CChildFrame* CPopupWindowPool::FindWindow(PopupWindowType type, const QString& key) const {
    const auto found = frames_.find({type, key});
    return found == frames_.end() ? nullptr : found->second;
}

CChildFrame* CPopupWindowPool::FindByHwnd(WindowId window) const {
    for (const auto& [identity, frame] : frames_) {
        if (frame->GetId() == window) return frame;
    }
    return nullptr;
}

std::optional<PopupWindowType> CPopupWindowPool::FindWindowType(WindowId window) {
    const CChildFrame* frame = FindByHwnd(window);
    return frame ? std::optional(frame->GetWindowType().first) : std::nullopt;
}

QStringList CPopupWindowPool::ListWindowsOfType(PopupWindowType type) const {
    QStringList keys;
    for (const auto& [identity, frame] : frames_) {
        if (identity.first == type) keys.append(identity.second);
    }
    return keys;
}

void CPopupWindowPool::PostToAll(const QString& json) {
    for (const auto& [identity, frame] : frames_) frame->PostToPage(json);
}

void CPopupWindowPool::ExecuteScriptAll(const QString& script) {
    for (const auto& [identity, frame] : frames_) frame->ExecuteScript(script);
}

void CPopupWindowPool::ForEachWindow(const std::function<void(CChildFrame&)>& call) {
    for (const auto& [identity, frame] : frames_) call(*frame);
}

void CPopupWindowPool::SetZoomAll(double factor) {
    for (const auto& [identity, frame] : frames_) frame->SetZoom(factor);
}

void CPopupWindowPool::SetPostitWindowsVisible(bool isVisible) {
    const QStringList notes = ListWindowsOfType(PopupWindowType::Postit);
    for (const QString& key : notes) FindWindow(PopupWindowType::Postit, key)->ShowHidePostit(isVisible);
    DebugLog(
        QString("[Postit] 메모 창 전체 %1 — %2개").arg(isVisible ? "보이기" : "숨기기").arg(notes.size()));
}

void CPopupWindowPool::SetSuspendOnCloseMode(bool isOn) {
    if (suspendsOnClose_ == isOn) return;
    suspendsOnClose_ = isOn;
    DebugLog(QString("[WVLife] suspend-on-close 모드 %1 (syncConfig quorvel.win.webviewSuspendOnClose)")
                 .arg(isOn ? "ON" : "OFF"));
    if (!isOn) PurgeHiddenFrames();
}
