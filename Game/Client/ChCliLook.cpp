#include "Game/Client/ChCliLook.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Model/MdlPreload.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Const/ConstCostume.h"
#include "Game/Const/ConstEffect.h"
#include "Item/ItCli.h"

namespace {

enum Slot : u32 { SLOT_HANDS = 0, SLOT_COSTUME = 7, SLOT_HEAD_COSTUME = 8 };
constexpr u32 VIEW_SLOTS[CHAR_EQUIP_SLOT_COUNT] = {0, 1, 2, 5, 3, 6, 4, 7, 8};  // indexed by the server's slots
// A flag in CharCliContext::modeFlags, which are special rules of the map. If it is set, the server's messages don't
// change the models of characters.
constexpr u32 MODE_KEEPS_MODELS = 0x2;

const AgentOverrides& GetOverrides(u32 agent) {
    static const AgentOverrides none;
    const auto& overrides = CharCliContext::Get().overrides;
    const auto found = overrides.find(agent);
    return found == overrides.end() ? none : found->second;
}

// Both return the aura of the costume with this model, or AURA_NONE.
u32 FindBodyCostumeAura(u32 model) {
    const u32 costume = ConstCostumeFindA(model, 0);
    return costume ? ConstCostumeGetA(costume) : AURA_NONE;
}
u32 FindHeadCostumeAura(u32 model) {
    const u32 costume = ConstCostumeFindRow(model, 0);
    return costume ? ConstCostumeGetB(costume) : AURA_NONE;
}

// Returns the aura of an item in one of the two slots for costumes. Without an aura or an item, returns AURA_NONE.
u32 FindAura(u32 slot, u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    if (!info)
        return AURA_NONE;
    return slot == SLOT_COSTUME ? FindBodyCostumeAura(info->model) : FindHeadCostumeAura(info->model);
}

void SetAuraVisible(u32 agent, u32 aura, bool isVisible) {
    if (aura >= AURA_COUNT)
        return;
    if (const u32 file = isVisible ? ConstAuraGet(aura) : 0)
        ModelPreload(FileIdToName(file));
    AgentViewCharAura(agent, aura, isVisible);
}

// Plays an animation. Earlier messages have set its parameters, which determine the type: a plain emote, an emote with
// an effect, or any other animation. An effect has several grades, each with its own model. There are two series of
// effects, which the server calls 7 and 8.
void PlayAnimation(u32 agent, u32 name) {
    const auto [flags, variant, emoteVariant, gradeInSeries7, gradeInSeries8] =
        std::exchange(CharCliContext::Get().animationParameters, {});
    if (gradeInSeries7)
        AgentViewCharGradedSequence7(agent, name, gradeInSeries7);
    else if (gradeInSeries8)
        AgentViewCharGradedSequence8(agent, name, gradeInSeries8);
    else if (emoteVariant)
        AgentViewCharGesture(agent, name, emoteVariant);
    else
        AgentViewCharNamedSequence(agent, name, flags, variant);
}

// Called when the server has sent what a character holds in its hands. A bundle is an item that is carried, and not
// worn.
void OnHandsChanged(const CharacterObject& object, u32 oldItem, bool hadBundle) {
    if (&object == CharCliContext::Get().ownCharacter)
        CharCliContext::Get().pendingBundle.OnAnswer();
    const u32 newItem = object.equipment[SLOT_HANDS];
    if (newItem == oldItem)
        return;
    if (object.weaponType == ITEM_TYPE_BUNDLE)
        NotifyWindows(UI_MSG_BUNDLE_TAKEN, AgentValueMsg{object.agent, newItem});
    else if (hadBundle)
        NotifyWindows(UI_MSG_BUNDLE_DROPPED, object.agent);
}

// Updates what the client knows about an agent after an action or a change of a property. Doesn't change the agent's
// model.
void UpdateAgentData(u32 kind, u32 agent, u32 other, u32 value) {
    CharCliVitalsOnProperty(kind, agent, value);
    if (CharacterObject* object = CharacterObject::Find(agent)) {
        object->OnProperty(kind, other, value);
        const bool turnsTowardsOther =
            kind == PROPERTY_ATTACK || kind == PROPERTY_SKILL_ACTIVATE || kind == PROPERTY_SKILL;
        if (other && turnsTowardsOther)
            object->TurnTowards(other);
    }
    if (kind == PROPERTY_PREPARED_VALUE)
        CharCliContext::Get().causingSkill = value;
    if (kind == PROPERTY_KIND_64)
        CharCliContext::Get().kind64Agent = agent;
}

}  // namespace

u32 CharCliSlotToView(u32 serverSlot) {
    ASSERT(serverSlot < CHAR_EQUIP_SLOT_COUNT);
    return VIEW_SLOTS[serverSlot];
}

u32 CharCliSlotFromView(u32 viewSlot) {
    ASSERT(viewSlot < CHAR_EQUIP_SLOT_COUNT);
    return u32(std::ranges::find(VIEW_SLOTS, viewSlot) - VIEW_SLOTS);
}

// Called when the server has changed an item that a character wears or holds. `slot` is the server's number.
void CharCliEquipSlot(u32 agent, u32 slot, u32 item) {
    CharacterObject* object = CharacterObject::Find(agent);
    if (!object || slot >= CHAR_EQUIP_SLOT_COUNT)
        return GameMsgRefuse(__func__, agent, "Not a character, or an invalid slot");
    const u32 oldItem = object->equipment[slot];
    const bool hadBundle = object->weaponType == ITEM_TYPE_BUNDLE;  // the old item may not exist any more
    object->SetEquipment(slot, item);
    if (slot == SLOT_HANDS)
        OnHandsChanged(*object, oldItem, hadBundle);
    if (slot == SLOT_COSTUME || slot == SLOT_HEAD_COSTUME) {
        SetAuraVisible(agent, FindAura(slot, oldItem), false);
        SetAuraVisible(agent, FindAura(slot, item), true);
    }
    if (item)
        AgentViewCharEquip(agent, VIEW_SLOTS[slot], item);
    else
        AgentViewCharUnequip(agent, VIEW_SLOTS[slot]);
}

// Receives the items in an agent's hands.
void CharCliOnMsg109(u32 agent, u32 item0, u32 item1) {
    CharCliEquipSlot(agent, 0, item0);
    CharCliEquipSlot(agent, 1, item1);
}

// Receives all equipped items of an agent.
void CharCliOnMsg110(u32 agent, u32 item0, u32 item1, u32 item2, u32 item3, u32 item4, u32 item5, u32 item6, u32 item7,
                     u32 item8) {
    u32 slot = 0;
    for (u32 item : {item0, item1, item2, item3, item4, item5, item6, item7, item8})
        CharCliEquipSlot(agent, slot++, item);
}

void CharCliSetAgentModelWord(u32 agent, u32 shape) { CharCliContext::Get().overrides[agent].shape = shape; }

void CharCliSetAgentName(u32 agent, const char16_t* name) {
    auto& storedName = CharCliContext::Get().overrides[agent].name;
    const bool isChanged = !storedName || storedName->empty() || *storedName != name;
    storedName = name;
    if (isChanged && CharCliIsKnownCharacter(agent))
        NotifyWindows(UI_MSG_AGENT_RENAMED, AgentTextMsg{agent, name});
}

// Applies an action or a change to the data about the agent, and then to its model. `other` is the other agent that is
// involved, such as the target.
void CharCliAgentProperty(u32 kind, u32 agent, u32 other, u32 value) {
    constexpr u32 flagNamed = 0x10;
    if (agent == 0)
        return GameMsgRefuse(__func__, agent, "No agent");
    UpdateAgentData(kind, agent, other, value);
    CharCliContext& context = CharCliContext::Get();
    if (context.modeFlags & MODE_KEEPS_MODELS)
        return;                                     // also keeps the overrides, which the models are made from

    switch (kind) {
    case PROPERTY_MODEL:
        context.overrides[agent].model = value;
        return AgentViewCharCompositeChanged(agent);
    case PROPERTY_COMPOSITES: return AgentViewCharCompositeChanged(agent);
    case PROPERTY_PIECE:                            // `other` is the piece here, and in the next case
        if (other >= CHAR_PIECES)
            return GameMsgRefuse(__func__, agent, "Invalid piece");
        context.overrides[agent].pieces[other] = value;
        return AgentViewCharCompositeChanged(agent);
    case PROPERTY_PIECE_COLOR:
        if (other >= CHAR_PIECES)
            return GameMsgRefuse(__func__, agent, "Invalid piece");
        context.overrides[agent].colors[other] = value;
        return AgentViewCharCompositeChanged(agent);
    case PROPERTY_LEVEL:
        context.overrides[agent].level = value;
        return AgentViewCharSetLevel(agent, value);
    case PROPERTY_LEVEL_UP:
        context.overrides[agent].level = value;
        CharCliHeroSetLevel(agent, value);
        return AgentViewCharLevelUp(agent, value);
    case PROPERTY_TEAM_COLOR: return AgentViewCharSetTeamColor(agent, value);
    case PROPERTY_POSE: return AgentViewCharSetPose(agent, value);
    case PROPERTY_GLOW: return AgentViewCharSetGlow(agent, value);
    case PROPERTY_GUILD: return AgentViewCharSetGuildIndex(agent, value);
    case PROPERTY_GUILD_SHORT: return AgentViewCharSetGuildIndexShort(agent, value);

    case PROPERTY_ENERGY_MAXIMUM: return AgentViewCharPoolMax(agent, AG_POOL_ENERGY, value);
    case PROPERTY_HEALTH_MAXIMUM: return AgentViewCharPoolMax(agent, AG_POOL_HEALTH, value);
    case PROPERTY_REVIVED:
        AgentViewCharPoolRate(agent, AG_POOL_HEALTH, 0);
        return AgentViewCharPoolValue(agent, AG_POOL_HEALTH, 1);

    case PROPERTY_HIT: return AgentViewCharHitTimed(agent);
    case PROPERTY_RELEASE: return AgentViewCharReleaseTimed(agent);
    case PROPERTY_CANCEL_ATTACK: return AgentViewCharCancelAttack(agent);
    case PROPERTY_ATTACK: return AgentViewCharAttack(agent, other, value);
    case PROPERTY_SECOND_ATTACK:
    case PROPERTY_SECOND_ATTACK_TOO: return AgentViewMarkSecondAttack(agent);
    case PROPERTY_HIT_KIND: return AgentViewCharHitKind(agent, other, value);
    case PROPERTY_REACTION: return AgentViewCharReaction(agent, value);
    case PROPERTY_KNOCKED_DOWN: return AgentViewCharKnockDown(agent, 0.4f);
    case PROPERTY_SKILL_ACTIVATE: return AgentViewCharSkillActivate(agent, other, value);
    case PROPERTY_SKILL: return AgentViewCharSkillUse(agent, other, value);
    case PROPERTY_SKILL_USED: return NotifyWindows(UI_MSG_AGENT_SKILL_USED, AgentValueMsg{agent, value});
    case PROPERTY_SKILL_HIT_17: return AgentViewCharSkillHit17(agent);
    case PROPERTY_SKILL_HIT_18: return AgentViewCharSkillHit18(agent);
    case PROPERTY_SKILL_HIT_22: return AgentViewCharSkillHit22(agent);
    case PROPERTY_SKILL_INTERRUPTED: return AgentViewCharSkillInterrupted(agent);
    case PROPERTY_SKILL_FINISHED: return AgentViewCharSkillFinished(agent);

    case PROPERTY_AURA_ON: return AgentViewCharAura(agent, value, true);
    case PROPERTY_AURA_OFF: return AgentViewCharAura(agent, value, false);
    case PROPERTY_SHAKE: return AgentViewCharShake(agent);
    case PROPERTY_SHOW_MARKER: return AgentViewCharShowMarker(agent, value);
    case PROPERTY_HIDE_MARKER: return AgentViewCharHideMarker(agent);
    case PROPERTY_STATUS: return AgentViewCharStatusByte(agent, value);
    case PROPERTY_GHOST: return AgentViewCharAttachGhost(agent, other, value);
    case PROPERTY_OWN_GHOST: return AgentViewCharAttachGhost(agent, agent, value);
    case PROPERTY_NUMBER: return AgentViewCharFloatingNumber(agent, other, value);

    case PROPERTY_ANIMATION: return PlayAnimation(agent, value);
    case PROPERTY_NAMED_ANIMATION:
        AgentViewCharNamedSequence(agent, value, context.animationParameters[0] | flagNamed,
                                   context.animationParameters[1]);
        context.animationParameters = {};
        return;
    }
    if (kind >= PROPERTY_ANIMATION_1 && kind <= PROPERTY_ANIMATION_5)
        context.animationParameters[kind - PROPERTY_ANIMATION_1] = value;
}

// Like CharCliAgentProperty, but without another agent.
void CharCliOnMsg160(u32 kind, u32 agent, u32 value) { CharCliAgentProperty(kind, agent, 0, value); }

// Applies damage, or a change of health or energy, to the data about the agent, and then to its model. The value is
// usually a fraction of the maximum. Despite its name, this function isn't about animations.
void CharCliAgentAnimationProperty(u32 kind, u32 agent, u32 other, f32 value) {
    if (agent == 0)
        return GameMsgRefuse(__func__, agent, "No agent");
    CharCliContext& context = CharCliContext::Get();
    CharCliVitalsOnChange(kind, agent, value);
    if (context.modeFlags & MODE_KEEPS_MODELS)
        return;
    // An earlier message, PROPERTY_PREPARED_VALUE, has named the skill that causes the next damage or healing.
    const auto takeCausingSkill = [&] { return std::exchange(context.causingSkill, 0); };
    switch (kind) {
    case PROPERTY_DAMAGE:
    case PROPERTY_DAMAGE_1:
    case PROPERTY_DAMAGE_2: {
        const u32 damageFlags = kind - PROPERTY_DAMAGE;     // 1: critical hit, 2: doesn't change the health
        const u32 causingSkill = takeCausingSkill();
        return AgentViewCharDamage(agent, other, value, causingSkill, damageFlags);
    }
    case PROPERTY_ENERGY: return AgentViewCharPoolValue(agent, AG_POOL_ENERGY, value);
    case PROPERTY_HEALTH: return AgentViewCharPoolValue(agent, AG_POOL_HEALTH, value);
    case PROPERTY_ENERGY_RATE: return AgentViewCharPoolRate(agent, AG_POOL_ENERGY, value);
    case PROPERTY_HEALTH_RATE: return AgentViewCharPoolRate(agent, AG_POOL_HEALTH, value);
    case PROPERTY_ENERGY_CHANGE:
    case PROPERTY_ENERGY_CHANGE_1: {
        const bool isOnlyEffect = kind == PROPERTY_ENERGY_CHANGE_1;     // doesn't change the energy itself
        return AgentViewCharPoolChange(agent, other, AG_POOL_ENERGY, value, 0, isOnlyEffect);
    }
    case PROPERTY_HEALTH_CHANGE:
    case PROPERTY_HEALTH_CHANGE_1: {
        const bool isOnlyEffect = kind == PROPERTY_HEALTH_CHANGE_1;     // doesn't change the health itself
        const u32 causingSkill = takeCausingSkill();
        return AgentViewCharPoolChange(agent, other, AG_POOL_HEALTH, value, causingSkill, isOnlyEffect);
    }
    case PROPERTY_ACTIVATION: return AgentViewCharActivationOverride(agent, value);
    case PROPERTY_ENERGY_SPENT: return AgentViewCharPool0Change(agent, AG_POOL_ENERGY, value);
    case PROPERTY_KNOCKED_DOWN_FOR: return AgentViewCharKnockDown(agent, value);
    }
}

// Like CharCliAgentAnimationProperty, but without another agent.
void CharCliOnMsg163(u32 kind, u32 agent, f32 value) { CharCliAgentAnimationProperty(kind, agent, 0, value); }

// Receives the special rules of this map, as flags.
void CharCliOnMsg91(u32 flags) { CharCliContext::Get().modeFlags = flags; }

u32 CharCliGetAgentOverrideModel(u32 agent) { return GetOverrides(agent).model; }
u32 CharCliGetAgentOverridePiece(u32 agent, u32 piece) {
    ASSERT(piece < CHAR_PIECES);
    return GetOverrides(agent).pieces[piece];
}
u32 CharCliGetAgentOverrideColor(u32 agent, u32 piece) {
    ASSERT(piece < CHAR_PIECES);
    return GetOverrides(agent).colors[piece];
}

u32 CharCliGetAgentLevel(u32 agent) {
    const u32 level = GetOverrides(agent).level;
    return level ? level : CharCliGetAgentDefinition(agent).level;
}

u32 CharCliGetAgentEquipment(u32 agent, u32 slot) {
    const CharacterObject* object = CharacterObject::Find(agent);
    return object ? object->equipment[CharCliSlotFromView(slot)] : 0;
}

// Returns the item that the agent carries, or 0. For the player's character, a requested change already counts.
u32 CharCliGetAgentBundle(u32 agent) {
    const CharacterObject* object = CharacterObject::Find(agent);
    const u32 bundle = object && object->weaponType == ITEM_TYPE_BUNDLE ? object->equipment[SLOT_HANDS] : 0;
    const CharCliContext& context = CharCliContext::Get();
    return object && object == context.ownCharacter ? context.pendingBundle.ValueOr(bundle) : bundle;
}

u32 CharCliGetKind64Agent() { return CharCliContext::Get().kind64Agent; }
