#include "Engine/AgentView/PostProcPass.h"

#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrTex.h"
#include "Host/Direct3D/D3DTypes.h"

#include <algorithm>
#include <map>
#include <numbers>
#include <string>

using namespace IAgentView;

namespace {

// Each tap reads a texture at the vertex's texture coordinate, scaled and moved by a constant. c0 to c3 have (x, y, 0,
// scale).
constexpr const char* TAPS[] = {"PostProcTap0", "PostProcTap1", "PostProcTap2", "PostProcTap3"};

// Returns a vertex shader for a square from 0 to 1, which fills the target: its position there is 2 * v0 - 1. The
// constants c0 to c3 belong to the taps.
std::string MakeVertexProgram(u32 taps) {
    std::string text = R"(
        vs_1_1
        dcl_position v0
        dcl_texcoord v1
        def c4, 2, 2, 0, 0
        def c5, -1, -1, 0.5, 1
        mov r0, c5
        mad oPos, v0, c4, r0
    )";
    for (u32 i = 0; i < taps; ++i)
        text += StrFormat("mad oT%u, v1, c%u.w, c%u\n", i, i, i);
    return text;
}

struct Pass {
    std::vector<u32> taps;              // for each tap, the index of the texture that it reads
    const char* program;
    bool isBlended = false;
};

#define LUMINANCE "def c7, 0.2125, 0.7154, 0.0721, 0\n"
const Pass DOWN_SAMPLE = {{0, 0, 0, 0}, LUMINANCE R"(
    def c6, 0.25, 0.25, 0.25, 0.25
    tex t0
    tex t1
    tex t2
    tex t3
    mul r0, t0, c6
    mad r0, t1, c6, r0
    mad r0, t2, c6, r0
    mad r0, t3, c6, r0
    dp3 r1, r0, c7
    mul r0, r0, r1)"};
const Pass BLUR = {{0, 0, 0, 0}, R"(
    def c4, 0.147914, 0.147914, 0.147914, 0.147914
    def c5, 0.487427, 0.487427, 0.487427, 0.487427
    def c6, 0.328026, 0.328026, 0.328026, 0.328026
    def c7, 0.0366328, 0.0366328, 0.0366328, 0.0366328
    tex t0
    tex t1
    tex t2
    tex t3
    mul r0, t0, c4
    mad r0, t1, c5, r0
    mad r0, t2, c6, r0
    mad r0, t3, c7, r0)"};
const Pass COPY = {{0}, R"(
    tex t0
    mov r0, t0)"};
const Pass MOTION_BLUR = {{0}, R"(
    tex t0
    mov r0.rgb, t0
    mov r0.a, c0)", true};
// Indexed by PostProcCombine. c0 is the bloom, c1 the saturation, c2 the tint with its amount, c3 one minus the tint.
const Pass COMBINES[] = {
    {{0, 1}, R"(
        tex t0
        tex t1
        mul_x2_sat r1, t1, c0
        mul r0, 1-r1, 1-t0
        mov r0, 1-r0)"},
    {{0, 1}, R"(
        tex t0
        tex t1
        mul_x2 r1, t1, c0
        add r0, t0, r1)"},
    {{0, 1}, LUMINANCE R"(
        tex t0
        tex t1
        dp3 r1, t0, c7
        lrp_d2 r0, c1, t0, r1
        mad_x2 r0, t1, c0, r0)"},
    {{0, 1}, LUMINANCE R"(
        tex t0
        tex t1
        dp3 r1, t0, c7
        lrp r0, c1, t0, r1
        mul r1, r1, r1
        mul t0, r0, c2
        mul t2, 1-r0, c3
        lrp r1, r1, 1-t2, t0
        lrp_d2 r0, c2.a, r1, r0
        mad_x2 r0, t1, c0, r0)"},
};
// The constants c0 to c3 of the pixel shaders, for all passes. For the motion blur, c0 is the amount.
enum : u32 { BLOOM, SATURATION, TINT, INVERSE_TINT };
constexpr const char* CONSTANT_NAMES[] = {"BloomAmount", "PostProcSaturation", "PostProcTintColor",
                                          "PostProcTintColorComp"};

struct Targets {
    HandlePtr<HGrTexture> textures[POST_TARGET_COUNT];
    ImgSize size = {};
    u32  resetCount = 0;                        // of the device, when the targets were last prepared
    bool hasFailed = false;
    PostProcTarget current = POST_TARGET_SCREEN;
    HandlePtr<HGrDynaset> quad, grid;
    std::map<std::tuple<const Pass*, PostProcTarget, bool>, HandlePtr<HGrModel>> models;
} s_targets;

ImgSize GetTargetSize(u32 target) {
    return target == POST_TARGET_SCENE
               ? s_targets.size
               : ImgSize{std::max(s_targets.size.width / 4, 1u), std::max(s_targets.size.height / 4, 1u)};
}
Vec2 GetTexelSize(u32 target) { return {1 / f32(GetTargetSize(target).width), 1 / f32(GetTargetSize(target).height)}; }

void SetConstant(const char* name, const f32 (&value)[4]) { GrDevSetConstant(nullptr, GrMatConstGetId(name), value); }
void SetTap(u32 tap, Vec2 offset, f32 scale = 1) { SetConstant(TAPS[tap], {offset.x, offset.y, 0, scale}); }

// Creates a grid of `points` x `points` vertices, without their positions. Each square has two triangles.
HandlePtr<HGrDynaset> CreateGrid(u32 points) {
    HandlePtr<HGrDynaset> grid(GrDynasetCreate(GrTexturedVertex::FORMAT, 0));
    std::vector<u16> indices;
    for (u32 row = 0; row + 1 < points; ++row)
        for (u32 column = 0; column + 1 < points; ++column)
            for (u32 corner : {0u, 1u, points, points, 1u, points + 1})
                indices.push_back(u16(row * points + column + corner));
    GrDynasetSetIndices(grid.get(), u32(indices.size()), indices.data());
    return grid;
}

// Places the vertices of a grid, which is created if necessary. The distortion moves the vertices, but not their
// texture coordinates.
void FillGrid(HandlePtr<HGrDynaset>& grid, u32 points, const PostProcDistortion& distortion) {
    if (!grid)
        grid = CreateGrid(points);
    auto* vertex = static_cast<GrTexturedVertex*>(GrDynasetLockVertices(grid.get(), points * points));
    for (u32 row = 0; row < points; ++row) {
        for (u32 column = 0; column < points; ++column) {
            const Vec2 point = Vec2{f32(column), f32(row)} * (1 / f32(points - 1));
            const Vec2 distorted = PostProcDistort(point, distortion);
            *vertex++ = {{distorted.x, 1 - distorted.y, 0}, point};
        }
    }
    GrDynasetUnlockVertices(grid.get(), {0, 0, 0}, {1, 1, 0});
}

// Adds a tap that reads a texture, with its constant.
void AddTap(GrMatWritePass& passData, u32 tap, u32 texture) {
    passData.vertex.constants.push_back({TAPS[tap], u16(tap), 1});
    passData.stages.push_back({texture,
                               {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP},
                                {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                                {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR},
                                {D3DSAMP_MINFILTER, D3DTEXF_LINEAR}}});
}

// Creates the material of a pass. Texture 0 is the source, and texture 1 the glow.
HandlePtr<HGrMaterial> MakeMaterial(const Pass& pass, PostProcTarget source) {
    const u32 tapCount = u32(pass.taps.size());
    const std::string vertex = MakeVertexProgram(tapCount), pixel = std::string("ps_1_1\n") + pass.program;
    GrMatWritePass passData = {.pixel = {pixel.c_str()}, .vertex = {vertex.c_str()}};
    for (u32 tap = 0; tap < tapCount; ++tap)
        AddTap(passData, tap, pass.taps[tap]);
    for (u16 i = 0; i < std::size(CONSTANT_NAMES); ++i)
        passData.pixel.constants.push_back({CONSTANT_NAMES[i], i, 1});
    passData.renderStates = {{D3DRS_ALPHABLENDENABLE, pass.isBlended}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                             {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};

    const HGrTexture textures[] = {s_targets.textures[source].get(), s_targets.textures[POST_TARGET_GLOW].get()};
    const u8 textureCount = u8(pass.taps.back() + 1);   // the last tap reads the last texture
    const std::vector<u8> data =
        GrMaterialWriteData({.textureCount = textureCount, .layers = {{}}, .techniques = {{"low", {passData}}}});
    return HandlePtr<HGrMaterial>(
        GrMaterialCreateFromData(u32(data.size()), data.data(), textureCount, textures, 0, nullptr, GR_MATERIAL_FLAT));
}

// Renders `pass` into `to`, with `from` as its texture. If `isDistorted` is true, draws the texture on the distorted
// grid. The models and their materials are created when first used.
void Draw(const Pass& pass, PostProcTarget from, PostProcTarget to, bool isDistorted = false) {
    if (!s_targets.quad)
        FillGrid(s_targets.quad, 2, {});
    HandlePtr<HGrModel>& model = s_targets.models[{&pass, from, isDistorted}];
    if (!model) {
        const HGrDynaset geometry = (isDistorted ? s_targets.grid : s_targets.quad).get();
        model = GrPlainModel(geometry, MakeMaterial(pass, from).get(), GR_LAYER_EFFECTS);
        ModelFillTarget(model.get());
    }
    PostProcSetTarget(to, false);
    const HGrModel list = model.get();
    GrDevRenderModels(nullptr, 1, &list, 1);
}

void DrawBlur(Vec2 direction, PostProcTarget from, PostProcTarget to) {
    constexpr f32 steps[] = {-2.24766f, -0.444672f, 1.33924f, 3};
    for (u32 tap = 0; tap < 4; ++tap)
        SetTap(tap, GetTexelSize(POST_TARGET_GLOW) * (Vec2{0.5f, 0.5f} + direction * steps[tap]));
    Draw(BLUR, from, to);
}

// Returns false if the device can't draw into one of the targets. The device only reports this at the end of a scene.
bool AreTargetsUsable() {
    bool areUsable = true;
    for (u32 target = POST_TARGET_GLOW; areUsable && target < POST_TARGET_COUNT; ++target) {
        GrDevEndScene(nullptr);
        GrDevSetRenderTarget(nullptr, s_targets.textures[target].get(), false);
        areUsable = GrDevEndScene(nullptr);
    }
    GrDevSetRenderTarget(nullptr, nullptr, true);
    return areUsable;
}

// Creates the targets, or changes their size.
void ResizeTargets() {
    for (u32 target = POST_TARGET_GLOW; target < POST_TARGET_COUNT; ++target) {
        HandlePtr<HGrTexture>& texture = s_targets.textures[target];
        if (texture)
            GrTextureResizeRenderTarget(texture.get(), GetTargetSize(target), IMG_XRGB_8888);
        else
            texture.reset(GrTextureCreateRenderTargetFmt(GetTargetSize(target), IMG_XRGB_8888, true));
    }
}

}  // namespace

// Moves the point by the average of three waves. One spreads from the centre. The others go along the diagonals, and
// are twice as strong and half as long.
Vec2 PostProcDistort(Vec2 point, const PostProcDistortion& distortion) {
    constexpr f32 root2 = std::numbers::sqrt2_v<f32>;
    // These aren't unit vectors: their length of 2 makes the waves twice as strong and half as long, because it doubles
    // both the offsets and the positions on the diagonals.
    constexpr Vec2 diagonal = {root2, root2}, otherDiagonal = {-root2, root2};
    const Vec2 fromCentre = point - Vec2{0.5f, 0.5f};
    const f32 diagonalPosition = root2 * (fromCentre.x + fromCentre.y);             // the dot products
    const f32 otherDiagonalPosition = root2 * (fromCentre.y - fromCentre.x);
    const auto wave = [&](f32 position) {
        return distortion.amplitude * std::sin(distortion.frequency * PI * position + distortion.phase);
    };
    const auto fadeAtEdge = [](f32 coordinate) { return std::min(10 * std::min(coordinate, 1 - coordinate), 1.0f); };
    const Vec2 offset = Vec2Normalize(fromCentre) * wave(Vec2Length(fromCentre)) +
                        diagonal * wave(diagonalPosition) + otherDiagonal * wave(otherDiagonalPosition);
    return point + offset * (fadeAtEdge(point.x) * fadeAtEdge(point.y) / 3);
}

bool PostProcPrepareTargets() {
    ASSERT(s_targets.current == POST_TARGET_SCREEN);
    const ImgSize size = {GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    if (s_targets.hasFailed || !size.width || !size.height)
        return false;
    const bool isNewSize = size.width != s_targets.size.width || size.height != s_targets.size.height;
    const u32 resetCount = GrDevGetFrameCount(nullptr); // despite its name, counts the device's resets
    const bool wasReset = s_targets.resetCount != resetCount;
    s_targets.resetCount = resetCount;
    const bool mustCheckTargets = wasReset || isNewSize;
    if (!mustCheckTargets)
        return true;
    s_targets.size = size;
    if (isNewSize)
        ResizeTargets();
    if (!AreTargetsUsable())
        s_targets = {.hasFailed = true};
    return !s_targets.hasFailed;
}

void PostProcRelease() { s_targets = {}; }

HGrTexture PostProcGetTarget(u32 target) {
    return target < POST_TARGET_COUNT ? s_targets.textures[target].get() : nullptr;
}

void PostProcSetTarget(PostProcTarget target, bool withDepth) {
    if (std::exchange(s_targets.current, target) == target)
        return;
    GrDevEndScene(nullptr);
    GrDevSetRenderTarget(nullptr, s_targets.textures[target].get(), withDepth || target == POST_TARGET_SCREEN);
}

// The previous scene is enlarged by `zoom` from its centre.
void PostProcDrawMotionBlur(f32 amount, f32 zoom) {
    const f32 scale = 2 - zoom, shift = (zoom - 1) / 2;
    SetTap(0, GetTexelSize(POST_TARGET_SCENE) * (scale / 2) + Vec2{shift, shift}, scale);
    SetConstant(CONSTANT_NAMES[BLOOM], {0, 0, 0, amount});
    Draw(MOTION_BLUR, POST_TARGET_SCENE, POST_TARGET_SCREEN);
}

// Copies the bright parts of the scene to a target of a quarter of its width and height, and blurs them twice in each
// direction.
void PostProcDrawGlow() {
    constexpr Vec2 corners[] = {{1, 1}, {3, 1}, {1, 3}, {3, 3}};
    for (u32 tap = 0; tap < 4; ++tap)
        SetTap(tap, GetTexelSize(POST_TARGET_SCENE) * corners[tap]);
    Draw(DOWN_SAMPLE, POST_TARGET_SCENE, POST_TARGET_GLOW);
    for (u32 round = 0; round < 2; ++round) {
        DrawBlur({1, 0}, POST_TARGET_GLOW, POST_TARGET_GLOW_2);
        DrawBlur({0, 1}, POST_TARGET_GLOW_2, POST_TARGET_GLOW);
    }
}

// Converts an amount from 0 to 1 to the range that the shaders expect for the bloom and the saturation: from 0.008 to
// 0.988.
static f32 ToShaderAmount(f32 amount) { return amount * 0.98f + 0.008f; }

static void SetUniformConstant(const char* name, f32 value) { SetConstant(name, {value, value, value, value}); }

void PostProcDrawCombined(PostProcCombine mode, const PostProcStyle& style, const PostProcDistortion* distortion) {
    constexpr u32 gridPoints = 40;
    constexpr f32 sceneShift = 0.5f, glowShift = 0.125f;        // in texels of the scene
    SetUniformConstant(CONSTANT_NAMES[BLOOM], ToShaderAmount(style.bloom));
    SetUniformConstant(CONSTANT_NAMES[SATURATION], std::clamp(ToShaderAmount(style.saturation), 0.0f, 1.0f));
    SetConstant(CONSTANT_NAMES[TINT], {style.tint.x, style.tint.y, style.tint.z, style.tintAmount});
    SetConstant(CONSTANT_NAMES[INVERSE_TINT], {1 - style.tint.x, 1 - style.tint.y, 1 - style.tint.z, style.tintAmount});
    SetTap(0, GetTexelSize(POST_TARGET_SCENE) * sceneShift);
    SetTap(1, GetTexelSize(POST_TARGET_SCENE) * glowShift);
    if (distortion)
        FillGrid(s_targets.grid, gridPoints, *distortion);
    Draw(COMBINES[u32(mode)], POST_TARGET_SCENE, POST_TARGET_SCREEN, distortion != nullptr);
}

void PostProcDrawCopy() {
    SetTap(0, GetTexelSize(POST_TARGET_SCENE) * 0.5f);
    Draw(COPY, POST_TARGET_SCENE, POST_TARGET_SCREEN);
}
