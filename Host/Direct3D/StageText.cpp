#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/ShaderText.h"

namespace {

// What an operation looks at: the arguments and the texture itself
enum : u32 { UsesFirst = 1, UsesSecond = 2, UsesTexture = 4 };

struct Operation { u32 op; u32 uses; const char* colour; };

// A and B are the arguments, T the texture's colour, C the current one. The same text serves colour and alpha: there
// A.a and B.a stand beside A and B of one component.
constexpr Operation OPERATIONS[] = {
    {D3DTOP_SELECTARG1, UsesFirst, "A"},
    {D3DTOP_SELECTARG2, UsesSecond, "B"},
    {D3DTOP_MODULATE, UsesFirst | UsesSecond, "A * B"},
    {D3DTOP_MODULATE2X, UsesFirst | UsesSecond, "2.0 * A * B"},
    {D3DTOP_ADD, UsesFirst | UsesSecond, "A + B"},
    {D3DTOP_ADDSMOOTH, UsesFirst | UsesSecond, "A + B - A * B"},
    {D3DTOP_BLENDTEXTUREALPHA, UsesFirst | UsesSecond | UsesTexture, "mix(B, A, T.a)"},
    {D3DTOP_BLENDTEXTUREALPHAPM, UsesFirst | UsesSecond | UsesTexture, "A + B * (1.0 - T.a)"},
    {D3DTOP_BLENDCURRENTALPHA, UsesFirst | UsesSecond, "mix(B, A, C.a)"},
    {D3DTOP_MODULATEALPHA_ADDCOLOR, UsesFirst | UsesSecond, "A + A.a * B"},
    {D3DTOP_BUMPENVMAP, UsesTexture, "C"},
};

const Operation& FindOperation(u32 op) {
    for (const Operation& row : OPERATIONS) {
        if (row.op == op)
            return row;
    }
    return OPERATIONS[0];
}

struct Stage {
    explicit Stage(u32 word) : colourOp(word & 31), alphaOp(word >> 15 & 31),
        colourArguments{word >> 5 & 31, word >> 10 & 31}, alphaArguments{word >> 20 & 31, word >> 25 & 31} {}

    bool Reads(u32 argument) const {
        auto reads = [&](u32 op, const u32 (&arguments)[2]) {
            u32 uses = op == D3DTOP_DISABLE ? 0 : FindOperation(op).uses;
            return (uses & UsesFirst && (arguments[0] & 3) == argument) ||
                   (uses & UsesSecond && (arguments[1] & 3) == argument) ||
                   (uses & UsesTexture && argument == D3DTA_TEXTURE);
        };
        return reads(colourOp, colourArguments) || reads(alphaOp, alphaArguments);
    }

    u32 colourOp, alphaOp;
    u32 colourArguments[2], alphaArguments[2];
};

std::string Argument(u32 argument) {
    static constexpr const char* names[] = {"D0", "C", "T", "F"};
    std::string name = names[argument & 3];
    return argument & D3DTA_COMPLEMENT ? "(1.0 - " + name + ")" : name;
}

} // namespace

u32 StageWord(u32 colourOp, u32 colourArg1, u32 colourArg2, u32 alphaOp, u32 alphaArg1, u32 alphaArg2) {
    auto operation = [](u32 op) {
        if (op == D3DTOP_DISABLE || FindOperation(op).op == op)
            return op;
        static u32 s_told = 0;
        if (!(s_told >> (op & 31) & 1))
            GlLog("Texture operation %u isn't known and passes its first argument on", op);
        s_told |= 1u << (op & 31);
        return D3DTOP_SELECTARG1;
    };
    auto argument = [](u32 value) { return value & (3 | D3DTA_COMPLEMENT); };
    return operation(colourOp) | argument(colourArg1) << 5 | argument(colourArg2) << 10 |
           operation(alphaOp) << 15 | argument(alphaArg1) << 20 | argument(alphaArg2) << 25;
}

u32 StagesActive(const u32 (&stages)[8], u32 textures) {
    u32 count = 0;
    for (; count < 8; ++count) {
        Stage stage(stages[count]);
        if (stage.colourOp <= D3DTOP_DISABLE || (stage.Reads(D3DTA_TEXTURE) && !(textures >> count & 1)))
            break;
    }
    return count;
}

FragmentUse StageUse(const u32 (&stages)[8]) {
    FragmentUse use;
    use.links = LinkColour0 | LinkFog;
    u32 active = StagesActive(stages, ~0u);
    for (u32 i = 0; i < active; ++i) {
        if (!Stage(stages[i]).Reads(D3DTA_TEXTURE))
            continue;
        use.units |= 1 << i;
        use.links |= LinkCoordinate0 << i;
    }
    return use;
}

std::string StageTextMake(const FragmentKey& key) {
    FragmentUse use = StageUse(key.stages);
    std::string text = FragmentHead(key, use);
    text += TextOf("vec4 Stages() {\n    vec4 C = D0, F = ps[%u];\n    vec2 shift = vec2(0.0);\n", PixelSystemFactor);
    u32 active = StagesActive(key.stages, ~0u);
    bool shifted = false, mayEnd = false;
    for (u32 i = 0; i < active; ++i) {
        Stage stage(key.stages[i]);
        text += "    {\n";
        mayEnd |= use.units >> i & 1;
        if (use.units >> i & 1) {
            std::string at = TextOf(key.projected >> i & 1 ? "T%u / T%u.w" : "T%u", i, i);
            text += "    vec4 T = " + FragmentSample(key, i, shifted ? at + " + vec4(shift, 0.0, 0.0)" : at) + ";\n";
        }
        shifted = stage.colourOp == D3DTOP_BUMPENVMAP;
        const Operation& colour = FindOperation(stage.colourOp);
        const Operation& alpha = FindOperation(stage.alphaOp);
        if (shifted) {
            u32 bump = PixelSystemBump + i;
            text += TextOf("    shift = vec2(dot(ps[%u].xz, T.xy), dot(ps[%u].yw, T.xy));\n", bump, bump);
        }
        auto compute = [&](const char* to, const Operation& operation, const u32 (&arguments)[2]) {
            text += "    {\n";
            if (operation.uses & UsesFirst)
                text += "    vec4 A = " + Argument(arguments[0]) + ";\n";
            if (operation.uses & UsesSecond)
                text += "    vec4 B = " + Argument(arguments[1]) + ";\n";
            text += TextOf("    next.%s = (%s).%s;\n    }\n", to, operation.colour, to);
        };
        text += "    vec4 next = C;\n";
        compute("rgb", colour, stage.colourArguments);
        if (stage.alphaOp != D3DTOP_DISABLE)
            compute("a", alpha, stage.alphaArguments);
        // A stage whose texture is missing ends them all. To leave here would cost software drivers more than to go on.
        text += mayEnd ? TextOf("    C = ps[%u].x > %u.0 ? clamp(next, 0.0, 1.0) : C;\n    }\n", PixelSystemStages, i)
                       : "    C = clamp(next, 0.0, 1.0);\n    }\n";
    }
    return text + "    return C;\n}\nvoid main() {\n" + FragmentTail(key, "Stages()", true);
}
