#include "platform/Keyring.h"

#include <libsecret/secret.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace {

constexpr auto kPatience = std::chrono::minutes(1);
constexpr int kPatienceWithSilenceMs = 10'000;  // it may be starting
constexpr int kPatienceOfTheHurriedMs = 2'000;

// Items are looked up by their name alone: of a keyring that nobody has opened since the desktop started, the
// service doesn't know to which schema an item belongs, and would say that there is none.
const SecretSchema kSchema = {"org.morvane.talk",
                              SECRET_SCHEMA_DONT_MATCH_NAME,
                              {{"name", SECRET_SCHEMA_ATTRIBUTE_STRING}},
                              0,
                              0,
                              0,
                              0,
                              0,
                              0,
                              0,
                              0};

// False, and the error freed, when the call failed.
bool Succeeded(GError* error) {
    if (!error) return true;
    g_error_free(error);
    return false;
}

enum class State {
    Open,
    Locked,
    None,    // nothing has been stored yet, or whoever asks for something learns why that fails
    Silent,  // libsecret would wait for it again and again
};

// Of the keyring that new secrets go to. One that waits for its user still answers simple questions.
State GetState(int patienceMs) {
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return State::None;
    GError* error = nullptr;
    GVariant* answer = g_dbus_connection_call_sync(
        bus, "org.freedesktop.secrets", "/org/freedesktop/secrets/aliases/default",
        "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", "org.freedesktop.Secret.Collection", "Locked"), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NONE, patienceMs, nullptr, &error);
    g_object_unref(bus);
    if (!answer) {
        const bool isSilent = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
        g_clear_error(&error);
        return isSilent ? State::Silent : State::None;
    }
    GVariant* locked = nullptr;
    g_variant_get(answer, "(v)", &locked);
    const bool isLocked =
        g_variant_is_of_type(locked, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(locked);
    g_variant_unref(locked);
    g_variant_unref(answer);
    return isLocked ? State::Locked : State::Open;
}

Keyring::Answer ReadItem(const QString& name, KeyringItem& item) {
    GError* error = nullptr;
    const auto flags = static_cast<SecretSearchFlags>(SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS);
    GList* found = secret_password_search_sync(&kSchema, flags, nullptr, &error, "name",
                                               name.toUtf8().constData(), nullptr);
    const bool isInstalled = !g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN);
    if (!Succeeded(error)) return isInstalled ? Keyring::Answer::NoAnswer : Keyring::Answer::None;
    if (!found) return Keyring::Answer::None;

    auto* first = SECRET_RETRIEVABLE(found->data);
    SecretValue* value = secret_retrievable_retrieve_secret_sync(first, nullptr, &error);
    const bool unlocked = Succeeded(error) && value;
    if (unlocked) {
        gsize length = 0;
        const gchar* bytes = secret_value_get(value, &length);
        item.secret.assign(bytes, length);
        item.modifiedMs = static_cast<int64_t>(secret_retrievable_get_modified(first)) * 1000;
        secret_value_unref(value);
    }
    g_list_free_full(found, g_object_unref);
    return unlocked ? Keyring::Answer::Found : Keyring::Answer::NoAnswer;
}

bool WriteItem(const QString& name, const std::string& secret) {
    GError* error = nullptr;
    SecretValue* value =
        secret_value_new(secret.data(), static_cast<gssize>(secret.size()), "application/octet-stream");
    const QByteArray nameUtf8 = name.toUtf8();
    const bool stored =
        secret_password_store_binary_sync(&kSchema, SECRET_COLLECTION_DEFAULT, nameUtf8.constData(), value,
                                          nullptr, &error, "name", nameUtf8.constData(), nullptr);
    secret_value_unref(value);
    return Succeeded(error) && stored;
}

bool DeleteItem(const QString& name) {
    // Asks the user to open the keyring: of a locked one nothing is deleted, and no error tells of it.
    KeyringItem item;
    const Keyring::Answer answer = ReadItem(name, item);
    if (answer != Keyring::Answer::Found) return answer == Keyring::Answer::None;
    GError* error = nullptr;
    secret_password_clear_sync(&kSchema, nullptr, &error, "name", name.toUtf8().constData(), nullptr);
    return Succeeded(error);
}

// One thread asks the keyring, which may first ask its user for the password: once for everybody who waits.
// Such a question can't be taken back (Debian's keyring crashes when it is), so whoever waits no longer
// leaves it behind.
class DesktopKeyring : public Keyring {
public:
    explicit DesktopKeyring(WhenLocked whenLocked) : mayAskUser_(whenLocked == WhenLocked::AskUser) {}

    Answer Read(const QString& name, KeyringItem& item) override {
        return Ask([name](KeyringItem& found) { return ReadItem(name, found); }, item);
    }
    bool Write(const QString& name, const std::string& secret) override {
        return Ask([=, this] { return CanWrite() && WriteItem(name, secret); });
    }
    bool Delete(const QString& name) override {
        return Ask([=] { return DeleteItem(name); });
    }

    void GiveUp() override {
        const std::lock_guard lock(lock_);
        isOver_ = true;
        answered_.notify_all();
    }

private:
    struct Question {
        std::function<Answer(KeyringItem& item)> ask;
        KeyringItem item = {};
        std::optional<Answer> answer = {};
    };

    bool Ask(const std::function<bool()>& change) {
        KeyringItem none;
        return Ask([=](KeyringItem&) { return change() ? Answer::Found : Answer::NoAnswer; }, none) ==
               Answer::Found;
    }

    Answer Ask(std::function<Answer(KeyringItem&)> ask, KeyringItem& item) {
        const auto question = std::make_shared<Question>(Question{std::move(ask)});
        std::unique_lock lock(lock_);
        waiting_.push_back(question);
        if (!std::exchange(isAsking_, true)) std::thread(&DesktopKeyring::AskAll, this).detach();
        answered_.wait_for(lock, kPatience, [&] { return question->answer || isOver_; });
        std::erase(waiting_, question);
        item = std::move(question->item);
        return question->answer.value_or(Answer::NoAnswer);
    }

    void AskAll() {
        std::unique_lock lock(lock_);
        while (!waiting_.empty()) {
            const std::shared_ptr<Question> question = waiting_.front();
            waiting_.pop_front();
            lock.unlock();
            secret_service_disconnect();  // the service may have been started anew since the last question
            KeyringItem item;
            const Answer answer = CanAnswer() ? question->ask(item) : Answer::NoAnswer;
            lock.lock();
            question->item = std::move(item);
            question->answer = answer;
            if (answer == Answer::NoAnswer) {
                for (const auto& other : std::exchange(waiting_, {})) other->answer = answer;
            }
            answered_.notify_all();
        }
        isAsking_ = false;
    }

    bool CanAnswer() const {
        const State state = GetState(mayAskUser_ ? kPatienceWithSilenceMs : kPatienceOfTheHurriedMs);
        return state != State::Silent && (mayAskUser_ || state != State::Locked);
    }

    // For the very first secret, the user has to think of a password.
    bool CanWrite() const { return mayAskUser_ || GetState(kPatienceOfTheHurriedMs) == State::Open; }

    const bool mayAskUser_;
    std::mutex lock_;
    std::condition_variable answered_;
    std::deque<std::shared_ptr<Question>> waiting_;
    bool isAsking_ = false;
    bool isOver_ = false;
};

}  // namespace

Keyring& GetDesktopKeyring(WhenLocked whenLocked) {
    // Never destroyed: their threads may be waiting for the user when the program ends.
    static DesktopKeyring& asking = *new DesktopKeyring(WhenLocked::AskUser);
    static DesktopKeyring& refusing = *new DesktopKeyring(WhenLocked::Refuse);
    return whenLocked == WhenLocked::AskUser ? asking : refusing;
}
