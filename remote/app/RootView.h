// What the user sees of the remote-control program: for now one plain view. It takes the launch. Then either
// this PC is shown (HostView), or it attaches the viewer page and shows how the session and its files stand.
// It knows the runner by the method channels only. UI thread.
//
// While there is a session, the viewer page lies over all but a band at the top, which grows with the cards
// in it.
#pragma once

#include <QLabel>
#include <QPushButton>
#include <QWidget>
#include <functional>

#include "remote/app/FileCards.h"
#include "remote/app/HostView.h"
#include "remote/app/Page.h"
#include "remote/app/WindowRoom.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class RootView : public QWidget {
public:
    // The channels outlive it. The server is the only one that launches may name, "https://host:443"; empty
    // when the organisation has set none.
    //
    // It tells once when the window can be shown. That waits for the viewer page to be attached, if there is
    // one: the web engine holds everything up while it is loaded, and a window that is there already would be
    // made anew.
    RootView(MethodChannels& channels, std::string server, std::function<void()> onFirstLook);
    ~RootView() override;

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    QWidget* MakeBand();

    void HandleMethodCall(const std::string& method, const rcjson::Value& arguments);
    void OnLaunch(const rcjson::Value& launch);
    void AttachViewer(int64_t generation);
    void StartHost(const rcjson::Value& launch);
    void TellFirstLook();
    void OnViewerEvent(const rcjson::Value& event);

    void ShowMessage(const Message& message);
    void ApplyColours();

    MethodChannels& channels_;
    const std::string server_;
    std::function<void()> onFirstLook_;  // until it is called
    int64_t generation_ = -1;            // of the viewer page that is attached

    FileCards* cards_;
    QLabel* state_;
    QLabel* guest_;
    QPushButton* sendFiles_;
    QWidget* band_;
    Page* page_;
    WindowRoom room_;
    HostView* host_;
};

}  // namespace rc
