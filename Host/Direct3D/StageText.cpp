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

// Returns the first row, D3DTOP_SELECTARG1, for operations that aren't supported.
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

// Replaces an unsupported operation with one that returns the first argument. Logs each unsupported operation once.
u32 ReplaceUnsupported(u32 op) {
    const bool isSupported = op == D3DTOP_DISABLE || FindOperation(op).op == op;
    if (isSupported)
        return op;
    static u32 s_loggedOperations = 0;               // a bit for each
    const u32 bit = 1u << (op & 31);
    if (!(s_loggedOperations & bit))
        GlLog("Texture operation %u isn't supported. Its result is the first argument", op);
    s_loggedOperations |= bit;
    return D3DTOP_SELECTARG1;
}

} // namespace

// Each of the six values gets five bits.
u32 PackStage(u32 colorOp, u32 colorArg1, u32 colorArg2, u32 alphaOp, u32 alphaArg1, u32 alphaArg2) {
    auto packArgument = [](u32 argument) { return argument & (3 | D3DTA_COMPLEMENT); };
    const u32 color = ReplaceUnsupported(colorOp) | packArgument(colorArg1) << 5 | packArgument(colorArg2) << 10;
    const u32 alpha = ReplaceUnsupported(alphaOp) | packArgument(alphaArg1) << 5 | packArgument(alphaArg2) << 10;
    return color | alpha << 15;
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

// The texture mask for CountActiveStages when a program is generated. Textures can be set or removed at any time, so
// the program has to include every stage that could run.
static constexpr u32 ALL_TEXTURES = ~0u;

FragmentInputs GetStageInputs(const u32 (&stages)[8]) {
    FragmentInputs inputs;
    inputs.links = LinkColor0 | LinkFog;
    u32 stageCount = CountActiveStages(stages, ALL_TEXTURES);
    for (u32 i = 0; i < stageCount; ++i) {
        if (!Stage(stages[i]).ReadsArgument(D3DTA_TEXTURE))
            continue;
        inputs.units |= 1 << i;
        inputs.links |= LinkCoordinate0 << i;
    }
    return inputs;
}

// Returns the text that calculates the colour ("rgb") or alpha ("a") of a stage.
static std::string OperationText(const char* components, u32 op, const u32 (&arguments)[2]) {
    const Operation& operation = FindOperation(op);
    std::string text = "    {\n";
    if (operation.uses & UsesFirst)
        text += "    vec4 A = " + ArgumentText(arguments[0]) + ";\n";
    if (operation.uses & UsesSecond)
        text += "    vec4 B = " + ArgumentText(arguments[1]) + ";\n";
    return text + GlslText("    next.%s = (%s).%s;\n    }\n", components, operation.formula, components);
}

// Returns the text for one stage. Its variables are:
//   C      the result of the previous stage, and then of this one
//   T      the texture's colour
//   F      the texture factor, a constant colour
//   A, B   the arguments of an operation
//   shift  how far bump mapping shifts the texture coordinates of the next stage
//
// For a first stage that multiplies the texture by the vertex colour D0, the text is:
//   {
//       vec4 T = texture(S0, (T0).xy);
//       vec4 next = C;
//       {
//           vec4 A = T;
//           vec4 B = D0;
//           next.rgb = (A * B).rgb;
//       }
//       C = ps[3].x > 0.0 ? clamp(next, 0.0, 1.0) : C;
//   }
static std::string StageBlockText(const FragmentKey& key, u32 index, u32 textureUnits) {
    const Stage stage(key.stages[index]);
    std::string text = "    {\n";
    const bool readsTexture = textureUnits >> index & 1;
    if (readsTexture) {
        const bool isProjected = key.projected >> index & 1;
        const bool isShifted = index > 0 && Stage(key.stages[index - 1]).colorOp == D3DTOP_BUMPENVMAP;
        std::string coordinate = GlslText(isProjected ? "T%u / T%u.w" : "T%u", index, index);
        if (isShifted)
            coordinate += " + vec4(shift, 0.0, 0.0)";
        text += "    vec4 T = " + FragmentSampleText(key, index, coordinate) + ";\n";
    }
    if (stage.colorOp == D3DTOP_BUMPENVMAP) {
        const u32 matrix = PixelSystemBump + index;
        text += GlslText("    shift = vec2(dot(ps[%u].xz, T.xy), dot(ps[%u].yw, T.xy));\n", matrix, matrix);
    }
    text += "    vec4 next = C;\n";
    text += OperationText("rgb", stage.colorOp, stage.colorArguments);
    if (stage.alphaOp != D3DTOP_DISABLE)
        text += OperationText("a", stage.alphaOp, stage.alphaArguments);
    // If a stage's texture is missing, this stage and all later ones are inactive: they have no effect. The x component
    // of PixelSystemStages is the number of active stages. Calculating the others and ignoring the results is faster
    // for software drivers than returning early. If no stage up to this one reads a texture, this one is always active.
    const u32 unitsUpToHere = textureUnits & ((2u << index) - 1);
    const bool canBeInactive = unitsUpToHere != 0;
    if (canBeInactive)
        text += GlslText("    C = ps[%u].x > %u.0 ? clamp(next, 0.0, 1.0) : C;\n", PixelSystemStages, index);
    else
        text += "    C = clamp(next, 0.0, 1.0);\n";
    return text + "    }\n";
}

std::string StageTextMake(const FragmentKey& key) {
    const FragmentInputs inputs = GetStageInputs(key.stages);
    std::string text = FragmentHeadText(key, inputs);
    text += "vec4 Stages() {\n";
    text += GlslText("    vec4 C = D0, F = ps[%u];\n    vec2 shift = vec2(0.0);\n", PixelSystemFactor);
    const u32 stageCount = CountActiveStages(key.stages, ALL_TEXTURES);
    for (u32 i = 0; i < stageCount; ++i)
        text += StageBlockText(key, i, inputs.units);
    return text + "    return C;\n}\nvoid main() {\n" + FragmentTailText(key, "Stages()", true);
}
