#include "Engine/Graphics/GrModelInt.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDynInt.h"
#include "Engine/Graphics/GrServices.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr u32 MAX_LAYER = 31;
constexpr u32 MERGED_WITH_SWAY = 288;

GrMatrix34 Identity() {
    GrMatrix34 m;
    GrMatrixIdentity(m);
    return m;
}

void SetSlot(std::vector<GrMatrix34>& slots, u32 slot, const GrMatrix34& matrix, const GrMatrix34& filler) {
    if (slots.size() <= slot)
        slots.resize(slot + 1, filler);
    slots[slot] = matrix;
}

GrMatrix34 Mean(const std::vector<GrMatrix34>& slots, const u32* indices, u32 count) {
    auto at = [&](u32 index) { return index < slots.size() ? slots[index] : Identity(); };
    if (count == 1)
        return at(indices[0]);
    GrMatrix34 mean{};
    for (u32 i = 0; i < count; ++i) {
        GrMatrix34 slot = at(indices[i]);
        for (int e = 0; e < 12; ++e)
            mean.m[e / 4][e % 4] += slot.m[e / 4][e % 4] / f32(count);
        mean.flags |= slot.flags;
    }
    if (mean.flags & GR_MATRIX_SCALED)
        mean.flags |= GR_MATRIX_NON_UNIFORM;    // slots that are turned against each other shorten some directions only
    return mean;
}

// For the back ends: a matrix as 4 x 4 floats for row vectors.
GrMatrix44 RowVectors(const GrMatrix34& m) {
    GrMatrix44 out{};
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 3; ++c)
            out.m[r][c] = m.m[c][r];
    out.m[3][3] = 1;
    return out;
}

CGrModel* ById(u32 modelId) {
    return GrIdDeref<CGrModel>(GR_ID_MODEL, modelId);
}

}  // namespace

CGrModel::CGrModel(u32 partCount) : parts(partCount) {
    Register(GR_ID_MODEL);
}

u32 CGrModel::FindTransform(u32 part) const {
    const CGrGeometry& geometry = *parts[part].geometry;
    u32 first = 0;
    while (first < part && !(parts[first].geometry &&
                             parts[first].geometry->groupMatrixCounts == geometry.groupMatrixCounts &&
                             parts[first].geometry->matrixIndices == geometry.matrixIndices))
        ++first;
    return first;
}

void CGrModel::UpdateMatrices() {
    if (!hasNewGeometry && !hasMoved)
        return;
    if (hasNewGeometry) {
        m_isDynamic = false;
        for (u32 i = 0; i < parts.size(); ++i) {
            if (!parts[i].geometry)
                continue;
            parts[i].transform = FindTransform(i);
            m_isDynamic |= parts[i].geometry->Type() == GR_ID_DYNAMIC;
        }
    }
    hasNewGeometry = hasMoved = m_hasBounds = false;
    m_matrices.clear();
    for (u32 i = 0; i < parts.size(); ++i) {
        if (!parts[i].geometry || parts[i].transform != i)
            continue;
        parts[i].firstMatrix = u32(m_matrices.size());
        const u32* indices = parts[i].geometry->matrixIndices.data();
        for (u32 count : parts[i].geometry->groupMatrixCounts) {
            m_matrices.push_back(Mean(transforms, indices, count));
            indices += count;
        }
    }
}

// The sphere around a box is larger than the one inside it, so a single one is taken as it is.
static GrBounds Join(const std::vector<GrSphere>& spheres) {
    GrBounds joined;
    GrBoundsFromSpheres(joined, u32(spheres.size()), spheres.data());
    if (const f32 radius = spheres[0].radius; spheres.size() == 1 && joined.radius != 0)
        return {spheres[0].centre, radius, {radius, radius, radius}};
    return joined;
}

void CGrModel::UpdateBounds() {
    UpdateMatrices();
    if (m_hasBounds && (!m_isDynamic || m_boundsSeen == GrDynGetBoundsChanges()))
        return;
    m_hasBounds = true;
    m_boundsSeen = GrDynGetBoundsChanges();
    static std::vector<GrSphere> all, spheres;    // these keep their room
    all.clear();
    for (Part& part : parts) {
        part.bounds = {};
        if (!part.geometry)
            continue;
        const std::span<const GrMatrix34> matrices = GetMatrices(part.transform);
        spheres.clear();
        for (u32 group = 0; group < matrices.size(); ++group) {
            const GrBounds& bounds = part.geometry->GetGroupBounds(group);
            if (bounds.radius == 0)
                continue;
            spheres.push_back({matrices[group].TransformPoint(bounds.centre),
                               bounds.radius * GrMatrixGetMaxScale(matrices[group])});
        }
        if (spheres.empty())
            continue;
        part.bounds = Join(spheres);
        all.push_back({part.bounds.centre, part.bounds.radius});
    }
    m_bounds = {};
    if (!all.empty())
        m_bounds = Join(all);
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
        if (colors)
            model->parts[i].color = colors[i];
    }
    return HandleCreate(model, "HGrModel", HandleKey("grmd"));
}

HGrModel GrModelClone(HGrModel handle) {
    CGrModel* from = GrModelGet(handle);
    auto* model = new CGrModel(0);
    model->parts = from->parts;
    model->transforms = from->transforms;
    model->texTransforms = from->texTransforms;
    model->bumpTransforms = from->bumpTransforms;
    model->layer = from->layer;
    model->debugId = from->debugId;
    model->snapshot = from->snapshot;
    if (from->lightZone)
        model->lightZone = GrLightZoneClone(from->lightZone.Get());
    return HandleCreate(model, "HGrModel", HandleKey("grmd"));
}

HGrModel GrModelCreateMerged(u32 partCount, const HGrGeoset* geosets, HGrMaterial material,
                             const GrPlacement* placements, const GrUvRows* uvRows, u32 flags) {
    struct Vertex {
        Vec3 position, normal;
        f32  u, v;
        f32  unused, sway;                        // how far the wind bends the plant here: 0 at its foot, 1 at its top
        f32  phaseX, phaseY;                      // where the plant stands, so that neighbours move alike
    };
    constexpr FvfWord PLAIN = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0;
    constexpr FvfWord full = PLAIN | GR_FVF_TEX1 | GR_FVF_TEX2;

    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (u32 i = 0; i < partCount; ++i) {
        const CGrGeoset* geoset = GrGeosetGet(geosets[i]);
        const CGrVertexSet& set = *geoset->vertexSet;
        GrMatrix34 placement;
        GrMatrixSetRows(placement, placements[i].rows[0], placements[i].rows[1], placements[i].rows[2]);
        const GrBounds& bounds = geoset->groupBounds[0];
        f32 foot = bounds.centre.z + bounds.half.z, height = 2 * bounds.half.z;     // up is -z

        size_t first = vertices.size();
        vertices.resize(first + set.count);
        ASSERT(vertices.size() <= 0x10000);
        // With a blend index there are no matrices to apply; it is only taken along and dropped.
        struct Indexed {
            Vec3 position;
            u32  index;
            Vec3 normal;
            f32  rest[6];
        };
        std::vector<Vertex> source(set.count);
        if (set.word & GR_FVF_BLEND_INDEX) {
            std::vector<Indexed> indexed(set.count);
            ConvertFvf(indexed.data(), 0, full | GR_FVF_BLEND_INDEX, set.bytes.data(), set.word, set.count, nullptr,
                       false);
            for (u32 k = 0; k < set.count; ++k)
                source[k] = {
                    indexed[k].position, indexed[k].normal, indexed[k].rest[0], indexed[k].rest[1], 0, 0, 0, 0};
        } else {
            ConvertFvf(source.data(), 0, full, set.bytes.data(), set.word, set.count, nullptr, false);
        }
        for (u32 k = 0; k < set.count; ++k) {
            Vertex v = source[k];
            f32 local = v.position.z;
            f32 texU = v.u, texV = v.v;
            const f32 *u = uvRows[i].u, *w = uvRows[i].v;
            v.u = u[0] * texU + u[1] * texV + u[2];
            v.v = w[0] * texU + w[1] * texV + w[2];
            v.position = placement.TransformPoint(v.position);
            v.normal = placement.TransformVector(v.normal);
            v.unused = 0;
            v.sway = height > 0 ? (foot - local) / height : 0;
            v.phaseX = placement.m[0][3];
            v.phaseY = placement.m[1][3];
            vertices[first + k] = v;
        }
        for (u32 k = 0; k < geoset->indexCount; ++k)
            indices.push_back(u16(first + geoset->indices[k]));
    }

    HandlePtr<HGrGeoset> merged;
    if (flags == MERGED_WITH_SWAY) {
        merged.reset(
            GrGeosetCreate(u32(vertices.size()), full, vertices.data(), u32(indices.size()), indices.data(), 0));
    } else {
        std::vector<u8> plain(vertices.size() * GrFvfGetVertexSize(PLAIN));
        ConvertFvf(plain.data(), 0, PLAIN, vertices.data(), full, u32(vertices.size()), nullptr, false);
        merged.reset(GrGeosetCreate(u32(vertices.size()), PLAIN, plain.data(), u32(indices.size()), indices.data(), 0));
    }
    HGrGeoset geometry = merged.get();
    return GrModelCreate(1, &geometry, &material, nullptr, nullptr);
}

void GrModelSetGeosets(HGrModel handle, u32 count, const HGrGeometry* geometries) {
    for (u32 i = 0; i < count; ++i)
        GrModelSetPartGeoset(handle, i, geometries[i]);
}

void GrModelSetPartGeoset(HGrModel handle, u32 part, HGrGeometry geometry) {
    CGrModel* model = GrModelGet(handle);
    CGrGeometry* object = HandleGet(geometry, HandleKey("grgm"));
    ASSERT(object);
    model->At(part).geometry = object;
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
    for (CGrModel::Part& part : GrModelGet(handle)->parts)
        part.color = (part.color & 0xFFFFFF) | alpha << 24;
}

void GrModelSetVisible(HGrModel handle, bool on) {
    for (CGrModel::Part& part : GrModelGet(handle)->parts)
        part.enabled = on;
}

void GrModelSetPartVisible(HGrModel handle, u32 part, bool on) {
    GrModelGet(handle)->At(part).enabled = on;
}

void GrModelSetPartConstant(HGrModel handle, u32 part, u32 constantId, const f32 (&value)[4]) {
    auto& overrides = GrModelGet(handle)->At(part).overrides;
    auto at = std::lower_bound(overrides.begin(), overrides.end(), constantId,
                               [](const DdiConstantOverride& entry, u32 id) { return entry.constantId < id; });
    if (at == overrides.end() || at->constantId != constantId)
        at = overrides.insert(at, {constantId, {}});
    std::copy(value, value + 4, at->value);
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
    model->hasMoved = true;
}

void GrModelSetTexTransform(HGrModel handle, u32 slot) {
    SetSlot(GrModelGet(handle)->texTransforms, slot, GrTransGetMatrix(GR_TRANS_TEXTURE), {});
}

void GrModelSetTexTransformAlt(HGrModel handle, u32 slot) {
    SetSlot(GrModelGet(handle)->bumpTransforms, slot, GrTransGetMatrix(GR_TRANS_BUMP), {});
}

void GrTransLoadModelTransform(HGrModel handle, u32 slot) {
    const GrMatrix34& m = GrModelGetMatrix(GrModelGet(handle), slot);
    GrTransIdentity(GR_TRANS_WORLD);
    GrTransMultiply(GR_TRANS_WORLD, m.m[0], m.m[1], m.m[2]);
}

void GrModelsCaptureView(u32 count, const HGrModel* models) {
    CGrSnapshot* snapshot = GrTransCapture();
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->snapshot = snapshot;
}

void GrModelCaptureView(HGrModel model) {
    GrModelsCaptureView(1, &model);
}

void GrModelsSetLightZone(u32 count, const HGrModel* models, HGrLightZone zone) {
    CGrLightZone* object = zone ? HandleGet(zone, HandleKey("grlz")) : nullptr;
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->lightZone = object;
}

void GrModelsUseCurrentLightZone(u32 count, const HGrModel* models) {
    for (u32 i = 0; i < count; ++i)
        GrModelGet(models[i])->lightZone = GrLightZoneGetCurrent();
}

bool GrModelIntersectRay(HGrModel handle, const Vec3& origin, const Vec3& direction, f32 spread, f32& distance) {
    ASSERT(std::fabs(Vec3Length(direction) - 1) <= 0.02f);
    CGrModel* model = GrModelGet(handle);
    f32 before = distance;
    for (u32 i = 0; i < model->parts.size(); ++i) {
        const CGrModel::Part& part = model->parts[i];
        const GrBounds& bounds = model->GetPartBounds(i);
        GrSphere sphere{bounds.centre, bounds.radius};
        if (!part.enabled || bounds.radius == 0 || !GrSphereTouchesCone(sphere, origin, direction, spread))
            continue;
        if (part.geometry->Type() == GR_ID_GEOSET) {
            GrGeosetHit(static_cast<CGrGeoset&>(*part.geometry), model->GetMatrices(part.transform).data(),
                        origin, direction, 0, distance);
        } else {
            distance = std::min(distance, GrSphereRayDistance(sphere, origin, direction));
        }
    }
    return distance < before;
}

void GrModelGetPartTransform(HGrModel handle, u32 part, GrMatrix34& out) {
    out = GrModelGet(handle)->GetPartMatrices(part)[0];
}

void GrModelsMeasureExtent(u32 count, const HGrModel* models, const Vec2& centre, f32& reach, Vec2& heights) {
    constexpr f32 inf = std::numeric_limits<f32>::infinity();
    reach = 0;
    heights = {inf, -inf};
    std::vector<GrSphere> spheres;
    for (u32 i = 0; i < count; ++i) {
        GrModelGetPartSpheres(GrModelGet(models[i]), spheres);
        for (const GrSphere& s : spheres) {
            if (s.radius == 0)
                continue;
            Vec2 away{s.centre.x - centre.x, s.centre.y - centre.y};
            reach = std::max(reach, MathFastSqrt(Vec2LengthSq(away)) + s.radius);
            heights = {std::min(heights.x, s.centre.z - s.radius), std::max(heights.y, s.centre.z + s.radius)};
        }
    }
}

void GrModelGetPartSpheres(CGrModel* model, std::vector<GrSphere>& out) {
    out.clear();
    for (u32 i = 0; i < model->parts.size(); ++i) {
        const GrBounds& bounds = model->GetPartBounds(i);
        out.push_back({bounds.centre, bounds.radius});
    }
}

const GrMatrix34& GrModelGetMatrix(CGrModel* model, u32 slot) {
    static const GrMatrix34 IDENTITY = Identity();
    return slot < model->transforms.size() ? model->transforms[slot] : IDENTITY;
}

// What the back ends ask

u32 GrTransGetDebugValue(u32 modelId) {
    return ById(modelId)->debugId;
}

const GrMatrix34* GrTransGetMatrices(u32 modelId, u32 transformIndex) {
    return ById(modelId)->GetMatrices(transformIndex).data();
}

const GrPlane* GrTransGetSortPlanes(u32 snapshotId, u32 modelId, u32 transformIndex) {
    static std::vector<GrPlane> planes;
    const GrMatrix34& view = GrIdDeref<CGrSnapshot>(GR_ID_SNAPSHOT, snapshotId)->view;
    planes.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex)) {
        GrMatrix34 toView;
        const f32* row = GrMatrixMultiply(toView, view, matrix).m[2];
        planes.push_back({row[0], row[1], row[2], row[3]});
    }
    return planes.data();
}

const f32 (*GrTransGetWorldMatrices(u32 modelId, u32 transformIndex, u32& count))[12] {
    static std::vector<std::array<f32, 12>> out;
    out.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex)) {
        std::array<f32, 12>& to = out.emplace_back();
        std::copy(&matrix.m[0][0], &matrix.m[0][0] + 12, to.begin());
    }
    count = u32(out.size());
    return reinterpret_cast<const f32(*)[12]>(out.data());
}

const GrMatrix44* GrTransGetWorldMatrices4(u32 modelId, u32 transformIndex, u32& count) {
    static std::vector<GrMatrix44> out;
    out.clear();
    for (const GrMatrix34& matrix : ById(modelId)->GetMatrices(transformIndex))
        out.push_back(RowVectors(matrix));
    count = u32(out.size());
    return out.data();
}

const f32 (*GrTransGetBumpMatrices(u32 modelId, u32 stageCount, const s32* transforms))[4] {
    static std::vector<std::array<f32, 4>> out;
    const auto& slots = ById(modelId)->bumpTransforms;
    out.clear();
    for (u32 i = 0; i < stageCount; ++i) {
        GrMatrix34 m = Identity();
        if (transforms[i] >= 0 && u32(transforms[i]) < slots.size())
            m = slots[transforms[i]];
        auto limit = [](f32 value) { return std::clamp(value, -1.0f, 1.0f); };
        out.push_back({limit(m.m[0][0]), limit(m.m[0][1]), limit(m.m[1][0]), limit(m.m[1][1])});
    }
    return reinterpret_cast<const f32(*)[4]>(out.data());
}

const GrMatrix44* GrTransGetTexMatrices(u32 modelId, u32 stageCount, const s32* transforms, const bool* cameraSpace) {
    static std::vector<GrMatrix44> out;
    const auto& slots = ById(modelId)->texTransforms;
    out.clear();
    for (u32 i = 0; i < stageCount; ++i) {
        GrMatrix34 m = Identity();
        if (transforms[i] >= 0 && u32(transforms[i]) < slots.size())
            m = slots[transforms[i]];
        GrMatrix44 matrix = RowVectors(m);
        // Two-dimensional coordinates reach the matrix as (u, v, 1, 0), so their translation belongs in the third row.
        if (!cameraSpace[i]) {
            matrix.m[2][0] = m.m[0][3];
            matrix.m[2][1] = m.m[1][3];
            matrix.m[3][0] = matrix.m[3][1] = 0;
        }
        out.push_back(matrix);
    }
    return out.data();
}
