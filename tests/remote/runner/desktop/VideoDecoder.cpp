#include "tests/remote/runner/desktop/VideoDecoder.h"

#include <libyuv/convert_argb.h>

VideoDecoder::VideoDecoder() {
    ISVCDecoder* decoder = nullptr;
    WelsCreateDecoder(&decoder);
    decoder_.reset(decoder);
    SDecodingParam parameters = {};
    parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
    decoder->Initialize(&parameters);
}

void VideoDecoder::Destroy::operator()(ISVCDecoder* decoder) const {
    decoder->Uninitialize();
    WelsDestroyDecoder(decoder);
}

QImage VideoDecoder::Decode(const std::string& unit) {
    uint8_t* planes[3] = {};
    SBufferInfo info = {};
    decoder_->DecodeFrameNoDelay(reinterpret_cast<const uint8_t*>(unit.data()), unit.size(), planes, &info);
    if (info.iBufferStatus != 1) decoder_->FlushFrame(planes, &info);  // it keeps the last one
    if (info.iBufferStatus != 1) return {};
    const SSysMEMBuffer& video = info.UsrData.sSystemBuffer;
    QImage picture(video.iWidth, video.iHeight, QImage::Format_RGB32);
    libyuv::I420ToARGB(planes[0], video.iStride[0], planes[1], video.iStride[1], planes[2], video.iStride[1],
                       picture.bits(), picture.bytesPerLine(), video.iWidth, video.iHeight);
    return picture;
}
