#include "Engine/Image/ImgBmp.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgPal.h"

#include <cstring>

// The file header has 14 bytes: "BM", the size of the file u32, 0 u32, the offset of the pixels u32.
//
// The info header starts with its own length u32. Then come the width u32, height u32, number of planes u16, bits per
// pixel u16, compression u32, size of the pixels u32, resolution 2 x u32, number of colours u32 and number of important
// colours u32. Longer headers also have the masks of red, green, blue and alpha.
//
// Masks or a palette can follow. The rows are stored from bottom to top and padded to multiples of four bytes.

namespace {

constexpr size_t FILE_HEADER = 14;
constexpr size_t INFO_HEADER = 40;
constexpr size_t MIN_INFO_HEADER = 16;  // ends after the bits per pixel
constexpr size_t MASKS_OFFSET = FILE_HEADER + INFO_HEADER;
constexpr u8 LEFT_OUT_PIXEL = 255;  // the palette index of pixels after the early end of a row

enum : u32 { COMPRESSION_NONE = 0, COMPRESSION_RUNS = 1, COMPRESSION_MASKS = 3 };

struct Header {
    u32     fileBytes, reserved, pixelOffset, headerBytes, planes, bits, compression, imageBytes, colors;
    ImgSize size;

    explicit Header(ImgBytes data) {
        ImgReader in(data, 2);
        fileBytes = in.ReadLittle32();
        reserved = in.ReadLittle32();
        pixelOffset = in.ReadLittle32();
        headerBytes = in.ReadLittle32();
        size.width = in.ReadLittle32();
        size.height = in.ReadLittle32();
        planes = in.ReadLittle16();
        bits = in.ReadLittle16();
        compression = imageBytes = colors = 0;
        if (headerBytes >= INFO_HEADER) {
            compression = in.ReadLittle32();
            imageBytes = in.ReadLittle32();
            in.Skip(8);
            colors = in.ReadLittle32();
        }
    }

    bool HasMasks() const { return compression == COMPRESSION_MASKS; }
    // The offset of the palette. Longer headers include the masks.
    size_t PaletteOffset() const {
        return FILE_HEADER + headerBytes + (HasMasks() && headerBytes == INFO_HEADER ? 12 : 0);
    }
    size_t RowBytes() const { return (size_t(size.width) * bits / 8 + 3) & ~size_t(3); }
};

ImgFormat FindFormatByMasks(ImgBytes data, const Header& header) {
    const ImgMasks masks = {ImgReadLittle32(data, MASKS_OFFSET + 8), ImgReadLittle32(data, MASKS_OFFSET + 4),
                            ImgReadLittle32(data, MASKS_OFFSET),
                            header.headerBytes >= 56 ? ImgReadLittle32(data, MASKS_OFFSET + 12) : 0};
    if (header.bits == 8 && header.colors != 0 && masks == ImgMasks{})
        return IMG_P_8;
    const ImgFormat format = ImgFmtFindByMasks(masks, false);
    if (format == IMG_XRGB_8888 && header.bits == 24)
        return IMG_RGB_888;
    return format != IMG_NONE && ImgFmtGetBitsPerPixel(format) <= header.bits ? format : IMG_NONE;
}

// Decodes pairs of a count and a palette index. If the count is 0, the second byte is a command: 0 ends the row, 1 ends
// the image, 2 moves to the right and up, and other values are the number of single pixels that follow.
void DecodeRuns(ImgReader in, u8* out, const ImgSize& size) {
    u8* row = out;
    u8* const end = out + size_t(size.width) * size.height;
    u32 x = 0;
    const auto addPixel = [&](u8 index) {
        if (x < size.width)
            row[x++] = index;
    };
    while (row != end) {
        u32 count = in.ReadByte();
        const u8 value = in.ReadByte();
        if (count > 0) {
            for (; count > 0; --count)
                addPixel(value);
        } else if (value == 0) {
            std::fill(row + x, row + size.width, LEFT_OUT_PIXEL);
            row += size.width;
            x = 0;
        } else if (value == 1) {
            std::fill(row + x, end, LEFT_OUT_PIXEL);
            return;
        } else if (value == 2) {
            const u32 skippedColumns = in.ReadByte();
            const u32 skippedRows = in.ReadByte();
            u8* const skippedPixels = row + x;
            x = std::min(x + skippedColumns, size.width);
            row += std::min(size_t(skippedRows) * size.width, static_cast<size_t>(end - row));
            std::fill(skippedPixels, row == end ? end : row + x, u8(0));
        } else {
            for (u32 i = 0; i < value; ++i)
                addPixel(in.ReadByte());
            if (value % 2 != 0)
                in.Skip(1);
        }
    }
}

void AddLittle(TArray<u8>& file, u32 value, u32 bytes) {
    for (u32 i = 0; i < bytes; ++i)
        file.Add(u8(value >> (8 * i)));
}

// Writes the pixels between two runs.
void AddLiterals(TArray<u8>& file, TArray<u8>& literals) {
    if (literals.Count() >= 3) {
        file.Add(0);
        file.Add(u8(literals.Count()));
        file.AddMany(literals);
        if (literals.Count() % 2 != 0)
            file.Add(0);
    } else {
        for (u8 index : literals) {
            file.Add(1);
            file.Add(index);
        }
    }
    literals.Clear();
}

void EncodeRow(TArray<u8>& file, const u8* row, u32 width) {
    TArray<u8> literals;
    for (u32 x = 0; x < width;) {
        u32 runLength = 1;
        while (runLength < 255 && x + runLength < width && row[x + runLength] == row[x])
            ++runLength;
        if (runLength >= 4) {
            AddLiterals(file, literals);
            file.Add(u8(runLength));
            file.Add(row[x]);
            x += runLength;
        } else {
            literals.Add(row[x++]);
            if (literals.Count() == 254)
                AddLiterals(file, literals);
        }
    }
    AddLiterals(file, literals);
}

bool Write(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
           TArray<u8>& file, bool allowRuns) {
    const bool hasMasks = format == IMG_XRGB_8888 || format == IMG_RGB_565;
    if (levelCount != 1 || (!hasMasks && format != IMG_RGB_888 && format != IMG_RGB_555 && format != IMG_P_8))
        return false;
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    const u32 colorCount = format == IMG_P_8 ? IMG_PALETTE_SIZE : 0;
    const size_t rowBytes = size_t(size.width) * bits / 8;
    const size_t paddedBytes = (rowBytes + 3) & ~size_t(3);
    const size_t headerBytes = FILE_HEADER + INFO_HEADER + (hasMasks ? 12 : 0) + 4 * colorCount;
    const size_t plainOffset = (headerBytes + 3) & ~size_t(3);
    const size_t plainBytes = plainOffset + paddedBytes * size.height;

    TArray<u8> runs;
    if (allowRuns && colorCount) {
        for (u32 y = size.height; y-- > 0 && headerBytes + runs.Count() < plainBytes;) {
            EncodeRow(runs, levels[0] + y * rowBytes, size.width);
            runs.Add(0);
            runs.Add(y == 0);
        }
    }
    const bool hasRuns = !runs.IsEmpty() && headerBytes + runs.Count() < plainBytes;
    const size_t pixelOffset = hasRuns ? headerBytes : plainOffset;
    const size_t fileBytes = hasRuns ? headerBytes + runs.Count() : plainBytes;

    file.Reserve(fileBytes);
    file.Add('B');
    file.Add('M');
    for (size_t value : {fileBytes, size_t(0), pixelOffset, INFO_HEADER, size_t(size.width), size_t(size.height)})
        AddLittle(file, static_cast<u32>(value), 4);
    AddLittle(file, 1, 2);  // planes
    AddLittle(file, bits, 2);
    u32 compression = COMPRESSION_NONE;
    if (hasRuns)
        compression = COMPRESSION_RUNS;
    else if (hasMasks)
        compression = COMPRESSION_MASKS;
    AddLittle(file, compression, 4);
    AddLittle(file, static_cast<u32>(fileBytes - pixelOffset), 4);
    for (u32 value : {0u, 0u, colorCount, colorCount})
        AddLittle(file, value, 4);
    if (hasMasks) {
        const ImgMasks masks = ImgFmtGetChannelMasks(format);
        for (u32 mask : {masks.red, masks.green, masks.blue})
            AddLittle(file, mask, 4);
    }
    for (u32 i = 0; i < colorCount; ++i)
        AddLittle(file, palette[i] & 0xFFFFFF, 4);
    if (hasRuns) {
        file.AddMany(runs);
        return true;
    }
    file.SetCountZeroed(pixelOffset);
    for (u32 y = size.height; y-- > 0;) {
        file.AddMany(levels[0] + y * rowBytes, rowBytes);
        file.SetCountZeroed(file.Count() + paddedBytes - rowBytes);
    }
    return true;
}

}  // namespace

bool ImgBmpProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < 30 || data[0] != 'B' || data[1] != 'M')
        return false;
    const Header header(data);
    if (header.headerBytes < MIN_INFO_HEADER || FILE_HEADER + size_t(header.headerBytes) > data.size())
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
    info.size = header.size;
    info.levels = 1;
    // Also rejects negative heights, which mean that the rows are stored from top to bottom.
    if (!ImgFileSizeIsValid(info.size))
        return false;

    if (header.HasMasks() && data.size() >= MASKS_OFFSET + 12)
        info.format = FindFormatByMasks(data, header);
    else if (header.bits == 8)
        info.format = IMG_P_8;
    else
        info.format = header.bits == 16 ? IMG_RGB_555 : IMG_RGB_888;
    if (info.format == IMG_NONE)
        return false;
    if (info.format == IMG_P_8 &&
        (header.headerBytes < INFO_HEADER || header.PaletteOffset() + 4 * u64(header.colors) > header.pixelOffset))
        return false;

    const size_t expectedBytes = header.RowBytes() * header.size.height;
    if (u64(header.pixelOffset) + header.imageBytes > data.size())
        return false;
    if (header.compression == COMPRESSION_RUNS)
        return true;
    return (header.imageBytes == 0 || header.imageBytes >= expectedBytes) &&
           header.pixelOffset + expectedBytes <= data.size();
}

void ImgBmpDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT(!palette == (info.format != IMG_P_8));
    const Header header(data);
    if (palette) {
        ImgReader colors(data, header.PaletteOffset());
        const size_t paletteBytes =
            header.pixelOffset > header.PaletteOffset() ? header.pixelOffset - header.PaletteOffset() : 0;
        const size_t count = std::min<size_t>(paletteBytes / 4, IMG_PALETTE_SIZE);
        std::fill_n(palette, IMG_PALETTE_SIZE, 0xFF000000);
        for (size_t i = 0; i < count; ++i)
            palette[i] |= colors.ReadLittle32();
    }

    if (header.compression == COMPRESSION_RUNS) {
        DecodeRuns(ImgReader(data, header.pixelOffset), levels[0], info.size);
    } else {
        // The file can have more bytes per pixel than the format. The additional bytes are padding.
        const u32 filePixelBytes = header.bits / 8;
        const u32 pixelBytes = ImgFmtGetBitsPerPixel(info.format) / 8;
        const size_t width = info.size.width;
        for (size_t y = 0; y < info.size.height; ++y) {
            const u8* src = data.data() + header.pixelOffset + y * header.RowBytes();
            u8* dst = levels[0] + y * width * pixelBytes;
            if (filePixelBytes == pixelBytes) {
                std::memcpy(dst, src, width * pixelBytes);
                continue;
            }
            for (size_t x = 0; x < width; ++x)
                std::memcpy(dst + x * pixelBytes, src + x * filePixelBytes, pixelBytes);
        }
    }
    ImgFlipLevels(levels, info.format, info.size, 1, false, true);
}

bool ImgBmpWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    return Write(levels, palette, format, size, levelCount, file, false);
}

bool ImgRleWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    return Write(levels, palette, format, size, levelCount, file, true);
}
