/*
 * Writes a JPEG file by passing the only level to the host's encoder, together with a callback
 * that appends encoded data to the caller's array.
 */
#include "Engine/Image/ImgJpeg.h"

#include "Base/rtl/Array.h"
#include "Host/HostJpeg.h"

namespace {

constexpr u32 QUALITY = 95;

// `file` is the array whose address ImgJpegWrite passes along with this function.
void Append(void* file, const void* data, u32 size) {
    static_cast<TArray<u8>*>(file)->AddMany(static_cast<const u8*>(data), size);
}

}  // namespace

bool ImgJpegWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file) {
    if (format != IMG_XRGB_8888 || levelCount != 1)
        return false;
    return HostJpegEncode(levels[0], size.width, size.height, 4 * size.width, QUALITY, Append, &file);
}
