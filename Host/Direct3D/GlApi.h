#pragma once
#include "Base/rtl/Types.h"

#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

// OpenGL 3.3 core with separate shader objects, fetched through SDL.

#define GL_FUNCTIONS(X) \
    X(ActiveTexture) X(AttachShader) X(BindBuffer) X(BindFramebuffer) X(BindProgramPipeline) X(BindRenderbuffer) \
    X(BindSampler) X(BindTexture) X(BindVertexArray) X(BlendFunc) X(BlitFramebuffer) X(BufferData) \
    X(CheckFramebufferStatus) X(Clear) X(ClearColor) X(ClearDepth) X(ClearStencil) X(ColorMask) X(CompileShader) \
    X(CompressedTexImage2D) X(CompressedTexSubImage2D) X(CreateProgram) X(CreateShader) X(CullFace) \
    X(DeleteBuffers) X(DeleteFramebuffers) X(DeleteProgram) X(DeleteProgramPipelines) X(DeleteRenderbuffers) \
    X(DeleteShader) X(DeleteTextures) X(DeleteVertexArrays) X(DepthFunc) X(DepthMask) \
    X(DepthRange) X(DetachShader) X(Disable) X(DrawArrays) X(DrawElementsBaseVertex) \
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
    decltype(&glDebugMessageCallback) DebugMessageCallback;      // null where the driver lacks it

    // Fetches everything for the context that is current; false when something is missing.
    bool Load();
};
extern GlApi gl;

bool GlHasExtension(const char* name);
u32  GlErrorCount();                                 // messages of type error since the start; tests expect none
void GlLog(const char* format, ...) __attribute__((format(printf, 1, 2)));
