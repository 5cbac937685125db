#include "Ui/Game/Compass/CompassMap.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Const/ConstWorld.h"
#include "Ui/Game/Map/GmMapArt.h"

// Pixels count from the map's own north-west corner here.

namespace {

constexpr MapRectangle OWN_CORNER = {0, 0, 1, 1};

Rect Intersect(const Rect& a, const Rect& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

Vec2 PictureSize(u32 fileId) {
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
    : m_own(MapLoadLocalImage(MapGetCurrentRecord().localImage, m_missing)),
      m_patternSize(PictureSize(MAP_FILE_BEYOND)) {}

void CompassMap::Draw(HFrame frame, const CompassView& view) {
    constexpr f32 across = 2 * CompassView::RANGE / MAP_UNITS_PER_PIXEL;
    const Rect near = MapRectAround(MapWorldToContinent(OWN_CORNER, view.centre), {across, across});
    UiMesh ground = view.MeshInDisc();
    ground.AddRect(view.square, UI_WHOLE_TEXTURE, UI_BLACK);
    ground.Draw(frame, m_materials.White(), COMPASS_LAYER);
    DrawPiece(frame, view, m_materials.File(MAP_FILE_BEYOND, UI_BLEND_OVER, UI_REPEAT), near,
              Rect::FromPosSize({}, m_patternSize));

    const Rect onMap = Intersect(near, Rect::FromPosSize({}, MapGetRect().GetSize() * (1 / MAP_UNITS_PER_PIXEL)));
    if (m_own.material)
        DrawPiece(frame, view, m_own.material.get(), Intersect(onMap, Rect::FromPosSize({}, m_own.size)),
                  Rect::FromPosSize({}, m_own.textureSize));
    else if (!MapGetCurrentRecord().localImage && onMap.IsNormalized())
        DrawTiles(frame, view, onMap);
}

void CompassMap::DrawTiles(HFrame frame, const CompassView& view, const Rect& near) {
    const MapRectangle mission = MapGetContinentRect();
    if (MapRectIsEmpty(mission))
        return;
    const u32 world = MapGetCurrentRecord().world;
    const WorldGrid tiles = ConstWorldGet(world).tiles;
    const Vec2 corner = {f32(mission.left), f32(mission.top)};
    for (u32 row = u32(corner.y + near.top) / MAP_TILE; row <= u32(corner.y + near.bottom) / MAP_TILE; ++row)
        for (u32 column = u32(corner.x + near.left) / MAP_TILE; column <= u32(corner.x + near.right) / MAP_TILE;
             ++column) {
            if (column >= tiles.columns || row >= tiles.rows)
                continue;
            const FileStreamName name = ConstWorldMapGetTileName(world, column, row);
            const Rect tile = Rect::FromPosSize(Vec2{f32(column), f32(row)} * MAP_TILE - corner, {MAP_TILE, MAP_TILE});
            if (*name.text)
                DrawPiece(frame, view, m_materials.File(FileNameToId(name)), Intersect(near, tile), tile);
        }
}

// `texture` is where the whole texture lies.
void CompassMap::DrawPiece(HFrame frame, const CompassView& view, HGrMaterial material, const Rect& piece,
                           const Rect& texture) {
    if (!piece.IsNormalized())
        return;
    auto corner = [&](f32 x, f32 y) {
        return UiVertex{view.ToFrame(MapContinentToWorld(OWN_CORNER, {x, y})),
                        Vec2{x - texture.left, y - texture.top} / texture.GetSize()};
    };
    UiMesh mesh = view.MeshInDisc();
    mesh.AddQuad(corner(piece.left, piece.top), corner(piece.left, piece.bottom), corner(piece.right, piece.bottom),
                 corner(piece.right, piece.top));
    mesh.Draw(frame, material, COMPASS_LAYER);
}
