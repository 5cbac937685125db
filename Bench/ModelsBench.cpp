/*
 * Compares the cost of many small draw calls in the client's renderer with hand-written OpenGL,
 * and separately times the renderer while its draw calls do nothing. Both scenes take their
 * shapes, pixels, positions and texture choice from the same helper functions, so that they draw
 * matching content. RendererScene has to come first, because PlainGlScene adds its context to the
 * window that is current by then. Each scene does its setup in the constructor, which leaves only
 * the work of one frame to DrawFrame.
 */
#include "Bench/Compare.h"
#include "Bench/PlainGl.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"

#include <cmath>

// Draws 2,000 moving, lit models of 500 triangles with the client's renderer, and the same triangles directly with
// OpenGL, as an OpenGL programmer would.

namespace {

constexpr u32 WIDTH = 1024, HEIGHT = 768, MODEL_COUNT = 2000, SHAPE_COUNT = 20, TEXTURE_COUNT = 16, TEXTURE_WIDTH = 64;
constexpr u32 ROWS = 10, COLUMNS = 25;            // of quads on a sphere, for 500 triangles

struct Vertex { Vec3 position, normal; Vec2 uv; };
struct Sphere {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
};

// Builds a grid of 11 x 26 = 286 vertices and 10 x 25 x 6 = 1500 indices. The last column repeats
// the positions of the first with u = 1 instead of 0, so that the texture goes all the way round.
// The shape number changes only the radius, from 0.5 to 1.45. The indices don't depend on it, and
// PlainGlScene relies on that.
Sphere MakeSphere(u32 shape) {
    Sphere sphere;
    for (u32 row = 0; row <= ROWS; ++row)
        for (u32 column = 0; column <= COLUMNS; ++column) {
            const f32 latitude = PI * f32(row) / ROWS, longitude = TURN * f32(column) / COLUMNS;
            Vec3 normal{std::sin(latitude) * std::cos(longitude), std::sin(latitude) * std::sin(longitude),
                        -std::cos(latitude)};
            sphere.vertices.push_back(
                {normal * (0.5f + f32(shape) / SHAPE_COUNT), normal, {f32(column) / COLUMNS, f32(row) / ROWS}});
        }
    for (u32 row = 0; row < ROWS; ++row)
        for (u32 column = 0; column < COLUMNS; ++column) {
            // In row 1, column 0 the four corners are 26, 27, 52 and 53.
            const u16 left = u16(row * (COLUMNS + 1) + column), right = u16(left + 1);
            const u16 lowerLeft = u16(left + COLUMNS + 1), lowerRight = u16(lowerLeft + 1);
            sphere.indices.insert(sphere.indices.end(), {left, right, lowerLeft, lowerLeft, right, lowerRight});
        }
    return sphere;
}

std::vector<u32> MakePixels(u32 texture) {
    std::vector<u32> pixels(TEXTURE_WIDTH * TEXTURE_WIDTH);
    // The factors keep each channel within 8 bits: texture 15 gives 240, and column or row 63
    // gives 252. A larger TEXTURE_COUNT or TEXTURE_WIDTH would spill into the next channel.
    for (u32 i = 0; i < pixels.size(); ++i)
        pixels[i] = 0xFF000000 | (texture * 16) << 16 | (i % TEXTURE_WIDTH * 4) << 8 | i / TEXTURE_WIDTH * 4;
    return pixels;
}

// Places the models in 40 rows of 50, with x from -60 to 57.6 and y from -60 to 57. z follows a
// sine wave that advances by one model per frame, so the transforms change from frame to frame.
Vec3 GetPosition(u32 model, u32 frame) {
    return {f32(model % 50) * 2.4f - 60, f32(model / 50) * 3 - 60, std::sin(f32(model + frame) * 0.1f) * 5};
}
// 7 and 16 have no common factor, so 16 consecutive models use 16 different textures (0, 7, 14, 5
// and so on), and neighbours never share one.
u32 GetTextureIndex(u32 model) { return model * 7 % TEXTURE_COUNT; }

class RendererScene {
public:
    RendererScene() {
        m_device.reset(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, WIDTH);
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, HEIGHT);
        GrDevSetProfileSetting(m_device.get(), GR_PROFILE_WINDOWED, GR_SETTING_VERTICAL_SYNC, 0);
        GrDevSetDefault(m_device.get());
        GrDevValidate(m_device.get());
        m_sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetDirection(m_sun.get(), {0.5f, 1, 1}, false);
        GrLightEnable(m_sun.get());

        for (u32 i = 0; i < TEXTURE_COUNT; ++i) {
            std::vector<u32> pixels = MakePixels(i);
            const u8* level = reinterpret_cast<const u8*>(pixels.data());
            HandlePtr<HGrTexture> texture(GrTextureCreate(&level, IMG_ARGB_8888, {TEXTURE_WIDTH, TEXTURE_WIDTH}, 1, 0));
            HGrTexture handle = texture.get();
            constexpr u32 blend = GR_BLEND_REPLACE, layer = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
            m_materials.emplace_back(GrMaterialCreate(1, &handle, &blend, &layer, nullptr, nullptr, 0, 0));
        }
        std::vector<HandlePtr<HGrGeoset>> shapes;
        for (u32 i = 0; i < SHAPE_COUNT; ++i) {
            Sphere sphere = MakeSphere(i);
            shapes.emplace_back(GrGeosetCreate(u32(sphere.vertices.size()),
                                               GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, sphere.vertices.data(),
                                               u32(sphere.indices.size()), sphere.indices.data(), 0));
        }
        for (u32 i = 0; i < MODEL_COUNT; ++i) {
            HGrGeometry geometry = shapes[i % SHAPE_COUNT].get();
            HGrMaterial material = m_materials[GetTextureIndex(i)].get();
            m_models.emplace_back(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
            // The calls in DrawFrame take a plain array of handles. m_models owns them, in the
            // same order.
            m_modelHandles.push_back(m_models.back().get());
        }
        for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
            GrTransIdentity(stack);
        // PlainGlScene::DrawFrame has this camera worked out as constants, so a change here must
        // be made there too.
        GrTransLookAt(GR_TRANS_VIEW, {0, -120, -60}, {0, 0, 0}, {0, 0, -1});
        GrTransPerspective(GR_TRANS_PROJECTION, 1, 4 / 3.f, 1000);
    }

    void DrawFrame(u32 frame) {
        for (u32 i = 0; i < MODEL_COUNT; ++i) {
            // Starts from the identity for each model, so that the previous model's translation
            // doesn't carry over.
            GrTransIdentity(GR_TRANS_WORLD);
            GrTransTranslate(GR_TRANS_WORLD, GetPosition(i, frame));
            GrModelSetTransform(m_modelHandles[i], 0);
        }
        GrDevBeginFrame(nullptr);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF203040);
        GrModelsCaptureView(MODEL_COUNT, m_modelHandles.data());
        GrDevRenderModels(nullptr, MODEL_COUNT, m_modelHandles.data(), 0);
    }

private:
    // Declared first so that it is destroyed last, after the models, materials and light.
    HandlePtr<HGrDevice> m_device;
    HandlePtr<HGrLight> m_sun;
    std::vector<HandlePtr<HGrMaterial>> m_materials;
    std::vector<HandlePtr<HGrModel>> m_models;
    std::vector<HGrModel> m_modelHandles;
};

// Draws the models from one vertex buffer with all shapes, one index buffer that the shapes share,
// and one program. These stay bound in the scene's own context, so between models only the matrix,
// the texture and the base vertex change. That context must be current when DrawFrame is called.
class PlainGlScene {
public:
    PlainGlScene() : m_context(PlainGlCreateContext(WIDTH, HEIGHT)) {
        GLuint buffers[2], array;
        std::vector<Vertex> vertices;
        for (u32 i = 0; i < SHAPE_COUNT; ++i) {
            Sphere sphere = MakeSphere(i);
            m_indices = sphere.indices;    // the same for all shapes
            vertices.insert(vertices.end(), sphere.vertices.begin(), sphere.vertices.end());
        }
        gl.GenVertexArrays(1, &array);
        gl.BindVertexArray(array);
        gl.GenBuffers(2, buffers);
        gl.BindBuffer(GL_ARRAY_BUFFER, buffers[0]);
        gl.BufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(Vertex)), vertices.data(), GL_STATIC_DRAW);
        // The vertex array records this binding, so the array must already be bound.
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
        gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(m_indices.size() * 2), m_indices.data(), GL_STATIC_DRAW);
        constexpr GLint sizes[] = {3, 3, 2};
        for (u32 i = 0; i < 3; ++i) {
            gl.EnableVertexAttribArray(i);
            // The offsets are 0, 12 and 24: Vertex holds two vectors of three floats and then one
            // of two.
            gl.VertexAttribPointer(i, sizes[i], GL_FLOAT, 0, sizeof(Vertex),
                                   reinterpret_cast<const void*>(size_t(i) * 12));
        }
        for (u32 i = 0; i < TEXTURE_COUNT; ++i)
            m_textures[i] = PlainGlCreateTexture(TEXTURE_WIDTH, MakePixels(i));
        CreateProgram();
        gl.Enable(GL_CULL_FACE);
    }
    ~PlainGlScene() { SDL_GL_DeleteContext(m_context); }

    SDL_GLContext GetContext() const { return m_context; }

    void DrawFrame(u32 frame) {
        gl.ClearColor(0.1f, 0.2f, 0.3f, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // The camera is the same as in RendererScene: 120 back and 60 up, looking at the centre, so its distance is
        // 134. `scale` is 1 / tan(0.5), for a field of view of 1.
        constexpr f32 cosine = 120 / 134.164f, sine = 60 / 134.164f, scale = 1.830488f, distance = 134, nearPlane = 1;
        for (u32 i = 0; i < MODEL_COUNT; ++i) {
            const Vec3 p = GetPosition(i, frame);
            const f32 depth = cosine * p.y + sine * p.z;
            // The shader takes the dot product of each row with the position. The field of view
            // applies to the width, so the y row is multiplied by the aspect ratio, 4 / 3. The
            // third row is w - 2 * nearPlane: the depth is -1 at w = 1 and about 0.985 at w = 134.
            // It never reaches 1, so there is no far plane.
            const f32 matrix[4][4] = {
                {scale, 0, 0, scale * p.x},
                {0, -scale * sine * 4 / 3, scale * cosine * 4 / 3, scale * 4 / 3 * (sine * -p.y + cosine * p.z)},
                {0, cosine, sine, depth + distance - 2 * nearPlane},
                {0, cosine, sine, depth + distance}};
            gl.Uniform4fv(m_matrixUniform, 4, matrix[0]);
            gl.BindTexture(GL_TEXTURE_2D, m_textures[GetTextureIndex(i)]);
            // The base vertex selects the shape: model 21 has shape 1, whose vertices start at
            // 286.
            gl.DrawElementsBaseVertex(GL_TRIANGLES, GLsizei(m_indices.size()), GL_UNSIGNED_SHORT, nullptr,
                                      GLint(i % SHAPE_COUNT * (ROWS + 1) * (COLUMNS + 1)));
        }
    }

private:
    // The shader's light direction is RendererScene's (0.5, 1, 1) divided by its length of 1.5,
    // and negated to point towards the light. Normals need no transform because the models are
    // only moved, never turned or scaled. The program stays in use, so DrawFrame doesn't select it
    // again.
    void CreateProgram() {
        constexpr const char* vertexShader = R"(#version 330 core
            layout(location = 0) in vec4 position;
            layout(location = 1) in vec3 normal;
            layout(location = 2) in vec2 textureCoordinate;
            uniform vec4 matrix[4];
            out vec4 light;
            out vec2 coordinate;
            void main() {
                gl_Position = vec4(dot(matrix[0], position), dot(matrix[1], position),
                                   dot(matrix[2], position), dot(matrix[3], position));
                light = vec4(vec3(max(dot(normal, -vec3(0.333, 0.667, 0.667)), 0.0)), 1.0);
                coordinate = textureCoordinate;
            })";
        constexpr const char* fragmentShader = R"(#version 330 core
            uniform sampler2D image;
            in vec4 light;
            in vec2 coordinate;
            out vec4 color;
            void main() {
                color = texture(image, coordinate) * light;
            })";
        const GLuint program = PlainGlCreateProgram(vertexShader, fragmentShader);
        gl.UseProgram(program);
        m_matrixUniform = gl.GetUniformLocation(program, "matrix");
    }

    SDL_GLContext m_context;
    std::vector<u16> m_indices;
    GLuint m_textures[TEXTURE_COUNT];
    GLint  m_matrixUniform;
};

}  // namespace

static void RendererModels(benchmark::State& state) {
    RendererScene scene;
    scene.DrawFrame(0);
    // Must be read before PlainGlScene is created, since that makes its own context current.
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    PlainGlScene plainGlScene;
    u32 frame = 0;
    BenchCompare(
        state,
        [&] {
            // Both sides draw in the same window, so each switches to its own context first.
            // gl.Finish waits until the drawing is complete.
            SDL_GL_MakeCurrent(window, context);
            scene.DrawFrame(frame++);
            gl.Finish();
        },
        [&] {
            SDL_GL_MakeCurrent(window, plainGlScene.GetContext());
            plainGlScene.DrawFrame(frame);
            gl.Finish();
        });
    // The scenes are destroyed after this, the plain one first, so the renderer is taken down with
    // its own context current.
    SDL_GL_MakeCurrent(window, context);
}
BENCHMARK(RendererModels)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(3);

// Measures only the client's own code: HostD3dFail makes the draw calls do nothing. Frames after the measurement use up
// the remaining failures, which would otherwise affect other benchmarks.
static void RendererModelsWithoutDrawing(benchmark::State& state) {
    // With one draw call for each model, 300 frames use up exactly 600,000 failures. The number of
    // iterations registered below must not exceed frameCount, or the last frames would really
    // draw.
    constexpr u32 frameCount = 300, failureCount = MODEL_COUNT * frameCount;
    RendererScene scene;
    scene.DrawFrame(0);
    // HRESULT 1 is a success code, so a check with FAILED doesn't react to it. The first frame is
    // drawn before this and isn't affected.
    HostD3dFail("DrawIndexedPrimitive", HRESULT(1), failureCount);
    u32 frame = 0, drawCount = 0;
    auto drawFrame = [&] {
        scene.DrawFrame(frame++);
        drawCount += GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_THIS_FRAME);
    };
    for (auto _ : state)
        drawFrame();
    // Failures are left over if the measured frames made fewer draw calls than there are models.
    while (drawCount < failureCount)
        drawFrame();
}
BENCHMARK(RendererModelsWithoutDrawing)->Unit(benchmark::kMillisecond)->Iterations(300);
