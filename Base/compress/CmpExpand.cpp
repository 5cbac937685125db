#include "Base/compress/CmpExpand.h"
#include "Base/compress/CmpFormat.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

namespace {

// Reads the bits of a stream. The highest bits of `m_bits` are the next ones. After Refill, at least 32 are available.
class BitReader {
public:
    BitReader(const u8* data, u32 size) : m_next(data), m_end(data + (size & ~3u)) {}

    // Adds the next word if there is space for it. Before the call, `m_bits` has 0 to 63 bits, and after it 32 to 63.
    // With a branch, the main part would be:
    //
    //     if (m_count < 32) {
    //         m_bits |= u64(word) << (32 - m_count);
    //         m_next += 4;
    //         m_count += 32;
    //     }
    //
    // The processor couldn't predict that branch, so there is none: if the word doesn't fit, only its first bits are
    // added, without counting them. The next call adds the whole word, which sets these bits to the same values again.
    void Refill() {
        if (m_next == m_end) {
            m_count |= 32;              // after the end, all bits are 0, so there are always at least 32
            return;
        }
        u32 word;
        std::memcpy(&word, m_next, 4);
        m_bits |= (u64(word) << 32) >> m_count;
        u32 wordsUsed = (m_count >> 5) ^ 1;     // 1 if m_bits had fewer than 32 bits, otherwise 0
        m_next += wordsUsed * 4;
        m_count += wordsUsed * 32;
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
    u32 m_count = 0;                    // number of bits in m_bits, at most 63
};

// The meaning of a code, prepared when its table is built. All values are in one u32, which fits into a register.
//
//   bits 0 to 7     length of the code
//   bits 8 to 11    copies: number of extra bits; two literals: length of the first code
//   bits 12 to 15   flags
//   bits 16 to 31   one or two literals, the first length or distance of the code, or the symbol itself
using Entry = u32;
enum : u32 { IsLiteral = 0x1000, HasTwoLiterals = 0x2000, IsReferenceCopy = 0x4000, IsSpecial = 0x8000 };
constexpr Entry Invalid = IsSpecial;
constexpr Entry LongCode = IsSpecial | IsLiteral;    // the code is longer than the bits that were looked up

constexpr Entry MakeEntry(u32 flags, u32 value, u32 extraBits = 0) { return flags | value << 16 | extraBits << 8; }
constexpr u32 CodeLength(Entry entry) { return entry & 0xFF; }
constexpr u32 ExtraBits(Entry entry) { return entry >> 8 & 0xF; }
constexpr u32 FirstCodeLength(Entry entry) { return entry >> 8 & 0xF; }     // with HasTwoLiterals
constexpr u32 Value(Entry entry) { return entry >> 16; }

// Decodes Huffman codes. Codes of up to FastBits bits need only a single lookup.
template <u32 FastBits, u32 MaxSymbols>
class CodeTable {
public:
    // Builds the tables from the code length of each symbol. `describe(symbol)` has to return the symbol's entry
    // without its code length. Returns false if there aren't enough codes of these lengths for all symbols.
    template <typename Describe>
    bool Build(const u8* lengths, u32 count, Describe describe) {
        u32 counts[CmpMaxCodeLength + 1] = {};
        for (u32 i = 0; i < count; ++i)
            ++counts[lengths[i]];

        if (counts[0] == count) {
            // All lengths are 0: the data consists of a single symbol, the last one, which takes no bits.
            std::fill_n(m_fast, FastSize, describe(count ? count - 1 : 0));
            return true;
        }
        NextOfLength next;
        if (!AssignRanges(counts, next))
            return false;
        FillTables(lengths, count, describe, next);
        return true;
    }

    // Makes a lookup return two literals at once if the looked-up bits contain the codes of both.
    void JoinLiterals() {
        Entry single[FastSize];
        std::copy_n(m_fast, FastSize, single);
        for (u32 bits = 0; bits < FastSize; ++bits) {
            Entry first = single[bits];
            Entry second = single[(bits << CodeLength(first)) & (FastSize - 1)];
            // LongCode also has the flag IsLiteral, but isn't a literal.
            const bool areBothLiterals = (first & second & IsLiteral) && !((first | second) & IsSpecial);
            const u32 length = CodeLength(first) + CodeLength(second);
            if (!areBothLiterals || length > FastBits)
                continue;
            // The length of the first code is stored, too, in case the block ends after the first literal.
            const u32 values = Value(first) | Value(second) << 8;
            m_fast[bits] = length | MakeEntry(IsLiteral | HasTwoLiterals, values, CodeLength(first));
        }
    }

    // Returns the entry of the code that these bits begin with.
    Entry Lookup(u64 bits) const {
        Entry entry = m_fast[bits >> (64 - FastBits)];
        return entry == LongCode ? LookupLong(bits) : entry;
    }

private:
    static constexpr u32 FastSize = 1 << FastBits;

    // By code length: the inverted code of the next symbol, and the index of its entry in m_sorted.
    struct NextOfLength {
        u32 code[CmpMaxCodeLength + 1];
        u32 index[CmpMaxCodeLength + 1];
    };

    // Finds the first code of each length, and fills the arrays for LookupLong, `m_codeLimit` and `m_codeToIndex`.
    // `counts` says how many codes of each length are needed. Returns false if there aren't that many.
    //
    // Codes are assigned from the largest down. All codes are inverted here, so that they count up from 0. For example,
    // if A has 1 bit, and B and C have 2, the codes are 1, 01 and 00, and the inverted ones 0, 10 and 11:
    //
    //     length   next.code   next.index   m_codeLimit             m_codeToIndex
    //     1        0 (A)       0            10... (32 bits)         0
    //     2        10 (B)      1            100... (33 bits)        1 - 2 = -1
    bool AssignRanges(const u32* counts, NextOfLength& next) {
        u64 endCode = 0;                        // the successor of the last code of a length
        for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
            const u64 firstCode = endCode * 2;  // the successor of the last shorter code, and a 0 bit
            endCode = firstCode + counts[length];
            if (endCode > u64(1) << length)
                return false;
            next.code[length] = u32(firstCode);
            m_codeLimit[length] = endCode << (32 - length);
        }
        u32 index = 0;
        m_maxLength = 0;
        for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
            next.index[length] = index;
            m_codeToIndex[length] = index - next.code[length];
            index += counts[length];
            if (counts[length])
                m_maxLength = length;
        }
        return true;
    }

    // Fills m_sorted and m_fast. The shortest codes are the largest ones, so codes of up to FastBits bits take the end
    // of m_fast. The entries before them belong to longer codes, or to none.
    template <typename Describe>
    void FillTables(const u8* lengths, u32 count, Describe describe, NextOfLength& next) {
        const u32 usedSize = u32(m_codeLimit[FastBits] >> (32 - FastBits)), unusedSize = FastSize - usedSize;
        std::fill_n(m_fast, unusedSize, m_maxLength > FastBits ? LongCode : Invalid);
        for (u32 i = 0; i < count; ++i) {
            const u32 length = lengths[i];
            if (!length)
                continue;
            const Entry entry = describe(i) | length;
            m_sorted[next.index[length]++] = entry;
            if (length > FastBits)
                continue;
            const u32 entryCount = 1u << (FastBits - length);   // one for each value of the bits after the code
            const u32 largestCode = (1u << length) - 1;
            const u32 code = largestCode - next.code[length];       // as it is in the stream, no longer inverted
            ++next.code[length];
            std::fill_n(m_fast + code * entryCount, entryCount, entry);
        }
    }

    [[gnu::noinline]] Entry LookupLong(u64 bits) const {
        u32 inverted = u32(~bits >> 32);
        for (u32 length = FastBits + 1; length <= m_maxLength; ++length)
            if (inverted < m_codeLimit[length])
                return m_sorted[m_codeToIndex[length] + (inverted >> (32 - length))];
        return Invalid;
    }

    Entry m_fast[FastSize];                     // by the next FastBits bits of the stream
    Entry m_sorted[MaxSymbols];                 // by code length, then by symbol
    // If the next 32 bits of the stream, inverted, are less than m_codeLimit[length], they begin with a code of at most
    // `length` bits. AssignRanges has an example.
    u64 m_codeLimit[CmpMaxCodeLength + 1];
    // Adding m_codeToIndex[length] to an inverted code of this length gives the index of its entry in m_sorted.
    u32 m_codeToIndex[CmpMaxCodeLength + 1];
    u32 m_maxLength = 0;
};

using RunTable = CodeTable<9, 256>;

const RunTable& GetRunTable() {
    static const RunTable table = [] {
        RunTable result;
        const bool isBuilt = result.Build(CmpRunLengths, 256, [](u32 i) { return MakeEntry(IsLiteral, i); });
        ASSERT(isBuilt);
        return result;
    }();
    static_assert(std::is_trivially_destructible_v<RunTable>, "threads may still decompress while the program exits");
    return table;
}

// Reads a code table (see CmpFormat.h). It lists the code lengths in reverse order, beginning with the last symbol.
// Returns false if the table is corrupt.
template <typename Table, typename Describe>
bool ReadCodeTable(BitReader& input, u32 maxSymbols, Table& table, Describe describe) {
    u8 lengths[CmpReferenceSymbols];
    u32 count = input.Read(16);
    if (count > maxSymbols)
        return false;
    const RunTable& runTable = GetRunTable();
    for (u32 remainingCount = count; remainingCount;) {
        input.Refill();
        Entry run = runTable.Lookup(input.Bits());
        input.Skip(CodeLength(run));
        // Several equal lengths in a row are one value (see CmpFormat.h).
        const u32 repeats = Value(run) / 32 + 1, codeLength = Value(run) % 32;
        if (repeats > remainingCount)
            return false;
        remainingCount -= repeats;
        std::memset(lengths + remainingCount, int(codeLength), repeats);
    }
    return table.Build(lengths, count, describe);
}

// Copies whole blocks, at least one, until `end` is reached. The last one may go beyond it.
template <u32 BlockSize>
[[gnu::always_inline]] inline void CopyBlocks(u8* output, const u8* source, const u8* end) {
    do {
        std::memcpy(output, source, BlockSize);
        output += BlockSize;
        source += BlockSize;
    } while (output < end);
}

// Copies earlier output, which may overlap with the new bytes. `available` is the space in the output. If there is more
// than needed, whole blocks are copied, which is faster but writes more than `length` bytes.
inline void CopyEarlierOutput(u8* output, u32 distance, u32 length, u32 available) {
    const u8* source = output - distance;
    u8* end = output + length;
    if (available < length + 16) {
        while (output < end)
            *output++ = *source++;
        return;
    }
    if (distance >= 16)
        return CopyBlocks<16>(output, source, end);
    if (distance < 8) {
        // The output repeats every `distance` bytes, so it can also be copied from further back. Use the nearest source
        // that is at least 8 bytes away, at a multiple of `distance`.
        for (u32 i = 0; i < 8; ++i)
            output[i] = source[i];
        output += 8;
        const u32 repeatsIn8Bytes = (8 + distance - 1) / distance;      // rounded up
        source = output - repeatsIn8Bytes * distance;
    }
    // The source is at least 8 bytes away now: either it was from the start, or it has just been moved back.
    if (output < end)
        CopyBlocks<8>(output, source, end);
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

// Skips the code of a length or distance, and returns its value, including the extra bits that follow the code. After a
// Refill, 32 bits are available, so only a long code needs another one before the extra bits, which are 13 at most.
[[gnu::always_inline]] inline u32 TakeValue(BitReader& bits, Entry entry) {
    bits.Skip(CodeLength(entry));
    if (CodeLength(entry) > 16)
        bits.Refill();
    return Value(entry) + bits.Take(ExtraBits(entry));
}

// Reads the offset of a copy from the reference. Returns false if its code is invalid.
template <typename OffsetTable>
[[gnu::always_inline]] inline bool ReadOffset(BitReader& bits, const OffsetTable& offsets, s64& offset) {
    const Entry code = offsets.Lookup(bits.Bits());
    bits.Skip(CodeLength(code));
    if (code & IsSpecial)
        return false;
    bits.Refill();
    const u32 magnitudeCode = Value(code) / 2;
    const bool isNegative = Value(code) & 1;
    const s64 magnitude = CmpMagnitudeBase(magnitudeCode) + bits.Take(CmpMagnitudeBits(magnitudeCode));
    offset = isNegative ? -magnitude : magnitude;
    return true;
}

// Copies from the reference data. Offsets are relative to the expected position (see CmpFormat.h). Most copies begin
// near it, so most offsets are small.
class ReferenceCopier {
public:
    ReferenceCopier(const u8* data, u32 size, u32 minCopy) : m_data(data), m_size(size), m_minCopy(minCopy) {}

    // Returns false if the copied bytes aren't all in the reference.
    [[gnu::always_inline]] bool Copy(u8* output, s64 outputPosition, s64 offset, u32 length) {
        const s64 source = outputPosition + m_expectedShift + offset;
        if (source < 0 || source + length > m_size)
            return false;
        std::memcpy(output, m_data + source, length);
        const bool isNearLast = std::abs(source - m_lastSource) <= s64(m_minCopy) - 1 + 256;
        if (isNearLast)
            m_expectedShift += offset;
        m_lastSource = source;
        return true;
    }

private:
    const u8* m_data;
    u32 m_size;
    u32 m_minCopy;
    s64 m_expectedShift = 0;    // expected position in the reference, minus the position in the output
    s64 m_lastSource = 0;
};

// Reads the distance of a copy, and copies earlier output. Returns false if the distance is invalid. `start` is the
// start of the whole output, and `available` the space that is left in it.
template <typename DistanceTable>
[[gnu::always_inline]] inline bool ExpandCopy(BitReader& bits, const DistanceTable& distances, const u8* start,
                                              u8* output, u32 length, u32 available) {
    const Entry code = distances.Lookup(bits.Bits());
    const u32 distance = TakeValue(bits, code);
    if ((code & IsSpecial) || distance > u32(output - start))
        return false;
    CopyEarlierOutput(output, distance, length, available);
    return true;
}

// Returns the entry of a literal or length, without the length of its code.
Entry DescribeSymbol(u32 symbol, u32 minCopy, u32 minReferenceCopy) {
    if (symbol < CmpLiterals)
        return MakeEntry(IsLiteral, symbol);
    if (symbol < CmpFirstReference) {
        const u32 lengthCode = symbol - CmpLiterals;
        return MakeEntry(0, CmpLengthBase[lengthCode] + minCopy, CmpLengthBits[lengthCode]);
    }
    const u32 lengthCode = symbol - CmpFirstReference;
    return MakeEntry(IsReferenceCopy, CmpLengthBase[lengthCode] + minReferenceCopy, CmpLengthBits[lengthCode]);
}

// Reads the code tables at the start of a block. Returns false if one of them is corrupt.
template <bool WithReference>
bool ReadTables(BitReader& input, u32 minCopy, u32 minReferenceCopy, Tables<WithReference>& tables) {
    auto describeSymbol = [=](u32 symbol) { return DescribeSymbol(symbol, minCopy, minReferenceCopy); };
    auto describeDistance = [](u32 symbol) {
        if (symbol >= CmpDistanceCodes)
            return Invalid;
        return MakeEntry(0, CmpMagnitudeBase(symbol) + 1, CmpMagnitudeBits(symbol));
    };
    const u32 maxSymbols = WithReference ? CmpReferenceSymbols : CmpPlainSymbols;
    if (!ReadCodeTable(input, maxSymbols, tables.symbols, describeSymbol) ||
        !ReadCodeTable(input, CmpDistanceSymbols, tables.distances, describeDistance))
        return false;
    if constexpr (WithReference) {
        auto describeOffset = [](u32 symbol) { return MakeEntry(0, symbol); };
        if (!ReadCodeTable(input, CmpOffsetSymbols, tables.offsets, describeOffset))
            return false;
    }
    tables.symbols.JoinLiterals();
    return true;
}

// Writes one or two literals. Subtracts the second one from `remainingSymbols`; the caller's loop subtracts the first.
[[gnu::always_inline]] inline void WriteLiterals(BitReader& bits, Entry literals, u8*& output, const u8* end,
                                                 u32& remainingSymbols) {
    *output++ = u8(Value(literals));
    const bool isLast = remainingSymbols == 1 || output == end;     // of the block or the output
    if (!(literals & HasTwoLiterals)) {
        bits.Skip(CodeLength(literals));
    } else if (isLast) {
        bits.Skip(FirstCodeLength(literals));                   // the second literal comes after the end
    } else {
        *output++ = u8(Value(literals) >> 8);
        --remainingSymbols;
        bits.Skip(CodeLength(literals));
    }
}

// Decompresses the symbols of a block, and moves `output` forward. `start` and `end` are those of the whole output.
template <bool WithReference>
[[gnu::always_inline]] inline bool ExpandBlock(BitReader& bits, const Tables<WithReference>& tables,
                                               ReferenceCopier& referenceCopier, const u8* start, u8*& output,
                                               const u8* end) {
    for (u32 remainingSymbols = (bits.Read(4) + 1) * CmpBlockUnit; remainingSymbols && output != end;
         --remainingSymbols) {
        bits.Refill();
        const Entry symbol = tables.symbols.Lookup(bits.Bits());
        if (symbol & IsLiteral) {
            WriteLiterals(bits, symbol, output, end, remainingSymbols);
            continue;
        }

        // A copy: first its length, then where to copy from
        if (symbol & IsSpecial)
            return false;
        const u32 length = TakeValue(bits, symbol);
        const u32 available = u32(end - output);
        if (length > available)
            return false;
        bits.Refill();
        const bool isReferenceCopy = WithReference && (symbol & IsReferenceCopy);
        if (!isReferenceCopy) {
            if (!ExpandCopy(bits, tables.distances, start, output, length, available))
                return false;
        } else if constexpr (WithReference) {
            s64 offset;
            if (!ReadOffset(bits, tables.offsets, offset) ||
                !referenceCopier.Copy(output, output - start, offset, length))
                return false;
        }
        output += length;
    }
    return true;
}

// Decompresses a stream whose first field, the mode, has already been read. Returns false if the stream is corrupt.
template <bool WithReference>
bool Expand(u8* output, u32 outputSize, BitReader input, const u8* reference, u32 referenceSize) {
    const u32 minCopy = input.Read(4) + 1;
    const u32 minReferenceCopy = WithReference ? input.Read(4) + 1 : 0;
    auto tables = std::make_unique_for_overwrite<Tables<WithReference>>();
    const u8* const start = output;
    const u8* const end = output + outputSize;
    ReferenceCopier referenceCopier(reference, referenceSize, minReferenceCopy);
    while (output != end) {
        if (!ReadTables(input, minCopy, minReferenceCopy, *tables))
            return false;
        BitReader bits = input;         // nothing points to this copy, so the compiler can keep it in registers
        if (!ExpandBlock(bits, *tables, referenceCopier, start, output, end))
            return false;
        input = bits;
    }
    return true;
}

} // namespace

bool CmpExpand(u8* output, u32 outputSize, const u8* input, u32 inputSize, const u8* reference, u32 referenceSize) {
    BitReader bits(input, inputSize);
    switch (bits.Read(4)) {
    case 0: return Expand<false>(output, outputSize, bits, nullptr, 0);
    case 1: return Expand<true>(output, outputSize, bits, reference, referenceSize);
    default: return false;
    }
}
