#include "Base/Platform/ExeIo.h"
#include "Bench/Compare.h"
#include "Bench/PlainGl.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrDev.h"

#include <ctime>
#include <string>

// Twenty open windows of a hundred slots each, all with a number of their own, of which some count on: from the frame
// tree through renderer and back end to the picture, beside the same quads drawn directly in OpenGL.

namespace {

constexpr u32 WIDTH = 1280, HEIGHT = 1024, WINDOWS = 20, SLOTS = 100, COUNTING = 60, FRAMES = 300, WARM_UP = 20;
constexpr u32 TEXT_WIDTH = 32, TEXT_HEIGHT = 16;

// Each quad as OpenGL would be given it: two for each slot, a plain one and its number.
class DirectlyInOpenGl {
public:
    DirectlyInOpenGl() : m_context(PlainGlContext(WIDTH, HEIGHT)) {
        GLuint array, buffer;
        gl.GenVertexArrays(1, &array);
        gl.BindVertexArray(array);
        gl.GenBuffers(1, &buffer);
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
        constexpr u16 indices[] = {0, 1, 2, 2, 1, 3};
        gl.BufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof indices, indices, GL_STATIC_DRAW);
        gl.GenBuffers(1, &buffer);
        gl.BindBuffer(GL_ARRAY_BUFFER, buffer);
        constexpr f32 corners[] = {0, 0, 1, 0, 0, 1, 1, 1};
        gl.BufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
        gl.EnableVertexAttribArray(0);
        gl.VertexAttribPointer(0, 2, GL_FLOAT, 0, 8, nullptr);
        for (u32 i = 0; i < WINDOWS * SLOTS; ++i)
            m_texts.push_back(PlainGlTexture(TEXT_HEIGHT, std::vector<u32>(TEXT_HEIGHT * TEXT_HEIGHT, 0x80FFFFFF)));
        m_plain = PlainGlTexture(4, std::vector<u32>(16, 0xFF404040));
        const GLuint program = PlainGlProgram(
            "#version 330 core\nlayout(location = 0) in vec2 corner;\nuniform vec4 place;\nout vec2 at;\n"
            "void main() {\n    at = corner;\n    gl_Position = vec4(place.xy + corner * place.zw, 0.0, 1.0);\n}\n",
            "#version 330 core\nuniform sampler2D picture;\nin vec2 at;\nout vec4 result;\n"
            "void main() {\n    result = texture(picture, at);\n}\n");
        gl.UseProgram(program);
        m_place = gl.GetUniformLocation(program, "place");
        gl.Disable(GL_DEPTH_TEST);
        gl.Enable(GL_BLEND);
        gl.BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    }
    ~DirectlyInOpenGl() { SDL_GL_DeleteContext(m_context); }
    SDL_GLContext Context() const { return m_context; }

    void Frame() {
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (u32 i = 0; i < WINDOWS * SLOTS; ++i) {
            const f32 x = f32(i / SLOTS % 5 * 250 + i % 10 * 24), y = f32(i / SLOTS / 5 * 250 + i / 10 % 10 * 24);
            Draw(m_plain, x, y, 22, 22);
            Draw(m_texts[i], x, y, TEXT_WIDTH, TEXT_HEIGHT);
        }
    }

private:
    void Draw(GLuint texture, f32 x, f32 y, f32 width, f32 height) {
        const f32 place[] = {x * 2 / WIDTH - 1, y * 2 / HEIGHT - 1, width * 2 / WIDTH, height * 2 / HEIGHT};
        gl.BindTexture(GL_TEXTURE_2D, texture);
        gl.Uniform4fv(m_place, 1, place);
        gl.DrawElementsBaseVertex(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr, 0);
    }

    SDL_GLContext m_context;
    std::vector<GLuint> m_texts;
    GLuint m_plain;
    GLint  m_place;
};

// The main context runs on a worker thread and ends after the last frame.
struct {
    std::vector<HFrame> slots;
    std::unique_ptr<DirectlyInOpenGl> openGl;
    std::vector<double> ours, theirs;
    double start = 0;
    u32 frame = 0;
} s_run;

double Now() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) * 1e-6;
}

intptr_t Slot(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer) {
        const std::string digits = std::to_string(FrameGetUserData(msg.frame).U32() % 1000);
        const std::u16string text(digits.begin(), digits.end());
        FrameRect rect = a.Ref<FrameContentMsg>().client;
        rect.right = rect.left + TEXT_WIDTH;          // one line, as on the other side
        FrameAddTextRecord(msg.frame, text.c_str(), u32(text.size()), rect, 0, 0);
    }
    return FrameDrawPartProc(msg, a, b);
}

void AfterFrame() {
    gl.Finish();
    if (++s_run.frame > WARM_UP)
        s_run.ours.push_back(Now() - s_run.start);

    SDL_Window* window = SDL_GL_GetCurrentWindow();
    SDL_GLContext context = SDL_GL_GetCurrentContext();
    if (!s_run.openGl)
        s_run.openGl = std::make_unique<DirectlyInOpenGl>();
    SDL_GL_MakeCurrent(window, s_run.openGl->Context());
    const double start = Now();
    s_run.openGl->Frame();
    gl.Finish();
    if (s_run.frame > WARM_UP)
        s_run.theirs.push_back(Now() - start);
    if (s_run.frame == FRAMES)
        s_run.openGl.reset();
    SDL_GL_MakeCurrent(window, context);
    if (s_run.frame == FRAMES)
        EvtCloseContext();
}

intptr_t Clock(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        FrameRegisterMessage(msg.frame, FRAME_MSG_PRE_DRAW);
        FrameRegisterMessage(msg.frame, FRAME_MSG_DRAW_END);
        break;
    case FRAME_MSG_PRE_DRAW:
        s_run.start = Now();
        for (u32 i = 0; i < COUNTING; ++i) {
            HFrame slot = s_run.slots[i * 33 % s_run.slots.size()];
            FrameSetUserData(slot, s_run.frame + i);
            FrameInvalidateLayers(slot, 1u << FrameTextLayer);
        }
        break;
    case FRAME_MSG_DRAW_END: AfterFrame(); break;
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
    FrameCreate(0, 0, 0, Clock);
    for (u32 w = 0; w < WINDOWS; ++w) {
        HFrame window = FrameCreate(0, FRAME_STYLE_WINDOW, w, FrameDrawPartProc);
        FrameSetRect(window, {f32(w % 5) * 250, f32(w / 5) * 250}, {240, 240});
        for (u32 s = 0; s < SLOTS; ++s) {
            s_run.slots.push_back(FrameCreate(window, 0, s, Slot));
            FrameSetUserData(s_run.slots.back(), w * SLOTS + s);
            FrameSetRect(s_run.slots.back(), {f32(s % 10) * 24, f32(s / 10) * 24}, {22, 22});
        }
    }
}

}  // namespace

static void RendererScreen(benchmark::State& state) {
    for (auto _ : state) {
        ExeIoStart();
        EvtRunThread(OnStart, 0, nullptr, nullptr);
        ExeRun();
    }
    auto median = [](std::vector<double>& values) {
        std::sort(values.begin(), values.end());
        return values[values.size() / 2];
    };
    const double ours = median(s_run.ours), theirs = median(s_run.theirs);
    state.counters["ms"] = ours;
    state.counters["theirs ms"] = theirs;
    state.counters["ratio"] = ours / theirs;
    state.counters["frames/s"] = 1000 / ours;
}
BENCHMARK(RendererScreen)->Iterations(1)->Unit(benchmark::kMillisecond);
