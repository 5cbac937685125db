#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/ShaderText.h"

namespace {

// The inputs of an operation: its two arguments, and the texture, which some formulas use even if it isn't an argument.
enum : u32 { UsesFirst = 1, UsesSecond = 2, UsesTexture = 4 };

struct Operation { u32 op; u32 uses; const char* formula; };

// In the formulas, A and B are the arguments, T is the texture's colour, and C is the result of the previous stage. The
// same formulas are used for colour and alpha.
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
    for (const Operation& operation : OPERATIONS) {
        if (operation.op == op)
            return operation;
    }
    return OPERATIONS[0];
}

// Unpacks what PackStage has packed.
struct Stage {
    explicit Stage(u32 packed) : colorOp(packed & 31), alphaOp(packed >> 15 & 31),
        colorArguments{packed >> 5 & 31, packed >> 10 & 31}, alphaArguments{packed >> 20 & 31, packed >> 25 & 31} {}

    bool ReadsArgument(u32 argument) const {
        auto operationReads = [&](u32 op, const u32 (&arguments)[2]) {
            u32 uses = op == D3DTOP_DISABLE ? 0 : FindOperation(op).uses;
            return (uses & UsesFirst && (arguments[0] & 3) == argument) ||
                   (uses & UsesSecond && (arguments[1] & 3) == argument) ||
                   (uses & UsesTexture && argument == D3DTA_TEXTURE);
        };
        return operationReads(colorOp, colorArguments) || operationReads(alphaOp, alphaArguments);
    }

    u32 colorOp, alphaOp;
    u32 colorArguments[2], alphaArguments[2];
};

// Returns the GLSL text for a D3DTA_... argument.
std::string ArgumentText(u32 argument) {
    static constexpr const char* names[] = {"D0", "C", "T", "F"};
    std::string name = names[argument & 3];
    return argument & D3DTA_COMPLEMENT ? "(1.0 - " + name + ")" : name;
}

} // namespace

u32 PackStage(u32 colorOp, u32 colorArg1, u32 colorArg2, u32 alphaOp, u32 alphaArg1, u32 alphaArg2) {
    auto checkOperation = [](u32 op) {
        if (op == D3DTOP_DISABLE || FindOperation(op).op == op)
            return op;
        static u32 s_loggedOperations = 0;
        if (!(s_loggedOperations >> (op & 31) & 1))
            GlLog("Texture operation %u isn't supported. Its result is the first argument", op);
        s_loggedOperations |= 1u << (op & 31);
        return D3DTOP_SELECTARG1;
    };
    auto packArgument = [](u32 argument) { return argument & (3 | D3DTA_COMPLEMENT); };
    return checkOperation(colorOp) | packArgument(colorArg1) << 5 | packArgument(colorArg2) << 10 |
           checkOperation(alphaOp) << 15 | packArgument(alphaArg1) << 20 | packArgument(alphaArg2) << 25;
}

u32 CountActiveStages(const u32 (&stages)[8], u32 textureMask) {
    u32 count = 0;
    for (; count < 8; ++count) {
        Stage stage(stages[count]);
        if (stage.colorOp <= D3DTOP_DISABLE || (stage.ReadsArgument(D3DTA_TEXTURE) && !(textureMask >> count & 1)))
            break;
    }
    return count;
}

FragmentInputs GetStageInputs(const u32 (&stages)[8]) {
    FragmentInputs inputs;
    inputs.links = LinkColor0 | LinkFog;
    u32 stageCount = CountActiveStages(stages, ~0u);
    for (u32 i = 0; i < stageCount; ++i) {
        if (!Stage(stages[i]).ReadsArgument(D3DTA_TEXTURE))
            continue;
        inputs.units |= 1 << i;
        inputs.links |= LinkCoordinate0 << i;
    }
    return inputs;
}

std::string StageTextMake(const FragmentKey& key) {
    FragmentInputs inputs = GetStageInputs(key.stages);
    std::string text = FragmentHeadText(key, inputs);
    text += "vec4 Stages() {\n";
    text += GlslText("    vec4 C = D0, F = ps[%u];\n    vec2 shift = vec2(0.0);\n", PixelSystemFactor);
    u32 stageCount = CountActiveStages(key.stages, ~0u);
    bool isShifted = false, hasReadTexture = false;
    const auto addOperation = [&](const char* components, u32 op, const u32 (&arguments)[2]) {
        const Operation& operation = FindOperation(op);
        text += "    {\n";
        if (operation.uses & UsesFirst)
            text += "    vec4 A = " + ArgumentText(arguments[0]) + ";\n";
        if (operation.uses & UsesSecond)
            text += "    vec4 B = " + ArgumentText(arguments[1]) + ";\n";
        text += GlslText("    next.%s = (%s).%s;\n    }\n", components, operation.formula, components);
    };
    for (u32 i = 0; i < stageCount; ++i) {
        Stage stage(key.stages[i]);
        text += "    {\n";
        if (inputs.units >> i & 1) {
            hasReadTexture = true;
            std::string coordinate = GlslText(key.projected >> i & 1 ? "T%u / T%u.w" : "T%u", i, i);
            if (isShifted)
                coordinate += " + vec4(shift, 0.0, 0.0)";
            text += "    vec4 T = " + FragmentSampleText(key, i, coordinate) + ";\n";
        }
        // Bump mapping shifts the texture coordinates of the next stage.
        isShifted = stage.colorOp == D3DTOP_BUMPENVMAP;
        if (isShifted) {
            u32 matrix = PixelSystemBump + i;
            text += GlslText("    shift = vec2(dot(ps[%u].xz, T.xy), dot(ps[%u].yw, T.xy));\n", matrix, matrix);
        }
        text += "    vec4 next = C;\n";
        addOperation("rgb", stage.colorOp, stage.colorArguments);
        if (stage.alphaOp != D3DTOP_DISABLE)
            addOperation("a", stage.alphaOp, stage.alphaArguments);
        // If a stage's texture is missing, this stage and all later ones have no effect. Calculating them and ignoring
        // the results is faster for software drivers than returning early.
        if (hasReadTexture)
            text += GlslText("    C = ps[%u].x > %u.0 ? clamp(next, 0.0, 1.0) : C;\n", PixelSystemStages, i);
        else
            text += "    C = clamp(next, 0.0, 1.0);\n";
        text += "    }\n";
    }
    return text + "    return C;\n}\nvoid main() {\n" + FragmentTailText(key, "Stages()", true);
}
