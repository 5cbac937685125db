/*
 * Keeps what the server reports about the current mission: teams, the clock, timers and progress
 * bars. The MsCliOn... handlers write to the one MsMission in the context, and the getters read it
 * or calculate times from it. Teams must be announced by MsCliOnTeams before their details, and a
 * progress bar must be added before it is changed; otherwise the message is refused. Changes to
 * teams and timers raise no event, so windows have to ask for them. The handlers at the end pass
 * messages on, and only the notice is collected here first.
 */
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCliContext.h"

namespace {

MsMission& Mission() { return MsCliContext::Get().mission; }

MsTeam* FindTeam(u32 id) {
    const auto found = std::ranges::find(Mission().teams, id, &MsTeam::id);
    return found != Mission().teams.end() ? &*found : nullptr;
}

// For an unknown id the getters read this shared default team, and so return 0, TEAM_NO_REGION or
// no name without checks of their own.
const MsTeam& GetTeamOrEmpty(u32 id) {
    static const MsTeam empty;
    const MsTeam* team = FindTeam(id);
    return team ? *team : empty;
}

void SetTimer(u32 timer, const MsStopwatch& stopwatch) {
    if (timer >= MISSION_TIMERS)
        return GameMsgRefuse(__func__, timer, "No such timer");
    Mission().timers[timer] = stopwatch;
}

void SetProgress(MissionProgress& progress, u32 style, f32 speed, f32 fraction, u32 color1, u32 color2) {
    progress.style = style;
    // Infinity and NaN become 0 before they can reach the windows. std::clamp alone would let NaN
    // through. A fraction of 1.5 becomes 1, but an infinite one becomes 0.
    progress.speed = std::isfinite(speed) ? speed : 0;
    progress.fraction = std::isfinite(fraction) ? std::clamp(fraction, 0.0f, 1.0f) : 0;
    progress.color1 = color1;
    progress.color2 = color2;
}

}  // namespace

// Teams

u32 MsCliGetTeamCount() { return u32(Mission().teams.size()); }

// Teams can share a key. Each key is returned once, in the order of first appearance: keys 10, 20,
// 10 give 10, 20.
std::vector<u32> MsCliGetTeams() {
    std::vector<u32> keys;
    for (const MsTeam& team : Mission().teams)
        if (!std::ranges::count(keys, team.key))
            keys.push_back(team.key);
    return keys;
}

u32 MsCliFindTeam(u32 key, u32 index) {
    // The index counts only teams with this key, since it is decremented only after the key has
    // matched. With ids 1, 2, 3 and keys 10, 20, 10, key 10 and index 1 give team 3. The result 0
    // can't be a team, because MsCliOnTeams skips that id.
    for (const MsTeam& team : Mission().teams)
        if (team.key == key && index-- == 0)
            return team.id;
    return 0;
}

const char16_t* MsCliGetTeamName(u32 team) {
    constexpr u32 unknownText = 3;
    const auto& name = GetTeamOrEmpty(team).name;
    // The fallback text is for unknown teams and for those whose name hasn't arrived. An empty
    // name that was received is still used.
    return name ? TextEncodePlain(name->c_str()) : TextEncodeId(unknownText);
}

const CapeDesign* MsCliGetTeamEmblem(u32 team) {
    const auto& tabard = GetTeamOrEmpty(team).tabard;
    return tabard ? &*tabard : nullptr;
}

u32 MsCliGetTeamColorIndex(u32 team) { return GetTeamOrEmpty(team).color; }
u32 MsCliGetTeamRecordNumber(u32 team) { return GetTeamOrEmpty(team).record; }
u32 MsCliGetTeamRank(u32 team) { return GetTeamOrEmpty(team).rank; }
u32 MsCliGetTeamRating(u32 team) { return GetTeamOrEmpty(team).rating; }
u32 MsCliGetTeamRegion(u32 team) { return GetTeamOrEmpty(team).region; }

void MsCliOnTeams(MsgRowList<u16, u32> teams) {
    // Starts from nothing, so names, ranks and tabards have to be sent again after this. If an id
    // is repeated, the first row counts.
    Mission().teams.clear();
    for (const auto [id, key] : teams)
        if (id && !FindTeam(id))
            Mission().teams.push_back({id, key});
}

void MsCliOnTeamRanking(u32 id, u32 rank, u32 rating, const char16_t* name) {
    MsTeam* team = FindTeam(id);
    if (!team)
        return GameMsgRefuse(__func__, id, "No such team");
    team->rank = rank;
    team->rating = rating;
    team->name = name;
}

void MsCliOnTeamParty(u32 id, u32 record, u32 color, u32 region, u32, const char16_t* name) {
    constexpr u32 colorCount = 8;
    MsTeam* team = FindTeam(id);
    // Checked before anything is written, so a refused message leaves the team as it was.
    if (!team || color >= colorCount)
        return GameMsgRefuse(__func__, id, "No such team or colour");
    team->record = record;
    team->color = color;
    // Any larger number also means that there is no region.
    team->region = std::min(region, TEAM_NO_REGION);
    team->name = name;
}

void MsCliOnTeamGuild(u32 id, u32 tabard0, u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6,
                      u32 rank, u32 rating, const char16_t* name, const char16_t*) {
    MsCliOnTeamRanking(id, rank, rating, name);
    // An unknown team has already been refused by MsCliOnTeamRanking, so it is just skipped here.
    if (MsTeam* team = FindTeam(id))
        team->tabard = CapeDesign{{tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6}};
}

// The clock and the timers

u32 MsStopwatch::GetMs() const {
    // A stopped watch stays at baseMs. The unsigned difference stays right when the millisecond
    // counter wraps: from 0xFFFFFF00 to 0x100 is 512 ms.
    const u32 elapsed = startMs ? TimeGetMs() - *startMs : 0;
    // The minimum keeps a countdown from wrapping below 0: with a base of 5000 and 7000 ms elapsed
    // it gives 0, while a watch that counts up gives 12000.
    return countsDown ? baseMs - std::min(elapsed, baseMs) : baseMs + elapsed;
}

bool MsCliGetClockMs(u32* ms) {
    const MsMission& mission = Mission();
    // With a limit the clock shows the time that is left: a limit of 60000 and 45000 elapsed give
    // 15000, and from 60000 on it stays at 0.
    const u32 elapsed = mission.clock ? mission.clock->GetMs() : 0;
    *ms = mission.clockLimitMs ? mission.clockLimitMs - std::min(elapsed, mission.clockLimitMs) : elapsed;
    // True only while the clock is running. The time is set in either case, so a stopped clock can
    // still be displayed.
    return mission.clock && mission.clock->startMs;
}

void MsCliOnClockShown(const char16_t* text, u32 flags) {
    // A clock that was already started or stopped keeps its time. Otherwise it starts from 0, and
    // a later MsCliOnClockStarted corrects it.
    if (!Mission().clock)
        MsCliOnClockStarted(0);
    NotifyWindows(UI_MSG_CLOCK_SHOWN, ClockMsg{bool(flags & 0x1), bool(flags & 0x2), text});
}

void MsCliOnClockRemoved() {
    Mission().clock.reset();
    // Without this, the next clock would count down from the old limit.
    Mission().clockLimitMs = 0;
    NotifyWindows(UI_MSG_CLOCK_REMOVED);
}

void MsCliOnClockStarted(u32 ms) { Mission().clock = {TimeGetMs(), ms}; }
// The final time is the server's, not the one measured here.
void MsCliOnClockStopped(u32 ms) { Mission().clock = {std::nullopt, ms}; }
void MsCliOnClockLimit(u32 ms) { Mission().clockLimitMs = ms; }

u32  MsCliGetTimer(u32 index) { return index < MISSION_TIMERS ? Mission().timers[index].GetMs() : 0; }
void MsCliOnTimerUp(u32 timer, u32 ms) { SetTimer(timer, {TimeGetMs(), ms, false}); }
void MsCliOnTimerDown(u32 timer, u32 ms) { SetTimer(timer, {TimeGetMs(), ms, true}); }
// A default stopwatch isn't running and has a base of 0, so the timer reads 0 rather than its last
// value.
void MsCliOnTimerStopped(u32 timer) { SetTimer(timer, {}); }

// Progress

bool MsCliGetProgress(u32 index, MissionProgress* progress) {
    const auto found = Mission().progress.find(index);
    *progress = {};
    if (found == Mission().progress.end())
        return false;
    // The stored values are copied first, because the copy would overwrite the index and texts set
    // below. The texts point into the entry, so they are valid only until the bar's texts change
    // or it is removed.
    const MsProgressEntry& entry = found->second;
    *progress = entry.values;
    progress->index = index;
    progress->label = entry.label.c_str();
    progress->tooltip = entry.tooltip.empty() ? nullptr : entry.tooltip.c_str();
    return true;
}

void MsCliOnProgressAdded(u32 index, const char16_t* label, const char16_t* tooltip, u32 style, f32 speed, f32 fraction,
                          u32 color1, u32 color2) {
    // An existing bar isn't replaced; it must be removed first.
    if (index >= MISSION_PROGRESS_COUNT || Mission().progress.contains(index))
        return GameMsgRefuse(__func__, index, "Invalid index, or the progress bar exists already");
    MsProgressEntry& entry = Mission().progress[index] = {{}, label, tooltip};
    SetProgress(entry.values, style, speed, fraction, color1, color2);
    NotifyWindows(UI_MSG_PROGRESS_ADDED, ProgressMsg{index});
}

void MsCliOnProgressRemoved(u32 index) {
    if (!Mission().progress.erase(index))
        return GameMsgRefuse(__func__, index, "No such progress bar");
    NotifyWindows(UI_MSG_PROGRESS_REMOVED, ProgressMsg{index});
}

void MsCliOnProgressValue(u32 index, u32 style, f32 speed, f32 fraction, u32 color1, u32 color2) {
    // This check is needed because the [] below would create a bar for an unknown index.
    if (!Mission().progress.contains(index))
        return GameMsgRefuse(__func__, index, "No such progress bar");
    SetProgress(Mission().progress[index].values, style, speed, fraction, color1, color2);
    NotifyWindows(UI_MSG_PROGRESS_CHANGED, ProgressMsg{index});
}

void MsCliOnProgressTexts(u32 index, const char16_t* label, const char16_t* tooltip) {
    if (!Mission().progress.contains(index))
        return GameMsgRefuse(__func__, index, "No such progress bar");
    Mission().progress[index].label = label;
    Mission().progress[index].tooltip = tooltip;
    NotifyWindows(UI_MSG_PROGRESS_CHANGED, ProgressMsg{index});
}

// Messages that are only passed on, mostly to the windows

void MsCliOnMapTitle(u32) {
    constexpr u32 white = 0xFFFFFFFF;
    // The title comes from the record of the current map, not from the message. A map without a
    // name gets no caption.
    const u32 map = MsCliGetMapId();
    if (map < MAP_COUNT && ConstMissionGet(map).name != TextIdNone)
        NotifyWindows(UI_MSG_CAPTION, CaptionMsg{TextEncodeId(ConstMissionGet(map).name), nullptr, false, 0, white});
}

void MsCliOnNoticeText(const char16_t* part) {
    constexpr size_t maxLength = 16384;
    // The length is tested before the part is added, so the part that crosses the limit is still
    // kept whole and later ones are dropped.
    if (Mission().notice.size() < maxLength)
        Mission().notice += part;
}

void MsCliOnNotice() {
    // Empties the buffer for the next notice, and keeps the text alive in a local variable while
    // the windows read it through the pointer.
    const std::u16string text = std::exchange(Mission().notice, {});
    if (!text.empty())
        NotifyWindows(UI_MSG_NOTICE, NoticeMsg{text.c_str()});
}

void MsCliOnMusic(u32 cue) { AgentViewSetMusicPreset(cue); }
void MsCliOnCredits(u32 campaign) { NotifyWindows(UI_MSG_CREDITS, campaign); }
void MsCliOnMissionValue(u32 value) { NotifyWindows(UI_MSG_MISSION_VALUE, value); }
void MsCliOnScoreBoxRemoved(u32 id) { NotifyWindows(UI_MSG_SCORE_BOX_REMOVED, ScoreBoxMsg{id, nullptr}); }

void MsCliOnMissionEvent(const char16_t* text, u32 flags, u32 event, u32 seconds) {
    NotifyWindows(UI_MSG_MISSION_EVENT, MissionEventMsg{text, flags, event, seconds});
}

void MsCliOnScoreBox(u32 id, u32 flags, u32 value, const char16_t* caption, u32 captionColor, const char16_t* name,
                     u32 nameColor, u32 iconKind, u32 teamIndex) {
    // The record lives only until this function returns, so a window must copy what it wants to
    // keep.
    const ScoreBoxRecord box = {flags, value, caption, captionColor, name, nameColor, iconKind, teamIndex};
    NotifyWindows(UI_MSG_SCORE_BOX_ADDED, ScoreBoxMsg{id, &box});
}
