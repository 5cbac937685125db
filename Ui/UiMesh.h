#pragma once
#include "Engine/Frame/Frame.h"

#include <span>
#include <vector>

// Flat shapes of the interface that are no upright rectangles: turned pictures, lines, discs. In a frame's local
// coordinates, y up; texture coordinates count from the picture's upper left corner.

using UiMaterial = HandlePtr<HGrMaterial>;

enum UiBlend : u32 { UI_BLEND_ADD = 4, UI_BLEND_OVER = 7 };
enum UiWrap : bool { UI_CLAMP, UI_REPEAT };
// Each takes the colour of its model and the opacity of its frame.
UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromColor(GrColor color);

struct UiVertex {
    Vec2 at, uv;
};
constexpr Rect UI_WHOLE_TEXTURE = {0, 0, 1, 1};

class UiMesh {
public:
    void AddFan(std::span<const UiVertex> corners);                 // of a convex shape
    void AddQuad(const UiVertex& a, const UiVertex& b, const UiVertex& c, const UiVertex& d);
    void AddRect(const FrameRect& rect, const Rect& uv = UI_WHOLE_TEXTURE);
    // Turned about its centre, against the clock.
    void AddSprite(Vec2 centre, Vec2 halfSize, f32 angle, const Rect& uv = UI_WHOLE_TEXTURE);
    void AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv = UI_WHOLE_TEXTURE);       // u runs along it

    bool IsEmpty() const { return m_indices.empty(); }
    HandlePtr<HGrModel> CreateModel(HGrMaterial material) const;
    // While the frame builds that layer. An empty mesh adds nothing.
    void Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color = 0xFFFFFFFF) const;

private:
    struct Vertex {
        Vec3 position;
        Vec2 uv;
    };
    std::vector<Vertex> m_vertices;
    std::vector<u16> m_indices;
};
