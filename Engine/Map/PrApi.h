#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsProgress.h"

#include <memory>
#include <span>
#include <vector>

// The props of a map: trees, rocks, houses, bridges. They are numbered in the order of the map's file. Some also have a
// key, by which the servers refer to them.

struct Props;
struct PropsCloser {
    void operator()(Props* props) const;
};
using PropsPtr = std::unique_ptr<Props, PropsCloser>;

enum PropFlags : u8 {
    PROP_NO_OUTLINE = 0x01,                       // characters can walk through it
    PROP_ALWAYS_DRAWN = 0x02,
    PROP_KEYED_IMPOSTOR = 0x04,                   // may become an impostor although it has a key
    PROP_PLAIN_LIGHT = 0x08,
    PROP_NO_IMPOSTOR = 0x10,
    PROP_CUBE_MAPPED = 0x20,
    PROP_REFRACTS = 0x40,                         // shows the scene behind it
    PROP_SEEN_THROUGH = 0x80,                     // doesn't block the line of sight
};

PropsPtr PropsCreate(const Rect& mapRect);
// Without `keepPathData`, data that is only needed to compute the walkable areas is discarded.
PropsPtr PropsImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, bool keepPathData);
// Reads the outlines of a model. Returns false if its file is missing.
struct ModelCollisionData;
using PropOutlineReader = bool (*)(const char16_t* model, ModelCollisionData& outlines);
bool PropsReadFileOutlines(const char16_t* model, ModelCollisionData& outlines);
// Computes the Props chunk. Sets `isComplete` to false if a model's file is missing: the result must not be stored
// then.
bool PropsBloat(std::span<const u8> stripped, const MapNames& names, MsProgress& progress, TArray<u8>& out,
                bool& isComplete, PropOutlineReader readOutlines = PropsReadFileOutlines);

// Call these in each frame.
void PropsUpdateView(Props& props, const Vec3& eye, const Vec3& target, f32 distance);
void PropsRender(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models, std::vector<HGrModel>* refracted);
void PropsRenderReflection(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void PropsCycleDisplayMode(Props& props);
void PropsSetFadeEnabled(Props& props, bool isEnabled);         // fades props between the camera and its target
std::vector<Vec3> PropsGetFaded(const Props& props);            // x, y and radius of the props that are transparent
void PropsSetDetailLevel(u32 level);                            // 1 or 2; applies to maps that are loaded later

u32 PropsGetCount(const Props& props);
HModel PropsGetModel(const Props& props, u32 index);            // a new handle; null until the prop is first drawn
const char16_t* PropsGetFile(const Props& props, u32 index);
s32 PropsFindKey(const Props& props, u32 key);                  // -1 if there is none
void PropsPlaySequence(Props& props, u32 index, u32 sequence, u32 flags);
void PropsSetColorAdjust(Props& props, u32 index, const f32 (&values)[5]);
void PropsSetTextureCallback(Props& props, u32 index, MapPropPainter paint);

// Rays. `distance` is the maximum length, and receives the distance of a hit.
bool PropsIntersectBounds(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32 maxDistance);
bool PropsIntersectModels(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32& distance);
// Finds the nearest walkable surface. `plane` receives its number in the prop, from 1.
bool PropsPick(const Props& props, const Vec3& origin, const Vec3& direction, f32& distance, u32& index, u32& plane);
bool PropsQueryPlaneAltitude(const Props& props, u32 index, u32 plane, const Vec3& point, f32 radius, f32& altitude);

// The properties of an object that the Sight chunk is computed from.
struct PropSummary {
    const char16_t* file;
    Vec3 position, forward, up;
    f32  scale;
    u32  key;                                     // -1 if it has none
    u32  flags;
};
void PropsGetSummaries(const Props& props, std::vector<PropSummary>& out);

struct PropPathPoint {                            // a point in the outline of an obstacle or of a walkable surface
    Vec3 position;
    u32  plane;                                   // 0 is the ground
    u32  flags;                                   // PropPathFlags
    u16  link;                                    // number of the link to another plane that begins here, or 0
    u16  targetPlane;                             // where the link leads
};
static_assert(sizeof(PropPathPoint) == 24);
enum PropPathFlags : u32 {
    PROP_PATH_SEED = 0x1,                         // a single point inside a surface
    PROP_PATH_END = 0x2,                          // last point of an outline
    PROP_PATH_LINK = 0x4,
    PROP_PATH_LINK_SIDES = 0x18,
};
struct PropPathData {
    std::vector<PropPathPoint> points;
    std::vector<u16>  planeProps;                 // the prop that each plane belongs to
    std::vector<Vec2> linkPoints;                 // start and end of each link from the ground
};
const PropPathData& PropsGetPathData(const Props& props);
