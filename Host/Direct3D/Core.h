#pragma once
#include "Host/Direct3D/D3DResources.h"
#include "Host/Direct3D/FixedVertices.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/Programs.h"
#include "Host/Direct3D/ShaderText.h"

#include <SDL2/SDL_video.h>

#include <chrono>
#include <memory>
#include <unordered_map>
#include <vector>

// What stands behind both versions of Direct3D: a device that keeps their states and draws with OpenGL.
//
// Surfaces are stored with Direct3D's top row as OpenGL's row 0, so viewports, rectangles, coordinates and read-backs
// need no turning. Only the vertex programs (y is negated) and presenting know of it.
//
// Calls that set something only store and mark it; a draw applies what is marked.

class Core;

// Counts references for the caller; the last one deletes the object.
template <typename Interface>
class Counted : public Interface {
public:
    u32 AddRef() override { return ++m_references; }
    u32 Release() override {
        u32 left = --m_references;
        if (!left)
            delete this;
        return left;
    }

protected:
    virtual ~Counted() = default;

private:
    u32 m_references = 1;
};

// Keeps what it points to alive.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(T* object) : m_object(object) { if (object) object->AddRef(); }
    Ref(const Ref& other) : Ref(other.m_object) {}
    ~Ref() { if (m_object) m_object->Release(); }
    Ref& operator=(const Ref& other) { return *this = other.m_object; }
    Ref& operator=(T* object) {
        if (object)
            object->AddRef();
        T* old = m_object;
        m_object = object;
        if (old)
            old->Release();
        return *this;
    }
    T* operator->() const { return m_object; }
    T* Get() const { return m_object; }
    explicit operator bool() const { return m_object; }

private:
    T* m_object = nullptr;
};

// How a format is stored. texture and target say what it may be used for.
struct FormatInfo {
    D3DFORMAT format;
    bool   texture, target;
    u8     bytes;                    // of a pixel, or of a block of 4 x 4
    bool   blocks;
    GLenum internal, layout, type;
    GLenum swizzle[4];
};
const FormatInfo* FormatFind(D3DFORMAT format);      // null when it isn't offered at all
u32 FormatPitch(const FormatInfo& format, u32 width);
u32 FormatRows(const FormatInfo& format, u32 height);

// Numbers resources from 1 on. OpenGL gives the names of deleted objects to new ones, these are never used twice.
u64 ResourceId();

// A flat or a cube texture, whichever face it shows. Its pixels live in OpenGL, in memory or in both: memory is
// dropped after the first upload, and comes back for good when somebody locks the texture again.
class Texture {
public:
    struct Shape { bool cubic; u32 width, height, levels; DWORD usage; D3DPOOL pool; const FormatInfo* format; };

    Texture(Core& core, IDirect3DBaseTexture& face, const Shape& shape);
    ~Texture();

    HRESULT Lock(u32 face, u32 level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags);
    HRESULT Unlock(u32 face, u32 level);
    HRESULT AddDirty(const RECT* rect);
    DWORD   SetLevel(DWORD level);

    // Brings OpenGL up to date; false when it has no memory for the texture.
    bool   Upload();
    bool   NeedsUpload() const { return !m_name || !m_dirty.empty(); }
    void   TakeFrom(Texture& source);        // the source's dirty regions
    void   Changed() { m_pixels.clear(); }   // OpenGL has drawn into it: memory no longer counts
    u8*    Pixels(u32 face, u32 level);      // null when they can't be had
    u32    Pitch(u32 level) const { return FormatPitch(*m_shape.format, Width(level)); }

    u32    Width(u32 level) const { return std::max(m_shape.width >> level, 1u); }
    u32    Height(u32 level) const { return std::max(m_shape.height >> level, 1u); }
    const Shape& GetShape() const { return m_shape; }
    GLuint Name() const { return m_name; }
    u64    Id() const { return m_id; }
    bool   Cubic() const { return m_shape.cubic; }
    Core&  GetCore() const { return m_core; }
    IDirect3DBaseTexture& Face() const { return m_face; }

private:
    bool   Make();
    bool   ReadBack();
    void   Send(u32 face, u32 level, const RECT& rect, const u8* pixels, u32 pitch);
    void   SendWhole(u32 face, u32 level, const u8* pixels);
    RECT   LevelRect(const RECT& rect, u32 level) const;
    size_t Offset(u32 face, u32 level) const;
    GLenum Target(u32 face) const { return m_shape.cubic ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + face : GL_TEXTURE_2D; }

    Core&  m_core;
    IDirect3DBaseTexture& m_face;
    Shape  m_shape;
    u64    m_id;
    GLuint m_name = 0;
    bool   m_isUnpacked;                     // OpenGL gets the blocks' texels
    u32    m_level = 0;                      // the first one that is drawn
    bool   m_keepPixels = false;
    std::vector<u8> m_pixels;                // all faces with all their levels
    std::vector<RECT> m_dirty;               // in pixels of level 0
    u32    m_locked = 0;                     // a bit for each level; faces are locked one at a time
};
Texture* TextureOf(IDirect3DBaseTexture* face);      // null for null

class FlatTexture final : public Counted<IDirect3DTexture> {
public:
    FlatTexture(Core& core, const Texture::Shape& shape) : texture(core, *this, shape) {}
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_TEXTURE; }
    DWORD   SetLOD(DWORD level) override { return texture.SetLevel(level); }
    DWORD   SetPriority(DWORD) override { return 0; }
    void    PreLoad() override { texture.Upload(); }
    HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override {
        return texture.Lock(0, level, locked, rect, flags);
    }
    HRESULT UnlockRect(UINT level) override { return texture.Unlock(0, level); }
    HRESULT AddDirtyRect(const RECT* rect) override { return texture.AddDirty(rect); }
    HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface** out) override;
    Texture texture;
};

class CubeTexture final : public Counted<IDirect3DCubeTexture> {
public:
    CubeTexture(Core& core, const Texture::Shape& shape) : texture(core, *this, shape) {}
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_CUBETEXTURE; }
    DWORD   SetLOD(DWORD level) override { return texture.SetLevel(level); }
    DWORD   SetPriority(DWORD) override { return 0; }
    void    PreLoad() override { texture.Upload(); }
    HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect,
                     DWORD flags) override {
        return texture.Lock(face, level, locked, rect, flags);
    }
    HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) override { return texture.Unlock(face, level); }
    Texture texture;
};

// A level of a texture, a surface of its own, or plain memory.
class Surface final : public Counted<IDirect3DSurface> {
public:
    Surface(Core& core, Texture& texture, u32 level);
    Surface(Core& core, const D3DSURFACE_DESC9& desc);
    ~Surface() override;
    bool Make();                             // false: no memory

    HRESULT GetDesc(D3DSURFACE_DESC9* desc) override;
    HRESULT GetDesc(D3DSURFACE_DESC8* desc) override;
    HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override;
    HRESULT UnlockRect() override;

    const D3DSURFACE_DESC9& Desc() const { return m_desc; }
    bool   InMemory() const { return m_desc.Pool == D3DPOOL_SYSTEMMEM; }
    bool   IsDepth() const { return m_desc.Usage & D3DUSAGE_DEPTHSTENCIL; }
    bool   IsTarget() const { return m_desc.Usage & D3DUSAGE_RENDERTARGET; }
    u64    Key() const { return m_key; }     // id << 4 | level: the same for every surface of one texture level
    void   Attach(GLenum attachment);        // to the framebuffer that is bound
    u8*    Pixels();
    Texture* GetTexture() const { return m_texture; }
    GLuint Name() const { return m_name; }   // of a surface of its own

private:
    // Presenting reads the picture as one where it has to scale it.
    bool   IsTexture() const { return IsTarget() && !m_desc.MultiSampleType && m_desc.Format != D3DFMT_R32F; }

    Core&  m_core;
    Texture* m_texture = nullptr;
    Ref<IDirect3DBaseTexture> m_textureFace;
    u32    m_level = 0;
    D3DSURFACE_DESC9 m_desc = {};
    u64    m_key = 0;
    GLuint m_name = 0;                       // a renderbuffer, or a texture
    std::vector<u8> m_pixels;
    bool   m_locked = false;
};

// Vertices or indices. Each layout that vertices are drawn with has a vertex array of its own here.
class Buffer {
public:
    Buffer(Core& core, u32 bytes, D3DPOOL pool);
    ~Buffer();
    bool    Make();                          // false: no memory
    HRESULT Lock(u32 offset, u32 bytes, void** data, DWORD flags);
    HRESULT Unlock();
    void    Write(u32 offset, const void* data, u32 bytes, bool discard);

    GLuint Name() const { return m_name; }
    u64    Id() const { return m_id; }
    u32    Bytes() const { return m_bytes; }
    bool   Locked() const { return m_locked; }

    // indices: the buffer that the vertex array holds for them; ready: its pointers are set
    struct Array { u32 layout, stride; GLuint name; u64 indices; bool ready; };
    Array& ArrayFor(u32 layout, u32 stride);

private:
    Core&  m_core;
    u32    m_bytes;
    D3DPOOL m_pool;
    u64    m_id;
    GLuint m_name = 0;
    bool   m_locked = false;
    std::vector<Array> m_arrays;
};

class VertexBuffer final : public Counted<IDirect3DVertexBuffer> {
public:
    VertexBuffer(Core& core, u32 bytes, D3DPOOL pool) : buffer(core, bytes, pool) {}
    HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) override {
        return buffer.Lock(offset, bytes, data, flags);
    }
    HRESULT Unlock() override { return buffer.Unlock(); }
    Buffer buffer;
};

class IndexBuffer final : public Counted<IDirect3DIndexBuffer> {
public:
    IndexBuffer(Core& core, u32 bytes, D3DPOOL pool) : buffer(core, bytes, pool) {}
    HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) override {
        return buffer.Lock(offset, bytes, data, flags);
    }
    HRESULT Unlock() override { return buffer.Unlock(); }
    Buffer buffer;
};

// Where the elements of a vertex lie. Equal layouts share one number for the life of the device.
struct VertexElement {
    u8 location, type; u16 offset;
    bool operator==(const VertexElement&) const = default;
};
struct VertexLayout {
    std::vector<VertexElement> elements;
    bool transformed = false;                // positions are pixels of the target
    u32  size = 0;
    bool Add(u32 location, u8 type, u32 offset);     // false: an unknown type, or one element too many
    bool operator==(const VertexLayout&) const = default;
};
bool VertexLayoutOfFormat(DWORD fvf, VertexLayout& out);

class VertexDeclaration final : public Counted<IDirect3DVertexDeclaration> {
public:
    explicit VertexDeclaration(u32 layout) : layout(layout) {}
    const u32 layout;
};

class VertexShader final : public Counted<IDirect3DVertexShader> {
public:
    explicit VertexShader(std::shared_ptr<VertexSource> source) : source(std::move(source)) {}
    const std::shared_ptr<VertexSource> source;
};

class PixelShader final : public Counted<IDirect3DPixelShader> {
public:
    explicit PixelShader(std::shared_ptr<PixelSource> source) : source(std::move(source)) {}
    const std::shared_ptr<PixelSource> source;
};

struct PresentSetup {
    u32  width, height;
    D3DFORMAT format;
    u32  samples;                            // 0: none
    HWND window;
    bool windowed;
    D3DFORMAT depthFormat;                   // 0: none
    u32  interval;
};

class Core {
public:
    Core() = default;
    Core(const Core&) = delete;

    // Resources count as users; the core goes with the last of them. A reset expects none of the default pool.
    void AddUser(D3DPOOL pool) {
        ++m_users;
        m_defaultUsers += pool == D3DPOOL_DEFAULT;
    }
    void RemoveUser(D3DPOOL pool) {
        m_defaultUsers -= pool == D3DPOOL_DEFAULT;
        if (!--m_users)
            delete this;
    }

    HRESULT Open(const PresentSetup& setup);         // for the first time, or again
    void    Close();                                 // the device itself is gone: lets go of all that is bound
    // Makes this core's context the thread's current one. Whatever calls OpenGL comes by here first.
    void    Use() { if (s_current != this) MakeCurrent(); }
    static void WindowGone(HWND window);
    static HostRect PresentRect(HWND window);
    static void PresentAgain(HWND window);

    void    Present();
    void    SetGamma(const D3DGAMMARAMP& ramp);
    const D3DGAMMARAMP& Gamma() const { return m_gamma; }
    const PresentSetup& Setup() const { return m_setup; }
    Surface* BackBuffer() const { return m_backBuffer.Get(); }

    Surface* MakeSurface(D3DFORMAT format, u32 width, u32 height, u32 samples, DWORD usage);     // null: no memory
    HRESULT Copy(Surface& source, Surface& target);
    HRESULT Read(Surface& source, Surface& target);
    void    SetTarget(Surface& target);
    void    SetDepth(Surface* depthOrNull) { m_depth = depthOrNull; m_dirty |= DirtyTarget; }
    Surface* Target() const { return m_target.Get(); }
    Surface* Depth() const { return m_depth.Get(); }
    void    Clear(DWORD flags, D3DCOLOR colour, f32 z, u32 stencil);
    void    SetViewport(const D3DVIEWPORT9& viewport);

    HRESULT SetRenderState(DWORD state, DWORD value);
    HRESULT SetStageState(DWORD stage, DWORD state, DWORD value);
    HRESULT SetSamplerState(DWORD sampler, DWORD state, DWORD value);
    DWORD   StageState(DWORD stage, DWORD state) const { return m_stage[stage & 7][state & 31]; }
    DWORD   SamplerState(DWORD sampler, DWORD state) const { return m_sampler[sampler & 7][state & 15]; }
    FixedVertices& Fixed() { return m_fixed; }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture* texture);
    void    SetVertexShader(VertexShader* shader);
    void    SetPixelShader(PixelShader* shader);
    HRESULT SetVertexConstants(u32 first, const f32* data, u32 count);
    HRESULT SetPixelConstants(u32 first, const f32* data, u32 count);

    u32     LayoutNumber(const VertexLayout& layout);
    void    SetLayout(u32 layout);
    void    SetStream(VertexBuffer* buffer, u32 stride);
    void    SetIndices(IndexBuffer* buffer);
    HRESULT Draw(DWORD type, u32 firstVertex, u32 primitives);
    HRESULT DrawIndexed(DWORD type, s32 baseVertex, u32 firstIndex, u32 primitives);
    HRESULT DrawMemory(DWORD type, u32 primitives, const void* data, u32 stride);
    void    Prepare();                               // what a draw with the present states needs, without drawing

    Programs& GetPrograms() { Use(); return m_programs; }
    void    TexturesChanged() { m_dirty |= DirtyTextures; }
    void    ForgetSurfaces(u64 id);                  // of a texture, or the one with this number
    void    ForgetTexture(GLuint name);
    void    ForgetArray(GLuint name) { if (m_array == name) m_array = 0; }
    void    BindForUpload(GLenum target, GLuint name);   // on a unit that no draw uses

private:
    friend struct StateEffects;
    enum : u32 { DirtyTarget = 1, DirtyViewport = 2, DirtyBlend = 4, DirtyDepth = 8, DirtyRaster = 0x10,
                 DirtyMask = 0x20, DirtyStencil = 0x40, DirtyVertex = 0x80, DirtyFragment = 0x100,
                 DirtyTextures = 0x200, DirtySamplers = 0x400, DirtyAll = 0x7FF };

    ~Core();
    void    MakeCurrent();
    bool    MakeContext();
    void    MakeBlackTextures();
    HRESULT MakeBackBuffer();
    void    SetDefaults();
    void    Unbind();
    bool    Apply();
    void    ApplyTarget();
    void    ApplyViewport();
    void    ApplyStates();
    void    ApplyProgram();
    void    ApplyTextures();
    FixedVertexKey KeyOfFixedVertex() const;
    FragmentKey KeyOfFragment();
    GLuint  SamplerFor(u32 unit);
    GLuint  Framebuffer(Surface* colour, Surface* depth);
    void    BindFramebuffers(GLuint read, GLuint draw);
    void    BindArray(Buffer& buffer, u32 stride, Buffer* indices);
    Surface& Resolve(Surface& source);       // itself, or a copy with one sample for each pixel
    u32     ScratchVertices(const void* data, u32 count, u32 stride);    // the first vertex
    HostRect PictureRect() const;            // of the window's client area
    void    AwaitScreen();
    void    DrawPicture(GLuint picture, const HostRect& rect, s32 height, bool usesRamp);

    static Core* s_current;
    static std::vector<Core*> s_all;

    u32 m_users = 1, m_defaultUsers = 0;
    PresentSetup m_setup = {};
    SDL_GLContext m_context = nullptr;
    SDL_Window* m_window = nullptr;                  // that the context is current on
    SDL_Window* m_restWindow = nullptr;              // a hidden one for the time without a device window
    bool m_videoStarted = false;

    Ref<Surface> m_backBuffer, m_autoDepth, m_resolved;
    D3DGAMMARAMP m_gamma = {};
    bool   m_gammaChanged = true;
    bool   m_hasPresented = false;
    bool   m_waitsItself = false;            // for the screen, since the driver doesn't
    std::chrono::steady_clock::time_point m_presented;
    GLuint m_gammaTexture = 0;               // 256 x 1, the ramp
    GLuint m_presentPipelines[2] = {};       // for the picture as it is, and looked up in the ramp
    GLuint m_presentArray = 0;

    u32 m_dirty = DirtyAll;
    Ref<Surface> m_target, m_depth;
    D3DVIEWPORT9 m_viewport = {};
    DWORD m_render[256] = {};
    DWORD m_stage[8][32] = {};
    DWORD m_sampler[8][16] = {};
    Ref<IDirect3DBaseTexture> m_textureFace[8];
    Texture* m_texture[8] = {};
    u32 m_textures = 0, m_cubes = 0;                 // a bit for each stage: it has a texture, and that is a cube
    Ref<VertexShader> m_vertexShader;
    Ref<PixelShader> m_pixelShader;
    Registers<256> m_vertexConstants;
    Registers<32> m_pixelConstants;
    Registers<VertexSystemCount> m_vertexSystem;
    FixedVertices m_fixed;
    Registers<PixelSystemCount> m_pixelSystem;
    std::vector<VertexLayout> m_layouts;
    u32 m_layout = 0;                                // number + 1; 0: none
    Ref<VertexBuffer> m_stream;
    u32 m_stride = 0;
    Ref<IndexBuffer> m_indices;

    Programs m_programs;
    VertexProgram* m_vertexProgram = nullptr;
    FragmentProgram* m_fragmentProgram = nullptr;

    // What OpenGL has at the moment
    struct FramebufferEntry { u64 colour, depth; GLuint name; };
    std::vector<FramebufferEntry> m_framebuffers;
    GLuint m_framebuffer = 0;
    GLuint m_array = 0;
    GLuint m_pipeline = 0;
    u32    m_unit = 0;
    GLuint m_bound[8][2] = {};               // flat, cubic
    GLuint m_blackTextures[2] = {};          // of one texel
    GLuint m_boundSampler[8] = {};
    u32    m_samplersChanged = 0xFF;         // a bit for each unit
    std::unordered_map<u64, GLuint> m_samplers;
    u32    m_stagesChanged = 0xFF;
    u32    m_stageWords[8] = {};
    std::unique_ptr<Buffer> m_scratch;       // vertices drawn from memory, one draw behind the other
    u32    m_scratchUsed = 0;
};
