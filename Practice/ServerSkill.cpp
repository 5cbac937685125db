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
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"
#include "Practice/Things.h"

namespace {

constexpr u32 OWN = SERVER_PLAYER_AGENT;
constexpr u32 LAST_LEVEL = 20, ATTRIBUTE_POINTS = 60, SECONDARY_BITS = 0x7E;
constexpr u32 TITLE = 0, TITLE_TRACK = 1;
enum Text : u32 {
    TRACK_NAME = 100'990, NEXT_TRACK_NAME, TITLE_LABEL, TITLE_TIP, TUTOR_NAME, TOO_LITTLE_ENERGY = 101'320,
    NEEDS_FOE,
};
constexpr f32 ENERGY_ARROWS = 4, ENERGY_PER_ARROW = 1 / 3.f;       // points a second
constexpr u32 ABOUT_BUILDS[] = {14, 15, 16, 71, 97, 98, 99, 100};       // messages that begin with whose it is

// Of the player, or of the hero.
ServerBuild& Build(ServerLink& link, u32 agent = OWN) {
    return agent == OWN ? link.world.Build() : link.world.builds[link.world.player.name + std::u16string(SERVER_HERO_SUFFIX)];
}

template <typename Test>
std::vector<u32> Skills(Test isWanted) {
    std::vector<u32> skills;
    for (u32 skill = 1; skill < SKILL_COUNT; ++skill)
        if (ConstSkillGet(skill).isInTemplates && isWanted(skill))
            skills.push_back(skill);
    return skills;
}
void SendBits(ServerLink& link, u32 code, const std::set<u32>& skills) {
    u32 words[SKILL_COUNT / 32 + 1] = {};
    for (u32 skill : skills)
        words[skill / 32] |= 1u << skill % 32;
    link.Send(code, std::size(words), words);
}

// Attributes

void SendProfessions(ServerLink& link, u32 agent) {
    link.Send(MSG_PROFESSIONS, agent, Build(link, agent).primary, Build(link, agent).secondary, 0);
    link.Send(MSG_SHOWN_PROFESSIONS, agent, Build(link, agent).primary, Build(link, agent).secondary);
}
u32 SpentPoints(const ServerBuild& build) {
    u32 points = 0;
    for (const auto& [attribute, rank] : build.ranks)
        for (u32 step = 1; step <= rank; ++step)
            points += CharDataGetRankCost(step);
    return points;
}
void SetRank(ServerBuild& build, u32 attribute, u32 rank) {
    if (attribute >= ATTRIBUTE_COUNT || rank > CHAR_MAX_RANK)
        return;
    const u32 old = std::exchange(build.ranks[attribute], rank);
    if (SpentPoints(build) > ATTRIBUTE_POINTS)
        build.ranks[attribute] = old;
}
void SendRanks(ServerLink& link, u32 agent) {
    ServerBuild& build = Build(link, agent);
    std::erase_if(build.ranks, [&](const auto& entry) {
        if (!entry.second)                          // also of what is no attribute
            return true;
        const u32 profession = ConstAttribGetProfession(entry.first);
        return profession != build.primary && profession != build.secondary;
    });
    std::vector<u32> columns;
    for (u32 column = 0; column < 3; ++column)
        for (const auto& [attribute, rank] : build.ranks)
            columns.push_back(column ? rank : attribute);
    link.Send(MSG_ALL_RANKS, agent, columns.size(), columns.data());
    link.Send(MSG_FREE_POINTS, agent, ATTRIBUTE_POINTS - SpentPoints(build));
}
void StepRank(ServerLink& link, const u32* record, s32 step) {
    const auto [agent, change, attribute] = CharMsgSend15.Take(record);
    ServerBuild& build = Build(link, agent);
    SetRank(build, attribute, build.ranks[attribute] + u32(step));
    link.Send(MSG_RANK_CHANGED, agent, change);
    link.Send(MSG_RANK, agent, attribute, build.ranks[attribute], build.ranks[attribute]);
    link.Send(MSG_FREE_POINTS, agent, ATTRIBUTE_POINTS - SpentPoints(build));
}

// Skills

bool CanUse(const ServerBuild& build, u32 skill) {
    const u32 profession = build.learnt.contains(skill) ? ConstSkillGet(skill).profession : ~0u;
    return !profession || profession == build.primary || profession == build.secondary;
}
void SendBar(ServerLink& link, u32 agent, bool isNew) {
    ServerBuild& build = Build(link, agent);
    for (u32& skill : build.bar)
        skill = CanUse(build, skill) ? skill : 0;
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

void GainEnergy(ServerVisit& visit) {
    const ServerTime now = ServerNow();
    const f32 won = visit.energyRate * std::chrono::duration<f32>(now - std::exchange(visit.energyTime, now)).count();
    visit.energy = std::min(visit.energy + won, f32(visit.maxEnergy));
}
// Each effect that the player maintains costs one of the arrows in the bar.
void UpdateEnergyRate(ServerLink& link) {
    ServerVisit& visit = link.visit;
    GainEnergy(visit);
    visit.energyRate = (ENERGY_ARROWS - f32(visit.maintained.size())) * ENERGY_PER_ARROW;
    link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY_RATE, OWN, visit.energyRate / f32(visit.maxEnergy));
}

// A skill's number serves as that of its effect.
void EndEffect(ServerLink& link, u32 skill) {
    if (link.visit.maintained.erase(skill)) {
        link.visit.effects.erase(skill);
        link.Send(MSG_UPKEEP_REMOVED, OWN, skill);
        link.Send(MSG_BUFF_REMOVED, OWN, skill);
        UpdateEnergyRate(link);
    }
}
void TakeEffect(ServerLink& link, u32 skill, u32 target) {
    constexpr u32 strike = 25, forEver = 0x20000, restsForEnergy = 3206;
    const SkillRecord& rules = ConstSkillGet(skill);
    const u32 rank = Build(link).ranks[rules.attribute];
    const auto value = [&](const SkillScale& scale) {
        return u32(ConstSkillScaleValue(s32(rank), scale.atRank0, scale.atRank15));
    };
    const u32 seconds = value(rules.scales[0]), amount = value(rules.scales[1]);
    if (rules.targetKind == SKILL_ON_FOE && skill != SERVER_EFFECT_WALK_DAMAGE) {
        if (skill == SERVER_EFFECT_LIGHTNING)
            link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_GHOST, OWN, target, EFFECT_LIGHTNING);
        ServerHurtFoe(link, target, s32(amount) + (rules.type == SKILL_TYPE_ATTACK ? ServerRollDamage(link, OWN) : 0),
                      OWN, skill);
        link.Send(MSG_ADRENALINE_GAINED, OWN, strike);
    } else if (seconds == forEver) {
        EndEffect(link, skill);
        link.visit.maintained.insert(skill);
        link.visit.effects[skill] = {amount, ServerTime::max()};
        link.Send(MSG_UPKEEP_ADDED, OWN, OWN, skill, rank, skill);
        link.Send(MSG_BUFF_ADDED, OWN, OWN, skill, rank, skill);
        UpdateEnergyRate(link);
    } else if (seconds) {
        const u32 effect = SKILL_COUNT + ++link.visit.timedEffectCount;
        const u32 whom = rules.targetKind == SKILL_ON_FOE ? target : OWN;
        link.visit.effects[skill] = {amount, ServerNow() + std::chrono::seconds(seconds)};
        link.Send(MSG_TIMED_BUFF_ADDED, whom, skill, rank, effect, f32(seconds));
        ServerSendRunSpeed(link);
        link.Schedule(seconds * 1000, [=, &link] {
            link.Send(MSG_BUFF_REMOVED, whom, effect);
            ServerSendRunSpeed(link);
        });
        for (u32 second = 1; skill == SERVER_EFFECT_HEALING && second <= seconds; ++second)
            link.Schedule(second * 1000, [=, &link] { ServerHealPlayer(link, s32(amount)); });
    } else if (skill == restsForEnergy) {
        ServerGainEnergy(link, amount);
    } else {
        ServerHealPlayer(link, s32(amount));
    }
}

// False: there is too little of it.
bool SpendEnergy(ServerLink& link, u32 points) {
    ServerVisit& visit = link.visit;
    GainEnergy(visit);
    if (visit.energy < f32(points))
        return false;
    visit.energy -= f32(points);
    if (points)
        link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY_SPENT, OWN, -f32(points) / f32(visit.maxEnergy));
    return true;
}

void UseSkill(ServerLink& link, u32 skill, u32 copy, u32 target) {
    const auto refuse = [&](u32 reason = 0) {
        if (reason)
            ServerSendChatLine(link, CHAT_ERROR, ServerCoded(reason));
        link.Send(MSG_SKILL_PENDING_ENDED, OWN, skill, copy);
    };
    if (!Build(link).learnt.contains(skill) || link.visit.IsOutpost() || link.visit.busySkills.contains(skill) ||
        link.visit.health <= 0)
        return refuse();
    const SkillRecord& rules = ConstSkillGet(skill);
    if (rules.targetKind == SKILL_ON_FOE && !ServerIsLivingFoe(link.visit, target))
        return refuse(NEEDS_FOE);
    if (!SpendEnergy(link, u32(std::max(0, ConstSkillGetEnergy(rules.energyCode)))))
        return refuse(TOO_LITTLE_ENERGY);
    link.visit.busySkills.insert(skill);
    const bool isAttack = rules.type == SKILL_TYPE_ATTACK;
    const u32 recharge = rules.rechargeSeconds;
    u32 activationMs = u32(rules.activationSeconds * 1000);
    if (isAttack)                                       // a blow lands in the middle
        activationMs = (activationMs ? activationMs : SERVER_ATTACK_MS) / 2;
    link.Send(MSG_SKILL_ACTIVATED, OWN, skill, copy);
    link.Send(MSG_PROPERTY_WITH_TARGET,
              isAttack       ? PROPERTY_SKILL_ACTIVATE
              : activationMs ? PROPERTY_SKILL
                             : PROPERTY_SKILL_USED,
              OWN, target, skill);
    if (activationMs && !isAttack)
        link.Send(MSG_PROPERTY, PROPERTY_OWN_GHOST, OWN, EFFECT_GATHERING);
    if (rules.adrenaline)
        link.Send(MSG_ADRENALINE_SPENT, OWN, skill, copy);
    link.Schedule(activationMs, [=, &link] {
        if (activationMs)
            link.Send(MSG_PROPERTY, isAttack ? PROPERTY_SKILL_HIT_17 : PROPERTY_SKILL_HIT_22, OWN, 0);
        link.Send(MSG_SKILL_ACTIVATION_ENDED, OWN);
        link.Send(MSG_SKILL_PENDING_ENDED, OWN, skill, copy);
        link.Send(MSG_SKILL_RECHARGE, OWN, skill, copy, recharge);
        if (link.visit.health > 0)
            TakeEffect(link, skill, target);
    });
    link.Schedule(activationMs + recharge * 1000, [=, &link] {
        link.visit.busySkills.erase(skill);
        link.Send(MSG_SKILL_READY, OWN, skill, copy);
    });
}

// The tutor

void ListLocked(ServerLink& link, u32 profession) {
    enum List : u32 { UNLOCKED = 1, LOCKED };
    for (const List list : {UNLOCKED, LOCKED}) {
        const std::vector<u32> skills = Skills([&](u32 skill) {
            return ConstSkillGet(skill).profession == profession &&
                   Build(link).unlocked.contains(skill) == (list == UNLOCKED);
        });
        link.Send(MSG_TRAINER_SKILLS, list, skills.size(), skills.data());
    }
    link.Send(MSG_OFFER_UNLOCKS, VENDOR_UNLOCK_SKILL);
}
bool Teach(ServerLink& link, u32 answer) {
    constexpr u32 refused = 1;
    ServerBuild& build = Build(link);
    const u32 kind = answer >> 24, profession = answer >> 16 & 0xFF, skill = answer & 0xFFFF;
    if ((kind != VENDOR_LEARN_SKILL && kind != VENDOR_UNLOCK_SKILL) || skill >= SKILL_COUNT)
        return false;
    const u32 price = ConstSkillGet(skill).flags & SKILL_ELITE ? 3000 : 1000;
    if (!skill) {
        ListLocked(link, profession);
    } else if (kind == VENDOR_LEARN_SKILL && build.skillPoints && !build.learnt.contains(skill) &&
               ServerPayGold(link, CharCliGetSkillPrice(build.earnedSkillPoints - build.skillPoints))) {
        --build.skillPoints;
        link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS, -1);
        ServerLearnSkill(link, skill);
    } else if (kind == VENDOR_UNLOCK_SKILL && build.rewardPoints >= price && build.unlocked.insert(skill).second) {
        build.rewardPoints -= price;
        link.Send(MSG_COUNTER_CHANGED, COUNTER_REWARD, -price);
        link.Send(MSG_DEAL_DONE, VENDOR_UNLOCK_SKILL);
        link.Send(MSG_UNLOCKED_SKILL, skill, 0);
    } else {
        link.Send(MSG_DEAL_FAILED, kind, refused);
    }
    return true;
}

// Who takes up a profession knows its first skill.
u32 LearnFirst(ServerBuild& build, u32 profession) {
    const std::vector<u32> skills = Skills([=](u32 skill) { return ConstSkillGet(skill).profession == profession; });
    return !skills.empty() && build.learnt.insert(skills[0]).second ? skills[0] : 0;
}

// It knows the skills that need no profession, but the last. Of its second profession all are unlocked, for the primer.
void Begin(ServerBuild& build, u32 profession, u32 level) {
    constexpr u32 firstCommon = 3201, lastCommon = 3206, earned = 120;
    build.experience = CharDataGetLevelStart(level) + earned;
    build.primary = profession;
    build.secondary = profession == 4 ? 1 : 4;
    for (u32 skill : Skills([](u32) { return true; })) {
        const u32 of = ConstSkillGet(skill).profession;
        if (!of && skill != lastCommon)
            build.learnt.insert(skill);
        if (of == build.secondary)
            build.unlocked.insert(skill);
    }
    build.bar = {LearnFirst(build, build.primary), LearnFirst(build, build.secondary), firstCommon, firstCommon + 1,
                 firstCommon + 2, firstCommon + 3, firstCommon + 4};
    build.unlocked.insert(build.learnt.begin(), build.learnt.end());
}

void SendStandings(ServerLink& link) {
    constexpr u32 mostFaction = 10'000, points = 40, trackStart = 25, nextStart = 100, morale = 100;
    const ServerBuild& build = Build(link);
    link.Send(MSG_COUNTERS, build.experience, 0, 0, 0, 0, 0, 0, 0, 0,
              std::min(LAST_LEVEL, CharDataGetLevel(build.experience)), morale, build.rewardPoints,
              ServerBuild().rewardPoints, build.skillPoints, build.earnedSkillPoints);
    for (u32 code = 235; code <= 238; ++code)
        link.Send(code, mostFaction);
    link.Send(MSG_TOURNAMENTS, u"", 0, 0, 0, 0, 0, 0);
    link.Send(MSG_MORALE, OWN, morale);
    link.Send(MSG_TITLE_RANK, TITLE_TRACK, 0, 1, ServerCoded(TRACK_NAME).c_str());
    link.Send(MSG_TITLE_RANK, TITLE_TRACK + 1, 0, 2, ServerCoded(NEXT_TRACK_NAME).c_str());
    link.Send(MSG_TITLE, TITLE, 0, points, TITLE_TRACK, trackStart, TITLE_TRACK + 1, nextStart, 2, TITLE_TRACK,
              ServerCoded(TITLE_LABEL).c_str(), ServerCoded(TITLE_TIP).c_str());
    link.Send(MSG_WORN_TITLE, SERVER_PLAYER, build.titleTrack);
}

}  // namespace

u32 ServerGetRank(ServerLink& link, u32 agent, u32 attribute) {
    if (agent != OWN && agent != SERVER_HERO)
        return 0;
    const auto& ranks = Build(link, agent).ranks;
    const auto found = ranks.find(attribute);
    return found == ranks.end() ? 0 : found->second;
}

u32 ServerGetEffect(const ServerLink& link, ServerEffect skill) {
    const auto found = link.visit.effects.find(skill);
    return found != link.visit.effects.end() && ServerNow() < found->second.until ? found->second.amount : 0;
}

void ServerGainEnergy(ServerLink& link, u32 points) {
    ServerVisit& visit = link.visit;
    GainEnergy(visit);
    const f32 won = std::min(f32(points), f32(visit.maxEnergy) - visit.energy);
    visit.energy += won;
    link.Send(MSG_FLOAT_PROPERTY_WITH_TARGET, PROPERTY_ENERGY_CHANGE, OWN, OWN, won / f32(visit.maxEnergy));
}

void ServerRestoreEnergy(ServerLink& link) {
    ServerVisit& visit = link.visit;
    visit.energy = f32(visit.maxEnergy);
    link.Send(MSG_FLOAT_PROPERTY, PROPERTY_ENERGY, OWN, 1.0f);
    UpdateEnergyRate(link);
}

// The bar grows or shrinks by as many points as there can be.
void ServerUpdateMaxEnergy(ServerLink& link) {
    ServerVisit& visit = link.visit;
    GainEnergy(visit);
    const u32 most = SERVER_ENERGY + ServerClerk(link).SumWornModifier(SERVER_BONUS_ENERGY);
    visit.energy = std::max(visit.energy + f32(most) - f32(visit.maxEnergy), 0.0f);
    if (std::exchange(visit.maxEnergy, most) != most)
        link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, OWN, most);
}

void ServerTutorOffers(ServerLink& link) {
    const ServerBuild& build = Build(link);
    const std::vector<u32> skills = Skills([&](u32 skill) {
        const u32 profession = ConstSkillGet(skill).profession;
        return !profession || profession == build.primary || profession == build.secondary;
    });
    link.Send(MSG_OFFER_VENDOR, SERVER_TUTOR);
    link.Send(MSG_FIRST_LIST, skills.size(), skills.data());
    link.Send(MSG_OFFER_SKILLS, VENDOR_LEARN_SKILL);
    link.Send(MSG_OFFER_PRICE, VENDOR_UNLOCK_SKILL, 0);
    ListLocked(link, build.primary);
}

bool ServerLearnSkill(ServerLink& link, u32 skill) {
    if (skill >= SKILL_COUNT || !Build(link).learnt.insert(skill).second)
        return false;
    return link.Send(MSG_LEARNT_SKILL, skill, 1), true;
}

void ServerGainSkillPoint(ServerLink& link) {
    ++Build(link).skillPoints;
    ++Build(link).earnedSkillPoints;
    link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS, 1);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_SKILL_POINTS_TOTAL, 1);
}

// With a new level comes a skill point; beyond the last one only that.
void ServerGainExperience(ServerLink& link, u32 amount) {
    ServerBuild& build = Build(link);
    const u32 level = CharDataGetLevel(build.experience);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_EXPERIENCE, amount);
    if (CharDataGetLevel(build.experience += amount) == level)
        return;
    ServerGainSkillPoint(link);
    if (level >= LAST_LEVEL)
        return;
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL_UP, OWN, level + 1);
    link.Send(MSG_COUNTER_CHANGED, COUNTER_LEVEL, 1);
    link.Send(MSG_REQUEST_SUMMARY, MAP_NONE, 0, 0);               // the auth server shall know, too
}

void ServerSkillOnMapEntered(ServerLink& link, u32 profession, u32 level) {
    ServerBuild& build = Build(link);
    if (build.primary != profession)
        Begin(build = {}, profession, level);
    SendBits(link, 30, build.unlocked);
    SendBits(link, 220, build.learnt);
    SendBuild(link, OWN);
    SendStandings(link);
    ServerRestoreEnergy(link);
    if (!build.preferences.empty())
        link.Send(MSG_PREFERENCES, build.preferences.size(), build.preferences.data());
    if (link.visit.IsOutpost())
        ServerAddCharacter(link, {SERVER_TUTOR, TUTOR_NAME, CHARACTER_GUARD_FILE, {330, 120}, CHAR_RESIDENT});
}

void ServerSkillOnHeroJoined(ServerLink& link, u32 agent, u32 profession) {
    ServerBuild& build = Build(link, agent);
    if (build.primary != profession) {
        constexpr u32 costsMostPoints = 8;          // else he would ask at each arrival that they are spent
        u32 cursor = 0;
        Begin(build = {}, profession, 1);
        build.ranks[ConstAttribNextOfProfession(profession, cursor)] = costsMostPoints;
    }
    SendBuild(link, agent);
}

bool ServerSkillHandleMessage(ServerLink& link, const u32* record) {
    const bool isOfHero = std::ranges::count(ABOUT_BUILDS, record[0]) && record[1] != OWN;
    const u32 agent = isOfHero ? record[1] : OWN;
    ServerBuild& build = Build(link, agent);
    const auto slotOf = [&](u32 skill) { return u32(std::ranges::find(build.bar, skill) - build.bar.begin()); };
    const auto swapSlots = [&](u32 a, u32 b) {
        if (std::max(a, b) < build.bar.size())
            std::swap(build.bar[a], build.bar[b]);
    };
    switch (record[0]) {
    case REQUEST_PREFERENCES: {
        const auto [preferences] = CharMsgSend75.Take(record);
        build.preferences.assign(preferences.begin(), preferences.end());
        break;
    }
    case REQUEST_LOWER_RANK: StepRank(link, record, -1); break;
    case REQUEST_RAISE_RANK: StepRank(link, record, 1); break;
    case REQUEST_SET_ALL_RANKS: {
        const auto [_, attributes, ranks] = CharMsgSend16.Take(record);
        build.ranks.clear();
        for (size_t i = 0; i < std::min(attributes.size(), ranks.size()); ++i)
            SetRank(build, attributes[i], ranks[i]);
        SendRanks(link, agent);
        break;
    }
    case REQUEST_SET_SECONDARY_PROFESSION:
        build.secondary = std::get<1>(CharMsgSend71.Take(record));
        if (const u32 skill = LearnFirst(build, build.secondary); skill && agent == OWN)
            link.Send(MSG_LEARNT_SKILL, skill, 1);
        SendProfessions(link, agent);
        SendRanks(link, agent);
        SendBar(link, agent, false);
        break;
    case REQUEST_ATTACK_WITH_SKILL: UseSkill(link, record[2], record[3], record[1]); break;
    case REQUEST_USE_SKILL: UseSkill(link, record[1], record[2], record[3]); break;
    case REQUEST_END_EFFECT: EndEffect(link, record[1]); break;
    case REQUEST_SKILL_TO_SLOT:
        if (const auto [_, slot, skill, copy] = CharMsgSend97.Take(record); slot < build.bar.size())
            build.bar[slot] = skill;
        if (const u32 skill = std::get<2>(CharMsgSend97.Take(record)); skill && !CanUse(build, skill))
            SendBar(link, agent, false);                // without it
        break;
    case REQUEST_SKILL_BAR:
        build.bar = {};
        std::ranges::copy(std::get<1>(CharMsgSend98.Take(record)), build.bar.begin());
        SendBar(link, agent, false);
        break;
    case REQUEST_SWAP_SKILLS: swapSlots(slotOf(record[2]), slotOf(record[4])); break;
    case REQUEST_MOVE_SKILL: swapSlots(slotOf(record[2]), record[4]); break;
    case REQUEST_WEAR_TITLE:
    case REQUEST_REMOVE_TITLE:
        build.titleTrack = record[0] == REQUEST_WEAR_TITLE ? TITLE_TRACK : 0;
        link.Send(MSG_WORN_TITLE, SERVER_PLAYER, build.titleTrack);
        break;
    case REQUEST_TALK:
        if (record[1] != SERVER_TUTOR)
            return false;
        ServerApproach(link, SERVER_TUTOR, [&link] { ServerTutorOffers(link); });
        break;
    case REQUEST_ANSWER: return Teach(link, record[1]);
    default: return false;
    }
    return true;
}
