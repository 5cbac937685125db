#pragma once
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrMat.h"
#include "Ui/UiPalette.h"

#include <map>
#include <span>
#include <vector>

// Flat shapes of the interface that are no upright rectangles: turned pictures, lines, discs. In a frame's local
// coordinates, y up; texture coordinates count from the picture's upper left corner.

using UiMaterial = HandlePtr<HGrMaterial>;

// A glow multiplies what is below it by twice its colour, so that middle grey changes nothing. It counts the colour by
// the texture's alpha, and takes no other colour or opacity.
enum UiBlend : u32 { UI_BLEND_ADD = GR_BLEND_ADD_BY_ALPHA, UI_BLEND_OVER = GR_BLEND_BY_ALPHA,
                     UI_BLEND_GLOW = GR_BLEND_MODULATE_2X, UI_BLEND_DARKEN = 15 };
enum UiWrap : bool { UI_CLAMP, UI_REPEAT };
// Each takes the colour of its model and the opacity of its frame.
UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromColor(GrColor color);

// Materials that take the colours of their vertices, for frames that draw anew each time anything changes: a fade of
// the frame does not reach what is drawn already. The set keeps their textures loaded.
class UiMaterialSet {
public:
    HGrMaterial File(u32 fileId, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
    HGrMaterial Tinted(u32 fileId, u32 team);     // in a team's colour; 0: as it is
    HGrMaterial White() { return File(0); }
    static UiMaterial Make(HGrTexture texture, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);

private:
    std::map<std::tuple<u32, u32, UiBlend, UiWrap>, UiMaterial> m_materials;
};

GrColor UiApplyOpacity(GrColor color, f32 opacity);    // its alpha times that, which counts from 0 to 1

struct UiVertex {
    Vec2 at, uv;
    GrColor color = UI_WHITE;
};
// Where a mesh is drawn: each point is scaled, then moved.
struct UiMeshTransform {
    Vec2 scale = {1, 1}, offset;
    Vec2 Apply(Vec2 point) const { return point * scale + offset; }
};
constexpr Rect UI_WHOLE_TEXTURE = {0, 0, 1, 1};
// A part of a picture, given in texels: from the middle of its first one to that of its last, so that nothing beside it
// shows.
constexpr Rect UiTexels(Vec2 corner, Vec2 size, Vec2 texture) {
    return Rect::FromPosSize((corner + Vec2{0.5f, 0.5f}) / texture, (size - Vec2{1, 1}) / texture);
}

class UiMesh {
public:
    void AddFan(std::span<const UiVertex> corners);                 // of a convex shape
    void AddQuad(const UiVertex& a, const UiVertex& b, const UiVertex& c, const UiVertex& d);
    void AddRect(const FrameRect& rect, const Rect& uv = UI_WHOLE_TEXTURE, GrColor color = UI_WHITE);
    // Turned about its centre, against the clock.
    void AddSprite(Vec2 centre, Vec2 halfSize, f32 angle, const Rect& uv = UI_WHOLE_TEXTURE, GrColor color = UI_WHITE);
    void AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv = UI_WHOLE_TEXTURE);       // u runs along it
    // From now on only what lies inside this convex outline is added. It runs against the clock.
    void ClipTo(std::span<const Vec2> outline) { m_outline.assign(outline.begin(), outline.end()); }

    bool IsEmpty() const { return m_parts.empty(); }
    // While the frame builds that layer; meshes of one layer lie in the order in which they were drawn.
    void Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color = UI_WHITE,
              const UiMeshTransform& place = {}) const;

private:
    struct Part {                                 // what one model takes
        std::vector<UiVertex> vertices;
        std::vector<u16> indices;
    };
    static void DrawPart(const Part& part, HFrame frame, HGrMaterial material, u32 layer, GrColor color,
                         const UiMeshTransform& place);

    std::vector<Part> m_parts;
    std::vector<Vec2> m_outline;
};
