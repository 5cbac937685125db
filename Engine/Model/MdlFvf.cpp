#include "Engine/Model/MdlFvf.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

enum : MdlFvfWord { MDL_FVF_TEX0 = 0x10, MDL_FVF_TANGENT = 0x1000, MDL_FVF_BINORMAL = 0x2000 };

u32 OffsetOf(FvfWord word, FvfWord component) { return GrFvfGetVertexSize(word & (component - 1)); }

template <typename T>
void Spread(u8* out, FvfWord word, FvfWord component, std::span<const T> values) {
    if (!(word & component))
        return;
    const u32 stride = GrFvfGetVertexSize(word);
    out += OffsetOf(word, component);
    for (const T& value : values) {
        std::memcpy(out, &value, sizeof(T));
        out += stride;
    }
}

}  // namespace

FvfWord MdlFvfToRenderer(MdlFvfWord word) {
    return (word & 0xF) | (word >> 12 & 3) << 4 | (word >> 4 & 0xFF) << 8;
}

MdlFvfWord MdlFvfBuild(bool withNormal, bool withTangent, bool withBinormal, bool withGroups, u32 texSets) {
    ASSERT(texSets <= 8);
    MdlFvfWord word = GR_FVF_POSITION | MDL_FVF_TEX0 * ((1u << texSets) - 1);
    if (withNormal)
        word |= GR_FVF_NORMAL;
    if (withGroups)
        word |= GR_FVF_BLEND_INDEX;
    if (withTangent)
        word |= MDL_FVF_TANGENT;
    if (withBinormal)
        word |= MDL_FVF_BINORMAL;
    return word;
}

void MdlFvfWriteVertices(u8* out, FvfWord word, u32 vertexCount, const MdlFvfSource& source) {
    Spread(out, word, GR_FVF_POSITION, source.positions.first(vertexCount));
    Spread(out, word, GR_FVF_NORMAL, source.normals);
    Spread(out, word, GR_FVF_TANGENT, source.tangents);
    Spread(out, word, GR_FVF_BINORMAL, source.binormals);
    for (u32 set = 0; set < GrFvfGetTexSetCount(word); ++set)
        Spread(out, word, GR_FVF_TEX0 << set, source.texCoords.subspan(size_t(set) * vertexCount, vertexCount));

    // Vertices that no run covers belong to the first group.
    std::vector<u32> groups(vertexCount);
    u32 vertex = 0;
    for (u32 group = 0; group < source.groupRuns.size(); ++group) {
        const u32 end = std::min<u32>(vertex + source.groupRuns[group], vertexCount);
        while (vertex < end)
            groups[vertex++] = group;
    }
    Spread(out, word, GR_FVF_BLEND_INDEX, std::span<const u32>(groups));
}

bool MdlFvfTexCoordsEqual(FvfWord word, const u8* a, const u8* b) {
    ASSERT(word & GR_FVF_TEX_MASK);
    constexpr f32 tolerance = 1 / 256.f;
    const u32 end = GrFvfGetVertexSize(word);
    for (u32 at = OffsetOf(word, GR_FVF_TEX0); at < end; at += sizeof(f32)) {
        f32 x, y;
        std::memcpy(&x, a + at, sizeof(x));
        std::memcpy(&y, b + at, sizeof(y));
        if (!(std::fabs(x - y) <= tolerance))
            return false;
    }
    return true;
}
