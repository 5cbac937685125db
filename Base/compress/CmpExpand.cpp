#include "Base/compress/CmpExpand.h"
#include "Base/compress/CmpFormat.h"

#include <cstring>

namespace {

// The next bits of the stream stand at the top of a 64-bit word. After Refill at least 32 of them count.
class BitReader {
public:
    BitReader(const u8* in, u32 size) : m_next(in), m_end(in + (size & ~3u)) {}

    // Adds a word when it fits. That takes no branch, since whether it fits is as good as random: a word that
    // doesn't is put in as far as it goes, and again at the same place next time.
    void Refill() {
        if (m_next == m_end) {
            m_count |= 32;              // behind the end come zeros
            return;
        }
        u32 word;
        std::memcpy(&word, m_next, 4);
        m_bits |= (u64(word) << 32) >> m_count;
        u32 fits = (m_count >> 5) ^ 1;
        m_next += fits * 4;
        m_count += fits * 32;
    }
    u64  Bits() const { return m_bits; }
    void Skip(u32 count) {
        m_bits <<= count;
        m_count -= count;
    }
    u32 Take(u32 count) {               // 0 to 31 bits
        u32 value = u32(m_bits >> 1 >> (63 - count));
        Skip(count);
        return value;
    }
    u32 Read(u32 count) {
        Refill();
        return Take(count);
    }

private:
    const u8* m_next;
    const u8* m_end;
    u64 m_bits = 0;
    u32 m_count = 0;                    // 0 to 63
};

// What a code stands for, worked out when the table is built. One word, so that it stays in a register.
//
//   bits 0 to 7     length of the code
//   bits 8 to 11    a copy's extra bits; two literals: length of the first one's code
//   bits 12 to 15   kind
//   bits 16 to 31   the byte or two bytes, the shortest length or distance, or the symbol itself
using Entry = u32;
enum : u32 { IsLiteral = 0x1000, HasTwo = 0x2000, IsReference = 0x4000, IsSpecial = 0x8000 };
constexpr Entry Invalid = IsSpecial;
constexpr Entry LongCode = IsSpecial | IsLiteral;

constexpr Entry MakeEntry(u32 kind, u32 value, u32 extraBits = 0) { return kind | value << 16 | extraBits << 8; }
constexpr u32 CodeLength(Entry entry) { return entry & 0xFF; }
constexpr u32 ExtraBits(Entry entry) { return entry >> 8 & 0xF; }
constexpr u32 Value(Entry entry) { return entry >> 16; }

template <u32 FastBits, u32 MaxSymbols>
class CodeTable {
public:
    // describe turns a symbol into its entry, but for the length of the code.
    template <typename Describe>
    bool Build(const u8* lengths, u32 count, Describe describe) {
        u32 counts[CmpMaxCodeLength + 1] = {};
        for (u32 i = 0; i < count; ++i)
            ++counts[lengths[i]];

        if (counts[0] == count) {
            // Nothing has a code: the last symbol comes for free.
            std::fill_n(m_fast, FastSize, describe(count ? count - 1 : 0));
            return true;
        }

        // Codes are dealt from the largest down. Seen inverted they count up from 0, and so they are kept here.
        u32 next[CmpMaxCodeLength + 1], place[CmpMaxCodeLength + 1];
        u64 code = 0;
        u32 rank = 0;
        m_longest = 0;
        for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
            code *= 2;
            next[length] = u32(code);
            place[length] = rank;
            m_offset[length] = rank - u32(code);
            code += counts[length];
            rank += counts[length];
            if (code > u64(1) << length)
                return false;
            m_limit[length] = code << (32 - length);
            if (counts[length])
                m_longest = length;
        }

        u32 reached = u32(m_limit[FastBits] >> (32 - FastBits));
        std::fill_n(m_fast, FastSize - reached, m_longest > FastBits ? LongCode : Invalid);
        for (u32 i = 0; i < count; ++i) {
            u32 length = lengths[i];
            if (!length)
                continue;
            Entry entry = describe(i) | length;
            m_sorted[place[length]++] = entry;
            if (length <= FastBits) {
                u32 span = 1u << (FastBits - length);
                std::fill_n(m_fast + FastSize - (next[length]++ + 1) * span, span, entry);
            }
        }
        return true;
    }

    // Where the next bits hold two literals, one lookup gives both.
    void JoinLiterals() {
        Entry single[FastSize];
        std::copy_n(m_fast, FastSize, single);
        for (u32 bits = 0; bits < FastSize; ++bits) {
            Entry first = single[bits];
            Entry second = single[(bits << CodeLength(first)) & (FastSize - 1)];
            u32 length = CodeLength(first) + CodeLength(second);
            if ((first & second & IsLiteral) && !((first | second) & IsSpecial) && length <= FastBits)
                m_fast[bits] =
                    MakeEntry(IsLiteral | HasTwo, Value(first) | Value(second) << 8, CodeLength(first)) | length;
        }
    }

    Entry Lookup(u64 bits) const {
        Entry entry = m_fast[bits >> (64 - FastBits)];
        return entry == LongCode ? LookupLong(bits) : entry;
    }

private:
    static constexpr u32 FastSize = 1 << FastBits;

    [[gnu::noinline]] Entry LookupLong(u64 bits) const {
        u32 inverted = u32(~bits >> 32);
        for (u32 length = FastBits + 1; length <= m_longest; ++length)
            if (inverted < m_limit[length])
                return m_sorted[m_offset[length] + (inverted >> (32 - length))];
        return Invalid;
    }

    Entry m_fast[FastSize];             // by the next bits
    Entry m_sorted[MaxSymbols];         // by length, then symbol
    u64 m_limit[CmpMaxCodeLength + 1];  // the first inverted code, as 32 bits, that is longer than this
    u32 m_offset[CmpMaxCodeLength + 1]; // from an inverted code of this length to its place in m_sorted
    u32 m_longest = 0;
};

using RunTable = CodeTable<9, 256>;

const RunTable& RunCode() {
    static const RunTable table = [] {
        RunTable made;
        ASSERT(made.Build(CmpRunLengths, 256, [](u32 i) { return MakeEntry(IsLiteral, i); }));
        return made;
    }();
    static_assert(std::is_trivially_destructible_v<RunTable>, "a thread may still unpack when the program ends");
    return table;
}

template <typename Table, typename Describe>
bool ReadTable(BitReader& in, u32 maxSymbols, Table& table, Describe describe) {
    u8 lengths[CmpReferenceSymbols];
    u32 count = in.Read(16);
    if (count > maxSymbols)
        return false;
    const RunTable& runs = RunCode();
    for (u32 left = count; left;) {
        in.Refill();
        Entry run = runs.Lookup(in.Bits());
        in.Skip(CodeLength(run));
        u32 repeats = Value(run) / 32 + 1;
        if (repeats > left)
            return false;
        left -= repeats;
        std::memset(lengths + left, int(Value(run) % 32), repeats);
    }
    return table.Build(lengths, count, describe);
}

// A copy that may overlap what it produces. Where there is room, whole words are written.
inline void CopyBack(u8* out, u32 distance, u32 length, u32 room) {
    const u8* from = out - distance;
    u8* end = out + length;
    if (room < length + 16) {
        while (out < end)
            *out++ = *from++;
        return;
    }
    if (distance >= 16) {
        do {
            std::memcpy(out, from, 16);
            out += 16;
            from += 16;
        } while (out < end);
        return;
    }
    if (distance < 8) {
        // The same bytes come again every few periods: go back as many as make a word.
        for (u32 i = 0; i < 8; ++i)
            out[i] = from[i];
        out += 8;
        from = out - (8 + distance - 1) / distance * distance;
    }
    while (out < end) {
        std::memcpy(out, from, 8);
        out += 8;
        from += 8;
    }
}

template <bool WithReference>
struct Tables {
    CodeTable<11, CmpReferenceSymbols> symbols;
    CodeTable<9, CmpDistanceSymbols> distances;
};
template <>
struct Tables<true> : Tables<false> {
    CodeTable<9, CmpOffsetSymbols> offsets;
};

template <bool WithReference>
bool Expand(u8* out, u32 outSize, BitReader stream, const u8* reference, u32 referenceSize) {
    const u32 shortest = stream.Read(4) + 1;
    const u32 shortestReference = WithReference ? stream.Read(4) + 1 : 0;
    auto describeSymbol = [=](u32 i) {
        if (i < CmpLiterals)
            return MakeEntry(IsLiteral, i);
        if (i < CmpFirstReference)
            return MakeEntry(0, CmpLengthBase[i - CmpLiterals] + shortest, CmpLengthBits[i - CmpLiterals]);
        i -= CmpFirstReference;
        return MakeEntry(IsReference, CmpLengthBase[i] + shortestReference, CmpLengthBits[i]);
    };
    auto describeDistance = [](u32 i) {
        return i < CmpDistanceCodes ? MakeEntry(0, CmpMagnitudeBase(i) + 1, CmpMagnitudeBits(i)) : Invalid;
    };
    auto describeOffset = [](u32 i) { return MakeEntry(0, i); };

    auto tables = std::make_unique_for_overwrite<Tables<WithReference>>();
    u8* const start = out;
    u8* const end = out + outSize;
    s64 lead = 0;               // where the reference would go on, less the size of the output so far
    s64 lastSource = 0;
    while (out != end) {
        if (!ReadTable(stream, WithReference ? CmpReferenceSymbols : CmpPlainSymbols, tables->symbols,
                       describeSymbol) ||
            !ReadTable(stream, CmpDistanceSymbols, tables->distances, describeDistance))
            return false;
        if constexpr (WithReference)
            if (!ReadTable(stream, CmpOffsetSymbols, tables->offsets, describeOffset))
                return false;
        tables->symbols.JoinLiterals();

        BitReader in = stream;          // a copy that nothing points to stays in registers
        for (u32 left = (in.Read(4) + 1) * CmpBlockUnit; left && out != end; --left) {
            in.Refill();
            Entry symbol = tables->symbols.Lookup(in.Bits());
            if (symbol & IsLiteral) {
                *out++ = u8(Value(symbol));
                if (symbol & HasTwo) {
                    if (left == 1 || out == end) {
                        in.Skip(ExtraBits(symbol));
                        continue;
                    }
                    *out++ = u8(Value(symbol) >> 8);
                    --left;
                }
                in.Skip(CodeLength(symbol));
                continue;
            }
            if (symbol & IsSpecial)
                return false;
            in.Skip(CodeLength(symbol));
            if (CodeLength(symbol) > 16)
                in.Refill();
            u32 length = Value(symbol) + in.Take(ExtraBits(symbol));
            const u32 room = u32(end - out);
            if (length > room)
                return false;

            in.Refill();
            if (!WithReference || !(symbol & IsReference)) {
                Entry code = tables->distances.Lookup(in.Bits());
                in.Skip(CodeLength(code));
                if (CodeLength(code) > 16)
                    in.Refill();
                u32 distance = Value(code) + in.Take(ExtraBits(code));
                if ((code & IsSpecial) || distance > u32(out - start))
                    return false;
                CopyBack(out, distance, length, room);
            } else if constexpr (WithReference) {
                Entry code = tables->offsets.Lookup(in.Bits());
                in.Skip(CodeLength(code));
                if (code & IsSpecial)
                    return false;
                in.Refill();
                u32 magnitude = Value(code) / 2;
                s64 offset = CmpMagnitudeBase(magnitude) + in.Take(CmpMagnitudeBits(magnitude));
                s64 expected = lead + (out - start);
                s64 source = expected + (Value(code) & 1 ? -offset : offset);
                if (source < 0 || source + length > referenceSize)
                    return false;
                std::memcpy(out, reference + source, length);
                if (std::abs(source - lastSource) <= s64(shortestReference) - 1 + 256)
                    lead += source - expected;
                lastSource = source;
            }
            out += length;
        }
        stream = in;
    }
    return true;
}

} // namespace

bool CmpExpand(u8* out, u32 outSize, const u8* in, u32 inSize, const u8* reference, u32 referenceSize) {
    BitReader bits(in, inSize);
    switch (bits.Read(4)) {
    case 0: return Expand<false>(out, outSize, bits, nullptr, 0);
    case 1: return Expand<true>(out, outSize, bits, reference, referenceSize);
    default: return false;
    }
}
