#include "Engine/Image/ImgAtex.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgFlip.h"

#include <cstring>
#include <map>
#include <vector>

// Magic u32, block format as four characters, width u16, height u16; then for each level the length of its record
// u32 (these 8 bytes included), its transforms u32, and its data.
//
// The data of a level starts with a bit stream, if it has transforms: bits are taken from the top of u32 words.
// Each transform settles some blocks: it has a value, then runs of blocks that it does or doesn't apply to. What
// is left follows as whole words: the first pairs of all blocks (their alpha), then the colours of all blocks,
// then their indices.

namespace {

constexpr size_t HEADER_BYTES = 12;
constexpr size_t RECORD_BYTES = 8;
constexpr u32 FIRST_FOUR_CC = 0x545844;  // "DXT"

enum : u32 {
    TRANSPARENT = 0x1,         // DXT1: blocks without any opaque texel
    EXPLICIT_ALPHA = 0x2,      // DXT2, DXT3: blocks of one alpha
    INTERPOLATED_ALPHA = 0x4,  // DXT4, DXT5, DXTA, DXTL: the same
    SOLID_COLOR = 0x8,
    MIRRORED_BORDER = 0x10,    // DXT2, DXT3 of 256 x 256 pixels
    TRANSFORMS_END = 0x20,
};

// What a transform makes of a run of blocks.
enum Symbol : u8 { LEAVE, SET_VALUE, SET_ZERO };

constexpr u32 LONGEST_RUN = 18;
constexpr u32 TILED_SIDE = 256;
constexpr u32 TILE_BLOCKS = 32;

struct Layout {
    u32  words;     // of a block
    bool hasFirst;  // a first pair of words: alpha, or a part of a normal
    bool hasColor;  // the last pair of words
};

Layout LayoutOf(ImgFormat format) {
    return {ImgFmtGetBitsPerPixel(format) / 2, format != IMG_DXT1, format != IMG_DXTA};
}

bool HasTransform(ImgFormat format, u32 transform) {
    switch (transform) {
    case TRANSPARENT: return format == IMG_DXT1;
    case EXPLICIT_ALPHA: return format == IMG_DXT2 || format == IMG_DXT3;
    case INTERPOLATED_ALPHA:
        return format == IMG_DXT4 || format == IMG_DXT5 || format == IMG_DXTA || format == IMG_DXTL;
    default: return format != IMG_DXTA;
    }
}

u32 ValueBits(u32 transform) {
    switch (transform) {
    case EXPLICIT_ALPHA: return 4;
    case INTERPOLATED_ALPHA: return 8;
    case SOLID_COLOR: return 24;
    default: return 0;
    }
}

// Transforms with a zero besides their value need one more bit to tell them apart.
bool HasZeroSymbol(u32 transform) {
    return transform == EXPLICIT_ALPHA || transform == INTERPOLATED_ALPHA;
}

bool IsBorder(u32 position) {
    const u32 inTile = position % TILE_BLOCKS;
    return inTile < 2 || inTile >= TILE_BLOCKS - 2;
}

// The blocks of one level, and which halves of them need no raw words.
struct Level {
    ImgFormat         format;
    ImgSize           blocks;
    Layout            layout;
    std::vector<bool> firstDone;
    std::vector<bool> colorDone;

    Level(ImgFormat format, const ImgSize& size)
        : format(format), blocks{(size.width + 3) / 4, (size.height + 3) / 4}, layout(LayoutOf(format)),
          firstDone(Count()), colorDone(Count()) {}

    size_t Count() const { return size_t(blocks.width) * blocks.height; }
    // Every transform looks only at blocks whose colour is not settled yet.
    size_t NextOpen(size_t block) const {
        while (block < Count() && colorDone[block])
            ++block;
        return block;
    }
    void Settle(size_t block, u32 transform) {
        if (transform != SOLID_COLOR)
            firstDone[block] = true;
        if (transform == SOLID_COLOR || transform == TRANSPARENT || transform == MIRRORED_BORDER)
            colorDone[block] = true;
    }
    void SettleBorder() {
        for (size_t i = 0; i < Count(); ++i) {
            if (IsBorder(static_cast<u32>(i % blocks.width)) || IsBorder(static_cast<u32>(i / blocks.width)))
                Settle(i, MIRRORED_BORDER);
        }
    }
};

bool CanMirrorBorder(ImgFormat format, const ImgSize& size) {
    return (format == IMG_DXT2 || format == IMG_DXT3) && size == ImgSize{TILED_SIDE, TILED_SIDE};
}

// Bits and words behind the end are 0.
class BitReader {
public:
    explicit BitReader(ImgBytes data) : m_data(data) {}

    u32 Read(u32 count) {
        u32 value = 0;
        for (; count > 0; --count, ++m_bit)
            value = value << 1 | (Word(m_bit / 32) >> (31 - m_bit % 32) & 1);
        return value;
    }
    u32 ReadRun() {
        if (Read(1))
            return 1;
        return Read(1) ? LONGEST_RUN : 17 - Read(4);
    }
    Symbol ReadSymbol(bool hasZero) {
        if (!Read(1))
            return LEAVE;
        return hasZero && !Read(1) ? SET_ZERO : SET_VALUE;
    }
    size_t WordsRead() const { return (m_bit + 31) / 32; }

private:
    u32 Word(size_t index) const { return index < m_data.size() / 4 ? ImgReadLittle32(m_data, 4 * index) : 0; }

    ImgBytes m_data;
    size_t   m_bit = 0;
};

class BitWriter {
public:
    void Write(u32 value, u32 count) {
        for (u32 i = count; i-- > 0; ++m_bits) {
            if (m_bits % 32 == 0)
                m_words.push_back(0);
            m_words.back() |= (value >> i & 1) << (31 - m_bits % 32);
        }
    }
    void WriteRun(u32 length) {
        if (length == 1)
            Write(1, 1);
        else if (length == LONGEST_RUN)
            Write(1, 2);
        else
            Write(17 - length, 6);
    }
    void WriteSymbol(Symbol symbol, bool hasZero) {
        if (symbol == LEAVE)
            Write(0, 1);
        else if (hasZero)
            Write(symbol == SET_ZERO ? 2 : 3, 2);
        else
            Write(1, 1);
    }
    void Append(const BitWriter& other) {
        for (size_t i = 0; i < other.m_bits; ++i)
            Write(other.m_words[i / 32] >> (31 - i % 32) & 1, 1);
    }
    size_t Bits() const { return m_bits; }
    std::vector<u32>& Words() { return m_words; }

private:
    std::vector<u32> m_words;
    size_t           m_bits = 0;
};

// The pair of words that a block gets where a transform applies to it.
struct Pair {
    u32 words[2];
};

Pair MakePair(ImgFormat format, u32 transform, u32 value) {
    Pair pair = {};
    switch (transform) {
    case TRANSPARENT: return {{0xFFFFFFFE, 0xFFFFFFFF}};
    case EXPLICIT_ALPHA: return {{value * 0x11111111, value * 0x11111111}};
    case INTERPOLATED_ALPHA: return {{value * 0x101, 0}};
    default: DxtEncodeSolidBlock(pair.words, 0xFF000000 | value, format == IMG_DXT1); return pair;
    }
}

void DecodeTransform(BitReader& in, u32* words, Level& level, u32 transform) {
    const Pair pair = MakePair(level.format, transform, in.Read(ValueBits(transform)));
    const u32 offset = transform == SOLID_COLOR ? level.layout.words - 2 : 0;
    for (size_t block = level.NextOpen(0); block < level.Count();) {
        u32 run = in.ReadRun();
        const Symbol symbol = in.ReadSymbol(HasZeroSymbol(transform));
        for (; run > 0 && block < level.Count(); --run) {
            if (symbol != LEAVE) {
                const Pair set = symbol == SET_ZERO ? Pair{} : pair;
                std::copy_n(set.words, 2, words + block * level.layout.words + offset);
                level.Settle(block, transform);
            }
            block = level.NextOpen(block + 1);
        }
    }
}

// Fills the border of each tile with the mirror image of what lies next to it.
void MirrorBorder(u32* words, const Level& level) {
    const u32 width = level.blocks.width;
    for (u32 y = 0; y < level.blocks.height; ++y) {
        for (u32 x = 0; x < width; ++x) {
            const bool flipX = IsBorder(x);
            const bool flipY = IsBorder(y);
            if (!flipX && !flipY)
                continue;
            const size_t from = size_t(flipY ? y ^ 3 : y) * width + (flipX ? x ^ 3 : x);
            u32* const block = words + (size_t(y) * width + x) * level.layout.words;
            std::copy_n(words + from * level.layout.words, level.layout.words, block);
            ImgFlipBlock(reinterpret_cast<u8*>(block), level.format, {4, 4}, flipX, flipY);
        }
    }
}

// Calls each(word) for the words that no transform has settled, in the order of the file.
template <typename Word, typename Each> void EachRawWord(Word* words, const Level& level, Each each) {
    const u32 step = level.layout.words;
    if (level.layout.hasFirst) {
        for (size_t i = 0; i < level.Count(); ++i) {
            if (!level.firstDone[i]) {
                each(words[i * step]);
                each(words[i * step + 1]);
            }
        }
    }
    if (level.layout.hasColor) {
        for (u32 offset : {step - 2, step - 1}) {
            for (size_t i = 0; i < level.Count(); ++i) {
                if (!level.colorDone[i])
                    each(words[i * step + offset]);
            }
        }
    }
}

void DecodeLevel(ImgBytes data, u32 transforms, u32* words, ImgFormat format, const ImgSize& size) {
    Level level(format, size);
    BitReader in(data);
    const bool isMirrored = (transforms & MIRRORED_BORDER) && CanMirrorBorder(format, size);
    if (isMirrored)
        level.SettleBorder();
    for (u32 transform : {TRANSPARENT, EXPLICIT_ALPHA, INTERPOLATED_ALPHA, SOLID_COLOR}) {
        if ((transforms & transform) && HasTransform(format, transform))
            DecodeTransform(in, words, level, transform);
    }
    size_t position = 4 * in.WordsRead();
    const size_t end = data.size() > position ? data.size() - (data.size() - position) % 4 : position;
    EachRawWord(words, level, [&](u32& word) {
        word = position < end ? ImgReadLittle32(data, position) : 0;
        position += 4;
    });
    if (isMirrored)
        MirrorBorder(words, level);
}

constexpr u32 NOT_UNIFORM = ~0u;

// The one alpha of a block, or NOT_UNIFORM.
u32 UniformAlpha(const u32* block, u32 transform) {
    if (transform == EXPLICIT_ALPHA) {
        const u32 value = block[0] & 15;
        return block[0] == value * 0x11111111 && block[1] == block[0] ? value : NOT_UNIFORM;
    }
    const u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    if (codes != (codes & 7) * 0x249249249249)
        return NOT_UNIFORM;
    u32 texels[16] = {};
    DxtUnpackAlpha8(texels, block);
    return texels[0] >> 24;
}

// Whether a block shows one opaque colour, and which.
bool UniformColor(const u32* colors, u32& color) {
    if (colors[1] != (colors[1] & 3) * 0x55555555)
        return false;
    u32 texels[16];
    DxtDecodeBlock(texels, colors, DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT);
    color = texels[0];
    return color >> 24 != 0;
}

// The colour whose solid block shows that colour again, so that what was decoded codes the same way. False when
// the search only goes in circles.
bool FindStableColor(ImgFormat format, u32& color) {
    for (u32 round = 0; round < 16; ++round) {
        const Pair pair = MakePair(format, SOLID_COLOR, color & 0xFFFFFF);
        u32 shown = 0;
        UniformColor(pair.words, shown);
        if (shown == color)
            return true;
        color = shown;
    }
    return false;
}

// What the transform would do to each block that is not settled, and its value.
std::vector<Symbol> ChooseAlphas(const u32* words, const Level& level, u32 transform, u32& value) {
    std::vector<u32> alphas;
    u32 counts[256] = {};
    u32 best = 0;
    value = 0;
    for (size_t block = level.NextOpen(0); block < level.Count(); block = level.NextOpen(block + 1)) {
        const u32 alpha = UniformAlpha(words + block * level.layout.words, transform);
        alphas.push_back(alpha);
        if (alpha != NOT_UNIFORM && alpha != 0 && ++counts[alpha] > best) {
            best = counts[alpha];
            value = alpha;
        }
    }
    std::vector<Symbol> symbols;
    for (u32 alpha : alphas)
        symbols.push_back(alpha == 0 ? SET_ZERO : alpha == value ? SET_VALUE : LEAVE);
    return symbols;
}

std::vector<Symbol> ChooseColor(const u32* words, const Level& level, u32& value) {
    std::vector<u32> colors;
    std::map<u32, u32> counts;
    for (size_t block = level.NextOpen(0); block < level.Count(); block = level.NextOpen(block + 1)) {
        u32 color = 0;
        if (UniformColor(words + (block + 1) * level.layout.words - 2, color))
            ++counts[color];
        else
            color = 0;
        colors.push_back(color);
    }
    value = 0;
    u32 best = 0;
    for (const auto& [color, count] : counts) {
        if (count > best) {
            best = count;
            value = color;
        }
    }
    std::vector<Symbol> symbols;
    for (u32 color : colors)
        symbols.push_back(value != 0 && color == value ? SET_VALUE : LEAVE);
    return symbols;
}

std::vector<Symbol> ChooseTransparent(const u32* words, const Level& level) {
    std::vector<Symbol> symbols;
    for (size_t block = level.NextOpen(0); block < level.Count(); block = level.NextOpen(block + 1)) {
        const u32* colors = words + 2 * block;
        const bool isTransparent = colors[1] == ~0u && colors[0] >> 16 >= (colors[0] & 0xFFFF);
        symbols.push_back(isTransparent ? SET_VALUE : LEAVE);
    }
    return symbols;
}

// Writes the transform if that is shorter than the blocks that it settles.
bool EncodeTransform(BitWriter& out, const u32* words, Level& level, u32 transform) {
    u32 value = 0;
    const std::vector<Symbol> symbols = transform == TRANSPARENT   ? ChooseTransparent(words, level)
                                        : transform == SOLID_COLOR ? ChooseColor(words, level, value)
                                                                   : ChooseAlphas(words, level, transform, value);
    const size_t settled = symbols.size() - static_cast<size_t>(std::count(symbols.begin(), symbols.end(), LEAVE));
    if (settled == 0 || (transform == SOLID_COLOR && !FindStableColor(level.format, value)))
        return false;

    BitWriter coded;
    coded.Write(value & 0xFFFFFF, ValueBits(transform));
    for (size_t i = 0; i < symbols.size();) {
        u32 run = 1;
        while (run < LONGEST_RUN && i + run < symbols.size() && symbols[i + run] == symbols[i])
            ++run;
        coded.WriteRun(run);
        coded.WriteSymbol(symbols[i], HasZeroSymbol(transform));
        i += run;
    }
    if (coded.Bits() >= 64 * settled)
        return false;

    out.Append(coded);
    size_t block = level.NextOpen(0);
    for (Symbol symbol : symbols) {
        const size_t next = level.NextOpen(block + 1);
        if (symbol != LEAVE)
            level.Settle(block, transform);
        block = next;
    }
    return true;
}

void AddWord(TArray<u8>& out, u32 word) {
    out.AddMany(reinterpret_cast<const u8*>(&word), sizeof word);
}

void EncodeLevel(TArray<u8>& out, const u32* words, ImgFormat format, const ImgSize& size, bool isMirrored) {
    Level level(format, size);
    BitWriter stream;
    u32 transforms = 0;
    if (isMirrored) {
        transforms |= MIRRORED_BORDER;
        level.SettleBorder();
    }
    for (u32 transform : {TRANSPARENT, EXPLICIT_ALPHA, INTERPOLATED_ALPHA, SOLID_COLOR}) {
        if (HasTransform(format, transform) && EncodeTransform(stream, words, level, transform))
            transforms |= transform;
    }
    std::vector<u32>& data = stream.Words();
    EachRawWord(words, level, [&](u32 word) { data.push_back(word); });
    AddWord(out, static_cast<u32>(RECORD_BYTES + 4 * data.size()));
    AddWord(out, transforms);
    out.AddMany(reinterpret_cast<const u8*>(data.data()), 4 * data.size());
}

}  // namespace

bool ImgAtexProbe(ImgBytes data, ImgFileInfo& info) {
    constexpr char last[] = "12345ALN";
    if (data.size() < HEADER_BYTES + RECORD_BYTES)
        return false;
    ImgReader in(data);
    const u32 magic = in.Little32();
    const u32 fourCc = in.Little32();
    info.size.width = in.Little16();
    info.size.height = in.Little16();
    const char* kind = static_cast<const char*>(std::memchr(last, int(fourCc >> 24), 8));
    if ((magic != IMG_ATEX_MAGIC && magic != IMG_ATTX_MAGIC) || (fourCc & 0xFFFFFF) != FIRST_FOUR_CC || !kind)
        return false;
    if (!ImgFileSizeIsValid(info.size))
        return false;
    info.format = ImgFormat(IMG_DXT1 + (kind - last));

    const u32 most = ImgCalcMipLevels(info.size);
    size_t position = HEADER_BYTES;
    for (info.levels = 0; info.levels < most && position < data.size(); ++info.levels) {
        const size_t left = data.size() - position;
        const u32 length = ImgReadLittle32(data, position);
        const u32 transforms = ImgReadLittle32(data, position + 4);
        if (left < RECORD_BYTES || length <= RECORD_BYTES || length > left || transforms >= TRANSFORMS_END)
            return false;
        position += length;
    }
    return true;
}

void ImgAtexDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette) {
    ASSERT(!palette);
    size_t position = HEADER_BYTES;
    for (u32 level = 0; level < info.levels; ++level) {
        const u32 length = ImgReadLittle32(data, position);
        const u32 transforms = ImgReadLittle32(data, position + 4);
        DecodeLevel(data.subspan(position + RECORD_BYTES, length - RECORD_BYTES), transforms,
                    reinterpret_cast<u32*>(levels[level]), info.format, ImgCalcLevelSize(info.size, level));
        position += length;
    }
}

bool ImgAtexEncode(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 magic,
                   TArray<u8>& out) {
    constexpr char last[] = "12345ALN";
    if (!(ImgFmtGetFlags(format) & IMG_FMT_BLOCK) || size.width > 0xFFFF || size.height > 0xFFFF || levelCount == 0)
        return false;
    out.Clear();
    AddWord(out, magic);
    AddWord(out, FIRST_FOUR_CC | u32(last[format - IMG_DXT1]) << 24);
    AddWord(out, size.width | size.height << 16);
    for (u32 level = 0; level < levelCount; ++level) {
        const bool isMirrored = magic == IMG_ATTX_MAGIC && level == 0 && CanMirrorBorder(format, size);
        EncodeLevel(out, reinterpret_cast<const u32*>(levels[level]), format, ImgCalcLevelSize(size, level),
                    isMirrored);
    }
    return true;
}

bool ImgAtexWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out) {
    return ImgAtexEncode(levels, format, size, levelCount, IMG_ATEX_MAGIC, out);
}

bool ImgAttxWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out) {
    return ImgAtexEncode(levels, format, size, levelCount, IMG_ATTX_MAGIC, out);
}
