#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Terrain/TrnInt.h"
#include "Host/Direct3D/D3DTypes.h"

#include <map>

namespace {

constexpr u32 FINE_DETAIL = 3;                    // from here on slanted ground stays sharp, and wet ground has ripples

// The sun comes in v0 and all other light in v1. The light texture's alpha leads from what both give, white at most, to
// the latter alone.
constexpr char HIGH_SHADER[] = R"(ps_1_1
    def c0, 1, 1, 1, 1
    tex t0
    tex t1
    tex t2
    tex t3
    lrp r0, t1.a, t1, t0
    lrp r0, t2.a, t2, r0
    add_sat r1, v0, v1
    lrp r1.rgb, t3.a, v1, r1
    mul r0.rgb, r0, r1
    mov r0.a, c0.a
)";
constexpr char STANDARD_SHADER[] = R"(ps_1_1
    def c0, 1, 1, 1, 1
    tex t0
    tex t1
    add_sat r1, v0, v1
    lrp r1.rgb, t1.a, v1, r1
    mul r0.rgb, t0, r1
    mov r0.a, c0.a
)";

// Wet ground. Its vertices are in world space. The colour fades smoothly from 0.944 to 1.056 of the height that is
// wet; r1 is the way to the eye.
constexpr char SHINE_VERTICES[] = R"(vs_1_1
    dcl_position v0
    dcl_normal v2
    def c11, 0, 1, 0, 0
    m4x4 oPos, v0, c0
    mul r0.x, v0.z, c4.x
    add r0.x, r0.x, c5.x
    mul r0.x, r0.x, c5.y
    max r0.x, r0.x, c11.x
    min r0.x, r0.x, c11.y
    mad r0.y, r0.x, c5.z, c5.w
    mul r0.x, r0.x, r0.x
    mad r0.x, -r0.x, r0.y, c11.y
    mul oD0, r0.x, c6
    add r1.xyz, c7, -v0
    dp3 r1.w, r1, r1
    rsq r1.w, r1.w
    mul r1.xyz, r1, r1.w
)";
constexpr char SMOOTH_VERTICES[] = R"(
    dp3 r2.x, r1, v2
    add r2.x, r2.x, r2.x
    mad oT0.xyz, r2.x, v2, -r1
)";
constexpr char SMOOTH_PIXELS[] = R"(ps_1_1
    tex t0
    mul r0, t0, v0
)";
// Sets 1 to 3 are the rows of the frame that the ripples' normals lie in, each with a part of the way to the eye.
constexpr char RIPPLED_VERTICES[] = R"(
    mul oT0.xy, v0, c9
    mul r2.xyz, v2, c10.x
    mul oT1.xy, -r2.z, c11.yxxx
    mul oT2.xy, -r2.z, c11.xyxx
    mov oT3.xy, r2
    mov oT1.z, v2.x
    mov oT2.z, v2.y
    mov oT3.z, v2.z
    mov oT1.w, r1.x
    mov oT2.w, r1.y
    mov oT3.w, r1.z
)";
constexpr char RIPPLED_PIXELS[] = R"(ps_1_1
    tex t0
    texm3x3pad t1, t0_bx2
    texm3x3pad t2, t0_bx2
    texm3x3vspec t3, t0_bx2
    mul r0, t3, v0
)";

// The textures are: the colours once for each layer, the light, then the ripples and the surroundings if it has them.
struct Form {
    bool isHigh, isFine, isWet, isLitTwice;

    u32  Layers() const { return isHigh ? TRN_CELL_LAYERS : 1; }
    auto operator<=>(const Form&) const = default;
};

enum : u32 { OP_REPLACE = GR_BLEND_REPLACE, OP_ADD = GR_BLEND_ADD, OP_BLEND = GR_BLEND_BY_ALPHA };
constexpr u32 CLAMPED = GR_LAYER_CLAMPED, ANISOTROPIC = 0x2000;
constexpr u32 LIT = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;

GrMatWriteStage Stage(u32 texture, u32 address, bool isAnisotropic = false) {
    constexpr u32 anisotropy = 4;
    GrMatWriteStage stage = {texture, {{D3DSAMP_ADDRESSU, address}, {D3DSAMP_ADDRESSV, address},
                                       {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR},
                                       {D3DSAMP_MINFILTER, isAnisotropic ? D3DTEXF_ANISOTROPIC : D3DTEXF_LINEAR}}};
    if (isAnisotropic)
        stage.samplers.push_back({D3DSAMP_MAXANISOTROPY, anisotropy});
    return stage;
}

std::vector<u8> WriteBlock(const Form& form) {
    constexpr u32 cullBack = 1;
    constexpr u16 isLit = 0x2, extraPasses = 0x10;
    constexpr u32 fileOpBlend = 6, fileLight = 0x2, fileLightTwice = 0x200000,    // as material files count them
        fileOfVerticesAndClamped = 0xF0;
    const u32 light = form.Layers(), ripples = light + 1, cube = ripples + form.isFine;
    GrMatWriteDesc desc;
    desc.texArrayCount = u8(form.isHigh ? light + 1 : 1);
    desc.textureCount = u8((form.isWet ? cube : light) + 1);
    desc.flags = isLit;

    GrMatWritePass ground;
    for (u32 i = 0; i <= light; ++i) {
        ground.stages.push_back(Stage(i, D3DTADDRESS_CLAMP, form.isFine && i < light));
        ground.words.push_back(form.isHigh ? i : 0);
        if (i < light)                            // without shaders there are no shadows
            desc.layers.push_back({.op = i ? fileOpBlend : 0,
                                   .texArray = s32(i),
                                   .flags = (form.isLitTwice ? fileLightTwice : fileLight) | fileOfVerticesAndClamped,
                                   .texture = s32(i)});
    }
    const std::string pixels =
        std::string(form.isHigh ? HIGH_SHADER : STANDARD_SHADER) + (form.isLitTwice ? "add r0.rgb, r0, r0\n" : "");
    ground.pixel = {pixels.c_str(), {}};
    ground.outputs = DX9_OUT_COLOR | DX9_OUT_SECOND_COLOR;
    ground.flags = cullBack;
    desc.techniques = {{"low", {ground}}};

    const std::string vertices = std::string(SHINE_VERTICES) + (form.isFine ? RIPPLED_VERTICES : SMOOTH_VERTICES) +
                                 "mov r2, v0" + GR_MAT_FOG_TEXT;
    if (form.isWet) {
        GrMatWritePass shine;
        shine.stages.assign(form.isFine ? 3 : 0, Stage(ripples, D3DTADDRESS_WRAP));
        shine.stages.push_back(Stage(cube, D3DTADDRESS_CLAMP));
        shine.renderStates = {
            {D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}};
        shine.pixel = {form.isFine ? RIPPLED_PIXELS : SMOOTH_PIXELS, {}};
        shine.vertex = {vertices.c_str(),
                        {{"grWorldViewProj", 0, 4},
                         {"trnShinyHeight", 4, 1},
                         {"trnShinyStep", 5, 1},
                         {"trnShinyStrength", 6, 1},
                         {"grCameraPosition", 7, 1},
                         {"trnShinyScale", 9, 1},
                         {"trnNScale", 10, 1}}};
        shine.vertex.constants.insert(shine.vertex.constants.end(), std::begin(GR_MAT_FOG_CONSTANTS),
                                      std::end(GR_MAT_FOG_CONSTANTS));
        shine.flags = cullBack | DX9_PASS_FOG_BLACK | DX9_PASS_LESS_EQUAL;
        desc.techniques[0].passes.push_back(shine);
        desc.flags |= extraPasses;
        desc.cubes = u16(1 << cube);
    }
    return GrMaterialWriteData(desc);
}

void SetConstant(const char* name, const f32 (&value)[4]) { GrDevSetConstant(nullptr, GrMatConstGetId(name), value); }

void SetShineConstants(const TrnShine& shine) {
    const f32 repeats = shine.scale != 0 ? 1 / shine.scale : 0, strength = shine.strength;
    SetConstant("trnShinyScale", {repeats, repeats, repeats, repeats});
    SetConstant("trnShinyStrength", {strength, strength, strength, strength});
    SetConstant("trnShinyHeight", {-0.5f / (shine.height != 0 ? shine.height : 1), 0, 0, 0});
    SetConstant("trnNScale", {shine.normalScale, 0, 0, 0});
    SetConstant("trnShinyStep", {-0.472f, 17.857141f, -2, 3});
}

HGrTexture Ripples(TrnTexturing& texturing) {
    constexpr GrColor level = 0xFF8080FF;
    if (!texturing.shineTexture)
        texturing.shineTexture.reset(texturing.shineName.empty() ? GrTextureCreateSolidDefault(level)
                                     : GrTextureCreateFromFile(texturing.shineName.c_str(), 0));
    return texturing.shineTexture.get();
}

HandlePtr<HGrMaterial> CreatePathMaterial(const Form& form, HGrTexture colors, HGrTexture paths) {
    std::vector<HGrTexture> textures;
    std::vector<u32> ops, flags;
    std::vector<s32> sets, transforms;
    for (u32 i = 0; i <= form.Layers(); ++i) {
        const bool isPaths = i == form.Layers();
        textures.push_back(isPaths ? paths : colors);
        ops.push_back(isPaths ? OP_ADD : i ? OP_BLEND : OP_REPLACE);
        flags.push_back(CLAMPED | (isPaths ? u32(GR_LAYER_TRANSFORMED) : LIT | (form.isFine ? ANISOTROPIC : 0)));
        sets.push_back(form.isHigh ? s32(i) : 0);
        transforms.push_back(isPaths ? 0 : -1);
    }
    return HandlePtr<HGrMaterial>(GrMaterialCreate(u32(textures.size()), textures.data(), ops.data(), flags.data(),
                                                   sets.data(), transforms.data(), 0, 0));
}

} // namespace

HandlePtr<HGrMaterial> TrnCreateMaterial(TrnTerrain& terrain, const TrnVertex& chunk, bool isHigh, HGrTexture colors,
                                         HGrTexture light) {
    TrnTexturing& texturing = terrain.texturing;
    constexpr f32 shineEnds = 1.056f;             // of the height that is wet, as above
    const f32 lowest = terrain.map.heightRanges.At(chunk.column, chunk.row).lowest;
    const Form form = {isHigh, terrain.detail >= FINE_DETAIL,
                       texturing.shine.strength != 0 && lowest > -shineEnds * texturing.shine.height,
                       terrain.takesLightTwice};
    if (texturing.pathTexture)
        return CreatePathMaterial(form, colors, texturing.pathTexture.get());

    std::vector<HGrTexture> textures(form.Layers(), colors);
    textures.push_back(light);
    HandlePtr<HGrTexture> surroundings;
    if (form.isWet) {
        const Vec3 corner = terrain.map.Position(chunk.column * TRN_CHUNK_CELLS, chunk.row * TRN_CHUNK_CELLS);
        surroundings.reset(MapGetCubeMapTexture({corner.x, corner.y, lowest}));
        if (form.isFine)
            textures.push_back(Ripples(texturing));
        textures.push_back(surroundings.get());
        SetShineConstants(texturing.shine);
    }
    static std::map<Form, std::vector<u8>> blocks;
    std::vector<u8>& block = blocks[form];
    if (block.empty())
        block = WriteBlock(form);
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(block.size()), block.data(), u32(textures.size()),
                                                           textures.data(), 0, nullptr, 0));
}

bool TrnHasDoubleLight(const TrnTerrain& terrain) { return terrain.takesLightTwice; }

void TrnSetLightConstants(GrColor sun, f32 sunIntensity, GrColor ambient, f32 ambientIntensity,
                          const Vec3& sunDirection) {
    static const u32 shadowId = GrMatConstGetId("lightAmbient"), litId = GrMatConstGetId("lightDiffusePlusAmbient");
    f32 shadow[] = {0, 0, 0, 1}, lit[] = {0, 0, 0, 1};
    for (u32 i = 0; i < 3; ++i) {
        const auto channel = [i](GrColor color) { return f32(color >> (16 - 8 * i) & 0xFF) / 255; };
        shadow[i] = channel(ambient) * ambientIntensity;
        lit[i] = std::min(shadow[i] + channel(sun) * sunIntensity * sunDirection.z, 1.0f);
    }
    GrDevSetConstant(nullptr, shadowId, shadow);
    GrDevSetConstant(nullptr, litId, lit);
}
