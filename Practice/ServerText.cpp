#include "Practice/ServerText.h"

#include "Base/rtl/Str.h"
#include "Engine/Text/TextFormat.h"
#include "Net/Msg/MsgTable.h"
#include "Practice/ServerCodes.h"

#include <algorithm>
#include <bit>
#include <span>
#include <string_view>

namespace {

// What the messages say, in fewer than 20 letters
struct Name { u32 code; const char* text; };
constexpr Name AUTH_GETS[] = {
    {0, "heartbeat"}, {1, "introduction"}, {2, "build"}, {5, "another address"}, {7, "delete character"},
    {9, "create character"}, {10, "play character"}, {11, "district counts"}, {12, "friend"}, {13, "log out"},
    {14, "online status"}, {15, "system information"}, {17, "text"}, {19, "system version"}, {21, "content?"},
    {22, "language"}, {23, "another mail"}, {24, "account's text"}, {25, "another password"}, {26, "friend"},
    {29, "open store"}, {31, "billing form"}, {32, "preferences"}, {33, "preferences size"}, {34, "details?"},
    {35, "chat filter check"}, {36, "link to the store"}, {37, "enter map"}, {38, "licence"}, {39, "prices?"},
    {40, "details"}, {41, "enter map"}, {42, "rename character"}, {43, "total?"}, {45, "close store"},
    {48, "prices for guests?"}, {50, "card answer"}, {51, "pay by phone"}, {52, "phone's terms?"}, {53, "offer?"},
    {54, "pay"}, {55, "paid rename"}, {56, "log in"},
};
constexpr Name AUTH_SENDS[] = {
    {1, "hello"}, {3, "result"}, {7, "character"}, {9, "game server"}, {17, "account"}, {20, "address's state"},
    {22, "preferences"}, {23, "chat filter"}, {26, "district counts"}, {29, "prices end"}, {30, "total"},
    {31, "ways to pay"}, {32, "friend"}, {34, "card's cells"}, {35, "price"}, {36, "phone's terms"},
};
constexpr Name GAME_GETS[] = {
    {ASK_BEGIN_TRADE, "begin a trade"}, {ASK_END_TRADE, "end the trade"}, {ASK_OFFER_ITEM, "offer an item"},
    {ASK_SUBMIT_OFFER, "submit the offer"}, {ASK_DISAGREE, "disagree"}, {ASK_TAKE_ITEM_BACK, "take an item back"},
    {ASK_TAKE_OFFER_BACK, "take the offer back"}, {ASK_AGREE, "agree"}, {ASK_LEAVE, "leave"},
    {ASK_FRAME_TIME, "frame time"}, {ASK_RANK_DOWN, "rank down"}, {ASK_RANK_UP, "rank up"},
    {ASK_ALL_RANKS, "all ranks"}, {ASK_ABANDON_QUEST, "abandon quest"}, {ASK_QUEST_TEXTS, "quest's texts?"},
    {ASK_FOLLOW_NO_QUEST, "follow no quest"}, {ASK_FOLLOW_QUEST, "follow quest"},
    {ASK_HERO_MODE, "how a hero fights"}, {ASK_HERO_TARGET, "whom a hero fights"},
    {ASK_HERO_DROPS, "hero drops his load"}, {ASK_HERO_OWN_SKILL, "hero's own skill"}, {ASK_HERO_FLAG, "hero's flag"},
    {ASK_PARTY_FLAG, "party's flag"}, {ASK_HERO_SKILL_NOW, "hero's skill now"}, {ASK_HERO_JOINS, "hero joins"},
    {ASK_HERO_LEAVES, "hero leaves"}, {ASK_GUIDED_CAMERA, "guided camera"}, {ASK_TELL_BUFF, "tell effect"},
    {ASK_TELL_EFFECT, "tell effect"}, {ASK_TELL_TARGET, "tell target"}, {ASK_TELL_SKILL, "tell skill"},
    {ASK_TELL_WEAPONS, "tell weapons"}, {ASK_ATTACK, "attack"}, {ASK_ATTACK_WITH_SKILL, "attack with skill"},
    {ASK_CANCEL, "cancel"}, {ASK_END_EFFECT, "end effect"}, {ASK_DRAWING, "drawing"}, {ASK_DROP_ITEM, "drop item"},
    {ASK_DROP_BUNDLE, "drop bundle"}, {ASK_DROP_GOLD, "drop gold"}, {ASK_EQUIP, "equip"},
    {ASK_HERO_EQUIPS, "hero equips"}, {ASK_WEAPON_SET, "weapon set"}, {ASK_FOLLOW, "follow"}, {ASK_TALK, "talk"},
    {ASK_ANSWER, "answer"}, {ASK_WALK_ALONG, "walk along"}, {ASK_WALK, "walk to"}, {ASK_PICK_UP, "pick up"},
    {ASK_TURN, "turn"}, {ASK_SECOND_PROFESSION, "second profession"}, {ASK_PREFERENCES, "preferences"},
    {ASK_USE_SKILL, "use skill"}, {ASK_STOP, "stop"}, {ASK_DEAL, "buy or sell"}, {ASK_DEAL_SOME, "buy or sell some"},
    {ASK_UNEQUIP, "unequip"}, {ASK_HERO_UNEQUIPS, "hero unequips"}, {ASK_USE_GADGET, "use gadget"},
    {ASK_NEW_LOOK, "new look"}, {ASK_SHOWN_EQUIPMENT, "shown equipment"}, {ASK_WEAR_TITLE, "wear title"},
    {ASK_WEAR_NO_TITLE, "wear no title"}, {ASK_SKILL_TO_SLOT, "skill for a place"}, {ASK_SKILL_BAR, "skill bar"},
    {ASK_SWAP_SKILLS, "skills swap places"}, {ASK_MOVE_SKILL, "skill moves"}, {ASK_NEW_PROFESSION, "new profession"},
    {ASK_CHAT, "chat"}, {ASK_FILL_BOOK, "fill book"}, {ASK_TAKE_FROM_BOOK, "take from book"},
    {ASK_DESTROY_ITEM, "destroy item"}, {ASK_DYE_ITEM, "dye item"}, {ASK_USE_AS_BAG, "use as bag"},
    {ASK_USE_KIT, "use kit"}, {ASK_LEARN_FROM_TOME, "learn from tome"}, {ASK_MOVE_ITEM, "move item"},
    {ASK_TAKE_ALL_FINDS, "take all finds"}, {ASK_SWAP_BAGS, "bags change places"}, {ASK_SPLIT_STACK, "split stack"},
    {ASK_SALVAGE, "salvage"}, {ASK_STOP_SALVAGE, "stop salvage"}, {ASK_SALVAGE_ANYWAY, "salvage anyway"},
    {ASK_TAKE_MATERIALS, "take materials"}, {ASK_TAKE_PART, "take part"}, {ASK_SHARE_GOLD, "share gold"},
    {ASK_TAKE_BAG_OFF, "take bag off"}, {ASK_USE_ITEM, "use item"}, {ASK_TAKE_UPGRADE, "take upgrade"},
    {ASK_IMPROVE_ITEM, "improve item"}, {ASK_STOP_IMPROVING, "stop improving"}, {ASK_IMPROVE, "improve"},
    {ASK_DYE_NEW_OUTFIT, "dye new outfit"}, {ASK_ARENA_EQUIPMENT, "arena's equipment"},
    {ASK_ARENA_ORDER, "order for the arena"}, {ASK_MAP_LOADED, "map is loaded"},
    {ASK_CREATE_CHARACTER, "create character"}, {ASK_HIRE, "hire"}, {ASK_INVITE_PLAYER, "invite player"},
    {ASK_INVITE_BY_NAME, "invite by name"}, {ASK_LEAVE_PARTY, "leave party"}, {ASK_STAY, "stay here"},
    {ASK_BEGIN_MISSION, "begin mission"}, {ASK_DISMISS_HIRELING, "dismiss hireling"},
    {ASK_DISMISS_PLAYER, "dismiss player"}, {ASK_SEARCH, "look for players"}, {ASK_SEARCH_END, "look no longer"},
    {ASK_SEARCH_ASK, "ask or accept"}, {ASK_SEARCH_TAKE_BACK, "take back"}, {ASK_SEARCH_OTHER, "look for other"},
    {ASK_MODE, "mode"}, {ASK_GO_HALL, "go to the hall"}, {ASK_TRAVEL, "travel"}, {ASK_TRAVEL_BACK, "travel back"},
    {ASK_INVITE_GUILD, "invite to guild"}, {ASK_DISMISS_MEMBER, "dismiss member"},
    {ASK_GUILD_MESSAGE, "guild's message"},
};
constexpr Name GAME_SENDS[] = {
    {MSG_TRADE_OVER, "trade is over"}, {MSG_TRADE_ANSWER, "trade's answer"}, {MSG_TRADE_BEGINS, "trade begins"},
    {MSG_PARTNER_GOLD, "partner's gold"}, {MSG_PARTNER_ITEM, "partner's item"},
    {MSG_PARTNER_STATE, "partner's state"}, {MSG_PARTNER_CHANGES, "partner changes"},
    {MSG_OFFER_LOCKED, "offer is locked"}, {MSG_TRADE_DONE, "trade is done"}, {MSG_END, "end"},
    {MSG_ASK_FRAME_TIME, "frame time?"}, {MSG_LATENCY, "latency"}, {MSG_ARENA_UPGRADE, "arena's upgrade"},
    {MSG_ARENA_UPGRADES_END, "arena upgrades end"}, {MSG_UNLOCKED_SKILL, "unlocked skill"},
    {MSG_UNLOCKED_SKILLS, "unlocked skills"}, {MSG_TIME_PASSES, "time passes"}, {MSG_TIME, "time"},
    {MSG_AGENT, "agent"}, {MSG_AGENT_GOES, "agent goes"}, {MSG_AGENT_EVENT, "agent event"},
    {MSG_AGENT_FLAGS, "agent's flags"}, {MSG_AGENT_STOPS, "agent stops"}, {MSG_AGENT_WALKS, "agent walks"},
    {MSG_AGENT_SPEED, "agent's speed"}, {MSG_RUN_SPEED, "speed of running"},
    {MSG_AGENT_PLACE, "agent's place"}, {MSG_AGENT_TURNS, "agent turns"}, {MSG_CALLED_TARGET, "called target"},
    {MSG_ATTACK_TIME, "time of an attack"}, {MSG_RANK_CHANGED, "rank was changed"},
    {MSG_TOURNAMENTS, "won in tournaments"},
    {MSG_ATTRIBUTES_BEGIN, "attributes begin"}, {MSG_FREE_POINTS, "free points"}, {MSG_ALL_RANKS, "all ranks"},
    {MSG_RANK, "rank"}, {MSG_AGENT_LEAVES, "agent leaves"}, {MSG_EFFECT_KEPT_UP, "upkeep begins"},
    {MSG_EFFECT_LET_GO, "upkeep ends"}, {MSG_LASTING_EFFECT, "lasting effect"},
    {MSG_TIMED_EFFECT, "effect with an end"}, {MSG_EFFECT_RENEWED, "effect is renewed"},
    {MSG_EFFECT_ENDS, "effect ends"}, {MSG_QUEST, "quest"}, {MSG_QUEST_COMPLETE, "quest is complete"},
    {MSG_QUEST_TEXTS, "quest's texts"}, {MSG_QUEST_REWARDS, "quest's rewards"},
    {MSG_UNPLACED_QUEST, "unplaced quest"}, {MSG_QUEST_MOVES, "quest moves"},
    {MSG_QUEST_GIVEN_UP, "quest is abandoned"}, {MSG_QUEST_FOLLOW, "quest to follow"},
    {MSG_QUEST_TASK, "quest's task"}, {MSG_CHARACTER, "character"}, {MSG_PLAYER_NAME, "player's name"},
    {MSG_PLAYER, "player"}, {MSG_TEXT, "text"}, {MSG_TEXT_TO_CHAT, "text of the chat"},
    {MSG_TEXT_FROM_AFAR, "text from afar"}, {MSG_TEXT_OF_PLAYER, "text of player"},
    {MSG_HERO_MODE, "how a hero fights"}, {MSG_HERO_TARGET, "whom a hero fights"}, {MSG_HERO_FLAG, "hero's flag"},
    {MSG_PARTY_FLAG, "party's flag"}, {MSG_SKILL_BEGINS, "skill begins"}, {MSG_SKILL_ENDS, "skill ends"},
    {MSG_SCREEN_EFFECT, "sight is blurred"}, {MSG_EQUIPMENT, "equipment"}, {MSG_EQUIPMENT_PIECE, "piece of equipment"},
    {MSG_PARTY_MODES, "modes of the party"}, {MSG_HIRELING_TO_CHOOSE, "hireling to choose"},
    {MSG_HERO_ALONG, "hero is along"}, {MSG_HERO_CHOOSE, "hero to choose"}, {MSG_HERO_NOT_ALONG, "hero is not along"},
    {MSG_ANSWER_TO_CHOOSE, "answer to choose"}, {MSG_SPEECH, "what is said"}, {MSG_SPEAKER, "who says it"},
    {MSG_SERVICE_OPENS, "service opens"}, {MSG_OFFERED, "what is offered"},
    {MSG_WHAT_VENDOR_PAYS, "what a vendor pays"}, {MSG_EXPLORED_CELLS, "explored cells"},
    {MSG_EXPLORED_SIZE, "explored size"}, {MSG_EXPLORED_CELL, "explored cell"}, {MSG_MARKER, "marker"},
    {MSG_PING_ON_COMPASS, "ping on the compass"}, {MSG_ALL_GOALS, "goals of all maps"},
    {MSG_MAP_GOALS, "map's goals"}, {MSG_MISSION_REWARDS, "mission's rewards"}, {MSG_MORALE, "morale"},
    {MSG_ENERGY_LIMIT, "energy limit"}, {MSG_AGENT_SPEAKS, "agent speaks"}, {MSG_PROPERTY, "property"},
    {MSG_ACTS_ON, "acts on somebody"}, {MSG_BAR_SHARE, "share of a bar"}, {MSG_HARM, "harm or healing"},
    {MSG_SHOWN_PROFESSIONS, "shown professions"}, {MSG_KNOWN_CHARACTER, "known character"},
    {MSG_SHOWN_CHARACTER, "shown character"},
    {MSG_OWN_NAME, "own name"}, {MSG_PET, "pet"}, {MSG_PET_LEAVES, "pet leaves"}, {MSG_PREFERENCES, "preferences"},
    {MSG_SECOND_PROFESSIONS, "second professions"}, {MSG_PROFESSIONS, "professions"}, {MSG_GOAL, "goal"},
    {MSG_GOAL_REACHED, "goal is reached"}, {MSG_SCORE_VALUES, "score values"}, {MSG_SCORES, "scores"},
    {MSG_SCORE_SAMPLE, "score sample"}, {MSG_SHOP_PRICE, "shop opens, price"}, {MSG_SELLER, "who sells"},
    {MSG_SHOP_OPENS, "shop opens"}, {MSG_DEAL_FAILED, "deal has failed"}, {MSG_OFFER_TWO, "offer of two"},
    {MSG_OFFER_ONE, "offer of one"}, {MSG_TRAINER_OPENS, "trainer opens"}, {MSG_DEAL_DONE, "deal is done"},
    {MSG_OFFER_MATERIALS, "offer of materials"}, {MSG_ADRENALINE_GROWS, "adrenaline grows"},
    {MSG_ADRENALINE, "adrenaline"}, {MSG_ADRENALINE_SPENT, "adrenaline is spent"},
    {MSG_SKILLS_CAPTURE, "skills to capture"}, {MSG_SECOND_LIST, "second list"},
    {MSG_SKILL_IN_SLOT, "skill in a slot"}, {MSG_SKILL_BAR, "skill bar"}, {MSG_LEARNT_SKILLS, "learnt skills"},
    {MSG_LEARNT_SKILL, "learnt skill"}, {MSG_TRAINER_SKILLS, "trainer's skills"},
    {MSG_UNLOCKING_OPENS, "unlocking opens"}, {MSG_SKILL_TAKEN, "skill was taken"},
    {MSG_SKILL_RECHARGES, "skill recharges"}, {MSG_SKILL_READY, "skill is ready"},
    {MSG_SKILL_DISABLED, "skill is disabled"}, {MSG_COUNTERS, "counters"}, {MSG_MOST_POINTS_1, "most points, first"},
    {MSG_MOST_POINTS_2, "most points, second"}, {MSG_MOST_POINTS_3, "most points, third"},
    {MSG_MOST_POINTS_4, "most points, fourth"}, {MSG_COUNTER_GROWS, "counter grows"},
    {MSG_SHOWN_EQUIPMENT, "shown equipment"}, {MSG_STATE_AGENT, "state of an agent"},
    {MSG_FIGHT_STATE, "state in the fight"}, {MSG_OWN_GROUP, "own group"}, {MSG_TITLE_RANK, "title's rank"},
    {MSG_WORN_TITLE, "title that is worn"}, {MSG_TITLE_POINTS, "title's points"}, {MSG_TITLE, "title"},
    {MSG_ITEM_PRICE, "item's price"}, {MSG_BUILD_GOES, "build goes"}, {MSG_VOTES_SKIP, "votes to skip"},
    {MSG_VOTES_ARE_SHOWN, "votes are shown"}, {MSG_CINEMATIC_BEGINS, "cinematic begins"},
    {MSG_CINEMATIC_ENDS, "cinematic ends"}, {MSG_CINEMATIC_SCRIPT, "cinematic's script"},
    {MSG_GADGET_DEFINITION, "gadget definition"}, {MSG_GADGET_NAME, "gadget's name"},
    {MSG_ALLIED_GUILD, "allied guild"}, {MSG_ALLIED_GUILD_LEAVES, "allied guild leaves"},
    {MSG_OWN_GUILD, "own guild"}, {MSG_NO_GUILD, "no guild"}, {MSG_GUILD_PLACE, "place of a guild"},
    {MSG_GUILDS_END, "guilds end"}, {MSG_OWN_RANK, "own rank"}, {MSG_GUILD_HISTORY, "guild's history"},
    {MSG_GUILD, "guild"}, {MSG_GUILD_FACTION, "guild's faction"}, {MSG_GUILD_INVITATION, "guild invitation"},
    {MSG_INVITATION_ENDS, "invitation ends"}, {MSG_GUILD_MEMBER, "guild's member"},
    {MSG_MEMBER_LEAVES, "member leaves"}, {MSG_MEMBER_CHANGE, "member to change"},
    {MSG_MEMBER_CHANGED, "member is changed"}, {MSG_MEMBER_ONLINE, "member is online"},
    {MSG_MEMBER_RANK, "member's rank"}, {MSG_GUILD_MESSAGE, "guild's message"}, {MSG_GUILDS_BEGIN, "guilds begin"},
    {MSG_GUILD_ANSWER, "guild's answer"}, {MSG_GUILD_HALL, "where the hall is"}, {MSG_BOOK_OPENS, "book opens"},
    {MSG_BOOK_PAGE, "book's page"}, {MSG_ITEM_CUSTOMIZED, "item is customized"}, {MSG_ITEM_PLACE, "item's place"},
    {MSG_BAG, "bag"}, {MSG_GOLD_GROWS, "gold grows"}, {MSG_ITEM_TAKEN_AWAY, "item is taken away"},
    {MSG_OWN_INVENTORY, "own inventory"}, {MSG_BAG_GONE, "bag is gone"}, {MSG_HELM_HIDDEN, "helm is hidden"},
    {MSG_BAG_MOVES, "bag moves"}, {MSG_WEAPON_SET, "weapon set"}, {MSG_WEAPON_SET_IN_USE, "weapon set in use"},
    {MSG_BAG_SIZE, "bag's size"}, {MSG_ITEM_NEW_PLACE, "item's new place"},
    {MSG_BAGS_ARE_EXCHANGED, "bags are exchanged"}, {MSG_STORED_GOLD_GROWS, "stored gold grows"},
    {MSG_BAG_EMPTIED, "bag is emptied"}, {MSG_GOLD_SHRINKS, "gold shrinks"},
    {MSG_STORED_GOLD_SHRINKS, "stored gold shrinks"}, {MSG_HELM_SHOWN, "helm is shown"},
    {MSG_ITEMS_CHANGE_PLACES, "items change places"}, {MSG_TOME_OPENS, "tome opens"}, {MSG_ITEM_LOOK, "item's look"},
    {MSG_ITEM_GONE, "item is gone"}, {MSG_ITEM_QUANTITY, "item's quantity"}, {MSG_ITEM_DYE, "item's dye"},
    {MSG_ARENA_EQUIPMENT, "arena's equipment"}, {MSG_ITEM_SUCCESSOR, "item's successor"},
    {MSG_ITEM_BRIEFLY, "item, briefly"}, {MSG_ITEM, "item"}, {MSG_SALVAGE_OPENS, "salvage opens"},
    {MSG_SALVAGE_STOPPED, "salvage is stopped"}, {MSG_SALVAGE_ENDS, "salvage ends"},
    {MSG_MATERIALS_ARE_WON, "materials salvaged"}, {MSG_PART_WON, "part salvaged"},
    {MSG_ITEM_IMPROVED, "item is improved"}, {MSG_IMPROVING_OPENS, "improving opens"},
    {MSG_IMPROVING_ENDS, "improving ends"}, {MSG_IMPROVING_AGREED, "improving is agreed"},
    {MSG_INSTANCE_FLAGS, "instance flags"}, {MSG_TOURNAMENT_ENTRY, "tournament entry"},
    {MSG_ENTRY_REMOVED, "entry is removed"}, {MSG_NOTICE, "notice"}, {MSG_CAMPAIGNS, "campaigns"},
    {MSG_CLOCK_REMOVED, "clock is removed"}, {MSG_CLOCK_RUNS, "clock runs"}, {MSG_MISSION_EVENT, "mission event"},
    {MSG_CLOCK_LIMIT, "clock's limit"}, {MSG_CLOCK_SHOWN, "clock is shown"}, {MSG_CLOCK_STOPS, "clock stops"},
    {MSG_NEW_CHARACTER, "new character"}, {MSG_CREATION_ENDS, "creation ends"},
    {MSG_CREATION_BEGINS, "creation begins"}, {MSG_NAME_REFUSED, "name is refused"}, {MSG_FEAT, "feat"},
    {MSG_FEATS_ARE_TOLD, "feats end"}, {MSG_LOAD_MAP, "load map"}, {MSG_INSTANCE, "instance"},
    {MSG_MATCHES_ARE_TOLD, "matches end"}, {MSG_TEAMS, "teams"}, {MSG_PROGRESS_BAR, "progress bar"},
    {MSG_PROGRESS_BAR_GOES, "progress bar goes"}, {MSG_PROGRESS, "progress"},
    {MSG_TIMER_COUNTS_UP, "timer counts up"}, {MSG_TIMER_COUNTS_DOWN, "timer counts down"},
    {MSG_TIMER_STOPS, "timer stops"}, {MSG_TEAM_PARTY, "team's party"}, {MSG_TEAM_GUILD, "team's guild"},
    {MSG_TEXT_NOTICE, "text of a notice"}, {MSG_WANTS_SUMMARY, "summary is wanted"}, {MSG_OWN_PARTY, "own party"},
    {MSG_NOBODY_WAITS, "nobody waits"}, {MSG_PARTY_CANNOT_ENTER, "party cannot enter"},
    {MSG_PARTY_WAITS, "party waits"}, {MSG_LEADER_PARTY, "leader of the party"},
    {MSG_HIRELING_JOINS, "hireling joins"}, {MSG_HIRELING_LEAVES, "hireling leaves"},
    {MSG_NO_HIRELINGS, "no hirelings"}, {MSG_HERO_JOINS, "hero joins"}, {MSG_HERO_LEAVES, "hero leaves"},
    {MSG_INVITED_BY_PARTY, "invited by a party"}, {MSG_INVITED_NO_MORE, "invited no more"},
    {MSG_PARTY_MODE, "party's mode"}, {MSG_PLAYER_JOINS, "player joins"}, {MSG_PLAYER_LEAVES, "player leaves"},
    {MSG_PLAYER_IS_READY, "player is ready"}, {MSG_PARTY, "party"}, {MSG_PARTY_MAY_GO, "party may go"},
    {MSG_PARTIES_ARE_TOLD, "parties end"},
    {MSG_PARTY_WAITS_FOR, "party status"}, {MSG_ASKS_JOIN, "asks to join"},
    {MSG_ASKS_NO_LONGER, "asks no longer"}, {MSG_LISTING, "party listing"}, {MSG_LISTING_ENDS, "listing ends"},
    {MSG_OWN_LISTING, "own listing"}, {MSG_LISTING_SIZE, "listing's size"}, {MSG_LISTING_WANTS, "listing's category"},
};

constexpr u32 SECRET_CODES[] = {31, 36, 50, 51, 54};    // to the auth server: passwords, cards, answers

class Describer {
public:
    explicit Describer(const u32* at) : m_at(at) {}

    std::string Fields(std::span<const u32> fields) {
        std::string text;
        for (size_t i = 0; i < fields.size(); ++i) {
            text += text.empty() ? "" : ", ";
            if (MsgFieldType(fields[i]) == MsgType::Rows)
                return text + Rows(fields.subspan(i + 1));
            if (MsgFieldType(fields[i]) == MsgType::Count) {
                text += List(fields[i]);
                ++i;
            } else {
                text += One(fields[i]);
            }
        }
        return text;
    }

private:
    std::string Floats(u32 count) {
        std::string text;
        for (u32 i = 0; i < count; ++i)
            text += StrFormat(i ? ", %g" : "%g", f64(std::bit_cast<f32>(*m_at++)));
        return text;
    }

    std::string One(u32 field) {
        const u32 maximum = MsgFieldMaximum(field);
        switch (MsgFieldType(field)) {
        case MsgType::Word:
            return MsgFieldElement(field) == 1 ? Floats(1) : StrFormat("%u", *m_at++);
        case MsgType::Integer:
            return field == MsgFloatBits::Codes[0] ? Floats(1) : StrFormat("%u", *m_at++);
        case MsgType::TwoWords:
            return Floats(2);
        case MsgType::ThreeWords:
            return Floats(3);
        case MsgType::Blob:
        case MsgType::Blob9:
            m_at += maximum / 4;
            return StrFormat("<%u bytes>", maximum);
        case MsgType::Text: {
            auto text = reinterpret_cast<const char16_t*>(m_at);
            m_at += maximum / 2;
            if (text[0] & WORD_BIT_MORE && text[1] && !text[2])         // one of the content's, by its number
                return StrFormat("text %u", ((text[0] & ~WORD_BIT_MORE) - WORD_VALUE_BASE) * WORD_VALUE_RANGE +
                                                text[1] - WORD_VALUE_BASE);
            return "\"" + StrToUtf8(text) + "\"";
        }
        default:
            return StrFormat("%u", *m_at++);
        }
    }

    std::string List(u32 count) {
        const u32 present = *m_at++, element = MsgFieldElement(count);
        const u32* const elements = m_at;
        m_at += MsgFieldMaximum(count) * element / 4;
        if (element == 1)
            return StrFormat("<%u bytes>", present);
        std::string text = "[";
        for (u32 i = 0; i < present; ++i) {
            const u32 value = element == 4 ? elements[i] : reinterpret_cast<const u16*>(elements)[i];
            text += StrFormat(i ? ", %u" : "%u", value);
        }
        return text + "]";
    }

    std::string Rows(std::span<const u32> fields) {
        std::string text = "[";
        for (u32 rows = *m_at++; rows; --rows)
            text += "(" + Fields(fields) + ")";
        return text + "]";
    }

    const u32* m_at;
};

}  // namespace

const char* ServerNameMessage(const char* server, char direction, u32 code) {
    const bool isAuth = std::string_view(server) == "auth";
    const std::span<const Name> gets = isAuth ? std::span<const Name>(AUTH_GETS) : GAME_GETS;
    const std::span<const Name> sends = isAuth ? std::span<const Name>(AUTH_SENDS) : GAME_SENDS;
    const auto names = direction == '<' ? gets : sends;
    const auto known = std::ranges::find(names, code, &Name::code);
    return known != names.end() ? known->text : "";
}

std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record) {
    const u32 code = record[0];
    const bool isSecret =
        direction == '<' && std::string_view(server) == "auth" && std::ranges::count(SECRET_CODES, code);
    const std::string fields = isSecret ? "..." : Describer(record + 1).Fields(format.Fields());
    return ServerDescribe(server, direction, code, ServerNameMessage(server, direction, code), fields);
}

std::string ServerDescribe(const char* server, char direction, u32 code, const char* name, const std::string& fields) {
    return StrFormat("%s %c %3u %-20s%s", server, std::string(1, direction).c_str(), code, name, fields.c_str());
}
