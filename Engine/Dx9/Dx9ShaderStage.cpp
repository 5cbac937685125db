#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Dx8/Dx8Program.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrStage.h"
#include "Host/Direct3D/Direct3D8.h"

#include <algorithm>
#include <bit>
#include <utility>

// Materials as passes of texture stages.

namespace {

constexpr u32 MAX_PASSES = 8;
constexpr u32 MAX_RECORDS = 7;                    // of a pass: texture stages and the terminator

// How the first argument's colour or alpha joins what is there already. NONE: no device does it in one stage.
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

// How a pass is blended onto the picture.
enum AlphaTest : u8 { UNTESTED, TESTED, INVERTED };           // inverted: the transparent part is drawn
struct Blend {
    u8  source, target;
    AlphaTest test;
    u8  reference;
    u32 fog;                                      // Dx9PassFlags: the colour that leaves the picture as it is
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
constexpr u32 STRICT_REFERENCE = 192;             // of stages with GR_LAYER_ALPHA_TEST

// Stage flags that only concern the device
enum : u32 {
    CLAMP_U = 0x80, CLAMP_V = 0x100, ANISOTROPIC = 0x2000, BLURRED = 0x4000, SHARPENED = 0x8000, NO_TRILINEAR = 0x10000,
    TRILINEAR = 0x20000,
};
// Source bits that turn an argument's colour or alpha into its complement
constexpr u32 COMPLEMENT_COLOR = 0x40, COMPLEMENT_ALPHA = 0x80;

u32 Argument(u32 sources, u32 texture, u32 vertex, u32 constant, u32 complement) {
    u32 argument = sources & texture ? D3DTA_TEXTURE : sources & vertex ? D3DTA_DIFFUSE
                 : sources & constant ? D3DTA_TFACTOR : D3DTA_CURRENT;
    return argument | (sources & complement ? D3DTA_COMPLEMENT : 0);
}

// Adds the operation and its arguments, whose states follow each other. The second argument's sources are those of the
// first, shifted; it is never a texture.
bool AddOperation(Dx9StateSet& states, u32 firstState, u32 code, u32 first, u32 second) {
    const Operation& operation = OPERATIONS[code];
    if (operation.op == D3DTOP_DISABLE)
        return false;
    first ^= operation.isComplemented ? D3DTA_COMPLEMENT : 0;
    if (operation.isSwapped)
        std::swap(first, second);
    states.Add(firstState, operation.op);
    states.Add(firstState + 1, first);
    states.Add(firstState + 2, second);
    return true;
}

bool BuildStage(const DdiDeviceContext& context, const Dx9Filtering& filtering, const GrStageRecord& record,
                Dx9Pass::Stage& out) {
    bool isBump = record.colorOp == GR_OP_BUMP || record.alphaOp == GR_OP_BUMP;
    if (record.colorOp > GR_OP_BUMP || record.alphaOp > GR_OP_BUMP ||
        (isBump && context.adapter.compat & DX9_COMPAT_NO_BUMP))
        return false;
    u32 first = record.sourceMask;
    u32 second = first >> GR_SOURCE_SECOND & ~u32(GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA);
    auto color = [](u32 sources) {
        return Argument(sources, GR_SOURCE_TEXTURE_COLOR, GR_SOURCE_VERTEX_COLOR, GR_SOURCE_CONSTANT_COLOR,
                        COMPLEMENT_COLOR);
    };
    auto alpha = [](u32 sources) {
        return Argument(sources, GR_SOURCE_TEXTURE_ALPHA, GR_SOURCE_VERTEX_ALPHA, GR_SOURCE_CONSTANT_ALPHA,
                        COMPLEMENT_ALPHA);
    };
    if (!AddOperation(out.states, D3DTSS_COLOROP, record.colorOp, color(first), color(second)))
        return false;
    if (record.alphaOp == GR_OP_NO_ALPHA)
        out.states.Add(D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    else if (!AddOperation(out.states, D3DTSS_ALPHAOP, record.alphaOp, alpha(first), alpha(second)))
        return false;

    u32 flags = record.flags;
    out.texture = record.texture;
    if (record.texture >= 0) {
        if (flags & GR_LAYER_PROJECTED)
            out.states.Add(D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
        if (flags & CLAMP_U)
            out.samplers.Add(D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
        if (flags & CLAMP_V)
            out.samplers.Add(D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    }
    bool isAnisotropic = (flags & ANISOTROPIC || filtering.isAnisotropic) && filtering.anisotropy && !isBump;
    bool isTrilinear =
        (filtering.isTrilinear || flags & TRILINEAR || filtering.isAnisotropic) && !(flags & NO_TRILINEAR);
    out.samplers.Add(D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    out.samplers.Add(D3DSAMP_MINFILTER, isAnisotropic ? D3DTEXF_ANISOTROPIC : D3DTEXF_LINEAR);
    if (isAnisotropic)
        out.samplers.Add(D3DSAMP_MAXANISOTROPY, filtering.anisotropy);
    out.samplers.Add(D3DSAMP_MIPFILTER, isTrilinear ? D3DTEXF_LINEAR : D3DTEXF_POINT);
    if (flags & (SHARPENED | BLURRED))
        out.samplers.Add(D3DSAMP_MIPMAPLODBIAS, std::bit_cast<u32>(flags & SHARPENED ? -0.5f : 0.5f));
    return true;
}

void AddCoordinates(Dx9Pass& pass, const GrStageRecord& record) {
    u32 stage = pass.wordCount++, word = DX9_TEX_NONE;
    pass.transforms[stage] = -1;
    if (record.texture >= 0) {
        switch (record.texArray) {
            case GR_TEXARRAY_CAMERA_POSITION:   word = DX9_TEX_POSITION | DX9_TEX_VIEW_SPACE; break;
            case GR_TEXARRAY_CAMERA_NORMAL:     word = DX9_TEX_NORMAL | DX9_TEX_VIEW_SPACE; break;
            case GR_TEXARRAY_CAMERA_REFLECTION: word = DX9_TEX_EYE | DX9_TEX_VIEW_SPACE | DX9_TEX_REFLECTED; break;
            default:
                ASSERT(record.texArray >= 0 && record.texArray < 8);
                word = u32(record.texArray);
        }
        if (record.flags & GR_LAYER_PROJECTED)
            word |= DX9_TEX_PROJECTED;
        if (record.transform >= 0) {
            pass.transforms[stage] = record.transform;
            pass.isCameraSpace[stage] = record.flags & GR_LAYER_CAMERA_SPACE;
            word |= pass.isCameraSpace[stage] ? DX9_TEX_TRANSFORM_3D : DX9_TEX_TRANSFORM_2D;
        } else if (record.texArray < 0) {
            word |= DX9_TEX_THREE;
        }
    }
    pass.words[stage] = word;
    if (record.transform >= 0) {
        pass.flags |= DX9_PASS_TRANSFORMS;
        if (record.flags & GR_LAYER_BUMP) {
            pass.flags |= DX9_PASS_BUMP;
            pass.bumpStages |= 1u << stage;
        }
    }
}

// Direct3D 8 has another test in one blend mode, and materials that ask for one in each.
Blend BlendFor8(u32 mode, u32 flags) {
    constexpr u32 invertedWhenAsked = 12;
    Blend blend = BLENDS[mode];
    if (mode == invertedWhenAsked)
        blend.test = UNTESTED;
    if (mode != 0 && blend.test == UNTESTED && flags & GR_MAT_ALPHA_TEST) {
        blend.test = mode == invertedWhenAsked ? INVERTED : TESTED;
        blend.reference = 1;
    }
    return blend;
}

void AddRenderStates(Dx9Pass& pass, const GrStageRecord& end, const Blend& blend, u32 flags, bool isStrict) {
    Dx9StateSet& states = pass.renderStates;
    if (end.colorOp != 0) {
        states.Add(D3DRS_ALPHABLENDENABLE, 1);
        states.Add(D3DRS_SRCBLEND, blend.source);
        states.Add(D3DRS_DESTBLEND, blend.target);
    }
    if (blend.test != UNTESTED) {
        u32 reference = isStrict && blend.reference ? STRICT_REFERENCE : blend.reference;
        states.Add(D3DRS_ALPHATESTENABLE, 1);
        states.Add(D3DRS_ALPHAFUNC, blend.test == INVERTED ? D3DCMP_LESSEQUAL : D3DCMP_GREATEREQUAL);
        states.Add(D3DRS_ALPHAREF, blend.test == INVERTED ? 255 - reference : reference);
    }
    states.Add(D3DRS_CULLMODE, flags & GR_MAT_CULL_BACK    ? D3DCULL_CCW
                               : flags & GR_MAT_CULL_FRONT ? D3DCULL_CW
                                                           : D3DCULL_NONE);
    if (flags & GR_MAT_STENCIL_TEST)
        states.Add(D3DRS_STENCILFUNC, D3DCMP_LESS);
    else
        states.Add(D3DRS_STENCILPASS, flags & GR_MAT_STENCIL_UP ? D3DSTENCILOP_INCRSAT
                                      : flags & GR_MAT_STENCIL_DOWN ? D3DSTENCILOP_DECRSAT : D3DSTENCILOP_REPLACE);
    if (end.flags & GR_LAYER_NEW_PASS)            // on a terminator: wireframe
        states.Add(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
}

// What only Direct3D 8 has: stored programs, vertices without a shader, and a driver that says what one pass can do.
bool CompleteFor8(DdiDeviceContext& context, IDirect3DDevice8& device, const GrStageRecord& end, u32 flags,
                  Dx9Pass& pass) {
    pass.needsShader = flags & GR_MAT_VERTEX_PROGRAMS;
    pass.storedProgram = end.vertexProgram;
    if (flags & GR_MAT_DUAL_LIGHT)
        pass.outputs |= DX9_OUT_ALL_AND_SHADE;
    if (flags & GR_MAT_FAR_PLANE)
        pass.outputs |= DX9_OUT_FAR_PLANE;
    if (end.pixelProgram >= 0) {
        pass.outputs |= DX9_OUT_COLOR;
        pass.pixelProgram = Dx8ProgramCreatePixel(context, u32(end.pixelProgram));
        if (!pass.pixelProgram)
            return false;
    }
    if (pass.stages.size() < 2)
        return true;
    Dx9ApplyPass(context, pass);
    Dx9UnbindTextures(context);
    DWORD needed = 0;
    const bool isValid = SUCCEEDED(device.ValidateDevice(&needed)) && needed < 2;
    Dx9SetPixelShader(context, nullptr);
    return isValid;
}

bool BuildPass(DdiDeviceContext& context, const Dx9Filtering& filtering, u32 index, u32 flags, u32 count,
               const GrStageRecord* records, Dx9Pass& out) {
    ASSERT(count >= 2);
    const GrStageRecord& end = records[count - 1];
    if (count - 1 > context.adapter.textureStages || end.colorOp >= std::size(BLENDS))
        return false;
    out = {};
    out.flags = BLENDS[end.colorOp].fog;
    if (index > 0 && flags & (GR_MAT_EXTRA_PASSES | GR_MAT_TRANSLUCENT))
        out.flags |= DX9_PASS_LESS_EQUAL;
    if (flags & (GR_MAT_STENCIL_UP | GR_MAT_STENCIL_DOWN | GR_MAT_NO_COLOR))
        out.flags |= DX9_PASS_NO_COLOR;
    else if (flags & GR_MAT_ALPHA_ONLY)
        out.flags |= DX9_PASS_ALPHA_ONLY;

    constexpr u32 vertexSources = GR_SOURCE_VERTEX_COLOR | GR_SOURCE_VERTEX_ALPHA;
    bool isStrict = false;
    for (u32 i = 0; i < count; ++i) {
        const GrStageRecord& record = records[i];
        bool isEnd = &record == &end;
        if (record.flags & GR_LAYER_DEPTH_EQUAL)
            out.flags &= ~u32(DX9_PASS_LESS_EQUAL);
        if (isEnd)
            break;
        if (record.sourceMask & (vertexSources | vertexSources << GR_SOURCE_SECOND) ||
            record.flags & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
            out.outputs = DX9_OUT_COLOR;
        if (record.alphaOp != GR_OP_NO_ALPHA)
            isStrict = record.flags & GR_LAYER_ALPHA_TEST;
        AddCoordinates(out, record);
        if (!BuildStage(context, filtering, record, out.stages.emplace_back()))
            return false;
    }
    IDirect3DDevice8* device = Dx9DevGetDevice8(context);
    AddRenderStates(out, end, device ? BlendFor8(end.colorOp, flags) : BLENDS[end.colorOp], flags, isStrict);
    return device ? CompleteFor8(context, *device, end, flags, out) : end.pixelProgram < 0 && end.vertexProgram < 0;
}

}  // namespace

std::vector<Dx9Pass> Dx9ShaderStageCreate(DdiDeviceContext& context, u32 materialId) {
    Dx9Filtering filtering = Dx9GetFiltering(context);
    filtering.isAnisotropic &= !Dx9DevGetDevice8(context);        // there it is the material's choice alone
    std::vector<Dx9Pass> passes;
    u32 counts[MAX_PASSES] = {};
    GrStageRecord records[MAX_RECORDS];
    for (bool last = false; !last && passes.size() < MAX_PASSES;) {
        u32 index = u32(passes.size()), flags;
        Dx9Pass pass;
        counts[index] = std::min(context.adapter.textureStages + 1, MAX_RECORDS);
        while (true) {
            if (!GrMaterialGetPass(materialId, index, counts, records, flags, last))
                return {};
            if (BuildPass(context, filtering, index, flags, counts[index], records, pass))
                break;
            // What the device can't do in one pass may work with fewer stages.
            if (--counts[index] < 2)
                return {};
        }
        passes.push_back(std::move(pass));
        if (!last && passes.size() == MAX_PASSES)
            LogPrintfOnce(LOG_ERROR, __FILE_NAME__, materialId, "Material %u has more than %u passes.", materialId,
                          MAX_PASSES);
    }
    return passes;
}
