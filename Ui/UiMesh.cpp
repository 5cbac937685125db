#include "Ui/UiMesh.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

UiMaterial UiMaterialFromTexture(HGrTexture texture, UiBlend blend, UiWrap wrap) {
    constexpr u32 clamped = 0x180, flat = 0x3E0;
    const u32 op = blend;
    const u32 flags = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA |
                      (wrap == UI_CLAMP ? clamped : 0);
    return UiMaterial(GrMaterialCreate(1, &texture, &op, &flags, nullptr, nullptr, flat, 0));
}

UiMaterial UiMaterialFromFile(u32 fileId, UiBlend blend, UiWrap wrap) {
    constexpr u32 fullSizeOnly = 0x30;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(fileId), fullSizeOnly));
    return UiMaterialFromTexture(texture.get(), blend, wrap);
}

UiMaterial UiMaterialFromColor(GrColor color) {
    const HandlePtr<HGrTexture> texture(GrTextureCreateSolidDefault(color));
    return UiMaterialFromTexture(texture.get());
}

void UiMesh::AddFan(std::span<const UiVertex> corners) {
    const size_t first = m_vertices.size();
    if (corners.size() < 3 || first + corners.size() > 0xFFFF)
        return;                                   // more than an index can name is more than anybody can see
    for (const UiVertex& corner : corners)
        m_vertices.push_back({{corner.at.x, corner.at.y, 0}, corner.uv});
    for (size_t i = first + 2; i < m_vertices.size(); ++i)
        m_indices.insert(m_indices.end(), {u16(first), u16(i), u16(i - 1)});
}

void UiMesh::AddQuad(const UiVertex& a, const UiVertex& b, const UiVertex& c, const UiVertex& d) {
    const UiVertex corners[] = {a, b, c, d};
    AddFan(corners);
}

void UiMesh::AddRect(const FrameRect& r, const Rect& uv) {
    AddQuad({{r.left, r.bottom}, {uv.left, uv.bottom}}, {{r.right, r.bottom}, {uv.right, uv.bottom}},
            {{r.right, r.top}, {uv.right, uv.top}}, {{r.left, r.top}, {uv.left, uv.top}});
}

void UiMesh::AddSprite(Vec2 centre, Vec2 halfSize, f32 angle, const Rect& uv) {
    const Vec2 turn = {std::cos(angle), std::sin(angle)};
    const Vec2 right = turn * halfSize.x, up = Vec2{-turn.y, turn.x} * halfSize.y;
    AddQuad({centre - right - up, {uv.left, uv.bottom}}, {centre + right - up, {uv.right, uv.bottom}},
            {centre + right + up, {uv.right, uv.top}}, {centre - right + up, {uv.left, uv.top}});
}

void UiMesh::AddLine(Vec2 from, Vec2 to, f32 width, const Rect& uv) {
    const Vec2 along = to - from;
    AddSprite((from + to) * 0.5f, {Vec2Length(along) / 2, width / 2}, std::atan2(along.y, along.x), uv);
}

HandlePtr<HGrModel> UiMesh::CreateModel(HGrMaterial material) const {
    ASSERT(!IsEmpty());
    const HandlePtr<HGrGeoset> geoset(GrGeosetCreate(u32(m_vertices.size()), GR_FVF_POSITION | GR_FVF_TEX0,
                                                     m_vertices.data(), u32(m_indices.size()), m_indices.data(), 0));
    const HGrGeometry geometry = geoset.get();
    HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
    GrModelSetLayer(model.get(), GR_LAYER_UI);
    GrTransPush(GR_TRANS_WORLD);
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    GrTransPop(GR_TRANS_WORLD, 1);
    return model;
}

void UiMesh::Draw(HFrame frame, HGrMaterial material, u32 layer, GrColor color) const {
    if (IsEmpty())
        return;
    const HandlePtr<HGrModel> owned = CreateModel(material);
    const HGrModel model = owned.get();
    GrModelSetColor(model, color);
    FrameAddModels(frame, 1, &model, layer);
}
