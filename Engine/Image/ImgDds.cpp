/*
 * Reads and writes texture files that hold a header followed by raw pixel levels. A reader first
 * calls ImgDdsProbe, which checks the header, finds the format and limits the level count to what
 * the data contains. The resulting ImgFileInfo then drives ImgDdsDecode or ImgDdsDecodeCube, which
 * copy the levels without checking sizes again, so a successful probe of the same data must come
 * first. Writing goes the other way: ImgDdsWrite fills a zeroed header and appends the levels,
 * while ImgRawWrite appends only pixels.
 */
#include "Engine/Image/ImgDds.h"

#include "Base/rtl/Array.h"

#include <cstring>

// The file starts with a header of 32 u32 fields. The levels follow without gaps. In a cube, all levels of one face
// come before those of the next face.

namespace {

constexpr u32 SIGNATURE = 0x20534444;
constexpr size_t HEADER_BYTES = 128;
constexpr u32 DESCRIPTION_BYTES = 124;        // the header without the signature
constexpr u32 SHORT_DESCRIPTION_BYTES = 120;  // also without the last field
constexpr u32 PIXEL_FORMAT_BYTES = 32;
constexpr u32 FIRST_FOUR_CC = 0x31545844;  // "DXT1"; the last character counts up to 5, then it is A, L or N

// Entries without a value continue from the previous one, so FIELD_PIXEL_FLAGS is 20 and
// FIELD_CAPS is 27. The order must agree with the reads and skips in Header.
enum : u32 {  // indices of the header's fields; the others are unused
    FIELD_SIGNATURE,
    FIELD_LENGTH,     // the number of bytes from this field to the end of the header
    FIELD_FLAGS,
    FIELD_HEIGHT,
    FIELD_WIDTH,
    FIELD_PITCH,      // in block formats, the size of the first level
    FIELD_LEVELS = 7,
    FIELD_PIXEL_FORMAT_LENGTH = 19,
    FIELD_PIXEL_FLAGS,
    FIELD_FOUR_CC,    // the format as four characters
    FIELD_BITS,
    FIELD_RED_MASK,
    FIELD_GREEN_MASK,
    FIELD_BLUE_MASK,
    FIELD_ALPHA_MASK,
    FIELD_CAPS,
};
enum : u32 {  // flags of the image
    HAS_CAPS = 0x1,
    HAS_HEIGHT = 0x2,
    HAS_WIDTH = 0x4,
    HAS_PITCH = 0x8,
    HAS_PIXEL_FORMAT = 0x1000,
    HAS_LEVELS = 0x20000,
    HAS_LINEAR_SIZE = 0x80000,
};
enum : u32 {  // flags of the pixel format
    PIXELS_HAVE_ALPHA = 0x1,
    PIXELS_ARE_ALPHA = 0x2,
    PIXELS_HAVE_FOUR_CC = 0x4,
    PIXELS_ARE_RGB = 0x40,
    PIXELS_ARE_LUMINANCE = 0x20000,
    PIXELS_ARE_OFFSETS = 0x80000,
};
enum : u32 {  // capabilities
    CAPS_TEXTURE = 0x1000,
    CAPS_LEVELS = 0x400008,
    CAPS2_CUBE = 0x200,
    CAPS2_ALL_FACES = 0xFC00,
    CAPS2_VOLUME = 0x200000,
};

// The constructor reads the fields strictly in file order. Its skips pass over fields 5 and 6 (8
// bytes), 8 to 18 (44 bytes) and 27 (4 bytes). It doesn't check the length of the data, so
// ImgDdsProbe does that first.
struct Header {
    u32      signature, descriptionBytes, flags, levels, pixelFormatBytes, pixelFlags, fourCc, bits, caps2;
    ImgSize  size;
    ImgMasks masks;

    explicit Header(ImgBytes data) {
        ImgReader in(data);
        signature = in.ReadLittle32();
        descriptionBytes = in.ReadLittle32();
        flags = in.ReadLittle32();
        size.height = in.ReadLittle32();
        size.width = in.ReadLittle32();
        in.Skip(8);
        levels = in.ReadLittle32();
        in.Skip(44);
        pixelFormatBytes = in.ReadLittle32();
        pixelFlags = in.ReadLittle32();
        fourCc = in.ReadLittle32();
        bits = in.ReadLittle32();
        masks.red = in.ReadLittle32();
        masks.green = in.ReadLittle32();
        masks.blue = in.ReadLittle32();
        masks.alpha = in.ReadLittle32();
        in.Skip(4);
        caps2 = in.ReadLittle32();
    }

    // The stored length leaves out the 4 bytes of the signature: 124 puts the pixels at offset
    // 128, and 120 puts them at 124. A longer description moves them further back.
    size_t PixelOffset() const { return size_t(4) + descriptionBytes; }
};

// The format must be from IMG_DXT1 to IMG_DXTN, and the letters must be in the order of the enum.
// An offset of 2 selects '3', or 0x33, which replaces the top byte and gives 0x33545844, "DXT3".
u32 GetFourCc(ImgFormat format) {
    constexpr char letters[] = "12345ALN";
    return (FIRST_FOUR_CC & 0xFFFFFF) | u32(letters[format - IMG_DXT1]) << 24;
}

// Returns the masks of the channels that the image has. Masks that aren't used can have any value in the file, so they
// become 0.
ImgMasks GetUsedMasks(const Header& header) {
    ImgMasks masks = header.masks;
    if (header.pixelFlags & PIXELS_ARE_LUMINANCE)  // the luminance is in the red channel
        masks.green = masks.blue = 0;
    else if (header.pixelFlags & PIXELS_ARE_ALPHA)
        masks.red = masks.green = masks.blue = 0;
    // Alpha is tested separately from the colours, so an image with luminance and alpha keeps both
    // its red and its alpha mask.
    if (!(header.pixelFlags & (PIXELS_HAVE_ALPHA | PIXELS_ARE_ALPHA)))
        masks.alpha = 0;
    return masks;
}

ImgFormat FindFormatByFourCc(u32 fourCc) {
    for (u32 format = IMG_DXT1; format <= IMG_DXTN; ++format) {
        if (fourCc == GetFourCc(ImgFormat(format)))
            return ImgFormat(format);
    }
    return IMG_NONE;
}

// Returns IMG_NONE if the format isn't supported.
ImgFormat FindFormat(const Header& header) {
    if (header.pixelFlags & PIXELS_HAVE_FOUR_CC)
        return FindFormatByFourCc(header.fourCc);
    // Offsets are matched here by depth and masks, because the search below isn't told that the
    // channels are offsets.
    if (header.pixelFlags & PIXELS_ARE_OFFSETS) {
        const bool isVu88 = header.bits == 16 && header.masks.red == 0xFF && header.masks.green == 0xFF00;
        return isVu88 ? IMG_VU_88 : IMG_NONE;
    }
    // The luminance flag is passed along because a lone red mask could mean either luminance or
    // red.
    const ImgFormat format = ImgFmtFindByMasks(GetUsedMasks(header), header.pixelFlags & PIXELS_ARE_LUMINANCE);
    if (format == IMG_NONE)
        return IMG_NONE;
    // RGB 888 has the same masks as XRGB 8888.
    if (format == IMG_XRGB_8888 && header.bits == 24)
        return IMG_RGB_888;
    // The level sizes are calculated from the format, so a file whose texels have another width
    // than the format must be rejected, even if the masks match.
    return ImgFmtGetBitsPerPixel(format) == header.bits ? format : IMG_NONE;
}

// Counts a single face; a cube needs this many bytes for each of its faces.
size_t ChainBytes(const ImgFileInfo& info) {
    size_t bytes = 0;
    for (u32 level = 0; level < info.levels; ++level)
        bytes += ImgCalcLevelBytes(info.format, info.size, level);
    return bytes;
}

constexpr u32 FlagIf(bool condition, u32 flag) {
    return condition ? flag : 0;
}

// Copies all levels from the start of the data. Returns the remaining data.
ImgBytes CopyLevels(ImgBytes data, const ImgFileInfo& info, u8* const* levels) {
    // Each destination needs room for its whole level. There is no check that the data is long
    // enough; the level count from ImgDdsProbe has to ensure it.
    for (u32 level = 0; level < info.levels; ++level) {
        const size_t bytes = ImgCalcLevelBytes(info.format, info.size, level);
        std::memcpy(levels[level], data.data(), bytes);
        data = data.subspan(bytes);
    }
    return data;
}

bool HasValidHeader(const Header& header) {
    if (header.signature != SIGNATURE)
        return false;
    // Accepts 120 and everything from 124 up, but not 121 to 123. ImgDdsProbe compares large
    // values with the file size later.
    if (header.descriptionBytes != SHORT_DESCRIPTION_BYTES && header.descriptionBytes < DESCRIPTION_BYTES)
        return false;
    constexpr u32 requiredFlags = HAS_HEIGHT | HAS_WIDTH | HAS_PIXEL_FORMAT;
    if ((header.flags & requiredFlags) != requiredFlags)
        return false;
    if ((header.flags & HAS_LEVELS) && header.levels == 0)
        return false;
    // The flag and the code must agree: a flag without a code is as invalid as a code without the
    // flag.
    const bool hasFourCc = header.pixelFlags & PIXELS_HAVE_FOUR_CC;
    if (header.pixelFormatBytes != PIXEL_FORMAT_BYTES || hasFourCc != (header.fourCc != 0))
        return false;
    // ImgDdsDecodeCube reads all faces, so a cube that lacks one is rejected.
    const bool isCube = header.caps2 & CAPS2_CUBE;
    return !isCube || (header.caps2 & CAPS2_ALL_FACES) == CAPS2_ALL_FACES;
}

ImgDdsKind GetKind(const Header& header) {
    if (header.caps2 & CAPS2_CUBE)
        return IMG_DDS_CUBE;
    return header.caps2 & CAPS2_VOLUME ? IMG_DDS_VOLUME : IMG_DDS_PLAIN;
}

}  // namespace

// The outputs may already have been changed when this returns false, so they mean something only
// after success.
bool ImgDdsProbe(ImgBytes data, ImgFileInfo& info, ImgDdsKind& kind) {
    if (data.size() < HEADER_BYTES)
        return false;
    const Header header(data);
    if (!HasValidHeader(header))
        return false;
    kind = GetKind(header);
    info.format = FindFormat(header);
    info.size = header.size;
    // The offset must be checked before the subtraction below, which would wrap around if the
    // header claimed to be longer than the file.
    if (info.format == IMG_NONE || !ImgFileSizeIsValid(info.size) || header.PixelOffset() > data.size())
        return false;

    // A truncated file still has its larger levels.
    const u32 faceCount = kind == IMG_DDS_CUBE ? IMG_CUBE_FACES : 1;
    const size_t availableBytes = (data.size() - header.PixelOffset()) / faceCount;
    const u32 levelCount = header.flags & HAS_LEVELS ? header.levels : 1;
    // Without the flag, the stored count is ignored and one level is assumed. The limit also keeps
    // an absurd count from making the loop below run for long.
    info.levels = std::min(levelCount, ImgCalcMipLevels(info.size));
    // Drops the smallest levels until the rest fits. With levels of 64, 16 and 4 bytes and 80
    // bytes available, the chain of 84 is too long, so two levels remain. If not even the first
    // level fits, the probe fails.
    while (info.levels > 0 && ChainBytes(info) > availableBytes)
        --info.levels;
    return info.levels > 0;
}

// No format that the probe reports here comes with a palette, so the caller must pass null.
void ImgDdsDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT(!palette);
    CopyLevels(data.subspan(Header(data).PixelOffset()), info, levels);
}

void ImgDdsDecodeCube(ImgBytes data, const ImgFileInfo& info, ImgCubeChain cube) {
    data = data.subspan(Header(data).PixelOffset());
    // CopyLevels returns what follows the copied levels, so each face starts where the previous
    // one ended.
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face)
        data = CopyLevels(data, info, cube[face]);
}

// Sets the fields that describe the format of the pixels.
void SetPixelFormat(u32* header, ImgFormat format) {
    // The header must be zeroed beforehand, because the branch for blocks returns without setting
    // the bit count and the masks.
    const u32 flags = ImgFmtGetFlags(format);
    header[FIELD_PIXEL_FORMAT_LENGTH] = PIXEL_FORMAT_BYTES;
    if (flags & IMG_FMT_BLOCK) {
        header[FIELD_PIXEL_FLAGS] = PIXELS_HAVE_FOUR_CC;
        header[FIELD_FOUR_CC] = GetFourCc(format);
        return;
    }
    if (flags & IMG_FMT_SIGNED)
        header[FIELD_PIXEL_FLAGS] = PIXELS_ARE_OFFSETS;
    else if (flags & IMG_FMT_INTENSITY)
        header[FIELD_PIXEL_FLAGS] = PIXELS_ARE_LUMINANCE | FlagIf(flags & IMG_FMT_ALPHA, PIXELS_HAVE_ALPHA);
    else if (flags & IMG_FMT_COLOR)
        header[FIELD_PIXEL_FLAGS] = PIXELS_ARE_RGB | FlagIf(flags & IMG_FMT_ALPHA, PIXELS_HAVE_ALPHA);
    else
        header[FIELD_PIXEL_FLAGS] = PIXELS_ARE_ALPHA;
    const ImgMasks masks = ImgFmtGetChannelMasks(format);
    header[FIELD_BITS] = ImgFmtGetBitsPerPixel(format);
    header[FIELD_RED_MASK] = masks.red;
    header[FIELD_GREEN_MASK] = masks.green;
    header[FIELD_BLUE_MASK] = masks.blue;
    header[FIELD_ALPHA_MASK] = masks.alpha;
}

// Returns false before touching the file if the format has a palette or there are no levels. Each
// level must be stored without gaps, in the size that ImgCalcLevelBytes gives.
bool ImgDdsWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    const u32 flags = ImgFmtGetFlags(format);
    if ((flags & IMG_FMT_PALETTE) || levelCount == 0)
        return false;
    const bool hasBlocks = flags & IMG_FMT_BLOCK;
    const bool hasLevels = levelCount > 1;

    // Fields that aren't set below stay 0. That includes the second capabilities, so the probe
    // reports a written file as a plain image.
    u32 header[HEADER_BYTES / 4] = {};
    header[FIELD_SIGNATURE] = SIGNATURE;
    header[FIELD_LENGTH] = HEADER_BYTES - 4;
    header[FIELD_FLAGS] = HAS_CAPS | HAS_HEIGHT | HAS_WIDTH | HAS_PIXEL_FORMAT |
                          (hasBlocks ? HAS_LINEAR_SIZE : HAS_PITCH) | FlagIf(hasLevels, HAS_LEVELS);
    header[FIELD_HEIGHT] = size.height;
    header[FIELD_WIDTH] = size.width;
    // Block formats store the size of the whole first level here, other formats the bytes of one
    // row.
    header[FIELD_PITCH] =
        hasBlocks ? static_cast<u32>(ImgCalcLevelBytes(format, size, 0)) : ImgCalcPitch(format, size.width);
    // A single level is written as 0 without HAS_LEVELS, which the probe reads as one level.
    header[FIELD_LEVELS] = hasLevels ? levelCount : 0;
    SetPixelFormat(header, format);
    header[FIELD_CAPS] = CAPS_TEXTURE | FlagIf(hasLevels, CAPS_LEVELS);

    file.Reserve(HEADER_BYTES + ChainBytes({format, size, levelCount}));
    // The fields are copied in the byte order of the machine. Header reads them as little-endian,
    // so this relies on a little-endian platform.
    file.AddMany(reinterpret_cast<const u8*>(header), HEADER_BYTES);
    for (u32 level = 0; level < levelCount; ++level)
        file.AddMany(levels[level], ImgCalcLevelBytes(format, size, level));
    return true;
}

bool ImgRawWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file) {
    // Without a header, nothing in the file tells where a second level would start, so exactly one
    // is accepted. On failure, the file stays unchanged.
    if ((ImgFmtGetFlags(format) & IMG_FMT_PALETTE) || levelCount != 1)
        return false;
    file.AddMany(levels[0], ImgCalcLevelBytes(format, size, 0));
    return true;
}
