/*
 * Keeps a map's rectangle behind the opaque terrain handle and answers every height, ray and
 * geometry query from one horizontal plane. The queries ignore the rectangle, so the plane has no
 * edge for them; only the drawn model and the cell counts depend on it. Up is negative z here,
 * which is why normals are {0, 0, -1} and downward rays have a positive z. The model is built when
 * models are first collected.
 */
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Terrain/TrnApi.h"

// Stands in for the terrain, which is still being built: a flat green ground. Weak: each operation is replaced by being
// there.

#define ABSENT [[gnu::weak]]

static constexpr f32 GROUND = -100;
static u32 s_prefs[3] = {0, 2, 4};

namespace {
// The object that a TrnTerrain pointer from TrnCreateDefault really points to. Only AsFlat may
// turn the pointer back, and TrnDestroy must delete it as this type so that the model handle is
// released, too.
struct Flat {
    Rect rect;
    HandlePtr<HGrModel> model;
};
Flat& AsFlat(const TrnTerrain& terrain) { return reinterpret_cast<Flat&>(const_cast<TrnTerrain&>(terrain)); }
} // namespace

ABSENT void TrnDestroy(TrnTerrain* terrain) { delete &AsFlat(*terrain); }
ABSENT TrnPtr TrnCreateDefault(const Rect& rect, u32) {
    return TrnPtr(reinterpret_cast<TrnTerrain*>(new Flat{rect, nullptr}));
}
ABSENT TrnPtr TrnImport(const Rect& rect, u32 flags, std::span<const u8>, const MapNames&, MsProgress&) {
    return TrnCreateDefault(rect, flags);
}
ABSENT bool TrnDataBloat(const Rect&, std::span<const u8>, MsProgress&, TArray<u8>&) { return false; }
ABSENT bool TrnTextureBloat(u32, const void*, TArray<u8>&) { return false; }
ABSENT void TrnUpdateView(TrnTerrain&, const Vec3&, const Vec3&, bool) {}
ABSENT void TrnCollectModels(TrnTerrain& terrain, u32, std::vector<HGrModel>& models) {
    Flat& flat = AsFlat(terrain);
    // Built once, then reused for every later call and set. The terrain keeps ownership; the
    // caller's list only borrows the handle.
    if (!flat.model) {
        const HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(0xFF5C7040));
        const Rect& r = flat.rect;
        flat.model.reset(GrModelCreateQuad({r.left, r.top, r.right, r.bottom}, 1, GROUND, material.get()));
        GrModelSetLayer(flat.model.get(), GR_LAYER_TERRAIN);
    }
    models.push_back(flat.model.get());
}
ABSENT void TrnSetLightConstants(TrnTerrain&, GrColor, f32, GrColor, f32, const Vec3&) {}
ABSENT void TrnPrefsSet(u32 kind, u32 value) { s_prefs[kind] = value; }
ABSENT u32  TrnPrefsGet(u32 kind) { return s_prefs[kind]; }
ABSENT void TrnPrefsApply(TrnTerrain&) {}
ABSENT void TrnSetRegionScale(u32) {}
ABSENT void TrnLodSetFactor(TrnTerrain*, f32) {}
ABSENT void TrnSetUpdatesEnabled(TrnTerrain&, bool) {}
ABSENT void TrnSetUpdateMode(TrnTerrain&, u32) {}
ABSENT bool TrnQueryAltitude(TrnTerrain&, const Vec2&, f32, f32* altitude, Vec3* normal) {
    if (altitude)
        *altitude = GROUND;
    if (normal)
        *normal = {0, 0, -1};
    return true;
}
ABSENT Vec3 TrnQueryNormalDisc(TrnTerrain&, const Vec2&, f32) { return {0, 0, -1}; }
ABSENT bool TrnQueryLineProfile(TrnTerrain&, const Vec2& from, const Vec2& to, std::vector<Vec3>& points) {
    points = {{from.x, from.y, GROUND}, {to.x, to.y, GROUND}};
    return true;
}
ABSENT bool TrnIntersectRay(TrnTerrain&, const Vec3& origin, const Vec3& direction, f32& distance) {
    const f32 hit = (GROUND - origin.z) / direction.z;
    // `distance` is the limit on entry and the result on a hit. From z = -500 with direction.z =
    // 0.5, the hit is at 400 / 0.5 = 800. Level and rising rays fail the first test, so their
    // quotient is never used. The negated form also rejects NaN.
    if (!(direction.z > 0 && hit >= 0 && hit <= distance))
        return false;
    distance = hit;
    return true;
}
ABSENT bool TrnIntersectSegment(TrnTerrain&, const Vec3& from, const Vec3& to, f32& fraction) {
    // Guarantees a divisor above zero and a fraction from 0 to just below 1: from z = -300 to 100
    // gives 200 / 400 = 0.5.
    if (!(from.z <= GROUND && to.z > GROUND))
        return false;
    fraction = (GROUND - from.z) / (to.z - from.z);
    return true;
}
ABSENT bool TrnQueryGeoDisc(TrnTerrain&, const Vec2& c, f32 r, HandlePtr<HGrGeoset>& geoset, u32&) {
    geoset.reset(GrGeosetCreateQuad({c.x - r, c.y - r, c.x + r, c.y + r}, 1, GROUND));
    return true;
}
ABSENT bool TrnQueryGeoQuad(TrnTerrain&, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32&) {
    struct { Vec3 position, normal; Vec2 texture; } vertices[4];
    for (u32 i = 0; i < 4; ++i)
        vertices[i] = {{corners[i].x, corners[i].y, GROUND}, {0, 0, -1}, {}};
    // The corners must run around the outline, because both triangles share the diagonal from
    // corner 1 to corner 3.
    constexpr u16 INDICES[] = {0, 3, 1, 1, 3, 2};
    geoset.reset(GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices, 6, INDICES, 0));
    return true;
}
ABSENT TrnCells TrnQueryCells(const TrnTerrain& terrain) {
    constexpr f32 CELL = 96;
    const Rect& rect = AsFlat(terrain).rect;
    // Rounds down: a width of 1000 gives 10 cells.
    return {u32((rect.right - rect.left) / CELL), u32((rect.bottom - rect.top) / CELL)};
}
ABSENT f32  TrnHeightAt(const TrnTerrain&, u32, u32) { return GROUND; }
ABSENT u32  TrnMapSurfaceKindAt(const TrnTerrain&, u32, u32) { return 0; }
