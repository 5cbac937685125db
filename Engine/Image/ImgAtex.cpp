#include "Engine/Image/ImgAtex.h"

#include "Base/rtl/Array.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgFlip.h"

#include <cstring>
#include <map>
#include <vector>

// The file starts with a header:
//
//     u32 magic number, block format as four characters, u16 width, u16 height
//
// Then there is a record for each level:
//
//     u32 length of the record (including these 8 bytes), u32 transforms that the level uses
//     the data of the level
//
// If a level uses transforms, its data starts with a bit stream: 32-bit words, whose bits are read from the highest to
// the lowest. Each transform has a value, then runs of blocks to which it does or doesn't apply. It defines the alpha,
// the colours or both for the blocks to which it applies. The remaining parts follow as whole words: first the alpha of
// all blocks, then their colours, then their indices.

namespace {

constexpr size_t HEADER_BYTES = 12;
constexpr size_t RECORD_BYTES = 8;
constexpr u32 FOUR_CC_PREFIX = 0x545844;       // "DXT"
constexpr char FORMAT_LETTERS[] = "12345ALN";  // the last character of DXT1 to DXTN

enum : u32 {
    TRANSPARENT = 0x1,         // DXT1: blocks in which all texels are transparent
    EXPLICIT_ALPHA = 0x2,      // DXT2, DXT3: blocks with a single alpha
    INTERPOLATED_ALPHA = 0x4,  // DXT4, DXT5, DXTA, DXTL: blocks with a single alpha
    SOLID_COLOR = 0x8,         // all formats except DXTA: blocks with a single colour
    MIRRORED_BORDER = 0x10,    // DXT2, DXT3 with 256 x 256 pixels: borders of tiles
    TRANSFORMS_END = 0x20,
};

// The operations of a transform on a run of blocks.
enum Symbol : u8 { LEAVE, SET_VALUE, SET_ZERO };

constexpr u32 MAX_RUN = 18;
constexpr u32 TILED_SIDE = 256;
constexpr u32 TILE_BLOCKS = 32;

struct Layout {
    u32  blockWords;  // 32-bit words in a block
    bool hasAlpha;    // the first two words: alpha, or a part of a normal
    bool hasColor;    // the last two words
};

Layout GetLayout(ImgFormat format) {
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

u32 GetValueBits(u32 transform) {
    switch (transform) {
    case EXPLICIT_ALPHA: return 4;
    case INTERPOLATED_ALPHA: return 8;
    case SOLID_COLOR: return 24;
    default: return 0;
    }
}

// These transforms can set the alpha of a block either to their value or to zero, so their symbols have one more bit.
bool HasZeroSymbol(u32 transform) {
    return transform == EXPLICIT_ALPHA || transform == INTERPOLATED_ALPHA;
}

bool IsBorder(u32 position) {
    const u32 inTile = position % TILE_BLOCKS;
    return inTile < 2 || inTile >= TILE_BLOCKS - 2;
}

// The blocks of a level, and which parts of them are already defined by transforms.
struct Level {
    ImgFormat         format;
    ImgSize           blocks;
    Layout            layout;
    std::vector<bool> isAlphaDone;
    std::vector<bool> isColorDone;

    Level(ImgFormat format, const ImgSize& size)
        : format(format), blocks{(size.width + 3) / 4, (size.height + 3) / 4}, layout(GetLayout(format)),
          isAlphaDone(Count()), isColorDone(Count()) {}

    size_t Count() const { return size_t(blocks.width) * blocks.height; }
    // Transforms skip all blocks whose colour is already defined.
    size_t NextIncomplete(size_t block) const {
        while (block < Count() && isColorDone[block])
            ++block;
        return block;
    }
    void SetDone(size_t block, u32 transform) {
        if (transform != SOLID_COLOR)
            isAlphaDone[block] = true;
        if (transform == SOLID_COLOR || transform == TRANSPARENT || transform == MIRRORED_BORDER)
            isColorDone[block] = true;
    }
    void SetBorderDone() {
        for (size_t i = 0; i < Count(); ++i) {
            if (IsBorder(static_cast<u32>(i % blocks.width)) || IsBorder(static_cast<u32>(i / blocks.width)))
                SetDone(i, MIRRORED_BORDER);
        }
    }
};

bool CanMirrorBorder(ImgFormat format, const ImgSize& size) {
    return (format == IMG_DXT2 || format == IMG_DXT3) && size == ImgSize{TILED_SIDE, TILED_SIDE};
}

// Bits after the end of the data are 0.
class BitReader {
public:
    explicit BitReader(ImgBytes data) : m_data(data) {}

    u32 Read(u32 bitCount) {
        u32 value = 0;
        for (; bitCount > 0; --bitCount, ++m_bit)
            value = value << 1 | (Word(m_bit / 32) >> (31 - m_bit % 32) & 1);
        return value;
    }
    u32 ReadRun() {
        if (Read(1))
            return 1;
        return Read(1) ? MAX_RUN : 17 - Read(4);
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
    void Write(u32 value, u32 bitCount) {
        for (u32 i = bitCount; i-- > 0; ++m_bits) {
            if (m_bits % 32 == 0)
                m_words.push_back(0);
            m_words.back() |= (value >> i & 1) << (31 - m_bits % 32);
        }
    }
    void WriteRun(u32 length) {
        if (length == 1)
            Write(1, 1);
        else if (length == MAX_RUN)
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

// The two words that a transform sets in a block.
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

// Reads runs of symbols. There is one symbol for each block that is still incomplete. The transform sets two words of
// the blocks to which it applies. Blocks that only get an alpha stay incomplete, because their colour is still missing.
void DecodeTransform(BitReader& in, u32* words, Level& level, u32 transform) {
    const Pair pair = MakePair(level.format, transform, in.Read(GetValueBits(transform)));
    const u32 blockWords = level.layout.blockWords;
    const u32 firstWord = transform == SOLID_COLOR ? blockWords - 2 : 0;  // colours are at the end of a block
    size_t block = level.NextIncomplete(0);
    while (block < level.Count()) {
        u32 runLength = in.ReadRun();
        const Symbol symbol = in.ReadSymbol(HasZeroSymbol(transform));
        const Pair runPair = symbol == SET_ZERO ? Pair{} : pair;
        for (; runLength > 0 && block < level.Count(); --runLength) {
            if (symbol != LEAVE) {
                std::copy_n(runPair.words, 2, words + block * blockWords + firstWord);
                level.SetDone(block, transform);
            }
            block = level.NextIncomplete(block + 1);
        }
    }
}

// If this column (or row) of blocks is in a border, returns the one that it mirrors. Otherwise, returns it unchanged.
// Borders are two blocks wide: blocks 0 and 1 of a tile mirror 3 and 2, and blocks 30 and 31 mirror 29 and 28.
u32 GetMirroredPosition(u32 position) {
    return IsBorder(position) ? position ^ 3 : position;
}

// Fills the border of each tile with a mirror image of the texels next to it.
void MirrorBorder(u32* words, const Level& level) {
    const u32 blockWords = level.layout.blockWords;
    const auto getBlock = [&](u32 x, u32 y) { return words + (size_t(y) * level.blocks.width + x) * blockWords; };
    for (u32 y = 0; y < level.blocks.height; ++y) {
        for (u32 x = 0; x < level.blocks.width; ++x) {
            if (!IsBorder(x) && !IsBorder(y))
                continue;
            u32* const block = getBlock(x, y);
            const u32* source = getBlock(GetMirroredPosition(x), GetMirroredPosition(y));
            std::copy_n(source, blockWords, block);
            ImgFlipBlock(reinterpret_cast<u8*>(block), level.format, {4, 4}, IsBorder(x), IsBorder(y));
        }
    }
}

// Calls visit(word) for each word that no transform has set, in the order of the file: both alpha words of each block,
// then the endpoints of all blocks, then their indices.
template <typename Word, typename Visit> void ForEachRawWord(Word* words, const Level& level, Visit visit) {
    const u32 blockWords = level.layout.blockWords;
    if (level.layout.hasAlpha) {
        for (size_t i = 0; i < level.Count(); ++i) {
            if (!level.isAlphaDone[i]) {
                visit(words[i * blockWords]);
                visit(words[i * blockWords + 1]);
            }
        }
    }
    if (level.layout.hasColor) {
        for (u32 offset : {blockWords - 2, blockWords - 1}) {
            for (size_t i = 0; i < level.Count(); ++i) {
                if (!level.isColorDone[i])
                    visit(words[i * blockWords + offset]);
            }
        }
    }
}

// Fills a level from the data of its record. Missing words of a truncated file become 0.
void DecodeLevel(ImgBytes data, u32 transforms, u32* words, ImgFormat format, const ImgSize& size) {
    Level level(format, size);
    BitReader in(data);
    const bool isMirrored = (transforms & MIRRORED_BORDER) && CanMirrorBorder(format, size);
    if (isMirrored)
        level.SetBorderDone();
    for (u32 transform : {TRANSPARENT, EXPLICIT_ALPHA, INTERPOLATED_ALPHA, SOLID_COLOR}) {
        if ((transforms & transform) && HasTransform(format, transform))
            DecodeTransform(in, words, level, transform);
    }
    size_t position = 4 * in.WordsRead();
    size_t wordsLeft = data.size() > position ? (data.size() - position) / 4 : 0;
    ForEachRawWord(words, level, [&](u32& word) {
        word = 0;
        if (wordsLeft > 0) {
            word = ImgReadLittle32(data, position);
            position += 4;
            --wordsLeft;
        }
    });
    if (isMirrored)
        MirrorBorder(words, level);
}

constexpr u32 NOT_UNIFORM = ~0u;

// Returns the alpha of an explicit alpha block if it has only one, otherwise NOT_UNIFORM.
u32 GetUniformExplicitAlpha(const u32* block) {
    const u32 value = block[0] & 15;
    const u32 repeatedValue = value * 0x11111111;  // the same 4 bits for eight texels
    return block[0] == repeatedValue && block[1] == repeatedValue ? value : NOT_UNIFORM;
}

// Returns the alpha of an interpolated alpha block if it has only one, otherwise NOT_UNIFORM.
u32 GetUniformInterpolatedAlpha(const u32* block) {
    const u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    const u64 repeatedCode = (codes & 7) * 0x249249249249;  // the same 3 bits for all 16 texels
    if (codes != repeatedCode)
        return NOT_UNIFORM;
    u32 texels[16] = {};
    DxtUnpackAlpha8(texels, block);
    return texels[0] >> 24;
}

// Returns the colour of a block's first texel.
u32 DecodeFirstTexel(const u32* colors) {
    u32 texels[16];
    DxtDecodeBlock(texels, colors, DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT);
    return texels[0];
}

// Marks blocks that have several colours or aren't opaque. No opaque colour has this value.
constexpr u32 NO_COLOR = 0;

// Returns the colour of a block if it has a single, opaque one, otherwise NO_COLOR.
u32 GetUniformColor(const u32* colors) {
    const u32 repeatedIndex = (colors[1] & 3) * 0x55555555;  // the same 2 bits for all 16 texels
    if (colors[1] != repeatedIndex)
        return NO_COLOR;
    const u32 color = DecodeFirstTexel(colors);
    const bool isOpaque = color >> 24 != 0;
    return isOpaque ? color : NO_COLOR;
}

// Replaces a colour with a similar one that doesn't change when it is encoded and decoded, so that a decoded texture
// can be encoded again without loss. Returns false if the search doesn't find one.
bool MakeColorStable(ImgFormat format, u32& color) {
    for (u32 attempt = 0; attempt < 16; ++attempt) {
        const Pair solidBlock = MakePair(format, SOLID_COLOR, color & 0xFFFFFF);
        const u32 decodedColor = DecodeFirstTexel(solidBlock.words);
        if (decodedColor == color)
            return true;
        color = decodedColor;
    }
    return false;
}

// The value of a transform, and what it does with each incomplete block.
struct Choice {
    u32                 value = 0;
    std::vector<Symbol> symbols;
};

// Chooses the most frequent alpha as the value of the transform. Blocks whose alpha is 0 have a symbol of their own. If
// no block has another uniform alpha, the value isn't used and remains 0.
Choice ChooseAlpha(const u32* words, const Level& level, u32 transform) {
    Choice choice;
    std::vector<u32> alphas;
    u32 counts[256] = {};
    u32 maxCount = 0;
    for (size_t block = level.NextIncomplete(0); block < level.Count(); block = level.NextIncomplete(block + 1)) {
        const u32* alphaWords = words + block * level.layout.blockWords;
        const u32 alpha =
            transform == EXPLICIT_ALPHA ? GetUniformExplicitAlpha(alphaWords) : GetUniformInterpolatedAlpha(alphaWords);
        alphas.push_back(alpha);
        if (alpha == NOT_UNIFORM || alpha == 0)
            continue;
        ++counts[alpha];
        if (counts[alpha] > maxCount) {
            maxCount = counts[alpha];
            choice.value = alpha;
        }
    }
    for (u32 alpha : alphas) {
        if (alpha == 0)
            choice.symbols.push_back(SET_ZERO);
        else
            choice.symbols.push_back(alpha == choice.value ? SET_VALUE : LEAVE);
    }
    return choice;
}

// Returns NO_COLOR if there are no colours.
u32 FindMostFrequentColor(const std::map<u32, u32>& countByColor) {
    u32 mostFrequent = NO_COLOR;
    u32 maxCount = 0;
    for (const auto& [color, count] : countByColor) {
        if (count > maxCount) {
            maxCount = count;
            mostFrequent = color;
        }
    }
    return mostFrequent;
}

// Chooses the most frequent colour as the value of the transform.
Choice ChooseColor(const u32* words, const Level& level) {
    std::vector<u32> colors;
    std::map<u32, u32> countByColor;
    for (size_t block = level.NextIncomplete(0); block < level.Count(); block = level.NextIncomplete(block + 1)) {
        const u32* colorWords = words + (block + 1) * level.layout.blockWords - 2;
        const u32 color = GetUniformColor(colorWords);
        colors.push_back(color);
        if (color != NO_COLOR)
            ++countByColor[color];
    }
    Choice choice;
    choice.value = FindMostFrequentColor(countByColor);
    for (u32 color : colors)
        choice.symbols.push_back(color != NO_COLOR && color == choice.value ? SET_VALUE : LEAVE);
    return choice;
}

// The transform for transparent blocks has no value. It is only used for DXT1, whose blocks have two words.
Choice ChooseTransparent(const u32* words, const Level& level) {
    Choice choice;
    for (size_t block = level.NextIncomplete(0); block < level.Count(); block = level.NextIncomplete(block + 1)) {
        const u32* colors = words + 2 * block;
        const bool hasThreeColors = colors[0] >> 16 >= (colors[0] & 0xFFFF);
        const bool isTransparent = hasThreeColors && colors[1] == ~0u;
        choice.symbols.push_back(isTransparent ? SET_VALUE : LEAVE);
    }
    return choice;
}

Choice Choose(const u32* words, const Level& level, u32 transform) {
    switch (transform) {
    case TRANSPARENT: return ChooseTransparent(words, level);
    case SOLID_COLOR: return ChooseColor(words, level);
    default: return ChooseAlpha(words, level, transform);
    }
}

// Writes the symbols as runs of equal ones.
void WriteSymbols(BitWriter& stream, const std::vector<Symbol>& symbols, bool hasZero) {
    for (size_t i = 0; i < symbols.size();) {
        u32 runLength = 1;
        while (runLength < MAX_RUN && i + runLength < symbols.size() && symbols[i + runLength] == symbols[i])
            ++runLength;
        stream.WriteRun(runLength);
        stream.WriteSymbol(symbols[i], hasZero);
        i += runLength;
    }
}

// Marks the blocks that the transform sets. There is one symbol for each block that is incomplete so far.
void SetBlocksDone(Level& level, const std::vector<Symbol>& symbols, u32 transform) {
    size_t block = level.NextIncomplete(0);
    for (Symbol symbol : symbols) {
        const size_t nextBlock = level.NextIncomplete(block + 1);
        if (symbol != LEAVE)
            level.SetDone(block, transform);
        block = nextBlock;
    }
}

// Writes the transform if it is shorter than the words that it replaces. Returns false if it isn't.
bool EncodeTransform(BitWriter& stream, const u32* words, Level& level, u32 transform) {
    constexpr size_t replacedBits = 64;  // the two words that a transform sets in a block
    Choice choice = Choose(words, level, transform);
    const auto unchangedBlocks = std::count(choice.symbols.begin(), choice.symbols.end(), LEAVE);
    const size_t setBlocks = choice.symbols.size() - static_cast<size_t>(unchangedBlocks);
    if (setBlocks == 0)
        return false;
    if (transform == SOLID_COLOR && !MakeColorStable(level.format, choice.value))
        return false;

    BitWriter encoded;
    encoded.Write(choice.value & 0xFFFFFF, GetValueBits(transform));
    WriteSymbols(encoded, choice.symbols, HasZeroSymbol(transform));
    if (encoded.Bits() >= replacedBits * setBlocks)
        return false;
    stream.Append(encoded);
    SetBlocksDone(level, choice.symbols, transform);
    return true;
}

void AddWord(TArray<u8>& file, u32 word) {
    file.AddMany(reinterpret_cast<const u8*>(&word), sizeof word);
}

// Writes the record of a level: its length, its transforms, their bits, and the words that no transform sets.
void EncodeLevel(TArray<u8>& file, const u32* words, ImgFormat format, const ImgSize& size, bool isMirrored) {
    Level level(format, size);
    BitWriter stream;
    u32 transforms = 0;
    if (isMirrored) {
        transforms |= MIRRORED_BORDER;
        level.SetBorderDone();
    }
    for (u32 transform : {TRANSPARENT, EXPLICIT_ALPHA, INTERPOLATED_ALPHA, SOLID_COLOR}) {
        if (HasTransform(format, transform) && EncodeTransform(stream, words, level, transform))
            transforms |= transform;
    }
    std::vector<u32>& data = stream.Words();
    ForEachRawWord(words, level, [&](u32 word) { data.push_back(word); });
    AddWord(file, static_cast<u32>(RECORD_BYTES + 4 * data.size()));
    AddWord(file, transforms);
    file.AddMany(reinterpret_cast<const u8*>(data.data()), 4 * data.size());
}

// Returns the format that the four characters stand for, or IMG_NONE.
ImgFormat FindFormat(u32 fourCc) {
    constexpr size_t letterCount = sizeof FORMAT_LETTERS - 1;
    if ((fourCc & 0xFFFFFF) != FOUR_CC_PREFIX)
        return IMG_NONE;
    const void* letter = std::memchr(FORMAT_LETTERS, int(fourCc >> 24), letterCount);
    if (!letter)
        return IMG_NONE;
    return ImgFormat(IMG_DXT1 + (static_cast<const char*>(letter) - FORMAT_LETTERS));
}

}  // namespace

bool ImgAtexProbe(ImgBytes data, ImgFileInfo& info) {
    if (data.size() < HEADER_BYTES + RECORD_BYTES)
        return false;
    ImgReader in(data);
    const u32 magic = in.ReadLittle32();
    const ImgFormat format = FindFormat(in.ReadLittle32());
    info.size.width = in.ReadLittle16();
    info.size.height = in.ReadLittle16();
    if (magic != IMG_ATEX_MAGIC && magic != IMG_ATTX_MAGIC)
        return false;
    if (format == IMG_NONE || !ImgFileSizeIsValid(info.size))
        return false;
    info.format = format;

    // Count the levels by going from record to record.
    const u32 maxLevels = ImgCalcMipLevels(info.size);
    size_t position = HEADER_BYTES;
    for (info.levels = 0; info.levels < maxLevels && position < data.size(); ++info.levels) {
        const size_t remaining = data.size() - position;
        if (remaining < RECORD_BYTES)
            return false;
        const u32 length = ImgReadLittle32(data, position);
        const u32 transforms = ImgReadLittle32(data, position + 4);
        if (length <= RECORD_BYTES || length > remaining || transforms >= TRANSFORMS_END)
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
                   TArray<u8>& file) {
    if (!(ImgFmtGetFlags(format) & IMG_FMT_BLOCK) || size.width > 0xFFFF || size.height > 0xFFFF || levelCount == 0)
        return false;
    file.Clear();
    AddWord(file, magic);
    AddWord(file, FOUR_CC_PREFIX | u32(FORMAT_LETTERS[format - IMG_DXT1]) << 24);
    AddWord(file, size.width | size.height << 16);
    for (u32 level = 0; level < levelCount; ++level) {
        const bool isMirrored = magic == IMG_ATTX_MAGIC && level == 0 && CanMirrorBorder(format, size);
        EncodeLevel(file, reinterpret_cast<const u32*>(levels[level]), format, ImgCalcLevelSize(size, level),
                    isMirrored);
    }
    return true;
}

bool ImgAtexWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file) {
    return ImgAtexEncode(levels, format, size, levelCount, IMG_ATEX_MAGIC, file);
}

bool ImgAttxWrite(const u8* const* levels, const u32*, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file) {
    return ImgAtexEncode(levels, format, size, levelCount, IMG_ATTX_MAGIC, file);
}
