#include "Base/compress/CmpHuff.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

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

    // Find the largest free code of each length: it is the largest one that the shorter lengths have left, with a 1 bit
    // appended. If they have used all codes, that is -1, and stays -1 for all further lengths.
    s64 nextCode[CmpMaxCodeLength + 1] = {};
    s64 largestFree = 0;
    for (u32 length = 1; length <= CmpMaxCodeLength; ++length) {
        largestFree = 2 * largestFree + 1;
        nextCode[length] = largestFree;
        largestFree -= lengthCounts[length];
        if (largestFree < -1)
            return false;               // more codes are needed than there are
    }
    for (u32 i = 0; i < count; ++i) {
        const u8 length = lengths[i];
        codes[i] = {0, length};
        if (length) {
            codes[i].bits = u32(nextCode[length]);
            --nextCode[length];
        }
    }
    return true;
}

namespace {
struct Leaf { u32 frequency; u32 symbol; };         // a symbol that occurs
struct Node { u64 weight; u32 parent; bool isLeaf; };
}

// Builds the Huffman tree for leaves that are sorted from the most frequent to the rarest. The result has the nodes in
// ascending order of weight, so parents come after their children, and the last node is the root.
static std::vector<Node> BuildTree(const std::vector<Leaf>& leaves) {
    std::vector<Node> nodes;
    const u32 leafCount = u32(leaves.size()), nodeCount = 2 * leafCount - 1;
    nodes.reserve(nodeCount);
    u32 remainingLeaves = leafCount;
    auto addLeaf = [&] {
        --remainingLeaves;
        nodes.push_back({leaves[remainingLeaves].frequency, 0, true});
    };
    addLeaf();
    addLeaf();

    // Each step adds what is lighter: the rarest remaining leaf, or a parent for the two lightest nodes without one.
    // The nodes without a parent begin at `firstWithoutParent`.
    u32 firstWithoutParent = 0;
    while (nodes.size() < nodeCount) {
        const bool hasPair = nodes.size() - firstWithoutParent >= 2;
        if (!hasPair) {
            addLeaf();
            continue;
        }
        // These references stay valid when a node is added, since space for all of them is reserved.
        Node &first = nodes[firstWithoutParent], &second = nodes[firstWithoutParent + 1];
        const u64 pairWeight = first.weight + second.weight;
        if (remainingLeaves && pairWeight >= leaves[remainingLeaves - 1].frequency) {
            addLeaf();
            continue;
        }
        first.parent = second.parent = u32(nodes.size());
        nodes.push_back({pairWeight, 0, false});
        firstWithoutParent += 2;
    }
    return nodes;
}

// Returns how many leaves of the tree are at each depth.
static std::vector<u32> CountLeavesAtDepths(const std::vector<Node>& nodes, size_t leafCount) {
    // Go from the root, whose depth is 0, to the first node, so that the depth of each parent is known before the
    // depths of its children.
    std::vector<u32> depths(nodes.size(), 0);
    for (size_t i = nodes.size() - 1; i-- > 0;)
        depths[i] = depths[nodes[i].parent] + 1;
    std::vector<u32> leavesAtDepth(leafCount + 1, 0);
    for (size_t i = 0; i < nodes.size(); ++i)
        if (nodes[i].isLeaf)
            ++leavesAtDepth[depths[i]];
    return leavesAtDepth;
}

// Moves leaves that are too deep, in pairs: one replaces their parent, the other becomes the sibling of a leaf that is
// higher in the tree.
static void LimitDepth(std::vector<u32>& leavesAtDepth) {
    for (u32 depth = u32(leavesAtDepth.size()) - 1; depth > CmpMaxCodeLength; --depth) {
        while (leavesAtDepth[depth]) {
            u32 siblingDepth = depth - 2;
            while (!leavesAtDepth[siblingDepth])
                --siblingDepth;
            leavesAtDepth[depth] -= 2;              // the pair leaves
            leavesAtDepth[depth - 1] += 1;          // one of them replaces the parent
            leavesAtDepth[siblingDepth] -= 1;       // the other one joins a leaf here,
            leavesAtDepth[siblingDepth + 1] += 2;   // and both are one level deeper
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
    std::vector<u32> leavesAtDepth = CountLeavesAtDepths(BuildTree(leaves), leaves.size());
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

// Returns how many lengths at the end of the array are equal, at most 8.
static u32 CountRepeats(const u8* lengths, u32 count) {
    const u8 last = lengths[count - 1];
    u32 repeats = 1;
    while (repeats < 8 && repeats < count && lengths[count - 1 - repeats] == last)
        ++repeats;
    return repeats;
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
        const u32 repeats = CountRepeats(lengths, remainingCount);
        const u32 run = lengths[remainingCount - 1] + 32 * (repeats - 1);
        output.Write(runCodes[run].bits, runCodes[run].length);
        remainingCount -= repeats;
    }
}
