#include "Game/Client/ChCliObserve.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliObserver.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CharProperty.h"

// Morale

void CharCliMoraleSet(u32 agent, u32 morale) {
    CharCliContext::Get().morale[agent] = s32(morale);
    NotifyWindows(UI_MSG_MORALE, AgentValueMsg{agent, morale});
}

s32 CharCliGetMorale(u32 agent) {
    const auto& morale = CharCliContext::Get().morale;
    const auto found = morale.find(agent);
    return found == morale.end() ? 0 : found->second;
}

// Vitals

// Creates the agent's vitals if it has none, so don't call this for properties that don't change them.
static AgentVitals& GetVitals(u32 agent) { return CharCliContext::Get().vitals[agent]; }
static bool IsAlive(const AgentVitals& vitals) { return !(vitals.combatFlags & COMBAT_DEAD); }

// Applies the properties that change an agent's health or energy, and ignores all others.
void CharCliVitalsOnProperty(u32 kind, u32 agent, u32 value) {
    const u32 now = AgGetTime();
    switch (kind) {
    case PROPERTY_REVIVED: {
        CharPool& health = GetVitals(agent).health;
        health.SetFraction(now, 1);
        return health.SetRate(now, 0);
    }
    case PROPERTY_HEALTH_MAXIMUM: {
        if (value == 0)
            return;
        AgentVitals& vitals = GetVitals(agent);
        return vitals.health.SetMaximum(now, value, IsAlive(vitals));
    }
    case PROPERTY_ENERGY_MAXIMUM: {
        if (value == 0)
            return;
        AgentVitals& vitals = GetVitals(agent);
        vitals.energy.SetMaximum(now, value, IsAlive(vitals));
        return vitals.energyLimit.SetMaximum(now, value, IsAlive(vitals));
    }
    }
}

// `value` is the new value, a change or a rate, always as a fraction of the maximum.
void CharCliVitalsOnChange(u32 kind, u32 agent, f32 value) {
    if (!std::isfinite(value))
        return;
    const u32 now = AgGetTime();
    switch (kind) {
    case PROPERTY_DAMAGE:
    case PROPERTY_HEALTH_CHANGE: {
        CharPool& health = GetVitals(agent).health;
        return health.Add(now, health.ValueAt(now), value * health.Maximum());
    }
    case PROPERTY_ENERGY: return GetVitals(agent).energy.SetFraction(now, value);
    case PROPERTY_HEALTH: return GetVitals(agent).health.SetFraction(now, value);
    case PROPERTY_ENERGY_RATE: {
        CharPool& energy = GetVitals(agent).energy;
        return energy.SetRate(now, value * energy.Maximum());
    }
    case PROPERTY_HEALTH_RATE: {
        CharPool& health = GetVitals(agent).health;
        return health.SetRate(now, value * health.Maximum());
    }
    case PROPERTY_ENERGY_CHANGE:
    case PROPERTY_ENERGY_SPENT: {
        // Some effects limit an agent's energy. What it has above the limit is lost with the next change.
        AgentVitals& vitals = GetVitals(agent);
        const f32 base = std::min(vitals.energyLimit.ValueAt(now), vitals.energy.ValueAt(now));
        return vitals.energy.Add(now, base, value * vitals.energy.Maximum());
    }
    }
}

// Sets the limit of an agent's energy. Both values are fractions of the maximum.
void CharCliVitalsSetPoolB(u32 agent, f32 fraction, f32 rate) {
    if (agent == 0 || !std::isfinite(fraction) || !std::isfinite(rate))
        return GameMsgRefuse(__func__, agent, "No agent, or invalid values");
    CharPool& limit = CharCliContext::Get().vitals[agent].energyLimit;
    const u32 now = AgGetTime();
    limit.SetFraction(now, fraction);
    limit.SetRate(now, rate * limit.Maximum());
    AgentViewCharPoolCap(agent, AG_POOL_ENERGY, fraction, rate);
}

// `setModelFlags` changes the state of the agent's model, immediately or after its pending animations.
static void SetCombatFlags(u32 agent, u32 flags, void (*setModelFlags)(u32 agent, u32 flags)) {
    if (agent == 0)
        return GameMsgRefuse("CharCliVitalsSetFlags", agent, "No agent");
    AgentVitals& vitals = CharCliContext::Get().vitals[agent];
    vitals.combatFlags = flags;
    if (flags & COMBAT_DEAD) {
        const u32 now = AgGetTime();
        for (CharPool* pool : {&vitals.health, &vitals.energyLimit, &vitals.energy}) {
            pool->SetFraction(now, 0);
            pool->SetRate(now, 0);
        }
    }
    setModelFlags(agent, flags);
    if (CharacterObject* object = CharacterObject::Find(agent))
        object->SetCombatFlags(flags);
}
void CharCliVitalsSetFlags(u32 agent, u32 flags) { SetCombatFlags(agent, flags, AgentViewCharStateFlags); }
// Receives an agent's state. The model changes after its pending animations.
void CharCliOnMsg242(u32 agent, u32 flags) { SetCombatFlags(agent, flags, AgentViewCharStateFlagsQueued); }

// The teams in view

void CharCliObserveAgent(u32 agent) { CharCliContext::Get().observer->ObserveAgent(agent); }
void CharCliObserveMarker(u32 marker) { CharCliContext::Get().observer->ObserveMarker(marker); }
void CharCliObserverRefresh() { CharCliContext::Get().observer->Refresh(); }

void ChCliObserver::ObserveAgent(u32 agent) {
    m_agent = agent;
    m_marker = 0;
    AgentViewSetFocusAgent(agent);
    Refresh();
}

void ChCliObserver::ObserveMarker(u32 marker) {
    MapMarker data;
    if (!CharCliGetMarker(marker, data))
        return GameMsgRefuse("CharCliObserveMarker", marker, "The marker doesn't exist");
    m_agent = 0;
    m_marker = marker;
    AgentViewSetFocusPoint(marker);
    Refresh();
}

void ChCliObserver::Reset() {
    m_agent = m_marker = 0;
    AgTimerUnschedule(*this);
}

void ChCliObserver::Update(u32) {
    AgTimerUnschedule(*this);
    Refresh();
}

// Returns how much a character adds to its team's score. The observed or selected character adds so much that its team
// comes first. Other characters add more the nearer they are to the centre of the view.
static f32 GetScore(const CharacterObject& object, u32 observedAgent, Vec2 centre) {
    constexpr f32 targetScore = 100, nearScore = 1, mediumScore = 0.5f, farScore = 0.25f;
    constexpr f32 maxNearDistance = 1250, maxMediumDistance = 2000;
    if (object.agent == observedAgent || object.agent == AgentViewGetSelection())
        return targetScore;
    const f32 distance = Vec2Length(AgGetPosition2d(object.agent) - centre);
    if (distance > maxMediumDistance)
        return farScore;
    if (distance > maxNearDistance)
        return mediumScore;
    return nearScore;
}

// Returns the position of the observed agent or marker, or none if it doesn't exist any more.
static std::optional<Vec2> GetObservedPosition(u32 agent, u32 marker) {
    if (AgExists(agent))
        return AgGetPosition2d(agent);
    MapMarker data;
    if (CharCliGetMarker(marker, data))
        return data.point.Flat();
    return {};
}

struct ObservedTeam { u32 group; f32 score; };
using ObservedTeams = SortedList<ObservedTeam, &ObservedTeam::group>;

// Returns the teams that have players on the map.
static ObservedTeams GetPlayerTeams() {
    ObservedTeams teams;
    for (const auto& [number, player] : CharCliContext::Get().players) {
        const u32 group = AgExists(player.agent) ? AgGetGroup(player.agent) : 0;
        if (group && !teams.Find(group))
            teams.Insert({.group = group, .score = 0});
    }
    return teams;
}

// Gives each team a score for its characters near the centre of the view, and sends the teams in the order of their
// scores. The team of the observed or selected character comes first.
void ChCliObserver::Refresh() {
    constexpr u32 intervalMs = 5000;
    const std::optional<Vec2> centre = GetObservedPosition(m_agent, m_marker);
    if (!centre)
        return;
    ObservedTeams teams = GetPlayerTeams();
    for (const CharacterObject& object : CharCliContext::Get().objects) {
        if (!AgExists(object.agent) || !object.IsTeamMember())
            continue;
        if (ObservedTeam* team = teams.Find(AgGetGroup(object.agent)))
            team->score += GetScore(object, m_agent, *centre);
    }
    // `teams` has to stay in the order of its keys, so a copy is sorted by score.
    std::vector<ObservedTeam> ranking(teams.begin(), teams.end());
    std::ranges::stable_sort(ranking, std::greater(), &ObservedTeam::score);
    std::vector<u32> groups;
    std::ranges::transform(ranking, std::back_inserter(groups), &ObservedTeam::group);
    NotifyWindows(UI_MSG_OBSERVED_TEAMS, IdListMsg{groups});
    AgTimerSchedule(*this, AgGetTime() + intervalMs);
}

// Scores

// Collects score values until CharCliScoreLoad or CharCliScoreAddSample uses them.
void CharCliOnMsg192(std::span<const u32> values) {
    constexpr size_t maxValues = 65'536;
    std::vector<u32>& pending = CharCliContext::Get().scoreValues;
    if (pending.size() + values.size() > maxValues)
        return GameMsgRefuse(__func__, u32(pending.size()), "Too many score values");
    pending.insert(pending.end(), values.begin(), values.end());
}

// The scores of a match are recorded as one series of samples for each team. A sample has three values, because the
// score chart can display three types of scores.
using ScoreSample = CharCliCharacterState::ScoreSample;

// Removes the next sample from the beginning of the received values.
static ScoreSample TakeSample(std::span<const u32>& values) {
    const ScoreSample sample = {{values[0], values[1], values[2]}};
    values = values.subspan(std::size(sample.values));
    return sample;
}

// Moves the received scores to `values`. Returns false unless there are exactly three numbers for each sample of each
// series in the mask.
static bool TakeScoreValues(u32 samples, u32 seriesMask, std::vector<u32>& values) {
    values = std::exchange(CharCliContext::Get().scoreValues, {});
    return u64(samples) * u32(std::popcount(seriesMask)) * 3 == values.size();
}

// Replaces all scores. `seriesMask` has one bit for each series that was received.
void CharCliScoreLoad(u32 samples, u32 seriesMask) {
    CharCliContext& context = CharCliContext::Get();
    std::vector<u32> values;
    if (!TakeScoreValues(samples, seriesMask, values))
        return GameMsgRefuse(__func__, samples, "There aren't three values for each sample");
    context.scores.clear();
    std::span<const u32> remaining = values;
    for (u32 mask = seriesMask; mask; mask &= mask - 1) {           // for each bit
        std::vector<ScoreSample>& series = context.scores[MathLowBit(mask)];
        for (u32 i = 0; i < samples; ++i)
            series.push_back(TakeSample(remaining));
    }
    context.nextScoreSample = samples;
    NotifyWindows(UI_MSG_SCORES_LOADED);
}

// Adds one sample to each series in the mask.
void CharCliScoreAddSample(u32 sample, u32 seriesMask) {
    constexpr u32 maxSamples = 65'536;
    CharCliContext& context = CharCliContext::Get();
    std::vector<u32> values;
    if (!TakeScoreValues(1, seriesMask, values) || sample != context.nextScoreSample || sample >= maxSamples)
        return GameMsgRefuse(__func__, sample, "This isn't the next sample, or it doesn't have three values");
    std::span<const u32> remaining = values;
    for (u32 mask = seriesMask; mask; mask &= mask - 1) {           // for each bit
        std::vector<ScoreSample>& series = context.scores[MathLowBit(mask)];
        series.resize(sample);                                      // missing samples are 0
        series.push_back(TakeSample(remaining));
    }
    context.nextScoreSample = sample + 1;
    NotifyWindows(UI_MSG_SCORE_ADDED, context.nextScoreSample);
}

u32 CharCliNextScoreEntry(u32& cursor) {
    const auto& scores = CharCliContext::Get().scores;
    for (auto series = scores.lower_bound(std::max(cursor, 1u)); series != scores.end(); ++series) {
        if (!series->second.empty()) {
            cursor = series->first + 1;
            return series->first;
        }
    }
    return 0;
}

void CharCliGetScoreColumn(u32 series, u32 column, TArray<u32>& values) {
    ASSERT(column < 3);
    const auto& scores = CharCliContext::Get().scores;
    if (const auto found = scores.find(series); found != scores.end()) {
        for (const auto& sample : found->second)
            values.Add(sample.values[column]);
    }
}
