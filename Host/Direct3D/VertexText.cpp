#include "Host/Direct3D/TextWriter.h"

// The end of every vertex program, from p, the position in Direct3D's clip space.
// - Direct3D puts pixel centres on whole coordinates, OpenGL on halves. A shift by 63/128 of a pixel rather than a
//   half keeps edges that run through pixel centres on Direct3D's side, whatever rule the driver has.
// - Surfaces are stored with Direct3D's top row first, hence -y.
// - Depth runs from 0 to w there and from -w to w here.
// The lines never vary, so that two shaders with the same arithmetic give the same depth.
const char* const VertexTail =
    "    gl_Position.x = p.x + p.w * vs[0].x;\n"
    "    gl_Position.y = p.w * vs[0].y - p.y;\n"
    "    gl_Position.z = 2.0 * (p.z + vs[0].z * p.w) - p.w;\n"
    "    gl_Position.w = p.w;\n"
    "}\n";

const char* const VertexHead =
    "#version 330 core\n"
    "#extension GL_ARB_separate_shader_objects : require\n"
    "out gl_PerVertex { vec4 gl_Position; };\n"
    "invariant gl_Position;\n"
    "uniform vec4 vs[2];\n";

struct Link { const char* name; const char* type; u32 bit; const char* initial; };
static constexpr Link LINKS[] = {
    {"D0", "vec4", LinkColour0, "1.0"}, {"D1", "vec4", LinkColour1, "0.0"}, {"Fog", "float", LinkFog, "1.0"},
};

std::string VertexLinks(u32 writes) {
    std::string text;
    for (u32 i = 0; i < 3; ++i) {
        if (writes & LINKS[i].bit)
            text += TextOf("layout(location = %u) out %s %s;\n", i, LINKS[i].type, LINKS[i].name);
    }
    for (u32 i = 0; i < 8; ++i) {
        if (writes & LinkCoordinate0 << i)
            text += TextOf("layout(location = %u) out vec4 T%u;\n", 3 + i, i);
    }
    return text;
}

bool VertexTextMake(const ShaderCode& code, VertexText& out) {
    u32 inputs = 0;
    bool address = false;
    char fog = 'x';                  // fog is one number: the first component written
    out = {};
    out.constants = TextConstants(code);
    out.writes = LinkColour0 | LinkFog;
    for (const ShaderInstruction& instruction : code.instructions) {
        const ShaderParameter& to = instruction.to;
        address = address || (to.type == RegisterAddress && to.mask);
        if (to.type == RegisterRasterizer && to.number == 1)
            fog = "xyzw"[__builtin_ctz(to.mask)];
        if (to.type == RegisterColourOut)
            out.writes |= LinkColour0 << to.number;
        if (to.type == RegisterCoordinateOut)
            out.writes |= LinkCoordinate0 << to.number;
        for (u32 i = 0; i < instruction.sources; ++i) {
            address = address || instruction.from[i].relative;
            if (instruction.from[i].type == RegisterInput)
                inputs |= 0xFu << instruction.from[i].number;    // a matrix operand reads on
        }
    }

    std::string& text = out.text;
    text = VertexHead;
    if (out.constants)
        text += TextOf("uniform vec4 vc[%u];\n", out.constants);
    text += VertexLinks(out.writes);
    if (code.declares) {
        for (const ShaderInput& input : code.inputs)
            text += TextOf("layout(location = %u) in vec4 v%u;\n", input.location, input.number);
    } else {
        for (u32 i = 0; i < VertexLocations; ++i) {
            if (inputs & 1 << i)
                text += TextOf("layout(location = %u) in vec4 v%u;\n", i, i);
        }
    }
    text += TextFunctions;
    text += "void main() {\n    vec4 oPos = vec4(0.0, 0.0, 0.0, 1.0), oFog = vec4(1.0), oSize = vec4(1.0);\n";
    text += TextTemporaries(code);
    if (address)
        text += "    ivec4 a0 = ivec4(0);\n";
    for (u32 i = 0; i < 2; ++i) {
        if (out.writes & LinkColour0 << i)
            text += TextOf("    vec4 oD%u = vec4(%s);\n", i, LINKS[i].initial);
    }
    for (u32 i = 0; i < 8; ++i) {
        if (out.writes & LinkCoordinate0 << i)
            text += TextOf("    vec4 oT%u = vec4(0.0, 0.0, 0.0, 1.0);\n", i);
    }

    TextWriter writer(code);
    for (const ShaderInstruction& instruction : code.instructions) {
        const ShaderParameter& to = instruction.to;
        if (to.type == RegisterAddress && to.mask) {
            std::string value = writer.Source(instruction.from[0]);
            ShaderParameter plain = to;
            plain.saturate = false;
            plain.shift = 0;
            writer.Assign(plain, "ivec4(floor(" + value + (instruction.opcode == OpMova ? " + 0.5" : "") + "))");
        } else if (!writer.Arithmetic(instruction)) {
            return false;
        }
    }
    text += writer.Text();

    text += "    D0 = clamp(oD0, 0.0, 1.0);\n";
    if (out.writes & LinkColour1)
        text += "    D1 = clamp(oD1, 0.0, 1.0);\n";
    text += TextOf("    Fog = clamp(oFog.%c, 0.0, 1.0);\n", fog);
    for (u32 i = 0; i < 8; ++i) {
        if (out.writes & LinkCoordinate0 << i)
            text += TextOf("    T%u = oT%u;\n", i, i);
    }
    text += "    vec4 p = oPos;\n";
    text += VertexTail;
    return true;
}
