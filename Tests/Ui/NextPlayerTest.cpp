/*
 * Changes as much of the client's state as it can, lets the player travel, switch characters or
 * log out, and checks what is still there. `NextPlayer` starts in the world with a game server
 * that sends next to nothing, so leftovers aren't overwritten. `NextPlayerOrMap` reads STATES
 * before the change, after it and after `Continue`, and compares the values according to their
 * owners. Further tests do the same for preferences, open questions, late messages and the forms
 * before the game. The NextAccount tests use a `NetStage` without windows, to check requests and
 * logins that overlap with a change of account.
 */
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/PrDef.h"
#include "Base/rtl/Time.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliBuff.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Client/TrdCli.h"
#include "Host/HostMemory.h"
#include "Item/ItCli.h"
#include "Item/ItCliSalvage.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Ui/StoreSteps.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Chat/GmPerson.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmCtlSkListContext.h"
#include "Ui/Game/Skill/SkListGrouping.h"
#include "Ui/UiApi.h"
#include "Ui/UiDistrictCounts.h"
#include "Ui/UiError.h"
#include "Ui/UiPregame.h"
#include "Ui/UiRoot.h"
#include "Ui/UiStart.h"

#include <filesystem>

// The next player finds nothing that belongs to the previous one. The next player may have another account on the same
// machine, or be another character of the same account.
//
// When the client remembers something new, add a row for it:
// - part of the client's state, or a choice in a window: STATES
// - a preference: CHARACTER_FLAGS, MACHINE_FLAGS or ACCOUNT_INTS. Other flags are expected to belong to the account.
// - a question or message that can be open when the player leaves: SeesNoOpenQuestions
// - a list or message that appears later: SeesNothingRecent
// - a request to the auth server: IsNotAffectedByWaitingRequests

namespace {

// AGENT is the player's own character. OTHER is an agent that SendEmptyWorld doesn't create, so
// whatever refers to it comes from a row of STATES.
constexpr u32 AGENT = SERVER_PLAYER_AGENT, OTHER = 77, SKILL = 100;
// The row "playing time" moves the start back by one hour and reads whole hours. The seconds that
// the test itself takes are cut off by the division: 3,620,000 / 3,600,000 is still 1.
constexpr u32 HOUR_MS = 3'600'000;
constexpr DistrictCountsKey DISTRICT = {SERVER_TOWN, 0};
constexpr SkListGroupKey SKILL_GROUP = {SK_LIST_DECK, SKLIST_GROUP_ATTRIBUTE, 1};
constexpr u8 KEY[16] = {1, 2, 3};

// Enters a map that contains only the player's character. Anything else that the client has then is left from before.
void SendEmptyWorld(ServerLink& link) {
    // Both flags go into the single event at the end, as 1 | 2 = 3.
    constexpr u32 startTime = 1000, isOwnAgent = 1, isReady = 2;
    const char16_t* name = link.world.player.name;
    link.visit.isLoading = false;
    link.Send(MSG_TIME, startTime);
    // The group and the player are sent before the agent that refers to them.
    link.Send(MSG_OWN_GROUP, SERVER_PLAYER_GROUP);
    link.Send(MSG_PLAYER_NAME, SERVER_PLAYER, name);
    link.Send(MSG_PLAYER, SERVER_PLAYER, AGENT, link.world.GetPlayerSummary().appearance, 0, 0, 0, name);
    ServerAddAgent(link, AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {}, SERVER_PLAYER_GROUP);
    // The preferences are the one thing besides the character that the server must not leave out,
    // because it stores those that belong to a character. They are sent before the last event, so
    // the client has them when the map opens.
    if (const auto& settings = link.world.Build().preferences; !settings.empty())
        link.Send(MSG_PREFERENCES, settings.size(), settings.data());
    // Has to be the last message: it tells the client which agent is its own and that everything
    // needed has arrived.
    link.Send(MSG_AGENT_EVENT, AGENT, isOwnAgent | isReady);
}

// How the player gets to the next map, or who plays next. Unlike OTHER_CHARACTER, SAME_CHARACTER logs in again.
enum Way : u32 { TRAVEL = 0x1, OTHER_CHARACTER = 0x2, SAME_CHARACTER = 0x4, OTHER_ACCOUNT = 0x8 };

// The owners that a value can have. Each consists of the ways after which the client keeps the value.
constexpr u32 MAP = 0, CHARACTER = TRAVEL | SAME_CHARACTER, ACCOUNT = CHARACTER | OTHER_CHARACTER,
              MACHINE = ACCOUNT | OTHER_ACCOUNT;
// The bits are 0x1 | 0x2 = 0x3. SAME_CHARACTER is missing although the character is the same,
// since it gets there by logging out. In numbers, CHARACTER is 0x5, ACCOUNT 0x7 and MACHINE 0xF.
constexpr u32 LOGIN = TRAVEL | OTHER_CHARACTER;     // until the player logs out

// A part of the client's state. `change` gives it another value, and `read` returns the value, or a number that depends
// on it. The test reads it before and after the change, and on the next map or as the next player.
struct State {
    // Appears in the message of a failed check.
    const char* name;
    // The ways after which the value is kept, combined with |. The test computes `owner & way`: if
    // that is 0, the value has to be the initial one again. MAP is 0, so such a value is never
    // kept.
    u32 owner;
    // Sends a message through `server`, as the game server would, or calls the client directly if
    // the player causes the change. It may be empty if a row above has already changed the value,
    // as for "leadership" and "guild rank".
    void (*change)(TestGameServer& server);
    // Is called again and again while the test waits, so it has to leave the client as it was. It
    // also has to return the same number as long as the state is the same, which is why running
    // clocks are reduced to yes or no.
    u32 (*read)();
};

// Returns the number of records that a function such as CharCliNextMarker enumerates.
template <typename F>
u32 CountAll(F next) {
    // `next` moves the cursor itself and returns false after the last record, so the loop has no
    // step of its own. A function that left the cursor alone would never end it.
    u32 count = 0;
    for (u32 cursor = 0; next(cursor);)
        ++count;
    return count;
}

// Returns whether a crash report would contain this text.
bool IsInCrashReport(const char* text) {
    // Is set by EdCrashDialogPack, which returns the pages with the packed report.
    u32 size;
    void* pages = EdCrashDialogPack("", "", 0, "", 0, size);
    // The length is passed explicitly, so zero bytes in the report don't cut the string short. The
    // string is a copy, and the pages can be freed before the search.
    const std::string report(static_cast<char*>(pages), size);
    HostPagesFree(pages, size);
    return report.find(text) != report.npos;
}

using Server = TestGameServer;
using List = std::vector<u32>;

// Most numbers in the messages are arbitrary. Some rows need the messages of the rows above.
const State STATES[] = {
    // The character
    {"effect", MAP, [](Server& s) { s.Send(MSG_TIMED_BUFF_ADDED, AGENT, SKILL, 1, 5, 60.f); },
     [] { return CountAll([](u32& cursor) { return CharCliBuffNextTarget(AGENT, cursor); }); }},
    {"upkeep", MAP, [](Server& s) { s.Send(MSG_UPKEEP_ADDED, OTHER, AGENT, SKILL, 1, 5); },
     [] { return CountAll([](u32& cursor) { return CharCliBuffNextSource(AGENT, cursor); }); }},
    {"skill bar", MAP, [](Server& s) { s.Send(MSG_SKILL_BAR, AGENT, List{SKILL}, List{0}, 1); },
     [] { return CharCliGetSkillbarSlot(AGENT, 0).skill; }},
    {"learnt skill", MAP, [](Server& s) { s.Send(MSG_SKILL_LEARNT, SKILL, 1); },
     [] { return CharCliIsSkillUnlocked(SKILL); }},
    {"attributes", MAP, [](Server& s) { s.Send(MSG_ATTRIBUTES_BEGIN, AGENT, 30, 200); },
     [] { return u32(CharCliAttribHasAgent(AGENT)); }},
    {"second profession", MAP, [](Server& s) { s.Send(MSG_PROFESSIONS, AGENT, 1, 5, 0); },
     [] { return CharCliGetSecondaryProfession(AGENT); }},
    {"experience", MAP, [](Server& s) { s.Send(MSG_COUNTER_CHANGED, COUNTER_EXPERIENCE, 500); },
     [] { return CharCliGetCounter(COUNTER_EXPERIENCE); }},
    {"title", MAP, [](Server& s) { s.Send(MSG_TITLE, 3, 0, 70, 1, 0, 2, 100, 0, 1, u"", u""); },
     [] { return CharCliGetTitleEntryValue(3); }},
    {"title to display", MAP, [](Server&) { CharCliSendRequest93(3); },
     [] { return CharCliGetPlayerGroupValue(SERVER_PLAYER); }},
    {"rank of a title", CHARACTER, [](Server& s) { s.Send(MSG_TITLE_RANK, 4, 0, 8, u"\x101"); },
     [] { return CharCliGetTitleTrack(4).rank; }},
    {"faction maximum", CHARACTER, [](Server& s) { s.Send(MSG_FACTION_MAXIMUM_1, 5000); },
     [] { return CharCliGetServerTotal(1); }},
    {"level", MAP, [](Server& s) { s.Send(MSG_PROPERTY, PROPERTY_LEVEL, AGENT, 15); },
     [] { return CharCliGetAgentLevel(AGENT); }},
    {"health", MAP, [](Server& s) { s.Send(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, AGENT, 480); },
     [] { return AgentViewGetHealthBar(AGENT).maximum; }},
    {"morale", MAP, [](Server& s) { s.Send(MSG_MORALE, AGENT, 90); }, [] { return u32(CharCliGetMorale(AGENT)); }},
    {"target", MAP, [](Server&) { AgentViewSelect(AGENT); }, AgentViewGetSelection},
    {"hidden equipment", CHARACTER, [](Server& s) { s.Send(MSG_SHOWN_EQUIPMENT, 0x4, 0xFF); },
     CharCliGetEquipVisibility},

    // Companions
    {"hero", MAP, [](Server& s) { s.Send(MSG_HERO_AVAILABLE, 3, 20, 1, 2, 0, 0, 0, 0); }, CharCliGetHeroDataCount},
    {"hero in the party", MAP, [](Server& s) { s.Send(MSG_HERO_ACTIVATED, 3, OTHER, 0, 0); }, CharCliGetHeroCount},
    {"pet", MAP, [](Server& s) { s.Send(MSG_PET, OTHER, AGENT, u"\x101", 0, 0, 0); },
     [] {
         // CharCliNextPet fills it for each pet, but just the number of pets counts here.
         PetData pet;
         return CountAll([&](u32& cursor) { return CharCliNextPet(cursor, pet); });
     }},

    // Quests and maps
    {"quest", MAP, [](Server& s) { s.Send(MSG_UNPLACED_QUEST, 7, 0, u"\x101", u"\x102", u"\x103", 0); },
     [] { return CountAll([](u32& cursor) { return CharCliNextQuestId(cursor) != QUEST_NONE; }); }},
    {"current quest", MAP,
     [](Server& s) { s.Send(MSG_QUEST, 8, 10.f, 20.f, 0, SERVER_MEADOW, 0, u"\x101", u"\x102", u"\x103", 0); },
     [] { return CharCliGetCurrentQuest().quest; }},
    {"completed quest", CHARACTER, [](Server& s) { s.Send(MSG_QUEST_COMPLETE, 9); },
     [] { return u32(CharCliGetQuestFlags().Get(9)); }},
    {"completed mission", CHARACTER, [](Server& s) { s.Send(MSG_MAP_SETS, List{2}, List(), List(), List(), List()); },
     [] { return CharCliGetIdStateA(1); }},
    {"vanquished map", CHARACTER, [](Server& s) { s.Send(MSG_MAP_VANQUISHED, 5, 0, 0); },
     [] { return u32(CharCliGetFlagSet().Get(5)); }},
    {"map of explored areas", CHARACTER,
     [](Server& s) {
         // The size comes first, because the cells belong to the grid that it describes. The row
         // reads the width, which is 32 after the change.
         s.Send(MSG_EXPLORED_SIZE, 32, 32, 4);
         s.Send(MSG_EXPLORED_CELLS, List{0xFFFF'0004});
     },
     [] { return CharCliGetCellMapSize().width; }},
    {"marker on the map", MAP, [](Server& s) { s.Send(MSG_MARKER, 4, 1.f, 2.f, 0, 0, 0, 0, u"\x101"); },
     [] {
         // Receives the marker's data, which the row ignores. It matters only whether marker 4
         // exists.
         MapMarker marker;
         return u32(CharCliGetMarker(4, marker));
     }},
    {"objective", MAP, [](Server& s) { s.Send(MSG_OBJECTIVE, 1, 0, u"\x101"); },
     [] { return CountAll([](u32& cursor) { return CharCliNextTitledEntry(cursor) != OBJECTIVE_NONE; }); }},
    {"party's flag", MAP, [](Server& s) { s.Send(MSG_PARTY_FLAG, 10.f, 20.f, 0); },
     [] { return u32(CharCliGetMapPosition().IsSet()); }},
    {"teams", MAP, [](Server& s) { s.Send(MSG_TEAMS, 1, 5, 50); }, MsCliGetTeamCount},
    {"clock", MAP, [](Server& s) { s.Send(MSG_CLOCK_STARTED, 5000); },
     [] {
         // The time goes on between two readings and could never be compared, so the row returns
         // just whether there is a clock.
         u32 ms;
         return u32(MsCliGetClockMs(&ms));
     }},
    {"score", CHARACTER,
     [](Server& s) {
         // The values are sent before the message that says which of them make up the scores.
         s.Send(MSG_SCORE_VALUES, List{1, 2, 3});
         s.Send(MSG_SCORES, 1, 0x1);
     },
     [] {
         TArray<u32> values;
         CharCliGetScoreColumn(0, 0, values);
         return u32(values.Count());
     }},
    {"timer", MAP, [](Server& s) { s.Send(MSG_TIMER_UP, 0, 5000); }, [] { return u32(MsCliGetTimer(0) > 0); }},
    {"entry in a tournament", CHARACTER, [](Server& s) { s.Send(MSG_TOURNAMENT_ENTRY, 5, 2, 0, u""); },
     [] { return MsCliGetTournamentEntryRound(5); }},

    // Items
    {"gold", MAP,
     [](Server& s) {
         // Has to precede the gold, which is added to this inventory. The rows "stored gold",
         // "bag" and "weapon set" name the same inventory and therefore need this row.
         s.Send(MSG_OWN_INVENTORY, SERVER_INVENTORY);
         s.Send(MSG_GOLD_GAINED, SERVER_INVENTORY, 70);
     },
     ItCliGetGoldCharacter},
    {"stored gold", MAP, [](Server& s) { s.Send(MSG_STORED_GOLD_GAINED, SERVER_INVENTORY, 80); }, ItCliGetGoldStorage},
    {"item", MAP, [](Server& s) { s.Send(MSG_ITEM_WITHOUT_DETAILS, 5, 0, ITEM_TYPE_AXE, 0, 0, 0, 0, 0, 0); },
     [] { return u32(ItCliItemExists(5)); }},
    {"bag", MAP, [](Server& s) { s.Send(MSG_BAG, SERVER_INVENTORY, 1, 0, 1, 20, 0); },
     [] { return ItCliGetBagSize(0); }},
    {"weapon set", MAP, [](Server& s) { s.Send(MSG_WEAPON_SET, SERVER_INVENTORY, 1, 5, 0); },
     [] { return ItCliGetWeaponSet(1).mainHand; }},
    {"trade", MAP, [](Server& s) { s.Send(MSG_TRADE_STARTED, 0, OTHER); }, [] { return u32(TrdCliIsOpen()); }},
    {"partner's offer", MAP, [](Server& s) { s.Send(MSG_PARTNER_GOLD, 60); },
     [] { return TrdCliGetPartnerOffer().gold; }},
    {"offer without an answer", MAP, [](Server&) { TrdCliSubmitOffer(10); }, [] { return u32(TrdCliIsBusy()); }},
    {"items to salvage", MAP,
     [](Server& s) {
         // Items 6 and 7 are kits, while item 5 is the axe from the row "item", which therefore
         // has to stay above this one.
         for (u32 item : {6, 7})
             s.Send(MSG_ITEM_WITHOUT_DETAILS, item, 0, ITEM_TYPE_KIT, 0, 0, 0, 0, 0, 0);
         // Both calls are made in a row, so the second comes before the first has been answered.
         ItCliStartSalvage(7, 5);
         ItCliStartSalvage(7, 6);
     },
     [] { return ItCliGetSalvage().item; }},

    // The party
    {"party", MAP,
     [](Server& s) {
         // The party has to exist before it can become the player's own and before anyone can join
         // it. The row "leadership" below changes nothing itself and relies on these messages.
         s.Send(MSG_PARTY, SERVER_PARTY);
         s.Send(MSG_OWN_PARTY, SERVER_PARTY, 1);
         s.Send(MSG_PLAYER_JOINED, SERVER_PARTY, SERVER_PLAYER, 1);
     },
     [] { return u32(PyCliGetPlayers(PARTY_OWN).size()); }},
    {"leadership", MAP, [](Server&) {}, [] { return u32(PyCliIsLeader()); }},
    {"invitation to a party", MAP, [](Server& s) { s.Send(MSG_INVITED_BY_PARTY, 2); },
     [] { return u32(PyCliGetInvitingParties().size()); }},
    {"advertised party", MAP,
     [](Server& s) { s.Send(MSG_LISTING, 8, 2, 0, 0, 0, 1, 0, u"", u"Hob Tanner", 2, 5, 20, 2); },
     [] { return u32(PyCliSearchGetRecord(8) != nullptr); }},
    {"own advertisement", MAP, [](Server&) { PyCliSearchPost(1, u"Wolves", 0); },
     [] { return u32(PyCliSearchGetAdvert().has_value()); }},
    {"hard mode", MAP, [](Server&) { PyCliSetPartyMode(true); }, [] { return u32(PyCliGetPartyMode()); }},
    {"entry into a mission", MAP, [](Server& s) { s.Send(MSG_ENTRY_PENDING, 0); },
     [] { return u32(PyCliIsEntryPending()); }},

    // The guild
    {"guild", CHARACTER, [](Server& s) { s.Send(MSG_OWN_GUILD, 4, KEY, GUILD_RANK_OFFICER); }, GuCliGetOwnGuildIndex},
    {"guild rank", CHARACTER, [](Server&) {}, GuCliGetOwnRank},
    {"guild member", CHARACTER,
     [](Server& s) { s.Send(MSG_GUILD_MEMBER, u"Pell Harrow", u"", u"", u"", 0, 0, 0, 0, GUILD_RANK_MEMBER); },
     GuCliCountFullMembers},
    {"guild's message", CHARACTER, [](Server& s) { s.Send(MSG_GUILD_MESSAGE, u"At nine", u"Pell Harrow"); },
     [] { return u32(GuCliGetMotd().size()); }},
    {"allied guild", CHARACTER, [](Server& s) { s.Send(MSG_ALLIED_GUILD, 5, KEY, GUILD_ALLY_LEADING, 0); },
     GuCliGetAllianceLeader},
    {"invitation to a guild", CHARACTER,
     [](Server& s) {
         // Uses the same KEY as the rows "guild" and "allied guild". The row counts invitations of
         // this one kind only.
         s.Send(MSG_GUILD_INVITATION, KEY, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 0, GUILD_INVITE_MEMBER);
     },
     [] { return GuCliGetInvitationCount(GUILD_INVITE_MEMBER); }},

    // The account
    {"account's feature", MAP, [](Server& s) { s.Send(MSG_ACCOUNT_FEATURE, 5, 3, 1); },
     [] { return AcctCliGetFeatureTotal(5); }},
    {"promotion", MAP, [](Server& s) { s.Send(MSG_PROMOTION, 3, 5000, 5000); }, AcctCliGetPromotion},
    {"unlocked skill", ACCOUNT, [](Server& s) { s.Send(MSG_SKILL_UNLOCKED, SKILL, 1); },
     [] { return u32(AcctCliGetUnlockedSkills().Get(SKILL)); }},
    {"unlocked upgrades", ACCOUNT,
     [](Server& s) {
         // The end of the list has its own message. The row adds up both effects, 1 for the
         // finished list and 1 for upgrade 12, so it expects 2 and notices if just one of them is
         // lost.
         s.Send(MSG_PVP_UPGRADE, 12, 0);
         s.Send(MSG_PVP_UPGRADES_END);
     },
     [] { return u32(AcctCliIsUpgradeListReceived()) + AcctCliGetUnlockedUpgrades().Get(12); }},
    {"campaigns", LOGIN, [](Server& s) { s.Send(MSG_CAMPAIGNS, 0xFF, 0xFF, 1, 1); }, MsCliGetChapterMask},
    {"character", LOGIN, [](Server&) { GcNoteCharacter({.name = u"Wren Ashby"}); },
     [] {
         // The row returns the first letter of the name that was found, which is 'W', or 87.
         GcCharacterRecord character;
         GcGetCharacterByName(u"Wren Ashby", &character);
         return u32(*character.name);
     }},
    {"players in a district", ACCOUNT, [](Server&) { DistrictCountsRequest(DISTRICT); },
     [] { return u32(DistrictCountsAreFresh(DISTRICT)); }},
    {"used renames", LOGIN, [](Server&) { GcCountLoginValueE(); }, GcGetLoginValueE},
    {"sender of crash reports", LOGIN, [](Server&) { EdErrorSetReplyAddress(u"hob@practice"); },
     [] { return u32(IsInCrashReport("hob@practice")); }},
    {"playing time", ACCOUNT, [](Server&) { UiContextGet().playStart -= HOUR_MS; },
     [] { return (TimeGetMs() - UiContextGet().playStart) / HOUR_MS; }},

    // Other players
    {"friend", ACCOUNT, [](Server&) { FriendAdd(u"Hob Tanner", u"", FRIEND_FRIEND); },
     [] { return FriendCount(FRIEND_FRIEND); }},
    {"ignored player", ACCOUNT, [](Server&) { FriendAdd(u"Ida Corrin", u"", FRIEND_IGNORED); },
     [] { return u32(FriendIsIgnored(u"Ida Corrin")); }},
    {"recent contact", LOGIN, [](Server&) { FriendAdd(u"Tam Birchley", u"", FRIEND_TRADE_MET); },
     [] { return FriendCount(FRIEND_TRADE_MET); }},
    {"online status", TRAVEL, [](Server&) { FriendSetStatus(FRIEND_BUSY); }, FriendGetOwnStatus},

    // The chat
    {"line of the chat", TRAVEL, [](Server&) { ChatLogAddLine(CHAT_GUILD, TextEncodePlain(u"Only for us")); },
     [] {
         // Counts the lines of the guild's channel alone, since other lines can appear in the log
         // without the test's doing.
         u32 count = 0;
         for (u32 cursor = 0; const ChatLogLine* line = ChatLogNext(cursor);)
             count += line->channel == CHAT_GUILD;
         return count;
     }},
    {"whisper", CHARACTER, [](Server&) { ChatEditNoteWhisper(u"Sorrel Finch"); },
     [] { return u32(*ChatEditGetLastWhisper()); }},
    {"typed line", CHARACTER, [](Server&) { ChatEditAddHistory(u"It is me"); },
     [] {
         // Stepping back changes the position in the history. Without the reset, the next reading
         // would start from the older line and no longer return the same letter, 'I'.
         const u32 first = *ChatEditStepHistory(ChatHistoryStep::Older, u"");
         ChatEditResetHistory();
         return first;
     }},

    // The windows
    {"page of the guild's window", CHARACTER, [](Server&) { GuildContextGet().selectedPage = 2; },
     [] { return GuildContextGet().selectedPage; }},
    {"text for a battle", CHARACTER, [](Server&) { GmContextGet().guideTexts[0] = u"Wolves"; },
     [] { return u32(GmContextGet().guideTexts[0].size()); }},
    {"group of skills", CHARACTER, [](Server&) { GmCtlSkListContextToggle(AGENT, SKILL_GROUP); },
     [] { return u32(GmCtlSkListContextIsExpanded(AGENT, SKILL_GROUP)); }},

    // Settings
    {"key binding", ACCOUNT,
     [](Server&) {
         // PrSetKeyMap takes the whole map, so all keys are copied and just the first one is
         // changed.
         std::vector<u32> keys(PrGetKeyMap(), PrGetKeyMap() + PrKeyCount);
         keys[0] = EvtKeyEnd;
         PrSetKeyMap(PrKeyCount, keys.data());
     },
     [] { return PrGetKeyMap()[0]; }},
    {"chat filter", ACCOUNT, [](Server&) { PrSetChatFilterLevel(2); }, PrGetChatFilterLevel},
    {"position of a window", ACCOUNT, [](Server&) { PrSetWindowPlacement(0, {PrPlacementTop, 1, 2, 3, 4}); },
     [] { return u32(PrIsWindowPlacementDefault(0)); }},
    {"hidden attributes", CHARACTER, [](Server&) { PrSetFlag(PrFlagAttributesShown, false); },
     [] { return PrGetFlag(PrFlagAttributesShown); }},
    {"volume", MACHINE, [](Server&) { PrSetInt(PrIntVolMusic, PrGetInt(PrIntVolMusic) ^ 1); },
     [] { return u32(PrGetInt(PrIntVolMusic)); }},
    {"template", MACHINE, [](Server&) { AcctCliTemplateSaveSkill(u"Wolves", {}); },
     [] { return AcctCliTemplateFind(TEMPLATE_SKILLS, u"Wolves"); }},
};

// Begins with Ada Practice in the world. The game server sends only the player's character and preferences, so that it
// doesn't replace what the client still has.
class NextPlayer : public testing::Test, protected Relay, protected Player {
protected:
    // Relay is listed before Player among the base classes. It is therefore constructed first, and
    // its port is known when the Player is told to connect through it.
    NextPlayer()
        : Player(Relay::Port(), {.answer = [](ServerLink& link, const u32* record) {
                     // These requests go to the practice server, because leaving, travelling,
                     // storing preferences and creating a character don't work without its
                     // answers.
                     constexpr u32 answered[] = {REQUEST_LEAVE_GAME,        REQUEST_TRAVEL,
                                                 REQUEST_STORE_PREFERENCES, REQUEST_NEW_PROFESSION,
                                                 REQUEST_CREATE_CHARACTER,  REQUEST_DYE_CREATION_ITEM};
                     // Requests to servers of other kinds, such as the auth server, are answered
                     // as usual.
                     if (link.Kind() != ServerKind::Game || std::ranges::count(answered, record[0]))
                         return false;
                     // The map consists of what SendEmptyWorld sends. Every other request gets no
                     // answer but counts as dealt with, so that the practice server doesn't fill
                     // in state that the test wants to find missing.
                     if (record[0] == REQUEST_MAP_LOADED)
                         SendEmptyWorld(link);
                     return true;
                 }}) {
        // The relay can be connected only now, as the server gets its port while the Player is
        // constructed. This has to happen before the login, which leads through the relay.
        ConnectTo(net.server.Port());
        Play(u"crowd@practice", "Ada Practice");
    }
    // Deletes the template that a row of STATES saves. It belongs to the machine, so the next test
    // would otherwise start with it and couldn't see it change. XDG_DATA_HOME has to be set.
    ~NextPlayer() override {
        std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates"));
    }

    // Needs the login screen with an empty account field. `Leave` and `LoseConnection` clear the
    // remembered address for that reason.
    void Play(const char16_t* account, const char* character) {
        LogIn(account);
        PlayCharacter(character);
    }
    // Returns when the login or the character selection is shown.
    void Leave(bool toCharacters) {
        net.Do([=] {
            PrSetString(PrStringEmail, u"");                // clears the account field for the next login
            // With `toCharacters`, the account stays logged in and the character selection
            // follows. Otherwise the login screen does.
            NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {.leave = true, .toCharacters = toCharacters});
        });
        WaitForPregame();
    }
    // A failed ASSERT_TRUE ends just the function that contains it. The caller goes on, and the
    // test is reported as failed.
    void WaitForPregame() {
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() != UI_SCREEN_GAME; }));
        AdvanceTime(1000);                                  // until the screens have faded
    }
    // Doesn't wait for the result of the answer. After "Yes", the caller has to wait for the
    // world, and after "No" for the login.
    void LoseConnection(const char* answer) {
        constexpr u32 countdownMs = 4000;                   // before the question can be answered
        net.Do([] { PrSetString(PrStringEmail, u""); });
        // Cuts the connection to the game server alone.
        Cut(GAME);
        ASSERT_TRUE(WaitForText("was lost"));
        // The connection has to work again before the question is answered, since "Yes" makes the
        // client connect anew.
        Restore();
        AdvanceTime(countdownMs);
        Click(answer);
    }
};

struct Case {
    // Becomes the last part of the test's name, so it has to be unique and consist of letters,
    // digits or underscores.
    const char* name;
    Way way;
    // `isConnectionLost` has an effect when the player travels or logs in again, `isCharacterNew`
    // only together with OTHER_CHARACTER.
    bool isConnectionLost = false, isCharacterNew = false;
};

class NextPlayerOrMap : public NextPlayer, public testing::WithParamInterface<Case> {
protected:
    // Returns when the next player or map is in the world.
    void Continue() {
        // All members are unpacked, although `name` isn't needed here.
        const auto [name, way, isConnectionLost, isCharacterNew] = GetParam();
        if (way == TRAVEL) {
            if (!isConnectionLost)
                return TravelTo(SERVER_TOWN);
            // The player returns to the same world, but the map is loaded anew. For the owners of
            // the values, that is the same as travelling.
            LoseConnection("\"Yes\"");
            ASSERT_TRUE(WaitForWorld());
        } else if (way == OTHER_CHARACTER) {
            Leave(true);
            if (!isCharacterNew)
                return PlayCharacter("Bram Willow");
            // The new character is created on the way, so the creation screens also come between
            // the old player and the next one.
            Click("\"Create\"");
            ClickThroughCreation();
            Type(u"Tess Alder");
            PressKey(EvtKeyEnter);
            ASSERT_TRUE(WaitForWorld()) << GetDrawing();
        } else {
            // SAME_CHARACTER and OTHER_ACCOUNT both lead through the login. `Leave` waits for it
            // by itself, whereas `LoseConnection` returns right after the click.
            if (isConnectionLost) {
                LoseConnection("\"No\"");
                WaitForPregame();
            } else {
                Leave(false);
            }
            if (way == OTHER_ACCOUNT)
                RunOnAuthServer([](ServerLink& link) {      // a character with the same name and key
                    // With an equal name and key, the client can't tell the two characters apart
                    // by these. It has to notice that the account is another one.
                    link.world.accounts[u"bea@practice"].Add(u"Ada Practice", {});
                    // SendEmptyWorld takes the preferences from `Build()`. With the builds
                    // emptied, the server doesn't give the settings of the first Ada Practice to
                    // her namesake.
                    link.world.builds.clear();
                });
            Play(way == OTHER_ACCOUNT ? u"bea@practice" : u"crowd@practice", "Ada Practice");
        }
    }

    using Values = std::vector<u32>;                        // of STATES
    // The values have the order of STATES, so one index fits the table and all results.
    static Values ReadStates() {
        Values values;
        for (const State& state : STATES)
            values.push_back(state.read());
        return values;
    }
};

// Compares three readings: `initial` in the world, `changed` after all rows have made their
// change, and `values` after the next player or map has arrived. A value that is kept has to equal
// `changed`, any other one `initial`.
TEST_P(NextPlayerOrMap, FindsOnlyWhatIsShared) {
    constexpr size_t count = std::size(STATES);
    const u32 way = GetParam().way;
    const Values initial = Query(ReadStates);
    net.Do([] {
        // Exists beside the practice server and sends the messages of the rows. One object serves
        // the whole table, whose order matters because some rows build on earlier ones.
        TestGameServer server(TestGameServer::Beside{});
        for (const State& state : STATES)
            state.change(server);
        GmWalkKeyDown(GM_KEY_AUTORUN);                      // until another key is pressed
    });
    Values changed, values;
    // The predicate is reversed: with `not_equal_to`, the search stops at the first pair that is
    // equal. For {0, 5} and {1, 5}, it stops at the 5. Reaching the end means that all values
    // differ. If that doesn't happen in time, the checks below name the rows concerned.
    WaitUntil([&] {                                         // the auth server has to confirm new friends
        changed = ReadStates();
        return std::ranges::mismatch(initial, changed, std::not_equal_to()).in1 == initial.end();
    });
    Continue();
    // Waits just for values that should be kept, as these can arrive late. The others are compared
    // afterwards, without waiting for them.
    WaitUntil([&] {                                         // the auth server sends the friends again
        values = ReadStates();
        for (size_t i = 0; i < count; ++i)
            if (STATES[i].owner & way && values[i] != changed[i])
                return false;
        return true;
    });
    for (size_t i = 0; i < count; ++i) {
        // A row whose change has no effect would pass the next check in any case, so it is
        // reported here.
        EXPECT_NE(changed[i], initial[i]) << STATES[i].name << " wasn't changed";
        // For example, "hidden attributes" belongs to CHARACTER, 0x5. With OTHER_CHARACTER, 0x5 &
        // 0x2 is 0 and the initial value is expected. With SAME_CHARACTER, 0x5 & 0x4 is 4 and the
        // changed one is.
        EXPECT_EQ(values[i], STATES[i].owner & way ? changed[i] : initial[i]) << STATES[i].name;
    }
    // Drops what was sent while the next player arrived. From here on, nobody does anything, so
    // whatever is sent comes from a timer or from the autorun that the previous player had
    // switched on.
    TakeAllSent();
    AdvanceTime(35'000, 500);                               // longer than all timers of requests and settings
    EXPECT_EQ(TakeAllSent(), "") << "sent for the previous player or map";
}

// The prefix is empty, so the names are like NextPlayerOrMap.FindsOnlyWhatIsShared/Travel. Members
// that a case leaves out are false.
INSTANTIATE_TEST_SUITE_P(, NextPlayerOrMap,
                         testing::Values(Case{"Travel", TRAVEL}, Case{"OtherCharacter", OTHER_CHARACTER},
                                         Case{"NewCharacter", OTHER_CHARACTER, false, true},
                                         Case{"SameCharacter", SAME_CHARACTER}, Case{"OtherAccount", OTHER_ACCOUNT},
                                         Case{"ReturnAfterLostConnection", TRAVEL, true},
                                         Case{"OtherAccountAfterLostConnection", OTHER_ACCOUNT, true}),
                         [](const auto& info) { return info.param.name; });

// Questions and messages can be open when the player leaves.
TEST_F(NextPlayer, SeesNoOpenQuestions) {
    // `open` makes a question or message appear, and `text` is a part of it. The functions capture
    // nothing, so they fit into plain pointers.
    const struct { const char* text; void (*open)(); } boxes[] = {
        {"promote Pell Harrow",
         [] {
             GmViewOpenWindow(GM_WINDOW_GUILD);
             GuildTransactionStart(GUILD_TX_PROMOTE, u"Pell Harrow");
         }},
        {"example.com", [] { UiApiOpenUrlText("http://example.com"); }},
        {"Leave the world for now?", [] { NotifyWindows(UI_MSG_ASK_OFFER, true); }},
        {"want to log out?", [] { NotifyWindows(UI_MSG_EXIT_DIALOG); }},
        {"Voice language", [] { NotifyWindows(UI_MSG_OPTIONS); }},
        {"The hall is closed", [] { NotifyWindows(UI_MSG_SHOW_TEXT, TextEncodePlain(u"The hall is closed")); }},
        {"Leave them behind?", [] { NotifyWindows(UI_MSG_ASK_RETRY, TextEncodePlain(u"Leave them behind?")); }},
    };
    // The character selection comes first, because that round ends with Bram in the world, where
    // the second round can open everything again. The second one ends at the login.
    for (const bool toCharacters : {true, false}) {
        // Nothing is closed in between, so all of them are open together when the player leaves.
        for (const auto& box : boxes) {
            net.Do(box.open);
            EXPECT_TRUE(WaitForText(box.text));
        }
        // Starts a cinematic as well, on top of the open questions. It must not be running for
        // Bram either.
        Receive(MSG_CINEMATIC_STARTED, 0);
        Leave(toCharacters);
        for (const auto& box : boxes)
            EXPECT_FALSE(IsDrawn(box.text)) << box.text;
        if (toCharacters) {
            PlayCharacter("Bram Willow");
            EXPECT_FALSE(Query(CiCliIsCinematicRunning));
        }
    }
}

// Windows keep lists of what the player has seen, and some messages and answers arrive late.
TEST_F(NextPlayer, SeesNothingRecent) {
    // In the order of the calls below that make them appear: a skill and a town in the help
    // window, a friend's arrival and a whisper in the chat.
    constexpr const char* texts[] = {"Creeping Chill", "Larkfield Market", "Hob Tanner has come online",
                                     "\"Sorrel Finch\""};
    // As above, the round that ends with another character in the world has to be the first one.
    for (const bool toCharacters : {true, false}) {
        net.Do([] {
            GmHelpGuideNoteSkill(SKILL);
            GmHelpGuideNoteMission(SERVER_TOWN, MS_OUTPOST);
            GmViewOpenWindow(GM_WINDOW_HELP);
            GmPersonFriendOnline(u"Hob Tanner", u"");
            GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_WHISPER, u"Sorrel Finch");
        });
        // Shows that each text can be seen at all. Otherwise its absence later would prove
        // nothing.
        for (const char* text : texts)
            EXPECT_TRUE(WaitForText(text));
        // 0 means that no request was started, so this is checked before the player leaves.
        u32 request = 0;
        net.Do([&] {
            GmPersonFriendOnline(u"Hob Tanner", u"");       // the chat shows it a few seconds later
            GmViewOpenWindow(GM_WINDOW_GUILD);
            // Isn't answered while the player is there. Its number is kept, so that the answer can
            // be delivered to the next player.
            request = GuildTransactionStart(GUILD_TX_LEAVE, u"Lantern Keepers");
        });
        ASSERT_NE(request, 0u);
        Leave(toCharacters);
        if (toCharacters)
            PlayCharacter("Bram Willow");
        else
            Play(u"bea@practice", "Ada Practice B");
        net.Do([=] {
            // Both windows are opened for the next player, since leftovers in their lists would be
            // visible only there.
            GmViewOpenWindow(GM_WINDOW_GUILD);
            // The late answer carries the number of the previous player's request. The guild
            // window has to ignore it, instead of telling the next player about Lantern Keepers.
            NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{request, GUILD_RANK_TOO_LOW});
            GmViewOpenWindow(GM_WINDOW_HELP);
        });
        // Gives the friend's message that was still being held back, and the late answer, time to
        // appear if they weren't dropped.
        AdvanceTime(3000);
        for (const char* text : texts)
            EXPECT_FALSE(IsDrawn(text)) << text;
        EXPECT_FALSE(IsDrawn("Lantern Keepers")) << "answer to a request of the previous player";
    }
}

// Messages wait until their reader plays.
TEST_F(NextPlayer, GetsNoMessagesOfPreviousAccount) {
    // At the character selection, the account is logged in but nobody plays yet. Messages that
    // arrive now have to wait.
    Leave(true);
    RunOnAuthServer([](ServerLink& link) {
        // The 0 is where answers to a request carry its serial number.
        link.Send(AUTH_MSG_LETTER, 0, 0, KEY, u"Ida Corrin", u"", u"A letter for Ada");
        link.Send(AUTH_MSG_LETTERS_END, 0);
        link.Send(AUTH_MSG_WHISPER, 0, u"Hob Tanner", u"A whisper for Ada");
    });
    // The messages have to reach the client before the account logs out, or there would be nothing
    // to forget.
    AdvanceTime(1000);
    Leave(false);
    Play(u"bea@practice", "Ada Practice B");
    // Bea's own whisper shows that whispers are displayed by now. Those for Ada would have been
    // waiting longer and would be visible too.
    RunOnAuthServer([](ServerLink& link) { link.Send(AUTH_MSG_WHISPER, 0, u"Hob Tanner", u"And one for Bea"); });
    EXPECT_TRUE(WaitForText("And one for Bea"));
    // This text is part of both the letter and the whisper.
    EXPECT_FALSE(IsDrawn("for Ada"));
}

TEST_F(NextPlayer, HasToLogIn) {
    TakeAllSent();
    // Doesn't use `Leave`, which would clear the account field. Here the remembered name is
    // needed.
    net.Do([] { NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {.leave = true, .toCharacters = false}); });
    WaitForPregame();
    EXPECT_EQ(TakeAllSent(), "leave game; log out 0");
    ASSERT_TRUE(WaitForText("crowd@practice"));             // remembered, unlike the password
    // The name is filled in but the password is missing, so Enter must neither change the screen
    // nor send anything.
    PressKey(EvtKeyEnter);
    AdvanceTime(2000);
    EXPECT_EQ(GetScreen(), UI_SCREEN_LOGIN);
    EXPECT_EQ(TakeAllSent(), "");
    Type(u"secret77");
    PressKey(EvtKeyEnter);
    ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
    EXPECT_EQ(TakeAllSent(), "log in <16 bytes>, <16 bytes>, \"\", \"\"; offer?") << "names the last character";
}

// The cases build on each other. Ada travels to the town and Bram takes over, then Ada returns,
// and finally Ada goes to the meadow and is selected again. This last row has no "play character",
// since she is already the character that the server knows.
TEST_F(NextPlayer, EntersOwnMap) {
    constexpr u32 sameMap = 0;
    const struct { u32 map; const char *character, *requests; } cases[] = {
        // The first of these requests stores where Ada is.
        {SERVER_TOWN, "Bram Willow",
         "create character \"Ada Practice\", <62 bytes>; offer?; play character \"Bram Willow\"; "
         "enter map 1, 796, 0, 0, 0"},
        {sameMap, "Ada Practice", "offer?; play character \"Ada Practice\"; enter map 10, 799, 0, 0, 0"},
        // Only outposts are stored.
        {SERVER_MEADOW, "Ada Practice", "offer?; enter map 10, 799, 0, 0, 0"},
    };
    for (const auto& [map, character, requests] : cases) {
        if (map != sameMap)
            TravelTo(map);
        // Drops the requests that belong to the journey, so that the comparison starts with
        // leaving the game.
        TakeAllSent();
        Leave(true);
        PlayCharacter(character);
        // These two requests begin the log in all rows. "map loaded" belongs to the map that is
        // entered, although it is sent to another server than the requests after it.
        EXPECT_EQ(TakeAllSent(), std::string("leave game; map loaded; ") + requests);
        RunOnServer([](ServerLink& link) {
            // Compares the key with which the client entered the game server with that of the
            // character who plays there.
            EXPECT_TRUE(std::ranges::equal(link.game.characterKey, link.world.player.key)) << "enters as someone else";
        });
    }
}

// All other flags belong to the account.
constexpr u32 CHARACTER_FLAGS[] = {
    PrFlagAttributesShown, PrFlagDeckEditView, PrFlagWeaponSet1Shown, PrFlagWeaponSet2Shown,
    PrFlagWeaponSet3Shown, PrFlagWeaponSet4Shown, PrFlagFirstItem, PrFlagLevelGained,
};
// HasOwnSettings looks up each flag in both lists and takes it for the account's if it is in
// neither. A new flag that is missing here is therefore expected to change with the account.
constexpr u32 MACHINE_FLAGS[] = {
    PrFlagLanguageAudioMatchText, PrFlagAutoHideUi, PrFlagPostProcess, PrFlagEmailAddress, PrFlagWindowed,
    PrFlagSoundEax, PrFlagSoundGlobalFocus, PrFlagSoundHardware3d, PrFlagVerticalSync, PrFlagWarnOnUrlLaunchGeneric,
    PrFlagWarnOnUrlLaunchWiki, PrFlagMarketplaceDelistWarning, PrFlagMarketplaceOverdraftWarning, PrFlagSealedC0,
    PrFlagSealedC1, PrFlagSealedC2, PrFlagSealedC3, PrFlagSealedC4, PrFlagSoundOptimizeStereo, PrFlagPortalAuth,
    PrFlagDisablePortal, PrFlagPlayerResolution, PrFlagWindowedFullscreen, PrFlagNoLod,
};

// All other numbers belong to the machine.
constexpr u32 ACCOUNT_INTS[] = {
    PrIntAutoTournPartySort, PrIntDistrictLanguage, PrIntDistrictRegion, PrIntHomeDistrictLanguage,
    PrIntHomeDistrictRegion, PrIntSkillListFilterRarity, PrIntSkillListSortMethod, PrIntSkillListViewMode, PrIntVote,
};

// Gives almost every preference another value as Ada, and then checks them as Bram, as a character
// of another account, and as Ada again. The last step shows that her values weren't just reset but
// stored and brought back.
TEST_F(NextPlayer, HasOwnSettings) {
    struct Setting { std::string name; u32 owner, value; };
    // Lists the settings in a fixed order, so the results of several calls can be compared by
    // index.
    const auto read = [] {
        std::vector<Setting> settings;
        for (u32 flag = 0; flag < PrFlagCount; ++flag) {
            // CHARACTER_FLAGS is searched first, then MACHINE_FLAGS, and the rest belongs to the
            // account.
            const u32 owner = std::ranges::count(CHARACTER_FLAGS, flag) ? CHARACTER
                              : std::ranges::count(MACHINE_FLAGS, flag) ? MACHINE
                                                                        : ACCOUNT;
            if (flag != PrFlagOffersConciseSkillText)       // asks a question after the login
                settings.push_back({StrFormat("PrFlag %u", flag), owner, PrGetFlag(flag) != 0});
        }
        for (u32 number : ACCOUNT_INTS)
            settings.push_back({StrFormat("PrInt %u", number), ACCOUNT, u32(PrGetInt(number))});
        for (u32 window = 0; window < PrWindowCount; ++window) {
            // One window belongs to the character, all others that are compared belong to the
            // account. The value says only whether the placement is the default one.
            const u32 owner = window == PrWindowOfCharacter ? CHARACTER : ACCOUNT;
            if (window != PrWindowOfMachine)        // not used
                settings.push_back({StrFormat("window %u", window), owner, PrIsWindowPlacementDefault(window)});
        }
        settings.push_back({"region", ACCOUNT, u32(GcGetRegion())});
        settings.push_back({"keys", ACCOUNT, PrGetKeyMap()[0]});
        // The first character is enough to tell the orders apart.
        settings.push_back({"order of characters", ACCOUNT, *PrGetString(PrStringSlotOrder)});
        return settings;
    };
    const std::vector<Setting> initial = Query(read);
    net.Do([] {
        // Inverts each flag, except for the one that `read` leaves out, which is always switched
        // off: its second condition is false.
        for (u32 flag = 0; flag < PrFlagCount; ++flag)
            PrSetFlag(flag, !PrGetFlag(flag) && flag != PrFlagOffersConciseSkillText);
        // 1 becomes 0 and any other number becomes 1, so the result always differs from the old
        // one.
        for (u32 number : ACCOUNT_INTS)
            PrSetInt(number, PrGetInt(number) == 1 ? 0 : 1);
        // Has to follow the loop above, since it passes on the new number of the preference. The
        // region is kept apart from it and is listed as a setting of its own.
        GcSetRegion(PrGetInt(PrIntDistrictRegion));
        for (u32 window = 0; window < PrWindowCount; ++window)
            PrSetWindowPlacement(window, {PrPlacementTop, 10, 20, 30, 40});
        std::vector<u32> keys(PrGetKeyMap(), PrGetKeyMap() + PrKeyCount);
        keys[0] = EvtKeyEnd;
        PrSetKeyMap(PrKeyCount, keys.data());
        PrSetString(PrStringSlotOrder, u"\4\3\2\1");
    });
    const std::vector<Setting> changed = Query(read);
    // Reads the settings for the player who has just arrived and compares each one with its state
    // before or after Ada's changes.
    const auto expectOnlyKept = [&](Way way) {
        const std::vector<Setting> settings = Query(read);
        for (size_t i = 0; i < settings.size(); ++i) {
            const auto& [name, owner, value] = settings[i];
            EXPECT_NE(changed[i].value, initial[i].value) << name << " wasn't changed";
            // The condition selects one of the two lists, and the index then applies to it. A flag
            // of the machine, 0xF, is taken from `changed` for all ways, while one of the account,
            // 0x7, comes from `initial` after OTHER_ACCOUNT, 0x8.
            EXPECT_EQ(value, (owner & way ? changed : initial)[i].value) << name << ", way " << way;
        }
    };
    Leave(true);
    // Whatever the flag was before, one of the two writes changes it, so there is something to
    // save while no character plays. It ends with false, and Bram must not inherit that.
    net.Do([] {                                             // can't be saved until Ada plays again
        for (const bool isShown : {true, false})
            PrSetFlag(PrFlagWeaponSet1Shown, isShown);
    });
    PlayCharacter("Bram Willow");
    expectOnlyKept(OTHER_CHARACTER);
    Leave(false);
    Play(u"crowded@practice", "Ada Practice B");            // also has four characters
    expectOnlyKept(OTHER_ACCOUNT);
    Leave(false);
    Play(u"crowd@practice", "Ada Practice");
    // Ada's values have to return although two other characters have played in the meantime, one
    // of them on another account.
    expectOnlyKept(SAME_CHARACTER);
    net.Do([] {                                             // the machine's settings would stay for the next tests
        for (u32 flag : MACHINE_FLAGS)
            PrSetFlag(flag, !PrGetFlag(flag));
    });
}

// Requests of the previous account that are still waiting. With `isSent`, the answer arrives when the next account has
// logged in. Otherwise the request is still waiting for the answer to an earlier one, and must not be sent for the next
// account.
TEST(NextAccount, IsNotAffectedByWaitingRequests) {
    // Static, because the lambdas in the table become plain function pointers and can't capture
    // anything.
    static constexpr u32 codes[] = {7}, quantities[] = {1};
    static constexpr u8 data[16] = {};
    // `send` starts a request, and `event` is what the client would report when it is complete.
    // The next account must not get this event.
    const struct { const char* name; void (*send)(); u32 event; } requests[] = {
        {"account's name", [] { GcChangeAccountName(u"ann.lee@practice", u"secret77"); }, GcEventAccountName},
        {"password", [] { GcChangePassword(u"secret77", u"secret78"); }, GcEventPassword},
        {"details", [] { GcSetAccountDetails({}); }, GcEventDetailsSet},
        {"character to delete", [] { GcDeleteCharacter(u"Ada Practice"); }, GcEventCharacterDeleted},
        {"character to rename", [] { GcRenameCharacter(u"Ada Practice", u"Wren"); }, GcEventCharacterRenamed},
        {"paid rename", [] { GcPaidRenameCharacter(u"Ada Practice", u"Wren"); }, GcEventPaidRename},
        {"new character", [] { GcCreateCharacter(u"Wren", data, data); }, GcEventCharacterCreated},
        {"character to play", [] { GcPlayCharacter(u"Ada Practice"); }, GcEventCharacterPlayed},
        {"friend", [] { GcFriendRequest(u"Hob Tanner", FRIEND_FRIEND); }, GcEventFriend},
        {"map", [] { GcEnterMap(); }, GcEventEnterMap},
        {"store account", [] { GcStoreRequest36(u"ann", u"secret77"); }, GcEventStore},
        {"total", [] { GcStoreCheckout(codes, quantities); }, GcEventStoreQuote},
        {"payment by card", [] { GcStorePayByCard(codes, quantities, {}); }, GcEventStorePaid},
        {"payment by phone", [] { GcStoreRequest51(7, 1, 1, u"0123"); }, GcEventStorePhonePaid},
    };
    // The practice server answers these even while the test holds back answers. Without them, the
    // next account couldn't log in. They don't count as requests in `senders`.
    constexpr u32 atLogin[] = {AuthHeartbeat.MsgCode, AuthIntroduction.MsgCode,    AuthClient.MsgCode,
                               AuthLogout.MsgCode,    AuthOnlineStatus.MsgCode,    AuthSystemInfo.MsgCode,
                               AuthVersion.MsgCode,   AuthChatFilterCheck.MsgCode, AuthLogin.MsgCode};
    // While it is false, the callback returns true without having answered, so the client goes on
    // waiting.
    bool isAnswering = true;
    // The number of the last request that was noted. Answers have to repeat it.
    u32 serial = 0;
    // The account that was logged in on the connection when each noted request arrived.
    std::vector<std::u16string> senders;
    std::vector<u32> events;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
                      if (std::ranges::count(atLogin, record[0]))
                          return false;
                      senders.push_back(link.account);
                      serial = record[1];
                      return !isAnswering;
                  }}, .screen = [&](u32 event) { events.push_back(event); }});
    // The list is filled by the servers' callback, so it is read inside `net.server.Do`.
    const auto countRequests = [&](const char16_t* account) {
        s64 count = 0;
        net.server.Do([&] { count = std::ranges::count(senders, account); });
        return count;
    };
    const auto logIn = [&](const char16_t* account) {
        net.LogIn(account);
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, GcResultOk);
        net.ClearLog();
    };
    // Returns the names in one string, such as "Ada Practice;Wren (deleted);". Comparing two of
    // these shows whether an answer has renamed, deleted or added a character.
    const auto readCharacters = [] {
        std::u16string characters;
        GcCharacterRecord character;
        for (u32 i = 0; GcGetCharacter(i, &character); ++i)
            characters += std::u16string(character.name) + (character.state ? u" (deleted);" : u";");
        return StrToUtf8(characters.c_str());
    };
    for (const auto& request : requests)
        for (const bool isSent : {true, false}) {
            SCOPED_TRACE(request.name + std::string(isSent ? "" : ", not sent yet"));
            logIn(u"ann@practice");
            // Done after the login, so that everything belonging to it has been answered. Clearing
            // the list leaves just the requests that follow.
            net.server.Do([&] { isAnswering = false, senders.clear(); });
            net.Do([&] {
                // This request goes first and gets no answer, so the one under test has to wait
                // behind it in the client.
                if (!isSent)
                    GcGetAccountDetails();
                request.send();
            });
            // The server has to have one of Ann's requests before she is logged out. If `isSent`
            // is false, that is the one for the details, and `serial` is its number.
            ASSERT_TRUE(net.WaitUntil([&] { return countRequests(u"ann@practice") > 0; }));
            net.Do(GcResetAccount);
            logIn(u"bea@practice");
            std::string characters;
            // Taken after Bea's login and before the late answer, so any later difference comes
            // from that answer.
            net.Do([&] { characters = readCharacters(); });
            // Forgets the events of Ann's time and of both logins.
            events.clear();
            net.server.Do([&] {
                isAnswering = true;
                net.server.ForEachLink([&](ServerLink& link) {
                    constexpr HostAddress address = {};
                    // The same answers are sent for all requests. The first three carry the data
                    // that a friend, a total and a map need, and the result that completes a
                    // request has to come last. All have Ann's serial number.
                    link.Send(AUTH_MSG_FRIEND_ANSWER, serial, FRIEND_FRIEND, u"Hob Tanner");
                    link.Send(AUTH_MSG_TOTAL, serial, 1, 1, 1, 1.f, 1.f, 1.f, 1.f, 1.f);
                    link.Send(AUTH_MSG_GAME_SERVER, serial, 1, 1, &address, 0);
                    link.Send(AUTH_MSG_RESULT, serial, GcResultOk);
                });
            });
            // Bea's own request comes after the late answers. When its event arrives, the client
            // has already dealt with them, so the checks below aren't too early.
            net.Do(GcValidationRequest);
            net.WaitForEvent(GcEventValidation);
            EXPECT_EQ(std::ranges::count(events, request.event), 0);
            net.Do([&] { EXPECT_EQ(readCharacters(), characters); });
            // A waiting request of Ann's that was sent after the change would be noted under Bea's
            // name and make this 2.
            EXPECT_EQ(countRequests(u"bea@practice"), 1) << "only the last request is Bea's";
            net.Do(GcResetAccount);
        }
}

// The login library has already reported a result when the player cancels the login and another one logs in.
TEST(NextAccount, IsNotAffectedByCancelledLogin) {
    // Set if the client is ever asked for a code. Cancelling has to suppress that for
    // code@practice, and Bea needs none.
    bool isCodeRequested = false;
    NetStage net({.screen = [&](u32 event) { isCodeRequested |= event == GcEventSecondaryAuth; }});
    // The library reports a failure for the first account and asks for a code for the second, so
    // both kinds of early report are covered.
    for (const char16_t* previousAccount : {u"fail@practice", u"code@practice"}) {
        net.Do([=] {
            // Both logins are started within a single `Do`, so the client can't react to the first
            // one before it is cancelled. The first round starts the previous account, and the
            // second cancels it and starts Bea's.
            for (const char16_t* account : {previousAccount, u"bea@practice"}) {
                GcCancelRequest(GcTypeLogin);
                GcLoginPortal(account, u"secret77", nullptr, u"");
            }
        });
        // The two results arrive in the order of the logins: cancelled for the previous account,
        // then success for Bea. A late report that was taken for Bea's would replace her success.
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, GcResultCancelled);
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, GcResultOk) << StrToUtf8(previousAccount);
    }
    EXPECT_FALSE(isCodeRequested);
}

// Text and choices on the screens before the game are gone when the next account logs in.
class NextAccountForms : public testing::Test, protected Player {
protected:
    // Returns when the login form is shown again. The key only opens a question, which has to be
    // confirmed.
    void LogOut() {
        PressKey(LOG_OUT_KEY);
        Click("\"Yes\"");
        ASSERT_TRUE(WaitForText("\"Account\""));
    }
    void LogOutAndClearAccount() {                          // the client remembers the name of the last account
        // Comes before logging out, so that the name is already gone when the login screen
        // appears.
        net.Do([] { PrSetString(PrStringEmail, u""); });
        LogOut();
    }
};

TEST_F(NextAccountForms, AccountIsOnlyShownIfItIsToBeRemembered) {
    // Each round clicks the check box once. The expected results show that it is checked at first:
    // the first click clears it, and the second checks it again.
    for (const bool isRemembered : {false, true}) {
        Click("\"Remember\"");
        LogIn(u"bea@practice");
        LogOut();
        EXPECT_EQ(IsDrawn("bea@practice"), isRemembered);
        EXPECT_EQ(Query([] { return *PrGetString(PrStringEmail) != 0; }), isRemembered) << "in the settings";
    }
}

TEST_F(NextAccountForms, PasswordIsClearedAfterDeclinedLicence) {
    TypeLogin(u"licence@practice");
    Click("\"Decline\"");
    // The form still shows the name, so only the password can be missing when Enter is pressed.
    ASSERT_TRUE(WaitForText("\"licence@practice\""));
    PressKey(EvtKeyEnter);                                  // would log in again
    AdvanceTime(2000);
    EXPECT_FALSE(IsDrawn("\"Decline\""));
}

TEST_F(NextAccountForms, CharacterCreationStartsAnew) {
    // Neither account has a character, so the login leads straight to the creation. The second
    // account has to start with its first question and without the name that the first one typed.
    for (const char16_t* account : {u"new@practice", u"newer@practice"}) {
        LogIn(account);
        ASSERT_TRUE(WaitForText("What kind"));
        ClickThroughCreation();
        EXPECT_FALSE(IsDrawn("Wren Ashby"));
        Type(u"Wren Ashby");
        ASSERT_TRUE(WaitForText("\"Wren Ashby\""));
        LogOutAndClearAccount();
    }
}

// The account's screen can be opened behind the question whether to log out.
TEST_F(NextAccountForms, AccountScreenIsClosed) {
    constexpr const char* title = "What would you like to change?";
    LogIn(u"ann@practice");
    // Opens the question but doesn't answer it yet. The account's screen is then opened while the
    // question is waiting, and "Yes" logs out with both open.
    PressKey(LOG_OUT_KEY);
    Click("Account\"");
    ASSERT_TRUE(WaitForText(title));
    Click("\"Yes\"");
    // Waits for the logout itself instead of the login form, because the account's screen could
    // still cover it.
    ASSERT_TRUE(WaitUntil([] { return !GcIsLoggedIn(); }));
    AdvanceTime(1000);
    EXPECT_FALSE(IsDrawn(title));
    EXPECT_EQ(GetScreen(), UI_SCREEN_LOGIN);
}

// After a lost connection, the player logs in again without leaving the screen, such as the store with a full cart.
TEST_F(NextAccountForms, RepeatedLoginIsForSameAccount) {
    LogIn(u"ann@practice");
    // Creates the page directly, so the test needs neither a store nor a lost connection.
    net.Do([] { FrameCreate(0, FRAME_STYLE_FILL, 0, UiReauthPageProc); });
    ASSERT_TRUE(WaitForText("Please log in again"));
    // Clicks the name and tries to add to it. It has to stay as it is, since the page must not let
    // another account continue with what the first one left open.
    Click("\"ann@practice\"");
    Type(u"2");
    EXPECT_TRUE(WaitForText("\"ann@practice\"")) << GetDrawing();
}

TEST_F(NextAccountForms, StoreHasNoCartOrCard) {
    // The second account goes through the same steps as the first. The checks that come before the
    // form is filled in can fail because of leftovers only in that round.
    for (const char16_t* account : {u"ann@practice", u"bea@practice"}) {
        OpenStore(*this, {.offersPriced = true}, account);
        CheckOutCharacterSlot(*this);
        LogInToStore(*this);
        // If the slot in Ann's cart were still there, Bea would have two and the total would no
        // longer be that of one.
        ASSERT_TRUE(WaitForText("$5.49")) << "the price of one slot";
        AdvanceTime(1000);                                  // until the page has moved
        EXPECT_FALSE(IsDrawn("Ann Smith"));
        FillFields(*this, {u"Ann Smith", u"41111111"});
        // Makes sure that the name was really typed into the form, so that its absence in the next
        // round means something.
        ASSERT_TRUE(WaitForText("Ann Smith"));
        // Drops the requests of the purchase, so that just those of logging out are compared. The
        // store has to be closed before the account logs out.
        TakeAllSent();
        LogOutAndClearAccount();
        EXPECT_EQ(TakeAllSent(), "close store; log out 0");
    }
}

}  // namespace
