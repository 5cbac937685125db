#include "Ui/Game/Map/GmMapCtlLocationTag.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstGuild.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/Game/Map/GmMapTagRules.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

#include <algorithm>

namespace {

// Flags for textures that are always loaded at full detail and that GrTextureAdjust can change. The first is for
// textures with a single mip level.
constexpr u32 TEXTURE_DYNAMIC_SINGLE = 0x70, TEXTURE_DYNAMIC = 0x50;

// An image that is part of the icon, ready to be drawn.
struct LayerSprite {
    UiMaterial material;                          // may be null
    Vec2 size, visible, anchor;                   // as in TagImage
    Rect uv = UI_WHOLE_TEXTURE;
    f32  angle = 0;
    bool pulses = false;
};

Vec2 ToVec(const ImgSize& size) { return {f32(size.width), f32(size.height)}; }

// Makes an image in the colour of the side that the map belongs to.
UiMaterial MakeSideColorMaterial(u32 file, u32 map) {
    const u32 side = MapGetGuildMapState(map);
    const ColorTransform tint = ConstColorGetTeamTint(side < 2 ? side + 1 : 5);
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), TEXTURE_DYNAMIC_SINGLE));
    GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
    return UiMaterialFromTexture(texture.get());
}

// Makes the emblem of the guild that holds the map. Returns null if there is none.
UiMaterial MakeEmblemMaterial(u32 map, bool isHovered) {
    constexpr u32 unpackCoverage = 1;
    const GuildHallRecord* holder = GuCliFindHallRecord(map);
    const u32 file = holder ? ConstGuildGetEmblem(holder->tabard.symbol) : 0;
    if (!file)
        return {};
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), TEXTURE_DYNAMIC));
    GrTextureUnpack(texture.get(), unpackCoverage);
    GrTextureAdjust(texture.get(), isHovered ? 0.9f : 0.7f, 1, 0, 0, 1);
    return UiMaterialFromTexture(texture.get());
}

LayerSprite MakePlaceholder(bool isHovered) {
    const GrColor color = isHovered ? 0xFFFF00FF : 0xFFB000B0;
    return {.material = UiMaterialFromColor(color), .size = {64, 64}, .visible = {64, 64}, .anchor = {32, 32}};
}

LayerSprite MakeEmblem(u32 map, bool isHovered) {
    return {
        .material = MakeEmblemMaterial(map, isHovered),
        .size = {24, 24},
        .visible = {24, 24},
        .anchor = {12, 12},
        .angle = PI / 2,                          // emblems are stored rotated by 90 degrees
    };
}

// Makes a sprite from a cell of an image file.
LayerSprite MakeImage(const TagLayer& layer, u32 map) {
    const TagImage image = LocationTagGetImage(layer.image);
    UiMaterial material;
    if (layer.kind == TagLayer::GUILD_COLOR)
        material = MakeSideColorMaterial(image.file, map);
    else
        material = UiMaterialFromFile(image.file, image.isGlow ? UI_BLEND_ADD : UI_BLEND_OVER);
    return {
        .material = std::move(material),
        .size = ToVec(image.cell),
        .visible = ToVec(image.visible),
        .anchor = {f32(image.anchorX), f32(image.anchorY)},
        .uv = UiSheet{image.file, image.texture, image.cell}.Uv(layer.cell),
        .pulses = layer.pulses,
    };
}

LayerSprite MakeSprite(const TagLayer& layer, u32 map) {
    const bool isHovered = layer.cell != 0;       // holds for the two types of layer that have no cells
    switch (layer.kind) {
    case TagLayer::PLACEHOLDER: return MakePlaceholder(isHovered);
    case TagLayer::GUILD_EMBLEM: return MakeEmblem(map, isHovered);
    default: return MakeImage(layer, map);
    }
}

class CTagIcon : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTagIcon::OnHitTest>(FRAME_MSG_HIT_CLIENT), On<&CTagIcon::SetOverview>(LOCATION_TAG_SET_OVERVIEW),
            On<&CTagIcon::OnHolderChanged>(UI_MSG_FRONTIER_CHANGED),
            On<&CTagIcon::Rebuild>(UI_MSG_PARTY_MODE, UI_MSG_QUEST_REMOVED, UI_MSG_MAP_STATUS_LIST,
                                   UI_MSG_MAP_STATUS_FLAGS),
        };
    }

    void OnCreate(FrameArg map) override {
        m_map = map.U32();
        if (MapGetLocationState(m_map).canTravel)
            FrameSetCursorByName(frame, FileIdToName(MAP_CURSOR_TRAVEL), {});
        RegisterMessages({FRAME_MSG_DRAW});
        Rebuild();
    }
    void OnMouseOver(bool) override { Rebuild(); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft)
            FrameNotifyParent(frame, press.doubleClick ? LOCATION_TAG_NOTIFY_DOUBLE_CLICK : LOCATION_TAG_NOTIFY_CLICK);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        for (const LayerSprite& sprite : m_sprites)
            *measure.size = {std::max(measure.size->width, sprite.visible.x),
                             std::max(measure.size->height, sprite.visible.y)};
    }
    void OnRender(f32 seconds) override {
        m_pulseSeconds = std::fmod(m_pulseSeconds + seconds, RISE_SECONDS + FALL_SECONDS);
        if (std::ranges::any_of(m_sprites, &LayerSprite::pulses))
            FrameInvalidate(frame);
    }
    // The sprites may be larger than the frame, which only covers what can be clicked.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 3;
        if (!UiIsBuilding(content, layer))
            return;
        const f32 pulseOpacity = GetPulseOpacity();
        const Vec2 centre = FrameSnapPointToPixel({content.width / 2, content.height / 2});
        for (const LayerSprite& sprite : m_sprites) {
            if (!sprite.material)
                continue;
            const Vec2 lowerLeft = centre - sprite.anchor;
            const Vec2 halfSize = sprite.size * 0.5f;
            UiMesh mesh;
            mesh.AddSprite(lowerLeft + halfSize, halfSize, sprite.angle, sprite.uv);
            const f32 opacity = sprite.pulses ? pulseOpacity : 1;
            mesh.Draw(frame, sprite.material.get(), layer, UiApplyOpacity(UI_WHITE, opacity));
        }
    }

    // While the map is zoomed out, only gateways and ports can be clicked.
    void OnHitTest(const FrameHitTestMsg& test) {
        const bool isGateway = ConstMissionGet(m_map).flags & (MAP_REDIRECTS | MAP_PORT);
        if (GmApiMapCategory(m_map) == MAP_KIND_EXPLORABLE_AREA || (m_isOverview && !isGateway))
            *test.result = FRAME_HIT_NOTHING;
    }
    void SetOverview(bool isOverview) {
        m_isOverview = isOverview;
        Rebuild();
    }
    void OnHolderChanged() {
        m_layers.clear();                         // even if the layers stay the same, their colours have changed
        Rebuild();
    }
    // Creates the images of the icon again if they have changed.
    void Rebuild() {
        TagFacts facts = LocationTagGetFacts(m_map);
        facts.isOverview = m_isOverview;
        facts.isHovered = FrameIsMouseOver(frame);
        std::vector<TagLayer> layers = LocationTagBuildLayers(facts);
        if (layers == m_layers)
            return;
        std::vector<LayerSprite> sprites;         // m_sprites keeps shared textures loaded until the new ones exist
        for (const TagLayer& layer : layers)
            sprites.push_back(MakeSprite(layer, m_map));
        m_layers = std::move(layers);
        m_sprites = std::move(sprites);
        FrameInvalidate(frame);
        FrameUpdateSize(frame);
    }

private:
    static constexpr f32 RISE_SECONDS = 0.2f, FALL_SECONDS = 1.1f;    // of a pulse

    // The opacity quickly rises, and slowly falls again.
    f32 GetPulseOpacity() const {
        constexpr f32 lowest = 0.2f, highest = 0.5f;
        const bool isRising = m_pulseSeconds < RISE_SECONDS;
        const f32 brightness =
            isRising ? m_pulseSeconds / RISE_SECONDS : 1 - (m_pulseSeconds - RISE_SECONDS) / FALL_SECONDS;
        return std::lerp(lowest, highest, brightness);
    }

    u32  m_map = MAP_NONE;
    bool m_isOverview = false;
    f32  m_pulseSeconds = RandomFloat() * (RISE_SECONDS + FALL_SECONDS);    // random, so that icons don't pulse in step
    std::vector<TagLayer> m_layers;
    std::vector<LayerSprite> m_sprites;
};

class CLocationTag : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLocationTag::SetOverview>(LOCATION_TAG_SET_OVERVIEW), On<&CLocationTag::UpdateIcon>(UI_MSG_PARTY_MODE),
            On<&CLocationTag::UpdateLabelColor>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_MARKER_MOVED,
                                                UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_REMOVED, UI_MSG_QUEST_CLEARED),
        };
    }

    void OnCreate(FrameArg map) override {
        m_map = map.U32();
        UiIgnoreMouse(frame);
        if (const MapLocationState state = MapGetLocationState(m_map); state.hasLabel) {
            HFrame label = AddText(CHILD_LABEL, GetName(), CTL_TEXT_SINGLE_LINE);
            UiStyleText(label, state.hasIcon ? UI_FONT_HEADING : UI_FONT_LABEL, {}, FONT_OUTLINE);
            FrameSetPriority(label, 1);
        }
        UpdateIcon();
        UpdateLabelColor();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_ICON && notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const FrameSize label = GetChildSize(CHILD_LABEL), icon = GetChildSize(CHILD_ICON);
        if (Child(CHILD_LABEL))
            FrameSetRect(Child(CHILD_LABEL), {(client.width - label.width) / 2, 0}, label);
        if (Child(CHILD_ICON))
            FrameSetRect(Child(CHILD_ICON), {(client.width - icon.width) / 2, label.height}, icon);
    }
    // Leaves as much space above the icon as the name needs below it, so that the icon is in the centre.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const FrameSize label = GetChildSize(CHILD_LABEL);
        const FrameSize icon = GetChildSize(CHILD_ICON);
        if (Child(CHILD_ICON))
            *measure.size = {std::max(icon.width, label.width), icon.height + 2 * label.height};
        else
            *measure.size = label;
    }

    void SetOverview(bool isOverview) {
        m_isOverview = isOverview;
        if (Child(CHILD_LABEL))
            FrameShow(Child(CHILD_LABEL), !m_isOverview);
        Send(CHILD_ICON, LOCATION_TAG_SET_OVERVIEW, isOverview);
    }
    // Adds or removes the icon. In hard mode, areas that can be cleared of enemies have an icon, even if they have none
    // in normal mode.
    void UpdateIcon() {
        const MapLocationState state = MapGetLocationState(m_map);
        if (!state.hasIcon && !HasHardModeIcon()) {
            Close(CHILD_ICON);
            return;
        }
        if (Child(CHILD_ICON))
            return;
        HFrame icon = FrameCreate(frame, SIZES, CHILD_ICON, UiCtlInstance<CTagIcon>, m_map);
        FrameSendMessage(icon, LOCATION_TAG_SET_OVERVIEW, m_isOverview);
        if (state.hasIcon && !state.hasLabel)
            UiTipSetText(icon, GetName());        // the name isn't visible otherwise
    }
    bool HasHardModeIcon() const {
        const MapRecord& record = ConstMissionGet(m_map);
        const bool isHardMode = PyCliGetPartyMode();
        return isHardMode && record.kind == MAP_KIND_EXPLORABLE_AREA && record.flags & MAP_CAN_BE_CLEARED;
    }
    void UpdateLabelColor() {
        constexpr GrColor questColor = 0xFF00FF00;
        constexpr u32 mapWithoutTag = 837, entranceMap = 17;      // quests on the first one are marked on the second
        const u32 questMap = MapGetActiveQuestMap();
        const bool hasQuest = questMap == m_map || (m_map == entranceMap && questMap == mapWithoutTag);
        Send(CHILD_LABEL, CTL_TEXT_SET_COLOR, hasQuest ? &questColor : nullptr);
    }

private:
    enum : u32 { CHILD_ICON, CHILD_LABEL };
    const char16_t* GetName() const { return TextEncodeId(ConstMissionGet(m_map).name); }
    FrameSize GetChildSize(u32 id) const {
        return Child(id) ? FrameGetDesiredSize(Child(id), FrameGetScreenSize()) : FrameSize{};
    }

    u32  m_map = MAP_NONE;
    bool m_isOverview = false;
};

}  // namespace

intptr_t LocationTagProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLocationTag>(msg, a, b); }
