#include "platform/KeyringWindow.h"

#include <libsecret/secret.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace {

// Also for a program whose first page comes from a slow server.
constexpr std::chrono::seconds kPatience(30);

class ComingWindow {
public:
    // As a text; empty without one.
    QByteArray Await() {
        std::unique_lock waiting(lock_);
        hasCome_.wait_for(waiting, kPatience, [this] { return id_.has_value(); });
        return id_.value_or("");
    }
    void Set(WId id) {
        const std::lock_guard guard(lock_);
        id_ = id ? QByteArray::number(static_cast<qulonglong>(id)) : "";
        hasCome_.notify_all();
    }

private:
    std::mutex lock_;
    std::condition_variable hasCome_;
    std::optional<QByteArray> id_;
};

// Never destroyed: the keyring's thread may be waiting for it when the program ends.
ComingWindow& window = *new ComingWindow;

void OnAnswer(GObject* prompt, GAsyncResult* result, gpointer data) {
    GTask* task = G_TASK(data);
    GError* error = nullptr;
    GVariant* answer = secret_prompt_perform_finish(SECRET_PROMPT(prompt), result, &error);
    if (error) {
        g_task_return_error(task, error);
    } else {
        g_task_return_pointer(task, answer, reinterpret_cast<GDestroyNotify>(g_variant_unref));
    }
    g_object_unref(task);
}

// On the thread that waits for the keyring.
void Ask(SecretService* service, SecretPrompt* prompt, const GVariantType* answerType,
         GCancellable* cancellable, GAsyncReadyCallback onAnswer, gpointer data) {
    secret_prompt_perform(prompt, window.Await().constData(), answerType, cancellable, OnAnswer,
                          g_task_new(service, cancellable, onAnswer, data));
}

GVariant* TakeAnswer(SecretService*, GAsyncResult* result, GError** error) {
    return static_cast<GVariant*>(g_task_propagate_pointer(G_TASK(result), error));
}

}  // namespace

void HoldKeyringQuestions() {
    // Not by a class of our own: libsecret's functions for passwords use this one.
    auto* service = SECRET_SERVICE_CLASS(g_type_class_ref(SECRET_TYPE_SERVICE));
    service->prompt_async = Ask;
    service->prompt_finish = TakeAnswer;
}

void ShowKeyringQuestionsAbove(WId id) {
    window.Set(id);
}
