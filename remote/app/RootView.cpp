#include "remote/app/RootView.h"

#include <QEvent>
#include <QVBoxLayout>
#include <utility>

#include "remote/app/Colours.h"

namespace rc {

namespace {

constexpr char kViewerPage[] = "/static/qz/remote-viewer.html";

Message DescribeForeignServer(const std::string& server) {
    constexpr int kMaxName = 80;  // the window isn't to grow with it
    return {"다른 서버로 이어지는 링크예요",
            QString("안전을 위해 우리 조직의 서버에만 연결해요. 링크에 적힌 서버: %1")
                .arg(QString::fromStdString(server).left(kMaxName))};
}

}  // namespace

RootView::RootView(MethodChannels& channels, std::string server, std::function<void()> onFirstLook)
    : channels_(channels),
      server_(std::move(server)),
      onFirstLook_(std::move(onFirstLook)),
      cards_(new FileCards(channels.scheme.GetAppEnd())),
      state_(new QLabel),
      guest_(new QLabel),
      sendFiles_(new QPushButton("파일 보내기")),
      band_(MakeBand()),
      page_(new Page),
      room_(*this),
      host_(new HostView(channels.core.GetAppEnd(), server_, room_)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(band_);
    layout->addWidget(page_, 1);
    layout->addWidget(host_, 1);
    band_->hide();
    host_->hide();
    ApplyColours();

    MethodChannel::End& scheme = channels_.scheme.GetAppEnd();
    scheme.SetHandler([this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
        HandleMethodCall(method, arguments);
        reply(MethodAnswer::Success());
    });
    scheme.Invoke("getInitialLaunch", {}, [this](const MethodAnswer& answer) { OnLaunch(answer.value); });
}

RootView::~RootView() {
    channels_.scheme.GetAppEnd().SetHandler({});
}

QWidget* RootView::MakeBand() {
    constexpr int kToolbarHeight = 44;
    auto* toolbar = new QWidget;
    toolbar->setFixedHeight(kToolbarHeight);
    auto* row = new QHBoxLayout(toolbar);
    row->setContentsMargins(16, 0, 12, 0);
    row->setSpacing(10);
    state_->setProperty("role", "state");
    guest_->setProperty("role", "detail");
    guest_->setTextFormat(Qt::PlainText);
    guest_->setTextInteractionFlags(Qt::TextSelectableByMouse);
    guest_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    sendFiles_->setFocusPolicy(Qt::TabFocus);
    row->addWidget(state_);
    row->addWidget(guest_, 1);
    row->addWidget(sendFiles_);
    connect(sendFiles_, &QPushButton::clicked, this,
            [this] { channels_.scheme.GetAppEnd().Invoke("pickViewerFiles"); });

    auto* band = new QFrame;  // it has a line below
    band->setObjectName("band");
    auto* rows = new QVBoxLayout(band);
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(toolbar);
    rows->addWidget(cards_);
    band->installEventFilter(this);
    return band;
}

void RootView::HandleMethodCall(const std::string& method, const rcjson::Value& arguments) {
    if (method == "onLaunch") OnLaunch(arguments);
    if (method == "onViewerEvent") OnViewerEvent(arguments);
    if (method == "onGuestInfo") guest_->setText(DescribeGuest(arguments));
    if (method == "onFileEvent") {
        if (arguments.GetString("kind") == "channel") sendFiles_->setEnabled(arguments.GetBool("ready"));
        cards_->OnFileEvent(arguments);
    }
}

void RootView::OnLaunch(const rcjson::Value& launch) {
    generation_ = -1;
    const std::string error = launch.GetString("error");
    const std::string mode = launch.GetString("mode");
    const std::string server = launch.GetString("server", server_);
    if (!error.empty()) {
        ShowMessage(DescribeLaunchError(error));
    } else if (server_.empty()) {
        ShowMessage({"연결할 서버가 정해져 있지 않아요", "관리자에게 알려 주세요."});
    } else if (server != server_) {
        ShowMessage(DescribeForeignServer(server));
    } else if (mode == "own") {
        ShowMessage(DescribeMissingMode());
    } else if (mode == "viewer") {
        AttachViewer(launch.GetInt("gen", -1));
    } else {
        StartHost(launch);
    }
}

void RootView::AttachViewer(int64_t generation) {
    generation_ = generation;
    ShowMessage({"상대방의 PC에 연결하고 있어요", "잠시만 기다려 주세요."});
    page_->AddBusy();
    cards_->Clear();
    guest_->clear();
    sendFiles_->setEnabled(false);
    state_->setText("연결하고 있어요");
    band_->show();
    const rcjson::Object page = {{"gen", generation},
                                 {"url", server_ + kViewerPage},
                                 {"expectedOrigin", server_},
                                 {"beBaseUrl", server_}};
    channels_.scheme.GetAppEnd().Invoke("attachViewer", page, [this](const auto&) { TellFirstLook(); });
}

void RootView::StartHost(const rcjson::Value& launch) {
    const std::string mode = launch.GetString("mode");
    const std::string code = launch.GetString("code");
    band_->hide();
    page_->hide();
    host_->show();
    if (mode == "host") {
        host_->StartByLink();
    } else if (mode.empty()) {
        host_->ShowStart();
    } else {
        code.empty() ? host_->AskForNumber() : host_->StartWithNumber(code);
    }
    TellFirstLook();
}

void RootView::TellFirstLook() {
    if (const auto tell = std::exchange(onFirstLook_, {})) tell();
}

void RootView::OnViewerEvent(const rcjson::Value& event) {
    if (event.GetInt("gen", -1) != generation_) return;
    const std::string result = event.GetString("result");
    if (result == "injected") {
        state_->setText("원격제어 중");
    } else {
        ShowMessage(DescribeSessionEnd(result, event.GetInt("code")));
    }
}

void RootView::ShowMessage(const Message& message) {
    band_->hide();
    host_->hide();
    page_->ShowMessage(message);
    page_->show();
    room_.Take(WindowRoom::Kind::Wide);
    if (generation_ < 0) TellFirstLook();  // there is no viewer page to wait for
}

// The page moves down as the band grows.
bool RootView::eventFilter(QObject* object, QEvent* event) {
    if (object == band_ && event->type() == QEvent::Resize) {
        channels_.scheme.GetAppEnd().Invoke("setViewerInset", rcjson::Object{{"height", band_->height()}});
    }
    return QWidget::eventFilter(object, event);
}

void RootView::changeEvent(QEvent* event) {
    if (event->type() == QEvent::PaletteChange) ApplyColours();
    QWidget::changeEvent(event);
}

// Not to this widget itself: it would no longer hear when the desktop's theme changes.
void RootView::ApplyColours() {
    const QString style = MakeStyleSheet(palette());
    for (QWidget* part : std::initializer_list<QWidget*>{band_, page_, host_}) {
        if (style != part->styleSheet()) part->setStyleSheet(style);
    }
}

}  // namespace rc
