#include "Engine/Image/ImgTga.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgPal.h"
#include "Engine/Image/ImgPixel.h"

#include <array>
#include <cstring>

// The header has 18 bytes:
//
//     u8 length of the id, u8 whether there is a colour map (1 or 0), u8 type of the image
//     u16 first entry of the colour map, u16 number of entries, u8 bits per entry
//     2 x u16 origin, u16 width, u16 height, u8 bits per pixel, u8 descriptor
//
// The id, the colour map and the pixels follow. The pixels have the same layout as in memory. The file may end with a
// footer, which starts with the offsets of two further sections.

namespace {

constexpr size_t HEADER_BYTES = 18;
constexpr size_t FOOTER_BYTES = 26;
constexpr char FOOTER_SIGNATURE[] = "TRUEVISION-XFILE.";  // at the end of the footer, including the 0

enum : u32 { TYPE_INDEXED = 1, TYPE_COLOR = 2, TYPE_GREY = 3, TYPE_MASK = 7, TYPE_RUNS = 8 };
enum : u32 { DESCRIPTOR_ALPHA = 0x0F, DESCRIPTOR_RIGHT_TO_LEFT = 0x10, DESCRIPTOR_TOP_TO_BOTTOM = 0x20 };
constexpr u32 RUN_FLAG = 0x80;
constexpr u32 MAX_PACKET = 128;

struct Header {
    u32 idBytes, hasMap, type, mapFirst, mapCount, mapBits, width, height, pixelBits, descriptor;

    explicit Header(ImgBytes data) {
        ImgReader in(data);
        idBytes = in.ReadByte();
        hasMap = in.ReadByte() & 1;
        type = in.ReadByte();
        mapFirst = in.ReadLittle16();
        mapCount = in.ReadLittle16();
        mapBits = in.ReadByte();
        in.Skip(4);  // origin
        width = in.ReadLittle16();
        height = in.ReadLittle16();
        pixelBits = in.ReadByte();
        descriptor = in.ReadByte();
    }

    size_t MapBytes() const { return hasMap ? mapCount * ((mapBits + 7) / 8) : 0; }
    size_t PixelOffset() const { return HEADER_BYTES + idBytes + MapBytes(); }
};

// Ignores the case of the signature.
bool HasFooter(ImgBytes data) {
    if (data.size() <= FOOTER_BYTES)
        return false;
    const u8* tail = data.data() + data.size() - sizeof FOOTER_SIGNATURE;
    for (size_t i = 0; i < sizeof FOOTER_SIGNATURE; ++i) {
        const u8 upper = tail[i] >= 'a' && tail[i] <= 'z' ? u8(tail[i] - 0x20) : tail[i];
        if (upper != u8(FOOTER_SIGNATURE[i]))
            return false;
    }
    return true;
}

// Returns the offsets of the two sections that a footer can refer to. If a section is missing, its offset is 0.
std::array<u32, 2> GetSectionOffsets(ImgBytes data) {
    const size_t footer = data.size() - FOOTER_BYTES;
    return {ImgReadLittle32(data, footer), ImgReadLittle32(data, footer + 4)};
}

u32 WidenMapEntry(u32 entry, u32 bits) {
    switch (bits) {
    case 15: return ImgRgb555::Widen(entry);
    case 16: return ImgArgb1555::Widen(entry);
    case 24: return 0xFF000000 | entry;
    default: return entry;
    }
}

// Encodes the pixels as packets of up to 128 pixels. A packet is either a run of equal pixels or a list of single ones.
// Each packet starts with a byte: the number of its pixels minus 1, and RUN_FLAG if it is a run.
void EncodeRuns(TArray<u8>& file, const u8* pixels, size_t count, u32 pixelBytes) {
    constexpr size_t none = ~size_t(0);
    size_t openPacket = none;  // the position of a packet to which single pixels can still be added
    for (size_t i = 0; i < count;) {
        const u8* pixel = pixels + i * pixelBytes;
        size_t runLength = 1;
        while (runLength < MAX_PACKET && i + runLength < count &&
               std::memcmp(pixel, pixel + runLength * pixelBytes, pixelBytes) == 0)
            ++runLength;
        if (runLength > 1) {
            file.Add(static_cast<u8>(RUN_FLAG | (runLength - 1)));
            openPacket = none;
        } else if (openPacket != none && file[openPacket] < MAX_PACKET - 1) {
            ++file[openPacket];
        } else {
            openPacket = file.Count();
            file.Add(0);
        }
        file.AddMany(pixel, pixelBytes);
        i += runLength;
    }
}

// Decodes what EncodeRuns writes. Missing pixels become 0.
void DecodeRuns(ImgReader in, u8* pixels, u8* end, u32 pixelBytes) {
    while (pixels != end && !in.IsAtEnd()) {
        const u32 packet = in.ReadByte();
        const size_t packetPixels = (packet & ~RUN_FLAG) + 1;
        const size_t pixelsLeft = static_cast<size_t>(end - pixels) / pixelBytes;
        const size_t count = std::min(packetPixels, pixelsLeft);
        if (packet & RUN_FLAG) {
            u8 pixel[4];
            in.ReadBytes(pixel, pixelBytes);
            for (size_t i = 0; i < count; ++i, pixels += pixelBytes)
                std::memcpy(pixels, pixel, pixelBytes);
        } else {
            in.ReadBytes(pixels, count * pixelBytes);
            pixels += count * pixelBytes;
        }
    }
    std::fill(pixels, end, u8(0));
}

// Returns true if the number of bits per pixel is possible for the type of the image.
bool HasValidType(const Header& header) {
    const u32 bits = header.pixelBits;
    switch (header.type & TYPE_MASK) {
    case TYPE_INDEXED: return header.hasMap && bits == 8;
    case TYPE_COLOR: return bits == 8 || bits == 15 || bits == 16 || bits == 24 || bits == 32;
    case TYPE_GREY: return bits == 8;
    default: return false;
    }
}

bool HasValidMap(const Header& header) {
    if (!header.hasMap)
        return true;
    if (header.mapCount == 0 || header.mapFirst + header.mapCount > IMG_PALETTE_SIZE)
        return false;
    const u32 bits = header.mapBits;
    return bits == 15 || bits == 16 || bits == 24 || bits == 32;
}

// Returns true if the file is large enough for the pixels and the footer, and the sections of the footer follow the
// pixels. The size of run-length encoded pixels isn't known.
bool HasValidSize(const Header& header, ImgBytes data) {
    size_t minPixelEnd = header.PixelOffset();
    if (!(header.type & TYPE_RUNS))
        minPixelEnd += size_t(header.width) * header.height * ((header.pixelBits + 7) / 8);
    if (data.size() < minPixelEnd)
        return false;
    if (!HasFooter(data))
        return true;
    if (data.size() < minPixelEnd + FOOTER_BYTES)
        return false;
    for (u32 offset : GetSectionOffsets(data)) {
        if (offset != 0 && (offset < minPixelEnd || offset > data.size()))
            return false;
    }
    return true;
}

ImgFormat FindFormat(const Header& header) {
    if ((header.type & TYPE_MASK) == TYPE_INDEXED)
        return IMG_P_8;
    switch (header.pixelBits) {
    case 32: return IMG_ARGB_8888;
    case 24: return IMG_RGB_888;
    case 16: return header.descriptor != 0 ? IMG_ARGB_1555 : IMG_RGB_555;  // any bit means that there is alpha
    case 15: return IMG_RGB_555;
    default: return (header.descriptor & DESCRIPTOR_ALPHA) == 8 ? IMG_A_8 : IMG_L_8;  // 8 bits of alpha
    }
}

// Reads the colour map. Entries that it doesn't have become black.
void ReadPalette(ImgBytes data, const Header& header, u32* palette) {
    std::fill_n(palette, IMG_PALETTE_SIZE, 0xFF000000);
    ImgReader map(data, HEADER_BYTES + header.idBytes);
    for (u32 i = 0; i < header.mapCount; ++i) {
        u32 entry = 0;
        map.ReadBytes(reinterpret_cast<u8*>(&entry), (header.mapBits + 7) / 8);
        palette[header.mapFirst + i] = WidenMapEntry(entry, header.mapBits);
    }
}

// Returns where the pixels end at the latest: at the footer or the first of its sections.
size_t FindPixelsEnd(ImgBytes data) {
    if (!HasFooter(data))
        return data.size();
    size_t end = data.size() - FOOTER_BYTES;
    for (u32 offset : GetSectionOffsets(data)) {
        if (offset != 0)
            end = std::min<size_t>(end, offset);
    }
    return end;
}

}  // namespace

bool ImgTgaProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < HEADER_BYTES)
        return false;
    const Header header(data);
    if (!HasValidType(header) || !HasValidMap(header))
        return false;
    info.size = {header.width, header.height};
    if (!ImgFileSizeIsValid(info.size) || !HasValidSize(header, data))
        return false;
    info.levels = 1;
    info.format = FindFormat(header);
    return true;
}

void ImgTgaDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    const Header header(data);
    ASSERT((palette != nullptr) == (info.format == IMG_P_8));
    if (palette)
        ReadPalette(data, header, palette);

    ImgReader in(data.first(FindPixelsEnd(data)), header.PixelOffset());
    u8* const pixels = levels[0];
    const size_t pixelsSize = ImgCalcLevelBytes(info.format, info.size, 0);
    if (header.type & TYPE_RUNS)
        DecodeRuns(in, pixels, pixels + pixelsSize, ImgFmtGetBitsPerPixel(info.format) / 8);
    else
        in.ReadBytes(pixels, pixelsSize);
    ImgFlipLevels(levels, info.format, info.size, 1, header.descriptor & DESCRIPTOR_RIGHT_TO_LEFT,
                  !(header.descriptor & DESCRIPTOR_TOP_TO_BOTTOM));
}

bool ImgTgaWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    const bool isIndexed = format == IMG_P_8;
    const bool isGrey = format == IMG_L_8 || format == IMG_A_8;
    const bool isColor = format == IMG_ARGB_8888 || format == IMG_ARGB_1555 || format == IMG_RGB_888 ||
                         format == IMG_RGB_555;
    if (levelCount != 1 || (!isIndexed && !isGrey && !isColor) || size.width > 0xFFFF || size.height > 0xFFFF)
        return false;

    const u32 pixelBytes = ImgFmtGetBitsPerPixel(format) / 8;
    const u32 rowBytes = size.width * pixelBytes;
    u32 mapEntryBytes = 0;
    u32 type = isGrey ? TYPE_GREY : TYPE_COLOR;
    if (isIndexed) {
        mapEntryBytes = ImgPalHasAlpha(palette) ? 4 : 3;
        type = TYPE_INDEXED;
    }
    const u32 descriptor = isIndexed ? 8 : ImgFmtGetAlphaBits(format);

    // The file stores the rows from bottom to top.
    TArray<u8> pixels;
    pixels.Reserve(size_t(rowBytes) * size.height);
    for (u32 y = size.height; y-- > 0;)
        pixels.AddMany(levels[0] + size_t(y) * rowBytes, rowBytes);
    TArray<u8> runs;
    runs.Reserve(pixels.Count());
    EncodeRuns(runs, pixels.Data(), pixels.Count() / pixelBytes, pixelBytes);
    const bool hasRuns = runs.Count() < pixels.Count();
    if (hasRuns)
        type |= TYPE_RUNS;

    const u8 header[HEADER_BYTES] = {
        0, isIndexed, u8(type),
        0, 0, 0, isIndexed, u8(8 * mapEntryBytes),                               // a colour map has 256 entries
        0, 0, 0, 0,                                                              // origin
        u8(size.width), u8(size.width >> 8), u8(size.height), u8(size.height >> 8),
        u8(8 * pixelBytes), u8(descriptor)};
    file.AddMany(header, sizeof header);
    for (u32 i = 0; isIndexed && i < IMG_PALETTE_SIZE; ++i)
        file.AddMany(reinterpret_cast<const u8*>(&palette[i]), mapEntryBytes);
    file.AddMany(hasRuns ? runs : pixels);
    file.SetCountZeroed(file.Count() + FOOTER_BYTES - sizeof FOOTER_SIGNATURE);
    file.AddMany(reinterpret_cast<const u8*>(FOOTER_SIGNATURE), sizeof FOOTER_SIGNATURE);
    return true;
}
