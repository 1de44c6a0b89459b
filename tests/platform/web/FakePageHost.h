// A page host without a web engine: it keeps what the program did to the page, and a test plays the page.
#pragma once

#include <QStringList>
#include <QWidget>
#include <algorithm>
#include <utility>
#include <vector>

#include "platform/web/PageHost.h"

class FakePageHost : public PageHost {
public:
    // What the program did. Scripts and posts reach a trusted page only, as with the real one.
    std::vector<std::pair<QString, QString>> documentScripts;  // name and source, in order
    QStringList scripts;
    QStringList posts;
    QUrl address;
    uint64_t window = 0;
    int reloads = 0;
    bool isSuspended = false;
    double zoomFactor = 1;
    QColor backgroundColor;
    BrowserTools browserTools = BrowserTools::Off;

    // How the page answers: the result of each script, "null" by default.
    std::function<QString(const QString& script)> answer;

    // What the program does with files that somebody drops on the page.
    std::function<void(const QStringList& paths)> dropFiles;

    // Whether the page is one that the program trusts. A loaded one is, until the test says otherwise.
    bool isTrusted = false;

    // Whether its process answers, and lets go of the page.
    bool hangs = false;
    void EndHanging() {
        hangs = false;
        for (const auto& answer : std::exchange(unanswered_, {})) answer();
    }

    // The page's side.
    void SendMessage(const QString& text) {
        if (isTrusted && onMessage_) onMessage_(text);
    }
    bool StartNavigation(const NavigationStart& start) { return !mayStart_ || mayStart_(start); }
    void StartDocument() {
        if (onContentLoading_) onContentLoading_();
    }
    void CompleteNavigation(const NavigationResult& result = {}) {
        if (onCompleted_) onCompleted_(result);
    }
    void Draw() {
        if (onDrawn_) onDrawn_();
    }
    void FailProcess(const ProcessFailure& failure = {}) {
        if (onProcessFailed_) onProcessFailed_(failure);
    }
    void RequestNewWindow(const QUrl& target) {
        if (onNewWindow_) onNewWindow_(target);
    }
    void OfferFile(const QUrl& file) {
        if (!isTrusted && onForeignDownload_) onForeignDownload_(file);
    }
    void Launch(const QUrl& target, const QUrl& initiator) {
        if (onLaunch_) onLaunch_(target, initiator);
    }

    void RequestMedia(const std::vector<MediaDevice>& devices, const Answer& answer) {
        if (onMediaRequest_) onMediaRequest_(devices, answer);
    }

    QWidget* GetWidget() override { return &widget_; }

    void SetWindow(uint64_t newWindow) override { window = newWindow; }
    void SetFileDropHandler(std::function<void(const QStringList&)> handler) override {
        dropFiles = std::move(handler);
    }
    void SetDocumentScript(const QString& name, const QString& source) override {
        const auto known = std::find_if(documentScripts.begin(), documentScripts.end(),
                                        [&](const auto& script) { return script.first == name; });
        if (known == documentScripts.end()) {
            if (!source.isEmpty()) documentScripts.emplace_back(name, source);
        } else if (source.isEmpty()) {
            documentScripts.erase(known);
        } else {
            known->second = source;
        }
    }

    void Load(const QUrl& target) override {
        address = target;
        isTrusted = true;
    }
    void ShowNetworkAddresses() override {}
    void LoadForeign(const QUrl& target) override {
        address = target;
        isTrusted = false;
    }
    void LoadText(const QString& html) override {
        address = "data:text/html," + QUrl::toPercentEncoding(html);
        isTrusted = true;
    }
    void Unload(std::function<void()> onGone) override {
        LoadForeign(QUrl("about:blank"));
        Ping(std::move(onGone));
    }
    void Reload() override { ++reloads; }
    QUrl GetAddress() const override { return address; }

    void RunScript(const QString& script, std::function<void(const QString&)> onResult) override {
        if (isTrusted) scripts.append(script);
        if (!onResult) return;
        onResult(!isTrusted ? QString() : answer ? answer(script) : QStringLiteral("null"));
    }
    void RunScriptIf(const QString& condition, std::function<QString()> makeScript) override {
        if (isTrusted && (!answer || answer(condition) != "false")) RunScript(makeScript(), {});
    }
    void PostJson(const QString& json) override {
        if (isTrusted) posts.append(json);
    }

    void Ping(std::function<void()> onAnswer) override {
        hangs ? unanswered_.push_back(std::move(onAnswer)) : onAnswer();
    }
    void Suspend() override { isSuspended = true; }
    void Resume() override { isSuspended = false; }
    void SetZoomFactor(double factor) override { zoomFactor = factor; }
    void AllowWheelZoom() override {}
    void SetBrowserTools(BrowserTools tools) override { browserTools = tools; }
    void SetBackgroundColor(const QColor& color) override { backgroundColor = color; }

private:
    QWidget widget_;
    std::vector<std::function<void()>> unanswered_;
};
