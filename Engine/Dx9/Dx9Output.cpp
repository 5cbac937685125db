#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>

// Brings the renderer's geometry into buffers.

namespace {

constexpr FvfWord FRAME = GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;

// What the vertices need for a material. A packed frame has all vectors in a third of the room.
FvfWord WantedFormat(FvfWord source, u32 materialFlags) {
    FvfWord wanted = source;
    bool isLit = materialFlags & GR_MAT_LIT && !(source & GR_FVF_DIFFUSE);
    if (isLit || materialFlags & GR_MAT_CAMERA_VECTORS)
        wanted |= GR_FVF_NORMAL;
    if (materialFlags & GR_MAT_TANGENT_FRAME || source & GR_FVF_PACKED_FRAME)
        wanted |= GR_FVF_PACKED_FRAME;
    return wanted & GR_FVF_PACKED_FRAME ? wanted & ~FRAME : wanted;
}

bool HasAll(FvfWord format, FvfWord wanted) {
    return !(wanted & ~(format & GR_FVF_PACKED_FRAME ? format | FRAME : format));
}

u32 CountMatrices(const void* vertices, u32 count, FvfWord word) {
    if (!(word & GR_FVF_BLEND_INDEX))
        return 1;
    u32 stride = GrFvfGetVertexSize(word), highest = 0;
    const u8* at = static_cast<const u8*>(vertices) + GrFvfGetVertexSize(GR_FVF_POSITION);
    for (u32 i = 0; i < count; ++i, at += stride) {
        u32 index;
        std::memcpy(&index, at, sizeof(index));
        highest = std::max(highest, index);
    }
    return highest + 1;
}

// What is kept of an object goes with it: the next one may get its id.
template <typename Set>
Set& Entry(const DdiDeviceContext& context, std::vector<Set>& sets, GrIdType type, u32 id) {
    if (sets.size() <= id)
        sets.resize(id + 1);
    GrIdMarkDevice(context.deviceId, type, id);
    return sets[id];
}

// The range goes unless all of it could be written.
template <typename Write>
DxBufferAlloc Fill(DdiDeviceContext& context, DxBufferAlloc range, Write write) {
    void* data = range ? Dx9BufferLock(context, range) : nullptr;
    if (!data) {
        Dx9BufferFreeLater(context, range);
        return {};
    }
    write(data);
    Dx9BufferUnlock(context, range);
    return range;
}

// Farthest first. Depths are those of the vertices.
void Dx9BufferSortTriangles(const DdiDraw& draw, u32 indexCount, u16* indices) {
    u32 vertexCount;
    const void* vertices;
    FvfWord word;
    GrGeosetGetInfo(draw.vertexSetId, vertexCount, vertices, word);
    static std::vector<f32> depths;               // these keep their room
    depths.resize(vertexCount);
    GrFvfVertexDepths(depths.data(), vertices, word, vertexCount,
                      GrTransGetSortPlanes(draw.snapshotId, draw.modelId, draw.transformIndex));

    struct Triangle {
        f32 depth;
        u16 corners[3];
    };
    static std::vector<Triangle> triangles;
    triangles.clear();
    for (u32 i = 0; i + 3 <= indexCount; i += 3) {
        const u16* c = indices + i;
        f32 a = depths[c[0]], b = depths[c[1]], d = depths[c[2]];
        f32 depth = draw.flags & DX_DRAW_SORT_NEAREST ? std::min({a, b, d})
                  : draw.flags & DX_DRAW_SORT_CENTRE  ? a + b + d
                                                      : std::max({a, b, d});
        triangles.push_back({depth, {c[0], c[1], c[2]}});
    }
    std::sort(triangles.begin(), triangles.end(), [](const Triangle& a, const Triangle& b) {
        return a.depth != b.depth ? a.depth > b.depth
                                  : std::lexicographical_compare(a.corners, a.corners + 3, b.corners, b.corners + 3);
    });
    for (const Triangle& triangle : triangles)
        indices = std::copy(triangle.corners, triangle.corners + 3, indices);
}

// Geometry that names vertices it doesn't have would read, and skin, whatever lies there.
bool CheckIndices(Dx9Buffers::IndexSet& set, const DdiDraw& draw) {
    if (set.isChecked)
        return set.isUsable;
    u32 indexCount, setVertices;
    u16* indices;
    const void* vertices;
    FvfWord word;
    GrGeosetGetIndexInfo(draw.geometryId, indexCount, indices, set.vertexCount);
    GrGeosetGetInfo(draw.vertexSetId, setVertices, vertices, word);
    set.isChecked = true;
    set.isUsable = indexCount > 0 && set.vertexCount <= setVertices &&
                   std::all_of(indices, indices + indexCount, [&](u16 index) { return index < set.vertexCount; });
    if (!set.isUsable)
        LogPrintf(LOG_ERROR, "Geoset %u names vertices beyond its %u.", draw.geometryId, setVertices);
    return set.isUsable;
}

DxBufferAlloc OutputIndices(DdiDeviceContext& context, Dx9Buffers::IndexSet& set, const DdiDraw& draw) {
    bool sorts = draw.flags & DX_DRAW_SORT;
    if (!sorts && Dx9BufferIsValid(context, set.range))
        return set.range;
    u32 indexCount, vertexCount;
    u16* indices;
    GrGeosetGetIndexInfo(draw.geometryId, indexCount, indices, vertexCount);
    if (sorts)
        Dx9BufferSortTriangles(draw, indexCount, indices);
    DxBufferAlloc range = Fill(context, Dx9BufferAllocIndices(context, indexCount, sorts),
                               [&](void* out) { std::copy(indices, indices + indexCount, static_cast<u16*>(out)); });
    // Another order of the indices makes the kept copy stale.
    Dx9BufferFreeLater(context, set.range);
    if (range && !sorts)
        set.range = range;
    return range;
}

// Moved to the world here, because the device has no room for so many matrices.
DxBufferAlloc OutputSkinned(DdiDeviceContext& context, const DdiDraw& draw, u32 matrixCount, FvfWord format, u32 count,
                            const void* vertices, FvfWord source) {
    u32 available;
    GrTransGetWorldMatrices(draw.modelId, draw.transformIndex, available);
    if (matrixCount > available) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, draw.vertexSetId, "Vertex set %u names %u matrices of %u.",
                      draw.vertexSetId, matrixCount, available);
        return {};
    }
    const GrMatrix34* matrices = GrTransGetMatrices(draw.modelId, draw.transformIndex);
    return Fill(context, Dx9BufferAllocVertices(context, GrFvfGetVertexSize(format), count, true),
                [&](void* out) { ConvertFvfPacked(out, format, vertices, source, count, matrices); });
}

}  // namespace

void Dx9BufferOutputGeoset(DdiDeviceContext& context, u32 materialFlags, const DdiDraw& draw, Dx9Geometry& out) {
    Dx9Buffers::IndexSet& indexSet = Entry(context, context.buffers.indexSets, GR_ID_GEOSET, draw.geometryId);
    Dx9Buffers::VertexSet& set = Entry(context, context.buffers.vertexSets, GR_ID_VERTEX_SET, draw.vertexSetId);
    if (!CheckIndices(indexSet, draw))
        return;
    out.vertexCount = indexSet.vertexCount;

    if (Dx9BufferIsValid(context, set.range) && HasAll(set.format, WantedFormat(set.source, materialFlags))) {
        out.vertices = set.range;
        out.format = set.format;
    } else {
        u32 count;
        const void* vertices;
        FvfWord source;
        GrGeosetGetInfo(draw.vertexSetId, count, vertices, source);
        if (!set.matrixCount)
            set.matrixCount = CountMatrices(vertices, count, source);
        out.format = WantedFormat(source, materialFlags);
        if (source & GR_FVF_BLEND_INDEX &&
            (context.adapter.compat & DX9_COMPAT_SKIN_ON_CPU || set.matrixCount > context.boneCount)) {
            out.format &= ~u32(GR_FVF_BLEND_INDEX);
            out.isInWorld = true;
            out.vertices =
                OutputSkinned(context, draw, set.matrixCount, out.format, indexSet.vertexCount, vertices, source);
        } else {
            // With what an earlier material needed: two materials of one geoset shall not replace each other's copy.
            if (set.format)
                out.format = WantedFormat(out.format | set.format, 0);
            out.vertices = Fill(context, Dx9BufferAllocVertices(context, GrFvfGetVertexSize(out.format), count, false),
                                [&](void* to) { ConvertFvfPacked(to, out.format, vertices, source, count, nullptr); });
            Dx9BufferFreeLater(context, set.range);
            if (out.vertices) {
                set.range = out.vertices;
                set.format = out.format;
                set.source = source;
            }
        }
    }
    out.indices = OutputIndices(context, indexSet, draw);
    if (!out.indices)
        out.vertices = {};
    if (out.vertices)
        GrPerfAdd(out.isInWorld ? GR_PERF_VERTICES_SKINNED : GR_PERF_VERTICES, out.vertices.count);
}

void Dx9BufferOutputDynaset(DdiDeviceContext& context, const DdiDraw& draw, Dx9Geometry& out) {
    out.format = GrDynGetVertexFormat(draw.geometryId);
    out.vertexCount = GrDynGetVertexCount(draw.geometryId);
    u32 indexCount = GrDynGetIndexCount(draw.geometryId);
    if (!out.vertexCount)
        return;
    const GrMatrix34* matrices = GrTransGetMatrices(draw.modelId, draw.transformIndex);
    auto write = [&](void* vertices, void* indices) {
        GrDynOutput(out.vertexCount, vertices, out.format, indexCount, static_cast<u16*>(indices), draw.geometryId,
                    draw.snapshotId, matrices, out.isInWorld, draw.flags);
    };
    DxBufferAlloc vertices = Dx9BufferAllocVertices(context, GrFvfGetVertexSize(out.format), out.vertexCount, true);
    if (!indexCount) {
        out.vertices = Fill(context, vertices, [&](void* to) { write(to, nullptr); });
        return;
    }
    out.indices = Fill(context, Dx9BufferAllocIndices(context, indexCount, true), [&](void* indices) {
        out.vertices = Fill(context, vertices, [&](void* to) { write(to, indices); });
    });
    if (!out.indices)
        out.vertices = {};
}
