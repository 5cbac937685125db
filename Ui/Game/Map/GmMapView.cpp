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

constexpr f32 TILE_KEPT_SECONDS = 10, TILE_FADE_SECONDS = 0.25f;

bool Overlap(const Rect& a, const Rect& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

Rect CellOf(u32 column, u32 row, Vec2 size) { return Rect::FromPosSize(Vec2{f32(column), f32(row)} * size, size); }
Vec2 PictureSize(const WorldRecord& world) { return Vec2{f32(world.tiles.columns), f32(world.tiles.rows)} * MAP_TILE; }

UiMaterial OpenPicture(const FileStreamName& name) {
    constexpr u32 asItIs = 0x30;
    if (!*name.text)
        return {};
    return UiMaterialSet::Make(HandlePtr<HGrTexture>(GrTextureCreateFromFile(name, asItIs)).get());
}

// With the texture's top at the rectangle's top, which is its smaller y.
void AddArea(UiMesh& mesh, const Rect& area, const Rect& uv, GrColor color = UI_WHITE) {
    mesh.AddRect({area.left, area.bottom, area.right, area.top}, uv, color);
}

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

// A cell of which not everything is explored around it, in pieces that are small enough to follow the ramp.
void AddRampedCell(UiMesh& mesh, const UiVertex (&corners)[4], const f32 (&shares)[4], std::span<const f32> ramp) {
    constexpr u32 pieces = 4;
    const auto at = [&](u32 column, u32 row) {
        const f32 s = f32(column) / pieces, t = f32(row) / pieces;
        const auto mix = [=](const auto& a, const auto& b, const auto& c, const auto& d) {
            return (a * (1 - t) + b * t) * (1 - s) + (d * (1 - t) + c * t) * s;
        };
        const f32 share = mix(shares[0], shares[1], shares[2], shares[3]);
        return UiVertex{mix(corners[0].at, corners[1].at, corners[2].at, corners[3].at),
                        mix(corners[0].uv, corners[1].uv, corners[2].uv, corners[3].uv),
                        UiApplyOpacity(UI_WHITE, ramp[size_t(share * f32(ramp.size() - 1))])};
    };
    for (u32 row = 0; row < pieces; ++row)
        for (u32 column = 0; column < pieces; ++column)
            mesh.AddQuad(at(column, row), at(column, row + 1), at(column + 1, row + 1), at(column + 1, row));
}

// A corner is as clear as the share of the four cells around it that is explored. Clear cells in a row make one piece.
UiMesh BuildExploredMesh(const Rect& rect, bool isAllExplored, std::span<const f32> ramp) {
    UiMesh mesh;
    if (isAllExplored) {
        AddArea(mesh, rect, UI_WHOLE_TEXTURE);
        return mesh;
    }
    auto corner = [&](s32 x, s32 y) {
        const u32 explored = MapIsCellExplored(x - 1, y - 1) + MapIsCellExplored(x, y - 1) +
                             MapIsCellExplored(x - 1, y) + MapIsCellExplored(x, y);
        const Vec2 at = Vec2{f32(x), f32(y)} * MAP_CELL;
        return UiVertex{at, (at - Vec2{rect.left, rect.top}) / rect.GetSize(),
                        UiApplyOpacity(UI_WHITE, f32(explored) / 4)};
    };
    const s32 end = s32(rect.right / MAP_CELL);
    for (s32 y = s32(rect.top / MAP_CELL); y < s32(rect.bottom / MAP_CELL); ++y) {
        auto isClear = [&](s32 x) { return (corner(x, y).color & corner(x, y + 1).color) == UI_WHITE; };
        for (s32 x = s32(rect.left / MAP_CELL), next; x < end; x = next) {
            next = x + 1;
            if (isClear(x) && isClear(next))
                while (next < end && isClear(next + 1))
                    ++next;
            const UiVertex a = corner(x, y), b = corner(x, y + 1), c = corner(next, y + 1), d = corner(next, y);
            const bool isClearHere = (a.color & b.color & c.color & d.color) == UI_WHITE;
            const auto share = [](const UiVertex& vertex) { return f32(vertex.color >> 24) / 255; };
            if (!isClearHere && !ramp.empty())
                AddRampedCell(mesh, {a, b, c, d}, {share(a), share(b), share(c), share(d)}, ramp);
            else if ((a.color | b.color | c.color | d.color) >> 24)
                mesh.AddQuad(a, b, c, d);
        }
    }
    return mesh;
}

}  // namespace

void MapDrawEdgeBand(HFrame frame, UiMaterialSet& materials, const MapViewport& viewport, const Rect& limits,
                     f32 width) {
    constexpr GrColor clear = 0;
    const Rect& seen = viewport.visible;
    width = std::min({width, limits.GetSize().x / 2, limits.GetSize().y / 2});
    const struct { Rect rect; GrColor color; } rings[] = {
        {{std::min(seen.left, limits.left), std::min(seen.top, limits.top), std::max(seen.right, limits.right),
          std::max(seen.bottom, limits.bottom)}, UI_BLACK},
        {limits, UI_BLACK},
        {{limits.left + width, limits.top + width, limits.right - width, limits.bottom - width}, clear},
    };
    auto corner = [&](u32 ring, u32 i) {
        const Rect& r = rings[ring].rect;
        return UiVertex{{i % 4 < 2 ? r.left : r.right, (i + 1) % 4 < 2 ? r.top : r.bottom}, {}, rings[ring].color};
    };
    UiMesh mesh;
    for (u32 ring = 0; ring < 2; ++ring)
        for (u32 i = 0; i < 4; ++i)
            mesh.AddQuad(corner(ring, i), corner(ring, i + 1), corner(ring + 1, i + 1), corner(ring + 1, i));
    mesh.Draw(frame, materials.White(), MAP_LAYER, UI_WHITE, viewport.Place());
}

void MapDrawWedge(HFrame frame, const FrameContentMsg& content, FramePoint tip) {
    if (!(content.layers & 1))
        return;
    const FrameRect& outer = content.frame;
    const FrameRect r = {outer.left + 5, outer.bottom + 4, outer.right - 4, outer.top + 3};
    const Vec2 p = FrameMapPoint(FrameGetParent(frame), tip, frame);
    const bool isRight = p.x >= (outer.left + outer.right) / 2, isAbove = p.y >= (outer.bottom + outer.top) / 2;
    const Vec2 near = {isRight ? r.right : r.left, isAbove ? r.top : r.bottom};
    const Vec2 far = {isRight ? r.left : r.right, isAbove ? r.bottom : r.top};
    UiMesh mesh;
    auto addTo = [&](Vec2 corner) {
        const UiVertex triangle[] = {{p, {}}, {near, {}}, {corner, {}}};
        mesh.AddFan(triangle);
    };
    if (p.y < r.bottom || p.y > r.top)
        addTo({far.x, near.y});
    if (p.x < r.left || p.x > r.right)
        addTo({near.x, far.y});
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
    if (!hasClouds)
        return;                                   // it is never seen from afar
    const WorldRecord& record = ConstWorldGet(world);
    const Vec2 size = PictureSize(record) / Vec2{f32(record.fogs.columns), f32(record.fogs.rows)};
    for (u32 row = 0; row < record.fogs.rows; ++row)
        for (u32 column = 0; column < record.fogs.columns; ++column)
            m_overview.push_back(
                {CellOf(column, row, size), OpenPicture(ConstWorldMapGetFogName(world, column, row)), {}});
}

void MapView::RebuildFrontier() {
    const std::vector<MapFrontierSource> sources = MapFrontierGetSources(m_world);
    for (u32 side = 0; side < std::size(m_frontiers); ++side)
        m_frontiers[side] = MapFrontierBuildRibbon(MapFrontierTrace(sources, side));
}

void MapView::RefreshExplored() {
    for (auto& [place, tile] : m_tiles)
        tile.mesh.reset();
    for (Sheet& sheet : m_overview)
        sheet.mesh.reset();
}

void MapView::Step(f32 seconds, const std::optional<Rect>& detailed) {
    const bool isFirst = m_tiles.empty();         // those are there at once
    m_time += seconds;
    const WorldGrid grid = ConstWorldGet(m_world).tiles;
    for (u32 row = 0; detailed && row < grid.rows; ++row)
        for (u32 column = 0; column < grid.columns; ++column) {
            const Rect rect = CellOf(column, row, {MAP_TILE, MAP_TILE});
            if (!Overlap(rect, *detailed))
                continue;
            const auto [found, isNew] = m_tiles.try_emplace({column, row});
            Sheet& tile = found->second;
            if (isNew)
                tile = {rect, OpenPicture(ConstWorldMapGetTileName(m_world, column, row)), {}, 0, f32(isFirst)};
            tile.lastUse = m_time;
            if (tile.material && GrMaterialIsReady(tile.material.get()))
                tile.opacity = std::min(tile.opacity + seconds / TILE_FADE_SECONDS, 1.f);
        }
    std::erase_if(m_tiles, [&](const auto& entry) { return m_time - entry.second.lastUse >= TILE_KEPT_SECONDS; });
}

void MapView::Draw(HFrame frame, const MapViewport& viewport, f32 detail) {
    DrawBase(frame, viewport);
    if (detail > 0)
        for (auto& [place, tile] : m_tiles)
            DrawSheet(frame, viewport, tile, std::pow(detail, 0.25f), m_ramp);
    if (detail < 1)
        for (Sheet& sheet : m_overview)
            DrawSheet(frame, viewport, sheet, 1 - detail);
    for (u32 side = 0; side < std::size(m_frontiers); ++side)
        if (!m_frontiers[side].IsEmpty())
            m_frontiers[side].Draw(
                frame, m_materials.File(side ? MAP_FILE_FRONTIER_1 : MAP_FILE_FRONTIER_0, UI_BLEND_OVER, UI_REPEAT),
                MAP_LAYER, UI_WHITE, viewport.Place());
    constexpr f32 grainLength = 192, cloudLength = 12 * MAP_TILE;
    DrawPattern(frame, viewport, MAP_FILE_GRAIN, UI_BLEND_DARKEN, grainLength, 0, detail);
    if (m_hasClouds) {
        const f32 clouds = std::clamp(1 - (detail - 0.75f) * 5, 0.f, 1.f);
        DrawPattern(frame, viewport, MAP_FILE_CLOUD_SHADOWS, UI_BLEND_DARKEN, cloudLength / 3, 0.01f, detail);
        DrawPattern(frame, viewport, MAP_FILE_CLOUDS, UI_BLEND_OVER, cloudLength, 0.01f, clouds);
        DrawPattern(frame, viewport, MAP_FILE_HIGH_CLOUDS, UI_BLEND_OVER, cloudLength / 1.5f, 0.005f, clouds);
    }
    if (showsTrail)
        DrawTrail(frame, viewport, detail);
    // The coarse picture ends a little inside the continent.
    const WorldGrid bases = ConstWorldGet(m_world).bases;
    const Vec2 most = limits.GetSize() * 0.5f;
    const f32 margin = std::min({4 * f32(std::max({bases.columns, bases.rows, 1u}) - 1), most.x, most.y});
    MapDrawEdgeBand(frame, m_materials, viewport,
                    {limits.left + margin, limits.top + margin, limits.right - margin, limits.bottom - margin},
                    Overlap(limits, MapRectToFloat(MapGetWorldRect(m_world))) ? 85 : 16);
}

// Neighbours share a row of texels, so that no seam shows between them.
void MapView::DrawBase(HFrame frame, const MapViewport& viewport) {
    UiMesh ground;
    ground.AddRect({0, 0, viewport.size.width, viewport.size.height}, UI_WHOLE_TEXTURE, UI_BLACK);
    ground.Draw(frame, m_materials.White(), MAP_LAYER);
    const WorldRecord& world = ConstWorldGet(m_world);
    const f32 texels = f32(world.tileSize), half = 0.5f / texels;
    const f32 side = PictureSize(world).x / f32(world.bases.columns) * (texels - 1) / texels;
    for (u32 row = 0; row < world.bases.rows; ++row)
        for (u32 column = 0; column < world.bases.columns; ++column) {
            const Rect rect = CellOf(column, row, {side, side});
            const FileStreamName name = Overlap(rect, viewport.visible) ? ConstWorldMapGetBaseName(m_world, column, row)
                                                                        : FileStreamName{};
            if (!*name.text)
                continue;
            UiMesh mesh;
            AddArea(mesh, rect, {half, half, 1 - half, 1 - half});
            mesh.Draw(frame, m_materials.File(FileNameToId(name)), MAP_LAYER, UI_WHITE, viewport.Place());
        }
}

void MapView::DrawSheet(HFrame frame, const MapViewport& viewport, Sheet& sheet, f32 opacity,
                        std::span<const f32> ramp) const {
    if (!sheet.material || !Overlap(sheet.rect, viewport.visible))
        return;
    if (!sheet.mesh) {
        const bool gridFits = CharCliGetCellMapSize().width * MAP_CELL ==
                              ConstWorldGet(m_world).tiles.columns * MAP_TILE;
        sheet.mesh = BuildExploredMesh(sheet.rect, !gridFits, ramp);
    }
    sheet.mesh->Draw(frame, sheet.material.get(), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity * sheet.opacity),
                     viewport.Place());
}

// It repeats after `length` pixels, and drifts by `speed` of that in a second.
void MapView::DrawPattern(HFrame frame, const MapViewport& viewport, u32 file, UiBlend blend, f32 length, f32 speed,
                          f32 strength) {
    if (strength <= 0)
        return;
    const Rect& seen = viewport.visible;
    const f32 drift = f32(std::fmod(m_time * speed, 1));
    const u32 value = u32(strength * 255);
    UiMesh mesh;
    AddArea(mesh, seen, Rect::FromPosSize(Vec2{seen.left / length - drift, seen.top / length + drift},
                                          seen.GetSize() * (1 / length)),
            blend == UI_BLEND_DARKEN ? value * 0x01010101 : UiApplyOpacity(UI_WHITE, strength));
    mesh.Draw(frame, m_materials.File(file, blend, UI_REPEAT), MAP_LAYER, UI_WHITE, viewport.Place());
}

void MapView::DrawTrail(HFrame frame, const MapViewport& viewport, f32 opacity) {
    constexpr f32 radius = 4, cell = AvTrailGrid::CELL;
    const AvTrailGrid grid = AgentViewGetFootprintGrid();
    const Rect map = MapGetRect();
    UiMesh mesh;
    for (u32 i = 0; i < grid.cells.size(); ++i) {
        const u16 code = grid.cells[i];
        const Vec2 place = {map.left + (f32(i % grid.columns) + f32(code & 63) / 63) * cell,
                            map.top + (f32(i / grid.columns) + f32(code >> 6 & 63) / 63) * cell};
        if (code)
            mesh.AddSprite(MapWorldToContinent(mission, place), {radius, radius}, 0);
    }
    mesh.Draw(frame, m_materials.File(MAP_FILE_FOOTPRINT), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity),
              viewport.Place());
}

// From near an arrow shows the way out of the map, if there is one; else a star turns on the goal.
void MapView::DrawQuestMarker(HFrame frame, const MapViewport& viewport, f32 detail) {
    constexpr f32 radius = 12, fadesWithin = 36;            // of the frame, and of the continent
    const bool showsExit = m_exit && detail == 1;
    const std::optional<Vec2> place = showsExit ? m_exit : m_goal;
    if (!place)
        return;
    f32 angle = -f32(std::fmod(m_time, 16)) * PI / 8;
    if (showsExit) {
        const Vec2 outward = *place - MapRectMiddle(MapRectToFloat(mission)), ahead = *place - player.value_or(*place);
        const Vec2 way = Vec2Dot(ahead, outward) < 0 ? ahead : outward;
        angle = std::atan2(-way.y, way.x);
    }
    UiMesh mesh;
    mesh.AddSprite(viewport.ToFrame(*place), {radius, radius}, angle, showsExit ? MAP_QUEST_ARROW : MAP_QUEST_MARKER);
    const f32 opacity = detail > 0 && detail < 1      ? 1 - detail
                        : detail == 1 && player ? Vec2Length(*place - *player) / fadesWithin
                                                : 1;
    mesh.Draw(frame, m_materials.File(MAP_FILE_QUEST), MAP_LAYER, UiApplyOpacity(UI_WHITE, opacity));
}
