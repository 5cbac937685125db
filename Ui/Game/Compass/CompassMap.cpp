#include "Ui/Game/Compass/CompassMap.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Const/ConstWorld.h"
#include "Ui/Game/Map/GmMapArt.h"

// Positions in pixels are relative to the north-west corner of the current map.

namespace {

constexpr MapRectangle MAP_CORNER = {0, 0, 1, 1};

Rect Intersect(const Rect& a, const Rect& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

Vec2 GetImageSize(u32 fileId) {
    ImgMipChain image = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    if (!GrImageLoadFile(FileIdToName(fileId), &image, nullptr, &format, &size, &levels))
        return {64, 64};
    GrImageFree(image);
    return {f32(size.width), f32(size.height)};
}

// The tiles of the continent's image that cover an area. The ends are exclusive.
struct TileRange { u32 firstColumn, endColumn, firstRow, endRow; };
TileRange GetTiles(const Rect& area, const WorldGrid& grid) {
    return {
        .firstColumn = u32(area.left) / MAP_TILE,
        .endColumn = std::min(u32(area.right) / MAP_TILE + 1, grid.columns),
        .firstRow = u32(area.top) / MAP_TILE,
        .endRow = std::min(u32(area.bottom) / MAP_TILE + 1, grid.rows),
    };
}

}  // namespace

CompassMap::CompassMap()
    : m_mapImage(MapLoadLocalImage(MapGetCurrentRecord().localImage, m_missingFiles)),
      m_patternSize(GetImageSize(MAP_FILE_BEYOND)) {}

// Draws a pattern and, over it, the map's own image or the explored tiles of the continent. All areas are in pixels of
// the continent's image.
void CompassMap::Draw(HFrame frame, const CompassView& view) {
    constexpr f32 diameter = 2 * CompassView::RANGE / MAP_UNITS_PER_PIXEL;
    const Rect visibleArea = MapRectAround(MapWorldToContinent(MAP_CORNER, view.centre), {diameter, diameter});
    UiMesh background = view.MeshInDisc();
    background.AddRect(view.square, UI_WHOLE_TEXTURE, UI_BLACK);
    background.Draw(frame, m_materials.White(), COMPASS_LAYER);
    const HGrMaterial pattern = m_materials.File(MAP_FILE_BEYOND, UI_BLEND_OVER, UI_REPEAT);
    DrawPiece(frame, view, pattern, visibleArea, Rect::FromPosSize({}, m_patternSize));

    const Rect map = Rect::FromPosSize({}, MapGetRect().GetSize() * (1 / MAP_UNITS_PER_PIXEL));
    const Rect visibleMap = Intersect(visibleArea, map);
    if (m_mapImage.material) {
        // The image only uses a part of its texture.
        const Rect image = Rect::FromPosSize({}, m_mapImage.size);
        const Rect texture = Rect::FromPosSize({}, m_mapImage.textureSize);
        DrawPiece(frame, view, m_mapImage.material.get(), Intersect(visibleMap, image), texture);
    } else if (!MapGetCurrentRecord().localImage && visibleMap.IsNormalized()) {
        DrawTiles(frame, view, visibleMap);
    }
}

// Draws the part of the continent's image that shows the current map. `visibleArea` is relative to the map's corner, as
// DrawPiece needs it.
void CompassMap::DrawTiles(HFrame frame, const CompassView& view, const Rect& visibleArea) {
    const MapRectangle missionRect = MapGetContinentRect();
    if (MapRectIsEmpty(missionRect))
        return;
    const u32 world = MapGetCurrentRecord().world;
    const Vec2 mapCorner = {f32(missionRect.left), f32(missionRect.top)};       // on the continent
    const Rect areaOnContinent = {mapCorner.x + visibleArea.left, mapCorner.y + visibleArea.top,
                                  mapCorner.x + visibleArea.right, mapCorner.y + visibleArea.bottom};
    const TileRange tiles = GetTiles(areaOnContinent, ConstWorldGet(world).tiles);
    for (u32 row = tiles.firstRow; row < tiles.endRow; ++row)
        for (u32 column = tiles.firstColumn; column < tiles.endColumn; ++column) {
            const FileStreamName name = ConstWorldMapGetTileName(world, column, row);
            if (!*name.text)
                continue;
            const Vec2 tilePosition = Vec2{f32(column), f32(row)} * MAP_TILE - mapCorner;
            const Rect tile = Rect::FromPosSize(tilePosition, {MAP_TILE, MAP_TILE});
            DrawPiece(frame, view, m_materials.File(FileNameToId(name)), Intersect(visibleArea, tile), tile);
        }
}

// Draws the visible part of a texture. Both areas are in pixels of the map. `textureArea` is what the whole texture
// covers.
void CompassMap::DrawPiece(HFrame frame, const CompassView& view, HGrMaterial material, const Rect& visibleArea,
                           const Rect& textureArea) {
    if (!visibleArea.IsNormalized())
        return;
    auto makeVertex = [&](f32 x, f32 y) {
        return UiVertex{view.ToFrame(MapContinentToWorld(MAP_CORNER, {x, y})),
                        Vec2{x - textureArea.left, y - textureArea.top} / textureArea.GetSize()};
    };
    UiMesh mesh = view.MeshInDisc();
    mesh.AddQuad(makeVertex(visibleArea.left, visibleArea.top), makeVertex(visibleArea.left, visibleArea.bottom),
                 makeVertex(visibleArea.right, visibleArea.bottom), makeVertex(visibleArea.right, visibleArea.top));
    mesh.Draw(frame, material, COMPASS_LAYER);
}
