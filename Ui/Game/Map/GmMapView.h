#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/UiMesh.h"

// Draws a continent into a frame: a rough picture of all of it, and what has been explored in detail.

constexpr u32 MAP_LAYER = 4;                      // everything of a map lies on it, in the order of drawing

// What a frame shows of the picture.
struct MapViewport {
    Rect visible;
    FrameSize size;

    f32 Scale() const { return visible.Width() / size.width; }    // pixels for a unit of the frame
    UiMeshTransform Place() const {
        const Vec2 scale = Vec2{size.width, -size.height} / visible.GetSize();
        return {scale, -scale * Vec2{visible.left, visible.bottom}};
    }
    FramePoint ToFrame(Vec2 pixel) const { return Place().Apply(pixel); }
    Vec2 FromFrame(FramePoint point) const { return (point - Place().offset) / Place().scale; }
};

// Darkens everything outside the limits, and fades out over that width inside them.
void MapDrawEdgeBand(HFrame frame, UiMaterialSet& materials, const MapViewport& viewport, const Rect& limits,
                     f32 width);
// A shadow from the frame's edges to a point of its parent that it tells of.
void MapDrawWedge(HFrame frame, const FrameContentMsg& content, FramePoint tip);

class MapView {
public:
    MapView(u32 world, bool hasClouds);

    // Keeps the detailed tiles of this part loaded, if there is one.
    void Step(f32 seconds, const std::optional<Rect>& detailed);
    void RefreshExplored();
    void RebuildFrontier();
    // Either may be missing: the way out of the current map, and the goal itself.
    void SetQuestMarker(std::optional<Vec2> exit, std::optional<Vec2> goal) { m_exit = exit, m_goal = goal; }

    // `detail` runs from 0, the whole continent under clouds, to 1.
    void Draw(HFrame frame, const MapViewport& viewport, f32 detail);
    void DrawQuestMarker(HFrame frame, const MapViewport& viewport, f32 detail);

    Rect limits;                                  // beyond them all is dark
    MapRectangle mission;
    std::optional<Vec2> player;
    bool showsTrail = false;

private:
    // A texture over the explored part of its rectangle.
    struct Sheet {
        Rect rect;
        UiMaterial material;
        std::optional<UiMesh> mesh;               // made when it is drawn
        f64 lastUse = 0;
        f32 opacity = 1;
    };
    void DrawSheet(HFrame frame, const MapViewport& viewport, Sheet& sheet, f32 opacity,
                   std::span<const f32> ramp = {}) const;
    void DrawBase(HFrame frame, const MapViewport& viewport);
    void DrawPattern(HFrame frame, const MapViewport& viewport, u32 file, UiBlend blend, f32 length, f32 speed,
                     f32 strength);
    void DrawTrail(HFrame frame, const MapViewport& viewport, f32 opacity);

    const u32 m_world;
    const bool m_hasClouds;
    f64 m_time = 0;
    UiMaterialSet m_materials;
    std::map<std::pair<u32, u32>, Sheet> m_tiles; // by column and row
    std::vector<Sheet> m_overview;
    std::vector<f32> m_ramp;                      // how clear a tile is, from unknown to explored; empty: evenly
    MissingFiles m_missingRamp;
    UiMesh m_frontiers[2];
    std::optional<Vec2> m_exit, m_goal;
};
