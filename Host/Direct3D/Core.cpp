#include "Host/Direct3D/Core.h"
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInternal.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

Core* Core::s_current = nullptr;
std::vector<Core*> Core::s_all;

// The Dirty... flags to set when a render state changes. They tell the next draw what to apply again.
struct StateEffects {
    std::array<u16, 256> effects = {};
    constexpr StateEffects() {
        effects[D3DRS_ZENABLE] = effects[D3DRS_ZWRITEENABLE] = effects[D3DRS_ZFUNC] = Core::DirtyDepth;
        effects[D3DRS_FILLMODE] = effects[D3DRS_CULLMODE] = effects[D3DRS_MULTISAMPLEANTIALIAS] = Core::DirtyRaster;
        effects[D3DRS_SRCBLEND] = effects[D3DRS_DESTBLEND] = effects[D3DRS_ALPHABLENDENABLE] = Core::DirtyBlend;
        effects[D3DRS_COLORWRITEENABLE] = Core::DirtyMask;
        effects[D3DRS_ALPHATESTENABLE] = effects[D3DRS_ALPHAFUNC] = Core::DirtyFragment;
        effects[D3DRS_DEPTHBIAS] = Core::DirtyViewport;
        for (DWORD state : {D3DRS_LIGHTING, D3DRS_FOGVERTEXMODE, D3DRS_NORMALIZENORMALS, D3DRS_VERTEXBLEND,
                            D3DRS_INDEXEDVERTEXBLENDENABLE})
            effects[state] = Core::DirtyVertex;
        for (DWORD state = D3DRS_STENCILENABLE; state <= D3DRS_STENCILWRITEMASK; ++state)
            effects[state] = Core::DirtyStencil;
    }
};
static constexpr StateEffects STATE_EFFECTS;

struct StateDefault { DWORD state, value; };
static constexpr DWORD FLOAT_ONE = std::bit_cast<DWORD>(1.0f);
static constexpr StateDefault RENDER_DEFAULTS[] = {
    {D3DRS_ZENABLE, 1}, {D3DRS_FILLMODE, D3DFILL_SOLID}, {D3DRS_ZWRITEENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO}, {D3DRS_CULLMODE, D3DCULL_CCW}, {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS}, {D3DRS_FOGEND, FLOAT_ONE}, {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP}, {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS}, {D3DRS_STENCILMASK, ~0u}, {D3DRS_STENCILWRITEMASK, ~0u},
    {D3DRS_TEXTUREFACTOR, ~0u}, {D3DRS_LIGHTING, 1}, {D3DRS_LOCALVIEWER, 1}, {D3DRS_MULTISAMPLEANTIALIAS, 1},
    {D3DRS_COLORWRITEENABLE, 15},
};
static constexpr StateDefault STAGE_DEFAULTS[] = {
    {D3DTSS_COLOROP, D3DTOP_DISABLE}, {D3DTSS_COLORARG1, D3DTA_TEXTURE}, {D3DTSS_COLORARG2, D3DTA_CURRENT},
    {D3DTSS_ALPHAOP, D3DTOP_DISABLE}, {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}, {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
    {D3DTSS_RESULTARG, D3DTA_CURRENT},
};
static constexpr StateDefault SAMPLER_DEFAULTS[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSW, D3DTADDRESS_WRAP},
    {D3DSAMP_MAGFILTER, D3DTEXF_POINT}, {D3DSAMP_MINFILTER, D3DTEXF_POINT}, {D3DSAMP_MIPFILTER, D3DTEXF_NONE},
    {D3DSAMP_MAXANISOTROPY, 1},
};

Core::~Core() {
    std::erase(s_all, this);
    if (m_context) {
        UseContext();
        m_programs.Close();
        s_current = nullptr;
        SDL_GL_MakeCurrent(nullptr, nullptr);
        SDL_GL_DeleteContext(m_context);
    }
    if (m_hiddenWindow)
        SDL_DestroyWindow(m_hiddenWindow);
    if (m_isVideoStarted)
        HostVideoStop();
}

void Core::MakeCurrent() {
    if (SDL_GL_MakeCurrent(m_window, m_context) != 0)
        GlLog("Can't make the OpenGL context current: %s", SDL_GetError());
    s_current = this;
}

bool Core::CreateContext() {
    m_isVideoStarted = HostVideoStart();
    HostD3dWindowAttributes();
    m_window = HostWindowSdl(m_setup.window);
    m_context = m_isVideoStarted && m_window ? SDL_GL_CreateContext(m_window) : nullptr;
    if (!m_context || !gl.Load()) {
        GlLog("Can't create an OpenGL context for the window: %s", SDL_GetError());
        return false;
    }
    s_all.push_back(this);
    s_current = this;
    m_programs.Open();
    gl.FrontFace(GL_CCW);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 1);
    // Vertices without colours are white. All other missing elements are 0, 0, 0, 1 by default.
    gl.VertexAttrib4f(LocationColor0, 1, 1, 1, 1);
    gl.VertexAttrib4f(LocationColor1, 1, 1, 1, 1);
    CreateBlackTextures();
    return true;
}

// Texture units without a texture read black.
void Core::CreateBlackTextures() {
    const u32 black = 0xFF000000;
    gl.GenTextures(2, m_blackTextures);
    BindForUpload(GL_TEXTURE_2D, m_blackTextures[0]);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, &black);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    BindForUpload(GL_TEXTURE_CUBE_MAP, m_blackTextures[1]);
    for (u32 face = 0; face < 6; ++face)
        gl.TexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 1, 1, 0, GL_BGRA,
                      GL_UNSIGNED_INT_8_8_8_8_REV, &black);
    gl.TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAX_LEVEL, 0);
}

// Creates or resets the device: the surfaces are created again, and all states get their default values.
HRESULT Core::Open(const PresentSetup& setup) {
    m_setup = setup;
    if (!m_context && !CreateContext())
        return D3DERR_NOTAVAILABLE;
    Unbind();
    m_window = HostWindowSdl(setup.window);
    MakeCurrent();
    // If the driver can't wait for the screen's refresh, Present does it instead.
    const bool waitsForScreen = setup.interval != D3DPRESENT_INTERVAL_IMMEDIATE;
    const bool isRefused = SDL_GL_SetSwapInterval(waitsForScreen) != 0;
    if (isRefused)
        SDL_ClearError();
    m_waitsForRefresh = waitsForScreen && isRefused;
    const HRESULT result = CreateBackBuffer();
    // Set the defaults even without a back buffer: the program can set states before it resets the device again.
    SetDefaults();
    return result;
}

void Core::Close() {
    if (m_context)
        UseContext();
    Unbind();
    m_scratchBuffer.reset();
    m_backBuffer = m_autoDepth = m_resolved = nullptr;
    RemoveUser(D3DPOOL_MANAGED);
}

Surface* Core::CreateSurface(D3DFORMAT format, u32 width, u32 height, u32 sampleCount, DWORD usage) {
    Surface* surface =
        new Surface(*this, {format, D3DRTYPE_SURFACE, usage, D3DPOOL_DEFAULT, sampleCount, 0, width, height});
    if (surface->Allocate())
        return surface;
    surface->Release();
    return nullptr;
}

// Creates the surfaces that the device draws to by default: the back buffer and, if requested, its depth surface.
HRESULT Core::CreateBackBuffer() {
    m_backBuffer = m_autoDepth = m_resolved = nullptr;
    // Other implementations of Direct3D refuse a reset while resources in the default pool still exist. This one only
    // logs them.
    if (m_defaultPoolUsers)
        GlLog("Resources in the default pool that weren't released before the reset: %u", m_defaultPoolUsers);
    auto create = [&](D3DFORMAT format, DWORD usage) {
        return RefFromNew(CreateSurface(format, m_setup.width, m_setup.height, m_setup.sampleCount, usage));
    };
    m_backBuffer = create(m_setup.format, D3DUSAGE_RENDERTARGET);
    if (!m_backBuffer)
        return D3DERR_OUTOFVIDEOMEMORY;
    if (!m_setup.depthFormat)
        return D3D_OK;
    m_autoDepth = create(m_setup.depthFormat, D3DUSAGE_DEPTHSTENCIL);
    return m_autoDepth ? D3D_OK : D3DERR_OUTOFVIDEOMEMORY;
}

void Core::Unbind() {
    m_target = m_depth = nullptr;
    for (u32 i = 0; i < 8; ++i)
        SetTexture(i, nullptr);
    m_vertexShader = nullptr;
    m_pixelShader = nullptr;
    m_stream = nullptr;
    m_indices = nullptr;
    m_layoutId = 0;
}

// Sets all states to the values that Direct3D gives to a new device.
void Core::SetDefaults() {
    memset(m_renderStates, 0, sizeof m_renderStates);
    memset(m_stageStates, 0, sizeof m_stageStates);
    memset(m_samplerStates, 0, sizeof m_samplerStates);
    for (const StateDefault& row : RENDER_DEFAULTS)
        m_renderStates[row.state] = row.value;
    for (u32 i = 0; i < 8; ++i) {
        for (const StateDefault& row : STAGE_DEFAULTS)
            m_stageStates[i][row.state] = row.value;
        for (const StateDefault& row : SAMPLER_DEFAULTS)
            m_samplerStates[i][row.state] = row.value;
        m_stageStates[i][D3DTSS_TEXCOORDINDEX] = i;
    }
    m_stageStates[0][D3DTSS_COLOROP] = D3DTOP_MODULATE;
    m_stageStates[0][D3DTSS_ALPHAOP] = D3DTOP_SELECTARG1;
    m_vertexConstants.Clear();
    m_pixelConstants.Clear();
    m_fixedVertices.Clear();
    m_pixelSystem.Clear();
    m_pixelSystem.Set(PixelSystemFog, 0, 0, 0, 1);               // no fog
    m_pixelSystem.Set(PixelSystemFactor, 1, 1, 1, 1);            // white
    m_pixelSystem.Set(PixelSystemAlpha, 0, 1, 1, 1);             // less, equal and greater values all pass
    // A gamma ramp that changes nothing: multiplying by 257 maps the range 0-255 to 0-65535.
    for (u32 i = 0; i < 256; ++i)
        m_gamma.red[i] = m_gamma.green[i] = m_gamma.blue[i] = u16(257 * i);
    m_isGammaChanged = true;
    m_dirty = DirtyAll;
    m_changedSamplers = m_changedStages = 0xFF;
    if (m_backBuffer)
        SetTarget(*m_backBuffer.Get());
    m_depth = m_autoDepth;
}

static std::array<f32, 4> ColorToFloats(D3DCOLOR color) {
    return {f32(color >> 16 & 0xFF) / 255, f32(color >> 8 & 0xFF) / 255, f32(color & 0xFF) / 255,
            f32(color >> 24) / 255};
}

// Stores a render state. If fragment programs need it as a constant, it is converted here. The next draw applies all
// other states.
HRESULT Core::SetRenderState(DWORD state, DWORD value) {
    if (state >= std::size(m_renderStates))
        return D3DERR_INVALIDCALL;
    if (m_renderStates[state] == value)
        return D3D_OK;
    m_renderStates[state] = value;
    m_dirty |= STATE_EFFECTS.effects[state];
    switch (state) {
    case D3DRS_FOGENABLE: case D3DRS_FOGCOLOR: {
        const std::array<f32, 4> color = ColorToFloats(m_renderStates[D3DRS_FOGCOLOR]);
        // The minimum fraction of a pixel's own colour that stays visible in the fog. 1 disables the fog.
        const f32 minVisibility = m_renderStates[D3DRS_FOGENABLE] ? 0 : 1;
        m_pixelSystem.Set(PixelSystemFog, color[0], color[1], color[2], minVisibility);
        break;
    }
    case D3DRS_AMBIENT: case D3DRS_FOGSTART: case D3DRS_FOGEND:
        m_fixedVertices.MarkChanged();
        break;
    case D3DRS_TEXTUREFACTOR:
        m_pixelSystem.Set(PixelSystemFactor, ColorToFloats(value).data(), 1);
        break;
    case D3DRS_ALPHAREF: case D3DRS_ALPHAFUNC: {
        // The bits of D3DCMP_... - 1 say for which results of the comparison a pixel passes: 1 for less, 2 for equal, 4
        // for greater.
        const DWORD passes = m_renderStates[D3DRS_ALPHAFUNC] - 1;
        const f32 reference = f32(m_renderStates[D3DRS_ALPHAREF] & 0xFF);
        const f32 passesIfLess = f32(passes & 1), passesIfEqual = f32(passes >> 1 & 1);
        const f32 passesIfGreater = f32(passes >> 2 & 1);
        m_pixelSystem.Set(PixelSystemAlpha, reference, passesIfLess, passesIfEqual, passesIfGreater);
        break;
    }
    }
    return D3D_OK;
}

// Stores a state of a texture stage. The states for bump mapping are passed to the fragment programs as constants. The
// others determine which programs are used.
HRESULT Core::SetStageState(DWORD stage, DWORD state, DWORD value) {
    if (stage >= 8 || state >= std::size(m_stageStates[0]))
        return D3DERR_INVALIDCALL;
    if (m_stageStates[stage][state] == value)
        return D3D_OK;
    m_stageStates[stage][state] = value;
    const DWORD* states = m_stageStates[stage];
    auto getFloat = [&](DWORD floatState) { return std::bit_cast<f32>(states[floatState]); };
    if (state >= D3DTSS_BUMPENVMAT00 && state <= D3DTSS_BUMPENVMAT11) {
        m_pixelSystem.Set(PixelSystemBump + stage, getFloat(D3DTSS_BUMPENVMAT00), getFloat(D3DTSS_BUMPENVMAT01),
                          getFloat(D3DTSS_BUMPENVMAT10), getFloat(D3DTSS_BUMPENVMAT11));
    } else if (state == D3DTSS_BUMPENVLSCALE || state == D3DTSS_BUMPENVLOFFSET) {
        m_pixelSystem.Set(PixelSystemLuminance + stage, getFloat(D3DTSS_BUMPENVLSCALE), getFloat(D3DTSS_BUMPENVLOFFSET),
                          0, 0);
    } else if (state == D3DTSS_TEXCOORDINDEX) {
        m_dirty |= DirtyVertex;
    } else if (state == D3DTSS_TEXTURETRANSFORMFLAGS) {
        m_dirty |= DirtyVertex | DirtyFragment;
    } else {
        m_changedStages |= 1u << stage;
        m_dirty |= DirtyFragment;
    }
    return D3D_OK;
}

HRESULT Core::SetSamplerState(DWORD sampler, DWORD state, DWORD value) {
    if (sampler >= 8 || state >= std::size(m_samplerStates[0]))
        return D3DERR_INVALIDCALL;
    if (m_samplerStates[sampler][state] != value) {
        m_samplerStates[sampler][state] = value;
        m_changedSamplers |= 1u << sampler;
        m_dirty |= DirtySamplers;
    }
    return D3D_OK;
}

static u32 WithBit(u32 mask, u32 bitIndex, bool isSet) {
    return (mask & ~(1u << bitIndex)) | u32(isSet) << bitIndex;
}

HRESULT Core::SetTexture(DWORD stage, IDirect3DBaseTexture* object) {
    if (stage >= 8)
        return D3DERR_INVALIDCALL;
    if (m_textureRefs[stage].Get() == object)
        return D3D_OK;
    Texture* texture = TextureFromInterface(object);
    const u32 textureMask = WithBit(m_textureMask, stage, texture != nullptr);
    const u32 cubeMask = WithBit(m_cubeMask, stage, texture && texture->IsCube());
    // The fragment program depends on which stages have a texture, and of which type.
    if (textureMask != m_textureMask || cubeMask != m_cubeMask)
        m_dirty |= DirtyFragment;
    m_textureMask = textureMask;
    m_cubeMask = cubeMask;
    m_textures[stage] = texture;
    m_textureRefs[stage] = object;
    m_dirty |= DirtyTextures;
    return D3D_OK;
}

void Core::SetVertexShader(VertexShader* shader) {
    if (m_vertexShader.Get() == shader)
        return;
    m_vertexShader = shader;
    m_dirty |= DirtyVertex;
}

void Core::SetPixelShader(PixelShader* shader) {
    if (m_pixelShader.Get() == shader)
        return;
    m_pixelShader = shader;
    m_dirty |= DirtyFragment;
}

HRESULT Core::SetVertexConstants(u32 first, const f32* data, u32 count) {
    if (!data || count > 256 || first > 256 - count)
        return D3DERR_INVALIDCALL;
    m_vertexConstants.Set(first, data, count);
    return D3D_OK;
}

HRESULT Core::SetPixelConstants(u32 first, const f32* data, u32 count) {
    if (!data || count > 32 || first > 32 - count)
        return D3DERR_INVALIDCALL;
    m_pixelConstants.Set(first, data, count);
    return D3D_OK;
}

u32 Core::RegisterLayout(const VertexLayout& layout) {
    for (u32 i = 0; i < m_layouts.size(); ++i) {
        if (m_layouts[i] == layout)
            return i + 1;
    }
    m_layouts.push_back(layout);
    return u32(m_layouts.size());
}

void Core::SetLayout(u32 layoutId) {
    if (m_layoutId == layoutId)
        return;
    auto isTransformed = [&](u32 id) { return id && GetLayout(id).isTransformed; };
    if (isTransformed(layoutId) != isTransformed(m_layoutId) || !m_layoutId)
        m_dirty |= DirtyVertex;
    m_layoutId = layoutId;
}

void Core::SetStream(VertexBuffer* buffer, u32 stride) {
    m_stream = buffer;
    m_stride = stride;
}

void Core::SetIndices(IndexBuffer* buffer) {
    m_indices = buffer;
}

void Core::SetTarget(Surface& target) {
    m_target = &target;
    m_dirty |= DirtyTarget | DirtyBlend;
    SetViewport({0, 0, target.Desc().Width, target.Desc().Height, 0, 1});
}

void Core::SetViewport(const D3DVIEWPORT9& viewport) {
    m_viewport = viewport;
    m_dirty |= DirtyViewport;
}

void Core::BindForUpload(GLenum target, GLuint name) {
    constexpr u32 uploadUnit = 8;                    // draws use 0 to 7
    if (m_activeUnit != uploadUnit) {
        m_activeUnit = uploadUnit;
        gl.ActiveTexture(GL_TEXTURE0 + uploadUnit);
    }
    gl.BindTexture(target, name);
}

void Core::ClearTextureBindings(GLuint name) {
    for (auto& unitBindings : m_boundTextures) {
        for (GLuint& binding : unitBindings) {
            if (binding == name)
                binding = 0;
        }
    }
}

void Core::RemoveFramebuffers(u64 resourceId) {
    std::erase_if(m_framebuffers, [&](const FramebufferEntry& entry) {
        const bool usesResource = Surface::GetResourceId(entry.colorKey) == resourceId ||
                                  Surface::GetResourceId(entry.depthKey) == resourceId;
        if (usesResource)
            DeleteFramebuffer(entry.name);
        return usesResource;
    });
}

void Core::DeleteFramebuffer(GLuint name) {
    if (m_boundFramebuffer == name) {
        m_boundFramebuffer = 0;
        m_dirty |= DirtyTarget;
    }
    gl.DeleteFramebuffers(1, &name);
}

void Core::BindFramebuffers(GLuint read, GLuint draw) {
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, read);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, draw);
    m_boundFramebuffer = draw;
    m_dirty |= DirtyTarget;
}

// Returns the OpenGL framebuffer that consists of these surfaces. Either can be null.
GLuint Core::GetFramebuffer(Surface* color, Surface* depth) {
    const u64 colorKey = color ? color->FramebufferKey() : 0;
    const u64 depthKey = depth ? depth->FramebufferKey() : 0;
    for (const FramebufferEntry& entry : m_framebuffers) {
        if (entry.colorKey == colorKey && entry.depthKey == depthKey)
            return entry.name;
    }
    const GLuint name = CreateFramebuffer(color, depth);
    m_framebuffers.push_back({colorKey, depthKey, name});
    return name;
}

// Creates an OpenGL framebuffer and binds it. Either surface can be null.
GLuint Core::CreateFramebuffer(Surface* color, Surface* depth) {
    // The OpenGL texture is only created by the first upload, and Attach needs it.
    Texture* texture = color ? color->GetTexture() : nullptr;
    if (texture && texture->NeedsUpload())
        texture->Upload();
    GLuint name = 0;
    gl.GenFramebuffers(1, &name);
    BindFramebuffers(name, name);
    if (color)
        color->Attach(GL_COLOR_ATTACHMENT0);
    if (depth)
        depth->Attach(depth->Desc().Format == D3DFMT_D16 ? GL_DEPTH_ATTACHMENT : GL_DEPTH_STENCIL_ATTACHMENT);
    if (gl.CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE && depth) {
        GlLog("A depth surface with %u samples can't be used with a render target with %u samples",
              depth->Desc().MultiSampleType, color ? color->Desc().MultiSampleType : 0);
        // Draw without a depth surface instead.
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, 0);
    }
    return name;
}

static GLenum ComparisonToGl(DWORD value) {
    static constexpr GLenum table[] = {GL_ALWAYS, GL_NEVER, GL_LESS, GL_EQUAL, GL_LEQUAL, GL_GREATER, GL_NOTEQUAL,
                                       GL_GEQUAL, GL_ALWAYS};
    return value < std::size(table) ? table[value] : GL_ALWAYS;
}

static GLenum StencilOperationToGl(DWORD value) {
    static constexpr GLenum table[] = {GL_KEEP, GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR};
    return value < std::size(table) ? table[value] : GL_KEEP;
}

static GLenum BlendFactorToGl(DWORD value, bool hasAlpha) {
    // Index: D3DBLEND_..., which begin with 1. 0 is invalid.
    static constexpr GLenum table[] = {GL_ONE, GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA,
                                       GL_ONE_MINUS_SRC_ALPHA, GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_DST_COLOR,
                                       GL_ONE_MINUS_DST_COLOR};
    // Render targets without alpha are treated as opaque, whatever their fourth byte contains.
    if (!hasAlpha && value == D3DBLEND_DESTALPHA)
        return GL_ONE;
    if (!hasAlpha && value == D3DBLEND_INVDESTALPHA)
        return GL_ZERO;
    return value < std::size(table) ? table[value] : GL_ONE;
}

static void SetEnabled(GLenum capability, bool isEnabled) {
    if (isEnabled)
        gl.Enable(capability);
    else
        gl.Disable(capability);
}

void Core::ApplyTarget() {
    GLuint name = GetFramebuffer(m_target.Get(), m_depth.Get());
    if (name != m_boundFramebuffer) {
        gl.BindFramebuffer(GL_FRAMEBUFFER, name);
        m_boundFramebuffer = name;
    }
}

// Passes the viewport to OpenGL, and to the vertex programs, which need it for two purposes: to shift all positions by
// about half a pixel, and to convert positions in pixels to clip space.
void Core::ApplyViewport() {
    const D3DVIEWPORT9& viewport = m_viewport;
    gl.Viewport(GLint(viewport.X), GLint(viewport.Y), GLsizei(viewport.Width), GLsizei(viewport.Height));
    gl.DepthRange(viewport.MinZ, viewport.MaxZ);
    const f32 width = f32(std::max(viewport.Width, 1u)), height = f32(std::max(viewport.Height, 1u));
    // Direct3D's pixel centres are half a pixel away from OpenGL's. VertexTailText explains why the shift is slightly
    // smaller than that.
    constexpr f32 shiftInPixels = 63.0f / 128;
    constexpr f32 clipSpaceSize = 2;                 // clip space ranges from -1 to 1
    m_vertexSystem.Set(VertexSystemClip, shiftInPixels * clipSpaceSize / width, shiftInPixels * clipSpaceSize / height,
                       std::bit_cast<f32>(m_renderStates[D3DRS_DEPTHBIAS]), 0);
    m_vertexSystem.Set(VertexSystemView, f32(viewport.X), f32(viewport.Y), clipSpaceSize / width,
                       clipSpaceSize / height);
}

// Updates OpenGL's state for each group of render states that has changed.
void Core::ApplyStates() {
    if (m_dirty & DirtyBlend) {
        bool hasAlpha = m_target && m_target->Desc().Format == D3DFMT_A8R8G8B8;
        SetEnabled(GL_BLEND, m_renderStates[D3DRS_ALPHABLENDENABLE]);
        gl.BlendFunc(BlendFactorToGl(m_renderStates[D3DRS_SRCBLEND], hasAlpha),
                     BlendFactorToGl(m_renderStates[D3DRS_DESTBLEND], hasAlpha));
    }
    if (m_dirty & DirtyDepth) {
        SetEnabled(GL_DEPTH_TEST, m_renderStates[D3DRS_ZENABLE]);
        gl.DepthMask(m_renderStates[D3DRS_ZWRITEENABLE] != 0);
        gl.DepthFunc(ComparisonToGl(m_renderStates[D3DRS_ZFUNC]));
    }
    if (m_dirty & DirtyRaster) {
        // Surfaces are stored upside down for OpenGL, so Direct3D's clockwise triangles are counterclockwise there,
        // which makes them front faces.
        DWORD cull = m_renderStates[D3DRS_CULLMODE];
        SetEnabled(GL_CULL_FACE, cull == D3DCULL_CW || cull == D3DCULL_CCW);
        gl.CullFace(cull == D3DCULL_CW ? GL_FRONT : GL_BACK);
        gl.PolygonMode(GL_FRONT_AND_BACK, m_renderStates[D3DRS_FILLMODE] == D3DFILL_WIREFRAME ? GL_LINE : GL_FILL);
        SetEnabled(GL_MULTISAMPLE, m_renderStates[D3DRS_MULTISAMPLEANTIALIAS]);
    }
    if (m_dirty & DirtyMask) {
        DWORD mask = m_renderStates[D3DRS_COLORWRITEENABLE];
        gl.ColorMask(mask & 1, mask >> 1 & 1, mask >> 2 & 1, mask >> 3 & 1);
    }
    if (m_dirty & DirtyStencil) {
        SetEnabled(GL_STENCIL_TEST, m_renderStates[D3DRS_STENCILENABLE]);
        gl.StencilOp(StencilOperationToGl(m_renderStates[D3DRS_STENCILFAIL]),
                     StencilOperationToGl(m_renderStates[D3DRS_STENCILZFAIL]),
                     StencilOperationToGl(m_renderStates[D3DRS_STENCILPASS]));
        gl.StencilFunc(ComparisonToGl(m_renderStates[D3DRS_STENCILFUNC]),
                       GLint(m_renderStates[D3DRS_STENCILREF] & 0xFF), m_renderStates[D3DRS_STENCILMASK]);
        gl.StencilMask(m_renderStates[D3DRS_STENCILWRITEMASK]);
    }
}

// Returns the source of a stage's texture coordinates for a value of D3DTSS_TEXCOORDINDEX: a coordinate set of the
// vertex, or a vector that is calculated, such as the normal.
static u8 GetCoordinateSource(DWORD coordinateIndex) {
    // D3DTSS_TCI_... are multiples of 0x10000, in the order of FixedVertexSource.
    const bool isCalculated =
        coordinateIndex >= D3DTSS_TCI_CAMERASPACENORMAL && coordinateIndex <= D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR;
    if (isCalculated)
        return u8(FixedVertexNormal - 1 + (coordinateIndex >> 16));
    return u8(coordinateIndex & 7);
}

// Describes the vertex program that the current states need if there is no vertex shader.
FixedVertexKey Core::BuildFixedVertexKey() const {
    FixedVertexKey key;
    key.isTransformed = GetLayout(m_layoutId).isTransformed;
    if (key.isTransformed) {
        // Vertices that are already transformed are used as they are. Stages can only select one of their coordinate
        // sets.
        for (u32 i = 0; i < 8; ++i)
            key.stages[i].source = u8(m_stageStates[i][D3DTSS_TEXCOORDINDEX] & 7);
        return key;
    }

    for (u32 i = 0; i < 8; ++i) {
        FixedVertexKey::Stage& stage = key.stages[i];
        const DWORD transformFlags = m_stageStates[i][D3DTSS_TEXTURETRANSFORMFLAGS];
        stage.source = GetCoordinateSource(m_stageStates[i][D3DTSS_TEXCOORDINDEX]);
        stage.componentCount = u8(std::min(transformFlags & 0xFF, 4u));
        stage.isProjected = transformFlags & D3DTTFF_PROJECTED;
    }
    key.hasLighting = m_renderStates[D3DRS_LIGHTING];
    key.hasFog = m_renderStates[D3DRS_FOGVERTEXMODE] == D3DFOG_LINEAR;
    key.normalisesNormals = m_renderStates[D3DRS_NORMALIZENORMALS];
    key.usesPalette =
        m_renderStates[D3DRS_VERTEXBLEND] == D3DVBF_0WEIGHTS && m_renderStates[D3DRS_INDEXEDVERTEXBLENDENABLE];
    return key;
}

// Packs the texture stages that have changed since the last call.
void Core::UpdatePackedStages() {
    for (u32 i = 0; i < 8; ++i) {
        const bool isChanged = m_changedStages >> i & 1;
        const DWORD* stage = m_stageStates[i];
        if (isChanged)
            m_packedStages[i] = PackStage(stage[D3DTSS_COLOROP], stage[D3DTSS_COLORARG1], stage[D3DTSS_COLORARG2],
                                          stage[D3DTSS_ALPHAOP], stage[D3DTSS_ALPHAARG1], stage[D3DTSS_ALPHAARG2]);
    }
    m_changedStages = 0;
}

// Returns a bit for each texture unit that has to read a cube texture.
u32 Core::GetCubeUnits() const {
    if (!m_pixelShader)
        return m_cubeMask;
    const CompiledPixelShader& shader = *m_pixelShader->compiled;
    const bool isTypeDeclared = shader.code.version >= 0x0200;
    if (isTypeDeclared)
        return shader.likelyCubes;
    // The type of a unit depends on the texture that is set. Without a texture, assume the type that the shader
    // probably expects.
    return (m_cubeMask & m_textureMask) | (shader.likelyCubes & ~m_textureMask);
}

// Describes the fragment program that the current states and the current vertex program need.
FragmentKey Core::BuildFragmentKey() {
    FragmentKey key;
    FragmentInputs inputs;
    if (m_pixelShader) {
        key.shader = m_pixelShader->compiled->id;
        inputs = m_pixelShader->compiled->inputs;
    } else {
        UpdatePackedStages();
        // The first stage without a colour operation ends the list.
        constexpr u32 colorOperationMask = 31;       // see PackStage
        for (u32 i = 0; i < 8; ++i) {
            if ((m_packedStages[i] & colorOperationMask) == D3DTOP_DISABLE)
                break;
            key.stages[i] = m_packedStages[i];
        }
        inputs = GetStageInputs(key.stages);
    }
    key.cubes = u8(GetCubeUnits() & inputs.units);
    for (u32 i = 0; i < 8; ++i) {
        const bool readsCoordinate = inputs.links & LinkCoordinate0 << i;
        if (readsCoordinate && m_stageStates[i][D3DTSS_TEXTURETRANSFORMFLAGS] & D3DTTFF_PROJECTED)
            key.projected |= 1 << i;
    }
    // The inputs that the fragment program reads, but the vertex program doesn't write.
    key.missing = u16(inputs.links & ~m_vertexProgram->outputs);
    // D3DCMP_ALWAYS and invalid functions need no test.
    const DWORD alphaFunction = m_renderStates[D3DRS_ALPHAFUNC];
    key.alphaTest =
        m_renderStates[D3DRS_ALPHATESTENABLE] && alphaFunction >= D3DCMP_NEVER && alphaFunction < D3DCMP_ALWAYS;
    return key;
}

// Selects the vertex program and the fragment program for the current states.
void Core::ApplyProgram() {
    u32 previousOutputs = m_vertexProgram ? m_vertexProgram->outputs : 0;
    if (m_dirty & DirtyVertex || !m_vertexProgram) {
        bool isTransformed = GetLayout(m_layoutId).isTransformed;
        if (m_vertexShader && !isTransformed)
            m_vertexProgram = m_vertexShader->compiled->program;
        else
            m_vertexProgram = m_programs.GetFixedVertexProgram(BuildFixedVertexKey());
    }
    // In place of values that the vertex program doesn't write, the fragment program has constants. So it may also have
    // to be replaced when the vertex program's outputs change.
    if (m_dirty & DirtyFragment || previousOutputs != m_vertexProgram->outputs) {
        const FragmentKey key = BuildFragmentKey();
        // If a stage's texture is missing, that stage and all later ones have no effect. The number of active stages is
        // a shader constant, so the same program can be used before and after the texture is loaded.
        if (!m_pixelShader)
            m_pixelSystem.Set(PixelSystemStages, f32(CountActiveStages(key.stages, m_textureMask)), 0, 0, 0);
        FragmentProgram* previousProgram = m_fragmentProgram;
        m_fragmentProgram = m_programs.GetFragmentProgram(key);
        if (m_fragmentProgram != previousProgram)
            m_dirty |= DirtyTextures | DirtySamplers;
    }
    GLuint pipeline = m_programs.GetPipeline(*m_vertexProgram, *m_fragmentProgram);
    if (pipeline != m_boundPipeline) {
        gl.BindProgramPipeline(pipeline);
        m_boundPipeline = pipeline;
    }
}

// Packs the sampler states that OpenGL's sampler objects depend on.
static u64 GetSamplerKey(const DWORD* states) {
    u64 key = states[D3DSAMP_MIPMAPLODBIAS];
    for (DWORD state : {D3DSAMP_ADDRESSU, D3DSAMP_ADDRESSV, D3DSAMP_MAGFILTER, D3DSAMP_MINFILTER, D3DSAMP_MIPFILTER})
        key = key << 3 | (states[state] & 7);
    return key << 5 | std::min(states[D3DSAMP_MAXANISOTROPY], 16u);
}

static GLint AddressModeToGl(DWORD address) {
    switch (address) {
    case D3DTADDRESS_CLAMP: return GL_CLAMP_TO_EDGE;
    case D3DTADDRESS_MIRROR: return GL_MIRRORED_REPEAT;
    }
    return GL_REPEAT;
}

static GLuint CreateSampler(const DWORD* states) {
    GLuint sampler = 0;
    gl.GenSamplers(1, &sampler);
    // Rows: the filter within a level, point or linear. Columns: only the first level, the nearest level, or a mixture
    // of two levels.
    static constexpr GLint minFilters[2][3] = {
        {GL_NEAREST, GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR},
        {GL_LINEAR, GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR}};
    bool isLinear = states[D3DSAMP_MINFILTER] >= D3DTEXF_LINEAR;
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_S, AddressModeToGl(states[D3DSAMP_ADDRESSU]));
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_T, AddressModeToGl(states[D3DSAMP_ADDRESSV]));
    gl.SamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER,
                         minFilters[isLinear][std::min(states[D3DSAMP_MIPFILTER], 2u)]);
    gl.SamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER,
                         states[D3DSAMP_MAGFILTER] >= D3DTEXF_LINEAR ? GL_LINEAR : GL_NEAREST);
    gl.SamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, std::bit_cast<f32>(states[D3DSAMP_MIPMAPLODBIAS]));
    f32 maxAnisotropy = AdapterGet().maxAnisotropy;
    if (states[D3DSAMP_MINFILTER] == D3DTEXF_ANISOTROPIC && maxAnisotropy > 1)
        gl.SamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY,
                             std::clamp(f32(states[D3DSAMP_MAXANISOTROPY]), 1.0f, maxAnisotropy));
    return sampler;
}

// Returns the OpenGL sampler object for a unit's sampler states.
GLuint Core::GetSampler(u32 unit) {
    const DWORD* states = m_samplerStates[unit];
    GLuint& sampler = m_samplers[GetSamplerKey(states)];
    if (!sampler)
        sampler = CreateSampler(states);
    return sampler;
}

// Returns the OpenGL texture that a unit reads, after uploading its changes. If there is no texture of the right type,
// or not enough memory for it, returns a black one.
GLuint Core::GetTextureName(u32 unit, bool isCube) {
    Texture* texture = m_textures[unit];
    if (!texture || texture->IsCube() != isCube)
        return m_blackTextures[isCube];
    if (texture->NeedsUpload() && !texture->Upload())
        return m_blackTextures[isCube];
    return texture->Name();
}

void Core::BindTexture(u32 unit, bool isCube) {
    const GLuint name = GetTextureName(unit, isCube);
    GLuint& binding = m_boundTextures[unit][isCube];
    if (binding == name)
        return;
    if (m_activeUnit != unit)
        gl.ActiveTexture(GL_TEXTURE0 + unit);
    m_activeUnit = unit;
    gl.BindTexture(isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, name);
    binding = name;
}

void Core::BindSampler(u32 unit) {
    const GLuint sampler = GetSampler(unit);
    if (sampler != m_boundSamplers[unit])
        gl.BindSampler(unit, sampler);
    m_boundSamplers[unit] = sampler;
}

// Binds the textures and samplers of all units that the fragment program reads.
void Core::ApplyTextures() {
    // Each step handles the lowest bit and clears it.
    for (u32 units = m_fragmentProgram->units; units; units &= units - 1) {
        const u32 unit = u32(std::countr_zero(units));
        BindTexture(unit, m_fragmentProgram->cubes >> unit & 1);
        if (m_changedSamplers >> unit & 1)
            BindSampler(unit);
        m_changedSamplers &= ~(1u << unit);
    }
}

// Applies everything that has changed since the last draw. Returns false if there is no program to draw with.
bool Core::ApplyChanges() {
    UseContext();
    // The order matters: ApplyProgram can set DirtyTextures, and uploads in ApplyTextures can set DirtyTarget.
    if (m_dirty & (DirtyVertex | DirtyFragment))
        ApplyProgram();
    if (!m_vertexProgram->name || !m_fragmentProgram->name)
        return false;
    if (m_dirty & (DirtyTextures | DirtySamplers))
        ApplyTextures();
    if (m_dirty & DirtyTarget)
        ApplyTarget();
    if (m_dirty & DirtyViewport)
        ApplyViewport();
    if (m_dirty & (DirtyBlend | DirtyDepth | DirtyRaster | DirtyMask | DirtyStencil))
        ApplyStates();
    m_dirty = 0;
    if (m_vertexProgram->isFixedFunction)
        m_vertexProgram->constants.Send(m_vertexProgram->name, m_fixedVertices.Update(m_renderStates));
    else
        m_vertexProgram->constants.Send(m_vertexProgram->name, m_vertexConstants);
    m_vertexProgram->systemValues.Send(m_vertexProgram->name, m_vertexSystem);
    m_fragmentProgram->constants.Send(m_fragmentProgram->name, m_pixelConstants);
    m_fragmentProgram->systemValues.Send(m_fragmentProgram->name, m_pixelSystem);
    return true;
}

// Tells the current vertex array where to find each element of a vertex.
static void SetVertexPointers(const VertexLayout& layout, const Buffer& buffer, u32 stride) {
    struct GlType { GLint size; GLenum type; GLboolean isNormalised; };
    // Index: D3DDECLTYPE_...
    static constexpr GlType glTypes[] = {{1, GL_FLOAT, 0}, {2, GL_FLOAT, 0}, {3, GL_FLOAT, 0}, {4, GL_FLOAT, 0},
                                         {GL_BGRA, GL_UNSIGNED_BYTE, 1}, {4, GL_UNSIGNED_BYTE, 0}};
    gl.BindBuffer(GL_ARRAY_BUFFER, buffer.Name());
    for (const VertexElement& element : layout.elements) {
        const GlType& glType = glTypes[element.type];
        gl.EnableVertexAttribArray(element.location);
        gl.VertexAttribPointer(element.location, glType.size, glType.type, glType.isNormalised, GLsizei(stride),
                               reinterpret_cast<const void*>(uintptr_t(element.offset)));
    }
}

// Binds a vertex buffer with the current layout and, unless it is null, an index buffer.
void Core::BindVertices(Buffer& buffer, u32 stride, Buffer* indices) {
    Buffer::VertexArray& array = buffer.GetVertexArray(m_layoutId, stride);
    if (m_boundVertexArray != array.name) {
        gl.BindVertexArray(array.name);
        m_boundVertexArray = array.name;
    }
    if (!array.isReady) {
        SetVertexPointers(GetLayout(m_layoutId), buffer, stride);
        array.isReady = true;
    }
    if (indices && array.indexBufferId != indices->Id()) {
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices->Name());
        array.indexBufferId = indices->Id();
    }
}

struct Primitive { GLenum mode; u32 vertexCount; };      // 0 vertices: invalid

// Returns the OpenGL mode and the number of vertices for a D3DPT_... type and a number of lines or triangles.
static Primitive GetPrimitive(DWORD type, u32 primitiveCount) {
    if (!primitiveCount || primitiveCount > 1u << 28)
        return {};
    switch (type) {
    case D3DPT_LINELIST: return {GL_LINES, primitiveCount * 2};
    case D3DPT_LINESTRIP: return {GL_LINE_STRIP, primitiveCount + 1};
    case D3DPT_TRIANGLELIST: return {GL_TRIANGLES, primitiveCount * 3};
    }
    return {};
}

bool Core::CanDrawFromStream() const {
    return m_stream && m_stride && m_layoutId && !m_stream->buffer.IsLocked();
}

HRESULT Core::Draw(DWORD type, u32 firstVertex, u32 primitiveCount) {
    const Primitive primitive = GetPrimitive(type, primitiveCount);
    if (!primitive.vertexCount || !CanDrawFromStream())
        return D3DERR_INVALIDCALL;
    const u64 endVertex = u64(firstVertex) + primitive.vertexCount;
    if (endVertex * m_stride > m_stream->buffer.Size())
        return D3DERR_INVALIDCALL;
    if (!ApplyChanges())
        return D3D_OK;
    BindVertices(m_stream->buffer, m_stride, nullptr);
    gl.DrawArrays(primitive.mode, GLint(firstVertex), GLsizei(primitive.vertexCount));
    return D3D_OK;
}

// All indices must be from minIndex up to minIndex + vertexCount - 1. Otherwise, software drivers read memory outside
// the vertices. With this range, they can process the vertices in order instead of looking up each one.
HRESULT Core::DrawIndexed(DWORD type, s32 baseVertex, u32 minIndex, u32 vertexCount, u32 firstIndex,
                          u32 primitiveCount) {
    const auto [mode, indexCount] = GetPrimitive(type, primitiveCount);
    if (!indexCount || !vertexCount || !CanDrawFromStream() || !m_indices || m_indices->buffer.IsLocked())
        return D3DERR_INVALIDCALL;
    const u64 endIndex = u64(firstIndex) + indexCount;
    if (endIndex * sizeof(u16) > m_indices->buffer.Size())
        return D3DERR_INVALIDCALL;
    if (!ApplyChanges())
        return D3D_OK;
    BindVertices(m_stream->buffer, m_stride, &m_indices->buffer);
    const uintptr_t firstByte = uintptr_t(firstIndex) * sizeof(u16);
    gl.DrawRangeElementsBaseVertex(mode, minIndex, minIndex + vertexCount - 1, GLsizei(indexCount), GL_UNSIGNED_SHORT,
                                   reinterpret_cast<const void*>(firstByte), baseVertex);
    return D3D_OK;
}

// Appends vertices to the scratch buffer, or writes them to its beginning if there isn't enough space left. Returns the
// index of the first vertex.
u32 Core::UploadScratchVertices(const void* data, u32 count, u32 stride) {
    u32 bytes = count * stride;
    if (!m_scratchBuffer || m_scratchBuffer->Size() < bytes) {
        m_scratchBuffer = std::make_unique<Buffer>(*this, std::max(bytes, 1u << 20), D3DPOOL_MANAGED);
        m_scratchBuffer->Allocate();
        m_scratchUsed = 0;
    }
    // Draw calls address vertices by index, so the first one must be at a multiple of the vertex size.
    u32 first = (m_scratchUsed + stride - 1) / stride;
    bool isFull = u64(first + count) * stride > m_scratchBuffer->Size();
    if (isFull)
        first = 0;
    void* target = nullptr;
    DWORD flags = isFull ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE;
    if (m_scratchBuffer->Lock(first * stride, bytes, &target, flags) == D3D_OK) {
        memcpy(target, data, bytes);
        m_scratchBuffer->Unlock();
    }
    m_scratchUsed = (first + count) * stride;
    return first;
}

HRESULT Core::DrawFromMemory(DWORD type, u32 primitiveCount, const void* data, u32 stride) {
    Primitive primitive = GetPrimitive(type, primitiveCount);
    if (!primitive.vertexCount || !data || !stride || !m_layoutId || u64(primitive.vertexCount) * stride > 1u << 30)
        return D3DERR_INVALIDCALL;
    SetStream(nullptr, 0);    // as Direct3D does
    if (!ApplyChanges())
        return D3D_OK;
    u32 first = UploadScratchVertices(data, primitive.vertexCount, stride);
    BindVertices(*m_scratchBuffer, stride, nullptr);
    gl.DrawArrays(primitive.mode, GLint(first), GLsizei(primitive.vertexCount));
    return D3D_OK;
}

// Builds the fragment program for the current states. Drivers finish a program only when it is first used, so this
// draws a triangle that covers no pixel. Vertex shaders are already built when they are created, so the triangle
// doesn't use one: its vertices are already transformed.
void Core::Prepare() {
    u32 previousLayoutId = m_layoutId;
    VertexLayout layout;
    VertexLayoutFromFvf(D3DFVF_XYZRHW, layout);
    SetLayout(RegisterLayout(layout));
    if (ApplyChanges()) {
        const f32 zeros[3][4] = {};
        u32 first = UploadScratchVertices(zeros, 3, sizeof zeros[0]);
        BindVertices(*m_scratchBuffer, sizeof zeros[0], nullptr);
        gl.Enable(GL_SCISSOR_TEST);
        gl.Scissor(0, 0, 0, 0);
        gl.DrawArrays(GL_TRIANGLES, GLint(first), 3);
        gl.Disable(GL_SCISSOR_TEST);
    }
    SetLayout(previousLayoutId);
}

// Clears the part of the target that the viewport covers.
void Core::Clear(DWORD flags, D3DCOLOR color, f32 z, u32 stencil) {
    UseContext();
    ApplyTarget();
    GLbitfield buffers = 0;
    if (flags & D3DCLEAR_TARGET) {
        buffers |= GL_COLOR_BUFFER_BIT;
        const auto [red, green, blue, alpha] = ColorToFloats(color);
        gl.ClearColor(red, green, blue, alpha);
        gl.ColorMask(1, 1, 1, 1);
        m_dirty |= DirtyMask;
    }
    if (flags & D3DCLEAR_ZBUFFER) {
        buffers |= GL_DEPTH_BUFFER_BIT;
        gl.ClearDepth(z);
        gl.DepthMask(1);
        m_dirty |= DirtyDepth;
    }
    if (flags & D3DCLEAR_STENCIL) {
        buffers |= GL_STENCIL_BUFFER_BIT;
        gl.ClearStencil(GLint(stencil));
        gl.StencilMask(~0u);
        m_dirty |= DirtyStencil;
    }
    const D3DVIEWPORT9& v = m_viewport;
    bool isWholeTarget = !v.X && !v.Y && v.Width >= m_target->Desc().Width && v.Height >= m_target->Desc().Height;
    if (!isWholeTarget) {
        gl.Enable(GL_SCISSOR_TEST);
        gl.Scissor(GLint(v.X), GLint(v.Y), GLsizei(v.Width), GLsizei(v.Height));
    }
    gl.Clear(buffers);
    if (!isWholeTarget)
        gl.Disable(GL_SCISSOR_TEST);
}

// If a surface has several samples per pixel, returns a copy with only one, which can be read like a texture.
// Otherwise, or if there isn't enough memory for the copy, returns the surface itself.
Surface& Core::Resolve(Surface& source) {
    const D3DSURFACE_DESC9& desc = source.Desc();
    if (!desc.MultiSampleType)
        return source;
    const bool canReuseCopy = m_resolved && m_resolved->Desc().Width == desc.Width &&
                              m_resolved->Desc().Height == desc.Height && m_resolved->Desc().Format == desc.Format;
    if (!canReuseCopy) {
        Ref<Surface> copy =
            RefFromNew(CreateSurface(desc.Format, desc.Width, desc.Height, 0, D3DUSAGE_RENDERTARGET));
        if (!copy)
            return source;
        m_resolved = copy;
    }
    Copy(source, *m_resolved.Get());
    return *m_resolved.Get();
}

// Returns true if Copy supports these surfaces. Both must be colour surfaces on the graphics card with the same size,
// and the target can't have several samples per pixel.
bool Core::CanCopy(const Surface& source, const Surface& target) const {
    if (source.IsInMemory() || target.IsInMemory() || source.IsDepth() || target.IsDepth())
        return false;
    const D3DSURFACE_DESC9& sourceDesc = source.Desc();
    const D3DSURFACE_DESC9& targetDesc = target.Desc();
    if (sourceDesc.Width != targetDesc.Width || sourceDesc.Height != targetDesc.Height || targetDesc.MultiSampleType)
        return false;
    const FormatInfo* format = FormatFind(targetDesc.Format);
    return format && (format->isRenderTarget || targetDesc.Format == m_setup.format);
}

// Copies the colours of one surface to another. Both must be on the graphics card (see CanCopy).
HRESULT Core::Copy(Surface& source, Surface& target) {
    UseContext();
    if (!CanCopy(source, target))
        return D3DERR_INVALIDCALL;
    const D3DSURFACE_DESC9& sourceDesc = source.Desc();
    const D3DSURFACE_DESC9& targetDesc = target.Desc();
    for (Surface* surface : {&source, &target}) {
        Texture* texture = surface->GetTexture();
        if (texture && texture->NeedsUpload())
            texture->Upload();
    }
    GLuint read = GetFramebuffer(&source, nullptr), draw = GetFramebuffer(&target, nullptr);
    BindFramebuffers(read, draw);
    GLint width = GLint(sourceDesc.Width), height = GLint(sourceDesc.Height);
    gl.BlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    // The source has no alpha, so the copy has to be opaque.
    if (sourceDesc.Format == D3DFMT_X8R8G8B8 && targetDesc.Format == D3DFMT_A8R8G8B8) {
        gl.ColorMask(0, 0, 0, 1);
        gl.ClearColor(0, 0, 0, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT);
        m_dirty |= DirtyMask;
    }
    // The target's copy in memory is out of date.
    if (Texture* texture = target.GetTexture())
        texture->DiscardPixels();
    return D3D_OK;
}

HRESULT Core::ReadBack(Surface& source, Surface& memoryTarget) {
    const D3DSURFACE_DESC9& desc = source.Desc();
    const D3DSURFACE_DESC9& targetDesc = memoryTarget.Desc();
    const FormatInfo* format = FormatFind(desc.Format);
    const bool isSourceValid = !source.IsInMemory() && !source.IsDepth() && format;
    const bool isTargetValid = memoryTarget.IsInMemory() && targetDesc.Format == desc.Format;
    const bool hasSameSize = targetDesc.Width == desc.Width && targetDesc.Height == desc.Height;
    if (!isSourceValid || !isTargetValid || !hasSameSize)
        return D3DERR_INVALIDCALL;
    UseContext();
    GLuint read = GetFramebuffer(&Resolve(source), nullptr);
    BindFramebuffers(read, read);
    u8* pixels = memoryTarget.LoadPixels();
    gl.ReadPixels(0, 0, GLsizei(desc.Width), GLsizei(desc.Height), format->glFormat, format->glType, pixels);
    // The fourth byte of this format is undefined, but the program expects opaque pixels.
    if (desc.Format == D3DFMT_X8R8G8B8) {
        for (size_t i = 0; i < size_t(desc.Width) * desc.Height; ++i)
            pixels[i * 4 + 3] = 0xFF;
    }
    return D3D_OK;
}
