#pragma once
#include "Base/rtl/Types.h"

#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

// The functions of OpenGL 3.3 core and of the extension for separate shader objects, loaded by SDL.

#define GL_FUNCTIONS(X) \
    X(ActiveTexture) X(AttachShader) X(BindBuffer) X(BindFramebuffer) X(BindProgramPipeline) X(BindRenderbuffer) \
    X(BindSampler) X(BindTexture) X(BindVertexArray) X(BlendFunc) X(BlitFramebuffer) X(BufferData) \
    X(CheckFramebufferStatus) X(Clear) X(ClearColor) X(ClearDepth) X(ClearStencil) X(ColorMask) X(CompileShader) \
    X(CompressedTexImage2D) X(CompressedTexSubImage2D) X(CreateProgram) X(CreateShader) X(CullFace) \
    X(DeleteBuffers) X(DeleteFramebuffers) X(DeleteProgram) X(DeleteProgramPipelines) X(DeleteRenderbuffers) \
    X(DeleteShader) X(DeleteTextures) X(DeleteVertexArrays) X(DepthFunc) X(DepthMask) \
    X(DepthRange) X(DetachShader) X(Disable) X(DrawArrays) X(DrawElementsBaseVertex) X(DrawRangeElementsBaseVertex) \
    X(Enable) X(EnableVertexAttribArray) X(Finish) X(FramebufferRenderbuffer) X(FramebufferTexture2D) X(FrontFace) \
    X(GenBuffers) X(GenFramebuffers) X(GenProgramPipelines) X(GenRenderbuffers) X(GenSamplers) X(GenTextures) \
    X(GenVertexArrays) X(GetCompressedTexImage) X(GetError) X(GetFloatv) X(GetIntegerv) X(GetProgramBinary) \
    X(GetProgramInfoLog) X(GetProgramiv) X(GetRenderbufferParameteriv) X(GetShaderInfoLog) X(GetShaderiv) \
    X(GetString) X(GetStringi) X(GetTexImage) X(GetUniformLocation) X(LinkProgram) X(MapBufferRange) X(PixelStorei) \
    X(PolygonMode) X(ProgramBinary) X(ProgramParameteri) X(ProgramUniform1i) X(ProgramUniform4fv) \
    X(ReadPixels) X(RenderbufferStorageMultisample) X(SamplerParameterf) X(SamplerParameteri) X(Scissor) \
    X(ShaderSource) X(StencilFunc) X(StencilMask) X(StencilOp) X(TexImage2D) X(TexParameteri) X(TexSubImage2D) \
    X(UnmapBuffer) X(UseProgram) X(Uniform4fv) X(UseProgramStages) X(VertexAttrib4f) X(VertexAttribPointer) X(Viewport)

struct GlApi {
#define GL_MEMBER(name) decltype(&gl##name) name;
    GL_FUNCTIONS(GL_MEMBER)
#undef GL_MEMBER
    decltype(&glDebugMessageCallback) DebugMessageCallback;      // null if the driver doesn't have it

    // Loads all functions for the current context. Returns false if one is missing.
    bool Load();
};
extern GlApi gl;

// Discards earlier errors, so that gl.GetError only returns errors of later calls.
void GlClearErrors();
bool GlHasExtension(const char* name);
// Returns the number of errors that the driver has reported since the start. Tests expect none.
u32  GlErrorCount();
void GlLog(const char* format, ...) __attribute__((format(printf, 1, 2)));
