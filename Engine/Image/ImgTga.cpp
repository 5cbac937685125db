#include "Engine/Image/ImgTga.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgFlip.h"
#include "Engine/Image/ImgPal.h"
#include "Engine/Image/ImgPixel.h"

#include <cstring>

// Header, 18 bytes: id length, has colour map, image type, first map entry u16, map entries u16, bits of a map
// entry, origin 2 x u16, width u16, height u16, bits of a pixel, descriptor. Then the id, the colour map and the
// pixels, whose layouts are our own. A file may end with a footer that points to further parts.

namespace {

constexpr size_t HEADER_BYTES = 18;
constexpr size_t FOOTER_BYTES = 26;
constexpr char SIGNATURE[] = "TRUEVISION-XFILE.";  // with its zero byte, the end of the footer

enum : u32 { TYPE_INDEXED = 1, TYPE_COLOR = 2, TYPE_GREY = 3, TYPE_MASK = 7, TYPE_RUNS = 8 };
enum : u32 { DESCRIPTOR_ALPHA = 0x0F, DESCRIPTOR_RIGHT_TO_LEFT = 0x10, DESCRIPTOR_TOP_TO_BOTTOM = 0x20 };

struct Header {
    u32 idBytes, hasMap, type, mapFirst, mapCount, mapBits, width, height, pixelBits, descriptor;

    explicit Header(ImgBytes data) {
        ImgReader in(data);
        idBytes = in.Byte();
        hasMap = in.Byte() & 1;
        type = in.Byte();
        mapFirst = in.Little16();
        mapCount = in.Little16();
        mapBits = in.Byte();
        in.Skip(4);
        width = in.Little16();
        height = in.Little16();
        pixelBits = in.Byte();
        descriptor = in.Byte();
    }

    size_t MapBytes() const { return hasMap ? mapCount * ((mapBits + 7) / 8) : 0; }
    size_t PixelOffset() const { return HEADER_BYTES + idBytes + MapBytes(); }
};

bool HasFooter(ImgBytes data) {
    if (data.size() <= FOOTER_BYTES)
        return false;
    const u8* tail = data.data() + data.size() - sizeof SIGNATURE;
    for (size_t i = 0; i < sizeof SIGNATURE; ++i) {
        const u8 upper = tail[i] >= 'a' && tail[i] <= 'z' ? u8(tail[i] - 0x20) : tail[i];
        if (upper != u8(SIGNATURE[i]))
            return false;
    }
    return true;
}

u32 WidenMapEntry(u32 entry, u32 bits) {
    switch (bits) {
    case 15: return ImgRgb555::Widen(entry);
    case 16: return ImgArgb1555::Widen(entry);
    case 24: return 0xFF000000 | entry;
    default: return entry;
    }
}

// Runs of equal pixels, and other pixels in packets, up to 128 in each.
void EncodeRuns(TArray<u8>& out, const u8* pixels, size_t count, u32 bytes) {
    constexpr size_t none = ~size_t(0);
    size_t literals = none;  // where the header of the open packet stands
    for (size_t i = 0; i < count;) {
        const u8* pixel = pixels + i * bytes;
        size_t run = 1;
        while (run < 128 && i + run < count && std::memcmp(pixel, pixel + run * bytes, bytes) == 0)
            ++run;
        if (run > 1) {
            out.Add(static_cast<u8>(0x80 | (run - 1)));
            literals = none;
        } else if (literals != none && out[literals] < 127) {
            ++out[literals];
        } else {
            literals = out.Count();
            out.Add(0);
        }
        out.AddMany(pixel, bytes);
        i += run;
    }
}

}  // namespace

bool ImgTgaProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < HEADER_BYTES)
        return false;
    const Header header(data);
    const u32 bits = header.pixelBits;
    const bool isWhole = bits == 8 || bits == 15 || bits == 16 || bits == 24 || bits == 32;
    switch (header.type & TYPE_MASK) {
    case TYPE_INDEXED:
        if (!header.hasMap || bits != 8)
            return false;
        break;
    case TYPE_COLOR:
        if (!isWhole)
            return false;
        break;
    case TYPE_GREY:
        if (bits != 8)
            return false;
        break;
    default: return false;
    }
    if (header.hasMap) {
        const u32 entry = header.mapBits;
        if (header.mapCount == 0 || header.mapFirst + header.mapCount > IMG_PALETTE_SIZE)
            return false;
        if (entry != 15 && entry != 16 && entry != 24 && entry != 32)
            return false;
    }
    info.size = {header.width, header.height};
    if (!ImgFileSizeIsValid(info.size))
        return false;

    size_t expected = header.PixelOffset();
    if (!(header.type & TYPE_RUNS))
        expected += size_t(header.width) * header.height * ((bits + 7) / 8);
    if (data.size() < expected)
        return false;
    if (HasFooter(data)) {
        if (data.size() < expected + FOOTER_BYTES)
            return false;
        for (size_t field : {data.size() - 26, data.size() - 22}) {
            const u32 offset = ImgReadLittle32(data, field);
            if (offset != 0 && (offset < expected || offset > data.size()))
                return false;
        }
    }

    info.levels = 1;
    if ((header.type & TYPE_MASK) == TYPE_INDEXED)
        info.format = IMG_P_8;
    else if (bits == 32)
        info.format = IMG_ARGB_8888;
    else if (bits == 24)
        info.format = IMG_RGB_888;
    else if (bits == 16 && header.descriptor != 0)
        info.format = IMG_ARGB_1555;
    else if (bits == 16 || bits == 15)
        info.format = IMG_RGB_555;
    else
        info.format = (header.descriptor & DESCRIPTOR_ALPHA) == 8 ? IMG_A_8 : IMG_L_8;
    return true;
}

void ImgTgaDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    const Header header(data);
    ASSERT(!palette == (info.format != IMG_P_8));
    if (palette) {
        std::fill_n(palette, IMG_PALETTE_SIZE, 0xFF000000);
        ImgReader map(data, HEADER_BYTES + header.idBytes);
        for (u32 i = 0; i < header.mapCount; ++i) {
            u32 entry = 0;
            map.Bytes(reinterpret_cast<u8*>(&entry), (header.mapBits + 7) / 8);
            palette[header.mapFirst + i] = WidenMapEntry(entry, header.mapBits);
        }
    }

    size_t end = data.size();
    if (HasFooter(data)) {
        end -= FOOTER_BYTES;
        for (size_t field : {data.size() - 26, data.size() - 22}) {
            if (const u32 offset = ImgReadLittle32(data, field))
                end = std::min<size_t>(end, offset);
        }
    }
    ImgReader in(data.first(end), header.PixelOffset());
    const u32 bytes = ImgFmtGetBitsPerPixel(info.format) / 8;
    u8* out = levels[0];
    u8* const outEnd = out + ImgCalcLevelBytes(info.format, info.size, 0);
    if (!(header.type & TYPE_RUNS)) {
        in.Bytes(out, static_cast<size_t>(outEnd - out));
    } else {
        while (out != outEnd && !in.IsAtEnd()) {
            const u32 packet = in.Byte();
            const size_t count = std::min<size_t>((packet & 0x7F) + 1, static_cast<size_t>(outEnd - out) / bytes);
            if (packet & 0x80) {
                u8 pixel[4];
                in.Bytes(pixel, bytes);
                for (size_t i = 0; i < count; ++i, out += bytes)
                    std::memcpy(out, pixel, bytes);
            } else {
                in.Bytes(out, count * bytes);
                out += count * bytes;
            }
        }
        std::fill(out, outEnd, u8(0));
    }
    ImgFlipLevels(levels, info.format, info.size, 1, header.descriptor & DESCRIPTOR_RIGHT_TO_LEFT,
                  !(header.descriptor & DESCRIPTOR_TOP_TO_BOTTOM));
}

bool ImgTgaWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out) {
    const bool isIndexed = format == IMG_P_8;
    const bool isGrey = format == IMG_L_8 || format == IMG_A_8;
    const bool isColor = format == IMG_ARGB_8888 || format == IMG_ARGB_1555 || format == IMG_RGB_888 ||
                         format == IMG_RGB_555;
    if (levelCount != 1 || (!isIndexed && !isGrey && !isColor) || size.width > 0xFFFF || size.height > 0xFFFF)
        return false;

    const u32 bytes = ImgFmtGetBitsPerPixel(format) / 8;
    const u32 rowBytes = size.width * bytes;
    const u32 mapEntry = !isIndexed ? 0 : ImgPalHasAlpha(palette) ? 4 : 3;
    u32 type = isIndexed ? TYPE_INDEXED : isGrey ? TYPE_GREY : TYPE_COLOR;
    const u32 descriptor = isIndexed ? 8 : ImgFmtGetAlphaBits(format);

    // The rows in the order of the file.
    TArray<u8> pixels;
    pixels.Reserve(size_t(rowBytes) * size.height);
    for (u32 y = size.height; y-- > 0;)
        pixels.AddMany(levels[0] + size_t(y) * rowBytes, rowBytes);
    TArray<u8> runs;
    runs.Reserve(pixels.Count());
    EncodeRuns(runs, pixels.Data(), pixels.Count() / bytes, bytes);
    const bool hasRuns = runs.Count() < pixels.Count();
    if (hasRuns)
        type |= TYPE_RUNS;

    const u8 header[HEADER_BYTES] = {
        0, isIndexed, u8(type), 0, 0, 0, isIndexed, u8(8 * mapEntry), 0, 0, 0, 0,
        u8(size.width), u8(size.width >> 8), u8(size.height), u8(size.height >> 8), u8(8 * bytes), u8(descriptor)};
    out.AddMany(header, sizeof header);
    for (u32 i = 0; isIndexed && i < IMG_PALETTE_SIZE; ++i)
        out.AddMany(reinterpret_cast<const u8*>(&palette[i]), mapEntry);
    out.AddMany(hasRuns ? runs : pixels);
    out.SetCountZeroed(out.Count() + FOOTER_BYTES - sizeof SIGNATURE);
    out.AddMany(reinterpret_cast<const u8*>(SIGNATURE), sizeof SIGNATURE);
    return true;
}
