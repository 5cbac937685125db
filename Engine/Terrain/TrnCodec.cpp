#include "Engine/Terrain/TrnCodec.h"

#include <algorithm>

u32 TrnBitStore::Peek(u32 bits) const {
    ASSERT(bits <= 32);
    u64 window = 0;                               // the next 5 bytes
    for (size_t i = m_position / 8, end = i + 5; i < end; ++i)
        window = window << 8 | (i < m_data.size() ? m_data[i] : 0);
    return u32(window >> (40 - m_position % 8 - bits) & ((u64(1) << bits) - 1));
}

namespace {

// Canonical Huffman codes. Codes of the same length are consecutive numbers. The first one of each length follows from
// the shorter codes, so the data only contains how many codes there are of each length.
class TrnHuffman {
public:
    // Reads how many codes there are of each length, which also determines the codes, and then the symbol of each code.
    // Returns false if the table is invalid.
    bool ReadTable(TrnBitStore& store) {
        const u32 countBits = store.Read(8) + 1;
        if (countBits >= 32)
            return false;
        u32 code = 0, total = 0;
        for (u32 bits = 1; bits <= MAX_CODE_BITS; ++bits) {
            const u32 count = store.Read(countBits);
            const u32 unusedCodes = (1u << bits) - code;
            if (count > MAX_SYMBOLS - total || count > unusedCodes)
                return false;
            m_groups[bits] = {total, code, count};
            total += count;
            code = (code + count) * 2;            // the next code, with another bit at its end
        }
        if (store.IsExhausted())
            return false;
        for (u32 i = 0; i < total; ++i)
            m_symbols[i] = u16(store.Read(SYMBOL_BITS));
        FillShortCodes();
        return true;
    }

    // Reads a code and returns its symbol.
    u32 Decode(TrnBitStore& store) const {
        const u32 next = store.Peek(MAX_CODE_BITS), prefix = next >> (MAX_CODE_BITS - SHORT_CODE_BITS);
        if (const ShortCode& code = m_shortCodes[prefix]; code.bits) {
            store.Skip(code.bits);
            return code.symbol;
        }
        for (u32 bits = SHORT_CODE_BITS + 1; bits <= MAX_CODE_BITS; ++bits) {
            const CodeGroup& group = m_groups[bits];
            // For a number below the first code, the subtraction wraps around to an index that is too large.
            const u32 index = (next >> (MAX_CODE_BITS - bits)) - group.firstCode;
            if (index < group.count) {
                store.Skip(bits);
                return m_symbols[group.firstSymbol + index];
            }
        }
        store.Skip(MAX_CODE_BITS);
        return prefix;                            // invalid code: the data is corrupt, so any value will do
    }

private:
    // Fills the table of short codes. Each code gets all entries whose index begins with the bits of the code.
    void FillShortCodes() {
        for (u32 bits = 1; bits <= SHORT_CODE_BITS; ++bits) {
            const CodeGroup& group = m_groups[bits];
            const u32 remainingBits = SHORT_CODE_BITS - bits, entriesPerCode = 1 << remainingBits;
            for (u32 i = 0; i < group.count; ++i) {
                const u32 firstEntry = (group.firstCode + i) << remainingBits;
                const ShortCode code = {m_symbols[group.firstSymbol + i], u8(bits)};
                std::fill_n(m_shortCodes + firstEntry, entriesPerCode, code);
            }
        }
    }

    static constexpr u32 SYMBOL_BITS = 10, MAX_SYMBOLS = 1 << SYMBOL_BITS, MAX_CODE_BITS = 18, SHORT_CODE_BITS = 8;
    struct CodeGroup { u32 firstSymbol, firstCode, count; };    // codes of the same length
    struct ShortCode { u16 symbol; u8 bits; };                  // 0 bits: the code is longer

    CodeGroup m_groups[MAX_CODE_BITS + 1] = {};   // by length
    u16       m_symbols[MAX_SYMBOLS] = {};
    ShortCode m_shortCodes[1 << SHORT_CODE_BITS] = {};          // by the next bits of the data
};

// The format of numbers that are stored as differences from a common base.
struct PackedNumber {
    explicit PackedNumber(TrnBitStore& store) : base(s16(store.Read(16))), bits(store.Read(4) + 1) {}
    s32 Read(TrnBitStore& store) const { return base + s32(store.Read(bits)); }
    s32 base;
    u32 bits;
};

void InverseHaar(s32* values, u32 stride) {
    const s32 a = values[0], b = values[stride], c = values[2 * stride], d = values[3 * stride];
    values[0] = a - b - c;
    values[stride] = a - b + c;
    values[2 * stride] = a + b - d;
    values[3 * stride] = a + b + d;
}

// A run of equal shadow samples is stored as its length. RUN_CONTINUES means MAX_RUN_LENGTH samples, after which the
// same run continues with the next byte.
constexpr u32 MAX_RUN_LENGTH = 254, RUN_CONTINUES = 255;

} // namespace

// Decodes the heights of a chunk, block by block. TrnCodec.h describes the format. Returns false if the data is
// corrupt.
bool TrnCodecHeightDecode(TrnBitStore& store, TrnHeightTile& tile) {
    constexpr u32 escapeSymbol = 1023, blockSide = 4;
    constexpr s32 symbolOfZero = 512;
    const PackedNumber mean(store), escaped(store);
    TrnHuffman codes;
    if (!codes.ReadTable(store))
        return false;
    for (u32 y = 0; y < TRN_CHUNK_CELLS; y += blockSide)
        for (u32 x = 0; x < TRN_CHUNK_CELLS; x += blockSide) {
            s32 values[blockSide * blockSide] = {mean.Read(store)};
            for (u32 i = 1; i < blockSide * blockSide; ++i) {
                if (store.IsExhausted())
                    return false;
                const u32 symbol = codes.Decode(store);
                values[i] = symbol == escapeSymbol ? escaped.Read(store) : s32(symbol) - symbolOfZero;
            }
            for (u32 column = 0; column < blockSide; ++column)
                InverseHaar(values + column, blockSide);
            for (u32 row = 0; row < blockSide; ++row) {
                InverseHaar(values + row * blockSide, 1);
                std::copy_n(values + row * blockSide, blockSide, &tile[(y + row) * TRN_CHUNK_CELLS + x]);
            }
        }
    store.Align();
    return true;
}

// Runs of 0s and of 1s alternate. Each row begins with a run of 0s, which can be empty.
std::vector<u8> TrnShadowEncode(const TrnShadowMask& mask) {
    std::vector<u8> data;
    for (auto row = mask.begin(); row != mask.end(); row += TRN_SHADOW_SIDE) {
        const auto rowEnd = row + TRN_SHADOW_SIDE;
        auto run = row;
        u8 value = 0;
        while (run != rowEnd) {
            const u8 nextValue = value ^ 1;
            const auto runEnd = std::find(run, rowEnd, nextValue);
            auto length = u32(runEnd - run);
            for (; length > MAX_RUN_LENGTH; length -= MAX_RUN_LENGTH)
                data.push_back(RUN_CONTINUES);
            data.push_back(u8(length));
            run = runEnd;
            value = nextValue;
        }
    }
    return data;
}

// Returns false if the data is corrupt.
bool TrnShadowDecode(std::span<const u8> data, TrnShadowMask& mask) {
    auto next = data.begin();
    for (u32 row = 0; row < TRN_SHADOW_SIDE; ++row) {
        u8 value = 0;
        for (u32 column = 0; column < TRN_SHADOW_SIDE;) {
            if (next == data.end())
                return false;
            const u8 run = *next++;
            const bool continues = run == RUN_CONTINUES;
            const u32 length = continues ? MAX_RUN_LENGTH : run;
            if (length > TRN_SHADOW_SIDE - column)
                return false;
            std::fill_n(&mask[row * TRN_SHADOW_SIDE + column], length, value);
            column += length;
            if (!continues)
                value ^= 1;
        }
    }
    return true;
}
