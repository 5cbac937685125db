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

namespace {
struct Leaf { u32 frequency; u32 symbol; };         // a symbol that occurs
}

// Builds the Huffman tree for leaves that are sorted from the most frequent to the rarest. Returns how many of them are
// at each depth.
static std::vector<u32> CountLeavesAtDepths(const std::vector<Leaf>& leaves) {
    // The nodes are in ascending order of weight. Each step adds either the rarest remaining leaf, or a parent for the
    // two lightest nodes that don't have one yet.
    struct Node { u64 weight; u32 parent; bool isLeaf; };
    std::vector<Node> nodes;
    const u32 leafCount = u32(leaves.size()), nodeCount = 2 * leafCount - 1;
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

    // The root is the last node, and parents come after their children.
    std::vector<u32> depths(nodes.size(), 0);
    for (u32 i = nodeCount - 1; i-- > 0;)
        depths[i] = depths[nodes[i].parent] + 1;
    std::vector<u32> leavesAtDepth(leafCount + 1, 0);
    for (u32 i = 0; i < nodeCount; ++i)
        leavesAtDepth[depths[i]] += nodes[i].isLeaf;
    return leavesAtDepth;
}

// Moves leaves that are too deep, in pairs: one replaces their parent, the other becomes the sibling of a leaf that is
// higher in the tree.
static void LimitDepth(std::vector<u32>& leavesAtDepth) {
    for (u32 depth = u32(leavesAtDepth.size()) - 1; depth > CmpMaxCodeLength; --depth) {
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
}

u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths) {
    ASSERT(count <= 0xFFFF);
    while (count && !frequencies[count - 1])
        --count;
    std::memset(lengths, 0, count);

    std::vector<Leaf> leaves;
    leaves.reserve(count);
    for (u32 i = 0; i < count; ++i)
        if (frequencies[i])
            leaves.push_back({frequencies[i], i});
    if (leaves.size() < 2)
        return count;               // a single symbol needs no bits
    std::sort(leaves.begin(), leaves.end(), [](const Leaf& a, const Leaf& b) {
        return a.frequency != b.frequency ? a.frequency > b.frequency : a.symbol < b.symbol;
    });
    std::vector<u32> leavesAtDepth = CountLeavesAtDepths(leaves);
    LimitDepth(leavesAtDepth);

    // The most frequent symbols get the shortest codes.
    u32 leafIndex = 0;
    for (u32 depth = 1; leafIndex < leaves.size(); ++depth)
        for (u32 i = 0; i < leavesAtDepth[depth]; ++i)
            lengths[leaves[leafIndex++].symbol] = u8(depth);
    return count;
}

// Returns the codes of the bytes that describe a code table.
static const CmpCode* GetRunCodes() {
    static const auto codes = [] {
        std::array<CmpCode, 256> result;
        const bool isValid = CmpAssignCodes(CmpRunLengths, 256, result.data());
        ASSERT(isValid);
        return result;
    }();
    return codes.data();
}

void CmpWriteCodeTable(CmpBitWriter& output, const u32* frequencies, u32 count, CmpCode* codes) {
    u8 lengths[CmpReferenceSymbols];
    ASSERT(count <= CmpReferenceSymbols);
    const u32 codedCount = CmpBuildLengths(frequencies, count, lengths);
    const bool isValid = CmpAssignCodes(lengths, codedCount, codes);
    ASSERT(isValid);

    // Write the lengths from the last to the first. Equal ones in a row share a byte (see CmpFormat.h).
    const CmpCode* runCodes = GetRunCodes();
    output.Write(codedCount, 16);
    for (u32 remainingCount = codedCount; remainingCount;) {
        const u8 length = lengths[remainingCount - 1];
        u32 repeats = 1;
        while (repeats < 8 && repeats < remainingCount && lengths[remainingCount - 1 - repeats] == length)
            ++repeats;
        const u32 run = length + 32 * (repeats - 1);
        output.Write(runCodes[run].bits, runCodes[run].length);
        remainingCount -= repeats;
    }
}
