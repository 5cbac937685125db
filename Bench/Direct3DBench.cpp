#include "Bench/Compare.h"
#include "Bench/PlainGl.h"
#include "Engine/Graphics/GrAsm.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInternal.h"
#include "Host/HostWindow.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

// A frame of 5,000 small draws through Direct3D, and the same draws written directly in OpenGL as its own programmer
// would. The two take turns frame by frame, so that a busy machine slows both.

namespace {

constexpr u32 Width = 1024, Height = 768, IsDrawn = 5000, Textures = 16, TextureEdge = 64;

struct Vertex { f32 x, y, z, u, v; };
constexpr Vertex VERTICES[] = {{-1, 1, 0, 0, 0}, {1, 1, 0, 1, 0}, {1, -1, 0, 1, 1}, {-1, -1, 0, 0, 1}};
constexpr u16 INDICES[] = {0, 1, 2, 0, 2, 3};

// What each draw sends: a matrix and a colour
struct Constants { f32 matrix[4][4]; f32 colour[4]; };

// Quads of 8 x 8 pixels all over the target. Every frame moves them, so nothing stays the same.
Constants ConstantsOf(u32 draw, u32 frame) {
    f32 x = f32(draw * 971 % IsDrawn) / IsDrawn * 2 - 1,
        y = f32((draw * 3037 / 50 + frame) % IsDrawn) / IsDrawn * 2 - 1;
    return {{{8.0f / Width, 0, 0, x}, {0, 8.0f / Height, 0, y}, {0, 0, 1, f32(draw % 100) / 100}, {0, 0, 0, 1}},
            {f32(draw % 7) / 7, f32(draw % 5) / 5, 1, 0.75f}};
}

struct Material { bool blends, adds, tests; };
constexpr Material MATERIALS[] = {
    {false, false, false}, {true, false, false}, {false, false, true}, {true, true, false}};
const Material& MaterialOf(u32 draw) { return MATERIALS[draw / 4 % 4]; }
u32 TextureOf(u32 draw) { return draw * 7 % Textures; }

std::vector<u32> PixelsOf(u32 texture) {
    std::vector<u32> pixels(TextureEdge * TextureEdge);
    for (u32 i = 0; i < pixels.size(); ++i)
        pixels[i] = (i * 37 + texture * 11) % 256 << 24 | (texture * 15) << 16 | (i % 64 * 4) << 8 | i / 64 * 4;
    return pixels;
}

void Check(HRESULT result) {
    if (FAILED(result))
        FATAL("Direct3D doesn't start here");
}

// Draws pictures of a size of their own, and shows them on a window.
class Device {
public:
    Device(u32 width, u32 height, const HostRect& client) {
        m_window = HostWindowCreate({"Bench", u"Bench", client, HostStyleFrame | HostStyleGpu, nullptr, nullptr});
        D3DPRESENT_PARAMETERS setup = {width, height, D3DFMT_X8R8G8B8, 0, 0, 0, D3DSWAPEFFECT_DISCARD, m_window, 1, 1,
                                       D3DFMT_D24S8, 0, 0, D3DPRESENT_INTERVAL_IMMEDIATE};
        m_direct3d = Direct3DCreate9(D3D_SDK_VERSION);
        Check(m_direct3d ? m_direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window, 0, &setup, &m_device) : E_FAIL);
    }
    Device(const Device&) = delete;
    ~Device() {
        m_device->Release();
        m_direct3d->Release();
        HostWindowDestroy(m_window);
    }
    IDirect3DDevice9* operator->() const { return m_device; }

private:
    HostWindow* m_window = nullptr;
    IDirect3D9* m_direct3d = nullptr;
    IDirect3DDevice9* m_device = nullptr;
};

class ThroughDirect3D {
public:
    ThroughDirect3D() {
        Check(m_device->CreateVertexBuffer(sizeof VERTICES, 0, 0, D3DPOOL_MANAGED, &m_vertices, nullptr));
        Check(m_device->CreateIndexBuffer(sizeof INDICES, 0, D3DFMT_INDEX16, D3DPOOL_MANAGED, &m_indices, nullptr));
        Write(*m_vertices, VERTICES, sizeof VERTICES);
        Write(*m_indices, INDICES, sizeof INDICES);
        for (u32 i = 0; i < Textures; ++i) {
            Check(m_device->CreateTexture(TextureEdge, TextureEdge, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED,
                                          &m_textures[i], nullptr));
            D3DLOCKED_RECT locked;
            Check(m_textures[i]->LockRect(0, &locked, nullptr, 0));
            memcpy(locked.pBits, PixelsOf(i).data(), TextureEdge * TextureEdge * 4);
            m_textures[i]->UnlockRect(0);
        }
        std::vector<u32> code;
        std::string error;
        GrAsmShader("vs_1_1\ndcl_position v0\ndcl_texcoord v1\nm4x4 oPos, v0, c0\nmov oD0, c4\nmov oT0, v1", code,
                    error);
        Check(m_device->CreateVertexShader(code.data(), &m_vertexShader));
        GrAsmShader("ps_1_1\ntex t0\nmul r0, t0, v0", code, error);
        Check(m_device->CreatePixelShader(code.data(), &m_pixelShader));
    }

    ~ThroughDirect3D() {
        for (IDirect3DTexture9* texture : m_textures)
            texture->Release();
        m_vertexShader->Release();
        m_pixelShader->Release();
        m_vertices->Release();
        m_indices->Release();
    }

    void Frame(u32 frame) {
        m_device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        m_device->SetRenderState(D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL);
        m_device->SetRenderState(D3DRS_ALPHAREF, 128);
        m_device->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
        m_device->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
        m_device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF000000, 1, 0);
        m_device->SetVertexShader(m_vertexShader);
        m_device->SetPixelShader(m_pixelShader);
        m_device->SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
        m_device->SetStreamSource(0, m_vertices, 0, sizeof(Vertex));
        m_device->SetIndices(m_indices);
        const Material* last = nullptr;
        for (u32 i = 0; i < IsDrawn; ++i) {
            const Material& material = MaterialOf(i);
            if (&material != last) {
                m_device->SetRenderState(D3DRS_ALPHABLENDENABLE, material.blends);
                m_device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
                m_device->SetRenderState(D3DRS_DESTBLEND, material.adds ? D3DBLEND_ONE : D3DBLEND_INVSRCALPHA);
                m_device->SetRenderState(D3DRS_ZWRITEENABLE, !material.blends);
                m_device->SetRenderState(D3DRS_ALPHATESTENABLE, material.tests);
                last = &material;
            }
            Constants constants = ConstantsOf(i, frame);
            m_device->SetVertexShaderConstantF(0, constants.matrix[0], 5);
            m_device->SetTexture(0, m_textures[TextureOf(i)]);
            m_device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 2);
        }
    }

private:
    template <typename Buffer>
    static void Write(Buffer& buffer, const void* data, u32 bytes) {
        void* to = nullptr;
        Check(buffer.Lock(0, 0, &to, 0));
        memcpy(to, data, bytes);
        buffer.Unlock();
    }

    Device m_device{Width, Height, {0, 0, 64, 64}};
    IDirect3DVertexBuffer9* m_vertices = nullptr;
    IDirect3DIndexBuffer9* m_indices = nullptr;
    IDirect3DTexture9* m_textures[Textures] = {};
    IDirect3DVertexShader9* m_vertexShader = nullptr;
    IDirect3DPixelShader9* m_pixelShader = nullptr;
};

class DirectlyInOpenGl {
public:
    DirectlyInOpenGl() : m_context(PlainGlContext(Width, Height)) {
        GLuint buffers[2], array;
        gl.GenVertexArrays(1, &array);
        gl.BindVertexArray(array);
        gl.GenBuffers(2, buffers);
        gl.BindBuffer(GL_ARRAY_BUFFER, buffers[0]);
        gl.BufferData(GL_ARRAY_BUFFER, sizeof VERTICES, VERTICES, GL_STATIC_DRAW);
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
        gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof INDICES, INDICES, GL_STATIC_DRAW);
        gl.EnableVertexAttribArray(0);
        gl.EnableVertexAttribArray(1);
        gl.VertexAttribPointer(0, 3, GL_FLOAT, 0, sizeof(Vertex), nullptr);
        gl.VertexAttribPointer(1, 2, GL_FLOAT, 0, sizeof(Vertex), reinterpret_cast<const void*>(offsetof(Vertex, u)));
        for (u32 i = 0; i < Textures; ++i)
            m_textures[i] = PlainGlTexture(TextureEdge, PixelsOf(i));
        for (bool tests : {false, true})
            m_programs[tests] = MakeProgram(tests);
    }
    ~DirectlyInOpenGl() { SDL_GL_DeleteContext(m_context); }

    SDL_GLContext Context() const { return m_context; }

    void Frame(u32 frame) {
        gl.DepthMask(1);
        gl.ClearColor(0, 0, 0, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        const Material* last = nullptr;
        const Program* program = nullptr;
        for (u32 i = 0; i < IsDrawn; ++i) {
            const Material& material = MaterialOf(i);
            if (&material != last) {
                if (material.blends)
                    gl.Enable(GL_BLEND);
                else
                    gl.Disable(GL_BLEND);
                gl.BlendFunc(GL_SRC_ALPHA, material.adds ? GL_ONE : GL_ONE_MINUS_SRC_ALPHA);
                gl.DepthMask(!material.blends);
                program = &m_programs[material.tests];
                gl.UseProgram(program->name);
                last = &material;
            }
            Constants constants = ConstantsOf(i, frame);
            gl.Uniform4fv(program->constants, 5, constants.matrix[0]);
            gl.BindTexture(GL_TEXTURE_2D, m_textures[TextureOf(i)]);
            gl.DrawElementsBaseVertex(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr, 0);
        }
    }

private:
    struct Program { GLuint name; GLint constants; };

    static Program MakeProgram(bool tests) {
        const char* vertex =
            "#version 330 core\nlayout(location = 0) in vec4 position;\nlayout(location = 1) in vec2 coordinate;\n"
            "uniform vec4 c[5];\nout vec4 colour;\nout vec2 at;\nvoid main() {\n"
            "    vec4 p = position;\n"
            "    gl_Position = vec4(dot(c[0], p), -dot(c[1], p), dot(c[2], p), dot(c[3], p));\n"
            "    colour = c[4];\n    at = coordinate;\n}\n";
        const char* fragment = tests
            ? "#version 330 core\nuniform sampler2D picture;\nin vec4 colour;\nin vec2 at;\nout vec4 result;\n"
              "void main() {\n    result = texture(picture, at) * colour;\n"
              "    if (result.a < 0.5)\n        discard;\n}\n"
            : "#version 330 core\nuniform sampler2D picture;\nin vec4 colour;\nin vec2 at;\nout vec4 result;\n"
              "void main() {\n    result = texture(picture, at) * colour;\n}\n";
        GLuint name = PlainGlProgram(vertex, fragment);
        return {name, gl.GetUniformLocation(name, "c")};
    }

    SDL_GLContext m_context;
    GLuint m_textures[Textures];
    Program m_programs[2];
};

f64 Median(std::vector<f64> values) {
    std::nth_element(values.begin(), values.begin() + ptrdiff_t(values.size() / 2), values.end());
    return values[values.size() / 2];
}

} // namespace

static void Direct3DSmallDraws(benchmark::State& state) {
    ThroughDirect3D direct3d;
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    DirectlyInOpenGl openGl;
    auto time = [](auto&& frame) {
        auto start = std::chrono::steady_clock::now();
        frame();
        gl.Finish();
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    std::vector<f64> ours, theirs;
    u32 frame = 0;
    for (auto _ : state) {
        SDL_GL_MakeCurrent(window, openGl.Context());
        theirs.push_back(time([&] { openGl.Frame(frame); }));
        SDL_GL_MakeCurrent(window, context);
        ours.push_back(time([&] { direct3d.Frame(frame); }));
        state.SetIterationTime(ours.back());
        ++frame;
    }
    state.counters["ms"] = Median(ours) * 1000;
    state.counters["theirs ms"] = Median(theirs) * 1000;
    state.counters["ratio"] = Median(ours) / Median(theirs);
}
BENCHMARK(Direct3DSmallDraws)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(5);

// A picture that is smaller than the screen, as it is at first without a card: presented, and copied by OpenGL itself
static void Direct3DScalesPictures(benchmark::State& state) {
    constexpr GLint width = 1280, height = 720, screenWidth = 1920, screenHeight = 1080;
    Device device(width, height, {0, 0, screenWidth, screenHeight});
    device->Present(nullptr, nullptr, nullptr, nullptr);
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext(), other = PlainGlContext(width, height);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    const auto copy = [&] {
        SDL_GL_MakeCurrent(window, other);
        gl.BlitFramebuffer(0, 0, width, height, 0, screenHeight, screenWidth, 0, GL_COLOR_BUFFER_BIT, GL_LINEAR);
        SDL_GL_SwapWindow(window);
        gl.Finish();
    };
    const auto present = [&] {
        SDL_GL_MakeCurrent(window, context);
        device->Present(nullptr, nullptr, nullptr, nullptr);
        gl.Finish();
    };
    BenchCompare(state, present, copy);
    if (HostD3dIsSoftware())                         // to a card it is all the same
        state.counters["of a copy"] = state.counters["ratio"];
    SDL_GL_MakeCurrent(window, context);
    SDL_GL_DeleteContext(other);
}
BENCHMARK(Direct3DScalesPictures)->UseManualTime()->Unit(benchmark::kMicrosecond)->MinTime(2);
