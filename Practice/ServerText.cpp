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
    {REQUEST_START_TRADE, "begin a trade"},
    {REQUEST_END_TRADE, "end the trade"},
    {REQUEST_ADD_TRADE_ITEM, "offer an item"},
    {REQUEST_SUBMIT_TRADE_OFFER, "submit the offer"},
    {REQUEST_RETRACT_TRADE_ACCEPT, "disagree"},
    {REQUEST_REMOVE_TRADE_ITEM, "take an item back"},
    {REQUEST_RETRACT_TRADE_OFFER, "take the offer back"},
    {REQUEST_ACCEPT_TRADE, "agree"},
    {REQUEST_LEAVE_GAME, "leave"},
    {REQUEST_REPORT_FRAME_TIME, "frame time"},
    {REQUEST_LOWER_RANK, "rank down"},
    {REQUEST_RAISE_RANK, "rank up"},
    {REQUEST_SET_ALL_RANKS, "all ranks"},
    {REQUEST_ABANDON_QUEST, "abandon quest"},
    {REQUEST_QUEST_TEXTS, "quest's texts?"},
    {REQUEST_CLEAR_CURRENT_QUEST, "follow no quest"},
    {REQUEST_SET_CURRENT_QUEST, "follow quest"},
    {REQUEST_HERO_MODE, "how a hero fights"},
    {REQUEST_HERO_TARGET, "whom a hero fights"},
    {REQUEST_HERO_DROP_BUNDLE, "hero drops his load"},
    {REQUEST_HERO_TOGGLE_SKILL, "hero's own skill"},
    {REQUEST_HERO_FLAG, "hero's flag"},
    {REQUEST_PARTY_FLAG, "party's flag"},
    {REQUEST_HERO_USE_SKILL, "hero's skill now"},
    {REQUEST_ADD_HERO, "hero joins"},
    {REQUEST_REMOVE_HERO, "hero leaves"},
    {REQUEST_GUIDED_CAMERA, "guided camera"},
    {REQUEST_ANNOUNCE_BUFF, "tell effect"},
    {REQUEST_ANNOUNCE_EFFECT, "tell effect"},
    {REQUEST_ANNOUNCE_TARGET, "tell target"},
    {REQUEST_ANNOUNCE_SKILL, "tell skill"},
    {REQUEST_ANNOUNCE_WEAPONS, "tell weapons"},
    {REQUEST_ATTACK, "attack"},
    {REQUEST_ATTACK_WITH_SKILL, "attack with skill"},
    {REQUEST_CANCEL, "cancel"},
    {REQUEST_END_EFFECT, "end effect"},
    {REQUEST_DRAWING, "drawing"},
    {REQUEST_DROP_ITEM, "drop item"},
    {REQUEST_DROP_BUNDLE, "drop bundle"},
    {REQUEST_DROP_GOLD, "drop gold"},
    {REQUEST_EQUIP, "equip"},
    {REQUEST_EQUIP_HERO, "hero equips"},
    {REQUEST_WEAPON_SET, "weapon set"},
    {REQUEST_FOLLOW, "follow"},
    {REQUEST_TALK, "talk"},
    {REQUEST_ANSWER, "answer"},
    {REQUEST_WALK_DIRECTION, "walk along"},
    {REQUEST_WALK, "walk to"},
    {REQUEST_PICK_UP, "pick up"},
    {REQUEST_TURN, "turn"},
    {REQUEST_SET_SECONDARY_PROFESSION, "second profession"},
    {REQUEST_PREFERENCES, "preferences"},
    {REQUEST_USE_SKILL, "use skill"},
    {REQUEST_STOP, "stop"},
    {REQUEST_VENDOR_DEAL, "buy or sell"},
    {REQUEST_VENDOR_DEAL_QUANTITIES, "buy or sell some"},
    {REQUEST_UNEQUIP, "unequip"},
    {REQUEST_UNEQUIP_HERO, "hero unequips"},
    {REQUEST_USE_GADGET, "use gadget"},
    {REQUEST_CHANGE_HAIR_STYLE, "new look"},
    {REQUEST_SET_EQUIPMENT_VISIBILITY, "shown equipment"},
    {REQUEST_WEAR_TITLE, "wear title"},
    {REQUEST_REMOVE_TITLE, "wear no title"},
    {REQUEST_SKILL_TO_SLOT, "skill for a place"},
    {REQUEST_SKILL_BAR, "skill bar"},
    {REQUEST_SWAP_SKILLS, "skills swap places"},
    {REQUEST_MOVE_SKILL, "skill moves"},
    {REQUEST_NEW_PROFESSION, "new profession"},
    {REQUEST_CHAT, "chat"},
    {REQUEST_ADD_TO_BOOK, "fill book"},
    {REQUEST_TAKE_FROM_BOOK, "take from book"},
    {REQUEST_DESTROY_ITEM, "destroy item"},
    {REQUEST_DYE_ITEM, "dye item"},
    {REQUEST_EQUIP_BAG, "use as bag"},
    {REQUEST_USE_KIT, "use kit"},
    {REQUEST_LEARN_FROM_TOME, "learn from tome"},
    {REQUEST_MOVE_ITEM, "move item"},
    {REQUEST_ACCEPT_FOUND_ITEMS, "take all finds"},
    {REQUEST_SWAP_BAGS, "bags change places"},
    {REQUEST_SPLIT_STACK, "split stack"},
    {REQUEST_SALVAGE, "salvage"},
    {REQUEST_CANCEL_SALVAGE, "stop salvage"},
    {REQUEST_CONFIRM_SALVAGE, "salvage anyway"},
    {REQUEST_SALVAGE_MATERIALS, "take materials"},
    {REQUEST_SALVAGE_COMPONENT, "take part"},
    {REQUEST_STORE_GOLD, "share gold"},
    {REQUEST_UNEQUIP_BAG, "take bag off"},
    {REQUEST_USE_ITEM, "use item"},
    {REQUEST_CHOOSE_UPGRADE, "take upgrade"},
    {REQUEST_START_UPGRADE, "improve item"},
    {REQUEST_CANCEL_UPGRADE, "stop improving"},
    {REQUEST_CONFIRM_UPGRADE, "improve"},
    {REQUEST_DYE_CREATION_ITEM, "dye new outfit"},
    {REQUEST_GET_PVP_EQUIPMENT, "arena's equipment"},
    {REQUEST_SET_PVP_EQUIPMENT, "order for the arena"},
    {REQUEST_MAP_LOADED, "map is loaded"},
    {REQUEST_CREATE_CHARACTER, "create character"},
    {REQUEST_ADD_HIRELING, "hire"},
    {REQUEST_INVITE_PLAYER, "invite player"},
    {REQUEST_INVITE_BY_NAME, "invite by name"},
    {REQUEST_LEAVE_PARTY, "leave party"},
    {REQUEST_CANCEL_ENTRY, "stay here"},
    {REQUEST_ENTER_MISSION, "begin mission"},
    {REQUEST_REMOVE_HIRELING, "dismiss hireling"},
    {REQUEST_REMOVE_PLAYER, "dismiss player"},
    {REQUEST_SEARCH_ADVERTISE, "look for players"},
    {REQUEST_SEARCH_REMOVE, "look no longer"},
    {REQUEST_SEARCH_ACCEPT, "ask or accept"},
    {REQUEST_SEARCH_DECLINE, "take back"},
    {REQUEST_SEARCH_SET_TYPE, "look for other"},
    {REQUEST_SET_PARTY_MODE, "mode"},
    {REQUEST_TRAVEL_TO_HALL, "go to the hall"},
    {REQUEST_TRAVEL, "travel"},
    {REQUEST_TRAVEL_BACK, "travel back"},
    {REQUEST_INVITE_GUILD, "invite to guild"},
    {REQUEST_REMOVE_GUILD_MEMBER, "dismiss member"},
    {REQUEST_SET_GUILD_MOTD, "guild's message"},
};
constexpr Name GAME_SENDS[] = {
    {MSG_TRADE_ENDED, "trade is over"}, {MSG_TRADE_ANSWER, "trade's answer"}, {MSG_TRADE_STARTED, "trade begins"},
    {MSG_PARTNER_GOLD, "partner's gold"}, {MSG_PARTNER_ITEM, "partner's item"},
    {MSG_PARTNER_STATE, "partner's state"}, {MSG_PARTNER_OFFER_CHANGED, "partner changes"},
    {MSG_OFFER_LOCKED, "offer is locked"}, {MSG_TRADE_DONE, "trade is done"}, {MSG_END, "end"},
    {MSG_REQUEST_FRAME_TIME, "frame time?"}, {MSG_LATENCY, "latency"}, {MSG_ARENA_UPGRADE, "arena's upgrade"},
    {MSG_ARENA_UPGRADES_END, "arena upgrades end"}, {MSG_UNLOCKED_SKILL, "unlocked skill"},
    {MSG_UNLOCKED_SKILLS, "unlocked skills"}, {MSG_TICK, "time passes"}, {MSG_TIME, "time"},
    {MSG_AGENT, "agent"}, {MSG_AGENT_REMOVED, "agent goes"}, {MSG_AGENT_EVENT, "agent event"},
    {MSG_AGENT_FLAGS, "agent's flags"}, {MSG_AGENT_STOPPED, "agent stops"}, {MSG_AGENT_WALK, "agent walks"},
    {MSG_AGENT_SPEED, "agent's speed"}, {MSG_RUN_SPEED, "speed of running"},
    {MSG_AGENT_POSITION, "agent's place"}, {MSG_AGENT_TURN, "agent turns"}, {MSG_CALLED_TARGET, "called target"},
    {MSG_ATTACK_TIME, "time of an attack"}, {MSG_RANK_CHANGED, "rank was changed"},
    {MSG_TOURNAMENTS, "won in tournaments"},
    {MSG_ATTRIBUTES_BEGIN, "attributes begin"}, {MSG_FREE_POINTS, "free points"}, {MSG_ALL_RANKS, "all ranks"},
    {MSG_RANK, "rank"}, {MSG_AGENT_LEFT_GAME, "agent leaves"}, {MSG_UPKEEP_ADDED, "upkeep begins"},
    {MSG_UPKEEP_REMOVED, "upkeep ends"}, {MSG_BUFF_ADDED, "lasting effect"},
    {MSG_TIMED_BUFF_ADDED, "effect with an end"}, {MSG_BUFF_RENEWED, "effect is renewed"},
    {MSG_BUFF_REMOVED, "effect ends"}, {MSG_QUEST, "quest"}, {MSG_QUEST_COMPLETE, "quest is complete"},
    {MSG_QUEST_TEXTS, "quest's texts"}, {MSG_QUEST_REWARDS, "quest's rewards"},
    {MSG_UNPLACED_QUEST, "unplaced quest"}, {MSG_QUEST_MARKER_MOVED, "quest moves"},
    {MSG_QUEST_REMOVED, "quest is abandoned"}, {MSG_QUEST_CURRENT, "quest to follow"},
    {MSG_QUEST_OBJECTIVE, "quest's task"}, {MSG_CHARACTER, "character"}, {MSG_PLAYER_NAME, "player's name"},
    {MSG_PLAYER, "player"}, {MSG_TEXT, "text"}, {MSG_TEXT_IS_CHAT_LINE, "text of the chat"},
    {MSG_TEXT_FROM_NAME, "text from afar"}, {MSG_TEXT_FROM_PLAYER, "text of player"},
    {MSG_HERO_MODE, "how a hero fights"}, {MSG_HERO_TARGET, "whom a hero fights"}, {MSG_HERO_FLAG, "hero's flag"},
    {MSG_PARTY_FLAG, "party's flag"}, {MSG_SKILL_ACTIVATED, "skill begins"}, {MSG_SKILL_ACTIVATION_ENDED, "skill ends"},
    {MSG_SCREEN_EFFECT, "sight is blurred"}, {MSG_EQUIPMENT, "equipment"}, {MSG_EQUIPMENT_PIECE, "piece of equipment"},
    {MSG_PARTY_MODES, "modes of the party"}, {MSG_HIRELING_AVAILABLE, "hireling to choose"},
    {MSG_HERO_ACTIVATED, "hero is along"}, {MSG_HERO_AVAILABLE, "hero to choose"},
    {MSG_HERO_DEACTIVATED, "hero is not along"},
    {MSG_DIALOG_ANSWER, "answer to choose"}, {MSG_SPEECH, "what is said"}, {MSG_SPEAKER, "who says it"},
    {MSG_SERVICE_OPENED, "service opens"}, {MSG_FIRST_LIST, "what is offered"},
    {MSG_VENDOR_PRICES, "what a vendor pays"}, {MSG_EXPLORED_CELLS, "explored cells"},
    {MSG_EXPLORED_SIZE, "explored size"}, {MSG_EXPLORED_CELL, "explored cell"}, {MSG_MARKER, "marker"},
    {MSG_COMPASS_PING, "ping on the compass"}, {MSG_MAP_SETS, "goals of all maps"},
    {MSG_MAP_COMPLETION, "map's goals"}, {MSG_MISSION_REWARDS, "mission's rewards"}, {MSG_MORALE, "morale"},
    {MSG_ENERGY_LIMIT, "energy limit"}, {MSG_AGENT_SPEAKS, "agent speaks"}, {MSG_PROPERTY, "property"},
    {MSG_PROPERTY_WITH_TARGET, "acts on somebody"}, {MSG_FLOAT_PROPERTY, "share of a bar"},
    {MSG_FLOAT_PROPERTY_WITH_TARGET, "harm or healing"},
    {MSG_SHOWN_PROFESSIONS, "shown professions"}, {MSG_KNOWN_CHARACTER, "known character"},
    {MSG_SHOWN_CHARACTER, "shown character"},
    {MSG_OWN_NAME, "own name"}, {MSG_PET, "pet"}, {MSG_PET_REMOVED, "pet leaves"}, {MSG_PREFERENCES, "preferences"},
    {MSG_SECOND_PROFESSIONS, "second professions"}, {MSG_PROFESSIONS, "professions"}, {MSG_OBJECTIVE, "goal"},
    {MSG_OBJECTIVE_DONE, "goal is reached"}, {MSG_SCORE_VALUES, "score values"}, {MSG_SCORES, "scores"},
    {MSG_SCORE_SAMPLE, "score sample"}, {MSG_OFFER_PRICE, "shop opens, price"}, {MSG_OFFER_VENDOR, "who sells"},
    {MSG_OFFER_ITEMS, "shop opens"}, {MSG_DEAL_FAILED, "deal has failed"}, {MSG_OFFER_TWO, "offer of two"},
    {MSG_OFFER_ONE, "offer of one"}, {MSG_OFFER_SKILLS, "trainer opens"}, {MSG_DEAL_DONE, "deal is done"},
    {MSG_OFFER_MATERIALS, "offer of materials"}, {MSG_ADRENALINE_GAINED, "adrenaline grows"},
    {MSG_ADRENALINE, "adrenaline"}, {MSG_ADRENALINE_SPENT, "adrenaline is spent"},
    {MSG_SKILLS_CAPTURE, "skills to capture"}, {MSG_SECOND_LIST, "second list"},
    {MSG_SKILL_IN_SLOT, "skill in a slot"}, {MSG_SKILL_BAR, "skill bar"}, {MSG_LEARNT_SKILLS, "learnt skills"},
    {MSG_LEARNT_SKILL, "learnt skill"}, {MSG_TRAINER_SKILLS, "trainer's skills"},
    {MSG_OFFER_UNLOCKS, "unlocking opens"}, {MSG_SKILL_PENDING_ENDED, "skill was taken"},
    {MSG_SKILL_RECHARGE, "skill recharges"}, {MSG_SKILL_READY, "skill is ready"},
    {MSG_SKILL_DISABLED, "skill is disabled"}, {MSG_COUNTERS, "counters"},
    {MSG_FACTION_MAXIMUM_1, "most points, first"},
    {MSG_FACTION_MAXIMUM_2, "most points, second"}, {MSG_FACTION_MAXIMUM_3, "most points, third"},
    {MSG_FACTION_MAXIMUM_4, "most points, fourth"}, {MSG_COUNTER_CHANGED, "counter grows"},
    {MSG_SHOWN_EQUIPMENT, "shown equipment"}, {MSG_AGENT_STATE, "state of an agent"},
    {MSG_COMBAT_STATE, "state in the fight"}, {MSG_OWN_GROUP, "own group"}, {MSG_TITLE_RANK, "title's rank"},
    {MSG_WORN_TITLE, "title that is worn"}, {MSG_TITLE_POINTS, "title's points"}, {MSG_TITLE, "title"},
    {MSG_ITEM_PRICE, "item's price"}, {MSG_BUILD_REMOVED, "build goes"}, {MSG_VOTES_SKIP, "votes to skip"},
    {MSG_VOTES_SHOWN, "votes are shown"}, {MSG_CINEMATIC_STARTED, "cinematic begins"},
    {MSG_CINEMATIC_ENDED, "cinematic ends"}, {MSG_CINEMATIC_SCRIPT, "cinematic's script"},
    {MSG_GADGET_DEFINITION, "gadget definition"}, {MSG_GADGET_NAME, "gadget's name"},
    {MSG_ALLIED_GUILD, "allied guild"}, {MSG_ALLIED_GUILD_LEFT, "allied guild leaves"},
    {MSG_OWN_GUILD, "own guild"}, {MSG_NO_GUILD, "no guild"}, {MSG_GUILD_TOWN, "place of a guild"},
    {MSG_GUILD_DATA_END, "guilds end"}, {MSG_OWN_RANK, "own rank"}, {MSG_GUILD_HISTORY, "guild's history"},
    {MSG_GUILD, "guild"}, {MSG_GUILD_FACTION, "guild's faction"}, {MSG_GUILD_INVITATION, "guild invitation"},
    {MSG_GUILD_INVITATION_ENDED, "invitation ends"}, {MSG_GUILD_MEMBER, "guild's member"},
    {MSG_GUILD_MEMBER_LEFT, "member leaves"}, {MSG_GUILD_MEMBER_CHANGE_BEGIN, "member to change"},
    {MSG_GUILD_MEMBER_CHANGE_END, "member is changed"}, {MSG_GUILD_MEMBER_ONLINE, "member is online"},
    {MSG_GUILD_MEMBER_RANK, "member's rank"}, {MSG_GUILD_MOTD, "guild's message"},
    {MSG_GUILD_DATA_BEGIN, "guilds begin"},
    {MSG_GUILD_RESULT, "guild's answer"}, {MSG_GUILD_HALL, "where the hall is"}, {MSG_BOOK_OPENED, "book opens"},
    {MSG_BOOK_PAGE, "book's page"}, {MSG_ITEM_CUSTOMIZED, "item is customized"}, {MSG_ITEM_SLOT, "item's place"},
    {MSG_BAG, "bag"}, {MSG_GOLD_GAINED, "gold grows"}, {MSG_ITEM_TAKEN, "item is taken away"},
    {MSG_OWN_INVENTORY, "own inventory"}, {MSG_BAG_REMOVED, "bag is gone"}, {MSG_HELM_HIDDEN, "helm is hidden"},
    {MSG_BAG_MOVED, "bag moves"}, {MSG_WEAPON_SET, "weapon set"}, {MSG_WEAPON_SET_CHOSEN, "weapon set in use"},
    {MSG_BAG_SIZE, "bag's size"}, {MSG_ITEM_NEW_SLOT, "item's new place"},
    {MSG_BAGS_SWAPPED, "bags are exchanged"}, {MSG_STORED_GOLD_GAINED, "stored gold grows"},
    {MSG_BAG_EMPTIED, "bag is emptied"}, {MSG_GOLD_LOST, "gold shrinks"},
    {MSG_STORED_GOLD_LOST, "stored gold shrinks"}, {MSG_HELM_SHOWN, "helm is shown"},
    {MSG_ITEMS_SWAPPED, "items change places"}, {MSG_TOME_OPENED, "tome opens"}, {MSG_ITEM_APPEARANCE, "item's look"},
    {MSG_ITEM_REMOVED, "item is gone"}, {MSG_ITEM_QUANTITY, "item's quantity"}, {MSG_ITEM_DYE, "item's dye"},
    {MSG_ARENA_EQUIPMENT, "arena's equipment"}, {MSG_ITEM_REPLACED, "item's successor"},
    {MSG_ITEM_WITHOUT_DETAILS, "item, briefly"}, {MSG_ITEM, "item"}, {MSG_SALVAGE_OFFER, "salvage opens"},
    {MSG_SALVAGE_CANCELLED, "salvage is stopped"}, {MSG_SALVAGE_ENDED, "salvage ends"},
    {MSG_SALVAGED_MATERIALS, "materials salvaged"}, {MSG_SALVAGED_COMPONENT, "part salvaged"},
    {MSG_UPGRADE_APPLIED, "item is improved"}, {MSG_UPGRADE_OPENED, "improving opens"},
    {MSG_UPGRADE_CLOSED, "improving ends"}, {MSG_UPGRADE_ACCEPTED, "improving is agreed"},
    {MSG_INSTANCE_FLAGS, "instance flags"}, {MSG_TOURNAMENT_ENTRY, "tournament entry"},
    {MSG_ENTRY_REMOVED, "entry is removed"}, {MSG_NOTICE, "notice"}, {MSG_CAMPAIGNS, "campaigns"},
    {MSG_CLOCK_REMOVED, "clock is removed"}, {MSG_CLOCK_STARTED, "clock runs"}, {MSG_MISSION_EVENT, "mission event"},
    {MSG_CLOCK_LIMIT, "clock's limit"}, {MSG_CLOCK_SHOWN, "clock is shown"}, {MSG_CLOCK_STOPPED, "clock stops"},
    {MSG_CHARACTER_CREATED, "new character"}, {MSG_CREATION_ENDED, "creation ends"},
    {MSG_CREATION_READY, "creation begins"}, {MSG_NAME_REFUSED, "name is refused"}, {MSG_FEAT, "feat"},
    {MSG_FEATS_END, "feats end"}, {MSG_LOAD_MAP, "load map"}, {MSG_INSTANCE, "instance"},
    {MSG_MATCHES_END, "matches end"}, {MSG_TEAMS, "teams"}, {MSG_PROGRESS_BAR, "progress bar"},
    {MSG_PROGRESS_BAR_REMOVED, "progress bar goes"}, {MSG_PROGRESS, "progress"},
    {MSG_TIMER_UP, "timer counts up"}, {MSG_TIMER_DOWN, "timer counts down"},
    {MSG_TIMER_STOPPED, "timer stops"}, {MSG_TEAM_PARTY, "team's party"}, {MSG_TEAM_GUILD, "team's guild"},
    {MSG_TEXT_NOTICE, "text of a notice"}, {MSG_REQUEST_SUMMARY, "summary is wanted"}, {MSG_OWN_PARTY, "own party"},
    {MSG_ENTRY_CANCELLED, "nobody waits"}, {MSG_PARTY_CANNOT_ENTER, "party cannot enter"},
    {MSG_ENTRY_PENDING, "party waits"}, {MSG_PARTY_LEADERSHIP, "leader of the party"},
    {MSG_HIRELING_JOINED, "hireling joins"}, {MSG_HIRELING_LEFT, "hireling leaves"},
    {MSG_HIRELINGS_CLEARED, "no hirelings"}, {MSG_HERO_JOINED, "hero joins"}, {MSG_HERO_LEFT, "hero leaves"},
    {MSG_INVITED_BY_PARTY, "invited by a party"}, {MSG_INVITATION_ENDED, "invited no more"},
    {MSG_PARTY_MODE, "party's mode"}, {MSG_PLAYER_JOINED, "player joins"}, {MSG_PLAYER_LEFT, "player leaves"},
    {MSG_PLAYER_READY, "player is ready"}, {MSG_PARTY, "party"}, {MSG_PARTY_CAN_REDIRECT, "party may go"},
    {MSG_PARTIES_END, "parties end"},
    {MSG_PARTY_STATUS, "party status"},
    {MSG_SEARCH_REQUEST, "asks to join"},
    {MSG_SEARCH_REQUEST_ENDED, "asks no longer"},
    {MSG_LISTING, "party listing"},
    {MSG_LISTING_REMOVED, "listing ends"},
    {MSG_OWN_LISTING, "own listing"},
    {MSG_LISTING_SIZE, "listing's size"},
    {MSG_LISTING_CATEGORY, "listing's category"},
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
