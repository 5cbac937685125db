#include "Engine/Image/ImgPsd.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgPal.h"

#include <vector>

// The parts of a file. All numbers are big-endian.
//
//     "8BPS", u16 version, 6 unused bytes
//     u16 number of channels, u32 height, u32 width, u16 bits per channel, u16 colour mode
//     the palette, resources and layers, each with its length (u32) before it
//     u16 compression
//     the pixels, channel by channel

namespace {

constexpr u32 SIGNATURE = 0x38425053;
constexpr size_t HEADER_BYTES = 26;
constexpr size_t PALETTE_BYTES = 768;

enum : u32 { MODE_GREY = 1, MODE_INDEXED = 2, MODE_RGB = 3 };
enum : u32 { COMPRESSION_NONE = 0, COMPRESSION_RUNS = 1 };

struct Header {
    u32 signature, version, channels, height, width, depth, mode;

    explicit Header(ImgReader& in) {
        signature = in.ReadBig32();
        version = in.ReadBig16();
        in.Skip(6);
        channels = in.ReadBig16();
        height = in.ReadBig32();
        width = in.ReadBig32();
        depth = in.ReadBig16();
        mode = in.ReadBig16();
    }
};

// Decodes a row, which consists of packets. If the first byte of a packet is less than 128, that many bytes and one
// more follow. If it is more than 128, the next byte is repeated 257 - first byte times. 128 has no effect.
void UnpackRow(ImgReader in, size_t end, u8* target, u32 width, u32 pixelBytes) {
    u32 x = 0;
    while (x < width && in.Position() < end) {
        const u32 packet = in.ReadByte();
        if (packet > 128) {
            const u32 runEnd = std::min(x + 257 - packet, width);
            const u8 value = in.ReadByte();
            for (; x < runEnd; ++x)
                target[size_t(x) * pixelBytes] = value;
        } else if (packet < 128) {
            const u32 literalsEnd = std::min(x + packet + 1, width);
            for (; x < literalsEnd; ++x)
                target[size_t(x) * pixelBytes] = in.ReadByte();
        }
    }
    for (; x < width; ++x)
        target[size_t(x) * pixelBytes] = 0;
}

void AddBig16(TArray<u8>& file, u32 value) {
    file.Add(u8(value >> 8));
    file.Add(u8(value));
}

void AddBig32(TArray<u8>& file, u32 value) {
    AddBig16(file, value >> 16);
    AddBig16(file, value & 0xFFFF);
}

// Returns the position in a pixel for a channel of the file. Colours are red, green, blue, alpha in the file, but blue,
// green, red, alpha in memory.
u32 GetChannelPosition(u32 channel, u32 channelCount) {
    return channelCount == 1 || channel == 3 ? channel : 2 - channel;
}

// Reads the palette. All its red values come first, then the green and the blue ones.
void ReadPalette(const u8* colors, u32* palette) {
    const u8* reds = colors;
    const u8* greens = colors + IMG_PALETTE_SIZE;
    const u8* blues = colors + 2 * IMG_PALETTE_SIZE;
    for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i)
        palette[i] = 0xFF000000 | u32(reds[i]) << 16 | u32(greens[i]) << 8 | blues[i];
}

// Decodes one channel of the image. `rowOffset` is the offset of its first row, and is advanced to the next channel. If
// the rows are run-length encoded, `rowLengths` reads their lengths in bytes, otherwise it is null.
void DecodeChannel(ImgBytes data, size_t& rowOffset, ImgReader* rowLengths, u8* target, const ImgSize& size,
                   u32 pixelBytes) {
    for (u32 y = 0; y < size.height; ++y, target += size_t(size.width) * pixelBytes) {
        ImgReader in(data, rowOffset);
        if (rowLengths) {
            rowOffset += rowLengths->ReadBig16();
            UnpackRow(in, std::min(rowOffset, data.size()), target, size.width, pixelBytes);
        } else {
            rowOffset += size.width;
            for (u32 x = 0; x < size.width; ++x)
                target[size_t(x) * pixelBytes] = in.ReadByte();
        }
    }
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

    // The palette, resources and layers follow.
    for (u32 section = 0; section < 3; ++section) {
        const u32 bytes = in.ReadBig32();
        const bool isPalette = section == 0;
        if (isPalette && info.format == IMG_P_8 && bytes != PALETTE_BYTES)
            return false;
        if (in.Position() > data.size() || bytes > data.size() - in.Position())
            return false;
        in.Skip(bytes);
    }
    const u32 compression = in.ReadBig16();
    return in.Position() <= data.size() && compression <= COMPRESSION_RUNS;
}

void ImgPsdDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT((palette != nullptr) == (info.format == IMG_P_8));
    ImgReader in(data);
    const Header header(in);
    if (palette)
        ReadPalette(data.data() + in.Position() + 4, palette);
    for (u32 section = 0; section < 3; ++section) {
        const u32 bytes = in.ReadBig32();
        in.Skip(bytes);
    }

    const u32 compression = in.ReadBig16();
    const u32 pixelBytes = ImgFmtGetBitsPerPixel(info.format) / 8;
    // If the rows are run-length encoded, the lengths of all rows come first.
    size_t rowOffset = in.Position();
    ImgReader* rowLengths = nullptr;  // null if the rows aren't encoded
    if (compression == COMPRESSION_RUNS) {
        rowOffset += size_t(2) * header.channels * info.size.height;
        rowLengths = &in;
    }
    // Each call advances `rowOffset` and `rowLengths` to the next channel.
    for (u32 channel = 0; channel < pixelBytes; ++channel) {
        u8* target = levels[0] + GetChannelPosition(channel, pixelBytes);
        DecodeChannel(data, rowOffset, rowLengths, target, info.size, pixelBytes);
    }
}

bool ImgPsdWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    const bool isColor = format == IMG_ARGB_8888 || format == IMG_RGB_888;
    if (levelCount != 1 || (!isColor && format != IMG_L_8 && format != IMG_P_8))
        return false;
    const u32 pixelBytes = ImgFmtGetBitsPerPixel(format) / 8;
    AddBig32(file, SIGNATURE);
    AddBig16(file, 1);  // version
    file.SetCountZeroed(file.Count() + 6);
    AddBig16(file, pixelBytes);
    AddBig32(file, size.height);
    AddBig32(file, size.width);
    AddBig16(file, 8);  // bits per channel
    if (isColor)
        AddBig16(file, MODE_RGB);
    else
        AddBig16(file, format == IMG_L_8 ? MODE_GREY : MODE_INDEXED);
    AddBig32(file, format == IMG_P_8 ? PALETTE_BYTES : 0);
    for (u32 shift : {16, 8, 0}) {
        for (u32 i = 0; format == IMG_P_8 && i < IMG_PALETTE_SIZE; ++i)
            file.Add(u8(palette[i] >> shift));
    }
    AddBig32(file, 0);  // no resources
    AddBig32(file, 0);  // no layers
    AddBig16(file, COMPRESSION_NONE);

    const size_t pixelCount = size_t(size.width) * size.height;
    for (u32 channel = 0; channel < pixelBytes; ++channel) {
        const u8* source = levels[0] + GetChannelPosition(channel, pixelBytes);
        const size_t firstByte = file.Count();
        file.SetCount(firstByte + pixelCount);
        for (size_t i = 0; i < pixelCount; ++i)
            file.Data()[firstByte + i] = source[i * pixelBytes];
    }
    return true;
}
