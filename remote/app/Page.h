// What the middle of the window says: a picture, a title, more of it in grey, and what can be done about it.
// UI thread.
#pragma once

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>
#include <QWidget>
#include <functional>

#include "remote/app/Texts.h"

namespace rc {

class Page : public QWidget {
public:
    Page();

    // Takes the place of all that was there.
    void ShowMessage(const Message& message);

    // Below it, one under the other.
    void Add(QWidget* widget);
    void AddBusy();

    // Side by side, below all else. None has the keyboard: somebody may be typing when they appear.
    QPushButton* AddButton(const QString& text, const char* role, std::function<void()> onClick);

    // Below the buttons: another way.
    void AddFooter(QWidget* widget);

private:
    QWidget* content_ = nullptr;
    QVBoxLayout* rows_ = nullptr;
    QHBoxLayout* buttons_ = nullptr;
};

}  // namespace rc
