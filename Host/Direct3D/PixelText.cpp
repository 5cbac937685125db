#include "Host/Direct3D/TextWriter.h"

std::string FragmentHead(const FragmentKey& key, const FragmentUse& use) {
    std::string text =
        "#version 330 core\n"
        "#extension GL_ARB_separate_shader_objects : require\n"
        "layout(location = 0) out vec4 result;\n";
    text += TextOf("uniform vec4 ps[%u];\n", PixelSystemCount);
    if (use.constants)
        text += TextOf("uniform vec4 pc[%u];\n", use.constants);
    static constexpr const char* names[] = {"vec4 D0", "vec4 D1", "float Fog"};
    static constexpr const char* missing[] = {"vec4(1.0)", "vec4(0.0)", "1.0"};
    for (u32 i = 0; i < 3; ++i) {
        u32 bit = LinkColour0 << i;
        if (use.links & key.missing & bit)
            text += TextOf("const %s = %s;\n", names[i], missing[i]);
        else if (use.links & bit)
            text += TextOf("layout(location = %u) in %s;\n", i, names[i]);
    }
    for (u32 i = 0; i < 8; ++i) {
        u32 bit = LinkCoordinate0 << i;
        if (use.links & key.missing & bit)
            text += TextOf("const vec4 T%u = vec4(0.0, 0.0, 0.0, 1.0);\n", i);
        else if (use.links & bit)
            text += TextOf("layout(location = %u) in vec4 T%u;\n", 3 + i, i);
        if (use.units & 1 << i)
            text += TextOf("uniform %s S%u;\n", key.cubes >> i & 1 ? "samplerCube" : "sampler2D", i);
    }
    return text;
}

std::string FragmentTail(const FragmentKey& key, const char* colour, bool clamp) {
    std::string text = TextOf("    vec4 fog = ps[%u];\n", PixelSystemFog);
    text += TextOf(clamp ? "    result = clamp(%s, 0.0, 1.0);\n"
                         : "    result = fog.w > 0.0 ? %s : clamp(%s, 0.0, 1.0);\n", colour, colour);
    text += "    result.rgb = mix(fog.rgb, result.rgb, max(Fog, fog.w));\n";
    if (key.alphaTest)
        text += TextOf("    vec4 test = ps[%u];\n"
                       "    float alpha = floor(clamp(result.a, 0.0, 1.0) * 255.0 + 0.5);\n"
                       "    if ((alpha < test.x ? test.y : alpha > test.x ? test.w : test.z) == 0.0)\n"
                       "        discard;\n", PixelSystemAlpha);
    return text + "}\n";
}

std::string FragmentSample(const FragmentKey& key, u32 unit, const std::string& at, const char* bias) {
    return TextOf(key.cubes >> unit & 1 ? "texture(S%u, (%s).xyz%s)" : "texture(S%u, (%s).xy%s)", unit, at.c_str(),
                  bias);
}

FragmentUse PixelUse(const ShaderCode& code) {
    FragmentUse use;
    use.links = LinkFog;
    use.constants = TextConstants(code);
    bool old = code.version <= 0x0103;
    for (const ShaderInstruction& instruction : code.instructions) {
        u32 stage = instruction.to.number;
        switch (instruction.opcode) {
        case OpTex:
            if (code.version == 0x0200) {
                use.units |= 1 << instruction.from[1].number;
                break;
            }
            [[fallthrough]];
        case OpTexbem: case OpTexbeml: case OpTexreg2ar: case OpTexreg2gb: case OpTexreg2rgb: case OpTexm3x2tex:
        case OpTexm3x3tex: case OpTexm3x3spec: case OpTexm3x3vspec: case OpTexdp3tex:
            use.units |= 1 << stage;
        }
        // Old texture instructions name the stage whose coordinate they take.
        if (old && instruction.opcode >= OpTexcoord && instruction.to.type == RegisterTexture &&
            instruction.opcode != OpCnd && instruction.opcode != OpCmp && instruction.opcode != OpDef)
            use.links |= LinkCoordinate0 << stage;
        if (!old && instruction.opcode == OpTexkill && instruction.to.type == RegisterTexture)
            use.links |= LinkCoordinate0 << stage;
        for (u32 i = 0; i < instruction.sources; ++i) {
            const ShaderParameter& from = instruction.from[i];
            if (from.type == RegisterInput)
                use.links |= LinkColour0 << from.number;
            if (!old && from.type == RegisterTexture)
                use.links |= LinkCoordinate0 << from.number;
        }
    }
    return use;
}

namespace {

class PixelWriter {
public:
    PixelWriter(const ShaderCode& code, const FragmentKey& key) : m_code(code), m_key(key), m_writer(code) {}

    std::string Text() {
        for (const ShaderInstruction& instruction : m_code.instructions) {
            bool texture = m_code.version <= 0x0103 ? OldTexture(instruction) : NewTexture(instruction);
            if (!texture && !m_writer.Arithmetic(instruction))
                Condition(instruction);
        }
        return m_writer.Text();
    }

private:
    std::string Sample(u32 unit, const std::string& at, const char* bias = "") const {
        return FragmentSample(m_key, unit, at, bias);
    }

    std::string Coordinate(u32 stage) const {
        return TextOf(m_key.projected >> stage & 1 ? "(T%u / T%u.w)" : "T%u", stage, stage);
    }

    std::string Shift(u32 stage, const std::string& by) const {
        std::string matrix = TextOf("ps[%u]", PixelSystemBump + stage);
        return "vec2(dot(" + matrix + ".xz, " + by + ".xy), dot(" + matrix + ".yw, " + by + ".xy))";
    }

    void Set(const ShaderInstruction& instruction, const std::string& value) {
        m_writer.Assign(instruction.to, value);
    }

    bool OldTexture(const ShaderInstruction& instruction) {
        u32 m = instruction.to.number;
        std::string n = instruction.sources ? m_writer.Source(instruction.from[0]) : "";
        std::string row = TextOf("dot(T%u.xyz, ", m) + n + ".rgb)";
        switch (instruction.opcode) {
        case OpTexcoord:
            Set(instruction, TextOf("vec4(clamp(T%u.xyz, 0.0, 1.0), 1.0)", m));
            return true;
        case OpTexkill:
            m_writer.Add(TextOf("    if (any(lessThan(T%u.xyz, vec3(0.0))))\n        discard;\n", m));
            return true;
        case OpTex:
            Set(instruction, Sample(m, Coordinate(m)));
            return true;
        case OpTexbem: case OpTexbeml: {
            std::string value = Sample(m, "vec4(" + Coordinate(m) + ".xy + " + Shift(m, n) + ", 0.0, 0.0)");
            if (instruction.opcode == OpTexbeml) {
                std::string luminance = TextOf("ps[%u]", PixelSystemLuminance + m);
                value +=
                    " * vec4(vec3(clamp(" + n + ".b * " + luminance + ".x + " + luminance + ".y, 0.0, 1.0)), 1.0)";
            }
            Set(instruction, value);
            return true;
        }
        case OpTexreg2ar: Set(instruction, Sample(m, n + ".arrr")); return true;
        case OpTexreg2gb: Set(instruction, Sample(m, n + ".gbbb")); return true;
        case OpTexreg2rgb: Set(instruction, Sample(m, n + ".rgbb")); return true;
        case OpTexdp3: Set(instruction, "vec4(" + row + ")"); return true;
        case OpTexdp3tex: Set(instruction, Sample(m, "vec4(" + row + ", 0.0, 0.0, 0.0)")); return true;
        case OpTexm3x2pad: case OpTexm3x3pad:
            m_writer.Add(TextOf("    float row%u = ", m_row) + row + ";\n");
            m_rows[m_rows[0].empty() ? 0 : 1] = TextOf("row%u", m_row++);
            return true;
        case OpTexm3x2tex:
            Set(instruction, Sample(m, "vec4(" + m_rows[0] + ", " + row + ", 0.0, 0.0)"));
            break;
        case OpTexm3x3:
            Set(instruction, "vec4(" + m_rows[0] + ", " + m_rows[1] + ", " + row + ", 1.0)");
            break;
        case OpTexm3x3tex:
            Set(instruction, Sample(m, "vec4(" + m_rows[0] + ", " + m_rows[1] + ", " + row + ", 0.0)"));
            break;
        case OpTexm3x3spec: case OpTexm3x3vspec: {
            std::string eye = instruction.opcode == OpTexm3x3spec
                                  ? m_writer.Source(instruction.from[1]) + ".xyz"
                                  : TextOf("vec3(T%u.w, T%u.w, T%u.w)", m - 2, m - 1, m);
            m_writer.Add(TextOf("    vec3 u%u = vec3(", m_row) + m_rows[0] + ", " + m_rows[1] + ", " + row + ");\n");
            m_writer.Add(TextOf("    vec3 e%u = ", m_row) + eye + ";\n");
            Set(instruction, Sample(m, TextOf("vec4(2.0 * dot(u%u, e%u) / dot(u%u, u%u) * u%u - e%u, 0.0)",
                                              m_row, m_row, m_row, m_row, m_row, m_row)));
            ++m_row;
            break;
        }
        default:
            return false;
        }
        m_rows[0].clear();
        m_rows[1].clear();
        return true;
    }

    // Versions 1.4 and 2.0: coordinates are sources like any others.
    bool NewTexture(const ShaderInstruction& instruction) {
        u32 m = instruction.to.number;
        switch (instruction.opcode) {
        case OpTexcoord:
            Set(instruction, m_writer.Source(instruction.from[0]));
            return true;
        case OpTexkill:
            m_writer.Add("    if (any(lessThan(" + m_writer.Name(instruction.to) +
                         ".xyz, vec3(0.0))))\n        discard;\n");
            return true;
        case OpTex: {
            u32 unit = m_code.version == 0x0200 ? instruction.from[1].number : m;
            std::string at = m_writer.Source(instruction.from[0]);
            bool divide = instruction.control == 1;
            if (m_code.version == 0x0104)
                divide =
                    instruction.from[0].type == RegisterTexture && m_key.projected >> instruction.from[0].number & 1;
            if (divide)
                at += " / " + at + ".w";
            std::string bias = instruction.control == 2 && m_code.version == 0x0200 ? ", " + at + ".w" : "";
            Set(instruction, Sample(unit, at, bias.c_str()));
            return true;
        }
        case OpBem:
            Set(instruction, "vec4(" + m_writer.Source(instruction.from[0]) + ".xy + " +
                             Shift(m, m_writer.Source(instruction.from[1])) + ", 0.0, 0.0)");
            return true;
        }
        return false;
    }

    void Condition(const ShaderInstruction& instruction) {
        std::string a = m_writer.Source(instruction.from[0]);
        std::string b = m_writer.Source(instruction.from[1]), c = m_writer.Source(instruction.from[2]);
        if (m_code.version <= 0x0103)
            Set(instruction, "(r0.a > 0.5 ? " + b + " : " + c + ")");
        else
            Set(instruction, "mix(" + c + ", " + b + ", greaterThan(" + a + ", vec4(0.5)))");
    }

    const ShaderCode& m_code;
    const FragmentKey& m_key;
    TextWriter m_writer;
    std::string m_rows[2];           // the names of the texture matrix's rows so far
    u32 m_row = 0;
};

} // namespace

std::string PixelTextMake(const ShaderCode& code, const FragmentKey& key) {
    FragmentUse use = PixelUse(code);
    bool modern = code.version == 0x0200;
    std::string text = FragmentHead(key, use) + TextFunctions + "void main() {\n" + TextTemporaries(code);
    if (modern)
        text += "    vec4 oC = vec4(0.0);\n";
    // In old shaders t holds what was read from the stage; later on it is the coordinate itself.
    for (u32 i = 0; i < 8; ++i) {
        if (code.version <= 0x0103 && i < 4)
            text += TextOf("    vec4 t%u = vec4(0.0);\n", i);
        else if (code.version > 0x0103 && use.links & LinkCoordinate0 << i)
            text += TextOf("    vec4 t%u = T%u;\n", i, i);
    }
    text += PixelWriter(code, key).Text();
    // Results of version 2.0 keep their range for floating-point targets; fixed-point ones clamp by themselves.
    return text + FragmentTail(key, modern ? "oC" : "r0", !modern);
}
