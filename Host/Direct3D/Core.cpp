#include "Host/Direct3D/Core.h"
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInternal.h"

#include <SDL2/SDL.h>

#include <array>
#include <bit>
#include <cstring>

Core* Core::s_current = nullptr;
std::vector<Core*> Core::s_all;

// What has to be applied again when a render state changes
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
static constexpr DWORD One = std::bit_cast<DWORD>(1.0f);
static constexpr StateDefault RENDER_DEFAULTS[] = {
    {D3DRS_ZENABLE, 1}, {D3DRS_FILLMODE, D3DFILL_SOLID}, {D3DRS_ZWRITEENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO}, {D3DRS_CULLMODE, D3DCULL_CCW}, {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS}, {D3DRS_FOGEND, One}, {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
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
        Use();
        m_programs.Close();
        s_current = nullptr;
        SDL_GL_MakeCurrent(nullptr, nullptr);
        SDL_GL_DeleteContext(m_context);
    }
    if (m_restWindow)
        SDL_DestroyWindow(m_restWindow);
    if (m_videoStarted)
        HostVideoStop();
}

void Core::MakeCurrent() {
    if (SDL_GL_MakeCurrent(m_window, m_context) != 0)
        GlLog("OpenGL's context can't be made current: %s", SDL_GetError());
    s_current = this;
}

bool Core::MakeContext() {
    m_videoStarted = HostVideoStart();
    HostD3dWindowAttributes();
    m_window = HostWindowSdl(m_setup.window);
    m_context = m_videoStarted && m_window ? SDL_GL_CreateContext(m_window) : nullptr;
    if (!m_context || !gl.Load()) {
        GlLog("No OpenGL context for the window: %s", SDL_GetError());
        return false;
    }
    s_all.push_back(this);
    s_current = this;
    m_programs.Open();
    gl.FrontFace(GL_CCW);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 1);
    // What vertices without these elements read; the others read 0, 0, 0, 1 by themselves.
    gl.VertexAttrib4f(5, 1, 1, 1, 1);
    gl.VertexAttrib4f(6, 1, 1, 1, 1);
    MakeBlackTextures();
    return true;
}

// What a unit without a texture reads
void Core::MakeBlackTextures() {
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

HRESULT Core::Open(const PresentSetup& setup) {
    bool first = !m_context;
    m_setup = setup;
    if (first && !MakeContext())
        return D3DERR_NOTAVAILABLE;
    Unbind();
    m_window = HostWindowSdl(setup.window);
    MakeCurrent();
    const bool waits = setup.interval != D3DPRESENT_INTERVAL_IMMEDIATE;
    const bool isRefused = SDL_GL_SetSwapInterval(waits) != 0;
    if (isRefused)
        SDL_ClearError();
    m_waitsItself = waits && isRefused;
    HRESULT result = MakeBackBuffer();
    SetDefaults();
    return result;
}

void Core::Close() {
    if (m_context)
        Use();
    Unbind();
    m_scratch.reset();
    m_backBuffer = m_autoDepth = m_resolved = nullptr;
    RemoveUser(D3DPOOL_MANAGED);
}

Surface* Core::MakeSurface(D3DFORMAT format, u32 width, u32 height, u32 samples, DWORD usage) {
    Surface* surface =
        new Surface(*this, {format, D3DRTYPE_SURFACE, usage, D3DPOOL_DEFAULT, samples, 0, width, height});
    if (surface->Make())
        return surface;
    surface->Release();
    return nullptr;
}

HRESULT Core::MakeBackBuffer() {
    m_backBuffer = m_autoDepth = m_resolved = nullptr;
    // Other implementations would refuse the reset.
    if (m_defaultUsers)
        GlLog("Objects of the default pool that weren't released before the reset: %u", m_defaultUsers);
    auto take = [&](Ref<Surface>& to, D3DFORMAT format, DWORD usage) {
        Surface* surface = MakeSurface(format, m_setup.width, m_setup.height, m_setup.samples, usage);
        to = surface;
        if (surface)
            surface->Release();
        return surface != nullptr;
    };
    if (!take(m_backBuffer, m_setup.format, D3DUSAGE_RENDERTARGET) ||
        (m_setup.depthFormat && !take(m_autoDepth, m_setup.depthFormat, D3DUSAGE_DEPTHSTENCIL)))
        return D3DERR_OUTOFVIDEOMEMORY;
    return D3D_OK;
}

void Core::Unbind() {
    m_target = m_depth = nullptr;
    for (u32 i = 0; i < 8; ++i)
        SetTexture(i, nullptr);
    m_vertexShader = nullptr;
    m_pixelShader = nullptr;
    m_stream = nullptr;
    m_indices = nullptr;
    m_layout = 0;
}

void Core::SetDefaults() {
    memset(m_render, 0, sizeof m_render);
    memset(m_stage, 0, sizeof m_stage);
    memset(m_sampler, 0, sizeof m_sampler);
    for (const StateDefault& row : RENDER_DEFAULTS)
        m_render[row.state] = row.value;
    for (u32 i = 0; i < 8; ++i) {
        for (const StateDefault& row : STAGE_DEFAULTS)
            m_stage[i][row.state] = row.value;
        for (const StateDefault& row : SAMPLER_DEFAULTS)
            m_sampler[i][row.state] = row.value;
        m_stage[i][D3DTSS_TEXCOORDINDEX] = i;
    }
    m_stage[0][D3DTSS_COLOROP] = D3DTOP_MODULATE;
    m_stage[0][D3DTSS_ALPHAOP] = D3DTOP_SELECTARG1;
    m_vertexConstants.Clear();
    m_pixelConstants.Clear();
    m_fixed.Clear();
    m_pixelSystem.Clear();
    m_pixelSystem.Set(PixelSystemFog, 0, 0, 0, 1);
    m_pixelSystem.Set(PixelSystemFactor, 1, 1, 1, 1);
    m_pixelSystem.Set(PixelSystemAlpha, 0, 1, 1, 1);
    for (u32 i = 0; i < 256; ++i)
        m_gamma.red[i] = m_gamma.green[i] = m_gamma.blue[i] = u16(257 * i);
    m_gammaChanged = true;
    m_dirty = DirtyAll;
    m_samplersChanged = m_stagesChanged = 0xFF;
    if (m_backBuffer)
        SetTarget(*m_backBuffer.Get());
    m_depth = m_autoDepth;
}

static std::array<f32, 4> ColourOf(D3DCOLOR colour) {
    return {f32(colour >> 16 & 0xFF) / 255, f32(colour >> 8 & 0xFF) / 255, f32(colour & 0xFF) / 255,
            f32(colour >> 24) / 255};
}

HRESULT Core::SetRenderState(DWORD state, DWORD value) {
    if (state >= std::size(m_render))
        return D3DERR_INVALIDCALL;
    if (m_render[state] == value)
        return D3D_OK;
    m_render[state] = value;
    m_dirty |= STATE_EFFECTS.effects[state];
    switch (state) {
    case D3DRS_FOGENABLE: case D3DRS_FOGCOLOR: {
        std::array<f32, 4> colour = ColourOf(m_render[D3DRS_FOGCOLOR]);
        m_pixelSystem.Set(PixelSystemFog, colour[0], colour[1], colour[2], m_render[D3DRS_FOGENABLE] ? 0 : 1);
        break;
    }
    case D3DRS_AMBIENT: case D3DRS_FOGSTART: case D3DRS_FOGEND:
        m_fixed.Changed();
        break;
    case D3DRS_TEXTUREFACTOR:
        m_pixelSystem.Set(PixelSystemFactor, ColourOf(value).data(), 1);
        break;
    case D3DRS_ALPHAREF: case D3DRS_ALPHAFUNC: {
        // Less one, a comparison's value has a bit each for less, equal and more.
        DWORD passes = m_render[D3DRS_ALPHAFUNC] - 1;
        m_pixelSystem.Set(PixelSystemAlpha, f32(m_render[D3DRS_ALPHAREF] & 0xFF), f32(passes & 1),
                          f32(passes >> 1 & 1), f32(passes >> 2 & 1));
        break;
    }
    }
    return D3D_OK;
}

HRESULT Core::SetStageState(DWORD stage, DWORD state, DWORD value) {
    if (stage >= 8 || state >= std::size(m_stage[0]))
        return D3DERR_INVALIDCALL;
    if (m_stage[stage][state] == value)
        return D3D_OK;
    m_stage[stage][state] = value;
    const DWORD* all = m_stage[stage];
    auto number = [&](DWORD which) { return std::bit_cast<f32>(all[which]); };
    if (state >= D3DTSS_BUMPENVMAT00 && state <= D3DTSS_BUMPENVMAT11) {
        m_pixelSystem.Set(PixelSystemBump + stage, number(D3DTSS_BUMPENVMAT00), number(D3DTSS_BUMPENVMAT01),
                          number(D3DTSS_BUMPENVMAT10), number(D3DTSS_BUMPENVMAT11));
    } else if (state == D3DTSS_BUMPENVLSCALE || state == D3DTSS_BUMPENVLOFFSET) {
        m_pixelSystem.Set(PixelSystemLuminance + stage, number(D3DTSS_BUMPENVLSCALE), number(D3DTSS_BUMPENVLOFFSET), 0,
                          0);
    } else if (state == D3DTSS_TEXCOORDINDEX) {
        m_dirty |= DirtyVertex;
    } else if (state == D3DTSS_TEXTURETRANSFORMFLAGS) {
        m_dirty |= DirtyVertex | DirtyFragment;
    } else {
        m_stagesChanged |= 1u << stage;
        m_dirty |= DirtyFragment;
    }
    return D3D_OK;
}

HRESULT Core::SetSamplerState(DWORD sampler, DWORD state, DWORD value) {
    if (sampler >= 8 || state >= std::size(m_sampler[0]))
        return D3DERR_INVALIDCALL;
    if (m_sampler[sampler][state] != value) {
        m_sampler[sampler][state] = value;
        m_samplersChanged |= 1u << sampler;
        m_dirty |= DirtySamplers;
    }
    return D3D_OK;
}

HRESULT Core::SetTexture(DWORD stage, IDirect3DBaseTexture* face) {
    if (stage >= 8)
        return D3DERR_INVALIDCALL;
    if (m_textureFace[stage].Get() == face)
        return D3D_OK;
    Texture* texture = TextureOf(face);
    u32 textures = (m_textures & ~(1u << stage)) | (texture != nullptr) << stage;
    u32 cubes = (m_cubes & ~(1u << stage)) | (texture && texture->Cubic()) << stage;
    if (textures != m_textures || cubes != m_cubes)
        m_dirty |= DirtyFragment;
    m_textures = textures;
    m_cubes = cubes;
    m_texture[stage] = texture;
    m_textureFace[stage] = face;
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

u32 Core::LayoutNumber(const VertexLayout& layout) {
    for (u32 i = 0; i < m_layouts.size(); ++i) {
        if (m_layouts[i] == layout)
            return i + 1;
    }
    m_layouts.push_back(layout);
    return u32(m_layouts.size());
}

void Core::SetLayout(u32 layout) {
    if (m_layout == layout)
        return;
    auto transformed = [&](u32 number) { return number && m_layouts[number - 1].transformed; };
    if (transformed(layout) != transformed(m_layout) || !m_layout)
        m_dirty |= DirtyVertex;
    m_layout = layout;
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
    if (m_unit != 8) {
        m_unit = 8;
        gl.ActiveTexture(GL_TEXTURE0 + 8);
    }
    gl.BindTexture(target, name);
}

void Core::ForgetTexture(GLuint name) {
    for (auto& unit : m_bound) {
        for (GLuint& bound : unit) {
            if (bound == name)
                bound = 0;
        }
    }
}

void Core::ForgetSurfaces(u64 id) {
    std::erase_if(m_framebuffers, [&](const FramebufferEntry& entry) {
        if (entry.colour >> 4 != id && entry.depth >> 4 != id)
            return false;
        if (m_framebuffer == entry.name) {
            m_framebuffer = 0;
            m_dirty |= DirtyTarget;
        }
        gl.DeleteFramebuffers(1, &entry.name);
        return true;
    });
}

void Core::BindFramebuffers(GLuint read, GLuint draw) {
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, read);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, draw);
    m_framebuffer = draw;
    m_dirty |= DirtyTarget;
}

GLuint Core::Framebuffer(Surface* colour, Surface* depth) {
    u64 colourKey = colour ? colour->Key() : 0, depthKey = depth ? depth->Key() : 0;
    for (const FramebufferEntry& entry : m_framebuffers) {
        if (entry.colour == colourKey && entry.depth == depthKey)
            return entry.name;
    }
    if (Texture* texture = colour ? colour->GetTexture() : nullptr; texture && texture->NeedsUpload())
        texture->Upload();
    GLuint name = 0;
    gl.GenFramebuffers(1, &name);
    BindFramebuffers(name, name);
    if (colour)
        colour->Attach(GL_COLOR_ATTACHMENT0);
    if (depth)
        depth->Attach(depth->Desc().Format == D3DFMT_D16 ? GL_DEPTH_ATTACHMENT : GL_DEPTH_STENCIL_ATTACHMENT);
    if (gl.CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE && depth) {
        GlLog("A depth surface of %u samples doesn't fit a target of %u", depth->Desc().MultiSampleType,
              colour ? colour->Desc().MultiSampleType : 0);
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, 0);
    }
    m_framebuffers.push_back({colourKey, depthKey, name});
    return name;
}

static GLenum Comparison(DWORD value) {
    static constexpr GLenum table[] = {GL_ALWAYS, GL_NEVER, GL_LESS, GL_EQUAL, GL_LEQUAL, GL_GREATER, GL_NOTEQUAL,
                                       GL_GEQUAL, GL_ALWAYS};
    return value < std::size(table) ? table[value] : GL_ALWAYS;
}

static GLenum StencilOperation(DWORD value) {
    static constexpr GLenum table[] = {GL_KEEP, GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR};
    return value < std::size(table) ? table[value] : GL_KEEP;
}

static GLenum BlendFactor(DWORD value, bool alpha) {
    static constexpr GLenum table[] = {GL_ONE, GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA,
                                       GL_ONE_MINUS_SRC_ALPHA, GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_DST_COLOR,
                                       GL_ONE_MINUS_DST_COLOR};
    // A target without alpha counts as opaque, whatever its fourth byte holds.
    if (!alpha && value == D3DBLEND_DESTALPHA)
        return GL_ONE;
    if (!alpha && value == D3DBLEND_INVDESTALPHA)
        return GL_ZERO;
    return value < std::size(table) ? table[value] : GL_ONE;
}

static void Switch(GLenum what, bool on) {
    if (on)
        gl.Enable(what);
    else
        gl.Disable(what);
}

void Core::ApplyTarget() {
    GLuint name = Framebuffer(m_target.Get(), m_depth.Get());
    if (name != m_framebuffer) {
        gl.BindFramebuffer(GL_FRAMEBUFFER, name);
        m_framebuffer = name;
    }
}

void Core::ApplyViewport() {
    const D3DVIEWPORT9& v = m_viewport;
    gl.Viewport(GLint(v.X), GLint(v.Y), GLsizei(v.Width), GLsizei(v.Height));
    gl.DepthRange(v.MinZ, v.MaxZ);
    f32 width = f32(std::max(v.Width, 1u)), height = f32(std::max(v.Height, 1u));
    m_vertexSystem.Set(VertexSystemClip, 63.0f / 64 / width, 63.0f / 64 / height,
                       std::bit_cast<f32>(m_render[D3DRS_DEPTHBIAS]), 0);
    m_vertexSystem.Set(VertexSystemView, f32(v.X), f32(v.Y), 2 / width, 2 / height);
}

void Core::ApplyStates() {
    if (m_dirty & DirtyBlend) {
        bool alpha = m_target && m_target->Desc().Format == D3DFMT_A8R8G8B8;
        Switch(GL_BLEND, m_render[D3DRS_ALPHABLENDENABLE]);
        gl.BlendFunc(BlendFactor(m_render[D3DRS_SRCBLEND], alpha), BlendFactor(m_render[D3DRS_DESTBLEND], alpha));
    }
    if (m_dirty & DirtyDepth) {
        Switch(GL_DEPTH_TEST, m_render[D3DRS_ZENABLE]);
        gl.DepthMask(m_render[D3DRS_ZWRITEENABLE] != 0);
        gl.DepthFunc(Comparison(m_render[D3DRS_ZFUNC]));
    }
    if (m_dirty & DirtyRaster) {
        DWORD cull = m_render[D3DRS_CULLMODE];
        Switch(GL_CULL_FACE, cull == D3DCULL_CW || cull == D3DCULL_CCW);
        gl.CullFace(cull == D3DCULL_CW ? GL_FRONT : GL_BACK);
        gl.PolygonMode(GL_FRONT_AND_BACK, m_render[D3DRS_FILLMODE] == D3DFILL_WIREFRAME ? GL_LINE : GL_FILL);
        Switch(GL_MULTISAMPLE, m_render[D3DRS_MULTISAMPLEANTIALIAS]);
    }
    if (m_dirty & DirtyMask) {
        DWORD mask = m_render[D3DRS_COLORWRITEENABLE];
        gl.ColorMask(mask & 1, mask >> 1 & 1, mask >> 2 & 1, mask >> 3 & 1);
    }
    if (m_dirty & DirtyStencil) {
        Switch(GL_STENCIL_TEST, m_render[D3DRS_STENCILENABLE]);
        gl.StencilOp(StencilOperation(m_render[D3DRS_STENCILFAIL]), StencilOperation(m_render[D3DRS_STENCILZFAIL]),
                     StencilOperation(m_render[D3DRS_STENCILPASS]));
        gl.StencilFunc(Comparison(m_render[D3DRS_STENCILFUNC]), GLint(m_render[D3DRS_STENCILREF] & 0xFF),
                       m_render[D3DRS_STENCILMASK]);
        gl.StencilMask(m_render[D3DRS_STENCILWRITEMASK]);
    }
}

FixedVertexKey Core::KeyOfFixedVertex() const {
    FixedVertexKey key;
    key.transformed = m_layouts[m_layout - 1].transformed;
    for (u32 i = 0; i < 8; ++i) {
        DWORD index = m_stage[i][D3DTSS_TEXCOORDINDEX], flags = m_stage[i][D3DTSS_TEXTURETRANSFORMFLAGS];
        key.stages[i].source = u8(index & 7);
        if (key.transformed)
            continue;
        if (index >= D3DTSS_TCI_CAMERASPACENORMAL && index <= D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR)
            key.stages[i].source = u8(FixedVertexNormal - 1 + (index >> 16));
        key.stages[i].count = u8(std::min(flags & 0xFF, 4u));
        key.stages[i].projected = flags & D3DTTFF_PROJECTED;
    }
    if (!key.transformed) {
        key.lighting = m_render[D3DRS_LIGHTING];
        key.fog = m_render[D3DRS_FOGVERTEXMODE] == D3DFOG_LINEAR;
        key.normalise = m_render[D3DRS_NORMALIZENORMALS];
        key.palette = m_render[D3DRS_VERTEXBLEND] == D3DVBF_0WEIGHTS && m_render[D3DRS_INDEXEDVERTEXBLENDENABLE];
    }
    return key;
}

FragmentKey Core::KeyOfFragment() {
    FragmentKey key;
    FragmentUse use;
    if (m_pixelShader) {
        const PixelSource& source = *m_pixelShader->source;
        key.shader = source.number;
        use = source.use;
        // Before version 2.0 the texture decides what its unit reads.
        u32 decided = source.code.version < 0x0200 ? m_textures : 0;
        key.cubes = u8((m_cubes & decided) | (source.cubes & ~decided));
    } else {
        for (u32 i = 0; m_stagesChanged; ++i, m_stagesChanged >>= 1) {
            const DWORD* stage = m_stage[i];
            if (m_stagesChanged & 1)
                m_stageWords[i] = StageWord(stage[D3DTSS_COLOROP], stage[D3DTSS_COLORARG1], stage[D3DTSS_COLORARG2],
                                            stage[D3DTSS_ALPHAOP], stage[D3DTSS_ALPHAARG1], stage[D3DTSS_ALPHAARG2]);
        }
        // What follows a disabled stage doesn't count.
        for (u32 i = 0; i < 8 && (m_stageWords[i] & 31) != D3DTOP_DISABLE; ++i)
            key.stages[i] = m_stageWords[i];
        use = StageUse(key.stages);
        key.cubes = u8(m_cubes);
        m_pixelSystem.Set(PixelSystemStages, f32(StagesActive(key.stages, m_textures)), 0, 0, 0);
    }
    key.cubes &= u8(use.units);
    for (u32 i = 0; i < 8; ++i) {
        if (use.links >> i & 1 && m_stage[i][D3DTSS_TEXTURETRANSFORMFLAGS] & D3DTTFF_PROJECTED)
            key.projected |= 1 << i;
    }
    key.missing = u16(use.links & ~m_vertexProgram->writes);
    key.alphaTest =
        m_render[D3DRS_ALPHATESTENABLE] && m_render[D3DRS_ALPHAFUNC] - D3DCMP_NEVER < D3DCMP_ALWAYS - D3DCMP_NEVER;
    return key;
}

void Core::ApplyProgram() {
    u32 writes = m_vertexProgram ? m_vertexProgram->writes : 0;
    if (m_dirty & DirtyVertex || !m_vertexProgram) {
        bool transformed = m_layouts[m_layout - 1].transformed;
        if (m_vertexShader && !transformed) {
            m_vertexProgram = m_vertexShader->source->program;
        } else {
            m_vertexProgram = m_programs.FixedVertex(KeyOfFixedVertex());
        }
    }
    if (m_dirty & DirtyFragment || writes != m_vertexProgram->writes) {
        FragmentProgram* before = m_fragmentProgram;
        m_fragmentProgram = m_programs.Fragment(KeyOfFragment());
        if (m_fragmentProgram != before)
            m_dirty |= DirtyTextures | DirtySamplers;
    }
    GLuint pipeline = m_programs.Pipeline(*m_vertexProgram, *m_fragmentProgram);
    if (pipeline != m_pipeline) {
        gl.BindProgramPipeline(pipeline);
        m_pipeline = pipeline;
    }
}

GLuint Core::SamplerFor(u32 unit) {
    const DWORD* state = m_sampler[unit];
    u64 key = state[D3DSAMP_MIPMAPLODBIAS];
    for (DWORD which : {D3DSAMP_ADDRESSU, D3DSAMP_ADDRESSV, D3DSAMP_MAGFILTER, D3DSAMP_MINFILTER, D3DSAMP_MIPFILTER})
        key = key << 3 | (state[which] & 7);
    key = key << 5 | std::min(state[D3DSAMP_MAXANISOTROPY], 16u);
    GLuint& sampler = m_samplers[key];
    if (sampler)
        return sampler;

    gl.GenSamplers(1, &sampler);
    auto address = [](DWORD value) {
        return value == D3DTADDRESS_CLAMP    ? GL_CLAMP_TO_EDGE
               : value == D3DTADDRESS_MIRROR ? GL_MIRRORED_REPEAT
                                             : GL_REPEAT;
    };
    // Rows: point, linear. Columns: no levels, the nearest, between two.
    static constexpr GLint minify[2][3] = {
        {GL_NEAREST, GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR},
        {GL_LINEAR, GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR}};
    bool linear = state[D3DSAMP_MINFILTER] >= D3DTEXF_LINEAR;
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_S, address(state[D3DSAMP_ADDRESSU]));
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_T, address(state[D3DSAMP_ADDRESSV]));
    gl.SamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, minify[linear][std::min(state[D3DSAMP_MIPFILTER], 2u)]);
    gl.SamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER,
                         state[D3DSAMP_MAGFILTER] >= D3DTEXF_LINEAR ? GL_LINEAR : GL_NEAREST);
    gl.SamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, std::bit_cast<f32>(state[D3DSAMP_MIPMAPLODBIAS]));
    f32 most = AdapterGet().anisotropy;
    if (state[D3DSAMP_MINFILTER] == D3DTEXF_ANISOTROPIC && most > 1)
        gl.SamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY,
                             std::clamp(f32(state[D3DSAMP_MAXANISOTROPY]), 1.0f, most));
    return sampler;
}

void Core::ApplyTextures() {
    for (u32 units = m_fragmentProgram->units; units; units &= units - 1) {
        u32 unit = u32(std::countr_zero(units));
        bool cubic = m_fragmentProgram->cubes >> unit & 1;
        Texture* texture = m_texture[unit];
        GLuint name = m_blackTextures[cubic];
        if (texture && texture->Cubic() == cubic && (!texture->NeedsUpload() || texture->Upload()))
            name = texture->Name();
        GLuint& bound = m_bound[unit][cubic];
        if (bound != name) {
            if (m_unit != unit)
                gl.ActiveTexture(GL_TEXTURE0 + unit);
            m_unit = unit;
            gl.BindTexture(cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, name);
            bound = name;
        }
        if (m_samplersChanged >> unit & 1) {
            GLuint sampler = SamplerFor(unit);
            if (sampler != m_boundSampler[unit])
                gl.BindSampler(unit, sampler);
            m_boundSampler[unit] = sampler;
            m_samplersChanged &= ~(1u << unit);
        }
    }
}

// False: nothing can be drawn.
bool Core::Apply() {
    Use();
    // Uploads may mark the target dirty, and programs the textures: in this order nothing is missed.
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
    if (m_vertexProgram->fixed)
        m_vertexProgram->constants.Send(m_vertexProgram->name, m_fixed.Update(m_render));
    else
        m_vertexProgram->constants.Send(m_vertexProgram->name, m_vertexConstants);
    m_vertexProgram->system.Send(m_vertexProgram->name, m_vertexSystem);
    m_fragmentProgram->constants.Send(m_fragmentProgram->name, m_pixelConstants);
    m_fragmentProgram->system.Send(m_fragmentProgram->name, m_pixelSystem);
    return true;
}

void Core::BindArray(Buffer& buffer, u32 stride, Buffer* indices) {
    Buffer::Array& array = buffer.ArrayFor(m_layout, stride);
    if (m_array != array.name) {
        gl.BindVertexArray(array.name);
        m_array = array.name;
    }
    if (!array.ready) {
        struct Type { GLint count; GLenum type; GLboolean normalised; };
        static constexpr Type types[] = {{1, GL_FLOAT, 0}, {2, GL_FLOAT, 0}, {3, GL_FLOAT, 0}, {4, GL_FLOAT, 0},
                                         {GL_BGRA, GL_UNSIGNED_BYTE, 1}, {4, GL_UNSIGNED_BYTE, 0}};
        gl.BindBuffer(GL_ARRAY_BUFFER, buffer.Name());
        for (const VertexElement& element : m_layouts[m_layout - 1].elements) {
            const Type& type = types[element.type];
            gl.EnableVertexAttribArray(element.location);
            gl.VertexAttribPointer(element.location, type.count, type.type, type.normalised, GLsizei(stride),
                                   reinterpret_cast<const void*>(uintptr_t(element.offset)));
        }
        array.ready = true;
    }
    if (indices && array.indices != indices->Id()) {
        gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices->Name());
        array.indices = indices->Id();
    }
}

struct Primitive { GLenum mode; u32 vertices; };     // vertices 0: an unknown type

static Primitive PrimitiveOf(DWORD type, u32 primitives) {
    if (!primitives || primitives > 1u << 28)
        return {};
    switch (type) {
    case D3DPT_LINELIST: return {GL_LINES, primitives * 2};
    case D3DPT_LINESTRIP: return {GL_LINE_STRIP, primitives + 1};
    case D3DPT_TRIANGLELIST: return {GL_TRIANGLES, primitives * 3};
    }
    return {};
}

HRESULT Core::Draw(DWORD type, u32 firstVertex, u32 primitives) {
    Primitive primitive = PrimitiveOf(type, primitives);
    if (!primitive.vertices || !m_stream || !m_stride || !m_layout || m_stream->buffer.Locked() ||
        (u64(firstVertex) + primitive.vertices) * m_stride > m_stream->buffer.Bytes())
        return D3DERR_INVALIDCALL;
    if (!Apply())
        return D3D_OK;
    BindArray(m_stream->buffer, m_stride, nullptr);
    gl.DrawArrays(primitive.mode, GLint(firstVertex), GLsizei(primitive.vertices));
    return D3D_OK;
}

HRESULT Core::DrawIndexed(DWORD type, s32 baseVertex, u32 firstIndex, u32 primitives) {
    Primitive primitive = PrimitiveOf(type, primitives);
    if (!primitive.vertices || !m_stream || !m_stride || !m_layout || !m_indices || m_stream->buffer.Locked() ||
        m_indices->buffer.Locked() || (u64(firstIndex) + primitive.vertices) * 2 > m_indices->buffer.Bytes())
        return D3DERR_INVALIDCALL;
    if (!Apply())
        return D3D_OK;
    BindArray(m_stream->buffer, m_stride, &m_indices->buffer);
    gl.DrawElementsBaseVertex(primitive.mode, GLsizei(primitive.vertices), GL_UNSIGNED_SHORT,
                              reinterpret_cast<const void*>(uintptr_t(firstIndex) * 2), baseVertex);
    return D3D_OK;
}

u32 Core::ScratchVertices(const void* data, u32 count, u32 stride) {
    u32 bytes = count * stride;
    if (!m_scratch || m_scratch->Bytes() < bytes) {
        m_scratch = std::make_unique<Buffer>(*this, std::max(bytes, 1u << 20), D3DPOOL_MANAGED);
        m_scratch->Make();
        m_scratchUsed = 0;
    }
    u32 first = (m_scratchUsed + stride - 1) / stride;
    bool discard = u64(first + count) * stride > m_scratch->Bytes();
    first = discard ? 0 : first;
    void* to = nullptr;
    if (m_scratch->Lock(first * stride, bytes, &to, discard ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE) == D3D_OK) {
        memcpy(to, data, bytes);
        m_scratch->Unlock();
    }
    m_scratchUsed = (first + count) * stride;
    return first;
}

HRESULT Core::DrawMemory(DWORD type, u32 primitives, const void* data, u32 stride) {
    Primitive primitive = PrimitiveOf(type, primitives);
    if (!primitive.vertices || !data || !stride || !m_layout || u64(primitive.vertices) * stride > 1u << 30)
        return D3DERR_INVALIDCALL;
    SetStream(nullptr, 0);
    if (!Apply())
        return D3D_OK;
    u32 first = ScratchVertices(data, primitive.vertices, stride);
    BindArray(*m_scratch, stride, nullptr);
    gl.DrawArrays(primitive.mode, GLint(first), GLsizei(primitive.vertices));
    return D3D_OK;
}

// Drivers do the last part of the work on a program at its first draw, so one is made that touches no pixel.
void Core::Prepare() {
    u32 layout = m_layout;
    VertexLayout pixels;
    VertexLayoutOfFormat(D3DFVF_XYZRHW, pixels);
    SetLayout(LayoutNumber(pixels));
    if (Apply()) {
        const f32 zeros[3][4] = {};
        u32 first = ScratchVertices(zeros, 3, sizeof zeros[0]);
        BindArray(*m_scratch, sizeof zeros[0], nullptr);
        gl.Enable(GL_SCISSOR_TEST);
        gl.Scissor(0, 0, 0, 0);
        gl.DrawArrays(GL_TRIANGLES, GLint(first), 3);
        gl.Disable(GL_SCISSOR_TEST);
    }
    SetLayout(layout);
}

void Core::Clear(DWORD flags, D3DCOLOR colour, f32 z, u32 stencil) {
    Use();
    ApplyTarget();
    GLbitfield what = 0;
    if (flags & D3DCLEAR_TARGET) {
        what |= GL_COLOR_BUFFER_BIT;
        gl.ClearColor(f32(colour >> 16 & 0xFF) / 255, f32(colour >> 8 & 0xFF) / 255, f32(colour & 0xFF) / 255,
                      f32(colour >> 24) / 255);
        gl.ColorMask(1, 1, 1, 1);
        m_dirty |= DirtyMask;
    }
    if (flags & D3DCLEAR_ZBUFFER) {
        what |= GL_DEPTH_BUFFER_BIT;
        gl.ClearDepth(z);
        gl.DepthMask(1);
        m_dirty |= DirtyDepth;
    }
    if (flags & D3DCLEAR_STENCIL) {
        what |= GL_STENCIL_BUFFER_BIT;
        gl.ClearStencil(GLint(stencil));
        gl.StencilMask(~0u);
        m_dirty |= DirtyStencil;
    }
    const D3DVIEWPORT9& v = m_viewport;
    bool whole = !v.X && !v.Y && v.Width >= m_target->Desc().Width && v.Height >= m_target->Desc().Height;
    if (!whole) {
        gl.Enable(GL_SCISSOR_TEST);
        gl.Scissor(GLint(v.X), GLint(v.Y), GLsizei(v.Width), GLsizei(v.Height));
    }
    gl.Clear(what);
    if (!whole)
        gl.Disable(GL_SCISSOR_TEST);
}

Surface& Core::Resolve(Surface& source) {
    const D3DSURFACE_DESC9& desc = source.Desc();
    if (!desc.MultiSampleType)
        return source;
    if (!m_resolved || m_resolved->Desc().Width != desc.Width || m_resolved->Desc().Height != desc.Height ||
        m_resolved->Desc().Format != desc.Format) {
        Surface* surface = MakeSurface(desc.Format, desc.Width, desc.Height, 0, D3DUSAGE_RENDERTARGET);
        if (!surface)
            return source;
        m_resolved = surface;
        surface->Release();
    }
    Copy(source, *m_resolved.Get());
    return *m_resolved.Get();
}

HRESULT Core::Copy(Surface& source, Surface& target) {
    Use();
    const D3DSURFACE_DESC9& from = source.Desc();
    const D3DSURFACE_DESC9& to = target.Desc();
    const FormatInfo* format = FormatFind(to.Format);
    bool drawn = format && (format->target || to.Format == m_setup.format);
    if (source.InMemory() || target.InMemory() || source.IsDepth() || target.IsDepth() || !drawn ||
        from.Width != to.Width || from.Height != to.Height || to.MultiSampleType)
        return D3DERR_INVALIDCALL;
    for (Surface* surface : {&source, &target}) {
        if (Texture* texture = surface->GetTexture(); texture && texture->NeedsUpload())
            texture->Upload();
    }
    GLuint read = Framebuffer(&source, nullptr), draw = Framebuffer(&target, nullptr);
    BindFramebuffers(read, draw);
    GLint width = GLint(from.Width), height = GLint(from.Height);
    gl.BlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    if (from.Format == D3DFMT_X8R8G8B8 && to.Format == D3DFMT_A8R8G8B8) {
        gl.ColorMask(0, 0, 0, 1);
        gl.ClearColor(0, 0, 0, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT);
        m_dirty |= DirtyMask;
    }
    if (Texture* texture = target.GetTexture())
        texture->Changed();
    return D3D_OK;
}

HRESULT Core::Read(Surface& source, Surface& target) {
    const D3DSURFACE_DESC9& desc = source.Desc();
    const FormatInfo* format = FormatFind(desc.Format);
    if (source.InMemory() || source.IsDepth() || !target.InMemory() || !format ||
        target.Desc().Format != desc.Format || target.Desc().Width != desc.Width ||
        target.Desc().Height != desc.Height)
        return D3DERR_INVALIDCALL;
    Use();
    GLuint read = Framebuffer(&Resolve(source), nullptr);
    BindFramebuffers(read, read);
    u8* pixels = target.Pixels();
    gl.ReadPixels(0, 0, GLsizei(desc.Width), GLsizei(desc.Height), format->layout, format->type, pixels);
    if (desc.Format == D3DFMT_X8R8G8B8) {
        for (size_t i = 0; i < size_t(desc.Width) * desc.Height; ++i)
            pixels[i * 4 + 3] = 0xFF;
    }
    return D3D_OK;
}
