#include "platform/XPasting.h"

#include <algorithm>
#include <array>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/Clock.h"

namespace {

constexpr int64_t kLoanMs = 1000;

constexpr char kText[] = "UTF8_STRING", kPlainText[] = "text/plain;charset=utf-8";

// Texts, files and pictures.
constexpr std::array kKeptForms = {kText, kPlainText, "text/uri-list", "x-special/gnome-copied-files",
                                   "image/png"};

}  // namespace

XPasting::XPasting(const XServer& server, XSelectionReader& reader, XSelectionOwner& clipboard)
    : server_(server),
      reader_(reader),
      clipboard_(clipboard),
      clipboardName_(FindXAtom(server, "CLIPBOARD")),
      allForms_(FindXAtom(server, "TARGETS")) {}

void XPasting::Paste(const QByteArray& text, Listener listener) {
    WatchSelection();
    const auto offer = [=, this] { Offer(text, listener); };
    IsLent() ? offer() : KeepUsersContent(offer);
}

void XPasting::Expect(Clipboard::Next next) {
    WatchSelection();
    if (next == Clipboard::Next::Click) isToReplace_ = false;
}

void XPasting::WatchSelection() {
    if (selection_) return;
    selection_.emplace(server_, "PRIMARY");
    xcb_xfixes_select_selection_input(server_.connection, server_.root, FindXAtom(server_, "PRIMARY"),
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER);
}

void XPasting::Offer(const QByteArray& text, Listener listener) {
    const XSelectionOwner::Forms forms = {{kText, text}, {kPlainText, text}};
    from_ = std::exchange(isToReplace_, false) ? From::Clipboard : From::Both;
    if (from_ == From::Both) selection_->Claim(forms);
    Claim(forms, std::move(listener));
    lastPasteMs_ = TickMs();
}

void XPasting::KeepUsersContent(std::function<void()> onKept) {
    const auto content = std::make_shared<XSelectionOwner::Forms>();
    for (const char* const form : kKeptForms) {
        const auto keep = [=, this](const QByteArray& bytes) {
            content->emplace_back(form, bytes);
            if (content->size() < kKeptForms.size()) return;
            std::erase_if(*content, [](const auto& each) { return each.second.isEmpty(); });
            usersContent_ = *content;
            onKept();
        };
        clipboard_.IsOwner() ? keep(clipboard_.GetContent(form)) : reader_.Read("CLIPBOARD", form, keep);
    }
}

QByteArray XPasting::GetUsersContent(const char* form) const {
    for (const auto& [name, content] : *usersContent_) {
        if (std::string_view(name) == form) return content;
    }
    return {};
}

void XPasting::GiveBack(Listener listener) {
    const std::optional<XSelectionOwner::Forms> content = usersContent_;
    Forget();
    if (content) Claim(*content, std::move(listener));
}

void XPasting::CheckTime() {
    // A slow program would get what the user has copied.
    const int64_t limit = listener_.onRead ? kClipboardPatienceMs : kLoanMs;
    if (IsLent() && TickMs() - lastPasteMs_ >= limit) GiveBack({});
}

void XPasting::Forget() {
    if (!IsLent()) return;
    usersContent_.reset();
    selection_->LetGo();
    listener_ = {};
}

void XPasting::Claim(const XSelectionOwner::Forms& forms, Listener listener) {
    listener_ = std::move(listener);
    ++expectedNews_;
    clipboard_.Claim(forms);
}

bool XPasting::OnOwner(const xcb_xfixes_selection_notify_event_t& event) {
    if (event.selection != clipboardName_) {
        selection_->OnOwner(event);
        isToReplace_ = event.owner != XCB_WINDOW_NONE && !selection_->IsOwner();
        return true;
    }
    if (expectedNews_ == 0) {
        Forget();
        return false;
    }
    // Somebody may have copied something just before: that is lost.
    if (clipboard_.IsOwner()) --expectedNews_;
    return true;
}

void XPasting::OnRequest(const xcb_selection_request_event_t& event) {
    if (selection_) selection_->OnRequest(event);
    if (event.target == allForms_) return;
    if (!listener_.onKnown) {
        if (const auto onRead = std::exchange(listener_.onRead, {})) onRead();
    } else if (IsOfDesktop(event.requestor)) {
        std::exchange(listener_.onKnown, {})(from_);
    }
}

// Its window manager reads for it.
bool XPasting::IsOfDesktop(xcb_window_t window) const {
    const std::vector<uint32_t> manager = GetXProperty(server_, server_.root, "_NET_SUPPORTING_WM_CHECK");
    const uint32_t ownNumber = xcb_get_setup(server_.connection)->resource_id_mask;
    return !manager.empty() && (manager.front() & ~ownNumber) == (window & ~ownNumber);
}
