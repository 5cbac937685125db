#include "Host/Direct3D/ShaderText.h"

// AMBIENT and LIGHT are registers.
static constexpr const char* LIGHT_TEXT =
    "vec3 Light(vec3 E, vec3 N, vec3 diffuse) {\n"
    "    vec3 sum = vc[AMBIENT].rgb;\n"
    "    for (int i = 0; i < int(vc[AMBIENT].w); ++i) {\n"
    "        vec4 place = vc[LIGHT + i * 4], colour = vc[LIGHT + i * 4 + 1], ambient = vc[LIGHT + i * 4 + 2];\n"
    "        vec2 more = vc[LIGHT + i * 4 + 3].xy;\n"
    "        vec3 L = place.xyz;\n"
    "        float factor = 1.0;\n"
    "        if (place.w > 0.0) {\n"
    "            L -= E;\n"
    "            float d = length(L);\n"
    "            L /= max(d, 1e-20);\n"
    "            factor = d > colour.w ? 0.0 : 1.0 / max(ambient.w + more.x * d + more.y * d * d, 1e-20);\n"
    "        }\n"
    "        sum += factor * (ambient.rgb + diffuse * max(dot(N, L), 0.0) * colour.rgb);\n"
    "    }\n"
    "    return clamp(sum, 0.0, 1.0);\n"
    "}\n";

// x and y are pixels of the target, the fourth value is 1 / w.
static std::string Transformed(const FixedVertexKey& key) {
    std::string text = "    D0 = colour;\n    D1 = vec4(0.0);\n    Fog = 1.0;\n";
    for (u32 i = 0; i < 8; ++i)
        text += TextOf("    T%u = set%u;\n", i, key.stages[i].source & 7);
    return text + TextOf("    float w = position.w == 0.0 ? 1.0 : 1.0 / position.w;\n"
                         "    vec2 at = (position.xy - vs[%u].xy) * vs[%u].zw;\n"
                         "    vec4 p = vec4(at.x - 1.0, 1.0 - at.y, position.z, 1.0) * w;\n",
                         VertexSystemView, VertexSystemView);
}

static std::string Coordinate(const FixedVertexKey& key, u32 stage) {
    const FixedVertexKey::Stage& s = key.stages[stage];
    std::string from = s.source == FixedVertexNormal       ? "vec4(N, 1.0)"
                     : s.source == FixedVertexPosition     ? "vec4(E, 1.0)"
                     : s.source == FixedVertexReflection   ? "vec4(reflect(normalize(E), N), 1.0)"
                     : s.count                             ? TextOf("vec4(set%u.xy, 1.0, 0.0)", s.source)
                                                           : TextOf("set%u", s.source);
    if (!s.count)
        return TextOf("    T%u = ", stage) + from + ";\n";
    std::string text = "    { vec4 t = " + from + TextOf("; T%u = vec4(0.0, 0.0, 0.0, 1.0);\n", stage);
    for (u32 i = 0; i < s.count; ++i)
        text += TextOf("    T%u.%c = dot(t, vc[%u]);\n", stage, "xyzw"[i], FixedVertexTextures + stage * 4 + i);
    if (s.projected && s.count == 3)
        text += TextOf("    T%u.w = T%u.z;\n", stage, stage);
    return text + "    }\n";
}

VertexText FixedVertexTextMake(const FixedVertexKey& key) {
    VertexText out;
    out.writes = LinkAll;
    out.constants = key.transformed ? 0 : u32(FixedVertexCount);
    out.fixed = true;
    std::string& text = out.text;
    text = VertexHead + VertexLinks(out.writes);
    text += "layout(location = 0) in vec4 position;\nlayout(location = 2) in vec4 index;\n"
            "layout(location = 3) in vec4 normal;\nlayout(location = 5) in vec4 colour;\n";
    for (u32 i = 0; i < 8; ++i)
        text += TextOf("layout(location = %u) in vec4 set%u;\n", 7 + i, i);
    if (key.transformed) {
        text += "void main() {\n" + Transformed(key) + VertexTail;
        return out;
    }

    text += TextOf("const int AMBIENT = %u, LIGHT = %u;\nuniform vec4 vc[%u];\n", FixedVertexAmbient,
                   FixedVertexLight0, FixedVertexCount);
    if (key.lighting)
        text += LIGHT_TEXT;
    text += TextOf("void main() {\n    int world = %s;\n", key.palette ? "int(index.x)" : "0");
    text += TextOf("    world = clamp(world, 0, %u);\n    int c = %u + world * 4, v = %u + world * 3;\n",
                   FixedVertexWorlds - 1, FixedVertexClip, FixedVertexView);
    text +=
        "    vec4 p = vec4(dot(position, vc[c]), dot(position, vc[c + 1]),\n"
        "                  dot(position, vc[c + 2]), dot(position, vc[c + 3]));\n"
        "    vec3 E = vec3(dot(position, vc[v]), dot(position, vc[v + 1]), dot(position, vc[v + 2]));\n"
        "    vec3 n = normal.xyz;\n"
        "    vec3 N = vec3(dot(n, vc[v].xyz), dot(n, vc[v + 1].xyz), dot(n, vc[v + 2].xyz));\n";
    if (key.normalise)
        text += "    N *= inversesqrt(max(dot(N, N), 1e-30));\n";
    text += key.lighting ? "    D0 = vec4(Light(E, N, colour.rgb), colour.a);\n" : "    D0 = colour;\n";
    text += "    D1 = vec4(0.0);\n";
    text += key.fog ? TextOf("    Fog = clamp((vc[%u].x - abs(E.z)) * vc[%u].y, 0.0, 1.0);\n", FixedVertexFog,
                             FixedVertexFog)
                    : "    Fog = 1.0;\n";
    for (u32 i = 0; i < 8; ++i)
        text += Coordinate(key, i);
    text += VertexTail;
    return out;
}
