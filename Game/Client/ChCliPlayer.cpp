/*
 * Applies the server's messages about players, NPC definitions and characters to the shared
 * CharCliContext, and answers the windows' questions from the same state. An agent leads to its
 * CharacterObject, which holds a definition number, and that number leads to a player record or an
 * NPC entry. Lookups that find nothing give an empty definition, 0, null or a placeholder name,
 * while the few functions that use GetObject require a character. An NPC definition has to be
 * stored before its composites, and before a disguise that uses it. Changes that windows display
 * are followed by a notification, after the state is updated.
 */
#include "Game/Client/ChCliPlayer.h"

#include "Base/rtl/File.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstSkill.h"

namespace {

constexpr u32 TEXT_PLAYER_NAME = 2729;          // displays only the name
constexpr u32 TEXT_NO_NAME = 3;
// The definition queries return references, so a failed lookup needs an object that outlives the
// call. All its fields are 0, so tests of its flags fail.
constexpr CharDefinition NO_DEFINITION = {};

NpcDefinition* FindNpc(u32 number) {
    auto& npcs = CharCliContext::Get().npcs;
    const auto found = npcs.find(number);
    return found == npcs.end() ? nullptr : &found->second;
}

// For callers that already know the agent is a character. Use CharacterObject::Find where the
// agent may be something else.
CharacterObject& GetObject(u32 agent) {
    CharacterObject* object = CharacterObject::Find(agent);
    ASSERT(object);
    return *object;
}

const KnownCharacter* FindKnownCharacter(u32 agent) {
    const auto& known = CharCliContext::Get().knownCharacters;
    const auto found = known.find(agent);
    return found == known.end() ? nullptr : &found->second;
}

// Calls `visit` for each party of a team. Only combat instances have teams.
template <typename F>
void ForEachParty(u32 team, F&& visit) {
    if (MsCliGetInstanceType() != MS_COMBAT)
        return;
    // The search index goes up until MsCliFindTeam returns 0, so a team without parties causes no
    // calls.
    for (u32 i = 0; const u32 party = MsCliFindTeam(team, i); ++i)
        visit(party);
}

// The two forms have to change together: CharCliFindPlayerByName compares the plain name, and
// windows display the encoded one.
void SetPlayerName(PlayerRecord& player, const char16_t* name) {
    player.plainName = name;
    player.name = TextEncodeIdArgs(TEXT_PLAYER_NAME, {{TextStr1, name}});
}

// Returns null only if the player's number is invalid.
PlayerRecord* FindOrCreatePlayer(const char* operation, u32 player) {
    // The index operator adds an empty record for a new number, so the limit also bounds how far
    // the server's numbers can make this container grow. Queries use CharCliFindPlayer instead,
    // which adds nothing.
    if (player < CHAR_MAX_PLAYER)
        return &CharCliContext::Get().players[player];
    GameMsgRefuse(operation, player, "Invalid player number");
    return nullptr;
}

// Removes a character that has left the game. Its agent may still exist.
void RemoveCharacter(u32 agent) {
    CharCliContext& context = CharCliContext::Get();
    // Extracting the entry keeps its team readable after it is gone from the map. A second removal
    // of the same agent finds no entry and doesn't notify the parties again.
    if (const auto removed = context.knownCharacters.extract(agent))
        ForEachParty(removed.mapped().team, [agent](u32 party) { PyCliPartyRemoveAgent(party, agent); });
    AgentViewResetCharData(agent);
    context.overrides.erase(agent);
    // The number of erased elements is 0 for an agent that wasn't watched, and then the windows
    // hear nothing.
    if (std::erase(context.watchedAgents, agent))
        NotifyWindows(UI_MSG_AGENT_UNWATCHED, agent);
}

}  // namespace

// The context's number has priority. While it is 0, the mission's number is used, which may be 0
// too, so callers have to expect 0.
u32 CharCliGetOwnPlayer() {
    const u32 player = CharCliContext::Get().ownPlayer;
    return player ? player : MsCliGetPlayerNumber();
}

PlayerRecord* CharCliFindPlayer(u32 player) {
    auto& players = CharCliContext::Get().players;
    const auto found = players.find(player);
    return found == players.end() ? nullptr : &found->second;
}

// Messages from the server

void CharCliStoreNpcDefinition(u32 number, u32 modelFile, u32 skinFile, u32 shape, u32 appearance, u32 flags,
                               u32 profession, u32 level, const char16_t* name) {
    if (number >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, number, "Invalid character number");
    // A number that isn't a valid file ID becomes 0. For the skin, this means that the model's own
    // skin is used.
    const auto fileOrZero = [](u32 file) { return FileIsId(file) ? file : 0; };
    // Replaces the whole entry. The 0 before the level is the secondary profession, which only
    // players have. The composites become empty, so they have to arrive again after a repeated
    // definition.
    CharCliContext::Get().npcs[number] = {
        {fileOrZero(modelFile), fileOrZero(skinFile), shape, appearance, flags, profession, 0, level}, name, {}};
}

void CharCliStoreNpcComposites(u32 number, std::span<const u32> composites) {
    if (NpcDefinition* npc = FindNpc(number))
        npc->composites.assign(composites.begin(), composites.end());
    else
        GameMsgRefuse(__func__, number, "The character doesn't exist");
}

// Prepares a record that has a name but no agent yet. The title, leader and members of an existing
// record stay as they are; CharCliFillPlayer later sets the agent and the definition.
void CharCliStartPlayer(u32 player, const char16_t* name) {
    if (PlayerRecord* record = FindOrCreatePlayer(__func__, player)) {
        record->agent = 0;
        record->definition = {};
        SetPlayerName(*record, name);
    }
}

void CharCliFillPlayer(u32 player, u32 agent, u32 appearance, u32 secondary, u32 flags, u32, const char16_t* name) {
    PlayerRecord* record = FindOrCreatePlayer(__func__, player);
    if (!record)
        return;
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, appearance);
    record->agent = agent;
    // CHAR_IS_PLAYER is added whatever flags the server sent. The fields not listed here, such as
    // the files, the shape and the level, become 0.
    record->definition = {.appearance = appearance, .flags = flags | CHAR_IS_PLAYER, .profession = profession,
                    .secondary = secondary};
    SetPlayerName(*record, name);
    // Without an agent there is nothing to display the professions on; the record keeps them in
    // its definition.
    if (agent)
        AgentViewCharSetProfessions(agent, profession, secondary);
}

// Keeps the name, because strings may still mention the player.
void CharCliClearPlayer(u32 player) {
    PlayerRecord* record = CharCliFindPlayer(player);
    if (!record)
        return;
    // This has to come before the record is replaced, because the agent's number is lost with it.
    if (record->agent)
        RemoveCharacter(record->agent);
    // Only the two names move to the new record. All other fields return to their defaults.
    PlayerRecord empty;
    empty.name = std::move(record->name);
    empty.plainName = std::move(record->plainName);
    *record = std::move(empty);
}

void CharCliSetPlayerLink(u32 player, u32 partySize) {
    PlayerRecord* record = FindOrCreatePlayer(__func__, player);
    if (!record)
        return;
    // CharCliGetLeaderLink reads this from the leader's record, so the message for the leader
    // supplies the link that its members see.
    record->linkedPlayer = player;
    record->partySize = partySize;
    // Loops over a copy, so that the loop stays valid if a window's reaction changes the list of
    // members.
    for (u32 member : std::vector(record->members))
        NotifyWindows(UI_MSG_PLAYER_GROUP, member);
}

void CharCliSetPlayerLeader(u32 player, u32 leader) {
    PlayerRecord* record = FindOrCreatePlayer(__func__, player);
    PlayerRecord* newLeader = FindOrCreatePlayer(__func__, leader);
    // Ignoring an unchanged leader also keeps the player from being added to the same list twice.
    if (!record || !newLeader || record->leader == leader)
        return;
    PlayerRecord* oldLeader = record->leader ? CharCliFindPlayer(record->leader) : nullptr;
    if (oldLeader) {
        // Removal doesn't keep the order: taking 4 out of {4, 7, 9} leaves {9, 7}. If the player
        // is already last, it is assigned to itself and then removed.
        const auto member = std::ranges::find(oldLeader->members, player);
        if (member != oldLeader->members.end()) {
            *member = oldLeader->members.back();                // the last member takes the free position
            oldLeader->members.pop_back();
        }
    }
    record->leader = leader;
    newLeader->members.push_back(player);
    NotifyWindows(UI_MSG_PLAYER_GROUP, player);
}

void CharCliSetPlayerGroupValue(u32 player, u32 titleTrack) {
    if (PlayerRecord* record = FindOrCreatePlayer(__func__, player)) {
        record->title = titleTrack;
        // The server's value ends the wait for an answer. This comes before the notification,
        // because windows that then call CharCliGetPlayerGroupValue would otherwise ask while the
        // request still counts as pending.
        if (player == CharCliGetOwnPlayer())
            CharCliContext::Get().pendingTitle.OnAnswer();
        NotifyWindows(UI_MSG_PLAYER_TITLE, PlayerValueMsg{player, titleTrack});
    }
}

void CharCliAddKnownCharacter(u32 agent, u32 team, u32 definition) {
    // An agent that is already known keeps its first team and definition, and the parties aren't
    // told again. To change them, the character has to be removed first.
    if (CharCliContext::Get().knownCharacters.emplace(agent, KnownCharacter{team, definition}).second)
        ForEachParty(team, [agent](u32 party) { PyCliPartyAddAgent(party, agent); });
}

// Called when an agent has left the game.
void CharCliOnMsg62(u32 agent) { RemoveCharacter(agent); }

void CharCliSetShownDefinition(u32 agent, u32 number) {
    CharacterObject* object = CharacterObject::Find(agent);
    // The number 0 removes the disguise, so it needs no definition. Any other number has to be
    // stored already.
    if (!object || (number && !FindNpc(number)))
        return GameMsgRefuse(__func__, agent, "The agent isn't a character, or the new definition doesn't exist");
    // NPC 5 becomes 0x20000005, the form that CharCliGetDefinition expects. The object's own
    // definition isn't touched, so the disguise can be removed later.
    object->disguise = number ? CHAR_DEFINITION_NPC + number : 0;
    if (number)
        AgentViewCharSetComposite(agent, object->disguise);
    else
        AgentViewCharClearComposite(agent);
}

// Receives the name of the player's character.
void CharCliOnMsg176(const char16_t* name) { CharCliContext::Get().ownName = name; }
// Receives the player's group.
void CharCliOnMsg243(u32 group) {
    CharCliContext& context = CharCliContext::Get();
    // The new group has to be stored before the loop, because CharCliGetAgentRelation compares
    // each agent's group with it.
    context.ownGroup = group;
    for (const CharacterObject& object : context.objects)
        AgentViewCharSetAllegiance(object.agent, CharCliGetAgentRelation(object.agent));
}

// Queries of the windows

const CharDefinition& CharCliGetDefinition(u32 definition) {
    // Splits the value into kind and number: 0x20000005 gives the number 5 and the kind
    // 0x20000000, an NPC. A value of any other kind, including a plain 0, fails the assertion
    // below, but a missing number of a valid kind gives the empty definition.
    const u32 number = definition % CHAR_DEFINITION_NUMBERS;
    if (definition - number == CHAR_DEFINITION_PLAYER) {
        const PlayerRecord* player = CharCliFindPlayer(number);
        return player ? player->definition : NO_DEFINITION;
    }
    ASSERT(definition - number == CHAR_DEFINITION_NPC);
    const NpcDefinition* npc = FindNpc(number);
    return npc ? npc->definition : NO_DEFINITION;
}

const CharDefinition& CharCliGetAgentDefinition(u32 agent) {
    const CharacterObject* object = CharacterObject::Find(agent);
    return object ? CharCliGetDefinition(object->ShownDefinition()) : NO_DEFINITION;
}
const CharDefinition& CharCliGetAgentBaseDefinition(u32 agent) {
    const CharacterObject* object = CharacterObject::Find(agent);
    return object ? CharCliGetDefinition(object->definition) : NO_DEFINITION;
}

const CharDefinition& CharCliGetKnownCharacterDefinition(u32 agent) {
    const KnownCharacter* character = FindKnownCharacter(agent);
    ASSERT(character);
    // Reduces the stored value to its number and adds the NPC kind again, so 7 and 0x20000007 both
    // find NPC 7.
    return CharCliGetDefinition(CHAR_DEFINITION_NPC + character->definition % CHAR_DEFINITION_NUMBERS);
}

bool CharCliIsKnownCharacter(u32 agent) { return FindKnownCharacter(agent); }

// Both characters have to be known. Until the server has sent the team of the player's own
// character, this returns false for every agent.
bool CharCliIsPartyAgent(u32 agent) {
    const KnownCharacter* character = FindKnownCharacter(agent);
    const KnownCharacter* ownCharacter = FindKnownCharacter(CharCliGetOwnAgentId());
    return character && ownCharacter && character->team == ownCharacter->team;
}

u32 CharCliGetAgentModelWord(u32 agent, u32 definition) {
    const CharDefinition& data = CharCliGetDefinition(definition);
    if (definition >= CHAR_DEFINITION_PLAYER)
        return data.appearance;
    const auto& overrides = CharCliContext::Get().overrides;
    const auto found = overrides.find(agent);
    // An override without a size doesn't count as a shape: 0x64000000 replaces the definition's
    // shape, but 0x00112233 doesn't.
    const bool hasNewShape = found != overrides.end() && found->second.shape >> 24;     // the highest byte is the size
    return hasNewShape ? found->second.shape : data.shape;
}

// Returns the next part of the character's model that isn't hidden. `cursor` is where the search continues, and 0 for
// the first part. Returns false after the last one.
bool CharCliCharacterEnumCompositeData(u32 agent, u32 definition, u32& cursor, u32& composite) {
    const CharacterObject& object = GetObject(agent);
    const NpcDefinition* npc =
        definition < CHAR_DEFINITION_PLAYER ? FindNpc(definition % CHAR_DEFINITION_NUMBERS) : nullptr;
    // Players and unknown NPCs have no list, so the search ends at once. The cursor also passes
    // hidden parts: with three parts and hiddenComposites = 2, the calls return part 0, then part
    // 2, then false.
    while (npc && cursor < npc->composites.size()) {
        const u32 index = cursor++;
        if (!(object.hiddenComposites >> index & 1)) {
            composite = npc->composites[index];
            return true;
        }
    }
    return false;
}

const char16_t* CharCliGetAgentName(u32 agent) {
    // The first source that has a name wins: the player's own name, an override for this agent,
    // the hero, and last the player or NPC record. Pointers to stored names are only usable until
    // that name changes or its entry is removed.
    CharCliContext& context = CharCliContext::Get();
    if (context.ownName && agent == CharCliGetOwnAgentId())
        return context.ownName->c_str();
    const auto found = context.overrides.find(agent);
    if (found != context.overrides.end() && found->second.name)
        return found->second.name->c_str();
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    // A hero number of 0 or beyond the table has no entry to read, so the search goes on with the
    // character's own record.
    if (hero && hero->hero && hero->hero < HERO_COUNT)
        return TextEncodeId(ConstHeroGet(hero->hero).name);
    const CharacterObject* object = CharacterObject::Find(agent);
    if (!object)
        return TextEncodeId(TEXT_NO_NAME);
    if (object->IsPlayer()) {
        const PlayerRecord* player = CharCliFindPlayer(object->Number());
        return player ? player->name.c_str() : TextEncodeId(TEXT_NO_NAME);
    }
    const NpcDefinition* npc = FindNpc(object->Number());
    return npc ? npc->name.c_str() : TextEncodeId(TEXT_NO_NAME);
}

const char16_t* CharCliGetOwnName() {
    const auto& name = CharCliContext::Get().ownName;
    return name ? name->c_str() : nullptr;
}

u32 CharCliGetOwnAgentId() {
    const u32 player = CharCliGetOwnPlayer();
    return player ? CharCliGetPlayerAgentId(player) : 0;
}

u32 CharCliGetPlayerAgentId(u32 player) {
    const PlayerRecord* record = CharCliFindPlayer(player);
    return record ? record->agent : 0;
}

const CharDefinition& CharCliGetPlayerDefinition(u32 player) {
    // The remainder keeps a number that is too large from changing the kind of definition.
    return CharCliGetDefinition(CHAR_DEFINITION_PLAYER + player % CHAR_DEFINITION_NUMBERS);
}

const char16_t* CharCliGetPlayerName(u32 player) {
    const char16_t* ownName = CharCliGetOwnName();
    // Without the test for 0, a query for player 0 would return the own name while the own number
    // is still unknown.
    if (ownName && player && player == CharCliGetOwnPlayer())
        return ownName;
    const PlayerRecord* record = CharCliFindPlayer(player);
    return record ? record->name.c_str() : nullptr;
}

const char16_t* CharCliGetPlayerPlainName(u32 player) {
    const PlayerRecord* record = CharCliFindPlayer(player);
    return record ? record->plainName.c_str() : nullptr;
}

u32 CharCliFindPlayerByName(const char16_t* name) {
    if (!name)
        return 0;
    u32 absentPlayer = 0;
    for (const auto& [player, record] : CharCliContext::Get().players) {
        // Number 0 is skipped because it is the result for "not found".
        if (!player || record.plainName != name)
            continue;
        // A player whose agent exists wins over absent ones of the same name. If 3 has left and 8
        // is here, the result is 8; if both have left, it is the one visited last.
        if (AgExists(record.agent))
            return player;
        absentPlayer = player;                      // has left, but may have returned with another number
    }
    return absentPlayer;
}

bool CharCliIsOwnName(const char16_t* name) {
    const u32 player = CharCliFindPlayerByName(name);
    return player && player == CharCliGetOwnPlayer();
}

u32 CharCliGetPlayerGroupValue(u32 player) {
    const PlayerRecord* record = CharCliFindPlayer(player);
    const u32 title = record ? record->title : 0;
    // Only the own player can have a title that was requested but not confirmed, and it is
    // displayed in place of the recorded one.
    return player == CharCliGetOwnPlayer() ? CharCliContext::Get().pendingTitle.ValueOr(title) : title;
}

bool CharCliIsOwnFlag800() {
    const u32 player = CharCliGetOwnPlayer();
    return player && CharCliGetPlayerDefinition(player).flags & CHAR_PVP;
}

PlayerLink CharCliGetLeaderLink(u32 player) {
    const PlayerRecord* record = CharCliFindPlayer(player);
    const PlayerRecord* leader = record ? CharCliFindPlayer(record->leader) : nullptr;
    // The members are a view of the leader's list, not a copy. Don't keep it past the next change
    // of a group, which can move or shorten that list.
    return leader ? PlayerLink{leader->linkedPlayer, leader->partySize, leader->members} : PlayerLink();
}

u32 CharCliGetAgentRelation(u32 agent) {
    // The four-character codes 'anim', 'nonc' and 'nonn'
    constexpr u32 animalGroup = 0x616E696D, residentGroupA = 0x6E6F6E63, residentGroupB = 0x6E6F6E6E;
    const CharacterObject& object = GetObject(agent);
    const u32 group = AgGetGroup(agent);
    // Flags matter only within the player's own group. An agent of another group is an animal, a
    // resident or an enemy, even if its definition has CHAR_ALLIED.
    if (group != CharCliContext::Get().ownGroup) {
        if (group == animalGroup)
            return CHAR_RELATION_ANIMAL;
        return group == residentGroupA || group == residentGroupB ? CHAR_RELATION_RESIDENT : CHAR_RELATION_ENEMY;
    }
    // Uses the original definition, so a disguise doesn't change the relation. The order of the
    // tests decides between flags: 0x210, hireable and resident, gives an ally.
    const u32 flags = CharCliGetDefinition(object.definition).flags;
    if (object.IsPlayer() || flags & (CHAR_HIREABLE | CHAR_ALLIED))
        return CHAR_RELATION_ALLY;
    if (flags & CHAR_RESIDENT)
        return CHAR_RELATION_RESIDENT;
    return flags & CHAR_MINION ? CHAR_RELATION_MINION : CHAR_RELATION_FRIEND;
}

// Returns true if the player's character can use a skill with this type of target on the agent.
bool CharCliAgentMatchesTarget(u32 targetKind, u32 agent) {
    ASSERT(agent);
    const CharacterObject* object = CharacterObject::Find(agent);
    const CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    if (!object || !ownCharacter)
        return false;
    const bool isAlive = !object->IsDead(), isSelf = object == ownCharacter;
    const u32 flags = CharCliGetDefinition(object->definition).flags;
    // Evaluated only by the cases that need the relation. Everything except an enemy counts as
    // friendly, so animals and residents do too.
    const auto isFriendly = [agent] { return CharCliIsFriendlyRelation(CharCliGetAgentRelation(agent)); };
    switch (targetKind) {
    case SKILL_ON_SELF: return isAlive && isSelf;
    case SKILL_ON_ANY: return isAlive;
    case SKILL_ON_OTHERS: return isAlive && !isSelf;
    case SKILL_ON_FRIEND: return isAlive && isFriendly();
    case SKILL_ON_OTHER_FRIEND: return isAlive && isFriendly() && !isSelf;
    case SKILL_ON_FOE:
    case SKILL_ON_FOE_2: return isAlive && !isFriendly();
    case SKILL_ON_DEAD_MEMBER:
        // An NPC is looked up with the player number 0, because its own number could equal that of
        // a player.
        return !isAlive && !isSelf && PyCliHasMember(agent, object->IsPlayer() ? object->Number() : 0);
    case SKILL_ON_DEAD_PET: {
        PetData pet;
        return !isAlive && CharCliFindPet(agent, pet) && pet.owner == ownCharacter->agent;
    }
    // Tests the flag and not the relation, so a resident that is also hireable still matches,
    // although its relation is that of an ally.
    case SKILL_ON_RESIDENT: return isAlive && flags & CHAR_RESIDENT;
    case SKILL_ON_NONE:
    case SKILL_ON_NONE_2: return false;
    case SKILL_ON_DEAD_PLAYER:
        // Don't use IsPlayer here: the server decides who counts as a dead player, and can set CHAR_IS_PLAYER for any
        // character.
        return !isAlive && !(object->CombatFlags() & COMBAT_ACTIVE) && flags & CHAR_IS_PLAYER;
    case SKILL_ON_PLAYER: return isAlive && object->IsPlayer();
    case SKILL_ON_OTHER_PLAYER: return isAlive && object->IsPlayer() && !isSelf;
    case SKILL_ON_MINION: return isAlive && isFriendly() && flags & CHAR_MINION;
    case SKILL_ON_DEAD_FRIEND: return !isAlive && isFriendly() && !isSelf;
    case SKILL_ON_FRIENDLY_SPIRIT: return isAlive && isFriendly() && flags & CHAR_SPIRIT;
    case SKILL_ON_SPIRIT: return isAlive && flags & CHAR_SPIRIT;
    }
    // Every case returns, so only a value without a case gets here. A new kind of target needs its
    // own case.
    FATAL("Unknown type of target");
}
