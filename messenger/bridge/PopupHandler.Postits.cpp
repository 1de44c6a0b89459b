// Notes on the desktop: where a new one goes, and how those of the last session come back. The note's page
// lives in the notes box of the front end; the program only knows its id.

#include <QGuiApplication>

#include "messenger/bridge/PopupHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/Preferences.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/PostitPlacement.h"
#include "messenger/windows/PostitSnapshots.h"
#include "platform/PointerWatch.h"

namespace {

// Of a note without its shadow, in page pixels.
constexpr QSizeF kSmallestNote(140, 140);
constexpr QSizeF kLargestNote(800, 900);

constexpr std::chrono::milliseconds kRestorePause(100);

bool HasNumbers(const Json::Value& request, const char* first, const char* second) {
    return JsonGetMember(request, first).isNumeric() && JsonGetMember(request, second).isNumeric();
}

QPointF GetPoint(const Json::Value& request, const char* x, const char* y) {
    return {JsonGetDouble(request, x), JsonGetDouble(request, y)};
}

bool IsDraggedOut(const Json::Value& request) {
    return JsonGetBool(request, "liveDrag") && HasNumbers(request, "grabX", "grabY");
}

// Where the user holds the note, from the window's corner.
QPoint GetGrabOffset(const Json::Value& request) {
    const QMargins shadow = GetNoteShadow();
    return (GetPoint(request, "grabX", "grabY") * GetZoomFactor()).toPoint() +
           QPoint(shadow.left(), shadow.top());
}

// The window's, on the screen. `usual` has the shadow already; what the page asks for is the note's.
QSize GetPostitSize(const Json::Value& request, QSize usual) {
    const double zoom = GetZoomFactor();
    const QSizeF note = QSizeF(JsonGetDouble(request, "width"), JsonGetDouble(request, "height"))
                            .expandedTo(kSmallestNote)
                            .boundedTo(kLargestNote);
    const QSize window = (note * zoom).toSize().grownBy(GetNoteShadow());
    return {JsonGetMember(request, "width").isNumeric() ? window.width() : qRound(usual.width() * zoom),
            JsonGetMember(request, "height").isNumeric() ? window.height() : qRound(usual.height() * zoom)};
}

}  // namespace

void CPopupHandler::OpenPostit(const JsRequestContext& context, const Json::Value& request,
                               PopupRequest window) {
    ForgetAwaitedPostit(window.key);  // the user was quicker: it stays where he has put it
    const bool isDraggedOut = IsDraggedOut(request);
    if (window.title.isEmpty()) window.title = JsonGetCString(request, "title");
    if (window.title.isEmpty()) window.title = "메모";
    window.size = GetPostitSize(request, window.size);
    window.placement = FindPostitPlace(context, request, window.size);
    if (isDraggedOut) window.probe = PopupRequest::Probe::Skip;

    const CChildFrame* shown = popups_.FindWindow(window.type, window.key);
    const bool isNew = !shown || shown->IsSuspended();
    if (!popups_.OpenWindow(window)) return Refuse(context, -1, "no window");
    context.Settle();

    const int64_t id = window.key.toLongLong();
    if (isNew && context.HasSourceWindow() && id > 0) {
        bridge_->ExecuteScriptInMain(
            QString("window.dispatchEvent(new CustomEvent('kelPostitPopupOpened',{detail:{id:%1}}))")
                .arg(id));
    }
    CChildFrame* frame = isDraggedOut ? popups_.FindWindow(window.type, window.key) : nullptr;
    if (!frame) return;
    const Json::Value& color = JsonGetMember(request, "backColor");
    if (isNew && color.isNumeric()) frame->SetPostitPlaceholder(QRgb(JsonGetInt64(request, "backColor")));
    frame->Reveal();
    frame->BeginManualDrag(GetGrabOffset(request));
}

QRect CPopupHandler::FindPostitPlace(const JsRequestContext& context, const Json::Value& request,
                                     QSize size) const {
    const FramelessWindow* main = popups_.GetMainWindow();
    const bool isMainSeen = main && main->isVisible() && !main->isMinimized();
    const QRect mainWindow = isMainSeen ? main->GetBounds() : QRect();
    if (HasNumbers(request, "absX", "absY")) {
        const QRect last(GetPoint(request, "absX", "absY").toPoint(), size);
        if (QGuiApplication::screenAt(last.center())) return last;
        DebugLog("[Postit] 복원 좌표가 화면 밖 → 중앙");
        return PlacePostitInTheMiddle(size, mainWindow);
    }
    if (IsDraggedOut(request)) return {GetPointer().position - GetGrabOffset(request), size};

    const CChildFrame* source = popups_.FindByHwnd(context.sourceWindow);
    if (source && source->isVisible() && !source->isMinimized()) {
        QString near = JsonGetCString(request, "near");
        if (near != "offset" && near != "right") {
            const bool isList = source->GetPageName() == GetWindowPageSpec("memoList").page;
            near = source->IsPostit() ? "offset" : isList ? "right" : "";
        }
        const QRect anchor = source->IsPostit() ? source->GetBounds() - GetNoteShadow() : source->GetBounds();
        if (near == "offset") return PlacePostitOver(size, anchor);
        if (near == "right") return PlacePostitBeside(size, anchor);
    }
    if (HasNumbers(request, "screenX", "screenY")) return PlacePostitAtPointer(size, GetPointer().position);
    return PlacePostitInTheMiddle(size, mainWindow);
}

void CPopupHandler::getPoppedPostits(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer = SuccessAnswer();
    answer["ids"] = Json::arrayValue;
    for (const QString& key : popups_.ListWindowsOfType(PopupWindowType::Postit)) {
        if (key.toLongLong() > 0) answer["ids"].append(Json::Int64(key.toLongLong()));
    }
    for (const PostitWindow& note : awaitedPostits_) answer["ids"].append(Json::Int64(note.id));
    Answer(context, answer);
}

void CPopupHandler::setPostitWindowsVisible(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& isVisible = JsonGetMember(request, "visible");
    if (!isVisible.isBool()) {
        DebugLog("[Postit] setPostitWindowsVisible — visible(불리언) 없음, 무시");
        return Answer(context, ErrorAnswer(-1, "visible(boolean) required"));
    }
    popups_.SetPostitWindowsVisible(isVisible.asBool());
    Answer(context);
}

void CPopupHandler::RestorePostits() {
    if (!std::exchange(isPostitRestorePending_, false)) return;
    DeleteOldPostitSnapshotFiles();
    LoadPostitSnapshots(GetSession(), [this](const std::vector<PostitWindow>& notes) {
        awaitedPostits_.assign(notes.rbegin(), notes.rend());
        std::erase_if(awaitedPostits_, [this](const PostitWindow& note) {
            return popups_.FindWindow(PopupWindowType::Postit, QString::number(note.id));
        });
        DebugLog(QString("[Postit] 복원 %1건 (스냅샷 %2건)").arg(awaitedPostits_.size()).arg(notes.size()));
        RestoreNextPostit();
    });
}

void CPopupHandler::ForgetAwaitedPostit(const QString& key) {
    std::erase_if(awaitedPostits_, [&](const PostitWindow& note) { return QString::number(note.id) == key; });
}

// Each takes a moment, in which no page gets an answer.
void CPopupHandler::RestoreNextPostit() {
    if (awaitedPostits_.empty()) return;
    const auto [id, bounds] = awaitedPostits_.back();
    awaitedPostits_.pop_back();
    postitRestore_.StartOnce(kRestorePause);
    const QSizeF note = QSizeF(bounds.size().shrunkBy(GetNoteShadow())) / GetZoomFactor();
    Json::Value request;
    request["type"] = "postit";
    request["id"] = Json::Int64(id);
    request["width"] = qRound(note.width());
    request["height"] = qRound(note.height());
    request["absX"] = bounds.x();
    request["absY"] = bounds.y();
    openWindow({.action = "openWindow"}, request);
}
