#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrPerf.h"

#include <algorithm>

// Writes the renderer's geometry to buffers on the device.

namespace {

constexpr FvfWord TANGENT_FRAME = GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;

// Returns the vertex format that a material requires. GR_FVF_PACKED_FRAME stores the normal, tangent and binormal in a
// third of the space.
FvfWord GetRequiredFormat(FvfWord sourceFormat, u32 materialFlags) {
    FvfWord format = sourceFormat;
    bool isLit = materialFlags & GR_MAT_LIT && !(sourceFormat & GR_FVF_DIFFUSE);
    if (isLit || materialFlags & GR_MAT_CAMERA_VECTORS)
        format |= GR_FVF_NORMAL;
    if (materialFlags & GR_MAT_TANGENT_FRAME || sourceFormat & GR_FVF_PACKED_FRAME)
        format |= GR_FVF_PACKED_FRAME;
    return format & GR_FVF_PACKED_FRAME ? format & ~TANGENT_FRAME : format;
}

bool HasComponents(FvfWord format, FvfWord required) {
    return !(required & ~(format & GR_FVF_PACKED_FRAME ? format | TANGENT_FRAME : format));
}

// Returns the highest matrix index of the vertices plus 1.
u32 CountMatrices(const void* vertices, u32 count, FvfWord format) {
    if (!(format & GR_FVF_BLEND_INDEX))
        return 1;
    u32 stride = GrFvfGetVertexSize(format), maxIndex = 0;
    const u8* blendIndex = static_cast<const u8*>(vertices) + GrFvfGetVertexSize(GR_FVF_POSITION);
    for (u32 i = 0; i < count; ++i, blendIndex += stride) {
        u32 index;
        std::memcpy(&index, blendIndex, sizeof(index));
        maxIndex = std::max(maxIndex, index);
    }
    return maxIndex + 1;
}

// Returns the entry of an object. Also marks the object, so that the renderer reports when it is destroyed. The entry
// has to be released then, because the next object may get the same id.
template <typename Set>
Set& GetEntry(const DdiDeviceContext& context, std::vector<Set>& sets, GrIdType type, u32 id) {
    if (sets.size() <= id)
        sets.resize(id + 1);
    GrIdMarkDevice(context.deviceId, type, id);
    return sets[id];
}

// Returns the memory of a range, for writing. If this fails, frees the range, clears `range` and returns null.
void* LockOrFree(DdiDeviceContext& context, DxBufferAlloc& range) {
    void* data = range ? Dx9BufferLock(context, range) : nullptr;
    if (!data)
        Dx9BufferFreeLater(context, range);
    return data;
}

// Calls `write(data)` to fill the range. Returns an empty range if there is no memory.
template <typename Write>
DxBufferAlloc Fill(DdiDeviceContext& context, DxBufferAlloc range, Write write) {
    void* data = LockOrFree(context, range);
    if (!data)
        return {};
    write(data);
    Dx9BufferUnlock(context, range);
    return range;
}

struct Triangle {
    f32 depth;
    u16 corners[3];
};

// Returns the depth by which a triangle is sorted: that of its nearest or farthest corner, or of its centre.
f32 GetSortDepth(const std::vector<f32>& vertexDepths, const u16* corners, u32 drawFlags) {
    const f32 depth0 = vertexDepths[corners[0]], depth1 = vertexDepths[corners[1]], depth2 = vertexDepths[corners[2]];
    if (drawFlags & DX_DRAW_SORT_NEAREST)
        return std::min({depth0, depth1, depth2});
    if (drawFlags & DX_DRAW_SORT_CENTRE)
        return depth0 + depth1 + depth2;          // three times that of the centre, which gives the same order
    return std::max({depth0, depth1, depth2});
}

// Sorts the triangles of a geoset, farthest first.
void Dx9BufferSortTriangles(const DdiDraw& draw, u32 indexCount, u16* indices) {
    u32 vertexCount;
    const void* vertices;
    FvfWord format;
    GrGeosetGetInfo(draw.vertexSetId, vertexCount, vertices, format);
    static std::vector<f32> depths;               // static to reuse the memory, like `triangles`
    depths.resize(vertexCount);
    GrFvfVertexDepths(depths.data(), vertices, format, vertexCount,
                      GrTransGetSortPlanes(draw.snapshotId, draw.modelId, draw.transformIndex));

    static std::vector<Triangle> triangles;
    triangles.clear();
    for (u32 i = 0; i + 3 <= indexCount; i += 3) {
        const u16* corners = indices + i;
        triangles.push_back({GetSortDepth(depths, corners, draw.flags), {corners[0], corners[1], corners[2]}});
    }
    // Among triangles with the same depth, the corners decide. Otherwise, their order could change with every frame.
    std::sort(triangles.begin(), triangles.end(), [](const Triangle& a, const Triangle& b) {
        return a.depth != b.depth ? a.depth > b.depth
                                  : std::lexicographical_compare(a.corners, a.corners + 3, b.corners, b.corners + 3);
    });
    for (const Triangle& triangle : triangles)
        indices = std::copy(triangle.corners, triangle.corners + 3, indices);
}

// Returns false if an index is out of range. To draw such geometry, the device would read memory beyond the vertices.
bool CheckIndices(Dx9Buffers::IndexSet& set, const DdiDraw& draw) {
    if (set.isChecked)
        return set.isUsable;
    u32 indexCount, availableVertices;
    u16* indices;
    const void* vertices;
    FvfWord format;
    GrGeosetGetIndexInfo(draw.geometryId, indexCount, indices, set.vertexCount);
    GrGeosetGetInfo(draw.vertexSetId, availableVertices, vertices, format);
    set.isChecked = true;
    set.isUsable = indexCount > 0 && set.vertexCount <= availableVertices &&
                   std::all_of(indices, indices + indexCount, [&](u16 index) { return index < set.vertexCount; });
    if (!set.isUsable)
        LogPrintf(LOG_ERROR, "Geoset %u has invalid indices: there are only %u vertices.", draw.geometryId,
                  availableVertices);
    return set.isUsable;
}

// Returns the range with the indices of a geoset, and writes them if necessary. Sorted indices are written each time,
// because their order depends on the view.
DxBufferAlloc OutputIndices(DdiDeviceContext& context, Dx9Buffers::IndexSet& set, const DdiDraw& draw) {
    bool isSorted = draw.flags & DX_DRAW_SORT;
    if (!isSorted && Dx9BufferIsValid(context, set.range))
        return set.range;
    u32 indexCount, vertexCount;
    u16* indices;
    GrGeosetGetIndexInfo(draw.geometryId, indexCount, indices, vertexCount);
    if (isSorted)
        Dx9BufferSortTriangles(draw, indexCount, indices);
    DxBufferAlloc range = Fill(context, Dx9BufferAllocIndices(context, indexCount, isSorted),
                               [&](void* out) { std::copy(indices, indices + indexCount, static_cast<u16*>(out)); });
    // The stored range is no longer valid, or it is outdated because sorting has changed the order of the indices. Free
    // it, which also clears `set.range`.
    Dx9BufferFreeLater(context, set.range);
    if (range && !isSorted)
        set.range = range;
    return range;
}

// Writes vertices with world positions, for geometry that the device can't skin itself.
DxBufferAlloc OutputSkinned(DdiDeviceContext& context, const DdiDraw& draw, u32 matrixCount, FvfWord format, u32 count,
                            const void* vertices, FvfWord sourceFormat) {
    u32 available;
    GrTransGetWorldMatrices(draw.modelId, draw.transformIndex, available);
    if (matrixCount > available) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, draw.vertexSetId,
                      "Vertex set %u uses %u matrices, but its model has only %u.", draw.vertexSetId, matrixCount,
                      available);
        return {};
    }
    const GrMatrix34* matrices = GrTransGetMatrices(draw.modelId, draw.transformIndex);
    return Fill(context, Dx9BufferAllocVertices(context, GrFvfGetVertexSize(format), count, true),
                [&](void* out) { ConvertFvfPacked(out, format, vertices, sourceFormat, count, matrices); });
}

// Sets the vertices and their format. The range of vertices is empty if there is no memory.
void OutputVertices(DdiDeviceContext& context, Dx9Buffers::VertexSet& set, u32 materialFlags, const DdiDraw& draw,
                    Dx9Geometry& out) {
    // Use the copy on the device if it has everything that the material needs.
    if (Dx9BufferIsValid(context, set.range) &&
        HasComponents(set.format, GetRequiredFormat(set.sourceFormat, materialFlags))) {
        out.vertices = set.range;
        out.format = set.format;
        return;
    }
    u32 count;
    const void* vertices;
    FvfWord sourceFormat;
    GrGeosetGetInfo(draw.vertexSetId, count, vertices, sourceFormat);
    if (!set.matrixCount)
        set.matrixCount = CountMatrices(vertices, count, sourceFormat);
    out.format = GetRequiredFormat(sourceFormat, materialFlags);
    if (sourceFormat & GR_FVF_BLEND_INDEX &&
        (context.adapter.compat & DX9_COMPAT_SKIN_ON_CPU || set.matrixCount > context.maxBones)) {
        out.format &= ~u32(GR_FVF_BLEND_INDEX);
        out.hasWorldPositions = true;
        out.vertices =
            OutputSkinned(context, draw, set.matrixCount, out.format, out.vertexCount, vertices, sourceFormat);
        return;
    }
    // Keep the components that earlier materials needed. Otherwise, two materials with the same geoset would replace
    // each other's copy in every frame.
    if (set.format)
        out.format = GetRequiredFormat(out.format | set.format, 0);
    out.vertices =
        Fill(context, Dx9BufferAllocVertices(context, GrFvfGetVertexSize(out.format), count, false),
             [&](void* data) { ConvertFvfPacked(data, out.format, vertices, sourceFormat, count, nullptr); });
    Dx9BufferFreeLater(context, set.range);
    if (out.vertices) {
        set.range = out.vertices;
        set.format = out.format;
        set.sourceFormat = sourceFormat;
    }
}

}  // namespace

// Provides the vertices and indices of a geoset. Without valid data or memory, `out.vertices` stays empty.
void Dx9BufferOutputGeoset(DdiDeviceContext& context, u32 materialFlags, const DdiDraw& draw, Dx9Geometry& out) {
    Dx9Buffers::IndexSet& indexSet = GetEntry(context, context.buffers.indexSets, GR_ID_GEOSET, draw.geometryId);
    Dx9Buffers::VertexSet& vertexSet =
        GetEntry(context, context.buffers.vertexSets, GR_ID_VERTEX_SET, draw.vertexSetId);
    if (!CheckIndices(indexSet, draw))
        return;
    out.vertexCount = indexSet.vertexCount;
    OutputVertices(context, vertexSet, materialFlags, draw, out);
    out.indices = OutputIndices(context, indexSet, draw);
    if (!out.indices)
        out.vertices = {};
    if (out.vertices)
        GrPerfAdd(out.hasWorldPositions ? GR_PERF_VERTICES_SKINNED : GR_PERF_VERTICES, out.vertices.count);
}

// Provides the vertices and indices of dynamic geometry, which are written each time.
void Dx9BufferOutputDynaset(DdiDeviceContext& context, const DdiDraw& draw, Dx9Geometry& out) {
    out.format = GrDynGetVertexFormat(draw.geometryId);
    out.vertexCount = GrDynGetVertexCount(draw.geometryId);
    u32 indexCount = GrDynGetIndexCount(draw.geometryId);
    if (!out.vertexCount)
        return;
    const GrMatrix34* matrices = GrTransGetMatrices(draw.modelId, draw.transformIndex);
    DxBufferAlloc vertices = Dx9BufferAllocVertices(context, GrFvfGetVertexSize(out.format), out.vertexCount, true);

    // GrDynOutput writes vertices and indices in one call, so both ranges have to be locked.
    void* indexData = nullptr;
    if (indexCount) {
        out.indices = Dx9BufferAllocIndices(context, indexCount, true);
        indexData = LockOrFree(context, out.indices);
        if (!indexData)
            return;
    }
    if (void* vertexData = LockOrFree(context, vertices)) {
        GrDynOutput(out.vertexCount, vertexData, out.format, indexCount, static_cast<u16*>(indexData), draw.geometryId,
                    draw.snapshotId, matrices, out.hasWorldPositions, draw.flags);
        Dx9BufferUnlock(context, vertices);
    }
    if (indexData)
        Dx9BufferUnlock(context, out.indices);
    out.vertices = vertices;                      // empty if the lock has failed
}
