// A poke across the whole desktop: every screen is dimmed and says in large letters what the sender wants.
// Clicks and keys go to the windows below. The banner fades in, stays for a while and fades out.
//
// One that shall be seen in any case waits for its reader: while nobody is at the machine it stays, and then
// for its usual while. A limit ends that, too; until the reader has been back, no other banner waits. UI
// thread.
#pragma once

#include <QList>
#include <QRect>
#include <QString>
#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "platform/Timer.h"

class QWidget;
struct IdleInfo;

class CPokeBanner {
public:
    CPokeBanner();
    ~CPokeBanner();

    // Numbers out of range are taken for the nearest one, and zero for the usual one.
    struct Stay {
        int durationMs = 0;          // 1 to 10 s
        bool holdWhileIdle = false;  // the rest is for this
        int idleThresholdMs = 0;     // away is who hasn't moved for so long: 5 s to 1 h, usually 1 min
        int maxHoldMs = 0;           // 1 min to 24 h, usually 12 h
    };

    // Takes the place of a banner that is still there. False without a text, and where the desktop has no
    // transparent windows.
    bool Show(const QString& text, const QString& sender, const Stay& stay);

    // Only the words change. False without a text or a banner.
    bool ReplaceText(const QString& text, const QString& sender);

    void Cancel();
    bool IsShowing() const { return !windows_.empty(); }

private:
    void SetText(const QString& text, const QString& sender);
    void CreateWindows();
    void Close();
    void OnFade();
    void OnWatch();
    void CheckHold();
    void FollowMonitors();
    std::optional<bool> IsAway(const IdleInfo& user) const;
    bool MayHold(const IdleInfo& user);
    double GetFadeAlpha() const;

    QString text_;
    QString sender_;
    Stay stay_;

    std::vector<std::unique_ptr<QWidget>> windows_;  // one for each screen
    QList<QRect> monitors_;                          // that they were made for

    // All by TickMs().
    int64_t shownAt_ = 0;
    std::optional<int64_t> endAt_;       // none while it is held
    int64_t holdStart_ = 0;              // of the first banner, when others have taken its place
    std::optional<int64_t> capSpentAt_;  // when the limit ended a banner that nobody has come back to yet

    Timer fadeTimer_{[this] { OnFade(); }};
    Timer watchTimer_{[this] { OnWatch(); }};
};
