#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Ui/Game/Skill/GmCtlTextureCache.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiIcon.h"
#include "Ui/UiPage.h"

namespace {

constexpr u32 BORDERS_FILE = 265556, DEFAULT_ICON_FILE = 265559;
constexpr u32 ICON_LAYER = 3;                       // may extend beyond the frame
constexpr u16 QUAD_INDICES[] = {0, 2, 1, 1, 2, 3};

// The child frames that are drawn over the icon. Later ones cover earlier ones.
enum Overlay : u32 {
    DOWNLOAD, INDICATOR, DURATION, ADRENALINE, RECHARGE, SELECTED, PENDING, USABLE, SUPPRESSED, ACTIVE, KEY,
    UNAVAILABLE, REPLACED, HOVER, CAPTURE,
};

struct Border {
    u32     cell;                                   // the next cell is for elite skills
    GrColor color;                                  // of the time bar
};
// Returns the border for the skill's type. Without `dependsOnType`, all skills have the same one.
Border GetBorder(u32 skill, bool dependsOnType) {
    enum : u32 {                                    // the cells between these are for elite skills
        CELL_PLAIN = 0, CELL_OTHER = 2, CELL_AILMENT = 4, CELL_BLESSING = 6, CELL_CURSE = 8, CELL_OWN_BLESSING = 10,
    };
    constexpr u32 professionWithOwnBlessings = 10;
    const SkillRecord& record = ConstSkillGet(skill);
    if (!skill)
        return {CELL_PLAIN, UI_WHITE};
    if (!dependsOnType)
        return {CELL_PLAIN, 0xFFC3C1BB};
    switch (record.type) {
    case SKILL_TYPE_CURSE: return {CELL_CURSE, 0xFFE93DB5};
    case SKILL_TYPE_AILMENT: return {CELL_AILMENT, 0xFFDFB13E};
    case SKILL_TYPE_BLESSING:
        if (record.profession == professionWithOwnBlessings)
            return {CELL_OWN_BLESSING, 0xFFBE9F49};
        return {CELL_BLESSING, 0xFFA8D438};
    default: return {CELL_OTHER, 0xFF4E9C49};
    }
}

HGrModel MakeModel(FvfWord format, const void* vertices, HGrMaterial material) {
    const HandlePtr<HGrGeoset> geoset(GrGeosetCreate(4, format, vertices, std::size(QUAD_INDICES), QUAD_INDICES, 0));
    const HGrGeometry parts[] = {geoset.get()};
    const HGrModel model = GrModelCreate(1, parts, &material, nullptr, nullptr);
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}

struct MaterialLayer {
    HGrTexture texture;
    s32 coordinates;                                // which of the model's texture coordinates it uses
    u32 sources;                                    // of colour and alpha
};
// Creates a material with two layers, of which the second one covers the first one where it is opaque.
HGrMaterial MakeLayeredMaterial(const MaterialLayer& lower, const MaterialLayer& upper) {
    constexpr u32 replace = GR_BLEND_REPLACE, byAlpha = GR_BLEND_BY_ALPHA;
    constexpr u32 layerFlags = GR_LAYER_CLAMPED | GR_LAYER_CONSTANT_ALPHA;
    const u32 layerCount = 2;
    const HGrTexture textures[] = {lower.texture, upper.texture};
    const s32 coordinates[] = {lower.coordinates, upper.coordinates};
    const u32 sources[] = {lower.sources, upper.sources};
    const s32 transforms[] = {0, 0};                // not used, because the layers have no GR_LAYER_TRANSFORMED
    const u32 flags[] = {layerFlags, layerFlags};
    const u32 colorOps[] = {byAlpha, byAlpha};
    const u32 alphaOps[] = {replace, replace};
    const GrStageArrays stages = {.passCount = 1,
                                  .passBlends = &byAlpha,
                                  .stagesPerPass = &layerCount,
                                  .stageCount = layerCount,
                                  .sourceMasks = sources,
                                  .textures = textures,
                                  .colorOps = colorOps,
                                  .alphaOps = alphaOps,
                                  .stageFlags = flags,
                                  .texArrays = coordinates,
                                  .transforms = transforms};
    return GrMaterialCreateFromStages(stages, GR_MATERIAL_FLAT, 0);
}

constexpr GrColor ICON_MODEL_COLOR = 0xFF000000;
// Creates the material of an icon with its border. Some icons store their brightness in the alpha channel, so a low
// alpha makes the icon black (ICON_MODEL_COLOR), not transparent. Only the model's own alpha makes it transparent.
HGrMaterial MakeMaterial(HGrTexture icon) {
    constexpr u32 fixedDetail = 0x10;               // the detail doesn't depend on the options
    constexpr u32 borderSources = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_CONSTANT_ALPHA;
    constexpr u32 iconSources = borderSources | GR_SOURCE_CONSTANT_COLOR << GR_SOURCE_SECOND;
    const HandlePtr<HGrTexture> borders(GrTextureCreateFromFile(FileIdToName(BORDERS_FILE), fixedDetail));
    return MakeLayeredMaterial({.texture = icon, .coordinates = 0, .sources = iconSources},
                               {.texture = borders.get(), .coordinates = 1, .sources = borderSources});
}

// Cells of the sheet with the icons for a skill's type
enum TypeIcon : s32 {
    TYPE_ICON_COMBO_1, TYPE_ICON_COMBO_2, TYPE_ICON_BLESSING, TYPE_ICON_COMBO_3, TYPE_ICON_CURSE,
    TYPE_ICON_WEAPON_SPELL,
};
// Returns the icon for the skill's step in a chain of attacks, or else for its type.
s32 GetTypeIcon(const SkillRecord& record) {
    switch (record.comboState) {
    case 1: return TYPE_ICON_COMBO_1;
    case 2: return TYPE_ICON_COMBO_2;
    case 3: return TYPE_ICON_COMBO_3;
    }
    switch (record.type) {
    case SKILL_TYPE_BLESSING: return TYPE_ICON_BLESSING;
    case SKILL_TYPE_CURSE: return TYPE_ICON_CURSE;
    case SKILL_TYPE_WEAPON_SPELL: return TYPE_ICON_WEAPON_SPELL;
    default: return SkIndicators::NONE;
    }
}

// The requirements that a skill can have for its target: a step in a chain of attacks (`marker`), or a state. If a
// skill has several, the icon shows the first one.
struct TargetRequirement {
    u32 bit, marker, state;
    s32 icon;
};
constexpr TargetRequirement TARGET_REQUIREMENTS[] = {
    {0x2, 1, 0, 0}, {0x4, 2, 0, 1}, {0x1, 3, 0, 3}, {0x8, 0, 0x80, 2}, {0x10, 0, 0x800, 4},
};

s32 GetTargetIcon(u32 requirements) {
    for (const auto& requirement : TARGET_REQUIREMENTS)
        if (requirements & requirement.bit)
            return requirement.icon;
    return SkIndicators::NONE;
}

bool MeetsRequirement(u32 target, const TargetRequirement& requirement) {
    if (requirement.marker)
        return AgentViewGetMarker(target) == requirement.marker;
    return AgentViewGetStateFlags(target) & requirement.state;
}
// Returns true if the player's target meets all these requirements of a skill. Only enemies and animals can meet any.
bool IsTargetSuitable(u32 requirements) {
    const u32 target = AgentViewGetEffectiveTarget();
    const u32 relation = AgentViewGetAllegiance(target);
    const bool isAttackable = relation == CHAR_RELATION_ANIMAL || relation == CHAR_RELATION_ENEMY;
    const bool isFoe = AgentViewGetKind(target) == AV_KIND_CHARACTER && isAttackable;
    for (const TargetRequirement& requirement : TARGET_REQUIREMENTS) {
        const bool isRequired = requirements & requirement.bit;
        if (isRequired && !(isFoe && MeetsRequirement(target, requirement)))
            return false;
    }
    return true;
}

// Returns the icon for a set of weapon types, which has one bit for each type.
s32 GetWeaponIcon(u32 weapons) {
    constexpr u32 anyMelee = 0xB9, anyRanged = 0x46;
    constexpr struct { u32 weapons; s32 icon; } icons[] = {{anyMelee, 5}, {anyRanged, 7}, {0x1, 3},  {0x2, 0}, {0x8, 4},
                                                           {0x10, 2},     {0x20, 8},      {0x40, 6}, {0x80, 1}};
    for (const auto& entry : icons)
        if ((weapons & entry.weapons) == entry.weapons)
            return entry.icon;
    return SkIndicators::NONE;
}

// Returns the bit of the weapon type that the agent holds, or 0.
u32 GetHeldWeapon(u32 agent) {
    constexpr struct { u32 itemType, bit; } types[] = {{2, 0x1},   {5, 0x2},  {15, 0x10}, {22, 0x4}, {26, 0x4},
                                                       {27, 0x80}, {32, 0x8}, {35, 0x20}, {36, 0x40}};
    bool isShown = false;
    const u32 item = ItCliGetEquippedItem(GmItemGetAgentItems(agent), EQUIP_MAIN_HAND, &isShown);
    for (const auto& type : types)
        if (isShown && ItCliGetItemInfo(item).type == type.itemType)
            return type.bit;
    return 0;
}

// Events that may change the indicators of an image.
constexpr u32 INDICATOR_EVENTS[] = {UI_MSG_AGENT_STATE, UI_MSG_AGENT_MARKER, UI_MSG_SELECTION_CHANGED,
                                    UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED};

class SkImage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&SkImage::IgnoreEventsUnlessLive>(FRAME_MSG_CREATED), On<&SkImage::GetModel>(SK_IMAGE_GET_MODEL),
            On<&SkImage::SetSkill>(SK_IMAGE_SET_SKILL), On<&SkImage::SetDim>(SK_IMAGE_SET_DIM),
            On<&SkImage::SetOwner>(SK_IMAGE_SET_OWNER), On<&SkImage::Celebrate>(SK_IMAGE_CELEBRATE),
            On<&SkImage::SetAdrenalineTime>(SK_IMAGE_SET_ADRENALINE_TIME),
            On<&SkImage::SetDuration>(SK_IMAGE_SET_DURATION), On<&SkImage::SetKey>(SK_IMAGE_SET_KEY),
            On<&SkImage::SetAdrenaline>(SK_IMAGE_SET_ADRENALINE), On<&SkImage::SetRecharge>(SK_IMAGE_SET_RECHARGE),
            On<&SkImage::SetPending>(SK_IMAGE_SET_PENDING),
            On<&SkImage::SetUnavailable>(SK_IMAGE_SET_UNAVAILABLE), On<&SkImage::SetUsable>(SK_IMAGE_SET_USABLE),
            On<&SkImage::SetSuppressed>(SK_IMAGE_SET_SUPPRESSED), On<&SkImage::SetReplaced>(SK_IMAGE_SET_REPLACED),
            On<&SkImage::SetHover>(SK_IMAGE_SET_HOVER), On<&SkImage::SetActive>(SK_IMAGE_SET_ACTIVE),
            On<&SkImage::SetSelected>(SK_IMAGE_SET_SELECTED), On<&SkImage::UpdateIndicators>(INDICATOR_EVENTS),
        };
    }

    void GetModel(FrameArg, SkImageModel& model) {
        constexpr FrameRect unitRect = {0, 0, 1, 1};
        model = {MakeIconModel(unitRect), unitRect};
    }
    void SetOwner(u32 owner) {
        m_owner = owner;
        UpdateIndicators();
    }
    void Celebrate() { AddOverlay(CAPTURE, GmCtlSkCaptureProc); }
    void SetAdrenalineTime(const f32& seconds) { Send(ADRENALINE, SK_ADRENALINE_SET_TIME, &seconds); }
    void SetKey(u32 key) {
        if (ToggleOverlay(KEY, key < EvtKeyCount, SkKeyProc))
            Send(KEY, SK_OVERLAY_SET_VALUE, key);
    }

    // Each of these affects whether the skill can be used. Some of their overlays hide others.
    void SetAdrenaline(const SkAdrenaline* adrenalineOrNone) {
        const auto [current, required] = adrenalineOrNone ? *adrenalineOrNone : SkAdrenaline{};
        if (ToggleOverlay(ADRENALINE, current < required, SkAdrenalineProc)) {
            const f32 fraction = f32(current) / f32(required);
            Send(ADRENALINE, SK_OVERLAY_SET_VALUE, &fraction);
        }
        UpdateOverlays();
    }
    void SetRecharge(const SkTime* timeOrNone) {
        if (ToggleOverlay(RECHARGE, IsRunning(timeOrNone), SkRechargeProc))
            Send(RECHARGE, SK_OVERLAY_SET_VALUE, timeOrNone);
        UpdateOverlays();
    }
    void SetPending(bool isPending) {
        ToggleOverlay(PENDING, isPending, SkPendingProc);
        UpdateOverlays();
    }
    void SetUnavailable(bool isUnavailable) {
        ToggleStaticOverlay(UNAVAILABLE, isUnavailable, SK_OVERLAY_UNAVAILABLE);
        UpdateOverlays();
    }
    void SetUsable(bool isUsable) {
        m_isUsable = isUsable;
        UpdateOverlays();
    }

    // Each of these shows or hides an overlay that is independent of the others.
    void SetSuppressed(bool isOn) { ToggleStaticOverlay(SUPPRESSED, isOn, SK_OVERLAY_SUPPRESSED); }
    void SetReplaced(bool isOn) { ToggleStaticOverlay(REPLACED, isOn, SK_OVERLAY_REPLACED); }
    void SetHover(bool isOn) { ToggleStaticOverlay(HOVER, isOn, SK_OVERLAY_HOVER); }
    void SetActive(bool isOn) { ToggleStaticOverlay(ACTIVE, isOn, SK_OVERLAY_ACTIVE); }
    void SetSelected(bool isOn) { ToggleStaticOverlay(SELECTED, isOn, SK_OVERLAY_SELECTED); }

    // Lists contain hundreds of images that only show a skill. To save time, these don't receive game events.
    void IgnoreEventsUnlessLive() {
        if (!HasStyle(SK_IMAGE_LIVE))
            for (u32 event : INDICATOR_EVENTS)
                FrameUnregisterMessage(frame, event);
    }

    void OnCreate(FrameArg) override {
        // Some graphics cards can't use compressed and uncompressed textures in the same pass. For these, all icons are
        // compressed.
        const u32 caps = GrDevGetSetting(nullptr, GR_SETTING_CAPS);
        m_cache = &SkImageIconCacheAddRef();
        if (!(caps & DX_CAP_PIXEL_SHADERS) || caps & DX_CAP_DIRECT3D_8)
            m_cache->SetConversion({{IMG_DXT1, {64, 64}}});
        m_cache->Acquire(m_file);
    }
    void OnDestroy() override {
        m_cache->Release(m_file);
        SkImageIconCacheRelease();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, ICON_LAYER))
            return;
        const HandlePtr<HGrModel> icon(MakeIconModel(content.client));
        const HGrModel models[] = {icon.get()};
        FrameAddModels(frame, 1, models, ICON_LAYER);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(RECHARGE, SK_RECHARGE_NOTIFY_DONE)) {
            Close(RECHARGE);
            UpdateOverlays();
        }
    }

private:
    static bool IsRunning(const SkTime* timeOrNone) { return timeOrNone && timeOrNone->remaining > 0; }

    void AddOverlay(Overlay id, FrameProc procedure, FrameArg param = {}) {
        FrameSetPriority(UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL, id, procedure, param)), s32(id));
    }
    // Creates or closes an overlay. Returns `isOn`.
    bool ToggleOverlay(Overlay id, bool isOn, FrameProc procedure, FrameArg param = {}) {
        if (!isOn)
            Close(id);
        else if (!Child(id))
            AddOverlay(id, procedure, param);
        return isOn;
    }
    void ToggleStaticOverlay(Overlay id, bool isOn, SkStaticOverlay overlay) {
        ToggleOverlay(id, isOn, SkStaticOverlayProc, overlay);
    }

    // A dimmed icon keeps a quarter of its saturation.
    HGrTexture GetTexture() {
        constexpr u32 notShared = 0x70;
        if (!m_isDim)
            return m_cache->Get(m_file);
        if (!m_dimIcon) {
            m_dimIcon.reset(GrTextureCreateFromFile(FileIdToName(m_file), notShared));
            GrTextureAdjust(m_dimIcon.get(), 0, 1, 0, 0.25f, 1);
        }
        return HandleDuplicate(m_dimIcon.get());
    }

    // Returns the texture coordinates of the border, with y = 0 at the top. The rectangle excludes half a texel on each
    // side, so that the neighbouring cells don't show.
    Rect GetBorderTexture() const {
        constexpr f32 textureSize = 256, cell = 56 / textureSize, halfTexel = 0.5f / textureSize;
        constexpr u32 columns = 4;
        const bool isElite = ConstSkillGet(m_skill).flags & SKILL_ELITE;
        u32 index = GetBorder(m_skill, HasStyle(SK_IMAGE_TYPE_BORDER)).cell;
        if (isElite)
            ++index;                                // each border is followed by the one for elite skills
        const f32 left = f32(index % columns) * cell + halfTexel;
        const f32 top = f32(index / columns) * cell + halfTexel;
        return {left, top, left + cell - 2 * halfTexel, top + cell - 2 * halfTexel};
    }
    // The model has two sets of texture coordinates: for the icon, without its outer margin, and for the border.
    HGrModel MakeIconModel(const FrameRect& rect) {
        constexpr f32 iconStart = 1.f / 16, iconEnd = 1 - iconStart;
        const auto [borderLeft, borderTop, borderRight, borderBottom] = GetBorderTexture();
        const struct { Vec3 position; Vec2 icon, border; } vertices[] = {
            {{rect.left, rect.bottom, 0}, {iconStart, iconEnd}, {borderLeft, borderBottom}},
            {{rect.right, rect.bottom, 0}, {iconEnd, iconEnd}, {borderRight, borderBottom}},
            {{rect.left, rect.top, 0}, {iconStart, iconStart}, {borderLeft, borderTop}},
            {{rect.right, rect.top, 0}, {iconEnd, iconStart}, {borderRight, borderTop}},
        };
        const HandlePtr<HGrTexture> texture(GetTexture());
        const HandlePtr<HGrMaterial> material(MakeMaterial(texture.get()));
        const HGrModel model = MakeModel(GR_FVF_POSITION | GR_FVF_TEX0 | GR_FVF_TEX1, vertices, material.get());
        GrModelSetColor(model, ICON_MODEL_COLOR);
        return model;
    }

    // Shows another skill's icon, and covers it while its file is being downloaded.
    void SetSkill(u32 skill) {
        if (m_skill == skill)
            return;
        m_skill = skill;
        const u32 file = skill ? UiApiGetSkillIconFile(skill) : 0;
        m_cache->Release(m_file);
        m_file = file ? file : DEFAULT_ICON_FILE;
        m_cache->Acquire(m_file);
        m_dimIcon.reset();
        Close(DOWNLOAD);
        if (file && !FileArchiveHasStream(nullptr, file, 0))
            AddOverlay(DOWNLOAD, SkDownloadProc, file);
        FrameInvalidate(frame);
        if (Child(DURATION))
            UpdateDurationColor();
        UpdateIndicators();
    }

    void SetDim(bool isDim) {
        if (m_isDim == isDim)
            return;
        m_isDim = isDim;
        FrameInvalidate(frame);
    }
    void SetDuration(const SkTime* timeOrNone) {
        if (!ToggleOverlay(DURATION, IsRunning(timeOrNone), SkDurationProc))
            return;
        UpdateDurationColor();
        Send(DURATION, SK_OVERLAY_SET_VALUE, timeOrNone);
    }
    void UpdateDurationColor() {
        const GrColor color = GetBorder(m_skill, HasStyle(SK_IMAGE_TYPE_BORDER)).color;
        Send(DURATION, SK_DURATION_SET_COLOR, color);
    }

    // Shows the icons of the skill's type and requirements. With SK_IMAGE_LIVE, leaves out the requirements that are
    // met.
    void UpdateIndicators() {
        const SkillRecord& record = ConstSkillGet(m_skill);
        const bool isLive = HasStyle(SK_IMAGE_LIVE);
        SkIndicators indicators = {.typeIcon = GetTypeIcon(record)};
        const u32 targetRequirements = record.typeValues[0];
        if (ShowsTarget(targetRequirements))
            indicators.targetIcon = GetTargetIcon(targetRequirements);
        const u32 requiredWeapons = record.typeValues[4];
        if (ShowsWeapon(requiredWeapons))
            indicators.weaponIcon = GetWeaponIcon(requiredWeapons);
        const bool hasRequirement =
            indicators.targetIcon != SkIndicators::NONE || indicators.weaponIcon != SkIndicators::NONE;
        m_hasUnmetRequirement = isLive && hasRequirement;
        indicators.hasUnmetRequirement = m_hasUnmetRequirement;
        if (ToggleOverlay(INDICATOR, indicators != SkIndicators{}, SkIndicatorProc))
            Send(INDICATOR, SK_OVERLAY_SET_VALUE, &indicators);
        UpdateOverlays();
    }
    // Only the skills of the player's character show which target they require.
    bool ShowsTarget(u32 requirements) const {
        const bool isOwn = m_owner && m_owner == CharCliGetOwnAgentId();
        if (!isOwn || !requirements)
            return false;
        const bool isMet = HasStyle(SK_IMAGE_LIVE) && IsTargetSuitable(requirements);
        return !isMet;
    }
    bool ShowsWeapon(u32 requiredWeapons) const {
        if (!HasStyle(SK_IMAGE_LIVE) || !m_owner || !requiredWeapons || MsCliIsObserving())
            return false;
        const bool isMet = requiredWeapons & GetHeldWeapon(m_owner);
        return !isMet;
    }

    // Shows or hides an overlay. Returns true if it exists and is visible now.
    bool ShowOverlay(Overlay id, bool isVisible) const {
        if (!Child(id))
            return false;
        FrameShow(Child(id), isVisible);
        return isVisible;
    }
    // Shows only the main reason why the skill can't be used. The exception is missing adrenaline, which is also
    // visible while the skill recharges.
    void UpdateOverlays() {
        const bool isUnavailable = Child(UNAVAILABLE);
        const bool isRecharging = ShowOverlay(RECHARGE, !isUnavailable);
        const bool isPending = ShowOverlay(PENDING, !isUnavailable && !isRecharging);
        const bool lacksAdrenaline = ShowOverlay(ADRENALINE, !isUnavailable && !isPending);
        const bool isBlocked = isUnavailable || isRecharging || isPending || lacksAdrenaline || m_hasUnmetRequirement;
        ToggleStaticOverlay(USABLE, m_isUsable && !isBlocked, SK_OVERLAY_USABLE);
    }

    GmCtlTextureCache* m_cache = nullptr;
    u32  m_skill = 0, m_owner = 0;
    u32  m_file = DEFAULT_ICON_FILE;
    HandlePtr<HGrTexture> m_dimIcon;                // created on first use
    bool m_isDim = false, m_isUsable = false, m_hasUnmetRequirement = false;
};

}  // namespace

intptr_t GmCtlSkImageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<SkImage>(msg, a, b); }

HGrModel SkImageMakeQuadModel(const FrameRect& rect, HGrMaterial material, Vec2 origin, FrameSize extent) {
    const Vec2 end = {origin.x + extent.width, origin.y + extent.height};
    const struct { Vec3 position; Vec2 texel; } vertices[] = {
        {{rect.left, rect.bottom, 0}, {origin.x, end.y}},
        {{rect.right, rect.bottom, 0}, end},
        {{rect.left, rect.top, 0}, origin},
        {{rect.right, rect.top, 0}, {end.x, origin.y}},
    };
    return MakeModel(GR_FVF_POSITION | GR_FVF_TEX0, vertices, material);
}

HFrame SkImageBeginDrag(HFrame source, const GmSkillDrag& drag, FrameSize size) {
    FrameDragCancel();
    FrameDetachFromCursor();
    const HFrame image = FrameAttachToCursor(0, GmCtlSkImageProc, {}, size, {size.width / 2, size.height / 2});
    FrameSendMessage(image, SK_IMAGE_SET_SKILL, drag.skill);
    FrameDragBegin(source, EvtButtonLeft, 0, GM_DRAG_SKILL, &drag, sizeof drag);
    return image;
}
