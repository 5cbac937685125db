#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/GuCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstEffect.h"
#include "Item/ItCli.h"

#include <algorithm>

namespace IAgentView {

// ---- Its body ----

void CChar::BuildComposite() {
    const u32 resolution = m_isOwn || MapIsCombat() || PrGetFlag(PrFlagPlayerResolution) ? COMPOSITE_FULL
                                                                                         : COMPOSITE_HALF;
    const u32 override = CharCliGetAgentOverrideModel(agent);
    m_hasOverride = override != 0;
    m_isPlayerComposite = override || player;
    if (m_isPlayerComposite)
        m_composite.reset(CompositePlayerCreate(m_isOwn ? u32(COMPOSITE_FULL_DETAIL) : 0, resolution,
                                                override ? override : Definition().appearance, Position(), nullptr,
                                                &m_compositeScale));
    else
        m_composite.reset(CompositeMonsterCreate(agent, m_definition, Position(), nullptr, &m_compositeScale));
    if (override)
        PutOnOverride();
    if (m_isOwn)
        CompositePlayerSetDefault(m_composite.get());
}

void CChar::PutOnOverride() {
    constexpr u32 headgear = 2, noDye = 43;
    for (u32 i = 0; i < CHAR_PIECES; ++i) {
        const u32 piece = CharCliGetAgentOverridePiece(agent, i), id = piece & 0xFFFF;
        if (CompositeIsItem(id)) {
            CompositePlayerSetItem(m_composite.get(), id, CharCliGetAgentOverrideColor(agent, i),
                                   piece >> 16 ? piece >> 16 : noDye);
        } else if (const auto hat = i == headgear ? ModelOfFile(id, {}) : nullptr) {
            const HandlePtr<HModel> body(CompositeGetModel(m_composite.get()));
            ModelAttach(body.get(), ModelGetAttachLocation(hat.get()), hat.get(), 0);
        }
    }
}

// Makes the costume or else its own body the figure's model, with all that its state shows on it.
void CChar::ShowComposite() {
    constexpr f32 smallest = 0.05f, largest = 20;
    const f32 scale = m_costume ? m_costumeScale : m_compositeScale;
    if (!(scale > smallest && scale < largest))
        LogPrintf(LOG_ERROR, "Agent %u: the scale %g is out of range", agent, scale);
    f32 seconds = 0, left = 0;                          // of the sequence that plays
    if (Model()) {
        seconds = SeqDuration(Model(), NumberOf(m_sequence)) / m_speed;
        const CTrigger* end = m_triggers.Find(TriggerKind::AnimationEnd);
        left = m_isNew ? seconds : end ? end->Remaining() : 0;
        EraseLinkObjects(LINK_KINDS, {}, false);
        for (u32 effect : {EFFECT_USED, EFFECT_HIT, EFFECT_GLOW})
            ModelRemoveEffect(Model(), effect);
    }
    m_shadow.reset();
    m_hasEmoteProps = false;
    SetModel(HandlePtr<HModel>(CompositeGetModel((m_costume ? m_costume : m_composite).get())),
             std::clamp(scale, smallest, largest));
    m_anim = CCharAnim::Acquire(Model());
    m_sequence = {};
    m_wasDrawn = false;
    if (SlotIs(SLOT_HOLDS_QUEUE)) {                     // the new form continues the fall from the same moment
        PlaySlot(m_slot, SequenceOf(m_slot), seconds);
        StartSequence();
        ModelSetSequenceTime(Model(), (seconds - left) * m_speed);
        m_triggers.Cancel(TriggerKind::AnimationEnd);
        m_triggers.Schedule(TriggerKind::AnimationEnd, left);
    } else {
        PlaySlot(ChooseIdleSlot());
    }

    if (shown.state & AV_STATE_USED)
        ModelAddEffect(Model(), EFFECT_USED);
    if (player && !m_costume && MapMarksPlayers())
        AddLinkObject(LINK_PLAYER_MARK, 0, AV_FILE_PLAYER_MARK);
    HangLasting();
    RefreshHands();
}

void CChar::RefreshComposite() {
    if (!m_hasOverride && !CharCliGetAgentOverrideModel(agent)) {
        for (HComposite composite : {m_composite.get(), m_costume.get()})
            if (composite)
                CompositeSetAgentGeometry(composite, agent);
        return;
    }
    RebuildComposite();
    if (!m_costume)
        ShowComposite();
}

void CChar::RebuildComposite() {
    const HandlePtr<HComposite> old = std::move(m_composite);
    BuildComposite();
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
        if (const u32 item = CompositeGetSlotItem(old.get(), slot))
            CompositeSetSlotItem(m_composite.get(), slot, item, 0);
}

// Size, colours and animations were taken from what stood in for it.
void CChar::OnModelComplete() {
    RebuildComposite();
    if (m_costume)
        m_costume.reset(CompositeMonsterCreate(agent, m_costumeDefinition, Position(), nullptr, &m_costumeScale));
    ShowComposite();
    if (m_late)
        PlayLate();                                     // it was asked for in this form
    else if (shown.state & AV_STATE_POSED)
        PlayStartPose();
    else
        PlayTransformation();
}

void CChar::SetCostume(u32 definition) {
    if (!definition && !m_costume)
        return;
    m_costumeDefinition = definition;
    m_costume.reset(definition ? CompositeMonsterCreate(agent, definition, Position(), nullptr, &m_costumeScale)
                               : nullptr);
    m_late.reset();
    ShowComposite();
    RefreshLabelMasks();
    PlayTransformation();
}

void CChar::PlayTransformation() {
    if (!m_costume || !MayPlay(SLOT_TRANSFORM))
        return;
    if (const auto change = m_anim->FindSlot(m_stance, SLOT_TRANSFORM))
        PlaySlot(SLOT_TRANSFORM, *change);
}

void CChar::Redress() {
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
        if (const u32 item = CompositeGetSlotItem(m_composite.get(), slot)) {
            CompositeSetSlotItem(m_composite.get(), slot, 0, 0);
            CompositeSetSlotItem(m_composite.get(), slot, item, 0);
        }
    RefreshEmblem();
    if (MayPlay(SLOT_IDLE_VARIED))
        PlaySlot(SLOT_IDLE_VARIED);
}

HandlePtr<HComposite> CChar::CopyLookForUi() const {
    HandlePtr<HComposite> copy;
    if (m_costume || !player) {
        copy.reset(CompositeMonsterCreate(agent, m_costume ? m_costumeDefinition : m_definition, {}, nullptr, nullptr));
    } else {
        copy.reset(CompositePlayerCreate(COMPOSITE_FULL_DETAIL, COMPOSITE_FULL, Definition().appearance, {}, nullptr,
                                         nullptr));
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
            CompositeSetSlotItem(copy.get(), slot, CompositeGetSlotItem(m_composite.get(), slot), 0);
    }
    const HandlePtr<HModel> model(CompositeGetModel(copy.get()));
    ModelPlaySequenceById(model.get(), SEQUENCE_STANDING, 0);
    return copy;
}

// ---- What it holds and wears ----

void CChar::Equip(u32 slot, u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    if (item && !info)
        return LogPrintf(LOG_ERROR, "(AgentId=%d) equipped unreported item #%d", agent, item);
    if (slot >= HANDS)
        return SetSlotItem(slot, item);
    if (m_isDead && !player)
        return;                                         // creatures drop theirs, and get them back when they rise
    m_held[slot] = info ? Held{item, info->type} : Held{};
    RefreshHands();
}

void CChar::SetSlotItem(u32 slot, u32 item) {
    for (HComposite composite : {m_composite.get(), slot < HANDS ? m_costume.get() : nullptr})
        if (composite && (slot >= HANDS || CompositeGetSlotItem(composite, slot) != item))
            CompositeSetSlotItem(composite, slot, item, 0);
}

// Its stance, and what is seen in its hands: the items, or other models while it is transformed or has put them away.
void CChar::RefreshHands() {
    constexpr u32 modifierDamage = 587, modifierHeavy = 598, usualDamage = 14;
    struct Prop {
        LinkKind kind = LINK_RIGHT;
        u32 file = 0;
    };
    struct Weapon {
        u32 type;
        Stance stance;
        u32 soundClass;
        Prop putAway;
    };
    static constexpr Weapon weapons[] = {
        {WEAPON_AXE, STANCE_ONE_HAND, 2, {LINK_RIGHT, 153621}},
        {WEAPON_BOW, STANCE_BOW, 1, {LINK_LEFT, 153624}},
        {WEAPON_BUNDLE, STANCE_CARRYING, 0},
        {WEAPON_HAMMER, STANCE_HEAVY, 3, {LINK_LEFT, 153627}},
        {WEAPON_ROD, STANCE_ROD, 0, {LINK_RIGHT, 153630}},
        {WEAPON_STAFF, STANCE_STAFF, 0, {LINK_RIGHT, 153633}},
        {WEAPON_SWORD, STANCE_ONE_HAND, 7, {LINK_RIGHT, 153636}},
        {WEAPON_THROWN, STANCE_THROWING, 0},
        {WEAPON_THROWN_2, STANCE_THROWING, 0},
        {WEAPON_DAGGERS, STANCE_PAIRED, 4, {LINK_BOTH_HANDS, 164529}},
        {WEAPON_SCYTHE, STANCE_SWEEPING, 5, {LINK_LEFT, 265607}},
        {WEAPON_SPEAR, STANCE_SPEAR, 6, {LINK_RIGHT, 265608}},
    };
    static constexpr struct { Prop props[HANDS]; Stance stance; } forms[] = {
        {{{LINK_RIGHT, 369360}}, STANCE_SPEAR},
        {{{LINK_RIGHT, 369359}, {LINK_FOREARM, 369356}}, STANCE_SHIELD},
        {{{LINK_RIGHT, 14392}}, STANCE_SHIELD},                         // for axes and swords only
        {{{LINK_RIGHT, 14392}, {LINK_LEFT, 158394}}, STANCE_PAIRED},
        {{{LINK_RIGHT, 14392}}, STANCE_ONE_HAND},                       // also with empty hands
    };

    const auto [item, type] = m_held[MAIN_HAND];
    const auto row = std::ranges::find(weapons, type, &Weapon::type);
    const Weapon weapon = row != std::end(weapons) ? *row : Weapon{type, STANCE_UNARMED, 0};
    Stance stance = weapon.stance;
    m_soundClass = weapon.soundClass;
    if (type == WEAPON_BUNDLE && ItCliItemExists(item) && ItCliGetModifierFlag(item, modifierHeavy))
        stance = STANCE_HEAVY;
    if ((type == WEAPON_ROD || type == WEAPON_STAFF) && ItCliItemExists(item))
        m_soundClass = HitKindForDamage(ItCliGetModifierValue(item, modifierDamage, usualDamage));
    if (m_held[OFF_HAND].type == WEAPON_SHIELD && type != WEAPON_ROD && type != WEAPON_SPEAR)
        stance = STANCE_SHIELD;

    Prop props[HANDS];
    bool isEmpty[HANDS] = {};
    const u32 form = shown.state >> 16 & 0xFF, secondForm = shown.state >> 24 & 0x7F;
    if (type == WEAPON_BUNDLE) {
        // is carried in any form
    } else if (!(shown.state & AV_STATE_TRANSFORMED)) {
        isEmpty[MAIN_HAND] = shown.state & AV_STATE_WEAPONS_AWAY;
        props[MAIN_HAND] = isEmpty[MAIN_HAND] ? weapon.putAway : Prop{};
    } else if (item || m_held[OFF_HAND].item || form == 5) {
        if (form >= 1 && form <= std::size(forms) && (form != 3 || type == WEAPON_AXE || type == WEAPON_SWORD)) {
            std::ranges::copy(forms[form - 1].props, props);
            stance = forms[form - 1].stance;
        }
        if (secondForm == 1)
            props[OFF_HAND] = {LINK_LEFT, 175885};
        if (secondForm == 2 && type == WEAPON_AXE) {
            props[OFF_HAND] = {LINK_LEFT, 230701};
            stance = STANCE_PAIRED;
        }
    }

    for (LinkKind kind : {LINK_BOTH_HANDS, LINK_LEFT, LINK_RIGHT, LINK_FOREARM})
        RemoveLinkObjects(kind);
    for (u32 hand : {MAIN_HAND, OFF_HAND}) {
        SetSlotItem(hand, isEmpty[hand] || props[hand].file ? 0 : m_held[hand].item);
        AddLinkObject(props[hand].kind, 0, props[hand].file);
    }
    SetStance(stance);
}

void CChar::SetStance(Stance stance) {
    if (std::exchange(m_stance, stance) != stance && (m_slot == SLOT_IDLE || m_slot == SLOT_GUARD))
        PlayMoveOrIdle();
}

HandlePtr<HModel> CChar::GetWeaponModel() const {
    if (!m_wasDrawn)
        return {};
    const HModel weapon = CompositeGetSlotModel((m_costume ? m_costume : m_composite).get(), MAIN_HAND);
    return HandlePtr<HModel>(weapon ? weapon : HandleDuplicate(Model()));
}

u32 CChar::GetMaterialWord(u32 slot) const {
    return MaterialWordOf(player ? CompositeGetSlotClassFlags(m_composite.get(), slot) : ModelGetClassFlags(Model()));
}

// ---- Models that hang from it ----

// What stays through a change of its figure, and comes back when it is raised.
void CChar::HangLasting() {
    if (shown.state & AV_STATE_PROP)
        AddLinkObject(LINK_STATE_PROP, 0, AV_FILE_STATE_PROP);
    for (u32 aura : m_auras)
        AddLinkObject(LINK_AURA, aura, ConstAuraGet(aura));
    if (!m_marker)
        return;
    const u32 flags = Definition().flags, look = flags & CHAR_SECOND_MARKERS ? 1 : flags & CHAR_THIRD_MARKERS ? 2 : 0;
    AddLinkObject(LINK_MARKER, *m_marker, ConstNpcBangGet(*m_marker).files[look]);
}

bool CChar::AddLinkObject(LinkKind kind, u32 key, u32 file) {
    constexpr u32 links[LINK_KINDS][2] = {              // 0: where the model wants to hang
        {MODEL_AT_RIGHT_HAND}, {0}, {MODEL_AT_HEAD}, {MODEL_AT_MIDDLE}, {MODEL_AT_LEFT_HAND, MODEL_AT_RIGHT_HAND}, {0},
        {MODEL_AT_LEFT_HAND, MODEL_AT_RIGHT_HAND}, {MODEL_AT_LEFT_HAND}, {MODEL_AT_RIGHT_HAND}, {MODEL_AT_SHIELD},
    };
    const auto isSame = [&](const LinkObject& link) { return link.kind == kind && link.key == key && !link.isFading; };
    if (m_isDead || std::ranges::any_of(m_links, isSame))
        return false;
    const f32 own = ModelGetFileScale(Model());
    const f32 scale = own != 1 ? own : kind == LINK_AURA && key != AURA_NONE ? Radius() / USUAL_RADIUS : 1;
    LinkObject object = {kind, key};
    for (u32 i = 0; i < (links[kind][1] ? 2 : 1); ++i) {
        HandlePtr<HModel> model = ModelOfFile(file, {});
        if (!model) {
            if (FileIsId(file) && !FileArchiveHasStream(nullptr, file, 0)) {
                const auto add = [this, kind, key](u32 come) {
                    ForgetLateLinks(kind, key);
                    AddLinkObject(kind, key, come);
                };
                m_lateLinks.push_back({kind, key, std::make_unique<MissingFiles>(add)});
                m_lateLinks.back().file->Add(file);
            }
            return false;
        }
        u32 link = links[kind][i] ? links[kind][i] : ModelGetAttachLocation(model.get());
        if (!m_anim->HasLinkPoint(link))
            link = MODEL_AT_MIDDLE;
        if (scale > 0)
            ModelSetScale(model.get(), scale);
        ModelSetLayer(model.get(), GR_LAYER_EFFECTS);
        ModelAttach(Model(), link, model.get(), MODEL_LINK_OWN_ALPHA);
        object.parts.push_back({std::move(model), link});
    }
    m_links.push_back(std::move(object));
    return true;
}

void CChar::ForgetLateLinks(LinkKind kind, std::optional<u32> key) {
    std::erase_if(m_lateLinks,
                  [&](const PendingLink& late) { return late.kind == kind && (!key || late.key == *key); });
}

void CChar::RemoveLinkObjects(LinkKind kind, std::optional<u32> key) {
    ForgetLateLinks(kind, key);
    for (auto link = m_links.begin(); link != m_links.end();) {
        if (link->kind != kind || link->isFading || (key && link->key != *key)) {
            ++link;
            continue;
        }
        f32 longest = 0;
        for (const LinkObject::Part& part : link->parts)
            longest = std::max(longest, ModelGetEffectTimeLeft(part.model.get(), true));
        link->isFading = true;
        if (longest > 0) {
            m_triggers.Schedule(TriggerKind::LinkFaded, longest, kind, link->key);
            ++link;
            continue;
        }
        for (const LinkObject::Part& part : link->parts)
            ModelDetach(Model(), part.link, part.model.get());
        link = m_links.erase(link);
    }
}

void CChar::EraseLinkObjects(LinkKind kind, std::optional<u32> key, bool onlyFading) {
    if (kind == LINK_KINDS)
        m_lateLinks.clear();
    m_links.remove_if([&](const LinkObject& link) {
        if ((kind != LINK_KINDS && link.kind != kind) || (key && link.key != *key) || (onlyFading && !link.isFading))
            return false;
        for (const LinkObject::Part& part : link.parts)
            ModelDetach(Model(), part.link, part.model.get());
        return true;
    });
}

void CChar::ShowMarker(u32 marker) {
    if (std::exchange(m_marker, marker) != marker)
        RemoveLinkObjects(LINK_MARKER);
    HangLasting();
    RefreshLabelMasks();
}

void CChar::HideMarker() {
    m_marker.reset();
    RemoveLinkObjects(LINK_MARKER);
    RefreshLabelMasks();
}

// ---- Colours ----

// A player shows guild and team on his cape; a creature shows its team as a glow, unless it has one of its own.
void CChar::RefreshEmblem() {
    if (!m_wasDrawn)
        return;
    const u32 team = MapHasTeamColors() ? shown.teamColor : 0;
    if (m_isPlayerComposite) {
        CompositePlayerClearEmblem(m_composite.get());
        const GuildTabard* tabard = shown.guild && (team || m_showsEmblem) ? GuCliGetGuildTabard(shown.guild) : nullptr;
        if (tabard || team)
            CompositePlayerSetEmblem(m_composite.get(), tabard, team);
    }
    const auto glow = team && !m_isPlayerComposite ? ConstColorGetTeamColor(team).Argb() : m_glow;
    if (!glow)
        return ModelRemoveEffect(Model(), EFFECT_GLOW);
    const Color32 color = Color32::FromArgb(*glow);
    ModelAddEffect(Model(), EFFECT_GLOW);
    ModelSetEffectParam(Model(), MODEL_PARAM_TINT,
                        {color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, color.a / 255.0f});
}

void CChar::SetEmblemShown(bool on) {
    if (std::exchange(m_showsEmblem, on) != on)
        RefreshEmblem();
}

void CChar::SetGlow(GrColor color) {
    m_glow = color;
    RefreshEmblem();
}

void CChar::SetHitFlash(bool on) {
    constexpr f32 seconds = 0.15f;
    if (!on) {
        m_triggers.Cancel(TriggerKind::FlashOver);
        ModelRemoveEffect(Model(), EFFECT_HIT);
    } else if (IsShown() && !m_triggers.Find(TriggerKind::FlashOver)) {
        ModelAddEffect(Model(), EFFECT_HIT);
        m_triggers.Schedule(TriggerKind::FlashOver, seconds);
    }
}

}  // namespace IAgentView
