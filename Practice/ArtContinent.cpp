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

// Draws the images of the continents, one for each tile that the constant tables name. Positions are pixels on the map
// of the first continent. The other continent is to the east of it.

namespace {

constexpr struct Land {
    u32  world;
    Vec2 corner, middle, radii;
} LANDS[] = {{0, {0, 0}, {3900, 4300}, {4300, 4900}}, {2, {20'480, 0}, {23'600, 2300}, {3400, 2700}}};
constexpr f32 SEA_LEVEL = 0.42f;

ArtColor Mix(const ArtColor& from, const ArtColor& to, f32 amount) {
    amount = std::clamp(amount, 0.f, 1.f);
    return {from.r + (to.r - from.r) * amount, from.g + (to.g - from.g) * amount, from.b + (to.b - from.b) * amount, 1};
}

const Land& FindLand(Vec2 position) { return LANDS[position.x >= LANDS[1].corner.x]; }
// Returns the centre of a practice map. Its ground is 64 pixels wide and begins at the corner of the map's rectangle.
Vec2 GetMapCentre(u32 map = SERVER_MEADOW) {
    constexpr f32 half = 32;
    const MapRecord& record = ConstMissionGet(map);
    return LANDS[record.world == LANDS[1].world].corner + Vec2{f32(record.first.left), f32(record.first.top)} +
           Vec2{half, half};
}

// Returns the height of the terrain: land in the middle of each continent and around the practice maps, sea at the
// edges.
f32 GetHeight(Vec2 position, u32 octaves) {
    static const Vec2 mapCentres[] = {GetMapCentre(), GetMapCentre(SERVER_LANDING)};
    const Land& land = FindLand(position);
    const Vec2 mapCentre = mapCentres[&land - LANDS];
    constexpr f32 practiceRadius = 330, highlandsRadius = 900;
    constexpr Vec2 highlandsOffset = {400, 400};  // from the practice map to the high ground next to it
    const f32 inland = 1 - Vec2LengthSq((position - land.middle) / land.radii);
    const f32 nearness = std::exp(-Vec2LengthSq(position - mapCentre) / (practiceRadius * practiceRadius));
    const Vec2 fromHighlands = position - mapCentre - highlandsOffset;
    const f32 natural = 0.2f + 0.3f * inland +
                        0.25f * std::exp(-Vec2LengthSq(fromHighlands) / (highlandsRadius * highlandsRadius)) +
                        0.6f * (ArtNoise(position.x / 800, position.y / 800, octaves) - 0.5f);
    return natural + (0.5f - natural) * nearness;
}

// Returns the colour of the village green and the ring of trees around it near a practice map, and `color` elsewhere.
ArtColor AddPracticeGround(const ArtColor& color, Vec2 position) {
    static const Vec2 mapCentres[] = {GetMapCentre(), GetMapCentre(SERVER_TOWN), GetMapCentre(SERVER_CAMP),
                                      GetMapCentre(SERVER_LANDING)};
    const Vec2 mapCentre =
        *std::ranges::min_element(mapCentres, {}, [&](Vec2 centre) { return Vec2LengthSq(position - centre); });
    const Vec2 mapPosition = (position - mapCentre) * Vec2{MAP_UNITS_PER_PIXEL, -MAP_UNITS_PER_PIXEL};
    const f32 distance = Vec2Length(mapPosition);
    if (distance > 6000)
        return color;
    const f32 waterDepth =
        mapCentre == GetMapCentre(SERVER_LANDING) ? MeadowLandingHeight(mapPosition) - LANDING_WATER : 0;
    if (waterDepth > 0)
        return Mix(ArtRgb(0x78AAA8), ArtRgb(0x34647C), waterDepth / 100);
    for (Vec2 hut : WORLD_HUTS)
        if (std::max(std::abs(mapPosition.x - hut.x), std::abs(mapPosition.y - hut.y)) < 140)
            return ArtRgb(0x9A5238);
    const f32 treetops = ArtNoise(position.x / 2.2f, position.y / 2.2f, 1);
    const ArtColor forest = Mix(ArtRgb(0x2E5226), ArtRgb(0x4C7434), treetops);
    ArtColor ground = Mix(ArtRgb(0x6C9444), ArtRgb(0x84A850), ArtNoise(position.x / 4, position.y / 4, 2));
    ground = Mix(Mix(ground, forest, (distance - 1700 + 700 * treetops) / 250), color,
                 (distance - 4500 + 1500 * treetops) / 1000);
    f32 pathOpacity = 0;
    for (f32 halfWidth : {50, 80, 110})
        pathOpacity += MeadowIsOnPath(mapPosition, halfWidth) ? 0.3f : 0;
    return Mix(ground, ArtRgb(0xC0A070), pathOpacity);
}

ArtColor GetExploredColor(Vec2 position, f32 height, f32 slope) {
    if (height < SEA_LEVEL)
        return Mix(ArtRgb(0x5C9CA8), ArtRgb(0x24506C), (SEA_LEVEL - height) * 12);
    ArtColor color = Mix(ArtRgb(0xD0C490), ArtRgb(0x789C4C), (height - SEA_LEVEL) * 90);
    color = Mix(
        color, Mix(ArtRgb(0x2E5226), ArtRgb(0x4C7434), ArtNoise(position.x / 2.3f, position.y / 2.3f, 1)),
        std::min((ArtNoise(position.x / 110, position.y / 110, 4) - 0.53f) * 30, (height - SEA_LEVEL - 0.015f) * 80));
    color = Mix(color, ArtRgb(0x948C7C), (height - 0.62f) * 14);
    return AddPracticeGround(
        Mix(color, ArtRgb(slope > 0 ? 0xFFF4D8 : 0x101820), std::min(std::abs(slope) * 260, 0.35f)), position);
}

// Returns the colour of unexplored land, which looks as if it had been drawn from travellers' tales.
ArtColor GetUnexploredColor(Vec2, f32 height, f32 slope) {
    const ArtColor land = Mix(Mix(ArtRgb(0x8C8460), ArtRgb(0x6C6450), (height - 0.5f) * 4),
                              ArtRgb(slope > 0 ? 0xC0B490 : 0x302C24), std::abs(slope) * 600);
    return Mix(Mix(ArtRgb(0x50686C), ArtRgb(0x2C404C), (SEA_LEVEL - height) * 6), land,
               (height - SEA_LEVEL) * 80 + 0.5f);
}

// Draws a square part of a continent. The light comes from the north-west.
ArtFile DrawTile(Vec2 corner, f32 size, u32 pixelCount, u32 octaves,
                 ArtColor (*getColor)(Vec2 position, f32 height, f32 slope)) {
    const f32 step = size / f32(pixelCount - 1);
    std::vector<f32> heights((pixelCount + 1) * (pixelCount + 1));
    for (u32 i = 0; i < heights.size(); ++i)
        heights[i] = GetHeight(corner + Vec2{f32(i % (pixelCount + 1)), f32(i / (pixelCount + 1))} * step, octaves);
    ArtCanvas canvas(pixelCount, pixelCount);
    for (u32 y = 0; y < pixelCount; ++y)
        for (u32 x = 0; x < pixelCount; ++x) {
            const f32* height = &heights[y * (pixelCount + 1) + x];
            canvas.pixels[y * pixelCount + x] =
                getColor(corner + Vec2{f32(x), f32(y)} * step, *height, (height[pixelCount + 2] - *height) / step);
        }
    return canvas.ToTga();
}

}  // namespace

void ContentAddContinent(std::vector<ContentFile>& files) {
    for (const Land& land : LANDS) {
        const WorldRecord& world = ConstWorldGet(land.world);
        const struct {
            WorldGrid grid;
            FileStreamName (*getName)(u32 world, u32 column, u32 row);
            u32 pixelCount, octaves;
            ArtColor (*getColor)(Vec2, f32, f32);
        } levels[] = {{world.tiles, ConstWorldMapGetTileName, MAP_TILE, 7, GetExploredColor},
                      {world.bases, ConstWorldMapGetBaseName, 128, 5, GetUnexploredColor},
                      {world.fogs, ConstWorldMapGetFogName, 256, 5, GetExploredColor}};
        for (const auto& level : levels) {
            const f32 tileSize = f32(world.tiles.columns * MAP_TILE / level.grid.columns);
            for (u32 row = 0; row < level.grid.rows; ++row)
                for (u32 column = 0; column < level.grid.columns; ++column)
                    if (const FileStreamName name = level.getName(land.world, column, row); *name.text)
                        files.push_back({{FileNameToId(name)},
                                         DrawTile(land.corner + Vec2{f32(column), f32(row)} * tileSize, tileSize,
                                                  level.pixelCount, level.octaves, level.getColor)});
        }
    }
    files.push_back({{UI_FILE_ANY_MAP, ConstMissionGet(SERVER_MEADOW).imageFile},
                     DrawTile(GetMapCentre() - Vec2{24, 24}, 48, 128, 7, GetExploredColor)});
    files.push_back({{ConstMissionGet(SERVER_LANDING).imageFile},
                     DrawTile(GetMapCentre(SERVER_LANDING) - Vec2{24, 24}, 48, 128, 7, GetExploredColor)});
    // The image that the compass and the map show in place of the continent
    files.push_back({{ConstMissionGet(SERVER_MEADOW).localImage},
                     DrawTile(GetMapCentre() - Vec2{32, 32}, 64, 64, 7, GetExploredColor)});
}
