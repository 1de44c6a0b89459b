#include "platform/Keyring.h"

#include <libsecret/secret.h>

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

namespace {

constexpr auto kPatience = std::chrono::minutes(1);

const SecretSchema kSchema = {"org.morvane.talk",
                              SECRET_SCHEMA_NONE,
                              {{"name", SECRET_SCHEMA_ATTRIBUTE_STRING}},
                              0,
                              0,
                              0,
                              0,
                              0,
                              0,
                              0,
                              0};

struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};

// Cancels a call that the keyring doesn't answer, or that waits for a user who isn't there.
class Patience {
public:
    Patience()
        : cancellable_(g_cancellable_new()), watch_([this](const std::stop_token& answered) {
              std::unique_lock lock(lock_);
              wake_.wait_for(lock, answered, kPatience, [] { return false; });
              if (!answered.stop_requested()) g_cancellable_cancel(cancellable_.get());
          }) {}

    GCancellable* Get() const { return cancellable_.get(); }

private:
    std::unique_ptr<GCancellable, Unref> cancellable_;
    std::mutex lock_;
    std::condition_variable_any wake_;
    std::jthread watch_;
};

// False, and the error freed, when the call failed.
bool Succeeded(GError* error) {
    if (!error) return true;
    g_error_free(error);
    return false;
}

class DesktopKeyring : public Keyring {
public:
    Answer Read(const QString& name, KeyringItem& item) override {
        const Patience patience;
        GError* error = nullptr;
        const auto flags = static_cast<SecretSearchFlags>(SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS);
        GList* found = secret_password_search_sync(&kSchema, flags, patience.Get(), &error, "name",
                                                   name.toUtf8().constData(), nullptr);
        if (!Succeeded(error)) return Answer::NoAnswer;
        if (!found) return Answer::None;

        auto* first = SECRET_RETRIEVABLE(found->data);
        SecretValue* value = secret_retrievable_retrieve_secret_sync(first, patience.Get(), &error);
        const bool unlocked = Succeeded(error) && value;
        if (unlocked) {
            gsize length = 0;
            const gchar* bytes = secret_value_get(value, &length);
            item.secret.assign(bytes, length);
            item.modifiedMs = static_cast<int64_t>(secret_retrievable_get_modified(first)) * 1000;
            secret_value_unref(value);
        }
        g_list_free_full(found, g_object_unref);
        return unlocked ? Answer::Found : Answer::NoAnswer;
    }

    bool Write(const QString& name, const std::string& secret) override {
        const Patience patience;
        GError* error = nullptr;
        SecretValue* value =
            secret_value_new(secret.data(), static_cast<gssize>(secret.size()), "application/octet-stream");
        const QByteArray nameUtf8 = name.toUtf8();
        const bool stored = secret_password_store_binary_sync(&kSchema, SECRET_COLLECTION_DEFAULT,
                                                              nameUtf8.constData(), value, patience.Get(),
                                                              &error, "name", nameUtf8.constData(), nullptr);
        secret_value_unref(value);
        return Succeeded(error) && stored;
    }

    bool Delete(const QString& name) override {
        const Patience patience;
        GError* error = nullptr;
        secret_password_clear_sync(&kSchema, patience.Get(), &error, "name", name.toUtf8().constData(),
                                   nullptr);
        return Succeeded(error);
    }
};

}  // namespace

Keyring& GetDesktopKeyring() {
    static DesktopKeyring keyring;
    return keyring;
}
