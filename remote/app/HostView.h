// This PC, shown to somebody who helps: the way there by a number or by a link, the question whether he may,
// what there is to do while he sees it, and why it has ended. It knows the runner by the channel "core" only.
// UI thread.
#pragma once

#include <QFrame>
#include <QLabel>
#include <QPushButton>
#include <QWidget>
#include <string>

#include "remote/app/FileCards.h"
#include "remote/app/Page.h"
#include "remote/app/WindowRoom.h"
#include "remote/common/MethodChannel.h"

namespace rc {

class HostView : public QWidget {
public:
    // The channel and the room outlive it. What the runner says while it is hidden is of no interest.
    HostView(MethodChannel::End& core, std::string server, WindowRoom& room);
    ~HostView() override;

    // Nothing runs: the user can ask for a number, or type one.
    void ShowStart(const Message& message = DescribeHelp());

    // Each begins a session.
    void StartByLink();  // the runner has its secret; the user chooses what is shown
    void AskForNumber();
    void StartWithNumber(const std::string& number);

    // The card's window is given its height only where it stands.
    QSize minimumSizeHint() const override { return room_.IsCard() ? QSize() : QWidget::minimumSizeHint(); }

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    QWidget* MakeCard();
    QWidget* MakeNumberField();

    void Begin(const std::string& method, rcjson::Object arguments);
    void Forget();
    // The answer counts as long as the session does.
    void Ask(const std::string& method, rcjson::Value arguments, MethodChannel::Reply onAnswer);
    void Stop();
    void OnState(const rcjson::Value& report);
    void OnEnd(const Message& why);

    void ShowWaiting();
    void ShowQuestion(const std::string& peer);
    void ShowUpdate(const rcjson::Value& report);
    void ShowPage(const Message& message, WindowRoom::Kind kind = WindowRoom::Kind::Page);
    void ShowCard(const std::string& peer);

    void ListDisplays();
    void ShowDisplays(const rcjson::Value& sources);
    void HideDisplays();
    void ChooseDisplay(int64_t id);

    MethodChannel::End& core_;
    const std::string server_;
    WindowRoom& room_;

    // Nothing of it reaches the next one.
    struct Session {
        int number = 0;
        bool hasBegun = false;       // until then the runner tells of the session before
        bool isShown = false;        // somebody has seen this PC
        bool mustChoose = false;     // what is shown: nobody sees anything before
        bool asksForNumber = false;  // to read out
        QString connectNumber{};
        int64_t display = -1;    // that the user has chosen
        rcjson::Value report{};  // the last one
    };
    Session session_;

    FileCards* cards_;
    QLabel* state_;
    QLabel* detail_;
    QWidget* displays_ = nullptr;  // to choose from while this PC is shown
    Page* page_;
    QWidget* card_;
};

}  // namespace rc
