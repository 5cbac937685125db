/*
 * Exercises the Direct3D 8 interface with pictures of 16 x 16 pixels, in which small shapes each
 * show one case. Scene8 creates the window and device, draws squares at given pixels and copies
 * the back buffer to memory for the checks. The tests for lights, texture coordinates and fog
 * compare the pixels with results worked out by hand from the same inputs. Others cover matrix
 * palettes, numbered shaders, and states and structures that differ from version 9. When a scene
 * ends, it also fails the test if OpenGL reported new errors.
 */
#include "Engine/Graphics/GrAsm.h"
#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/HostWindow.h"
#include "Tests/Host/Direct3D/Pixels.h"

#include <bit>
#include <cmath>

namespace {

// The members follow the fixed order of a flexible vertex format: position, normal, colour,
// texture coordinates. They take 12 + 12 + 4 + 8 = 36 bytes without gaps, so sizeof can serve as
// the stride.
struct Vertex {
    f32 position[3], normal[3];
    D3DCOLOR color;
    f32 textureCoordinate[2];
    static constexpr DWORD Format = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

constexpr D3DMATRIX Identity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// Render states are DWORDs, so a float has to be passed as its bit pattern. The number 2 becomes
// 0x40000000, not 2.
DWORD Bits(f32 value) { return std::bit_cast<DWORD>(value); }

// A Direct3D 8 device with a hidden window and a back buffer of 16 x 16 pixels.
class Scene8 {
public:
    Scene8() {
        UseBuildCache();
        // The count is taken before the window and device exist, so errors during their creation
        // are noticed as well.
        m_errors = GlErrorCount();
        m_window =
            HostWindowCreate({"Scene", u"Scene", {0, 0, 64, 64}, HostStyleFrame | HostStyleGpu, nullptr, nullptr});
        // The order is that of the version 8 structure. The two ones after the window ask for
        // windowed mode and an automatic depth buffer.
        D3DPRESENT_PARAMETERS8 setup = {16, 16, D3DFMT_A8R8G8B8, 0, 0, D3DSWAPEFFECT_DISCARD, m_window, 1, 1,
                                       D3DFMT_D24S8, 0, 0, 0};
        direct3d = Direct3DCreate8(D3D8_SDK_VERSION);
        EXPECT_OK(direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window, 0, &setup, device.Out()));
        device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);
        // The tests can then list corners in either direction without losing a triangle.
        device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    }
    ~Scene8() {
        // The device has to go before the window it presents to. Errors are counted last, so those
        // from releasing the device are included.
        device = nullptr;
        HostWindowDestroy(m_window);
        EXPECT_EQ(GlErrorCount(), m_errors);
    }

    // Draws a square that covers the given pixels if its distance from the camera is 2.
    void DrawSquare(u32 x, u32 y, u32 width, u32 height, const f32 (&normal)[3], D3DCOLOR color = ~0u, f32 z = 2,
                    f32 u = 0, f32 v = 0) {
        // Pixel 0 becomes -1 and pixel 16 becomes 1. The corners are doubled below, because the
        // projection divides by the distance of 2. A left edge at pixel 4 gives (4 / 8 - 1) * 2 =
        // -1, and the division brings it back to -0.5.
        auto toClipSpace = [](u32 pixel) { return f32(pixel) / 8 - 1; };
        Vertex corners[6];
        for (u32 i = 0; i < 6; ++i) {
            // Corners 0 to 2 are upper left, upper right and lower right. Corners 3 to 5 are upper
            // left, lower right and lower left, so the two triangles share the diagonal.
            bool isRight = i == 1 || i == 2 || i == 4, isLower = i == 2 || i == 4 || i == 5;
            corners[i] = {{toClipSpace(x + isRight * width) * 2, -toClipSpace(y + isLower * height) * 2, z},
                          {normal[0], normal[1], normal[2]},
                          color,
                          {u, v}};
        }
        // In version 8, this function takes either a vertex format or the number of a shader, so
        // it also replaces a shader that was set before.
        EXPECT_OK(device->SetVertexShader(Vertex::Format));
        EXPECT_OK(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 2, corners, sizeof(Vertex)));
    }

    Image ReadPixels(const char* name) {
        Held<IDirect3DSurface8> back, memory;
        EXPECT_OK(device->GetBackBuffer(0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
        // The back buffer is copied to a surface in memory first, because that one can be locked
        // for reading.
        EXPECT_OK(device->CreateImageSurface(16, 16, D3DFMT_A8R8G8B8, memory.Out()));
        EXPECT_OK(device->CopyRects(back, nullptr, 0, memory, nullptr));
        D3DLOCKED_RECT locked;
        EXPECT_OK(memory->LockRect(&locked, nullptr, D3DLOCK_READONLY));
        const u32* pixels = static_cast<const u32*>(locked.pBits);
        // The 256 pixels are taken as one block, which relies on rows of exactly 16 * 4 bytes.
        // Another size or format would have to go row by row with the pitch.
        Image image = {16, 16, {pixels, pixels + 256}};
        image.Save(name);
        return image;
    }

    Held<IDirect3D8> direct3d;
    Held<IDirect3DDevice8> device;

private:
    HostWindow* m_window;
    u32 m_errors;
};

u32 Pixel(f64 red, f64 green, f64 blue, u32 alpha = 255) {
    // Values are limited to 0 to 1 like those in the render target, then rounded by adding 0.5.
    // For example, 0.5 gives 128.
    auto channel = [](f64 value) { return u32(std::clamp(value, 0.0, 1.0) * 255 + 0.5); };
    return alpha << 24 | channel(red) << 16 | channel(green) << 8 | channel(blue);
}

// The near plane is at a distance of 1, the far plane at 11. At a distance of 2, positions keep x and y.
constexpr D3DMATRIX Projection = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1.1f, 1}, {0, 0, -1.1f, 0}}};

} // namespace

TEST(Direct3D8, LightsAreAdditive) {
    Scene8 scene;
    // The camera is at (0, 0, -3) and looks along the z axis.
    D3DMATRIX view = Identity, world = Identity;
    // The two matrices cancel each other for the vertices, but lights are placed in world space. A
    // corner at z = 2 is at -1 in the world and at a distance of 2 from the camera, so mixing up
    // the two spaces would change the lamp's distance.
    view.m[3][2] = 3;
    world.m[3][2] = -3;
    EXPECT_OK(scene.device->SetTransform(D3DTS_VIEW, &view));
    EXPECT_OK(scene.device->SetTransform(D3DTS_WORLD, &world));
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    // The direction has a length of 5 and has to be normalised by the device. Against a normal of
    // (0, 0, -1), it gives the cosine 4 / 5 = 0.8 used below.
    D3DLIGHT8 sun = {D3DLIGHT_DIRECTIONAL, {0.5f, 0.25f, 0, 0}, {}, {0, 0, 0.125f, 0}, {}, {0, 3, 4}, 0, 0, 0, 0, 0,
                     0, 0};
    // 5 units in front of a corner of the first square
    D3DLIGHT8 lamp = {D3DLIGHT_POINT, {0, 1, 1, 0}, {}, {}, {-2, 2, -6}, {}, 6, 0, 0, 0.5f, 0, 0, 0};
    // The numbers 3 and 31 show that lights needn't be numbered from 0 or without gaps.
    EXPECT_OK(scene.device->SetLight(3, &sun));
    EXPECT_OK(scene.device->SetLight(31, &lamp));
    EXPECT_OK(scene.device->LightEnable(3, 1));
    scene.device->SetRenderState(D3DRS_AMBIENT, 0x00101010);

    const f32 towardsCamera[3] = {0, 0, -1}, awayFromCamera[3] = {0, 0, 1}, doubleLength[3] = {0, 0, -2};
    const f64 ambient = 16 / 255.0;
    const f64 sunlight = 0.8;                                    // cosine of the angle between the sun and the squares
    scene.DrawSquare(0, 0, 4, 4, towardsCamera);
    scene.DrawSquare(4, 0, 4, 4, awayFromCamera);
    // The vertex colour replaces only the diffuse material. The expected colour halves the
    // sunlight but not the ambient part, and the alpha value comes from the vertex.
    scene.DrawSquare(8, 0, 4, 4, towardsCamera, 0x80808080);
    // A normal of double length doubles the sunlight as long as normals aren't normalised. The
    // square after the state change must look like the first one again.
    scene.DrawSquare(0, 4, 4, 4, doubleLength);
    scene.device->SetRenderState(D3DRS_NORMALIZENORMALS, 1);
    scene.DrawSquare(4, 4, 4, 4, doubleLength);
    // The sun is switched off first, so the next two squares show the lamp alone.
    EXPECT_OK(scene.device->LightEnable(3, 0));
    EXPECT_OK(scene.device->LightEnable(31, 1));
    // The lamp's light varies across a surface, so single pixels are drawn whose position is
    // known. This one is 5 units in depth and 2 in height away from the lamp, at a distance of
    // about 5.4, still within the range of 6.
    scene.DrawSquare(0, 8, 1, 1, towardsCamera);
    // This pixel was already covered by the first square, so the new one is placed slightly nearer
    // to the camera.
    scene.DrawSquare(0, 0, 1, 1, towardsCamera, ~0u, 1.999f);
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.DrawSquare(8, 8, 4, 4, towardsCamera, 0x40123456);

    Image image = scene.ReadPixels("lights");
    u32 litColor = Pixel(ambient + 0.5 * sunlight, ambient + 0.25 * sunlight, ambient + 0.125);
    EXPECT_TRUE(IsNear(image.GetPixel(2, 2), litColor, 4));
    EXPECT_TRUE(IsNear(image.GetPixel(6, 2), Pixel(ambient, ambient, ambient + 0.125), 4))
        << "surfaces that face away from a light get only its ambient colour";
    EXPECT_TRUE(IsNear(image.GetPixel(10, 2),
                       Pixel(ambient + 0.25 * sunlight, ambient + 0.125 * sunlight, ambient + 0.125, 128), 4));
    EXPECT_TRUE(IsNear(image.GetPixel(2, 6), Pixel(ambient + sunlight, ambient + 0.5 * sunlight, ambient + 0.125), 4));
    EXPECT_TRUE(IsNear(image.GetPixel(6, 6), litColor, 4)) << "with normalised normals";
    // At a distance of 5, the attenuation is 1 / (0.5 * 5). The light shines straight at the surface.
    EXPECT_TRUE(IsNear(image.GetPixel(0, 0), Pixel(ambient, ambient + 0.4, ambient + 0.4), 6));
    f64 distance = std::sqrt(25 + 4.0), cosine = 5 / distance;
    EXPECT_TRUE(IsNear(image.GetPixel(0, 8),
                       Pixel(ambient, ambient + cosine / (0.5 * distance), ambient + cosine / (0.5 * distance)), 6));
    EXPECT_EQ(image.GetPixel(10, 10), 0x40123456u);
}

TEST(Direct3D8, VerticesSelectWorldMatrices) {
    Scene8 scene;
    // With D3DFVF_LASTBETA_UBYTE4, the only blend value holds four matrix numbers instead of a
    // weight. That leaves no weights, and each vertex uses just the matrix named by its first
    // index.
    struct SkinVertex { f32 x, y, z; u8 index[4]; D3DCOLOR color; };
    EXPECT_OK(scene.device->SetVertexShader(D3DFVF_XYZB1 | D3DFVF_LASTBETA_UBYTE4 | D3DFVF_DIFFUSE));
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.device->SetRenderState(D3DRS_VERTEXBLEND, D3DVBF_0WEIGHTS);
    scene.device->SetRenderState(D3DRS_INDEXEDVERTEXBLENDENABLE, 1);
    for (u32 i = 0; i < 7; ++i) {
        D3DMATRIX matrix = Identity;
        matrix.m[3][0] = f32(i) / 4;                             // each matrix moves two pixels further to the right
        EXPECT_OK(scene.device->SetTransform(D3DTS_WORLD + i, &matrix));
        u8 index = u8(i);
        // Each triangle has its own colour, so a wrong matrix can't go unnoticed. The largest
        // factor is 7, and 7 * 0x20 = 0xE0 still fits in a channel.
        D3DCOLOR color = 0xFF000000 | (i + 1) * 0x201008;
        const SkinVertex triangle[] = {
            {-1, 1, 0, {index}, color}, {-0.75f, 1, 0, {index}, color}, {-1, 0.5f, 0, {index}, color}};
        EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(SkinVertex)));
    }
    Image image = scene.ReadPixels("palette");
    // Two pixels are 0.25 in clip space. Matrix 3 moves its triangle by 0.75, so it starts at
    // pixel 6.
    for (u32 i = 0; i < 7; ++i)
        EXPECT_EQ(image.GetPixel(i * 2, 0), 0xFF000000 | (i + 1) * 0x201008) << i;
}

TEST(Direct3D8, GeneratesCoordinatesInCameraSpace) {
    Scene8 scene;
    // In texel (x, y), red is 32 * x and green is 32 * y.
    Held<IDirect3DTexture8> rampTexture;
    EXPECT_OK(scene.device->CreateTexture(8, 8, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, rampTexture.Out()));
    D3DLOCKED_RECT locked;
    EXPECT_OK(rampTexture->LockRect(0, &locked, nullptr, 0));
    for (u32 i = 0; i < 64; ++i)
        static_cast<u32*>(locked.pBits)[i] = 0xFF000000 | (i % 8) * 32 << 16 | (i / 8) * 32 << 8;
    EXPECT_OK(rampTexture->UnlockRect(0));
    scene.device->SetTexture(0, rampTexture);
    // Only the texture's colour is drawn, so each pixel tells which texel was chosen.
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));

    // The matrix for row vectors (x, y, z, 1) scales and moves the result.
    D3DMATRIX matrix = Identity;
    matrix.m[0][0] = 0.25f;
    matrix.m[3][0] = 0.45f;
    matrix.m[2][1] = -0.3f;                                      // v is calculated from z
    EXPECT_OK(scene.device->SetTransform(D3DTS_TEXTURE0, &matrix));
    // Coordinates with two components enter the matrix as (u, v, 1), so the third row moves them
    // instead of the fourth. Here, (0.3, 0.2) becomes (0.55, 0.7), which is texel (4, 5) of 8 x 8.
    D3DMATRIX coordinateMatrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0.25f, 0.5f, 1, 0}, {0, 0, 0, 1}}};
    // The last two members are the expected texel. The zeros in the last two rows are replaced by
    // calculated values after drawing. In the first row, the flags switch the matrix off, so it
    // must have no effect.
    struct { DWORD source, flags; const D3DMATRIX* matrix; f32 u, v; u32 x, y; } cases[] = {
        {0, 0, &matrix, 0.3f, 0.7f, 2, 5},                                               // as in the vertices
        {0, D3DTTFF_COUNT2, &coordinateMatrix, 0.3f, 0.2f, 4, 5},                        // moved by (0.25, 0.5)
        {D3DTSS_TCI_CAMERASPACENORMAL, D3DTTFF_COUNT2, &matrix, 0, 0, 4, 1},             // (0.6, 0, -0.8)
        {D3DTSS_TCI_CAMERASPACEPOSITION, D3DTTFF_COUNT3 | D3DTTFF_PROJECTED, &matrix, 0, 0, 0, 0},   // see below
        {D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR, D3DTTFF_COUNT2, &matrix, 0, 0, 0, 0},
    };
    // The normal has a length of 1. It gives u = 0.6 * 0.25 + 0.45 = 0.6 and v = 0.8 * 0.3 = 0.24
    // in the third case, which is texel (4, 1).
    const f32 normal[3] = {0.6f, 0, -0.8f};
    for (u32 i = 0; i < std::size(cases); ++i) {
        scene.device->SetTextureStageState(0, D3DTSS_TEXCOORDINDEX, cases[i].source);
        scene.device->SetTextureStageState(0, D3DTSS_TEXTURETRANSFORMFLAGS, cases[i].flags);
        EXPECT_OK(scene.device->SetTransform(D3DTS_TEXTURE0, cases[i].matrix));
        scene.DrawSquare(i * 3, 8, 1, 1, normal, ~0u, 2, cases[i].u, cases[i].v);
    }
    Image image = scene.ReadPixels("camera-space");
    // The position of the fourth square is (0.25, 0, 2): u = (0.25 / 4 + 0.45) / 2, v = -0.6 / 2.
    cases[3].x = u32((0.25 / 4 + 0.45) / 2 * 8);
    cases[3].y = u32((1 - 0.3) * 8);
    // The position of the fifth square is (1, 0, 2). The direction d from the camera is reflected to d - 2 (d . n) n.
    f64 length = std::sqrt(5.0), direction[3] = {1 / length, 0, 2 / length};
    // The product is about -0.447, and the reflected direction is about (0.98, 0, 0.18). With the
    // matrix, this leads to texel (5, 7).
    f64 product = direction[0] * 0.6 - direction[2] * 0.8;
    cases[4].x = u32(((direction[0] - 2 * product * 0.6) * 0.25 + 0.45) * 8);
    // Adding 1 turns a negative v into its wrapped value. The remainder covers a v that isn't
    // negative, which would otherwise give row 8 or more.
    cases[4].y = u32((1 - (direction[2] + 2 * product * 0.8) * 0.3) * 8) % 8;
    // The colours can be compared exactly, because the default filter takes the nearest texel and
    // doesn't mix neighbours.
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(image.GetPixel(i * 3, 8), 0xFF000000 | cases[i].x * 32 << 16 | cases[i].y * 32 << 8) << i;
}

TEST(Direct3D8, FogIncreasesWithDistance) {
    Scene8 scene;
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    scene.device->SetRenderState(D3DRS_FOGENABLE, 1);
    scene.device->SetRenderState(D3DRS_FOGCOLOR, 0x000000FF);
    // Start and end are distances from the camera. At 8, (10 - 8) / (10 - 2) = 0.25 of the red
    // remains, which is 0x40, and the fog adds 0.75 of blue, which is 0xBF.
    scene.device->SetRenderState(D3DRS_FOGSTART, Bits(2));
    scene.device->SetRenderState(D3DRS_FOGEND, Bits(10));
    const f32 normal[3] = {};
    // At a distance of 8 instead of 2, the squares have a quarter of their size.
    scene.DrawSquare(0, 0, 16, 4, normal, 0xFFFF0000, 8);
    scene.device->SetRenderState(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR);
    // After shrinking, the first square covers only row 6, and this one starts at row 8, so they
    // don't overlap.
    scene.DrawSquare(0, 8, 16, 16, normal, 0xFFFF0000, 8);
    Image image = scene.ReadPixels("distance-fog");
    EXPECT_EQ(image.GetPixel(8, 6), 0xFFFF0000) << "no fog without a fog mode";
    EXPECT_TRUE(IsNear(image.GetPixel(8, 8), 0xFF4000BF, 2)) << "at three quarters of the fog's range";
}

TEST(Direct3D8, IdentifiesShadersByNumber) {
    Scene8 scene;
    auto assemble = [](const char* text) {
        std::vector<u32> code;
        std::string error;
        EXPECT_TRUE(GrAsmShader(text, code, error)) << error;
        return code;
    };
    // The registers must match those read by the shader, v0 and v5, and the order and types must
    // match the local Vertex with its 16 bytes.
    const DWORD declaration[] = {D3DVSD_STREAM(0), D3DVSD_REG(0, D3DVSDT_FLOAT3), D3DVSD_REG(5, D3DVSDT_D3DCOLOR),
                                 D3DVSD_END()};
    struct Vertex { f32 x, y, z; D3DCOLOR color; };
    // The corners reach to 3 and -3, so a single triangle covers the whole target.
    const Vertex triangle[] = {{-1, 1, 0, 0xFF808080}, {3, 1, 0, 0xFF808080}, {-1, -3, 0, 0xFF808080}};
    DWORD vertexShader = 0, pixelShader = 0;
    std::vector<u32> vertexCode = assemble("vs_1_1\nmov oPos, v0\nmul oD0, v5, c95");
    std::vector<u32> pixelCode = assemble("ps_1_1\nadd r0, v0, c7");
    EXPECT_OK(scene.device->CreateVertexShader(declaration, vertexCode.data(), &vertexShader, 0));
    EXPECT_OK(scene.device->CreatePixelShader(pixelCode.data(), &pixelShader));
    // The lowest bit tells shader numbers apart from vertex formats, since both are passed to
    // SetVertexShader.
    EXPECT_TRUE(vertexShader & 1);
    EXPECT_NE(pixelShader, 0u);
    // The grey 0x80 times (0.5, 1, 0) gives 0x40, 0x80 and 0, and the pixel shader then adds 0.25
    // or 0x40 to blue. The registers 95 and 7 are the last valid ones.
    const f32 half[4] = {0.5f, 1, 0, 1}, add[4] = {0, 0, 0.25f, 0};
    EXPECT_OK(scene.device->SetVertexShaderConstant(95, half, 1));
    EXPECT_OK(scene.device->SetPixelShaderConstant(7, add, 1));
    EXPECT_EQ(scene.device->SetVertexShaderConstant(96, half, 1), D3DERR_INVALIDCALL);
    // Only one register of data is passed with a count of two, so the range has to be checked
    // before anything is copied.
    EXPECT_EQ(scene.device->SetPixelShaderConstant(7, half, 2), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetVertexShader(vertexShader));
    EXPECT_OK(scene.device->SetPixelShader(pixelShader));
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex)));
    EXPECT_TRUE(IsNear(scene.ReadPixels("numbered-shaders").GetPixel(5, 5), 0xFF408040));

    // Both shaders are still set when they are deleted, which has to remove them from the device
    // as well.
    EXPECT_OK(scene.device->DeleteVertexShader(vertexShader));
    EXPECT_OK(scene.device->DeletePixelShader(pixelShader));
    EXPECT_EQ(scene.device->SetVertexShader(vertexShader), D3DERR_INVALIDCALL);
    EXPECT_EQ(scene.device->SetPixelShader(pixelShader), D3DERR_INVALIDCALL);
    EXPECT_EQ(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex)), D3DERR_INVALIDCALL)
        << "deleting the current shader also unsets the vertex format";
    // Vertex shaders have the input registers 0 to 15, so 16 is the first invalid one.
    const DWORD unknown[] = {D3DVSD_STREAM(0), D3DVSD_REG(16, D3DVSDT_FLOAT3), D3DVSD_END()};
    EXPECT_EQ(scene.device->CreateVertexShader(unknown, vertexCode.data(), &vertexShader, 0), D3DERR_INVALIDCALL);
}

TEST(Direct3D8, SupportsStatesAndTargetsOfVersion8) {
    Scene8 scene;
    scene.device->SetRenderState(D3DRS_LIGHTING, 0);
    DWORD value = 0;
    // Version 8 treats address modes as texture stage states, while version 9 moved them to the
    // samplers. Both kinds must therefore work through the same pair of functions without
    // disturbing each other.
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_ADDRESSU, &value));
    EXPECT_EQ(value, D3DTADDRESS_WRAP);
    EXPECT_OK(scene.device->SetTextureStageState(2, D3DTSS_ADDRESSU, D3DTADDRESS_CLAMP));
    EXPECT_OK(scene.device->SetTextureStageState(2, D3DTSS_COLOROP, D3DTOP_ADD));
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_ADDRESSU, &value));
    EXPECT_EQ(value, D3DTADDRESS_CLAMP);
    EXPECT_OK(scene.device->GetTextureStageState(2, D3DTSS_COLOROP, &value));
    EXPECT_EQ(value, D3DTOP_ADD);

    // A depth bias of 16 steps draws a surface over another one with the same depth.
    const f32 normal[3] = {};
    // With this comparison, an equal depth loses. The first green square must stay invisible over
    // the red one, and only the one drawn with a bias appears.
    scene.device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
    EXPECT_OK(scene.device->SetTransform(D3DTS_PROJECTION, &Projection));
    scene.DrawSquare(0, 0, 8, 8, normal, 0xFFFF0000);
    scene.DrawSquare(0, 0, 4, 8, normal, 0xFF00FF00);
    scene.device->SetRenderState(D3DRS_ZBIAS, 16);
    scene.DrawSquare(4, 0, 4, 8, normal, 0xFF00FF00);

    // Copy the back buffer to a texture, then draw into the texture.
    Held<IDirect3DTexture8> texture;
    Held<IDirect3DSurface8> surface, back, target, depth;
    EXPECT_OK(scene.device->CreateTexture(16, 16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          texture.Out()));
    EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetRenderTarget(back.Out()));
    // The depth surface is fetched before the target changes, because the next SetRenderTarget
    // removes it from the device and it has to be put back later.
    EXPECT_OK(scene.device->GetDepthStencilSurface(depth.Out()));
    EXPECT_OK(scene.device->CopyRects(back, nullptr, 0, surface, nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(surface, nullptr));
    EXPECT_OK(scene.device->GetRenderTarget(target.Out()));
    EXPECT_EQ(target.object, surface.object);
    scene.DrawSquare(8, 0, 8, 8, normal, 0xFF0000FF);
    // The picture travels to the texture and back, so the red and green pixels checked below have
    // survived two copies, and the blue one was drawn in between.
    EXPECT_OK(scene.device->CopyRects(surface, nullptr, 0, back, nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(back, depth));
    D3DSURFACE_DESC8 desc;
    EXPECT_OK(depth->GetDesc(&desc));
    // The version 8 description contains the size in bytes. With 24 bits of depth and 8 of
    // stencil, a pixel takes 4 bytes.
    EXPECT_EQ(desc.Size, 16u * 16 * 4);
    EXPECT_OK(scene.device->ValidateDevice(&value));
    EXPECT_EQ(value, 1u);

    Image image = scene.ReadPixels("version-8");
    EXPECT_EQ(image.GetPixel(2, 2), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(6, 2), 0xFF00FF00);
    EXPECT_EQ(image.GetPixel(10, 2), 0xFF0000FF);
    D3DCAPS8 caps;
    EXPECT_OK(scene.direct3d->GetDeviceCaps(0, D3DDEVTYPE_HAL, &caps));
    EXPECT_EQ(caps.Caps2, 0x000A0000u);
    EXPECT_EQ(caps.VertexProcessingCaps, 0x3Bu);
    EXPECT_GT(scene.direct3d->GetAdapterModeCount(0), 0u);
}
