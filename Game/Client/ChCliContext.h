#pragma once
#include "Engine/Sound/Snd.h"
#include "Game/Client/CharData.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliBuff.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/SortedList.h"
#include "Game/Client/PendingChange.h"
#include "Net/Conn/GameMsg.h"

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// The state of the character client, for its own modules. Each module owns the part that is named after it.

// Numbers of agents, players, quests and so on are below these limits; others from the server are invalid.
constexpr u32 CHAR_MAX_PLAYER = 0x10000, CHAR_MAX_NUMBER = 0x100000;

struct NpcDefinition {
    CharDefinition data;
    std::u16string name;
    std::vector<u32> composites;
};
struct PlayerRecord {
    u32 agent = 0;
    CharDefinition data = {};
    std::u16string name, plainName;                 // coded and plain text
    u32 leader = 0;
    u32 title = 0;
    u32 linkNumber = 0, linkValue = 0;
    std::vector<u32> members;                       // players whose leader this player is
};
struct KnownCharacter { u32 team, definition; };

struct Quest {
    u32 id = 0;
    u32 flags = 0;
    std::u16string category, name, place;
    u32 value = 0;
    MapPoint point;
    u32 map = QUEST_NO_MAP;
    std::u16string description, objective;
    std::optional<u32> leftMs;                      // set when the player has selected another quest instead
};

struct AgentLook {
    u32 model = 0;
    u32 pieces[CHAR_PIECES] = {};
    u32 colors[CHAR_PIECES] = {};
    u32 level = 0;
    u32 shape = 0;
    std::optional<std::u16string> name;
};
struct AgentVitals {
    CharPool health, energyLimit, energy;           // some changes set `energy` higher than `energyLimit`
    u32 combatFlags = 0;
};

struct ObjectiveEntry {
    u32 id;
    std::u16string text;
    u32 flags;
};
struct BlurbEntry {
    std::u16string text;
    u32 flags;
};
struct MarkerEntry {
    MapMarker marker;
    std::u16string text;
};

struct SkillSlot {
    u32 adrenaline = 0;
    u32 shownAdrenaline = 0;                        // updated when the character has played the animation
    u32 rechargeEnd = 0;                            // TimeGetMs; 0: ready
    u32 skill = 0, copy = 0;
};
struct SkillBar {
    using Skills = std::array<u32, SKILLBAR_SLOTS>;
    u32 agent = 0;
    SkillSlot slots[SKILLBAR_SLOTS];
    struct Change { Skills skills; u32 ms; };
    std::vector<Change> changes;                    // the player's latest changes, and the bar after each
    u32 flags = 0;
    std::map<u64, u32> pending;                     // how often each skill and copy is pending
    u32 activeSlot = SKILLBAR_SLOTS;
};

struct AttributeChange {
    u32 id;
    u32 attribute;
    s32 ranks, points;
};
struct AgentAttributes {
    u32 agent = 0;
    std::map<u32, AttributeEntry> entries;          // all that the server has sent
    std::vector<AttributeChange> pending;           // not confirmed yet, oldest first
    std::vector<u32> freeIds;
    u32 nextId = 0;
    std::vector<u32> listed;                        // in display order
    s32 freePoints = 0;
    u32 totalPoints = 0;
};
struct Professions {
    u32 primary = PROFESSION_UNKNOWN, secondary = PROFESSION_UNKNOWN;
    u32 secondaryBits = 0;
    bool isPvp = false;
};

struct AgentBuffs {
    SortedList<TargetBuff, &TargetBuff::id> on;
    SortedList<SourceBuff, &SourceBuff::id> maintained;
};
struct PendingHeroChanges {
    explicit PendingHeroChanges(u32 agent);
    TPendingChange<MapPoint> flag;
    TPendingChange<u32> mode, target;
};
struct Pet {
    u32 agent;
    PetData data;
    std::u16string name;
};

struct TitleRecord {
    TitleEntry entry;
    std::u16string label, tooltip;
};
struct TrackRecord {
    u32 flags, rank;
    std::u16string name;
};

// State that is reset when the map changes.
struct CharCliMapState {
    CharCliMapState();
    std::map<u32, NpcDefinition> npcs;
    std::map<u32, PlayerRecord> players;
    std::map<u32, KnownCharacter> known;
    u32 ownPlayer = 0;
    TPendingChange<u32> pendingTitle;               // the title track to display
    TPendingChange<u32> pendingEquipVisibility;
    CharacterObject* own = nullptr;                 // the player's character
    u32 ownGroup = 0;
    std::optional<std::u16string> ownName;
    MapPoint reportedPosition;                      // last position sent to the server

    std::u16string serverText, noticeText;          // received in parts
    std::vector<u32> listA, listB;                  // for a later message
    std::vector<Reward> rewards;

    SortedList<Quest, &Quest::id> quests;
    u32 currentQuest = 0;

    std::optional<NpcDialog> dialog;
    std::u16string dialogText;

    std::map<u32, AgentLook> looks;
    std::map<u32, AgentVitals> vitals;
    std::map<u32, s32> morale;
    u32 modeFlags = 0;
    TPendingChange<u32> bundle{UI_MSG_BUNDLE_DROPPED};    // what the player wants to carry; 0 after dropping it
    std::array<u32, 5> animation = {};                    // for the next animation
    u32 animationValue = 0;
    u32 kind64Agent = 0;

    MapPoint partyFlag;
    TPendingChange<MapPoint> pendingPartyFlag;
    std::map<u32, MarkerEntry> markers;
    SortedList<ObjectiveEntry, &ObjectiveEntry::id> objectives;
    std::vector<BlurbEntry> blurb;
    std::vector<u32> watched;                       // in display order
    std::map<u32, u32> keyedValues;                 // of agents
    PairValue pair = {};
    u32 words[3] = {};
    std::vector<u8> cellMapBytes;                   // a map that is being received
    u32 cellMapReceived = 0;
    CellMapSize cellMapNewSize = {};
    std::vector<u32> files;                         // files that the server has asked for, in order

    SortedList<SkillBar, &SkillBar::agent> bars;
    std::vector<u32> adrenalineShown;               // agents whose adrenaline gain isn't displayed yet
    TBitArray skills, skillsBefore;
    std::map<u32, u32> skillCopies;

    SortedList<AgentAttributes, &AgentAttributes::agent> attributes;
    std::map<u32, Professions> professions;
    std::map<u32, AgentBuffs> buffs;
    SortedList<ActiveHero, &ActiveHero::agent> heroes;
    std::map<u32, PendingHeroChanges> pendingHeroChanges;    // by agent
    SortedList<HeroData, &HeroData::hero> heroPool;
    SortedList<Pet, &Pet::agent> pets;

    s32 counters[COUNTER_COUNT] = {};               // as last sent to the windows
    s32 newCounters[COUNTER_COUNT] = {};
    bool isCounterFlushDue = false;
    std::map<u32, TitleRecord> titles;

    u32 vendor = 0;                                 // the last one named by the server
    bool isVendorNew = false;
    std::vector<u32> scoreValues;                   // for the samples that follow
};

// State that is kept when the map changes.
struct CharCliCharacterState {
    TBitArray questFlags;
    TBitArray idSets[5], flagSet;
    TArray<u32> cellMap;
    CellMapSize cellMapSize = {};
    u32 totals[4] = {};
    u32 equipVisibility = 0;
    std::map<u32, TrackRecord> tracks;
    struct ScoreSample { u32 values[3]; };
    std::map<u32, std::vector<ScoreSample>> scores;
    u32 nextScoreSample = 0;
};

struct CharCliContext : CharCliMapState, CharCliCharacterState {
    CharCliContext();
    ~CharCliContext();
    static CharCliContext& Get();
    PendingHeroChanges& GetPendingHeroChanges(u32 agent) {
        return pendingHeroChanges.try_emplace(agent, agent).first->second;
    }

    std::vector<HSound> sounds;                     // started by the server

    CharacterObjects objects;
    const std::unique_ptr<class ChCliObserver> observer;
};

// The player's number and record; 0 and null until they are known.
u32 CharCliGetOwnPlayer();
PlayerRecord* CharCliFindPlayer(u32 player);
