/*
 * Sets up a Direct3D 9 device for a test, draws simple shapes with it and copies the result back
 * into memory as an image. The constructor creates a window, a device and a cleared back buffer;
 * tests then set states, shaders and textures directly on the public device and draw through the
 * helpers. Both quad helpers end in the same triangle routine, which takes the vertex format from
 * the vertex type. A failed call is recorded as a test failure and execution goes on. The OpenGL
 * error count taken at construction is compared again at destruction, so an unexpected error fails
 * the test even if the pixels are right.
 */
#pragma once
#include "Engine/Graphics/GrAsm.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostWindow.h"
#include "Tests/Host/Direct3D/Pixels.h"

#include <cstring>

// A vertex whose position is in pixels of the render target.
struct ScreenVertex {
    // The members follow the order that Format prescribes: position, rhw, colour, texture
    // coordinates. Vertices are passed as raw memory, so a new member needs a matching flag.
    f32 x, y, z = 0.5f, rhw = 1;
    D3DCOLOR color = 0xFFFFFFFF;
    f32 u = 0, v = 0;
    static constexpr DWORD Format = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

// A vertex for vertex shaders.
struct SpaceVertex {
    // Unlike ScreenVertex there is no rhw, so positions go through the vertex shader or the fixed
    // transformation.
    f32 x, y, z = 0.5f;
    D3DCOLOR color = 0xFFFFFFFF;
    f32 u = 0, v = 0;
    static constexpr DWORD Format = D3DFVF_XYZ | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

// A device with a hidden window, and a back buffer of the given size.
class Scene {
public:
    explicit Scene(u32 width = 16, u32 height = 16, u32 samples = 0) {
        UseBuildCache();
        // Counted before the window and the device exist, so that errors during their creation are
        // noticed too.
        m_errors = GlErrorCount();
        window = HostWindowCreate({"Scene", u"Scene", {0, 0, 64, 64}, HostStyleFrame | HostStyleGpu, nullptr, nullptr});
        // The values are in the order of the structure's members. The two ones select windowed
        // mode and an automatic depth buffer, which the clears below rely on.
        setup = {width,
                 height,
                 D3DFMT_A8R8G8B8,
                 0,
                 samples,
                 0,
                 D3DSWAPEFFECT_DISCARD,
                 window,
                 1,
                 1,
                 D3DFMT_D24S8,
                 0,
                 0,
                 D3DPRESENT_INTERVAL_IMMEDIATE};
        direct3d = Direct3DCreate9(D3D_SDK_VERSION);
        EXPECT_NE(direct3d.object, nullptr);
        EXPECT_OK(direct3d->CreateDevice(0, D3DDEVTYPE_HAL, window, D3DCREATE_HARDWARE_VERTEXPROCESSING, &setup,
                                         device.Out()));
        // Lighting is on by default and would replace the vertex colours of untransformed
        // vertices, which have no normals here.
        device->SetRenderState(D3DRS_LIGHTING, 0);
        device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);
    }
    ~Scene() {
        // The device goes before the window it draws to. The errors are compared last, which
        // includes those raised by the cleanup.
        device = nullptr;
        HostWindowDestroy(window);
        EXPECT_EQ(GlErrorCount(), m_errors);
    }

    // Any other OpenGL error fails the test.
    void AcceptPreviousErrors() { m_errors = GlErrorCount(); }

    void Clear(D3DCOLOR color) {
        EXPECT_OK(device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, color, 1, 0));
    }

    // Draws two clockwise triangles.
    void DrawQuad(f32 x0, f32 y0, f32 x1, f32 y1, D3DCOLOR color = 0xFFFFFFFF, f32 z = 0.5f, f32 u0 = 0, f32 v0 = 0,
                  f32 u1 = 1, f32 v1 = 1) {
        // The corners run clockwise from the top left, with y pointing down. This order survives
        // the default culling, which removes counterclockwise triangles.
        const ScreenVertex a = {x0, y0, z, 1, color, u0, v0}, b = {x1, y0, z, 1, color, u1, v0};
        const ScreenVertex c = {x1, y1, z, 1, color, u1, v1}, d = {x0, y1, z, 1, color, u0, v1};
        DrawTriangles<ScreenVertex>({a, b, c, a, c, d});
    }

    template <typename Vertex>
    void DrawTriangles(const std::vector<Vertex>& vertices) {
        // The stride is sizeof(Vertex), so Format must describe the whole structure. Vertices
        // beyond a multiple of 3 are not drawn.
        EXPECT_OK(device->SetFVF(Vertex::Format));
        EXPECT_OK(
            device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, u32(vertices.size() / 3), vertices.data(), sizeof(Vertex)));
    }

    // Covers the whole render target, for vertex shaders that don't transform positions.
    void FillTarget(D3DCOLOR color = 0xFFFFFFFF, f32 z = 0.5f) {
        // Positions are in clip space, where y points up, so v = 0 is at y = 1. The quad fills the
        // current viewport: with a viewport of one pixel, just that pixel changes.
        const SpaceVertex a = {-1, 1, z, color, 0, 0}, b = {1, 1, z, color, 1, 0};
        const SpaceVertex c = {1, -1, z, color, 1, 1}, d = {-1, -1, z, color, 0, 1};
        DrawTriangles<SpaceVertex>({a, b, c, a, c, d});
    }

    static std::vector<DWORD> Assemble(const std::string& text) {
        std::vector<DWORD> code;
        std::string error;
        EXPECT_TRUE(GrAsmShader(text.c_str(), code, error)) << error;
        return code;
    }
    Held<IDirect3DVertexShader9> CreateVertexShader(const std::string& text) {
        Held<IDirect3DVertexShader9> shader;
        // The assembled code is a temporary that lives until the call has returned.
        EXPECT_OK(device->CreateVertexShader(Assemble(text).data(), shader.Out())) << text;
        return shader;
    }
    Held<IDirect3DPixelShader9> CreatePixelShader(const std::string& text) {
        Held<IDirect3DPixelShader9> shader;
        EXPECT_OK(device->CreatePixelShader(Assemble(text).data(), shader.Out())) << text;
        return shader;
    }

    // `pixels` contains the levels one after another.
    Held<IDirect3DTexture9> CreateTexture(u32 width, u32 height, D3DFORMAT format, const void* pixels, size_t bytes,
                                          u32 levels = 1) {
        Held<IDirect3DTexture9> texture;
        EXPECT_OK(device->CreateTexture(width, height, levels, 0, format, D3DPOOL_MANAGED, texture.Out(), nullptr));
        // The loop runs over the given count, so a count of 0, with which Direct3D creates all
        // levels, would leave them unfilled.
        for (u32 level = 0; level < levels; ++level) {
            D3DLOCKED_RECT locked;
            EXPECT_OK(texture->LockRect(level, &locked, nullptr, 0));
            // The DXT formats are four-character codes, which are far larger than the numbers of
            // the plain formats. They store rows of 4x4 blocks: a level 16 pixels high has 4 rows,
            // and one 2 pixels high still has 1.
            bool isCompressed = format >= D3DFMT_DXT1;
            size_t size = size_t(locked.Pitch) * std::max((height >> level) / (isCompressed ? 4 : 1), 1u);
            EXPECT_LE(size, bytes);
            // If the source is too short, the check above fails and the copy stops at its end.
            // Source rows need the same pitch as the locked level.
            memcpy(locked.pBits, pixels, std::min(size, bytes));
            pixels = static_cast<const u8*>(pixels) + size;
            bytes -= std::min(size, bytes);
            EXPECT_OK(texture->UnlockRect(level));
        }
        return texture;
    }
    Held<IDirect3DTexture9> CreateTexture(u32 width, u32 height, const std::vector<u32>& pixels, u32 levels = 1) {
        return CreateTexture(width, height, D3DFMT_A8R8G8B8, pixels.data(), pixels.size() * 4, levels);
    }

    Image ReadPixels(IDirect3DSurface9* surface) {
        // GetRenderTargetData needs a surface in system memory with the same size and format as
        // the source.
        D3DSURFACE_DESC desc = {};
        EXPECT_OK(surface->GetDesc(&desc));
        Held<IDirect3DSurface9> memorySurface;
        EXPECT_OK(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format, D3DPOOL_SYSTEMMEM,
                                                      memorySurface.Out(), nullptr));
        EXPECT_OK(device->GetRenderTargetData(surface, memorySurface));
        D3DLOCKED_RECT locked;
        EXPECT_OK(memorySurface->LockRect(&locked, nullptr, D3DLOCK_READONLY));
        // The rows are copied as one block, which presumes 4 bytes per pixel and no padding
        // between rows.
        Image image = {desc.Width, desc.Height, std::vector<u32>(desc.Width * desc.Height)};
        memcpy(image.pixels.data(), locked.pBits, image.pixels.size() * 4);
        return image;
    }
    // Returns the content of the back buffer. If there is a name, the image is also saved in the build folder.
    Image ReadPixels(const char* name = nullptr) {
        Held<IDirect3DSurface9> surface;
        EXPECT_OK(device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, surface.Out()));
        Image image = ReadPixels(surface);
        if (name)
            image.Save(name);
        return image;
    }

    HostWindow* window;
    D3DPRESENT_PARAMETERS setup;
    Held<IDirect3D9> direct3d;
    Held<IDirect3DDevice9> device;

private:
    // The error count that the destructor expects to find again.
    u32 m_errors;
};
