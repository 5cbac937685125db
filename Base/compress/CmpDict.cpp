#include "Base/compress/CmpDict.h"
#include "Base/rtl/Hash.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 ShortestCopy = 3, LongestCopy = 258;
constexpr u32 ShortestReference = 6, LongestReference = 261;

// A search looks at this many places at most, and stops at the next multiple of the step once it has a good match.
constexpr u32 SearchLimit = 256, SearchStep = 64;
constexpr u32 GoodCopy = 9, GoodReference = 12;

constexpr u32 BlockSymbols = 65536;
constexpr u32 BlockCopies = 5120;

constexpr auto LengthCodes = [] {
    std::array<u8, 256> codes = {};
    for (u32 code = 0; code < CmpLengthCodes; ++code)
        for (u32 i = CmpLengthBase[code]; i < 256; ++i)
            codes[i] = u8(code);
    return codes;
}();

u16 Load16(const u8* p) { u16 v; std::memcpy(&v, p, 2); return v; }
u32 Load32(const u8* p) { u32 v; std::memcpy(&v, p, 4); return v; }
u64 Load64(const u8* p) { u64 v; std::memcpy(&v, p, 8); return v; }

// How many bytes agree, from known on.
u32 MatchLength(const u8* a, const u8* b, u32 known, u32 limit) {
    u32 length = known;
    for (; length + 8 <= limit; length += 8)
        if (u64 differ = Load64(a + length) ^ Load64(b + length))
            return length + std::countr_zero(differ) / 8;
    while (length < limit && a[length] == b[length])
        ++length;
    return length;
}

struct Match {
    u32 length = 0;
    u32 place = 0;          // a distance, or a position in the reference
};

// Whether a match longer than best may start here; exact where best is the shortest match less 1.
inline bool MayBeat(const u8* a, const u8* b, u32 best) {
    if (best >= 4)
        return Load32(a + best - 3) == Load32(b + best - 3) && Load32(a) == Load32(b);
    return a[2] == b[2] && Load16(a) == Load16(b) && a[best] == b[best];
}

// The last 32 KiB. A search follows the places whose first three bytes have the same hash, from the newest on; how
// many of them it may look at decides what it finds.
class History {
public:
    History(const u8* data, u32 size) : m_data(data), m_size(size) { std::fill_n(m_head, CmpWindow, 0u); }

    void Add(u32 position) {
        if (position + ShortestCopy > m_size)
            return;
        // Positions are kept plus one window and one, so that the empty 0 lies out of reach of all of them.
        const u32 stored = position + CmpWindow + 1;
        u32& head = m_head[Hash(position)];
        m_back[position % CmpWindow] = u16(std::min(stored - head, CmpWindow + 1));
        head = stored;
    }
    void Add(u32 first, u32 last) {
        for (; first < last; ++first)
            Add(first);
    }

    // The first of the longest matches within the search's limits. A match no longer than pending is of no use to the
    // caller; the result may then be any such length.
    Match Search(u32 position, u32 pending) const {
        Match found;
        const u32 limit = std::min(LongestCopy, m_size - position);
        if (limit < ShortestCopy || pending >= limit)
            return found;
        const u8* here = m_data + position;
        u32 distance = position + CmpWindow + 1 - m_head[Hash(position)];
        u32 best = std::clamp(pending, ShortestCopy - 1, GoodCopy);
        for (u32 count = 1; distance <= CmpWindow; ++count) {
            if (count % SearchStep == 0 && (best > GoodCopy || count == SearchLimit))
                break;
            const u8* there = here - distance;
            if (MayBeat(there, here, best)) {
                u32 length = MatchLength(there, here, ShortestCopy, limit);
                if (length > best) {
                    found = {length, distance};
                    best = length > GoodCopy ? std::max(length, pending) : length;
                    if (best >= limit)
                        break;
                }
            }
            distance += m_back[(position - distance) % CmpWindow];
        }
        return found;
    }

private:
    u32 Hash(u32 position) const {
        const u8* p = m_data + position;
        return (HashByteTable[p[0]] + HashByteTable[p[1]] + HashByteTable[p[2]]) % CmpWindow;
    }

    const u8* m_data;
    u32 m_size;
    u32 m_head[CmpWindow];          // the newest place with this hash
    u16 m_back[CmpWindow];          // by position: to the place before it with the same hash
};

// The symbols of a block, kept until their frequencies are known.
class Block {
public:
    Block(CmpBitWriter& out, bool withReference) : m_out(out), m_withReference(withReference) {
        m_symbols.reserve(16384);
        m_distances.reserve(6144);
        if (withReference)
            m_offsets.reserve(6144);
    }

    void Literal(u8 byte) {
        ++m_symbolCounts[byte];
        Append(byte);
    }
    void Copy(u32 length, u32 distance) {
        ++m_symbolCounts[CmpLiterals + LengthCodes[length - ShortestCopy]];
        ++m_distanceCounts[CmpMagnitudeCode(distance - 1)];
        m_distances.push_back(u16(distance - 1));
        Append(u16(FirstCopy + length - ShortestCopy));
    }
    void ReferenceCopy(u32 length, s32 offset) {
        ++m_symbolCounts[CmpFirstReference + LengthCodes[length - ShortestReference]];
        ++m_offsetCounts[OffsetSymbol(offset)];
        m_offsets.push_back(offset);
        Append(u16(FirstReferenceCopy + length - ShortestReference));
    }
    void Write();

private:
    static constexpr u32 FirstCopy = 256, FirstReferenceCopy = 512;

    static u32 OffsetSymbol(s32 offset) { return 2 * CmpMagnitudeCode(u32(std::abs(offset))) + (offset <= 0); }

    void Append(u16 symbol) {
        m_symbols.push_back(symbol);
        u32 count = u32(m_symbols.size());
        if (count % CmpBlockUnit)
            return;
        u32 copies = u32(m_distances.size() + m_offsets.size());
        if (count == BlockSymbols || 2 * copies >= BlockCopies + m_lastCopies)
            Write();
        else
            m_lastCopies = copies;
    }

    CmpBitWriter& m_out;
    const bool m_withReference;
    std::vector<u16> m_symbols;     // a byte, or one of the values above plus a copy's length
    std::vector<u16> m_distances;
    std::vector<s32> m_offsets;
    u32 m_symbolCounts[CmpReferenceSymbols] = {};
    u32 m_distanceCounts[CmpDistanceSymbols] = {};
    u32 m_offsetCounts[CmpOffsetSymbols] = {};
    u32 m_lastCopies = 0;           // in the block when its end was last considered
};

void Block::Write() {
    if (m_symbols.empty())
        return;
    CmpCode codes[CmpReferenceSymbols], distanceCodes[CmpDistanceSymbols], offsetCodes[CmpOffsetSymbols];
    CmpWriteCode(m_out, m_symbolCounts, m_withReference ? CmpReferenceSymbols : CmpPlainSymbols, codes);
    CmpWriteCode(m_out, m_distanceCounts, CmpDistanceSymbols, distanceCodes);
    if (m_withReference)
        CmpWriteCode(m_out, m_offsetCounts, CmpOffsetSymbols, offsetCodes);
    m_out.Write((m_symbols.size() - 1) / CmpBlockUnit, 4);

    auto writeLength = [&](u32 firstSymbol, u32 length) {
        u32 code = LengthCodes[length];
        const CmpCode& symbol = codes[firstSymbol + code];
        m_out.Write(symbol.bits, symbol.length);
        m_out.Write(length - CmpLengthBase[code], CmpLengthBits[code]);
    };
    auto writeMagnitude = [&](const CmpCode& symbol, u32 value) {
        u32 code = CmpMagnitudeCode(value);
        m_out.Write(symbol.bits, symbol.length);
        m_out.Write(value - CmpMagnitudeBase(code), CmpMagnitudeBits(code));
    };
    auto distance = m_distances.begin();
    auto offset = m_offsets.begin();
    for (u32 symbol : m_symbols) {
        if (symbol < FirstCopy) {
            m_out.Write(codes[symbol].bits, codes[symbol].length);
        } else if (symbol < FirstReferenceCopy) {
            writeLength(CmpLiterals, symbol - FirstCopy);
            writeMagnitude(distanceCodes[CmpMagnitudeCode(*distance)], *distance);
            ++distance;
        } else {
            writeLength(CmpFirstReference, symbol - FirstReferenceCopy);
            writeMagnitude(offsetCodes[OffsetSymbol(*offset)], u32(std::abs(*offset)));
            ++offset;
        }
    }

    m_symbols.clear();
    m_distances.clear();
    m_offsets.clear();
    std::fill(std::begin(m_symbolCounts), std::end(m_symbolCounts), 0);
    std::fill(std::begin(m_distanceCounts), std::end(m_distanceCounts), 0);
    std::fill(std::begin(m_offsetCounts), std::end(m_offsetCounts), 0);
    m_lastCopies = 0;
}

// The whole reference by its first six bytes.
class ReferenceIndex {
public:
    ReferenceIndex(const u8* data, u32 size) : m_data(data), m_size(size), m_head(HeadSize, -1), m_back(size) {
        for (u32 i = 0; i + ShortestReference < size; ++i) {
            s32& head = m_head[Hash(data + i)];
            m_back[i] = head;
            head = s32(i);
        }
    }

    Match Search(const u8* data, u32 position, u32 size) const {
        Match found;
        if (position + ShortestReference > size)
            return found;
        const u8* here = data + position;
        u32 best = ShortestReference - 1;
        u32 count = 1;
        for (s32 place = m_head[Hash(here)]; place >= 0; place = m_back[place], ++count) {
            if ((count % SearchStep == 0 && (best > GoodReference || count == SearchLimit)) || position + best >= size)
                break;
            const u8* there = m_data + place;
            if (place + best >= m_size || !MayBeat(there, here, best))
                continue;
            u32 length =
                MatchLength(there, here, 0, std::min({LongestReference, m_size - u32(place), size - position}));
            if (length > best) {
                found = {length, u32(place)};
                best = length;
                if (best == LongestReference)
                    break;
            }
        }
        return found;
    }

private:
    static constexpr u32 HeadSize = 1 << 18;

    static u32 Hash(const u8* p) {
        u32 sum = 0;
        for (u32 i = 0; i < ShortestReference; ++i)
            sum += HashByteTable[p[i]];
        return sum % HeadSize;
    }

    const u8* m_data;
    u32 m_size;
    std::vector<s32> m_head;
    std::vector<s32> m_back;
};

} // namespace

void CmpDictPlain(CmpBitWriter& out, const u8* data, u32 size) {
    out.Write(ShortestCopy - 1, 4);
    auto history = std::make_unique<History>(data, size);
    Block block(out, false);

    Match pending;              // starts one byte back, and waits for a longer one to start here
    for (u32 i = 0; i < size && !out.IsFull();) {
        Match match = history->Search(i, pending.length);
        if (pending.length && pending.length >= match.length) {
            block.Copy(pending.length, pending.place);
            u32 next = i + pending.length - 1;
            history->Add(i, next);
            i = next;
            pending = {};
            continue;
        }
        if (pending.length)
            block.Literal(data[i - 1]);
        else if (!match.length)
            block.Literal(data[i]);
        history->Add(i);
        pending = match;
        ++i;
    }
    if (pending.length)
        block.Copy(pending.length, pending.place);
    block.Write();
}

void CmpDictReference(CmpBitWriter& out, const u8* data, u32 size, const u8* reference, u32 referenceSize) {
    out.Write(ShortestCopy - 1, 4);
    out.Write(ShortestReference - 1, 4);
    auto history = std::make_unique<History>(data, size);
    ReferenceIndex index(reference, referenceSize);
    Block block(out, true);

    // expected is where the reference would go on if it followed the output.
    s32 expected = 0, lastPlace = 0;
    struct { Match match; bool reference; s32 offset, expected; } pending = {};
    auto emit = [&] {
        if (pending.reference) {
            block.ReferenceCopy(pending.match.length, pending.offset);
            lastPlace = s32(pending.match.place);
        } else {
            block.Copy(pending.match.length, pending.match.place);
        }
        expected = pending.expected;
    };
    for (u32 i = 0; i < size && !out.IsFull();) {
        Match known = index.Search(data, i, size);
        Match match = history->Search(i, std::max(pending.match.length, known.length ? known.length - 1 : 0));
        u32 length = std::max(match.length, known.length);
        if (pending.match.length && pending.match.length >= length) {
            emit();
            u32 next = i + pending.match.length - 1;
            history->Add(i, next);
            i = next;
            pending = {};
            continue;
        }
        if (pending.match.length)
            block.Literal(data[i - 1]);
        else if (!length)
            block.Literal(data[i]);
        history->Add(i);
        if (match.length >= known.length) {
            pending = {match, false, 0, expected + s32(match.length)};
        } else {
            s32 place = s32(known.place);
            bool near = std::abs(place - lastPlace) < s32(LongestReference) + 1;
            pending = {known, true, place - expected, (near ? place : expected) + s32(known.length)};
        }
        ++expected;
        ++i;
    }
    if (pending.match.length)
        emit();
    block.Write();
}
