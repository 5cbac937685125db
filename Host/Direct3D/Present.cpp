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
    // Depth belongs to the back buffer, which is a surface of the device's own: one context fits every window.
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 0);
    SDL_GL_SetAttribute(SDL_GL_ALPHA_SIZE, 0);
}

void HostD3dWindowGone(HostWindow* window) {
    Core::WindowGone(window);
}

HostRect HostD3dPresentRect(HostWindow* window) {
    return Core::PresentRect(window);
}

void HostD3dPresentAgain(HostWindow* window) {
    Core::PresentAgain(window);
}

void Core::WindowGone(HWND window) {
    for (Core* core : s_all) {
        if (!window || core->m_setup.window != window)
            continue;
        if (!core->m_restWindow) {
            HostD3dWindowAttributes();
            core->m_restWindow = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
        }
        core->m_setup.window = nullptr;
        core->m_window = core->m_restWindow;
        core->MakeCurrent();
    }
}

HostRect Core::PresentRect(HWND window) {
    for (const Core* core : s_all) {
        if (window && core->m_setup.window == window)
            return core->PictureRect();
    }
    return {};
}

void Core::PresentAgain(HWND window) {
    for (Core* core : s_all) {
        if (window && core->m_setup.window == window)
            core->Present();
    }
}

// A window shows the picture over its whole area, full screen keeps the picture's proportions.
HostRect Core::PictureRect() const {
    s32 width = 0, height = 0;
    SDL_GL_GetDrawableSize(m_window, &width, &height);
    if (m_setup.windowed || width <= 0 || height <= 0)
        return {0, 0, width, height};
    s64 wide = s64(width) * m_setup.height, high = s64(height) * m_setup.width;
    s32 fitWidth = wide > high ? s32(high / m_setup.height) : width;
    s32 fitHeight = wide > high ? height : s32(wide / m_setup.width);
    s32 left = (width - fitWidth) / 2, top = (height - fitHeight) / 2;
    return {left, top, left + fitWidth, top + fitHeight};
}

void Core::SetGamma(const D3DGAMMARAMP& ramp) {
    m_gamma = ramp;
    m_gammaChanged = true;
}

// Whoever is late doesn't wait, and the next picture may make up for it.
void Core::AwaitScreen() {
    using namespace std::chrono;
    constexpr s32 usualRate = 60, leastRate = 24;    // what remote and virtual screens tell may be nothing, or nonsense
    SDL_DisplayMode mode = {};
    SDL_GetDesktopDisplayMode(std::max(SDL_GetWindowDisplayIndex(m_window), 0), &mode);
    const nanoseconds time = nanoseconds(1s) / (mode.refresh_rate < leastRate ? usualRate : mode.refresh_rate);
    m_presented = std::max(m_presented + time, steady_clock::now() - time);
    std::this_thread::sleep_until(m_presented);
}

void Core::Present() {
    Use();
    s32 width = 0, height = 0;
    SDL_GL_GetDrawableSize(m_window, &width, &height);
    if (!m_setup.window || SDL_GetWindowFlags(m_window) & SDL_WINDOW_MINIMIZED || width <= 0 || height <= 0)
        return;
    const HostRect rect = PictureRect();
    bool usesRamp = false;
    for (u32 i = 0; i < 256 && !m_setup.windowed; ++i)
        usesRamp = usesRamp || m_gamma.red[i] >> 1 != 257 * i >> 1 || m_gamma.green[i] >> 1 != 257 * i >> 1 ||
                   m_gamma.blue[i] >> 1 != 257 * i >> 1;

    Surface& picture = Resolve(*m_backBuffer.Get());
    BindFramebuffers(Framebuffer(&picture, nullptr), 0);
    // Drawn in software, a window keeps the size that it was made with until its first picture is out: that one is
    // black.
    const bool isFirst = !std::exchange(m_hasPresented, true);
    if (rect.Width() < width || rect.Height() < height || isFirst) {
        gl.ClearColor(0, 0, 0, 1);
        gl.ColorMask(1, 1, 1, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT);
        m_dirty |= DirtyMask;
    }
    if (isFirst) {
        SDL_GL_SwapWindow(m_window);
        gl.Clear(GL_COLOR_BUFFER_BIT);
    }
    const GLint columns = GLint(m_setup.width), rows = GLint(m_setup.height);
    if (usesRamp || rect.Width() != columns || rect.Height() != rows)
        DrawPicture(picture.Name(), rect, height, usesRamp);
    else                                             // the window's row 0 is at the bottom, the picture's on top
        gl.BlitFramebuffer(0, 0, columns, rows, rect.left, height - rect.top, rect.right, height - rect.bottom,
                           GL_COLOR_BUFFER_BIT, GL_NEAREST);
    SDL_GL_SwapWindow(m_window);
    if (m_waitsItself)
        AwaitScreen();
}

// Scales the picture, or looks every channel up in the ramp. The software driver has a quick way to scale, a third of a
// blit's time, for a plain program with a coordinate of four numbers.
void Core::DrawPicture(GLuint picture, const HostRect& rect, s32 height, bool usesRamp) {
    GLuint& pipeline = m_presentPipelines[usesRamp];
    if (!pipeline) {
        const std::string head = "#version 330 core\n#extension GL_ARB_separate_shader_objects : require\n";
        VertexProgram vertex;
        FragmentProgram fragment;
        vertex.name = m_programs.Build(GL_VERTEX_SHADER, head +
            "out gl_PerVertex { vec4 gl_Position; };\nlayout(location = 0) out vec4 at;\n"
            "void main() {\n"
            "    vec2 corner = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);\n"
            "    at = vec4(corner.x, 1.0 - corner.y, 0.0, 1.0);\n"
            "    gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);\n}\n");
        fragment.name = m_programs.Build(GL_FRAGMENT_SHADER, head +
            "layout(location = 0) in vec4 at;\nlayout(location = 0) out vec4 result;\n"
            "uniform sampler2D picture, ramp;\n"
            "void main() {\n    result = texture(picture, at.xy);\n" + (usesRamp ?
            "    vec3 c = (result.rgb * 255.0 + 0.5) / 256.0;\n"
            "    result = vec4(texture(ramp, vec2(c.r, 0.5)).r, texture(ramp, vec2(c.g, 0.5)).g,\n"
            "                  texture(ramp, vec2(c.b, 0.5)).b, 1.0);\n}\n" : "}\n"));
        gl.ProgramUniform1i(fragment.name, gl.GetUniformLocation(fragment.name, "ramp"), 1);
        pipeline = m_programs.Pipeline(vertex, fragment);
    }
    if (!m_presentArray) {
        gl.GenVertexArrays(1, &m_presentArray);
        gl.GenTextures(1, &m_gammaTexture);
    }
    auto bind = [&](u32 unit, GLuint texture, GLint filter) {
        gl.ActiveTexture(GL_TEXTURE0 + unit);
        gl.BindTexture(GL_TEXTURE_2D, texture);
        gl.BindSampler(unit, 0);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    };
    if (usesRamp)
        bind(1, m_gammaTexture, GL_NEAREST);
    if (usesRamp && m_gammaChanged) {
        u16 ramp[256][3];
        for (u32 i = 0; i < 256; ++i) {
            ramp[i][0] = m_gamma.red[i];
            ramp[i][1] = m_gamma.green[i];
            ramp[i][2] = m_gamma.blue[i];
        }
        gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGB16, 256, 1, 0, GL_RGB, GL_UNSIGNED_SHORT, ramp);
        m_gammaChanged = false;
    }
    bind(0, picture, GL_LINEAR);

    for (GLenum what : {GL_BLEND, GL_DEPTH_TEST, GL_STENCIL_TEST, GL_CULL_FACE})
        gl.Disable(what);
    gl.ColorMask(1, 1, 1, 1);
    gl.PolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    gl.Viewport(0, 0, 0, 0);                         // at a change of it, drivers learn of the window's new height
    gl.Viewport(rect.left, height - rect.bottom, rect.Width(), rect.Height());
    gl.DepthRange(0, 1);
    gl.BindProgramPipeline(pipeline);
    gl.BindVertexArray(m_presentArray);
    gl.DrawArrays(GL_TRIANGLES, 0, 3);

    m_unit = 0;
    m_array = m_pipeline = 0;
    memset(m_bound, 0, sizeof m_bound);
    memset(m_boundSampler, 0, sizeof m_boundSampler);
    m_samplersChanged = 0xFF;
    m_dirty = DirtyAll;
}
