#include "platform/UiThread.h"

#include <QCoreApplication>
#include <QDebug>
#include <QEvent>
#include <QThread>
#include <atomic>
#include <exception>
#include <memory>
#include <utility>

namespace {

// Destroyed where it has run. Of Qt's own posted calls, now and then the posting thread lets go last.
class PostedCall : public QEvent {
public:
    PostedCall(UiAnchor::Target receiver, std::function<void()> call)
        : QEvent(GetType()), receiver_(std::move(receiver)), call_(std::move(call)) {}

    void Run() const {
        if (receiver_.IsAlive()) RunGuarded(call_);
    }

    static Type GetType() {
        static const auto type = static_cast<Type>(registerEventType());
        return type;
    }

private:
    const UiAnchor::Target receiver_;
    const std::function<void()> call_;
};

class CallReceiver : public QObject {
public:
    CallReceiver() {
        moveToThread(qApp->thread());
        // What nobody will run any more is destroyed before the application is gone, and whatever that posts
        // in its turn: Qt's own clearing up holds the lock that posting needs.
        qAddPostRoutine([] {
            hasEnded_ = true;
            QCoreApplication::removePostedEvents(&Get());
        });
    }

    // Never destroyed: threads may post to the very end.
    static CallReceiver& Get() {
        static CallReceiver& receiver = *new CallReceiver;
        return receiver;
    }

    void Post(std::unique_ptr<PostedCall> call) {
        if (!hasEnded_) QCoreApplication::postEvent(this, call.release());
    }

    bool event(QEvent* event) override {
        if (event->type() != PostedCall::GetType()) return QObject::event(event);
        static_cast<const PostedCall*>(event)->Run();
        return true;
    }

private:
    static inline std::atomic_bool hasEnded_ = false;
};

}  // namespace

void ExpectUiThread() {
#ifndef NDEBUG
    if (qApp && QThread::currentThread() != qApp->thread()) qFatal("Called on another thread than the UI's");
#endif
}

void RunGuarded(const std::function<void()>& call) {
    try {
        call();
    } catch (const std::exception& error) {
        qWarning("A call on the UI thread threw: %s", error.what());
    } catch (...) {
        qWarning("A call on the UI thread threw");
    }
}

void PostToUi(UiAnchor::Target receiver, std::function<void()> call) {
    CallReceiver::Get().Post(std::make_unique<PostedCall>(std::move(receiver), std::move(call)));
}
