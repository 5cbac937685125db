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
constexpr u32 ICON_LAYER = 3;                       // may reach beyond the frame
constexpr u16 QUAD_INDICES[] = {0, 2, 1, 1, 2, 3};

// Children, from the lowest to the highest.
enum Overlay : u32 {
    DOWNLOAD, INDICATOR, DURATION, ADRENALINE, RECHARGE, SELECTED, PENDING, USABLE, SUPPRESSED, ACTIVE, KEY,
    UNAVAILABLE, REPLACED, HOVER, CAPTURE,
};

struct Border {
    u32     cell;                                   // the next one is that of an elite skill
    GrColor color;                                  // of the time bar
};
Border GetBorder(u32 skill, bool tellsType) {
    constexpr u32 professionWithOwnBlessings = 10;
    const SkillRecord& record = ConstSkillGet(skill);
    if (!skill || !tellsType)
        return {0, skill ? 0xFFC3C1BB : UI_WHITE};
    switch (record.type) {
    case SKILL_TYPE_CURSE: return {8, 0xFFE93DB5};
    case SKILL_TYPE_AILMENT: return {4, 0xFFDFB13E};
    case SKILL_TYPE_BLESSING:
        return record.profession == professionWithOwnBlessings ? Border{10, 0xFFBE9F49} : Border{6, 0xFFA8D438};
    default: return {2, 0xFF4E9C49};
    }
}

HGrModel MakeModel(FvfWord format, const void* vertices, HGrMaterial material) {
    const HandlePtr<HGrGeoset> geoset(GrGeosetCreate(4, format, vertices, std::size(QUAD_INDICES), QUAD_INDICES, 0));
    const HGrGeometry parts[] = {geoset.get()};
    const HGrModel model = GrModelCreate(1, parts, &material, nullptr, nullptr);
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}

// Icons may keep their brightness in their alpha: they are mixed by it with the model's colour, which is black. Over
// that lies the border by its own alpha. The whole is as opaque as the model.
constexpr GrColor ICON_MODEL_COLOR = 0xFF000000;
HGrMaterial MakeMaterial(HGrTexture icon) {
    constexpr u32 take = GR_BLEND_REPLACE, blend = GR_BLEND_BY_ALPHA;
    constexpr u32 clamped = GR_LAYER_CLAMPED, flat = GR_MATERIAL_FLAT;
    constexpr u32 sources = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_CONSTANT_ALPHA,
                  mixed = sources | GR_SOURCE_CONSTANT_COLOR << GR_SOURCE_SECOND,
                  flags = clamped | GR_LAYER_CONSTANT_ALPHA;
    const HandlePtr<HGrTexture> borders(GrTextureCreateFromFile(FileIdToName(BORDERS_FILE), 0x10));
    const u32 count = 2;
    const HGrTexture textures[] = {icon, borders.get()};
    const s32 coordinates[] = {0, 1}, transforms[] = {0, 0};
    const u32 stageSources[] = {mixed, sources}, stageFlags[] = {flags, flags};
    const u32 colorOps[] = {blend, blend}, alphaOps[] = {take, take};
    return GrMaterialCreateFromStages(
        {1, &blend, &count, count, stageSources, textures, colorOps, alphaOps, stageFlags, coordinates, transforms},
        flat, 0);
}

s32 NatureSign(const SkillRecord& record) {
    if (record.comboState >= 1 && record.comboState <= 3)
        return record.comboState == 3 ? 3 : record.comboState - 1;
    switch (record.type) {
    case SKILL_TYPE_BLESSING: return 2;
    case SKILL_TYPE_CURSE: return 4;
    case SKILL_TYPE_WEAPON_SPELL: return 5;
    default: return SkIndicators::NONE;
    }
}

// What a skill may ask of its target: a step of a chain of attacks, or a state. The first that it asks is shown.
constexpr struct { u32 bit, marker, state; s32 sign; } TARGET_NEEDS[] = {
    {0x2, 1, 0, 0}, {0x4, 2, 0, 1}, {0x1, 3, 0, 3}, {0x8, 0, 0x80, 2}, {0x10, 0, 0x800, 4},
};

s32 TargetSign(u32 needs) {
    const auto need = std::ranges::find_if(TARGET_NEEDS, [&](const auto& entry) { return needs & entry.bit; });
    return need == std::end(TARGET_NEEDS) ? SkIndicators::NONE : need->sign;
}

bool TargetMeets(u32 needs) {
    const u32 target = AgentViewGetEffectiveTarget(), side = AgentViewGetAllegiance(target);
    const bool isFoe = AgentViewGetKind(target) == AV_KIND_CHARACTER &&
                       (side == CHAR_RELATION_ANIMAL || side == CHAR_RELATION_ENEMY);
    return std::ranges::all_of(TARGET_NEEDS, [&](const auto& need) {
        return !(needs & need.bit) || (isFoe && (need.marker ? AgentViewGetMarker(target) == need.marker
                                                             : AgentViewGetStateFlags(target) & need.state));
    });
}

// Skills name weapons by a bit for each kind.
s32 WeaponSign(u32 weapons) {
    constexpr u32 anyMelee = 0xB9, anyRanged = 0x46;
    constexpr struct { u32 weapons; s32 sign; } signs[] = {{anyMelee, 5}, {anyRanged, 7}, {0x1, 3},  {0x2, 0}, {0x8, 4},
                                                           {0x10, 2},     {0x20, 8},      {0x40, 6}, {0x80, 1}};
    for (const auto& entry : signs)
        if ((weapons & entry.weapons) == entry.weapons)
            return entry.sign;
    return SkIndicators::NONE;
}

u32 HeldWeapon(u32 agent) {
    constexpr struct { u32 itemType, bit; } kinds[] = {{2, 0x1},   {5, 0x2},  {15, 0x10}, {22, 0x4}, {26, 0x4},
                                                       {27, 0x80}, {32, 0x8}, {35, 0x20}, {36, 0x40}};
    bool isShown = false;
    const u32 item = ItCliGetEquippedItem(GmItemGetAgentItems(agent), EQUIP_MAIN_HAND, &isShown);
    for (const auto& kind : kinds)
        if (isShown && ItCliGetItemInfo(item).type == kind.itemType)
            return kind.bit;
    return 0;
}

class SkImage : public CUiPage {
public:
    void OnMessage(u32 message, FrameArg a, FrameArg b) {
        switch (message) {
        case SK_IMAGE_CELEBRATE: Add(CAPTURE, GmCtlSkCaptureProc); return;
        case SK_IMAGE_GET_MODEL: b.Ref<SkImageModel>() = {MakeIcon({0, 0, 1, 1}), {0, 0, 1, 1}}; return;
        case SK_IMAGE_SET_SKILL: SetSkill(a.U32()); return;
        case SK_IMAGE_SET_OWNER:
            m_owner = a.U32();
            RefreshIndicators();
            return;
        case SK_IMAGE_SET_DIM:
            if (std::exchange(m_isDim, bool(a)) != bool(a))
                FrameInvalidate(frame);
            return;
        case SK_IMAGE_SET_ADRENALINE: SetAdrenaline(a ? a.Ref<SkAdrenaline>() : SkAdrenaline{}); return;
        case SK_IMAGE_SET_ADRENALINE_TIME:
            return void(Child(ADRENALINE) ? Send(ADRENALINE, SK_ADRENALINE_SET_TIME, a) : 0);
        case SK_IMAGE_SET_DURATION:
            if (Keep(DURATION, IsRunning(a), SkDurationProc)) {
                ColorDuration();
                Send(DURATION, SK_OVERLAY_SET_VALUE, a);
            }
            return;
        case SK_IMAGE_SET_RECHARGE:
            if (Keep(RECHARGE, IsRunning(a), SkRechargeProc))
                Send(RECHARGE, SK_OVERLAY_SET_VALUE, a);
            RefreshOverlays();
            return;
        case SK_IMAGE_SET_KEY:
            if (Keep(KEY, a.U32() < EvtKeyCount, SkKeyProc))
                Send(KEY, SK_OVERLAY_SET_VALUE, a);
            return;
        case SK_IMAGE_SET_PENDING:
            Keep(PENDING, bool(a), SkPendingProc);
            RefreshOverlays();
            return;
        case SK_IMAGE_SET_UNAVAILABLE:
            Keep(UNAVAILABLE, bool(a), SkStaticOverlayProc, SK_OVERLAY_UNAVAILABLE);
            RefreshOverlays();
            return;
        case SK_IMAGE_SET_USABLE:
            m_isUsable = bool(a);
            RefreshOverlays();
            return;
        case SK_IMAGE_SET_SUPPRESSED: return void(Keep(SUPPRESSED, bool(a), SkStaticOverlayProc, SK_OVERLAY_SUPPRESSED));
        case SK_IMAGE_SET_REPLACED: return void(Keep(REPLACED, bool(a), SkStaticOverlayProc, SK_OVERLAY_REPLACED));
        case SK_IMAGE_SET_HOVER: return void(Keep(HOVER, bool(a), SkStaticOverlayProc, SK_OVERLAY_HOVER));
        case SK_IMAGE_SET_ACTIVE: return void(Keep(ACTIVE, bool(a), SkStaticOverlayProc, SK_OVERLAY_ACTIVE));
        case SK_IMAGE_SET_SELECTED: return void(Keep(SELECTED, bool(a), SkStaticOverlayProc, SK_OVERLAY_SELECTED));

        case UI_MSG_AGENT_STATE:
        case UI_MSG_AGENT_STATUS:
        case UI_MSG_SELECTION_CHANGED:
        case UI_MSG_ITEM_EQUIPPED:
        case UI_MSG_ITEM_UNEQUIPPED: RefreshIndicators(); return;
        }
    }
    // There are hundreds that only show a skill.
    void FollowIfLive() {
        constexpr u32 events[] = {UI_MSG_AGENT_STATE, UI_MSG_AGENT_STATUS, UI_MSG_SELECTION_CHANGED,
                                  UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED};
        if (!HasStyle(SK_IMAGE_LIVE))
            for (u32 event : events)
                FrameUnregisterMessage(frame, event);
    }
    static constexpr UiMessage<SkImage> MESSAGES[] = {
        {FRAME_MSG_CREATED, &SkImage::FollowIfLive},
        SK_IMAGE_CELEBRATE, SK_IMAGE_GET_MODEL, SK_IMAGE_SET_SKILL, SK_IMAGE_SET_OWNER, SK_IMAGE_SET_DIM,
        SK_IMAGE_SET_ADRENALINE, SK_IMAGE_SET_ADRENALINE_TIME, SK_IMAGE_SET_DURATION, SK_IMAGE_SET_RECHARGE,
        SK_IMAGE_SET_KEY, SK_IMAGE_SET_PENDING, SK_IMAGE_SET_UNAVAILABLE, SK_IMAGE_SET_USABLE,
        SK_IMAGE_SET_SUPPRESSED, SK_IMAGE_SET_REPLACED, SK_IMAGE_SET_HOVER, SK_IMAGE_SET_ACTIVE,
        SK_IMAGE_SET_SELECTED, UI_MSG_AGENT_STATE, UI_MSG_AGENT_STATUS, UI_MSG_SELECTION_CHANGED,
        UI_MSG_ITEM_EQUIPPED, {UI_MSG_ITEM_UNEQUIPPED, &SkImage::OnMessage},
    };

    void OnCreate(FrameArg) override {
        // Cards that can't mix plain and packed textures in one pass get all icons packed.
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
        const HandlePtr<HGrModel> icon(MakeIcon(content.client));
        const HGrModel models[] = {icon.get()};
        FrameAddModels(frame, 1, models, ICON_LAYER);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == RECHARGE && notify.code == SK_RECHARGE_NOTIFY_DONE) {
            Close(RECHARGE);
            RefreshOverlays();
        }
    }

private:
    static bool IsRunning(FrameArg time) { return time && time.Ref<SkTime>().remaining > 0; }

    void Add(Overlay id, FrameProc procedure, FrameArg param = {}) {
        FrameSetPriority(UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL, id, procedure, param)), s32(id));
    }
    bool Keep(Overlay id, bool isWanted, FrameProc procedure, FrameArg param = {}) {
        if (!isWanted)
            Close(id);
        else if (!Child(id))
            Add(id, procedure, param);
        return isWanted;
    }

    // A dimmed icon keeps a quarter of its colour.
    HGrTexture GetTexture() {
        constexpr u32 ownCopy = 0x70;
        if (!m_isDim)
            return m_cache->Get(m_file);
        if (!m_dimIcon) {
            m_dimIcon.reset(GrTextureCreateFromFile(FileIdToName(m_file), ownCopy));
            GrTextureAdjust(m_dimIcon.get(), 0, 1, 0, 0.25f, 1);
        }
        return HandleDuplicate(m_dimIcon.get());
    }

    HGrModel MakeIcon(const FrameRect& rect) {
        constexpr f32 margin = 1.f / 16, cell = 56.f / 256, halfTexel = 0.5f / 256;
        constexpr u32 columns = 4;
        const u32 border = GetBorder(m_skill, HasStyle(SK_IMAGE_TYPE_BORDER)).cell +
                           (ConstSkillGet(m_skill).flags & SKILL_ELITE ? 1 : 0);
        const Vec2 from = {f32(border % columns) * cell + halfTexel, f32(border / columns) * cell + halfTexel};
        const Vec2 to = {from.x + cell - 2 * halfTexel, from.y + cell - 2 * halfTexel};
        const struct { Vec3 position; Vec2 icon, border; } vertices[] = {
            {{rect.left, rect.bottom, 0}, {margin, 1 - margin}, {from.x, to.y}},
            {{rect.right, rect.bottom, 0}, {1 - margin, 1 - margin}, to},
            {{rect.left, rect.top, 0}, {margin, margin}, from},
            {{rect.right, rect.top, 0}, {1 - margin, margin}, {to.x, from.y}},
        };
        const HandlePtr<HGrTexture> texture(GetTexture());
        const HandlePtr<HGrMaterial> material(MakeMaterial(texture.get()));
        const HGrModel model = MakeModel(GR_FVF_POSITION | GR_FVF_TEX0 | GR_FVF_TEX1, vertices, material.get());
        GrModelSetColor(model, ICON_MODEL_COLOR);
        return model;
    }

    void SetSkill(u32 skill) {
        if (std::exchange(m_skill, skill) == skill)
            return;
        const u32 file = skill ? UiApiGetSkillIconFile(skill) : 0;
        m_cache->Release(std::exchange(m_file, file ? file : DEFAULT_ICON_FILE));
        m_cache->Acquire(m_file);
        m_dimIcon.reset();
        Close(DOWNLOAD);
        if (file && !FileArchiveHasStream(nullptr, file, 0))
            Add(DOWNLOAD, SkDownloadProc, file);
        FrameInvalidate(frame);
        if (Child(DURATION))
            ColorDuration();
        RefreshIndicators();
    }

    void ColorDuration() {
        const GrColor color = GetBorder(m_skill, HasStyle(SK_IMAGE_TYPE_BORDER)).color;
        Send(DURATION, SK_DURATION_SET_COLOR, color);
    }

    void SetAdrenaline(const SkAdrenaline& adrenaline) {
        if (Keep(ADRENALINE, adrenaline.current < adrenaline.required, SkAdrenalineProc)) {
            const f32 fraction = f32(adrenaline.current) / f32(adrenaline.required);
            Send(ADRENALINE, SK_OVERLAY_SET_VALUE, &fraction);
        }
        RefreshOverlays();
    }

    // A live image shows a need only while it is not met.
    void RefreshIndicators() {
        const SkillRecord& record = ConstSkillGet(m_skill);
        const bool isLive = HasStyle(SK_IMAGE_LIVE);
        const u32 needs = record.typeValues[0], weapons = record.typeValues[4];
        SkIndicators signs = {.nature = NatureSign(record)};
        if (m_owner && m_owner == CharCliGetOwnAgentId() && needs && !(isLive && TargetMeets(needs)))
            signs.target = TargetSign(needs);
        if (isLive && m_owner && weapons && !MsCliIsObserving() && !(weapons & HeldWeapon(m_owner)))
            signs.weapon = WeaponSign(weapons);
        signs.isUnmet = isLive && (signs.target != SkIndicators::NONE || signs.weapon != SkIndicators::NONE);
        m_isUnmet = signs.isUnmet;
        if (Keep(INDICATOR, signs != SkIndicators{}, SkIndicatorProc))
            Send(INDICATOR, SK_OVERLAY_SET_VALUE, &signs);
        RefreshOverlays();
    }

    // Only the weightiest reason why the skill can't be used shows; adrenaline also under the clock.
    void RefreshOverlays() {
        const auto show = [&](Overlay id, bool isFree) {
            if (Child(id))
                FrameShow(Child(id), isFree);
            return isFree && Child(id);
        };
        const bool isUnavailable = Child(UNAVAILABLE);
        const bool recharges = show(RECHARGE, !isUnavailable);
        const bool isPending = show(PENDING, !isUnavailable && !recharges);
        const bool gathers = show(ADRENALINE, !isUnavailable && !isPending);
        const bool isFree = !(isUnavailable || recharges || isPending || gathers || m_isUnmet);
        Keep(USABLE, m_isUsable && isFree, SkStaticOverlayProc, SK_OVERLAY_USABLE);
    }

    GmCtlTextureCache* m_cache = nullptr;
    u32  m_skill = 0, m_owner = 0;
    u32  m_file = DEFAULT_ICON_FILE;
    HandlePtr<HGrTexture> m_dimIcon;                // once it was needed
    bool m_isDim = false, m_isUsable = false, m_isUnmet = false;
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
