#include "Host/Direct3D/Core.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInternal.h"

#include <SDL2/SDL.h>

#include <cstring>
#include <thread>

void HostD3dWindowAttributes() {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    // The device draws to its own surfaces, so windows need no depth buffer. Without one, they all have the same pixel
    // format, and the same context works with each of them.
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_ALPHA_SIZE, 0);
}

void HostD3dWindowGone(HostWindow* window) {
    Core::OnWindowDestroyed(window);
}

HostRect HostD3dPresentRect(HostWindow* window) {
    return Core::FindPresentRect(window);
}

void HostD3dPresentAgain(HostWindow* window) {
    Core::PresentAgain(window);
}

// Moves the context to a hidden window until the device is reset with a new window.
void Core::OnWindowDestroyed(HWND window) {
    for (Core* core : s_all) {
        if (!window || core->m_setup.window != window)
            continue;
        if (!core->m_hiddenWindow) {
            HostD3dWindowAttributes();
            core->m_hiddenWindow = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
        }
        core->m_setup.window = nullptr;
        core->m_window = core->m_hiddenWindow;
        core->MakeCurrent();
    }
}

HostRect Core::FindPresentRect(HWND window) {
    for (const Core* core : s_all) {
        if (window && core->m_setup.window == window)
            return core->GetPresentRect();
    }
    return {};
}

void Core::PresentAgain(HWND window) {
    for (Core* core : s_all) {
        if (window && core->m_setup.window == window)
            core->Present();
    }
}

// Returns the part of the window that shows the back buffer. In windowed mode, that is the whole window. In full
// screen, the back buffer keeps its proportions, and black bars fill the rest.
HostRect Core::GetPresentRect() const {
    s32 width = 0, height = 0;
    SDL_GL_GetDrawableSize(m_window, &width, &height);
    if (m_setup.isWindowed || width <= 0 || height <= 0)
        return {0, 0, width, height};
    s32 fitWidth = width, fitHeight = height;
    if (s64(width) * m_setup.height > s64(height) * m_setup.width)      // the window is too wide
        fitWidth = s32(s64(height) * m_setup.width / m_setup.height);
    else
        fitHeight = s32(s64(width) * m_setup.height / m_setup.width);
    s32 left = (width - fitWidth) / 2, top = (height - fitHeight) / 2;
    return {left, top, left + fitWidth, top + fitHeight};
}

void Core::SetGamma(const D3DGAMMARAMP& ramp) {
    m_gamma = ramp;
    m_isGammaChanged = true;
}

// Waits until the screen's next refresh is due. Doesn't wait if a frame is late, so that the next one can catch up.
void Core::WaitForRefresh() {
    using namespace std::chrono;
    constexpr s32 defaultRate = 60, minRate = 24;    // remote and virtual screens can report 0 or a wrong rate
    SDL_DisplayMode mode = {};
    SDL_GetDesktopDisplayMode(std::max(SDL_GetWindowDisplayIndex(m_window), 0), &mode);
    const nanoseconds frameTime = nanoseconds(1s) / (mode.refresh_rate < minRate ? defaultRate : mode.refresh_rate);
    m_presentTime = std::max(m_presentTime + frameTime, steady_clock::now() - frameTime);
    std::this_thread::sleep_until(m_presentTime);
}

// Returns true if the ramp doesn't change colours. Differences in the lowest bit are ignored.
static bool IsLinear(const D3DGAMMARAMP& ramp) {
    for (u32 i = 0; i < 256; ++i) {
        const u32 linear = 257 * i >> 1;
        if (ramp.red[i] >> 1 != linear || ramp.green[i] >> 1 != linear || ramp.blue[i] >> 1 != linear)
            return false;
    }
    return true;
}

void Core::ClearToBlack() {
    gl.ClearColor(0, 0, 0, 1);
    gl.ColorMask(1, 1, 1, 1);
    gl.Clear(GL_COLOR_BUFFER_BIT);
    m_dirty |= DirtyMask;
}

// Presents a black frame, and clears the buffer of the next frame, too.
void Core::PresentBlack() {
    ClearToBlack();
    SDL_GL_SwapWindow(m_window);
    gl.Clear(GL_COLOR_BUFFER_BIT);
}

// Copies the back buffer to a rectangle of the same size in the window. Both are bound as framebuffers. OpenGL's row 0
// is the window's bottom row, but the back buffer's top row, so the copy is flipped.
static void BlitBackBuffer(const HostRect& rect, s32 windowHeight) {
    gl.BlitFramebuffer(0, 0, rect.Width(), rect.Height(), rect.left, windowHeight - rect.top, rect.right,
                       windowHeight - rect.bottom, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

// Shows the back buffer in the window.
void Core::Present() {
    if (!m_backBuffer.Get())                    // a reset has failed
        return;
    UseContext();
    s32 width = 0, height = 0;
    SDL_GL_GetDrawableSize(m_window, &width, &height);
    if (!m_setup.window || SDL_GetWindowFlags(m_window) & SDL_WINDOW_MINIMIZED || width <= 0 || height <= 0)
        return;
    const HostRect rect = GetPresentRect();
    const bool usesRamp = !m_setup.isWindowed && !IsLinear(m_gamma);

    Surface& source = Resolve(*m_backBuffer.Get());
    BindFramebuffers(GetFramebuffer(&source, nullptr), 0);
    // With the software driver, a window keeps its initial size until something has been presented, so present a black
    // frame before the first one. This also clears the window. Later frames only have to clear it if there are black
    // bars beside the image.
    const bool hasBars = rect.Width() < width || rect.Height() < height;
    if (!m_hasPresented)
        PresentBlack();
    else if (hasBars)
        ClearToBlack();
    m_hasPresented = true;

    const bool isScaled = rect.Width() != s32(m_setup.width) || rect.Height() != s32(m_setup.height);
    if (usesRamp || isScaled)
        DrawBackBuffer(source.Name(), rect, height, usesRamp);
    else
        BlitBackBuffer(rect, height);
    SDL_GL_SwapWindow(m_window);
    if (m_waitsForRefresh)
        WaitForRefresh();
}

// Creates the pipeline that draws the back buffer to the window. Keep its programs simple, and the texture coordinate
// at four components: only then does the software driver use its fast scaling, which is three times as fast as a blit.
//
// The three corners form a triangle that is twice as wide and high as the viewport, and so covers it completely.
GLuint Core::CreatePresentPipeline(bool usesRamp) {
    const std::string head = "#version 330 core\n#extension GL_ARB_separate_shader_objects : require\n";
    VertexProgram vertex;
    FragmentProgram fragment;
    vertex.name = m_programs.Build(GL_VERTEX_SHADER, head +
        "out gl_PerVertex { vec4 gl_Position; };\nlayout(location = 0) out vec4 coordinate;\n"
        "void main() {\n"
        "    vec2 corner = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);\n"
        "    coordinate = vec4(corner.x, 1.0 - corner.y, 0.0, 1.0);\n"
        "    gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);\n}\n");
    // The ramp has a texel for each value from 0 to 255. Its centre is at (value + 0.5) / 256.
    const char* applyRamp =
        "    vec3 position = (result.rgb * 255.0 + 0.5) / 256.0;\n"
        "    result = vec4(texture(ramp, vec2(position.r, 0.5)).r, texture(ramp, vec2(position.g, 0.5)).g,\n"
        "                  texture(ramp, vec2(position.b, 0.5)).b, 1.0);\n";
    fragment.name = m_programs.Build(GL_FRAGMENT_SHADER, head +
        "layout(location = 0) in vec4 coordinate;\nlayout(location = 0) out vec4 result;\n"
        "uniform sampler2D image, ramp;\n"
        "void main() {\n    result = texture(image, coordinate.xy);\n" + (usesRamp ? applyRamp : "") + "}\n");
    gl.ProgramUniform1i(fragment.name, gl.GetUniformLocation(fragment.name, "ramp"), 1);
    return m_programs.GetPipeline(vertex, fragment);
}

// Copies the gamma ramp to the texture that is bound to the active unit.
void Core::UploadGammaRamp() {
    u16 ramp[256][3];
    for (u32 i = 0; i < 256; ++i) {
        ramp[i][0] = m_gamma.red[i];
        ramp[i][1] = m_gamma.green[i];
        ramp[i][2] = m_gamma.blue[i];
    }
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGB16, 256, 1, 0, GL_RGB, GL_UNSIGNED_SHORT, ramp);
    m_isGammaChanged = false;
}

// Selects a texture for a unit, with a filter that doesn't depend on the device's sampler states.
static void BindPresentTexture(u32 unit, GLuint name, GLint filter) {
    gl.ActiveTexture(GL_TEXTURE0 + unit);
    gl.BindTexture(GL_TEXTURE_2D, name);
    gl.BindSampler(unit, 0);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
}

// Called after OpenGL's state was changed directly. The next draw sets everything again.
void Core::ForgetDrawState() {
    m_activeUnit = 0;
    m_boundVertexArray = m_boundPipeline = 0;
    memset(m_boundTextures, 0, sizeof m_boundTextures);
    memset(m_boundSamplers, 0, sizeof m_boundSamplers);
    m_changedSamplers = 0xFF;
    m_dirty = DirtyAll;
}

// Draws the back buffer to the window, scaled and with the gamma ramp if needed.
void Core::DrawBackBuffer(GLuint texture, const HostRect& rect, s32 windowHeight, bool usesRamp) {
    GLuint& pipeline = m_presentPipelines[usesRamp];
    if (!pipeline)
        pipeline = CreatePresentPipeline(usesRamp);
    if (!m_presentArray) {
        gl.GenVertexArrays(1, &m_presentArray);
        gl.GenTextures(1, &m_gammaTexture);
    }
    if (usesRamp) {
        BindPresentTexture(1, m_gammaTexture, GL_NEAREST);
        if (m_isGammaChanged)
            UploadGammaRamp();
    }
    BindPresentTexture(0, texture, GL_LINEAR);       // last, because ForgetDrawState expects unit 0 to be active

    for (GLenum capability : {GL_BLEND, GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE})
        gl.Disable(capability);
    gl.ColorMask(1, 1, 1, 1);
    gl.PolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    // Drivers notice a new window height only when the viewport changes.
    gl.Viewport(0, 0, 0, 0);
    gl.Viewport(rect.left, windowHeight - rect.bottom, rect.Width(), rect.Height());
    gl.DepthRange(0, 1);
    gl.BindProgramPipeline(pipeline);
    gl.BindVertexArray(m_presentArray);
    gl.DrawArrays(GL_TRIANGLES, 0, 3);
    ForgetDrawState();
}
