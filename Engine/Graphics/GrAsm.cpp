#include "Engine/Graphics/GrAsm.h"

#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

struct Name { const char* name; u32 value; };

constexpr Name VERSIONS[] = {
    {"vs_1_1", 0xFFFE0101}, {"vs_2_0", 0xFFFE0200}, {"ps_1_1", 0xFFFF0101}, {"ps_1_2", 0xFFFF0102},
    {"ps_1_3", 0xFFFF0103}, {"ps_1_4", 0xFFFF0104}, {"ps_2_0", 0xFFFF0200},
};

constexpr Name OPCODES[] = {
    {"nop", 0}, {"mov", 1}, {"add", 2}, {"sub", 3}, {"mad", 4}, {"mul", 5}, {"rcp", 6}, {"rsq", 7}, {"dp3", 8},
    {"dp4", 9}, {"min", 10}, {"max", 11}, {"slt", 12}, {"sge", 13}, {"exp", 14}, {"log", 15}, {"lit", 16}, {"dst", 17},
    {"lrp", 18}, {"frc", 19}, {"m4x4", 20}, {"m4x3", 21}, {"m3x4", 22}, {"m3x3", 23}, {"m3x2", 24}, {"pow", 32},
    {"crs", 33}, {"sgn", 34}, {"abs", 35}, {"nrm", 36}, {"sincos", 37}, {"mova", 46}, {"texcoord", 64}, {"texcrd", 64},
    {"texkill", 65}, {"tex", 66}, {"texld", 66}, {"texldp", 66 | 1 << 16}, {"texldb", 66 | 2 << 16}, {"texbem", 67},
    {"texbeml", 68}, {"texreg2ar", 69}, {"texreg2gb", 70}, {"texm3x2pad", 71}, {"texm3x2tex", 72}, {"texm3x3pad", 73},
    {"texm3x3tex", 74}, {"texm3x3spec", 76}, {"texm3x3vspec", 77}, {"expp", 78}, {"logp", 79}, {"cnd", 80},
    {"texreg2rgb", 82}, {"texdp3tex", 83}, {"texdp3", 85}, {"texm3x3", 86}, {"cmp", 88}, {"bem", 89}, {"dp2add", 90},
    {"phase", 0xFFFD},
};

constexpr Name USAGES[] = {
    {"position", 0}, {"blendweight", 1}, {"blendindices", 2}, {"normal", 3}, {"texcoord", 5}, {"tangent", 6},
    {"binormal", 7}, {"color", 10},
};

// Modifiers of a result: shifts in bits 24-27, saturation in bit 20
constexpr Name RESULTS[] = {
    {"_x2", 1u << 24}, {"_x4", 2u << 24}, {"_x8", 3u << 24}, {"_d2", 15u << 24}, {"_d4", 14u << 24},
    {"_d8", 13u << 24}, {"_sat", 1u << 20},
};

// and of a source, with what they become behind a minus
constexpr struct { const char* name; u32 value, negative; } SOURCES[] = {
    {"_bias", 2, 3}, {"_bx2", 4, 5}, {"_x2", 7, 8}, {"_dz", 9, 0}, {"_dw", 10, 0}, {"_abs", 11, 12},
};

constexpr u32 REGISTER_TYPE[] = {'r', 0, 'v', 1, 'c', 2, 'a', 3, 't', 3, 's', 10};

const Name* Find(std::string_view text, const auto& table) {
    for (const Name& row : table) {
        if (text == row.name)
            return &row;
    }
    return nullptr;
}

class Assembler {
public:
    Assembler(std::vector<u32>& out) : m_out(out) {}

    bool Line(std::string_view line) {
        m_text = line.substr(0, std::min(line.find(';'), line.find("//")));
        Skip();
        if (m_text.empty())
            return true;
        bool together = Take('+');
        std::string_view word = Word("_");
        if (m_out.empty()) {
            const Name* version = Find(word, VERSIONS);
            if (version)
                m_out.push_back(version->value);
            return version && m_text.empty();
        }
        if (word.starts_with("dcl"))
            return Declaration(word);
        if (word == "def")
            return Definition();

        u32 result = 0;
        for (bool found = true; found;) {
            found = false;
            for (const Name& row : RESULTS) {
                if (word.ends_with(row.name)) {
                    word.remove_suffix(strlen(row.name));
                    result |= row.value;
                    found = true;
                }
            }
        }
        const Name* opcode = Find(word, OPCODES);
        if (!opcode)
            return false;
        size_t start = m_out.size();
        m_out.push_back(opcode->value | (together ? 1u << 30 : 0));
        if (!m_text.empty()) {
            if (!Target(result))
                return false;
            while (Take(',')) {
                if (!Source())
                    return false;
            }
        }
        if (Version() == 0x0200)
            m_out[start] |= u32(m_out.size() - start - 1) << 24;
        return m_text.empty();
    }

private:
    u32 Version() const { return m_out[0] & 0xFFFF; }

    void Skip() {
        while (!m_text.empty() && isspace(u8(m_text.front())))
            m_text.remove_prefix(1);
        while (!m_text.empty() && isspace(u8(m_text.back())))
            m_text.remove_suffix(1);
    }

    bool Take(char c) {
        if (m_text.empty() || m_text.front() != c)
            return false;
        m_text.remove_prefix(1);
        Skip();
        return true;
    }

    std::string_view Word(const char* more = "") {
        size_t length = 0;
        while (length < m_text.size() && (isalnum(u8(m_text[length])) || strchr(more, m_text[length])))
            ++length;
        std::string_view word = m_text.substr(0, length);
        m_text.remove_prefix(length);
        Skip();
        return word;
    }

    bool Number(u32& out) {
        std::string_view digits = Word();
        out = 0;
        for (char c : digits) {
            if (!isdigit(u8(c)))
                return false;
            out = out * 10 + u32(c - '0');
        }
        return !digits.empty() && out < 2048;
    }

    // Type and number as a parameter word
    bool Register(std::string_view name, u32& out) {
        static constexpr Name outputs[] = {{"oPos", 4u << 28}, {"oFog", 4u << 28 | 1}, {"oPts", 4u << 28 | 2}};
        if (const Name* output = Find(name, outputs)) {
            out = 1u << 31 | output->value;
            return true;
        }
        u32 type = ~0u;
        size_t letters = 1;
        if (name.starts_with("oD") || name.starts_with("oT") || name.starts_with("oC")) {
            type = name[1] == 'D' ? 5 : name[1] == 'T' ? 6 : 8;
            letters = 2;
        }
        for (size_t i = 0; letters == 1 && !name.empty() && i < std::size(REGISTER_TYPE); i += 2) {
            if (u32(name[0]) == REGISTER_TYPE[i])
                type = REGISTER_TYPE[i + 1];
        }
        if (type == ~0u)
            return false;
        std::string_view rest = m_text;
        m_text = name.substr(letters);
        u32 number = 0;
        bool fine = Number(number);
        m_text = rest;
        out = 1u << 31 | (type & 7) << 28 | (type >> 3) << 11 | number;
        return fine;
    }

    static s32 Component(char c) {
        const char* found = c ? strchr("xyzwrgba", c) : nullptr;
        return found ? s32(found - "xyzwrgba") & 3 : -1;
    }

    bool Target(u32 result) {
        u32 word = 0, mask = 0;
        if (!Register(Word(), word))
            return false;
        if (Take('.')) {
            for (char c : Word()) {
                if (Component(c) < 0)
                    return false;
                mask |= 1u << Component(c);
            }
        }
        m_out.push_back(word | (mask ? mask : 15) << 16 | result);
        return true;
    }

    bool Source() {
        bool negative = Take('-'), inverse = false;
        if (m_text.starts_with("1-") || m_text.starts_with("1 -")) {
            m_text.remove_prefix(m_text.find('-') + 1);
            Skip();
            inverse = true;
        }
        std::string_view name = Word("_");
        u32 modifier = inverse ? 6 : negative ? 1 : 0;
        for (const auto& row : SOURCES) {
            if (name.ends_with(row.name)) {
                name.remove_suffix(strlen(row.name));
                modifier = negative ? row.negative : row.value;
            }
        }
        u32 word = 0, address = 0;
        if (name == "c" && Take('[')) {
            if (!Relative(word, address))
                return false;
        } else if (!Register(name, word)) {
            return false;
        }
        u32 swizzle = 0xE4;
        if (Take('.')) {
            std::string_view letters = Word();
            s32 last = 0;
            swizzle = 0;
            for (u32 i = 0; i < 4; ++i) {
                if (i < letters.size())
                    last = Component(letters[i]);
                if (last < 0 || letters.empty() || letters.size() > 4)
                    return false;
                swizzle |= u32(last) << i * 2;
            }
        }
        m_out.push_back(word | swizzle << 16 | modifier << 24);
        if (address && Version() == 0x0200)
            m_out.push_back(address);
        return true;
    }

    // a0.x + 5], in either order
    bool Relative(u32& word, u32& address) {
        u32 offset = 0;
        do {
            if (m_text.starts_with("a0")) {
                Word();
                s32 component = Take('.') && !m_text.empty() ? Component(m_text.front()) : 0;
                if (component < 0)
                    return false;
                Word();
                address = 0xB0000000 | u32(component) * 0x55 << 16;
            } else if (!Number(offset)) {
                return false;
            }
        } while (Take('+'));
        word = 0xA0000000 | offset | (address ? 0x2000 : 0);
        return Take(']');
    }

    bool Declaration(std::string_view word) {
        u32 usage = 1u << 31;
        word.remove_prefix(std::min<size_t>(word.size(), 4));
        if (word == "2d" || word == "cube") {
            usage |= (word == "2d" ? 2u : 3u) << 27;
        } else if (!word.empty()) {
            u32 index = 0;
            while (!word.empty() && isdigit(u8(word.back()))) {
                index = u32(word.back() - '0');
                word.remove_suffix(1);
            }
            const Name* known = Find(word, USAGES);
            if (!known)
                return false;
            usage |= known->value | index << 16;
        }
        m_out.push_back(31 | (Version() == 0x0200 ? 2u << 24 : 0));
        m_out.push_back(usage);
        return Target(0) && m_text.empty();
    }

    bool Definition() {
        m_out.push_back(81 | (Version() == 0x0200 ? 5u << 24 : 0));
        if (!Target(0))
            return false;
        for (u32 i = 0; i < 4; ++i) {
            if (!Take(','))
                return false;
            std::string number(m_text.substr(0, m_text.find(',')));
            char* end = nullptr;
            f32 value = strtof(number.c_str(), &end);
            if (end == number.c_str())
                return false;
            m_text.remove_prefix(size_t(end - number.c_str()));
            Skip();
            u32 bits;
            memcpy(&bits, &value, sizeof bits);
            m_out.push_back(bits);
        }
        return m_text.empty();
    }

    std::vector<u32>& m_out;
    std::string_view m_text;
};

} // namespace

bool GrAsmShader(const char* text, std::vector<u32>& out, std::string& error) {
    out.clear();
    Assembler assembler(out);
    std::string_view rest = text;
    for (u32 line = 1; !rest.empty(); ++line) {
        size_t length = std::min(rest.find('\n'), rest.size());
        if (!assembler.Line(rest.substr(0, length))) {
            error = "Line " + std::to_string(line) + " isn't understood: " + std::string(rest.substr(0, length));
            return false;
        }
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    if (out.empty()) {
        error = "There is no version line";
        return false;
    }
    out.push_back(0x0000FFFF);
    return true;
}
