#include "platform/XClipboard.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <QDebug>
#include <QUrl>
#include <array>
#include <future>
#include <utility>

#include "platform/XPasting.h"

namespace {

using namespace std::chrono_literals;

constexpr char kSelection[] = "CLIPBOARD";
constexpr char kFiles[] = "text/uri-list";
constexpr char kText[] = "UTF8_STRING";

QByteArrayList MakeUrls(const QStringList& paths) {
    QByteArrayList urls;
    for (const QString& path : paths) urls += QUrl::fromLocalFile(path).toEncoded();
    return urls;
}

// Files of this machine alone: what else a program lists can't be opened by a path.
QStringList ReadUrls(const QByteArray& list) {
    QStringList paths;
    for (const QByteArray& line : list.split('\n')) {
        QUrl url = QUrl::fromEncoded(line.trimmed());
        if (url.host() == "localhost") url.setHost({});
        if (url.isLocalFile() && url.host().isEmpty()) paths += url.toLocalFile();
    }
    return paths;
}

}  // namespace

struct XClipboard::Line {
    explicit Line(XConnection madeConnection) : connection(std::move(madeConnection)) {
        xcb_discard_reply(server.connection, xcb_xfixes_query_version(server.connection, 1, 0).sequence);
        xcb_xfixes_select_selection_input(server.connection, server.root, FindXAtom(server, kSelection),
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                                              XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                                              XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
    }

    const XConnection connection;
    const XServer server{connection.get(), GetXRoot(connection.get())};
    const uint8_t ownerEvent = xcb_get_extension_data(server.connection, &xcb_xfixes_id)->first_event;
    XSelectionReader reader{server};
    XSelectionOwner owner{server, kSelection};
    XPasting pasting{server, reader, owner};
};

XClipboard::XClipboard(const char* display) : wakeUp_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    thread_ = std::thread([this, display] { Run(display); });
}

XClipboard::~XClipboard() {
    Post([this] { isEnding_ = true; });
    thread_.join();
    close(wakeUp_);
}

void XClipboard::ReadFiles(std::function<void(const QStringList& paths)> onRead) {
    Read(kFiles, [onRead = std::move(onRead)](const QByteArray& content) { onRead(ReadUrls(content)); });
}

void XClipboard::ReadText(std::function<void(const QString& text)> onRead) {
    Read(kText, [onRead = std::move(onRead)](const QByteArray& text) { onRead(QString::fromUtf8(text)); });
}

void XClipboard::Read(const char* form, XSelectionReader::OnRead onRead) {
    Post([this, form, onRead = std::move(onRead)] {
        if (!line_) return onRead({});
        if (line_->pasting.IsLent()) return onRead(line_->pasting.GetUsersContent(form));
        if (line_->owner.IsOwner()) return onRead(line_->owner.GetContent(form));
        line_->reader.Read(kSelection, form, onRead);
    });
}

bool XClipboard::WriteFiles(const QStringList& paths) {
    const QByteArrayList urls = MakeUrls(paths);
    return !paths.isEmpty() && Write({{kFiles, urls.join("\r\n") + "\r\n"},
                                      // File managers want to know whether to copy or to move.
                                      {"x-special/gnome-copied-files", "copy\n" + urls.join('\n')}},
                                     paths);
}

bool XClipboard::WriteText(const QString& text) {
    const QByteArray bytes = text.toUtf8();
    return Write({{kText, bytes}, {"text/plain;charset=utf-8", bytes}}, {});
}

bool XClipboard::Write(const XSelectionOwner::Forms& forms, const QStringList& files) {
    std::promise<bool> isWritten;
    Post([&] {
        if (line_) {
            line_->pasting.Forget();
            line_->owner.Claim(forms);
            HandleEvents();
        }
        const bool isOwner = line_ && line_->owner.IsOwner();
        SetHeldFiles(isOwner ? files : QStringList());
        isWritten.set_value(isOwner);
    });
    return isWritten.get_future().get();
}

bool XClipboard::HoldsFiles(const QStringList& paths) const {
    const std::lock_guard guard(lock_);
    return !paths.isEmpty() && heldFiles_ == paths;
}

void XClipboard::SetHeldFiles(const QStringList& paths) {
    const std::lock_guard guard(lock_);
    heldFiles_ = paths;
}

bool XClipboard::Paste(const QString& text, const std::function<void(Shortcut shortcut)>& press,
                       std::chrono::milliseconds patience) {
    constexpr auto kPatienceWithDesktop = 1000ms, kPatienceWithTerminal = 200ms;
    struct Steps {
        std::promise<XPasting::From> known;
        std::promise<void> read;
    };
    const auto steps = std::make_shared<Steps>();
    Post([this, steps, bytes = text.toUtf8()] {
        if (!line_) return;
        line_->pasting.Paste(bytes, {.onKnown = [steps](auto from) { steps->known.set_value(from); },
                                     .onRead = [steps] { steps->read.set_value(); }});
    });
    std::future<XPasting::From> known = steps->known.get_future();
    const std::future<void> read = steps->read.get_future();
    if (known.wait_for(kPatienceWithDesktop) != std::future_status::ready) return false;
    if (known.get() == XPasting::From::Clipboard) {
        press(Shortcut::OfTerminals);
        if (read.wait_for(kPatienceWithTerminal) == std::future_status::ready) return true;
    }
    press(Shortcut::Usual);
    return read.wait_for(patience) == std::future_status::ready;
}

void XClipboard::GiveBack(Next next) {
    constexpr auto kPatience = 100ms;  // the desktop reads texts, but no files
    const auto known = std::make_shared<std::promise<void>>();
    Post([=, this] {
        if (line_) line_->pasting.Expect(next);
        if (!line_ || !line_->pasting.IsLent()) return known->set_value();
        line_->pasting.GiveBack({.onKnown = [known](auto) { known->set_value(); }});
    });
    known->get_future().wait_for(kPatience);
}

void XClipboard::HandOver() {
    constexpr auto kPatience = std::chrono::milliseconds(500);
    const auto isTaken = std::make_shared<std::promise<void>>();
    Post([this, isTaken] {
        if (line_ && line_->pasting.IsLent()) {
            line_->pasting.GiveBack({});
            HandleEvents();
        }
        if (!line_ || !line_->owner.IsOwner()) return isTaken->set_value();
        line_->reader.Read(
            "CLIPBOARD_MANAGER", "SAVE_TARGETS", [isTaken](const auto&) { isTaken->set_value(); },
            line_->owner.GetForms());
    });
    isTaken->get_future().wait_for(kPatience);
}

void XClipboard::Post(std::function<void()> call) {
    const std::lock_guard guard(lock_);
    posted_.push_back(std::move(call));
    eventfd_write(wakeUp_, 1);
}

void XClipboard::Run(const char* display) {
    XConnection connection = ConnectToX(display);
    if (connection && HasXExtension(connection.get(), xcb_xfixes_id)) {
        line_ = std::make_unique<Line>(std::move(connection));
        ++changeCount_;  // nobody has told of what was copied until now
    } else {
        qWarning("No X server answers: there is no clipboard");
    }
    while (!isEnding_) {
        // While one event is handled, more may come in, of which the socket tells nothing any more.
        if (!HandleEvents()) Wait();
        RunPostedCalls();
    }
    line_.reset();
}

void XClipboard::RunPostedCalls() {
    std::vector<std::function<void()>> calls;
    {
        const std::lock_guard guard(lock_);
        calls.swap(posted_);
    }
    for (const auto& call : calls) call();
}

// False when there were none.
bool XClipboard::HandleEvents() {
    if (!line_) return false;
    xcb_flush(line_->server.connection);
    bool isFirst = true;
    while (const XReply<xcb_generic_event_t> event{xcb_poll_for_event(line_->server.connection)}) {
        Handle(*event);
        isFirst = false;
    }
    return !isFirst;
}

void XClipboard::Handle(const xcb_generic_event_t& event) {
    const uint8_t type = event.response_type & 0x7F;
    if (type == line_->ownerEvent) {
        const auto& news = reinterpret_cast<const xcb_xfixes_selection_notify_event_t&>(event);
        line_->owner.OnOwner(news);
        if (line_->pasting.OnOwner(news)) return;
        if (!line_->owner.IsOwner()) SetHeldFiles({});
        ++changeCount_;
    } else if (type == XCB_SELECTION_REQUEST) {
        line_->owner.OnRequest(reinterpret_cast<const xcb_selection_request_event_t&>(event));
        line_->pasting.OnRequest(reinterpret_cast<const xcb_selection_request_event_t&>(event));
    } else if (type == XCB_SELECTION_NOTIFY) {
        line_->reader.OnSelection(reinterpret_cast<const xcb_selection_notify_event_t&>(event));
    } else if (type == XCB_PROPERTY_NOTIFY) {
        line_->reader.OnProperty(reinterpret_cast<const xcb_property_notify_event_t&>(event));
        line_->owner.OnProperty(reinterpret_cast<const xcb_property_notify_event_t&>(event));
    }
}

void XClipboard::Wait() {
    constexpr int kPeriodMs = 500;
    const bool isBusy =
        line_ && (line_->reader.IsReading() || line_->owner.IsSending() || line_->pasting.IsLent());
    std::array sources = {pollfd{wakeUp_, POLLIN, 0},
                          pollfd{line_ ? xcb_get_file_descriptor(line_->server.connection) : -1, POLLIN, 0}};
    poll(sources.data(), sources.size(), isBusy ? kPeriodMs : -1);
    eventfd_t calls = 0;
    eventfd_read(wakeUp_, &calls);
    if (!line_) return;
    line_->reader.CheckPatience();
    line_->owner.CheckPatience();
    line_->pasting.CheckTime();
    if (!xcb_connection_has_error(line_->server.connection)) return;
    line_->reader.GiveUpAll();
    line_.reset();
    SetHeldFiles({});
}
