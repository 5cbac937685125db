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
    u32 lengthCounts[CmpMaxCodeLength + 1] = {};
    for (u32 i = 0; i < count; ++i)
        ++lengthCounts[lengths[i]];

    // The largest free code of each length, or -1 if there is none left.
    s64 nextCode[CmpMaxCodeLength + 1] = {};
    s64 largestFree = 0;
    for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
        largestFree = 2 * largestFree + 1;
        nextCode[length] = largestFree;
        largestFree -= lengthCounts[length];
        if (largestFree < -1)
            return false;
    }
    for (u32 i = 0; i < count; ++i)
        codes[i] = lengths[i] ? CmpCode{u32(nextCode[lengths[i]]--), lengths[i]} : CmpCode{0, 0};
    return true;
}

u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths) {
    ASSERT(count <= 0xFFFF);
    while (count && !frequencies[count - 1])
        --count;
    std::memset(lengths, 0, count);

    // The symbols that occur, from the most frequent to the rarest. Equally frequent ones are sorted by number.
    struct Leaf { u32 frequency; u32 symbol; };
    std::vector<Leaf> leaves;
    leaves.reserve(count);
    for (u32 i = 0; i < count; ++i)
        if (frequencies[i])
            leaves.push_back({frequencies[i], i});
    u32 leafCount = u32(leaves.size());
    if (leafCount < 2)
        return count;
    std::sort(leaves.begin(), leaves.end(), [](const Leaf& a, const Leaf& b) {
        return a.frequency != b.frequency ? a.frequency > b.frequency : a.symbol < b.symbol;
    });

    // The nodes of the Huffman tree, in ascending order of weight. Each step adds either the rarest remaining leaf, or
    // a parent for the two lightest nodes that don't have one yet.
    struct Node { u64 weight; u32 parent; bool isLeaf; };
    std::vector<Node> nodes;
    const u32 nodeCount = 2 * leafCount - 1;
    nodes.reserve(nodeCount);
    u32 remainingLeaves = leafCount;
    auto addLeaf = [&] { nodes.push_back({leaves[--remainingLeaves].frequency, 0, true}); };
    addLeaf();
    addLeaf();
    for (u32 firstRoot = 0; nodes.size() < nodeCount;) {
        bool hasPair = nodes.size() - firstRoot >= 2;
        u64 pairWeight = hasPair ? nodes[firstRoot].weight + nodes[firstRoot + 1].weight : 0;
        if (!hasPair || (remainingLeaves && pairWeight >= leaves[remainingLeaves - 1].frequency)) {
            addLeaf();
        } else {
            nodes[firstRoot].parent = nodes[firstRoot + 1].parent = u32(nodes.size());
            nodes.push_back({pairWeight, 0, false});
            firstRoot += 2;
        }
    }

    std::vector<u32> depths(nodes.size(), 0);
    std::vector<u32> leavesAtDepth(leafCount + 1, 0);
    for (u32 i = u32(nodes.size()) - 1; i-- > 0;)
        depths[i] = depths[nodes[i].parent] + 1;
    for (u32 i = 0; i < nodes.size(); ++i)
        leavesAtDepth[depths[i]] += nodes[i].isLeaf;

    // Move leaves that are too deep, in pairs: one replaces their parent, the other becomes the sibling of a leaf that
    // is higher in the tree.
    for (u32 depth = leafCount; depth > CmpMaxCodeLength; --depth) {
        while (leavesAtDepth[depth]) {
            u32 newDepth = depth - 2;
            while (!leavesAtDepth[newDepth])
                --newDepth;
            leavesAtDepth[depth] -= 2;
            leavesAtDepth[depth - 1] += 1;
            leavesAtDepth[newDepth] -= 1;
            leavesAtDepth[newDepth + 1] += 2;
        }
    }

    // The most frequent symbols get the shortest codes.
    u32 leafIndex = 0;
    for (u32 depth = 1; leafIndex < leafCount; ++depth)
        for (u32 i = 0; i < leavesAtDepth[depth]; ++i)
            lengths[leaves[leafIndex++].symbol] = u8(depth);
    return count;
}

static const CmpCode* GetRunCodes() {
    static const auto codes = [] {
        std::array<CmpCode, 256> result;
        ASSERT(CmpAssignCodes(CmpRunLengths, 256, result.data()));
        return result;
    }();
    return codes.data();
}

void CmpWriteCodeTable(CmpBitWriter& output, const u32* frequencies, u32 count, CmpCode* codes) {
    u8 lengths[CmpReferenceSymbols];
    ASSERT(count <= CmpReferenceSymbols);
    u32 codedCount = CmpBuildLengths(frequencies, count, lengths);
    ASSERT(CmpAssignCodes(lengths, codedCount, codes));

    const CmpCode* runCodes = GetRunCodes();
    output.Write(codedCount, 16);
    for (u32 remainingCount = codedCount; remainingCount;) {
        u8 length = lengths[remainingCount - 1];
        u32 repeats = 1;
        while (repeats < 8 && repeats < remainingCount && lengths[remainingCount - 1 - repeats] == length)
            ++repeats;
        const CmpCode& code = runCodes[length + (repeats - 1) * 32];
        output.Write(code.bits, code.length);
        remainingCount -= repeats;
    }
}
