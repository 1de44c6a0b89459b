// A value that the screens follow. Its listeners are told each time that it is set, also when nothing has
// changed: whoever waits must notice that he was refused a second time for the same reason. UI thread.
#pragma once

#include <QObject>
#include <functional>
#include <utility>

namespace rc {

class Announcer : public QObject {
    Q_OBJECT

Q_SIGNALS:
    void Announced();
};

template <typename Value>
class Observable {
public:
    explicit Observable(Value value = {}) : value_(std::move(value)) {}

    const Value& Get() const { return value_; }
    void Set(Value value) {
        value_ = std::move(value);
        Q_EMIT announcer_.Announced();
    }

    // From the next time on, as long as the listener lives.
    void Listen(const QObject* listener, std::function<void()> onSet) const {
        QObject::connect(&announcer_, &Announcer::Announced, listener, std::move(onSet));
    }
    void Ignore(const QObject* listener) const {
        QObject::disconnect(&announcer_, nullptr, listener, nullptr);
    }

private:
    Value value_;
    Announcer announcer_;
};

}  // namespace rc
