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
constexpr u32 MATERIAL_FLAGS = 0x1C0, SORT_DOME = 3, SORT_SUN = 4;

// The dome is a cylinder with a flat roof. The height and the radius of each ring are relative to the dome's, and `v`
// is its texture coordinate.
struct Ring { f32 height, radius, v; };
constexpr Ring DOME[] = {
    {0, 1, 1}, {0.03125f, 1, 0.96875f}, {0.0625f, 1, 0.9375f}, {0.125f, 1, 0.875f}, {0.25f, 1, 0.75f}, {1, 1, 0.25f},
    {1, 0.5f, 0.125f}, {1, 0.25f, 0.0625f}, {1, 0.125f, 0.03125f}, {1, 0.0625f, 0.015625f}, {1, 0, 0.001953f},
};

// The higher a vertex is, the brighter its colour. The haze depends on it.
HandlePtr<HGrGeoset> EnvSkyBuildDome(f32 radius) {
    std::vector<GrColoredVertex> vertices;
    for (const Ring& ring : DOME)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 turns = f32(i) / f32(CORNERS - 1), angle = TURN * turns;
            const u32 grey = u32(std::max((1 - ring.v) * (1 - ring.v) * 255, 1.0f));
            vertices.push_back({{std::cos(angle) * radius * ring.radius, std::sin(angle) * radius * ring.radius,
                                 -radius * ring.height},
                                0xFF000000 | grey * 0x010101, {1 - turns, ring.v}});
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

// The main dome shows the background of a sky with a cloud layer in front of it. Clouds that scroll separately are on
// an upper dome, in front of the sun. Two skies are mixed layer by layer. Towards the horizon, the whole sky fades into
// the fog.
struct DomeDesc {
    u32 firstLayer, layerCount;                   // of a sky's layers
    u8  fileSortOrder;                            // for material files: 2 means 3, and 4 means 7 (after the sun)
    bool isUpper;
};
constexpr DomeDesc MAIN_DOME = {0, 2, 2, false}, UPPER_DOME = {2, 1, 4, true};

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

// Pixel shaders for one sky and for a mix of two. The colour of each layer is multiplied by its alpha.
constexpr const char* MAIN_PIXELS[] = {
    R"(ps_1_1
    def c2, 1, 1, 1, 1
    tex t0
    tex t1
    mul t0.rgb, t0, t0.a
    mul t1.rgb, t1, t1.a
    mad r0.rgb, t0, 1-t1.a, t1
    lrp r0.rgb, v0, r0, c1
    +mov r0.a, c2.a
)", R"(ps_1_1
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
)"};
constexpr const char* UPPER_PIXELS[] = {
    R"(ps_1_1
    tex t0
    lrp r0.rgb, v0, t0, c1
    mul r0.rgb, r0, t0.a
    +mov r0.a, t0.a
)", R"(ps_1_1
    tex t0
    tex t1
    mul t0.rgb, t0, t0.a
    mul t1.rgb, t1, t1.a
    lrp r0, c0.a, t0, t1
    mul r1.rgb, c1, r0.a
    lrp r0.rgb, v0, r0, r1
)"};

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

// Makes the material of a dome for one sky, or for a mix of two.
static HandlePtr<HGrMaterial> MakeShaderMaterial(const DomeDesc& dome, const std::vector<HGrTexture>& textures) {
    constexpr u16 translucent = 0x80;
    const std::vector<HGrTexture> used = SelectTextures(dome, textures);
    const bool isMixed = used.size() > dome.layerCount;         // two skies
    GrMatWritePass pass;
    for (u32 i = 0; i < used.size(); ++i)
        pass.stages.push_back({i, {{D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                                   {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MINFILTER, D3DTEXF_LINEAR}}});
    if (dome.isUpper)
        pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
                             {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};
    pass.flags = DX9_PASS_NO_DEPTH_WRITE;
    pass.vertex = {dome.isUpper ? UPPER_VERTICES : MAIN_VERTICES,
                   {{"grWorldViewProj", 0, 4}, {"skyHazeScale", 4, 1},
                    {dome.isUpper ? "skyCloudScroll2" : "skyCloudScroll1", 5, 1}}};
    const char* const* shaders = dome.isUpper ? UPPER_PIXELS : MAIN_PIXELS;
    pass.pixel = {shaders[isMixed], {{"skyBlendWeights0", 0, 1}, {"grHazeColor", 1, 1}}};
    GrMatWriteDesc desc;
    desc.textureCount = u8(used.size());
    desc.sortOrder = dome.fileSortOrder;
    desc.flags = dome.isUpper ? translucent : 0;
    desc.layers = {{}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), u32(used.size()),
                                                           used.data(), 0, nullptr, MATERIAL_FLAGS));
}

// Makes the material for devices without shaders. It only has the two layers of the main dome. When two skies are
// mixed, the model's colour is a grey: the brighter it is, the more of the second sky is visible.
static HandlePtr<HGrMaterial> MakeStageMaterial(const std::vector<HGrTexture>& textures) {
    constexpr u32 ops[] = {GR_BLEND_REPLACE, GR_BLEND_BY_ALPHA, GR_BLEND_BY_ALPHA, GR_BLEND_BY_ALPHA};
    constexpr u32 clamped = 0x300;                // only vertically
    constexpr u32 scrolled = clamped | GR_LAYER_TRANSFORMED;
    constexpr u32 byModelColor = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
    constexpr u32 layerFlags[] = {clamped, scrolled, clamped | byModelColor, scrolled | byModelColor};
    constexpr s32 transforms[] = {-1, 0, -1, 0};
    const std::vector<HGrTexture> layers = SelectTextures(MAIN_DOME, textures);
    return HandlePtr<HGrMaterial>(GrMaterialCreate(u32(layers.size()), layers.data(), ops, layerFlags, nullptr,
                                                   transforms, MATERIAL_FLAGS, SORT_DOME));
}

// Creates the materials of both domes, and the domes themselves if necessary.
void EnvSky::BuildDomes(const EnvManager& env) {
    // Load all layers of the skies in the mix. Missing ones are transparent.
    std::vector<HandlePtr<HGrTexture>> textures;
    std::vector<HGrTexture> handles;
    m_hasUpperLayer = false;
    for (const EnvWeight& entry : mix.Weights()) {
        const EnvSkyPart& sky = env.GetSettings(entry.index).sky;
        m_hasUpperLayer |= !sky.layers[UPPER_DOME.firstLayer].empty();
        for (const std::u16string& name : sky.layers) {
            textures.emplace_back(name.empty() ? GrTextureCreateSolidDefault(0)
                                               : GrTextureCreateFromFile(name.c_str(), 0));
            handles.push_back(textures.back().get());
        }
    }

    // Use shaders if the device accepts the material.
    constexpr u32 neededCaps = DX_CAP_PIXEL_SHADERS | DX_CAP_VERTEX_SHADERS;
    m_usesShaders = m_shaderLevel != 0 && (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & neededCaps) == neededCaps;
    HandlePtr<HGrMaterial> material = m_usesShaders ? MakeShaderMaterial(MAIN_DOME, handles) : nullptr;
    m_usesShaders = material && GrDevValidateMaterial(nullptr, material.get());
    if (!m_usesShaders)
        material = MakeStageMaterial(handles);

    const auto setMaterial = [](HandlePtr<HGrModel>& model, HGrMaterial newMaterial) {
        if (model)
            GrModelSetMaterial(model.get(), newMaterial);
        else
            model = GrPlainModel(EnvSkyBuildDome(ENV_SKY_RADIUS).get(), newMaterial, GR_LAYER_SKY);
    };
    setMaterial(m_dome, material.get());
    m_hasUpperLayer &= m_usesShaders;
    if (m_hasUpperLayer)
        setMaterial(m_upperDome, MakeShaderMaterial(UPPER_DOME, handles).get());
    GrModelSetColor(m_dome.get(), 0xFFFFFFFF);
}

// Builds a square that faces the centre of the dome.
void EnvSky::BuildSun(const EnvSkyPart& sky, const Vec3& sunDirection) {
    // Keep the previous model until the end of this function. If only the size changes, the texture stays loaded.
    const HandlePtr<HGrModel> previousSun = std::move(m_sun);
    m_sunSize = sky.sunSize;
    m_sunTexture = sky.sunTexture;
    m_sunDirection = sunDirection;
    if (sky.sunTexture.empty() || sky.sunSize == 0)
        return;
    const Vec3 centre = -sunDirection * ENV_SKY_RADIUS;
    Vec3 right = Vec3Cross(sunDirection, {0, 0, -1});
    if (!right.Normalize())
        right = {1, 0, 0};
    const Vec3 up = Vec3Cross(sunDirection, right);
    const f32 halfWidth = sky.sunSize * SUN_HALF_WIDTH;
    std::vector<GrColoredVertex> vertices;
    for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{0, 1}, Vec2{1, 1}})
        vertices.push_back({centre + right * ((corner.x * 2 - 1) * halfWidth) + up * ((corner.y * 2 - 1) * halfWidth),
                            0xFFFFFFFF,
                            corner});
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(sky.sunTexture.c_str(), 0));
    const auto material =
        GrPlainMaterial(texture.get(), GR_BLEND_BY_ALPHA, GR_LAYER_CLAMPED, MATERIAL_FLAGS, SORT_SUN);
    m_sun = GrPlainModel(GrPlainSquares(vertices, GEOSET_FLAGS).get(), material.get(), GR_LAYER_SKY);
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
    if (mix.Weights().size() == 2 && !m_usesShaders)            // see MakeStageMaterial
        GrModelSetColor(m_dome.get(), Color32::Fill(u8(255 - u8(255 * mix.Weights()[0].weight))).Argb());
    // The speeds of the previous update apply. New ones are used from the next update on.
    m_scroll[0] += m_scrollSpeeds[0] * SCROLL_SPEED * seconds;
    m_scroll[1] += m_scrollSpeeds[1] * SCROLL_SPEED * seconds;
    m_scrollSpeeds[0] = sky.scrollSpeed;
    m_scrollSpeeds[1] = sky.upperScrollSpeed;
}

// Applies the haze and the positions of the clouds, and adds both domes and the sun.
void EnvSky::CollectModels(const EnvSkyPart& sky, std::vector<HGrModel>& models) {
    if (!m_dome)
        return;                                   // before the first update
    const auto getScroll = [&](u32 index) { return f32(std::fmod(m_scroll[index] / TURN, 1.0)); };
    if (m_usesShaders) {
        constexpr f32 noHaze = 1e8f;
        const auto setConstant = [](const char* name, const f32(&value)[4]) {
            GrDevSetConstant(nullptr, GrMatConstGetId(name), value);
        };
        setConstant("skyHazeScale",
                    {sky.hazeHeight ? 1 / (sky.hazeHeight * sky.hazeHeight) : noHaze, -sky.hazeBias, 0, 0});
        setConstant("skyBlendWeights0", {0, 0, 0, mix.Weights().empty() ? 1 : mix.Weights()[0].weight});
        setConstant("skyCloudScroll1", {getScroll(0), 0, 0, 0});
        setConstant("skyCloudScroll2", {getScroll(1), 0, 0, 0});
    } else {
        const GrTransScope texture(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {getScroll(0), 0, 0});
        GrModelSetTexTransform(m_dome.get(), 0);
    }
    models.push_back(m_dome.get());
    if (m_hasUpperLayer) {
        constexpr f32 maxScale = 0.95f;           // keeps the upper dome inside the main one
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransScale(GR_TRANS_WORLD, (std::min(sky.upperDomeScale, maxScale) + 1) / 2);
        GrModelSetTransform(m_upperDome.get(), 0);
        models.push_back(m_upperDome.get());
    }
    if (m_sun)
        models.push_back(m_sun.get());
}
