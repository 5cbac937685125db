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

}  // namespace

CompassMap::CompassMap()
    : m_mapImage(MapLoadLocalImage(MapGetCurrentRecord().localImage, m_missingFiles)),
      m_patternSize(GetImageSize(MAP_FILE_BEYOND)) {}

// Draws a pattern and, over it, the map's own image or the explored tiles of the continent.
void CompassMap::Draw(HFrame frame, const CompassView& view) {
    constexpr f32 diameter = 2 * CompassView::RANGE / MAP_UNITS_PER_PIXEL;
    const Rect visibleArea = MapRectAround(MapWorldToContinent(MAP_CORNER, view.centre), {diameter, diameter});
    UiMesh background = view.MeshInDisc();
    background.AddRect(view.square, UI_WHOLE_TEXTURE, UI_BLACK);
    background.Draw(frame, m_materials.White(), COMPASS_LAYER);
    DrawPiece(frame, view, m_materials.File(MAP_FILE_BEYOND, UI_BLEND_OVER, UI_REPEAT), visibleArea,
              Rect::FromPosSize({}, m_patternSize));

    const Rect visibleMap =
        Intersect(visibleArea, Rect::FromPosSize({}, MapGetRect().GetSize() * (1 / MAP_UNITS_PER_PIXEL)));
    if (m_mapImage.material)
        DrawPiece(frame, view, m_mapImage.material.get(), Intersect(visibleMap, Rect::FromPosSize({}, m_mapImage.size)),
                  Rect::FromPosSize({}, m_mapImage.textureSize));
    else if (!MapGetCurrentRecord().localImage && visibleMap.IsNormalized())
        DrawTiles(frame, view, visibleMap);
}

// Draws the part of the continent's image that shows the current map.
void CompassMap::DrawTiles(HFrame frame, const CompassView& view, const Rect& visibleArea) {
    const MapRectangle missionRect = MapGetContinentRect();
    if (MapRectIsEmpty(missionRect))
        return;
    const u32 world = MapGetCurrentRecord().world;
    const WorldGrid tiles = ConstWorldGet(world).tiles;
    const Vec2 corner = {f32(missionRect.left), f32(missionRect.top)};
    const u32 firstColumn = u32(corner.x + visibleArea.left) / MAP_TILE,
              lastColumn = u32(corner.x + visibleArea.right) / MAP_TILE;
    const u32 firstRow = u32(corner.y + visibleArea.top) / MAP_TILE,
              lastRow = u32(corner.y + visibleArea.bottom) / MAP_TILE;
    for (u32 row = firstRow; row <= lastRow; ++row)
        for (u32 column = firstColumn; column <= lastColumn; ++column) {
            if (column >= tiles.columns || row >= tiles.rows)
                continue;
            const FileStreamName name = ConstWorldMapGetTileName(world, column, row);
            const Rect tile = Rect::FromPosSize(Vec2{f32(column), f32(row)} * MAP_TILE - corner, {MAP_TILE, MAP_TILE});
            if (*name.text)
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
