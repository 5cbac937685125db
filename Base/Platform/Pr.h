#pragma once
#include "Base/rtl/Types.h"

struct FrameAnchors;
struct MainCliStartRecord;

// The player's preferences. Each is an index into the table of its kind. A change is announced to the frames that
// registered for its message and saved a few seconds later: to the account, to the character or on this machine,
// as its table says. All calls come from event contexts.

// Broadcast on a change; the argument points to a PrChange.
enum : u32 {
    PrMessageFlag = 0x1000013D,
    PrMessageInt = 0x1000013E,
    PrMessageWindow = 0x1000013F,
};
struct PrChange {
    u32       index;
    uintptr_t value;    // of a window: the address of its PrWindowPlacement
};

// The order is that of the table in PrDef.cpp.
enum PrFlag : u32 {
    PrFlagTournamentActiveClosed = 0,             // groups of a tournament's parties are folded up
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
    PrFlagAttributesShown,                        // above the skill window's list
    PrFlagDeckEditView,                           // the skill window shows what to choose from, not what the chosen do
    PrFlagWeaponSet1Shown,                        // four in a row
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
    PrFlagObserverGoesOn,                         // to the next match
    PrFlagMatchGroup1Closed,                      // nine in a row: groups of matches to observe are folded up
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
    PrFlagPartySearch5Closed,                     // groups of the party search are folded up
    PrFlagPartySearch1Closed,
    PrFlagPartySearch2Closed,
    PrFlagPartySearch3Closed,
    PrFlagPartySearch4Closed,
    PrFlagPartySearchAllLanguages,
    PrFlagPostProcess,
    PrFlagEmailAddress,
    PrFlagWindowed,
    PrFlagFirstChat,                              // the player has never said anything
    PrFlagFirstItem,                              // the character has never picked anything up
    PrFlagLevelGained,                            // the character has new attribute points, not yet looked at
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
    PrFlagKeepOnEscape,                           // Escape leaves windows open
    PrFlagShowsMissionMap,
    PrFlagMarketplaceDelistWarning,
    PrFlagMarketplaceOverdraftWarning,
    PrFlagSealedC0,                               // five in a row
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
    PrFlagIgnoreStrangers,                        // whispers of those who are no friends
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
    PrIntHomeDistrictLanguage,    // the last district that was not international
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
void PrSetEnum(u32 index, s32 value);    // an unknown value counts as the first

constexpr u32 PrStringCount = 3;
constexpr u32 PrStringSize = 256;
enum PrString : u32 { PrStringEmail = 0, PrStringSlotOrder, PrStringSecurityCharacterName };
const char16_t* PrGetString(u32 index);
void PrSetString(u32 index, const char16_t* text);

// Where a window stands: anchored to edges of its parent, or centred on an axis without an anchor.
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
// The window's placement with those anchors; store it with PrSetWindowPlacement.
void PrMergeWindowPlacement(u32 index, const FrameAnchors& anchors, PrWindowPlacement* out);
void PrPlacementToFrameLayout(const PrWindowPlacement& placement, FrameAnchors* out);
// The edges that a frame of this place and size in its parent is nearest to, as anchor flags.
u32 PrComputeAnchorFlags(f32 x, f32 y, f32 width, f32 height, f32 parentWidth, f32 parentHeight);

constexpr u32 PrKeyCount = 117;
const u32* PrGetKeyMap();
void PrSetKeyMap(u32 count, const u32* codes);

// 0 off, 1 normal, 2 high, 3 as the player's region demands.
u32 PrGetChatFilterLevel();
void PrSetChatFilterLevel(u32 level);

// What suits the graphics device.
struct PrDeviceDefaults {
    s32 extraEffects, postProcess, reflections, shadowQuality, terrainQuality, textureLod;
};
void PrComputeDeviceDefaults(bool useRunningDevice, PrDeviceDefaults* out);

bool PrIsDistrictRegionValid(s32 region);
bool PrIsDistrictLanguageValid(s32 language, s32 region);

const MainCliStartRecord* PrGetStartRecord();       // without the password
void PrSetStartRecord(const MainCliStartRecord* record);

void PrLoad();                                              // once, at start-up: what this machine keeps
void PrResetAccountState();                                 // after a login, before the account's record
void PrLoadAccountRecord(u32 size, const void* data);
void PrSaveAccountRecord();                                 // what was changed while nobody was logged in
void PrLoadCharacterRecord(u32 size, const void* data);
void PrRepeatCharacterRecord();                             // after a broken line, which may have lost the last one
void PrFlushOnShutdown();                                   // saves what waits: before a journey, a log-out and the end
