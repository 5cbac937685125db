/*
 * Builds GLSL by joining strings, working from shader instructions that have already been decoded.
 * WriteArithmetic gets each operand from SourceText, combines them into a vec4 expression and
 * passes it to Assign, which applies the mask, shift and saturation and appends the statement to
 * m_text. The constructor, ConstantText and CountConstants must agree on def instructions: a
 * directly addressed constant with a def becomes a literal in the text and doesn't have to be
 * sent. TemporariesText and CountConstants need no writer, because they scan the instructions
 * themselves to find how many registers to declare or send. Constant tables have 256 entries, so
 * constant register numbers have to stay below that.
 */
#include "Host/Direct3D/TextWriter.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>

// Formats into a fixed buffer, so it suits single statements and short pieces. vsnprintf returns
// the length that the whole text would need, which is how the ASSERT notices truncation: 2047
// characters still fit beside the terminating null, 2048 don't. Longer text has to be joined from
// several strings.
std::string GlslText(const char* format, ...) {
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    int length = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    ASSERT(length >= 0 && size_t(length) < sizeof text);
    return text;
}

std::string GlslFloat(f32 value) {
    // printf would write "inf" or "nan", which aren't GLSL literals. The bits are passed instead:
    // positive infinity becomes uintBitsToFloat(2139095040u).
    if (!std::isfinite(value)) {
        u32 bits;
        memcpy(&bits, &value, sizeof bits);
        return GlslText("uintBitsToFloat(%uu)", bits);
    }
    // Nine significant digits are enough to restore any f32 exactly. A whole number such as 2 is
    // printed without a point and would be an integer in GLSL, so it becomes "2.0", while "1e+10"
    // is already a float.
    std::string text = GlslText("%.9g", f64(value));
    if (text.find_first_of(".e") == text.npos)
        text += ".0";
    return text;
}

// Rcp, Rsq and Log return large finite numbers for 0 instead of infinity, so that normalising a vector of length 0
// gives 0.
const char* const SharedFunctionsText =
    "float Rcp(float x) { return x == 0.0 ? 3.4e38 : 1.0 / x; }\n"
    "float Rsq(float x) { return x == 0.0 ? 3.4e38 : inversesqrt(abs(x)); }\n"
    "float Log(float x) { return x == 0.0 ? -3.4e38 : log2(abs(x)); }\n"
    "vec4 Lit(vec4 a) {\n"
    "    float specular = a.x > 0.0 && a.y > 0.0 ? pow(a.y, clamp(a.w, -128.0, 128.0)) : 0.0;\n"
    "    return vec4(1.0, max(a.x, 0.0), specular, 1.0);\n"
    "}\n";

// Keeps a reference to `code` and pointers into its instructions, so `code` must outlive the
// writer and its vector must not change meanwhile. If a register has several def instructions, the
// last one counts.
TextWriter::TextWriter(const ShaderCode& code) : m_code(code), m_definitions(256) {
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode == OpDef)
            m_definitions[instruction.destination.number] = &instruction;
    }
}

// `row` selects a row of a matrix, whose first row is in the source's register.
std::string TextWriter::ConstantText(const ShaderParameter& source, u32 row) const {
    u32 number = source.number + row;
    // The register is known only when the program runs, so no literal can take its place here. The
    // clamp keeps the index inside the 256 registers, and CountConstants asks for all of them in
    // this case.
    if (source.isRelative)
        return GlslText("vc[clamp(a0.%c + %u, 0, 255)]", "xyzw"[source.relativeComponent], number);
    const bool isClamped = m_code.isPixelShader && m_code.version < 0x0200;    // old pixel shaders only have -1 to 1
    if (const ShaderInstruction* definition = m_definitions[number]) {
        std::string text = "vec4(";
        for (u32 i = 0; i < 4; ++i) {
            f32 value = definition->values[i];
            // Applies the same limit to literals that the clamp below applies to uniforms: a def
            // value of 2.0 is written as 1.0.
            if (isClamped)
                value = std::clamp(value, -1.0f, 1.0f);
            text += GlslFloat(value) + (i < 3 ? ", " : ")");
        }
        return text;
    }
    if (isClamped)
        return GlslText("clamp(pc[%u], -1.0, 1.0)", number);
    return GlslText(m_code.isPixelShader ? "pc[%u]" : "vc[%u]", number);
}

std::string TextWriter::RegisterName(const ShaderParameter& parameter) const {
    static constexpr const char* rasterizerNames[] = {"oPos", "oFog", "oSize"};
    u32 number = parameter.number;
    switch (parameter.type) {
    case RegisterTemporary: return GlslText("r%u", number);
    case RegisterInput: return GlslText(m_code.isPixelShader ? "D%u" : "v%u", number);
    // In vertex shaders, the same type means the address register.
    case RegisterTexture: return GlslText(m_code.isPixelShader ? "t%u" : "a%u", number);
    case RegisterRasterizer: return rasterizerNames[std::min(number, 2u)];
    case RegisterColorOut: return GlslText("oD%u", number);
    case RegisterCoordinateOut: return GlslText("oT%u", number);
    case RegisterPixelOut: return "oC";
    }
    // Constants don't get here from SourceText, which sends them to ConstantText. Other types
    // without a name read as zero.
    return "vec4(0.0)";
}

// The swizzle comes first, so the modifier works on swizzled components: the `.z` of ModifierDz is
// the third selected one. The result is always a vec4 that callers can extend with `.x` or `.xyz`.
std::string TextWriter::SourceText(const ShaderParameter& source, u32 row) const {
    ShaderParameter rowRegister = source;
    rowRegister.number = u16(source.number + row);
    std::string value = source.type == RegisterConstant ? ConstantText(source, row) : RegisterName(rowRegister);
    constexpr u8 swizzleXyzw = 0xE4;
    // The lowest two bits choose the component for x. 0xE4 is 3, 2, 1, 0 from the highest pair
    // down, which leaves the order unchanged, while 0xFF gives ".wwww".
    if (source.swizzle != swizzleXyzw) {
        value += '.';
        for (u32 i = 0; i < 4; ++i)
            value += "xyzw"[source.swizzle >> i * 2 & 3];
    }
    // The parentheses make each result a single operand. Without them, a bias inside a
    // multiplication would become "r0 - 0.5 * r1", and an appended ".x" would apply only to the
    // last part.
    switch (source.modifier) {
    case ModifierNegate: return "(-" + value + ")";
    case ModifierBias: return "(" + value + " - 0.5)";
    case ModifierBiasNegate: return "(0.5 - " + value + ")";
    case ModifierSign: return "(" + value + " * 2.0 - 1.0)";
    case ModifierSignNegate: return "(1.0 - " + value + " * 2.0)";
    case ModifierComplement: return "(1.0 - " + value + ")";
    case ModifierX2: return "(" + value + " * 2.0)";
    case ModifierX2Negate: return "(" + value + " * -2.0)";
    case ModifierDz: return "(" + value + " / " + value + ".z)";
    case ModifierDw: return "(" + value + " / " + value + ".w)";
    case ModifierAbs: return "abs(" + value + ")";
    case ModifierAbsNegate: return "(-abs(" + value + "))";
    }
    return value;
}

// Mask 5, shift 1 and saturate turn "r1 * r2" into "r0.xz = clamp((r1 * r2).xz * 2.0, 0.0, 1.0);".
// Scaling has to precede the clamp, or results could reach 2. The mask needs at least one bit, as
// GLSL has no empty swizzle. Since this is one statement, the destination may also be a source.
void TextWriter::Assign(const ShaderParameter& destination, const std::string& value) {
    std::string mask;
    for (u32 i = 0; i < 4; ++i) {
        if (destination.mask & 1 << i)
            mask += "xyzw"[i];
    }
    std::string result = "(" + value + ")." + mask;
    if (destination.shift)
        result += " * " + GlslFloat(std::ldexp(1.0f, destination.shift));
    if (destination.saturate)
        result = "clamp(" + result + ", 0.0, 1.0)";
    m_text += "    " + RegisterName(destination) + "." + mask + " = " + result + ";\n";
}

// Operands that the instruction lacks stay empty strings, so each case may use only those its
// opcode has. When it returns false, nothing has been appended and the caller can translate the
// instruction itself.
bool TextWriter::WriteArithmetic(const ShaderInstruction& instruction) {
    const ShaderParameter& destination = instruction.destination;
    std::string a, b, c;
    if (instruction.sourceCount > 0)
        a = SourceText(instruction.sources[0]);
    if (instruction.sourceCount > 1)
        b = SourceText(instruction.sources[1]);
    if (instruction.sourceCount > 2)
        c = SourceText(instruction.sources[2]);
    // Multiplies `a` by a matrix, whose rows are in consecutive registers, beginning with `b`.
    auto multiplyRows = [&](u32 rowCount, const char* components) {
        std::string text = "vec4(";
        for (u32 i = 0; i < 4; ++i) {
            // Rows beyond the matrix give 0. For m4x3 with v0 and a matrix at c4, without def
            // instructions, the text is "vec4(dot(v0, vc[4]), dot(v0, vc[5]), dot(v0, vc[6]),
            // 0.0)".
            if (i < rowCount)
                text += "dot(" + a + components + ", " + SourceText(instruction.sources[1], i) + components + ")";
            else
                text += "0.0";
            text += i < 3 ? ", " : ")";
        }
        return text;
    };
    switch (instruction.opcode) {
    // These add no statement. The values of a def are written wherever its register is read.
    case OpNop: case OpDef: case OpPhase: return true;
    case OpMov: Assign(destination, a); return true;
    case OpAdd: Assign(destination, a + " + " + b); return true;
    case OpSub: Assign(destination, a + " - " + b); return true;
    case OpMad: Assign(destination, a + " * " + b + " + " + c); return true;
    case OpMul: Assign(destination, a + " * " + b); return true;
    // Scalar operations read x after the swizzle, and vec4() repeats the result so that any mask
    // can select from it.
    case OpRcp: Assign(destination, "vec4(Rcp(" + a + ".x))"); return true;
    case OpRsq: Assign(destination, "vec4(Rsq(" + a + ".x))"); return true;
    case OpDp3: Assign(destination, "vec4(dot(" + a + ".xyz, " + b + ".xyz))"); return true;
    case OpDp4: Assign(destination, "vec4(dot(" + a + ", " + b + "))"); return true;
    case OpMin: Assign(destination, "min(" + a + ", " + b + ")"); return true;
    case OpMax: Assign(destination, "max(" + a + ", " + b + ")"); return true;
    // Converting the booleans to vec4 gives 1.0 for true and 0.0 for false.
    case OpSlt: Assign(destination, "vec4(lessThan(" + a + ", " + b + "))"); return true;
    case OpSge: Assign(destination, "vec4(greaterThanEqual(" + a + ", " + b + "))"); return true;
    case OpExp: Assign(destination, "vec4(exp2(" + a + ".x))"); return true;
    case OpLog: Assign(destination, "vec4(Log(" + a + ".x))"); return true;
    case OpLogp: Assign(destination, "vec4(Log(" + a + ".x))"); return true;
    // An x of 2.5 gives (4, 0.5, 5.657, 1): the power of the whole part, the fraction, and the
    // full power.
    case OpExpp:
        Assign(destination, "vec4(exp2(floor(" + a + ".x)), fract(" + a + ".x), exp2(" + a + ".x), 1.0)");
        return true;
    case OpLit: Assign(destination, "Lit(" + a + ")"); return true;
    // With d = 2, sources (_, 4, 4, _) and (_, 0.5, _, 0.5) give (1, 2, 4, 0.5), that is 1, d, d *
    // d and 1 / d.
    case OpDst: Assign(destination, "vec4(1.0, " + a + ".y * " + b + ".y, " + a + ".z, " + b + ".w)"); return true;
    case OpLrp: Assign(destination, a + " * (" + b + " - " + c + ") + " + c); return true;
    case OpFrc: Assign(destination, "fract(" + a + ")"); return true;
    case OpM4x4: Assign(destination, multiplyRows(4, "")); return true;
    case OpM4x3: Assign(destination, multiplyRows(3, "")); return true;
    case OpM3x4: Assign(destination, multiplyRows(4, ".xyz")); return true;
    case OpM3x3: Assign(destination, multiplyRows(3, ".xyz")); return true;
    case OpM3x2: Assign(destination, multiplyRows(2, ".xyz")); return true;
    // GLSL leaves pow undefined for a negative base, hence the abs.
    case OpPow: Assign(destination, "vec4(pow(abs(" + a + ".x), " + b + ".x))"); return true;
    case OpCrs: Assign(destination, "vec4(cross(" + a + ".xyz, " + b + ".xyz), 0.0)"); return true;
    case OpSgn: Assign(destination, "sign(" + a + ")"); return true;
    case OpAbs: Assign(destination, "abs(" + a + ")"); return true;
    // The length comes from xyz, but w is scaled too: (3, 4, 0, 10) becomes (0.6, 0.8, 0, 2).
    case OpNrm: Assign(destination, a + " * Rsq(dot(" + a + ".xyz, " + a + ".xyz))"); return true;
    case OpSincos: Assign(destination, "vec4(cos(" + a + ".x), sin(" + a + ".x), 0.0, 0.0)"); return true;
    // With a boolean selector, mix picks whole components without blending: `b` where `a` is at
    // least 0, else `c`.
    case OpCmp: Assign(destination, "mix(" + c + ", " + b + ", greaterThanEqual(" + a + ", vec4(0.0)))"); return true;
    case OpDp2add: Assign(destination, "vec4(dot(" + a + ".xy, " + b + ".xy) + " + c + ".x)"); return true;
    }
    return false;
}

// Calls `visit(instruction, parameter, sourceIndex)` for all parameters. The index is 0 for both the destination and
// the first source.
static void ForEachParameter(const ShaderCode& code, auto&& visit) {
    for (const ShaderInstruction& instruction : code.instructions) {
        // The destination of a def is a constant being defined, not a register that the shader
        // uses.
        if (instruction.opcode != OpDef)
            visit(instruction, instruction.destination, 0u);
        for (u32 i = 0; i < instruction.sourceCount; ++i)
            visit(instruction, instruction.sources[i], i);
    }
}

std::string TemporariesText(const ShaderCode& code) {
    // Old pixel shaders always have r0 and r1. r0 is the result, and cnd reads it implicitly, so declare both even if
    // no instruction names them.
    u32 count = code.isPixelShader ? 2 : 0;
    ForEachParameter(code, [&](const ShaderInstruction& instruction, const ShaderParameter& parameter, u32 source) {
        // A matrix operand reaches past its named register: four rows starting at r2 need r0 to
        // r5, so the count is 6.
        if (parameter.type == RegisterTemporary)
            count = std::max(count, parameter.number + ShaderCountRows(instruction.opcode, source));
    });
    std::string text;
    // GLSL doesn't initialise local variables. The zeros give a defined value to components that
    // are read before they are written.
    for (u32 i = 0; i < count; ++i)
        text += GlslText("    vec4 r%u = vec4(0.0);\n", i);
    return text;
}

// Returns the highest register needed plus one, not the number of registers used. If a shader
// reads c2 and c7 and a def sets c7, the result is 3.
u32 CountConstants(const ShaderCode& code) {
    bool isDefined[256] = {};
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode == OpDef)
            isDefined[instruction.destination.number] = true;
    }
    u32 count = 0;
    ForEachParameter(code, [&](const ShaderInstruction& instruction, const ShaderParameter& parameter, u32 source) {
        if (parameter.type != RegisterConstant)
            return;
        // An address register can select any constant, so the whole array is needed.
        if (parameter.isRelative)
            count = 256;
        for (u32 i = 0; i < ShaderCountRows(instruction.opcode, source); ++i) {
            if (!isDefined[parameter.number + i])
                count = std::max(count, parameter.number + i + 1);
        }
    });
    return count;
}
