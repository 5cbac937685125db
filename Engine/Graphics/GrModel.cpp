/*
 * Keeps renderer models: parts that pair geometry with a material, and slots of matrices that
 * place the groups of vertices in that geometry. The setters for transforms and geometry just
 * store their values and raise a flag; the next request for matrices or bounds does the
 * calculation. Bounds build on the matrices, so they are brought up to date in that order, and ray
 * tests and measurements read them per part. Models are reached by handle from the engine and by
 * id from the back ends, whose functions at the end convert matrices to the layouts needed for
 * drawing. Several functions reuse static buffers, so a pointer returned from one of those is good
 * until the same function is called again.
 */
#include "Engine/Graphics/GrModelInt.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDynInt.h"
#include "Engine/Graphics/GrServices.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Highest value that GrModelSetLayer accepts.
constexpr u32 MAX_LAYER = 31;
// GrModelCreateMerged compares its whole flags argument with this number, so a value with one more
// bit set selects the format without sway.
constexpr u32 MERGE_WITH_SWAY = 288;              // plants bend in the wind

GrMatrix34 Identity() {
    GrMatrix34 m;
    GrMatrixIdentity(m);
    return m;
}

// Stores a matrix in a slot and grows the list if necessary. Setting slot 3 of an empty list
// creates four entries, of which 0 to 2 hold the filler. The matrix must not be an element of the
// same list, because resizing may move the elements.
void SetSlot(std::vector<GrMatrix34>& slots, u32 slot, const GrMatrix34& matrix, const GrMatrix34& filler) {
    if (slots.size() <= slot)
        slots.resize(slot + 1, filler);
    slots[slot] = matrix;
}

// Returns the mean of the matrices in these slots.
GrMatrix34 GetMeanMatrix(const std::vector<GrMatrix34>& slots, const u32* indices, u32 count) {
    // A slot that was never reached counts as identity, so geometry can be used before its
    // transforms are set.
    auto getSlot = [&](u32 index) { return index < slots.size() ? slots[index] : Identity(); };
    // A group with one index takes its matrix unchanged. The path below would mark a uniformly
    // scaled matrix as non-uniform.
    if (count == 1)
        return getSlot(indices[0]);
    // Starts at zero because the loop adds to it. A group without indices therefore gets a matrix
    // of zeros, and nothing is divided by 0.
    GrMatrix34 mean{};
    for (u32 i = 0; i < count; ++i) {
        GrMatrix34 slot = getSlot(indices[i]);
        // Each slot contributes its share: x translations of 2 and 6 add 1 and 3, which gives a
        // mean of 4.
        for (u32 row = 0; row < 3; ++row)
            for (u32 column = 0; column < 4; ++column)
                mean.m[row][column] += slot.m[row][column] / f32(count);
        mean.flags |= slot.flags;
    }
    if (mean.flags & GR_MATRIX_SCALED)
        mean.flags |= GR_MATRIX_NON_UNIFORM;      // the mean may be scaled differently in each direction
    return mean;
}

// Converts a matrix to the form that the back ends use: 4 x 4 floats for row vectors.
GrMatrix44 ToRowVectors(const GrMatrix34& m) {
    GrMatrix44 result{};
    // Transposes the matrix. The translation moves from the fourth column to the fourth row, and
    // the fourth column stays 0 except in the corner.
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 3; ++c)
            result.m[r][c] = m.m[c][r];
    result.m[3][3] = 1;
    return result;
}

CGrModel* ById(u32 modelId) {
    return GrIdDeref<CGrModel>(GR_ID_MODEL, modelId);
}

}  // namespace

// Registers the model under an id, by which ById finds it for the back ends.
CGrModel::CGrModel(u32 partCount) : parts(partCount) {
    Register(GR_ID_MODEL);
}

// Returns the first part that has the same matrix groups. The parts then share their matrices.
u32 CGrModel::FindTransformIndex(u32 part) const {
    // The part must have geometry; UpdateMatrices skips those without.
    const CGrGeometry& geometry = *parts[part].geometry;
    // Searching upwards from 0 ensures that the part found owns its matrices itself. If parts 0, 1
    // and 2 have groups A, B and A, the results are 0, 1 and 0.
    for (u32 i = 0; i < part; ++i) {
        const CGrGeometry* other = parts[i].geometry.Get();
        // Both lists must match. Counts {1, 2} and {2, 1} split the same indices {0, 1, 2} into
        // different groups.
        if (other && other->groupMatrixCounts == geometry.groupMatrixCounts &&
            other->matrixIndices == geometry.matrixIndices)
            return i;
    }
    return part;
}

// Does nothing unless a setter has raised a flag. A new model starts with hasNewGeometry set, so
// its first request always calculates.
void CGrModel::UpdateMatrices() {
    if (!hasNewGeometry && !hasMoved)
        return;
    if (hasNewGeometry) {
        // Sharing and the dynamic flag depend on geometry alone, so a model that has merely moved
        // keeps them.
        m_isDynamic = false;
        for (u32 i = 0; i < parts.size(); ++i) {
            if (!parts[i].geometry)
                continue;
            parts[i].transformIndex = FindTransformIndex(i);
            m_isDynamic |= parts[i].geometry->Type() == GR_ID_DYNAMIC;
        }
    }
    // Clearing m_hasBounds here is what makes UpdateBounds recalculate after a move or a change of
    // geometry.
    hasNewGeometry = hasMoved = m_hasBounds = false;
    // Calculate one matrix per group. Parts with the same groups share the matrices of the first such part.
    m_matrices.clear();
    for (u32 i = 0; i < parts.size(); ++i) {
        const u32 matrixOwner = parts[i].transformIndex;
        if (!parts[i].geometry || matrixOwner != i)
            continue;
        // Kept as an index rather than a pointer, because m_matrices may be reallocated while it
        // grows.
        parts[i].firstMatrix = u32(m_matrices.size());
        const u32* indices = parts[i].geometry->matrixIndices.data();
        // The indices of all groups follow one another in one list. With counts {1, 2} and indices
        // {4, 0, 1}, the first group uses slot 4 and the second the mean of slots 0 and 1.
        for (u32 count : parts[i].geometry->groupMatrixCounts) {
            m_matrices.push_back(GetMeanMatrix(transforms, indices, count));
            indices += count;
        }
    }
}

// Returns bounds around all spheres. A single sphere is used as it is, because the sphere around its box is larger.
static GrBounds JoinSpheres(const std::vector<GrSphere>& spheres) {
    // The list must not be empty, since the first sphere is read below.
    GrBounds joined;
    GrBoundsFromSpheres(joined, u32(spheres.size()), spheres.data());
    const f32 radius = spheres[0].radius;
    // For a sphere of radius 2, the box has half sides of 2 and the sphere around that box a
    // radius of about 3.46.
    if (spheres.size() == 1 && joined.radius != 0)
        return {spheres[0].centre, radius, {radius, radius, radius}};
    return joined;
}

// Calculates the bounds of a geometry whose groups have these matrices. Returns false if it is empty.
static bool CalculateBounds(const CGrGeometry& geometry, std::span<const GrMatrix34> matrices, GrBounds& out) {
    // Being static, the list is shared by all calls, so two threads must not calculate bounds at
    // the same time.
    static std::vector<GrSphere> groupSpheres;    // keeps its capacity
    groupSpheres.clear();
    for (u32 group = 0; group < matrices.size(); ++group) {
        // A radius of 0 marks a group without extent. If it were kept, its centre alone could
        // enlarge the bounds.
        const GrBounds& bounds = geometry.GetGroupBounds(group);
        const bool isEmpty = bounds.radius == 0;
        if (isEmpty)
            continue;
        // Multiplying by the largest scale keeps the sphere big enough when the scale differs by
        // direction: radius 2 with scales 1, 3 and 1 becomes 6.
        groupSpheres.push_back(
            {matrices[group].TransformPoint(bounds.centre), bounds.radius * GrMatrixGetMaxScale(matrices[group])});
    }
    // `out` is left untouched here, so the caller has to reset it beforehand.
    if (groupSpheres.empty())
        return false;
    out = JoinSpheres(groupSpheres);
    return true;
}

void CGrModel::UpdateBounds() {
    // Must come first, because it clears m_hasBounds if the matrices have changed.
    UpdateMatrices();
    // Dynamic geometry changes its bounds without notifying the model.
    if (m_hasBounds && (!m_isDynamic || m_boundsChanges == GrDynGetBoundsChanges()))
        return;
    m_hasBounds = true;
    m_boundsChanges = GrDynGetBoundsChanges();
    // Separate from the list in CalculateBounds, which is refilled for each part while this one is
    // still being built.
    static std::vector<GrSphere> partSpheres;     // keeps its capacity
    partSpheres.clear();
    for (Part& part : parts) {
        // Resetting first leaves a radius of 0 for parts that are empty or have no geometry. Ray
        // tests and measurements use that to skip them.
        part.bounds = {};
        // Parts that share matrices still need their own bounds, because the extents of their
        // groups may differ.
        if (part.geometry && CalculateBounds(*part.geometry, GetMatrices(part.transformIndex), part.bounds))
            partSpheres.push_back({part.bounds.centre, part.bounds.radius});
    }
    m_bounds = {};
    // JoinSpheres needs at least one sphere. A model with nothing in it keeps the zero bounds set
    // above.
    if (!partSpheres.empty())
        m_bounds = JoinSpheres(partSpheres);
}

CGrModel* GrModelGet(HGrModel handle) {
    return static_cast<CGrModel*>(GrHandleDeref(GR_ID_MODEL, handle));
}

HGrModel GrModelCreate(u32 partCount, const HGrGeometry* geometries, const HGrMaterial* materials, const void* unused,
                       const GrColor* colors) {
    ASSERT(PropIsInteractive());
    auto* model = new CGrModel(partCount);
    for (u32 i = 0; i < partCount; ++i) {
        CGrGeometry* geometry = HandleGet(geometries[i], HandleKey("grgm"));
        CIGrMaterial* material = HandleGet(materials[i], HandleKey("grmt"));
        ASSERT(geometry && material);
        model->parts[i].geometry = geometry;
        model->parts[i].material = material;
        // Without colours, each part keeps its default, 0xFFFFFFFF.
        if (colors)
            model->parts[i].color = colors[i];
    }
    return HandleCreate(model, "HGrModel", HandleKey("grmd"));
}

HGrModel GrModelClone(HGrModel handle) {
    CGrModel* source = GrModelGet(handle);
    auto* model = new CGrModel(0);
    // Copying the parts adds references to the same geometry and materials, while colours,
    // visibility and constants become independent. The copied indices and bounds are recalculated
    // on first use, because a new model starts with hasNewGeometry set.
    model->parts = source->parts;
    model->transforms = source->transforms;
    model->texTransforms = source->texTransforms;
    model->bumpTransforms = source->bumpTransforms;
    model->layer = source->layer;
    model->debugId = source->debugId;
    model->snapshot = source->snapshot;
    // The copy gets a light zone of its own instead of sharing this one. If there is none, it
    // stays null and the current zone is used at drawing time.
    if (source->lightZone)
        model->lightZone = GrLightZoneClone(source->lightZone.Get());
    return HandleCreate(model, "HGrModel", HandleKey("grmd"));
}

// The format of merged vertices.
struct MergedVertex {
    static constexpr FvfWord WITHOUT_SWAY = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0;
    static constexpr FvfWord FORMAT = WITHOUT_SWAY | GR_FVF_TEX1 | GR_FVF_TEX2;

    // The fields must keep the order and size that FORMAT describes, because arrays of this struct
    // are passed on as raw vertex data. `unused` and `sway` form the second pair of texture
    // coordinates, the two phases the third.
    Vec3 position, normal;
    f32  u, v;
    f32  unused, sway;                            // how far the wind bends the plant here: 0 at its foot, 1 at its top
    f32  phaseX, phaseY;                          // position of the plant, so that neighbours move alike
};

// Converts the vertices of a geoset to the format of merged vertices.
static std::vector<MergedVertex> ReadVertices(const CGrVertexSet& set) {
    // The vertices start as zeros. The path for indexed vertices fills in position, normal and the
    // first texture coordinates, and AppendGeoset sets the rest.
    std::vector<MergedVertex> vertices(set.count);
    if (!(set.word & GR_FVF_BLEND_INDEX)) {
        ConvertFvf(vertices.data(), 0, MergedVertex::FORMAT, set.bytes.data(), set.word, set.count, nullptr, false);
        return vertices;
    }
    // ConvertFvf would apply matrices if the result had no blend index. So the index is converted, too, and then
    // dropped.
    struct IndexedVertex {
        // The blend index lies between position and normal, which is where this kind of vertex
        // format stores it.
        Vec3 position;
        u32  index;
        Vec3 normal;
        f32  texCoords[6];
    };
    std::vector<IndexedVertex> indexed(set.count);
    ConvertFvf(indexed.data(), 0, MergedVertex::FORMAT | GR_FVF_BLEND_INDEX, set.bytes.data(), set.word, set.count,
               nullptr, false);
    for (u32 i = 0; i < set.count; ++i) {
        vertices[i].position = indexed[i].position;
        vertices[i].normal = indexed[i].normal;
        vertices[i].u = indexed[i].texCoords[0];
        vertices[i].v = indexed[i].texCoords[1];
    }
    return vertices;
}

// Appends the vertices and indices of a placed geoset.
static void AppendGeoset(const CGrGeoset& geoset, const GrMatrix34& placement, const GrUvRows& uvRows,
                         std::vector<MergedVertex>& vertices, std::vector<u16>& indices) {
    const GrBounds& bounds = geoset.groupBounds[0];
    // Because up is -z, the foot is at the largest z. A plant with centre z -3 and half height 3
    // has its foot at 0 and a height of 6, so a vertex at z -3 gets a sway of 0.5 and one at -6
    // gets 1.
    const f32 foot = bounds.centre.z + bounds.half.z, height = 2 * bounds.half.z;   // up is -z
    const f32 *uRow = uvRows.u, *vRow = uvRows.v;
    // The number of vertices from earlier copies, by which the indices of this one are shifted.
    const size_t first = vertices.size();
    for (MergedVertex vertex : ReadVertices(*geoset.vertexSet)) {
        // Read before anything is overwritten: both new coordinates need the old u and v, and sway
        // is measured in the geoset's own space, before placement.
        const f32 u = vertex.u, v = vertex.v, z = vertex.position.z;
        vertex.u = uRow[0] * u + uRow[1] * v + uRow[2];
        vertex.v = vRow[0] * u + vRow[1] * v + vRow[2];
        vertex.position = placement.TransformPoint(vertex.position);
        vertex.normal = placement.TransformVector(vertex.normal);
        vertex.unused = 0;
        // Flat geometry has no height to divide by, so it doesn't sway.
        vertex.sway = height > 0 ? (foot - z) / height : 0;
        vertex.phaseX = placement.m[0][3];
        vertex.phaseY = placement.m[1][3];
        vertices.push_back(vertex);
    }
    // Indices have 16 bits, so the merged geoset can have at most 65536 vertices, the last with
    // index 0xFFFF.
    ASSERT(vertices.size() <= 0x10000);
    // If 100 vertices came before, index 2 of this geoset becomes 102.
    for (u32 i = 0; i < geoset.indexCount; ++i)
        indices.push_back(u16(first + geoset.indices[i]));
}

HGrModel GrModelCreateMerged(u32 geosetCount, const HGrGeoset* geosets, HGrMaterial material,
                             const GrPlacement* placements, const GrUvRows* uvRows, u32 flags) {
    std::vector<MergedVertex> vertices;
    std::vector<u16> indices;
    // Placements and texture rows are read in step with the geosets, one of each per copy. To
    // place a geoset twice, list it twice.
    for (u32 i = 0; i < geosetCount; ++i) {
        GrMatrix34 placement;
        GrMatrixSetRows(placement, placements[i].rows[0], placements[i].rows[1], placements[i].rows[2]);
        AppendGeoset(*GrGeosetGet(geosets[i]), placement, uvRows[i], vertices, indices);
    }

    const u32 vertexCount = u32(vertices.size()), indexCount = u32(indices.size());
    HandlePtr<HGrGeoset> merged;
    if (flags == MERGE_WITH_SWAY) {
        merged.reset(
            GrGeosetCreate(vertexCount, MergedVertex::FORMAT, vertices.data(), indexCount, indices.data(), 0));
    } else {
        // Without sway, the last two pairs of texture coordinates are dropped, which shrinks a
        // vertex from 48 to 32 bytes. The indices stay valid because the order of the vertices
        // doesn't change.
        constexpr FvfWord format = MergedVertex::WITHOUT_SWAY;
        std::vector<u8> converted(vertexCount * GrFvfGetVertexSize(format));
        ConvertFvf(converted.data(), 0, format, vertices.data(), MergedVertex::FORMAT, vertexCount, nullptr, false);
        merged.reset(GrGeosetCreate(vertexCount, format, converted.data(), indexCount, indices.data(), 0));
    }
    // `merged` keeps ownership of this handle and releases it on return, by which time the model
    // has its own reference.
    HGrGeoset geometry = merged.get();
    return GrModelCreate(1, &geometry, &material, nullptr, nullptr);
}

// Replaces the geometry of the first `count` parts and leaves any others as they are. `count` must
// not exceed the number of parts.
void GrModelSetGeosets(HGrModel handle, u32 count, const HGrGeometry* geometries) {
    for (u32 i = 0; i < count; ++i)
        GrModelSetPartGeoset(handle, i, geometries[i]);
}

void GrModelSetPartGeoset(HGrModel handle, u32 part, HGrGeometry geometry) {
    CGrModel* model = GrModelGet(handle);
    CGrGeometry* object = HandleGet(geometry, HandleKey("grgm"));
    ASSERT(object);
    model->At(part).geometry = object;
    // The new geometry may have other groups, so sharing, matrices and bounds must all be
    // recalculated.
    model->hasNewGeometry = true;
}

void GrModelSetMaterial(HGrModel handle, HGrMaterial material) {
    for (u32 i = 0; i < GrModelGet(handle)->parts.size(); ++i)
        GrModelSetPartMaterial(handle, i, material);
}

void GrModelSetPartMaterial(HGrModel handle, u32 part, HGrMaterial material) {
    CGrModel* model = GrModelGet(handle);
    CIGrMaterial* object = HandleGet(material, HandleKey("grmt"));
    ASSERT(object);
    // Needs no flag, because matrices and bounds don't depend on materials.
    model->At(part).material = object;
}

void GrModelSetColor(HGrModel handle, GrColor color) {
    for (CGrModel::Part& part : GrModelGet(handle)->parts)
        part.color = color;
}

void GrModelSetPartColor(HGrModel handle, u32 part, GrColor color) {
    GrModelGet(handle)->At(part).color = color;
}

void GrModelSetAlpha(HGrModel handle, u32 alpha) {
    // Replaces the top 8 bits and keeps the colour: 0xFF102030 with alpha 0x80 becomes 0x80102030.
    // Alpha should lie between 0 and 255, since higher bits are shifted out.
    for (CGrModel::Part& part : GrModelGet(handle)->parts)
        part.color = (part.color & 0xFFFFFF) | alpha << 24;
}

void GrModelSetVisible(HGrModel handle, bool isVisible) {
    // Hidden parts are skipped by GrModelIntersectRay but still count in bounds and in
    // GrModelsMeasureExtent.
    for (CGrModel::Part& part : GrModelGet(handle)->parts)
        part.enabled = isVisible;
}

void GrModelSetPartVisible(HGrModel handle, u32 part, bool isVisible) {
    GrModelGet(handle)->At(part).enabled = isVisible;
}

void GrModelSetPartConstant(HGrModel handle, u32 part, u32 constantId, const f32 (&value)[4]) {
    auto& overrides = GrModelGet(handle)->At(part).overrides;
    // The list is sorted by id and has one entry per id, which the binary search relies on. With
    // ids 2, 5 and 9, setting 5 overwrites its entry, and setting 7 inserts one before 9.
    auto position = std::lower_bound(overrides.begin(), overrides.end(), constantId,
                                     [](const DdiConstantOverride& entry, u32 id) { return entry.constantId < id; });
    // The insertion may move the list, so the position must be taken from its result.
    if (position == overrides.end() || position->constantId != constantId)
        position = overrides.insert(position, {constantId, {}});
    std::copy(value, value + 4, position->value);
}

void GrModelSetLayer(HGrModel handle, u32 layer) {
    ASSERT(layer <= MAX_LAYER);
    GrModelGet(handle)->layer = layer;
}

void GrModelSetDebugId(HGrModel handle, u32 id) {
    GrModelGet(handle)->debugId = id;
}

void GrModelSetTransform(HGrModel handle, u32 slot) {
    CGrModel* model = GrModelGet(handle);
    SetSlot(model->transforms, slot, GrTransGetMatrix(GR_TRANS_WORLD), Identity());
    // Matrices and bounds are now out of date. They are recalculated once on the next request,
    // however many slots were set.
    model->hasMoved = true;
}

void GrModelSetTexTransform(HGrModel handle, u32 slot) {
    // Doesn't set hasMoved, because texture matrices affect neither group matrices nor bounds and
    // are read from their slots on each request.
    SetSlot(GrModelGet(handle)->texTransforms, slot, GrTransGetMatrix(GR_TRANS_TEXTURE), {});
}

void GrModelSetTexTransformAlt(HGrModel handle, u32 slot) {
    SetSlot(GrModelGet(handle)->bumpTransforms, slot, GrTransGetMatrix(GR_TRANS_BUMP), {});
}

void GrTransLoadModelTransform(HGrModel handle, u32 slot) {
    const GrMatrix34& m = GrModelGetMatrix(GrModelGet(handle), slot);
    // The multiplication combines with what the stack holds, so the old world matrix has to be
    // cleared first. A slot beyond the list loads identity.
    GrTransIdentity(GR_TRANS_WORLD);
    GrTransMultiply(GR_TRANS_WORLD, m.m[0], m.m[1], m.m[2]);
}

void GrModelsCaptureView(u32 count, const HGrModel* models) {
    // All the models share this one snapshot, and each holds a reference to it.
    // GrTransGetSortPlanes later takes the view from a snapshot instead of the current stack.
    CGrSnapshot* snapshot = GrTransCapture();
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->snapshot = snapshot;
}

void GrModelCaptureView(HGrModel model) {
    GrModelsCaptureView(1, &model);
}

void GrModelsSetLightZone(u32 count, const HGrModel* models, HGrLightZone zone) {
    // A null handle removes the zone, after which the model uses whichever is current when it is
    // drawn.
    CGrLightZone* object = zone ? HandleGet(zone, HandleKey("grlz")) : nullptr;
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->lightZone = object;
}

void GrModelsUseCurrentLightZone(u32 count, const HGrModel* models) {
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->lightZone = GrLightZoneGetCurrent();
}

bool GrModelIntersectRay(HGrModel handle, const Vec3& origin, const Vec3& direction, f32 spread, f32& distance) {
    // Distances are measured in lengths of `direction`, so it must be a unit vector, with a
    // tolerance of 2 percent.
    ASSERT(std::fabs(Vec3Length(direction) - 1) <= 0.02f);
    CGrModel* model = GrModelGet(handle);
    f32 previousDistance = distance;
    for (u32 i = 0; i < model->parts.size(); ++i) {
        const CGrModel::Part& part = model->parts[i];
        const GrBounds& bounds = model->GetPartBounds(i);
        GrSphere sphere{bounds.centre, bounds.radius};
        // The test for radius 0 also covers parts without geometry, whose null reference must not
        // be reached below.
        if (!part.enabled || bounds.radius == 0 || !GrSphereTouchesCone(sphere, origin, direction, spread))
            continue;
        // Only geosets have triangles to test. The bounding sphere has to do for dynamic geometry.
        if (part.geometry->Type() == GR_ID_GEOSET) {
            // `distance` carries the nearest hit from part to part. The spread has done its work
            // in selecting the part, so 0 is passed here.
            GrGeosetHit(static_cast<CGrGeoset&>(*part.geometry), model->GetMatrices(part.transformIndex).data(),
                        origin, direction, 0, distance);
        } else {
            distance = std::min(distance, GrSphereRayDistance(sphere, origin, direction));
        }
    }
    // A hit at exactly the given distance doesn't count as nearer.
    return distance < previousDistance;
}

void GrModelGetPartTransform(HGrModel handle, u32 part, GrMatrix34& matrix) {
    // Gives the matrix of the first group only, even if the part has several. The part must have
    // geometry.
    matrix = GrModelGet(handle)->GetPartMatrices(part)[0];
}

void GrModelsMeasureExtent(u32 count, const HGrModel* models, const Vec2& centre, f32& reach, Vec2& heights) {
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    reach = 0;
    // This inverted range lets the first sphere set both ends. If no model has any extent, it is
    // returned as it is, with a reach of 0.
    heights = {infinity, -infinity};
    std::vector<GrSphere> spheres;
    for (u32 i = 0; i < count; ++i) {
        GrModelGetPartSpheres(GrModelGet(models[i]), spheres);
        for (const GrSphere& sphere : spheres) {
            // An empty part has no real position, and its zero centre would distort both results.
            if (sphere.radius == 0)
                continue;
            Vec2 offset{sphere.centre.x - centre.x, sphere.centre.y - centre.y};
            // A sphere of radius 2 whose centre is 3 and 4 units away in x and y reaches about 5 +
            // 2 = 7.
            reach = std::max(reach, MathFastSqrt(Vec2LengthSq(offset)) + sphere.radius);
            heights = {std::min(heights.x, sphere.centre.z - sphere.radius),
                       std::max(heights.y, sphere.centre.z + sphere.radius)};
        }
    }
}

void GrModelGetPartSpheres(CGrModel* model, std::vector<GrSphere>& spheres) {
    spheres.clear();
    // Empty parts get an entry, too, so an index in the list is also the index of the part.
    for (u32 i = 0; i < model->parts.size(); ++i) {
        const GrBounds& bounds = model->GetPartBounds(i);
        spheres.push_back({bounds.centre, bounds.radius});
    }
}

const GrMatrix34& GrModelGetMatrix(CGrModel* model, u32 slot) {
    // Static, so that the returned reference stays valid after the call. A reference to a real
    // slot holds only until the list of slots grows.
    static const GrMatrix34 IDENTITY = Identity();
    return slot < model->transforms.size() ? model->transforms[slot] : IDENTITY;
}

// Functions for the back ends (GrServices.h)

u32 GrTransGetDebugValue(u32 modelId) {
    return ById(modelId)->debugId;
}

const GrMatrix34* GrTransGetMatrices(u32 modelId, u32 transformIndex) {
    // Points into the model's own list, so it is valid until the matrices are recalculated.
    return ById(modelId)->GetMatrices(transformIndex).data();
}

// Returns the planes from which the back end calculates the depth of a vertex, one for each matrix group.
const GrPlane* GrTransGetSortPlanes(u32 snapshotId, u32 modelId, u32 transformIndex) {
    static std::vector<GrPlane> planes;
    // The view saved in the snapshot, which may differ from the current one by the time the back
    // end draws.
    const GrMatrix34& view = GrIdDeref<CGrSnapshot>(GR_ID_SNAPSHOT, snapshotId)->view;
    planes.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex)) {
        // The third row of the matrix calculates z, which is the depth. If the row is used as a plane, the distance
        // from that plane is the depth.
        GrMatrix34 toView;
        // The group's matrix is applied first and takes the vertex to world space, then the view
        // is applied. A row {0, 0, 1, 5} gives a vertex at z 2 a depth of 7. The row points into
        // `toView`, so its values are copied before the iteration ends.
        const f32* row = GrMatrixMultiply(toView, view, matrix).m[2];
        planes.push_back({row[0], row[1], row[2], row[3]});
    }
    return planes.data();
}

const GrMatrixRows* GrTransGetWorldMatrices(u32 modelId, u32 transformIndex, u32& count) {
    static std::vector<std::array<f32, 12>> matrices;
    matrices.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex)) {
        std::array<f32, 12>& target = matrices.emplace_back();
        // Copies the 12 floats and leaves out the flags, which would otherwise lie between one
        // matrix and the next.
        std::copy(&matrix.m[0][0], &matrix.m[0][0] + 12, target.begin());
    }
    count = u32(matrices.size());
    return reinterpret_cast<const GrMatrixRows*>(matrices.data());
}

const GrMatrix44* GrTransGetWorldMatrices4(u32 modelId, u32 transformIndex, u32& count) {
    static std::vector<GrMatrix44> matrices;
    matrices.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex))
        matrices.push_back(ToRowVectors(matrix));
    count = u32(matrices.size());
    return matrices.data();
}

// Returns a 2 x 2 matrix for each stage, which rotates and scales its bump vectors.
const GrRow* GrTransGetBumpMatrices(u32 modelId, u32 stageCount, const s32* transforms) {
    static std::vector<std::array<f32, 4>> matrices;
    const auto& slots = ById(modelId)->bumpTransforms;
    matrices.clear();
    for (u32 i = 0; i < stageCount; ++i) {
        GrMatrix34 m = Identity();
        // A stage with a negative index, or one beyond the slots, uses identity.
        if (transforms[i] >= 0 && u32(transforms[i]) < slots.size())
            m = slots[transforms[i]];
        auto clamp = [](f32 value) { return std::clamp(value, -1.0f, 1.0f); };
        // Takes the upper left 2 x 2 factors row by row, each limited to -1 to 1, so 1.5 becomes
        // 1. The translation is left out.
        matrices.push_back({clamp(m.m[0][0]), clamp(m.m[0][1]), clamp(m.m[1][0]), clamp(m.m[1][1])});
    }
    return reinterpret_cast<const GrRow*>(matrices.data());
}

const GrMatrix44* GrTransGetTexMatrices(u32 modelId, u32 stageCount, const s32* transforms, const bool* cameraSpace) {
    static std::vector<GrMatrix44> matrices;
    const auto& slots = ById(modelId)->texTransforms;
    matrices.clear();
    for (u32 i = 0; i < stageCount; ++i) {
        GrMatrix34 m = Identity();
        if (transforms[i] >= 0 && u32(transforms[i]) < slots.size())
            m = slots[transforms[i]];
        // For stages in camera space this is the final form, with the translation in the fourth
        // row.
        GrMatrix44 matrix = ToRowVectors(m);
        // Two-dimensional coordinates are multiplied as (u, v, 1, 0), so their translation must be in the third row.
        if (!cameraSpace[i]) {
            // There the translation is multiplied by the third coordinate, 1. With identity
            // factors and a translation of 0.25 along u, (0.5, 0, 1, 0) becomes 0.75 in u.
            matrix.m[2][0] = m.m[0][3];
            matrix.m[2][1] = m.m[1][3];
            matrix.m[3][0] = matrix.m[3][1] = 0;
        }
        matrices.push_back(matrix);
    }
    return matrices.data();
}
