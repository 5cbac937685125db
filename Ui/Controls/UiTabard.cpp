#include "Ui/Controls/UiTabard.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/GuCli.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

#include <bit>
#include <memory>

namespace {

struct Key {
    u32 teamColor, style;
    std::optional<std::array<u32, 7>> design;
    auto operator<=>(const Key&) const = default;
};

// It takes long to draw one, so all frames that show the same share it.
class Picture {
public:
    static std::shared_ptr<Picture> Of(const Key& key) {
        static std::map<Key, std::weak_ptr<Picture>> pictures;
        std::erase_if(pictures, [](const auto& entry) { return entry.second.expired(); });
        std::shared_ptr<Picture> picture = pictures[key].lock();
        if (!picture)
            pictures[key] = picture = std::make_shared<Picture>(key);
        return picture;
    }
    explicit Picture(const Key& key) : m_key(key) {}

    HGrMaterial Material() {
        if (!m_material)
            Make();
        return m_material.get();
    }

private:
    void Make() {
        constexpr u32 clamped = GR_LAYER_CLAMPED, flat = GR_MATERIAL_FLAT, shade = GR_BLEND_MODULATE;
        constexpr u32 asItIs = 0x10, unpackCoverage = 1;
        const u32 resolution = m_key.style & UI_TABARD_LARGE ? COMPOSITE_FULL : COMPOSITE_HALF;
        const GuildTabard design = m_key.design ? std::bit_cast<GuildTabard>(*m_key.design) : GuildTabard();
        const HandlePtr<HGrTexture> cloth(CompositeCreateEmblemTexture(resolution));
        CompositeDrawEmblem(cloth.get(), resolution, m_key.design || !m_key.teamColor ? &design : nullptr,
                            m_key.teamColor);
        GrTextureUnpack(cloth.get(), unpackCoverage);
        if (!(m_key.style & UI_TABARD_FOLDS))
            return void(m_material = UiMaterialFromTexture(cloth.get()));

        const HandlePtr<HGrTexture> folds(GrTextureCreateFromFile(FileIdToName(UI_FILE_TABARD_FOLDS), asItIs));
        const HGrTexture textures[] = {cloth.get(), folds.get()};
        const u32 blends[] = {UI_BLEND_OVER, shade};
        const u32 flags[] = {GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA | clamped,
                             clamped};
        m_material.reset(GrMaterialCreate(std::size(textures), textures, blends, flags, nullptr, nullptr, flat, 0));
    }

    Key m_key;
    UiMaterial m_material;
};

class CTabardView : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        FrameSetMouseFlags(frame, 0, ~0u);
        if (param && !FrameTestStyle(frame, UI_TABARD_OWN_GUILD))
            Set(param, {});
        ShowOwn({}, {});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 widest = 64;
        const f32 width = std::min({measure.width, widest, measure.height / 2});
        *measure.size = {width, 2 * width};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (!m_picture || !UiIsBuilding(content, layer))
            return;
        const FrameRect& all = content.client;
        const f32 half = std::min(all.Width(), all.Height() / 2) / 2;
        const f32 x = (all.left + all.right) / 2, y = (all.bottom + all.top) / 2;
        UiTabardDrawUpright(frame, {x - half, y - 2 * half, x + half, y + 2 * half}, m_picture->Material(), layer);
    }

    intptr_t Set(FrameArg a, FrameArg) {
        const auto& tabard = a.Ref<const UiTabard>();
        Key key = {tabard.teamColor, 0};
        for (u32 style : {UI_TABARD_LARGE, UI_TABARD_FOLDS})
            key.style |= FrameTestStyle(frame, style) ? style : 0;
        if (tabard.design)
            key.design = std::bit_cast<std::array<u32, 7>>(*tabard.design);
        m_picture = Picture::Of(key);
        FrameInvalidate(frame);
        return 0;
    }
    intptr_t ShowOwn(FrameArg, FrameArg) {
        const UiTabard own = {0, GuCliGetGuildTabard(0)};
        return own.design && FrameTestStyle(frame, UI_TABARD_OWN_GUILD) ? Set(&own, {}) : 0;
    }
    static constexpr UiMessage<CTabardView> MESSAGES[] = {{UI_TABARD_SET, &CTabardView::Set},
                                                          {UI_MSG_GUILD_REFRESH, &CTabardView::ShowOwn}};

private:
    std::shared_ptr<Picture> m_picture;
};

}  // namespace

intptr_t UiTabardViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTabardView>(msg, a, b); }

void UiTabardDrawUpright(HFrame frame, const FrameRect& rect, HGrMaterial material, u32 layer) {
    UiMesh mesh;
    mesh.AddQuad({{rect.left, rect.bottom}, {0, 0}}, {{rect.right, rect.bottom}, {0, 1}},
                 {{rect.right, rect.top}, {1, 1}}, {{rect.left, rect.top}, {1, 0}});
    mesh.Draw(frame, material, layer);
}
