#include "Engine/Graphics/GrAsm.h"

#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

struct NamedValue { const char* name; u32 value; };

constexpr NamedValue VERSIONS[] = {
    {"vs_1_1", 0xFFFE0101}, {"vs_2_0", 0xFFFE0200}, {"ps_1_1", 0xFFFF0101}, {"ps_1_2", 0xFFFF0102},
    {"ps_1_3", 0xFFFF0103}, {"ps_1_4", 0xFFFF0104}, {"ps_2_0", 0xFFFF0200},
};

constexpr NamedValue OPCODES[] = {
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

constexpr NamedValue USAGES[] = {
    {"position", 0}, {"blendweight", 1}, {"blendindices", 2}, {"normal", 3}, {"texcoord", 5}, {"tangent", 6},
    {"binormal", 7}, {"color", 10},
};

// Suffixes of instructions: shifts in bits 24 to 27, saturation in bit 20
constexpr NamedValue RESULT_MODIFIERS[] = {
    {"_x2", 1u << 24}, {"_x4", 2u << 24}, {"_x8", 3u << 24}, {"_d2", 15u << 24}, {"_d4", 14u << 24},
    {"_d8", 13u << 24}, {"_sat", 1u << 20},
};

// Suffixes of sources, and their values if the source is negated
constexpr struct { const char* name; u32 value, negated; } SOURCE_MODIFIERS[] = {
    {"_bias", 2, 3}, {"_bx2", 4, 5}, {"_x2", 7, 8}, {"_dz", 9, 0}, {"_dw", 10, 0}, {"_abs", 11, 12},
};
constexpr u32 SOURCE_NEGATED = 1, SOURCE_INVERTED = 6;

constexpr struct { char letter; u32 type; } REGISTER_TYPES[] = {
    {'r', 0}, {'v', 1}, {'c', 2}, {'a', 3}, {'t', 3}, {'s', 10},
};

constexpr u32 OP_DECLARE = 31, OP_DEFINE = 81, END_TOKEN = 0x0000FFFF;
constexpr u32 VERSION_2_0 = 0x0200;               // its instructions have their length in bits 24 to 27
constexpr u32 IS_PARAMETER = 1u << 31;            // set in the tokens of registers
constexpr u32 ALL_COMPONENTS = 15, SWIZZLE_XYZW = 0xE4;

const NamedValue* Find(std::string_view name, const auto& table) {
    for (const NamedValue& row : table) {
        if (name == row.name)
            return &row;
    }
    return nullptr;
}

// Assembles a shader line by line. The functions return false if the line is invalid.
class Assembler {
public:
    Assembler(std::vector<u32>& tokens) : m_tokens(tokens) {}

    bool AssembleLine(std::string_view line) {
        m_text = line.substr(0, std::min(line.find(';'), line.find("//")));
        TrimSpaces();
        if (m_text.empty())
            return true;
        bool isPaired = Accept('+');              // runs together with the previous instruction
        std::string_view name = ReadWord("_");
        if (m_tokens.empty()) {
            const NamedValue* version = Find(name, VERSIONS);
            if (version)
                m_tokens.push_back(version->value);
            return version && m_text.empty();
        }
        if (name.starts_with("dcl"))
            return AssembleDeclaration(name);
        if (name == "def")
            return AssembleDefinition();

        u32 modifiers = 0;
        for (bool found = true; found;) {
            found = false;
            for (const NamedValue& row : RESULT_MODIFIERS) {
                if (name.ends_with(row.name)) {
                    name.remove_suffix(strlen(row.name));
                    modifiers |= row.value;
                    found = true;
                }
            }
        }
        const NamedValue* opcode = Find(name, OPCODES);
        if (!opcode)
            return false;
        size_t start = m_tokens.size();
        m_tokens.push_back(opcode->value | (isPaired ? 1u << 30 : 0));
        if (!m_text.empty()) {
            if (!AssembleTarget(modifiers))
                return false;
            while (Accept(',')) {
                if (!AssembleSource())
                    return false;
            }
        }
        if (Version() == VERSION_2_0)
            m_tokens[start] |= u32(m_tokens.size() - start - 1) << 24;
        return m_text.empty();
    }

private:
    u32 Version() const { return m_tokens[0] & 0xFFFF; }

    void TrimSpaces() {
        while (!m_text.empty() && isspace(u8(m_text.front())))
            m_text.remove_prefix(1);
        while (!m_text.empty() && isspace(u8(m_text.back())))
            m_text.remove_suffix(1);
    }

    bool Accept(char c) {
        if (m_text.empty() || m_text.front() != c)
            return false;
        m_text.remove_prefix(1);
        TrimSpaces();
        return true;
    }

    // Reads letters, digits and the extra characters.
    std::string_view ReadWord(const char* extraCharacters = "") {
        size_t length = 0;
        while (length < m_text.size() && (isalnum(u8(m_text[length])) || strchr(extraCharacters, m_text[length])))
            ++length;
        std::string_view word = m_text.substr(0, length);
        m_text.remove_prefix(length);
        TrimSpaces();
        return word;
    }

    static bool ParseNumber(std::string_view digits, u32& number) {
        number = 0;
        for (char c : digits) {
            if (!isdigit(u8(c)))
                return false;
            number = number * 10 + u32(c - '0');
        }
        return !digits.empty() && number < 2048;
    }

    // Converts a name such as "r0" to a token with the register's type and number.
    static bool ParseRegister(std::string_view name, u32& token) {
        static constexpr NamedValue outputs[] = {{"oPos", 4u << 28}, {"oFog", 4u << 28 | 1}, {"oPts", 4u << 28 | 2}};
        if (const NamedValue* output = Find(name, outputs)) {
            token = IS_PARAMETER | output->value;
            return true;
        }
        u32 type = ~0u;
        size_t letterCount = 1;
        if (name.starts_with("oD") || name.starts_with("oT") || name.starts_with("oC")) {
            type = name[1] == 'D' ? 5 : name[1] == 'T' ? 6 : 8;
            letterCount = 2;
        } else if (!name.empty()) {
            for (const auto& row : REGISTER_TYPES) {
                if (name[0] == row.letter)
                    type = row.type;
            }
        }
        if (type == ~0u)
            return false;
        std::string_view digits = name.substr(letterCount);
        digits = digits.substr(0, digits.find('_'));          // an unknown suffix is ignored
        u32 number = 0;
        bool isValid = ParseNumber(digits, number);
        token = IS_PARAMETER | (type & 7) << 28 | (type >> 3) << 11 | number;
        return isValid;
    }

    // Returns 0 to 3, or -1 for other letters.
    static s32 GetComponent(char letter) {
        const char* found = letter ? strchr("xyzwrgba", letter) : nullptr;
        return found ? s32(found - "xyzwrgba") & 3 : -1;
    }

    bool AssembleTarget(u32 modifiers) {
        u32 token = 0, mask = 0;
        if (!ParseRegister(ReadWord(), token))
            return false;
        if (Accept('.')) {
            for (char letter : ReadWord()) {
                if (GetComponent(letter) < 0)
                    return false;
                mask |= 1u << GetComponent(letter);
            }
        }
        m_tokens.push_back(token | (mask ? mask : ALL_COMPONENTS) << 16 | modifiers);
        return true;
    }

    bool AssembleSource() {
        bool isNegated = Accept('-'), isInverted = false;
        if (m_text.starts_with("1-") || m_text.starts_with("1 -")) {
            m_text.remove_prefix(m_text.find('-') + 1);
            TrimSpaces();
            isInverted = true;
        }
        std::string_view name = ReadWord("_");
        u32 modifier = isInverted ? SOURCE_INVERTED : isNegated ? SOURCE_NEGATED : 0;
        for (const auto& row : SOURCE_MODIFIERS) {
            if (name.ends_with(row.name)) {
                name.remove_suffix(strlen(row.name));
                modifier = isNegated ? row.negated : row.value;
            }
        }
        u32 token = 0, addressToken = 0;
        if (name == "c" && Accept('[')) {
            if (!ReadRelativeIndex(token, addressToken))
                return false;
        } else if (!ParseRegister(name, token)) {
            return false;
        }
        u32 swizzle = SWIZZLE_XYZW;
        if (Accept('.')) {
            std::string_view letters = ReadWord();
            s32 component = 0;                    // the last letter is repeated
            swizzle = 0;
            for (u32 i = 0; i < 4; ++i) {
                if (i < letters.size())
                    component = GetComponent(letters[i]);
                if (component < 0 || letters.empty() || letters.size() > 4)
                    return false;
                swizzle |= u32(component) << i * 2;
            }
        }
        m_tokens.push_back(token | swizzle << 16 | modifier << 24);
        if (addressToken && Version() == VERSION_2_0)
            m_tokens.push_back(addressToken);
        return true;
    }

    // Reads the index of a constant that is relative to the address register: "a0.x + 5]" or "5 + a0.x]".
    bool ReadRelativeIndex(u32& token, u32& addressToken) {
        u32 offset = 0;
        do {
            if (m_text.starts_with("a0")) {
                ReadWord();
                s32 component = Accept('.') && !m_text.empty() ? GetComponent(m_text.front()) : 0;
                if (component < 0)
                    return false;
                ReadWord();
                addressToken = 0xB0000000 | u32(component) * 0x55 << 16;
            } else if (!ParseNumber(ReadWord(), offset)) {
                return false;
            }
        } while (Accept('+'));
        token = 0xA0000000 | offset | (addressToken ? 0x2000 : 0);
        return Accept(']');
    }

    // Assembles a declaration such as "dcl_texcoord1 v0" or "dcl_2d s0".
    bool AssembleDeclaration(std::string_view name) {
        u32 usage = 1u << 31;
        name.remove_prefix(std::min<size_t>(name.size(), strlen("dcl_")));
        if (name == "2d" || name == "cube") {
            usage |= (name == "2d" ? 2u : 3u) << 27;
        } else if (!name.empty()) {
            u32 index = 0;
            while (!name.empty() && isdigit(u8(name.back()))) {
                index = u32(name.back() - '0');
                name.remove_suffix(1);
            }
            const NamedValue* found = Find(name, USAGES);
            if (!found)
                return false;
            usage |= found->value | index << 16;
        }
        m_tokens.push_back(OP_DECLARE | (Version() == VERSION_2_0 ? 2u << 24 : 0));
        m_tokens.push_back(usage);
        return AssembleTarget(0) && m_text.empty();
    }

    // Assembles a definition such as "def c4, 0.5, 0, 0, 1".
    bool AssembleDefinition() {
        m_tokens.push_back(OP_DEFINE | (Version() == VERSION_2_0 ? 5u << 24 : 0));
        if (!AssembleTarget(0))
            return false;
        for (u32 i = 0; i < 4; ++i) {
            if (!Accept(','))
                return false;
            std::string number(m_text.substr(0, m_text.find(',')));
            char* end = nullptr;
            f32 value = strtof(number.c_str(), &end);
            if (end == number.c_str())
                return false;
            m_text.remove_prefix(size_t(end - number.c_str()));
            TrimSpaces();
            u32 bits;
            memcpy(&bits, &value, sizeof bits);
            m_tokens.push_back(bits);
        }
        return m_text.empty();
    }

    std::vector<u32>& m_tokens;
    std::string_view  m_text;                     // remaining text of the current line
};

} // namespace

bool GrAsmShader(const char* text, std::vector<u32>& tokens, std::string& error) {
    tokens.clear();
    Assembler assembler(tokens);
    std::string_view remaining = text;
    for (u32 lineNumber = 1; !remaining.empty(); ++lineNumber) {
        std::string_view line = remaining.substr(0, remaining.find('\n'));
        if (!assembler.AssembleLine(line)) {
            error = "Invalid shader code in line " + std::to_string(lineNumber) + ": " + std::string(line);
            return false;
        }
        remaining.remove_prefix(std::min(line.size() + 1, remaining.size()));
    }
    if (tokens.empty()) {
        error = "The shader has no version";
        return false;
    }
    tokens.push_back(END_TOKEN);
    return true;
}
