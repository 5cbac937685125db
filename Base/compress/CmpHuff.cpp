#include "Base/compress/CmpHuff.h"

#include <algorithm>
#include <cstring>

void CmpBitWriter::Store(u32 word) {
    if (m_next == m_end) {
        m_full = true;
        return;
    }
    std::memcpy(m_next, &word, 4);
    m_next += 4;
}

bool CmpAssignCodes(const u8* lengths, u32 count, CmpCode* codes) {
    u32 counts[CmpMaxCodeLength + 1] = {};
    for (u32 i = 0; i < count; ++i)
        ++counts[lengths[i]];

    // The first free code of each length; -1 when a shorter length took the last one.
    s64 next[CmpMaxCodeLength + 1] = {};
    s64 free = 0;
    for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
        free = 2 * free + 1;
        next[length] = free;
        free -= counts[length];
        if (free < -1)
            return false;
    }
    for (u32 i = 0; i < count; ++i)
        codes[i] = lengths[i] ? CmpCode{u32(next[lengths[i]]--), lengths[i]} : CmpCode{0, 0};
    return true;
}

u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths) {
    ASSERT(count <= 0xFFFF);
    while (count && !frequencies[count - 1])
        --count;
    std::memset(lengths, 0, count);

    // Most frequent first, equal ones by symbol.
    struct Leaf { u32 frequency; u32 symbol; };
    std::vector<Leaf> leaves;
    leaves.reserve(count);
    for (u32 i = 0; i < count; ++i)
        if (frequencies[i])
            leaves.push_back({frequencies[i], i});
    u32 used = u32(leaves.size());
    if (used < 2)
        return count;
    std::sort(leaves.begin(), leaves.end(), [](const Leaf& a, const Leaf& b) {
        return a.frequency != b.frequency ? a.frequency > b.frequency : a.symbol < b.symbol;
    });

    // Leaves from the rarest on and the pairs made of them, in the order in which they are joined.
    struct Node { u64 weight; u32 parent; bool leaf; };
    std::vector<Node> nodes;
    nodes.reserve(2 * used - 1);
    u32 rarest = used;
    auto takeLeaf = [&] { nodes.push_back({leaves[--rarest].frequency, 0, true}); };
    takeLeaf();
    takeLeaf();
    for (u32 open = 0; nodes.size() < 2 * used - 1;) {
        bool pair = nodes.size() - open >= 2;
        u64 sum = pair ? nodes[open].weight + nodes[open + 1].weight : 0;
        if (!pair || (rarest && sum >= leaves[rarest - 1].frequency)) {
            takeLeaf();
        } else {
            nodes[open].parent = nodes[open + 1].parent = u32(nodes.size());
            nodes.push_back({sum, 0, false});
            open += 2;
        }
    }

    std::vector<u32> depths(nodes.size(), 0);
    std::vector<u32> atDepth(used + 1, 0);
    for (u32 i = u32(nodes.size()) - 1; i-- > 0;)
        depths[i] = depths[nodes[i].parent] + 1;
    for (u32 i = 0; i < nodes.size(); ++i)
        atDepth[depths[i]] += nodes[i].leaf;

    // Too deep: one leaf of a pair takes its parent's place, the other moves beside a leaf further up.
    for (u32 depth = used; depth > CmpMaxCodeLength; --depth) {
        while (atDepth[depth]) {
            u32 higher = depth - 2;
            while (!atDepth[higher])
                --higher;
            atDepth[depth] -= 2;
            atDepth[depth - 1] += 1;
            atDepth[higher] -= 1;
            atDepth[higher + 1] += 2;
        }
    }

    u32 rank = 0;
    for (u32 depth = 1; rank < used; ++depth)
        for (u32 i = 0; i < atDepth[depth]; ++i)
            lengths[leaves[rank++].symbol] = u8(depth);
    return count;
}

static const CmpCode* RunCodes() {
    static const auto codes = [] {
        std::array<CmpCode, 256> made;
        ASSERT(CmpAssignCodes(CmpRunLengths, 256, made.data()));
        return made;
    }();
    return codes.data();
}

void CmpWriteCode(CmpBitWriter& out, const u32* frequencies, u32 count, CmpCode* codes) {
    u8 lengths[CmpReferenceSymbols];
    ASSERT(count <= CmpReferenceSymbols);
    u32 covered = CmpBuildLengths(frequencies, count, lengths);
    ASSERT(CmpAssignCodes(lengths, covered, codes));

    const CmpCode* runCodes = RunCodes();
    out.Write(covered, 16);
    for (u32 left = covered; left;) {
        u32 run = 1;
        while (run < 8 && run < left && lengths[left - 1 - run] == lengths[left - 1])
            ++run;
        const CmpCode& code = runCodes[lengths[left - 1] + (run - 1) * 32];
        out.Write(code.bits, code.length);
        left -= run;
    }
}
