#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Dx8/Dx8Program.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrStage.h"
#include "Host/Direct3D/Direct3D8.h"

#include <algorithm>
#include <bit>
#include <utility>

// Creates passes with texture stages, for materials without shaders.

namespace {

constexpr u32 MAX_PASSES = 8;
constexpr u32 MAX_RECORDS = 7;                    // in a pass: texture stages and the terminator

// How a stage combines the first argument's colour or alpha with the result of the previous stages. NONE stands for
// operations that devices can't perform in one stage.
struct Operation {
    u8   op;
    bool isSwapped = false;
    bool isComplemented = false;
};
constexpr Operation NONE = {D3DTOP_DISABLE};
constexpr Operation OPERATIONS[GR_OP_BUMP + 1] = {
    {D3DTOP_SELECTARG1}, NONE, NONE, {D3DTOP_ADD}, NONE, {D3DTOP_MODULATEALPHA_ADDCOLOR}, {D3DTOP_ADDSMOOTH},
    {D3DTOP_BLENDTEXTUREALPHA}, NONE, NONE, NONE, {D3DTOP_BLENDTEXTUREALPHAPM}, NONE, {D3DTOP_MODULATE},
    {D3DTOP_MODULATE2X}, {D3DTOP_MODULATE, false, true}, {D3DTOP_SELECTARG2}, NONE, NONE,
    {D3DTOP_MODULATEALPHA_ADDCOLOR, true}, NONE, {D3DTOP_BLENDCURRENTALPHA}, {D3DTOP_BLENDCURRENTALPHA, true},
    {D3DTOP_BUMPENVMAP}};

enum AlphaTest : u8 { UNTESTED, TESTED, INVERTED };           // inverted: draws the transparent part
// How a pass is blended with what has already been drawn.
struct Blend {
    u8  source, target;
    AlphaTest test;
    u8  reference;
    u32 fog;                                      // Dx9PassFlags: the fog colour that has no effect with this blending
};
constexpr Blend BLENDS[] = {
    {D3DBLEND_ONE, D3DBLEND_ZERO, UNTESTED, 0, 0},
    {D3DBLEND_ONE, D3DBLEND_ZERO, TESTED, 128, 0},
    {D3DBLEND_ONE, D3DBLEND_ZERO, INVERTED, 128, 0},
    {D3DBLEND_ONE, D3DBLEND_ONE, UNTESTED, 0, DX9_PASS_FOG_BLACK},
    {D3DBLEND_SRCALPHA, D3DBLEND_ONE, TESTED, 1, DX9_PASS_FOG_BLACK},
    {D3DBLEND_ONE, D3DBLEND_SRCALPHA, TESTED, 0, DX9_PASS_FOG_BLACK},
    {D3DBLEND_ONE, D3DBLEND_INVSRCCOLOR, UNTESTED, 0, DX9_PASS_FOG_BLACK},
    {D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, TESTED, 1, 0},
    {D3DBLEND_INVSRCALPHA, D3DBLEND_SRCALPHA, INVERTED, 1, 0},
    {D3DBLEND_SRCCOLOR, D3DBLEND_INVSRCCOLOR, UNTESTED, 0, DX9_PASS_FOG_BLACK},
    {D3DBLEND_INVSRCCOLOR, D3DBLEND_SRCCOLOR, UNTESTED, 0, DX9_PASS_FOG_WHITE},
    {D3DBLEND_ONE, D3DBLEND_INVSRCALPHA, UNTESTED, 0, DX9_PASS_FOG_BLACK},
    {D3DBLEND_INVSRCALPHA, D3DBLEND_ONE, TESTED, 1, DX9_PASS_FOG_BLACK},
    {D3DBLEND_DESTCOLOR, D3DBLEND_ZERO, UNTESTED, 0, DX9_PASS_FOG_WHITE},
    {D3DBLEND_DESTCOLOR, D3DBLEND_SRCCOLOR, UNTESTED, 0, DX9_PASS_FOG_GREY},
    {D3DBLEND_ZERO, D3DBLEND_INVSRCCOLOR, UNTESTED, 0, DX9_PASS_FOG_BLACK},
};
constexpr u32 STRICT_REFERENCE = 192;             // for stages with GR_LAYER_ALPHA_TEST

// Stage flags that only matter to the device.
enum : u32 {
    CLAMP_U = 0x80, CLAMP_V = 0x100, ANISOTROPIC = 0x2000, BLURRED = 0x4000, SHARPENED = 0x8000, NO_TRILINEAR = 0x10000,
    TRILINEAR = 0x20000,
};
// Source bits that complement the argument's colour or alpha.
constexpr u32 COMPLEMENT_COLOR = 0x40, COMPLEMENT_ALPHA = 0x80;

// Returns a texture-stage argument. The last four parameters are the bits in `sources` that select it.
u32 GetArgument(u32 sources, u32 textureBit, u32 vertexBit, u32 constantBit, u32 complementBit) {
    u32 argument = D3DTA_CURRENT;
    if (sources & textureBit)
        argument = D3DTA_TEXTURE;
    else if (sources & vertexBit)
        argument = D3DTA_DIFFUSE;
    else if (sources & constantBit)
        argument = D3DTA_TFACTOR;
    return argument | (sources & complementBit ? D3DTA_COMPLEMENT : 0);
}

// Adds the operation and its two arguments, which are three consecutive states. Returns false if devices can't perform
// the operation in one stage.
bool AddOperation(Dx9StateSet& states, u32 firstState, u32 operationCode, u32 argument1, u32 argument2) {
    const Operation& operation = OPERATIONS[operationCode];
    if (operation.op == D3DTOP_DISABLE)
        return false;
    if (operation.isComplemented)
        argument1 ^= D3DTA_COMPLEMENT;
    if (operation.isSwapped)
        std::swap(argument1, argument2);
    states.Set(firstState, operation.op);
    states.Set(firstState + 1, argument1);
    states.Set(firstState + 2, argument2);
    return true;
}

// Converts a record to a texture stage. Returns false if the device can't perform its operations in one stage.
bool BuildStage(const DdiDeviceContext& context, const Dx9Filtering& filtering, const GrStageRecord& record,
                Dx9Pass::Stage& out) {
    bool isBump = record.colorOp == GR_OP_BUMP || record.alphaOp == GR_OP_BUMP;
    if (record.colorOp > GR_OP_BUMP || record.alphaOp > GR_OP_BUMP ||
        (isBump && context.adapter.compat & DX9_COMPAT_NO_BUMP))
        return false;

    const u32 sources1 = record.sourceMask;
    // The second argument is never a texture.
    const u32 sources2 = sources1 >> GR_SOURCE_SECOND & ~u32(GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA);
    auto getColorArgument = [](u32 sources) {
        return GetArgument(sources, GR_SOURCE_TEXTURE_COLOR, GR_SOURCE_VERTEX_COLOR, GR_SOURCE_CONSTANT_COLOR,
                           COMPLEMENT_COLOR);
    };
    auto getAlphaArgument = [](u32 sources) {
        return GetArgument(sources, GR_SOURCE_TEXTURE_ALPHA, GR_SOURCE_VERTEX_ALPHA, GR_SOURCE_CONSTANT_ALPHA,
                           COMPLEMENT_ALPHA);
    };
    if (!AddOperation(out.states, D3DTSS_COLOROP, record.colorOp, getColorArgument(sources1),
                      getColorArgument(sources2)))
        return false;
    if (record.alphaOp == GR_OP_NONE)
        out.states.Set(D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    else if (!AddOperation(out.states, D3DTSS_ALPHAOP, record.alphaOp, getAlphaArgument(sources1),
                           getAlphaArgument(sources2)))
        return false;

    u32 flags = record.flags;
    out.texture = record.texture;
    if (record.texture >= 0) {
        if (flags & GR_LAYER_PROJECTED)
            out.states.Set(D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
        if (flags & CLAMP_U)
            out.samplers.Set(D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
        if (flags & CLAMP_V)
            out.samplers.Set(D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    }

    bool isAnisotropic = (flags & ANISOTROPIC || filtering.isAnisotropic) && filtering.maxAnisotropy && !isBump;
    bool isTrilinear =
        (filtering.isTrilinear || flags & TRILINEAR || filtering.isAnisotropic) && !(flags & NO_TRILINEAR);
    out.samplers.Set(D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    out.samplers.Set(D3DSAMP_MINFILTER, isAnisotropic ? D3DTEXF_ANISOTROPIC : D3DTEXF_LINEAR);
    if (isAnisotropic)
        out.samplers.Set(D3DSAMP_MAXANISOTROPY, filtering.maxAnisotropy);
    out.samplers.Set(D3DSAMP_MIPFILTER, isTrilinear ? D3DTEXF_LINEAR : D3DTEXF_POINT);
    if (flags & (SHARPENED | BLURRED))
        out.samplers.Set(D3DSAMP_MIPMAPLODBIAS, std::bit_cast<u32>(flags & SHARPENED ? -0.5f : 0.5f));
    return true;
}

// Returns how a stage's texture coordinates are calculated.
u32 GetTexWord(const GrStageRecord& record) {
    if (record.texture < 0)
        return DX9_TEX_NONE;
    u32 texWord;
    switch (record.texArray) {
        case GR_TEXARRAY_CAMERA_POSITION:   texWord = DX9_TEX_POSITION | DX9_TEX_VIEW_SPACE; break;
        case GR_TEXARRAY_CAMERA_NORMAL:     texWord = DX9_TEX_NORMAL | DX9_TEX_VIEW_SPACE; break;
        case GR_TEXARRAY_CAMERA_REFLECTION: texWord = DX9_TEX_EYE | DX9_TEX_VIEW_SPACE | DX9_TEX_REFLECTED; break;
        default:
            ASSERT(record.texArray >= 0 && record.texArray < 8);
            texWord = u32(record.texArray);
    }
    if (record.flags & GR_LAYER_PROJECTED)
        texWord |= DX9_TEX_PROJECTED;
    if (record.transform >= 0)
        texWord |= record.flags & GR_LAYER_CAMERA_SPACE ? DX9_TEX_TRANSFORM_3D : DX9_TEX_TRANSFORM_2D;
    else if (record.texArray < 0)
        texWord |= DX9_TEX_THREE;                 // generated coordinates have three components
    return texWord;
}

// Adds the description of a stage's texture coordinates and their transform.
void AddCoordinates(Dx9Pass& pass, const GrStageRecord& record) {
    const u32 stage = pass.texWordCount++;
    pass.texWords[stage] = GetTexWord(record);
    pass.transforms[stage] = -1;
    if (record.transform < 0)
        return;
    if (record.texture >= 0) {
        pass.transforms[stage] = record.transform;
        pass.isCameraSpace[stage] = record.flags & GR_LAYER_CAMERA_SPACE;
    }
    pass.flags |= DX9_PASS_TRANSFORMS;
    if (record.flags & GR_LAYER_BUMP) {
        pass.flags |= DX9_PASS_BUMP;
        pass.bumpStages |= 1u << stage;
    }
}

// Returns how to blend on Direct3D 8. There, materials can request an alpha test for all blends except the opaque one.
// The blend that adds transparent parts is only tested on request, while Direct3D 9 always tests it.
Blend GetBlendFor8(u32 blendIndex, u32 materialFlags) {
    constexpr u32 opaque = 0, addTransparentParts = 12;       // indices in BLENDS
    const bool isTestRequested = materialFlags & GR_MAT_ALPHA_TEST;
    Blend blend = BLENDS[blendIndex];
    if (blendIndex == addTransparentParts) {
        blend.test = isTestRequested ? INVERTED : UNTESTED;
    } else if (blendIndex != opaque && blend.test == UNTESTED && isTestRequested) {
        blend.test = TESTED;
        blend.reference = 1;
    }
    return blend;
}

// Sets how the pass is blended, tested and culled. `isStrict` raises the alpha value from which pixels are drawn.
void AddRenderStates(Dx9Pass& pass, const GrStageRecord& terminator, const Blend& blend, u32 materialFlags,
                     bool isStrict) {
    Dx9StateSet& states = pass.renderStates;
    if (terminator.colorOp != 0) {
        states.Set(D3DRS_ALPHABLENDENABLE, 1);
        states.Set(D3DRS_SRCBLEND, blend.source);
        states.Set(D3DRS_DESTBLEND, blend.target);
    }
    if (blend.test != UNTESTED) {
        u32 reference = isStrict && blend.reference ? STRICT_REFERENCE : blend.reference;
        states.Set(D3DRS_ALPHATESTENABLE, 1);
        states.Set(D3DRS_ALPHAFUNC, blend.test == INVERTED ? D3DCMP_LESSEQUAL : D3DCMP_GREATEREQUAL);
        states.Set(D3DRS_ALPHAREF, blend.test == INVERTED ? 255 - reference : reference);
    }
    u32 cullMode = D3DCULL_NONE;
    if (materialFlags & GR_MAT_CULL_BACK)
        cullMode = D3DCULL_CCW;
    else if (materialFlags & GR_MAT_CULL_FRONT)
        cullMode = D3DCULL_CW;
    states.Set(D3DRS_CULLMODE, cullMode);
    if (materialFlags & GR_MAT_STENCIL_TEST)
        states.Set(D3DRS_STENCILFUNC, D3DCMP_LESS);
    else if (materialFlags & GR_MAT_STENCIL_UP)
        states.Set(D3DRS_STENCILPASS, D3DSTENCILOP_INCRSAT);
    else
        states.Set(D3DRS_STENCILPASS,
                   materialFlags & GR_MAT_STENCIL_DOWN ? D3DSTENCILOP_DECRSAT : D3DSTENCILOP_REPLACE);
    if (terminator.flags & GR_LAYER_NEW_PASS)     // this flag means wireframe in a terminator
        states.Set(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
}

// Adds what only Direct3D 8 supports: stored programs and vertices without a shader. Returns false if the driver
// can't draw all stages in one pass.
bool FinishFor8(DdiDeviceContext& context, IDirect3DDevice8& device, const GrStageRecord& terminator, u32 materialFlags,
                Dx9Pass& pass) {
    pass.needsShader = materialFlags & GR_MAT_VERTEX_PROGRAMS;
    pass.storedProgram = terminator.vertexProgram;
    if (materialFlags & GR_MAT_DUAL_LIGHT)
        pass.outputs |= DX9_OUT_ALL_AND_SHADE;
    if (materialFlags & GR_MAT_FAR_PLANE)
        pass.outputs |= DX9_OUT_FAR_PLANE;
    if (terminator.pixelProgram >= 0) {
        pass.outputs |= DX9_OUT_COLOR;
        pass.pixelProgram = Dx8ProgramCreatePixel(context, u32(terminator.pixelProgram));
        if (!pass.pixelProgram)
            return false;
    }
    if (pass.stages.size() < 2)
        return true;
    Dx9ApplyPass(context, pass);
    Dx9UnbindTextures(context);
    DWORD passCount = 0;
    const bool isValid = SUCCEEDED(device.ValidateDevice(&passCount)) && passCount < 2;
    Dx9SetPixelShader(context, nullptr);
    return isValid;
}

// Creates a pass from its records. Returns false if the device can't draw these stages in one pass.
bool BuildPass(DdiDeviceContext& context, const Dx9Filtering& filtering, u32 passIndex, u32 materialFlags,
               u32 recordCount, const GrStageRecord* records, Dx9Pass& out) {
    ASSERT(recordCount >= 2);
    const GrStageRecord& terminator = records[recordCount - 1];
    if (recordCount - 1 > context.adapter.textureStages || terminator.colorOp >= std::size(BLENDS))
        return false;
    out = {};
    out.flags = BLENDS[terminator.colorOp].fog;
    if (passIndex > 0 && materialFlags & (GR_MAT_EXTRA_PASSES | GR_MAT_TRANSLUCENT))
        out.flags |= DX9_PASS_LESS_EQUAL;
    if (materialFlags & (GR_MAT_STENCIL_UP | GR_MAT_STENCIL_DOWN | GR_MAT_NO_COLOR))
        out.flags |= DX9_PASS_NO_COLOR;
    else if (materialFlags & GR_MAT_ALPHA_ONLY)
        out.flags |= DX9_PASS_ALPHA_ONLY;

    constexpr u32 vertexSources = GR_SOURCE_VERTEX_COLOR | GR_SOURCE_VERTEX_ALPHA;
    bool isStrict = false;
    for (u32 i = 0; i < recordCount; ++i) {
        const GrStageRecord& record = records[i];
        if (record.flags & GR_LAYER_DEPTH_EQUAL)
            out.flags &= ~u32(DX9_PASS_LESS_EQUAL);
        if (&record == &terminator)
            break;
        if (record.sourceMask & (vertexSources | vertexSources << GR_SOURCE_SECOND) ||
            record.flags & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
            out.outputs = DX9_OUT_COLOR;
        if (record.alphaOp != GR_OP_NONE)
            isStrict = record.flags & GR_LAYER_ALPHA_TEST;
        AddCoordinates(out, record);
        if (!BuildStage(context, filtering, record, out.stages.emplace_back()))
            return false;
    }
    IDirect3DDevice8* device = Dx9DevGetDevice8(context);
    const Blend blend = device ? GetBlendFor8(terminator.colorOp, materialFlags) : BLENDS[terminator.colorOp];
    AddRenderStates(out, terminator, blend, materialFlags, isStrict);
    if (device)
        return FinishFor8(context, *device, terminator, materialFlags, out);
    return terminator.pixelProgram < 0 && terminator.vertexProgram < 0;
}

// Creates the material's next pass from as many stages as the device can draw at once. The remaining stages are left to
// later passes. Returns false if the device can't draw any stage. `recordCounts` has the number of records in each pass
// so far: its stages and the terminator.
bool CreatePass(DdiDeviceContext& context, const Dx9Filtering& filtering, u32 materialId, u32 passIndex,
                u32 (&recordCounts)[MAX_PASSES], bool& isLast, Dx9Pass& out) {
    constexpr u32 minRecords = 2;                 // one stage and the terminator
    GrStageRecord records[MAX_RECORDS];
    u32& recordCount = recordCounts[passIndex];
    recordCount = std::min(context.adapter.textureStages + 1, MAX_RECORDS);
    while (true) {
        u32 materialFlags;
        if (!GrMaterialGetPass(materialId, passIndex, recordCounts, records, materialFlags, isLast))
            return false;
        if (BuildPass(context, filtering, passIndex, materialFlags, recordCount, records, out))
            return true;
        // The device can't draw these stages in one pass. Try again with one stage less.
        --recordCount;
        if (recordCount < minRecords)
            return false;
    }
}

}  // namespace

std::vector<Dx9Pass> Dx9ShaderStageCreate(DdiDeviceContext& context, u32 materialId) {
    Dx9Filtering filtering = Dx9GetFiltering(context);
    // On Direct3D 8, anisotropic filtering depends only on the material, not on the player's setting.
    filtering.isAnisotropic &= !Dx9DevGetDevice8(context);
    std::vector<Dx9Pass> passes;
    u32 recordCounts[MAX_PASSES] = {};
    bool isLast = false;
    while (!isLast && passes.size() < MAX_PASSES) {
        Dx9Pass pass;
        if (!CreatePass(context, filtering, materialId, u32(passes.size()), recordCounts, isLast, pass))
            return {};
        passes.push_back(std::move(pass));
    }
    if (!isLast)
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, materialId, "Material %u has more than %u passes.", materialId,
                      MAX_PASSES);
    return passes;
}
