// What there is to show of this PC, and what of it the user has checked: the picker without its widgets. UI
// thread.
#pragma once

#include <QObject>
#include <functional>
#include <optional>
#include <vector>

#include "platform/UiThread.h"
#include "remote/app/core/ShareSourceChannel.h"

namespace rc {

enum class SharePickerPhase {
    Loading,
    Ready,
    Failed,
    Started,  // the choice is made, for good
};

class ShareSourcePickerController : public QObject {
    Q_OBJECT

public:
    struct Actions {
        std::function<void()> onConfirmed;
        std::function<void()> onCancelled;
    };
    // The channel outlives it, and says whether this PC was kept awake the last time.
    ShareSourcePickerController(ShareSourceChannel& sources, std::vector<ShareSource> initiallyChecked,
                                Actions actions);

    // ---- What there is

    void Refresh();
    void RefreshSilently();  // does nothing while the user waits, and shows no errors

    SharePickerPhase GetPhase() const { return phase_; }
    const ShareSourceList& GetList() const { return list_; }
    const QString& GetNotice() const { return notice_; }              // what has gone wrong
    const QString& GetWindowNotice() const { return windowNotice_; }  // that displays were unchecked

    // ---- What is checked

    void Toggle(const ShareSource& source);
    void Highlight(const ShareSource& source);  // nothing else stays checked
    void SetSingleSelect(bool isSingle);

    bool IsSingleSelect() const { return isSingleSelect_; }
    bool IsChecked(const ShareSource& source) const;
    std::vector<ShareSource> GetChecked() const;
    std::optional<ShareSource> GetSelected() const;  // the first one: the viewer sees it at the beginning

    // ---- What happens then

    void SetKeepAwake(bool isKeptAwake);
    bool IsKeptAwake() const { return isKeptAwake_; }

    void Confirm();
    void Cancel();
    bool IsBusy() const { return isBusy_; }  // one of them is under way

Q_SIGNALS:
    void Changed();

private:
    // A choice that the runner has refused, and what the user is told about it.
    struct Refusal {
        ShareSource source;
        QString notice;
    };
    void Load(const std::optional<Refusal>& refusal = {});
    void OnLoadFailed(const MethodAnswer& answer);
    void Take(const ShareSourceList& list, const std::optional<Refusal>& refusal);
    size_t UncheckGone(const ShareSourceList& next);
    void CheckInitial();
    void KeepOnlySelected();
    void OnChoiceFailed(const MethodAnswer& answer, const ShareSource& source);

    ShareSourceChannel& sources_;
    std::optional<std::vector<ShareSource>> initiallyChecked_;  // until the first list is there
    const Actions actions_;

    SharePickerPhase phase_ = SharePickerPhase::Loading;
    ShareSourceList list_;
    std::vector<ShareSource> checked_;  // as they were in the list then
    QString notice_;
    QString windowNotice_;
    bool isKeptAwake_;
    bool isSingleSelect_ = false;
    bool isBusy_ = false;
    bool hasTouchedScreens_ = false;  // the user knows which displays are checked
    UiAnchor anchor_;
};

}  // namespace rc
