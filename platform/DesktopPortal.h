// Where programs may neither see nor move what others show, the desktop does it for them, once its user has
// said yes to the desktop's own question. UI thread.
#pragma once

#include <QDBusPendingCall>
#include <QObject>
#include <QVariantMap>
#include <functional>
#include <optional>

// Where the session bus has it.
inline constexpr char kPortalService[] = "org.freedesktop.portal.Desktop";
inline constexpr char kPortalPath[] = "/org/freedesktop/portal/desktop";

// Whether this is such a desktop: GNOME on Wayland. We know of no other one there that does all of it. Any
// thread.
bool UsesPortal();

// After a refusal: false when it wasn't the user's, since nobody could ask him.
bool IsPortalThere();

// Asks one question at a time, which ends with it.
class DesktopPortal : public QObject {
    Q_OBJECT
public:
    ~DesktopPortal() override { Cancel(); }

    // What the desktop tells; nothing when the user has refused, or it couldn't be had.
    using Answer = std::function<void(std::optional<QVariantMap> results)>;

    // "org.freedesktop.portal.…" and its method, which has such options last. It may take as long as the user
    // does.
    void Ask(const char* interface, const char* method, QVariantList arguments, QVariantMap options,
             Answer onAnswer);

    // Takes the question from the screen; no answer comes.
    void Cancel();

private:
    Q_SLOT void OnResponse(uint code, const QVariantMap& results);
    std::optional<QDBusPendingCall> StopListening();
    void Finish(std::optional<QVariantMap> results);

    QString request_;                       // where the bus has the question
    std::optional<QDBusPendingCall> call_;  // while something is asked
    Answer onAnswer_;
};
