#include "Engine/Map/MapWater.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Services/MsChunk.h"
#include "Host/Direct3D/D3DTypes.h"

#include <array>
#include <bit>

namespace {

constexpr f32 RADIUS = 33941;
constexpr u32 RINGS = 16, CORNERS = 24;
constexpr u32 WAVE_COUNT = 32;                    // number of wave textures

enum Texture : u32 { BUMPS, REFLECTION, BASE, TEXTURE_COUNT };
// The texture transforms, in the order of the shaders' coordinates t0 to t2. The pattern uses the texture BASE, and the
// ripples use BUMPS.
enum Transform : u32 { TO_PATTERN, TO_REFLECTION, TO_RIPPLES, TRANSFORM_COUNT };

// The fraction of a texture's width that a world unit covers at scale 1, and the speed of the textures at speed 1, in
// texture widths per second.
constexpr f32 PATTERN_SCALE = 0.00025f, RIPPLE_SCALE = 0.0005f, WAVE_SCALE = 0.001f;
constexpr f32 PATTERN_SPEED = 0.01f, RIPPLE_SPEED = 0.02f;

// The start of the shaders for newer devices.
constexpr char INPUTS[] = R"(ps_2_0
    def c5, 1, 1, 1, 1
    dcl t0.xy
    dcl t1
    dcl t2.xy
    dcl t3.xyz
    dcl_2d s0
    dcl_2d s1
    dcl_2d s2
)";
// Combines the pattern of the water with the reflection, which is stronger at flat viewing angles. The ground is
// visible through both. The sun is a spot around its position on the screen, which the ripples distort. Fog makes the
// water more opaque, because it also hides the ground below.
constexpr char SHADER[] = R"(
    texld r0, t2, s0
    rcp r2.w, t1.w
    mul r2.xy, t1, r2.w
    sub r5.xy, r2, c3
    mul r5.xy, r5, c3.z
    mad r5.xy, r0, c0.x, r5
    mad r2.xy, r0, c0.x, r2
    texld r2, r2, s1
    dp3 r3.w, t3, t3
    rsq r3.w, r3.w
    mul r4.x, r3.w, c0.z
    mad r4.x, r4.x, c0.y, c5.x
    rcp r4.x, r4.x
    mul r4.x, r4.x, r4.x
    mul r4.x, r4.x, r4.x
    mul r4.x, r4.x, r4.x
    mul r4.x, r4.x, c1.w
    dp2add r5.x, r5, r5, c3.w
    rsq r5.x, r5.x
    rcp r5.x, r5.x
    mad_sat r5.x, -r5.x, c4.w, c5.x
    mul r5.x, r5.x, r5.x
    mul r5.x, r5.x, r5.x
    mul r5.x, r5.x, r5.x
    texld r6, t0, s2
    mul r6, r6, c2
    mul r2.xyz, r2, c1
    sub r7.x, c5.x, r6.w
    mul r7.y, r7.x, r4.x
    mul r8.xyz, r6, r6.w
    mad r8.xyz, r2, r7.y, r8
    mad r8.xyz, r5.x, c4, r8
    add r8.w, r6.w, r7.y
    sub r8.w, c5.x, r8.w
)";
// Water without fresnel and ripples reflects equally at all angles. Its waves are an animated texture, and mid-grey
// leaves the water's colour unchanged.
constexpr char WAVES_SHADER[] = R"(
    texld r0, t2, s0
    texldp r2, t1, s1
    texld r6, t0, s2
    mul r6, r6, c2
    mul r2.xyz, r2, c1
    sub r7.x, c5.x, r6.w
    mul r7.y, r7.x, c1.w
    mul r8.xyz, r6, r6.w
    mad r8.xyz, r2, r7.y, r8
    add r0, r0, r0
    mul r8.xyz, r8, r0
    add r8.w, r6.w, r7.y
    sub r8.w, c5.x, r8.w
)";
// The end of the shaders for newer devices.
constexpr char FOG_SHADER[] = R"(
    mad r9.x, -t3.z, c6.z, c6.w
    min r9.x, r9.x, c7.x
    mad r9.y, -t3.z, c7.y, c5.x
    max_sat r9.x, r9.x, r9.y
    mad r8.w, -r8.w, r9.x, c5.x
    mov oC0, r8
)";
// For older devices: without ripples and sun, and with the same reflection at all angles.
constexpr f32 PLAIN_REFLECTION = 0.4f;
constexpr char PLAIN_SHADER[] = R"(ps_1_1
    def c4, 0.4, 0.4, 0.4, 0.4
    def c5, 1, 1, 1, 1
    tex t0
    tex t1
    mul r1, t0, c2
    mul t1.rgb, t1, c1
    +mul t1.a, t0.a, c3.a
    lrp r0.rgb, t1.a, r1, t1
    +mul r0.a, c1.a, c4.a
    lrp r0.a, r1.a, c5.a, r0.a
)";
constexpr char PLAIN_WAVES_SHADER[] = R"(ps_1_1
    def c5, 1, 1, 1, 1
    tex t0
    tex t1
    tex t2
    mul r1, t0, c2
    mul t1.rgb, t1, c1
    +mul t1.a, t0.a, c3.a
    lrp r0.rgb, t1.a, r1, t1
    mul_x2 r0.rgb, r0, t2
    lrp r0.a, r1.a, c5.a, c1.a
)";

struct Constants {
    u32 shape = GrMatConstGetId("waterShape");    // strength of the ripples, fresnel, height of the camera
    u32 absorption = GrMatConstGetId("waterAbsorption");
    u32 pattern = GrMatConstGetId("waterPattern");
    u32 sun = GrMatConstGetId("waterSun");        // position of the sun in the reflection, and its inverse size
    u32 specular = GrMatConstGetId("waterSpecularColor");       // alpha: how steeply the spot of the sun fades
    u32 plain = GrMatConstGetId("waterPlain");    // alpha: fraction of the pattern in the resulting colour
    u32 haze = GrMatConstGetId("waterHaze");      // see HazeConstants
};
const Constants& GetConstantIds() {
    static const Constants ids;
    return ids;
}

bool HasWaves(const EnvWaterPart& water) { return !(water.fresnel > 0) && !(water.bumpStrength > 0); }

// Builds the surface of the water: a disc around the camera.
HandlePtr<HGrGeoset> BuildDisc() {
    struct Vertex { Vec3 position, normal; };
    constexpr Vec3 up{0, 0, -1};
    std::vector<Vertex> vertices = {{{}, up}};
    for (u32 ring = 1; ring < RINGS; ++ring)      // smaller triangles near the camera
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 fraction = f32(ring) / f32(RINGS - 1), angle = TURN * f32(i) / f32(CORNERS - 1);
            vertices.push_back({{std::cos(angle) * fraction * fraction * RADIUS,
                                 std::sin(angle) * fraction * fraction * RADIUS, 0}, up});
        }
    std::vector<u16> indices;
    // Triangles around the centre.
    for (u32 i = 1; i < CORNERS; ++i)
        for (u32 index : {0u, i + 1, i})
            indices.push_back(u16(index));
    // Pairs of triangles between neighbouring rings.
    for (u32 ring = 0; ring + 2 < RINGS; ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 inner = 1 + CORNERS * ring + i, outer = inner + CORNERS;
            for (u32 index : {inner, inner + 1, outer + 1, inner, outer + 1, outer})
                indices.push_back(u16(index));
        }
    return HandlePtr<HGrGeoset>(GrGeosetCreate(u32(vertices.size()), GR_FVF_POSITION | GR_FVF_NORMAL, vertices.data(),
                                               u32(indices.size()), indices.data(), 0));
}

// Returns how far the ripples shift the reflection at a pixel of their texture. Each wave has a whole number of
// periods, so that the texture can be repeated.
Vec2 GetRippleShift(u32 x, u32 y, u32 textureSize, f32 strength) {
    constexpr struct { s32 x, y; f32 height; } waves[] = {{20, -24, 24}, {-13, 11, 32}, {22, 22, 24}, {9, 9, 32}};
    Vec2 shift;
    for (const auto& wave : waves) {
        const f32 phase = TURN * f32(wave.x * s32(x) + wave.y * s32(y)) / f32(textureSize);
        shift += Vec2{std::cos(phase), std::sin(phase)} * (wave.height * strength);
    }
    return shift;
}

// Builds the ripples for environments without a texture for them. Each pixel is the direction in which the reflection
// is shifted, as signed bytes.
HandlePtr<HGrTexture> BuildBumps() {
    constexpr u32 textureSize = 256;
    constexpr f32 strengthPerLevel = 0.75f;
    std::vector<std::vector<s8>> levels;
    std::vector<const u8*> pointers;
    f32 strength = 1;
    for (u32 levelSize = textureSize; levelSize; levelSize /= 2, strength *= strengthPerLevel) {
        std::vector<s8>& level = levels.emplace_back();
        for (u32 y = 0; y < levelSize; ++y)
            for (u32 x = 0; x < levelSize; ++x) {
                const Vec2 shift = GetRippleShift(x, y, levelSize, strength);
                level.push_back(s8(MathRoundI(shift.x)));
                level.push_back(s8(MathRoundI(shift.y)));
            }
        pointers.push_back(reinterpret_cast<const u8*>(level.data()));
    }
    return HandlePtr<HGrTexture>(
        GrTextureCreate(pointers.data(), IMG_VU_88, {textureSize, textureSize}, u32(pointers.size()), 0));
}

// Creates the pass for newer devices. `shader` must outlive the pass.
GrMatWritePass CreatePass(const std::string& shader) {
    const auto stage = [](u32 texture, u32 address) {
        return GrMatWriteStage{texture, {{D3DSAMP_ADDRESSU, address}, {D3DSAMP_ADDRESSV, address},
                                         {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
                                         {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR}}};
    };
    // The texture coordinates t0 to t3 of the shader. The shader itself chooses the texture for each of them, so they
    // needn't be in the same order as the textures.
    constexpr u32 position = DX9_TEX_POSITION | DX9_TEX_VIEW_SPACE, noTransform = u32(-1);
    constexpr struct { u32 source, transform; } coordinates[] = {
        {position | DX9_TEX_TRANSFORM_3D, TO_PATTERN},                             // for BASE
        {position | DX9_TEX_TRANSFORM_3D | DX9_TEX_PROJECTED, TO_REFLECTION},      // for REFLECTION
        {position | DX9_TEX_TRANSFORM_3D, TO_RIPPLES},                             // for BUMPS
        {position | DX9_TEX_THREE, noTransform},                                   // the position itself, for the fog
    };
    GrMatWritePass pass;
    pass.stages = {stage(BUMPS, D3DTADDRESS_WRAP), stage(REFLECTION, D3DTADDRESS_CLAMP), stage(BASE, D3DTADDRESS_WRAP)};
    for (const auto& coordinate : coordinates) {
        pass.words.push_back(coordinate.source);
        pass.transforms.push_back(coordinate.transform);
    }
    pass.flags = DX9_PASS_TRANSFORMS;
    pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
                         {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};
    pass.pixel = {shader.c_str(),                 // then the name, the first register and the size of each constant
                  {{"waterShape", 0, 1}, {"waterAbsorption", 1, 1}, {"waterPattern", 2, 1}, {"waterSun", 3, 1},
                   {"waterSpecularColor", 4, 1}, {"grHazeParams", 6, 1}, {"waterHaze", 7, 1}}};
    return pass;
}

// Creates the pass for older devices from the one for newer devices. Without waves, it doesn't use the texture BUMPS.
GrMatWritePass CreatePlainPass(const GrMatWritePass& pass, bool hasWaves) {
    GrMatWritePass plainPass = pass;
    // Older shaders read each texture at the coordinate with the same number. Therefore, the textures have to be in the
    // order of their coordinates.
    plainPass.stages = {pass.stages[BASE], pass.stages[REFLECTION], pass.stages[BUMPS]};
    plainPass.pixel = {hasWaves ? PLAIN_WAVES_SHADER : PLAIN_SHADER,
                       {{"waterAbsorption", 1, 1}, {"waterPattern", 2, 1}, {"waterPlain", 3, 1}}};
    plainPass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                              {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};         // the device adds the fog
    const size_t textureCount = hasWaves ? 3 : 2;
    plainPass.stages.resize(textureCount);
    plainPass.words.resize(textureCount);
    plainPass.transforms.resize(textureCount);
    return plainPass;
}

// Returns the data of a material file. With `hasWaves`, the texture BUMPS is one of the wave textures.
std::vector<u8> WriteMaterial(bool hasWaves) {
    constexpr u32 sortCode = 5, translucent = 0x80, cameraVectors = 0x40, readsColor = 0x20;
    const std::string shader = std::string(INPUTS) + (hasWaves ? WAVES_SHADER : SHADER) + FOG_SHADER;
    const GrMatWritePass pass = CreatePass(shader);
    GrMatWriteDesc desc;
    desc.textureCount = TEXTURE_COUNT;
    desc.transformCount = TRANSFORM_COUNT;
    desc.sortOrder = sortCode;
    desc.flags = translucent | cameraVectors | readsColor;
    // Without shaders, only the pattern is drawn.
    constexpr u32 byAlpha = 6, colored = 0xE;     // as in material files
    desc.layers = {{.op = byAlpha,
                    .texArray = GR_TEXARRAY_CAMERA_POSITION,
                    .transform = TO_PATTERN,
                    .flags = colored,
                    .texture = BASE}};
    // Both techniques have the same level, so the device uses the first one that it supports.
    desc.techniques = {{"low", {pass}}, {"low", {CreatePlainPass(pass, hasWaves)}}};
    return GrMaterialWriteData(desc);
}

HandlePtr<HGrTexture> LoadTexture(const std::u16string& name) {
    return HandlePtr<HGrTexture>(GrTextureCreateFromFile(name.c_str(), 0));
}
HandlePtr<HGrTexture> MakeSolidTexture(GrColor color) {
    return HandlePtr<HGrTexture>(GrTextureCreateSolidDefault(color));
}

void SetColorConstant(u32 id, GrColor color, f32 alpha, f32 strength = 1) {
    const f32 value[] = {f32(color >> 16 & 0xFF) * strength / 255, f32(color >> 8 & 0xFF) * strength / 255,
                         f32(color & 0xFF) * strength / 255, alpha};
    GrDevSetConstant(nullptr, id, value);
}

} // namespace

// The Water chunk: u32 1, then u8 1 for a high-resolution reflection, which is also the default if the chunk is empty.
// The chunk's list of files has the wave textures.
bool WaterSurface::Import(std::span<const u8> data, const MapNames& waves) {
    m_waveNames = waves;
    MsReader reader(data);
    m_hasFineReflection = data.empty() || (reader.Get<u32>() == 1 && reader.Get<u8>() != 0);
    return true;
}

// Returns a size for the texture of the reflection that suits the screen. Its sides are powers of two, or 0 if there is
// no screen.
GrPointU WaterSurface::GetReflectionSize() const {
    constexpr u32 maxWidth = 1024, maxHeight = 512, maxAspectRatio = 8, minMemory = 64 << 20;
    const u32 screenWidth = GrDevGetSetting(nullptr, GR_SETTING_WIDTH);
    const u32 screenHeight = GrDevGetSetting(nullptr, GR_SETTING_HEIGHT);
    if (screenWidth < 2 || screenHeight < 2)
        return {};
    u32 width = std::min(std::bit_floor(screenWidth), maxWidth);
    u32 height = std::min(std::bit_floor(screenHeight), maxHeight);
    if (!m_hasFineReflection || GrDevGetSetting(nullptr, GR_SETTING_VIDEO_MEMORY) < minMemory) {
        width = std::max(width / 2, 1u);
        height = std::max(height / 2, 1u);
    }
    // Avoid unusual shapes: by convention, textures are never taller than they are wide, and not every device supports
    // narrow ones.
    height = std::min(height, width);
    width = std::min(width, maxAspectRatio * height);
    return {width, height};
}

// Creates the texture for the reflection, unless it already has the right size.
void WaterSurface::PrepareReflection() {
    const GrPointU size = GetReflectionSize();
    if (size.x == m_reflectionSize.x && size.y == m_reflectionSize.y)
        return;
    m_reflectionSize = size;
    m_reflection.reset(size.x ? GrTextureCreateRenderTarget({size.x, size.y}, 0) : nullptr);
    m_model.reset();
}

// Returns the textures that are used as BUMPS one after the other: all wave textures, or a single one with ripples.
std::vector<HandlePtr<HGrTexture>> WaterSurface::LoadSurfaces() const {
    constexpr GrColor noWaves = 0xFF808080;       // mid-grey leaves the water as it is
    std::vector<HandlePtr<HGrTexture>> surfaces;
    if (!m_hasWaves) {
        surfaces.push_back(m_bumpName.empty() ? BuildBumps() : LoadTexture(m_bumpName));
        return surfaces;
    }
    for (u32 i = 0; i < WAVE_COUNT; ++i)
        surfaces.push_back(i < m_waveNames.size() ? LoadTexture(m_waveNames[i]) : MakeSolidTexture(noWaves));
    return surfaces;
}

// Creates the model, and a material for each wave texture, or a single one for water with ripples.
void WaterSurface::Build(const EnvWaterPart& water) {
    constexpr GrColor black = 0xFF000000;
    m_baseName = water.baseTexture;
    m_bumpName = water.bumpTexture;
    m_hasWaves = HasWaves(water);
    const HandlePtr<HGrTexture> base = m_baseName.empty() ? MakeSolidTexture(black) : LoadTexture(m_baseName);
    const HGrTexture reflection = m_reflection ? m_reflection.get() : base.get();
    const std::vector<HandlePtr<HGrTexture>> surfaces = LoadSurfaces();

    const std::vector<u8> data = WriteMaterial(m_hasWaves);
    m_materials.clear();
    for (const HandlePtr<HGrTexture>& surface : surfaces) {
        const HGrTexture textures[] = {surface.get(), reflection, base.get()};
        constexpr s32 transforms[] = {TO_PATTERN, TO_REFLECTION, TO_RIPPLES};
        m_materials.emplace_back(GrMaterialCreateFromData(u32(data.size()), data.data(), TEXTURE_COUNT, textures,
                                                          TRANSFORM_COUNT, transforms, 0));
    }
    m_model = GrPlainModel(BuildDisc().get(), m_materials[m_hasWaves ? u32(m_wave) : 0].get(), GR_LAYER_WATER);
}

// Shows all wave textures one after the other, within three seconds.
void WaterSurface::AdvanceWaves(f32 seconds) {
    constexpr f32 wavesPerSecond = WAVE_COUNT / 3.0f;
    const u32 previousWave = u32(m_wave);
    m_wave = std::fmod(m_wave + seconds * wavesPerSecond, f32(WAVE_COUNT));
    if (u32(m_wave) != previousWave)
        GrModelSetPartMaterial(m_model.get(), 0, m_materials[u32(m_wave)].get());
}

// Moves the surface to the current height, and its textures with the wind.
void WaterSurface::SetTransforms(const EnvWaterPart& water, const Vec3& eye, f32 seconds, const Vec2& wind) {
    const GrTransScope world(GR_TRANS_WORLD), texture(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_WORLD, {0, 0, m_height});
    GrModelSetTransform(m_model.get(), 0);

    // The pattern moves with the wind, and the ripples against it. Wave textures stay in their place.
    m_pattern.offset += wind * (seconds * water.patternScrollSpeed * PATTERN_SPEED);
    if (!m_hasWaves)
        m_ripples.offset -= wind * (seconds * water.detailScrollSpeed * RIPPLE_SPEED);
    PlaceLayer(m_pattern, TO_PATTERN, water.patternScale * PATTERN_SCALE, eye);
    PlaceLayer(m_ripples, TO_RIPPLES, water.detailScale * (m_hasWaves ? WAVE_SCALE : RIPPLE_SCALE), eye);
    PlaceReflection();
}

// Sets the transform of a texture that lies on the water. `scale` is in texture widths per world unit.
void WaterSurface::PlaceLayer(Layer& layer, u32 transform, f32 scale, const Vec3& eye) {
    // When the scale changes near the border of an environment, scale the texture around the camera. Otherwise the
    // texture would move past the camera quickly.
    const bool hasBeenPlaced = layer.scale != 0;
    if (hasBeenPlaced)
        layer.offset += Vec2{eye.x, eye.y} * (layer.scale - scale);
    layer.scale = scale;
    layer.offset = {std::fmod(layer.offset.x, 1.0f), std::fmod(layer.offset.y, 1.0f)};
    GrTransIdentity(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_TEXTURE, {layer.offset.x, layer.offset.y, 0});
    GrTransScale(GR_TRANS_TEXTURE, scale);
    GrTransApplyTexGen(GR_TRANS_TEXTURE);
    GrModelSetTexTransform(m_model.get(), transform);
}

// Each point of the water shows the pixel of the reflection at the same position on the screen. There is no vertical
// flip: the mirrored view is upside down, and so is the image in the texture.
void WaterSurface::PlaceReflection() {
    const Vec2 scale = GrTransGetProjectionScale();
    GrTransIdentity(GR_TRANS_TEXTURE);
    GrTransMapRect(GR_TRANS_TEXTURE, {-scale.x, -scale.y, scale.x, scale.y}, {0, 0, 1, 1}, 1);
    GrModelSetTexTransform(m_model.get(), TO_REFLECTION);
}

// Returns how far the surface has risen or fallen. It moves slowly, as the sum of three waves.
static f32 GetSwell(f64 time) {
    constexpr struct { f32 seconds, height; } waves[] = {{21.96f, 0.75f}, {6.73f, 0.5f}, {2.7f, 0.25f}};
    f32 swell = 0;
    for (const auto& wave : waves)
        swell += wave.height * f32(std::sin(f64(TURN) * std::fmod(time / wave.seconds, 1.0)));
    return swell;
}

void WaterSurface::Update(const EnvSettings& settings, const Vec3& eye, f32 seconds, const Vec3& sunDirection,
                          const Vec2& wind) {
    const EnvWaterPart& water = settings.water;
    m_time += seconds;
    m_height = 2 * water.waveHeight * GetSwell(m_time) - water.level;

    const u32 absorption = water.absorption >> 24, pattern = water.pattern >> 24;      // opacities
    m_isVisible = absorption || pattern;
    m_isReflective = absorption && pattern != 0xFF;
    if (!m_isVisible)
        return;
    PrepareReflection();
    const bool isModelOutdated =
        !m_model || water.baseTexture != m_baseName || water.bumpTexture != m_bumpName || HasWaves(water) != m_hasWaves;
    if (isModelOutdated)
        Build(water);
    SetTransforms(water, eye, seconds, wind);
    GrModelSetPartColor(m_model.get(), 0, water.pattern);
    if (m_hasWaves && water.detailScale != 0)
        AdvanceWaves(seconds);
    SetShaderConstants(settings, eye, sunDirection);
}

// The pattern covers a part of the reflection. The shader for older devices simply mixes the two, so it needs the
// pattern's fraction of the result.
static f32 GetPatternFraction(f32 patternOpacity, f32 reflectionOpacity, f32 reflectionStrength) {
    const f32 visibleReflection = (1 - patternOpacity) * reflectionOpacity * reflectionStrength;
    return patternOpacity / (patternOpacity + visibleReflection);
}

// Passes the properties of the water to the shaders. `Constants` describes them.
void WaterSurface::SetShaderConstants(const EnvSettings& settings, const Vec3& eye, const Vec3& sunDirection) {
    const EnvWaterPart& water = settings.water;
    const Constants& ids = GetConstantIds();
    constexpr f32 maxDistortion = 0.04f;          // by ripples, as a fraction of the reflection's size
    const f32 shape[] = {water.bumpStrength * maxDistortion, water.fresnel, std::fabs(m_height - eye.z), 0};
    GrDevSetConstant(nullptr, ids.shape, shape);

    const u32 absorption = water.absorption >> 24, pattern = water.pattern >> 24;      // opacities
    const f32 patternOpacity = f32(pattern) / 255;
    const f32 reflectionOpacity = f32(std::clamp(absorption, 1u, 254u)) / 255;         // never 0: it is a divisor below
    const f32 plainReflection = m_hasWaves ? 1 : PLAIN_REFLECTION;
    SetColorConstant(ids.absorption, water.absorption, reflectionOpacity);
    SetColorConstant(ids.pattern, water.pattern, patternOpacity);
    SetColorConstant(ids.plain, 0, GetPatternFraction(patternOpacity, reflectionOpacity, plainReflection));
    SetSun(water, eye, sunDirection);
    // The sun only glitters on water whose reflection depends on the viewing angle.
    constexpr f32 steepness = 1.6666666f;
    SetColorConstant(ids.specular, settings.light.sunColor, steepness,
                     water.fresnel > 0 ? water.specularStrength * settings.light.sunIntensity : 0);
    SetHaze(settings.fog);
}

// Passes the position of the sun in the reflection to the shaders, and the size of its spot.
void WaterSurface::SetSun(const EnvWaterPart& water, const Vec3& eye, const Vec3& direction) {
    constexpr f32 offScreen = 1000, minSpotSize = 0.001f;
    constexpr f32 notZero = 1e-8f;                // the shader adds it to a squared distance before dividing by that
    Vec3 point = eye - direction * RADIUS;
    point.z = 2 * m_height - point.z;             // mirrored at the surface of the water
    GrTransTransformPoints(GR_TRANS_VIEW, false, 1, &point);
    const Vec2 scale = GrTransGetProjectionScale();
    Vec2 position = {offScreen, offScreen};       // in the texture, from 0 to 1
    const bool isInFrontOfCamera = point.z > 0;
    if (isInFrontOfCamera)
        position = {0.5f + 0.5f * point.x / (point.z * scale.x), 0.5f + 0.5f * point.y / (point.z * scale.y)};
    const f32 inverseSize = 0.5f / std::max(water.spotSize, minSpotSize);
    const f32 sun[] = {position.x, position.y, inverseSize, notZero};
    GrDevSetConstant(nullptr, GetConstantIds().sun, sun);
}

// Fog and haze hide the ground below the water. From these values, the shaders compute how much of it is visible:
//     max(min(visibility in the fog, hazeVisibility), 1 - distance * decreasePerUnit)
// The second part is a minimum, so that the haze never hides the ground right in front of the camera.
struct HazeConstants { f32 hazeVisibility, decreasePerUnit; };

static HazeConstants GetHazeConstants(const EnvFogPart& fog, f32 waterHeight) {
    constexpr f32 noLimit = 1e9f, noMinimum = 1e9f;
    const bool hasFog = fog.end != 0 && fog.end >= fog.start;
    if (!hasFog)
        return {noLimit, 0};                      // the ground is completely visible at all distances
    const f32 hazeHeight = fog.hazeStart - fog.hazeEnd;
    const bool hasHaze = hazeHeight > 0;
    if (!hasHaze)
        return {noLimit, noMinimum};              // only the fog hides the ground
    // The haze hides everything at the height `hazeEnd`, and nothing at `hazeStart`. The minimum falls to 0 at a
    // distance of twice the height of the haze.
    return {(waterHeight - fog.hazeEnd) / hazeHeight, 0.5f / hazeHeight};
}

void WaterSurface::SetHaze(const EnvFogPart& fog) {
    const HazeConstants constants = GetHazeConstants(fog, -m_height);   // `m_height` is a z value
    const f32 haze[] = {constants.hazeVisibility, constants.decreasePerUnit, 0, 0};
    GrDevSetConstant(nullptr, GetConstantIds().haze, haze);
}

void WaterSurface::RenderReflection(const std::vector<HGrModel>& models, GrColor background) {
    const GrPlane above = {0, 0, -1, m_height + 1};
    GrDevSetRenderTarget(nullptr, m_reflection.get(), true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevSetClipPlanes(nullptr, 1, &above);
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, background);
    GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
    GrDevSetClipPlanes(nullptr, 0, nullptr);
    GrDevSetRenderTarget(nullptr, nullptr, true);
}

void WaterSurface::CollectModels(std::vector<HGrModel>& models) {
    if (m_isVisible && m_model)
        models.push_back(m_model.get());
}
