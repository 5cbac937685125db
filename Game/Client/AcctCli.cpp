#include "Game/Client/AcctCli.h"

#include "Base/rtl/PriQ.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/AcctCliServer.h"
#include "Game/Client/AcctTemplateStore.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliName.h"
#include "Net/Conn/GameMsg.h"

#include <bit>
#include <map>
#include <vector>

namespace {

// The windows are notified when a promotion has this many seconds left.
constexpr u32 REMINDERS[] = {2700, 1800, 600, 300, 60, 30};

struct Promotion {
    u32 id;
    u32 seconds = 0;                                // how long it runs
    u32 end = 0;                                    // when it has run that long, as of TimeGetSeconds
    u32 finalEnd = 0;                               // when it ends at the latest, even if it is still waiting
    u32 sentReminders = 0;                          // one bit for each of REMINDERS
};

struct UpgradeSet {
    TBitArray upgrades;
    std::map<u32, std::vector<u32>> modifiers;      // by upgrade
};

struct AcctContext {
    std::map<u32, AcctFeature> features;
    std::vector<Promotion> promotions;              // the first one is running, the others are waiting
    TBitArray skills;
    UpgradeSet unlocked, newUnlocked;               // `newUnlocked` is a complete list that is still being received
    bool isUpgradeListReceived = false;
    AcctTemplateStore templates;

    static AcctContext& Get() { return ClientContext<AcctContext, PropAccountClient>::Get(); }
};

u32 GetSecondsUntil(u32 end, u32 now) { return u32(std::max(0, s32(end - now))); }

Promotion* FindPromotion(u32 id) {
    std::vector<Promotion>& promotions = AcctContext::Get().promotions;
    const auto found = std::ranges::find(promotions, id, &Promotion::id);
    return found == promotions.end() ? nullptr : &*found;
}

// The first promotion runs. The others wait until it ends.
bool IsRunning(const Promotion& promotion) { return &promotion == AcctContext::Get().promotions.data(); }

u32 GetRemainingSeconds(const Promotion& promotion, u32 now) {
    const u32 seconds = IsRunning(promotion) ? GetSecondsUntil(promotion.end, now) : promotion.seconds;
    return std::min(GetSecondsUntil(promotion.finalEnd, now), seconds);
}

// Returns one bit for each reminder whose time has passed.
u32 GetDueReminders(u32 remainingSeconds) {
    u32 reminders = 0;
    for (u32 i = 0; i < std::size(REMINDERS); ++i)
        reminders |= u32(remainingSeconds < REMINDERS[i]) << i;
    return reminders;
}

bool CheckUpgrade(const char* operation, u32 upgrade) {
    if (upgrade < PVP_UPGRADES)
        return true;
    GameMsgRefuse(operation, upgrade, "Unknown upgrade");
    return false;
}

void AddUpgrade(UpgradeSet& set, u32 upgrade, MsgRowList<u32> modifiers) {
    std::vector<u32> values;
    for (const auto [modifier] : modifiers)
        values.push_back(modifier);
    set.upgrades.Set(upgrade);
    set.modifiers[upgrade] = std::move(values);
}

}  // namespace

AcctTemplateStore& AcctTemplateStore::Get() { return AcctContext::Get().templates; }

// Messages from the server

void AcctCliOnFeature(u32 feature, u32 total, u32 used) {
    NotifyWindows(UI_MSG_ACCOUNT_FEATURE_CHANGED, AcctContext::Get().features[feature] = {feature, total, used});
}

// Adds or restarts a promotion that lasts `seconds`, but that ends in `finalSeconds` at the latest.
void AcctCliOnPromotion(u32 id, u32 seconds, u32 finalSeconds) {
    std::vector<Promotion>& promotions = AcctContext::Get().promotions;
    Promotion* promotion = FindPromotion(id);
    if (!promotion)
        promotion = &promotions.emplace_back(Promotion{id});
    const u32 now = TimeGetSeconds();
    *promotion = {id, seconds, now + seconds, now + finalSeconds};
    const u32 remaining = GetRemainingSeconds(*promotion, now);
    // Skip the reminders of times that have already passed.
    promotion->sentReminders = GetDueReminders(remaining);
    if (IsRunning(*promotion))
        NotifyWindows(UI_MSG_PROMOTION_STARTED, PromotionMsg{id, remaining, finalSeconds, promotion->finalEnd});
}

// Called with the remaining time of a promotion, which can only get shorter. Sends the reminders that have become due.
void AcctCliOnPromotionShortened(u32 id, u32 seconds) {
    Promotion* promotion = FindPromotion(id);
    if (!promotion)
        return;
    const u32 now = TimeGetSeconds();
    const u32 newEnd = now + seconds;
    if (TimeBefore(newEnd, promotion->end)) {
        promotion->seconds = seconds;
        promotion->end = newEnd;
    }
    const u32 remaining = GetRemainingSeconds(*promotion, now);
    const u32 newReminders = GetDueReminders(remaining) & ~promotion->sentReminders;
    promotion->sentReminders |= newReminders;
    // Several reminders can become due at once. Then the windows get one message for each, all with the same content.
    const int newReminderCount = std::popcount(newReminders);
    for (int i = 0; i < newReminderCount; ++i)
        NotifyWindows(UI_MSG_PROMOTION_REMINDER, PromotionMsg{id, remaining});
}

// Only the first promotion runs. When it ends, the next one starts.
void AcctCliOnPromotionRemoved(u32 id) {
    std::vector<Promotion>& promotions = AcctContext::Get().promotions;
    const Promotion* promotion = FindPromotion(id);
    if (!promotion)
        return;
    const bool wasRunning = IsRunning(*promotion);
    promotions.erase(promotions.begin() + (promotion - promotions.data()));
    NotifyWindows(UI_MSG_PROMOTION_ENDED, PromotionMsg{id});
    if (!wasRunning || promotions.empty())
        return;
    Promotion& next = promotions.front();
    const u32 now = TimeGetSeconds();
    next.end = now + next.seconds;
    NotifyWindows(UI_MSG_PROMOTION_STARTED,
                  PromotionMsg{next.id, next.seconds, GetSecondsUntil(next.finalEnd, now), next.finalEnd});
}

void AcctCliOnText(const char16_t* text) { NotifyWindows(UI_MSG_ACCOUNT_TEXT, text); }

// The client doesn't store which heroes are unlocked. It only notifies the windows.
void AcctCliOnHeroUnlocked(u32 hero, u32 value, u32 appearanceA, u32 appearanceB, u32 isQuiet) {
    if (!isQuiet)
        NotifyWindows(UI_MSG_HERO_UNLOCKED, HeroUnlockedMsg{hero, value, {appearanceA, appearanceB}});
}
void AcctCliOnHeroLocked(u32 hero) { NotifyWindows(UI_MSG_HERO_LOCKED, hero); }
void AcctCliOnHeroes(std::span<const u32>) { NotifyWindows(UI_MSG_HEROES_CHANGED); }

void AcctCliOnUpgradeUnlocked(u32 upgrade, u32 isQuiet, MsgRowList<u32> modifiers) {
    if (!CheckUpgrade(__func__, upgrade))
        return;
    AddUpgrade(AcctContext::Get().unlocked, upgrade, modifiers);
    if (isQuiet)
        return;
    constexpr u32 forNotice = 1;
    const auto [name, description] = AcctCliDescribeUpgrade(upgrade, forNotice);
    NotifyWindows(UI_MSG_UPGRADE_UNLOCKED,
                  UpgradeUnlockedMsg{upgrade, name, description, ConstItemPvpGetMod(upgrade).modelFile});
}

void AcctCliOnUpgradeLocked(u32 upgrade) {
    UpgradeSet& unlocked = AcctContext::Get().unlocked;
    if (!unlocked.modifiers.erase(upgrade))
        return;
    unlocked.upgrades.Set(upgrade, false);
    NotifyWindows(UI_MSG_UPGRADE_LOCKED, upgrade);
}

void AcctCliOnUpgradeOfList(u32 upgrade, MsgRowList<u32> modifiers) {
    if (CheckUpgrade(__func__, upgrade))
        AddUpgrade(AcctContext::Get().newUnlocked, upgrade, modifiers);
}

void AcctCliOnUpgradeListEnd() {
    AcctContext& context = AcctContext::Get();
    std::swap(context.unlocked, context.newUnlocked);
    context.newUnlocked = {};
    context.isUpgradeListReceived = true;
    NotifyWindows(UI_MSG_UPGRADES_CHANGED);
}

void AcctCliOnSkillUnlocked(u32 skill, u32 isQuiet) {
    AcctContext::Get().skills.Set(skill);
    if (!isQuiet)
        NotifyWindows(UI_MSG_SKILL_UNLOCKED, skill);
}
void AcctCliOnSkillLocked(u32 skill) {
    AcctContext::Get().skills.Set(skill, false);
    NotifyWindows(UI_MSG_SKILL_LOCKED, skill);
}
void AcctCliOnSkills(std::span<const u32> bits) {
    AcctContext::Get().skills.SetBytes(bits.data(), bits.size_bytes());
    NotifyWindows(UI_MSG_SKILLS_CHANGED);
}

// Queries of the windows

u32 AcctCliGetFeatureTotal(u32 feature) {
    const auto& features = AcctContext::Get().features;
    const auto found = features.find(feature);
    return found == features.end() ? 0 : found->second.total;
}

u32 AcctCliGetFeatureAvailable(u32 feature) {
    const u32 total = AcctCliGetFeatureTotal(feature);
    return total ? total - std::min(total, AcctContext::Get().features[feature].used) : 0;
}

u32 AcctCliGetPromotion() {
    const std::vector<Promotion>& promotions = AcctContext::Get().promotions;
    return promotions.empty() ? PROMOTION_NONE : promotions.front().id;
}

const TBitArray& AcctCliGetUnlockedUpgrades() { return AcctContext::Get().unlocked.upgrades; }
const TBitArray& AcctCliGetUnlockedSkills() { return AcctContext::Get().skills; }
bool AcctCliIsUpgradeListReceived() { return AcctContext::Get().isUpgradeListReceived; }

UpgradeTexts AcctCliDescribeUpgrade(u32 upgrade, u32 flags) {
    const auto& unlocked = AcctContext::Get().unlocked.modifiers;
    const auto found = unlocked.find(upgrade);
    const std::span<const u32> modifiers =
        found == unlocked.end() ? ConstItemPvpGetMod(upgrade).modifiers : std::span(found->second);
    UpgradeTexts texts;
    ItCliDescribePvpUpgrade(upgrade, flags, u32(modifiers.size()), modifiers.data(), &texts.name, &texts.description);
    return texts;
}

void AcctCliClearUnlocked() {
    AcctContext& context = AcctContext::Get();
    context.skills.Clear();
    context.unlocked = {};
    context.isUpgradeListReceived = false;
}

void AcctCliGameEnter() {}
void AcctCliGameLeave() {
    AcctContext& context = AcctContext::Get();
    context.features.clear();
    context.promotions.clear();
    context.newUnlocked = {};
}
