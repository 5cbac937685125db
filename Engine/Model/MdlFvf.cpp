/*
 * Converts between the vertex format of model files and the renderer's, and packs separate
 * component arrays into interleaved vertices. Both the writer and the comparison of texture
 * coordinates expect a renderer format, so a word from MdlFvfBuild has to pass through
 * MdlFvfToRenderer first. Nothing is kept between calls.
 */
#include "Engine/Model/MdlFvf.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

enum : MdlFvfWord { MDL_FVF_TEX0 = 0x10, MDL_FVF_TANGENT = 0x1000, MDL_FVF_BINORMAL = 0x2000 };

// Components lie in a vertex in the order of their bits, so the size of a format with just the
// lower bits is the offset. `component` must be a single bit.
u32 GetComponentOffset(FvfWord format, FvfWord component) { return GrFvfGetVertexSize(format & (component - 1)); }

template <typename T>
void WriteComponent(u8* vertices, FvfWord format, FvfWord component, std::span<const T> values) {
    if (!(format & component))
        return;
    const u32 stride = GrFvfGetVertexSize(format);
    u8* out = vertices + GetComponentOffset(format, component);
    // The count comes from `values`, not from the buffer, so more values than vertices would write
    // past its end.
    for (const T& value : values) {
        std::memcpy(out, &value, sizeof(T));
        out += stride;
    }
}

// Returns the group of each vertex. Vertices after the last run belong to the first group.
std::vector<u32> ExpandGroupRuns(std::span<const u16> groupRuns, u32 vertexCount) {
    std::vector<u32> groups(vertexCount);
    u32 vertex = 0;
    for (u32 group = 0; group < groupRuns.size(); ++group) {
        // Runs are cut off at the vertex count: runs of 2, 0 and 3 with 4 vertices give groups 0,
        // 0, 2, 2.
        const u32 end = std::min<u32>(vertex + groupRuns[group], vertexCount);
        while (vertex < end)
            groups[vertex++] = group;
    }
    return groups;
}

}  // namespace

FvfWord MdlFvfToRenderer(MdlFvfWord format) {
    // For example, 0x1011 (position, one set, tangent) becomes 0x111. Bits above 13 are dropped.
    return (format & 0xF) | (format >> 12 & 3) << 4 | (format >> 4 & 0xFF) << 8;
}

MdlFvfWord MdlFvfBuild(bool withNormal, bool withTangent, bool withBinormal, bool withGroups, u32 texSets) {
    // A ninth set would take bit 12, which means a tangent.
    ASSERT(texSets <= 8);
    // The position, the normal and the bone group have the same bits as in the renderer's format.
    MdlFvfWord format = GR_FVF_POSITION;
    for (u32 set = 0; set < texSets; ++set)
        format |= MDL_FVF_TEX0 << set;
    if (withNormal)
        format |= GR_FVF_NORMAL;
    if (withGroups)
        format |= GR_FVF_BLEND_INDEX;
    if (withTangent)
        format |= MDL_FVF_TANGENT;
    if (withBinormal)
        format |= MDL_FVF_BINORMAL;
    return format;
}

void MdlFvfWriteVertices(u8* out, FvfWord format, u32 vertexCount, const MdlFvfSource& source) {
    WriteComponent(out, format, GR_FVF_POSITION, source.positions.first(vertexCount));
    WriteComponent(out, format, GR_FVF_NORMAL, source.normals);
    WriteComponent(out, format, GR_FVF_TANGENT, source.tangents);
    WriteComponent(out, format, GR_FVF_BINORMAL, source.binormals);
    // With 100 vertices, set 1 starts at element 100.
    for (u32 set = 0; set < GrFvfGetTexSetCount(format); ++set)
        WriteComponent(out, format, GR_FVF_TEX0 << set,
                       source.texCoords.subspan(size_t(set) * vertexCount, vertexCount));
    const std::vector<u32> groups = ExpandGroupRuns(source.groupRuns, vertexCount);
    WriteComponent(out, format, GR_FVF_BLEND_INDEX, std::span<const u32>(groups));
}

bool MdlFvfTexCoordsEqual(FvfWord format, const u8* a, const u8* b) {
    ASSERT(format & GR_FVF_TEX_MASK);
    constexpr f32 tolerance = 1 / 256.f;
    // The texture coordinates are at the end of a vertex.
    const u32 vertexSize = GrFvfGetVertexSize(format);
    for (u32 offset = GetComponentOffset(format, GR_FVF_TEX0); offset < vertexSize; offset += sizeof(f32)) {
        f32 x, y;
        std::memcpy(&x, a + offset, sizeof(x));
        std::memcpy(&y, b + offset, sizeof(y));
        // Negated so that NaN counts as different.
        if (!(std::fabs(x - y) <= tolerance))
            return false;
    }
    return true;
}
