#include "Engine/Terrain/TrnTable.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

struct Tables {
    u16     vertices[TRN_CHUNK_SIDE][TRN_CHUNK_SIDE];
    TrnNode nodes[TRN_NODES];
    std::array<u8, 4> orders[TRN_SPLIT_NODES];    // positions among the children

    Tables() {
        BuildNodes();
        NumberVertices();
    }

    // A Moore curve: four Hilbert curves, each turned so that it ends where the next one begins
    void BuildNodes() {
        nodes[0] = {0, 0, TRN_CHUNK_CELLS};
        orders[0] = {0, 1, 3, 2};
        orders[1] = orders[2] = {2, 0, 1, 3};
        orders[3] = orders[4] = {1, 3, 2, 0};
        for (u32 n = 0; n < TRN_SPLIT_NODES; ++n) {
            for (u32 k = 0; k < 4; ++k) {
                const TrnPoint corner = nodes[n].Point(k % 2, k / 2);
                nodes[4 * n + 1 + k] = {corner.x, corner.y, u8(nodes[n].size / 2)};
            }
            if (n == 0 || 4 * n + 1 >= TRN_SPLIT_NODES)
                continue;
            const auto [a, b, c, d] = orders[n];
            orders[4 * n + 1 + a] = {a, d, c, b};
            orders[4 * n + 1 + b] = orders[4 * n + 1 + c] = orders[n];
            orders[4 * n + 1 + d] = {c, b, a, d};
        }
    }

    // In the order in which halving the whole chunk again and again needs them
    void NumberVertices() {
        constexpr u16 NONE = 0xFFFF;
        std::fill_n(&vertices[0][0], TRN_CHUNK_VERTICES, NONE);
        u16 next = 0;
        const auto number = [&](const TrnPoint& p) {
            if (vertices[p.y][p.x] == NONE)
                vertices[p.y][p.x] = next++;
        };
        const TrnNode& all = nodes[0];
        for (const TrnPoint& corner : {all.Point(0, 2), all.Point(0, 0), all.Point(2, 0), all.Point(2, 2)})
            number(corner);
        std::vector<TrnTriangle> triangles = {all.Root(0), all.Root(1)};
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

const Tables& Get() {
    static const Tables tables;
    return tables;
}

} // namespace

u16 TrnTableVertex(const TrnPoint& point) { return Get().vertices[point.y][point.x]; }
const TrnNode& TrnTableNode(u32 node) { return Get().nodes[node]; }
u32 TrnTableChildInOrder(u32 node, u32 index) { return 4 * node + 1 + Get().orders[node][index]; }
