#include "Ui/UiMesh.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Const/ConstColor.h"

#include <algorithm>

namespace {

constexpr u32 SHARED_TEXTURE = 0x30, PRIVATE_TEXTURE = 0x70;

// `colorSource` selects the colour of the vertices or of the model. Glowing materials ignore it.
UiMaterial MakeMaterial(HGrTexture texture, u32 blend, UiWrap wrap, u32 colorSource) {
    constexpr u32 clamped = GR_LAYER_CLAMPED, flat = GR_MATERIAL_FLAT;
    constexpr u32 sortOrder = 10;                 // the same for all, so that shapes keep their order
    const u32 flags =
        (blend == UI_BLEND_GLOW ? u32(GR_LAYER_BLEND_COLOR_BY_ALPHA) : GR_LAYER_MODULATE_COLOR | colorSource) |
        (wrap == UI_CLAMP ? clamped : 0);
    return GrPlainMaterial(texture, blend, flags, flat, sortOrder);
}

HandlePtr<HGrTexture> OpenTexture(u32 fileId, u32 flags) {
    return HandlePtr<HGrTexture>(FileIsId(fileId) ? GrTextureCreateFromFile(FileIdToName(fileId), flags)
                                                  : GrTextureCreateSolidDefault(UI_WHITE));
}

GrColor Modulate(GrColor a, GrColor b) {
    GrColor product = 0;
    for (u32 shift = 0; shift < 32; shift += 8)
        product |= (a >> shift & 0xFF) * (b >> shift & 0xFF) / 255 << shift;
    return product;
}

// Returns the opacity of a frame, multiplied by that of each ancestor up to the top-level window.
f32 GetOpacity(HFrame frame) {
    f32 opacity = 1;
    for (; frame; frame = FrameTestStyle(frame, FRAME_STYLE_WINDOW) ? 0 : FrameGetParent(frame))
        opacity *= FrameGetAlpha(frame);
    return opacity;
}

// Returns the part of a convex shape that is on the left of a line from `start` in the direction `edge`.
std::vector<UiVertex> CutAlongLine(std::span<const UiVertex> shape, Vec2 start, Vec2 edge) {
    // Positive on the left of the line.
    const auto getDepth = [&](const UiVertex& vertex) { return Vec2Dot({-edge.y, edge.x}, vertex.at - start); };
    std::vector<UiVertex> remaining;
    remaining.reserve(shape.size() + 1);          // a cut adds at most one corner
    for (size_t i = 0; i < shape.size(); ++i) {
        const UiVertex &current = shape[i], &next = shape[(i + 1) % shape.size()];
        const f32 currentDepth = getDepth(current), nextDepth = getDepth(next);
        const bool isInside = currentDepth >= 0, isNextInside = nextDepth >= 0;
        if (isInside)
            remaining.push_back(current);
        if (isInside == isNextInside)
            continue;
        // The line crosses this side of the shape. Add a corner there.
        const f32 fraction = currentDepth / (currentDepth - nextDepth);
        remaining.push_back({current.at + (next.at - current.at) * fraction,
                             current.uv + (next.uv - current.uv) * fraction, current.color});
    }
    return remaining;
}

// Returns the part of a convex shape that is inside a convex outline, whose points are in counter-clockwise order. Cuts
// the shape along one edge of the outline after another.
std::vector<UiVertex> Clip(std::span<const UiVertex> corners, std::span<const Vec2> outline) {
    std::vector<UiVertex> shape(corners.begin(), corners.end());
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 start = outline[i], end = outline[(i + 1) % outline.size()];
        shape = CutAlongLine(shape, start, end - start);
    }
    return shape;
}

}  // namespace

UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend, UiWrap wrap) {
    return MakeMaterial(texture, blend, wrap, GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA);
}

UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend, UiWrap wrap) {
    return UiMaterialFromTexture(OpenTexture(fileId, SHARED_TEXTURE).get(), blend, wrap);
}

UiMaterial UiMaterialFromColor(GrColor color) {
    const HandlePtr<HGrTexture> texture(GrTextureCreateSolidDefault(color));
    return UiMaterialFromTexture(texture.get());
}

UiMaterial UiMaterialSet::Make(HGrTexture texture, UiBlend blend, UiWrap wrap) {
    return MakeMaterial(texture, blend, wrap, GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA);
}

HGrMaterial UiMaterialSet::File(u32 fileId, UiBlend blend, UiWrap wrap) {
    UiMaterial& material = m_materials[{fileId, 0, blend, wrap}];
    if (!material)
        material = Make(OpenTexture(fileId, SHARED_TEXTURE).get(), blend, wrap);
    return material.get();
}

HGrMaterial UiMaterialSet::Tinted(u32 fileId, u32 team) {
    if (!team || !FileIsId(fileId))
        return File(fileId);
    UiMaterial& material = m_materials[{fileId, team, UI_BLEND_OVER, UI_CLAMP}];
    if (!material) {
        const HandlePtr<HGrTexture> texture = OpenTexture(fileId, PRIVATE_TEXTURE);
        const ColorTransform tint = ConstColorGetTeamTint(team);
        GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
        material = Make(texture.get());
    }
    return material.get();
}

GrColor UiApplyOpacity(GrColor color, f32 opacity) {
    return (color & 0xFFFFFF) | u32(f32(color >> 24) * (opacity > 0 ? std::min(opacity, 1.f) : 0)) << 24;
}

// Adds a convex shape. It is clipped if the mesh has an outline. A new part begins before the 16-bit indices run out.
void UiMesh::AddFan(std::span<const UiVertex> corners) {
    std::vector<UiVertex> clipped;
    if (!m_outline.empty()) {
        clipped = Clip(corners, m_outline);
        corners = clipped;
    }
    if (corners.size() < 3)
        return;
    constexpr size_t maxPartVertices = 4096;
    if (m_parts.empty() || m_parts.back().vertices.size() >= maxPartVertices)
        m_parts.emplace_back();
    auto& [vertices, indices] = m_parts.back();
    const size_t firstVertex = vertices.size();
    vertices.insert(vertices.end(), corners.begin(), corners.end());
    for (size_t i = firstVertex + 2; i < vertices.size(); ++i)
        indices.insert(indices.end(), {u16(firstVertex), u16(i), u16(i - 1)});
}

void UiMesh::AddQuad(const UiVertex& a, const UiVertex& b, const UiVertex& c, const UiVertex& d) {
    const UiVertex corners[] = {a, b, c, d};
    AddFan(corners);
}

void UiMesh::AddRect(const FrameRect& r, const Rect& uv, GrColor color) {
    AddQuad({{r.left, r.bottom}, {uv.left, uv.bottom}, color}, {{r.right, r.bottom}, {uv.right, uv.bottom}, color},
            {{r.right, r.top}, {uv.right, uv.top}, color}, {{r.left, r.top}, {uv.left, uv.top}, color});
}

void UiMesh::AddSprite(Vec2 centre, Vec2 halfSize, f32 angle, const Rect& uv, GrColor color) {
    const Vec2 direction = {std::cos(angle), std::sin(angle)};
    const Vec2 right = direction * halfSize.x, up = Vec2{-direction.y, direction.x} * halfSize.y;
    AddQuad({centre - right - up, {uv.left, uv.bottom}, color}, {centre + right - up, {uv.right, uv.bottom}, color},
            {centre + right + up, {uv.right, uv.top}, color}, {centre - right + up, {uv.left, uv.top}, color});
}

void UiMesh::AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv) {
    const Vec2 along = to - from;
    AddSprite((from + to) * 0.5f, {Vec2Length(along) / 2, width / 2}, std::atan2(along.y, along.x), uv);
}

void UiMesh::Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color,
                  const UiMeshTransform& transform) const {
    for (const Part& part : m_parts)
        DrawPart(part, frame, material, layer, UiApplyOpacity(color, GetOpacity(frame)), transform);
}

// The colour is set both for the vertices and for the model, because a material uses only one of them.
void UiMesh::DrawPart(const Part& part, HFrame frame, HGrMaterial material, u32 layer, GrColor color,
                      const UiMeshTransform& transform) {
    const HandlePtr<HGrDynaset> geometryHandle(GrDynasetCreate(GrColoredVertex::FORMAT, 0));
    const HGrGeometry geometry = geometryHandle.get();
    auto* output = static_cast<GrColoredVertex*>(GrDynasetLockVertices(geometry, u32(part.vertices.size())));
    Vec2 minimum = transform.Apply(part.vertices[0].at), maximum = minimum;
    for (const UiVertex& vertex : part.vertices) {
        const Vec2 position = transform.Apply(vertex.at);
        minimum = {std::min(minimum.x, position.x), std::min(minimum.y, position.y)};
        maximum = {std::max(maximum.x, position.x), std::max(maximum.y, position.y)};
        *output++ = {
            {position.x, position.y, 0}, color == UI_WHITE ? vertex.color : Modulate(vertex.color, color), vertex.uv};
    }
    GrDynasetUnlockVertices(geometry, {minimum.x, minimum.y, 0}, {maximum.x, maximum.y, 0});
    GrDynasetSetIndices(geometry, u32(part.indices.size()), part.indices.data());

    const auto modelHandle = GrPlainModel(geometry, material, GR_LAYER_UI);
    const HGrModel model = modelHandle.get();
    FrameAddModels(frame, 1, &model, layer);
    GrModelSetColor(model, color);
}
