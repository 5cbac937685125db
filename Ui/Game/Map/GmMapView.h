#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/UiMesh.h"

// Draws a continent in a frame: a coarse image of all of it, and detailed tiles where the player has explored it.

constexpr u32 MAP_LAYER = 4;                      // for everything on a map; the drawing order decides what is on top

// The part of the continent's image that a frame shows.
struct MapViewport {
    Rect visible;
    FrameSize size;

    f32 Scale() const { return visible.Width() / size.width; }    // pixels per unit of the frame
    UiMeshTransform GetTransform() const {
        const Vec2 scale = Vec2{size.width, -size.height} / visible.GetSize();
        return {scale, -scale * Vec2{visible.left, visible.bottom}};
    }
    FramePoint ToFrame(Vec2 pixel) const { return GetTransform().Apply(pixel); }
    Vec2 FromFrame(FramePoint point) const { return (point - GetTransform().offset) / GetTransform().scale; }
};

// Darkens everything outside of `limits`. Inside them, the darkness fades out over `width`.
void MapDrawEdgeBand(HFrame frame, UiMaterialSet& materials, const MapViewport& viewport, const Rect& limits,
                     f32 width);
// Draws a shadow from the frame's edges to a point of its parent, to show what the frame describes.
void MapDrawWedge(HFrame frame, const FrameContentMsg& content, FramePoint tip);

class MapView {
public:
    MapView(u32 world, bool hasClouds);

    // Advances the animations. If `detailedPart` is given, also keeps the detailed tiles there loaded.
    void Step(f32 seconds, const std::optional<Rect>& detailedPart);
    void RefreshExplored();
    void RebuildFrontier();
    // Sets the position of the quest's objective, and of the exit of the current map that leads there. Either may be
    // missing.
    void SetQuestMarker(std::optional<Vec2> exit, std::optional<Vec2> objective) {
        m_exit = exit;
        m_objective = objective;
    }

    // `detail` is between 0, where clouds cover the whole continent, and 1, where the player has zoomed in.
    void Draw(HFrame frame, const MapViewport& viewport, f32 detail);
    void DrawQuestMarker(HFrame frame, const MapViewport& viewport, f32 detail);

    Rect limits;                                  // everything outside is dark
    MapRectangle mission;                         // the current map
    std::optional<Vec2> player;
    bool showsTrail = false;

private:
    // An image of a part of the continent. Only the explored areas are visible.
    struct ImagePart {
        Rect rect;
        UiMaterial material;
        std::optional<UiMesh> mesh;               // built when the image is drawn
        f64 lastUse = 0;
        f32 opacity = 1;
    };
    void DrawImagePart(HFrame frame, const MapViewport& viewport, ImagePart& part, f32 opacity,
                       std::span<const f32> ramp = {}) const;
    void CreateOverview();
    void StepTiles(f32 seconds, const Rect& detailedPart);
    void DrawBase(HFrame frame, const MapViewport& viewport);
    Rect GetBaseRect() const;
    void DrawFrontiers(HFrame frame, const MapViewport& viewport);
    void DrawClouds(HFrame frame, const MapViewport& viewport, f32 detail);
    void DrawPattern(HFrame frame, const MapViewport& viewport, u32 file, UiBlend blend, f32 length, f32 speed,
                     f32 strength);
    void DrawTrail(HFrame frame, const MapViewport& viewport, f32 opacity);
    f32  GetExitAngle(Vec2 exit) const;
    f32  GetQuestMarkerOpacity(Vec2 position, f32 detail) const;

    const u32 m_world;
    const bool m_hasClouds;
    f64 m_time = 0;
    UiMaterialSet m_materials;
    std::map<std::pair<u32, u32>, ImagePart> m_tiles;             // by column and row
    std::vector<ImagePart> m_overview;
    std::vector<f32> m_ramp;                      // opacity of a tile, from unexplored to explored; empty: linear
    MissingFiles m_missingRamp;
    UiMesh m_frontiers[2];
    std::optional<Vec2> m_exit, m_objective;
};
