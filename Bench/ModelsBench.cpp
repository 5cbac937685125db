#include "Bench/Compare.h"
#include "Bench/PlainGl.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"


#include <cmath>

// A frame of 2,000 moving, lit models of 500 triangles, through the whole renderer, and the same triangles drawn
// directly in OpenGL, as its own programmer would.

namespace {

constexpr u32 WIDTH = 1024, HEIGHT = 768, MODELS = 2000, KINDS = 20, TEXTURES = 16, TEXTURE_EDGE = 64;
constexpr u32 ROWS = 10, COLUMNS = 25;            // 500 triangles

struct Vertex { Vec3 position, normal; Vec2 uv; };
struct Ball {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
};

Ball MakeBall(u32 kind) {
    Ball ball;
    for (u32 row = 0; row <= ROWS; ++row)
        for (u32 column = 0; column <= COLUMNS; ++column) {
            f32 a = PI * f32(row) / ROWS, b = TURN * f32(column) / COLUMNS;
            Vec3 normal{std::sin(a) * std::cos(b), std::sin(a) * std::sin(b), -std::cos(a)};
            ball.vertices.push_back(
                {normal * (0.5f + f32(kind) / KINDS), normal, {f32(column) / COLUMNS, f32(row) / ROWS}});
        }
    for (u32 row = 0; row < ROWS; ++row)
        for (u32 column = 0; column < COLUMNS; ++column) {
            u16 at = u16(row * (COLUMNS + 1) + column), below = u16(at + COLUMNS + 1);
            ball.indices.insert(ball.indices.end(), {at, u16(at + 1), below, below, u16(at + 1), u16(below + 1)});
        }
    return ball;
}

std::vector<u32> MakePixels(u32 texture) {
    std::vector<u32> pixels(TEXTURE_EDGE * TEXTURE_EDGE);
    for (u32 i = 0; i < pixels.size(); ++i)
        pixels[i] = 0xFF000000 | (texture * 16) << 16 | (i % TEXTURE_EDGE * 4) << 8 | i / TEXTURE_EDGE * 4;
    return pixels;
}

Vec3 PlaceOf(u32 model, u32 frame) {
    return {f32(model % 50) * 2.4f - 60, f32(model / 50) * 3 - 60, std::sin(f32(model + frame) * 0.1f) * 5};
}
u32 TextureOf(u32 model) { return model * 7 % TEXTURES; }

class World {
public:
    World() {
        m_device.reset(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, WIDTH);
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, HEIGHT);
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_VERTICAL_SYNC, 0);
        GrDevSetDefault(m_device.get());
        GrDevValidate(m_device.get());
        m_sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetDirection(m_sun.get(), {0.5f, 1, 1}, false);
        GrLightEnable(m_sun.get());

        for (u32 i = 0; i < TEXTURES; ++i) {
            std::vector<u32> pixels = MakePixels(i);
            const u8* level = reinterpret_cast<const u8*>(pixels.data());
            HandlePtr<HGrTexture> texture(GrTextureCreate(&level, IMG_ARGB_8888, {TEXTURE_EDGE, TEXTURE_EDGE}, 1, 0));
            HGrTexture handle = texture.get();
            constexpr u32 op = 0, litLayer = 0x2 | 0x20;
            m_materials.emplace_back(GrMaterialCreate(1, &handle, &op, &litLayer, nullptr, nullptr, 0, 0));
        }
        std::vector<HandlePtr<HGrGeoset>> kinds;
        for (u32 i = 0; i < KINDS; ++i) {
            Ball ball = MakeBall(i);
            kinds.emplace_back(GrGeosetCreate(u32(ball.vertices.size()), GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0,
                                              ball.vertices.data(), u32(ball.indices.size()), ball.indices.data(), 0));
        }
        for (u32 i = 0; i < MODELS; ++i) {
            HGrGeometry geometry = kinds[i % KINDS].get();
            HGrMaterial material = m_materials[TextureOf(i)].get();
            m_models.emplace_back(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
            m_list.push_back(m_models.back().get());
        }
        for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
            GrTransIdentity(stack);
        GrTransLookAt(GR_TRANS_VIEW, {0, -120, -60}, {0, 0, 0}, {0, 0, -1});
        GrTransPerspective(GR_TRANS_PROJECTION, 1, 4 / 3.f, 1000);
    }

    void Frame(u32 frame) {
        for (u32 i = 0; i < MODELS; ++i) {
            GrTransIdentity(GR_TRANS_WORLD);
            GrTransTranslate(GR_TRANS_WORLD, PlaceOf(i, frame));
            GrModelSetTransform(m_list[i], 0);
        }
        GrDevBeginFrame(nullptr);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF203040);
        GrModelsCaptureView(MODELS, m_list.data());
        GrDevRenderModels(nullptr, MODELS, m_list.data(), 0);
    }

private:
    HandlePtr<HGrDevice> m_device;
    HandlePtr<HGrLight> m_sun;
    std::vector<HandlePtr<HGrMaterial>> m_materials;
    std::vector<HandlePtr<HGrModel>> m_models;
    std::vector<HGrModel> m_list;
};

class DirectlyInOpenGl {
public:
    DirectlyInOpenGl() : m_context(PlainGlContext(WIDTH, HEIGHT)) {
        GLuint buffers[2], array;

        std::vector<Vertex> vertices;
        for (u32 i = 0; i < KINDS; ++i) {
            Ball ball = MakeBall(i);
            m_indices = ball.indices;
            vertices.insert(vertices.end(), ball.vertices.begin(), ball.vertices.end());
        }
        gl.GenVertexArrays(1, &array);
        gl.BindVertexArray(array);
        gl.GenBuffers(2, buffers);
        gl.BindBuffer(GL_ARRAY_BUFFER, buffers[0]);
        gl.BufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(Vertex)), vertices.data(), GL_STATIC_DRAW);
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
        gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(m_indices.size() * 2), m_indices.data(), GL_STATIC_DRAW);
        constexpr GLint sizes[] = {3, 3, 2};
        for (u32 i = 0; i < 3; ++i) {
            gl.EnableVertexAttribArray(i);
            gl.VertexAttribPointer(i, sizes[i], GL_FLOAT, 0, sizeof(Vertex),
                                   reinterpret_cast<const void*>(size_t(i) * 12));
        }
        for (u32 i = 0; i < TEXTURES; ++i)
            m_textures[i] = PlainGlTexture(TEXTURE_EDGE, MakePixels(i));
        MakeProgram();
        gl.Enable(GL_CULL_FACE);
    }
    ~DirectlyInOpenGl() { SDL_GL_DeleteContext(m_context); }

    SDL_GLContext Context() const { return m_context; }

    void Frame(u32 frame) {
        gl.ClearColor(0.1f, 0.2f, 0.3f, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // The camera of the world: 120 back, 60 up, looking at the middle.
        constexpr f32 c = 0.894427f, s = 0.447214f, scale = 1.830488f;
        for (u32 i = 0; i < MODELS; ++i) {
            Vec3 p = PlaceOf(i, frame);
            const f32 rows[4][4] = {{scale, 0, 0, scale * p.x},
                                    {0, -scale * s * 4 / 3, scale * c * 4 / 3, scale * 4 / 3 * (s * -p.y + c * p.z)},
                                    {0, c, s, c * p.y + s * p.z + 132},
                                    {0, c, s, c * p.y + s * p.z + 134}};
            gl.Uniform4fv(m_matrix, 4, rows[0]);
            gl.BindTexture(GL_TEXTURE_2D, m_textures[TextureOf(i)]);
            gl.DrawElementsBaseVertex(GL_TRIANGLES, GLsizei(m_indices.size()), GL_UNSIGNED_SHORT, nullptr,
                                      GLint(i % KINDS * (ROWS + 1) * (COLUMNS + 1)));
        }
    }

private:
    void MakeProgram() {
        const char* vertex =
            "#version 330 core\nlayout(location = 0) in vec4 position;\nlayout(location = 1) in vec3 normal;\n"
            "layout(location = 2) in vec2 coordinate;\nuniform vec4 c[4];\nout vec4 colour;\nout vec2 at;\n"
            "void main() {\n    vec4 p = position;\n"
            "    gl_Position = vec4(dot(c[0], p), dot(c[1], p), dot(c[2], p), dot(c[3], p));\n    at = coordinate;\n"
            "    colour = vec4(vec3(max(dot(normal, -vec3(0.333, 0.667, 0.667)), 0.0)), 1.0);\n}\n";
        const char* fragment =
            "#version 330 core\nuniform sampler2D picture;\nin vec4 colour;\nin vec2 at;\nout vec4 result;\n"
            "void main() {\n    result = texture(picture, at) * colour;\n}\n";
        GLuint name = PlainGlProgram(vertex, fragment);
        gl.UseProgram(name);
        m_matrix = gl.GetUniformLocation(name, "c");
    }

    SDL_GLContext m_context;
    std::vector<u16> m_indices;
    GLuint m_textures[TEXTURES];
    GLint  m_matrix;
};

}  // namespace

static void RendererModels(benchmark::State& state) {
    World world;
    world.Frame(0);
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    DirectlyInOpenGl openGl;
    u32 frame = 0;
    BenchCompare(
        state,
        [&] {
            SDL_GL_MakeCurrent(window, context);
            world.Frame(frame++);
            gl.Finish();
        },
        [&] {
            SDL_GL_MakeCurrent(window, openGl.Context());
            openGl.Frame(frame);
            gl.Finish();
        });
    SDL_GL_MakeCurrent(window, context);
}
BENCHMARK(RendererModels)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(3);

// The same without the drawing itself: what the client's own code takes of a frame. Draws that were asked for and not
// drawn are counted, so that no other bench goes without.
static void RendererModelsOwnCode(benchmark::State& state) {
    constexpr u32 frames = 300;
    World world;
    world.Frame(0);
    HostD3dFail("DrawIndexedPrimitive", HRESULT(1), MODELS * frames);
    u32 frame = 0, draws = 0;
    auto run = [&] {
        world.Frame(frame++);
        draws += GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_THIS_FRAME);
    };
    for (auto _ : state)
        run();
    while (draws < MODELS * frames)
        run();
}
BENCHMARK(RendererModelsOwnCode)->Unit(benchmark::kMillisecond)->Iterations(300);
