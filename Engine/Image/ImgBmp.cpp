#include "Engine/Image/ImgBmp.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgPal.h"

#include <cstring>

// The file header has 14 bytes:
//
//     "BM", u32 size of the file, u32 reserved (0), u32 offset of the pixels
//
// The info header follows:
//
//     u32 length of this header, u32 width, u32 height, u16 number of planes, u16 bits per pixel
//     u32 compression, u32 size of the pixels, 2 x u32 resolution
//     u32 number of colours, u32 number of important colours
//
// Longer info headers also have the masks of red, green, blue and alpha. Masks or a palette can follow. The rows are
// stored from bottom to top and padded to multiples of four bytes.

namespace {

constexpr size_t FILE_HEADER = 14;
constexpr size_t INFO_HEADER = 40;
constexpr size_t MIN_INFO_HEADER = 16;  // ends after the bits per pixel
constexpr size_t INFO_HEADER_WITH_ALPHA_MASK = 56;
constexpr size_t MASKS_OFFSET = FILE_HEADER + INFO_HEADER;
constexpr size_t MASKS_BYTES = 12;  // red, green and blue
constexpr u8 LEFT_OUT_PIXEL = 255;  // the palette index of pixels after the early end of a row

enum : u32 { COMPRESSION_NONE = 0, COMPRESSION_RUNS = 1, COMPRESSION_MASKS = 3 };

// Run-length encoded pixels are pairs of a count and a palette index. If the count is 0, the second byte is a command.
// Values above these commands are the number of single pixels that follow.
enum RunCommand : u8 { END_ROW, END_IMAGE, MOVE };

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
            in.Skip(8);  // resolution
            colors = in.ReadLittle32();
        }
    }

    bool HasMasks() const { return compression == COMPRESSION_MASKS; }
    // The offset of the palette. Longer headers include the masks.
    size_t PaletteOffset() const {
        return FILE_HEADER + headerBytes + (HasMasks() && headerBytes == INFO_HEADER ? MASKS_BYTES : 0);
    }
    size_t RowBytes() const { return (size_t(size.width) * bits / 8 + 3) & ~size_t(3); }
};

ImgFormat FindFormatByMasks(ImgBytes data, const Header& header) {
    const bool hasAlphaMask = header.headerBytes >= INFO_HEADER_WITH_ALPHA_MASK;
    const ImgMasks masks = {.blue = ImgReadLittle32(data, MASKS_OFFSET + 8),
                            .green = ImgReadLittle32(data, MASKS_OFFSET + 4),
                            .red = ImgReadLittle32(data, MASKS_OFFSET),
                            .alpha = hasAlphaMask ? ImgReadLittle32(data, MASKS_OFFSET + 12) : 0};
    const bool hasPalette = header.bits == 8 && header.colors != 0 && masks == ImgMasks{};
    if (hasPalette)
        return IMG_P_8;
    const ImgFormat format = ImgFmtFindByMasks(masks, false);
    if (format == IMG_XRGB_8888 && header.bits == 24)
        return IMG_RGB_888;
    // The file may have more bits per pixel than the format needs, but not fewer.
    return format != IMG_NONE && ImgFmtGetBitsPerPixel(format) <= header.bits ? format : IMG_NONE;
}

// Writes decoded pixels one after another, beginning with the first row of the file.
class PixelWriter {
public:
    PixelWriter(u8* pixels, const ImgSize& size)
        : m_row(pixels), m_end(pixels + size_t(size.width) * size.height), m_width(size.width) {}

    bool IsAtEnd() const { return m_row == m_end; }
    // Ignores pixels after the end of the row.
    void Add(u8 index) {
        if (m_x < m_width)
            m_row[m_x++] = index;
    }
    void EndRow() {
        std::fill(m_row + m_x, m_row + m_width, LEFT_OUT_PIXEL);
        m_row += m_width;
        m_x = 0;
    }
    void EndImage() {
        std::fill(m_row + m_x, m_end, LEFT_OUT_PIXEL);
        m_row = m_end;
    }
    // Moves to the right and up. The pixels in between become 0.
    void Move(u32 columns, u32 rows) {
        u8* const skippedPixels = m_row + m_x;
        m_x = std::min(m_x + columns, m_width);
        m_row += std::min(size_t(rows) * m_width, static_cast<size_t>(m_end - m_row));
        std::fill(skippedPixels, IsAtEnd() ? m_end : m_row + m_x, u8(0));
    }

private:
    u8*       m_row;
    u8* const m_end;
    const u32 m_width;
    u32       m_x = 0;
};

void DecodeRuns(ImgReader in, u8* out, const ImgSize& size) {
    PixelWriter pixels(out, size);
    while (!pixels.IsAtEnd()) {
        const u32 runLength = in.ReadByte();
        const u8 value = in.ReadByte();
        if (runLength > 0) {
            for (u32 i = 0; i < runLength; ++i)
                pixels.Add(value);
        } else if (value == END_ROW) {
            pixels.EndRow();
        } else if (value == END_IMAGE) {
            pixels.EndImage();
        } else if (value == MOVE) {
            const u32 columns = in.ReadByte();
            const u32 rows = in.ReadByte();
            pixels.Move(columns, rows);
        } else {
            for (u32 i = 0; i < value; ++i)
                pixels.Add(in.ReadByte());
            if (value % 2 != 0)
                in.Skip(1);
        }
    }
}

void AddLittle(TArray<u8>& file, u32 value, u32 bytes) {
    for (u32 i = 0; i < bytes; ++i)
        file.Add(u8(value >> (8 * i)));
}

// Writes the pixels between two runs. One or two pixels can't be written as single pixels, because these counts mean
// commands, so they become runs of one pixel.
void AddLiterals(TArray<u8>& file, TArray<u8>& literals) {
    if (literals.Count() > MOVE) {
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
    constexpr u32 minRun = 4;         // shorter runs are written as single pixels
    constexpr u32 maxRun = 255;
    constexpr u32 maxLiterals = 254;  // even, so that no padding is needed
    TArray<u8> literals;
    for (u32 x = 0; x < width;) {
        u32 runLength = 1;
        while (runLength < maxRun && x + runLength < width && row[x + runLength] == row[x])
            ++runLength;
        if (runLength >= minRun) {
            AddLiterals(file, literals);
            file.Add(u8(runLength));
            file.Add(row[x]);
            x += runLength;
        } else {
            literals.Add(row[x++]);
            if (literals.Count() == maxLiterals)
                AddLiterals(file, literals);
        }
    }
    AddLiterals(file, literals);
}

// The sizes of the parts of a file.
struct FileLayout {
    size_t rowBytes;
    size_t paddedRowBytes;
    size_t headerBytes;  // both headers, the masks and the palette
    size_t plainOffset;  // of pixels that aren't run-length encoded
    size_t plainBytes;   // the size of the file with such pixels

    FileLayout(const ImgSize& size, u32 bits, bool hasMasks, u32 colorCount) {
        rowBytes = size_t(size.width) * bits / 8;
        paddedRowBytes = (rowBytes + 3) & ~size_t(3);
        headerBytes = FILE_HEADER + INFO_HEADER + (hasMasks ? MASKS_BYTES : 0) + 4 * colorCount;
        plainOffset = (headerBytes + 3) & ~size_t(3);
        plainBytes = plainOffset + paddedRowBytes * size.height;
    }
};

// Returns the run-length encoded pixels, or nothing if they would need more space than plain ones.
TArray<u8> EncodeRuns(const u8* pixels, const ImgSize& size, const FileLayout& layout) {
    TArray<u8> runs;
    for (u32 y = size.height; y-- > 0;) {
        EncodeRow(runs, pixels + y * layout.rowBytes, size.width);
        runs.Add(0);
        runs.Add(y == 0 ? END_IMAGE : END_ROW);
        if (layout.headerBytes + runs.Count() >= layout.plainBytes)
            return {};
    }
    return runs;
}

void AddPlainRows(TArray<u8>& file, const u8* pixels, const ImgSize& size, const FileLayout& layout) {
    file.SetCountZeroed(layout.plainOffset);
    for (u32 y = size.height; y-- > 0;) {
        file.AddMany(pixels + y * layout.rowBytes, layout.rowBytes);
        file.SetCountZeroed(file.Count() + layout.paddedRowBytes - layout.rowBytes);
    }
}

bool Write(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
           TArray<u8>& file, bool allowRuns) {
    const bool hasMasks = format == IMG_XRGB_8888 || format == IMG_RGB_565;
    if (levelCount != 1 || (!hasMasks && format != IMG_RGB_888 && format != IMG_RGB_555 && format != IMG_P_8))
        return false;
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    const u32 colorCount = format == IMG_P_8 ? IMG_PALETTE_SIZE : 0;
    const FileLayout layout(size, bits, hasMasks, colorCount);
    TArray<u8> runs;
    if (allowRuns && format == IMG_P_8)
        runs = EncodeRuns(levels[0], size, layout);

    u32 compression = hasMasks ? COMPRESSION_MASKS : COMPRESSION_NONE;
    size_t pixelOffset = layout.plainOffset;
    size_t fileBytes = layout.plainBytes;
    if (!runs.IsEmpty()) {
        compression = COMPRESSION_RUNS;
        pixelOffset = layout.headerBytes;
        fileBytes = layout.headerBytes + runs.Count();
    }

    file.Reserve(fileBytes);
    file.Add('B');
    file.Add('M');
    for (size_t value : {fileBytes, size_t(0), pixelOffset, INFO_HEADER, size_t(size.width), size_t(size.height)})
        AddLittle(file, static_cast<u32>(value), 4);
    AddLittle(file, 1, 2);  // planes
    AddLittle(file, bits, 2);
    AddLittle(file, compression, 4);
    AddLittle(file, static_cast<u32>(fileBytes - pixelOffset), 4);
    for (u32 value : {0u, 0u, colorCount, colorCount})  // the resolution is 0
        AddLittle(file, value, 4);
    if (hasMasks) {
        const ImgMasks masks = ImgFmtGetChannelMasks(format);
        for (u32 mask : {masks.red, masks.green, masks.blue})
            AddLittle(file, mask, 4);
    }
    for (u32 i = 0; i < colorCount; ++i)
        AddLittle(file, palette[i] & 0xFFFFFF, 4);
    if (runs.IsEmpty())
        AddPlainRows(file, levels[0], size, layout);
    else
        file.AddMany(runs);
    return true;
}

// Returns true if the header describes a file of this size in a variant that can be decoded.
bool HasValidHeader(const Header& header, size_t dataBytes) {
    const size_t headersEnd = FILE_HEADER + size_t(header.headerBytes);
    if (header.headerBytes < MIN_INFO_HEADER || headersEnd > dataBytes)
        return false;
    if (header.fileBytes != dataBytes || header.reserved != 0 || header.planes != 1)
        return false;
    if (header.pixelOffset < headersEnd || header.pixelOffset > dataBytes)
        return false;
    if (header.bits != 8 && header.bits != 16 && header.bits != 24 && header.bits != 32)
        return false;
    switch (header.compression) {
    case COMPRESSION_NONE:
    case COMPRESSION_MASKS: return true;
    case COMPRESSION_RUNS: return header.bits == 8;
    default: return false;
    }
}

// Returns IMG_NONE if no format fits.
ImgFormat FindFormat(ImgBytes data, const Header& header) {
    if (header.HasMasks() && data.size() >= MASKS_OFFSET + MASKS_BYTES)
        return FindFormatByMasks(data, header);
    switch (header.bits) {
    case 8: return IMG_P_8;
    case 16: return IMG_RGB_555;
    default: return IMG_RGB_888;
    }
}

bool HasValidPalette(const Header& header) {
    const u64 paletteEnd = header.PaletteOffset() + 4 * u64(header.colors);
    return header.headerBytes >= INFO_HEADER && paletteEnd <= header.pixelOffset;
}

// Returns true if the file is large enough for its pixels. The size of run-length encoded pixels isn't known.
bool HasAllPixels(const Header& header, size_t dataBytes) {
    if (u64(header.pixelOffset) + header.imageBytes > dataBytes)
        return false;
    if (header.compression == COMPRESSION_RUNS)
        return true;
    const size_t expectedBytes = header.RowBytes() * header.size.height;
    if (header.imageBytes != 0 && header.imageBytes < expectedBytes)
        return false;
    return header.pixelOffset + expectedBytes <= dataBytes;
}

// Colours that the file doesn't have become black.
void ReadPalette(ImgBytes data, const Header& header, u32* palette) {
    const size_t offset = header.PaletteOffset();
    const size_t paletteBytes = header.pixelOffset > offset ? header.pixelOffset - offset : 0;
    const size_t count = std::min<size_t>(paletteBytes / 4, IMG_PALETTE_SIZE);
    ImgReader colors(data, offset);
    std::fill_n(palette, IMG_PALETTE_SIZE, 0xFF000000);
    for (size_t i = 0; i < count; ++i)
        palette[i] |= colors.ReadLittle32();
}

// Copies rows that aren't run-length encoded. The file can have more bytes per pixel than the format. The additional
// bytes are padding.
void CopyPlainRows(ImgBytes data, const Header& header, ImgFormat format, u8* pixels) {
    const u32 filePixelBytes = header.bits / 8;
    const u32 pixelBytes = ImgFmtGetBitsPerPixel(format) / 8;
    const size_t width = header.size.width;
    for (size_t y = 0; y < header.size.height; ++y) {
        const u8* src = data.data() + header.pixelOffset + y * header.RowBytes();
        u8* dst = pixels + y * width * pixelBytes;
        if (filePixelBytes == pixelBytes) {
            std::memcpy(dst, src, width * pixelBytes);
            continue;
        }
        for (size_t x = 0; x < width; ++x)
            std::memcpy(dst + x * pixelBytes, src + x * filePixelBytes, pixelBytes);
    }
}

}  // namespace

bool ImgBmpProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < FILE_HEADER + MIN_INFO_HEADER || data[0] != 'B' || data[1] != 'M')
        return false;
    const Header header(data);
    if (!HasValidHeader(header, data.size()))
        return false;
    info.size = header.size;
    info.levels = 1;
    // Also rejects negative heights, which mean that the rows are stored from top to bottom.
    if (!ImgFileSizeIsValid(info.size))
        return false;
    info.format = FindFormat(data, header);
    if (info.format == IMG_NONE)
        return false;
    if (info.format == IMG_P_8 && !HasValidPalette(header))
        return false;
    return HasAllPixels(header, data.size());
}

void ImgBmpDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT((palette != nullptr) == (info.format == IMG_P_8));
    const Header header(data);
    if (palette)
        ReadPalette(data, header, palette);
    if (header.compression == COMPRESSION_RUNS)
        DecodeRuns(ImgReader(data, header.pixelOffset), levels[0], info.size);
    else
        CopyPlainRows(data, header, info.format, levels[0]);
    // The file begins with the lowest row.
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
