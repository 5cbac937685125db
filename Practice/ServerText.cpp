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

// The names of the messages in the log, with fewer than 20 letters. A question mark at the end marks a request for
// data.
struct Name { u32 code; const char* text; };
constexpr Name AUTH_REQUESTS[] = {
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
constexpr Name AUTH_MESSAGES[] = {
    {1, "hello"}, {3, "result"}, {7, "character"}, {9, "game server"}, {17, "account"}, {20, "address state"},
    {22, "preferences"}, {23, "chat filter"}, {26, "district counts"}, {29, "prices end"}, {30, "total"},
    {31, "payment methods"}, {32, "friend"}, {34, "card cells"}, {35, "price"}, {36, "phone terms"},
};
constexpr Name GAME_REQUESTS[] = {
    {REQUEST_START_TRADE, "start trade"},
    {REQUEST_END_TRADE, "end trade"},
    {REQUEST_ADD_TRADE_ITEM, "add trade item"},
    {REQUEST_SUBMIT_TRADE_OFFER, "submit trade offer"},
    {REQUEST_RETRACT_TRADE_ACCEPT, "retract acceptance"},
    {REQUEST_REMOVE_TRADE_ITEM, "remove trade item"},
    {REQUEST_RETRACT_TRADE_OFFER, "retract trade offer"},
    {REQUEST_ACCEPT_TRADE, "accept trade"},
    {REQUEST_LEAVE_GAME, "leave"},
    {REQUEST_REPORT_FRAME_TIME, "frame time"},
    {REQUEST_LOWER_RANK, "lower rank"},
    {REQUEST_RAISE_RANK, "raise rank"},
    {REQUEST_SET_ALL_RANKS, "set all ranks"},
    {REQUEST_ABANDON_QUEST, "abandon quest"},
    {REQUEST_QUEST_TEXTS, "quest texts"},
    {REQUEST_CLEAR_CURRENT_QUEST, "clear current quest"},
    {REQUEST_SET_CURRENT_QUEST, "set current quest"},
    {REQUEST_HERO_MODE, "hero mode"},
    {REQUEST_HERO_TARGET, "hero target"},
    {REQUEST_HERO_DROP_BUNDLE, "hero drops bundle"},
    {REQUEST_HERO_TOGGLE_SKILL, "toggle hero skill"},
    {REQUEST_HERO_FLAG, "hero flag"},
    {REQUEST_PARTY_FLAG, "party flag"},
    {REQUEST_HERO_USE_SKILL, "use hero skill"},
    {REQUEST_ADD_HERO, "add hero"},
    {REQUEST_REMOVE_HERO, "remove hero"},
    {REQUEST_GUIDED_CAMERA, "guided camera"},
    {REQUEST_ANNOUNCE_BUFF, "announce buff"},
    {REQUEST_ANNOUNCE_EFFECT, "announce effect"},
    {REQUEST_ANNOUNCE_TARGET, "announce target"},
    {REQUEST_ANNOUNCE_SKILL, "announce skill"},
    {REQUEST_ANNOUNCE_WEAPONS, "announce weapons"},
    {REQUEST_ATTACK, "attack"},
    {REQUEST_ATTACK_WITH_SKILL, "attack with skill"},
    {REQUEST_CANCEL, "cancel"},
    {REQUEST_END_EFFECT, "end effect"},
    {REQUEST_DRAWING, "drawing"},
    {REQUEST_DROP_ITEM, "drop item"},
    {REQUEST_DROP_BUNDLE, "drop bundle"},
    {REQUEST_DROP_GOLD, "drop gold"},
    {REQUEST_EQUIP, "equip"},
    {REQUEST_EQUIP_HERO, "equip hero"},
    {REQUEST_WEAPON_SET, "weapon set"},
    {REQUEST_FOLLOW, "follow"},
    {REQUEST_TALK, "talk"},
    {REQUEST_ANSWER, "answer"},
    {REQUEST_WALK_DIRECTION, "walk direction"},
    {REQUEST_WALK, "walk"},
    {REQUEST_PICK_UP, "pick up"},
    {REQUEST_TURN, "turn"},
    {REQUEST_SET_SECONDARY_PROFESSION, "set 2nd profession"},
    {REQUEST_PREFERENCES, "preferences"},
    {REQUEST_USE_SKILL, "use skill"},
    {REQUEST_STOP, "stop"},
    {REQUEST_VENDOR_DEAL, "vendor deal"},
    {REQUEST_VENDOR_DEAL_QUANTITIES, "deal with quantity"},
    {REQUEST_UNEQUIP, "unequip"},
    {REQUEST_UNEQUIP_HERO, "unequip hero"},
    {REQUEST_USE_GADGET, "use gadget"},
    {REQUEST_CHANGE_HAIR_STYLE, "change hair style"},
    {REQUEST_SET_EQUIPMENT_VISIBILITY, "show equipment"},
    {REQUEST_WEAR_TITLE, "wear title"},
    {REQUEST_REMOVE_TITLE, "remove title"},
    {REQUEST_SKILL_TO_SLOT, "put skill in slot"},
    {REQUEST_SKILL_BAR, "skill bar"},
    {REQUEST_SWAP_SKILLS, "swap skills"},
    {REQUEST_MOVE_SKILL, "move skill"},
    {REQUEST_NEW_PROFESSION, "new profession"},
    {REQUEST_CHAT, "chat"},
    {REQUEST_ADD_TO_BOOK, "add to book"},
    {REQUEST_TAKE_FROM_BOOK, "take from book"},
    {REQUEST_DESTROY_ITEM, "destroy item"},
    {REQUEST_DYE_ITEM, "dye item"},
    {REQUEST_EQUIP_BAG, "equip bag"},
    {REQUEST_USE_KIT, "use kit"},
    {REQUEST_LEARN_FROM_TOME, "learn from tome"},
    {REQUEST_MOVE_ITEM, "move item"},
    {REQUEST_ACCEPT_FOUND_ITEMS, "accept found items"},
    {REQUEST_SWAP_BAGS, "swap bags"},
    {REQUEST_SPLIT_STACK, "split stack"},
    {REQUEST_SALVAGE, "salvage"},
    {REQUEST_CANCEL_SALVAGE, "cancel salvage"},
    {REQUEST_CONFIRM_SALVAGE, "confirm salvage"},
    {REQUEST_SALVAGE_MATERIALS, "salvage materials"},
    {REQUEST_SALVAGE_COMPONENT, "salvage component"},
    {REQUEST_STORE_GOLD, "store gold"},
    {REQUEST_UNEQUIP_BAG, "unequip bag"},
    {REQUEST_USE_ITEM, "use item"},
    {REQUEST_CHOOSE_UPGRADE, "choose upgrade"},
    {REQUEST_START_UPGRADE, "start upgrade"},
    {REQUEST_CANCEL_UPGRADE, "cancel upgrade"},
    {REQUEST_CONFIRM_UPGRADE, "confirm upgrade"},
    {REQUEST_DYE_CREATION_ITEM, "dye new outfit"},
    {REQUEST_GET_PVP_EQUIPMENT, "get PvP equipment"},
    {REQUEST_SET_PVP_EQUIPMENT, "set PvP equipment"},
    {REQUEST_MAP_LOADED, "map is loaded"},
    {REQUEST_CREATE_CHARACTER, "create character"},
    {REQUEST_ADD_HIRELING, "add hireling"},
    {REQUEST_INVITE_PLAYER, "invite player"},
    {REQUEST_INVITE_BY_NAME, "invite by name"},
    {REQUEST_LEAVE_PARTY, "leave party"},
    {REQUEST_CANCEL_ENTRY, "cancel entry"},
    {REQUEST_ENTER_MISSION, "enter mission"},
    {REQUEST_REMOVE_HIRELING, "remove hireling"},
    {REQUEST_REMOVE_PLAYER, "remove player"},
    {REQUEST_SEARCH_ADVERTISE, "advertise party"},
    {REQUEST_SEARCH_REMOVE, "remove advert"},
    {REQUEST_SEARCH_ACCEPT, "accept or ask"},
    {REQUEST_SEARCH_DECLINE, "decline to join"},
    {REQUEST_SEARCH_SET_TYPE, "set search type"},
    {REQUEST_SET_PARTY_MODE, "set party mode"},
    {REQUEST_TRAVEL_TO_HALL, "travel to hall"},
    {REQUEST_TRAVEL, "travel"},
    {REQUEST_TRAVEL_BACK, "travel back"},
    {REQUEST_INVITE_GUILD, "invite to guild"},
    {REQUEST_REMOVE_GUILD_MEMBER, "remove guild member"},
    {REQUEST_SET_GUILD_MOTD, "set guild message"},
};
constexpr Name GAME_MESSAGES[] = {
    {MSG_TRADE_ENDED, "trade ended"}, {MSG_TRADE_ANSWER, "trade answer"}, {MSG_TRADE_STARTED, "trade started"},
    {MSG_PARTNER_GOLD, "partner gold"}, {MSG_PARTNER_ITEM, "partner item"}, {MSG_PARTNER_STATE, "partner state"},
    {MSG_PARTNER_OFFER_CHANGED, "new partner offer"}, {MSG_OFFER_LOCKED, "offer locked"},
    {MSG_TRADE_DONE, "trade done"}, {MSG_END, "end"}, {MSG_REQUEST_FRAME_TIME, "frame time?"}, {MSG_LATENCY, "latency"},
    {MSG_ARENA_UPGRADE, "arena upgrade"}, {MSG_ARENA_UPGRADES_END, "arena upgrades end"},
    {MSG_UNLOCKED_SKILL, "unlocked skill"}, {MSG_UNLOCKED_SKILLS, "unlocked skills"}, {MSG_TICK, "tick"},
    {MSG_TIME, "time"}, {MSG_AGENT, "agent"}, {MSG_AGENT_REMOVED, "agent removed"}, {MSG_AGENT_EVENT, "agent event"},
    {MSG_AGENT_FLAGS, "agent flags"}, {MSG_AGENT_STOPPED, "agent stopped"}, {MSG_AGENT_WALK, "agent walk"},
    {MSG_AGENT_SPEED, "agent speed"}, {MSG_RUN_SPEED, "run speed"}, {MSG_AGENT_POSITION, "agent position"},
    {MSG_AGENT_TURN, "agent turn"}, {MSG_CALLED_TARGET, "called target"}, {MSG_ATTACK_TIME, "attack time"},
    {MSG_RANK_CHANGED, "rank changed"}, {MSG_TOURNAMENTS, "tournaments"}, {MSG_ATTRIBUTES_BEGIN, "attributes begin"},
    {MSG_FREE_POINTS, "free points"}, {MSG_ALL_RANKS, "all ranks"}, {MSG_RANK, "rank"},
    {MSG_AGENT_LEFT_GAME, "agent left game"}, {MSG_UPKEEP_ADDED, "upkeep added"},
    {MSG_UPKEEP_REMOVED, "upkeep removed"}, {MSG_BUFF_ADDED, "buff added"}, {MSG_TIMED_BUFF_ADDED, "timed buff added"},
    {MSG_BUFF_RENEWED, "buff renewed"}, {MSG_BUFF_REMOVED, "buff removed"}, {MSG_QUEST, "quest"},
    {MSG_QUEST_COMPLETE, "quest complete"}, {MSG_QUEST_TEXTS, "quest texts"}, {MSG_QUEST_REWARDS, "quest rewards"},
    {MSG_UNPLACED_QUEST, "unplaced quest"}, {MSG_QUEST_MARKER_MOVED, "quest marker moved"},
    {MSG_QUEST_REMOVED, "quest removed"}, {MSG_QUEST_CURRENT, "current quest"},
    {MSG_QUEST_OBJECTIVE, "quest objective"}, {MSG_CHARACTER, "character"}, {MSG_PLAYER_NAME, "player name"},
    {MSG_PLAYER, "player"}, {MSG_TEXT, "text"}, {MSG_TEXT_IS_CHAT_LINE, "text is chat line"},
    {MSG_TEXT_FROM_NAME, "text from name"}, {MSG_TEXT_FROM_PLAYER, "text from player"},
    {MSG_HERO_MODE, "hero mode"}, {MSG_HERO_TARGET, "hero target"}, {MSG_HERO_FLAG, "hero flag"},
    {MSG_PARTY_FLAG, "party flag"}, {MSG_SKILL_ACTIVATED, "skill activated"},
    {MSG_SKILL_ACTIVATION_ENDED, "activation ended"}, {MSG_SCREEN_EFFECT, "screen effect"},
    {MSG_EQUIPMENT, "equipment"}, {MSG_EQUIPMENT_PIECE, "equipment piece"}, {MSG_PARTY_MODES, "party modes"},
    {MSG_HIRELING_AVAILABLE, "hireling available"}, {MSG_HERO_ACTIVATED, "hero activated"},
    {MSG_HERO_AVAILABLE, "hero available"}, {MSG_HERO_DEACTIVATED, "hero deactivated"},
    {MSG_DIALOG_ANSWER, "dialog answer"}, {MSG_SPEECH, "speech"}, {MSG_SPEAKER, "speaker"},
    {MSG_SERVICE_OPENED, "service opened"}, {MSG_FIRST_LIST, "first list"}, {MSG_VENDOR_PRICES, "vendor prices"},
    {MSG_EXPLORED_CELLS, "explored cells"}, {MSG_EXPLORED_SIZE, "explored size"}, {MSG_EXPLORED_CELL, "explored cell"},
    {MSG_MARKER, "marker"}, {MSG_COMPASS_PING, "compass ping"}, {MSG_MAP_SETS, "map sets"},
    {MSG_MAP_COMPLETION, "map completion"}, {MSG_MISSION_REWARDS, "mission rewards"}, {MSG_MORALE, "morale"},
    {MSG_ENERGY_LIMIT, "energy limit"}, {MSG_AGENT_SPEAKS, "agent speaks"}, {MSG_PROPERTY, "property"},
    {MSG_PROPERTY_WITH_TARGET, "targeted property"}, {MSG_FLOAT_PROPERTY, "float property"},
    {MSG_FLOAT_PROPERTY_WITH_TARGET, "damage or healing"}, {MSG_SHOWN_PROFESSIONS, "shown professions"},
    {MSG_KNOWN_CHARACTER, "known character"}, {MSG_SHOWN_CHARACTER, "shown character"}, {MSG_OWN_NAME, "own name"},
    {MSG_PET, "pet"}, {MSG_PET_REMOVED, "pet removed"}, {MSG_PREFERENCES, "preferences"},
    {MSG_SECOND_PROFESSIONS, "second professions"}, {MSG_PROFESSIONS, "professions"}, {MSG_OBJECTIVE, "objective"},
    {MSG_OBJECTIVE_DONE, "objective done"}, {MSG_SCORE_VALUES, "score values"}, {MSG_SCORES, "scores"},
    {MSG_SCORE_SAMPLE, "score sample"}, {MSG_OFFER_PRICE, "offer price"}, {MSG_OFFER_VENDOR, "offer vendor"},
    {MSG_OFFER_ITEMS, "offer items"}, {MSG_DEAL_FAILED, "deal failed"}, {MSG_OFFER_TWO, "offer two"},
    {MSG_OFFER_ONE, "offer one"}, {MSG_OFFER_SKILLS, "offer skills"}, {MSG_DEAL_DONE, "deal done"},
    {MSG_OFFER_MATERIALS, "offer materials"}, {MSG_ADRENALINE_GAINED, "adrenaline gained"},
    {MSG_ADRENALINE, "adrenaline"}, {MSG_ADRENALINE_SPENT, "adrenaline spent"},
    {MSG_SKILLS_CAPTURE, "skills to capture"}, {MSG_SECOND_LIST, "second list"}, {MSG_SKILL_IN_SLOT, "skill in slot"},
    {MSG_SKILL_BAR, "skill bar"}, {MSG_LEARNT_SKILLS, "learnt skills"}, {MSG_LEARNT_SKILL, "learnt skill"},
    {MSG_TRAINER_SKILLS, "trainer skills"}, {MSG_OFFER_UNLOCKS, "offer unlocks"},
    {MSG_SKILL_PENDING_ENDED, "skill not pending"}, {MSG_SKILL_RECHARGE, "skill recharge"},
    {MSG_SKILL_READY, "skill ready"}, {MSG_SKILL_DISABLED, "skill disabled"}, {MSG_COUNTERS, "counters"},
    {MSG_FACTION_MAXIMUM_1, "faction maximum 1"}, {MSG_FACTION_MAXIMUM_2, "faction maximum 2"},
    {MSG_FACTION_MAXIMUM_3, "faction maximum 3"}, {MSG_FACTION_MAXIMUM_4, "faction maximum 4"},
    {MSG_COUNTER_CHANGED, "counter changed"}, {MSG_SHOWN_EQUIPMENT, "shown equipment"},
    {MSG_AGENT_STATE, "agent state"}, {MSG_COMBAT_STATE, "combat state"}, {MSG_OWN_GROUP, "own group"},
    {MSG_TITLE_RANK, "title rank"}, {MSG_WORN_TITLE, "worn title"}, {MSG_TITLE_POINTS, "title points"},
    {MSG_TITLE, "title"}, {MSG_ITEM_PRICE, "item price"}, {MSG_BUILD_REMOVED, "build removed"},
    {MSG_VOTES_SKIP, "votes to skip"}, {MSG_VOTES_SHOWN, "votes shown"}, {MSG_CINEMATIC_STARTED, "cinematic started"},
    {MSG_CINEMATIC_ENDED, "cinematic ended"}, {MSG_CINEMATIC_SCRIPT, "cinematic script"},
    {MSG_GADGET_DEFINITION, "gadget definition"}, {MSG_GADGET_NAME, "gadget name"}, {MSG_ALLIED_GUILD, "allied guild"},
    {MSG_ALLIED_GUILD_LEFT, "allied guild left"}, {MSG_OWN_GUILD, "own guild"}, {MSG_NO_GUILD, "no guild"},
    {MSG_GUILD_TOWN, "guild town"}, {MSG_GUILD_DATA_END, "guild data end"}, {MSG_OWN_RANK, "own rank"},
    {MSG_GUILD_HISTORY, "guild history"}, {MSG_GUILD, "guild"}, {MSG_GUILD_FACTION, "guild faction"},
    {MSG_GUILD_INVITATION, "guild invitation"}, {MSG_GUILD_INVITATION_ENDED, "guild invite ended"},
    {MSG_GUILD_MEMBER, "guild member"}, {MSG_GUILD_MEMBER_LEFT, "guild member left"},
    {MSG_GUILD_MEMBER_CHANGE_BEGIN, "member change begin"}, {MSG_GUILD_MEMBER_CHANGE_END, "member change end"},
    {MSG_GUILD_MEMBER_ONLINE, "guild member online"}, {MSG_GUILD_MEMBER_RANK, "guild member rank"},
    {MSG_GUILD_MOTD, "guild message"}, {MSG_GUILD_DATA_BEGIN, "guild data begin"}, {MSG_GUILD_RESULT, "guild result"},
    {MSG_GUILD_HALL, "guild hall"}, {MSG_BOOK_OPENED, "book opened"}, {MSG_BOOK_PAGE, "book page"},
    {MSG_ITEM_CUSTOMIZED, "item customized"}, {MSG_ITEM_SLOT, "item slot"}, {MSG_BAG, "bag"},
    {MSG_GOLD_GAINED, "gold gained"}, {MSG_ITEM_TAKEN, "item taken"}, {MSG_OWN_INVENTORY, "own inventory"},
    {MSG_BAG_REMOVED, "bag removed"}, {MSG_HELM_HIDDEN, "helm hidden"}, {MSG_BAG_MOVED, "bag moved"},
    {MSG_WEAPON_SET, "weapon set"}, {MSG_WEAPON_SET_CHOSEN, "weapon set chosen"}, {MSG_BAG_SIZE, "bag size"},
    {MSG_ITEM_NEW_SLOT, "new item slot"}, {MSG_BAGS_SWAPPED, "bags swapped"},
    {MSG_STORED_GOLD_GAINED, "stored gold gained"}, {MSG_BAG_EMPTIED, "bag emptied"}, {MSG_GOLD_LOST, "gold lost"},
    {MSG_STORED_GOLD_LOST, "stored gold lost"}, {MSG_HELM_SHOWN, "helm shown"}, {MSG_ITEMS_SWAPPED, "items swapped"},
    {MSG_TOME_OPENED, "tome opened"}, {MSG_ITEM_APPEARANCE, "item appearance"}, {MSG_ITEM_REMOVED, "item removed"},
    {MSG_ITEM_QUANTITY, "item quantity"}, {MSG_ITEM_DYE, "item dye"}, {MSG_ARENA_EQUIPMENT, "arena equipment"},
    {MSG_ITEM_REPLACED, "item replaced"}, {MSG_ITEM_WITHOUT_DETAILS, "item, no details"}, {MSG_ITEM, "item"},
    {MSG_SALVAGE_OFFER, "salvage offer"}, {MSG_SALVAGE_CANCELLED, "salvage cancelled"},
    {MSG_SALVAGE_ENDED, "salvage ended"}, {MSG_SALVAGED_MATERIALS, "salvaged materials"},
    {MSG_SALVAGED_COMPONENT, "salvaged component"}, {MSG_UPGRADE_APPLIED, "upgrade applied"},
    {MSG_UPGRADE_OPENED, "upgrade opened"}, {MSG_UPGRADE_CLOSED, "upgrade closed"},
    {MSG_UPGRADE_ACCEPTED, "upgrade accepted"}, {MSG_INSTANCE_FLAGS, "instance flags"},
    {MSG_TOURNAMENT_ENTRY, "tournament entry"}, {MSG_ENTRY_REMOVED, "entry removed"}, {MSG_NOTICE, "notice"},
    {MSG_CAMPAIGNS, "campaigns"}, {MSG_CLOCK_REMOVED, "clock removed"}, {MSG_CLOCK_STARTED, "clock started"},
    {MSG_MISSION_EVENT, "mission event"}, {MSG_CLOCK_LIMIT, "clock limit"}, {MSG_CLOCK_SHOWN, "clock shown"},
    {MSG_CLOCK_STOPPED, "clock stopped"}, {MSG_CHARACTER_CREATED, "character created"},
    {MSG_CREATION_ENDED, "creation ended"}, {MSG_CREATION_READY, "creation ready"}, {MSG_NAME_REFUSED, "name refused"},
    {MSG_FEAT, "feat"}, {MSG_FEATS_END, "feats end"}, {MSG_LOAD_MAP, "load map"}, {MSG_INSTANCE, "instance"},
    {MSG_MATCHES_END, "matches end"}, {MSG_TEAMS, "teams"}, {MSG_PROGRESS_BAR, "progress bar"},
    {MSG_PROGRESS_BAR_REMOVED, "no progress bar"}, {MSG_PROGRESS, "progress"}, {MSG_TIMER_UP, "timer up"},
    {MSG_TIMER_DOWN, "timer down"}, {MSG_TIMER_STOPPED, "timer stopped"}, {MSG_TEAM_PARTY, "team party"},
    {MSG_TEAM_GUILD, "team guild"}, {MSG_TEXT_NOTICE, "text notice"}, {MSG_REQUEST_SUMMARY, "request summary"},
    {MSG_OWN_PARTY, "own party"}, {MSG_ENTRY_CANCELLED, "entry cancelled"},
    {MSG_PARTY_CANNOT_ENTER, "party cannot enter"}, {MSG_ENTRY_PENDING, "entry pending"},
    {MSG_PARTY_LEADERSHIP, "party leadership"}, {MSG_HIRELING_JOINED, "hireling joined"},
    {MSG_HIRELING_LEFT, "hireling left"}, {MSG_HIRELINGS_CLEARED, "hirelings cleared"},
    {MSG_HERO_JOINED, "hero joined"}, {MSG_HERO_LEFT, "hero left"}, {MSG_INVITED_BY_PARTY, "invited by party"},
    {MSG_INVITATION_ENDED, "invitation ended"}, {MSG_PARTY_MODE, "party mode"}, {MSG_PLAYER_JOINED, "player joined"},
    {MSG_PLAYER_LEFT, "player left"}, {MSG_PLAYER_READY, "player ready"}, {MSG_PARTY, "party"},
    {MSG_PARTY_CAN_REDIRECT, "party can redirect"}, {MSG_PARTIES_END, "parties end"},
    {MSG_PARTY_STATUS, "party status"}, {MSG_SEARCH_REQUEST, "join request"},
    {MSG_SEARCH_REQUEST_ENDED, "join request ended"}, {MSG_LISTING, "listing"},
    {MSG_LISTING_REMOVED, "listing removed"}, {MSG_OWN_LISTING, "own listing"}, {MSG_LISTING_SIZE, "listing size"},
    {MSG_LISTING_CATEGORY, "listing category"},
};

// Requests to the auth server that contain passwords, card numbers or security answers
constexpr u32 SECRET_CODES[] = {31, 36, 50, 51, 54};

// Describes the fields of a decoded message. The functions below describe the fields at `m_position` and advance it
// past them.
class FieldReader {
public:
    explicit FieldReader(const u32* record) : m_position(record) {}

    // `fields` is the format of the message. A list takes up two entries: its maximum length, and the type of its
    // elements. The fields after MsgType::Rows repeat until the end of the message.
    std::string DescribeFields(std::span<const u32> fields) {
        std::string text;
        for (size_t i = 0; i < fields.size(); ++i) {
            const u32 field = fields[i];
            if (!text.empty())
                text += ", ";
            if (MsgFieldType(field) == MsgType::Rows)
                return text + DescribeRows(fields.subspan(i + 1));
            if (MsgFieldType(field) == MsgType::Count) {
                text += DescribeList(field);
                ++i;                                // the type isn't needed
            } else {
                text += DescribeField(field);
            }
        }
        return text;
    }

private:
    std::string DescribeFloats(u32 count) {
        std::string text;
        for (u32 i = 0; i < count; ++i)
            text += StrFormat(i ? ", %g" : "%g", f64(std::bit_cast<f32>(*m_position++)));
        return text;
    }

    // Formats have two codes for numbers of the type f32: that of MsgField<f32>, and that of MsgFloatBits.
    static bool IsFloat(u32 field) {
        return MsgFieldType(field) == MsgType::Word ? MsgFieldElementSize(field) == 1 : field == MsgFloatBits::Codes[0];
    }

    // Describes a text that is transmitted as its number in two characters, or else in full.
    static std::string DescribeText(const char16_t* text) {
        const bool isNumber = text[0] & WORD_BIT_MORE && text[1] && !text[2];
        if (!isNumber)
            return "\"" + StrToUtf8(text) + "\"";
        const u32 high = (text[0] & ~WORD_BIT_MORE) - WORD_VALUE_BASE, low = text[1] - WORD_VALUE_BASE;
        return StrFormat("text %u", high * WORD_VALUE_RANGE + low);
    }

    std::string DescribeField(u32 field) {
        const u32 maximum = MsgFieldMaximum(field);
        switch (MsgFieldType(field)) {
        case MsgType::Word:
        case MsgType::Integer:
            return IsFloat(field) ? DescribeFloats(1) : StrFormat("%u", *m_position++);
        case MsgType::TwoWords:
            return DescribeFloats(2);
        case MsgType::ThreeWords:
            return DescribeFloats(3);
        case MsgType::Blob:
        case MsgType::Blob9:
            m_position += maximum / 4;              // the maximum is in bytes
            return StrFormat("<%u bytes>", maximum);
        case MsgType::Text: {
            const auto text = reinterpret_cast<const char16_t*>(m_position);
            m_position += maximum / 2;              // the maximum is in letters of 2 bytes
            return DescribeText(text);
        }
        default:
            return StrFormat("%u", *m_position++);
        }
    }

    // A list always takes up the space of its maximum number of elements.
    std::string DescribeList(u32 field) {
        const u32 count = *m_position++, elementSize = MsgFieldElementSize(field);
        const u32* const elements = m_position;
        m_position += MsgFieldMaximum(field) * elementSize / 4;
        if (elementSize == 1)
            return StrFormat("<%u bytes>", count);
        std::string text = "[";
        for (u32 i = 0; i < count; ++i) {
            const u32 value = elementSize == 4 ? elements[i] : reinterpret_cast<const u16*>(elements)[i];
            text += StrFormat(i ? ", %u" : "%u", value);
        }
        return text + "]";
    }

    std::string DescribeRows(std::span<const u32> fields) {
        std::string text = "[";
        for (u32 remainingRows = *m_position++; remainingRows; --remainingRows)
            text += "(" + DescribeFields(fields) + ")";
        return text + "]";
    }

    const u32* m_position;                          // counts in words of 4 bytes
};

}  // namespace

const char* ServerNameMessage(const char* server, char direction, u32 code) {
    const bool isAuth = std::string_view(server) == "auth";
    const std::span<const Name> requests = isAuth ? std::span<const Name>(AUTH_REQUESTS) : GAME_REQUESTS;
    const std::span<const Name> messages = isAuth ? std::span<const Name>(AUTH_MESSAGES) : GAME_MESSAGES;
    const auto names = direction == '<' ? requests : messages;
    const auto found = std::ranges::find(names, code, &Name::code);
    return found != names.end() ? found->text : "";
}

std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record) {
    const u32 code = record[0];
    const bool isSecret =
        direction == '<' && std::string_view(server) == "auth" && std::ranges::count(SECRET_CODES, code);
    const std::string fields = isSecret ? "..." : FieldReader(record + 1).DescribeFields(format.Fields());
    return ServerDescribe(server, direction, code, ServerNameMessage(server, direction, code), fields);
}

std::string ServerDescribe(const char* server, char direction, u32 code, const char* name, const std::string& fields) {
    return StrFormat("%s %c %3u %-20s%s", server, std::string(1, direction).c_str(), code, name, fields.c_str());
}
