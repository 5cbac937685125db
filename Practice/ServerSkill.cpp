#include "Practice/ServerSkill.h"
#include "Game/Client/CharData.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstSkill.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"
#include "Practice/Things.h"

namespace {

constexpr u32 PLAYER_AGENT = SERVER_PLAYER_AGENT;
constexpr u32 MAX_LEVEL = 20, ATTRIBUTE_POINTS = 60, SECONDARY_BITS = 0x7E;
constexpr u32 TITLE = 0, TITLE_TRACK = 1;
enum Text : u32 {
    TRACK_NAME = 100'990, NEXT_TRACK_NAME, TITLE_LABEL, TITLE_TIP, TUTOR_NAME, TOO_LITTLE_ENERGY = 101'320,
    NEEDS_FOE, OTHER_PROFESSION = 1090,
};
constexpr f32 ENERGY_ARROWS = 4;                        // in the energy bar without maintained effects
constexpr f32 ENERGY_PER_ARROW = 1 / 3.f;               // points per second

// Returns the build of the player or of the hero.
ServerBuild& GetBuild(ServerLink& link, u32 agent = PLAYER_AGENT) {
    if (agent == PLAYER_AGENT)
        return link.world.Build();
    return link.world.builds[link.world.player.name + std::u16string(SERVER_HERO_SUFFIX)];
}

template <typename Test>
std::vector<u32> FindSkills(Test matches) {
    std::vector<u32> skills;
    for (u32 skill = 1; skill < SKILL_COUNT; ++skill)
        if (ConstSkillGet(skill).isInTemplates && matches(skill))
            skills.push_back(skill);
    return skills;
}
void SendSkillSet(ServerLink& link, u32 code, const std::set<u32>& skills) {
    u32 bits[SKILL_COUNT / 32 + 1] = {};
    for (u32 skill : skills)
        bits[skill / 32] |= 1u << skill % 32;
    link.Send(code, std::size(bits), bits);
}

// Called when the character has learnt a skill, which also unlocks it. `isQuiet` prevents the client's announcement.
void OnSkillLearnt(ServerLink& link, u32 skill, bool isQuiet = false) {
    link.Send(MSG_SKILL_LEARNT, skill, 1);
    if (GetBuild(link).unlocked.insert(skill).second)
        link.Send(MSG_SKILL_UNLOCKED, skill, isQuiet);
}

// Attributes

void SendProfessions(ServerLink& link, u32 agent) {
    link.Send(MSG_PROFESSIONS, agent, GetBuild(link, agent).primary, GetBuild(link, agent).secondary, 0);
    link.Send(MSG_SHOWN_PROFESSIONS, agent, GetBuild(link, agent).primary, GetBuild(link, agent).secondary);
}
u32 CountSpentPoints(const ServerBuild& build) {
    u32 points = 0;
    for (const auto& [attribute, rank] : build.ranks)
        for (u32 step = 1; step <= rank; ++step)
            points += CharDataGetRankCost(step);
    return points;
}
// Changes the rank of an attribute, unless there are too few attribute points.
void SetRank(ServerBuild& build, u32 attribute, u32 rank) {
    if (attribute >= ATTRIBUTE_COUNT || rank > CHAR_MAX_RANK)
        return;
    const u32 previousRank = std::exchange(build.ranks[attribute], rank);
    if (CountSpentPoints(build) > ATTRIBUTE_POINTS)
        build.ranks[attribute] = previousRank;
}
// Removes ranks of 0, and those of attributes that belong to neither of the character's professions.
void RemoveUselessRanks(ServerBuild& build) {
    std::erase_if(build.ranks, [&](const auto& entry) {
        const auto [attribute, rank] = entry;
        if (!rank)                                      // the attribute may be invalid then
            return true;
        const u32 profession = ConstAttribGetProfession(attribute);
        return profession != build.primary && profession != build.secondary;
    });
}
// Sends three lists in one: all attributes with a rank, their ranks, and their effective ranks.
void SendRanks(ServerLink& link, u32 agent) {
    ServerBuild& build = GetBuild(link, agent);
    RemoveUselessRanks(build);
    std::vector<u32> attributes, ranks;
    for (const auto& [attribute, rank] : build.ranks) {
        attributes.push_back(attribute);
        ranks.push_back(rank);
    }
    std::vector<u32> values = attributes;
    values.insert(values.end(), ranks.begin(), ranks.end());
    values.insert(values.end(), ranks.begin(), ranks.end());    // the effective ranks, which are the same here
    link.Send(MSG_ALL_ATTRIBUTE_RANKS, agent, values.size(), values.data());
    link.Send(MSG_FREE_ATTRIBUTE_POINTS, agent, ATTRIBUTE_POINTS - CountSpentPoints(build));
}
void ChangeRank(ServerLink& link, const u32* record, s32 step) {
    const auto [agent, changeId, attribute] = CharMsgSend15.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    SetRank(build, attribute, build.ranks[attribute] + u32(step));
    link.Send(MSG_ATTRIBUTE_CHANGE_CONFIRMED, agent, changeId);
    link.Send(MSG_ATTRIBUTE_RANK, agent, attribute, build.ranks[attribute], build.ranks[attribute]);
    link.Send(MSG_FREE_ATTRIBUTE_POINTS, agent, ATTRIBUTE_POINTS - CountSpentPoints(build));
}

// Skills

// Returns true if the skill can be on the character's bar. Heroes also have the skills that the player has unlocked.
bool CanUse(ServerLink& link, u32 agent, u32 skill) {
    const ServerBuild& build = GetBuild(link, agent);
    const bool isHero = agent != PLAYER_AGENT;
    const bool hasSkill = build.learnt.contains(skill) || (isHero && GetBuild(link).unlocked.contains(skill));
    if (!hasSkill)
        return false;
    const u32 profession = ConstSkillGet(skill).profession;
    return !profession || profession == build.primary || profession == build.secondary;
}
// Sends the skill bar, after removing the skills that the character can't use.
void SendBar(ServerLink& link, u32 agent, bool isNew) {
    ServerBuild& build = GetBuild(link, agent);
    for (u32& skill : build.bar)
        skill = CanUse(link, agent, skill) ? skill : 0;
    constexpr u32 copies[8] = {};
    link.Send(MSG_SKILL_BAR, agent, build.bar.size(), build.bar.data(), std::size(copies), copies, isNew);
}

void SendBuild(ServerLink& link, u32 agent) {
    link.Send(MSG_ATTRIBUTES_BEGIN, agent, ATTRIBUTE_POINTS, ATTRIBUTE_POINTS);
    SendProfessions(link, agent);
    link.Send(MSG_SECOND_PROFESSIONS, agent, SECONDARY_BITS);
    SendRanks(link, agent);
    SendBar(link, agent, true);
}

// Adds the energy that the player has regained since the last update.
void UpdateEnergy(ServerVisit& visit) {
    const ServerTime now = ServerNow();
    const f32 seconds = std::chrono::duration<f32>(now - visit.energyTime).count();
    visit.energyTime = now;
    visit.energy = std::min(visit.energy + visit.energyRate * seconds, f32(visit.maxEnergy));
}
// Each effect that the player maintains costs one of the arrows in the energy bar.
void UpdateEnergyRate(ServerLink& link) {
    ServerVisit& visit = link.visit;
    UpdateEnergy(visit);
    visit.energyRate = (ENERGY_ARROWS - f32(visit.maintained.size())) * ENERGY_PER_ARROW;
    link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY_RATE, PLAYER_AGENT, visit.energyRate / f32(visit.maxEnergy));
}

// Ends an effect that the player maintains. Its id is the number of the skill.
void EndUpkeep(ServerLink& link, u32 skill) {
    if (link.visit.maintained.erase(skill)) {
        link.visit.effects.erase(skill);
        link.Send(MSG_UPKEEP_REMOVED, PLAYER_AGENT, skill);
        link.Send(MSG_BUFF_REMOVED, PLAYER_AGENT, skill);
        UpdateEnergyRate(link);
    }
}
// Damages the target of a skill. Attacks add the damage of the player's weapon.
void DamageTarget(ServerLink& link, u32 skill, u32 target, u32 damage) {
    constexpr u32 adrenalinePerHit = 25;
    if (skill == SERVER_EFFECT_LIGHTNING)               // a visual effect between the player and the target
        link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_GHOST, PLAYER_AGENT, target, EFFECT_LIGHTNING);
    const bool isAttack = ConstSkillGet(skill).type == SKILL_TYPE_ATTACK;
    const s32 weaponDamage = isAttack ? ServerRollDamage(link, PLAYER_AGENT) : 0;
    ServerDamageFoe(link, target, s32(damage) + weaponDamage, PLAYER_AGENT, skill);
    link.Send(MSG_ADRENALINE_GAINED, PLAYER_AGENT, adrenalinePerHit);
}
// Begins an effect that lasts until the player ends it.
void BeginUpkeep(ServerLink& link, u32 skill, u32 rank, u32 amount) {
    EndUpkeep(link, skill);
    link.visit.maintained.insert(skill);
    link.visit.effects[skill] = {amount, ServerTime::max()};
    link.Send(MSG_UPKEEP_ADDED, PLAYER_AGENT, PLAYER_AGENT, skill, rank, skill);
    link.Send(MSG_BUFF_ADDED, PLAYER_AGENT, PLAYER_AGENT, skill, rank, skill);
    UpdateEnergyRate(link);
}
// Begins an effect with a limited duration, on the player or on a foe. Effects that the player maintains have ids up to
// SKILL_COUNT, so timed effects have higher ones.
void BeginTimedEffect(ServerLink& link, u32 skill, u32 agent, u32 rank, u32 amount, u32 seconds) {
    ++link.visit.timedEffectCount;
    const u32 effectId = SKILL_COUNT + link.visit.timedEffectCount;
    link.visit.effects[skill] = {amount, ServerNow() + std::chrono::seconds(seconds)};
    link.Send(MSG_TIMED_BUFF_ADDED, agent, skill, rank, effectId, f32(seconds));
    ServerSendRunSpeed(link);
    link.Schedule(seconds * 1000, [=, &link] {
        link.Send(MSG_BUFF_REMOVED, agent, effectId);
        ServerSendRunSpeed(link);
    });
    if (skill == SERVER_EFFECT_HEALING)
        for (u32 second = 1; second <= seconds; ++second)
            link.Schedule(second * 1000, [=, &link] { ServerHealPlayer(link, s32(amount)); });
}

// Returns a value of a skill, which depends on the player's rank in the skill's attribute.
u32 GetScaledValue(const SkillScale& scale, u32 rank) {
    return u32(ConstSkillScaleValue(s32(rank), scale.atRank0, scale.atRank15));
}

// Applies a skill that the player has used. The first value of all skills of the practice world is the duration of
// their effect, and the second one is its amount.
void ApplySkill(ServerLink& link, u32 skill, u32 target) {
    constexpr u32 endless = 0x20000, energySkill = 3206;
    const SkillRecord& rules = ConstSkillGet(skill);
    const u32 rank = GetBuild(link).ranks[rules.attribute];
    const u32 seconds = GetScaledValue(rules.scales[0], rank);
    const u32 amount = GetScaledValue(rules.scales[1], rank);
    const bool isOnFoe = rules.targetKind == SKILL_ON_FOE;
    // All skills on foes do damage at once, except for this one, which damages foes that walk while it lasts.
    if (isOnFoe && skill != SERVER_EFFECT_WALK_DAMAGE)
        return DamageTarget(link, skill, target, amount);
    if (seconds == endless)
        return BeginUpkeep(link, skill, rank, amount);
    if (seconds)
        return BeginTimedEffect(link, skill, isOnFoe ? target : PLAYER_AGENT, rank, amount, seconds);
    if (skill == energySkill)
        return ServerGainEnergy(link, amount);
    ServerHealPlayer(link, s32(amount));
}

// Returns false if the player has too little energy.
bool SpendEnergy(ServerLink& link, u32 points) {
    ServerVisit& visit = link.visit;
    UpdateEnergy(visit);
    if (visit.energy < f32(points))
        return false;
    visit.energy -= f32(points);
    if (points)
        link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY_SPENT, PLAYER_AGENT, -f32(points) / f32(visit.maxEnergy));
    return true;
}

// Returns true if the character has the skill, and it isn't in use or recharging.
bool IsSkillReady(ServerLink& link, u32 skill) {
    const bool isLearnt = GetBuild(link).learnt.contains(skill);
    return isLearnt && !link.visit.IsOutpost() && !link.visit.busySkills.contains(skill) && link.visit.health > 0;
}

// Returns the time from the start of a skill until it takes effect. Attacks hit halfway through.
u32 GetActivationMs(const SkillRecord& rules) {
    const u32 activationMs = u32(rules.activationSeconds * 1000);
    if (rules.type != SKILL_TYPE_ATTACK)
        return activationMs;
    return (activationMs ? activationMs : SERVER_ATTACK_MS) / 2;
}

// Returns the property that starts the character's animation for a skill.
CharProperty GetActivationProperty(const SkillRecord& rules) {
    if (rules.type == SKILL_TYPE_ATTACK)
        return PROPERTY_SKILL_ACTIVATE;
    const bool isInstant = GetActivationMs(rules) == 0;
    return isInstant ? PROPERTY_SKILL_USED : PROPERTY_SKILL;
}

using SkillUse = ServerVisit::SkillUse;

// Notifies the client that the player's character begins to use a skill.
void SendSkillStart(ServerLink& link, const SkillUse& use) {
    const SkillRecord& rules = ConstSkillGet(use.skill);
    const CharProperty activation = GetActivationProperty(rules);
    link.Send(MSG_SKILL_ACTIVATED, PLAYER_AGENT, use.skill, use.copy);
    link.Send(MSG_PROPERTY_WITH_TARGET, activation, PLAYER_AGENT, use.target, use.skill);
    if (activation == PROPERTY_SKILL)                   // a visual effect while the character prepares the skill
        link.Send(MSG_PROPERTY, PROPERTY_OWN_GHOST, PLAYER_AGENT, EFFECT_GATHERING);
    if (rules.adrenaline)
        link.Send(MSG_ADRENALINE_SPENT, PLAYER_AGENT, use.skill, use.copy);
}

// Notifies the client that the character no longer uses a skill.
void SendSkillEnd(ServerLink& link, const SkillUse& use) {
    link.Send(MSG_ACTIVATION_ENDED, PLAYER_AGENT);
    link.Send(MSG_SKILL_NOT_PENDING, PLAYER_AGENT, use.skill, use.copy);
}

// Called when the activation of a skill ends. The skill takes effect and begins to recharge.
void FinishSkill(ServerLink& link, const SkillUse& use) {
    const SkillRecord& rules = ConstSkillGet(use.skill);
    const bool isInstant = GetActivationMs(rules) == 0;
    if (!isInstant) {                                   // the animation continues with the hit
        const bool isAttack = rules.type == SKILL_TYPE_ATTACK;
        link.Send(MSG_PROPERTY, isAttack ? PROPERTY_SKILL_HIT_17 : PROPERTY_SKILL_HIT_22, PLAYER_AGENT, 0);
    }
    SendSkillEnd(link, use);
    link.Send(MSG_SKILL_RECHARGE, PLAYER_AGENT, use.skill, use.copy, u32(rules.rechargeSeconds));
    link.Schedule(u32(rules.rechargeSeconds) * 1000, [=, &link] {
        link.visit.busySkills.erase(use.skill);
        link.Send(MSG_SKILL_READY, PLAYER_AGENT, use.skill, use.copy);
    });
    ApplySkill(link, use.skill, use.target);
}

// Begins a skill that takes time. The player's character has to stand still until it takes effect.
void ActivateSkill(ServerLink& link, const SkillUse& use, u32 activationMs) {
    ServerHaltPlayer(link);
    SendSkillStart(link, use);
    link.visit.isLedByClient = false;
    link.visit.skillInUse = use;
    ServerContinueOrder(link, activationMs, [=, &link] {
        link.visit.skillInUse.reset();
        FinishSkill(link, use);
        ServerOnActionDone(link);
    });
}

// Notifies the client that the character won't use a skill that the player has chosen.
void RefuseSkill(ServerLink& link, const SkillUse& use, u32 reason = 0) {
    if (reason)
        ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(reason));
    link.Send(MSG_SKILL_NOT_PENDING, PLAYER_AGENT, use.skill, use.copy);
}

// Makes a skill wait until the character has completed its attack or skill. Only one skill can wait, so this replaces
// the previous one.
void LetSkillWait(ServerLink& link, const SkillUse& use) {
    if (const auto replaced = std::exchange(link.visit.waitingSkill, use))
        RefuseSkill(link, *replaced);
}

// Orders the player's character to attack the target of an attack skill, which replaces the next strike.
void AttackWithSkill(ServerLink& link, const SkillUse& use) {
    if (!IsSkillReady(link, use.skill))
        return RefuseSkill(link, use);
    if (!ServerIsLivingFoe(link.visit, use.target))
        return RefuseSkill(link, use, NEEDS_FOE);
    ServerCancelAttackSkill(link);
    link.visit.attackSkill = use;
    ServerAttackFoe(link, use.target);
}

// The tutor

// Sends two lists of the profession's skills: those that are unlocked, and those that can be unlocked.
void SendUnlocks(ServerLink& link, u32 profession) {
    enum List : u32 { UNLOCKED = 1, LOCKED };
    for (const List list : {UNLOCKED, LOCKED}) {
        const std::vector<u32> skills = FindSkills([&](u32 skill) {
            return ConstSkillGet(skill).profession == profession &&
                   GetBuild(link).unlocked.contains(skill) == (list == UNLOCKED);
        });
        link.Send(MSG_FIRST_OR_SECOND_LIST, list, skills.size(), skills.data());
    }
    link.Send(MSG_SKILLS_TO_UNLOCK, VENDOR_UNLOCK_SKILL);
}
// Teaches a skill for a skill point and gold. Returns false if the character has the skill or can't pay.
bool BuySkill(ServerLink& link, u32 skill) {
    ServerBuild& build = GetBuild(link);
    if (!build.skillPoints || build.learnt.contains(skill))
        return false;
    const u32 spentPoints = build.earnedSkillPoints - build.skillPoints;
    if (!ServerPayGold(link, CharCliGetSkillPrice(spentPoints)))
        return false;
    --build.skillPoints;
    link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS, -1);
    ServerLearnSkill(link, skill);
    return true;
}

// Unlocks a skill for reward points. Returns false if it is unlocked already, or if there are too few points.
bool BuyUnlock(ServerLink& link, u32 skill) {
    ServerBuild& build = GetBuild(link);
    const u32 price = ConstSkillGet(skill).flags & SKILL_ELITE ? 3000 : 1000;
    if (build.rewardPoints < price || !build.unlocked.insert(skill).second)
        return false;
    build.rewardPoints -= price;
    link.Send(MSG_COUNTER_CHANGED, COUNTER_REWARD, -price);
    link.Send(MSG_DEAL_DONE, VENDOR_UNLOCK_SKILL);
    link.Send(MSG_SKILL_UNLOCKED, skill, 0);
    return true;
}

// Handles an answer to the tutor, which consists of the type of the deal, a profession, and a skill. A skill of 0 asks
// for the profession's skills. Returns false if the answer isn't for the tutor.
bool OnAnswer(ServerLink& link, u32 answer) {
    constexpr u32 refused = 1;
    const u32 dealType = answer >> 24, profession = answer >> 16 & 0xFF, skill = answer & 0xFFFF;
    if ((dealType != VENDOR_LEARN_SKILL && dealType != VENDOR_UNLOCK_SKILL) || skill >= SKILL_COUNT)
        return false;
    if (!skill) {
        SendUnlocks(link, profession);
        return true;
    }
    const bool isDone = dealType == VENDOR_LEARN_SKILL ? BuySkill(link, skill) : BuyUnlock(link, skill);
    if (!isDone)
        link.Send(MSG_DEAL_FAILED, dealType, refused);
    return true;
}

// Teaches the character the first skill of a profession. Returns the skill, or 0 if the character already has it.
u32 LearnFirstSkill(ServerBuild& build, u32 profession) {
    const std::vector<u32> skills =
        FindSkills([=](u32 skill) { return ConstSkillGet(skill).profession == profession; });
    return !skills.empty() && build.learnt.insert(skills[0]).second ? skills[0] : 0;
}

// Sets up a new build. It has all common skills but the last one, which is left for the player to learn. The skills of
// the secondary profession are unlocked, so that the character can learn them from a skill primer.
void InitBuild(ServerBuild& build, u32 profession, u32 level) {
    constexpr u32 firstCommon = 3201, lastCommon = 3206, extraExperience = 120;
    constexpr u32 usualSecondary = 4, otherSecondary = 1;       // the other one for characters of the usual profession
    build.experience = CharDataGetLevelStart(level) + extraExperience;
    build.primary = profession;
    build.secondary = profession == usualSecondary ? otherSecondary : usualSecondary;
    for (u32 skill : FindSkills([](u32 skill) { return !ConstSkillGet(skill).profession; })) {
        if (skill != lastCommon)
            build.learnt.insert(skill);
    }
    const u32 primarySkill = LearnFirstSkill(build, build.primary);
    const u32 secondarySkill = LearnFirstSkill(build, build.secondary);
    build.bar = {primarySkill,    secondarySkill,  firstCommon,    firstCommon + 1,
                 firstCommon + 2, firstCommon + 3, firstCommon + 4};
    for (u32 skill : FindSkills([&](u32 skill) { return ConstSkillGet(skill).profession == build.secondary; }))
        build.unlocked.insert(skill);
}

// Sends the player's experience and points.
void SendCounters(ServerLink& link) {
    constexpr u32 maxFaction = 10'000, morale = 100;
    const ServerBuild& build = GetBuild(link);
    const u32 level = std::min(MAX_LEVEL, CharDataGetLevel(build.experience));
    const u32 totalRewardPoints = ServerBuild().rewardPoints;   // new characters have all points that there are
    link.Send(MSG_COUNTERS, build.experience,
              0, 0, 0, 0, 0, 0,                         // points of three factions: those left, and the total
              0, 0,                                     // unknown
              level, morale,
              build.rewardPoints, totalRewardPoints,
              build.skillPoints, build.earnedSkillPoints);
    for (u32 code = MSG_FACTION_MAXIMUM_1; code <= MSG_FACTION_MAXIMUM_4; ++code)
        link.Send(code, maxFaction);
    link.Send(MSG_ACCOUNT_RECORD, u"", 0, 0, 0, 0, 0, 0);
    link.Send(MSG_MORALE, PLAYER_AGENT, morale);
}

// Sends the only title. It has two ranks, which the messages call tracks. The player has reached the first one.
void SendTitle(ServerLink& link) {
    constexpr u32 flags = 0, points = 40, trackStart = 25, nextTrack = TITLE_TRACK + 1, nextStart = 100, value = 2;
    link.Send(MSG_TITLE_RANK, TITLE_TRACK, flags, 1, ServerEncoded(TRACK_NAME).c_str());
    link.Send(MSG_TITLE_RANK, nextTrack, flags, 2, ServerEncoded(NEXT_TRACK_NAME).c_str());
    constexpr u32 firstWearableTrack = TITLE_TRACK;
    link.Send(MSG_TITLE, TITLE, flags, points, TITLE_TRACK, trackStart, nextTrack, nextStart, value, firstWearableTrack,
              ServerEncoded(TITLE_LABEL).c_str(), ServerEncoded(TITLE_TIP).c_str());
    link.Send(MSG_WORN_TITLE, SERVER_PLAYER, GetBuild(link).titleTrack);
}

// Requests to change a build. All of them begin with the agent: the player or the hero.

void SetAllRanks(ServerLink& link, const u32* record) {
    const auto [agent, attributes, ranks] = CharMsgSend16.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    build.ranks.clear();
    for (size_t i = 0; i < std::min(attributes.size(), ranks.size()); ++i)
        SetRank(build, attributes[i], ranks[i]);
    SendRanks(link, agent);
}

// The character learns the first skill of the new profession.
void SetSecondaryProfession(ServerLink& link, const u32* record) {
    constexpr bool isQuiet = true;
    const auto [agent, profession] = CharMsgSend71.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    build.secondary = profession;
    const u32 newSkill = LearnFirstSkill(build, profession);
    if (newSkill && agent == PLAYER_AGENT)
        OnSkillLearnt(link, newSkill, isQuiet);
    SendProfessions(link, agent);
    SendRanks(link, agent);
    SendBar(link, agent, false);
}

void SetSlot(ServerLink& link, const u32* record) {
    const auto [agent, slot, skill, copy] = CharMsgSend97.Take(record);
    if (skill && !CanUse(link, agent, skill)) {
        ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(OTHER_PROFESSION));
        return SendBar(link, agent, false);             // undoes the change in the client
    }
    ServerBuild& build = GetBuild(link, agent);
    if (slot < build.bar.size())
        build.bar[slot] = skill;
}

void SetBar(ServerLink& link, const u32* record) {
    const auto [agent, skills] = CharMsgSend98.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    build.bar = {};
    std::ranges::copy(skills, build.bar.begin());
    SendBar(link, agent, false);
}

// Returns the size of the bar if the skill isn't in it.
u32 FindSlot(const ServerBuild& build, u32 skill) {
    return u32(std::ranges::find(build.bar, skill) - build.bar.begin());
}
void SwapSlots(ServerBuild& build, u32 a, u32 b) {
    if (a < build.bar.size() && b < build.bar.size())
        std::swap(build.bar[a], build.bar[b]);
}
void SwapSkills(ServerLink& link, const u32* record) {
    const auto [agent, skill, copy, otherSkill, otherCopy] = CharMsgSend99.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    SwapSlots(build, FindSlot(build, skill), FindSlot(build, otherSkill));
}
void MoveSkill(ServerLink& link, const u32* record) {
    const auto [agent, skill, copy, newSlot] = CharMsgSend100.Take(record);
    ServerBuild& build = GetBuild(link, agent);
    SwapSlots(build, FindSlot(build, skill), newSlot);
}

void SetTitle(ServerLink& link, u32 track) {
    GetBuild(link).titleTrack = track;
    link.Send(MSG_WORN_TITLE, SERVER_PLAYER, track);
}

}  // namespace

u32 ServerGetRank(ServerLink& link, u32 agent, u32 attribute) {
    if (agent != PLAYER_AGENT && agent != SERVER_HERO)
        return 0;
    const auto& ranks = GetBuild(link, agent).ranks;
    const auto found = ranks.find(attribute);
    return found == ranks.end() ? 0 : found->second;
}

u32 ServerGetEffect(const ServerLink& link, ServerEffect skill) {
    const auto found = link.visit.effects.find(skill);
    return found != link.visit.effects.end() && ServerNow() < found->second.until ? found->second.amount : 0;
}

void ServerUseSkill(ServerLink& link, const SkillUse& use) {
    if (!IsSkillReady(link, use.skill))
        return RefuseSkill(link, use);
    const SkillRecord& rules = ConstSkillGet(use.skill);
    if (rules.targetKind == SKILL_ON_FOE && !ServerIsLivingFoe(link.visit, use.target))
        return RefuseSkill(link, use, NEEDS_FOE);
    const u32 activationMs = GetActivationMs(rules);
    if (activationMs && ServerIsActing(link.visit))
        return LetSkillWait(link, use);
    if (!SpendEnergy(link, u32(std::max(0, ConstSkillGetEnergy(rules.energyCode)))))
        return RefuseSkill(link, use, TOO_LITTLE_ENERGY);

    link.visit.busySkills.insert(use.skill);
    if (activationMs)
        return ActivateSkill(link, use, activationMs);
    SendSkillStart(link, use);
    FinishSkill(link, use);
}

void ServerCancelSkills(ServerLink& link) {
    if (const auto waiting = std::exchange(link.visit.waitingSkill, {}))
        RefuseSkill(link, *waiting);
    if (const auto use = std::exchange(link.visit.skillInUse, {})) {
        const bool isAttack = ConstSkillGet(use->skill).type == SKILL_TYPE_ATTACK;
        link.Send(MSG_PROPERTY, isAttack ? PROPERTY_SKILL_INTERRUPTED : PROPERTY_SKILL_FINISHED, PLAYER_AGENT, 0);
        SendSkillEnd(link, *use);
        link.visit.busySkills.erase(use->skill);
    }
}

void ServerCancelAttackSkill(ServerLink& link) {
    if (const auto skill = std::exchange(link.visit.attackSkill, {}))
        RefuseSkill(link, *skill);
}

void ServerGainEnergy(ServerLink& link, u32 points) {
    ServerVisit& visit = link.visit;
    UpdateEnergy(visit);
    const f32 gained = std::min(f32(points), f32(visit.maxEnergy) - visit.energy);
    visit.energy += gained;
    link.Send(MSG_FLOAT_PROPERTY_WITH_CAUSE, PROPERTY_ENERGY_CHANGE, PLAYER_AGENT, PLAYER_AGENT,
              gained / f32(visit.maxEnergy));
}

void ServerRestoreEnergy(ServerLink& link) {
    ServerVisit& visit = link.visit;
    visit.energy = f32(visit.maxEnergy);
    link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY, PLAYER_AGENT, 1.0f);
    UpdateEnergyRate(link);
}

// Recalculates the player's maximum energy. The current energy rises or falls by the same amount.
void ServerUpdateMaxEnergy(ServerLink& link) {
    ServerVisit& visit = link.visit;
    UpdateEnergy(visit);
    const u32 newMaximum = SERVER_ENERGY + ServerClerk(link).SumWornModifier(SERVER_BONUS_ENERGY);
    visit.energy = std::max(visit.energy + f32(newMaximum) - f32(visit.maxEnergy), 0.0f);
    const u32 previousMaximum = std::exchange(visit.maxEnergy, newMaximum);
    if (newMaximum != previousMaximum)
        link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, PLAYER_AGENT, newMaximum);
}

// Opens the tutor's window with the skills of the character's professions, and those that can be unlocked.
void ServerOpenTutor(ServerLink& link) {
    const ServerBuild& build = GetBuild(link);
    const std::vector<u32> skills = FindSkills([&](u32 skill) {
        const u32 profession = ConstSkillGet(skill).profession;
        return !profession || profession == build.primary || profession == build.secondary;
    });
    link.Send(MSG_OFFER_VENDOR, SERVER_TUTOR);
    link.Send(MSG_FIRST_LIST, skills.size(), skills.data());
    link.Send(MSG_OFFER_SKILLS, VENDOR_LEARN_SKILL);
    link.Send(MSG_OFFER_PRICE, VENDOR_UNLOCK_SKILL, 0);
    SendUnlocks(link, build.primary);
}

bool ServerLearnSkill(ServerLink& link, u32 skill) {
    if (skill >= SKILL_COUNT || !GetBuild(link).learnt.insert(skill).second)
        return false;
    OnSkillLearnt(link, skill);
    return true;
}

void ServerGainSkillPoint(ServerLink& link) {
    ++GetBuild(link).skillPoints;
    ++GetBuild(link).earnedSkillPoints;
    link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS, 1);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS_TOTAL, 1);
}

// Each new level gives a skill point. Characters that have the maximum level still receive skill points.
void ServerGainExperience(ServerLink& link, u32 amount) {
    ServerBuild& build = GetBuild(link);
    const u32 level = CharDataGetLevel(build.experience);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_EXPERIENCE, amount);
    build.experience += amount;
    if (CharDataGetLevel(build.experience) == level)
        return;
    ServerGainSkillPoint(link);
    if (level >= MAX_LEVEL)
        return;
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL_UP, PLAYER_AGENT, level + 1);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_LEVEL, 1);
    link.Send(MSG_REQUEST_SUMMARY, MAP_NONE, 0, 0);     // the client then sends the new level to the auth server
}

// Sends the player's build. If the character's profession has changed, the build starts anew.
void ServerSkillOnMapEntered(ServerLink& link, u32 profession, u32 level) {
    ServerBuild& build = GetBuild(link);
    if (build.primary != profession) {
        build = {};
        InitBuild(build, profession, level);
    }
    build.unlocked.insert(build.learnt.begin(), build.learnt.end());    // learnt skills are always unlocked
    SendSkillSet(link, MSG_UNLOCKED_SKILLS, build.unlocked);
    SendSkillSet(link, MSG_LEARNT_SKILLS, build.learnt);
    SendBuild(link, PLAYER_AGENT);
    SendCounters(link);
    SendTitle(link);
    ServerRestoreEnergy(link);
    if (!build.preferences.empty())
        link.Send(MSG_PREFERENCES, build.preferences.size(), build.preferences.data());
    if (link.visit.IsOutpost())
        ServerAddCharacter(link, {SERVER_TUTOR, TUTOR_NAME, CHARACTER_GUARD_FILE, {330, 120}, CHAR_RESIDENT});
}

// Sends the hero's build. If the hero's profession has changed, the build starts anew.
void ServerSkillOnHeroJoined(ServerLink& link, u32 agent, u32 profession) {
    constexpr u32 level = 1;
    ServerBuild& build = GetBuild(link, agent);
    if (build.primary != profession) {
        build = {};
        InitBuild(build, profession, level);
        // Spend most of the attribute points, because the client reminds the player of unspent ones.
        constexpr u32 initialRank = 8;
        u32 cursor = 0;                                 // starts with the first attribute
        const u32 firstAttribute = ConstAttribNextOfProfession(profession, cursor);
        build.ranks[firstAttribute] = initialRank;
    }
    SendBuild(link, agent);
}

// Handles requests about skills, attributes and titles. Returns false if the message is for another module.
bool ServerSkillHandleMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_STORE_PREFERENCES: {
        const auto [preferences] = CharMsgSend75.Take(record);
        GetBuild(link).preferences.assign(preferences.begin(), preferences.end());
        return true;
    }
    case REQUEST_LOWER_ATTRIBUTE: ChangeRank(link, record, -1); return true;
    case REQUEST_RAISE_ATTRIBUTE: ChangeRank(link, record, 1); return true;
    case REQUEST_SET_ALL_ATTRIBUTES: SetAllRanks(link, record); return true;
    case REQUEST_SET_SECONDARY_PROFESSION: SetSecondaryProfession(link, record); return true;
    case REQUEST_PUT_SKILL_IN_SLOT: SetSlot(link, record); return true;
    case REQUEST_SKILL_BAR: SetBar(link, record); return true;
    case REQUEST_SWAP_SKILLS: SwapSkills(link, record); return true;
    case REQUEST_MOVE_SKILL: MoveSkill(link, record); return true;
    case REQUEST_ATTACK_WITH_SKILL: {
        const u32 target = record[1], skill = record[2], copy = record[3];
        AttackWithSkill(link, {skill, copy, target});
        return true;
    }
    case REQUEST_USE_SKILL: {
        const u32 skill = record[1], copy = record[2], target = record[3];
        ServerUseSkill(link, {skill, copy, target});
        return true;
    }
    case REQUEST_END_UPKEEP: EndUpkeep(link, record[1]); return true;
    case REQUEST_WEAR_TITLE: SetTitle(link, TITLE_TRACK); return true;
    case REQUEST_REMOVE_TITLE: SetTitle(link, 0); return true;
    case REQUEST_TALK:
        if (record[1] != SERVER_TUTOR)
            return false;
        ServerApproach(link, SERVER_TUTOR, [&link] { ServerOpenTutor(link); });
        return true;
    case REQUEST_ANSWER: return OnAnswer(link, record[1]);
    default: return false;
    }
}
