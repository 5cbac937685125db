/*
 * Times the client's interface image by image against plain OpenGL with the same layout.
 * RendererInterface starts the event thread, where OnStart creates the device, the windows and an
 * extra frame with MeasureProc. Before each image MeasureProc notes the time and changes some
 * slots; when drawing ends, OnFrameDrawn stores the time, then draws and times the OpenGL version.
 * After the last image it closes the event context, and RendererInterface takes the medians from
 * s_run, through which these functions share their state.
 */
#include "Base/Platform/ExeIo.h"
#include "Bench/Compare.h"
#include "Bench/PlainGl.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrDev.h"

#include <ctime>
#include <string>

// Twenty open windows with a hundred slots each. Every slot shows a number, and 60 of the numbers change in each frame.
// The benchmark includes everything from the frames of the interface to the finished image. It is compared with drawing
// the same quads directly with OpenGL.

namespace {

constexpr u32 WIDTH = 1280, HEIGHT = 1024, WINDOW_COUNT = 20, SLOTS_PER_WINDOW = 100, CHANGING_SLOTS = 60;
// The warm-up images aren't measured, which leaves 280 samples for each side.
constexpr u32 FRAME_COUNT = 300, WARM_UP_FRAMES = 20;
constexpr u32 TEXT_WIDTH = 32, TEXT_HEIGHT = 16;

// Draws two quads for each slot: its background and its number.
class PlainGlInterface {
public:
    PlainGlInterface() : m_context(PlainGlCreateContext(WIDTH, HEIGHT)) {
        GLuint array, buffer;
        gl.GenVertexArrays(1, &array);
        gl.BindVertexArray(array);
        gl.GenBuffers(1, &buffer);
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
        // Two triangles over the corners (0, 0), (1, 0), (0, 1) and (1, 1) of a unit square, which
        // the shader stretches to each rectangle.
        constexpr u16 indices[] = {0, 1, 2, 2, 1, 3};
        gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof indices, indices, GL_STATIC_DRAW);
        gl.GenBuffers(1, &buffer);
        gl.BindBuffer(GL_ARRAY_BUFFER, buffer);
        constexpr f32 corners[] = {0, 0, 1, 0, 0, 1, 1, 1};
        gl.BufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
        gl.EnableVertexAttribArray(0);
        gl.VertexAttribPointer(0, 2, GL_FLOAT, 0, 8, nullptr);
        // Each number has a texture of its own, so the texture changes with each quad.
        // Half-transparent white takes the place of the digits.
        for (u32 i = 0; i < WINDOW_COUNT * SLOTS_PER_WINDOW; ++i)
            m_numberTextures.push_back(
                PlainGlCreateTexture(TEXT_HEIGHT, std::vector<u32>(TEXT_HEIGHT * TEXT_HEIGHT, 0x80FFFFFF)));
        m_backgroundTexture = PlainGlCreateTexture(4, std::vector<u32>(16, 0xFF404040));
        constexpr const char* vertexShader = R"(#version 330 core
            layout(location = 0) in vec2 corner;
            uniform vec4 rect;
            out vec2 coordinate;
            void main() {
                gl_Position = vec4(rect.xy + corner * rect.zw, 0.0, 1.0);
                coordinate = corner;
            })";
        constexpr const char* fragmentShader = R"(#version 330 core
            uniform sampler2D image;
            in vec2 coordinate;
            out vec4 color;
            void main() {
                color = texture(image, coordinate);
            })";
        const GLuint program = PlainGlCreateProgram(vertexShader, fragmentShader);
        gl.UseProgram(program);
        m_rectUniform = gl.GetUniformLocation(program, "rect");
        // PlainGlCreateContext turned the depth test on. Here only the order counts: a number is
        // blended over the background drawn just before it.
        gl.Disable(GL_DEPTH_TEST);
        gl.Enable(GL_BLEND);
        gl.BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    }
    ~PlainGlInterface() { SDL_GL_DeleteContext(m_context); }
    SDL_GLContext GetContext() const { return m_context; }

    void DrawFrame() {
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (u32 i = 0; i < WINDOW_COUNT * SLOTS_PER_WINDOW; ++i) {
            // These are the positions that OnStart gives to the frames. For i = 1234, window 12 is
            // at (500, 500) and slot 34 is at (96, 72) in it, which gives (596, 572).
            const f32 x = f32(i / SLOTS_PER_WINDOW % 5 * 250 + i % 10 * 24),
                      y = f32(i / SLOTS_PER_WINDOW / 5 * 250 + i / 10 % 10 * 24);
            DrawQuad(m_backgroundTexture, x, y, 22, 22);
            DrawQuad(m_numberTextures[i], x, y, TEXT_WIDTH, TEXT_HEIGHT);
        }
    }

private:
    void DrawQuad(GLuint texture, f32 x, f32 y, f32 width, f32 height) {
        // Converts pixels to clip space, which runs from -1 to 1: x = 640 becomes 0, and a width
        // of 640 becomes 1.
        const f32 rect[] = {x * 2 / WIDTH - 1, y * 2 / HEIGHT - 1, width * 2 / WIDTH, height * 2 / HEIGHT};
        gl.BindTexture(GL_TEXTURE_2D, texture);
        gl.Uniform4fv(m_rectUniform, 1, rect);
        gl.DrawElementsBaseVertex(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr, 0);
    }

    SDL_GLContext m_context;
    std::vector<GLuint> m_numberTextures;
    GLuint m_backgroundTexture;
    GLint  m_rectUniform;
};

// The benchmark's state. It is global because the frame procedures use it on the worker thread of the event context.
struct {
    std::vector<HFrame> slots;
    // Exists from the first image to the last, because its context needs the window that is
    // current while the client draws.
    std::unique_ptr<PlainGlInterface> plainGl;
    std::vector<double> ourTimes, theirTimes;         // in ms
    double frameStart = 0;
    u32 frameCount = 0;
} s_run;

// The clock's starting point is arbitrary, so only the difference between two results has a
// meaning.
double GetTimeMs() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) * 1e-6;
}

void DrawNumber(HFrame slot, FrameRect rect) {
    // At most three digits: 1999 becomes 999. They are ASCII, so each char can be copied to a
    // char16_t as it is.
    const std::string digits = std::to_string(FrameGetUserData(slot).U32() % 1000);
    const std::u16string text(digits.begin(), digits.end());
    rect.right = rect.left + TEXT_WIDTH;              // as wide as the quad that OpenGL draws
    FrameAddTextRecord(slot, text.c_str(), u32(text.size()), rect, 0, 0);
}

intptr_t SlotProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        const auto& content = a.Ref<FrameContentMsg>();
        // Adds the number only when the text layer is built. MeasureProc invalidates the same
        // layer after it changes a number.
        if (content.layers & 1u << FrameTextLayer)
            DrawNumber(msg.frame, content.client);
    }
    return FrameDrawPartProc(msg, a, b);
}

// Measures the frame that the client has just drawn, and then the same frame drawn with OpenGL.
void OnFrameDrawn() {
    // Without this wait the time would leave out drawing that hasn't finished yet.
    gl.Finish();
    ++s_run.frameCount;
    const bool isMeasured = s_run.frameCount > WARM_UP_FRAMES, isLast = s_run.frameCount == FRAME_COUNT;
    if (isMeasured)
        s_run.ourTimes.push_back(GetTimeMs() - s_run.frameStart);

    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    // Created before the clock for the OpenGL side starts, so its setup isn't part of the time.
    if (!s_run.plainGl)
        s_run.plainGl = std::make_unique<PlainGlInterface>();
    SDL_GL_MakeCurrent(window, s_run.plainGl->GetContext());
    const double start = GetTimeMs();
    s_run.plainGl->DrawFrame();
    gl.Finish();
    if (isMeasured)
        s_run.theirTimes.push_back(GetTimeMs() - start);
    // Deleted while its own context is still current. The client's context is restored right
    // after, before the client goes on or the event context is closed.
    if (isLast)
        s_run.plainGl.reset();
    SDL_GL_MakeCurrent(window, context);
    if (isLast)
        EvtCloseContext();
}

// The procedure of an invisible frame that measures how long each image takes. It also changes some slots before each
// image.
intptr_t MeasureProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        FrameRegisterMessage(msg.frame, FRAME_MSG_PRE_DRAW);
        FrameRegisterMessage(msg.frame, FRAME_MSG_DRAW_END);
        break;
    case FRAME_MSG_PRE_DRAW:
        s_run.frameStart = GetTimeMs();
        for (u32 i = 0; i < CHANGING_SLOTS; ++i) {
            // Steps of 33 go up to slot 1947 of 2000, so the 60 slots are all different and spread
            // over all windows. They are the same ones for each image.
            HFrame slot = s_run.slots[i * 33 % s_run.slots.size()];
            // A slot's number grows by one with each image, so its text really changes.
            FrameSetUserData(slot, s_run.frameCount + i);
            FrameInvalidateLayers(slot, 1u << FrameTextLayer);
        }
        break;
    case FRAME_MSG_DRAW_END: OnFrameDrawn(); break;
    }
    return FrameDefaultProc(msg, a, b);
}

void OnStart(const EvtDispatchInfo&, const void*) {
    HandlePtr<HGrDevice> device(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, WIDTH);
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, HEIGHT);
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_VERTICAL_SYNC, 0);
    GrDevSetProfile(device.get(), GR_PROFILE_WINDOWED);
    GrDevSetDefault(device.get());
    EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { FrameSystemShutdown(); }, 0);
    EvtSetFrameRate(0);
    FrameSystemInit(device.get());
    FrameCreate(0, 0, 0, MeasureProc);
    for (u32 i = 0; i < WINDOW_COUNT; ++i) {
        HFrame window = FrameCreate(0, FRAME_STYLE_WINDOW, i, FrameDrawPartProc);
        // Five columns and four rows take 1240 x 990 pixels, so the windows fit into the image and
        // don't overlap.
        FrameSetRect(window, {f32(i % 5) * 250, f32(i / 5) * 250}, {240, 240});
        for (u32 k = 0; k < SLOTS_PER_WINDOW; ++k) {
            HFrame slot = FrameCreate(window, 0, k, SlotProc);
            FrameSetUserData(slot, i * SLOTS_PER_WINDOW + k);
            FrameSetRect(slot, {f32(k % 10) * 24, f32(k / 10) * 24}, {22, 22});
            // MeasureProc takes a remainder by the size of this list, so it must be filled before
            // the first image.
            s_run.slots.push_back(slot);
        }
    }
}

}  // namespace

static void RendererInterface(benchmark::State& state) {
    for (auto _ : state) {
        ExeIoStart();
        EvtRunThread(OnStart, 0, nullptr, nullptr);
        // Has to last until the final image is done, because the medians are read right after.
        ExeRun();
    }
    const double ours = BenchMedian(s_run.ourTimes), theirs = BenchMedian(s_run.theirTimes);
    // The iteration's own time covers the whole run including its setup, so the report takes the
    // time of one image from this counter.
    state.counters["ms"] = ours;
    state.counters["theirs ms"] = theirs;
    state.counters["ratio"] = ours / theirs;
    state.counters["frames/s"] = 1000 / ours;
}
BENCHMARK(RendererInterface)->Iterations(1)->Unit(benchmark::kMillisecond);
