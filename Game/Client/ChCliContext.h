#pragma once
#include "Engine/Frame/FrEvent.h"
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
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Client/SortedList.h"
#include "Net/Conn/GameMsg.h"

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// The state of the character client, which only its modules use. Each part belongs to the module that is named after
// it: quests to ChCliQuest, for example.

// Limits for the numbers by which the server identifies things: those of players are below the first limit, and those
// of quests, titles, map markers and so on below the second one. Higher numbers are invalid.
constexpr u32 CHAR_MAX_PLAYER = 0x10000, CHAR_MAX_NUMBER = 0x100000;

struct NpcDefinition {
    CharDefinition definition;
    std::u16string name;
    std::vector<u32> composites;
};
struct PlayerRecord {
    u32 agent = 0;
    CharDefinition definition = {};
    std::u16string name, plainName;                 // the first is encoded
    u32 leader = 0;
    u32 title = 0;
    u32 linkedPlayer = 0, partySize = 0;
    std::vector<u32> members;                       // players who have this player as their leader
};
// A non-player character whose team the server has sent.
struct KnownCharacter { u32 team, definition; };

struct Quest {
    u32 id = 0;
    u32 flags = 0;
    std::u16string category, name, giver;
    u32 giverMap = 0;
    MapPoint point;
    u32 map = QUEST_NO_MAP;
    std::u16string description, objective;
    std::optional<u32> deselectedMs;                // when the player selected another quest instead
};

// The properties of an agent that the server has changed. Fields that are 0 or unset use the agent's definition.
struct AgentOverrides {
    u32 model = 0;
    u32 pieces[CHAR_PIECES] = {};
    u32 colors[CHAR_PIECES] = {};
    u32 level = 0;
    u32 shape = 0;
    std::optional<std::u16string> name;
};
struct AgentVitals {
    CharPool health, energyLimit, energy;           // energy above `energyLimit` is lost with the next change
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
    u32 shownAdrenaline = 0;                        // updated after the character has played the animation
    u32 rechargeEnd = 0;                            // as of TimeGetMs; 0: ready
    u32 skill = 0, copy = 0;
};
struct SkillBar {
    using Skills = std::array<u32, SKILLBAR_SLOTS>;
    u32 agent = 0;
    SkillSlot slots[SKILLBAR_SLOTS];
    struct Change { Skills skills; u32 timeMs; };
    std::vector<Change> changes;                    // the player's latest changes, with the resulting bar
    u32 slotFlags = 0;
    std::map<u64, u32> pendingUses;                 // how often each skill and copy is pending
    u32 activeSlot = SKILLBAR_SLOTS;                // SKILLBAR_SLOTS: none
};

// A change that the player has made and the server hasn't confirmed yet.
struct AttributeChange {
    u32 id;
    u32 attribute;
    s32 rankChange, pointChange;
};
struct AgentAttributes {
    u32 agent = 0;
    std::map<u32, AttributeEntry> entries;          // everything that the server has sent
    std::vector<AttributeChange> pendingChanges;    // oldest first
    std::vector<u32> reusableIds;                   // ids of confirmed changes
    u32 nextId = 0;
    std::vector<u32> listed;                        // attributes in display order
    s32 freePoints = 0;
    u32 totalPoints = 0;
};
struct Professions {
    u32 primary = PROFESSION_UNKNOWN, secondary = PROFESSION_UNKNOWN;
    u32 secondaryBits = 0;
    bool isPvp = false;
};

struct AgentBuffs {
    SortedList<TargetBuff, &TargetBuff::id> targetBuffs;    // that affect the agent
    SortedList<SourceBuff, &SourceBuff::id> sourceBuffs;    // that the agent maintains on others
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
    std::map<u32, KnownCharacter> knownCharacters;
    u32 ownPlayer = 0;
    TPendingChange<u32> pendingTitle;               // the title track to display
    TPendingChange<u32> pendingEquipVisibility;
    CharacterObject* ownCharacter = nullptr;        // the player's character
    u32 ownGroup = 0;
    std::optional<std::u16string> ownName;
    MapPoint reportedPosition;                      // the last position sent to the server

    std::u16string serverText, noticeText;          // collected from several messages
    std::vector<u32> listA, listB;                  // collected for a later message
    std::vector<Reward> rewards;

    SortedList<Quest, &Quest::id> quests;
    u32 currentQuest = 0;

    std::optional<AccountRecord> dialog;
    std::u16string dialogText;

    std::map<u32, AgentOverrides> overrides;
    std::map<u32, AgentVitals> vitals;
    std::map<u32, s32> morale;
    u32 modeFlags = 0;                                           // 0x2: bars can be changed in combat, models can't
    // The requested value is 0: the player has asked to drop the carried item.
    TPendingChange<u32> pendingBundle{[] { NotifyWindows(UI_MSG_BUNDLE_DROPPED, 0); }};
    std::array<u32, 5> animationParameters = {};                 // for the next animation; index 0 is property 23
    u32 causingSkill = 0;                                        // the skill that causes the next damage or healing
    u32 kind64Agent = 0;                                         // the agent that property 64 named last

    MapPoint partyFlag;
    TPendingChange<MapPoint> pendingPartyFlag;
    std::map<u32, MarkerEntry> markers;
    SortedList<ObjectiveEntry, &ObjectiveEntry::id> objectives;
    std::vector<BlurbEntry> blurb;
    std::vector<u32> watchedAgents;                 // in display order
    std::map<u32, u32> agentValues;                 // by agent
    EnemyCounts enemyCounts = {};
    u32 serverValues[3] = {};
    std::vector<u8> newCellMapData;                 // a new map, while it is received in parts
    u32 newCellMapReceived = 0;
    CellMapSize newCellMapSize = {};
    std::vector<u32> announcedFiles;                // files that the server says will be needed, sorted

    SortedList<SkillBar, &SkillBar::agent> skillBars;
    std::vector<u32> adrenalineToShow;              // agents whose latest adrenaline isn't displayed yet
    TBitArray learntSkills, firstSkillSet;          // `firstSkillSet` is stored, but not used
    std::map<u32, u32> skillCopies;

    SortedList<AgentAttributes, &AgentAttributes::agent> attributes;
    std::map<u32, Professions> professions;
    std::map<u32, AgentBuffs> buffs;
    SortedList<ActiveHero, &ActiveHero::agent> activeHeroes;
    std::map<u32, PendingHeroChanges> pendingHeroChanges;    // by agent
    SortedList<HeroData, &HeroData::hero> heroPool;
    SortedList<Pet, &Pet::agent> pets;

    s32 counters[COUNTER_COUNT] = {};               // as displayed by the windows
    s32 newCounters[COUNTER_COUNT] = {};            // as last sent by the server
    bool isCounterFlushDue = false;
    std::map<u32, TitleRecord> titles;

    u32 vendor = 0;                                 // the vendor that the server named last
    bool isVendorNew = false;
    std::vector<u32> scoreValues;                   // for the next samples
};

// State that is kept when the map changes.
struct CharCliCharacterState {
    TBitArray completedQuests;
    TBitArray mapSets[5], vanquishedMaps;
    TArray<u32> cellMap;
    CellMapSize cellMapSize = {};
    u32 factionMaximums[4] = {};
    u32 equipVisibility = 0;
    std::map<u32, TrackRecord> titleTracks;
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

u32 CharCliGetOwnPlayer();                          // the player's number; 0 until it is received
PlayerRecord* CharCliFindPlayer(u32 player);        // null if the server hasn't sent this player
