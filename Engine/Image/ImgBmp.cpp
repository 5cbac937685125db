#include "Engine/Image/ImgBmp.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgPal.h"

#include <cstring>

// File header, 14 bytes: "BM", file size u32, 0 u32, offset of the pixels u32. Info header, of the length that it
// starts with: width u32, height u32, planes u16, bits of a pixel u16, compression u32, bytes of the pixels u32,
// resolution 2 x u32, colours used u32, important colours u32, and in longer ones the masks of red, green, blue
// and alpha. Masks or a palette may follow. Rows run from the bottom up and are padded to whole words.

namespace {

constexpr size_t FILE_HEADER = 14;
constexpr size_t INFO_HEADER = 40;
constexpr size_t MASKS = FILE_HEADER + INFO_HEADER;
constexpr u8 OUTSIDE = 255;  // the index where a coded row ends early

enum : u32 { COMPRESSION_NONE = 0, COMPRESSION_RUNS = 1, COMPRESSION_MASKS = 3 };

struct Header {
    u32     fileBytes, reserved, pixelOffset, headerBytes, planes, bits, compression, pixelBytes, colors;
    ImgSize size;

    explicit Header(ImgBytes data) {
        ImgReader in(data, 2);
        fileBytes = in.Little32();
        reserved = in.Little32();
        pixelOffset = in.Little32();
        headerBytes = in.Little32();
        size.width = in.Little32();
        size.height = in.Little32();
        planes = in.Little16();
        bits = in.Little16();
        compression = pixelBytes = colors = 0;
        if (headerBytes >= INFO_HEADER) {
            compression = in.Little32();
            pixelBytes = in.Little32();
            in.Skip(8);
            colors = in.Little32();
        }
    }

    bool HasMasks() const { return compression == COMPRESSION_MASKS; }
    // Where the palette starts. Masks are a part of longer headers.
    size_t End() const { return FILE_HEADER + headerBytes + (HasMasks() && headerBytes == INFO_HEADER ? 12 : 0); }
    size_t RowBytes() const { return (size_t(size.width) * bits / 8 + 3) & ~size_t(3); }
};

ImgFormat FormatByMasks(ImgBytes data, const Header& header) {
    const ImgMasks masks = {ImgReadLittle32(data, MASKS + 8), ImgReadLittle32(data, MASKS + 4),
                            ImgReadLittle32(data, MASKS),
                            header.headerBytes >= 56 ? ImgReadLittle32(data, MASKS + 12) : 0};
    if (header.bits == 8 && header.colors != 0 && masks == ImgMasks{})
        return IMG_P_8;
    const ImgFormat format = ImgFmtFindByMasks(masks, false);
    if (format == IMG_XRGB_8888 && header.bits == 24)
        return IMG_RGB_888;
    return format != IMG_NONE && ImgFmtGetBitsPerPixel(format) <= header.bits ? format : IMG_NONE;
}

// Pairs of a count and an index; a count of 0 is followed by a command.
void DecodeRuns(ImgReader in, u8* out, const ImgSize& size) {
    u8* row = out;
    u8* const end = out + size_t(size.width) * size.height;
    u32 x = 0;
    const auto put = [&](u8 index) {
        if (x < size.width)
            row[x++] = index;
    };
    while (row != end) {
        u32 count = in.Byte();
        const u8 value = in.Byte();
        if (count > 0) {
            for (; count > 0; --count)
                put(value);
        } else if (value == 0) {
            std::fill(row + x, row + size.width, OUTSIDE);
            row += size.width;
            x = 0;
        } else if (value == 1) {
            std::fill(row + x, end, OUTSIDE);
            return;
        } else if (value == 2) {
            const u32 right = in.Byte();
            const u32 up = in.Byte();
            u8* const from = row + x;
            x = std::min(x + right, size.width);
            row += std::min(size_t(up) * size.width, static_cast<size_t>(end - row));
            std::fill(from, row == end ? end : row + x, u8(0));
        } else {
            for (u32 i = 0; i < value; ++i)
                put(in.Byte());
            if (value % 2 != 0)
                in.Skip(1);
        }
    }
}

void AddLittle(TArray<u8>& out, u32 value, u32 bytes) {
    for (u32 i = 0; i < bytes; ++i)
        out.Add(u8(value >> (8 * i)));
}

// What stands between runs.
void AddLiterals(TArray<u8>& out, TArray<u8>& literals) {
    if (literals.Count() >= 3) {
        out.Add(0);
        out.Add(u8(literals.Count()));
        out.AddMany(literals);
        if (literals.Count() % 2 != 0)
            out.Add(0);
    } else {
        for (u8 index : literals) {
            out.Add(1);
            out.Add(index);
        }
    }
    literals.Clear();
}

void EncodeRow(TArray<u8>& out, const u8* row, u32 width) {
    TArray<u8> literals;
    for (u32 x = 0; x < width;) {
        u32 run = 1;
        while (run < 255 && x + run < width && row[x + run] == row[x])
            ++run;
        if (run >= 4) {
            AddLiterals(out, literals);
            out.Add(u8(run));
            out.Add(row[x]);
            x += run;
        } else {
            literals.Add(row[x++]);
            if (literals.Count() == 254)
                AddLiterals(out, literals);
        }
    }
    AddLiterals(out, literals);
}

bool Write(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
           TArray<u8>& out, bool tryRuns) {
    const bool hasMasks = format == IMG_XRGB_8888 || format == IMG_RGB_565;
    if (levelCount != 1 || (!hasMasks && format != IMG_RGB_888 && format != IMG_RGB_555 && format != IMG_P_8))
        return false;
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    const u32 colors = format == IMG_P_8 ? IMG_PALETTE_SIZE : 0;
    const size_t rowBytes = size_t(size.width) * bits / 8;
    const size_t paddedBytes = (rowBytes + 3) & ~size_t(3);
    const size_t headerBytes = FILE_HEADER + INFO_HEADER + (hasMasks ? 12 : 0) + 4 * colors;
    const size_t plainOffset = (headerBytes + 3) & ~size_t(3);
    const size_t plainBytes = plainOffset + paddedBytes * size.height;

    TArray<u8> runs;
    if (tryRuns && colors) {
        for (u32 y = size.height; y-- > 0 && headerBytes + runs.Count() < plainBytes;) {
            EncodeRow(runs, levels[0] + y * rowBytes, size.width);
            runs.Add(0);
            runs.Add(y == 0);
        }
    }
    const bool hasRuns = !runs.IsEmpty() && headerBytes + runs.Count() < plainBytes;
    const size_t pixelOffset = hasRuns ? headerBytes : plainOffset;
    const size_t fileBytes = hasRuns ? headerBytes + runs.Count() : plainBytes;

    out.Reserve(fileBytes);
    out.Add('B');
    out.Add('M');
    for (size_t value : {fileBytes, size_t(0), pixelOffset, INFO_HEADER, size_t(size.width), size_t(size.height)})
        AddLittle(out, static_cast<u32>(value), 4);
    AddLittle(out, 1, 2);
    AddLittle(out, bits, 2);
    AddLittle(out, hasRuns ? COMPRESSION_RUNS : hasMasks ? COMPRESSION_MASKS : COMPRESSION_NONE, 4);
    AddLittle(out, static_cast<u32>(fileBytes - pixelOffset), 4);
    for (u32 value : {0u, 0u, colors, colors})
        AddLittle(out, value, 4);
    if (hasMasks) {
        const ImgMasks masks = ImgFmtGetChannelMasks(format);
        for (u32 mask : {masks.red, masks.green, masks.blue})
            AddLittle(out, mask, 4);
    }
    for (u32 i = 0; i < colors; ++i)
        AddLittle(out, palette[i] & 0xFFFFFF, 4);
    if (hasRuns) {
        out.AddMany(runs);
        return true;
    }
    out.SetCountZeroed(pixelOffset);
    for (u32 y = size.height; y-- > 0;) {
        out.AddMany(levels[0] + y * rowBytes, rowBytes);
        out.SetCountZeroed(out.Count() + paddedBytes - rowBytes);
    }
    return true;
}

}  // namespace

bool ImgBmpProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < 30 || data[0] != 'B' || data[1] != 'M')
        return false;
    const Header header(data);
    if (header.headerBytes <= 15 || FILE_HEADER + size_t(header.headerBytes) > data.size())
        return false;
    if (header.fileBytes != data.size() || header.reserved != 0 || header.planes != 1)
        return false;
    if (header.pixelOffset < FILE_HEADER + size_t(header.headerBytes) || header.pixelOffset > data.size())
        return false;
    if (header.bits != 8 && header.bits != 16 && header.bits != 24 && header.bits != 32)
        return false;
    if (header.compression != COMPRESSION_NONE && !header.HasMasks() &&
        (header.compression != COMPRESSION_RUNS || header.bits != 8))
        return false;
    // A negative height, for rows from the top down, is too large as well.
    info.size = header.size;
    info.levels = 1;
    if (!ImgFileSizeIsValid(info.size))
        return false;

    if (header.HasMasks() && data.size() > 65)
        info.format = FormatByMasks(data, header);
    else
        info.format = header.bits == 8 ? IMG_P_8 : header.bits == 16 ? IMG_RGB_555 : IMG_RGB_888;
    if (info.format == IMG_NONE)
        return false;
    if (info.format == IMG_P_8 &&
        (header.headerBytes < INFO_HEADER || header.End() + 4 * u64(header.colors) > header.pixelOffset))
        return false;

    const size_t pixelBytes = header.RowBytes() * header.size.height;
    if (u64(header.pixelOffset) + header.pixelBytes > data.size())
        return false;
    if (header.compression == COMPRESSION_RUNS)
        return true;
    return (header.pixelBytes == 0 || header.pixelBytes >= pixelBytes) &&
           header.pixelOffset + pixelBytes <= data.size();
}

void ImgBmpDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT(!palette == (info.format != IMG_P_8));
    const Header header(data);
    if (palette) {
        ImgReader colors(data, header.End());
        const size_t room = header.pixelOffset > header.End() ? (header.pixelOffset - header.End()) / 4 : 0;
        const size_t count = std::min<size_t>(room, IMG_PALETTE_SIZE);
        std::fill_n(palette, IMG_PALETTE_SIZE, 0xFF000000);
        for (size_t i = 0; i < count; ++i)
            palette[i] |= colors.Little32();
    }

    if (header.compression == COMPRESSION_RUNS) {
        DecodeRuns(ImgReader(data, header.pixelOffset), levels[0], info.size);
    } else {
        // A file's pixel may have more bytes than the format: the rest is padding.
        const u32 fileStride = header.bits / 8;
        const u32 stride = ImgFmtGetBitsPerPixel(info.format) / 8;
        const size_t width = info.size.width;
        for (size_t y = 0; y < info.size.height; ++y) {
            const u8* from = data.data() + header.pixelOffset + y * header.RowBytes();
            u8* to = levels[0] + y * width * stride;
            if (fileStride == stride) {
                std::memcpy(to, from, width * stride);
                continue;
            }
            for (size_t x = 0; x < width; ++x)
                std::memcpy(to + x * stride, from + x * fileStride, stride);
        }
    }
    ImgFlipLevels(levels, info.format, info.size, 1, false, true);
}

bool ImgBmpWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out) {
    return Write(levels, palette, format, size, levelCount, out, false);
}

bool ImgRleWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out) {
    return Write(levels, palette, format, size, levelCount, out, true);
}
