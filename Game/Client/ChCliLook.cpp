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

constexpr u32 BUNDLE = 6;                           // type of an item that is carried with both hands
enum Slot : u32 { HANDS = 0, BODY_COSTUME = 7, HEAD_COSTUME = 8 };
constexpr u32 VIEW_SLOTS[CHAR_EQUIP_SLOTS] = {0, 1, 2, 5, 3, 6, 4, 7, 8};       // by the server's

const AgentLook& LookOf(u32 agent) {
    static const AgentLook plain;
    const auto& looks = CharCliContext::Get().looks;
    const auto found = looks.find(agent);
    return found == looks.end() ? plain : found->second;
}

// The glow that belongs to a costume.
u32 FindAura(u32 slot, u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    if (!info)
        return AURA_NONE;
    if (slot == BODY_COSTUME) {
        const u32 row = ConstCostumeFindA(info->model, 0);
        return row ? ConstCostumeGetA(row) : AURA_NONE;
    }
    const u32 row = ConstCostumeFindRow(info->model, 0);
    return row ? ConstCostumeGetB(row) : AURA_NONE;
}

void ShowAura(u32 agent, u32 aura, bool on) {
    if (aura >= AURA_COUNT)
        return;
    if (u32 file = on ? ConstAuraGet(aura) : 0)
        ModelPreload(FileIdToName(file));
    AgentViewCharAura(agent, aura, on);
}

void PlayAnimation(u32 agent, u32 name) {
    const auto given = std::exchange(CharCliContext::Get().animation, {});
    if (given[3])
        AgentViewCharGradedSequence7(agent, name, given[3]);
    else if (given[4])
        AgentViewCharGradedSequence8(agent, name, given[4]);
    else if (given[2])
        AgentViewCharGesture(agent, name, given[2]);
    else
        AgentViewCharNamedSequence(agent, name, given[0], given[1]);
}

}  // namespace

u32 CharCliSlotToView(u32 serverSlot) {
    ASSERT(serverSlot < CHAR_EQUIP_SLOTS);
    return VIEW_SLOTS[serverSlot];
}

u32 CharCliSlotFromView(u32 viewSlot) {
    ASSERT(viewSlot < CHAR_EQUIP_SLOTS);
    return u32(std::ranges::find(VIEW_SLOTS, viewSlot) - VIEW_SLOTS);
}

void CharCliEquipSlot(u32 agent, u32 slot, u32 item) {
    CharacterObject* object = CharacterObject::Find(agent);
    if (!object || slot >= CHAR_EQUIP_SLOTS)
        return GameMsgRefuse(__func__, agent, "No such slot of a character");
    const u32 oldItem = object->equipment[slot];
    const bool hadBundle = object->weaponType == BUNDLE;            // the item itself may be gone
    object->SetEquipment(slot, item);
    if (slot == HANDS && object == CharCliContext::Get().own)
        CharCliContext::Get().bundle.OnAnswer();
    if (slot == HANDS && item != oldItem) {
        if (object->weaponType == BUNDLE)
            NotifyWindows(UI_MSG_BUNDLE_TAKEN, AgentValueMsg{agent, item});
        else if (hadBundle)
            NotifyWindows(UI_MSG_BUNDLE_DROPPED, agent);
    }
    if (slot == BODY_COSTUME || slot == HEAD_COSTUME) {
        ShowAura(agent, FindAura(slot, oldItem), false);
        ShowAura(agent, FindAura(slot, item), true);
    }
    if (item)
        AgentViewCharEquip(agent, VIEW_SLOTS[slot], item);
    else
        AgentViewCharUnequip(agent, VIEW_SLOTS[slot]);
}

void CharCliOnMsg109(u32 agent, u32 first, u32 second) {
    CharCliEquipSlot(agent, 0, first);
    CharCliEquipSlot(agent, 1, second);
}

void CharCliOnMsg110(u32 agent, u32 a, u32 b, u32 c, u32 d, u32 e, u32 f, u32 g, u32 h, u32 i) {
    u32 slot = 0;
    for (u32 item : {a, b, c, d, e, f, g, h, i})
        CharCliEquipSlot(agent, slot++, item);
}

void CharCliSetAgentModelWord(u32 agent, u32 shape) { CharCliContext::Get().looks[agent].shape = shape; }

void CharCliSetAgentName(u32 agent, const char16_t* name) {
    auto& old = CharCliContext::Get().looks[agent].name;
    const bool isNew = !old || old->empty() || *old != name;
    old = name;
    if (isNew && CharCliIsKnownCharacter(agent))
        NotifyWindows(UI_MSG_AGENT_RENAMED, AgentTextMsg{agent, name});
}

// What happened to an agent: to its record here, and to its figure. `other` is another agent that has to do with it.
void CharCliAgentProperty(u32 kind, u32 agent, u32 other, u32 value) {
    constexpr u32 figuresStayAsTheyAre = 0x2, isNamed = 0x10;
    if (agent == 0)
        return GameMsgRefuse(__func__, agent, "No agent");
    CharCliContext& context = CharCliContext::Get();
    CharCliVitalsOnProperty(kind, agent, value);
    CharacterObject* object = CharacterObject::Find(agent);
    if (object) {
        object->OnProperty(kind, other, value);
        if (other && (kind == PROPERTY_ATTACK || kind == PROPERTY_SKILL_ACTIVATE || kind == PROPERTY_SKILL))
            object->TurnTowards(other);
    }
    if (kind == PROPERTY_PREPARED_VALUE)
        context.animationValue = value;
    if (kind == PROPERTY_KIND_64)
        context.kind64Agent = agent;
    if (context.modeFlags & figuresStayAsTheyAre)
        return;

    switch (kind) {
    case PROPERTY_MODEL:
        context.looks[agent].model = value;
        return AgentViewCharCompositeChanged(agent);
    case PROPERTY_COMPOSITES: return AgentViewCharCompositeChanged(agent);
    case PROPERTY_PIECE:
    case PROPERTY_PIECE_COLOR:
        if (other >= CHAR_PIECES)
            return GameMsgRefuse(__func__, agent, "No such piece");
        (kind == PROPERTY_PIECE ? context.looks[agent].pieces : context.looks[agent].colors)[other] = value;
        return AgentViewCharCompositeChanged(agent);
    case PROPERTY_LEVEL:
        context.looks[agent].level = value;
        return AgentViewCharSetLevel(agent, value);
    case PROPERTY_LEVEL_UP:
        context.looks[agent].level = value;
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
        AgentViewCharNamedSequence(agent, value, context.animation[0] | isNamed, context.animation[1]);
        context.animation = {};
        return;
    }
    if (kind >= PROPERTY_ANIMATION_1 && kind <= PROPERTY_ANIMATION_5)
        context.animation[kind - PROPERTY_ANIMATION_1] = value;
}

void CharCliOnMsg160(u32 kind, u32 agent, u32 value) { CharCliAgentProperty(kind, agent, 0, value); }

// The same for changes that are measured.
void CharCliAgentAnimationProperty(u32 kind, u32 agent, u32 other, f32 value) {
    constexpr u32 figuresStayAsTheyAre = 0x2;
    if (agent == 0)
        return GameMsgRefuse(__func__, agent, "No agent");
    CharCliContext& context = CharCliContext::Get();
    CharCliVitalsOnChange(kind, agent, value);
    if (context.modeFlags & figuresStayAsTheyAre)
        return;
    const auto takePrepared = [&] { return std::exchange(context.animationValue, 0); };
    switch (kind) {
    case PROPERTY_DAMAGE:
    case PROPERTY_DAMAGE_1:
    case PROPERTY_DAMAGE_2: return AgentViewCharDamage(agent, other, value, takePrepared(), kind - PROPERTY_DAMAGE);
    case PROPERTY_ENERGY: return AgentViewCharPoolValue(agent, AG_POOL_ENERGY, value);
    case PROPERTY_HEALTH: return AgentViewCharPoolValue(agent, AG_POOL_HEALTH, value);
    case PROPERTY_ENERGY_RATE: return AgentViewCharPoolRate(agent, AG_POOL_ENERGY, value);
    case PROPERTY_HEALTH_RATE: return AgentViewCharPoolRate(agent, AG_POOL_HEALTH, value);
    case PROPERTY_ENERGY_CHANGE:
    case PROPERTY_ENERGY_CHANGE_1:
        return AgentViewCharPoolChange(agent, other, AG_POOL_ENERGY, value, 0, kind - PROPERTY_ENERGY_CHANGE);
    case PROPERTY_HEALTH_CHANGE:
    case PROPERTY_HEALTH_CHANGE_1:
        return AgentViewCharPoolChange(agent, other, AG_POOL_HEALTH, value, takePrepared(),
                                       kind - PROPERTY_HEALTH_CHANGE);
    case PROPERTY_ACTIVATION: return AgentViewCharActivationOverride(agent, value);
    case PROPERTY_ENERGY_SPENT: return AgentViewCharPool0Change(agent, AG_POOL_ENERGY, value);
    case PROPERTY_KNOCKED_DOWN_FOR: return AgentViewCharKnockDown(agent, value);
    }
}

void CharCliOnMsg163(u32 kind, u32 agent, f32 value) { CharCliAgentAnimationProperty(kind, agent, 0, value); }

void CharCliOnMsg91(u32 flags) { CharCliContext::Get().modeFlags = flags; }

u32 CharCliGetAgentOverrideModel(u32 agent) { return LookOf(agent).model; }
u32 CharCliGetAgentOverridePiece(u32 agent, u32 piece) {
    ASSERT(piece < CHAR_PIECES);
    return LookOf(agent).pieces[piece];
}
u32 CharCliGetAgentOverrideColor(u32 agent, u32 piece) {
    ASSERT(piece < CHAR_PIECES);
    return LookOf(agent).colors[piece];
}

u32 CharCliGetAgentLevel(u32 agent) {
    const u32 level = LookOf(agent).level;
    return level ? level : CharCliGetAgentDefinition(agent).level;
}

u32 CharCliGetAgentEquipment(u32 agent, u32 slot) {
    const CharacterObject* object = CharacterObject::Find(agent);
    return object ? object->equipment[CharCliSlotFromView(slot)] : 0;
}

u32 CharCliGetAgentBundle(u32 agent) {
    const CharacterObject* object = CharacterObject::Find(agent);
    const u32 bundle = object && object->weaponType == BUNDLE ? object->equipment[HANDS] : 0;
    const CharCliContext& context = CharCliContext::Get();
    return object && object == context.own ? context.bundle.ValueOr(bundle) : bundle;
}

u32 CharCliGetKind64Agent() { return CharCliContext::Get().kind64Agent; }
