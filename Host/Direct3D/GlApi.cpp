/*
 * Fills the global table `gl` with driver functions and passes OpenGL errors to the host's debug
 * log. Load needs a current context and comes first, because GlHasExtension and GlClearErrors call
 * through the table. If the driver has debug messages, Load registers OnMessage, whose count
 * GlErrorCount returns.
 */
#include "Host/Direct3D/GlApi.h"
#include "Host/HostError.h"

#include <SDL2/SDL.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>

GlApi gl;

// Atomic because a driver may call OnMessage from a thread of its own.
static std::atomic<u32> s_errors;

static void APIENTRY OnMessage(GLenum, GLenum type, GLuint, GLenum, GLsizei, const GLchar* text, const void*) {
    if (type != GL_DEBUG_TYPE_ERROR)
        return;
    // An invalid draw call is reported again in every frame, so log only the first messages.
    if (++s_errors <= 20)
        GlLog("OpenGL: %s", text);
}

bool GlApi::Load() {
    bool isComplete = true;
    auto fetch = [&](auto& function, const char* name) {
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(SDL_GL_GetProcAddress(name));
        isComplete = isComplete && function;
    };
#define GL_FETCH(name) fetch(name, "gl" #name);
    GL_FUNCTIONS(GL_FETCH)
#undef GL_FETCH
    // SDL can return functions that do nothing, so check the extension, too.
    if (!isComplete || !GlHasExtension("GL_ARB_separate_shader_objects"))
        return false;
    // Stays null without GL_KHR_debug, and then no errors are counted.
    DebugMessageCallback = nullptr;
    if (GlHasExtension("GL_KHR_debug"))
        DebugMessageCallback =
            reinterpret_cast<decltype(DebugMessageCallback)>(SDL_GL_GetProcAddress("glDebugMessageCallback"));
    if (DebugMessageCallback) {
        DebugMessageCallback(OnMessage, nullptr);
        Enable(GL_DEBUG_OUTPUT);
    }
    return true;
}

void GlClearErrors() {
    // OpenGL can hold several error flags, and a call returns and resets just one.
    while (gl.GetError() != GL_NO_ERROR) {
    }
}

bool GlHasExtension(const char* name) {
    GLint count = 0;
    gl.GetIntegerv(GL_NUM_EXTENSIONS, &count);
    for (GLint i = 0; i < count; ++i) {
        if (!strcmp(reinterpret_cast<const char*>(gl.GetStringi(GL_EXTENSIONS, GLuint(i))), name))
            return true;
    }
    return false;
}

u32 GlErrorCount() {
    return s_errors;
}

void GlLog(const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    // Cuts the text after 1023 characters, which leaves room for the final zero.
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    HostDebugText(text);
}
