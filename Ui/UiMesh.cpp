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

constexpr u32 TEXTURE_AS_IT_IS = 0x30, TEXTURE_OWN_COPY = 0x70;

UiMaterial MakeMaterial(HGrTexture texture, u32 blend, UiWrap wrap, u32 colorSource) {
    constexpr u32 clamped = GR_LAYER_CLAMPED, flat = GR_MATERIAL_FLAT;
    constexpr u32 sortOrder = 10;                 // one for all, which keeps them in their order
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

f32 OpacityOf(HFrame frame) {
    f32 opacity = 1;
    for (; frame; frame = FrameTestStyle(frame, FRAME_STYLE_WINDOW) ? 0 : FrameGetParent(frame))
        opacity *= FrameGetAlpha(frame);
    return opacity;
}

std::vector<UiVertex> Clip(std::span<const UiVertex> corners, std::span<const Vec2> outline) {
    std::vector<UiVertex> shape(corners.begin(), corners.end()), kept;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 from = outline[i], along = outline[(i + 1) % outline.size()] - from;
        auto depth = [&](const UiVertex& v) { return Vec2Dot({-along.y, along.x}, v.at - from); };
        kept.clear();
        for (size_t k = 0; k < shape.size(); ++k) {
            const UiVertex &a = shape[k], &b = shape[(k + 1) % shape.size()];
            if (depth(a) >= 0)
                kept.push_back(a);
            if ((depth(a) >= 0) != (depth(b) >= 0)) {
                const f32 t = depth(a) / (depth(a) - depth(b));
                kept.push_back({a.at + (b.at - a.at) * t, a.uv + (b.uv - a.uv) * t, a.color});
            }
        }
        shape.swap(kept);
    }
    return shape;
}

}  // namespace

UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend, UiWrap wrap) {
    return MakeMaterial(texture, blend, wrap, GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA);
}

UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend, UiWrap wrap) {
    return UiMaterialFromTexture(OpenTexture(fileId, TEXTURE_AS_IT_IS).get(), blend, wrap);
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
        material = Make(OpenTexture(fileId, TEXTURE_AS_IT_IS).get(), blend, wrap);
    return material.get();
}

HGrMaterial UiMaterialSet::Tinted(u32 fileId, u32 team) {
    if (!team || !FileIsId(fileId))
        return File(fileId);
    UiMaterial& material = m_materials[{fileId, team, UI_BLEND_OVER, UI_CLAMP}];
    if (!material) {
        const HandlePtr<HGrTexture> texture = OpenTexture(fileId, TEXTURE_OWN_COPY);
        const ColorTransform tint = ConstColorGetTeamTint(team);
        GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
        material = Make(texture.get());
    }
    return material.get();
}

GrColor UiApplyOpacity(GrColor color, f32 opacity) {
    return (color & 0xFFFFFF) | u32(f32(color >> 24) * (opacity > 0 ? std::min(opacity, 1.f) : 0)) << 24;
}

void UiMesh::AddFan(std::span<const UiVertex> corners) {
    std::vector<UiVertex> clipped;
    if (!m_outline.empty())
        corners = clipped = Clip(corners, m_outline);
    if (corners.size() < 3)
        return;
    constexpr size_t partSize = 4096;
    if (m_parts.empty() || m_parts.back().vertices.size() >= partSize)
        m_parts.emplace_back();
    auto& [vertices, indices] = m_parts.back();
    const size_t first = vertices.size();
    vertices.insert(vertices.end(), corners.begin(), corners.end());
    for (size_t i = first + 2; i < vertices.size(); ++i)
        indices.insert(indices.end(), {u16(first), u16(i), u16(i - 1)});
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
    const Vec2 turn = {std::cos(angle), std::sin(angle)};
    const Vec2 right = turn * halfSize.x, up = Vec2{-turn.y, turn.x} * halfSize.y;
    AddQuad({centre - right - up, {uv.left, uv.bottom}, color}, {centre + right - up, {uv.right, uv.bottom}, color},
            {centre + right + up, {uv.right, uv.top}, color}, {centre - right + up, {uv.left, uv.top}, color});
}

void UiMesh::AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv) {
    const Vec2 along = to - from;
    AddSprite((from + to) * 0.5f, {Vec2Length(along) / 2, width / 2}, std::atan2(along.y, along.x), uv);
}

void UiMesh::Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color, const UiMeshTransform& place) const {
    for (const Part& part : m_parts)
        DrawPart(part, frame, material, layer, UiApplyOpacity(color, OpacityOf(frame)), place);
}

// The colour goes both to the vertices and to the model: a material reads only one of them.
void UiMesh::DrawPart(const Part& part, HFrame frame, HGrMaterial material, u32 layer, GrColor color,
                      const UiMeshTransform& place) {
    const HandlePtr<HGrDynaset> owned(GrDynasetCreate(GrColoredVertex::FORMAT, 0));
    const HGrGeometry geometry = owned.get();
    auto* out = static_cast<GrColoredVertex*>(GrDynasetLockVertices(geometry, u32(part.vertices.size())));
    Vec2 low = place.Apply(part.vertices[0].at), high = low;
    for (const UiVertex& vertex : part.vertices) {
        const Vec2 at = place.Apply(vertex.at);
        low = {std::min(low.x, at.x), std::min(low.y, at.y)};
        high = {std::max(high.x, at.x), std::max(high.y, at.y)};
        *out++ = {{at.x, at.y, 0}, color == UI_WHITE ? vertex.color : Modulate(vertex.color, color), vertex.uv};
    }
    GrDynasetUnlockVertices(geometry, {low.x, low.y, 0}, {high.x, high.y, 0});
    GrDynasetSetIndices(geometry, u32(part.indices.size()), part.indices.data());

    const auto ownedModel = GrPlainModel(geometry, material, GR_LAYER_UI);
    const HGrModel model = ownedModel.get();
    FrameAddModels(frame, 1, &model, layer);
    GrModelSetColor(model, color);
}
