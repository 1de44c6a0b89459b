#include "remote/app/ShareSourcePickerController.h"

#include <algorithm>
#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/core/FileLog.h"

namespace rc {

namespace {

constexpr char kScreensUnchecked[] =
    "앱만 공유하도록 화면 선택을 해제했어요. 화면도 함께 보여 주려면 다시 체크하세요.";

QString GetMessage(const MethodAnswer& answer, const char* otherwise) {
    return answer.message.empty() ? otherwise : QString::fromStdString(answer.message);
}

size_t Remove(std::vector<ShareSource>& sources, const ShareSource& source) {
    return std::erase_if(sources, [&](const ShareSource& one) { return one.IsSame(source); });
}

// All displays, or the first window where there are none.
std::vector<ShareSource> GetDefaults(const ShareSourceList& list) {
    std::vector<ShareSource> defaults = list.GetAll();
    defaults.resize(defaults.size() - list.windows.size());
    if (defaults.empty() && !list.windows.empty()) defaults.push_back(list.windows.front());
    return defaults;
}

}  // namespace

ShareSourcePickerController::ShareSourcePickerController(ShareSourceChannel& sources,
                                                         std::vector<ShareSource> initiallyChecked,
                                                         Actions actions)
    : sources_(sources),
      initiallyChecked_(std::move(initiallyChecked)),
      actions_(std::move(actions)),
      isKeptAwake_(sources.selection.keepAwake) {}

// ---- What there is

void ShareSourcePickerController::Refresh() {
    Load();
}

void ShareSourcePickerController::Load(const std::optional<Refusal>& refusal) {
    phase_ = SharePickerPhase::Loading;
    Q_EMIT Changed();
    const auto onList = [this, refusal](const MethodAnswer& answer, const ShareSourceList& list) {
        isBusy_ = false;
        answer.IsValue() ? Take(list, refusal) : OnLoadFailed(answer);
        Q_EMIT Changed();
    };
    sources_.List(WhileAlive(anchor_.GetTarget(), onList));
}

void ShareSourcePickerController::OnLoadFailed(const MethodAnswer& answer) {
    Log(Logger::App, LogLevel::Warn, "공유 소스 목록 조회 실패", answer.message);
    phase_ = SharePickerPhase::Failed;
    notice_ = GetMessage(answer, "공유 대상을 불러오지 못했습니다");
}

void ShareSourcePickerController::RefreshSilently() {
    const auto isIdle = [this] { return phase_ == SharePickerPhase::Ready && !isBusy_; };
    if (!isIdle()) return;
    const auto onList = [this, isIdle](const MethodAnswer& answer, const ShareSourceList& list) {
        if (!answer.IsValue() || !isIdle() || list.IsShownLike(list_)) return;
        UncheckGone(list);
        list_ = list;
        Q_EMIT Changed();
    };
    sources_.List(WhileAlive(anchor_.GetTarget(), onList));
}

void ShareSourcePickerController::Take(const ShareSourceList& list, const std::optional<Refusal>& refusal) {
    // One source that has gone is reason enough to refuse all: those that are left stay checked.
    if (UncheckGone(list) == 0 && refusal) Remove(checked_, refusal->source);
    list_ = list;
    if (initiallyChecked_) CheckInitial();
    if (isSingleSelect_) KeepOnlySelected();
    phase_ = SharePickerPhase::Ready;
    notice_ = !list_.windowsError.isEmpty() ? list_.windowsError : refusal ? refusal->notice : "";
}

size_t ShareSourcePickerController::UncheckGone(const ShareSourceList& next) {
    std::vector<ShareSource> gone = checked_;
    for (const ShareSource& source : next.GetAll()) Remove(gone, source);
    for (const ShareSource& source : gone) Remove(checked_, source);
    return gone.size();
}

// Once only. Nothing takes the place of what goes later: the next click would show more than was ever chosen.
void ShareSourcePickerController::CheckInitial() {
    checked_ = *std::exchange(initiallyChecked_, {});
    hasTouchedScreens_ = !checked_.empty();
    if (!hasTouchedScreens_) checked_ = GetDefaults(list_);
    UncheckGone(list_);
}

// ---- What is checked

void ShareSourcePickerController::Toggle(const ShareSource& source) {
    windowNotice_.clear();
    if (isSingleSelect_) return Highlight(source);
    const bool isWindow = source.kind == ShareSourceKind::Window;
    const bool isUntouched =
        !hasTouchedScreens_ && std::ranges::equal(GetChecked(), GetDefaults(list_), &ShareSource::IsSame);
    if (isWindow && !IsChecked(source) && isUntouched) {
        // Whoever wants to show a window seldom wants to show all the rest, too.
        hasTouchedScreens_ = true;
        const auto isScreen = [](const ShareSource& one) { return one.kind != ShareSourceKind::Window; };
        if (std::erase_if(checked_, isScreen) > 0) windowNotice_ = kScreensUnchecked;
    }
    if (!isWindow) hasTouchedScreens_ = true;
    if (Remove(checked_, source) == 0) checked_.push_back(source);
    notice_.clear();
    Q_EMIT Changed();
}

void ShareSourcePickerController::Highlight(const ShareSource& source) {
    checked_ = {source};
    notice_.clear();
    Q_EMIT Changed();
}

void ShareSourcePickerController::SetSingleSelect(bool isSingle) {
    if (std::exchange(isSingleSelect_, isSingle) == isSingle) return;
    windowNotice_.clear();
    if (isSingle) KeepOnlySelected();
    Q_EMIT Changed();
}

void ShareSourcePickerController::KeepOnlySelected() {
    if (const std::optional<ShareSource> selected = GetSelected()) checked_ = {*selected};
}

bool ShareSourcePickerController::IsChecked(const ShareSource& source) const {
    return std::ranges::any_of(checked_, [&](const ShareSource& one) { return one.IsSame(source); });
}

std::vector<ShareSource> ShareSourcePickerController::GetChecked() const {
    std::vector<ShareSource> checked = list_.GetAll();
    std::erase_if(checked, [this](const ShareSource& source) { return !IsChecked(source); });
    return checked;
}

std::optional<ShareSource> ShareSourcePickerController::GetSelected() const {
    const std::vector<ShareSource> checked = GetChecked();
    return checked.empty() ? std::nullopt : std::optional(checked.front());
}

// ---- What happens then

void ShareSourcePickerController::SetKeepAwake(bool isKeptAwake) {
    if (std::exchange(isKeptAwake_, isKeptAwake) != isKeptAwake) Q_EMIT Changed();
}

void ShareSourcePickerController::Confirm() {
    const std::optional<ShareSource> selected = GetSelected();
    if (!selected || isBusy_ || phase_ == SharePickerPhase::Started) return;
    isBusy_ = true;
    Q_EMIT Changed();
    const auto onAnswer = [this, source = *selected](const MethodAnswer& answer) {
        if (!answer.IsValue()) return OnChoiceFailed(answer, source);
        phase_ = SharePickerPhase::Started;
        isBusy_ = false;
        Q_EMIT Changed();
        actions_.onConfirmed();
    };
    sources_.Select(*selected, {.approved = GetChecked(), .keepAwake = isKeptAwake_},
                    WhileAlive(anchor_.GetTarget(), onAnswer));
}

// Nothing can be confirmed again before the list is there: it would be refused for the same reason.
void ShareSourcePickerController::OnChoiceFailed(const MethodAnswer& answer, const ShareSource& source) {
    const bool isGone = answer.code == "SOURCE_GONE";
    notice_ = isGone ? "고른 대상이 사라졌습니다 — 목록에서 다시 골라 주세요"
                     : GetMessage(answer, "공유 대상을 적용하지 못했습니다");
    Load(Refusal{.source = source, .notice = notice_});
}

void ShareSourcePickerController::Cancel() {
    if (isBusy_ || phase_ == SharePickerPhase::Started) return;
    isBusy_ = true;
    Q_EMIT Changed();
    actions_.onCancelled();
}

}  // namespace rc
