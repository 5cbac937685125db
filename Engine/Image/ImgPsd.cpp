#include "Engine/Image/ImgPsd.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgPal.h"

#include <vector>

// Big-endian. "8BPS", version u16, 6 bytes, channels u16, height u32, width u32, depth u16, colour mode u16;
// then three sections that start with their lengths u32 (the palette, resources, layers), the compression u16,
// and the pixels, channel by channel.

namespace {

constexpr u32 SIGNATURE = 0x38425053;
constexpr size_t HEADER_BYTES = 26;
constexpr size_t PALETTE_BYTES = 768;

enum : u32 { MODE_GREY = 1, MODE_INDEXED = 2, MODE_RGB = 3 };
enum : u32 { COMPRESSION_NONE = 0, COMPRESSION_RUNS = 1 };

struct Header {
    u32 signature, version, channels, height, width, depth, mode;

    explicit Header(ImgReader& in) {
        signature = in.Big32();
        version = in.Big16();
        in.Skip(6);
        channels = in.Big16();
        height = in.Big32();
        width = in.Big32();
        depth = in.Big16();
        mode = in.Big16();
    }
};

// One row: a count below 128 is followed by that many bytes and one more, one above 128 by a byte to repeat.
void UnpackRow(ImgReader in, size_t end, u8* out, u32 width, u32 stride) {
    u32 x = 0;
    while (x < width && in.Position() < end) {
        const u32 packet = in.Byte();
        if (packet == 128)
            continue;
        const bool isRun = packet > 128;
        const u32 count = std::min(isRun ? 257 - packet : packet + 1, width - x);
        const u8 value = isRun ? in.Byte() : u8(0);
        for (u32 i = 0; i < count; ++i, ++x)
            out[size_t(x) * stride] = isRun ? value : in.Byte();
    }
    for (; x < width; ++x)
        out[size_t(x) * stride] = 0;
}

void AddBig16(TArray<u8>& out, u32 value) {
    out.Add(u8(value >> 8));
    out.Add(u8(value));
}

void AddBig32(TArray<u8>& out, u32 value) {
    AddBig16(out, value >> 16);
    AddBig16(out, value & 0xFFFF);
}

}  // namespace

bool ImgPsdProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < HEADER_BYTES)
        return false;
    ImgReader in(data);
    const Header header(in);
    if (header.signature != SIGNATURE || header.version != 1 || header.depth != 8)
        return false;
    if (header.mode == MODE_GREY && header.channels >= 1)
        info.format = IMG_L_8;
    else if (header.mode == MODE_INDEXED && header.channels == 1)
        info.format = IMG_P_8;
    else if (header.mode == MODE_RGB && header.channels >= 3)
        info.format = header.channels == 3 ? IMG_RGB_888 : IMG_ARGB_8888;
    else
        return false;
    info.size = {header.width, header.height};
    info.levels = 1;
    if (!ImgFileSizeIsValid(info.size))
        return false;

    for (u32 section = 0; section < 3; ++section) {
        const u32 bytes = in.Big32();
        if (section == 0 && info.format == IMG_P_8 && bytes != PALETTE_BYTES)
            return false;
        if (in.Position() > data.size() || bytes > data.size() - in.Position())
            return false;
        in.Skip(bytes);
    }
    const u32 compression = in.Big16();
    return in.Position() <= data.size() && compression <= COMPRESSION_RUNS;
}

void ImgPsdDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT(!palette == (info.format != IMG_P_8));
    ImgReader in(data);
    const Header header(in);
    if (palette) {
        const u8* colors = data.data() + in.Position() + 4;
        for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i)
            palette[i] = 0xFF000000 | u32(colors[i]) << 16 | u32(colors[i + 256]) << 8 | colors[i + 512];
    }
    for (u32 section = 0; section < 3; ++section) {
        const u32 bytes = in.Big32();
        in.Skip(bytes);
    }

    const u32 compression = in.Big16();
    const u32 stride = ImgFmtGetBitsPerPixel(info.format) / 8;
    const auto [width, height] = info.size;
    ImgReader rowBytes = in;
    size_t row = in.Position() + (compression == COMPRESSION_RUNS ? size_t(2) * header.channels * height : 0);
    for (u32 channel = 0; channel < stride; ++channel) {
        // Red, green, blue, alpha; our pixels have blue first.
        u8* out = levels[0] + (stride == 1 || channel == 3 ? channel : 2 - channel);
        for (u32 y = 0; y < height; ++y, out += size_t(width) * stride) {
            ImgReader pixels(data, row);
            if (compression == COMPRESSION_RUNS) {
                const size_t end = row + rowBytes.Big16();
                UnpackRow(pixels, std::min(end, data.size()), out, width, stride);
                row = end;
            } else {
                for (u32 x = 0; x < width; ++x)
                    out[size_t(x) * stride] = pixels.Byte();
                row += width;
            }
        }
    }
}

bool ImgPsdWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out) {
    const bool isColor = format == IMG_ARGB_8888 || format == IMG_RGB_888;
    if (levelCount != 1 || (!isColor && format != IMG_L_8 && format != IMG_P_8))
        return false;
    const u32 stride = ImgFmtGetBitsPerPixel(format) / 8;
    AddBig32(out, SIGNATURE);
    AddBig16(out, 1);
    out.SetCountZeroed(out.Count() + 6);
    AddBig16(out, stride);
    AddBig32(out, size.height);
    AddBig32(out, size.width);
    AddBig16(out, 8);
    AddBig16(out, isColor ? MODE_RGB : format == IMG_L_8 ? MODE_GREY : MODE_INDEXED);
    AddBig32(out, format == IMG_P_8 ? PALETTE_BYTES : 0);
    for (u32 shift : {16, 8, 0}) {
        for (u32 i = 0; format == IMG_P_8 && i < IMG_PALETTE_SIZE; ++i)
            out.Add(u8(palette[i] >> shift));
    }
    AddBig32(out, 0);
    AddBig32(out, 0);
    AddBig16(out, COMPRESSION_NONE);

    const size_t pixels = size_t(size.width) * size.height;
    for (u32 channel = 0; channel < stride; ++channel) {
        const u8* from = levels[0] + (stride == 1 || channel == 3 ? channel : 2 - channel);
        const size_t first = out.Count();
        out.SetCount(first + pixels);
        for (size_t i = 0; i < pixels; ++i)
            out.Data()[first + i] = from[i * stride];
    }
    return true;
}
