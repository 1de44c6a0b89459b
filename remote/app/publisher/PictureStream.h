// The changing picture of a display or a window, for one reader on this machine: whoever knows its address,
// which has 32 random bytes in it. Captures on a thread of its own. UI thread.
//
// The reader gets one answer without an end: for each picture its size, the first changed row, the number of
// changed rows, and those rows as I420. Only the newest picture waits, with all rows that the reader hasn't
// seen.
#pragma once

#include <QUrl>
#include <functional>
#include <memory>
#include <string>

namespace rc {

struct PictureTarget {
    std::string displayName{};  // empty for a window
    int64_t window = 0;
    uint32_t windowPid = 0;
    int64_t windowLifetime = 0;
};

class PictureStream {
public:
    struct Callbacks {
        std::function<void(int width, int height)> onSize;  // when it has changed
        std::function<void(const std::string& message)>
            onLost;  // the display is gone: nothing comes any more
    };
    explicit PictureStream(Callbacks callbacks);
    ~PictureStream();

    // Where the page lies that reads it.
    QUrl GetPageAddress() const;

    // Empty, or why it can't be shown: then all stays as it was.
    std::string Select(const PictureTarget& target, int maxFps);

private:
    class Capture;
    std::unique_ptr<Capture> capture_;
};

}  // namespace rc
