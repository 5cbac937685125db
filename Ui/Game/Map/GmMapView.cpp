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

constexpr u32 RAMP_STEPS = 256;
struct Texel { u8 blue, green, red, alpha; };

// Returns a texel on the diagonal of an image, which has RAMP_STEPS steps.
Texel GetDiagonalTexel(const MapPixels& image, u32 step) {
    const size_t column = step * image.size.width / RAMP_STEPS;
    const size_t row = step * image.size.height / RAMP_STEPS;
    const u8* bytes = &image.argb[4 * (row * image.size.width + column)];
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

// Returns the opacities with which the explored area fades out at its edge. They are on the diagonal of an image: in
// its alpha channel, or as its brightness if it is opaque.
std::vector<f32> LoadExploredRamp() {
    if (!FileArchiveHasStream(nullptr, MAP_FILE_EXPLORED_RAMP, 0))
        return {};
    const MapPixels image = MapLoadPixels(MAP_FILE_EXPLORED_RAMP);
    if (image.argb.empty())
        return {};
    bool isOpaque = true;
    for (u32 step = 0; step < RAMP_STEPS; ++step)
        if (GetDiagonalTexel(image, step).alpha < 255)
            isOpaque = false;
    std::vector<f32> ramp;
    for (u32 step = 0; step < RAMP_STEPS; ++step) {
        const Texel texel = GetDiagonalTexel(image, step);
        const u8 brightness = std::max({texel.blue, texel.green, texel.red});
        ramp.push_back(f32(isOpaque ? brightness : texel.alpha) / 255);
    }
    return ramp;
}

// The corners of a rectangle of cells. Their opacity says how much is explored around them.
struct CellCorners {
    UiVertex topLeft, bottomLeft, bottomRight, topRight;

    bool IsOpaque() const {
        return (topLeft.color & bottomLeft.color & bottomRight.color & topRight.color) == UI_WHITE;
    }
    bool IsVisible() const {
        const GrColor combined = topLeft.color | bottomLeft.color | bottomRight.color | topRight.color;
        const u32 alpha = combined >> 24;
        return alpha != 0;
    }

    // Interpolates a value between the four corners. `s` goes from 0 at the left to 1 at the right, and `t` from 0 at
    // the top to 1 at the bottom.
    template <typename GetValue>
    auto Interpolate(GetValue getValue, f32 s, f32 t) const {
        const auto left = getValue(topLeft) * (1 - t) + getValue(bottomLeft) * t;
        const auto right = getValue(topRight) * (1 - t) + getValue(bottomRight) * t;
        return left * (1 - s) + right * s;
    }
};

// Returns a point of a cell at the edge of the explored area, with the opacity that the ramp has there.
UiVertex GetRampedVertex(const CellCorners& corners, std::span<const f32> ramp, f32 s, f32 t) {
    const auto getOpacity = [](const UiVertex& vertex) { return f32(vertex.color >> 24) / 255; };
    const f32 exploredFraction = corners.Interpolate(getOpacity, s, t);
    const f32 opacity = ramp[size_t(exploredFraction * f32(ramp.size() - 1))];
    return {
        .at = corners.Interpolate([](const UiVertex& vertex) { return vertex.at; }, s, t),
        .uv = corners.Interpolate([](const UiVertex& vertex) { return vertex.uv; }, s, t),
        .color = UiApplyOpacity(UI_WHITE, opacity),
    };
}

// Adds a cell at the edge of the explored area, as quads that are small enough to follow the ramp.
void AddRampedCell(UiMesh& mesh, const CellCorners& corners, std::span<const f32> ramp) {
    constexpr u32 divisions = 4;
    const auto getVertex = [&](u32 column, u32 row) {
        return GetRampedVertex(corners, ramp, f32(column) / divisions, f32(row) / divisions);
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

// Returns true if the left edge of a cell is completely explored.
bool IsEdgeOpaque(const Rect& rect, s32 column, s32 row) {
    const GrColor upper = GetExploredCorner(rect, column, row).color;
    const GrColor lower = GetExploredCorner(rect, column, row + 1).color;
    return (upper & lower) == UI_WHITE;
}

// Returns the column after a cell. If the cell is opaque, also skips the opaque ones that follow it.
s32 FindEndOfRun(const Rect& rect, s32 column, s32 row) {
    const s32 endColumn = s32(rect.right / MAP_CELL);
    s32 nextColumn = column + 1;
    const bool isOpaque = IsEdgeOpaque(rect, column, row) && IsEdgeOpaque(rect, nextColumn, row);
    if (!isOpaque)
        return nextColumn;
    while (nextColumn < endColumn && IsEdgeOpaque(rect, nextColumn + 1, row))
        ++nextColumn;
    return nextColumn;
}

// Adds the explored part of a row of cells. Opaque cells next to each other are merged.
void AddExploredRow(UiMesh& mesh, const Rect& rect, s32 row, std::span<const f32> ramp) {
    const s32 endColumn = s32(rect.right / MAP_CELL);
    s32 column = s32(rect.left / MAP_CELL);
    while (column < endColumn) {
        const s32 nextColumn = FindEndOfRun(rect, column, row);
        const CellCorners corners = {
            .topLeft = GetExploredCorner(rect, column, row),
            .bottomLeft = GetExploredCorner(rect, column, row + 1),
            .bottomRight = GetExploredCorner(rect, nextColumn, row + 1),
            .topRight = GetExploredCorner(rect, nextColumn, row),
        };
        if (!corners.IsOpaque() && !ramp.empty())
            AddRampedCell(mesh, corners, ramp);
        else if (corners.IsVisible())
            mesh.AddQuad(corners.topLeft, corners.bottomLeft, corners.bottomRight, corners.topRight);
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

// The corners of a rectangle on the map, counter-clockwise from the top left.
using RectCorners = std::array<UiVertex, 4>;
RectCorners GetCorners(const Rect& rect, GrColor color) {
    return {{
        {{rect.left, rect.top}, {}, color},
        {{rect.left, rect.bottom}, {}, color},
        {{rect.right, rect.bottom}, {}, color},
        {{rect.right, rect.top}, {}, color},
    }};
}
// Fills the space between two rectangles with a gradient between their colours.
void AddGradient(UiMesh& mesh, const RectCorners& outer, const RectCorners& inner) {
    for (size_t i = 0; i < outer.size(); ++i) {
        const size_t next = (i + 1) % outer.size();
        mesh.AddQuad(outer[i], outer[next], inner[next], inner[i]);
    }
}

// Returns the visible border of a dialog, which isn't exactly that of its frame.
FrameRect GetVisibleBorder(const FrameRect& frame) {
    constexpr f32 leftInset = 5, bottomInset = 4, rightInset = 4, topOverhang = 3;
    return {frame.left + leftInset, frame.bottom + bottomInset, frame.right - rightInset, frame.top + topOverhang};
}

}  // namespace

void MapDrawEdgeBand(HFrame frame, UiMaterialSet& materials, const MapViewport& viewport, const Rect& limits,
                     f32 width) {
    constexpr GrColor transparent = 0;
    const Rect& visible = viewport.visible;
    width = std::min({width, limits.GetSize().x / 2, limits.GetSize().y / 2});
    const Rect everything = {std::min(visible.left, limits.left), std::min(visible.top, limits.top),
                             std::max(visible.right, limits.right), std::max(visible.bottom, limits.bottom)};
    const Rect clear = {limits.left + width, limits.top + width, limits.right - width, limits.bottom - width};
    UiMesh mesh;
    AddGradient(mesh, GetCorners(everything, UI_BLACK), GetCorners(limits, UI_BLACK));
    AddGradient(mesh, GetCorners(limits, UI_BLACK), GetCorners(clear, transparent));
    mesh.Draw(frame, materials.White(), MAP_LAYER, UI_WHITE, viewport.GetTransform());
}

// The shadow consists of up to two triangles, each of which joins the tip with an edge of the frame. If the tip is
// above or below the frame, that is the nearest horizontal edge. If the tip is beside the frame, it is the nearest
// vertical one.
void MapDrawWedge(HFrame frame, const FrameContentMsg& content, FramePoint tip) {
    const bool isBuildingBackground = content.layers & 1;
    if (!isBuildingBackground)
        return;
    constexpr GrColor shadow = 0x60000000;
    const FrameRect& outer = content.frame;
    const FrameRect border = GetVisibleBorder(outer);
    const Vec2 tipInFrame = FrameMapPoint(FrameGetParent(frame), tip, frame);
    Vec2 nearCorner = {border.left, border.bottom};
    Vec2 farCorner = {border.right, border.top};
    if (tipInFrame.x >= (outer.left + outer.right) / 2)
        std::swap(nearCorner.x, farCorner.x);
    if (tipInFrame.y >= (outer.bottom + outer.top) / 2)
        std::swap(nearCorner.y, farCorner.y);
    UiMesh mesh;
    auto addTriangle = [&](Vec2 edgeEnd) {        // the edge begins at `nearCorner`
        const UiVertex triangle[] = {{tipInFrame, {}}, {nearCorner, {}}, {edgeEnd, {}}};
        mesh.AddFan(triangle);
    };
    const Vec2 horizontalEdgeEnd = {farCorner.x, nearCorner.y};
    const Vec2 verticalEdgeEnd = {nearCorner.x, farCorner.y};
    const bool isAboveOrBelow = tipInFrame.y < border.bottom || tipInFrame.y > border.top;
    const bool isBeside = tipInFrame.x < border.left || tipInFrame.x > border.right;
    if (isAboveOrBelow)
        addTriangle(horizontalEdgeEnd);
    if (isBeside)
        addTriangle(verticalEdgeEnd);
    mesh.Draw(frame, UiMaterialFromColor(shadow).get(), 0);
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
    if (hasClouds)                                // otherwise, the map is never zoomed out
        CreateOverview();
}

// The parts of the overview are square. Those in the last row may extend beyond the continent.
void MapView::CreateOverview() {
    const WorldRecord& record = ConstWorldGet(m_world);
    const f32 size = GetImageSize(record).x / f32(record.fogs.columns);
    for (u32 row = 0; row < record.fogs.rows; ++row)
        for (u32 column = 0; column < record.fogs.columns; ++column)
            m_overview.push_back({
                .rect = GetCellRect(column, row, {size, size}),
                .material = OpenImage(ConstWorldMapGetFogName(m_world, column, row)),
            });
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
            if (!MapRectsOverlap(rect, detailedPart))
                continue;
            const auto [found, isNew] = m_tiles.try_emplace({column, row});
            ImagePart& tile = found->second;
            if (isNew) {
                tile.rect = rect;
                tile.material = OpenImage(ConstWorldMapGetTileName(m_world, column, row));
                tile.opacity = areFirstTiles ? 1 : 0;
            }
            tile.lastUse = m_time;
            if (tile.material && GrMaterialIsReady(tile.material.get()))
                tile.opacity = std::min(tile.opacity + seconds / TILE_FADE_SECONDS, 1.f);
        }
}

// Draws the parts of the map from bottom to top.
void MapView::Draw(HFrame frame, const MapViewport& viewport, f32 detail) {
    UiMesh background;
    background.AddRect({0, 0, viewport.size.width, viewport.size.height}, UI_WHOLE_TEXTURE, UI_BLACK);
    background.Draw(frame, m_materials.White(), MAP_LAYER);
    DrawBase(frame, viewport);
    if (detail > 0) {
        const f32 tileOpacity = std::pow(detail, 0.25f);          // rises quickly when the player zooms in
        for (auto& [position, tile] : m_tiles)
            DrawImagePart(frame, viewport, tile, tileOpacity, m_ramp);
    }
    if (detail < 1)
        for (ImagePart& part : m_overview)
            DrawImagePart(frame, viewport, part, 1 - detail);
    DrawFrontiers(frame, viewport);
    constexpr f32 grainLength = 192, noDrift = 0;
    DrawPattern(frame, viewport, MAP_FILE_GRAIN, UI_BLEND_DARKEN, grainLength, noDrift, detail);
    if (m_hasClouds)
        DrawClouds(frame, viewport, detail);
    if (showsTrail)
        DrawTrail(frame, viewport, detail);
    constexpr f32 continentEdge = 85, caveEdge = 16;              // widths
    const bool isOnContinent = MapRectsOverlap(limits, MapRectToFloat(MapGetWorldRect(m_world)));
    MapDrawEdgeBand(frame, m_materials, viewport, GetBaseRect(), isOnContinent ? continentEdge : caveEdge);
}

void MapView::DrawFrontiers(HFrame frame, const MapViewport& viewport) {
    constexpr GmMapFile files[] = {MAP_FILE_FRONTIER_0, MAP_FILE_FRONTIER_1};
    for (u32 side = 0; side < std::size(m_frontiers); ++side) {
        if (m_frontiers[side].IsEmpty())
            continue;
        const HGrMaterial material = m_materials.File(files[side], UI_BLEND_OVER, UI_REPEAT);
        m_frontiers[side].Draw(frame, material, MAP_LAYER, UI_WHITE, viewport.GetTransform());
    }
}

// Draws two layers of clouds and their shadows on the ground. The high clouds drift more slowly. When the player zooms
// in, the clouds only disappear at the end.
void MapView::DrawClouds(HFrame frame, const MapViewport& viewport, f32 detail) {
    constexpr f32 length = 12 * MAP_TILE, shadowLength = length / 3, highLength = length / 1.5f;
    constexpr f32 speed = 0.01f, highSpeed = 0.005f;
    constexpr f32 fadeBegin = 0.75f, fadeRate = 5;
    const f32 opacity = std::clamp(1 - (detail - fadeBegin) * fadeRate, 0.f, 1.f);
    DrawPattern(frame, viewport, MAP_FILE_CLOUD_SHADOWS, UI_BLEND_DARKEN, shadowLength, speed, detail);
    DrawPattern(frame, viewport, MAP_FILE_CLOUDS, UI_BLEND_OVER, length, speed, opacity);
    DrawPattern(frame, viewport, MAP_FILE_HIGH_CLOUDS, UI_BLEND_OVER, highLength, highSpeed, opacity);
}

// Returns the area that the coarse image covers. It is a little smaller than `limits`: adjacent parts of the image
// share a row of texels, so up to 4 pixels are missing at each edge for every seam.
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
    const WorldRecord& world = ConstWorldGet(m_world);
    const f32 partTexels = f32(world.tileSize), halfTexel = 0.5f / partTexels;
    // Each part repeats a row of texels of the previous one, so it covers one row less than its texture has. The
    // image's size includes the repeated rows.
    const f32 partSize = GetImageSize(world).x / f32(world.bases.columns) * (partTexels - 1) / partTexels;
    for (u32 row = 0; row < world.bases.rows; ++row)
        for (u32 column = 0; column < world.bases.columns; ++column) {
            const Rect rect = GetCellRect(column, row, {partSize, partSize});
            if (!MapRectsOverlap(rect, viewport.visible))
                continue;
            const FileStreamName name = ConstWorldMapGetBaseName(m_world, column, row);
            if (!*name.text)
                continue;
            UiMesh mesh;
            AddArea(mesh, rect, {halfTexel, halfTexel, 1 - halfTexel, 1 - halfTexel});
            mesh.Draw(frame, m_materials.File(FileNameToId(name)), MAP_LAYER, UI_WHITE, viewport.GetTransform());
        }
}

void MapView::DrawImagePart(HFrame frame, const MapViewport& viewport, ImagePart& part, f32 opacity,
                            std::span<const f32> ramp) const {
    if (!part.material || !MapRectsOverlap(part.rect, viewport.visible))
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
    const Rect uv = Rect::FromPosSize(Vec2{visible.left / length - drift, visible.top / length + drift},
                                      visible.GetSize() * (1 / length));
    GrColor color = UiApplyOpacity(UI_WHITE, strength);
    if (blend == UI_BLEND_DARKEN)
        color = u32(strength * 255) * 0x01010101;         // this blend mode needs it in all four channels
    UiMesh mesh;
    AddArea(mesh, visible, uv, color);
    mesh.Draw(frame, m_materials.File(file, blend, UI_REPEAT), MAP_LAYER, UI_WHITE, viewport.GetTransform());
}

// Draws a footprint in each cell through which the player has walked.
void MapView::DrawTrail(HFrame frame, const MapViewport& viewport, f32 opacity) {
    constexpr f32 radius = 4, cell = AvTrailGrid::CELL;
    constexpr u32 maxCoordinate = 63;             // the position in a cell has 6 bits for each coordinate
    const AvTrailGrid grid = AgentViewGetFootprintGrid();
    const Rect map = MapGetRect();
    UiMesh mesh;
    for (u32 i = 0; i < grid.cells.size(); ++i) {
        const u16 packedPosition = grid.cells[i];
        if (!packedPosition)
            continue;
        const u32 x = packedPosition & maxCoordinate, y = packedPosition >> 6 & maxCoordinate;
        const f32 column = f32(i % grid.columns) + f32(x) / maxCoordinate;
        const f32 row = f32(i / grid.columns) + f32(y) / maxCoordinate;
        const Vec2 position = {map.left + column * cell, map.top + row * cell};
        mesh.AddSprite(MapWorldToContinent(mission, position), {radius, radius}, 0);
    }
    mesh.Draw(frame, m_materials.File(MAP_FILE_FOOTPRINT), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity),
              viewport.GetTransform());
}

// When zoomed in, an arrow shows the way out of the map, if there is one. Otherwise, a star spins over the objective.
void MapView::DrawQuestMarker(HFrame frame, const MapViewport& viewport, f32 detail) {
    constexpr f32 radius = 12;                    // in units of the frame
    constexpr f32 turnSeconds = 16;               // in which the star spins once
    const f32 starAngle = -TURN * (f32(std::fmod(m_time, turnSeconds)) / turnSeconds);
    const bool isZoomedIn = detail == 1;
    struct { Vec2 position; Rect uv; f32 angle; } sprite;
    if (m_exit && isZoomedIn)
        sprite = {*m_exit, MAP_QUEST_ARROW, GetExitAngle(*m_exit)};
    else if (m_objective)
        sprite = {*m_objective, MAP_QUEST_MARKER, starAngle};
    else
        return;
    UiMesh mesh;
    mesh.AddSprite(viewport.ToFrame(sprite.position), {radius, radius}, sprite.angle, sprite.uv);
    const f32 opacity = GetQuestMarkerOpacity(sprite.position, detail);
    mesh.Draw(frame, m_materials.File(MAP_FILE_QUEST), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity));
}

// The arrow points out of the map, from its centre towards the exit. If the player has to go in the opposite direction
// to reach the exit, the arrow points from the player to the exit instead.
f32 MapView::GetExitAngle(Vec2 exit) const {
    const Vec2 outward = exit - MapRectCentre(MapRectToFloat(mission));
    const Vec2 fromPlayer = exit - player.value_or(exit);
    const Vec2 direction = Vec2Dot(fromPlayer, outward) < 0 ? fromPlayer : outward;
    return std::atan2(-direction.y, direction.x);
}

// The marker fades out while the player zooms in, and appears again at the end, unless the player is near it.
f32 MapView::GetQuestMarkerOpacity(Vec2 position, f32 detail) const {
    constexpr f32 fadeDistance = 36;              // in pixels of the continent
    if (detail > 0 && detail < 1)
        return 1 - detail;
    if (detail == 1 && player)
        return Vec2Length(position - *player) / fadeDistance;
    return 1;
}
