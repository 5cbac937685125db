#include "Engine/Graphics/GrAsm.h"
#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/HostWindow.h"
#include "Tests/Host/Direct3D/Pixels.h"

#include <bit>
#include <cmath>

namespace {

struct Vertex {
    f32 position[3], normal[3];
    D3DCOLOR colour;
    f32 set[2];
    static constexpr DWORD Format = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

constexpr D3DMATRIX Identity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

DWORD Bits(f32 value) { return std::bit_cast<DWORD>(value); }

// A device of 16 x 16 pixels on a hidden window
class Scene8 {
public:
    Scene8() {
        UseBuildCache();
        m_errors = GlErrorCount();
        m_window = HostWindowCreate({"Scene", u"Scene", {0, 0, 64, 64}, HostStyleFrame | HostStyleGpu, nullptr, nullptr});
        D3DPRESENT_PARAMETERS8 setup = {16, 16, D3DFMT_A8R8G8B8, 0, 0, D3DSWAPEFFECT_DISCARD, m_window, 1, 1,
                                       D3DFMT_D24S8, 0, 0, 0};
        direct3d = Direct3DCreate8(D3D8_SDK_VERSION);
        EXPECT_OK(direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window, 0, &setup, device.Out()));
        device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);
        device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    }
    ~Scene8() {
        device = nullptr;
        HostWindowDestroy(m_window);
        EXPECT_EQ(GlErrorCount(), m_errors);
    }

    // A square of the given pixels, two units before the eye
    void Square(u32 x, u32 y, u32 width, u32 height, const f32 (&normal)[3], D3DCOLOR colour = ~0u, f32 z = 2,
                f32 u = 0, f32 v = 0) {
        auto at = [](u32 pixel) { return f32(pixel) / 8 - 1; };
        Vertex corners[6];
        for (u32 i = 0; i < 6; ++i) {
            bool right = i == 1 || i == 2 || i == 4, low = i == 2 || i == 4 || i == 5;
            corners[i] = {{at(x + right * width) * 2, -at(y + low * height) * 2, z},
                          {normal[0], normal[1], normal[2]},
                          colour,
                          {u, v}};
        }
        EXPECT_OK(device->SetVertexShader(Vertex::Format));
        EXPECT_OK(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 2, corners, sizeof(Vertex)));
    }

    Picture Read(const char* name) {
        Held<IDirect3DSurface8> back, memory;
        EXPECT_OK(device->GetBackBuffer(0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
        EXPECT_OK(device->CreateImageSurface(16, 16, D3DFMT_A8R8G8B8, memory.Out()));
        EXPECT_OK(device->CopyRects(back, nullptr, 0, memory, nullptr));
        D3DLOCKED_RECT locked;
        EXPECT_OK(memory->LockRect(&locked, nullptr, D3DLOCK_READONLY));
        const u32* pixels = static_cast<const u32*>(locked.pBits);
        Picture picture = {16, 16, {pixels, pixels + 256}};
        picture.Save(name);
        return picture;
    }

    Held<IDirect3D8> direct3d;
    Held<IDirect3DDevice8> device;

private:
    HostWindow* m_window;
    u32 m_errors;
};

u32 Pixel(f64 r, f64 g, f64 b, u32 alpha = 255) {
    auto channel = [](f64 value) { return u32(std::clamp(value, 0.0, 1.0) * 255 + 0.5); };
    return alpha << 24 | channel(r) << 16 | channel(g) << 8 | channel(b);
}

// Depths of 1 to 11 before the eye; what is two units away keeps its place.
constexpr D3DMATRIX Projection = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1.1f, 1}, {0, 0, -1.1f, 0}}};

} // namespace

TEST(Direct3D8, LightsAreAddedUp) {
    Scene8 scene;
    // The eye stands at (0, 0, -3) and looks along z.
    D3DMATRIX view = Identity, world = Identity;
    view.m[3][2] = 3;
    world.m[3][2] = -3;
    EXPECT_OK(scene.device->SetTransform(D3DTS_VIEW, &view));
    EXPECT_OK(scene.device->SetTransform(D3DTS_WORLD, &world));
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    D3DLIGHT8 sun = {D3DLIGHT_DIRECTIONAL, {0.5f, 0.25f, 0, 0}, {}, {0, 0, 0.125f, 0}, {}, {0, 3, 4}, 0, 0, 0, 0, 0,
                     0, 0};
    // 5 units before the corner of the first square
    D3DLIGHT8 lamp = {D3DLIGHT_POINT, {0, 1, 1, 0}, {}, {}, {-2, 2, -6}, {}, 6, 0, 0, 0.5f, 0, 0, 0};
    EXPECT_OK(scene.device->SetLight(3, &sun));
    EXPECT_OK(scene.device->SetLight(31, &lamp));
    EXPECT_OK(scene.device->LightEnable(3, 1));
    scene.device->SetRenderState(D3DRS_AMBIENT, 0x00101010);

    const f32 towards[3] = {0, 0, -1}, away[3] = {0, 0, 1}, twice[3] = {0, 0, -2};
    const f64 ambient = 16 / 255.0, sunlight = 0.8;              // the cosine between (0, 3, 4) and the squares
    scene.Square(0, 0, 4, 4, towards);
    scene.Square(4, 0, 4, 4, away);
    scene.Square(8, 0, 4, 4, towards, 0x80808080);
    scene.Square(0, 4, 4, 4, twice);
    scene.device->SetRenderState(D3DRS_NORMALIZENORMALS, 1);
    scene.Square(4, 4, 4, 4, twice);
    EXPECT_OK(scene.device->LightEnable(3, 0));
    EXPECT_OK(scene.device->LightEnable(31, 1));
    scene.Square(0, 8, 1, 1, towards);
    scene.Square(0, 0, 1, 1, towards, ~0u, 1.999f);
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.Square(8, 8, 4, 4, towards, 0x40123456);

    Picture picture = scene.Read("lights");
    u32 lit = Pixel(ambient + 0.5 * sunlight, ambient + 0.25 * sunlight, ambient + 0.125);
    EXPECT_TRUE(Near(picture.At(2, 2), lit, 4));
    EXPECT_TRUE(Near(picture.At(6, 2), Pixel(ambient, ambient, ambient + 0.125), 4))
        << "the light's back keeps its ambient part";
    EXPECT_TRUE(Near(picture.At(10, 2),
                     Pixel(ambient + 0.25 * sunlight, ambient + 0.125 * sunlight, ambient + 0.125, 128), 4));
    EXPECT_TRUE(Near(picture.At(2, 6), Pixel(ambient + sunlight, ambient + 0.5 * sunlight, ambient + 0.125), 4));
    EXPECT_TRUE(Near(picture.At(6, 6), lit, 4)) << "normals made one long";
    // Distance 5, halved for each unit: 1 / (0.5 * 5), with the light straight before the surface
    EXPECT_TRUE(Near(picture.At(0, 0), Pixel(ambient, ambient + 0.4, ambient + 0.4), 6));
    f64 d = std::sqrt(25 + 4.0), cosine = 5 / d;
    EXPECT_TRUE(Near(picture.At(0, 8), Pixel(ambient, ambient + cosine / (0.5 * d), ambient + cosine / (0.5 * d)), 6));
    EXPECT_EQ(picture.At(10, 10), 0x40123456u);
}

TEST(Direct3D8, VerticesChooseAmongMatrices) {
    Scene8 scene;
    struct SkinVertex { f32 x, y, z; u8 index[4]; D3DCOLOR colour; };
    EXPECT_OK(scene.device->SetVertexShader(D3DFVF_XYZB1 | D3DFVF_LASTBETA_UBYTE4 | D3DFVF_DIFFUSE));
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.device->SetRenderState(D3DRS_VERTEXBLEND, D3DVBF_0WEIGHTS);
    scene.device->SetRenderState(D3DRS_INDEXEDVERTEXBLENDENABLE, 1);
    for (u32 i = 0; i < 7; ++i) {
        D3DMATRIX matrix = Identity;
        matrix.m[3][0] = f32(i) / 4;                             // two pixels to the right each
        EXPECT_OK(scene.device->SetTransform(D3DTS_WORLD + i, &matrix));
        u8 index = u8(i);
        D3DCOLOR colour = 0xFF000000 | (i + 1) * 0x201008;
        const SkinVertex triangle[] = {
            {-1, 1, 0, {index}, colour}, {-0.75f, 1, 0, {index}, colour}, {-1, 0.5f, 0, {index}, colour}};
        EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(SkinVertex)));
    }
    Picture picture = scene.Read("palette");
    for (u32 i = 0; i < 7; ++i)
        EXPECT_EQ(picture.At(i * 2, 0), 0xFF000000 | (i + 1) * 0x201008) << i;
}

TEST(Direct3D8, CoordinatesComeFromTheEye) {
    // Texel (x, y) has red 32 x and green 32 y.
    Scene8 scene;
    Held<IDirect3DTexture8> ramp;
    EXPECT_OK(scene.device->CreateTexture(8, 8, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, ramp.Out()));
    D3DLOCKED_RECT locked;
    EXPECT_OK(ramp->LockRect(0, &locked, nullptr, 0));
    for (u32 i = 0; i < 64; ++i)
        static_cast<u32*>(locked.pBits)[i] = 0xFF000000 | (i % 8) * 32 << 16 | (i / 8) * 32 << 8;
    EXPECT_OK(ramp->UnlockRect(0));
    scene.device->SetTexture(0, ramp);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));

    // A matrix for rows (x, y, z, 1): the result is scaled and moved.
    D3DMATRIX matrix = Identity;
    matrix.m[0][0] = 0.25f;
    matrix.m[3][0] = 0.45f;
    matrix.m[2][1] = -0.3f;                                      // the second component comes from the third
    EXPECT_OK(scene.device->SetTransform(D3DTS_TEXTURE0, &matrix));
    D3DMATRIX set = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0.25f, 0.5f, 1, 0}, {0, 0, 0, 1}}};
    struct { DWORD source, flags; const D3DMATRIX* matrix; f32 u, v; u32 x, y; } cases[] = {
        {0, 0, &matrix, 0.3f, 0.7f, 2, 5},                                               // as the vertex has them
        {0, D3DTTFF_COUNT2, &set, 0.3f, 0.2f, 4, 5},                                     // moved by (0.25, 0.5)
        {D3DTSS_TCI_CAMERASPACENORMAL, D3DTTFF_COUNT2, &matrix, 0, 0, 4, 1},             // (0.6, 0, -0.8)
        {D3DTSS_TCI_CAMERASPACEPOSITION, D3DTTFF_COUNT3 | D3DTTFF_PROJECTED, &matrix, 0, 0, 0, 5},   // below
        {D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR, D3DTTFF_COUNT2, &matrix, 0, 0, 0, 0},
    };
    const f32 normal[3] = {0.6f, 0, -0.8f};
    for (u32 i = 0; i < std::size(cases); ++i) {
        scene.device->SetTextureStageState(0, D3DTSS_TEXCOORDINDEX, cases[i].source);
        scene.device->SetTextureStageState(0, D3DTSS_TEXTURETRANSFORMFLAGS, cases[i].flags);
        EXPECT_OK(scene.device->SetTransform(D3DTS_TEXTURE0, cases[i].matrix));
        scene.Square(i * 3, 8, 1, 1, normal, ~0u, 2, cases[i].u, cases[i].v);
    }
    Picture picture = scene.Read("camera-space");
    // The position of the fourth square is (0.25, 0, 2): u = (0.25 / 4 + 0.45) / 2, v = -0.6 / 2.
    cases[3].x = u32((0.25 / 4 + 0.45) / 2 * 8);
    cases[3].y = u32((1 - 0.3) * 8);
    // The fifth lies at (1, 0, 2): what looks along e mirrors to e - 2 (e . n) n.
    f64 length = std::sqrt(5.0), e[3] = {1 / length, 0, 2 / length}, along = e[0] * 0.6 - e[2] * 0.8;
    cases[4].x = u32(((e[0] - 2 * along * 0.6) * 0.25 + 0.45) * 8);
    cases[4].y = u32((1 - (e[2] + 2 * along * 0.8) * 0.3) * 8) % 8;
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(picture.At(i * 3, 8), 0xFF000000 | cases[i].x * 32 << 16 | cases[i].y * 32 << 8) << i;
}

TEST(Direct3D8, FogGrowsWithTheDistance) {
    Scene8 scene;
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.device->SetRenderState(D3DRS_FOGENABLE, 1);
    scene.device->SetRenderState(D3DRS_FOGCOLOR, 0x000000FF);
    scene.device->SetRenderState(D3DRS_FOGSTART, Bits(2));
    scene.device->SetRenderState(D3DRS_FOGEND, Bits(10));
    const f32 normal[3] = {};
    scene.Square(0, 0, 16, 4, normal, 0xFFFF0000, 8);            // four times as far, so a quarter of the size
    scene.device->SetRenderState(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR);
    scene.Square(0, 8, 16, 16, normal, 0xFFFF0000, 8);
    Picture picture = scene.Read("distance-fog");
    EXPECT_EQ(picture.At(8, 6), 0xFFFF0000) << "no fog without a mode";
    EXPECT_TRUE(Near(picture.At(8, 8), 0xFF4000BF, 2)) << "a quarter of the way before the end";
}

TEST(Direct3D8, ShadersAreNumbers) {
    Scene8 scene;
    auto assemble = [](const char* text) {
        std::vector<u32> code;
        std::string error;
        EXPECT_TRUE(GrAsmShader(text, code, error)) << error;
        return code;
    };
    const DWORD declaration[] = {D3DVSD_STREAM(0), D3DVSD_REG(0, D3DVSDT_FLOAT3), D3DVSD_REG(5, D3DVSDT_D3DCOLOR),
                                 D3DVSD_END()};
    struct Vertex { f32 x, y, z; D3DCOLOR colour; };
    const Vertex triangle[] = {{-1, 1, 0, 0xFF808080}, {3, 1, 0, 0xFF808080}, {-1, -3, 0, 0xFF808080}};
    DWORD vertex = 0, pixel = 0;
    std::vector<u32> vertexCode = assemble("vs_1_1\nmov oPos, v0\nmul oD0, v5, c95");
    std::vector<u32> pixelCode = assemble("ps_1_1\nadd r0, v0, c7");
    EXPECT_OK(scene.device->CreateVertexShader(declaration, vertexCode.data(), &vertex, 0));
    EXPECT_OK(scene.device->CreatePixelShader(pixelCode.data(), &pixel));
    EXPECT_TRUE(vertex & 1);
    EXPECT_NE(pixel, 0u);
    const f32 half[4] = {0.5f, 1, 0, 1}, add[4] = {0, 0, 0.25f, 0};
    EXPECT_OK(scene.device->SetVertexShaderConstant(95, half, 1));
    EXPECT_OK(scene.device->SetPixelShaderConstant(7, add, 1));
    EXPECT_EQ(scene.device->SetVertexShaderConstant(96, half, 1), D3DERR_INVALIDCALL);
    EXPECT_EQ(scene.device->SetPixelShaderConstant(7, half, 2), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetVertexShader(vertex));
    EXPECT_OK(scene.device->SetPixelShader(pixel));
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex)));
    EXPECT_TRUE(Near(scene.Read("numbered-shaders").At(5, 5), 0xFF408040));

    EXPECT_OK(scene.device->DeleteVertexShader(vertex));
    EXPECT_OK(scene.device->DeletePixelShader(pixel));
    EXPECT_EQ(scene.device->SetVertexShader(vertex), D3DERR_INVALIDCALL);
    EXPECT_EQ(scene.device->SetPixelShader(pixel), D3DERR_INVALIDCALL);
    EXPECT_EQ(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex)), D3DERR_INVALIDCALL)
        << "the deleted shader is unset, and with it the vertices' format";
    const DWORD unknown[] = {D3DVSD_STREAM(0), D3DVSD_REG(16, D3DVSDT_FLOAT3), D3DVSD_END()};
    EXPECT_EQ(scene.device->CreateVertexShader(unknown, vertexCode.data(), &vertex, 0), D3DERR_INVALIDCALL);
}

TEST(Direct3D8, StatesAndTargetsByTheirOldNames) {
    Scene8 scene;
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    DWORD value = 0;
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_ADDRESSU, &value));
    EXPECT_EQ(value, D3DTADDRESS_WRAP);
    EXPECT_OK(scene.device->SetTextureStageState(2, D3DTSS_ADDRESSU, D3DTADDRESS_CLAMP));
    EXPECT_OK(scene.device->SetTextureStageState(2, D3DTSS_COLOROP, D3DTOP_ADD));
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_ADDRESSU, &value));
    EXPECT_EQ(value, D3DTADDRESS_CLAMP);
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_COLOROP, &value));
    EXPECT_EQ(value, D3DTOP_ADD);

    // A bias of 16 steps brings an equal surface to the front.
    const f32 normal[3] = {};
    scene.device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    scene.Square(0, 0, 8, 8, normal, 0xFFFF0000);
    scene.Square(0, 0, 4, 8, normal, 0xFF00FF00);
    scene.device->SetRenderState(D3DRS_ZBIAS, 16);
    scene.Square(4, 0, 4, 8, normal, 0xFF00FF00);

    // The back buffer's picture goes to a texture, which then is the target.
    Held<IDirect3DTexture8> texture;
    Held<IDirect3DSurface8> surface, back, target, depth;
    EXPECT_OK(scene.device->CreateTexture(16, 16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          texture.Out()));
    EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetRenderTarget(back.Out()));
    EXPECT_OK(scene.device->GetDepthStencilSurface(depth.Out()));
    EXPECT_OK(scene.device->CopyRects(back, nullptr, 0, surface, nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(surface, nullptr));
    EXPECT_OK(scene.device->GetRenderTarget(target.Out()));
    EXPECT_EQ(target.object, surface.object);
    scene.Square(8, 0, 8, 8, normal, 0xFF0000FF);
    EXPECT_OK(scene.device->CopyRects(surface, nullptr, 0, back, nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(back, depth));
    D3DSURFACE_DESC8 desc;
    EXPECT_OK(depth->GetDesc(&desc));
    EXPECT_EQ(desc.Size, 16u * 16 * 4);
    EXPECT_OK(scene.device->ValidateDevice(&value));
    EXPECT_EQ(value, 1u);

    Picture picture = scene.Read("old-names");
    EXPECT_EQ(picture.At(2, 2), 0xFFFF0000);
    EXPECT_EQ(picture.At(6, 2), 0xFF00FF00);
    EXPECT_EQ(picture.At(10, 2), 0xFF0000FF);
    D3DCAPS8 caps;
    EXPECT_OK(scene.direct3d->GetDeviceCaps(0, D3DDEVTYPE_HAL, &caps));
    EXPECT_EQ(caps.Caps2, 0x000A0000u);
    EXPECT_EQ(caps.VertexProcessingCaps, 0x3Bu);
    EXPECT_GT(scene.direct3d->GetAdapterModeCount(0), 0u);
}
