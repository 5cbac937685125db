#pragma once
#include "Host/Direct3D/GlApi.h"

#include <SDL.h>

#include <tuple>
#include <utility>
#include <vector>

// What the benches that draw directly in OpenGL need besides their draws.

// A context of its own on the window that is current, drawing to a target of this size.
inline SDL_GLContext PlainGlContext(u32 width, u32 height) {
    SDL_GLContext context = SDL_GL_CreateContext(SDL_GL_GetCurrentWindow());
    if (!context)
        FATAL("There is no second OpenGL context");
    GLuint surfaces[2], framebuffer;
    gl.GenFramebuffers(1, &framebuffer);
    gl.BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    gl.GenRenderbuffers(2, surfaces);
    for (auto [surface, format, place] : {std::tuple{surfaces[0], GL_RGBA8, GL_COLOR_ATTACHMENT0},
                                          std::tuple{surfaces[1], GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT}}) {
        gl.BindRenderbuffer(GL_RENDERBUFFER, surface);
        gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, 0, GLenum(format), GLsizei(width), GLsizei(height));
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GLenum(place), GL_RENDERBUFFER, surface);
    }
    gl.Viewport(0, 0, GLsizei(width), GLsizei(height));
    gl.Enable(GL_DEPTH_TEST);
    gl.DepthFunc(GL_LEQUAL);
    return context;
}

inline GLuint PlainGlTexture(u32 edge, const std::vector<u32>& pixels) {
    GLuint name;
    gl.GenTextures(1, &name);
    gl.BindTexture(GL_TEXTURE_2D, name);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, GLsizei(edge), GLsizei(edge), 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                  pixels.data());
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    return name;
}

inline GLuint PlainGlProgram(const char* vertex, const char* fragment) {
    GLuint name = gl.CreateProgram();
    for (auto [stage, text] : {std::pair{GL_VERTEX_SHADER, vertex}, std::pair{GL_FRAGMENT_SHADER, fragment}}) {
        GLuint shader = gl.CreateShader(stage);
        gl.ShaderSource(shader, 1, &text, nullptr);
        gl.CompileShader(shader);
        gl.AttachShader(name, shader);
    }
    gl.LinkProgram(name);
    GLint linked = 0;
    gl.GetProgramiv(name, GL_LINK_STATUS, &linked);
    if (!linked)
        FATAL("The program for comparison isn't linked");
    return name;
}
