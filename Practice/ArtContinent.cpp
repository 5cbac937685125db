#include "Base/rtl/Math.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstWorld.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ArtMaps.h"
#include "Practice/Meadow.h"
#include "Practice/ServerAgents.h"
#include "Practice/World.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapHelpers.h"

// Draws the tiles of the continents for which Game/Const/ConstWorld.h has file names. All positions are in pixels of
// the first continent's map. The other continent is on the same map, further to the east.

namespace {

struct Land {
    u32  world;
    u32  practiceMap;
    Vec2 corner, middle, radii;
};
constexpr Land WEST = {
    .world = 0, .practiceMap = SERVER_MEADOW, .corner = {0, 0}, .middle = {3900, 4300}, .radii = {4300, 4900}};
constexpr Land EAST = {
    .world = 2, .practiceMap = SERVER_LANDING, .corner = {20'480, 0}, .middle = {23'600, 2300}, .radii = {3400, 2700}};
constexpr f32 SEA_LEVEL = 0.42f;

const Land& FindLand(Vec2 position) { return position.x < EAST.corner.x ? WEST : EAST; }

// Returns the centre of a practice map on the continent. The map covers 64 x 64 pixels, from the upper left corner of
// its rectangle in the mission table.
Vec2 GetMapCentre(u32 map) {
    constexpr f32 half = 32;
    const MapRecord& record = ConstMissionGet(map);
    const Land& land = record.world == EAST.world ? EAST : WEST;
    return land.corner + Vec2{f32(record.first.left), f32(record.first.top)} + Vec2{half, half};
}

// Returns the height of a bell-shaped hill: 1 at its centre, and nearly 0 at twice the radius. `offset` is the position
// relative to the centre.
f32 GetBump(Vec2 offset, f32 radius) { return std::exp(-Vec2LengthSq(offset) / (radius * radius)); }

// Returns the height of the terrain: land in the middle of each continent and around the practice maps, sea at the
// edges.
f32 GetHeight(Vec2 position, u32 octaves) {
    constexpr f32 practiceHeight = 0.5f;
    constexpr f32 practiceRadius = 330, highlandsRadius = 900;     // in pixels
    constexpr Vec2 highlandsOffset = {400, 400};  // from the practice map to the high ground next to it
    const Land& land = FindLand(position);
    const Vec2 fromMap = position - GetMapCentre(land.practiceMap);
    const f32 continent = 0.2f + 0.3f * (1 - Vec2LengthSq((position - land.middle) / land.radii));
    const f32 highlands = 0.25f * GetBump(fromMap - highlandsOffset, highlandsRadius);
    const f32 hills = 0.6f * (ArtNoise(position.x / 800, position.y / 800, octaves) - 0.5f);
    const f32 natural = continent + highlands + hills;
    const f32 practiceWeight = GetBump(fromMap, practiceRadius);
    return natural + (practiceHeight - natural) * practiceWeight;
}

// Returns the colour of a forest from above. `treetops` is the height of its trees, from 0 to 1.
ArtColor GetForestColor(f32 treetops) { return ArtMix(0x2E5226, 0x4C7434, treetops); }

// Returns the colour of a village green or of the ring of trees around it, whose outer edge blends into the colour
// `surroundings`. `distance` is measured from the middle of the green, in units of the practice map.
ArtColor GetGreenColor(Vec2 position, f32 distance, const ArtColor& surroundings) {
    constexpr f32 forestStart = 1700, forestEnd = 5000;
    const f32 treetops = ArtNoise(position.x / 2.2f, position.y / 2.2f, 1);
    const ArtColor forest = GetForestColor(treetops);
    const ArtColor meadow = ArtMix(0x6C9444, 0x84A850, ArtNoise(position.x / 4, position.y / 4, 2));
    // High treetops extend the forest inwards and shorten it on the outside, which makes its edges uneven.
    const ArtColor ground = ArtMix(meadow, forest, (distance - forestStart + 700 * treetops) / 250);
    return ArtMix(ground, surroundings, (distance - forestEnd + 1500 * treetops) / 1000);
}

bool IsOnHut(Vec2 mapPosition) {
    constexpr f32 halfWidth = 140;
    return std::ranges::any_of(WORLD_HUTS, [&](Vec2 hut) {
        return std::max(std::abs(mapPosition.x - hut.x), std::abs(mapPosition.y - hut.y)) < halfWidth;
    });
}

// Returns how much of the ground's colour a path covers. The opacity rises in three steps, for a soft edge.
f32 GetPathOpacity(Vec2 mapPosition) {
    f32 opacity = 0;
    for (f32 halfWidth : {50, 80, 110})
        if (MeadowIsOnPath(mapPosition, halfWidth))
            opacity += 0.3f;
    return opacity;
}

// Returns the centre of the practice map that is nearest to a position on the continent.
Vec2 FindNearestMapCentre(Vec2 position) {
    static const Vec2 mapCentres[] = {GetMapCentre(SERVER_MEADOW), GetMapCentre(SERVER_TOWN), GetMapCentre(SERVER_CAMP),
                                      GetMapCentre(SERVER_LANDING)};
    return *std::ranges::min_element(mapCentres, {}, [&](Vec2 centre) { return Vec2LengthSq(position - centre); });
}

// Returns the colour of the ground near a practice map: its water, huts, paths and trees. Returns `color` elsewhere.
ArtColor AddPracticeGround(const ArtColor& color, Vec2 position) {
    static const Vec2 landingCentre = GetMapCentre(SERVER_LANDING);
    constexpr f32 radius = 6000;
    const Vec2 mapCentre = FindNearestMapCentre(position);
    // The position in the map's own units, where y points up
    const Vec2 mapPosition = (position - mapCentre) * Vec2{MAP_UNITS_PER_PIXEL, -MAP_UNITS_PER_PIXEL};
    const f32 distance = Vec2Length(mapPosition);
    if (distance > radius)
        return color;
    if (mapCentre == landingCentre) {
        const f32 waterDepth = MeadowLandingHeight(mapPosition) - LANDING_WATER;    // z points down
        if (waterDepth > 0)
            return ArtMix(0x78AAA8, 0x34647C, waterDepth / 100);
    }
    if (IsOnHut(mapPosition))
        return 0x9A5238;
    return ArtMix(GetGreenColor(position, distance, color), 0xC0A070, GetPathOpacity(mapPosition));
}

// Returns the colour of explored land or sea. `slope` is positive where the ground faces the light.
ArtColor GetExploredColor(Vec2 position, f32 height, f32 slope) {
    if (height < SEA_LEVEL)
        return ArtMix(0x5C9CA8, 0x24506C, (SEA_LEVEL - height) * 12);
    const ArtColor beach = 0xD0C490, grass = 0x789C4C, rock = 0x948C7C;
    const ArtColor forest = GetForestColor(ArtNoise(position.x / 2.3f, position.y / 2.3f, 1));
    // Forests grow in patches, but not at the coast. ArtMix limits the opacity to the range from 0 to 1.
    const f32 patchOpacity = (ArtNoise(position.x / 110, position.y / 110, 4) - 0.53f) * 30;
    const f32 inlandOpacity = (height - SEA_LEVEL - 0.015f) * 80;
    const f32 forestOpacity = std::min(patchOpacity, inlandOpacity);
    ArtColor color = ArtMix(beach, grass, (height - SEA_LEVEL) * 90);
    color = ArtMix(color, forest, forestOpacity);
    color = ArtMix(color, rock, (height - 0.62f) * 14);
    const ArtColor light = slope > 0 ? 0xFFF4D8 : 0x101820;
    color = ArtMix(color, light, std::min(std::abs(slope) * 260, 0.35f));
    return AddPracticeGround(color, position);
}

// Returns the colour of unexplored land, which looks as if it had been drawn from travellers' tales.
ArtColor GetUnexploredColor(Vec2, f32 height, f32 slope) {
    const ArtColor light = slope > 0 ? 0xC0B490 : 0x302C24;
    ArtColor land = ArtMix(0x8C8460, 0x6C6450, (height - 0.5f) * 4);
    land = ArtMix(land, light, std::abs(slope) * 600);
    const ArtColor sea = ArtMix(0x50686C, 0x2C404C, (SEA_LEVEL - height) * 6);
    return ArtMix(sea, land, (height - SEA_LEVEL) * 80 + 0.5f);
}

using ColorFunction = ArtColor(Vec2 position, f32 height, f32 slope);
// How a version of a continent's image is drawn. More octaves add smaller hills.
struct Detail {
    u32 pixelCount;                               // the width and height of a tile
    u32 octaves;
    ColorFunction* getColor;
};

// Draws a square part of a continent. The light comes from the north-west.
ArtFile DrawTile(Vec2 corner, f32 size, const Detail& detail) {
    const u32 pixelCount = detail.pixelCount;
    const f32 step = size / f32(pixelCount - 1);
    const auto getPosition = [&](u32 x, u32 y) { return corner + Vec2{f32(x), f32(y)} * step; };
    // The heights need one more row and column than the pixels, because a slope depends on the next height.
    const u32 heightCount = pixelCount + 1;
    std::vector<f32> heights(heightCount * heightCount);
    for (u32 y = 0; y < heightCount; ++y)
        for (u32 x = 0; x < heightCount; ++x)
            heights[y * heightCount + x] = GetHeight(getPosition(x, y), detail.octaves);

    ArtCanvas canvas(pixelCount, pixelCount);
    for (u32 y = 0; y < pixelCount; ++y)
        for (u32 x = 0; x < pixelCount; ++x) {
            const f32 height = heights[y * heightCount + x];
            const f32 southEastHeight = heights[(y + 1) * heightCount + x + 1];
            const f32 slope = (southEastHeight - height) / step;
            canvas.pixels[y * pixelCount + x] = detail.getColor(getPosition(x, y), height, slope);
        }
    return canvas.ToTga();
}

using TileNameFunction = FileStreamName(u32 world, u32 column, u32 row);

// Adds a version of a continent's image, which consists of the tiles in the grid. Tiles without a name are left out.
void AddTiles(std::vector<ContentFile>& files, const Land& land, const WorldGrid& grid, TileNameFunction* getName,
              const Detail& detail) {
    const f32 tileSize = f32(ConstWorldGet(land.world).tiles.columns * MAP_TILE / grid.columns);
    for (u32 row = 0; row < grid.rows; ++row)
        for (u32 column = 0; column < grid.columns; ++column) {
            const FileStreamName name = getName(land.world, column, row);
            if (!*name.text)
                continue;
            const Vec2 corner = land.corner + Vec2{f32(column), f32(row)} * tileSize;
            files.push_back({{FileNameToId(name)}, DrawTile(corner, tileSize, detail)});
        }
}

// Draws a square part of the continent around a practice map's centre. `halfSize` is in pixels of the continent.
// `pixelCount` is the width and height of the image.
ArtFile DrawMap(u32 map, f32 halfSize, u32 pixelCount) {
    const Vec2 corner = GetMapCentre(map) - Vec2{halfSize, halfSize};
    return DrawTile(corner, 2 * halfSize, {pixelCount, 7, GetExploredColor});
}

// Draws the forest that the compass shows beyond a map's edges. Its trees are as large as those on the map.
ArtFile DrawForestBeyondMap() {
    constexpr u32 pixelCount = 64, treeCount = 29;
    const auto getColor = [](f32 u, f32 v) {
        return GetForestColor(ArtNoise(u * treeCount, v * treeCount, 1, treeCount));
    };
    return ArtCompute(pixelCount, pixelCount, getColor).ToTga();
}

}  // namespace

void ContentAddContinent(std::vector<ContentFile>& files) {
    for (const Land& land : {WEST, EAST}) {
        const WorldRecord& world = ConstWorldGet(land.world);
        AddTiles(files, land, world.tiles, ConstWorldMapGetTileName, {MAP_TILE, 7, GetExploredColor});
        AddTiles(files, land, world.bases, ConstWorldMapGetBaseName, {128, 5, GetUnexploredColor});
        AddTiles(files, land, world.fogs, ConstWorldMapGetFogName, {256, 5, GetExploredColor});
    }
    constexpr f32 previewHalfSize = 24, wholeMapHalfSize = 32;
    constexpr u32 previewPixels = 128, localPixels = 64;
    const MapRecord& meadow = ConstMissionGet(SERVER_MEADOW);
    const MapRecord& landing = ConstMissionGet(SERVER_LANDING);
    files.push_back({{UI_FILE_ANY_MAP, meadow.imageFile}, DrawMap(SERVER_MEADOW, previewHalfSize, previewPixels)});
    files.push_back({{landing.imageFile}, DrawMap(SERVER_LANDING, previewHalfSize, previewPixels)});
    files.push_back({{MAP_FILE_BEYOND}, DrawForestBeyondMap()});
    // The image that the compass and the map show in place of the continent
    files.push_back({{meadow.localImage}, DrawMap(SERVER_MEADOW, wholeMapHalfSize, localPixels)});
}
