/*
 * Sets up plain OpenGL for a benchmark: a context with its own framebuffer, textures and shader
 * programs. The context comes first, because the other functions work on whichever context is
 * current. The new context stays current afterwards, so callers have to switch back to the
 * client's.
 */
#pragma once
#include "Host/Direct3D/GlApi.h"

#include <SDL.h>

#include <tuple>
#include <utility>
#include <vector>

// Functions for benchmarks that compare the client with direct use of OpenGL.

// Creates another context for the current window. It draws to a framebuffer of this size.
inline SDL_GLContext PlainGlCreateContext(u32 width, u32 height) {
    SDL_GLContext context = SDL_GL_CreateContext(SDL_GL_GetCurrentWindow());
    if (!context)
        FATAL("A second OpenGL context can't be created");
    // The framebuffer stays bound in the new context, so callers don't need its name.
    GLuint renderbuffers[2], framebuffer;
    gl.GenFramebuffers(1, &framebuffer);
    gl.BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    gl.GenRenderbuffers(2, renderbuffers);
    for (auto [renderbuffer, format, attachment] :
         {std::tuple{renderbuffers[0], GL_RGBA8, GL_COLOR_ATTACHMENT0},
          std::tuple{renderbuffers[1], GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT}}) {
        gl.BindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
        // 0 samples means no multisampling.
        gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, 0, GLenum(format), GLsizei(width), GLsizei(height));
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GLenum(attachment), GL_RENDERBUFFER, renderbuffer);
    }
    gl.Viewport(0, 0, GLsizei(width), GLsizei(height));
    gl.Enable(GL_DEPTH_TEST);
    gl.DepthFunc(GL_LEQUAL);
    return context;
}

// Creates a square texture with this width.
inline GLuint PlainGlCreateTexture(u32 width, const std::vector<u32>& pixels) {
    GLuint texture;
    gl.GenTextures(1, &texture);
    gl.BindTexture(GL_TEXTURE_2D, texture);
    // With this format and type each u32 is read as 0xAARRGGBB, whatever the byte order.
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, GLsizei(width), GLsizei(width), 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                  pixels.data());
    // The default filter needs mipmaps. With only level 0 the texture would be incomplete and
    // would be sampled as black.
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    return texture;
}

inline GLuint PlainGlCreateProgram(const char* vertexShader, const char* fragmentShader) {
    GLuint program = gl.CreateProgram();
    for (auto [type, source] :
         {std::pair{GL_VERTEX_SHADER, vertexShader}, std::pair{GL_FRAGMENT_SHADER, fragmentShader}}) {
        GLuint shader = gl.CreateShader(type);
        gl.ShaderSource(shader, 1, &source, nullptr);
        gl.CompileShader(shader);
        gl.AttachShader(program, shader);
    }
    // A shader that didn't compile makes linking fail, so the check below covers both steps.
    gl.LinkProgram(program);
    GLint isLinked = 0;
    gl.GetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (!isLinked)
        FATAL("The benchmark's OpenGL program can't be linked");
    return program;
}
