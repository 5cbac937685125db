#include "Engine/Terrain/TrnTable.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

struct Tables {
    u16     vertexIndices[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE];
    TrnNode nodes[TRN_NODE_COUNT];
    std::array<u8, 4> childOrders[TRN_INNER_NODE_COUNT];        // which child is first, second ... along the curve

    Tables() {
        BuildNodes();
        OrderChildren();
        NumberVertices();
    }

    void BuildNodes() {
        nodes[0] = {0, 0, TRN_CHUNK_CELLS};
        for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n)
            for (u32 k = 0; k < 4; ++k) {
                const TrnPoint corner = nodes[n].Point(k % 2, k / 2);
                nodes[4 * n + 1 + k] = {corner.x, corner.y, u8(nodes[n].size / 2)};
            }
    }

    // The nodes are ordered along a Moore curve: four Hilbert curves, each of them rotated so that it ends where the
    // next one begins. An order lists the four children along the curve. They are numbered like this:
    //
    //     +---+---+
    //     | 0 | 1 |        {2, 0, 1, 3} goes up on the left and down on the right.
    //     +---+---+
    //     | 2 | 3 |
    //     +---+---+
    void OrderChildren() {
        childOrders[0] = {0, 1, 3, 2};                          // clockwise around the chunk
        childOrders[1] = childOrders[2] = {2, 0, 1, 3};         // the upper half of the chunk, from left to right
        childOrders[3] = childOrders[4] = {1, 3, 2, 0};         // the lower half, from right to left
        for (u32 n = 1; 4 * n + 1 < TRN_INNER_NODE_COUNT; ++n) {
            const u32 firstChild = 4 * n + 1;
            // The two middle children have the same order as their parent. The first and the last one are mirrored
            // along a diagonal, which exchanges the two numbers that aren't on that diagonal. The children of
            // {2, 0, 1, 3}, for example, have the orders {2, 3, 1, 0}, {2, 0, 1, 3}, {2, 0, 1, 3} and {1, 0, 2, 3}.
            const auto [first, second, third, last] = childOrders[n];
            childOrders[firstChild + first] = {first, last, third, second};
            childOrders[firstChild + second] = childOrders[n];
            childOrders[firstChild + third] = childOrders[n];
            childOrders[firstChild + last] = {third, second, first, last};
        }
    }

    // Numbers the vertices in the order in which they are needed if all triangles of the chunk are halved repeatedly.
    void NumberVertices() {
        constexpr u16 none = 0xFFFF;
        std::fill_n(&vertexIndices[0][0], TRN_CHUNK_VERTEX_COUNT, none);
        u16 nextIndex = 0;
        const auto number = [&](const TrnPoint& p) {
            if (vertexIndices[p.y][p.x] == none)
                vertexIndices[p.y][p.x] = nextIndex++;
        };
        const TrnNode& chunk = nodes[0];
        for (const TrnPoint& corner : {chunk.Point(0, 2), chunk.Point(0, 0), chunk.Point(2, 0), chunk.Point(2, 2)})
            number(corner);
        std::vector<TrnTriangle> triangles = {chunk.Root(0), chunk.Root(1)};
        for (u32 level = 0; triangles[0].CanSplit(); ++level) {
            std::vector<TrnTriangle> children;
            for (const TrnTriangle& triangle : triangles) {
                number(triangle.Middle());
                children.insert(children.end(), {triangle.Child(0, level), triangle.Child(1, level)});
            }
            triangles = std::move(children);
        }
    }
};

const Tables& GetTables() {
    static const Tables tables;
    return tables;
}

} // namespace

u16 TrnTableVertexIndex(const TrnPoint& point) { return GetTables().vertexIndices[point.y][point.x]; }
const TrnNode& TrnTableNode(u32 node) { return GetTables().nodes[node]; }
u32 TrnTableChildInOrder(u32 node, u32 index) { return 4 * node + 1 + GetTables().childOrders[node][index]; }
