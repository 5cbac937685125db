#include "Practice/ServerText.h"

#include "Base/rtl/Str.h"

#include <bit>
#include <span>
#include <string_view>

namespace {

struct Name { std::string_view server; char direction; u32 code; const char* text; };
constexpr Name NAMES[] = {
    {"auth", '<', 0, "heartbeat"},          {"auth", '<', 1, "introduction"},      {"auth", '<', 2, "build"},
    {"auth", '<', 7, "delete character"},   {"auth", '<', 9, "create character"},  {"auth", '<', 10, "play character"},
    {"auth", '<', 11, "district counts"},   {"auth", '<', 13, "log out"},          {"auth", '<', 14, "online status"},
    {"auth", '<', 15, "system information"}, {"auth", '<', 19, "system version"},  {"auth", '<', 22, "language"},
    {"auth", '<', 32, "preferences"},       {"auth", '<', 33, "preferences size"},
    {"auth", '<', 23, "another mail"},      {"auth", '<', 35, "chat filter check"}, {"auth", '<', 38, "licence"},
    {"auth", '<', 50, "card answer"},
    {"auth", '<', 37, "enter map"},         {"auth", '<', 41, "enter map"},        {"auth", '<', 56, "log in"},
    {"auth", '>', 1, "hello"},              {"auth", '>', 3, "result"},            {"auth", '>', 7, "character"},
    {"auth", '>', 9, "game server"},        {"auth", '>', 17, "account"},          {"auth", '>', 22, "preferences"},
    {"auth", '>', 23, "chat filter"},       {"auth", '>', 26, "district counts"},
    {"game", '<', 9, "leave"},              {"game", '<', 11, "frame time"},       {"game", '<', 141, "map is loaded"},
    {"game", '<', 67, "walk along"},        {"game", '<', 68, "walk to"},          {"game", '<', 70, "turn"},
    {"game", '<', 76, "use skill"},         {"game", '<', 77, "stop"},             {"game", '<', 105, "chat"},
    {"game", '>', 31, "time passes"},       {"game", '>', 32, "time"},             {"game", '>', 33, "agent"},
    {"game", '>', 35, "agent event"},       {"game", '>', 42, "agent walks"},      {"game", '>', 89, "player"},
    {"game", '>', 93, "text"},              {"game", '>', 97, "text of player"},   {"game", '>', 104, "skill begins"},
    {"game", '>', 105, "skill ends"},       {"game", '>', 160, "property"},        {"game", '>', 219, "skill bar"},
    {"game", '>', 227, "skill was taken"},  {"game", '>', 230, "skill recharges"}, {"game", '>', 231, "skill is ready"},
    {"game", '>', 11, "end"},               {"game", '>', 12, "frame time?"},      {"game", '>', 13, "latency"},
    {"game", '>', 371, "instance flags"},   {"game", '>', 407, "load map"},        {"game", '>', 411, "instance"},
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

std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record) {
    const u32 code = record[0];
    const char* name = "";
    for (const Name& known : NAMES)
        if (known.server == server && known.direction == direction && known.code == code)
            name = known.text;
    const bool isSecret = direction == '<' && std::string_view(server) == "auth" &&
        std::ranges::count(SECRET_CODES, code);
    const std::string fields = isSecret ? "..." : Describer(record + 1).Fields(format.Fields());
    return ServerDescribe(server, direction, code, name, fields);
}

std::string ServerDescribe(const char* server, char direction, u32 code, const char* name, const std::string& fields) {
    return StrFormat("%s %c %3u %-20s%s", server, std::string(1, direction).c_str(), code, name, fields.c_str());
}
