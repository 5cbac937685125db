/*
 * Measures the Direct3D layer against hand-written OpenGL, once for many small draws and once for
 * scaling a finished frame to the window. Direct3DScene and PlainGlScene take their geometry,
 * constants, materials and textures from the same helpers, so that both draw the same work for a
 * given frame number. Each side has its own OpenGL context, and the right one must be current
 * before its code runs. Device owns the window and the Direct3D objects, and its context is the
 * one that is current after its creation.
 */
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

// Draws frames with 5,000 small quads through Direct3D, and the same quads directly with OpenGL, as an OpenGL
// programmer would. The two alternate frame by frame, so that a busy machine slows down both.

namespace {

constexpr u32 WIDTH = 1024, HEIGHT = 768, DRAW_COUNT = 5000, TEXTURE_COUNT = 16, TEXTURE_WIDTH = 64;

// The order of the fields is fixed by D3DFVF_XYZ | D3DFVF_TEX1 and by the attribute offsets in
// PlainGlScene: position at byte 0, texture coordinates at byte 12, 20 bytes in total.
struct Vertex { f32 x, y, z, u, v; };
constexpr Vertex VERTICES[] = {{-1, 1, 0, 0, 0}, {1, 1, 0, 1, 0}, {1, -1, 0, 1, 1}, {-1, -1, 0, 0, 1}};
constexpr u16 INDICES[] = {0, 1, 2, 0, 2, 3};

// The shader constants of a draw.
struct Constants { f32 matrix[4][4]; f32 color[4]; };

// Returns the constants for a quad of 8 x 8 pixels somewhere on the render target. They are different in every frame.
Constants GetConstants(u32 draw, u32 frame) {
    // 971 has no common factor with 5,000, so each draw of a frame gets a different x. Draw 1 has
    // x = 971 / 5000 * 2 - 1 = -0.6116. In frame 0 its y is 60 / 5000 * 2 - 1 = -0.976, as 3037 /
    // 50 is an integer division. Each frame moves the quads by 0.0004, about 0.15 pixels, and the
    // modulo brings them back to the other edge.
    f32 x = f32(draw * 971 % DRAW_COUNT) / DRAW_COUNT * 2 - 1,
        y = f32((draw * 3037 / 50 + frame) % DRAW_COUNT) / DRAW_COUNT * 2 - 1;
    // The shaders multiply each row with the position, so the offsets are in the last column. The
    // quad is 2 units wide, and 2 * 8 / 1024 of the 2 units across the target are 8 pixels. The
    // depth is between 0 and 0.99, which lies within the clip range of both APIs.
    return {{{8.0f / WIDTH, 0, 0, x}, {0, 8.0f / HEIGHT, 0, y}, {0, 0, 1, f32(draw % 100) / 100}, {0, 0, 0, 1}},
            {f32(draw % 7) / 7, f32(draw % 5) / 5, 1, 0.75f}};
}

struct Material { bool isBlended, isAdditive, hasAlphaTest; };
constexpr Material MATERIALS[] = {
    {false, false, false}, {true, false, false}, {false, false, true}, {true, true, false}};
// Four draws in a row share a material, so a frame has 1,250 material changes. Returning a
// reference lets the scenes detect a change by comparing addresses.
const Material& GetMaterial(u32 draw) { return MATERIALS[draw / 4 % 4]; }
// Since 7 and 16 have no common factor, 16 successive draws use all textures (0, 7, 14, 5 and so
// on), and the texture changes with each draw.
u32 GetTextureIndex(u32 draw) { return draw * 7 % TEXTURE_COUNT; }

std::vector<u32> MakePixels(u32 texture) {
    std::vector<u32> pixels(TEXTURE_WIDTH * TEXTURE_WIDTH);
    // The alpha values are spread over 0 to 255, so the alpha test keeps some pixels of a quad and
    // rejects others. Red depends on the texture, green on the column and blue on the row.
    for (u32 i = 0; i < pixels.size(); ++i)
        pixels[i] = (i * 37 + texture * 11) % 256 << 24 | (texture * 15) << 16 | (i % 64 * 4) << 8 | i / 64 * 4;
    return pixels;
}

// Ends the process on failure, so the code after a checked call can use the created object without
// testing it.
void Check(HRESULT result) {
    if (FAILED(result))
        FATAL("Direct3D can't be used on this machine");
}

// A Direct3D device and its window. The size of the back buffer can differ from the window's.
class Device {
public:
    Device(u32 width, u32 height, const HostRect& client) {
        m_window = HostWindowCreate({"Bench", u"Bench", client, HostStyleFrame | HostStyleGpu, nullptr, nullptr});
        // The immediate interval keeps Present from waiting for the screen's refresh, which would
        // otherwise hide its cost.
        D3DPRESENT_PARAMETERS parameters = {width, height, D3DFMT_X8R8G8B8, 0, 0, 0, D3DSWAPEFFECT_DISCARD, m_window,
                                            1, 1, D3DFMT_D24S8, 0, 0, D3DPRESENT_INTERVAL_IMMEDIATE};
        m_direct3d = Direct3DCreate9(D3D_SDK_VERSION);
        // Without a Direct3D object there is nothing to call, so E_FAIL takes the place of
        // CreateDevice's result.
        Check(m_direct3d ? m_direct3d->CreateDevice(0, D3DDEVTYPE_HAL, m_window, 0, &parameters, &m_device) : E_FAIL);
    }
    // A copy would release the same objects and destroy the same window a second time.
    Device(const Device&) = delete;
    ~Device() {
        // The device draws into the window, so the window goes last.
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

class Direct3DScene {
public:
    Direct3DScene() {
        Check(m_device->CreateVertexBuffer(sizeof VERTICES, 0, 0, D3DPOOL_MANAGED, &m_vertices, nullptr));
        Check(m_device->CreateIndexBuffer(sizeof INDICES, 0, D3DFMT_INDEX16, D3DPOOL_MANAGED, &m_indices, nullptr));
        FillBuffer(*m_vertices, VERTICES, sizeof VERTICES);
        FillBuffer(*m_indices, INDICES, sizeof INDICES);
        for (u32 i = 0; i < TEXTURE_COUNT; ++i) {
            Check(m_device->CreateTexture(TEXTURE_WIDTH, TEXTURE_WIDTH, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED,
                                          &m_textures[i], nullptr));
            D3DLOCKED_RECT locked;
            Check(m_textures[i]->LockRect(0, &locked, nullptr, 0));
            // All rows are copied at once, which relies on a pitch of exactly 64 * 4 = 256 bytes.
            memcpy(locked.pBits, MakePixels(i).data(), TEXTURE_WIDTH * TEXTURE_WIDTH * 4);
            m_textures[i]->UnlockRect(0);
        }
        std::vector<u32> code;
        std::string error;
        // m4x4 reads the matrix from c0 to c3, and c4 is the colour. This must match the order of
        // Constants, which DrawFrame uploads as one range.
        GrAsmShader("vs_1_1\ndcl_position v0\ndcl_texcoord v1\nm4x4 oPos, v0, c0\nmov oD0, c4\nmov oT0, v1", code,
                    error);
        Check(m_device->CreateVertexShader(code.data(), &m_vertexShader));
        GrAsmShader("ps_1_1\ntex t0\nmul r0, t0, v0", code, error);
        Check(m_device->CreatePixelShader(code.data(), &m_pixelShader));
    }

    ~Direct3DScene() {
        // The destructor's body runs before m_device is destroyed, so these are released while the
        // device still exists.
        for (IDirect3DTexture9* texture : m_textures)
            texture->Release();
        m_vertexShader->Release();
        m_pixelShader->Release();
        m_vertices->Release();
        m_indices->Release();
    }

    void DrawFrame(u32 frame) {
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
        // Null differs from every material's address, so the first draw of a frame always sets the
        // states.
        const Material* previousMaterial = nullptr;
        for (u32 i = 0; i < DRAW_COUNT; ++i) {
            const Material& material = GetMaterial(i);
            if (&material != previousMaterial) {
                m_device->SetRenderState(D3DRS_ALPHABLENDENABLE, material.isBlended);
                m_device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
                m_device->SetRenderState(D3DRS_DESTBLEND, material.isAdditive ? D3DBLEND_ONE : D3DBLEND_INVSRCALPHA);
                // Blended quads are still tested against the depth buffer, but don't hide what is
                // drawn behind them later.
                m_device->SetRenderState(D3DRS_ZWRITEENABLE, !material.isBlended);
                m_device->SetRenderState(D3DRS_ALPHATESTENABLE, material.hasAlphaTest);
                previousMaterial = &material;
            }
            Constants constants = GetConstants(i, frame);
            // Five registers are 20 floats: the 16 of the matrix, and the 4 of the color that
            // directly follows it in Constants.
            m_device->SetVertexShaderConstantF(0, constants.matrix[0], 5);    // the matrix and the colour
            m_device->SetTexture(0, m_textures[GetTextureIndex(i)]);
            m_device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 2);
        }
    }

private:
    template <typename Buffer>
    static void FillBuffer(Buffer& buffer, const void* data, u32 bytes) {
        void* target = nullptr;
        Check(buffer.Lock(0, 0, &target, 0));
        memcpy(target, data, bytes);
        buffer.Unlock();
    }

    // Declared first, so it exists before the resources are created from it. The window can be
    // tiny because this scene is never presented; the quads go to the 1024 x 768 back buffer.
    Device m_device{WIDTH, HEIGHT, {0, 0, 64, 64}};
    IDirect3DVertexBuffer9* m_vertices = nullptr;
    IDirect3DIndexBuffer9* m_indices = nullptr;
    IDirect3DTexture9* m_textures[TEXTURE_COUNT] = {};
    IDirect3DVertexShader9* m_vertexShader = nullptr;
    IDirect3DPixelShader9* m_pixelShader = nullptr;
};

class PlainGlScene {
public:
    PlainGlScene() : m_context(PlainGlCreateContext(WIDTH, HEIGHT)) {
        GLuint buffers[2], array;
        gl.GenVertexArrays(1, &array);
        // The vertex array must be bound first, because it records the index buffer and the
        // attribute pointers set below. It stays bound, so DrawFrame doesn't need to set up any
        // geometry.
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
        for (u32 i = 0; i < TEXTURE_COUNT; ++i)
            m_textures[i] = PlainGlCreateTexture(TEXTURE_WIDTH, MakePixels(i));
        // The flag is also the index: program 0 draws without the alpha test, program 1 with it.
        for (bool hasAlphaTest : {false, true})
            m_programs[hasAlphaTest] = CreateProgram(hasAlphaTest);
    }
    ~PlainGlScene() { SDL_GL_DeleteContext(m_context); }

    SDL_GLContext GetContext() const { return m_context; }

    void DrawFrame(u32 frame) {
        // glClear respects the depth mask. The last draw of a frame, 4999, has material 4999 / 4 %
        // 4 = 1, which is blended and leaves the mask off, so without this line the next frame
        // would keep the old depth values.
        gl.DepthMask(1);
        gl.ClearColor(0, 0, 0, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        const Material* previousMaterial = nullptr;
        const Program* program = nullptr;
        for (u32 i = 0; i < DRAW_COUNT; ++i) {
            const Material& material = GetMaterial(i);
            if (&material != previousMaterial) {
                if (material.isBlended)
                    gl.Enable(GL_BLEND);
                else
                    gl.Disable(GL_BLEND);
                gl.BlendFunc(GL_SRC_ALPHA, material.isAdditive ? GL_ONE : GL_ONE_MINUS_SRC_ALPHA);
                gl.DepthMask(!material.isBlended);
                // Set on the first draw at the latest, since previousMaterial starts as null. The
                // uniform upload below depends on it.
                program = &m_programs[material.hasAlphaTest];
                gl.UseProgram(program->name);
                previousMaterial = &material;
            }
            Constants constants = GetConstants(i, frame);
            // Uniform values belong to a program, so they must be uploaded after the switch to it.
            gl.Uniform4fv(program->constantsUniform, 5, constants.matrix[0]);    // the matrix and the colour
            gl.BindTexture(GL_TEXTURE_2D, m_textures[GetTextureIndex(i)]);
            gl.DrawElementsBaseVertex(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr, 0);
        }
    }

private:
    struct Program { GLuint name; GLint constantsUniform; };

    static Program CreateProgram(bool hasAlphaTest) {
        // The negated y puts the top of the picture into the first row of the frame, as in
        // Direct3D, because OpenGL's rows start at the bottom.
        constexpr const char* vertexShader = R"(#version 330 core
            layout(location = 0) in vec4 position;
            layout(location = 1) in vec2 textureCoordinate;
            uniform vec4 constants[5];
            out vec4 diffuse;
            out vec2 coordinate;
            void main() {
                gl_Position = vec4(dot(constants[0], position), -dot(constants[1], position),
                                   dot(constants[2], position), dot(constants[3], position));
                diffuse = constants[4];
                coordinate = textureCoordinate;
            })";
        constexpr const char* plainFragmentShader = R"(#version 330 core
            uniform sampler2D image;
            in vec4 diffuse;
            in vec2 coordinate;
            out vec4 color;
            void main() {
                color = texture(image, coordinate) * diffuse;
            })";
        // The core profile has no fixed alpha test, so the shader discards the pixels itself. Only
        // the materials that need it use this variant, as discard can prevent early depth writes.
        constexpr const char* testingFragmentShader = R"(#version 330 core
            uniform sampler2D image;
            in vec4 diffuse;
            in vec2 coordinate;
            out vec4 color;
            void main() {
                color = texture(image, coordinate) * diffuse;
                if (color.a < 0.5)
                    discard;
            })";
        const GLuint name =
            PlainGlCreateProgram(vertexShader, hasAlphaTest ? testingFragmentShader : plainFragmentShader);
        return {name, gl.GetUniformLocation(name, "constants")};
    }

    SDL_GLContext m_context;
    GLuint m_textures[TEXTURE_COUNT];
    Program m_programs[2];
};

} // namespace

// Measures like BenchCompare, but without the time for switching between the OpenGL contexts.
static void Direct3DSmallDraws(benchmark::State& state) {
    Direct3DScene scene;
    // The device's window and context must be read before PlainGlScene creates its own context, as
    // the loop needs them to switch back.
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    PlainGlScene plainGlScene;
    auto measure = [](auto&& drawFrame) {
        auto start = std::chrono::steady_clock::now();
        drawFrame();
        // OpenGL queues its commands, so without waiting here only the submission would be
        // measured.
        gl.Finish();
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    std::vector<f64> ourTimes, theirTimes;
    u32 frame = 0;
    for (auto _ : state) {
        SDL_GL_MakeCurrent(window, plainGlScene.GetContext());
        // Both sides draw the same frame number, which is only increased after the second one, so
        // they get identical constants.
        theirTimes.push_back(measure([&] { plainGlScene.DrawFrame(frame); }));
        SDL_GL_MakeCurrent(window, context);
        ourTimes.push_back(measure([&] { scene.DrawFrame(frame); }));
        // The benchmark library counts only this time towards the minimum of 5 seconds, so the
        // whole run takes longer.
        state.SetIterationTime(ourTimes.back());
        ++frame;
    }
    const f64 ourTime = BenchMedian(ourTimes), theirTime = BenchMedian(theirTimes);
    state.counters["ms"] = ourTime * 1000;
    state.counters["theirs ms"] = theirTime * 1000;
    state.counters["ratio"] = ourTime / theirTime;
}
BENCHMARK(Direct3DSmallDraws)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(5);

// Presents a frame that is smaller than the screen, as the client does by default without a graphics card. This is
// compared with copying the frame directly with OpenGL.
static void Direct3DScaledPresent(benchmark::State& state) {
    constexpr GLint width = 1280, height = 720, screenWidth = 1920, screenHeight = 1080;
    Device device(width, height, {0, 0, screenWidth, screenHeight});
    // One Present before the measurement keeps work that is only done the first time out of the
    // results.
    device->Present(nullptr, nullptr, nullptr, nullptr);
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext(), copyContext = PlainGlCreateContext(width, height);
    // Only the drawing side is redirected to the window. The blit still reads from the framebuffer
    // that was bound for reading when the context was created.
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    // Both functions select their context themselves, because BenchCompare calls them alternately.
    // The switch is therefore part of both times, unlike in Direct3DSmallDraws.
    const auto copy = [&] {
        SDL_GL_MakeCurrent(window, copyContext);
        // The target's y runs from 1080 down to 0, which flips the picture, so that the first row
        // of the frame appears at the top of the window. Both directions are scaled by 1.5.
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
    if (HostD3dIsSoftware())                         // another counter: the report's goal is only for software drivers
        state.counters["software ratio"] = state.counters["ratio"];
    // The device is destroyed at the end of the function, so its own context is made current again
    // before the other one is deleted.
    SDL_GL_MakeCurrent(window, context);
    SDL_GL_DeleteContext(copyContext);
}
BENCHMARK(Direct3DScaledPresent)->UseManualTime()->Unit(benchmark::kMicrosecond)->MinTime(2);
