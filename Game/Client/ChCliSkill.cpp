#include "Game/Client/ChCliSkill.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Model/MdlPreload.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Const/ConstEffect.h"
#include "Game/Const/ConstSealedDeck.h"
#include "Game/Const/ConstSkill.h"
#include "Net/Conn/CharMsg.h"

namespace {

constexpr u32 READY = 0, DISABLED = ~0u;                    // for SkillSlot::rechargeEnd
constexpr u32 STRIKE = 25;                                  // the adrenaline that a hit gains
constexpr f32 NEVER = std::numeric_limits<f32>::infinity();

SkillBar* FindBar(u32 agent) { return CharCliContext::Get().skillBars.Find(agent); }

SkillSlot* FindSlot(SkillBar* bar, u32 skill, u32 copy) {
    if (bar && skill) {
        for (SkillSlot& slot : bar->slots) {
            if (slot.skill == skill && slot.copy == copy)
                return &slot;
        }
    }
    return nullptr;
}

u64 GetCopyKey(u32 skill, u32 copy) { return u64(skill) << 32 | copy; }

bool CheckSkill(const char* operation, u32 skill) {
    if (skill < SKILL_COUNT)
        return true;
    GameMsgRefuse(operation, skill, "Unknown skill");
    return false;
}

SkillBar::Skills GetSkills(const SkillBar& bar) {
    SkillBar::Skills skills;
    std::ranges::transform(bar.slots, skills.begin(), &SkillSlot::skill);
    return skills;
}

// Returns true if these skills can be the server's answer to the change. Slots may be empty in the answer, because the
// server removes skills that the player can't use.
bool MatchesAnswer(const SkillBar::Change& change, std::span<const u32> receivedSkills) {
    for (size_t slot = 0; slot < receivedSkills.size(); ++slot) {
        const bool isRemoved = receivedSkills[slot] == 0;
        if (!isRemoved && receivedSkills[slot] != change.skills[slot])
            return false;
    }
    return true;
}

// Returns the change that the server has answered with these skills. The server may also have put other skills into the
// bar, so that no change matches. Answers arrive in the order of the changes, so this one then belongs to the oldest.
auto FindAnsweredChange(const std::vector<SkillBar::Change>& changes, std::span<const u32> receivedSkills) {
    const auto answered = std::ranges::find_if(
        changes, [=](const SkillBar::Change& change) { return MatchesAnswer(change, receivedSkills); });
    return answered == changes.end() ? changes.begin() : answered;
}

// Removes the change that the server has answered with these skills, and all older ones. Returns true if the player has
// changed the bar again since. For example, after the changes A and B, the answer to A removes A and returns true. Then
// the answer to B removes B and returns false.
bool RemoveAnsweredChanges(SkillBar& bar, std::span<const u32> receivedSkills) {
    std::erase_if(bar.changes, [now = TimeGetMs()](const SkillBar::Change& change) {
        return now - change.timeMs > u32(1000 * ANSWER_TIMEOUT_SECONDS);
    });
    if (bar.changes.empty())
        return false;
    const auto answered = FindAnsweredChange(bar.changes, receivedSkills);
    const bool hasNewerChange = answered->skills != bar.changes.back().skills;
    bar.changes.erase(bar.changes.begin(), answered + 1);
    return hasNewerChange;
}

void PreloadEffects(u32 skill) {
    for (u32 effect : ConstSkillGet(skill).effects) {
        if (const u32 file = effect < EFFECT_COUNT ? ConstEffectGet(effect) : 0)
            ModelPreload(FileIdToName(file));
    }
}

void NotifyActive(const SkillBar& bar, u32 slot, bool isActive) {
    if (slot < SKILLBAR_SLOTS)
        NotifyWindows(UI_MSG_SKILL_ACTIVE,
                      SkillbarSkillMsg{bar.agent, bar.slots[slot].skill, bar.slots[slot].copy, isActive});
}

void SetActiveSlot(SkillBar& bar, u32 slot) {
    const u32 oldSlot = std::exchange(bar.activeSlot, slot);
    if (oldSlot == slot)
        return;
    NotifyActive(bar, oldSlot, false);
    NotifyActive(bar, slot, true);
}

void SetRecharge(SkillBar& bar, SkillSlot& slot, u32 end, f32 remaining, f32 total) {
    slot.rechargeEnd = end;
    NotifyWindows(UI_MSG_SKILL_RECHARGE, SkillRechargeMsg{bar.agent, slot.skill, slot.copy, remaining, total});
}

u32 GetRechargeEnd(f64 seconds) {
    if (!(seconds > 0))
        return READY;
    u32 end = TimeGetMs() + u32(std::min(seconds * 1000, 2e9));
    while (end == READY || end == DISABLED)                 // values with another meaning
        ++end;
    return end;
}

void ClearAdrenaline(SkillBar& bar, SkillSlot& slot) {
    slot.adrenaline = 0;
    if (std::exchange(slot.shownAdrenaline, 0))
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, bar.agent);
}

// Displays the adrenaline of a hit, after the character has played its animation.
void DisplayAdrenaline() {
    std::vector<u32>& agents = CharCliContext::Get().adrenalineToShow;
    if (agents.empty())
        return;                                             // the map has changed, which clears the list
    const u32 agent = agents.front();
    agents.erase(agents.begin());
    if (SkillBar* bar = FindBar(agent)) {
        for (SkillSlot& slot : bar->slots)
            slot.shownAdrenaline = slot.adrenaline;
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
    }
}

u32 GetCopyCount(u32 skill) {
    const auto& copies = CharCliContext::Get().skillCopies;
    const auto found = copies.find(skill);
    return found == copies.end() ? 1 : found->second;
}

// Returns what remains after the loss of one hit's worth.
u32 LoseStrike(u32 adrenaline) { return adrenaline - std::min(adrenaline, STRIKE); }

void SwapBits(u32& bits, u32 first, u32 second) {
    const bool areEqual = (bits >> first & 1) == (bits >> second & 1);
    if (!areEqual)
        bits ^= 1u << first | 1u << second;                 // inverts both
}

// Returns null if the player can't change the bar. In combat instances, only special rules allow it.
SkillBar* FindEditableBar(u32 agent) {
    constexpr u32 editableInCombat = 0x2;
    const bool isEditable = MsCliGetInstanceType() == MS_OUTPOST || CharCliContext::Get().modeFlags & editableInCombat;
    return isEditable ? FindBar(agent) : nullptr;
}

}  // namespace

// Messages from the server

// Called with the server's answer to a change. If the player has changed the bar again since, the answer is outdated:
// requests the player's latest bar again, so that the server answers with that, and returns true. The displayed bar can
// be older, because the server also changes single slots.
static bool ResendNewerBar(SkillBar& bar, std::span<const u32> receivedSkills) {
    const bool isOutdated = RemoveAnsweredChanges(bar, receivedSkills);
    if (!isOutdated || !FindEditableBar(bar.agent))
        return false;
    const SkillBar::Skills latestSkills = bar.changes.back().skills;    // a copy, because the call adds a change
    CharCliSkillbarChangeAll(bar.agent, latestSkills);
    return true;
}

// Replaces a whole bar. If the player has just changed it, this can be the server's answer. Unless `create` is set,
// agents without a bar don't get one, and skills that were already in the bar keep their recharge and adrenaline.
void CharCliSkillbarLoad(u32 agent, std::span<const u32> skills, std::span<const u32> copies, u32 create) {
    SkillBar* bar = FindBar(agent);
    const bool isIgnored = bar ? ResendNewerBar(*bar, skills) : !create;
    if (isIgnored)
        return;
    if (!bar)
        bar = &CharCliContext::Get().skillBars.Insert({.agent = agent});
    SkillBar oldBar = *bar;
    std::ranges::fill(bar->slots, SkillSlot());
    bar->activeSlot = SKILLBAR_SLOTS;
    bar->slotFlags = 0;
    for (u32 i = 0; i < std::min(skills.size(), copies.size()); ++i) {
        if (skills[i] == 0 || !CheckSkill(__func__, skills[i]))
            continue;
        const SkillSlot* oldSlot = create ? nullptr : FindSlot(&oldBar, skills[i], copies[i]);
        bar->slots[i] = oldSlot ? *oldSlot : SkillSlot{.skill = skills[i], .copy = copies[i]};
        if (MsCliGetInstanceType() == MS_COMBAT)
            PreloadEffects(skills[i]);
    }
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarSetSlot(u32 agent, u32 slot, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (!bar || slot >= SKILLBAR_SLOTS || !CheckSkill(__func__, skill))
        return;
    bar->slots[slot] = {.skill = skill, .copy = copy};
    if (MsCliGetInstanceType() == MS_COMBAT)
        PreloadEffects(skill);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarSetSlotFlag(u32 agent, u32 slot, u32 value) {
    SkillBar* bar = FindBar(agent);
    if (!bar || slot >= SKILLBAR_SLOTS)
        return;
    bar->slotFlags = value ? bar->slotFlags | 1u << slot : bar->slotFlags & ~(1u << slot);
    NotifyWindows(UI_MSG_SKILLBAR_FLAG, SkillbarFlagMsg{agent, slot, value});
}

void CharCliSkillbarSetSlotFlags(u32 agent, u32 flags) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    const u32 changedFlags = std::exchange(bar->slotFlags, flags) ^ flags;
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        if (changedFlags >> slot & 1)
            NotifyWindows(UI_MSG_SKILLBAR_FLAG, SkillbarFlagMsg{agent, slot, flags >> slot & 1});
    }
}

void CharCliSkillbarActivate(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (const SkillSlot* slot = FindSlot(bar, skill, copy))
        SetActiveSlot(*bar, u32(slot - bar->slots));
}

void CharCliSkillbarActivateEnd(u32 agent) {
    if (SkillBar* bar = FindBar(agent))
        SetActiveSlot(*bar, SKILLBAR_SLOTS);
}

void CharCliSkillbarAddAdrenaline(u32 agent, u32 amount) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    constexpr f32 secondsUntilLoss = 25;                        // unless the character gains more adrenaline
    bool usesAdrenaline = false;
    for (SkillSlot& slot : bar->slots) {
        const u32 cost = ConstSkillGet(slot.skill).adrenaline;
        if (slot.rechargeEnd != READY || !slot.skill || !cost)
            continue;
        slot.adrenaline = u32(std::min<u64>(cost, u64(slot.adrenaline) + amount));
        usesAdrenaline = true;
    }
    if (!usesAdrenaline)
        return;
    NotifyWindows(UI_MSG_ADRENALINE_GAINED, AgentFloatMsg{agent, secondsUntilLoss});
    CharCliContext::Get().adrenalineToShow.push_back(agent);
    AgentViewRunAfterActions(DisplayAdrenaline);
}

void CharCliSkillbarClearAdrenaline(u32 agent) {
    if (SkillBar* bar = FindBar(agent)) {
        for (SkillSlot& slot : bar->slots)
            slot.adrenaline = slot.shownAdrenaline = 0;
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
    }
}

void CharCliSkillbarSetAdrenaline(u32 agent, u32 skill, u32 copy, u32 value) {
    if (SkillSlot* slot = FindSlot(FindBar(agent), skill, copy)) {
        slot->adrenaline = slot->shownAdrenaline = value;
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
    }
}

// The used skill loses all of its adrenaline, and every other skill loses one hit's worth.
void CharCliSkillbarSpendAdrenaline(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    const SkillSlot* used = FindSlot(bar, skill, copy);
    if (!used)
        return;
    for (SkillSlot& slot : bar->slots) {
        if (&slot == used) {
            slot.adrenaline = slot.shownAdrenaline = 0;
        } else {
            slot.adrenaline = LoseStrike(slot.adrenaline);
            slot.shownAdrenaline = LoseStrike(slot.shownAdrenaline);
        }
    }
    NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
}

void CharCliSkillbarPendingAdd(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (bar && ++bar->pendingUses[GetCopyKey(skill, copy)] == 1)
        NotifyWindows(UI_MSG_SKILL_PENDING, SkillbarSkillMsg{agent, skill, copy, true});
}

// Adds a pending use of a skill. For the player's character, CharCliUseSkill has already added it.
void CharCliOnMsg229(u32 agent, u32 skill, u32 copy) {
    if (agent != CharCliGetOwnAgentId())
        CharCliSkillbarPendingAdd(agent, skill, copy);
}

void CharCliSkillbarPendingRemove(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    const auto pending = bar->pendingUses.find(GetCopyKey(skill, copy));
    if (pending == bar->pendingUses.end())
        return LogPrintf(LOG_ERROR, "Pending skill %u copy %d not found", skill, copy);
    if (--pending->second == 0) {
        bar->pendingUses.erase(pending);
        NotifyWindows(UI_MSG_SKILL_PENDING, SkillbarSkillMsg{agent, skill, copy, false});
    }
}

void CharCliSkillbarStartRecharge(u32 agent, u32 skill, u32 copy, u32 seconds) {
    SkillBar* bar = FindBar(agent);
    if (SkillSlot* slot = FindSlot(bar, skill, copy)) {
        ClearAdrenaline(*bar, *slot);
        SetRecharge(*bar, *slot, GetRechargeEnd(seconds), f32(seconds), f32(seconds));
    }
}

void CharCliSkillbarEndRecharge(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (SkillSlot* slot = FindSlot(bar, skill, copy))
        SetRecharge(*bar, *slot, READY, 0, 0);
}

void CharCliSkillbarDisable(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (SkillSlot* slot = FindSlot(bar, skill, copy)) {
        ClearAdrenaline(*bar, *slot);
        SetRecharge(*bar, *slot, DISABLED, NEVER, NEVER);
    }
}

void CharCliSkillbarSetRecharge(u32 agent, u32 skill, u32 copy, u32 total, f32 remaining) {
    SkillBar* bar = FindBar(agent);
    if (SkillSlot* slot = FindSlot(bar, skill, copy))
        SetRecharge(*bar, *slot, GetRechargeEnd(remaining), remaining, f32(total));
}

void CharCliSkillbarRemove(u32 agent) { CharCliContext::Get().skillBars.Remove(agent); }

void CharCliSkillSetFirstSet(std::span<const u32> bits) {
    CharCliContext::Get().firstSkillSet.SetBytes(bits.data(), bits.size_bytes());
}

void CharCliUnlockedSkillsSet(std::span<const u32> bits) {
    CharCliContext::Get().learntSkills.SetBytes(bits.data(), bits.size_bytes());
    NotifyWindows(UI_MSG_SKILLS_REPLACED);
}

void CharCliUnlockedSkillAdd(u32 skill, u32 count) {
    if (!skill || !count || !CheckSkill(__func__, skill))
        return;
    CharCliContext::Get().learntSkills.Set(skill);
    CharCliContext::Get().skillCopies[skill] = count;
    NotifyWindows(UI_MSG_SKILL_LEARNT, SkillCopyMsg{skill, count - 1});
}

static void SetCopyCount(u32 skill, u32 count) {
    CharCliContext::Get().learntSkills.Set(skill, count > 0);
    if (count > 1)
        CharCliContext::Get().skillCopies[skill] = count;
    else
        CharCliContext::Get().skillCopies.erase(skill);
}
void CharCliUnlockedSkillUpdate(u32 skill, u32 count) {
    if (!skill || !CheckSkill(__func__, skill))
        return;
    SetCopyCount(skill, count);
    NotifyWindows(UI_MSG_SKILLS_REPLACED);
}

void CharCliUnlockedSkillRemove(u32 skill) {
    constexpr u32 maxCopies = 1000;
    const u32 copyCount = std::min(GetCopyCount(skill), maxCopies);
    CharCliContext::Get().learntSkills.Set(skill, false);
    CharCliContext::Get().skillCopies.erase(skill);
    for (u32 copy = copyCount; copy-- > 0;)
        NotifyWindows(UI_MSG_SKILL_LOST, SkillCopyMsg{skill, copy});
}

// Replaces one copy of a skill in the bar. The copies of a skill are numbered from 0 without gaps, so the numbers of
// all later copies of the old skill decrease by one.
static void ReplaceInBar(SkillBar& bar, u32 newSkill, SkillCopy old) {
    for (SkillSlot& slot : bar.slots) {
        if (slot.skill != old.skill)
            continue;
        if (slot.copy == old.copy)
            slot = {.skill = newSkill};
        else if (slot.copy > old.copy)
            --slot.copy;
    }
}

// Replaces one copy of a skill that the player's character has learnt, and the same copy in the skill bar. After that,
// the character has a single copy of the new skill.
void CharCliUnlockedSkillReplace(u32 newSkill, u32 oldSkill, u32 copy) {
    CharCliContext& context = CharCliContext::Get();
    const u32 copyCount = GetCopyCount(oldSkill);
    if (newSkill == oldSkill || !newSkill || !CheckSkill(__func__, newSkill) || copy >= copyCount)
        return GameMsgRefuse(__func__, newSkill, "Invalid new skill, or the old one isn't learnt");
    context.learntSkills.Set(newSkill);
    context.skillCopies.erase(newSkill);                    // without an entry, there is one copy
    NotifyWindows(UI_MSG_SKILL_LEARNT, SkillCopyMsg{newSkill, 0});
    SetCopyCount(oldSkill, copyCount - 1);
    NotifyWindows(UI_MSG_SKILL_LOST, SkillCopyMsg{oldSkill, copy});

    const u32 ownAgent = CharCliGetOwnAgentId();
    if (SkillBar* bar = FindBar(ownAgent)) {
        ReplaceInBar(*bar, newSkill, {oldSkill, copy});
        PreloadEffects(newSkill);
        NotifyWindows(UI_MSG_SKILLBAR_CHANGED, ownAgent);
    }
    NotifyWindows(UI_MSG_SKILL_REPLACED, newSkill);
}

// Queries of the windows

static const SkillSlot& GetSlot(u32 agent, u32 slot) {
    static constexpr SkillSlot empty;
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar ? bar->slots[slot] : empty;
}

SkillCopy CharCliGetSkillbarSlot(u32 agent, u32 slot) {
    return {GetSlot(agent, slot).skill, GetSlot(agent, slot).copy};
}
u32 CharCliSkillbarGetShownAdrenaline(u32 agent, u32 slot) { return GetSlot(agent, slot).shownAdrenaline; }

// Only the server ends a recharge. If its message is late, the remaining time stays at 1 ms.
u32 CharCliSkillbarGetRecharge(u32 agent, u32 slot) {
    const u32 end = GetSlot(agent, slot).rechargeEnd;
    if (end == READY || end == DISABLED)
        return end == READY ? 0 : SKILL_RECHARGE_NEVER;
    return u32(std::max(1, s32(end - TimeGetMs())));
}

bool CharCliSkillbarGetSlotFlag(u32 agent, u32 slot) {
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar && bar->slotFlags >> slot & 1;
}

bool CharCliSkillbarIsSlotPending(u32 agent, u32 slot) {
    const auto [skill, copy] = CharCliGetSkillbarSlot(agent, slot);
    return skill && FindBar(agent)->pendingUses.contains(GetCopyKey(skill, copy));
}

bool CharCliSkillbarIsSlotActive(u32 agent, u32 slot) {
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar && bar->activeSlot == slot;
}

u32 CharCliIsSkillUnlocked(u32 skill) {
    return CharCliContext::Get().learntSkills.Get(skill) ? GetCopyCount(skill) : 0;
}

bool CharCliNextUnlockedSkill(u32& cursor, u32& skill, u32& count) {
    const s32 next = CharCliContext::Get().learntSkills.FindSet(cursor / 32, ~0u << cursor % 32);
    skill = next > 0 ? u32(next) : 0;
    count = skill ? GetCopyCount(skill) : 0;
    cursor = skill + 1;
    return skill;
}

bool CharCliNextSkillByKeys(u32 chapter, u32 profession, u32& skill) {
    while (++skill < SKILL_COUNT) {
        const SkillRecord& record = ConstSkillGet(skill);
        if (record.isInTemplates && record.chapter == chapter && record.profession == profession)
            return true;
    }
    return false;
}

// Actions of the player

void CharCliSkillbarChangeSlot(u32 agent, u32 slot, u32 skill, u32 copy) {
    ASSERT(slot < SKILLBAR_SLOTS && skill < SKILL_COUNT);
    SkillBar* bar = FindEditableBar(agent);
    if (!bar)
        return;
    CharMsgSend97(agent, slot, skill, copy);
    bar->slots[slot] = {.skill = skill, .copy = copy};
    bar->slotFlags &= ~(1u << slot);
    CharCliSkillbarRecordChange(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarChangeAll(u32 agent, std::span<const u32> skills) {
    SkillBar* bar = FindEditableBar(agent);
    if (!bar)
        return;
    CharMsgSend98(agent, skills);
    std::ranges::fill(bar->slots, SkillSlot());
    bar->slotFlags = 0;
    for (u32 i = 0; i < std::min<size_t>(skills.size(), SKILLBAR_SLOTS); ++i) {
        const u32 copy = u32(std::ranges::count(skills.first(i), skills[i]));   // how often it is in the slots before
        bar->slots[i] = {.skill = skills[i], .copy = copy};
    }
    CharCliSkillbarRecordChange(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarRecordChange(u32 agent) {
    if (SkillBar* bar = FindBar(agent))
        bar->changes.push_back({GetSkills(*bar), TimeGetMs()});
}

// Swaps two slots. One of them or both may be empty.
void CharCliSkillbarMoveSlot(u32 agent, u32 from, u32 to) {
    ASSERT(from < SKILLBAR_SLOTS && to < SKILLBAR_SLOTS);
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    SkillSlot &fromSlot = bar->slots[from], &toSlot = bar->slots[to];
    // CharMsgSend99 swaps two skills, and CharMsgSend100 moves a skill to an empty slot.
    if (fromSlot.skill && toSlot.skill)
        CharMsgSend99(agent, fromSlot.skill, fromSlot.copy, toSlot.skill, toSlot.copy);
    else if (fromSlot.skill)
        CharMsgSend100(agent, fromSlot.skill, fromSlot.copy, to);
    else if (toSlot.skill)
        CharMsgSend100(agent, toSlot.skill, toSlot.copy, from);
    std::swap(fromSlot, toSlot);
    SwapBits(bar->slotFlags, from, to);
    if (bar->activeSlot == from || bar->activeSlot == to)
        bar->activeSlot = from + to - bar->activeSlot;      // the other one of the two
    CharCliSkillbarRecordChange(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarUseHeroSkill(u32 agent, u32 slot, u32 target) {
    const SkillSlot& used = GetSlot(agent, slot);
    if (MsCliGetInstanceType() == MS_COMBAT && FindBar(agent))
        CharMsgSend32(agent, used.skill, used.copy, target);
}

void CharCliSkillbarCancelHeroSkill(u32 agent, u32 slot) {
    const SkillSlot& used = GetSlot(agent, slot);
    if (MsCliGetInstanceType() == MS_COMBAT && FindBar(agent))
        CharMsgSend33(agent, used.skill, used.copy);
}

// Players can only use the skills of campaigns that they own. Some maps allow all skills.
static bool IsSkillAllowed(u32 skill) {
    const u32 map = MsCliGetMapId();
    if (ConstSealedDeckIsFreeMap(map) || ConstSealedDeckIsSealedMap(map))
        return true;
    const u32 campaigns = CharCliIsOwnFlag800() ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask();
    return campaigns >> ConstSkillGet(skill).chapter & 1;
}

static bool CanUseSkill(u32 agent, u32 slot) {
    const u32 skill = CharCliGetSkillbarSlot(agent, slot).skill;
    if (!skill || MsCliGetInstanceType() != MS_COMBAT || !CharacterObject::Own())
        return false;
    const bool isRecharging = CharCliSkillbarGetRecharge(agent, slot);
    if (isRecharging || !IsSkillAllowed(skill))
        return false;
    const u32 type = ConstSkillGet(skill).type;
    return type != SKILL_TYPE_NONE && type != SKILL_TYPE_PASSIVE;
}

void CharCliUseSkill(u32 agent, u32 slot, u32 target, bool announce) {
    if (!CanUseSkill(agent, slot))
        return;
    const auto [skill, copy] = CharCliGetSkillbarSlot(agent, slot);
    const SkillRecord& record = ConstSkillGet(skill);
    const bool allowsWalking = ConstSkillIsTypeGroup(record.type) || record.flags & SKILL_KEEPS_WALKING;
    if (!allowsWalking)
        CharacterObject::Own()->CancelMovement();           // it exists, otherwise CanUseSkill returns false
    CharCliSkillbarPendingAdd(agent, skill, copy);
    if (record.type == SKILL_TYPE_ATTACK)
        CharMsgSend45(target, skill, copy, announce);       // attacks the target with the skill
    else
        CharMsgSend76(skill, copy, target, announce);       // uses the skill
}
