#include "Host/Direct3D/TextWriter.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>

std::string TextOf(const char* format, ...) {
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    int length = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    ASSERT(length >= 0 && size_t(length) < sizeof text);
    return text;
}

std::string TextOfFloat(f32 value) {
    if (!std::isfinite(value)) {
        u32 bits;
        memcpy(&bits, &value, sizeof bits);
        return TextOf("uintBitsToFloat(%uu)", bits);
    }
    std::string text = TextOf("%.9g", f64(value));
    if (text.find_first_of(".e") == text.npos)
        text += ".0";
    return text;
}

// A large finite number in place of infinity keeps a vector of length zero at zero after normalising.
const char* const TextFunctions =
    "float Rcp(float x) { return x == 0.0 ? 3.4e38 : 1.0 / x; }\n"
    "float Rsq(float x) { return x == 0.0 ? 3.4e38 : inversesqrt(abs(x)); }\n"
    "float Log(float x) { return x == 0.0 ? -3.4e38 : log2(abs(x)); }\n"
    "vec4 Lit(vec4 a) {\n"
    "    float specular = a.x > 0.0 && a.y > 0.0 ? pow(a.y, clamp(a.w, -128.0, 128.0)) : 0.0;\n"
    "    return vec4(1.0, max(a.x, 0.0), specular, 1.0);\n"
    "}\n";

TextWriter::TextWriter(const ShaderCode& code) : m_code(code), m_defined(256) {
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode == OpDef)
            m_defined[instruction.to.number] = &instruction;
    }
}

std::string TextWriter::Constant(const ShaderParameter& from, u32 row) const {
    u32 number = from.number + row;
    if (from.relative)
        return TextOf("vc[clamp(a0.%c + %u, 0, 255)]", "xyzw"[from.relativeComponent], number);
    bool clamped = m_code.pixel && m_code.version < 0x0200;
    if (const ShaderInstruction* defined = m_defined[number]) {
        std::string text = "vec4(";
        for (u32 i = 0; i < 4; ++i) {
            f32 value = defined->values[i];
            if (clamped)
                value = value < -1 ? -1 : value > 1 ? 1 : value;
            text += TextOfFloat(value) + (i < 3 ? ", " : ")");
        }
        return text;
    }
    return TextOf(clamped ? "clamp(pc[%u], -1.0, 1.0)" : m_code.pixel ? "pc[%u]" : "vc[%u]", number);
}

std::string TextWriter::Name(const ShaderParameter& parameter) const {
    u32 number = parameter.number;
    switch (parameter.type) {
    case RegisterTemporary: return TextOf("r%u", number);
    case RegisterInput: return TextOf(m_code.pixel ? "D%u" : "v%u", number);
    case RegisterTexture: return TextOf(m_code.pixel ? "t%u" : "a%u", number);
    case RegisterRasterizer: return number == 0 ? "oPos" : number == 1 ? "oFog" : "oSize";
    case RegisterColourOut: return TextOf("oD%u", number);
    case RegisterCoordinateOut: return TextOf("oT%u", number);
    case RegisterPixelOut: return "oC";
    }
    return "vec4(0.0)";
}

std::string TextWriter::Source(const ShaderParameter& from, u32 row) const {
    ShaderParameter at = from;
    at.number = u16(from.number + row);
    std::string value = from.type == RegisterConstant ? Constant(from, row) : Name(at);
    if (from.swizzle != 0xE4) {
        value += '.';
        for (u32 i = 0; i < 4; ++i)
            value += "xyzw"[from.swizzle >> i * 2 & 3];
    }
    switch (from.modifier) {
    case 1: return "(-" + value + ")";
    case 2: return "(" + value + " - 0.5)";
    case 3: return "(0.5 - " + value + ")";
    case 4: return "(" + value + " * 2.0 - 1.0)";
    case 5: return "(1.0 - " + value + " * 2.0)";
    case 6: return "(1.0 - " + value + ")";
    case 7: return "(" + value + " * 2.0)";
    case 8: return "(" + value + " * -2.0)";
    case 9: return "(" + value + " / " + value + ".z)";
    case 10: return "(" + value + " / " + value + ".w)";
    case 11: return "abs(" + value + ")";
    case 12: return "(-abs(" + value + "))";
    }
    return value;
}

void TextWriter::Assign(const ShaderParameter& to, const std::string& value) {
    std::string mask;
    for (u32 i = 0; i < 4; ++i) {
        if (to.mask & 1 << i)
            mask += "xyzw"[i];
    }
    std::string result = "(" + value + ")." + mask;
    if (to.shift)
        result += " * " + TextOfFloat(std::ldexp(1.0f, to.shift));
    if (to.saturate)
        result = "clamp(" + result + ", 0.0, 1.0)";
    m_text += "    " + Name(to) + "." + mask + " = " + result + ";\n";
}

bool TextWriter::Arithmetic(const ShaderInstruction& instruction) {
    const ShaderParameter& to = instruction.to;
    std::string a, b, c;
    if (instruction.sources > 0)
        a = Source(instruction.from[0]);
    if (instruction.sources > 1)
        b = Source(instruction.from[1]);
    if (instruction.sources > 2)
        c = Source(instruction.from[2]);
    auto rows = [&](u32 count, const char* part) {
        std::string text = "vec4(";
        for (u32 i = 0; i < 4; ++i) {
            text += i < count ? "dot(" + a + part + ", " + Source(instruction.from[1], i) + part + ")" : "0.0";
            text += i < 3 ? ", " : ")";
        }
        return text;
    };
    switch (instruction.opcode) {
    case OpNop: case OpDef: case OpPhase: return true;
    case OpMov: Assign(to, a); return true;
    case OpAdd: Assign(to, a + " + " + b); return true;
    case OpSub: Assign(to, a + " - " + b); return true;
    case OpMad: Assign(to, a + " * " + b + " + " + c); return true;
    case OpMul: Assign(to, a + " * " + b); return true;
    case OpRcp: Assign(to, "vec4(Rcp(" + a + ".x))"); return true;
    case OpRsq: Assign(to, "vec4(Rsq(" + a + ".x))"); return true;
    case OpDp3: Assign(to, "vec4(dot(" + a + ".xyz, " + b + ".xyz))"); return true;
    case OpDp4: Assign(to, "vec4(dot(" + a + ", " + b + "))"); return true;
    case OpMin: Assign(to, "min(" + a + ", " + b + ")"); return true;
    case OpMax: Assign(to, "max(" + a + ", " + b + ")"); return true;
    case OpSlt: Assign(to, "vec4(lessThan(" + a + ", " + b + "))"); return true;
    case OpSge: Assign(to, "vec4(greaterThanEqual(" + a + ", " + b + "))"); return true;
    case OpExp: Assign(to, "vec4(exp2(" + a + ".x))"); return true;
    case OpLog: Assign(to, "vec4(Log(" + a + ".x))"); return true;
    case OpLogp: Assign(to, "vec4(Log(" + a + ".x))"); return true;
    case OpExpp: Assign(to, "vec4(exp2(floor(" + a + ".x)), fract(" + a + ".x), exp2(" + a + ".x), 1.0)"); return true;
    case OpLit: Assign(to, "Lit(" + a + ")"); return true;
    case OpDst: Assign(to, "vec4(1.0, " + a + ".y * " + b + ".y, " + a + ".z, " + b + ".w)"); return true;
    case OpLrp: Assign(to, a + " * (" + b + " - " + c + ") + " + c); return true;
    case OpFrc: Assign(to, "fract(" + a + ")"); return true;
    case OpM4x4: Assign(to, rows(4, "")); return true;
    case OpM4x3: Assign(to, rows(3, "")); return true;
    case OpM3x4: Assign(to, rows(4, ".xyz")); return true;
    case OpM3x3: Assign(to, rows(3, ".xyz")); return true;
    case OpM3x2: Assign(to, rows(2, ".xyz")); return true;
    case OpPow: Assign(to, "vec4(pow(abs(" + a + ".x), " + b + ".x))"); return true;
    case OpCrs: Assign(to, "vec4(cross(" + a + ".xyz, " + b + ".xyz), 0.0)"); return true;
    case OpSgn: Assign(to, "sign(" + a + ")"); return true;
    case OpAbs: Assign(to, "abs(" + a + ")"); return true;
    case OpNrm: Assign(to, a + " * Rsq(dot(" + a + ".xyz, " + a + ".xyz))"); return true;
    case OpSincos: Assign(to, "vec4(cos(" + a + ".x), sin(" + a + ".x), 0.0, 0.0)"); return true;
    case OpCmp: Assign(to, "mix(" + c + ", " + b + ", greaterThanEqual(" + a + ", vec4(0.0)))"); return true;
    case OpDp2add: Assign(to, "vec4(dot(" + a + ".xy, " + b + ".xy) + " + c + ".x)"); return true;
    }
    return false;
}

static void ForEachParameter(const ShaderCode& code, auto&& visit) {
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode != OpDef)
            visit(instruction, instruction.to, 0u);
        for (u32 i = 0; i < instruction.sources; ++i)
            visit(instruction, instruction.from[i], i);
    }
}

static u32 RowsRead(const ShaderInstruction& instruction, u32 source) {
    if (source != 1)
        return 1;
    switch (instruction.opcode) {
    case OpM4x4: case OpM3x4: return 4;
    case OpM4x3: case OpM3x3: return 3;
    case OpM3x2: return 2;
    }
    return 1;
}

std::string TextTemporaries(const ShaderCode& code) {
    u32 count = code.pixel ? 2 : 0;                  // r0 is the result of old pixel shaders, and cnd reads it
    ForEachParameter(code, [&](const ShaderInstruction& instruction, const ShaderParameter& parameter, u32 source) {
        if (parameter.type == RegisterTemporary)
            count = std::max(count, parameter.number + RowsRead(instruction, source));
    });
    std::string text;
    for (u32 i = 0; i < count; ++i)
        text += TextOf("    vec4 r%u = vec4(0.0);\n", i);
    return text;
}

u32 TextConstants(const ShaderCode& code) {
    bool defined[256] = {};
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode == OpDef)
            defined[instruction.to.number] = true;
    }
    u32 count = 0;
    ForEachParameter(code, [&](const ShaderInstruction& instruction, const ShaderParameter& parameter, u32 source) {
        if (parameter.type != RegisterConstant)
            return;
        if (parameter.relative)
            count = 256;
        for (u32 i = 0; i < RowsRead(instruction, source); ++i) {
            if (!defined[parameter.number + i])
                count = std::max(count, parameter.number + i + 1);
        }
    });
    return count;
}
