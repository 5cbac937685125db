#include "Practice/WorldPlaces.h"
#include "Base/rtl/Random.h"

namespace {

constexpr u8 NORMAL_SIZE = 128;

// Returns a position at a distance from the middle of the map. Its coordinates are whole numbers.
Vec2 MakePosition(f32 angle, f32 distance) {
    return {std::round(distance * std::cos(angle)), std::round(distance * std::sin(angle))};
}

WorldModel ChooseHillModel(CRandomLcg& random) {
    if (random.NextFloat() < 0.7f)
        return FIR;
    return random.NextFloat() < 0.8f ? OAK : ROCK;
}

// Adds trees and rocks on the hills, in the forest that grows there, until there are `count` props.
void AddHillProps(std::vector<WorldProp>& props, size_t count, CRandomLcg& random) {
    constexpr f32 pathDistance = 130;
    while (props.size() < count) {
        const f32 angle = TURN * random.NextFloat(), distance = 1250 + 1700 * random.NextFloat();
        const Vec2 position = MakePosition(angle, distance);
        const WorldModel model = ChooseHillModel(random);
        if (!MeadowIsOnPath(position, pathDistance))
            props.push_back({model, position, u8(random.NextRange(0, 255)), u8(random.NextRange(90, 190))});
    }
}

struct PropGroup {
    WorldModel model;
    u32 count;
    f32 minDistance, maxDistance;                 // from the middle of the map
    f32 spacing;                                  // the minimum distance from other props
};
// Houses around the market, a forest close to the camp, and a ring of oaks in place of the guild hall's walls. The
// village has no group.
PropGroup GetGroup(WorldScene scene) {
    switch (scene) {
    case WorldScene::Town: return {HUT, 8, 600, 860, 330};
    case WorldScene::Camp: return {FIR, 70, 420, 1200, 90};
    case WorldScene::Hall: return {OAK, 22, 480, 530, 120};
    default: return {};
    }
}

// Adds the props of a group at random positions that are free. There may be fewer if these are hard to find.
void AddGroup(std::vector<WorldProp>& props, const PropGroup& group, CRandomLcg& random) {
    constexpr u32 maxTries = 2000;
    constexpr f32 minHutSpacing = 250;
    const f32 pathDistance = group.model == HUT ? 230 : 150;
    u32 placedCount = 0;
    for (u32 tries = 0; placedCount < group.count && tries < maxTries; ++tries) {
        const f32 angle = TURN * random.NextFloat();
        const f32 distance = std::lerp(group.minDistance, group.maxDistance, random.NextFloat());
        const Vec2 position = MakePosition(angle, distance);
        const auto isNear = [&](const WorldProp& other) {
            const f32 spacing = other.model == HUT ? std::max(group.spacing, minHutSpacing) : group.spacing;
            return Vec2Length(other.position - position) < spacing;
        };
        if (MeadowIsOnPath(position, pathDistance) || std::ranges::any_of(props, isNear))
            continue;
        props.push_back({group.model, position, u8(random.NextRange(0, 255)), NORMAL_SIZE});
        ++placedCount;
    }
}

// Replaces the props where the great hall stands with the hall itself.
void AddHall(std::vector<WorldProp>& props) {
    constexpr f32 clearRadius = 480;
    std::erase_if(props, [](const WorldProp& prop) {
        return Vec2Length(prop.position - GREAT_HALL_PLACE) < clearRadius;
    });
    props.push_back({GREAT_HALL, GREAT_HALL_PLACE, 0, NORMAL_SIZE});
}

// Removes the props that would be in the lake or close to it, and adds a bridge and lamps.
void AddLakeProps(std::vector<WorldProp>& props, const WorldPlace& place) {
    constexpr f32 heightAboveWater = 15;
    constexpr Vec2 lamps[] = {{90, 60},     {-290, 406},  {317, 413},   {-170, 740},
                              {-620, -120}, {-620, -280}, {-1000, -280}};
    std::erase_if(props, [&](const WorldProp& prop) {
        return place.height(prop.position) > place.water - heightAboveWater;       // z points down
    });
    props.push_back({BRIDGE, LANDING_BRIDGE, 0, NORMAL_SIZE});
    for (const Vec2& position : lamps)
        props.push_back({LAMP, position, 0, NORMAL_SIZE});
    props.push_back({LAMP, {-2450, 420}, 0, 255});              // a beacon on the hill beyond the lake
}

}  // namespace

std::vector<WorldProp> WorldPlaceProps(const WorldPlace& place) {
    constexpr size_t villagePropCount = 80;
    std::vector<WorldProp> props = {
        {WELL, {0, 180}, 10, 128},     {HUT, WORLD_HUTS[0], 20, 140}, {HUT, WORLD_HUTS[1], 230, 128},
        {HUT, WORLD_HUTS[2], 128, 150}, {OAK, {-430, 180}, 0, 128},   {OAK, {640, 180}, 70, 150},
        {ROCK, {180, -60}, 40, 128},   {ROCK, {235, -20}, 90, 80},  {ROCK, {-700, -380}, 0, 190}};
    CRandomLcg random(21);
    AddHillProps(props, villagePropCount, random);
    AddGroup(props, GetGroup(place.scene), random);
    if (place.scene == WorldScene::Hall)
        AddHall(props);
    if (place.HasLake())
        AddLakeProps(props, place);
    return props;
}

// Searches for water in 90 directions from `middle`, and returns the first point in each where the ground is below
// `level`. The search begins at `firstDistance` and advances by `step`, which is negative for a search inwards.
static std::vector<Vec2> TraceWater(MeadowHeightFunction* height, const Vec2& middle, f32 level, f32 firstDistance,
                                    f32 step) {
    constexpr u32 directionCount = 90;
    std::vector<Vec2> outline;
    for (u32 i = 0; i < directionCount; ++i) {
        const f32 angle = TURN * f32(i) / directionCount;
        const Vec2 direction = {std::cos(angle), std::sin(angle)};
        f32 distance = firstDistance;
        while (height(middle + direction * distance) < level)
            distance += step;
        outline.push_back(middle + direction * distance);
    }
    return outline;
}

std::vector<Vec2> WorldTraceLake(MeadowHeightFunction* height, const Vec2& middle, f32 level) {
    constexpr f32 beyondLake = 3000;
    return TraceWater(height, middle, level, beyondLake, -4);
}

std::vector<Vec2> WorldTraceIslet(MeadowHeightFunction* height, const Vec2& middle, f32 level) {
    return TraceWater(height, middle, level, 0, 4);
}
