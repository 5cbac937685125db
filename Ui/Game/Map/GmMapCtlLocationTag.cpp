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

constexpr u32 TEXTURE_OWN_COPY = 0x70;

struct Picture {
    UiMaterial material;                          // may be null
    Vec2 size, visible, anchor;
    Rect uv = UI_WHOLE_TEXTURE;
    f32  angle = 0;
    bool pulses = false;
};

Vec2 ToVec(const ImgSize& size) { return {f32(size.width), f32(size.height)}; }

UiMaterial MakeSideColor(u32 file, u32 map) {
    const u32 side = MapGetGuildMapState(map);
    const ColorTransform tint = ConstColorGetTeamTint(side < 2 ? side + 1 : 5);
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), TEXTURE_OWN_COPY));
    GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
    return UiMaterialFromTexture(texture.get());
}

UiMaterial MakeEmblem(u32 map, bool isHovered) {
    constexpr u32 withLevels = 0x50;
    const GuildHallRecord* holder = GuCliFindHallRecord(map);
    const u32 file = holder ? ConstGuildGetEmblem(holder->tabard.symbol) : 0;
    if (!file)
        return {};
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), withLevels));
    GrTextureUnpack(texture.get(), 1);
    GrTextureAdjust(texture.get(), isHovered ? 0.9f : 0.7f, 1, 0, 0, 1);
    return UiMaterialFromTexture(texture.get());
}

Picture MakePicture(const TagLayer& layer, u32 map) {
    if (layer.kind == TagLayer::PLACEHOLDER)
        return {UiMaterialFromColor(layer.cell ? 0xFFFF00FF : 0xFFB000B0), {64, 64}, {64, 64}, {32, 32}};
    if (layer.kind == TagLayer::GUILD_EMBLEM)     // emblems are stored lying on their side
        return {MakeEmblem(map, layer.cell), {24, 24}, {24, 24}, {12, 12}, UI_WHOLE_TEXTURE,
                PI / 2};
    const TagImage image = LocationTagGetImage(layer.image);
    return {layer.kind == TagLayer::GUILD_COLOR
                ? MakeSideColor(image.file, map)
                : UiMaterialFromFile(image.file, image.isGlow ? UI_BLEND_ADD : UI_BLEND_OVER),
            ToVec(image.cell),
            ToVec(image.visible),
            {f32(image.anchorX), f32(image.anchorY)},
            UiSheet{image.file, image.texture, image.cell}.Uv(layer.cell),
            0,
            layer.pulses};
}

class CTagIcon : public CUiPage {
public:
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
        for (const Picture& picture : m_pictures)
            *measure.size = {std::max(measure.size->width, picture.visible.x),
                             std::max(measure.size->height, picture.visible.y)};
    }
    void OnRender(f32 seconds) override {
        m_pulse = std::fmod(m_pulse + seconds, RISE + FALL);
        if (std::ranges::any_of(m_pictures, &Picture::pulses))
            FrameInvalidate(frame);
    }
    // The pictures are larger than the frame, which is only what can be clicked.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 3;
        if (!UiIsBuilding(content, layer))
            return;
        const f32 glow = std::lerp(0.2f, 0.5f, m_pulse < RISE ? m_pulse / RISE : 1 - (m_pulse - RISE) / FALL);
        const Vec2 middle = FrameSnapPointToPixel({content.width / 2, content.height / 2});
        for (const Picture& picture : m_pictures) {
            UiMesh mesh;
            mesh.AddSprite(middle - picture.anchor + picture.size * 0.5f, picture.size * 0.5f, picture.angle,
                           picture.uv);
            if (picture.material)
                mesh.Draw(frame, picture.material.get(), layer, UiApplyOpacity(UI_WHITE, picture.pulses ? glow : 1));
        }
    }

    void OnHitTest(FrameArg a) {
        const bool leadsAway = ConstMissionGet(m_map).flags & (MAP_REDIRECTS | MAP_PORT);
        if (GmApiMapCategory(m_map) == MAP_KIND_OPEN || (m_isOverview && !leadsAway))
            *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING;
    }
    void SetOverview(FrameArg a) {
        m_isOverview = bool(a);
        Rebuild();
    }
    void OnHolderChanged() {
        m_layers.clear();                         // the same layers have other colours now
        Rebuild();
    }
    void Rebuild() {
        TagFacts facts = LocationTagGetFacts(m_map);
        facts.isOverview = m_isOverview;
        facts.isHovered = FrameIsMouseOver(frame);
        std::vector<TagLayer> layers = LocationTagBuildLayers(facts);
        if (layers == m_layers)
            return;
        std::vector<Picture> pictures;            // the old ones keep shared textures loaded meanwhile
        for (const TagLayer& layer : layers)
            pictures.push_back(MakePicture(layer, m_map));
        m_layers = std::move(layers);
        m_pictures = std::move(pictures);
        FrameInvalidate(frame);
        FrameUpdateSize(frame);
    }
    static constexpr UiMessage<CTagIcon> MESSAGES[] = {
        {FRAME_MSG_HIT_CLIENT, &CTagIcon::OnHitTest},           {LOCATION_TAG_SET_OVERVIEW, &CTagIcon::SetOverview},
        {UI_MSG_FRONTIER_CHANGED, &CTagIcon::OnHolderChanged},  {UI_MSG_PARTY_MODE, &CTagIcon::Rebuild},
        {UI_MSG_QUEST_REMOVED, &CTagIcon::Rebuild},             {UI_MSG_MAP_STATUS_LIST, &CTagIcon::Rebuild},
        {UI_MSG_MAP_STATUS_FLAGS, &CTagIcon::Rebuild},
    };

private:
    static constexpr f32 RISE = 0.2f, FALL = 1.1f;                // seconds of a pulse

    u32  m_map = MAP_NONE;
    bool m_isOverview = false;
    f32  m_pulse = RandomFloat() * (RISE + FALL);                 // so that the icons of a continent are out of step
    std::vector<TagLayer> m_layers;
    std::vector<Picture> m_pictures;
};
intptr_t TagIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTagIcon>(msg, a, b); }

class CLocationTag : public CUiPage {
public:
    void OnCreate(FrameArg map) override {
        m_map = map.U32();
        UiIgnoreMouse(frame);
        if (const MapLocationState state = MapGetLocationState(m_map); state.hasLabel) {
            HFrame label = AddText(CHILD_LABEL, Name(), SIZES | CTL_TEXT_SINGLE_LINE);
            UiStyleText(label, state.hasIcon ? UI_FONT_HEADING : UI_FONT_LABEL, {}, FONT_OUTLINE);
            FrameSetPriority(label, 1);
        }
        UpdateIcon();
        ColorLabel();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_ICON && notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const FrameSize label = SizeOf(CHILD_LABEL), icon = SizeOf(CHILD_ICON);
        if (Child(CHILD_LABEL))
            FrameSetRect(Child(CHILD_LABEL), {(client.width - label.width) / 2, 0}, label);
        if (Child(CHILD_ICON))
            FrameSetRect(Child(CHILD_ICON), {(client.width - icon.width) / 2, label.height}, icon);
    }
    // As much room above the icon as the name takes below it keeps the icon in the middle.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const FrameSize label = SizeOf(CHILD_LABEL), icon = SizeOf(CHILD_ICON);
        *measure.size = Child(CHILD_ICON) ? FrameSize{std::max(icon.width, label.width), icon.height + 2 * label.height}
                                          : label;
    }

    intptr_t SetOverview(FrameArg a, FrameArg) {
        m_isOverview = bool(a);
        if (Child(CHILD_LABEL))
            FrameShow(Child(CHILD_LABEL), !m_isOverview);
        return Child(CHILD_ICON) ? Send(CHILD_ICON, LOCATION_TAG_SET_OVERVIEW, a) : 0;
    }
    void UpdateIcon() {
        const MapRecord& record = ConstMissionGet(m_map);
        const MapLocationState state = MapGetLocationState(m_map);
        if (!state.hasIcon &&
            !(record.kind == MAP_KIND_OPEN && record.flags & MAP_CAN_BE_CLEARED && PyCliGetPartyMode())) {
            Close(CHILD_ICON);
        } else if (!Child(CHILD_ICON)) {
            HFrame icon = FrameCreate(frame, SIZES, CHILD_ICON, TagIconProc, m_map);
            FrameSendMessage(icon, LOCATION_TAG_SET_OVERVIEW, m_isOverview);
            if (state.hasIcon && !state.hasLabel)
                UiTipSetText(icon, Name());
        }
    }
    void ColorLabel() {
        constexpr GrColor ofQuest = 0xFF00FF00;
        constexpr u32 standIn = 17, withoutTag = 837;             // quests in the second lead to the first
        const u32 goal = MapGetActiveQuestMap();
        if (Child(CHILD_LABEL))
            Send(CHILD_LABEL, CTL_TEXT_SET_COLOR,
                 goal == m_map || (m_map == standIn && goal == withoutTag) ? &ofQuest : nullptr);
    }
    static constexpr UiMessage<CLocationTag> MESSAGES[] = {
        {LOCATION_TAG_SET_OVERVIEW, &CLocationTag::SetOverview}, {UI_MSG_PARTY_MODE, &CLocationTag::UpdateIcon},
        UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_REMOVED,
        {UI_MSG_QUEST_CLEARED, &CLocationTag::ColorLabel},
    };

private:
    enum : u32 { CHILD_ICON, CHILD_LABEL };
    const char16_t* Name() const { return TextEncodeId(ConstMissionGet(m_map).name); }
    FrameSize SizeOf(u32 id) const {
        return Child(id) ? FrameGetDesiredSize(Child(id), FrameGetScreenSize()) : FrameSize{};
    }

    u32  m_map = MAP_NONE;
    bool m_isOverview = false;
};

}  // namespace

intptr_t LocationTagProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLocationTag>(msg, a, b); }
