#include "Host/HostMp3.h"

#include <mpg123.h>

#include <algorithm>
#include <cstring>
#include <memory>

struct HostMp3 {
    const u8*      data = nullptr;
    size_t         size = 0, position = 0;
    mpg123_handle* decoder = nullptr;
    long           rate = 0;
    int            channels = 0;
    const u8*      frame = nullptr;       // decoded, but not returned yet
    size_t         frameBytes = 0;
    bool           hasEnded = false;

    ~HostMp3() {
        if (decoder)
            mpg123_delete(decoder);
    }

    // Decodes the next frame that has data. Returns false at the end, after an error, and if the rate or the channels
    // have changed.
    bool Decode() {
        for (;;) {
            off_t number = 0;
            unsigned char* bytes = nullptr;
            const int result = mpg123_decode_frame(decoder, &number, &bytes, &frameBytes);
            frame = bytes;
            if (result == MPG123_NEW_FORMAT) {
                if (!ReadFormat())
                    return false;
                continue;
            }
            if (result != MPG123_OK)
                return false;
            if (frameBytes)
                return true;
        }
    }

    // Returns false if this isn't the first format and the rate or the channels have changed.
    bool ReadFormat() {
        long newRate = 0;
        int newChannels = 0, encoding = 0;
        mpg123_getformat(decoder, &newRate, &newChannels, &encoding);
        if (rate && (newRate != rate || newChannels != channels))
            return false;
        rate = newRate;
        channels = newChannels;
        return true;
    }
};

namespace {

ssize_t Read(void* user, void* out, size_t capacity) {
    auto* mp3 = static_cast<HostMp3*>(user);
    size_t size = std::min(capacity, mp3->size - mp3->position);
    std::copy_n(mp3->data + mp3->position, size, static_cast<u8*>(out));
    mp3->position += size;
    return ssize_t(size);
}

off_t Seek(void* user, off_t offset, int origin) {
    auto* mp3 = static_cast<HostMp3*>(user);
    off_t base = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? off_t(mp3->position) : off_t(mp3->size);
    if (base + offset < 0 || base + offset > off_t(mp3->size))
        return -1;
    mp3->position = size_t(base + offset);
    return base + offset;
}

}  // namespace

HostMp3* HostMp3Open(const void* data, size_t size, u32& rate, u32& channels) {
    static const int ready = mpg123_init();
    auto mp3 = std::make_unique<HostMp3>();
    mp3->data = static_cast<const u8*>(data);
    mp3->size = size;
    mp3->decoder = ready == MPG123_OK ? mpg123_new(nullptr, nullptr) : nullptr;
    if (!mp3->decoder)
        return nullptr;
    mpg123_handle* decoder = mp3->decoder;
    // Return each frame of the file in full: an encoder's information frame counts as sound, and the silence that
    // encoders add at both ends isn't removed (GAPLESS). Only tags (ID3V2) are skipped.
    mpg123_param(decoder, MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_IGNORE_INFOFRAME | MPG123_SKIP_ID3V2, 0);
    mpg123_param(decoder, MPG123_REMOVE_FLAGS, MPG123_GAPLESS, 0);
    mpg123_param(decoder, MPG123_VERBOSE, 0, 0);
    mpg123_format_none(decoder);
    const long* rates = nullptr;
    size_t rateCount = 0;
    mpg123_rates(&rates, &rateCount);
    for (size_t i = 0; i < rateCount; ++i)
        mpg123_format(decoder, rates[i], MPG123_MONO | MPG123_STEREO, MPG123_ENC_SIGNED_16);
    mpg123_replace_reader_handle(decoder, Read, Seek, nullptr);
    if (mpg123_open_handle(decoder, mp3.get()) != MPG123_OK || !mp3->Decode())
        return nullptr;
    rate = u32(mp3->rate);
    channels = u32(mp3->channels);
    return mp3.release();
}

s32 HostMp3Next(HostMp3* mp3, void* out, u32 capacity) {
    constexpr s32 bufferTooSmall = -1;
    if (!mp3->frame && !mp3->hasEnded)
        mp3->hasEnded = !mp3->Decode();
    if (mp3->hasEnded)
        return 0;
    if (mp3->frameBytes > capacity)
        return bufferTooSmall;
    std::memcpy(out, mp3->frame, mp3->frameBytes);
    mp3->frame = nullptr;
    return s32(mp3->frameBytes);
}

void HostMp3Close(HostMp3* mp3) {
    delete mp3;
}
