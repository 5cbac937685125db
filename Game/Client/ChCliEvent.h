#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Frame/FrEvent.h"

#include <span>

// The events that the character client broadcasts to windows, after its state has changed. The comments say what the
// number or the record of an event means if that isn't obvious. Strings are encoded (see Engine/Text/Text.h), but the
// names of players are plain text.

struct ActiveHero;
struct AttributeEntry;
struct HeroData;
struct AccountRecord;
struct SourceBuff;
struct TargetBuff;

struct AgentValueMsg { u32 agent, value; };
struct AgentFloatMsg { u32 agent; f32 value; };
struct AgentTextMsg { u32 agent; const char16_t* text; };
struct AgentPointMsg { u32 agent; MapPoint point; };
struct PlayerValueMsg { u32 player, value; };
struct EnemyCountsMsg { u32 remaining, defeated; };
struct IdListMsg { std::span<const u32> ids; };

struct AgentSpeechMsg {
    u32 agent;
    const char16_t* name;
    const char16_t* text;
    u32 durationMs;                     // 0: depends on the length of the text
    bool isImportant;
};
struct CaptionMsg {
    const char16_t* title;              // may be null, like `subtitle`
    const char16_t* subtitle;
    bool isSubtitleBig;
    f32 seconds;                        // negative: the default
    u32 color;
};
struct ChatMsg {
    u32 channel;
    const char16_t* text;
    const char16_t* name = nullptr;
    const char16_t* tag = nullptr;
    u32 agent = 0;
    u32 player = 0;
    bool isCopy = false;                // the text is also displayed elsewhere
};
enum : u32 { BLURB_TITLE = 0x1, BLURB_FIRST = 0x2 };
struct BlurbMsg { const char16_t* text; u32 flags; };
struct HintMsg {
    u32 key;
    const char16_t* text;
    u32 imageFile;
    u32 durationMs;                     // 0: depends on the length of the text
    u32 kind;
};

struct NpcAnswerMsg {
    u32 icon;
    const char16_t* text;
    u32 answer;
    u32 skillOrPage;
};
struct NpcSkillMsg { u32 skill, agent; bool isUnlocked; };
struct NpcTalkMsg { bool isCharacter; u32 agent; const char16_t* text; };       // `text` is null at the end
struct ServiceMsg { u32 agent, flags; };

// Types of offers. Requests that answer an offer have the same type.
enum VendorKind : u32 {
    VENDOR_ACCOUNT_NAME, VENDOR_BUY, VENDOR_COLLECT, VENDOR_CRAFT, VENDOR_CUSTOMIZE, VENDOR_GUILD_SERVICE,
    VENDOR_GUILD_FACTION, VENDOR_GUILD_REGISTER = 8, VENDOR_GUILD_CAPE, VENDOR_LEARN_SKILL, VENDOR_SELL,
    VENDOR_TRADER_BUY, VENDOR_TRADER_SELL, VENDOR_UNLOCK_HERO, VENDOR_UNLOCK_ITEM, VENDOR_UNLOCK_SKILL,
};
struct VendorSkill { u32 skill; bool isKnown; };
// The offer of a vendor. Its type determines which page the vendor's window opens, and which fields are used.
struct VendorOffer {
    u32 kind = 0;
    u32 agent = 0;
    u32 price = 0;                      // in gold, for services
    bool isNew = false;                 // true for the first offer of a conversation
    u32 values[3] = {};
    std::span<const u32> list;          // usually items
    const char16_t* text = nullptr;
    u32 sample = 0;                     // an example of the items that a collector accepts
    std::span<const VendorSkill> skills;
};
struct VendorMsg { u32 kind, result; };
struct VendorListMsg { u32 kind; std::span<const u32> first, second; };
struct VendorItemMsg { u32 kind, oldItem, newItem; };
struct VendorHero {
    u32 hero, level, profession;
    u32 appearance[2];
    bool isUnlocked;
};
struct VendorHeroesMsg { u32 kind; std::span<const VendorHero> heroes; };
struct QuoteMsg { u32 item, price; };

struct SkillCopyMsg { u32 skill, copy; };
struct SkillCaptureMsg { std::span<const u32> agents, skills; };
struct SkillbarFlagMsg { u32 agent, slot, value; };
struct SkillbarSkillMsg { u32 agent, skill, copy; bool on; };
struct SkillRechargeMsg { u32 agent, skill, copy; f32 remaining, total; };      // in seconds; infinite: disabled

struct AttributeMsg { u32 agent; const AttributeEntry* entry; };
struct ProfessionMsg { u32 agent, primary, secondary; };
struct TargetBuffMsg { u32 agent; const TargetBuff* buff; };
struct SourceBuffMsg { u32 agent; const SourceBuff* buff; };
struct BuffRenewedMsg { u32 agent, buff, value; f32 seconds; };
struct EquipVisibilityMsg { u32 mask, visibility; };

struct QuestMsg { u32 quest; MapPoint point; u32 map; u32 flags; };
constexpr u32 REWARD_NO_RANK = 4;
struct Reward {
    u32 kind;                           // the rank of the completion, 1 to 3, or REWARD_NO_RANK
    u32 a, b, c;                        // experience, gold and skill points
};
struct CompletionMsg {
    const char16_t* title = nullptr;
    std::span<const Reward> rewards;
    u32 rank = 0;
    u32 flagsA = 0, flagsB = 0;
};
struct ObjectiveMsg { u32 objective; const char16_t* text; u32 flags; };
struct ScoreSummaryMsg {
    u32 colorA;
    const char16_t* textA;
    u32 colorB;
    const char16_t* textB;
    u32 value;
};

struct CompassDot { s32 x, y; };        // in steps of 96 units on the map
struct CompassDrawingMsg { u32 player, stroke; std::span<const CompassDot> dots; };
struct CompassPingMsg { CompassDot dot; u32 color; };
struct MapUnlockedMsg { u32 map; bool isNews; };
struct ScreenEffectMsg { u32 preset; f32 intensity; };
struct ShakeMsg { f32 strength, seconds; u32 agent = 0; MapPoint point; };
struct ReportPlayerMsg { u32 flag; const char16_t* name; };

// The world and its characters
constexpr FrameEvent<> UI_MSG_AGENT_INIT_REPORTING = 0x10000013;                // the world is ready or has been reset
constexpr FrameEvent<u32> UI_MSG_OWN_PLAYER = 0x10000021;                       // the player's number
constexpr FrameEvent<AgentTextMsg> UI_MSG_AGENT_RENAMED = 0x1000001E;
constexpr FrameEvent<AgentValueMsg> UI_MSG_AGENT_SKILL_USED = 0x10000025;       // a skill without an activation time
// An agent that has got a model or a new appearance.
constexpr FrameEvent<u32> UI_MSG_AGENT_APPEARED = 0x10000007;
// Another request has stopped the player's character.
constexpr FrameEvent<> UI_MSG_MOVEMENT_CANCELLED = 0x1000004F;
constexpr FrameEvent<AgentValueMsg> UI_MSG_BUNDLE_TAKEN = 0x10000031;           // the item that the agent carries now
constexpr FrameEvent<u32> UI_MSG_BUNDLE_DROPPED = 0x10000032;                   // the agent
constexpr FrameEvent<u32> UI_MSG_AGENT_WATCHED = 0x10000036;                    // an agent that can be hired here
constexpr FrameEvent<u32> UI_MSG_AGENT_UNWATCHED = 0x10000037;                  // the agent
constexpr FrameEvent<AgentValueMsg> UI_MSG_AGENT_VALUE = 0x10000046;
constexpr FrameEvent<AgentValueMsg> UI_MSG_MORALE = 0x10000047;                 // the value is an s32
// The leader or the size of this player's party has changed.
constexpr FrameEvent<u32> UI_MSG_PLAYER_GROUP = 0x10000048;
constexpr FrameEvent<PlayerValueMsg> UI_MSG_PLAYER_TITLE = 0x10000064;          // the title track to display
constexpr FrameEvent<IdListMsg> UI_MSG_OBSERVED_TEAMS = 0x1000010B;             // the teams in view, nearest first

// Speech and chat
constexpr FrameEvent<AgentSpeechMsg> UI_MSG_AGENT_SPEECH = 0x1000000C;
constexpr FrameEvent<AgentTextMsg> UI_MSG_AGENT_BUBBLE = 0x10000017;
constexpr FrameEvent<const char16_t*> UI_MSG_ANNOUNCEMENT = 0x10000028;     // the text
constexpr FrameEvent<CaptionMsg> UI_MSG_CAPTION = 0x10000029;
constexpr FrameEvent<ChatMsg> UI_MSG_CHAT_LINE = 0x1000007E;
constexpr FrameEvent<ChatMsg> UI_MSG_CHAT_AGENT = 0x1000007F;               // `name` is encoded
constexpr FrameEvent<ChatMsg> UI_MSG_CHAT_NAMED = 0x10000080;               // `name` and `tag` are plain
constexpr FrameEvent<ChatMsg> UI_MSG_CHAT_PLAYER = 0x10000081;
constexpr FrameEvent<BlurbMsg> UI_MSG_BLURB_LINE = 0x10000145;
constexpr FrameEvent<> UI_MSG_BLURB_CLEARED = 0x10000146;
constexpr FrameEvent<HintMsg> UI_MSG_HINT = 0x100000DE;
constexpr FrameEvent<u32> UI_MSG_HINT_REMOVED = 0x100000DF;                 // the hint's key

// Conversations and vendors
constexpr FrameEvent<NpcAnswerMsg> UI_MSG_NPC_ANSWER = 0x100000A0;          // an answer that the player can choose
constexpr FrameEvent<NpcSkillMsg> UI_MSG_NPC_SKILL = 0x100000A2;            // a skill that a trainer offers
constexpr FrameEvent<NpcTalkMsg> UI_MSG_NPC_TALK = 0x100000A3;              // `text` is null when the conversation ends
// `flags` 0x1: with materials, 0x2: with an extra pane.
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_STORAGE = 0x10000040;
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_GUILD = 0x10000041;
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_FEATS = 0x10000042;         // `flags` is the list of feats
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_3 = 0x10000043;
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_4 = 0x10000044;
constexpr FrameEvent<ServiceMsg> UI_MSG_SERVICE_5 = 0x10000045;
constexpr FrameEvent<VendorOffer> UI_MSG_VENDOR_OPEN = 0x100000B2;
// A request was refused. `result` is the reason.
constexpr FrameEvent<VendorMsg> UI_MSG_VENDOR_RESULT = 0x100000B3;
constexpr FrameEvent<VendorHeroesMsg> UI_MSG_VENDOR_HEROES = 0x100000B4;
constexpr FrameEvent<VendorListMsg> UI_MSG_VENDOR_ITEMS = 0x100000B5;
constexpr FrameEvent<VendorListMsg> UI_MSG_VENDOR_PRICES = 0x100000B6;      // `second` contains the items' prices
constexpr FrameEvent<VendorListMsg> UI_MSG_VENDOR_SKILLS = 0x100000B7;      // unlocked skills, then locked ones
constexpr FrameEvent<VendorMsg> UI_MSG_VENDOR_DONE = 0x100000B8;            // a request was carried out
constexpr FrameEvent<VendorItemMsg> UI_MSG_VENDOR_ITEM_REPLACED = 0x100000B9;
constexpr FrameEvent<QuoteMsg> UI_MSG_VENDOR_QUOTE = 0x100000BA;

// The server's record of the player's account: a name and six values
constexpr FrameEvent<AccountRecord> UI_MSG_ACCOUNT_RECORD_OPENED = 0x1000002A;
constexpr FrameEvent<AccountRecord> UI_MSG_ACCOUNT_RECORD_NAME = 0x1000002B;
constexpr FrameEvent<AccountRecord> UI_MSG_ACCOUNT_RECORD_VALUES = 0x1000002C;

// Skills
constexpr FrameEvent<SkillCopyMsg> UI_MSG_SKILL_LEARNT = 0x10000051;
constexpr FrameEvent<SkillCaptureMsg> UI_MSG_SKILL_CAPTURE = 0x10000052;
constexpr FrameEvent<> UI_MSG_SKILL_CAPTURE_END = 0x10000053;
constexpr FrameEvent<u32> UI_MSG_SKILL_REPLACED = 0x10000054;                   // the new skill
constexpr FrameEvent<SkillCopyMsg> UI_MSG_SKILL_LOST = 0x10000060;
constexpr FrameEvent<> UI_MSG_SKILLS_REPLACED = 0x1000005F;                     // all learnt skills have changed
// The seconds until the adrenaline is lost.
constexpr FrameEvent<AgentFloatMsg> UI_MSG_ADRENALINE_GAINED = 0x10000058;
constexpr FrameEvent<u32> UI_MSG_ADRENALINE_CHANGED = 0x10000059;               // the agent
constexpr FrameEvent<SkillbarFlagMsg> UI_MSG_SKILLBAR_FLAG = 0x1000005A;
constexpr FrameEvent<SkillbarSkillMsg> UI_MSG_SKILL_PENDING = 0x1000005B;
constexpr FrameEvent<SkillbarSkillMsg> UI_MSG_SKILL_ACTIVE = 0x1000005C;
constexpr FrameEvent<SkillRechargeMsg> UI_MSG_SKILL_RECHARGE = 0x1000005D;
constexpr FrameEvent<u32> UI_MSG_SKILLBAR_CHANGED = 0x1000005E;                 // the agent
constexpr FrameEvent<u32> UI_MSG_SEALED_SEED = 0x10000061;                      // the seed of the deck

// Attributes and professions
constexpr FrameEvent<AgentValueMsg> UI_MSG_ATTRIBUTE_REMOVED = 0x1000002D;
constexpr FrameEvent<AgentValueMsg> UI_MSG_ATTRIBUTE_FREE_POINTS = 0x1000002E;
constexpr FrameEvent<AgentValueMsg> UI_MSG_ATTRIBUTE_TOTAL_POINTS = 0x1000002F;
constexpr FrameEvent<AttributeMsg> UI_MSG_ATTRIBUTE_CHANGED = 0x10000030;
// The secondary professions that the agent can choose, one bit each.
constexpr FrameEvent<AgentValueMsg> UI_MSG_PROFESSIONS_CHANGED = 0x1000004D;
constexpr FrameEvent<ProfessionMsg> UI_MSG_AGENT_PROFESSION_RECORD = 0x1000004E;

// Buffs
constexpr FrameEvent<TargetBuffMsg> UI_MSG_BUFF_ADDED = 0x10000055;         // a buff that affects the agent
constexpr FrameEvent<BuffRenewedMsg> UI_MSG_BUFF_RENEWED = 0x10000056;
constexpr FrameEvent<u32> UI_MSG_BUFF_REMOVED = 0x10000057;                 // the buff's id
constexpr FrameEvent<SourceBuffMsg> UI_MSG_UPKEEP_ADDED = 0x10000062;       // a buff that the agent maintains
constexpr FrameEvent<AgentValueMsg> UI_MSG_UPKEEP_REMOVED = 0x10000063;     // the buff's id

// Heroes and pets
constexpr FrameEvent<ActiveHero> UI_MSG_HERO_ACTIVATED = 0x10000038;
constexpr FrameEvent<HeroData> UI_MSG_HERO_ADDED = 0x10000039;
constexpr FrameEvent<ActiveHero> UI_MSG_HERO_MODE = 0x1000003A;             // the hero's mode has changed
constexpr FrameEvent<ActiveHero> UI_MSG_HERO_DEACTIVATED = 0x1000003B;      // the hero's last state
constexpr FrameEvent<HeroData> UI_MSG_HERO_DISABLED = 0x1000003C;
constexpr FrameEvent<HeroData> UI_MSG_HERO_ENABLED = 0x1000003D;
constexpr FrameEvent<HeroData> UI_MSG_HERO_APPEARANCE = 0x1000003E;
// The hero's target or requested mode has changed.
constexpr FrameEvent<ActiveHero> UI_MSG_HERO_TARGET = 0x1000003F;
constexpr FrameEvent<AgentPointMsg> UI_MSG_HERO_FLAG_SET = 0x1000009D;
constexpr FrameEvent<MapPoint> UI_MSG_PARTY_FLAG_SET = 0x1000009E;
constexpr FrameEvent<AgentValueMsg> UI_MSG_PET_ADDED = 0x10000049;          // the pet's mode
constexpr FrameEvent<u32> UI_MSG_PET_REMOVED = 0x1000004A;                  // the agent
constexpr FrameEvent<AgentValueMsg> UI_MSG_PET_MODE = 0x1000004B;
constexpr FrameEvent<AgentValueMsg> UI_MSG_PET_TARGET = 0x1000004C;
constexpr FrameEvent<u32> UI_MSG_PET_RENAMED = 0x100000AA;                  // the agent

// Counters, titles and equipment
constexpr FrameEvent<u32> UI_MSG_TITLE_CHANGED = 0x10000065;        // the title
constexpr FrameEvent<u32> UI_MSG_COUNTER_CHANGED = 0x10000066;      // the counter
// The maximum of CharCliGetServerTotal(1) has changed. The next three are for (2) to (4).
constexpr FrameEvent<> UI_MSG_FACTION_MAXIMUM_1 = 0x10000067;
constexpr FrameEvent<> UI_MSG_FACTION_MAXIMUM_2 = 0x10000068;
constexpr FrameEvent<> UI_MSG_FACTION_MAXIMUM_3 = 0x10000069;
constexpr FrameEvent<> UI_MSG_FACTION_MAXIMUM_4 = 0x1000006A;
constexpr FrameEvent<EquipVisibilityMsg> UI_MSG_EQUIP_VISIBILITY = 0x1000006B;
constexpr FrameEvent<EnemyCountsMsg> UI_MSG_PROGRESS = 0x1000006C;

// Quests and missions
constexpr FrameEvent<QuestMsg> UI_MSG_QUEST_ADDED = 0x10000147;
constexpr FrameEvent<QuestMsg> UI_MSG_QUEST_DETAILS = 0x10000148;
constexpr FrameEvent<> UI_MSG_QUEST_CLEARED = 0x10000149;
constexpr FrameEvent<QuestMsg> UI_MSG_QUEST_ACTIVE = 0x1000014A;
constexpr FrameEvent<u32> UI_MSG_QUEST_REMOVED = 0x1000014B;                    // the quest
constexpr FrameEvent<QuestMsg> UI_MSG_QUEST_UPDATED = 0x1000014C;
constexpr FrameEvent<QuestMsg> UI_MSG_QUEST_MARKER_MOVED = 0x1000014D;
constexpr FrameEvent<CompletionMsg> UI_MSG_QUEST_COMPLETE = 0x1000014E;
constexpr FrameEvent<CompletionMsg> UI_MSG_MISSION_COMPLETE = 0x1000014F;
constexpr FrameEvent<CompletionMsg> UI_MSG_MAP_STATUS_LIST = 0x10000150;        // sets `rank`: 1 to 3
constexpr FrameEvent<CompletionMsg> UI_MSG_MAP_STATUS_FLAGS = 0x10000151;       // sets `flagsA` and `flagsB`
constexpr FrameEvent<CompletionMsg> UI_MSG_VANQUISH_COMPLETE = 0x10000152;
constexpr FrameEvent<ObjectiveMsg> UI_MSG_OBJECTIVE_ADDED = 0x10000153;
constexpr FrameEvent<u32> UI_MSG_OBJECTIVE_DONE = 0x10000154;                   // the objective
constexpr FrameEvent<u32> UI_MSG_OBJECTIVE_TEXT = 0x10000155;                   // the objective
constexpr FrameEvent<ScoreSummaryMsg> UI_MSG_SCORE_SUMMARY = 0x10000156;
constexpr FrameEvent<> UI_MSG_SCORES_LOADED = 0x10000157;
constexpr FrameEvent<u32> UI_MSG_SCORE_ADDED = 0x10000158;                      // the number of samples

// The map
constexpr FrameEvent<> UI_MSG_EXPLORED_CHANGED = 0x1000008D;
constexpr FrameEvent<u32> UI_MSG_MAP_MARKER_CHANGED = 0x1000008E;       // the marker
constexpr FrameEvent<CompassDrawingMsg> UI_MSG_COMPASS_DRAWING = 0x1000009B;
constexpr FrameEvent<CompassPingMsg> UI_MSG_COMPASS_PING = 0x1000009C;
constexpr FrameEvent<MapUnlockedMsg> UI_MSG_MAP_UNLOCKED = 0x100000BF;
constexpr FrameEvent<> UI_MSG_MAP_SETS_CHANGED = 0x100000C4;

// The camera
constexpr FrameEvent<ScreenEffectMsg> UI_MSG_SCREEN_EFFECT = 0x10000034;
constexpr FrameEvent<ShakeMsg> UI_MSG_CAMERA_SHAKE = 0x10000070;
constexpr FrameEvent<ShakeMsg> UI_MSG_CAMERA_SHAKE_AGENT = 0x10000072;      // weaker with the distance from the agent
constexpr FrameEvent<ShakeMsg> UI_MSG_CAMERA_SHAKE_POINT = 0x10000073;      // weaker with the distance from the point

// Others
constexpr FrameEvent<u32> UI_MSG_PARTY_MODES = 0x10000035;      // not 0 if the party's mode can be changed
constexpr FrameEvent<ReportPlayerMsg> UI_MSG_REPORT_PLAYER = 0x1000006D;
