/*
 * Shows a guild's tabard in a frame, with its image shared between frames that look the same. A
 * view turns its UiTabard and its style into a key and gets the image for that key from a cache.
 * The image draws its texture and material only when a view first builds its content. Views with
 * the style for the player's own guild ignore the create parameter and take the design from the
 * client, at creation and again after each guild refresh.
 */
#include "Ui/Controls/UiTabard.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgUnpack.h"
#include "Game/Client/GuCli.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

#include <bit>
#include <memory>

namespace {

using TabardWords = std::array<u32, 7>;           // a GuildTabard as numbers, which can be compared
// Everything that affects the image must be part of this key, or frames with different tabards
// would share one image. The map in GetShared orders its entries by the comparison below.
struct TabardKey {
    u32 teamColor, style;
    std::optional<TabardWords> design;
    auto operator<=>(const TabardKey&) const = default;
};

// The image of a tabard. Drawing it is slow, so all frames with the same tabard share it.
class TabardImage {
public:
    static std::shared_ptr<TabardImage> GetShared(const TabardKey& key) {
        static std::map<TabardKey, std::weak_ptr<TabardImage>> images;
        // The map holds weak pointers, so an image lives only as long as a view uses it. This
        // removes the entries left behind by destroyed images, which would otherwise pile up.
        std::erase_if(images, [](const auto& entry) { return entry.second.expired(); });
        std::shared_ptr<TabardImage> image = images[key].lock();
        if (!image)
            images[key] = image = std::make_shared<TabardImage>(key);
        return image;
    }
    explicit TabardImage(const TabardKey& key) : m_key(key) {}

    // The image keeps ownership of the material, so the caller must hold on to the image while
    // using it.
    HGrMaterial GetMaterial() {
        if (!m_material)
            CreateMaterial();
        return m_material.get();
    }

private:
    // Draws the emblem on the cloth, and the folds over it if this style has them.
    void CreateMaterial() {
        const u32 resolution = m_key.style & UI_TABARD_LARGE ? COMPOSITE_FULL : COMPOSITE_HALF;
        const HandlePtr<HGrTexture> cloth(CompositeCreateEmblemTexture(resolution));
        DrawEmblem(cloth.get(), resolution);
        GrTextureUnpack(cloth.get(), IMG_UNPACK_LOW);     // the lower half of the alpha channel is the opacity
        if (m_key.style & UI_TABARD_FOLDS)
            m_material = CreateMaterialWithFolds(cloth.get());
        else
            m_material = UiMaterialFromTexture(cloth.get());
    }
    // Draws the guild's design. Tabards without one are plain: in the colour of the team or, without a team, in the
    // colour of an empty design.
    void DrawEmblem(HGrTexture cloth, u32 resolution) const {
        if (m_key.design) {
            const auto design = std::bit_cast<GuildTabard>(*m_key.design);
            CompositeDrawEmblem(cloth, resolution, &design, m_key.teamColor);
        } else if (m_key.teamColor) {
            CompositeDrawEmblem(cloth, resolution, nullptr, m_key.teamColor);
        } else {
            // Unlike the null design used for a team's plain cloth, this passes an actual design
            // whose fields are all zero.
            const GuildTabard emptyDesign = {};
            CompositeDrawEmblem(cloth, resolution, &emptyDesign, m_key.teamColor);
        }
    }
    // The material has two layers: the cloth, and a texture that shades it.
    static UiMaterial CreateMaterialWithFolds(HGrTexture cloth) {
        constexpr u32 fixedDetail = 0x10;
        const HandlePtr<HGrTexture> folds(GrTextureCreateFromFile(FileIdToName(UI_FILE_TABARD_FOLDS), fixedDetail));
        // The three arrays run in parallel: index 0 is the cloth, index 1 the folds. A further
        // layer needs an entry in each, as the count comes from this one.
        const HGrTexture textures[] = {cloth, folds.get()};
        const u32 blends[] = {UI_BLEND_OVER, GR_BLEND_MODULATE};
        const u32 clothFlags =
            GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_CLAMPED;
        const u32 layerFlags[] = {clothFlags, GR_LAYER_CLAMPED};
        constexpr u32 sortOrder = 0;
        return UiMaterial(GrMaterialCreate(std::size(textures), textures, blends, layerFlags, nullptr, nullptr,
                                           GR_MATERIAL_FLAT, sortOrder));
    }

    TabardKey m_key;
    UiMaterial m_material;
};

class CTabardView : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTabardView::Set>(UI_TABARD_SET), On<&CTabardView::ShowGuildTabard>(UI_MSG_GUILD_REFRESH),
        };
    }

    void OnCreate(FrameArg param) override {
        UiIgnoreMouse(frame);
        if (param && !FrameTestStyle(frame, UI_TABARD_OWN_GUILD))
            Set(param.Ref<const UiTabard>());
        // Does nothing without the style for the own guild. A view with neither that style nor a
        // parameter has no image and draws nothing until UI_TABARD_SET arrives.
        ShowGuildTabard();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 maxWidth = 64;
        // Takes the largest width that fits at a ratio of 1:2. An offer of 200 x 100 gives
        // min(200, 64, 50) = 50, so the size is 50 x 100.
        const f32 width = std::min({measure.width, maxWidth, measure.height / 2});
        *measure.size = {width, 2 * width};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (!m_image || !UiIsBuilding(content, layer))
            return;
        const FrameRect& client = content.client;
        // The frame may have another shape than the measured one, so the tabard is fitted again
        // and centred. A client area of 100 x 120 gives a half width of 30, and thus a quad of 60
        // x 120.
        const f32 halfWidth = std::min(client.Width(), client.Height() / 2) / 2;
        const f32 x = (client.left + client.right) / 2, y = (client.bottom + client.top) / 2;
        UiTabardDrawUpright(frame, {x - halfWidth, y - 2 * halfWidth, x + halfWidth, y + 2 * halfWidth},
                            m_image->GetMaterial(), layer);
    }

    void Set(const UiTabard& tabard) {
        TabardKey key = {.teamColor = tabard.teamColor, .style = 0};
        // Only the styles that change the image go into the key, so a view of the own guild can
        // share its image with other views.
        for (u32 style : {UI_TABARD_LARGE, UI_TABARD_FOLDS})
            if (FrameTestStyle(frame, style))
                key.style |= style;
        if (tabard.design)
            key.design = std::bit_cast<TabardWords>(*tabard.design);
        // The view still holds its old image during the lookup. Setting the same tabard again
        // therefore finds that image alive and doesn't draw it anew.
        m_image = TabardImage::GetShared(key);
        FrameInvalidate(frame);
    }
    void ShowGuildTabard() {
        const UiTabard tabard = {0, GuCliGetGuildTabard(0)};
        // Without a design, the view keeps what it showed before.
        if (tabard.design && FrameTestStyle(frame, UI_TABARD_OWN_GUILD))
            Set(tabard);
    }

private:
    std::shared_ptr<TabardImage> m_image;
};

}  // namespace

intptr_t UiTabardViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTabardView>(msg, a, b); }

void UiTabardDrawUpright(HFrame frame, const FrameRect& rect, HGrMaterial material, u32 layer) {
    UiMesh mesh;
    // The second pair of each corner is the texture coordinate. The first coordinate grows from
    // the bottom to the top and the second from left to right, so the upper edge of the rectangle
    // shows the texture's right edge, where the top of the cape is stored.
    mesh.AddQuad({{rect.left, rect.bottom}, {0, 0}}, {{rect.right, rect.bottom}, {0, 1}},
                 {{rect.right, rect.top}, {1, 1}}, {{rect.left, rect.top}, {1, 0}});
    mesh.Draw(frame, material, layer);
}
