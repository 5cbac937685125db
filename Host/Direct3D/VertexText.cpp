#include "Host/Direct3D/TextWriter.h"

#include <bit>

// The end of every vertex program. It converts clipPosition from Direct3D's clip space to OpenGL's:
// - Pixel centres have whole coordinates in Direct3D, but are half a pixel further in OpenGL. Positions are shifted by
//   slightly less, 63/128 of a pixel. If an edge runs exactly through pixel centres, the same pixels are then drawn as
//   in Direct3D, whatever the driver's rule is for this case.
// - Surfaces are stored with Direct3D's top row first, so y is negated.
// - Depth ranges from 0 to w in Direct3D, and from -w to w in OpenGL.
//
// All programs have exactly the same lines, so that two shaders with the same calculation get the same depth.
const char* const VertexTailText =
    "    gl_Position.x = clipPosition.x + clipPosition.w * vs[0].x;\n"
    "    gl_Position.y = clipPosition.w * vs[0].y - clipPosition.y;\n"
    "    gl_Position.z = 2.0 * (clipPosition.z + vs[0].z * clipPosition.w) - clipPosition.w;\n"
    "    gl_Position.w = clipPosition.w;\n"
    "}\n";

const char* const VertexHeadText =
    "#version 330 core\n"
    "#extension GL_ARB_separate_shader_objects : require\n"
    "out gl_PerVertex { vec4 gl_Position; };\n"
    "invariant gl_Position;\n"
    "uniform vec4 vs[2];\n";

// The values that are passed to the fragment program, except for the texture coordinates. The index is the location.
struct Link { const char* name; const char* type; u32 bit; const char* initial; };
static constexpr Link LINKS[] = {
    {"D0", "vec4", LinkColor0, "1.0"}, {"D1", "vec4", LinkColor1, "0.0"}, {"Fog", "float", LinkFog, "1.0"},
};

std::string VertexLinksText(u32 outputs) {
    std::string text;
    for (u32 i = 0; i < 3; ++i) {
        if (outputs & LINKS[i].bit)
            text += GlslText("layout(location = %u) out %s %s;\n", i, LINKS[i].type, LINKS[i].name);
    }
    for (u32 i = 0; i < 8; ++i) {
        if (outputs & LinkCoordinate0 << i)
            text += GlslText("layout(location = %u) out vec4 T%u;\n", LinkLocationCoordinate0 + i, i);
    }
    return text;
}

namespace {

// The registers that a shader reads and writes.
struct RegisterUse {
    u32  inputs = 0;                     // a bit for each input register that is read
    u32  outputs = LinkColor0 | LinkFog; // every vertex program has these two
    bool usesAddress = false;
    char fogComponent = 'x';             // fog is a single number: the first component that is written
};

RegisterUse GetRegisterUse(const ShaderCode& code) {
    RegisterUse use;
    for (const ShaderInstruction& instruction : code.instructions) {
        const ShaderParameter& destination = instruction.destination;
        if (destination.type == RegisterAddress)
            use.usesAddress = true;
        const bool isFog = destination.type == RegisterRasterizer && destination.number == 1;
        if (isFog)
            use.fogComponent = "xyzw"[std::countr_zero(destination.mask)];       // the lowest bit of the mask
        if (destination.type == RegisterColorOut)
            use.outputs |= LinkColor0 << destination.number;
        if (destination.type == RegisterCoordinateOut)
            use.outputs |= LinkCoordinate0 << destination.number;
        for (u32 i = 0; i < instruction.sourceCount; ++i) {
            const ShaderParameter& source = instruction.sources[i];
            if (source.isRelative)
                use.usesAddress = true;
            if (source.type == RegisterInput)
                use.inputs |= 0xFu << source.number;     // up to four for a matrix; declaring too many is harmless
        }
    }
    return use;
}

// Returns the text up to the first instruction.
std::string DeclarationsText(const ShaderCode& code, const RegisterUse& use, u32 constantCount) {
    std::string text = VertexHeadText;
    if (constantCount)
        text += GlslText("uniform vec4 vc[%u];\n", constantCount);
    text += VertexLinksText(use.outputs);
    if (code.hasDeclarations) {
        for (const ShaderInput& input : code.inputs)
            text += GlslText("layout(location = %u) in vec4 v%u;\n", input.location, input.number);
    } else {
        for (u32 i = 0; i < VertexLocationCount; ++i) {
            if (use.inputs & 1 << i)
                text += GlslText("layout(location = %u) in vec4 v%u;\n", i, i);
        }
    }
    text += SharedFunctionsText;
    text += "void main() {\n    vec4 oPos = vec4(0.0, 0.0, 0.0, 1.0), oFog = vec4(1.0), oSize = vec4(1.0);\n";
    text += TemporariesText(code);
    if (use.usesAddress)
        text += "    ivec4 a0 = ivec4(0);\n";
    for (u32 i = 0; i < 2; ++i) {
        if (use.outputs & LinkColor0 << i)
            text += GlslText("    vec4 oD%u = vec4(%s);\n", i, LINKS[i].initial);
    }
    for (u32 i = 0; i < 8; ++i) {
        if (use.outputs & LinkCoordinate0 << i)
            text += GlslText("    vec4 oT%u = vec4(0.0, 0.0, 0.0, 1.0);\n", i);
    }
    return text;
}

// Returns the text after the last instruction, which passes on the results. The first colour and the fog are always
// among the outputs.
std::string ResultsText(const RegisterUse& use) {
    std::string text = "    D0 = clamp(oD0, 0.0, 1.0);\n";
    if (use.outputs & LinkColor1)
        text += "    D1 = clamp(oD1, 0.0, 1.0);\n";
    text += GlslText("    Fog = clamp(oFog.%c, 0.0, 1.0);\n", use.fogComponent);
    for (u32 i = 0; i < 8; ++i) {
        if (use.outputs & LinkCoordinate0 << i)
            text += GlslText("    T%u = oT%u;\n", i, i);
    }
    return text + "    vec4 clipPosition = oPos;\n" + VertexTailText;
}

// Writes an instruction that sets the address register, which contains whole numbers. mova rounds to the nearest one,
// and mov rounds down.
void AssignAddress(TextWriter& writer, const ShaderInstruction& instruction) {
    const std::string value = writer.SourceText(instruction.sources[0]);
    const char* rounding = instruction.opcode == OpMova ? " + 0.5" : "";
    ShaderParameter address = instruction.destination;
    address.saturate = false;
    address.shift = 0;
    writer.Assign(address, "ivec4(floor(" + value + rounding + "))");
}

} // namespace

bool VertexTextMake(const ShaderCode& code, VertexText& vertexText) {
    const RegisterUse use = GetRegisterUse(code);
    vertexText = {};
    vertexText.constantCount = CountConstants(code);
    vertexText.outputs = use.outputs;
    TextWriter writer(code);
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.destination.type == RegisterAddress)
            AssignAddress(writer, instruction);
        else if (!writer.WriteArithmetic(instruction))
            return false;
    }
    vertexText.text = DeclarationsText(code, use, vertexText.constantCount) + writer.Text() + ResultsText(use);
    return true;
}
