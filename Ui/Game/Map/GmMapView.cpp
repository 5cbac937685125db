#include "Ui/Game/Map/GmMapView.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Const/ConstWorld.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Map/GmMapMarks.h"

#include <algorithm>

namespace {

constexpr f32 TILE_UNLOAD_SECONDS = 10, TILE_FADE_SECONDS = 0.25f;

bool AreOverlapping(const Rect& a, const Rect& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

Rect GetCellRect(u32 column, u32 row, Vec2 size) { return Rect::FromPosSize(Vec2{f32(column), f32(row)} * size, size); }
Vec2 GetImageSize(const WorldRecord& world) { return Vec2{f32(world.tiles.columns), f32(world.tiles.rows)} * MAP_TILE; }

UiMaterial OpenImage(const FileStreamName& name) {
    constexpr u32 textureFlags = 0x30;            // full detail, a single level
    if (!*name.text)
        return {};
    return UiMaterialSet::Make(HandlePtr<HGrTexture>(GrTextureCreateFromFile(name, textureFlags)).get());
}

// Adds a rectangle of the continent's image, in which the top has the smaller y.
void AddArea(UiMesh& mesh, const Rect& area, const Rect& uv, GrColor color = UI_WHITE) {
    mesh.AddRect({area.left, area.bottom, area.right, area.top}, uv, color);
}

// Returns the opacities with which the explored area fades out at its edge. They are on the diagonal of an image: in
// its alpha channel, or as its brightness if it is opaque.
std::vector<f32> LoadExploredRamp() {
    constexpr u32 steps = 256;
    if (!FileArchiveHasStream(nullptr, MAP_FILE_EXPLORED_RAMP, 0))
        return {};
    const auto [size, pixels] = MapLoadPixels(MAP_FILE_EXPLORED_RAMP);
    std::vector<f32> alpha, brightness;
    for (u32 i = 0; i < steps && !pixels.empty(); ++i) {
        const u8* texel = &pixels[4 * (size_t(i * size.height / steps) * size.width + i * size.width / steps)];
        alpha.push_back(f32(texel[3]) / 255);
        brightness.push_back(f32(std::max({texel[0], texel[1], texel[2]})) / 255);
    }
    return std::ranges::any_of(alpha, [](f32 a) { return a < 1; }) ? alpha : brightness;
}

// Adds a cell at the edge of the explored area, as quads that are small enough to follow the ramp. `fractions` is how
// much is explored around each corner.
void AddRampedCell(UiMesh& mesh, const UiVertex (&corners)[4], const f32 (&fractions)[4], std::span<const f32> ramp) {
    constexpr u32 divisions = 4;
    const auto getVertex = [&](u32 column, u32 row) {
        const f32 s = f32(column) / divisions, t = f32(row) / divisions;
        const auto interpolate = [=](const auto& a, const auto& b, const auto& c, const auto& d) {
            return (a * (1 - t) + b * t) * (1 - s) + (d * (1 - t) + c * t) * s;
        };
        const f32 fraction = interpolate(fractions[0], fractions[1], fractions[2], fractions[3]);
        return UiVertex{interpolate(corners[0].at, corners[1].at, corners[2].at, corners[3].at),
                        interpolate(corners[0].uv, corners[1].uv, corners[2].uv, corners[3].uv),
                        UiApplyOpacity(UI_WHITE, ramp[size_t(fraction * f32(ramp.size() - 1))])};
    };
    for (u32 row = 0; row < divisions; ++row)
        for (u32 column = 0; column < divisions; ++column)
            mesh.AddQuad(getVertex(column, row), getVertex(column, row + 1), getVertex(column + 1, row + 1),
                         getVertex(column + 1, row));
}

// Returns the upper left corner of a cell. Its opacity is the fraction of the four cells around it that is explored.
// `rect` is the area that the texture covers.
UiVertex GetExploredCorner(const Rect& rect, s32 column, s32 row) {
    const u32 exploredCount = MapIsCellExplored(column - 1, row - 1) + MapIsCellExplored(column, row - 1) +
                              MapIsCellExplored(column - 1, row) + MapIsCellExplored(column, row);
    const Vec2 position = Vec2{f32(column), f32(row)} * MAP_CELL;
    return {position, (position - Vec2{rect.left, rect.top}) / rect.GetSize(),
            UiApplyOpacity(UI_WHITE, f32(exploredCount) / 4)};
}

// Adds the explored part of a row of cells. Opaque cells next to each other are merged.
void AddExploredRow(UiMesh& mesh, const Rect& rect, s32 row, std::span<const f32> ramp) {
    const auto isEdgeOpaque = [&](s32 column) {
        const GrColor upper = GetExploredCorner(rect, column, row).color;
        const GrColor lower = GetExploredCorner(rect, column, row + 1).color;
        return (upper & lower) == UI_WHITE;
    };
    const auto getOpacity = [](const UiVertex& vertex) { return f32(vertex.color >> 24) / 255; };
    const s32 endColumn = s32(rect.right / MAP_CELL);
    for (s32 column = s32(rect.left / MAP_CELL); column < endColumn;) {
        s32 nextColumn = column + 1;
        if (isEdgeOpaque(column) && isEdgeOpaque(nextColumn))
            while (nextColumn < endColumn && isEdgeOpaque(nextColumn + 1))
                ++nextColumn;
        // The corners, counter-clockwise from the top left.
        const UiVertex a = GetExploredCorner(rect, column, row), b = GetExploredCorner(rect, column, row + 1);
        const UiVertex c = GetExploredCorner(rect, nextColumn, row + 1), d = GetExploredCorner(rect, nextColumn, row);
        const bool isOpaque = (a.color & b.color & c.color & d.color) == UI_WHITE;
        const bool isVisible = (a.color | b.color | c.color | d.color) >> 24;
        if (!isOpaque && !ramp.empty())
            AddRampedCell(mesh, {a, b, c, d}, {getOpacity(a), getOpacity(b), getOpacity(c), getOpacity(d)}, ramp);
        else if (isVisible)
            mesh.AddQuad(a, b, c, d);
        column = nextColumn;
    }
}

// Builds a mesh that shows the explored part of `rect`.
UiMesh BuildExploredMesh(const Rect& rect, bool isAllExplored, std::span<const f32> ramp) {
    UiMesh mesh;
    if (isAllExplored) {
        AddArea(mesh, rect, UI_WHOLE_TEXTURE);
        return mesh;
    }
    for (s32 row = s32(rect.top / MAP_CELL); row < s32(rect.bottom / MAP_CELL); ++row)
        AddExploredRow(mesh, rect, row, ramp);
    return mesh;
}

}  // namespace

void MapDrawEdgeBand(HFrame frame, UiMaterialSet& materials, const MapViewport& viewport, const Rect& limits,
                     f32 width) {
    constexpr GrColor transparent = 0;
    const Rect& visible = viewport.visible;
    width = std::min({width, limits.GetSize().x / 2, limits.GetSize().y / 2});
    // The space between neighbouring rectangles is filled with a gradient between their colours.
    const struct { Rect rect; GrColor color; } rings[] = {
        {{std::min(visible.left, limits.left), std::min(visible.top, limits.top), std::max(visible.right, limits.right),
          std::max(visible.bottom, limits.bottom)}, UI_BLACK},
        {limits, UI_BLACK},
        {{limits.left + width, limits.top + width, limits.right - width, limits.bottom - width}, transparent},
    };
    // Returns a corner of a rectangle, counted counter-clockwise from the top left. Corner 4 is the first one again.
    auto getCorner = [&](u32 ring, u32 i) {
        const Rect& rect = rings[ring].rect;
        return UiVertex{
            {i % 4 < 2 ? rect.left : rect.right, (i + 1) % 4 < 2 ? rect.top : rect.bottom}, {}, rings[ring].color};
    };
    UiMesh mesh;
    for (u32 ring = 0; ring < 2; ++ring)
        for (u32 i = 0; i < 4; ++i)
            mesh.AddQuad(getCorner(ring, i), getCorner(ring, i + 1), getCorner(ring + 1, i + 1),
                         getCorner(ring + 1, i));
    mesh.Draw(frame, materials.White(), MAP_LAYER, UI_WHITE, viewport.GetTransform());
}

void MapDrawWedge(HFrame frame, const FrameContentMsg& content, FramePoint tip) {
    if (!(content.layers & 1))
        return;
    const FrameRect& outer = content.frame;
    const FrameRect inner = {outer.left + 5, outer.bottom + 4, outer.right - 4, outer.top + 3};   // the visible border
    const Vec2 tipInFrame = FrameMapPoint(FrameGetParent(frame), tip, frame);
    const bool isRight = tipInFrame.x >= (outer.left + outer.right) / 2;
    const bool isAbove = tipInFrame.y >= (outer.bottom + outer.top) / 2;
    const Vec2 nearCorner = {isRight ? inner.right : inner.left, isAbove ? inner.top : inner.bottom};
    const Vec2 farCorner = {isRight ? inner.left : inner.right, isAbove ? inner.bottom : inner.top};
    UiMesh mesh;
    auto addTriangle = [&](Vec2 otherCorner) {
        const UiVertex triangle[] = {{tipInFrame, {}}, {nearCorner, {}}, {otherCorner, {}}};
        mesh.AddFan(triangle);
    };
    // A triangle for each side of the frame that the tip is beyond.
    if (tipInFrame.y < inner.bottom || tipInFrame.y > inner.top)
        addTriangle({farCorner.x, nearCorner.y});
    if (tipInFrame.x < inner.left || tipInFrame.x > inner.right)
        addTriangle({nearCorner.x, farCorner.y});
    mesh.Draw(frame, UiMaterialFromColor(0x60000000).get(), 0);
}

MapView::MapView(u32 world, bool hasClouds)
    : limits(MapRectToFloat(MapGetWorldRect(world))), m_world(world), m_hasClouds(hasClouds),
      m_ramp(LoadExploredRamp()), m_missingRamp([this](u32) {
          m_ramp = LoadExploredRamp();
          RefreshExplored();
      }) {
    if (m_ramp.empty())
        m_missingRamp.Add(MAP_FILE_EXPLORED_RAMP, FILE_USE_REQUESTED);
    RebuildFrontier();
    if (!hasClouds)                               // the map is never zoomed out
        return;
    const WorldRecord& record = ConstWorldGet(world);
    const Vec2 size = GetImageSize(record) / Vec2{f32(record.fogs.columns), f32(record.fogs.rows)};
    for (u32 row = 0; row < record.fogs.rows; ++row)
        for (u32 column = 0; column < record.fogs.columns; ++column)
            m_overview.push_back(
                {GetCellRect(column, row, size), OpenImage(ConstWorldMapGetFogName(world, column, row)), {}});
}

void MapView::RebuildFrontier() {
    const std::vector<MapFrontierSource> sources = MapFrontierGetSources(m_world);
    for (u32 side = 0; side < std::size(m_frontiers); ++side)
        m_frontiers[side] = MapFrontierBuildRibbon(MapFrontierTrace(sources, side));
}

void MapView::RefreshExplored() {
    for (auto& [position, tile] : m_tiles)
        tile.mesh.reset();
    for (ImagePart& part : m_overview)
        part.mesh.reset();
}

void MapView::Step(f32 seconds, const std::optional<Rect>& detailedPart) {
    m_time += seconds;
    if (detailedPart)
        StepTiles(seconds, *detailedPart);
    std::erase_if(m_tiles, [&](const auto& entry) { return m_time - entry.second.lastUse >= TILE_UNLOAD_SECONDS; });
}

// Loads the tiles in this part of the map, and fades them in.
void MapView::StepTiles(f32 seconds, const Rect& detailedPart) {
    const bool areFirstTiles = m_tiles.empty();   // the first tiles don't fade in
    const WorldGrid grid = ConstWorldGet(m_world).tiles;
    for (u32 row = 0; row < grid.rows; ++row)
        for (u32 column = 0; column < grid.columns; ++column) {
            const Rect rect = GetCellRect(column, row, {MAP_TILE, MAP_TILE});
            if (!AreOverlapping(rect, detailedPart))
                continue;
            const auto [found, isNew] = m_tiles.try_emplace({column, row});
            ImagePart& tile = found->second;
            if (isNew)
                tile = {rect, OpenImage(ConstWorldMapGetTileName(m_world, column, row)), {}, 0, f32(areFirstTiles)};
            tile.lastUse = m_time;
            if (tile.material && GrMaterialIsReady(tile.material.get()))
                tile.opacity = std::min(tile.opacity + seconds / TILE_FADE_SECONDS, 1.f);
        }
}

// Draws the parts of the map from bottom to top.
void MapView::Draw(HFrame frame, const MapViewport& viewport, f32 detail) {
    DrawBase(frame, viewport);
    if (detail > 0)
        for (auto& [position, tile] : m_tiles)
            DrawImagePart(frame, viewport, tile, std::pow(detail, 0.25f), m_ramp);
    if (detail < 1)
        for (ImagePart& part : m_overview)
            DrawImagePart(frame, viewport, part, 1 - detail);
    for (u32 side = 0; side < std::size(m_frontiers); ++side)
        if (!m_frontiers[side].IsEmpty())
            m_frontiers[side].Draw(
                frame, m_materials.File(side ? MAP_FILE_FRONTIER_1 : MAP_FILE_FRONTIER_0, UI_BLEND_OVER, UI_REPEAT),
                MAP_LAYER, UI_WHITE, viewport.GetTransform());
    constexpr f32 grainLength = 192, cloudLength = 12 * MAP_TILE;
    DrawPattern(frame, viewport, MAP_FILE_GRAIN, UI_BLEND_DARKEN, grainLength, 0, detail);
    if (m_hasClouds) {
        const f32 cloudOpacity = std::clamp(1 - (detail - 0.75f) * 5, 0.f, 1.f);
        DrawPattern(frame, viewport, MAP_FILE_CLOUD_SHADOWS, UI_BLEND_DARKEN, cloudLength / 3, 0.01f, detail);
        DrawPattern(frame, viewport, MAP_FILE_CLOUDS, UI_BLEND_OVER, cloudLength, 0.01f, cloudOpacity);
        DrawPattern(frame, viewport, MAP_FILE_HIGH_CLOUDS, UI_BLEND_OVER, cloudLength / 1.5f, 0.005f, cloudOpacity);
    }
    if (showsTrail)
        DrawTrail(frame, viewport, detail);
    const bool isOnContinent = AreOverlapping(limits, MapRectToFloat(MapGetWorldRect(m_world)));
    MapDrawEdgeBand(frame, m_materials, viewport, GetBaseRect(), isOnContinent ? 85 : 16);
}

// Returns the limits without the margin that the coarse image doesn't cover. Adjacent parts of it share a row of
// texels, which makes it up to 4 pixels smaller for each seam.
Rect MapView::GetBaseRect() const {
    constexpr f32 marginPerSeam = 4;
    const WorldGrid bases = ConstWorldGet(m_world).bases;
    const u32 seamCount = std::max({bases.columns, bases.rows, 1u}) - 1;
    const Vec2 maxMargin = limits.GetSize() * 0.5f;
    const f32 margin = std::min({marginPerSeam * f32(seamCount), maxMargin.x, maxMargin.y});
    return {limits.left + margin, limits.top + margin, limits.right - margin, limits.bottom - margin};
}

// Draws the coarse image. Adjacent parts share a row of texels, so that there are no visible seams.
void MapView::DrawBase(HFrame frame, const MapViewport& viewport) {
    UiMesh background;
    background.AddRect({0, 0, viewport.size.width, viewport.size.height}, UI_WHOLE_TEXTURE, UI_BLACK);
    background.Draw(frame, m_materials.White(), MAP_LAYER);
    const WorldRecord& world = ConstWorldGet(m_world);
    const f32 texels = f32(world.tileSize), halfTexel = 0.5f / texels;
    const f32 partSize = GetImageSize(world).x / f32(world.bases.columns) * (texels - 1) / texels;
    for (u32 row = 0; row < world.bases.rows; ++row)
        for (u32 column = 0; column < world.bases.columns; ++column) {
            const Rect rect = GetCellRect(column, row, {partSize, partSize});
            const FileStreamName name = AreOverlapping(rect, viewport.visible)
                                            ? ConstWorldMapGetBaseName(m_world, column, row)
                                            : FileStreamName{};
            if (!*name.text)
                continue;
            UiMesh mesh;
            AddArea(mesh, rect, {halfTexel, halfTexel, 1 - halfTexel, 1 - halfTexel});
            mesh.Draw(frame, m_materials.File(FileNameToId(name)), MAP_LAYER, UI_WHITE, viewport.GetTransform());
        }
}

void MapView::DrawImagePart(HFrame frame, const MapViewport& viewport, ImagePart& part, f32 opacity,
                            std::span<const f32> ramp) const {
    if (!part.material || !AreOverlapping(part.rect, viewport.visible))
        return;
    if (!part.mesh) {
        // Exploration data with a different size is for another continent.
        const bool hasExplorationData =
            CharCliGetCellMapSize().width * MAP_CELL == ConstWorldGet(m_world).tiles.columns * MAP_TILE;
        part.mesh = BuildExploredMesh(part.rect, !hasExplorationData, ramp);
    }
    part.mesh->Draw(frame, part.material.get(), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity * part.opacity),
                    viewport.GetTransform());
}

// Draws a pattern that repeats every `length` pixels. `speed` is in lengths per second.
void MapView::DrawPattern(HFrame frame, const MapViewport& viewport, u32 file, UiBlend blend, f32 length, f32 speed,
                          f32 strength) {
    if (strength <= 0)
        return;
    const Rect& visible = viewport.visible;
    const f32 drift = f32(std::fmod(m_time * speed, 1));
    const u32 value = u32(strength * 255);
    UiMesh mesh;
    AddArea(mesh, visible, Rect::FromPosSize(Vec2{visible.left / length - drift, visible.top / length + drift},
                                             visible.GetSize() * (1 / length)),
            blend == UI_BLEND_DARKEN ? value * 0x01010101 : UiApplyOpacity(UI_WHITE, strength));
    mesh.Draw(frame, m_materials.File(file, blend, UI_REPEAT), MAP_LAYER, UI_WHITE, viewport.GetTransform());
}

// Draws a footprint in each cell through which the player has walked.
void MapView::DrawTrail(HFrame frame, const MapViewport& viewport, f32 opacity) {
    constexpr f32 radius = 4, cell = AvTrailGrid::CELL;
    const AvTrailGrid grid = AgentViewGetFootprintGrid();
    const Rect map = MapGetRect();
    UiMesh mesh;
    for (u32 i = 0; i < grid.cells.size(); ++i) {
        const u16 packedPosition = grid.cells[i];
        // The position in the cell has 6 bits for each coordinate.
        const Vec2 position = {map.left + (f32(i % grid.columns) + f32(packedPosition & 63) / 63) * cell,
                               map.top + (f32(i / grid.columns) + f32(packedPosition >> 6 & 63) / 63) * cell};
        if (packedPosition)
            mesh.AddSprite(MapWorldToContinent(mission, position), {radius, radius}, 0);
    }
    mesh.Draw(frame, m_materials.File(MAP_FILE_FOOTPRINT), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity),
              viewport.GetTransform());
}

// When zoomed in, an arrow shows the way out of the map, if there is one. Otherwise, a star spins over the objective.
void MapView::DrawQuestMarker(HFrame frame, const MapViewport& viewport, f32 detail) {
    constexpr f32 radius = 12;                    // in units of the frame
    constexpr f32 fadeDistance = 36;              // in pixels of the continent; fades out near the player
    const bool showsExit = m_exit && detail == 1;
    const std::optional<Vec2> position = showsExit ? m_exit : m_objective;
    if (!position)
        return;
    f32 angle = -f32(std::fmod(m_time, 16)) * PI / 8;
    if (showsExit) {
        // Points out of the map, or from the player to the exit if that is the opposite direction.
        const Vec2 outward = *position - MapRectCentre(MapRectToFloat(mission));
        const Vec2 toExit = *position - player.value_or(*position);
        const Vec2 direction = Vec2Dot(toExit, outward) < 0 ? toExit : outward;
        angle = std::atan2(-direction.y, direction.x);
    }
    UiMesh mesh;
    mesh.AddSprite(viewport.ToFrame(*position), {radius, radius}, angle,
                   showsExit ? MAP_QUEST_ARROW : MAP_QUEST_MARKER);
    f32 opacity = 1;
    if (detail > 0 && detail < 1)
        opacity = 1 - detail;
    else if (detail == 1 && player)
        opacity = Vec2Length(*position - *player) / fadeDistance;
    mesh.Draw(frame, m_materials.File(MAP_FILE_QUEST), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity));
}
