#include "Host/Direct3D/ShaderText.h"

VertexText FixedVertexTextMake(const FixedVertexKey& key) {
    VertexText out;
    out.writes = LinkAll & ~LinkColour1;
    std::string& text = out.text;
    text = VertexHead + VertexLinks(out.writes);
    text += "layout(location = 0) in vec4 position;\nlayout(location = 5) in vec4 colour;\n";
    for (u32 i = 0; i < 8; ++i)
        text += TextOf("layout(location = %u) in vec4 set%u;\n", 7 + i, i);
    text += "void main() {\n    D0 = colour;\n    Fog = 1.0;\n";
    for (u32 i = 0; i < 8; ++i)
        text += TextOf("    T%u = set%u;\n", i, key.coordinateIndex[i] & 7);
    // x and y are pixels of the target, the fourth value is 1 / w.
    text += TextOf("    float w = position.w == 0.0 ? 1.0 : 1.0 / position.w;\n"
                   "    vec2 at = (position.xy - vs[%u].xy) * vs[%u].zw;\n"
                   "    vec4 p = vec4(at.x - 1.0, 1.0 - at.y, position.z, 1.0) * w;\n", VertexSystemView, VertexSystemView);
    text += VertexTail;
    return out;
}
