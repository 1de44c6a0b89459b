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

enum class Unlock { No, Yes };

Keyring::Answer ReadItem(const QString& name, KeyringItem& item, Unlock unlock) {
    GError* error = nullptr;
    const int flags = SECRET_SEARCH_LOAD_SECRETS | (unlock == Unlock::Yes ? SECRET_SEARCH_UNLOCK : 0);
    GList* found = secret_password_search_sync(&kSchema, static_cast<SecretSearchFlags>(flags), nullptr,
                                               &error, "name", name.toUtf8().constData(), nullptr);
    const bool isInstalled = !g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN);
    if (!Succeeded(error)) return isInstalled ? Keyring::Answer::NoAnswer : Keyring::Answer::None;
    if (!found) return Keyring::Answer::None;

    // The search has loaded it. To retrieve it anew would need the connection, and never end when another
    // thread has dropped that meanwhile.
    SecretValue* value = secret_item_get_secret(SECRET_ITEM(found->data));
    const bool unlocked = value != nullptr;
    if (unlocked) {
        gsize length = 0;
        const gchar* bytes = secret_value_get(value, &length);
        item.secret.assign(bytes, length);
        item.modifiedMs = static_cast<int64_t>(secret_item_get_modified(SECRET_ITEM(found->data))) * 1000;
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
    // Of a locked keyring nothing is deleted, and no error tells of it.
    KeyringItem item;
    const Keyring::Answer answer = ReadItem(name, item, Unlock::No);
    if (answer != Keyring::Answer::Found) return answer == Keyring::Answer::None;
    GError* error = nullptr;
    secret_password_clear_sync(&kSchema, nullptr, &error, "name", name.toUtf8().constData(), nullptr);
    return Succeeded(error);
}

// Asks the user for the password of the keyring that new secrets go to, or to think of one for the first.
void OpenKeyringForNewSecrets() {
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_NONE, nullptr, nullptr);
    if (!service) return;
    GError* error = nullptr;
    SecretCollection* collection = secret_collection_for_alias_sync(service, SECRET_COLLECTION_DEFAULT,
                                                                    SECRET_COLLECTION_NONE, nullptr, &error);
    if (collection) {
        GList collections = {.data = collection, .next = nullptr, .prev = nullptr};
        secret_service_unlock_sync(service, &collections, nullptr, nullptr, nullptr);
    } else if (Succeeded(error)) {
        collection = secret_collection_create_sync(service, "Default keyring", SECRET_COLLECTION_DEFAULT,
                                                   SECRET_COLLECTION_CREATE_NONE, nullptr, nullptr);
    }
    if (collection) g_object_unref(collection);
    g_object_unref(service);
}

// A thread that asks the keyring one question after the other. None can be taken back (Debian's keyring
// crashes when one is that its user has before him), so whoever waits no longer leaves it behind.
class QuestionLine {
public:
    using Answer = Keyring::Answer;

    explicit QuestionLine(int patienceWithSilenceMs) : patienceWithSilenceMs_(patienceWithSilenceMs) {}

    Answer Ask(std::function<Answer(State state, KeyringItem& item)> ask, KeyringItem& item) {
        const auto question = std::make_shared<Question>(Question{std::move(ask)});
        std::unique_lock lock(lock_);
        waiting_.push_back(question);
        if (!std::exchange(isAsking_, true)) std::thread(&QuestionLine::AskAll, this).detach();
        answered_.wait_for(lock, kPatience, [&] { return question->answer || isOver_; });
        std::erase(waiting_, question);
        item = std::move(question->item);
        return question->answer.value_or(Answer::NoAnswer);
    }

    void GiveUp() {
        const std::lock_guard lock(lock_);
        isOver_ = true;
        answered_.notify_all();
    }

private:
    struct Question {
        std::function<Answer(State state, KeyringItem& item)> ask;
        KeyringItem item = {};
        std::optional<Answer> answer = {};
    };

    void AskAll() {
        std::unique_lock lock(lock_);
        while (!waiting_.empty()) {
            const std::shared_ptr<Question> question = waiting_.front();
            waiting_.pop_front();
            lock.unlock();
            secret_service_disconnect();  // the service may have been started anew since the last question
            KeyringItem item;
            const State state = GetState(patienceWithSilenceMs_);
            const Answer answer = state == State::Silent ? Answer::NoAnswer : question->ask(state, item);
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

    const int patienceWithSilenceMs_;
    std::mutex lock_;
    std::condition_variable answered_;
    std::deque<std::shared_ptr<Question>> waiting_;
    bool isAsking_ = false;
    bool isOver_ = false;
};

// Asks its user nothing.
class OpenKeyring : public Keyring {
public:
    Answer Read(const QString& name, KeyringItem& item) override {
        const auto read = [name](State state, KeyringItem& found) {
            return state == State::Locked ? Answer::NoAnswer : ReadItem(name, found, Unlock::No);
        };
        return line_.Ask(read, item);
    }
    bool Write(const QString& name, const std::string& secret) override {
        return Change([=](State state) { return state == State::Open && WriteItem(name, secret); });
    }
    bool Delete(const QString& name) override {
        return Change([=](State state) { return state != State::Locked && DeleteItem(name); });
    }
    void GiveUp() override { line_.GiveUp(); }

private:
    bool Change(const std::function<bool(State state)>& change) {
        const auto answer = [=](State state, KeyringItem&) {
            return change(state) ? Answer::Found : Answer::NoAnswer;
        };
        KeyringItem none;
        return line_.Ask(answer, none) == Answer::Found;
    }

    QuestionLine line_{kPatienceOfTheHurriedMs};
};

// Asks its user to open it when it has to be opened: once for everybody who waits. He may answer long after
// they have given up, or never, while the keyring has been opened otherwise. So only the other one changes
// anything: an old login must not take the place of a newer one.
class DesktopKeyring : public Keyring {
public:
    explicit DesktopKeyring(Keyring& open) : open_(open) {}

    Answer Read(const QString& name, KeyringItem& item) override {
        const Answer answer = open_.Read(name, item);
        return answer == Answer::NoAnswer ? ReadWithUser(name, item) : answer;
    }
    bool Write(const QString& name, const std::string& secret) override {
        if (open_.Write(name, secret)) return true;
        const auto open = [](State, KeyringItem&) {
            OpenKeyringForNewSecrets();
            return GetState(kPatienceWithSilenceMs) == State::Open ? Answer::Found : Answer::NoAnswer;
        };
        KeyringItem none;
        return line_.Ask(open, none) == Answer::Found && open_.Write(name, secret);
    }
    bool Delete(const QString& name) override {
        if (open_.Delete(name)) return true;
        KeyringItem item;
        const Answer answer = ReadWithUser(name, item);
        return answer == Answer::None || (answer == Answer::Found && open_.Delete(name));
    }
    void GiveUp() override {
        open_.GiveUp();
        line_.GiveUp();
    }

private:
    Answer ReadWithUser(const QString& name, KeyringItem& item) {
        return line_.Ask([name](State, KeyringItem& found) { return ReadItem(name, found, Unlock::Yes); },
                         item);
    }

    Keyring& open_;
    QuestionLine line_{kPatienceWithSilenceMs};
};

}  // namespace

Keyring& GetDesktopKeyring(WhenLocked whenLocked) {
    // Never destroyed: their threads may be waiting for the user when the program ends.
    static Keyring& open = *new OpenKeyring;
    static Keyring& asking = *new DesktopKeyring(open);
    return whenLocked == WhenLocked::AskUser ? asking : open;
}
