/*
 * Holds the player's counters, titles, title tracks, faction maximums and equipment visibility as
 * the server sends them, and notifies the windows of changes. Counters exist twice: additions go
 * to `newCounters` at once, and FlushCounters copies them to the displayed `counters` once the
 * characters' actions have been played. A full set from the server writes both copies immediately.
 * Titles refer to their tracks by number, and they are lost when the map changes, while the tracks
 * are kept.
 */
#include "Game/Client/ChCliCounter.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CommCli.h"

#include <array>

namespace {

// Returns how many attribute points a character gains by reaching this level.
u32 GetAttributePointsOfLevel(s32 level) {
    // The limits are exclusive: level 10 still gives 5 points, level 11 gives 10, and level 16 is
    // the first to give 15.
    if (level > 15)
        return 15;
    if (level > 10)
        return 10;
    return 5;
}

void PostNewLevel(s32 level) {
    constexpr u32 textNewLevel = 84410, chatChannel = 10;
    const u32 points = GetAttributePointsOfLevel(level);
    CommCliPostText(chatChannel, TextEncodeIdArgs(textNewLevel, {{TextNum1, u32(level)}, {TextNum2, points}}));
}

// Updates the displayed counters. The client calls this after the characters have played the actions that were
// rewarded, such as killing an enemy.
void FlushCounters() {
    CharCliContext& context = CharCliContext::Get();
    if (!context.isCounterFlushDue)
        return;                                     // the map has changed, which resets the counters
    // Cleared before the notifications, so that an addition made while they run schedules another
    // flush.
    context.isCounterFlushDue = false;
    // Update all counters before the first notification, because the windows may read others, too.
    std::vector<u32> changed;
    for (u32 i = 0; i < COUNTER_COUNT; ++i) {
        // Compares only the end results, so additions of 50 and -50 before the same flush cancel
        // out and cause no notification.
        if (context.counters[i] != context.newCounters[i])
            changed.push_back(i);
        context.counters[i] = context.newCounters[i];
    }
    for (u32 counter : changed) {
        NotifyWindows(UI_MSG_COUNTER_CHANGED, counter);
        if (counter == COUNTER_LEVEL)
            PostNewLevel(context.counters[COUNTER_LEVEL]);
    }
}

// Displays the gained points over the agent.
void DisplayGain(u32 agent, u32 counter, s32 amount) {
    // Other counters, such as the level, show nothing over the agent. The second argument doesn't
    // follow the order of the counters: faction 3 passes 3, because 2 belongs to the reward.
    switch (counter) {
    case COUNTER_EXPERIENCE: return AgentViewCharNumberText4(agent, amount);
    case COUNTER_FACTION_1: return AgentViewCharNumberText5(agent, 0, amount);
    case COUNTER_FACTION_2: return AgentViewCharNumberText5(agent, 1, amount);
    case COUNTER_FACTION_3: return AgentViewCharNumberText5(agent, 3, amount);
    case COUNTER_REWARD: return AgentViewCharNumberText5(agent, 2, amount);
    }
}

TitleRecord* FindTitle(u32 title) {
    auto& titles = CharCliContext::Get().titles;
    const auto found = titles.find(title);
    return found == titles.end() ? nullptr : &found->second;
}

}  // namespace

void CharCliSetCounters(u32 experience, u32 faction1, u32 faction1Total, u32 faction2, u32 faction2Total, u32 faction3,
                        u32 faction3Total, u32 counter7, u32 counter8, u32 level, u32 counter10, u32 reward,
                        u32 rewardTotal, u32 skillPoints, u32 skillPointsTotal) {
    // Level 0 means that no values have arrived since the last reset. This must be read before the
    // loop, which overwrites the level.
    CharCliContext& context = CharCliContext::Get();
    // The first values after joining a map aren't changes.
    const bool areFirstValues = !context.counters[COUNTER_LEVEL];
    u32 counter = 0;                                // the values are in the order of CharCounter
    for (u32 value : {experience, faction1, faction1Total, faction2, faction2Total, faction3, faction3Total, counter7,
                      counter8, level, counter10, reward, rewardTotal, skillPoints, skillPointsTotal}) {
        // Both copies get the value, so a flush that is still scheduled finds no difference and
        // doesn't announce it again.
        context.newCounters[counter] = s32(value);
        const s32 oldValue = std::exchange(context.counters[counter], s32(value));
        if (!areFirstValues && oldValue != s32(value))
            NotifyWindows(UI_MSG_COUNTER_CHANGED, counter);
        ++counter;
    }
}

// Adds to a counter of the player. The windows display the new value after the character has played the action that was
// rewarded.
void CharCliAddCounter(u32 counter, u32 change) {
    if (counter >= COUNTER_COUNT)
        return GameMsgRefuse(__func__, counter, "Unknown counter");
    CharCliContext& context = CharCliContext::Get();
    s32& value = context.newCounters[counter];
    // A loss arrives as a wrapped number: 0xFFFFFF9C is -100 and turns 500 into 400.
    value = s32(u32(value) + change);               // unsigned, because the sum may overflow
    const s32 signedChange = s32(change);
    // Losses change the counter but aren't displayed over the character, which may also not exist
    // yet.
    if (signedChange >= 0 && context.ownCharacter)
        DisplayGain(context.ownCharacter->agent, counter, signedChange);
    // One scheduled flush covers all additions made until it runs.
    if (!context.isCounterFlushDue) {
        context.isCounterFlushDue = true;
        AgentViewRunAfterActions(FlushCounters);
    }
}

// `Number` counts from 1, but the array from 0: 3 writes `factionMaximums[2]` and sends the first
// message number plus 2, so the four message numbers must be consecutive.
template <u32 Number>
void CharCliSetServerTotal(u32 value) {
    CharCliContext::Get().factionMaximums[Number - 1] = value;
    NotifyWindows(UI_MSG_FACTION_MAXIMUM_1 + Number - 1);
}
// The template is defined in this source file, so other files can use only the numbers
// instantiated here.
template void CharCliSetServerTotal<1>(u32);
template void CharCliSetServerTotal<2>(u32);
template void CharCliSetServerTotal<3>(u32);
template void CharCliSetServerTotal<4>(u32);

void CharCliSetEquipVisibility(u32 value, u32 mask) {
    CharCliContext& context = CharCliContext::Get();
    // Replaces only the bits in `mask`: 0b1010 with mask 0b0011 and value 0b0001 becomes 0b1001.
    // Bits of `value` outside the mask would be set, too.
    context.equipVisibility = (context.equipVisibility & ~mask) | value;
    // Must come before the notification, because CharCliGetEquipVisibility prefers a pending value
    // to the stored one.
    context.pendingEquipVisibility.OnAnswer();
    NotifyWindows(UI_MSG_EQUIP_VISIBILITY, EquipVisibilityMsg{mask, CharCliGetEquipVisibility()});
}

void CharCliSetTitleEntry(u32 title, u32 flags, u32 points, u32 track, u32 trackStart, u32 nextTrack, u32 nextStart,
                          u32 value, u32 firstWearableTrack, const char16_t* label, const char16_t* tooltip) {
    if (title >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, title, "Invalid title number");
    // Replaces the whole record if the title is known. The texts are copied, so they must not be
    // null, but needn't outlive the call.
    CharCliContext::Get().titles[title] = {
        {flags, points, track, trackStart, nextTrack, nextStart, value, firstWearableTrack}, label, tooltip};
    NotifyWindows(UI_MSG_TITLE_CHANGED, title);
}

void CharCliSetTitleEntryValue(u32 title, u32 points) {
    TitleRecord* record = FindTitle(title);
    // Updates for unknown titles and for those without a tooltip are ignored silently.
    if (!record || record->tooltip.empty())
        return;
    record->entry.points = points;
    NotifyWindows(UI_MSG_TITLE_CHANGED, title);
}

void CharCliSetTitleTrack(u32 track, u32 flags, u32 rank, const char16_t* name) {
    if (track >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, track, "Invalid track number");
    CharCliContext::Get().titleTracks[track] = {flags, rank, name};
    // Titles store only track numbers, so each one that has this track as its current or next must
    // be displayed again.
    for (const auto& [title, record] : CharCliContext::Get().titles)
        if (record.entry.track == track || record.entry.nextTrack == track)
            NotifyWindows(UI_MSG_TITLE_CHANGED, title);
}

// Returns the displayed value, which lags behind the server until the flush. Negative values come
// back wrapped, so callers that compare must cast to s32.
u32 CharCliGetCounter(u32 counter) {
    ASSERT(counter < COUNTER_COUNT);
    return u32(CharCliContext::Get().counters[counter]);
}

u32 CharCliGetServerTotal(u32 number) {
    ASSERT(number >= 1 && number <= 4);
    return CharCliContext::Get().factionMaximums[number - 1];
}

// Returns 4 if both are equal, 1 if faction 2 is ahead and 0 if faction 1 is: 300 against 500
// gives 1.
u32 CharCliCompareCounters13() {
    const s32 faction1 = s32(CharCliGetCounter(COUNTER_FACTION_1));
    const s32 faction2 = s32(CharCliGetCounter(COUNTER_FACTION_2));
    return faction1 == faction2 ? 4 : faction2 > faction1;
}

LevelBounds CharCliGetLevelXpBounds(u32 experience) {
    const u32 level = CharDataGetLevel(experience);
    return {CharDataGetLevelStart(level), CharDataGetLevelStart(level + 1)};
}

u32 CharCliGetEquipVisibility() {
    const CharCliContext& context = CharCliContext::Get();
    return context.pendingEquipVisibility.ValueOr(context.equipVisibility);
}
bool CharCliIsEquipVisible(u32 bit) {
    ASSERT(bit < 8);
    return CharCliGetEquipVisibility() >> bit & 1;
}

// Start with cursor 0. Titles without points are skipped: if title 3 has 0 points and title 7 has
// 20, the first call returns 7 and sets the cursor to 8. The end is ~0u, which can't be a title,
// because those are below CHAR_MAX_NUMBER.
u32 CharCliNextTitleEntry(u32& cursor) {
    const auto& titles = CharCliContext::Get().titles;
    for (auto title = titles.lower_bound(cursor); title != titles.end(); ++title) {
        if (title->second.entry.points) {
            cursor = title->first + 1;
            return title->first;
        }
    }
    return ~0u;
}

// The title must exist. The reference stays valid when other titles are added, but not after a map
// change.
const TitleEntry& CharCliGetTitleEntry(u32 title) {
    const TitleRecord* record = FindTitle(title);
    ASSERT(record);
    return record->entry;
}

// The pointer belongs to the record, so don't keep it: the next CharCliSetTitleEntry for this
// title replaces the text.
const char16_t* CharCliGetTitleEntryText(u32 title, TitleText type) {
    const TitleRecord* record = FindTitle(title);
    ASSERT(record);
    return (type == TitleText::Label ? record->label : record->tooltip).c_str();
}

// Accepts unknown titles, unlike the two functions above, and returns 0 for them.
u32 CharCliGetTitleEntryValue(u32 title) {
    const TitleRecord* record = FindTitle(title);
    return record ? record->entry.points : 0;
}

TitleTrack CharCliGetTitleTrack(u32 track) {
    const auto& tracks = CharCliContext::Get().titleTracks;
    const auto found = tracks.find(track);
    return found == tracks.end() ? TitleTrack{0, 0, u""}
                                 : TitleTrack{found->second.flags, found->second.rank, found->second.name.c_str()};
}

// With the flag, the value counts tenths: 125 is split into 12 and 5.
const char16_t* CharCliFormatTitleValue(u32 flags, u32 value) {
    constexpr u32 flagTenths = 0x1, textTenths = 33145;
    return flags & flagTenths ? TextEncodeIdArgs(textTenths, {{TextNum1, value / 10}, {TextNum2, value % 10}})
                              : TextEncodeNumber(value);
}

const char16_t* CharCliGetTitleTrackText(u32 track, bool isFemale, bool withRank) {
    constexpr u32 textNameAndRank = 33146, textFemale = 10, textMale = 11;  // the last two select the name's gender
    const TitleTrack titleTrack = CharCliGetTitleTrack(track);
    // `isFemale` has no effect here, and the result points into the track's record, or is empty
    // for an unknown track.
    if (!withRank)
        return titleTrack.name;
    const char16_t* rank = CharCliFormatTitleValue(titleTrack.flags, titleTrack.rank);
    return TextAppendIdArgs(TextEncodeId(isFemale ? textFemale : textMale), textNameAndRank,
                            {{TextEncoded1, titleTrack.name}, {TextEncoded2, rank}});
}
