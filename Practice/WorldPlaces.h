#pragma once
#include "Engine/Services/MapTypes.h"
#include "Practice/WorldModels.h"
#include "Practice/WorldPictures.h"
#include "Practice/World.h"

// The appearance of the practice maps: their ground, light and water, and the positions of props.

constexpr f32 WORLD_HALF = 3072;                  // half of a map's side
constexpr Rect WORLD_RECT = {-WORLD_HALF, -WORLD_HALF, WORLD_HALF, WORLD_HALF};
constexpr f32 NO_WATER = 2000;                    // far below the ground

// The props around the well.
enum class WorldScene { Village, Town, Camp, Hall };
struct WorldSky { u32 file, zenith, middle; };
struct WorldPlace {
    MeadowHeightFunction* height;
    u32  sunAngle;                                // in 256ths of a circle
    u32  sunColor, fogColor;
    u8   hazeHeight;                              // 255: the haze covers the whole sky
    f32  water = NO_WATER;
    bool isStill = false;                         // whether the water has no waves
    bool hasMist = false;                         // over the islet, with its own fog, water and wind
    WorldScene scene = WorldScene::Village;
    WorldSky sky = {SKY_TEXTURE, 0x2E5FA4, 0x6F9FCC};
    u32 type = 1;                                 // from type 3 on, light on props counts twice

    bool HasLake() const { return height == MeadowLandingHeight; }
    f32  SunAngle() const { return TURN * f32(sunAngle) / 256; }
};
constexpr WorldPlace GREEN = {MeadowHeight, 36, 0xFFF0D0, 0xC4D4DC, 80};
constexpr WorldPlace TOWN = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xFFF4DC, .fogColor = 0xD0DCE0,
                             .hazeHeight = 60, .scene = WorldScene::Town};
constexpr WorldPlace CAMP = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xB8C4CC, .fogColor = 0x98A2A4,
                             .hazeHeight = 220, .scene = WorldScene::Camp, .sky = {940'095, 0x64748A, 0x88949C},
                             .type = 3};
constexpr WorldPlace HALL = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xFFC880, .fogColor = 0xDCBC98,
                             .hazeHeight = 130, .scene = WorldScene::Hall, .sky = {940'096, 0x4C6494, 0xA89CA4}};
constexpr WorldPlace LANDING = {.height = MeadowLandingHeight, .sunAngle = 8, .sunColor = 0xFFC890,
                                .fogColor = 0xC89468, .hazeHeight = 150, .water = LANDING_WATER, .hasMist = true,
                                .sky = {940'097, 0x3C4C80, 0x98808C}};

struct WorldProp {
    WorldModel model;
    Vec2  position;
    u8    rotation;                               // in 256ths of a circle
    u8    size;                                   // 128: original size

    f32  Scale() const { return 0.0078125f + f32(size) * 1.9921875f / 256; }
    Vec3 PositionOnGround(const WorldPlace& place) const {
        constexpr f32 depth = 3;                  // in the ground, so that nothing hovers on a slope
        return {position.x, position.y, model == BRIDGE ? WORLD_GROUND : place.height(position) + depth};
    }
};

constexpr Vec2 GREAT_HALL_PLACE = {-110, 1000}, LAKE_MIDDLE = {-1950, -200};
std::vector<WorldProp> WorldPlaceProps(const WorldPlace& place);
// Return the outline of a lake, or of an islet in it. In each direction from the middle, the lake ends at the farthest
// point where the ground is below `level`, and the islet at the nearest one.
std::vector<Vec2> WorldTraceLake(MeadowHeightFunction* height, const Vec2& middle, f32 level);
std::vector<Vec2> WorldTraceIslet(MeadowHeightFunction* height, const Vec2& middle, f32 level);
