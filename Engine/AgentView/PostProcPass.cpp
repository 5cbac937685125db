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

// Each texture coordinate is the vertex's own, scaled and moved by a constant: c0 to c3 hold (x, y, 0, scale).
constexpr const char* TAPS[] = {"PostProcTap0", "PostProcTap1", "PostProcTap2", "PostProcTap3"};
std::string VertexProgram(u32 taps) {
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
    std::vector<u32> taps;              // which of its sources each one reads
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
// By PostProcCombine. c0 is the bloom, c1 the saturation, c2 the tint with its amount, c3 one minus the tint.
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
constexpr const char* VALUES[] = {"BloomAmount", "PostProcSaturation", "PostProcTintColor", "PostProcTintColorComp"};

struct Targets {
    HandlePtr<HGrTexture> textures[POST_TARGETS];
    ImgSize size = {};
    u32  resets = 0;
    bool hasFailed = false;
    PostProcTarget current = POST_TARGET_SCREEN;
    HandlePtr<HGrDynaset> quad, grid;
    std::map<std::tuple<const Pass*, PostProcTarget, bool>, HandlePtr<HGrModel>> models;
} s;

ImgSize SizeOf(u32 target) {
    return target == POST_TARGET_SCENE ? s.size
                                       : ImgSize{std::max(s.size.width / 4, 1u), std::max(s.size.height / 4, 1u)};
}
Vec2 TexelOf(u32 target) { return {1 / f32(SizeOf(target).width), 1 / f32(SizeOf(target).height)}; }

void SetConstant(const char* name, const f32 (&value)[4]) { GrDevSetConstant(nullptr, GrMatConstGetId(name), value); }
void SetTap(u32 tap, Vec2 offset, f32 scale = 1) { SetConstant(TAPS[tap], {offset.x, offset.y, 0, scale}); }

// So many points either way, each of which shows its own place of the picture.
void FillGrid(HandlePtr<HGrDynaset>& grid, u32 points, const PostProcDistortion& distortion) {
    if (!grid) {
        grid.reset(GrDynasetCreate(GrTexturedVertex::FORMAT, 0));
        std::vector<u16> indices;
        for (u32 at = 0; at < points * (points - 1); ++at)
            if (at % points != points - 1)
                for (u32 corner : {0u, 1u, points, points, 1u, points + 1})
                    indices.push_back(u16(at + corner));
        GrDynasetSetIndices(grid.get(), u32(indices.size()), indices.data());
    }
    auto* vertex = static_cast<GrTexturedVertex*>(GrDynasetLockVertices(grid.get(), points * points));
    for (u32 at = 0; at < points * points; ++at) {
        const Vec2 place = Vec2{f32(at % points), f32(at / points)} * (1 / f32(points - 1));
        const Vec2 bent = PostProcDistort(place, distortion);
        *vertex++ = {{bent.x, 1 - bent.y, 0}, place};
    }
    GrDynasetUnlockVertices(grid.get(), {0, 0, 0}, {1, 1, 0});
}

HandlePtr<HGrMaterial> MakeMaterial(const Pass& pass, PostProcTarget source) {
    const std::string vertex = VertexProgram(u32(pass.taps.size())), pixel = std::string("ps_1_1\n") + pass.program;
    GrMatWritePass written = {.pixel = {pixel.c_str()}, .vertex = {vertex.c_str()}};
    for (u32 texture : pass.taps) {
        written.vertex.constants.push_back({TAPS[written.stages.size()], u16(written.stages.size()), 1});
        written.stages.push_back({texture,
                                  {{D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP},
                                   {D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP},
                                   {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR},
                                   {D3DSAMP_MINFILTER, D3DTEXF_LINEAR}}});
    }
    for (u16 i = 0; i < std::size(VALUES); ++i)
        written.pixel.constants.push_back({VALUES[i], i, 1});
    written.renderStates = {{D3DRS_ALPHABLENDENABLE, pass.isBlended}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                            {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};
    const HGrTexture textures[] = {s.textures[source].get(), s.textures[POST_TARGET_GLOW].get()};
    const u8 count = u8(pass.taps.back() + 1);
    const std::vector<u8> data =
        GrMaterialWriteData({.textureCount = count, .layers = {{}}, .techniques = {{"low", {written}}}});
    return HandlePtr<HGrMaterial>(
        GrMaterialCreateFromData(u32(data.size()), data.data(), count, textures, 0, nullptr, GR_MATERIAL_FLAT));
}

void Draw(const Pass& pass, PostProcTarget from, PostProcTarget to, bool onGrid = false) {
    HandlePtr<HGrModel>& model = s.models[{&pass, from, onGrid}];
    if (!s.quad)
        FillGrid(s.quad, 2, {});
    if (!model) {
        model = GrPlainModel((onGrid ? s.grid : s.quad).get(), MakeMaterial(pass, from).get(), GR_LAYER_EFFECTS);
        ModelFillTarget(model.get());
    }
    PostProcSetTarget(to, false);
    const HGrModel list = model.get();
    GrDevRenderModels(nullptr, 1, &list, 1);
}

bool TargetsWork() {
    bool work = true;
    for (u32 target = POST_TARGET_GLOW; work && target < POST_TARGETS; ++target) {
        GrDevEndScene(nullptr);
        GrDevSetRenderTarget(nullptr, s.textures[target].get(), false);
        work = GrDevEndScene(nullptr);
    }
    GrDevSetRenderTarget(nullptr, nullptr, true);
    return work;
}

}  // namespace

Vec2 PostProcDistort(Vec2 point, const PostProcDistortion& d) {
    constexpr f32 root2 = std::numbers::sqrt2_v<f32>;
    const Vec2 p = point - Vec2{0.5f, 0.5f};
    const auto wave = [&](f32 way) { return d.amplitude * std::sin(d.frequency * PI * way + d.phase); };
    const auto inside = [](f32 at) { return std::min(10 * std::min(at, 1 - at), 1.0f); };
    const Vec2 offset = Vec2Normalize(p) * wave(Vec2Length(p)) + Vec2{root2, root2} * wave(root2 * (p.x + p.y)) +
                        Vec2{-root2, root2} * wave(root2 * (p.y - p.x));
    return point + offset * (inside(point.x) * inside(point.y) / 3);
}

bool PostProcPrepareTargets() {
    ASSERT(s.current == POST_TARGET_SCREEN);
    const ImgSize size = {GrDevGetSetting(nullptr, GR_SETTING_WIDTH), GrDevGetSetting(nullptr, GR_SETTING_HEIGHT)};
    const bool isNewSize = size.width != s.size.width || size.height != s.size.height;
    if (s.hasFailed || !size.width || !size.height)
        return false;
    if (std::exchange(s.resets, GrDevGetFrameCount(nullptr)) == GrDevGetFrameCount(nullptr) && !isNewSize)
        return true;
    s.size = size;
    for (u32 target = POST_TARGET_GLOW; isNewSize && target < POST_TARGETS; ++target) {
        if (s.textures[target])
            GrTextureResizeRenderTarget(s.textures[target].get(), SizeOf(target), IMG_XRGB_8888);
        else
            s.textures[target].reset(GrTextureCreateRenderTargetFmt(SizeOf(target), IMG_XRGB_8888, true));
    }
    if (!TargetsWork())
        s = {.hasFailed = true};
    return !s.hasFailed;
}

void PostProcRelease() { s = {}; }

HGrTexture PostProcGetTarget(u32 target) { return target < POST_TARGETS ? s.textures[target].get() : nullptr; }

void PostProcSetTarget(PostProcTarget target, bool withDepth) {
    if (std::exchange(s.current, target) == target)
        return;
    GrDevEndScene(nullptr);
    GrDevSetRenderTarget(nullptr, s.textures[target].get(), withDepth || target == POST_TARGET_SCREEN);
}

void PostProcDrawMotionBlur(f32 amount, f32 zoom) {
    const f32 scale = 2 - zoom, shift = (zoom - 1) / 2;
    SetTap(0, TexelOf(POST_TARGET_SCENE) * (scale / 2) + Vec2{shift, shift}, scale);
    SetConstant(VALUES[0], {0, 0, 0, amount});
    Draw(MOTION_BLUR, POST_TARGET_SCENE, POST_TARGET_SCREEN);
}

// What is bright, made small, and blurred twice in each direction.
void PostProcDrawGlow() {
    constexpr Vec2 corners[] = {{1, 1}, {3, 1}, {1, 3}, {3, 3}};
    constexpr f32 steps[] = {-2.24766f, -0.444672f, 1.33924f, 3};
    for (u32 tap = 0; tap < 4; ++tap)
        SetTap(tap, TexelOf(POST_TARGET_SCENE) * corners[tap]);
    Draw(DOWN_SAMPLE, POST_TARGET_SCENE, POST_TARGET_GLOW);
    for (bool isAcross : {true, false, true, false}) {
        for (u32 tap = 0; tap < 4; ++tap)
            SetTap(tap,
                   TexelOf(POST_TARGET_GLOW) * (Vec2{0.5f, 0.5f} + (isAcross ? Vec2{1, 0} : Vec2{0, 1}) * steps[tap]));
        Draw(BLUR, isAcross ? POST_TARGET_GLOW : POST_TARGET_GLOW_2, isAcross ? POST_TARGET_GLOW_2 : POST_TARGET_GLOW);
    }
}

void PostProcDrawCombined(PostProcCombine how, const PostProcLook& look, const PostProcDistortion* distortion) {
    constexpr u32 gridPoints = 40;
    const f32 bloom = look.bloom * 0.98f + 0.008f,
              saturation = std::clamp(look.saturation * 0.98f + 0.008f, 0.0f, 1.0f);
    SetConstant(VALUES[0], {bloom, bloom, bloom, bloom});
    SetConstant(VALUES[1], {saturation, saturation, saturation, saturation});
    SetConstant(VALUES[2], {look.tint.x, look.tint.y, look.tint.z, look.tintAmount});
    SetConstant(VALUES[3], {1 - look.tint.x, 1 - look.tint.y, 1 - look.tint.z, look.tintAmount});
    SetTap(0, TexelOf(POST_TARGET_SCENE) * 0.5f);
    SetTap(1, TexelOf(POST_TARGET_SCENE) * 0.125f);
    if (distortion)
        FillGrid(s.grid, gridPoints, *distortion);
    Draw(COMBINES[u32(how)], POST_TARGET_SCENE, POST_TARGET_SCREEN, distortion != nullptr);
}

void PostProcDrawCopy() {
    SetTap(0, TexelOf(POST_TARGET_SCENE) * 0.5f);
    Draw(COPY, POST_TARGET_SCENE, POST_TARGET_SCREEN);
}
