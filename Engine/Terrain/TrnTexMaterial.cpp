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

// If TRN_PREF_DETAIL is at least this value, slanted ground stays sharp and wet ground has ripples.
constexpr u32 FINE_DETAIL = 3;

// v0 is the sunlight, v1 is all other light. The alpha value of the light texture is the darkness. At 0, the ground is
// lit by the sum of v0 and v1, which is limited to white; at 1, only by v1.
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

// Wet ground. The vertices are in world space. The reflection fades out between 0.944 and 1.056 times the height up to
// which the ground is wet. r1 is the direction to the camera.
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
// Texture coordinates 1 to 3 are the rows of the matrix that transforms the normals of the ripples. The fourth
// component of each is a component of the direction to the camera.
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

// The materials differ in these properties. Their textures are, in this order: the colour texture, once for each layer;
// the light texture; the ripples, if the ground is wet and has fine detail (`isFine`); and the surroundings, if the
// ground is wet.
struct MaterialType {
    bool isHighDetail, isFine, isWet, hasDoubleLight;

    u32  LayerCount() const { return isHighDetail ? TRN_MAX_CELL_LAYERS : 1; }
    // The indices of the textures
    u32  LightTexture() const { return LayerCount(); }
    u32  RippleTexture() const { return LightTexture() + 1; }
    u32  SurroundingsTexture() const { return isFine ? RippleTexture() + 1 : LightTexture() + 1; }
    u32  TextureCount() const { return (isWet ? SurroundingsTexture() : LightTexture()) + 1; }
    auto operator<=>(const MaterialType&) const = default;
};

constexpr u32 CULL_BACK = 1;                      // hides back faces, in GrMatWritePass::flags
enum : u32 { OP_REPLACE = GR_BLEND_REPLACE, OP_ADD = GR_BLEND_ADD, OP_BLEND = GR_BLEND_BY_ALPHA };
constexpr u32 CLAMPED = GR_LAYER_CLAMPED, ANISOTROPIC = 0x2000;
constexpr u32 LIT = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;

GrMatWriteStage CreateStage(u32 texture, u32 addressMode, bool isAnisotropic = false) {
    constexpr u32 maxAnisotropy = 4;
    GrMatWriteStage stage = {texture, {{D3DSAMP_ADDRESSU, addressMode}, {D3DSAMP_ADDRESSV, addressMode},
                                       {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR},
                                       {D3DSAMP_MINFILTER, isAnisotropic ? D3DTEXF_ANISOTROPIC : D3DTEXF_LINEAR}}};
    if (isAnisotropic)
        stage.samplers.push_back({D3DSAMP_MAXANISOTROPY, maxAnisotropy});
    return stage;
}

// Creates the pass that draws the ground. `pixelShader` must stay valid as long as the pass.
GrMatWritePass CreateGroundPass(const MaterialType& type, const std::string& pixelShader) {
    GrMatWritePass ground;
    for (u32 texture = 0; texture <= type.LightTexture(); ++texture) {
        const bool isColor = texture < type.LayerCount();
        const bool isAnisotropic = type.isFine && isColor;      // stays sharp on slanted ground
        ground.stages.push_back(CreateStage(texture, D3DTADDRESS_CLAMP, isAnisotropic));
        // With high detail, each texture has its own set of coordinates. Otherwise, they share one.
        const u32 coordinateSet = type.isHighDetail ? texture : 0;
        ground.words.push_back(coordinateSet);
    }
    ground.pixel = {pixelShader.c_str(), {}};
    ground.outputs = DX9_OUT_COLOR | DX9_OUT_SECOND_COLOR;
    ground.flags = CULL_BACK;
    return ground;
}

// Returns the layers of the ground for devices without shaders. They don't show shadows.
std::vector<GrMatWriteLayer> GetPlainLayers(const MaterialType& type) {
    // Values in material files
    constexpr u32 opReplace = 0, opBlend = 6, singleLight = 0x2, doubleLight = 0x200000, vertexColorAndClamped = 0xF0;
    const u32 lightFlag = type.hasDoubleLight ? doubleLight : singleLight;
    std::vector<GrMatWriteLayer> layers;
    for (u32 i = 0; i < type.LayerCount(); ++i)
        layers.push_back({.op = i == 0 ? opReplace : opBlend,
                          .texArray = s32(i),
                          .flags = lightFlag | vertexColorAndClamped,
                          .texture = s32(i)});
    return layers;
}

// Creates the pass that adds the reflection to wet ground. `vertexShader` must stay valid as long as the pass.
GrMatWritePass CreateShinePass(const MaterialType& type, const std::string& vertexShader) {
    GrMatWritePass shine;
    if (type.isFine)                              // RIPPLED_PIXELS reads the surroundings in the fourth stage
        shine.stages.assign(3, CreateStage(type.RippleTexture(), D3DTADDRESS_WRAP));
    shine.stages.push_back(CreateStage(type.SurroundingsTexture(), D3DTADDRESS_CLAMP));
    shine.renderStates = {
        {D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}};
    shine.pixel = {type.isFine ? RIPPLED_PIXELS : SMOOTH_PIXELS, {}};
    // For each constant: name, first register, number of registers
    shine.vertex = {vertexShader.c_str(),
                    {{"grWorldViewProj", 0, 4},
                     {"trnShinyHeight", 4, 1},
                     {"trnShinyStep", 5, 1},
                     {"trnShinyStrength", 6, 1},
                     {"grCameraPosition", 7, 1},
                     {"trnShinyScale", 9, 1},
                     {"trnNScale", 10, 1}}};
    shine.vertex.constants.insert(shine.vertex.constants.end(), std::begin(GR_MAT_FOG_CONSTANTS),
                                  std::end(GR_MAT_FOG_CONSTANTS));
    shine.flags = CULL_BACK | DX9_PASS_FOG_BLACK | DX9_PASS_LESS_EQUAL;
    return shine;
}

// Returns the data of a material file. It has a pass for the ground, and a second one if the ground is wet.
std::vector<u8> WriteMaterialData(const MaterialType& type) {
    constexpr u16 isLit = 0x2, hasExtraPasses = 0x10;           // values in material files
    GrMatWriteDesc desc;
    desc.texArrayCount = u8(type.isHighDetail ? type.LightTexture() + 1 : 1);
    desc.textureCount = u8(type.TextureCount());
    desc.flags = isLit;
    desc.layers = GetPlainLayers(type);
    const std::string groundShader = std::string(type.isHighDetail ? HIGH_SHADER : STANDARD_SHADER) +
                                     (type.hasDoubleLight ? "add r0.rgb, r0, r0\n" : "");
    desc.techniques = {{"low", {CreateGroundPass(type, groundShader)}}};

    std::string shineShader;                      // the data refers to it until it is written
    if (type.isWet) {
        // GR_MAT_FOG_TEXT expects the position in r2.
        shineShader = std::string(SHINE_VERTICES) + (type.isFine ? RIPPLED_VERTICES : SMOOTH_VERTICES) + "mov r2, v0" +
                      GR_MAT_FOG_TEXT;
        desc.techniques[0].passes.push_back(CreateShinePass(type, shineShader));
        desc.flags |= hasExtraPasses;
        desc.cubes = u16(1 << type.SurroundingsTexture());
    }
    return GrMaterialWriteData(desc);
}

void SetConstant(const char* name, const f32 (&value)[4]) { GrDevSetConstant(nullptr, GrMatConstGetId(name), value); }

void SetShineConstants(const TrnShine& shine) {
    const f32 repeatsPerUnit = shine.scale != 0 ? 1 / shine.scale : 0, strength = shine.strength;
    SetConstant("trnShinyScale", {repeatsPerUnit, repeatsPerUnit, repeatsPerUnit, repeatsPerUnit});
    SetConstant("trnShinyStrength", {strength, strength, strength, strength});
    SetConstant("trnShinyHeight", {-0.5f / (shine.height != 0 ? shine.height : 1), 0, 0, 0});
    SetConstant("trnNScale", {shine.normalScale, 0, 0, 0});
    SetConstant("trnShinyStep", {-0.472f, 17.857141f, -2, 3});
}

HGrTexture GetRippleTexture(TrnTexturing& texturing) {
    constexpr GrColor levelNormal = 0xFF8080FF;
    if (!texturing.rippleTexture)
        texturing.rippleTexture.reset(texturing.rippleName.empty()
                                          ? GrTextureCreateSolidDefault(levelNormal)
                                          : GrTextureCreateFromFile(texturing.rippleName.c_str(), 0));
    return texturing.rippleTexture.get();
}

// Creates a material that adds the path texture to the colours.
HandlePtr<HGrMaterial> CreatePathMaterial(const MaterialType& type, HGrTexture colors, HGrTexture paths) {
    std::vector<HGrTexture> textures;
    std::vector<u32> ops, flags;
    std::vector<s32> sets, transforms;
    const auto addLayer = [&](HGrTexture texture, u32 op, u32 layerFlags, u32 set, s32 transform) {
        textures.push_back(texture);
        ops.push_back(op);
        flags.push_back(layerFlags);
        sets.push_back(type.isHighDetail ? s32(set) : 0);       // with standard detail, there is only one set
        transforms.push_back(transform);
    };
    constexpr s32 noTransform = -1, pathTransform = 0;
    const u32 colorFlags = CLAMPED | LIT | (type.isFine ? ANISOTROPIC : 0);
    for (u32 i = 0; i < type.LayerCount(); ++i)
        addLayer(colors, i == 0 ? OP_REPLACE : OP_BLEND, colorFlags, i, noTransform);
    addLayer(paths, OP_ADD, CLAMPED | GR_LAYER_TRANSFORMED, type.LayerCount(), pathTransform);
    return HandlePtr<HGrMaterial>(GrMaterialCreate(u32(textures.size()), textures.data(), ops.data(), flags.data(),
                                                   sets.data(), transforms.data(), 0, 0));
}

} // namespace

HandlePtr<HGrMaterial> TrnCreateMaterial(TrnTerrain& terrain, const TrnVertex& chunk, bool isHighDetail,
                                         HGrTexture colors, HGrTexture light) {
    TrnTexturing& texturing = terrain.texturing;
    constexpr f32 shineEnd = 1.056f;              // where the reflection has faded out; see SHINE_VERTICES
    const f32 lowest = terrain.map.heightRanges.At(chunk.column, chunk.row).lowest;
    const bool isWet = texturing.shine.strength != 0 && lowest > -shineEnd * texturing.shine.height;
    const MaterialType type = {isHighDetail, terrain.detail >= FINE_DETAIL, isWet, terrain.hasDoubleLight};
    if (texturing.pathTexture)
        return CreatePathMaterial(type, colors, texturing.pathTexture.get());

    std::vector<HGrTexture> textures(type.LayerCount(), colors);
    textures.push_back(light);
    HandlePtr<HGrTexture> surroundings;
    if (type.isWet) {
        const Vec3 corner = terrain.map.Position(chunk.column * TRN_CHUNK_CELLS, chunk.row * TRN_CHUNK_CELLS);
        surroundings.reset(MapGetCubeMapTexture({corner.x, corner.y, lowest}));
        if (type.isFine)
            textures.push_back(GetRippleTexture(texturing));
        textures.push_back(surroundings.get());
        SetShineConstants(texturing.shine);
    }

    static std::map<MaterialType, std::vector<u8>> dataOfTypes;
    std::vector<u8>& data = dataOfTypes[type];
    if (data.empty())
        data = WriteMaterialData(type);
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), u32(textures.size()),
                                                           textures.data(), 0, nullptr, 0));
}

bool TrnHasDoubleLight(const TrnTerrain& terrain) { return terrain.hasDoubleLight; }

void TrnSetLightConstants(GrColor sun, f32 sunIntensity, GrColor ambient, f32 ambientIntensity,
                          const Vec3& sunDirection) {
    static const u32 shadowId = GrMatConstGetId("lightAmbient"), litId = GrMatConstGetId("lightDiffusePlusAmbient");
    f32 shadow[] = {0, 0, 0, 1}, lit[] = {0, 0, 0, 1};
    for (u32 i = 0; i < 3; ++i) {
        const auto getChannel = [i](GrColor color) { return f32(color >> (16 - 8 * i) & 0xFF) / 255; };
        shadow[i] = getChannel(ambient) * ambientIntensity;
        lit[i] = std::min(shadow[i] + getChannel(sun) * sunIntensity * sunDirection.z, 1.0f);
    }
    GrDevSetConstant(nullptr, shadowId, shadow);
    GrDevSetConstant(nullptr, litId, lit);
}
