#include "Practice/ServerText.h"

#include "Base/rtl/Str.h"
#include "Engine/Text/TextFormat.h"
#include "Net/Msg/MsgTable.h"

#include <algorithm>
#include <bit>
#include <span>
#include <string_view>

namespace {

// What the messages say, in fewer than 20 letters
struct Name { u32 code; const char* text; };
constexpr Name AUTH_GETS[] = {
    {0, "heartbeat"}, {1, "introduction"}, {2, "build"}, {7, "delete character"}, {9, "create character"},
    {10, "play character"}, {11, "district counts"}, {13, "log out"}, {14, "online status"}, {15, "system information"},
    {19, "system version"}, {22, "language"}, {23, "another mail"}, {32, "preferences"}, {33, "preferences size"},
    {35, "chat filter check"}, {37, "enter map"}, {38, "licence"}, {41, "enter map"}, {50, "card answer"},
    {56, "log in"},
};
constexpr Name AUTH_SENDS[] = {
    {1, "hello"}, {3, "result"}, {7, "character"}, {9, "game server"}, {17, "account"}, {22, "preferences"},
    {23, "chat filter"}, {26, "district counts"},
};
constexpr Name GAME_GETS[] = {
    {9, "leave"}, {11, "frame time"}, {14, "rank down"}, {15, "rank up"}, {16, "all ranks"}, {18, "abandon quest"},
    {19, "quest's texts?"}, {20, "follow no quest"}, {22, "follow quest"}, {23, "how a hero fights"},
    {24, "whom a hero fights"}, {25, "hero drops his load"}, {28, "hero's own skill"}, {30, "hero's flag"},
    {31, "party's flag"}, {32, "hero's skill now"}, {35, "hero joins"}, {36, "hero leaves"}, {37, "guided camera"},
    {38, "tell effect"}, {39, "tell effect"}, {40, "tell target"}, {42, "tell skill"}, {43, "tell weapons"},
    {44, "attack"}, {45, "attack with skill"}, {46, "cancel"}, {47, "end effect"}, {49, "drawing"}, {50, "drop item"},
    {52, "drop bundle"}, {53, "drop gold"}, {54, "equip"}, {55, "hero equips"}, {56, "weapon set"}, {57, "follow"},
    {63, "talk"}, {65, "answer"}, {67, "walk along"}, {68, "walk to"}, {69, "pick up"}, {70, "turn"},
    {71, "second profession"}, {75, "preferences"}, {76, "use skill"}, {77, "stop"}, {80, "buy or sell"},
    {83, "buy or sell some"}, {85, "unequip"}, {86, "hero unequips"}, {87, "use gadget"}, {92, "shown equipment"},
    {93, "wear title"}, {94, "wear no title"}, {97, "skill for a place"}, {98, "skill bar"}, {99, "skills swap places"},
    {100, "skill moves"}, {101, "new profession"}, {105, "chat"}, {107, "fill book"}, {108, "take from book"},
    {110, "destroy item"}, {111, "dye item"}, {112, "use as bag"}, {113, "use kit"}, {114, "learn from tome"},
    {119, "move item"}, {121, "bags change places"}, {122, "split stack"}, {124, "salvage"}, {125, "stop salvage"},
    {126, "salvage anyway"}, {127, "take materials"}, {128, "take part"}, {129, "share gold"}, {130, "take bag off"},
    {131, "use item"}, {132, "take upgrade"}, {133, "improve item"}, {134, "stop improving"}, {135, "improve"},
    {137, "dye new outfit"}, {138, "arena's equipment"}, {139, "order for the arena"}, {141, "map is loaded"},
    {144, "create character"}, {165, "hire"}, {166, "invite player"}, {167, "invite by name"}, {168, "leave party"},
    {169, "stay here"}, {172, "begin mission"}, {174, "dismiss hireling"}, {175, "dismiss player"},
    {176, "look for players"}, {177, "look no longer"}, {178, "ask or accept"}, {179, "take back"},
    {180, "look for other"}, {181, "mode"}, {182, "go to the hall"}, {183, "travel"}, {184, "travel back"},
    {187, "invite to guild"}, {192, "dismiss member"}, {196, "guild's message"},
};
constexpr Name GAME_SENDS[] = {
    {11, "end"}, {12, "frame time?"}, {13, "latency"}, {27, "arena's upgrade"}, {28, "arena's are told"},
    {29, "unlocked skill"}, {30, "unlocked skills"}, {31, "time passes"}, {32, "time"}, {33, "agent"},
    {34, "agent goes"}, {35, "agent event"}, {42, "agent walks"}, {44, "agent's speed"}, {45, "agent's place"},
    {47, "agent turns"}, {54, "time of an attack"}, {55, "rank was changed"}, {56, "attributes begin"},
    {57, "free points"}, {59, "all ranks"}, {60, "rank"}, {63, "keeps up an effect"}, {64, "and no longer"},
    {65, "lasting effect"}, {66, "effect with an end"}, {68, "effect ends"}, {73, "quest"}, {74, "quest is complete"},
    {76, "quest's texts"}, {78, "quest's rewards"}, {82, "quest is given up"}, {83, "quest to follow"},
    {84, "quest's task"}, {86, "character"}, {88, "player's name"}, {89, "player"}, {93, "text"},
    {94, "text of the chat"}, {96, "text from afar"}, {97, "text of player"}, {98, "how a hero fights"},
    {99, "whom a hero fights"}, {102, "hero's flag"}, {103, "party's flag"}, {104, "skill begins"}, {105, "skill ends"},
    {110, "equipment"}, {111, "piece of equipment"}, {112, "modes of the party"}, {113, "hireling to choose"},
    {114, "hero is along"}, {115, "hero to choose"}, {117, "hero is not along"}, {126, "answer to choose"},
    {128, "what is said"}, {129, "who says it"}, {131, "service opens"}, {132, "what is offered"},
    {138, "explored cells"}, {139, "explored size"}, {141, "marker"}, {149, "goals of all maps"}, {150, "map's goals"},
    {151, "mission's rewards"}, {157, "morale"}, {160, "property"}, {161, "acts on somebody"}, {163, "share of a bar"},
    {164, "harm or healing"}, {167, "shown professions"}, {176, "own name"}, {183, "second professions"},
    {184, "professions"}, {188, "goal"}, {189, "goal is reached"}, {196, "shop opens, price"}, {197, "who sells"},
    {198, "shop opens"}, {199, "deal has failed"}, {204, "trainer opens"}, {205, "deal is done"},
    {208, "adrenaline grows"}, {211, "adrenaline is spent"}, {219, "skill bar"}, {220, "learnt skills"},
    {221, "learnt skill"}, {225, "trainer's skills"}, {226, "unlocking opens"}, {227, "skill was taken"},
    {230, "skill recharges"}, {231, "skill is ready"}, {234, "counters"}, {235, "most points, first"},
    {236, "most points, second"}, {237, "most points, third"}, {238, "most points, fourth"}, {239, "counter grows"},
    {240, "shown equipment"}, {242, "state in the fight"}, {243, "own group"}, {244, "title's rank"},
    {245, "title that is worn"}, {247, "title"}, {281, "allied guild"}, {283, "own guild"}, {285, "place of a guild"},
    {287, "guilds are told"}, {290, "guild's history"}, {292, "guild"}, {298, "guild's member"}, {299, "member leaves"},
    {306, "guild's message"}, {308, "guilds begin"}, {309, "guild's answer"}, {310, "where the hall is"},
    {314, "book opens"}, {315, "book's page"}, {321, "item's place"}, {322, "bag"}, {323, "gold grows"},
    {324, "item is taken away"}, {325, "own inventory"}, {327, "helm is hidden"}, {330, "weapon set"},
    {331, "weapon set in use"}, {334, "item's new place"}, {336, "stored gold grows"}, {338, "gold shrinks"},
    {339, "stored gold shrinks"}, {340, "helm is shown"}, {341, "items change places"}, {344, "tome opens"},
    {345, "item's look"}, {346, "item is gone"}, {349, "item's quantity"}, {351, "item's dye"},
    {352, "arena's equipment"}, {353, "item's successor"}, {354, "item, briefly"}, {357, "item"},
    {359, "salvage opens"}, {360, "salvage is stopped"}, {361, "salvage ends"}, {362, "materials are won"},
    {363, "part is won"}, {365, "item is improved"}, {366, "improving opens"}, {367, "improving ends"},
    {368, "improving is agreed"}, {371, "instance flags"}, {394, "new character"}, {395, "creation ends"},
    {396, "creation begins"}, {397, "name is refused"}, {407, "load map"}, {411, "instance"},
    {434, "summary is wanted"}, {435, "own party"}, {443, "nobody waits"}, {446, "party waits"},
    {448, "hireling joins"}, {449, "hireling leaves"}, {451, "hero joins"}, {452, "hero leaves"}, {459, "party's mode"},
    {460, "player joins"}, {461, "player leaves"}, {467, "party"}, {474, "what it waits for"}, {476, "asks to join"},
    {477, "and no longer"}, {478, "party that looks"}, {479, "looks no longer"}, {480, "own advertisement"},
    {483, "what it looks for"},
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
