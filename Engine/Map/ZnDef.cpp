#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlCollide.h"

namespace {

constexpr f32 DRAW_DISTANCE[ZN_LEVEL_COUNT] = {1920, 4416, 7296, 12288, 15360};
constexpr f32 DETAILED_GROUND_COVER_DISTANCE = 3840;
// A plant belongs to the first level whose cells are at least ten times as wide as its radius.
constexpr f32 RADIUS_PER_CELL = 0.1f;
constexpr u32 CLASS_NEVER_FADES = 0x40;

} // namespace

f32 ZnGetDrawDistance(u32 level, u32 detail) {
    return f32(detail) * (level == 0 && detail >= 2 ? DETAILED_GROUND_COVER_DISTANCE : DRAW_DISTANCE[level]);
}

u32 ZnDefLevelForRadius(f32 radius) {
    u32 level = 0;
    while (level + 1 < ZN_LEVEL_COUNT && !(f32(1 << level) * TRN_CELL * RADIUS_PER_CELL > radius))
        ++level;
    return level;
}

f32 ZnDefFadeDistance(u32 level, u32 band, u32 detail) {
    constexpr f32 bandWidths[] = {500, 1000, 2000};
    const f32 drawDistance = ZnGetDrawDistance(level, detail);
    return std::max(drawDistance - bandWidths[band < std::size(bandWidths) ? band : 1], std::floor(drawDistance / 2));
}

// Sets the distance beyond which a plant is drawn as an impostor. `size` has the bounds of the whole plant.
static void SetWholeBounds(const ModelExtent& size, ZnModelInfo& info) {
    // An impostor is good enough for plants that take up less than this fraction of the screen's width.
    constexpr f32 minScreenFraction = 0.096f;
    constexpr f32 cotangentOfHalfView = 1.3032253f;             // for a field of view of 75 degrees
    constexpr f32 distancePerSize = 1 / (2 * minScreenFraction) * cotangentOfHalfView, maxDistance = 16000;
    const f32 width = 2 * size.radius, height = size.top;
    const f32 minDistance = info.impostorDistance;              // the default of ZnModelInfo
    info.impostorDistance = std::clamp(std::max(width, height) * distancePerSize, minDistance, maxDistance);
    // The radius comes from the blocking part. Plants without one use their height instead.
    if (info.radius == 0)
        info.radius = height;
}

// Sets the radius of a plant. `size` has the bounds of the part that blocks characters, such as a trunk. But `size.top`
// isn't a height: it is the radius of the whole plant.
static void SetBlockingBounds(const ModelExtent& size, ZnModelInfo& info) {
    info.blockingRadius = size.radius;
    info.radius = size.top;
}

// Reads the sizes of a plant from its model file. Returns false if the file is missing.
static bool ReadModelInfo(const std::u16string& name, ZnModelInfo& info) {
    constexpr u32 wholePlant = 0, blockingPart = 1;
    const HandlePtr<HFile> file(ModelOpenCollision(name.c_str()));
    if (!file)
        return false;
    ModelCollisionData data;
    ModelReadCollisionData(file.get(), data);
    for (const ModelBounds& bounds : data.bounds) {
        if (bounds.index == wholePlant)
            SetWholeBounds(bounds.size, info);
        else if (bounds.index == blockingPart)
            SetBlockingBounds(bounds.size, info);
    }
    info.neverFades = data.classFlags & CLASS_NEVER_FADES;
    return true;
}

ZnModelInfo& Zones::GetModelInfo(const std::u16string& name) {
    const auto [entry, isNew] = modelInfos.try_emplace(name);
    if (isNew && !ReadModelInfo(name, entry->second)) {
        isComplete = false;
        if (hasView)
            missingModels.Add(FileNameToId(name.c_str()));
    }
    return entry->second;
}

void Zones::OnModelArrival(u32 fileId) {
    for (auto& [name, info] : modelInfos)
        if (FileNameToId(name.c_str()) == fileId)
            ReadModelInfo(name, info);
    for (const ZnLevel& level : levels)
        for (const auto& [position, cell] : level.cells)
            for (const ZnPlant& plant : cell.plants)
                if (plant.handle && FileNameToId(plant.layer->models[plant.modelIndex].name.c_str()) == fileId)
                    SetImpostorDistance(plant);
}

void Zones::SetImpostorDistance(const ZnPlant& plant) {
    const ZnModelInfo& info = GetModelInfo(plant.layer->models[plant.modelIndex].name);
    ModelSetImpostorDistance(plant.handle.get(), std::min(info.impostorDistance, plant.layer->fadeDistance));
}
