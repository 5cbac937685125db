#include "Engine/Image/ImgPcx.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgPal.h"

#include <vector>

// A PCX file has a header of 128 bytes and run-length encoded rows. If there are three planes, each row has all its red
// bytes, then all green, then all blue ones. If there is one plane, 769 more bytes follow: the marker 12 and the 256
// colours of the palette.
//
// A DCX file has a magic number (u32), up to 1,024 offsets (u32) followed by 0, and a PCX file at each offset.

namespace {

constexpr size_t HEADER_BYTES = 128;
constexpr size_t PALETTE_BYTES = 1 + 3 * IMG_PALETTE_SIZE;
constexpr u8 PALETTE_MARKER = 12;
constexpr u8 RUN = 0xC0;      // set in bytes that are the length of a run
constexpr u32 MAX_RUN = 63;   // the other bits
constexpr u32 PALETTE_COLOR = 1;
constexpr u32 PALETTE_GREY = 2;

constexpr u32 DCX_MAGIC = 0x3ADE68B1;
constexpr u32 DCX_MAX_PAGES = 1024;

void AddLittle16(TArray<u8>& file, u32 value) {
    file.Add(u8(value));
    file.Add(u8(value >> 8));
}

void SetLittle32(TArray<u8>& file, size_t position, size_t value) {
    for (u32 i = 0; i < 4; ++i)
        file[position + i] = u8(value >> (8 * i));
}

// Encodes one plane of a row. A value that would look like the length of a run becomes a run of one pixel.
void EncodeRow(TArray<u8>& file, const u8* row, u32 width, u32 pixelBytes) {
    for (u32 x = 0; x < width;) {
        const u8 value = row[size_t(x) * pixelBytes];
        u32 runLength = 1;
        while (runLength < MAX_RUN && x + runLength < width && row[size_t(x + runLength) * pixelBytes] == value)
            ++runLength;
        if (runLength > 1 || value >= RUN)
            file.Add(u8(RUN | runLength));
        file.Add(value);
        x += runLength;
    }
}

// Decodes one plane of a row. `row` points to the plane's byte in the first pixel.
void DecodeRow(ImgReader& in, u8* row, u32 width, u32 pixelBytes) {
    for (u32 x = 0; x < width;) {
        u8 value = in.ReadByte();
        u32 runLength = 1;
        if (value >= RUN) {
            runLength = std::min(value & MAX_RUN, width - x);
            value = in.ReadByte();
        }
        for (; runLength > 0; --runLength, ++x)
            row[size_t(x) * pixelBytes] = value;
    }
}

void ReadPalette(ImgBytes colors, u32* palette) {
    ImgReader in(colors);
    for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i) {
        const u32 red = in.ReadByte();
        const u32 green = in.ReadByte();
        const u32 blue = in.ReadByte();
        palette[i] = 0xFF000000 | red << 16 | green << 8 | blue;
    }
}

struct Header {
    u32 manufacturer, version, encoding, bits, left, top, right, bottom, reserved, planes, rowBytes, paletteType;

    explicit Header(ImgBytes data) {
        ImgReader in(data);
        manufacturer = in.ReadByte();
        version = in.ReadByte();
        encoding = in.ReadByte();
        bits = in.ReadByte();
        left = in.ReadLittle16();
        top = in.ReadLittle16();
        right = in.ReadLittle16();
        bottom = in.ReadLittle16();
        in.Skip(4 + 48);  // the resolution and a small palette
        reserved = in.ReadByte();
        planes = in.ReadByte();
        rowBytes = in.ReadLittle16();
        paletteType = in.ReadLittle16();
    }

    bool IsValid() const {
        if (manufacturer != 10 || version <= 4 || encoding != 1 || bits != 8 || reserved != 0)
            return false;
        if (planes != 1 && planes != 3)
            return false;
        if (paletteType != PALETTE_COLOR && paletteType != PALETTE_GREY)
            return false;
        return right >= left && bottom >= top;
    }
};

// A DCX file contains several PCX files, which the functions below call pages.

std::vector<size_t> ReadPageOffsets(ImgBytes data) {
    std::vector<size_t> pages;
    ImgReader in(data, 4);
    while (pages.size() < DCX_MAX_PAGES) {
        const u32 offset = in.ReadLittle32();
        if (offset == 0)
            break;
        pages.push_back(offset);
    }
    return pages;
}

ImgBytes GetPage(ImgBytes data, const std::vector<size_t>& pages, size_t page) {
    const size_t end = page + 1 < pages.size() ? pages[page + 1] : data.size();
    return data.subspan(pages[page], end - pages[page]);
}

// Returns true if the pages are in the file, after the list of their offsets and in ascending order.
bool ArePageOffsetsValid(const std::vector<size_t>& pages, size_t dataBytes) {
    size_t minOffset = 4 + 4 * pages.size();
    for (size_t offset : pages) {
        if (offset < minOffset || offset >= dataBytes)
            return false;
        minOffset = offset + 1;
    }
    return true;
}

}  // namespace

bool ImgPcxProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < HEADER_BYTES)
        return false;
    const Header header(data);
    if (!header.IsValid())
        return false;
    info.size = {header.right - header.left + 1, header.bottom - header.top + 1};
    info.levels = 1;
    if (!ImgFileSizeIsValid(info.size) || header.rowBytes != info.size.width)
        return false;

    size_t minBytes = HEADER_BYTES + size_t(header.planes) * info.size.height;  // each row has at least one byte
    if (header.planes == 3) {
        info.format = IMG_RGB_888;
    } else if (header.paletteType == PALETTE_GREY) {
        info.format = IMG_L_8;
    } else {
        info.format = IMG_P_8;
        minBytes += PALETTE_BYTES;
        if (data.size() < minBytes || data[data.size() - PALETTE_BYTES] != PALETTE_MARKER)
            return false;
    }
    return data.size() >= minBytes;
}

void ImgPcxDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT((palette != nullptr) == (info.format == IMG_P_8));
    ImgBytes pixels = data;
    if (palette) {
        pixels = data.first(data.size() - PALETTE_BYTES);
        ReadPalette(data.last(PALETTE_BYTES - 1), palette);
    }

    // The planes are red, green, blue, but in memory blue comes first.
    ImgReader in(pixels, HEADER_BYTES);
    const u32 planes = ImgFmtGetBitsPerPixel(info.format) / 8;
    const auto [width, height] = info.size;
    u8* row = levels[0];
    for (u32 y = 0; y < height; ++y, row += size_t(width) * planes) {
        for (u32 plane = planes; plane-- > 0;)
            DecodeRow(in, row + plane, width, planes);
    }
}

bool ImgPcxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    if (levelCount != 1 || (format != IMG_RGB_888 && format != IMG_L_8 && format != IMG_P_8))
        return false;
    if (size.width > 0xFFFF || size.height > 0xFFFF)
        return false;
    const u32 planes = format == IMG_RGB_888 ? 3 : 1;
    u32 colors[IMG_PALETTE_SIZE];
    for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i)
        colors[i] = format == IMG_P_8 ? palette[i] : i * 0x010101;
    const auto addColors = [&](u32 firstColor) {
        for (u32 i = firstColor; i < IMG_PALETTE_SIZE; ++i) {
            for (u32 shift : {16, 8, 0})
                file.Add(u8(colors[i] >> shift));
        }
    };

    const size_t start = file.Count();
    file.Reserve(start + HEADER_BYTES + 2 * size_t(size.width) * size.height * planes + PALETTE_BYTES);
    for (u8 byte : {10, 5, 1, 8})  // manufacturer, version, encoding, bits
        file.Add(byte);
    for (u32 value : {0u, 0u, size.width - 1, size.height - 1, 72u, 72u})  // left, top, right, bottom, resolution
        AddLittle16(file, value);
    if (planes == 1)
        addColors(IMG_PALETTE_SIZE - 16);
    else
        file.SetCountZeroed(file.Count() + 48);
    file.Add(0);
    file.Add(u8(planes));
    AddLittle16(file, size.width);
    AddLittle16(file, format == IMG_L_8 ? PALETTE_GREY : PALETTE_COLOR);
    file.SetCountZeroed(start + HEADER_BYTES);

    const u8* row = levels[0];
    for (u32 y = 0; y < size.height; ++y, row += size_t(size.width) * planes) {
        for (u32 plane = planes; plane-- > 0;)
            EncodeRow(file, row + plane, size.width, planes);
    }
    if (planes == 1) {
        file.Add(PALETTE_MARKER);
        addColors(0);
    }
    return true;
}

// Accepts a file whose pages are the levels of an image. Page n must have the size of level n.
bool ImgDcxProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < 12 || ImgReadLittle32(data, 0) != DCX_MAGIC)
        return false;
    const std::vector<size_t> pages = ReadPageOffsets(data);
    if (pages.empty() || !ArePageOffsetsValid(pages, data.size()))
        return false;
    ImgFileInfo first;
    for (u32 i = 0; i < pages.size(); ++i) {
        ImgFileInfo page;
        if (!ImgPcxProbe(GetPage(data, pages, i), page))
            return false;
        if (i == 0)
            first = page;
        if (page.format != first.format || page.size != ImgCalcLevelSize(first.size, i))
            return false;
    }
    info = first;
    // Ignore additional pages of one pixel after the last level.
    info.levels = std::min(static_cast<u32>(pages.size()), ImgCalcMipLevels(first.size));
    return true;
}

void ImgDcxDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    const std::vector<size_t> pages = ReadPageOffsets(data);
    for (u32 level = 0; level < info.levels; ++level) {
        const ImgFileInfo page = {info.format, ImgCalcLevelSize(info.size, level), 1};
        ImgPcxDecode(GetPage(data, pages, level), page, levels + level, palette);
    }
}

bool ImgDcxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    if (levelCount < 1 || levelCount > DCX_MAX_PAGES)
        return false;
    const size_t entries = std::min(levelCount + 1, DCX_MAX_PAGES);
    file.SetCountZeroed(4 + 4 * entries);
    SetLittle32(file, 0, DCX_MAGIC);
    for (u32 level = 0; level < levelCount; ++level) {
        SetLittle32(file, 4 + 4 * size_t(level), file.Count());
        if (!ImgPcxWrite(levels + level, palette, format, ImgCalcLevelSize(size, level), 1, file))
            return false;
    }
    return true;
}
