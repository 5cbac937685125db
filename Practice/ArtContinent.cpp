#include "Base/rtl/Math.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstWorld.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ArtMaps.h"
#include "Practice/Meadow.h"
#include "Practice/ServerAgents.h"
#include "Practice/World.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Game/Map/GmMapHelpers.h"

// The pictures of the continents, for every piece that the constant tables name. Places are pixels of the first one,
// and the other lies east of it.

namespace {

constexpr struct Land {
    u32  world;
    Vec2 corner, middle, reach;
} LANDS[] = {{0, {0, 0}, {3900, 4300}, {4300, 4900}}, {2, {20'480, 0}, {23'600, 2300}, {3400, 2700}}};
constexpr f32 SEA_LEVEL = 0.42f;

ArtColor Mix(const ArtColor& a, const ArtColor& b, f32 t) {
    t = std::clamp(t, 0.f, 1.f);
    return {a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t, 1};
}

const Land& LandAt(Vec2 at) { return LANDS[at.x >= LANDS[1].corner.x]; }
// Where a map's middle lies: the practice ground is 64 pixels wide and begins at the corner of the map's rectangle.
Vec2 Home(u32 map = SERVER_MEADOW) {
    constexpr f32 half = 32;
    const MapRecord& record = ConstMissionGet(map);
    return LANDS[record.world == LANDS[1].world].corner + Vec2{f32(record.first.left), f32(record.first.top)} +
           Vec2{half, half};
}

// Land in the middle of the world and around the practice ground, sea at the edges.
f32 Height(Vec2 at, u32 octaves) {
    static const Vec2 homes[] = {Home(), Home(SERVER_LANDING)};
    const Land& land = LandAt(at);
    const Vec2 home = homes[&land - LANDS];
    const f32 inland = 1 - Vec2LengthSq((at - land.middle) / land.reach);
    const f32 nearHome = std::exp(-Vec2LengthSq(at - home) / (330 * 330));
    const f32 far = 0.2f + 0.3f * inland + 0.25f * std::exp(-Vec2LengthSq(at - home - Vec2{400, 400}) / (900 * 900)) +
                    0.6f * (ArtNoise(at.x / 800, at.y / 800, octaves) - 0.5f);
    return far + (0.5f - far) * nearHome;
}

// The green of the practice ground in its ring of trees, wherever a map has the same ground.
ArtColor AddHome(const ArtColor& color, Vec2 at) {
    static const Vec2 homes[] = {Home(), Home(SERVER_TOWN), Home(SERVER_CAMP), Home(SERVER_LANDING)};
    const Vec2 home = *std::ranges::min_element(homes, {}, [&](Vec2 one) { return Vec2LengthSq(at - one); });
    const Vec2 place = (at - home) * Vec2{MAP_UNITS_PER_PIXEL, -MAP_UNITS_PER_PIXEL};
    const f32 away = Vec2Length(place);
    if (away > 6000)
        return color;
    if (const f32 depth = MeadowLandingHeight(place) - LANDING_WATER; home == Home(SERVER_LANDING) && depth > 0)
        return Mix(ArtRgb(0x78AAA8), ArtRgb(0x34647C), depth / 100);
    for (Vec2 hut : WORLD_HUTS)
        if (std::max(std::abs(place.x - hut.x), std::abs(place.y - hut.y)) < 140)
            return ArtRgb(0x9A5238);
    const f32 crowns = ArtNoise(at.x / 2.2f, at.y / 2.2f, 1);
    const ArtColor wood = Mix(ArtRgb(0x2E5226), ArtRgb(0x4C7434), crowns);
    ArtColor ground = Mix(ArtRgb(0x6C9444), ArtRgb(0x84A850), ArtNoise(at.x / 4, at.y / 4, 2));
    ground = Mix(Mix(ground, wood, (away - 1700 + 700 * crowns) / 250), color, (away - 4500 + 1500 * crowns) / 1000);
    f32 trodden = 0;
    for (f32 halfWidth : {50, 80, 110})
        trodden += MeadowIsOnPath(place, halfWidth) ? 0.3f : 0;
    return Mix(ground, ArtRgb(0xC0A070), trodden);
}

ArtColor Explored(Vec2 at, f32 height, f32 slope) {
    if (height < SEA_LEVEL)
        return Mix(ArtRgb(0x5C9CA8), ArtRgb(0x24506C), (SEA_LEVEL - height) * 12);
    ArtColor color = Mix(ArtRgb(0xD0C490), ArtRgb(0x789C4C), (height - SEA_LEVEL) * 90);
    color = Mix(color, Mix(ArtRgb(0x2E5226), ArtRgb(0x4C7434), ArtNoise(at.x / 2.3f, at.y / 2.3f, 1)),
                std::min((ArtNoise(at.x / 110, at.y / 110, 4) - 0.53f) * 30, (height - SEA_LEVEL - 0.015f) * 80));
    color = Mix(color, ArtRgb(0x948C7C), (height - 0.62f) * 14);
    return AddHome(Mix(color, ArtRgb(slope > 0 ? 0xFFF4D8 : 0x101820), std::min(std::abs(slope) * 260, 0.35f)), at);
}

// As on a chart that was drawn from hearsay.
ArtColor Unexplored(Vec2, f32 height, f32 slope) {
    const ArtColor land = Mix(Mix(ArtRgb(0x8C8460), ArtRgb(0x6C6450), (height - 0.5f) * 4),
                              ArtRgb(slope > 0 ? 0xC0B490 : 0x302C24), std::abs(slope) * 600);
    return Mix(Mix(ArtRgb(0x50686C), ArtRgb(0x2C404C), (SEA_LEVEL - height) * 6), land,
               (height - SEA_LEVEL) * 80 + 0.5f);
}

// The light comes from the north-west.
ArtFile Draw(Vec2 corner, f32 side, u32 texels, u32 octaves, ArtColor (*shade)(Vec2 at, f32 height, f32 slope)) {
    const f32 step = side / f32(texels - 1);
    std::vector<f32> heights((texels + 1) * (texels + 1));
    for (u32 i = 0; i < heights.size(); ++i)
        heights[i] = Height(corner + Vec2{f32(i % (texels + 1)), f32(i / (texels + 1))} * step, octaves);
    ArtCanvas canvas(texels, texels);
    for (u32 y = 0; y < texels; ++y)
        for (u32 x = 0; x < texels; ++x) {
            const f32* height = &heights[y * (texels + 1) + x];
            canvas.pixels[y * texels + x] =
                shade(corner + Vec2{f32(x), f32(y)} * step, *height, (height[texels + 2] - *height) / step);
        }
    return canvas.ToTga();
}

}  // namespace

void ContentAddContinent(std::vector<ContentFile>& files) {
    for (const Land& land : LANDS) {
        const WorldRecord& world = ConstWorldGet(land.world);
        const struct {
            WorldGrid grid;
            FileStreamName (*name)(u32 world, u32 column, u32 row);
            u32 texels, octaves;
            ArtColor (*shade)(Vec2, f32, f32);
        } levels[] = {{world.tiles, ConstWorldMapGetTileName, MAP_TILE, 7, Explored},
                      {world.bases, ConstWorldMapGetBaseName, 128, 5, Unexplored},
                      {world.fogs, ConstWorldMapGetFogName, 256, 5, Explored}};
        for (const auto& level : levels) {
            const f32 side = f32(world.tiles.columns * MAP_TILE / level.grid.columns);
            for (u32 row = 0; row < level.grid.rows; ++row)
                for (u32 column = 0; column < level.grid.columns; ++column)
                    if (const FileStreamName name = level.name(land.world, column, row); *name.text)
                        files.push_back({{FileNameToId(name)},
                                         Draw(land.corner + Vec2{f32(column), f32(row)} * side, side, level.texels,
                                              level.octaves, level.shade)});
        }
    }
    files.push_back({{UI_FILE_ANY_MAP, ConstMissionGet(SERVER_MEADOW).imageFile},
                     Draw(Home() - Vec2{24, 24}, 48, 128, 7, Explored)});
    files.push_back({{ConstMissionGet(SERVER_LANDING).imageFile},
                     Draw(Home(SERVER_LANDING) - Vec2{24, 24}, 48, 128, 7, Explored)});
    // What observers see of it
    files.push_back({{ConstMissionGet(SERVER_MEADOW).localImage}, Draw(Home() - Vec2{32, 32}, 64, 64, 7, Explored)});
}
