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

// A model that a character has in its hands instead of an item
struct HandProp {
    LinkKind kind = LINK_RIGHT;
    u32 file = 0;
};
// The models that replace the items in a character's hands, and the stance in which it holds them
struct HandLook {
    HandProp props[HAND_COUNT];
    Stance stance;
};

namespace {

struct Weapon {
    u32 type;
    Stance stance = STANCE_UNARMED;
    u32 soundClass = 0;
    HandProp putAway;                                   // replaces the weapon after it was put away
};
constexpr Weapon WEAPONS[] = {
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

Weapon GetWeapon(u32 type) {
    const auto found = std::ranges::find(WEAPONS, type, &Weapon::type);
    return found != std::end(WEAPONS) ? *found : Weapon{type};
}

// The items in the hands of transformed characters. The first entry is for form 1.
constexpr HandLook FORMS[] = {
    {{{LINK_RIGHT, 369360}}, STANCE_SPEAR},
    {{{LINK_RIGHT, 369359}, {LINK_FOREARM, 369356}}, STANCE_SHIELD},
    {{{LINK_RIGHT, 14392}}, STANCE_SHIELD},
    {{{LINK_RIGHT, 14392}, {LINK_LEFT, 158394}}, STANCE_PAIRED},
    {{{LINK_RIGHT, 14392}}, STANCE_ONE_HAND},
};
constexpr u32 FORM_FOR_BLADES = 3;                      // only changes axes and swords
constexpr u32 FORM_FOR_EMPTY_HANDS = 5;                 // the others need an item in one of the hands
// The second form, which is independent of the first one, can add an item to the left hand.
constexpr u32 SECOND_FORM_ARMED = 1, SECOND_FORM_ENCHANTED = 2;
constexpr HandProp LEFT_HAND_ITEM = {LINK_LEFT, 175885}, SECOND_AXE = {LINK_LEFT, 230701};

// Changes what a transformed character has in its hands.
void ApplyForms(HandLook& hands, u32 form, u32 secondForm, u32 weaponType) {
    const bool isBlade = weaponType == WEAPON_AXE || weaponType == WEAPON_SWORD;
    const bool canTakeForm = form != FORM_FOR_BLADES || isBlade;
    if (form >= 1 && form <= std::size(FORMS) && canTakeForm)
        hands = FORMS[form - 1];
    if (secondForm == SECOND_FORM_ARMED)
        hands.props[OFF_HAND] = LEFT_HAND_ITEM;
    if (secondForm == SECOND_FORM_ENCHANTED && weaponType == WEAPON_AXE) {
        hands.props[OFF_HAND] = SECOND_AXE;
        hands.stance = STANCE_PAIRED;
    }
}

// Returns the locations to which a link attaches its models. 0 is the location that the attached model asks for.
std::vector<u32> GetLinkLocations(LinkKind kind) {
    switch (kind) {
    case LINK_PLAYER_MARK: return {MODEL_AT_HEAD};
    case LINK_MARKER: return {MODEL_AT_MIDDLE};
    case LINK_ARROW:
    case LINK_RIGHT: return {MODEL_AT_RIGHT_HAND};
    case LINK_LEFT: return {MODEL_AT_LEFT_HAND};
    case LINK_FOREARM: return {MODEL_AT_SHIELD};
    case LINK_EMOTE_PROPS:
    case LINK_BOTH_HANDS: return {MODEL_AT_LEFT_HAND, MODEL_AT_RIGHT_HAND};
    default: return {0};
    }
}

}  // namespace

// ---- Model ----

// Creates the character's own composite. The server can override the appearance and the armour.
void CChar::BuildComposite() {
    const u32 overrideModel = CharCliGetAgentOverrideModel(agent);
    m_hasOverride = overrideModel != 0;
    m_isPlayerComposite = overrideModel || player;
    if (m_isPlayerComposite) {
        const bool hasFullResolution = m_isOwn || MapIsCombat() || PrGetFlag(PrFlagPlayerResolution);
        const auto resolution = hasFullResolution ? COMPOSITE_FULL : COMPOSITE_HALF;
        const u32 detail = m_isOwn ? u32(COMPOSITE_FULL_DETAIL) : 0;
        const u32 appearance = overrideModel ? overrideModel : Definition().appearance;
        m_composite.reset(
            CompositePlayerCreate(detail, resolution, appearance, Position(), nullptr, &m_compositeScale));
    } else {
        m_composite.reset(CompositeMonsterCreate(agent, m_definition, Position(), nullptr, &m_compositeScale));
    }
    if (overrideModel)
        ApplyOverrideItems();
    if (m_isOwn)
        CompositePlayerSetDefault(m_composite.get());
}

// Puts on the armour that the server has chosen. Headgear can also be given as the file of a model.
void CChar::ApplyOverrideItems() {
    constexpr u32 headgear = 2, noDye = 43;
    for (u32 i = 0; i < CHAR_PIECES; ++i) {
        const u32 piece = CharCliGetAgentOverridePiece(agent, i);
        const u32 itemOrFile = piece & 0xFFFF, dye = piece >> 16;
        if (CompositeIsItem(itemOrFile))
            CompositePlayerSetItem(m_composite.get(), itemOrFile, CharCliGetAgentOverrideColor(agent, i),
                                   dye ? dye : noDye);
        else if (i == headgear)
            AttachHat(itemOrFile);
    }
}

void CChar::AttachHat(u32 file) {
    const HandlePtr<HModel> hat = ModelFromFile(file, {});
    if (!hat)
        return;
    const HandlePtr<HModel> body(CompositeGetModel(m_composite.get()));
    ModelAttach(body.get(), ModelGetAttachLocation(hat.get()), hat.get(), 0);
}

// Continues the current slot's animation after the model has been replaced. The whole animation takes `seconds`, of
// which `remainingSeconds` are left.
void CChar::ContinueSlot(f32 seconds, f32 remainingSeconds) {
    PlaySlot(m_slot, ChooseSequence(m_slot), seconds);
    StartSequence();
    ModelSetSequenceTime(Model(), (seconds - remainingSeconds) * m_speed);
    m_triggers.Cancel(TriggerKind::AnimationEnd);
    m_triggers.Schedule(TriggerKind::AnimationEnd, remainingSeconds);
}

// Returns how long the current sequence takes, and how much of it is left.
CChar::SequenceTime CChar::GetSequenceTime() {
    if (!Model())
        return {};
    const f32 seconds = SeqDuration(Model(), GetSequenceIndex(m_sequence)) / m_speed;
    if (m_hasNewSlot)                                   // it hasn't started yet
        return {.seconds = seconds, .remainingSeconds = seconds};
    const CTrigger* end = m_triggers.Find(TriggerKind::AnimationEnd);
    return {.seconds = seconds, .remainingSeconds = end ? end->Remaining() : 0};
}

// Removes everything that was added to the model, before another one replaces it.
void CChar::CleanModel() {
    if (Model()) {
        EraseAllLinkObjects();
        for (u32 effect : {EFFECT_USED, EFFECT_HIT, EFFECT_GLOW})
            ModelRemoveEffect(Model(), effect);
    }
    m_shadow.reset();
    m_hasEmoteProps = false;
}

// Shows the costume or, without one, the character's own composite, with everything that its state adds to it.
void CChar::ShowComposite() {
    constexpr f32 minScale = 0.05f, maxScale = 20;
    const f32 scale = m_costume ? m_costumeScale : m_compositeScale;
    if (!(scale > minScale && scale < maxScale))
        LogPrintf(LOG_ERROR, "Agent %u: the scale %g is out of range", agent, scale);

    const SequenceTime time = GetSequenceTime();
    CleanModel();
    const HComposite composite = (m_costume ? m_costume : m_composite).get();
    SetModel(HandlePtr<HModel>(CompositeGetModel(composite)), std::clamp(scale, minScale, maxScale));
    m_anim = CCharAnim::Acquire(Model());
    m_sequence = {};
    m_wasDrawn = false;
    // Only the slots for falling, lying and getting up hold the queue. If the character is in one of them, continue its
    // animation from the same point.
    const bool isFallInProgress = SlotHas(SLOT_HOLDS_QUEUE);
    if (isFallInProgress)
        ContinueSlot(time.seconds, time.remainingSeconds);
    else
        PlaySlot(ChooseIdleSlot());

    // Add what belongs to the character's state.
    if (shown.state & AV_STATE_USED)
        ModelAddEffect(Model(), EFFECT_USED);
    if (player && !m_costume && MapMarksPlayers())
        AddLinkObject(LINK_PLAYER_MARK, 0, AV_FILE_PLAYER_MARK);
    AddLastingLinks();
    RefreshHands();
}

// Updates the composite after a change of the character's appearance. If the server overrides the appearance, or has
// just stopped doing so, this needs a new composite. Otherwise, only the geometry is updated.
void CChar::RefreshComposite() {
    const bool needsNewComposite = m_hasOverride || CharCliGetAgentOverrideModel(agent);
    if (needsNewComposite) {
        RebuildComposite();
        if (!m_costume)
            ShowComposite();
        return;
    }
    for (HComposite composite : {m_composite.get(), m_costume.get()})
        if (composite)
            CompositeSetAgentGeometry(composite, agent);
}

void CChar::RebuildComposite() {
    const HandlePtr<HComposite> oldComposite = std::move(m_composite);
    BuildComposite();
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
        if (const u32 item = CompositeGetSlotItem(oldComposite.get(), slot))
            CompositeSetSlotItem(m_composite.get(), slot, item, 0);
}

// Called when the files of the model have arrived. Before, the model had a placeholder's size, colours and animations.
void CChar::OnModelComplete() {
    RebuildComposite();
    if (m_costume)
        m_costume.reset(CompositeMonsterCreate(agent, m_costumeDefinition, Position(), nullptr, &m_costumeScale));
    ShowComposite();
    if (m_pendingSequence)
        PlayPendingSequence();                          // it was requested for this model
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
    m_pendingSequence.reset();
    ShowComposite();
    RefreshLabelMasks();
    PlayTransformation();
}

void CChar::PlayTransformation() {
    if (!m_costume || !CanPlay(SLOT_TRANSFORM))
        return;
    if (const auto change = m_anim->FindSlot(m_stance, SLOT_TRANSFORM))
        PlaySlot(SLOT_TRANSFORM, *change);
}

// Puts all armour and weapons on again, which updates their appearance.
void CChar::Redress() {
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
        if (const u32 item = CompositeGetSlotItem(m_composite.get(), slot)) {
            CompositeSetSlotItem(m_composite.get(), slot, 0, 0);
            CompositeSetSlotItem(m_composite.get(), slot, item, 0);
        }
    RefreshEmblem();
    if (CanPlay(SLOT_IDLE_VARIED))
        PlaySlot(SLOT_IDLE_VARIED);
}

// Returns a new composite that looks like this one and stands still.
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

// ---- Weapons and armour ----

void CChar::Equip(u32 slot, u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    if (item && !info)
        return LogPrintf(LOG_ERROR, "(AgentId=%d) equipped unreported item #%d", agent, item);
    if (slot >= HAND_COUNT)
        return SetSlotItem(slot, item);
    if (m_isDead && !player)
        return;                                         // dead creatures are unarmed until they are resurrected
    m_held[slot] = info ? Held{item, info->type} : Held{};
    RefreshHands();
}

// A costume shows the character's weapons, but not its armour. Armour is set even if the item is the same, because its
// appearance may have changed.
void CChar::SetSlotItem(u32 slot, u32 item) {
    const bool isWeapon = slot < HAND_COUNT;
    for (HComposite composite : {m_composite.get(), isWeapon ? m_costume.get() : nullptr})
        if (composite && (!isWeapon || CompositeGetSlotItem(composite, slot) != item))
            CompositeSetSlotItem(composite, slot, item, 0);
}

// Returns the sound class of the weapon. For rods and staffs, it depends on the type of damage that they do.
u32 CChar::ChooseSoundClass() const {
    constexpr u32 modifierDamage = 587, usualDamage = 14;
    const auto [item, type] = m_held[MAIN_HAND];
    if ((type == WEAPON_ROD || type == WEAPON_STAFF) && ItCliItemExists(item))
        return HitKindForDamage(ItCliGetModifierValue(item, modifierDamage, usualDamage));
    return GetWeapon(type).soundClass;
}

// Returns the stance for the items that the character holds.
Stance CChar::ChooseItemStance() const {
    constexpr u32 modifierHeavy = 598;
    const auto [item, type] = m_held[MAIN_HAND];
    if (m_held[OFF_HAND].type == WEAPON_SHIELD && type != WEAPON_ROD && type != WEAPON_SPEAR)
        return STANCE_SHIELD;
    if (type == WEAPON_BUNDLE && ItCliItemExists(item) && ItCliGetModifierFlag(item, modifierHeavy))
        return STANCE_HEAVY;
    return GetWeapon(type).stance;
}

// Returns true if the character has put its weapons away. A bundle is never put away.
bool CChar::HasPutWeaponsAway() const {
    const bool isTransformed = shown.state & AV_STATE_TRANSFORMED, isBundle = m_held[MAIN_HAND].type == WEAPON_BUNDLE;
    return shown.state & AV_STATE_WEAPONS_AWAY && !isBundle && !isTransformed;
}

// Returns the stance, and the models that replace the items in the character's hands while it is transformed or has put
// its weapons away.
HandLook CChar::ChooseHands() const {
    HandLook hands = {.props = {}, .stance = ChooseItemStance()};
    const u32 weaponType = m_held[MAIN_HAND].type;
    if (HasPutWeaponsAway()) {
        hands.props[MAIN_HAND] = GetWeapon(weaponType).putAway;
        return hands;
    }
    const bool isTransformed = shown.state & AV_STATE_TRANSFORMED;
    const bool hasItem = m_held[MAIN_HAND].item || m_held[OFF_HAND].item;
    const bool isFormVisible = hasItem || Form() == FORM_FOR_EMPTY_HANDS;
    if (isTransformed && isFormVisible && weaponType != WEAPON_BUNDLE)     // a bundle is carried in any form
        ApplyForms(hands, Form(), SecondForm(), weaponType);
    return hands;
}

// Updates the stance, and what the character has in its hands.
void CChar::RefreshHands() {
    m_soundClass = ChooseSoundClass();
    const HandLook hands = ChooseHands();
    for (LinkKind kind : {LINK_BOTH_HANDS, LINK_LEFT, LINK_RIGHT, LINK_FOREARM})
        FadeOutLinkObjects(kind);
    for (u32 hand : {MAIN_HAND, OFF_HAND}) {
        const HandProp& prop = hands.props[hand];
        const bool isPutAway = hand == MAIN_HAND && HasPutWeaponsAway();
        const bool showsItem = !prop.file && !isPutAway;       // a prop replaces the item
        SetSlotItem(hand, showsItem ? m_held[hand].item : 0);
        if (prop.file)
            AddLinkObject(prop.kind, 0, prop.file);
    }
    SetStance(hands.stance);
}

void CChar::SetStance(Stance stance) {
    if (std::exchange(m_stance, stance) != stance && (m_slot == SLOT_IDLE || m_slot == SLOT_GUARD))
        PlayMoveOrIdle();
}

// Returns the model of the weapon in the main hand, or the character's own model if there is none. Returns null if the
// character hasn't been drawn yet.
HandlePtr<HModel> CChar::GetWeaponModel() const {
    if (!m_wasDrawn)
        return {};
    const HModel weapon = CompositeGetSlotModel((m_costume ? m_costume : m_composite).get(), MAIN_HAND);
    return HandlePtr<HModel>(weapon ? weapon : HandleDuplicate(Model()));
}

u32 CChar::GetMaterialWord(u32 slot) const {
    return MaterialsFromClassFlags(player ? CompositeGetSlotClassFlags(m_composite.get(), slot)
                                          : ModelGetClassFlags(Model()));
}

// ---- Attached models ----

// Adds the attached models that the character keeps when its own model changes, and gets back when it is resurrected.
void CChar::AddLastingLinks() {
    if (shown.state & AV_STATE_PROP)
        AddLinkObject(LINK_STATE_PROP, 0, AV_FILE_STATE_PROP);
    for (u32 aura : m_auras)
        AddLinkObject(LINK_AURA, aura, ConstAuraGet(aura));
    if (!m_marker)
        return;
    const u32 flags = Definition().flags;
    u32 version = 0;
    if (flags & CHAR_SECOND_MARKERS)
        version = 1;
    else if (flags & CHAR_THIRD_MARKERS)
        version = 2;
    AddLinkObject(LINK_MARKER, *m_marker, ConstNpcBangGet(*m_marker).files[version]);
}

// Returns the scale of a model that is attached to the character, or 0 to keep its own. Auras are designed for
// characters with the radius EFFECT_RADIUS. For others, they are scaled, unless the character's file has a scale.
f32 CChar::GetLinkScale(LinkKind kind, u32 key) const {
    const f32 fileScale = ModelGetFileScale(Model());
    const bool isAura = kind == LINK_AURA && key != AURA_NONE;
    return isAura && fileScale == 1 ? Radius() / EFFECT_RADIUS : fileScale;
}

// Attaches a model to the character, or two for some types. If the file is missing, this is done when it has arrived.
void CChar::AddLinkObject(LinkKind kind, u32 key, u32 file) {
    const auto isSame = [&](const LinkObject& link) { return link.kind == kind && link.key == key && !link.isFading; };
    if (m_isDead || std::ranges::any_of(m_links, isSame))
        return;
    const f32 scale = GetLinkScale(kind, key);
    LinkObject object = {kind, key};
    for (u32 location : GetLinkLocations(kind)) {
        HandlePtr<HModel> model = ModelFromFile(file, {});
        if (!model)
            return AddLinkWhenLoaded(kind, key, file);
        if (!location)
            location = ModelGetAttachLocation(model.get());
        if (!m_anim->HasLinkPoint(location))
            location = MODEL_AT_MIDDLE;
        if (scale > 0)
            ModelSetScale(model.get(), scale);
        ModelSetLayer(model.get(), GR_LAYER_EFFECTS);
        ModelAttach(Model(), location, model.get(), MODEL_LINK_OWN_ALPHA);
        object.parts.push_back({std::move(model), location});
    }
    m_links.push_back(std::move(object));
}

// Called when the model couldn't be created because its file is missing or invalid. If the file is missing, requests
// it, and attaches the model when it has arrived.
void CChar::AddLinkWhenLoaded(LinkKind kind, u32 key, u32 file) {
    if (!FileIsId(file) || FileArchiveHasStream(nullptr, file, 0))
        return;
    const auto add = [this, kind, key](u32 loadedFile) {
        RemovePendingLinks(kind, key);
        AddLinkObject(kind, key, loadedFile);
    };
    m_pendingLinks.push_back({kind, key, std::make_unique<MissingFiles>(add)});
    m_pendingLinks.back().file->Add(file);
}

void CChar::RemovePendingLinks(LinkKind kind, std::optional<u32> key) {
    std::erase_if(m_pendingLinks,
                  [&](const PendingLink& link) { return link.kind == kind && (!key || link.key == *key); });
}

void CChar::DetachParts(const LinkObject& link) {
    for (const LinkObject::Part& part : link.parts)
        ModelDetach(Model(), part.link, part.model.get());
}

// Schedules the removal of a link for when its last particle is gone. Returns false if it has no particles.
bool CChar::StartFading(LinkObject& link) {
    f32 maxSeconds = 0;                                 // until the last particle is gone
    for (const LinkObject::Part& part : link.parts)
        maxSeconds = std::max(maxSeconds, ModelGetEffectTimeLeft(part.model.get(), true));
    link.isFading = true;
    const bool hasParticles = maxSeconds > 0;
    if (hasParticles)
        m_triggers.Schedule(TriggerKind::LinkFaded, maxSeconds, link.kind, link.key);
    return hasParticles;
}

// Removes the objects. If they have particles, they remain until the last particle is gone.
void CChar::FadeOutLinkObjects(LinkKind kind, std::optional<u32> key) {
    RemovePendingLinks(kind, key);
    m_links.remove_if([&](LinkObject& link) {
        const bool isAffected = link.kind == kind && !link.isFading && (!key || link.key == *key);
        if (!isAffected || StartFading(link))
            return false;
        DetachParts(link);
        return true;
    });
}

// Called when the last particle of a link is gone.
void CChar::EraseFadedLinkObjects(LinkKind kind, u32 key) {
    m_links.remove_if([&](const LinkObject& link) {
        const bool hasFaded = link.isFading && link.kind == kind && link.key == key;
        if (hasFaded)
            DetachParts(link);
        return hasFaded;
    });
}

void CChar::EraseAllLinkObjects() {
    m_pendingLinks.clear();
    for (const LinkObject& link : m_links)
        DetachParts(link);
    m_links.clear();
}

void CChar::ShowMarker(u32 marker) {
    if (std::exchange(m_marker, marker) != marker)
        FadeOutLinkObjects(LINK_MARKER);
    AddLastingLinks();
    RefreshLabelMasks();
}

void CChar::HideMarker() {
    m_marker.reset();
    FadeOutLinkObjects(LINK_MARKER);
    RefreshLabelMasks();
}

// ---- Colours ----

// Players show their guild and team on their cape. Creatures glow in the colour of their team, or else in their own.
void CChar::RefreshEmblem() {
    if (!m_wasDrawn)
        return;
    const u32 team = MapHasTeamColors() ? shown.teamColor : 0;      // 0 if there is none
    std::optional<GrColor> glow = m_glow;
    if (m_isPlayerComposite)
        RefreshCape(team);
    else if (team)
        glow = ConstColorGetTeamColor(team).Argb();
    ShowGlow(glow);
}

// The guild's emblem can be hidden, but not while the character belongs to a team.
void CChar::RefreshCape(u32 team) {
    CompositePlayerClearEmblem(m_composite.get());
    const bool showsGuild = shown.guild && (team || m_showsEmblem);
    const GuildTabard* tabard = showsGuild ? GuCliGetGuildTabard(shown.guild) : nullptr;
    if (tabard || team)
        CompositePlayerSetEmblem(m_composite.get(), tabard, team);
}

void CChar::ShowGlow(std::optional<GrColor> glow) {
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
