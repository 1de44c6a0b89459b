// The question what of this PC is to be shown: displays and windows, of which the viewer sees the first and
// may change to the others. UI thread.
#pragma once

#include <QTimer>
#include <QWidget>

#include "remote/app/ShareSourcePickerController.h"
#include "remote/app/core/RemoteCore.h"

class QBoxLayout;
class QLabel;
class QPushButton;
class QStackedWidget;

namespace rc {

class PickerNotice;
class SourceSection;

class ShareSourcePickerScreen : public QWidget {
public:
    enum class Round { First, Change };  // something is shown already
    using Actions = ShareSourcePickerController::Actions;

    // Both outlive it. For a change, what was approved before is checked.
    ShareSourcePickerScreen(RemoteCore& core, ShareSourceChannel& sources, Round round, Actions actions);

private:
    void AddSources(QBoxLayout& rows);
    void AddFooter(QBoxLayout& rows, Round round);
    void Refresh();
    void RefreshSources();
    QString DescribeSelection() const;

    ShareSourcePickerController controller_;
    QTimer refreshTimer_;

    QLabel* hint_;
    PickerNotice* error_;
    PickerNotice* notice_;
    QStackedWidget* area_;  // the sources, or why there are none
    QWidget* waiting_;
    QWidget* retry_;
    QWidget* list_;
    SourceSection* screens_;
    SourceSection* windows_;
    QLabel* selection_;
    QPushButton* cancel_;
    QPushButton* start_;
};

}  // namespace rc
