#include "Base/compress/CmpDict.h"
#include "Base/rtl/Hash.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

constexpr u32 MinCopy = 3, MaxCopy = 258;                      // lengths of copies from the output
constexpr u32 MinReferenceCopy = 6, MaxReferenceCopy = 261;    // lengths of copies from the reference data

// A search tries at most SearchLimit positions. Once it has found a match that is longer than GoodCopy or
// GoodReferenceCopy, it stops at the next multiple of SearchStep.
constexpr u32 SearchLimit = 256, SearchStep = 64;
constexpr u32 GoodCopy = 9, GoodReferenceCopy = 12;

// Returns true if a search must end before it tries its next position. `number` counts the positions from 1.
inline bool MustEndSearch(u32 number, u32 bestLength, u32 goodLength) {
    return number % SearchStep == 0 && (bestLength > goodLength || number == SearchLimit);
}

// A block ends after MaxBlockSymbols symbols, or earlier if it would otherwise soon reach MaxBlockCopies copies.
constexpr u32 MaxBlockSymbols = 65536;
constexpr u32 MaxBlockCopies = 5120;

// The code for each length. The index is the length minus the minimum length.
constexpr auto LengthCodes = [] {
    std::array<u8, 256> codes = {};
    for (u32 code = 0; code < CmpLengthCodes; ++code)
        for (u32 i = CmpLengthBase[code]; i < 256; ++i)
            codes[i] = u8(code);
    return codes;
}();

u16 Load16(const u8* bytes) { u16 value; std::memcpy(&value, bytes, 2); return value; }
u32 Load32(const u8* bytes) { u32 value; std::memcpy(&value, bytes, 4); return value; }
u64 Load64(const u8* bytes) { u64 value; std::memcpy(&value, bytes, 8); return value; }

// Returns how many bytes are equal, at most `maxLength`. The first `knownLength` bytes have already been compared.
u32 GetMatchLength(const u8* a, const u8* b, u32 knownLength, u32 maxLength) {
    u32 length = knownLength;
    for (; length + 8 <= maxLength; length += 8)
        if (u64 difference = Load64(a + length) ^ Load64(b + length))
            return length + std::countr_zero(difference) / 8;
    while (length < maxLength && a[length] == b[length])
        ++length;
    return length;
}

struct Match {
    u32 length = 0;         // 0: no match
    u32 source = 0;         // distance to an earlier position in the output, or position in the reference data
};

// Returns false for most matches that aren't longer than `length`, which is at least 2. This is faster than comparing
// all bytes. If the result is true, at least the first three bytes are equal.
inline bool CanBeLonger(const u8* a, const u8* b, u32 length) {
    if (length >= 4)
        return Load32(a + length - 3) == Load32(b + length - 3) && Load32(a) == Load32(b);
    return a[2] == b[2] && Load16(a) == Load16(b) && a[length] == b[length];
}

// Finds repeated data in the last 32 KB. Positions whose first three bytes have the same hash are linked, from the
// newest to the oldest.
class History {
public:
    History(const u8* data, u32 size) : m_data(data), m_size(size) { std::fill_n(m_newest, CmpWindow, 0u); }

    void Add(u32 position) {
        if (position + MinCopy > m_size)
            return;
        // CmpWindow + 1 is added to stored positions, so that an empty entry, 0, is too far away from every position.
        const u32 storedPosition = position + CmpWindow + 1;
        u32& newest = m_newest[Hash(position)];
        m_distanceToNext[position % CmpWindow] = u16(std::min(storedPosition - newest, CmpWindow + 1));
        newest = storedPosition;
    }
    void AddRange(u32 first, u32 end) {
        for (u32 position = first; position < end; ++position)
            Add(position);
    }

    // Returns the longest match, and the nearest one if there are several. If no match is longer than `lengthToBeat`,
    // the caller doesn't need any, so the result may be any match or none.
    Match Search(u32 position, u32 lengthToBeat) const {
        Match found;
        const u32 maxLength = std::min(MaxCopy, m_size - position);
        if (maxLength < MinCopy || lengthToBeat >= maxLength)
            return found;
        const u8* current = m_data + position;
        u32 distance = GetDistanceToNewest(position);
        // Only matches that are longer than this are recorded. Begin no higher than GoodCopy, even if `lengthToBeat` is
        // greater, because a match longer than GoodCopy has to be recorded to end the search early (MustEndSearch). The
        // caller ignores it if it isn't longer than `lengthToBeat`.
        u32 lengthToExceed = std::clamp(lengthToBeat, MinCopy - 1, GoodCopy);
        for (u32 number = 1; distance <= CmpWindow && !MustEndSearch(number, found.length, GoodCopy); ++number) {
            const u8* candidate = current - distance;
            if (CanBeLonger(candidate, current, lengthToExceed)) {
                u32 length = GetMatchLength(candidate, current, MinCopy, maxLength);
                if (length > lengthToExceed) {
                    found = {length, distance};
                    lengthToExceed = std::max(length, lengthToBeat);
                    if (lengthToExceed >= maxLength)
                        break;                          // no match can be longer
                }
            }
            distance += m_distanceToNext[(position - distance) % CmpWindow];
        }
        return found;
    }

private:
    u32 Hash(u32 position) const {
        const u8* bytes = m_data + position;
        return (HashByteTable[bytes[0]] + HashByteTable[bytes[1]] + HashByteTable[bytes[2]]) % CmpWindow;
    }
    // Returns the distance to the newest position with the same hash. It is greater than CmpWindow if there is none.
    u32 GetDistanceToNewest(u32 position) const { return position + CmpWindow + 1 - m_newest[Hash(position)]; }

    const u8* m_data;
    u32 m_size;
    u32 m_newest[CmpWindow];            // by hash: the newest position, plus CmpWindow + 1
    u16 m_distanceToNext[CmpWindow];    // by position: distance to the next older one with the same hash
};

// Collects the symbols of a block. They can only be written when the frequencies of all of them are known.
class Block {
public:
    Block(CmpBitWriter& output, bool withReference) : m_output(output), m_withReference(withReference) {
        m_symbols.reserve(16384);
        m_distances.reserve(6144);
        if (withReference)
            m_offsets.reserve(6144);
    }

    void AddLiteral(u8 byte) {
        ++m_symbolCounts[byte];
        Add(byte);
    }
    void AddCopy(u32 length, u32 distance) {
        ++m_symbolCounts[CmpLiterals + LengthCodes[length - MinCopy]];
        ++m_distanceCounts[CmpMagnitudeCode(distance - 1)];
        m_distances.push_back(u16(distance - 1));
        Add(u16(FirstCopy + length - MinCopy));
    }
    void AddReferenceCopy(u32 length, s32 offset) {
        ++m_symbolCounts[CmpFirstReference + LengthCodes[length - MinReferenceCopy]];
        ++m_offsetCounts[GetOffsetSymbol(offset)];
        m_offsets.push_back(offset);
        Add(u16(FirstReferenceCopy + length - MinReferenceCopy));
    }
    void Write();

private:
    // The values in m_symbols for copies of the minimum length. Values below FirstCopy are literals.
    static constexpr u32 FirstCopy = 256, FirstReferenceCopy = 512;

    static u32 GetOffsetSymbol(s32 offset) { return 2 * CmpMagnitudeCode(u32(std::abs(offset))) + (offset <= 0); }

    // Adds a symbol, and writes the block if it has become large enough.
    void Add(u16 symbol) {
        m_symbols.push_back(symbol);
        u32 symbolCount = u32(m_symbols.size());
        if (symbolCount % CmpBlockUnit)
            return;
        // Expect as many copies among the next CmpBlockUnit symbols as among the last ones.
        u32 copyCount = u32(m_distances.size() + m_offsets.size());
        u32 expectedCopyCount = copyCount + (copyCount - m_previousCopyCount);
        if (symbolCount == MaxBlockSymbols || expectedCopyCount >= MaxBlockCopies)
            Write();
        else
            m_previousCopyCount = copyCount;
    }

    // Begins a new block.
    void Clear() {
        m_symbols.clear();
        m_distances.clear();
        m_offsets.clear();
        std::fill(std::begin(m_symbolCounts), std::end(m_symbolCounts), 0);
        std::fill(std::begin(m_distanceCounts), std::end(m_distanceCounts), 0);
        std::fill(std::begin(m_offsetCounts), std::end(m_offsetCounts), 0);
        m_previousCopyCount = 0;
    }

    CmpBitWriter& m_output;
    const bool m_withReference;
    std::vector<u16> m_symbols;
    std::vector<u16> m_distances;
    std::vector<s32> m_offsets;
    u32 m_symbolCounts[CmpReferenceSymbols] = {};
    u32 m_distanceCounts[CmpDistanceSymbols] = {};
    u32 m_offsetCounts[CmpOffsetSymbols] = {};
    u32 m_previousCopyCount = 0;    // before the last CmpBlockUnit symbols
};

// Writes the code tables and all symbols, then begins a new block.
void Block::Write() {
    if (m_symbols.empty())
        return;
    CmpCode codes[CmpReferenceSymbols], distanceCodes[CmpDistanceSymbols], offsetCodes[CmpOffsetSymbols];
    CmpWriteCodeTable(m_output, m_symbolCounts, m_withReference ? CmpReferenceSymbols : CmpPlainSymbols, codes);
    CmpWriteCodeTable(m_output, m_distanceCounts, CmpDistanceSymbols, distanceCodes);
    if (m_withReference)
        CmpWriteCodeTable(m_output, m_offsetCounts, CmpOffsetSymbols, offsetCodes);
    m_output.Write((m_symbols.size() - 1) / CmpBlockUnit, 4);

    auto writeLength = [&](u32 firstSymbol, u32 length) {
        u32 lengthCode = LengthCodes[length];
        const CmpCode& code = codes[firstSymbol + lengthCode];
        m_output.Write(code.bits, code.length);
        m_output.Write(length - CmpLengthBase[lengthCode], CmpLengthBits[lengthCode]);
    };
    auto writeMagnitude = [&](const CmpCode& code, u32 value) {
        u32 magnitudeCode = CmpMagnitudeCode(value);
        m_output.Write(code.bits, code.length);
        m_output.Write(value - CmpMagnitudeBase(magnitudeCode), CmpMagnitudeBits(magnitudeCode));
    };

    // The distances and offsets are stored separately, in the order of the copies.
    auto distance = m_distances.begin();
    auto offset = m_offsets.begin();
    for (u32 symbol : m_symbols) {
        if (symbol < FirstCopy) {
            m_output.Write(codes[symbol].bits, codes[symbol].length);
        } else if (symbol < FirstReferenceCopy) {
            writeLength(CmpLiterals, symbol - FirstCopy);
            writeMagnitude(distanceCodes[CmpMagnitudeCode(*distance)], *distance);
            ++distance;
        } else {
            writeLength(CmpFirstReference, symbol - FirstReferenceCopy);
            const CmpCode& code = offsetCodes[GetOffsetSymbol(*offset)];    // also says whether the offset is negative
            writeMagnitude(code, u32(std::abs(*offset)));
            ++offset;
        }
    }
    Clear();
}

// Finds repeated data in the reference. Positions whose first six bytes have the same hash are linked, from the last to
// the first.
class ReferenceIndex {
public:
    ReferenceIndex(const u8* reference, u32 referenceSize)
        : m_reference(reference), m_referenceSize(referenceSize), m_last(HashCount, -1), m_previous(referenceSize) {
        for (u32 i = 0; i + MinReferenceCopy < referenceSize; ++i) {
            s32& last = m_last[Hash(reference + i)];
            m_previous[i] = last;
            last = s32(i);
        }
    }

    // Returns the longest match for the new data that begins at `position`. `size` is the size of all new data.
    Match Search(const u8* data, u32 position, u32 size) const {
        Match found;
        if (position + MinReferenceCopy > size)
            return found;
        const u8* current = data + position;
        const u32 maxLength = std::min(MaxReferenceCopy, size - position);
        u32 bestLength = MinReferenceCopy - 1;
        s32 source = m_last[Hash(current)];
        for (u32 number = 1; source >= 0 && bestLength < maxLength; source = m_previous[source], ++number) {
            if (MustEndSearch(number, bestLength, GoodReferenceCopy))
                break;
            const u8* candidate = m_reference + source;
            const u32 maxCandidateLength = std::min(maxLength, m_referenceSize - u32(source));
            if (maxCandidateLength <= bestLength || !CanBeLonger(candidate, current, bestLength))
                continue;
            const u32 length = GetMatchLength(candidate, current, 0, maxCandidateLength);
            if (length > bestLength) {
                found = {length, u32(source)};
                bestLength = length;
            }
        }
        return found;
    }

private:
    static constexpr u32 HashCount = 1 << 18;

    static u32 Hash(const u8* bytes) {
        u32 sum = 0;
        for (u32 i = 0; i < MinReferenceCopy; ++i)
            sum += HashByteTable[bytes[i]];
        return sum % HashCount;
    }

    const u8* m_reference;
    u32 m_referenceSize;
    std::vector<s32> m_last;        // by hash: the last position, or -1
    std::vector<s32> m_previous;    // by position: the previous one with the same hash, or -1
};

} // namespace

void CmpDictCompress(CmpBitWriter& output, const u8* data, u32 size) {
    output.Write(MinCopy - 1, 4);
    auto history = std::make_unique<History>(data, size);
    Block block(output, false);

    // A match is only used if none that begins one byte later is longer. So at each position, `previous` is the match
    // that begins at the byte before it. If there is one, that byte hasn't been written yet.
    //
    // For example, let the matches at the positions 0, 1 and 2 be 3, 5 and 4 bytes long. At position 1, the previous
    // match is shorter than the new one, so byte 0 becomes a literal. At position 2, the previous match, which begins
    // at 1, isn't shorter, so it is used. The search continues after its end, at position 6.
    Match previous;
    for (u32 position = 0; position < size && !output.IsFull();) {
        const u32 previousPosition = position - 1;
        const Match match = history->Search(position, previous.length);
        const bool hasPrevious = previous.length != 0;
        if (hasPrevious && previous.length >= match.length) {
            block.AddCopy(previous.length, previous.source);
            const u32 end = previousPosition + previous.length;
            history->AddRange(position, end);
            position = end;
            previous = {};
            continue;
        }
        if (hasPrevious)
            block.AddLiteral(data[previousPosition]);   // its match is shorter than the new one
        if (!match.length)
            block.AddLiteral(data[position]);
        history->Add(position);
        previous = match;                               // the next position decides whether it is used
        ++position;
    }
    if (previous.length)
        block.AddCopy(previous.length, previous.source);
    block.Write();
}

void CmpDictCompressWithReference(CmpBitWriter& output, const u8* data, u32 size, const u8* reference,
                                  u32 referenceSize) {
    output.Write(MinCopy - 1, 4);
    output.Write(MinReferenceCopy - 1, 4);
    auto history = std::make_unique<History>(data, size);
    ReferenceIndex index(reference, referenceSize);
    Block block(output, true);

    // The position in the reference that the decompressor expects (CmpFormat.h), and the position of the last copy from
    // the reference.
    s32 expectedSource = 0, lastSource = 0;

    // As in CmpDictCompress, a copy is only used if none that begins one byte later is longer. This is the copy that
    // begins at the byte before `position`.
    struct { Match match; bool isFromReference; s32 offset, nextExpectedSource; } previous = {};
    auto addPreviousCopy = [&] {
        if (previous.isFromReference) {
            block.AddReferenceCopy(previous.match.length, previous.offset);
            lastSource = s32(previous.match.source);
        } else {
            block.AddCopy(previous.match.length, previous.match.source);
        }
        expectedSource = previous.nextExpectedSource;
    };
    for (u32 position = 0; position < size && !output.IsFull();) {
        const u32 previousPosition = position - 1;
        // Between matches of the same length, prefer the one in the history.
        Match referenceMatch = index.Search(data, position, size);
        u32 lengthToBeat = std::max(previous.match.length, referenceMatch.length ? referenceMatch.length - 1 : 0);
        Match historyMatch = history->Search(position, lengthToBeat);
        u32 bestLength = std::max(historyMatch.length, referenceMatch.length);
        const bool hasPrevious = previous.match.length != 0;
        if (hasPrevious && previous.match.length >= bestLength) {
            addPreviousCopy();
            u32 end = previousPosition + previous.match.length;
            history->AddRange(position, end);
            position = end;
            previous = {};
            continue;
        }
        if (hasPrevious)
            block.AddLiteral(data[previousPosition]);   // its match is shorter than the new one
        if (!bestLength)
            block.AddLiteral(data[position]);
        history->Add(position);
        if (historyMatch.length >= referenceMatch.length) {
            previous = {historyMatch, false, 0, expectedSource + s32(historyMatch.length)};
        } else {
            s32 source = s32(referenceMatch.source);
            bool isNearLast = std::abs(source - lastSource) < s32(MaxReferenceCopy) + 1;
            previous = {referenceMatch, true, source - expectedSource,
                        (isNearLast ? source : expectedSource) + s32(referenceMatch.length)};
        }
        ++expectedSource;
        ++position;
    }
    if (previous.match.length)
        addPreviousCopy();
    block.Write();
}
