#pragma once
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrMat.h"
#include "Ui/UiPalette.h"

#include <map>
#include <span>
#include <vector>

// Flat shapes of the interface that aren't upright rectangles: rotated images, lines and discs. Coordinates are local
// to the frame, with y pointing up. Texture coordinates start at the image's upper left corner.

using UiMaterial = HandlePtr<HGrMaterial>;

// UI_BLEND_GLOW multiplies the colours below by twice the texture's colour, so middle grey changes nothing. The
// texture's alpha is the strength; other colours and opacities are ignored.
enum UiBlend : u32 { UI_BLEND_ADD = GR_BLEND_ADD_BY_ALPHA, UI_BLEND_OVER = GR_BLEND_BY_ALPHA,
                     UI_BLEND_GLOW = GR_BLEND_MODULATE_2X, UI_BLEND_DARKEN = 15 };
enum UiWrap : bool { UI_CLAMP, UI_REPEAT };
// These materials use the colour of the model and the opacity of the frame.
UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
UiMaterial UiMaterialFromColor(GrColor color);

// Materials that use the vertices' colours, which already include the frame's opacity. A frame that uses them must
// therefore be redrawn whenever it fades. The set keeps the textures loaded.
class UiMaterialSet {
public:
    HGrMaterial File(u32 fileId, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);
    HGrMaterial Tinted(u32 fileId, u32 team);     // in a team's colour; 0: the original colours
    HGrMaterial White() { return File(0); }
    static UiMaterial Make(HGrTexture texture, UiBlend blend = UI_BLEND_OVER, UiWrap wrap = UI_CLAMP);

private:
    std::map<std::tuple<u32, u32, UiBlend, UiWrap>, UiMaterial> m_materials;
};

GrColor UiApplyOpacity(GrColor color, f32 opacity);    // multiplies its alpha by `opacity`, 0 to 1

struct UiVertex {
    Vec2 at, uv;
    GrColor color = UI_WHITE;
};
// The transformation for drawing a mesh: each point is scaled, then moved.
struct UiMeshTransform {
    Vec2 scale = {1, 1}, offset;
    Vec2 Apply(Vec2 point) const { return point * scale + offset; }
};
constexpr Rect UI_WHOLE_TEXTURE = {0, 0, 1, 1};
// Converts a part of a texture from texels to texture coordinates: from the centre of its first texel to that of its
// last, so that no neighbouring texels are visible.
constexpr Rect UiTexels(Vec2 corner, Vec2 size, Vec2 texture) {
    return Rect::FromPosSize((corner + Vec2{0.5f, 0.5f}) / texture, (size - Vec2{1, 1}) / texture);
}

class UiMesh {
public:
    void AddFan(std::span<const UiVertex> corners);                 // for a convex shape
    void AddQuad(const UiVertex& a, const UiVertex& b, const UiVertex& c, const UiVertex& d);
    void AddRect(const FrameRect& rect, const Rect& uv = UI_WHOLE_TEXTURE, GrColor color = UI_WHITE);
    // Rotated around its centre, counter-clockwise.
    void AddSprite(Vec2 centre, Vec2 halfSize, f32 angle, const Rect& uv = UI_WHOLE_TEXTURE, GrColor color = UI_WHITE);
    void AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv = UI_WHOLE_TEXTURE);       // u runs along the line
    // After this call, only the parts of shapes inside this convex outline are added. Its points must be
    // counter-clockwise.
    void ClipTo(std::span<const Vec2> outline) { m_outline.assign(outline.begin(), outline.end()); }

    bool IsEmpty() const { return m_parts.empty(); }
    // Call this while the frame builds that layer. Later meshes in a layer are drawn on top of earlier ones.
    void Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color = UI_WHITE,
              const UiMeshTransform& transform = {}) const;

private:
    struct Part {                                 // the contents of one model
        std::vector<UiVertex> vertices;
        std::vector<u16> indices;
    };
    static void DrawPart(const Part& part, HFrame frame, HGrMaterial material, u32 layer, GrColor color,
                         const UiMeshTransform& transform);

    std::vector<Part> m_parts;
    std::vector<Vec2> m_outline;
};
