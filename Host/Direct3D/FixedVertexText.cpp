#include "Host/Direct3D/ShaderText.h"

// AMBIENT and LIGHT are the registers FixedVertexAmbient and FixedVertexLight0.
static constexpr const char* LIGHT_TEXT =
    "vec3 Light(vec3 viewPosition, vec3 viewNormal, vec3 diffuse) {\n"
    "    vec3 sum = vc[AMBIENT].rgb;\n"
    "    for (int i = 0; i < int(vc[AMBIENT].w); ++i) {\n"
    "        vec4 light = vc[LIGHT + i * 4], color = vc[LIGHT + i * 4 + 1], ambient = vc[LIGHT + i * 4 + 2];\n"
    "        vec2 attenuation = vc[LIGHT + i * 4 + 3].xy;\n"
    "        vec3 direction = light.xyz;\n"
    "        float factor = 1.0;\n"
    "        if (light.w > 0.0) {\n"
    "            direction -= viewPosition;\n"
    "            float d = length(direction);\n"
    "            direction /= max(d, 1e-20);\n"
    "            factor = d > color.w ? 0.0\n"
    "                                 : 1.0 / max(ambient.w + attenuation.x * d + attenuation.y * d * d, 1e-20);\n"
    "        }\n"
    "        sum += factor * (ambient.rgb + diffuse * max(dot(viewNormal, direction), 0.0) * color.rgb);\n"
    "    }\n"
    "    return clamp(sum, 0.0, 1.0);\n"
    "}\n";

// Handles positions whose x and y are already in pixels of the render target, and whose fourth value is 1 / w.
static std::string TransformedVertexText(const FixedVertexKey& key) {
    std::string text = "    D0 = color;\n    D1 = vec4(0.0);\n    Fog = 1.0;\n";
    for (u32 i = 0; i < 8; ++i)
        text += GlslText("    T%u = set%u;\n", i, key.stages[i].source & 7);
    return text + GlslText("    float w = position.w == 0.0 ? 1.0 : 1.0 / position.w;\n"
                           "    vec2 point = (position.xy - vs[%u].xy) * vs[%u].zw;\n"
                           "    vec4 clipPosition = vec4(point.x - 1.0, 1.0 - point.y, position.z, 1.0) * w;\n",
                           VertexSystemView, VertexSystemView);
}

static std::string CoordinateSourceText(const FixedVertexKey::Stage& stage) {
    switch (stage.source) {
    case FixedVertexNormal: return "vec4(viewNormal, 1.0)";
    case FixedVertexPosition: return "vec4(viewPosition, 1.0)";
    case FixedVertexReflection: return "vec4(reflect(normalize(viewPosition), viewNormal), 1.0)";
    }
    return GlslText(stage.componentCount ? "vec4(set%u.xy, 1.0, 0.0)" : "set%u", stage.source);
}

// Returns the text that sets a stage's texture coordinate. The texture matrix calculates up to four components. If it
// calculates two, the text for stage 0 is:
//   { vec4 source = vec4(set0.xy, 1.0, 0.0); T0 = vec4(0.0, 0.0, 0.0, 1.0);
//   T0.x = dot(source, vc[56]);
//   T0.y = dot(source, vc[57]);
//   }
static std::string CoordinateText(const FixedVertexKey& key, u32 index) {
    const FixedVertexKey::Stage& stage = key.stages[index];
    const std::string source = CoordinateSourceText(stage);
    if (!stage.componentCount)
        return GlslText("    T%u = ", index) + source + ";\n";
    std::string text = "    { vec4 source = " + source + GlslText("; T%u = vec4(0.0, 0.0, 0.0, 1.0);\n", index);
    for (u32 i = 0; i < stage.componentCount; ++i)
        text += GlslText("    T%u.%c = dot(source, vc[%u]);\n", index, "xyzw"[i], FixedVertexTextures + index * 4 + i);
    // Direct3D divides the coordinates by the last component that was calculated, but the fragment program always
    // divides by w.
    if (stage.isProjected && stage.componentCount == 3)
        text += GlslText("    T%u.w = T%u.z;\n", index, index);
    return text + "    }\n";
}

// Declares the elements of a vertex.
static std::string InputsText() {
    std::string text = GlslText("layout(location = %u) in vec4 position;\n", LocationPosition);
    text += GlslText("layout(location = %u) in vec4 worldIndex;\n", LocationBlendIndices);
    text += GlslText("layout(location = %u) in vec4 normal;\n", LocationNormal);
    text += GlslText("layout(location = %u) in vec4 color;\n", LocationColor0);
    for (u32 i = 0; i < 8; ++i)
        text += GlslText("layout(location = %u) in vec4 set%u;\n", LocationCoordinate0 + i, i);
    return text;
}

// Transforms the position to clip space and camera space, and the normal to camera space. `clip` and `view` are the
// first registers of the two matrices.
static std::string TransformText(const FixedVertexKey& key) {
    std::string text = GlslText("    int world = %s;\n", key.usesPalette ? "int(worldIndex.x)" : "0");
    text += GlslText("    world = clamp(world, 0, %u);\n", FixedVertexWorldCount - 1);
    text += GlslText("    int clip = %u + world * 4, view = %u + world * 3;\n", FixedVertexClip, FixedVertexView);
    text +=
        "    vec4 clipPosition = vec4(dot(position, vc[clip]), dot(position, vc[clip + 1]),\n"
        "                             dot(position, vc[clip + 2]), dot(position, vc[clip + 3]));\n"
        "    vec3 viewPosition = vec3(dot(position, vc[view]), dot(position, vc[view + 1]),\n"
        "                             dot(position, vc[view + 2]));\n"
        "    vec3 viewNormal = vec3(dot(normal.xyz, vc[view].xyz), dot(normal.xyz, vc[view + 1].xyz),\n"
        "                           dot(normal.xyz, vc[view + 2].xyz));\n";
    if (key.normalisesNormals)
        text += "    viewNormal *= inversesqrt(max(dot(viewNormal, viewNormal), 1e-30));\n";
    return text;
}

VertexText FixedVertexTextMake(const FixedVertexKey& key) {
    VertexText vertexText;
    vertexText.outputs = LinkAll;
    vertexText.constantCount = key.isTransformed ? 0 : u32(FixedVertexRegisterCount);
    vertexText.isFixedFunction = true;
    std::string& text = vertexText.text;
    text = VertexHeadText + VertexLinksText(vertexText.outputs) + InputsText();
    if (key.isTransformed) {
        text += "void main() {\n" + TransformedVertexText(key) + VertexTailText;
        return vertexText;
    }

    text += GlslText("const int AMBIENT = %u, LIGHT = %u;\nuniform vec4 vc[%u];\n", FixedVertexAmbient,
                     FixedVertexLight0, FixedVertexRegisterCount);
    if (key.hasLighting)
        text += LIGHT_TEXT;
    text += "void main() {\n" + TransformText(key);
    if (key.hasLighting)
        text += "    D0 = vec4(Light(viewPosition, viewNormal, color.rgb), color.a);\n";
    else
        text += "    D0 = color;\n";
    text += "    D1 = vec4(0.0);\n";
    // The fog's register contains the distance at which it ends, and 1 / (end - start). `Fog` is the fraction of the
    // vertex's own colour that stays visible, so it is 1 without fog.
    if (key.hasFog)
        text += GlslText("    Fog = clamp((vc[%u].x - abs(viewPosition.z)) * vc[%u].y, 0.0, 1.0);\n", FixedVertexFog,
                         FixedVertexFog);
    else
        text += "    Fog = 1.0;\n";
    for (u32 i = 0; i < 8; ++i)
        text += CoordinateText(key, i);
    text += VertexTailText;
    return vertexText;
}
