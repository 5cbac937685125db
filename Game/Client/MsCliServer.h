/*
 * Takes the server's news about the player's characters, the instance, the mission and its lists
 * as decoded fields, one function for each kind of news. Nothing is returned, so a caller can't
 * learn that a handler refused its arguments. Mission state such as teams, clock, timers and
 * progress is read back through the queries in MsCliMission.h. Longer lists arrive one entry per
 * call, and a separate call without entry data marks the end.
 */
#pragma once
#include "Host/HostNet.h"
#include "Net/Msg/MsgTable.h"

// The mission client's handlers for the messages in Net/Conn/MsMsg.cpp, and functions that its modules share.

// The account and new characters
void MsCliOnCampaigns(u32 campaigns, u32 pvpCampaigns, u32 canCreatePvm, u32 canCreatePvp);
void MsCliOnOwnName(const char16_t* name);
void MsCliOnCreationReady();
void MsCliOnCreationRefused(u32 result);
// The reference to an array fixes the key's length at 16, so passing an array of another size
// doesn't compile.
void MsCliOnCreated(const u8 (&key)[16], const char16_t* name, u32 map, std::span<const u8> summary);
void MsCliOnCreationEnded();
void MsCliOnSummaryRequested(u32 map, u32 valueA, u32 valueB);

// The instance
void MsCliOnInstance(u32 player, u32 map, u32 type, u32 district, u32 language, u32 isObserving);
void MsCliOnLoadMap(u32 file, MapPoint start, u32 facing, u32 flags);
// Takes the six arguments of MsCliOnInstance, then the four of MsCliOnLoadMap, then a name. A
// change to either of those lists affects this one too.
void MsCliOnInstanceAndMap(u32 player, u32 map, u32 type, u32 district, u32 language, u32 isObserving, u32 file,
                           MapPoint start, u32 facing, u32 flags, const char16_t* name);
void MsCliOnInstanceFlags(u32 flags);
void MsCliOnDistrictNumber(u32 district);
void MsCliOnMarker(u32 marker);
// A span only views the elements and doesn't keep them alive.
void MsCliOnSkillIcons(std::span<const u8> files);
// Unnamed parameters hold the place of unused fields: the map is the second of three values, so
// removing the first would shift it.
void MsCliOnReturnMap(u32, u32 map, u32);
void MsCliOnInstanceEnded();
void MsCliOnTransfer(const HostAddress& address, u32 valueA, u32, u32 map, u32, u32 valueB);
void MsCliOnRedirectFailed(u32 code);

// The mission
void MsCliOnMapTitle(u32 kind);
void MsCliOnMusic(u32 cue);
void MsCliOnCredits(u32 campaign);
void MsCliOnMissionValue(u32 value);
void MsCliOnNoticeText(const char16_t* part);
void MsCliOnNotice();
// The time is in seconds here, but in ms for the clock and the timers: 90 here equals 90000 there.
void MsCliOnMissionEvent(const char16_t* text, u32 flags, u32 event, u32 seconds);
void MsCliOnClockShown(const char16_t* text, u32 flags);
void MsCliOnClockRemoved();
void MsCliOnClockStarted(u32 ms);
void MsCliOnClockLimit(u32 ms);
void MsCliOnClockStopped(u32 ms);
void MsCliOnTimerUp(u32 timer, u32 ms);
void MsCliOnTimerDown(u32 timer, u32 ms);
void MsCliOnTimerStopped(u32 timer);
void MsCliOnTeams(MsgRowList<u16, u32> teams);
void MsCliOnTeamRanking(u32 team, u32 rank, u32 rating, const char16_t* name);
void MsCliOnTeamParty(u32 team, u32 record, u32 color, u32 region, u32, const char16_t* name);
// Brings the tabard, rank and rating, but unlike MsCliOnTeamParty no record number, color or
// region.
void MsCliOnTeamGuild(u32 team, u32 tabard0, u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5,
                      u32 tabard6, u32 rank, u32 rating, const char16_t* name, const char16_t* tag);
// The arguments follow the field order of MissionProgress. With a fraction of 0.5 and a speed of
// 0.25 per second, the bar is full after 2 seconds.
void MsCliOnProgressAdded(u32 index, const char16_t* label, const char16_t* tooltip, u32 style, f32 speed, f32 fraction,
                          u32 color1, u32 color2);
void MsCliOnProgressRemoved(u32 index);
// Carries no texts, while MsCliOnProgressTexts carries nothing else but the index, so either half
// can change alone.
void MsCliOnProgressValue(u32 index, u32 style, f32 speed, f32 fraction, u32 color1, u32 color2);
void MsCliOnProgressTexts(u32 index, const char16_t* label, const char16_t* tooltip);
void MsCliOnScoreBox(u32 id, u32 flags, u32 value, const char16_t* caption, u32 captionColor, const char16_t* name,
                     u32 nameColor, u32 iconKind, u32 teamIndex);
void MsCliOnScoreBoxRemoved(u32 id);

// Lists
void MsCliOnFeat(u32 set, u32 hasDetails, u32 category, u32 index, u32 score, const char16_t* name,
                 MsgRowList<MsgText<20>> extras);
void MsCliOnFeatsEnd(u32 set, u32 category);
void MsCliOnObservable(u32 game, u32 map, u32 minutes, u32 type, u32 event, u32 value,
                       MsgRowList<u8, u8, u8, u8, u8, u8, u8, u16, u8, MsgText<48>> teams);
void MsCliOnObservablesEnd();

using MsCliTournamentHandler = void(u32 id, u32 kind, u32 name, u32 schedule, u32 start, u32 end, u32 thirdTime, u32,
                                    u32 roundsPlanned, u32 roundTextKind, u32 currentRound, u32 roundCount, u32,
                                    u32 kindNumber1, u32 kindNumber2, u32 extraNumber, u32, u32, u32 namedNumber,
                                    u32 nameIndex, u32, u32, u32 state);
// This declares a function template through a function type. A definition can't use the alias and
// must spell out the parameters.
template <bool isListed>                        // true: for the list being received, false: for the current list
MsCliTournamentHandler MsCliOnTournament;
void MsCliOnTournamentsBegin();
void MsCliOnTournamentsEnd();
void MsCliOnTournamentRemoved(u32 id);
void MsCliOnTournamentRoundsDropped(u32 id);
void MsCliOnTournamentEntry(u32 id, u32 round, u32 status, const char16_t* party);
void MsCliOnTournamentEntryRemoved(u32 id, u32 round);
// Nearly all arguments are u32, so swapped ones still compile. The six active results come first,
// then the other six in the same order.
void MsCliOnTournamentParty(u32, const char16_t* name, const char16_t* tag, u32 opponent, u32 activeWins,
                            u32 activeLosses, u32 activeDraws, u32 activeByes, u32 activeThousandths, u32 activePoints,
                            u32 wins, u32 losses, u32 draws, u32 byes, u32 thousandths, u32 points, u32 seed,
                            u32 isActive, u32, u32 status);
void MsCliOnTournamentRound(u32 id, u32 round, u32 version);
