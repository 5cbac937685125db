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

enum RegisterType : u32 { REGISTER_CONSTANT = 2, REGISTER_ADDRESS = 3, REGISTER_OUTPUT = 4 };
constexpr NamedValue REGISTER_TYPES[] = {
    {"r", 0},  {"v", 1},  {"c", REGISTER_CONSTANT}, {"a", REGISTER_ADDRESS}, {"t", 3}, {"oD", 5}, {"oT", 6},
    {"oC", 8}, {"s", 10},
};
// Registers of the type REGISTER_OUTPUT have names instead of numbers.
constexpr NamedValue OUTPUTS[] = {{"oPos", 0}, {"oFog", 1}, {"oPts", 2}};

constexpr u32 OP_DECLARE = 31, OP_DEFINE = 81, END_TOKEN = 0x0000FFFF;
constexpr u32 VERSION_2_0 = 0x0200;               // its instructions have their length in bits 24 to 27
constexpr u32 IS_PARAMETER = 1u << 31;            // set in the tokens of registers
constexpr u32 IS_RELATIVE = 1u << 13;             // the index of a constant is relative to the address register
constexpr u32 IS_PAIRED = 1u << 30;               // the instruction runs together with the previous one
constexpr u32 ALL_COMPONENTS = 15, SWIZZLE_XYZW = 0xE4;
constexpr u32 REPEAT_COMPONENT = 0x55;            // times a component: a swizzle with only this component

const NamedValue* Find(std::string_view name, const auto& table) {
    for (const NamedValue& row : table) {
        if (name == row.name)
            return &row;
    }
    return nullptr;
}

constexpr u32 MakeRegister(u32 type, u32 number) {
    return IS_PARAMETER | (type & 7) << 28 | (type >> 3) << 11 | number;
}

// Assembles a shader line by line. The functions return false if the line is invalid.
class Assembler {
public:
    Assembler(std::vector<u32>& tokens) : m_tokens(tokens) {}

    // Appends the tokens of one line.
    bool AssembleLine(std::string_view line) {
        m_text = line.substr(0, std::min(line.find(';'), line.find("//")));
        TrimSpaces();
        if (m_text.empty())
            return true;
        bool isPaired = Accept('+');
        std::string_view name = ReadWord("_");
        if (m_tokens.empty()) {                   // the first line contains the version
            const NamedValue* version = Find(name, VERSIONS);
            if (version)
                m_tokens.push_back(version->value);
            return version && m_text.empty();
        }
        if (name.starts_with("dcl"))
            return AssembleDeclaration(name);
        if (name == "def")
            return AssembleDefinition();

        const u32 modifiers = RemoveResultModifiers(name);
        const NamedValue* opcode = Find(name, OPCODES);
        if (!opcode)
            return false;
        size_t start = m_tokens.size();
        m_tokens.push_back(opcode->value | (isPaired ? IS_PAIRED : 0));
        if (!m_text.empty()) {
            if (!AssembleTarget(modifiers))
                return false;
            while (Accept(',')) {
                if (!AssembleSource())
                    return false;
            }
        }
        m_tokens[start] |= GetLengthBits(u32(m_tokens.size() - start - 1));
        return m_text.empty();
    }

private:
    u32 Version() const { return m_tokens[0] & 0xFFFF; }
    // Returns the bits of an instruction for the number of tokens that follow it. Only version 2.0 has them.
    u32 GetLengthBits(u32 tokenCount) const { return Version() == VERSION_2_0 ? tokenCount << 24 : 0; }

    void TrimSpaces() {
        while (!m_text.empty() && isspace(u8(m_text.front())))
            m_text.remove_prefix(1);
        while (!m_text.empty() && isspace(u8(m_text.back())))
            m_text.remove_suffix(1);
    }

    // Skips the character. Returns false if the text doesn't begin with it.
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

    // Removes all suffixes of an instruction, and returns their bits.
    static u32 RemoveResultModifiers(std::string_view& name) {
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
        return modifiers;
    }

    // Converts a name such as "r0" to a token with the register's type and number.
    static bool ParseRegister(std::string_view name, u32& token) {
        if (const NamedValue* output = Find(name, OUTPUTS)) {
            token = MakeRegister(REGISTER_OUTPUT, output->value);
            return true;
        }
        const NamedValue* type = nullptr;
        for (const NamedValue& row : REGISTER_TYPES) {
            if (name.starts_with(row.name)) {
                type = &row;
                break;
            }
        }
        if (!type)
            return false;
        std::string_view digits = name.substr(strlen(type->name));
        digits = digits.substr(0, digits.find('_'));          // an unknown suffix is ignored
        u32 number = 0;
        bool isValid = ParseNumber(digits, number);
        token = MakeRegister(type->value, number);
        return isValid;
    }

    // Returns 0 to 3, or -1 for other letters.
    static s32 GetComponent(char letter) {
        const char* found = letter ? strchr("xyzwrgba", letter) : nullptr;
        return found ? s32(found - "xyzwrgba") & 3 : -1;
    }

    // Assembles the register that receives the result. Its components are a mask, such as "r0.xy".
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

    // Reads an operand such as "-r0", "1-r0", "r0_x2" or "-r0_x2". Returns its modifier, and stores the register in
    // `name`. Suffixes have a separate value for negated operands.
    u32 ReadModifierAndName(std::string_view& name) {
        const bool isNegated = Accept('-');
        const bool isInverted = m_text.starts_with("1-") || m_text.starts_with("1 -");
        if (isInverted) {
            m_text.remove_prefix(m_text.find('-') + 1);
            TrimSpaces();
        }
        u32 modifier = 0;
        if (isInverted)
            modifier = SOURCE_INVERTED;
        else if (isNegated)
            modifier = SOURCE_NEGATED;
        name = ReadWord("_");
        for (const auto& row : SOURCE_MODIFIERS) {
            if (name.ends_with(row.name)) {
                name.remove_suffix(strlen(row.name));
                modifier = isNegated ? row.negated : row.value;
            }
        }
        return modifier;
    }

    // Assembles an operand, such as "-r0_x2.wzyx" or "c[a0.x + 5]".
    bool AssembleSource() {
        std::string_view name;
        const u32 modifier = ReadModifierAndName(name);
        u32 token = 0, addressToken = 0;
        if (name == "c" && Accept('[')) {
            if (!ReadRelativeIndex(token, addressToken))
                return false;
        } else if (!ParseRegister(name, token)) {
            return false;
        }
        u32 swizzle = SWIZZLE_XYZW;
        if (Accept('.') && !ParseSwizzle(ReadWord(), swizzle))
            return false;
        m_tokens.push_back(token | swizzle << 16 | modifier << 24);
        if (addressToken && Version() == VERSION_2_0)
            m_tokens.push_back(addressToken);
        return true;
    }

    // Converts one to four component letters. The last one is repeated.
    static bool ParseSwizzle(std::string_view letters, u32& swizzle) {
        if (letters.empty() || letters.size() > 4)
            return false;
        swizzle = 0;
        for (size_t i = 0; i < 4; ++i) {
            s32 component = GetComponent(letters[std::min(i, letters.size() - 1)]);
            if (component < 0)
                return false;
            swizzle |= u32(component) << i * 2;
        }
        return true;
    }

    // Reads the component after "a0", such as ".y". If there is none, returns 0, which is x. Returns -1 if it isn't
    // valid.
    s32 ReadAddressComponent() {
        const bool hasComponent = Accept('.') && !m_text.empty();
        const std::string_view letters = ReadWord();
        if (!hasComponent)
            return 0;
        return letters.empty() ? -1 : GetComponent(letters.front());
    }

    // Reads the index of a constant that is relative to the address register: "a0.x + 5]" or "5 + a0.x]".
    bool ReadRelativeIndex(u32& token, u32& addressToken) {
        u32 offset = 0;
        do {
            if (m_text.starts_with("a0")) {
                ReadWord();
                const s32 component = ReadAddressComponent();
                if (component < 0)
                    return false;
                addressToken = MakeRegister(REGISTER_ADDRESS, 0) | u32(component) * REPEAT_COMPONENT << 16;
            } else if (!ParseNumber(ReadWord(), offset)) {
                return false;
            }
        } while (Accept('+'));
        token = MakeRegister(REGISTER_CONSTANT, offset) | (addressToken ? IS_RELATIVE : 0);
        return Accept(']');
    }

    // Assembles a declaration such as "dcl_texcoord1 v0" or "dcl_2d s0".
    bool AssembleDeclaration(std::string_view name) {
        constexpr u32 type2d = 2, typeCube = 3, textureTypeShift = 27;
        u32 usage = IS_PARAMETER;
        name.remove_prefix(std::min<size_t>(name.size(), strlen("dcl_")));
        if (name == "2d" || name == "cube") {
            usage |= (name == "2d" ? type2d : typeCube) << textureTypeShift;
        } else if (!name.empty()) {
            u32 index = 0;
            // Usages have an index of one digit. Of several digits, only the first is used: it is read last.
            while (!name.empty() && isdigit(u8(name.back()))) {
                index = u32(name.back() - '0');
                name.remove_suffix(1);
            }
            const NamedValue* found = Find(name, USAGES);
            if (!found)
                return false;
            usage |= found->value | index << 16;
        }
        m_tokens.push_back(OP_DECLARE | GetLengthBits(2));
        m_tokens.push_back(usage);
        return AssembleTarget(0) && m_text.empty();
    }

    // Assembles a definition such as "def c4, 0.5, 0, 0, 1".
    bool AssembleDefinition() {
        m_tokens.push_back(OP_DEFINE | GetLengthBits(5));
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
