#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Host/Direct3D/D3DTypes.h"

namespace {

constexpr u32 CORNERS = 24;                       // per ring; the last one coincides with the first
constexpr u32 GEOSET_FLAGS = 3;
constexpr f32 SCROLL_SPEED = 0.03125f;            // radians a second at speed 1
constexpr f32 SUN_HALF_WIDTH = 25000;             // at size 1

// The sky is drawn behind everything else, without fog and lighting.
constexpr u32 MATERIAL_FLAGS = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED | GR_MATERIAL_NO_FOG;
constexpr u32 SORT_DOME = 3, SORT_SUN = 4;

// The dome is a cylinder with a flat roof. The height and the radius of each ring are relative to the dome's, and `v`
// is its texture coordinate.
struct Ring { f32 height, radius, v; };
constexpr Ring DOME[] = {
    {0, 1, 1}, {0.03125f, 1, 0.96875f}, {0.0625f, 1, 0.9375f}, {0.125f, 1, 0.875f}, {0.25f, 1, 0.75f}, {1, 1, 0.25f},
    {1, 0.5f, 0.125f}, {1, 0.25f, 0.0625f}, {1, 0.125f, 0.03125f}, {1, 0.0625f, 0.015625f}, {1, 0, 0.001953f},
};

// Returns the grey of a ring's vertices. Higher rings are brighter, and the brighter a vertex is, the less haze covers
// it. The lowest ring isn't quite black: the shaders multiply the brightness by a factor, so with 0, it would be hazy
// even in a sky without haze.
GrColor GetRingColor(const Ring& ring) {
    const u32 brightness = u32(std::max((1 - ring.v) * (1 - ring.v) * 255, 1.0f));
    return 0xFF000000 | brightness * 0x010101;
}

HandlePtr<HGrGeoset> EnvSkyBuildDome(f32 radius) {
    std::vector<GrColoredVertex> vertices;
    for (const Ring& ring : DOME)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 turns = f32(i) / f32(CORNERS - 1), angle = TURN * turns;
            const Vec3 position = {std::cos(angle) * radius * ring.radius, std::sin(angle) * radius * ring.radius,
                                   -radius * ring.height};
            vertices.push_back({position, GetRingColor(ring), {1 - turns, ring.v}});
        }
    std::vector<u16> indices;
    for (u32 ring = 0; ring + 1 < std::size(DOME); ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 low = ring * CORNERS + i, high = low + CORNERS;
            for (u32 index : {low, high + 1, low + 1, low, high, high + 1})
                indices.push_back(u16(index));
        }
    return GrPlainGeoset(vertices, indices, GEOSET_FLAGS);
}

} // namespace

// The higher a vertex is, the brighter its colour. From this colour, the vertex shaders compute how much of the sky
// shows through the haze. The result is clamped at each vertex, then interpolated.
constexpr char MAIN_VERTICES[] = R"(vs_1_1
    dcl_position v0
    dcl_color v5
    dcl_texcoord v7
    m4x4 oPos, v0, c0
    mad oD0, v5.x, c4.x, c4.y
    mov oT0, v7
    add oT1, v7, c5
    mov oT2, v7
    add oT3, v7, c5
)";
constexpr char UPPER_VERTICES[] = R"(vs_1_1
    dcl_position v0
    dcl_color v5
    dcl_texcoord v7
    m4x4 oPos, v0, c0
    mad oD0, v5.x, c4.x, c4.y
    add oT0, v7, c5
    add oT1, v7, c5
)";

// Pixel shaders for one sky, and for a mix of two. The colour of each layer is multiplied by its alpha.
constexpr char MAIN_PIXELS[] = R"(ps_1_1
    def c2, 1, 1, 1, 1
    tex t0
    tex t1
    mul t0.rgb, t0, t0.a
    mul t1.rgb, t1, t1.a
    mad r0.rgb, t0, 1-t1.a, t1
    lrp r0.rgb, v0, r0, c1
    +mov r0.a, c2.a
)";
constexpr char MIXED_MAIN_PIXELS[] = R"(ps_1_1
    def c2, 1, 1, 1, 1
    tex t0
    tex t1
    tex t2
    tex t3
    mul t0.rgb, t0, t0.a
    mul t1.rgb, t1, t1.a
    mul t2.rgb, t2, t2.a
    mul t3.rgb, t3, t3.a
    lrp r0, c0.a, t0, t2
    lrp r1, c0.a, t1, t3
    mad r0.rgb, r0, 1-r1.a, r1
    lrp r0.rgb, v0, r0, c1
    +mov r0.a, c2.a
)";
constexpr char UPPER_PIXELS[] = R"(ps_1_1
    tex t0
    lrp r0.rgb, v0, t0, c1
    mul r0.rgb, r0, t0.a
    +mov r0.a, t0.a
)";
constexpr char MIXED_UPPER_PIXELS[] = R"(ps_1_1
    tex t0
    tex t1
    mul t0.rgb, t0, t0.a
    mul t1.rgb, t1, t1.a
    lrp r0, c0.a, t0, t1
    mul r1.rgb, c1, r0.a
    lrp r0.rgb, v0, r0, r1
)";

// The main dome shows the background of a sky with a cloud layer in front of it. Clouds that scroll separately are on
// an upper dome, in front of the sun. Two skies are mixed layer by layer. Towards the horizon, the whole sky fades into
// the fog.
struct DomeDesc {
    u32  firstLayer, layerCount;                  // of a sky's layers
    u8   fileSortOrder;                           // for material files: 2 means 3, and 4 means 7 (after the sun)
    bool isTranslucent;
    const char* vertexShader;
    const char* pixelShader;
    const char* mixedPixelShader;                 // for a mix of two skies
    const char* scrollConstant;                   // the shader constant with the position of the clouds
};
constexpr DomeDesc MAIN_DOME = {.firstLayer = 0,
                                .layerCount = 2,
                                .fileSortOrder = 2,
                                .isTranslucent = false,
                                .vertexShader = MAIN_VERTICES,
                                .pixelShader = MAIN_PIXELS,
                                .mixedPixelShader = MIXED_MAIN_PIXELS,
                                .scrollConstant = "skyCloudScroll1"};
constexpr DomeDesc UPPER_DOME = {.firstLayer = 2,
                                 .layerCount = 1,
                                 .fileSortOrder = 4,
                                 .isTranslucent = true,
                                 .vertexShader = UPPER_VERTICES,
                                 .pixelShader = UPPER_PIXELS,
                                 .mixedPixelShader = MIXED_UPPER_PIXELS,
                                 .scrollConstant = "skyCloudScroll2"};

// Returns the textures that a dome shows. `textures` has all layers of one or two skies.
static std::vector<HGrTexture> SelectTextures(const DomeDesc& dome, const std::vector<HGrTexture>& textures) {
    std::vector<HGrTexture> selected;
    for (size_t i = 0; i < textures.size(); ++i) {
        const size_t layer = i % EnvSky::LAYER_COUNT;
        if (layer >= dome.firstLayer && layer < dome.firstLayer + dome.layerCount)
            selected.push_back(textures[i]);
    }
    return selected;
}

// Describes how a dome is drawn with shaders. The textures repeat horizontally, but not vertically.
static GrMatWritePass DescribeShaderPass(const DomeDesc& dome, u32 textureCount) {
    const GrMatWriteStates samplers = {{D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP},
                                       {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                                       {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR},
                                       {D3DSAMP_MINFILTER, D3DTEXF_LINEAR}};
    const bool isMixed = textureCount > dome.layerCount;        // two skies
    GrMatWritePass pass;
    for (u32 i = 0; i < textureCount; ++i)
        pass.stages.push_back({.texture = i, .samplers = samplers});
    if (dome.isTranslucent)
        pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1},
                             {D3DRS_SRCBLEND, D3DBLEND_ONE},
                             {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};
    pass.flags = DX9_PASS_NO_DEPTH_WRITE;
    pass.vertex = {.text = dome.vertexShader,
                   .constants = {{.name = "grWorldViewProj", .first = 0, .count = 4},
                                 {.name = "skyHazeScale", .first = 4, .count = 1},
                                 {.name = dome.scrollConstant, .first = 5, .count = 1}}};
    pass.pixel = {.text = isMixed ? dome.mixedPixelShader : dome.pixelShader,
                  .constants = {{.name = "skyBlendWeights0", .first = 0, .count = 1},
                                {.name = "grHazeColor", .first = 1, .count = 1}}};
    return pass;
}

// Makes the material of a dome for one sky, or for a mix of two.
static HandlePtr<HGrMaterial> MakeShaderMaterial(const DomeDesc& dome, const std::vector<HGrTexture>& textures) {
    constexpr u16 translucent = 0x80;
    const std::vector<HGrTexture> domeTextures = SelectTextures(dome, textures);
    const u32 textureCount = u32(domeTextures.size());
    GrMatWriteDesc desc;
    desc.textureCount = u8(textureCount);
    desc.sortOrder = dome.fileSortOrder;
    desc.flags = dome.isTranslucent ? translucent : 0;
    desc.layers = {{}};                           // never drawn, but the data needs at least one
    desc.techniques = {{"low", {DescribeShaderPass(dome, textureCount)}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), textureCount,
                                                           domeTextures.data(), 0, nullptr, MATERIAL_FLAGS));
}

// Makes the shader material of the main dome. Returns null if the device doesn't support it.
static HandlePtr<HGrMaterial> MakeSupportedShaderMaterial(const std::vector<HGrTexture>& textures, u32 shaderLevel) {
    constexpr u32 neededCaps = DX_CAP_PIXEL_SHADERS | DX_CAP_VERTEX_SHADERS;
    if (shaderLevel == 0 || (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & neededCaps) != neededCaps)
        return nullptr;
    HandlePtr<HGrMaterial> material = MakeShaderMaterial(MAIN_DOME, textures);
    if (!material || !GrDevValidateMaterial(nullptr, material.get()))
        return nullptr;
    return material;
}

// Makes the material for devices without shaders. It only has the two layers of the main dome. When two skies are
// mixed, the model's colour is a grey: the brighter it is, the more of the second sky is visible.
static HandlePtr<HGrMaterial> MakeStageMaterial(const std::vector<HGrTexture>& textures) {
    constexpr u32 clamped = 0x300;                // the texture repeats horizontally, but not vertically
    constexpr u32 byModelColor = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
    constexpr s32 noTransform = -1, scroll = 0;
    constexpr struct { u32 op, flags; s32 transform; } layers[] = {
        {GR_BLEND_REPLACE, clamped, noTransform},                                  // background of the first sky
        {GR_BLEND_BY_ALPHA, clamped | GR_LAYER_TRANSFORMED, scroll},               // its clouds
        {GR_BLEND_BY_ALPHA, clamped | byModelColor, noTransform},                  // background of the second sky
        {GR_BLEND_BY_ALPHA, clamped | GR_LAYER_TRANSFORMED | byModelColor, scroll} // its clouds
    };
    std::vector<u32> ops, flags;
    std::vector<s32> transforms;
    for (const auto& layer : layers) {
        ops.push_back(layer.op);
        flags.push_back(layer.flags);
        transforms.push_back(layer.transform);
    }
    const std::vector<HGrTexture> domeTextures = SelectTextures(MAIN_DOME, textures);
    return HandlePtr<HGrMaterial>(GrMaterialCreate(u32(domeTextures.size()), domeTextures.data(), ops.data(),
                                                   flags.data(), nullptr, transforms.data(), MATERIAL_FLAGS,
                                                   SORT_DOME));
}

// Loads a layer of a sky. Missing layers are transparent.
static HandlePtr<HGrTexture> LoadLayer(const std::u16string& name) {
    return HandlePtr<HGrTexture>(name.empty() ? GrTextureCreateSolidDefault(0)
                                              : GrTextureCreateFromFile(name.c_str(), 0));
}

// Changes the material of a dome, or creates the dome if there is none yet.
static void SetDomeMaterial(HandlePtr<HGrModel>& dome, HGrMaterial material) {
    if (dome)
        GrModelSetMaterial(dome.get(), material);
    else
        dome = GrPlainModel(EnvSkyBuildDome(ENV_SKY_RADIUS).get(), material, GR_LAYER_SKY);
}

// Creates the materials of both domes, and the domes themselves if necessary.
void EnvSky::BuildDomes(const EnvManager& env) {
    std::vector<HandlePtr<HGrTexture>> textureOwners;           // keep the textures until the materials use them
    std::vector<HGrTexture> textures;
    bool hasUpperClouds = false;
    for (const EnvWeight& entry : mix.Weights()) {
        const EnvSkyPart& sky = env.GetSettings(entry.index).sky;
        hasUpperClouds |= !sky.layers[UPPER_DOME.firstLayer].empty();
        for (const std::u16string& name : sky.layers) {
            textureOwners.push_back(LoadLayer(name));
            textures.push_back(textureOwners.back().get());
        }
    }

    HandlePtr<HGrMaterial> material = MakeSupportedShaderMaterial(textures, m_shaderLevel);
    m_usesShaders = material != nullptr;
    if (!m_usesShaders)
        material = MakeStageMaterial(textures);
    SetDomeMaterial(m_dome, material.get());

    m_hasUpperLayer = hasUpperClouds && m_usesShaders;
    if (m_hasUpperLayer)
        SetDomeMaterial(m_upperDome, MakeShaderMaterial(UPPER_DOME, textures).get());
    GrModelSetColor(m_dome.get(), 0xFFFFFFFF);      // a material without shaders may have needed another colour
}

// Builds a square on the dome that faces the centre of the dome.
static HandlePtr<HGrGeoset> BuildSunSquare(const Vec3& sunDirection, f32 halfWidth) {
    const Vec3 centre = -sunDirection * ENV_SKY_RADIUS;
    Vec3 right = Vec3Cross(sunDirection, {0, 0, -1});
    if (!right.Normalize())
        right = {1, 0, 0};
    const Vec3 up = Vec3Cross(sunDirection, right);
    std::vector<GrColoredVertex> vertices;
    for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{0, 1}, Vec2{1, 1}})
        vertices.push_back({centre + right * ((corner.x * 2 - 1) * halfWidth) + up * ((corner.y * 2 - 1) * halfWidth),
                            0xFFFFFFFF,
                            corner});
    return GrPlainSquares(vertices, GEOSET_FLAGS);
}

void EnvSky::BuildSun(const EnvSkyPart& sky, const Vec3& sunDirection) {
    // The previous model keeps its texture loaded until the end of this function, in case only the size changes.
    const HandlePtr<HGrModel> previousSun = std::move(m_sun);
    m_sunSize = sky.sunSize;
    m_sunTexture = sky.sunTexture;
    m_sunDirection = sunDirection;
    if (sky.sunTexture.empty() || sky.sunSize == 0)
        return;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(sky.sunTexture.c_str(), 0));
    const auto material =
        GrPlainMaterial(texture.get(), GR_BLEND_BY_ALPHA, GR_LAYER_CLAMPED, MATERIAL_FLAGS, SORT_SUN);
    const HandlePtr<HGrGeoset> square = BuildSunSquare(sunDirection, sky.sunSize * SUN_HALF_WIDTH);
    m_sun = GrPlainModel(square.get(), material.get(), GR_LAYER_SKY);
}

void EnvSky::Update(EnvManager& env, f32 seconds) {
    const EnvSkyPart& sky = env.blended.sky;
    if (sky.sunSize != m_sunSize || sky.sunTexture != m_sunTexture || env.lights.sunDirection != m_sunDirection)
        BuildSun(sky, env.lights.sunDirection);
    const u32 shaderLevel = GrDevGetSetting(nullptr, GR_SETTING_SHADER_LEVEL);
    const bool hasLevelChanged = shaderLevel != m_shaderLevel;
    m_shaderLevel = shaderLevel;
    const bool hasMixChanged = mix.KeepStrongest();
    if (hasMixChanged || hasLevelChanged)
        BuildDomes(env);
    if (mix.Weights().size() == 2 && !m_usesShaders) {          // see MakeStageMaterial
        const u8 firstSkyWeight = u8(255 * mix.Weights()[0].weight), secondSkyWeight = u8(255 - firstSkyWeight);
        GrModelSetColor(m_dome.get(), Color32::Fill(secondSkyWeight).Argb());
    }
    // `seconds` is the time since the previous update, so use the speeds from that update.
    m_scroll[0] += m_scrollSpeeds[0] * SCROLL_SPEED * seconds;
    m_scroll[1] += m_scrollSpeeds[1] * SCROLL_SPEED * seconds;
    m_scrollSpeeds[0] = sky.scrollSpeed;
    m_scrollSpeeds[1] = sky.upperScrollSpeed;
}

f32 EnvSky::GetScroll(u32 dome) const { return f32(std::fmod(m_scroll[dome] / TURN, 1.0)); }

// Passes the haze, the mix of two skies and the positions of the clouds to the shaders.
void EnvSky::SetShaderConstants(const EnvSkyPart& sky) const {
    constexpr f32 noHaze = 1e8f;
    const auto setConstant = [](const char* name, const f32(&value)[4]) {
        GrDevSetConstant(nullptr, GrMatConstGetId(name), value);
    };
    const f32 hazeScale = sky.hazeHeight ? 1 / (sky.hazeHeight * sky.hazeHeight) : noHaze;
    const f32 firstSkyWeight = mix.Weights().empty() ? 1 : mix.Weights()[0].weight;
    setConstant("skyHazeScale", {hazeScale, -sky.hazeBias, 0, 0});
    setConstant("skyBlendWeights0", {0, 0, 0, firstSkyWeight});
    setConstant(MAIN_DOME.scrollConstant, {GetScroll(0), 0, 0, 0});
    setConstant(UPPER_DOME.scrollConstant, {GetScroll(1), 0, 0, 0});
}

// Applies the haze and the positions of the clouds, and adds both domes and the sun.
void EnvSky::CollectModels(const EnvSkyPart& sky, std::vector<HGrModel>& models) {
    if (!m_dome)
        return;                                   // before the first update
    if (m_usesShaders) {
        SetShaderConstants(sky);
    } else {
        const GrTransScope texture(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {GetScroll(0), 0, 0});
        GrModelSetTexTransform(m_dome.get(), 0);
    }
    models.push_back(m_dome.get());
    if (m_hasUpperLayer) {
        // At scale 0, the upper dome is half as large as the main one. At scale 1, they would have the same size.
        constexpr f32 maxScale = 0.95f;           // keeps the upper dome inside the main one
        const f32 size = (std::min(sky.upperDomeScale, maxScale) + 1) / 2;
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransScale(GR_TRANS_WORLD, size);
        GrModelSetTransform(m_upperDome.get(), 0);
        models.push_back(m_upperDome.get());
    }
    if (m_sun)
        models.push_back(m_sun.get());
}
