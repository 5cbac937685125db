#include "Practice/WorldPlaces.h"
#include "Base/rtl/Random.h"

std::vector<WorldProp> WorldPlaceProps(const WorldPlace& place) {
    std::vector<WorldProp> props = {
        {WELL, {0, 180}, 10, 128},     {HUT, WORLD_HUTS[0], 20, 140}, {HUT, WORLD_HUTS[1], 230, 128},
        {HUT, WORLD_HUTS[2], 128, 150}, {OAK, {-430, 180}, 0, 128},   {OAK, {640, 180}, 70, 150},
        {ROCK, {180, -60}, 40, 128},   {ROCK, {235, -20}, 90, 80},  {ROCK, {-700, -380}, 0, 190}};
    CRandomLcg random(21);
    while (props.size() < 80) {                   // the others are on the hills, in the forest that grows there
        const f32 angle = TURN * random.NextFloat(), distance = 1250 + 1700 * random.NextFloat();
        const Vec2 position{std::round(distance * std::cos(angle)), std::round(distance * std::sin(angle))};
        const WorldModel model = random.NextFloat() < 0.7f ? FIR : random.NextFloat() < 0.8f ? OAK : ROCK;
        if (!MeadowIsOnPath(position, 130))
            props.push_back({model, position, u8(random.NextRange(0, 255)), u8(random.NextRange(90, 190))});
    }
    // Houses around the market, a forest close to the camp, and a ring of oaks in place of the guild hall's walls
    constexpr struct { WorldModel model; u32 count; f32 minDistance, maxDistance, spacing; } groups[] = {
        {}, {HUT, 8, 600, 860, 330}, {FIR, 70, 420, 1200, 90}, {OAK, 22, 480, 530, 120}};
    const auto& [model, count, minDistance, maxDistance, spacing] = groups[u32(place.scene)];
    for (u32 tries = 0, placed = 0; placed < count && tries < 2000; ++tries) {
        const f32 angle = TURN * random.NextFloat(), distance = std::lerp(minDistance, maxDistance, random.NextFloat());
        const Vec2 position{std::round(distance * std::cos(angle)), std::round(distance * std::sin(angle))};
        const auto isNear = [&, spacing = spacing](const WorldProp& other) {
            return Vec2Length(other.position - position) < (other.model == HUT ? std::max(spacing, 250.f) : spacing);
        };
        if (!MeadowIsOnPath(position, model == HUT ? 230 : 150) && std::ranges::none_of(props, isNear))
            props.push_back({model, position, u8(random.NextRange(0, 255)), 128}), ++placed;
    }
    if (place.scene == WorldScene::Hall) {
        std::erase_if(props, [](const WorldProp& prop) { return Vec2Length(prop.position - GREAT_HALL_PLACE) < 480; });
        props.push_back({GREAT_HALL, GREAT_HALL_PLACE, 0, 128});
    }
    if (place.HasLake()) {
        std::erase_if(props, [&](const WorldProp& prop) { return place.height(prop.position) > place.water - 15; });
        props.push_back({BRIDGE, LANDING_BRIDGE, 0, 128});
        for (const Vec2& position :
             {Vec2{90, 60}, {-290, 406}, {317, 413}, {-170, 740}, {-620, -120}, {-620, -280}, {-1000, -280}})
            props.push_back({LAMP, position, 0, 128});
        props.push_back({LAMP, {-2450, 420}, 0, 255});          // a beacon on the hill beyond the lake
    }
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
