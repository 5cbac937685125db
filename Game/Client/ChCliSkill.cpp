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

constexpr u32 READY = 0, DISABLED = ~0u;                    // instead of a recharge's end
constexpr u32 STRIKE = 25;                                  // adrenaline
constexpr f32 NEVER = std::numeric_limits<f32>::infinity();

SkillBar* FindBar(u32 agent) { return CharCliContext::Get().bars.Find(agent); }

SkillSlot* FindSlot(SkillBar* bar, u32 skill, u32 copy) {
    if (bar && skill) {
        for (SkillSlot& slot : bar->slots) {
            if (slot.skill == skill && slot.copy == copy)
                return &slot;
        }
    }
    return nullptr;
}

u64 Key(u32 skill, u32 copy) { return u64(skill) << 32 | copy; }

bool IsSkill(const char* operation, u32 skill) {
    if (skill < SKILL_COUNT)
        return true;
    GameMsgRefuse(operation, skill, "Unknown skill");
    return false;
}

SkillBar::Skills SkillsOf(const SkillBar& bar) {
    SkillBar::Skills skills;
    std::ranges::transform(bar.slots, skills.begin(), &SkillSlot::skill);
    return skills;
}

// Whether the player has changed the bar again since the change that the server answers with these skills. It may have
// left some out, or what was there before.
bool IsChangedSince(SkillBar& bar, std::span<const u32> told) {
    const auto isOld = [now = TimeGetMs()](const SkillBar::Change& change) {
        return now - change.ms > u32(1000 * ANSWER_TIMEOUT_SECONDS);
    };
    const auto fits = [told](const SkillBar::Change& change) {
        return std::equal(told.begin(), told.end(), change.skills.begin(), [](u32 a, u32 b) { return !a || a == b; });
    };
    std::erase_if(bar.changes, isOld);
    if (bar.changes.empty())
        return false;
    auto answered = std::ranges::find_if(bar.changes, fits);
    if (answered == bar.changes.end())
        answered = bar.changes.begin();
    const bool isChanged = answered->skills != SkillsOf(bar);
    bar.changes.erase(bar.changes.begin(), answered + 1);
    return isChanged;
}

void PreloadEffects(u32 skill) {
    for (u32 effect : ConstSkillGet(skill).effects) {
        if (const u32 file = effect < EFFECT_COUNT ? ConstEffectGet(effect) : 0)
            ModelPreload(FileIdToName(file));
    }
}

void TellActive(const SkillBar& bar, u32 slot, bool on) {
    if (slot < SKILLBAR_SLOTS)
        NotifyWindows(UI_MSG_SKILL_ACTIVE,
                      SkillbarSkillMsg{bar.agent, bar.slots[slot].skill, bar.slots[slot].copy, on});
}

void SetActive(SkillBar& bar, u32 slot) {
    const u32 old = std::exchange(bar.activeSlot, slot);
    if (old == slot)
        return;
    TellActive(bar, old, false);
    TellActive(bar, slot, true);
}

void SetRecharge(SkillBar& bar, SkillSlot& slot, u32 end, f32 remaining, f32 total) {
    slot.rechargeEnd = end;
    NotifyWindows(UI_MSG_SKILL_RECHARGE, SkillRechargeMsg{bar.agent, slot.skill, slot.copy, remaining, total});
}

u32 EndAfter(f64 seconds) {
    if (!(seconds > 0))
        return READY;
    u32 end = TimeGetMs() + u32(std::min(seconds * 1000, 2e9));
    while (end == READY || end == DISABLED)
        ++end;
    return end;
}

void ClearAdrenaline(SkillBar& bar, SkillSlot& slot) {
    slot.adrenaline = 0;
    if (std::exchange(slot.shownAdrenaline, 0))
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, bar.agent);
}

void ShowAdrenaline() {
    std::vector<u32>& waiting = CharCliContext::Get().adrenalineShown;
    if (waiting.empty())
        return;                                             // the map has changed since
    const u32 agent = waiting.front();
    waiting.erase(waiting.begin());
    if (SkillBar* bar = FindBar(agent)) {
        for (SkillSlot& slot : bar->slots)
            slot.shownAdrenaline = slot.adrenaline;
        NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
    }
}

u32 CopiesOf(u32 skill) {
    const auto& copies = CharCliContext::Get().skillCopies;
    const auto found = copies.find(skill);
    return found == copies.end() ? 1 : found->second;
}

// In a combat instance the bars are closed, except where everybody plays with his own.
SkillBar* FindOpenBar(u32 agent) {
    constexpr u32 openBars = 0x2;
    const bool isOpen = MsCliGetInstanceType() == MS_OUTPOST || CharCliContext::Get().modeFlags & openBars;
    return isOpen ? FindBar(agent) : nullptr;
}

}  // namespace

// What the server says

void CharCliSkillbarLoad(u32 agent, std::span<const u32> skills, std::span<const u32> copies, u32 create) {
    CharCliContext& context = CharCliContext::Get();
    SkillBar* bar = FindBar(agent);
    if (!bar && !create)
        return;
    if (!bar)
        bar = &context.bars.Insert({.agent = agent});
    if (!create && IsChangedSince(*bar, skills) && FindOpenBar(agent)) {
        CharMsgSend98(agent, SkillsOf(*bar));       // the answer to this one counts
        return CharCliSkillbarAwait(agent);
    }
    SkillBar old = *bar;
    std::ranges::fill(bar->slots, SkillSlot());
    bar->activeSlot = SKILLBAR_SLOTS;
    bar->flags = 0;
    for (u32 i = 0; i < std::min(skills.size(), copies.size()); ++i) {
        if (skills[i] == 0 || !IsSkill(__func__, skills[i]))
            continue;
        // What moves to another slot takes its recharge along.
        const SkillSlot* known = create ? nullptr : FindSlot(&old, skills[i], copies[i]);
        bar->slots[i] = known ? *known : SkillSlot{.skill = skills[i], .copy = copies[i]};
        if (MsCliGetInstanceType() == MS_COMBAT)
            PreloadEffects(skills[i]);
    }
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarSetSlot(u32 agent, u32 slot, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (!bar || slot >= SKILLBAR_SLOTS || !IsSkill(__func__, skill))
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
    bar->flags = value ? bar->flags | 1u << slot : bar->flags & ~(1u << slot);
    NotifyWindows(UI_MSG_SKILLBAR_FLAG, SkillbarFlagMsg{agent, slot, value});
}

void CharCliSkillbarSetSlotFlags(u32 agent, u32 flags) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    const u32 changed = std::exchange(bar->flags, flags) ^ flags;
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        if (changed >> slot & 1)
            NotifyWindows(UI_MSG_SKILLBAR_FLAG, SkillbarFlagMsg{agent, slot, flags >> slot & 1});
    }
}

void CharCliSkillbarActivate(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (const SkillSlot* slot = FindSlot(bar, skill, copy))
        SetActive(*bar, u32(slot - bar->slots));
}

void CharCliSkillbarActivateEnd(u32 agent) {
    if (SkillBar* bar = FindBar(agent))
        SetActive(*bar, SKILLBAR_SLOTS);
}

void CharCliSkillbarAddAdrenaline(u32 agent, u32 amount) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    bool hasGrown = false;
    for (SkillSlot& slot : bar->slots) {
        const u32 cost = ConstSkillGet(slot.skill).adrenaline;
        if (slot.rechargeEnd != READY || !slot.skill || !cost)
            continue;
        slot.adrenaline = u32(std::min<u64>(cost, u64(slot.adrenaline) + amount));
        hasGrown = true;
    }
    if (!hasGrown)
        return;
    NotifyWindows(UI_MSG_ADRENALINE_GAINED, AgentFloatMsg{agent, f32(STRIKE)});
    CharCliContext::Get().adrenalineShown.push_back(agent);
    AgentViewRunAfterActions(ShowAdrenaline);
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

// Using a skill takes all of its adrenaline, and a strike from the others.
void CharCliSkillbarSpendAdrenaline(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    const SkillSlot* used = FindSlot(bar, skill, copy);
    if (!used)
        return;
    for (SkillSlot& slot : bar->slots) {
        for (u32* value : {&slot.adrenaline, &slot.shownAdrenaline})
            *value = &slot == used ? 0 : *value - std::min(*value, STRIKE);
    }
    NotifyWindows(UI_MSG_ADRENALINE_CHANGED, agent);
}

void CharCliSkillbarPendingAdd(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (bar && ++bar->pending[Key(skill, copy)] == 1)
        NotifyWindows(UI_MSG_SKILL_PENDING, SkillbarSkillMsg{agent, skill, copy, true});
}

// The own character's uses are known since the player ordered them.
void CharCliOnMsg229(u32 agent, u32 skill, u32 copy) {
    if (agent != CharCliGetOwnAgentId())
        CharCliSkillbarPendingAdd(agent, skill, copy);
}

void CharCliSkillbarPendingRemove(u32 agent, u32 skill, u32 copy) {
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    const auto pending = bar->pending.find(Key(skill, copy));
    if (pending == bar->pending.end())
        return LogPrintf(LOG_ERROR, "Pending skill %u copy %d not found", skill, copy);
    if (--pending->second == 0) {
        bar->pending.erase(pending);
        NotifyWindows(UI_MSG_SKILL_PENDING, SkillbarSkillMsg{agent, skill, copy, false});
    }
}

void CharCliSkillbarStartRecharge(u32 agent, u32 skill, u32 copy, u32 seconds) {
    SkillBar* bar = FindBar(agent);
    if (SkillSlot* slot = FindSlot(bar, skill, copy)) {
        ClearAdrenaline(*bar, *slot);
        SetRecharge(*bar, *slot, EndAfter(seconds), f32(seconds), f32(seconds));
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
        SetRecharge(*bar, *slot, EndAfter(remaining), remaining, f32(total));
}

void CharCliSkillbarRemove(u32 agent) { CharCliContext::Get().bars.Remove(agent); }

void CharCliSkillSetFirstSet(std::span<const u32> words) {
    CharCliContext::Get().skillsBefore.SetBytes(words.data(), words.size_bytes());
}

void CharCliUnlockedSkillsSet(std::span<const u32> words) {
    CharCliContext::Get().skills.SetBytes(words.data(), words.size_bytes());
    NotifyWindows(UI_MSG_SKILLS_REPLACED);
}

void CharCliUnlockedSkillAdd(u32 skill, u32 count) {
    if (!skill || !count || !IsSkill(__func__, skill))
        return;
    CharCliContext::Get().skills.Set(skill);
    CharCliContext::Get().skillCopies[skill] = count;
    NotifyWindows(UI_MSG_SKILL_LEARNT, SkillCopyMsg{skill, count - 1});
}

static void SetCopies(u32 skill, u32 count) {
    CharCliContext::Get().skills.Set(skill, count > 0);
    if (count > 1)
        CharCliContext::Get().skillCopies[skill] = count;
    else
        CharCliContext::Get().skillCopies.erase(skill);
}
void CharCliUnlockedSkillUpdate(u32 skill, u32 count) {
    if (!skill || !IsSkill(__func__, skill))
        return;
    SetCopies(skill, count);
    NotifyWindows(UI_MSG_SKILLS_REPLACED);
}

void CharCliUnlockedSkillRemove(u32 skill) {
    constexpr u32 mostCopies = 1000;
    const u32 copies = std::min(CopiesOf(skill), mostCopies);
    CharCliContext::Get().skills.Set(skill, false);
    CharCliContext::Get().skillCopies.erase(skill);
    for (u32 copy = copies; copy-- > 0;)
        NotifyWindows(UI_MSG_SKILL_LOST, SkillCopyMsg{skill, copy});
}

// A skill becomes another one, also on the own bar.
void CharCliUnlockedSkillReplace(u32 newSkill, u32 oldSkill, u32 copy) {
    CharCliContext& context = CharCliContext::Get();
    const u32 copies = CopiesOf(oldSkill);
    if (newSkill == oldSkill || !newSkill || !IsSkill(__func__, newSkill) || copy >= copies)
        return GameMsgRefuse(__func__, newSkill, "Nothing to replace");
    context.skills.Set(newSkill);
    context.skillCopies.erase(newSkill);
    NotifyWindows(UI_MSG_SKILL_LEARNT, SkillCopyMsg{newSkill, 0});
    SetCopies(oldSkill, copies - 1);
    NotifyWindows(UI_MSG_SKILL_LOST, SkillCopyMsg{oldSkill, copy});

    const u32 own = CharCliGetOwnAgentId();
    if (SkillBar* bar = FindBar(own)) {
        for (SkillSlot& slot : bar->slots) {
            if (slot.skill == oldSkill && slot.copy == copy)
                slot = {.skill = newSkill};
            else if (slot.skill == oldSkill && slot.copy > copy)
                --slot.copy;
        }
        PreloadEffects(newSkill);
        NotifyWindows(UI_MSG_SKILLBAR_CHANGED, own);
    }
    NotifyWindows(UI_MSG_SKILL_REPLACED, newSkill);
}

// What the windows ask

static const SkillSlot& SlotOf(u32 agent, u32 slot) {
    static constexpr SkillSlot empty;
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar ? bar->slots[slot] : empty;
}

SkillCopy CharCliGetSkillbarSlot(u32 agent, u32 slot) { return {SlotOf(agent, slot).skill, SlotOf(agent, slot).copy}; }
u32 CharCliSkillbarGetShownAdrenaline(u32 agent, u32 slot) { return SlotOf(agent, slot).shownAdrenaline; }

// A skill is ready when the server says so, not when its time is over.
u32 CharCliSkillbarGetRecharge(u32 agent, u32 slot) {
    const u32 end = SlotOf(agent, slot).rechargeEnd;
    if (end == READY || end == DISABLED)
        return end == READY ? 0 : SKILL_RECHARGE_NEVER;
    return u32(std::max(1, s32(end - TimeGetMs())));
}

bool CharCliSkillbarGetSlotFlag(u32 agent, u32 slot) {
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar && bar->flags >> slot & 1;
}

bool CharCliSkillbarIsSlotPending(u32 agent, u32 slot) {
    const SkillSlot& found = SlotOf(agent, slot);
    return found.skill && FindBar(agent)->pending.contains(Key(found.skill, found.copy));
}

bool CharCliSkillbarIsSlotActive(u32 agent, u32 slot) {
    ASSERT(slot < SKILLBAR_SLOTS);
    const SkillBar* bar = FindBar(agent);
    return bar && bar->activeSlot == slot;
}

u32 CharCliIsSkillUnlocked(u32 skill) { return CharCliContext::Get().skills.Get(skill) ? CopiesOf(skill) : 0; }

bool CharCliNextUnlockedSkill(u32& cursor, u32& skill, u32& count) {
    const s32 next = CharCliContext::Get().skills.FindSet(cursor / 32, ~0u << cursor % 32);
    skill = next > 0 ? u32(next) : 0;
    count = skill ? CopiesOf(skill) : 0;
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

// What the player does

void CharCliSkillbarChangeSlot(u32 agent, u32 slot, u32 skill, u32 copy) {
    ASSERT(slot < SKILLBAR_SLOTS && skill < SKILL_COUNT);
    SkillBar* bar = FindOpenBar(agent);
    if (!bar)
        return;
    CharMsgSend97(agent, slot, skill, copy);
    bar->slots[slot] = {.skill = skill, .copy = copy};
    bar->flags &= ~(1u << slot);
    CharCliSkillbarAwait(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarChangeAll(u32 agent, std::span<const u32> skills) {
    SkillBar* bar = FindOpenBar(agent);
    if (!bar)
        return;
    CharMsgSend98(agent, skills);
    std::ranges::fill(bar->slots, SkillSlot());
    bar->flags = 0;
    for (u32 i = 0; i < std::min<size_t>(skills.size(), SKILLBAR_SLOTS); ++i)
        bar->slots[i] = {.skill = skills[i], .copy = u32(std::ranges::count(skills.first(i), skills[i]))};
    CharCliSkillbarAwait(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarAwait(u32 agent) {
    if (SkillBar* bar = FindBar(agent))
        bar->changes.push_back({SkillsOf(*bar), TimeGetMs()});
}

void CharCliSkillbarMoveSlot(u32 agent, u32 from, u32 to) {
    ASSERT(from < SKILLBAR_SLOTS && to < SKILLBAR_SLOTS);
    SkillBar* bar = FindBar(agent);
    if (!bar)
        return;
    SkillSlot &a = bar->slots[from], &b = bar->slots[to];
    if (a.skill && b.skill)
        CharMsgSend99(agent, a.skill, a.copy, b.skill, b.copy);
    else if (a.skill)
        CharMsgSend100(agent, a.skill, a.copy, to);
    else if (b.skill)
        CharMsgSend100(agent, b.skill, b.copy, from);
    std::swap(a, b);
    const u32 flagA = bar->flags >> from & 1, flagB = bar->flags >> to & 1;
    bar->flags = (bar->flags & ~(1u << from) & ~(1u << to)) | flagA << to | flagB << from;
    if (bar->activeSlot == from || bar->activeSlot == to)
        bar->activeSlot = from + to - bar->activeSlot;
    CharCliSkillbarAwait(agent);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliSkillbarUseHeroSkill(u32 agent, u32 slot, u32 target) {
    const SkillSlot& used = SlotOf(agent, slot);
    if (MsCliGetInstanceType() == MS_COMBAT && FindBar(agent))
        CharMsgSend32(agent, used.skill, used.copy, target);
}

void CharCliSkillbarCancelHeroSkill(u32 agent, u32 slot) {
    const SkillSlot& used = SlotOf(agent, slot);
    if (MsCliGetInstanceType() == MS_COMBAT && FindBar(agent))
        CharMsgSend33(agent, used.skill, used.copy);
}

// Whether the player's campaigns have the skill; some maps ask for nothing.
static bool IsSkillAllowed(u32 skill) {
    const u32 map = MsCliGetMapId();
    if (ConstSealedDeckIsFreeMap(map) || ConstSealedDeckIsSealedMap(map))
        return true;
    const u32 campaigns = CharCliIsOwnFlag800() ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask();
    return campaigns >> ConstSkillGet(skill).chapter & 1;
}

void CharCliUseSkill(u32 agent, u32 slot, u32 target, bool announce) {
    const SkillSlot& used = SlotOf(agent, slot);
    CharacterObject* own = CharacterObject::Own();
    if (MsCliGetInstanceType() != MS_COMBAT || !own || !used.skill || CharCliSkillbarGetRecharge(agent, slot) ||
        !IsSkillAllowed(used.skill))
        return;
    const auto [skill, copy] = CharCliGetSkillbarSlot(agent, slot);
    const SkillRecord& record = ConstSkillGet(skill);
    if (record.type == SKILL_TYPE_NONE || record.type == SKILL_TYPE_PASSIVE)
        return;
    if (!ConstSkillIsTypeGroup(record.type) && !(record.flags & SKILL_KEEPS_WALKING))
        own->CancelMovement();
    CharCliSkillbarPendingAdd(agent, skill, copy);
    if (record.type == SKILL_TYPE_ATTACK)
        CharMsgSend45(target, skill, copy, announce);
    else
        CharMsgSend76(skill, copy, target, announce);
}
