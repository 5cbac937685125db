#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlCollide.h"

namespace {

constexpr f32 REACH[ZN_LEVELS] = {1920, 4416, 7296, 12288, 15360};
constexpr f32 FINE_GROUND_COVER = 3840;
constexpr f32 RADIUS_PER_CELL = 0.1f;             // a plant belongs to the first grid whose cells are ten times as wide
constexpr u32 CLASS_NEVER_FADES = 0x40;

} // namespace

f32 ZnReach(u32 level, u32 detail) {
    return f32(detail) * (level == 0 && detail >= 2 ? FINE_GROUND_COVER : REACH[level]);
}

u32 ZnDefLevelForRadius(f32 radius) {
    u32 level = 0;
    while (level + 1 < ZN_LEVELS && !(f32(1 << level) * TRN_CELL * RADIUS_PER_CELL > radius))
        ++level;
    return level;
}

f32 ZnDefFadeDistance(u32 level, u32 band, u32 detail) {
    constexpr f32 width[] = {500, 1000, 2000};
    const f32 reach = ZnReach(level, detail);
    return std::max(reach - width[band < std::size(width) ? band : 1], std::floor(reach / 2));
}

static bool ReadSingle(const std::u16string& name, ZnSingle& single) {
    constexpr u32 whole = 0, blocking = 1;
    constexpr f32 distancePerSize = 5.2083335f * 1.3032253f, farthest = 16000;
    const HandlePtr<HFile> file(ModelOpenCollision(name.c_str()));
    if (!file)
        return false;
    ModelCollisionData data;
    ModelReadCollisionData(file.get(), data);
    for (const ModelBounds& bounds : data.bounds) {
        const f32 a = bounds.size.radius, b = bounds.size.top;
        if (bounds.index == whole) {
            if (single.radius == 0)
                single.radius = b;
            single.impostorDistance = std::clamp(std::max(2 * a, b) * distancePerSize, single.impostorDistance,
                                                 farthest);
        } else if (bounds.index == blocking) {
            single.blockingRadius = a;
            single.radius = b;
        }
    }
    single.neverFades = data.classFlags & CLASS_NEVER_FADES;
    return true;
}

ZnSingle& Zones::GetSingle(const std::u16string& name) {
    const auto [at, isNew] = singles.try_emplace(name);
    if (isNew && !ReadSingle(name, at->second)) {
        isComplete = false;
        if (hasView)
            missingSingles.Add(FileNameToId(name.c_str()));
    }
    return at->second;
}

void Zones::OnSingleArrival(u32 fileId) {
    for (auto& [name, single] : singles)
        if (FileNameToId(name.c_str()) == fileId)
            ReadSingle(name, single);
    for (const ZnLevel& level : levels)
        for (const auto& [place, cell] : level.cells)
            for (const ZnPlant& plant : cell.plants)
                if (plant.handle && FileNameToId(plant.layer->models[plant.model].name.c_str()) == fileId)
                    SetImpostorDistance(plant);
}

void Zones::SetImpostorDistance(const ZnPlant& plant) {
    const ZnSingle& single = GetSingle(plant.layer->models[plant.model].name);
    ModelSetImpostorDistance(plant.handle.get(), std::min(single.impostorDistance, plant.layer->fadeDistance));
}
