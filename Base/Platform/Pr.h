#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

struct FrameAnchors;
struct MainCliStartRecord;

// The player's preferences. Each is identified by its type and an index, such as a PrFlag. A change is announced to the
// frames that registered for its message. A few seconds later, it is saved for the account, for the character or on
// this machine (see PrDef.cpp). Call these functions in event contexts only.

struct PrChange {
    u32       index;
    uintptr_t value;    // for a window, the address of its PrWindowPlacement
};
constexpr FrameEvent<PrChange> PrMessageFlag = 0x1000013D;
constexpr FrameEvent<PrChange> PrMessageInt = 0x1000013E;
constexpr FrameEvent<PrChange> PrMessageWindow = 0x1000013F;

// In the same order as the table in PrDef.cpp.
enum PrFlag : u32 {
    PrFlagTournamentActiveClosed = 0,             // closed groups of the tournament's party lists
    PrFlagTournamentAllClosed,
    PrFlagChatFilterHigh,
    PrFlagChatFilterOff,
    PrFlagChatHidesAlliance,
    PrFlagUnused5,
    PrFlagChatHidesEmotes,
    PrFlagChatHidesGuild,
    PrFlagChatHidesAll,
    PrFlagChatHidesTeam,
    PrFlagChatHidesTrade,
    PrFlagAttributesShown,                        // above the list in the skill window
    PrFlagDeckEditView,                           // the skill window lists skills to choose from, not effects
    PrFlagWeaponSet1Shown,                        // four consecutive flags, one for each weapon set
    PrFlagWeaponSet2Shown,
    PrFlagWeaponSet3Shown,
    PrFlagWeaponSet4Shown,
    PrFlagSkillNamesFloat,
    PrFlagKoreanRating,
    PrFlagLanguageAudioMatchText,
    PrFlagAutoHideUi,
    PrFlagClickActs,
    PrFlagInvertMouse,
    PrFlagClickWalks,
    PrFlagObserverCamera,
    PrFlagObserverHidesUi,
    PrFlagObserverNextMatch,                      // continue with the next match
    PrFlagMatchGroup1Closed,                      // nine consecutive flags: closed groups in the list of matches
    PrFlagMatchGroup2Closed,
    PrFlagMatchGroup3Closed,
    PrFlagMatchGroup4Closed,
    PrFlagMatchGroup5Closed,
    PrFlagMatchGroup6Closed,
    PrFlagMatchGroup7Closed,
    PrFlagMatchGroup8Closed,
    PrFlagMatchGroup9Closed,
    PrFlagObserverParty,
    PrFlagOffersConciseSkillText,
    PrFlagPartySearch5Closed,                     // closed groups in the party search
    PrFlagPartySearch1Closed,
    PrFlagPartySearch2Closed,
    PrFlagPartySearch3Closed,
    PrFlagPartySearch4Closed,
    PrFlagPartySearchAllLanguages,
    PrFlagPostProcess,
    PrFlagEmailAddress,
    PrFlagWindowed,
    PrFlagFirstChat,                              // the player hasn't used the chat yet
    PrFlagFirstItem,                              // the character hasn't picked up an item yet
    PrFlagLevelGained,                            // the character has attribute points that the player hasn't seen
    PrFlagConciseSkillText,
    PrFlagNoEffectTips,
    PrFlagNoSkillBarTips,
    PrFlagSkillListByAttribute,
    PrFlagSoundEax,
    PrFlagSoundGlobalFocus,
    PrFlagSoundHardware3d,
    PrFlagAutoTargetFoes,
    PrFlagAutoTargetOthers,
    PrFlagNearNames,
    PrFlagNamesDontFade,
    PrFlagVendorListsBag1,                        // which bags vendors list
    PrFlagVendorListsBag2,
    PrFlagVendorListsBag3,
    PrFlagVendorListsBag4,
    PrFlagVerticalSync,
    PrFlagDoubleTapWalks,
    PrFlagWarnOnUrlLaunchGeneric,
    PrFlagWarnOnUrlLaunchWiki,
    PrFlagKeepOnEscape,                           // Escape doesn't close windows
    PrFlagShowsMissionMap,
    PrFlagMarketplaceDelistWarning,
    PrFlagMarketplaceOverdraftWarning,
    PrFlagSealedC0,                               // five consecutive flags
    PrFlagSealedC1,
    PrFlagSealedC2,
    PrFlagSealedC3,
    PrFlagSealedC4,
    PrFlagSoundOptimizeStereo,
    PrFlagVendorListsBag5,
    PrFlagPortalAuth,
    PrFlagDisablePortal,
    PrFlagPlayerResolution,
    PrFlagWindowedFullscreen,
    PrFlagNoLod,
    PrFlagIgnoreStrangers,                        // whispers from players who aren't friends
    PrFlagChatTimeStamps,
    PrFlagJoinBags,
    PrFlagShowRarity,
    PrFlagNamesOfOthers,
    PrFlagNamesOfTargets,
    PrFlagCount,
};
u32 PrGetFlag(u32 index);
void PrSetFlag(u32 index, u32 value);

constexpr u32 PrIntCount = 38;
enum PrInt : u32 {
    PrIntAutoTournPartySort = 0,
    PrIntChatState,
    PrIntChatTab,
    PrIntDistrictLanguage,
    PrIntDistrictRegion,
    PrIntHomeDistrictLanguage,    // the last district that wasn't international
    PrIntHomeDistrictRegion,
    PrIntFloaterScale,
    PrIntFullscreenGamma,
    PrIntInventoryBag,
    PrIntLanguage,
    PrIntLanguageAudio,
    PrIntLastDevice,
    PrIntRefresh,
    PrIntScreenSizeX,
    PrIntScreenSizeY,
    PrIntSkillListFilterRarity,
    PrIntSkillListSortMethod,
    PrIntSkillListViewMode,
    PrIntSoundQuality,
    PrIntStorageBagPage,
    PrIntTerritory,
    PrIntTextureLod,
    PrIntTexFilterMode,
    PrIntVolBackground,
    PrIntVolDialog,
    PrIntVolEffect,
    PrIntVolMusic,
    PrIntVolUi,
    PrIntVote,
    PrIntWindowPosX,
    PrIntWindowPosY,
    PrIntWindowSizeX,
    PrIntWindowSizeY,
    PrIntSealedSeed,
    PrIntSealedCount,
    PrIntCameraFov,
    PrIntCameraRotationSpeed,
};
s32 PrGetInt(u32 index);
void PrSetInt(u32 index, s32 value);

constexpr u32 PrEnumCount = 7;
enum PrEnum : u32 {
    PrEnumCharSortOrder = 0,
    PrEnumMultiSample,
    PrEnumReflections,
    PrEnumShaderQuality,
    PrEnumShadowQuality,
    PrEnumTerrainQuality,
    PrEnumUiScale,
};
s32 PrGetEnum(u32 index);
void PrSetEnum(u32 index, s32 value);    // an unknown value is replaced by the first valid one

constexpr u32 PrStringCount = 3;
constexpr u32 PrStringSize = 256;
enum PrString : u32 { PrStringEmail = 0, PrStringSlotOrder, PrStringSecurityCharacterName };
const char16_t* PrGetString(u32 index);
void PrSetString(u32 index, const char16_t* text);

// The position of a window. On each axis, the window is anchored to an edge of its parent, or centred. `a` to `d` are
// the distances of the window's left, top, right and bottom edge from that edge of the parent, or from the parent's
// centre.
enum : u32 {
    PrPlacementShown = 1,
    PrPlacementDefault = 2,
    PrPlacementLeft = 4,
    PrPlacementTop = 8,
    PrPlacementRight = 0x10,
    PrPlacementBottom = 0x20,
};
struct PrWindowPlacement {
    u32 flags;
    f32 a, b, c, d;
};
constexpr u32 PrWindowCount = 101;
void PrGetWindowPlacement(u32 index, PrWindowPlacement* out);
void PrSetWindowPlacement(u32 index, const PrWindowPlacement& placement);
void PrResetWindowPlacement(u32 index);
bool PrIsWindowPlacementDefault(u32 index);
void PrSetWindowVisible(u32 index, bool shown);
bool PrIsWindowVisible(u32 index);
// Returns the window's current placement with its position replaced by these anchors. Whether the window is shown stays
// the same. Store the result with PrSetWindowPlacement.
void PrMergeWindowPlacement(u32 index, const FrameAnchors& anchors, PrWindowPlacement* out);
void PrPlacementToFrameLayout(const PrWindowPlacement& placement, FrameAnchors* out);
// Returns the anchor flags of the edges that a frame with this position and size is nearest to.
u32 PrComputeAnchorFlags(f32 x, f32 y, f32 width, f32 height, f32 parentWidth, f32 parentHeight);

constexpr u32 PrKeyCount = 117;
const u32* PrGetKeyMap();
void PrSetKeyMap(u32 count, const u32* codes);

// 0 off, 1 normal, 2 high, 3 as required in the player's region.
u32 PrGetChatFilterLevel();
void PrSetChatFilterLevel(u32 level);

// Defaults that suit the graphics device.
struct PrDeviceDefaults {
    s32 extraEffects, postProcess, reflections, shadowQuality, terrainQuality, textureLod;
};
void PrComputeDeviceDefaults(bool useRunningDevice, PrDeviceDefaults* out);

bool PrIsDistrictRegionValid(s32 region);
bool PrIsDistrictLanguageValid(s32 language, s32 region);

const MainCliStartRecord* PrGetStartRecord();       // without the password
void PrSetStartRecord(const MainCliStartRecord* record);

void PrLoad();                                              // once, at start: the preferences of this machine
void PrResetAccountState();                                 // after a login, before the account's record is loaded
void PrLoadAccountRecord(u32 size, const void* data);
void PrSaveAccountRecord();                                 // saves the changes made while no player was logged in
void PrLoadCharacterRecord(u32 size, const void* data);
void PrRepeatCharacterRecord();                             // after a lost connection: saves the last changes again
void PrFlushOnShutdown();                                   // saves changes: before travelling, logging out and exiting
