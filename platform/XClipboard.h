// The clipboard of an X server. Only for this folder: others ask for GetDesktopClipboard().
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/Clipboard.h"
#include "platform/XSelectionOwner.h"
#include "platform/XSelectionReader.h"

class XClipboard : public Clipboard {
public:
    explicit XClipboard(const char* display = nullptr);  // null: that of $DISPLAY

    // Whoever still reads gets no answer. Waits for a callback that runs now, never for another program.
    ~XClipboard() override;

    uint64_t GetChangeCount() const override { return changeCount_; }
    void ReadFiles(std::function<void(const QStringList& paths)> onRead) override;
    void ReadText(std::function<void(const QString& text)> onRead) override;
    bool WriteFiles(const QStringList& paths) override;
    bool WriteText(const QString& text) override;
    bool HoldsFiles(const QStringList& paths) const override;
    bool Paste(const QString& text, const std::function<void(Shortcut shortcut)>& press,
               std::chrono::milliseconds patience) override;
    void GiveBack(Next next) override;
    void HandOver() override;

private:
    struct Line;

    void Read(const char* form, XSelectionReader::OnRead onRead);
    bool Write(const XSelectionOwner::Forms& forms, const QStringList& files);
    void SetHeldFiles(const QStringList& paths);
    void Post(std::function<void()> call);

    // On the clipboard's thread:
    void Run(const char* display);
    void RunPostedCalls();
    bool HandleEvents();
    void Handle(const xcb_generic_event_t& event);
    void Wait();

    const int wakeUp_;
    std::atomic<uint64_t> changeCount_ = 0;
    mutable std::mutex lock_;
    std::vector<std::function<void()>> posted_;
    QStringList heldFiles_;

    std::unique_ptr<Line> line_;  // none without an X server
    bool isEnding_ = false;
    std::thread thread_;
};
