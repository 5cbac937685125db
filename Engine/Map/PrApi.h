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

// The props of a map: trees, rocks, houses, bridges. They are numbered in the order of the map's file; some also have a
// key by which the servers know them.

struct Props;
struct PropsCloser {
    void operator()(Props* props) const;
};
using PropsPtr = std::unique_ptr<Props, PropsCloser>;

enum PropFlags : u8 {
    PROP_NO_OUTLINE = 0x01,                       // nobody bumps into it
    PROP_ALWAYS_DRAWN = 0x02,
    PROP_KEYED_AS_OTHERS = 0x04,                  // its key doesn't keep it from becoming an impostor
    PROP_PLAIN_LIGHT = 0x08,
    PROP_NO_IMPOSTOR = 0x10,
    PROP_CUBE_MAPPED = 0x20,
    PROP_REFRACTS = 0x40,                         // shows the picture of the frame behind it
    PROP_SEEN_THROUGH = 0x80,                     // doesn't block the line of sight
};

PropsPtr PropsCreate(const Rect& mapRect);
// Without `keepPathData` it leaves out what only the work on where one can walk reads.
PropsPtr PropsImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, bool keepPathData);
// A model's outlines, which are those of its file unless somebody else knows them. False: they aren't there yet.
struct ModelCollisionData;
using PropsReadOutlines = bool (*)(const char16_t* model, ModelCollisionData& out);
bool PropsReadFileOutlines(const char16_t* model, ModelCollisionData& out);
// What depends on a model file that isn't there yet is not to be kept: then `isComplete` becomes false.
bool PropsBloat(std::span<const u8> stripped, const MapNames& names, MsProgress& progress, TArray<u8>& out,
                bool& isComplete, PropsReadOutlines readOutlines = PropsReadFileOutlines);

// Each frame
void PropsUpdateView(Props& props, const Vec3& eye, const Vec3& target, f32 distance);
void PropsRender(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models, std::vector<HGrModel>* refracted);
void PropsRenderReflection(Props& props, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void PropsCycleDisplayMode(Props& props);
void PropsSetFadeEnabled(Props& props, bool on);                // of what stands between the eye and the target
std::vector<Vec3> PropsGetFaded(const Props& props);            // their x, y and radius, as they were last drawn
void PropsSetDetailLevel(u32 level);                            // 1 or 2, for maps loaded from then on

u32 PropsGetCount(const Props& props);
HModel PropsGetModel(const Props& props, u32 index);            // a new handle; null before it was drawn
const char16_t* PropsGetFile(const Props& props, u32 index);
s32 PropsFindKey(const Props& props, u32 key);                  // -1: no prop has it
void PropsPlaySequence(Props& props, u32 index, u32 sequence, u32 flags);
void PropsSetColorAdjust(Props& props, u32 index, const f32 (&values)[5]);
void PropsSetTextureCallback(Props& props, u32 index, MapPropPainter paint);

// Rays; a hit shortens the distance.
bool PropsIntersectBounds(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32& distance);
bool PropsIntersectModels(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32& distance);
// The nearest surface that one can walk on, numbered from 1
bool PropsPick(const Props& props, const Vec3& origin, const Vec3& direction, f32& distance, u32& index, u32& plane);
bool PropsQueryPlaneAltitude(const Props& props, u32 index, u32 plane, const Vec3& point, f32 radius, f32& altitude);

// For what is worked out from the props
struct PropSummary {
    const char16_t* file;
    Vec3 position, forward, up;
    f32  scale;
    u32  key;                                     // -1 without one
    u32  flags;
};
void PropsGetSummaries(const Props& props, std::vector<PropSummary>& out);

struct PropPathPoint {                            // outlines that nobody walks through, and those of walkable surfaces
    Vec3 position;
    u32  plane;                                   // 0 is the ground
    u32  flags;                                   // PropPathFlags
    u16  link;                                    // 0 or the number of the way that begins here
    u16  targetPlane;                             // where that leads
};
static_assert(sizeof(PropPathPoint) == 24);
enum PropPathFlags : u32 {
    PROP_PATH_SEED = 0x1,                         // a lone point inside a surface
    PROP_PATH_END = 0x2,                          // of an outline
    PROP_PATH_LINK = 0x4,
    PROP_PATH_LINK_SIDES = 0x18,
};
struct PropPathData {
    std::vector<PropPathPoint> points;
    std::vector<u16>  planeProps;                 // the prop of each surface
    std::vector<Vec2> linkPoints;                 // two for each way from the ground
};
const PropPathData& PropsGetPathData(const Props& props);
