// What the user of a desktop that shows itself only through its portal has allowed us: to see some of its
// monitors, and perhaps to use its keyboard and pointer. The desktop asks him itself, says for as long as it
// lasts that somebody sees it, and lets him end it at any moment. One for the process.
#pragma once

#include <QDBusMessage>
#include <QObject>
#include <QRect>
#include <QVariantList>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/KeepAwake.h"
#include "platform/Task.h"

namespace rc {

struct SharedMonitor {
    uint32_t stream = 0;  // of its pictures, in PipeWire
    QRect place;
    std::string name;
    bool isPrimary = false;
};

enum class Permission {
    Granted,
    Refused,
    Impossible,  // nobody could ask him
};

class SharedDesktop : public QObject {
    Q_OBJECT

public:
    static SharedDesktop& Instance();

    // ---- UI thread

    // Nothing may be shared, or asked, at that time. The answer never comes before this has returned.
    void Ask(std::function<void(Permission permission)> onAnswer);

    // Lets go of it, or takes the question from the screen: no answer comes then.
    void Close();

    bool IsAsking() const { return question_ != nullptr; }

    // The user has stopped it, or his screen is locked: nothing more is seen or done. The monitors are listed
    // until Close(), so that nobody takes that for a change of theirs.
    void SetOnClosed(std::function<void()> onClosed) { onClosed_ = std::move(onClosed); }

    // ---- Any thread

    // By their places at the beginning, without those that have gone since; empty while nothing is shared.
    std::vector<SharedMonitor> GetMonitors() const;
    bool MayControl() const;  // the switch for it is off at first

    // A connection to PipeWire that knows these monitors only. The caller closes it; -1 when there is none.
    int OpenPipeWire();

    // Calls a method of the portal's RemoteDesktop with these arguments behind the session's own: false when
    // it has refused. Waits for the answer, a second at most: the portal may work off two calls in any order.
    bool Notify(const char* method, const QVariantList& arguments);

private Q_SLOTS:
    void OnClosed();

private:
    struct Question;
    struct Share {
        QString session{};  // the portal's name for it; empty when there is none
        std::vector<SharedMonitor> monitors{};
        bool areKnownToX = false;  // by their names
        bool mayControl = false;
    };

    SharedDesktop();
    ~SharedDesktop() override;  // never: other threads may need it until the very end

    Task<> AskUser();
    Task<Permission> Begin();
    void Finish(Permission permission);

    Share GetShare() const;
    Share Replace(Share share);  // returns the former one
    QDBusMessage Call(const char* interface, const char* method, const QVariantList& arguments) const;

    std::function<void()> onClosed_;
    std::unique_ptr<Question> question_;  // while he is asked
    std::optional<KeepAwake> keepAwake_;  // a PC that nobody touches locks its screen, which would end it

    mutable std::mutex lock_;
    Share share_;
};

// False where the desktop's user lets others only look. Any thread.
bool MayControlDesktop();

}  // namespace rc
