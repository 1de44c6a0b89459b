// One row of FileCards: what it is about, more of it in grey, how far it is, and buttons. UI thread.
#pragma once

#include <QFrame>
#include <QLabel>
#include <QProgressBar>
#include <functional>
#include <string>

namespace rc {

class FileCard : public QFrame {
public:
    explicit FileCard(QWidget* parent);

    void SetTexts(const QString& title, const QString& detail);
    void SetProgress(int64_t done, int64_t total);

    enum class Weight { Main, Other };
    void AddButton(const QString& text, Weight weight, std::function<void()> onClick);

    // The row has no progress and no buttons any more.
    void End(const QString& title);

    // Of the transfer that it shows.
    std::string token;

private:
    QLabel* title_;
    QLabel* detail_;
    QProgressBar* progress_;
};

}  // namespace rc
