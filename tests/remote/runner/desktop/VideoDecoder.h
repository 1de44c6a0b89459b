// What a viewer sees of an H.264 stream.
#pragma once

#include <wels/codec_api.h>

#include <QImage>
#include <memory>
#include <string>

class VideoDecoder {
public:
    VideoDecoder();

    // Null when it can't be decoded.
    QImage Decode(const std::string& unit);

private:
    struct Destroy {
        void operator()(ISVCDecoder* decoder) const;
    };
    std::unique_ptr<ISVCDecoder, Destroy> decoder_;
};
