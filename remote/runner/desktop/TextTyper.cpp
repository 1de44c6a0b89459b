#include "remote/runner/desktop/TextTyper.h"

#include <linux/input-event-codes.h>
#include <poll.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <span>
#include <thread>
#include <vector>

#include "platform/Clock.h"
#include "platform/XServer.h"
#include "remote/runner/desktop/KeyCodes.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr size_t kLongestPiece = 64;
constexpr auto kPauseForOthers = 1ms;

// A program that has just hung gets less time: all that the viewer does has to wait, too.
constexpr auto kPatience = 5000ms, kPatienceWithHanging = 100ms;

// ---- The user's keyboard

constexpr xcb_keysym_t kUnicode = 0x01000000, kLastUnicode = 0x0110FFFF, kCapsLock = 0xFFE5;

// What each keycode means.
class Keyboard {
public:
    explicit Keyboard(xcb_connection_t* connection) {
        const xcb_setup_t* setup = xcb_get_setup(connection);
        first_ = setup->min_keycode;
        const auto question =
            xcb_get_keyboard_mapping(connection, first_, setup->max_keycode - setup->min_keycode + 1);
        reply_.reset(xcb_get_keyboard_mapping_reply(connection, question, nullptr));
    }

    // Those without a meaning, and those with a letter that a program has left there: the same one with and
    // without Shift, in the form that no keyboard uses for itself.
    std::vector<uint8_t> FindSpareCodes() const {
        return FindCodes([](std::span<const xcb_keysym_t> meanings) {
            return IsEmpty(meanings) || IsLeftLetter(meanings);
        });
    }
    std::vector<uint8_t> FindLeftLetters() const { return FindCodes(IsLeftLetter); }
    std::vector<uint8_t> FindCapsLock() const {
        return FindCodes([](std::span<const xcb_keysym_t> meanings) { return meanings[0] == kCapsLock; });
    }

private:
    static bool IsEmpty(std::span<const xcb_keysym_t> meanings) {
        return std::ranges::all_of(meanings, [](xcb_keysym_t meaning) { return meaning == XCB_NO_SYMBOL; });
    }
    static bool IsLeftLetter(std::span<const xcb_keysym_t> meanings) {
        const xcb_keysym_t letter = meanings[0];
        return letter >= kUnicode && letter <= kLastUnicode &&
               std::ranges::all_of(meanings, [letter](xcb_keysym_t meaning) {
                   return meaning == letter || meaning == XCB_NO_SYMBOL;
               });
    }

    template <typename Condition>
    std::vector<uint8_t> FindCodes(Condition condition) const {
        std::vector<uint8_t> found;
        if (!reply_) return found;
        const xcb_keysym_t* meanings = xcb_get_keyboard_mapping_keysyms(reply_.get());
        const size_t each = reply_->keysyms_per_keycode;
        for (size_t i = 0; i < reply_->length / each; ++i) {
            if (condition(std::span(meanings + i * each, each))) found.push_back(first_ + i);
        }
        return found;
    }

    uint8_t first_ = 0;
    XReply<xcb_get_keyboard_mapping_reply_t> reply_;
};

// One code at a time: a request for several would also change the real keys between them.
void SetMeaning(xcb_connection_t* connection, uint8_t code, xcb_keysym_t meaning) {
    const xcb_keysym_t withAndWithoutShift[] = {meaning, meaning};
    xcb_change_keyboard_mapping(connection, 1, code, std::size(withAndWithoutShift), withAndWithoutShift);
}

// The codes of the text's first letters: of as many as the spare ones can mean at a time.
std::vector<uint8_t> PutOnCodes(xcb_connection_t* connection, std::u32string_view text,
                                std::span<const uint8_t> spareCodes) {
    std::map<char32_t, uint8_t> known = {
        {U'\n', ToKeycode(KEY_ENTER)}, {U'\r', ToKeycode(KEY_ENTER)}, {U'\t', ToKeycode(KEY_TAB)}};
    std::vector<uint8_t> codes;
    for (const char32_t letter : text.substr(0, kLongestPiece)) {
        if (!known.contains(letter)) {
            if (spareCodes.empty()) break;
            known[letter] = spareCodes.front();
            spareCodes = spareCodes.subspan(1);
            SetMeaning(connection, known[letter], kUnicode + letter);
        }
        codes.push_back(known[letter]);
    }
    return codes;
}

// While this lives, CapsLock is off and no Ctrl or the like is down: letters would become capitals and
// shortcuts. Somebody who writes Korean and saves presses Ctrl before the last syllable is sent.
class PlainKeyboard {
public:
    PlainKeyboard(xcb_connection_t* connection, const InputArbiter& arbiter, const Keyboard& keyboard,
                  uint8_t emptyCode)
        : connection_(connection), arbiter_(arbiter) {
        for (const uint8_t code : kModifierKeycodes) {
            if (arbiter.IsHeld({Holdable::Kind::Key, code})) held_.push_back(code);
        }
        // Alt that is pressed and let go of opens a menu, unless there was another key meanwhile.
        if (!held_.empty()) Tap(connection, {Holdable::Kind::Key, emptyCode});
        for (const uint8_t code : held_) LetGo(connection, {Holdable::Kind::Key, code});
        if (IsCapsLocked()) capsLock_ = keyboard.FindCapsLock();
        TapCapsLock();
    }
    ~PlainKeyboard() {
        TapCapsLock();
        for (const uint8_t code : held_) {
            const Holdable key = {Holdable::Kind::Key, code};
            if (arbiter_.IsHeld(key)) Press(connection_, key);
        }
    }
    PlainKeyboard(const PlainKeyboard&) = delete;
    PlainKeyboard& operator=(const PlainKeyboard&) = delete;

private:
    bool IsCapsLocked() const {
        const XReply<xcb_query_pointer_reply_t> state(xcb_query_pointer_reply(
            connection_, xcb_query_pointer(connection_, GetXRoot(connection_)), nullptr));
        return state && state->mask & XCB_MOD_MASK_LOCK;
    }
    void TapCapsLock() {
        if (!capsLock_.empty()) Tap(connection_, {Holdable::Kind::Key, capsLock_.front()});
    }

    xcb_connection_t* const connection_;
    const InputArbiter& arbiter_;
    std::vector<uint8_t> held_;
    std::vector<uint8_t> capsLock_;  // empty when it is off
};

// ---- The program that gets the letters

class ProgramInFront {
public:
    explicit ProgramInFront(xcb_connection_t* connection) : server_{connection, GetXRoot(connection)} {
        ListenToAnswers(XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY);
    }
    ~ProgramInFront() { ListenToAnswers(XCB_EVENT_MASK_NO_EVENT); }
    ProgramInFront(const ProgramInFront&) = delete;
    ProgramInFront& operator=(const ProgramInFront&) = delete;

    // Whether it has read all that was typed. Window managers find out by the same question whether a program
    // hangs.
    bool CatchUp(std::chrono::milliseconds patience, const std::function<bool()>& isInterrupted) {
        constexpr auto kUsualTime = 20ms;
        const xcb_window_t window = FindWindow();
        if (window == XCB_WINDOW_NONE) {
            xcb_flush(server_.connection);
            std::this_thread::sleep_for(kUsualTime);
            return !isInterrupted();
        }
        Ask(window);
        const int64_t start = TickMs();
        while (!HasAnswered(window)) {
            if (isInterrupted() || TickMs() - start > patience.count()) return false;
            if (xcb_connection_has_error(server_.connection)) return false;
            pollfd news = {xcb_get_file_descriptor(server_.connection), POLLIN, 0};
            constexpr int kIntervalMs = 20;
            poll(&news, 1, kIntervalMs);
        }
        return true;
    }

private:
    void ListenToAnswers(uint32_t events) {
        xcb_change_window_attributes(server_.connection, server_.root, XCB_CW_EVENT_MASK, &events);
    }

    // None when it doesn't know the question.
    xcb_window_t FindWindow() const {
        const std::vector<uint32_t> active = GetXProperty(server_, server_.root, active_);
        if (active.empty()) return XCB_WINDOW_NONE;
        const std::vector<uint32_t> protocols = GetXProperty(server_, active.front(), protocols_);
        const bool knowsQuestion = std::ranges::find(protocols, ping_) != protocols.end();
        return knowsQuestion ? active.front() : xcb_window_t{XCB_WINDOW_NONE};
    }

    void Ask(xcb_window_t window) {
        xcb_client_message_event_t message = {};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = protocols_;
        message.data.data32[0] = ping_;
        message.data.data32[1] = ++number_;
        message.data.data32[2] = window;
        xcb_send_event(server_.connection, false, window, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char*>(&message));
        xcb_flush(server_.connection);
    }

    bool HasAnswered(xcb_window_t window) {
        constexpr uint8_t kSentByProgram = 0x80;
        while (const XReply<xcb_generic_event_t> event{xcb_poll_for_event(server_.connection)}) {
            if ((event->response_type & ~kSentByProgram) != XCB_CLIENT_MESSAGE) continue;
            const auto& data = reinterpret_cast<const xcb_client_message_event_t&>(*event).data.data32;
            if (data[0] == ping_ && data[1] == number_ && data[2] == window) return true;
        }
        return false;
    }

    const XServer server_;
    const xcb_atom_t active_ = FindXAtom(server_, "_NET_ACTIVE_WINDOW");
    const xcb_atom_t protocols_ = FindXAtom(server_, "WM_PROTOCOLS");
    const xcb_atom_t ping_ = FindXAtom(server_, "_NET_WM_PING");
    uint32_t number_ = static_cast<uint32_t>(TickMs());  // a late answer to another question doesn't count
};

}  // namespace

TextTyper::TextTyper(xcb_connection_t* connection, InputArbiter& arbiter, ForbiddenWindows& forbidden,
                     std::function<bool()> isInterrupted)
    : connection_(connection),
      arbiter_(arbiter),
      forbidden_(forbidden),
      isInterrupted_(std::move(isInterrupted)) {}

void TextTyper::TidyUp() {
    for (const uint8_t code : Keyboard(connection_).FindLeftLetters()) {
        LetGo(connection_, {Holdable::Kind::Key, code});
        SetMeaning(connection_, code, XCB_NO_SYMBOL);
    }
}

bool TextTyper::Type(QString text, std::unique_lock<Hands>& turn) {
    const Keyboard keyboard(connection_);
    const std::vector<uint8_t> spareCodes = keyboard.FindSpareCodes();
    if (spareCodes.size() < 2) return false;
    const std::u32string letters = text.replace("\r\n", "\n").toStdU32String();
    bool isTyped = false;
    {
        // The first one never gets a letter.
        const PlainKeyboard plain(connection_, arbiter_, keyboard, spareCodes.front());
        isTyped = TypePieces(letters, std::span(spareCodes).subspan(1), turn);
    }
    // Whoever has the turn instead does it at his own end.
    if (turn) TidyUp();
    return isTyped;
}

bool TextTyper::TapAll(std::span<const uint8_t> codes) {
    const StillScreen still(connection_);
    if (forbidden_.HaveKeyboard()) return false;
    for (const uint8_t code : codes) Tap(connection_, {Holdable::Kind::Key, code});
    return true;
}

bool TextTyper::TypePieces(std::u32string_view text, std::span<const uint8_t> spareCodes,
                           std::unique_lock<Hands>& turn) {
    ProgramInFront program(connection_);
    const auto catchUp = [&] {
        const bool isDone = program.CatchUp(isHanging_ ? kPatienceWithHanging : kPatience, isInterrupted_);
        isHanging_ = !isDone && !isInterrupted_();
        return isDone;
    };
    while (true) {
        const std::vector<uint8_t> codes = PutOnCodes(connection_, text, spareCodes);
        text.remove_prefix(codes.size());
        if (!catchUp()) return false;
        if (!TapAll(codes) || !catchUp()) return false;
        if (text.empty()) return true;
        turn.unlock();
        std::this_thread::sleep_for(kPauseForOthers);
        if (isInterrupted_() || !turn.try_lock()) return false;
    }
}

}  // namespace rc
