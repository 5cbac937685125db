#include "Engine/Terrain/TrnCodec.h"

#include <algorithm>

u32 TrnBitStore::Peek(u32 bits) const {
    ASSERT(bits <= 32);
    u64 window = 0;
    for (size_t at = m_position / 8, end = at + 5; at < end; ++at)
        window = window << 8 | (at < m_data.size() ? m_data[at] : 0);
    return u32(window >> (40 - m_position % 8 - bits) & ((u64(1) << bits) - 1));
}

namespace {

class TrnHuffman {
public:
    bool ReadTable(TrnBitStore& store) {
        const u32 countBits = store.Read(8) + 1;
        if (countBits >= 32)
            return false;
        u32 code = 0, total = 0;
        for (u32 bits = 1; bits <= LONGEST; ++bits) {
            const u32 count = store.Read(countBits);
            if (count > SYMBOLS - total || count > (1u << bits) - code)
                return false;
            m_lengths[bits] = {total, code, count};
            total += count;
            code = (code + count) * 2;
        }
        if (store.IsExhausted())
            return false;
        for (u32 i = 0; i < total; ++i)
            m_symbols[i] = u16(store.Read(SYMBOL_BITS));
        for (u32 bits = 1; bits <= FAST_BITS; ++bits) {
            const Length& length = m_lengths[bits];
            for (u32 i = 0; i < length.count; ++i)
                std::fill_n(m_fast + ((length.firstCode + i) << (FAST_BITS - bits)), 1 << (FAST_BITS - bits),
                            Fast{m_symbols[length.firstSymbol + i], u8(bits)});
        }
        return true;
    }

    u32 Decode(TrnBitStore& store) const {
        const u32 next = store.Peek(LONGEST), prefix = next >> (LONGEST - FAST_BITS);
        if (const Fast& fast = m_fast[prefix]; fast.bits) {
            store.Skip(fast.bits);
            return fast.symbol;
        }
        for (u32 bits = FAST_BITS + 1; bits <= LONGEST; ++bits) {
            const Length& length = m_lengths[bits];
            if (const u32 index = (next >> (LONGEST - bits)) - length.firstCode; index < length.count) {
                store.Skip(bits);
                return m_symbols[length.firstSymbol + index];
            }
        }
        store.Skip(LONGEST);
        return prefix;                            // no code at all
    }

private:
    static constexpr u32 SYMBOL_BITS = 10, SYMBOLS = 1 << SYMBOL_BITS, LONGEST = 18, FAST_BITS = 8;
    struct Length { u32 firstSymbol, firstCode, count; };
    struct Fast { u16 symbol; u8 bits; };

    Length m_lengths[LONGEST + 1] = {};
    u16    m_symbols[SYMBOLS] = {};
    Fast   m_fast[1 << FAST_BITS] = {};
};

struct Field {
    explicit Field(TrnBitStore& store) : base(s16(store.Read(16))), bits(store.Read(4) + 1) {}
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

constexpr u32 LONGEST_RUN = 254, RUN_GOES_ON = 255;

} // namespace

bool TrnCodecHeightDecode(TrnBitStore& store, TrnHeightTile& tile) {
    constexpr u32 escape = 1023, BLOCK = 4;
    constexpr s32 ZERO = 512;
    const Field mean(store), escaped(store);
    TrnHuffman codes;
    if (!codes.ReadTable(store))
        return false;
    for (u32 y = 0; y < TRN_CHUNK_CELLS; y += BLOCK)
        for (u32 x = 0; x < TRN_CHUNK_CELLS; x += BLOCK) {
            s32 values[BLOCK * BLOCK] = {mean.Read(store)};
            for (u32 i = 1; i < BLOCK * BLOCK; ++i) {
                if (store.IsExhausted())
                    return false;
                const u32 symbol = codes.Decode(store);
                values[i] = symbol == escape ? escaped.Read(store) : s32(symbol) - ZERO;
            }
            for (u32 i = 0; i < BLOCK; ++i)
                InverseHaar(values + i, BLOCK);
            for (u32 i = 0; i < BLOCK; ++i) {
                InverseHaar(values + i * BLOCK, 1);
                std::copy_n(values + i * BLOCK, BLOCK, &tile[(y + i) * TRN_CHUNK_CELLS + x]);
            }
        }
    store.Align();
    return true;
}

std::vector<u8> TrnShadowEncode(const TrnShadowMask& mask) {
    std::vector<u8> out;
    for (auto row = mask.begin(); row != mask.end(); row += TRN_SHADOW_SIDE) {
        u8 value = 0;
        for (auto at = row, end = row + TRN_SHADOW_SIDE; at != end; value ^= 1) {
            const auto next = std::find(at, end, value ^ 1);
            auto length = u32(next - at);
            for (; length > LONGEST_RUN; length -= LONGEST_RUN)
                out.push_back(RUN_GOES_ON);
            out.push_back(u8(length));
            at = next;
        }
    }
    return out;
}

bool TrnShadowDecode(std::span<const u8> data, TrnShadowMask& mask) {
    auto run = data.begin();
    for (u32 row = 0; row < TRN_SHADOW_SIDE; ++row) {
        u8 value = 0;
        for (u32 done = 0; done < TRN_SHADOW_SIDE; ++run) {
            if (run == data.end())
                return false;
            const u32 length = std::min<u32>(*run, LONGEST_RUN);
            if (length > TRN_SHADOW_SIDE - done)
                return false;
            std::fill_n(&mask[row * TRN_SHADOW_SIDE + done], length, value);
            done += length;
            value ^= *run != RUN_GOES_ON;
        }
    }
    return true;
}
