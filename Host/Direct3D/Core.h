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

// Core implements the devices of Direct3D 8 and 9: it stores their states, and draws with OpenGL.
//
// Row 0 of a surface is the top row in Direct3D, but the bottom row in OpenGL. Surfaces are stored in Direct3D's order,
// so viewports, rectangles and texture coordinates don't have to be flipped. Only two places have to deal with the
// difference: vertex programs, which negate y, and presenting.
//
// Functions that set a state only store it and mark it as changed. The next draw passes the changes to OpenGL.

class Core;

// Implements a Direct3D interface whose objects count their references. The last `Release` deletes the object.
template <typename Interface>
class RefCounted : public Interface {
public:
    u32 AddRef() override { return ++m_references; }
    u32 Release() override {
        u32 remaining = --m_references;
        if (!remaining)
            delete this;
        return remaining;
    }

protected:
    virtual ~RefCounted() = default;

private:
    u32 m_references = 1;
};

// A pointer that keeps a reference to its object.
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
        T* previous = m_object;
        m_object = object;
        if (previous)
            previous->Release();
        return *this;
    }
    T* operator->() const { return m_object; }
    T* Get() const { return m_object; }
    explicit operator bool() const { return m_object; }

private:
    T* m_object = nullptr;
};

// Wraps a new object, which can be null, in a Ref. New objects already have one reference, which is released here, so
// that the Ref holds the only one.
template <typename T>
Ref<T> RefFromNew(T* object) {
    Ref<T> ref(object);
    if (object)
        object->Release();
    return ref;
}

// How pixels of a Direct3D format are stored in OpenGL.
struct FormatInfo {
    D3DFORMAT format;
    bool   isTexture, isRenderTarget;    // what the format can be used for
    u8     elementSize;                  // bytes of a pixel, or of a block of 4 x 4 if the format is compressed
    bool   isCompressed;
    GLenum glInternalFormat, glFormat, glType;
    GLenum swizzle[4];                   // the stored channels that are read as red, green, blue and alpha
};
const FormatInfo* FormatFind(D3DFORMAT format);              // null if it isn't supported
u32 FormatPitch(const FormatInfo& format, u32 width);        // bytes in a row of pixels or blocks
u32 FormatRows(const FormatInfo& format, u32 height);        // rows of pixels or blocks

// Returns a new id for a resource, starting at 1. Unlike the names of OpenGL objects, ids are never used again.
u64 NewResourceId();

// The base class of 2D and cube textures. The pixels are stored in memory, by OpenGL, or both. The copy in memory is
// freed after the first upload. If the texture is locked again, the pixels are read back, and the copy stays.
class Texture {
public:
    struct Shape {
        bool isCube;
        u32  width, height, levelCount;
        DWORD usage;
        D3DPOOL pool;
        const FormatInfo* format;
    };

    Texture(Core& core, IDirect3DBaseTexture& owner, const Shape& shape);
    ~Texture();

    HRESULT Lock(u32 face, u32 level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags);
    HRESULT Unlock(u32 face, u32 level);
    HRESULT AddDirtyRect(const RECT* rect);
    DWORD   SetFirstLevel(DWORD level);

    // Sends changed pixels to OpenGL. Returns false if there isn't enough memory for the texture.
    bool   Upload();
    bool   NeedsUpload() const { return !m_name || !m_dirtyRects.empty(); }
    void   UploadChangesFrom(Texture& source);     // the parts of `source` that have changed since the last call
    void   DiscardPixels() { m_pixels.clear(); }   // those in memory, after OpenGL has drawn into the texture
    u8*    LoadPixels(u32 face, u32 level);        // reads them back if necessary; null for render targets
    u32    Pitch(u32 level) const { return FormatPitch(*m_shape.format, Width(level)); }

    u32    Width(u32 level) const { return std::max(m_shape.width >> level, 1u); }
    u32    Height(u32 level) const { return std::max(m_shape.height >> level, 1u); }
    const Shape& GetShape() const { return m_shape; }
    GLuint Name() const { return m_name; }         // of the OpenGL texture, 0 if it doesn't exist yet
    u64    Id() const { return m_id; }
    bool   IsCube() const { return m_shape.isCube; }
    Core&  GetCore() const { return m_core; }
    // Returns the Direct3D object that contains this texture.
    IDirect3DBaseTexture& GetInterface() const { return m_interface; }

private:
    bool   Allocate();                             // false: not enough memory
    void   ReadBack();
    GLenum InternalFormat() const;
    bool   IsInside(const RECT& rect, u32 level) const;
    size_t PixelOffset(s32 x, s32 y, u32 pitch) const;       // from the beginning of a level
    // Uploads the changed parts of `source`, which can be this texture.
    void   UploadDirtyRects(const Texture& source);
    void   UploadRect(u32 face, u32 level, const RECT& rect, const u8* pixels, u32 pitch);
    void   UploadLevel(u32 face, u32 level, const u8* pixels);
    RECT   LevelRect(const RECT& rect, u32 level) const;
    size_t Offset(u32 face, u32 level) const;      // in m_pixels
    size_t TotalSize() const { return Offset(FaceCount(), 0); }      // of all faces and levels
    u32    FaceCount() const { return m_shape.isCube ? 6 : 1; }
    GLenum BindTarget() const { return m_shape.isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D; }
    GLenum FaceTarget(u32 face) const {
        return m_shape.isCube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + face : GL_TEXTURE_2D;
    }

    Core&  m_core;
    IDirect3DBaseTexture& m_interface;
    Shape  m_shape;
    u64    m_id;
    GLuint m_name = 0;
    bool   m_isDecompressed;                 // the driver can't use the compressed format
    u32    m_firstLevel = 0;                 // the most detailed level that is drawn
    bool   m_keepsPixels = false;            // the copy in memory isn't freed after uploads
    std::vector<u8> m_pixels;                // all levels of the first face, then those of the next
    std::vector<RECT> m_dirtyRects;          // pixels of level 0
    u32    m_lockedLevels = 0;               // a bit for each level; only one face can be locked at a time
};
Texture* TextureFromInterface(IDirect3DBaseTexture* object);    // null for null

class Texture2D final : public RefCounted<IDirect3DTexture> {
public:
    Texture2D(Core& core, const Texture::Shape& shape) : texture(core, *this, shape) {}
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_TEXTURE; }
    DWORD   SetLOD(DWORD level) override { return texture.SetFirstLevel(level); }
    DWORD   SetPriority(DWORD) override { return 0; }
    void    PreLoad() override { texture.Upload(); }
    HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override {
        return texture.Lock(0, level, locked, rect, flags);
    }
    HRESULT UnlockRect(UINT level) override { return texture.Unlock(0, level); }
    HRESULT AddDirtyRect(const RECT* rect) override { return texture.AddDirtyRect(rect); }
    HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface** surface) override;
    Texture texture;
};

class CubeTexture final : public RefCounted<IDirect3DCubeTexture> {
public:
    CubeTexture(Core& core, const Texture::Shape& shape) : texture(core, *this, shape) {}
    D3DRESOURCETYPE GetType() override { return D3DRTYPE_CUBETEXTURE; }
    DWORD   SetLOD(DWORD level) override { return texture.SetFirstLevel(level); }
    DWORD   SetPriority(DWORD) override { return 0; }
    void    PreLoad() override { texture.Upload(); }
    HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect,
                     DWORD flags) override {
        return texture.Lock(face, level, locked, rect, flags);
    }
    HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) override { return texture.Unlock(face, level); }
    Texture texture;
};

// A level of a texture, a separate surface of the graphics card, or an image in memory.
class Surface final : public RefCounted<IDirect3DSurface> {
public:
    Surface(Core& core, Texture& texture, u32 level);
    Surface(Core& core, const D3DSURFACE_DESC9& desc);
    ~Surface() override;
    bool Allocate();                         // false: not enough memory

    HRESULT GetDesc(D3DSURFACE_DESC9* desc) override;
    HRESULT GetDesc(D3DSURFACE_DESC8* desc) override;
    HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) override;
    HRESULT UnlockRect() override;

    const D3DSURFACE_DESC9& Desc() const { return m_desc; }
    bool   IsInMemory() const { return m_desc.Pool == D3DPOOL_SYSTEMMEM; }
    bool   IsDepth() const { return m_desc.Usage & D3DUSAGE_DEPTHSTENCIL; }
    bool   IsTarget() const { return m_desc.Usage & D3DUSAGE_RENDERTARGET; }
    // Identifies the resource (upper 60 bits) and the level (lower 4 bits). All surfaces of a texture's level share it.
    u64    FramebufferKey() const { return m_framebufferKey; }
    static u64 MakeFramebufferKey(u64 resourceId, u32 level) { return resourceId << 4 | level; }
    static u64 GetResourceId(u64 framebufferKey) { return framebufferKey >> 4; }
    void   Attach(GLenum attachment);        // to the current framebuffer
    u8*    LoadPixels();
    Texture* GetTexture() const { return m_texture; }
    GLuint Name() const { return m_name; }   // 0 for levels of a texture

private:
    // Render targets are textures if possible, because Present scales the back buffer by drawing it as a texture. All
    // other surfaces are renderbuffers.
    bool   IsStoredAsTexture() const { return IsTarget() && !m_desc.MultiSampleType && m_desc.Format != D3DFMT_R32F; }

    Core&  m_core;
    Texture* m_texture = nullptr;
    Ref<IDirect3DBaseTexture> m_textureRef;  // keeps m_texture alive
    u32    m_level = 0;
    D3DSURFACE_DESC9 m_desc = {};
    u64    m_framebufferKey = 0;
    GLuint m_name = 0;                       // a texture or a renderbuffer, see IsStoredAsTexture
    std::vector<u8> m_pixels;
    bool   m_isLocked = false;
};

// The memory of a vertex or index buffer. Vertex buffers also have an OpenGL vertex array for each combination of
// layout and stride that has been used to draw them.
class Buffer {
public:
    Buffer(Core& core, u32 bytes, D3DPOOL pool);
    ~Buffer();
    bool    Allocate();                      // false: not enough memory
    HRESULT Lock(u32 offset, u32 bytes, void** data, DWORD flags);
    HRESULT Unlock();

    GLuint Name() const { return m_name; }
    u64    Id() const { return m_id; }
    u32    Size() const { return m_size; }
    bool   IsLocked() const { return m_isLocked; }

    struct VertexArray {
        u32    layoutId, stride;
        GLuint name;
        u64    indexBufferId;                // the index buffer that is bound to the vertex array
        bool   isReady;                      // the pointers to the vertex elements are set
    };
    VertexArray& GetVertexArray(u32 layoutId, u32 stride);

private:
    Core&  m_core;
    u32    m_size;
    D3DPOOL m_pool;
    u64    m_id;
    GLuint m_name = 0;
    bool   m_isLocked = false;
    std::vector<VertexArray> m_vertexArrays;
};

class VertexBuffer final : public RefCounted<IDirect3DVertexBuffer> {
public:
    VertexBuffer(Core& core, u32 bytes, D3DPOOL pool) : buffer(core, bytes, pool) {}
    HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) override {
        return buffer.Lock(offset, bytes, data, flags);
    }
    HRESULT Unlock() override { return buffer.Unlock(); }
    Buffer buffer;
};

class IndexBuffer final : public RefCounted<IDirect3DIndexBuffer> {
public:
    IndexBuffer(Core& core, u32 bytes, D3DPOOL pool) : buffer(core, bytes, pool) {}
    HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) override {
        return buffer.Lock(offset, bytes, data, flags);
    }
    HRESULT Unlock() override { return buffer.Unlock(); }
    Buffer buffer;
};

// A value that is part of a vertex, such as its normal.
struct VertexElement {
    u8  location;                            // see VertexLocation
    u8  type;                                // D3DDECLTYPE_...
    u16 offset;
    bool operator==(const VertexElement&) const = default;
};
struct VertexLayout {
    std::vector<VertexElement> elements;
    bool isTransformed = false;              // positions are in pixels of the render target
    u32  size = 0;
    bool Add(u32 location, u8 type, u32 offset);     // false: unknown type or too many elements
    bool operator==(const VertexLayout&) const = default;
};
bool VertexLayoutFromFvf(DWORD fvf, VertexLayout& layout);      // false: the format isn't supported

class VertexDeclaration final : public RefCounted<IDirect3DVertexDeclaration> {
public:
    explicit VertexDeclaration(u32 layoutId) : layoutId(layoutId) {}
    const u32 layoutId;
};

class VertexShader final : public RefCounted<IDirect3DVertexShader> {
public:
    explicit VertexShader(std::shared_ptr<CompiledVertexShader> compiledShader) : compiled(std::move(compiledShader)) {}
    const std::shared_ptr<CompiledVertexShader> compiled;
};

class PixelShader final : public RefCounted<IDirect3DPixelShader> {
public:
    explicit PixelShader(std::shared_ptr<CompiledPixelShader> compiledShader) : compiled(std::move(compiledShader)) {}
    const std::shared_ptr<CompiledPixelShader> compiled;
};

// The settings for creating or resetting a device.
struct PresentSetup {
    u32  width, height;
    D3DFORMAT format;
    u32  sampleCount;                        // 0: none
    HWND window;
    bool isWindowed;
    D3DFORMAT depthFormat;                   // 0: no depth surface
    u32  interval;                           // D3DPRESENT_INTERVAL_...
};

class Core {
public:
    Core() = default;
    Core(const Core&) = delete;

    // The device and all resources are users of the core, which is deleted with its last user. When the device is
    // reset, no user should be left in the default pool.
    void AddUser(D3DPOOL pool) {
        ++m_users;
        m_defaultPoolUsers += pool == D3DPOOL_DEFAULT;
    }
    void RemoveUser(D3DPOOL pool) {
        m_defaultPoolUsers -= pool == D3DPOOL_DEFAULT;
        if (!--m_users)
            delete this;
    }

    HRESULT Open(const PresentSetup& setup);         // creates or resets the device
    void    Close();                                 // unbinds all objects when the device is destroyed
    // Makes this core's OpenGL context the current one. Must be called before any OpenGL function.
    void    UseContext() { if (s_current != this) MakeCurrent(); }
    static void OnWindowDestroyed(HWND window);
    static HostRect FindPresentRect(HWND window);    // empty if no device draws to the window
    static void PresentAgain(HWND window);           // shows the last frame again

    void    Present();
    void    SetGamma(const D3DGAMMARAMP& ramp);
    const D3DGAMMARAMP& Gamma() const { return m_gamma; }
    const PresentSetup& Setup() const { return m_setup; }
    Surface* BackBuffer() const { return m_backBuffer.Get(); }

    // Returns null if there isn't enough memory.
    Surface* CreateSurface(D3DFORMAT format, u32 width, u32 height, u32 sampleCount, DWORD usage);
    HRESULT Copy(Surface& source, Surface& target);
    HRESULT ReadBack(Surface& source, Surface& memoryTarget);
    void    SetTarget(Surface& target);
    void    SetDepth(Surface* depthOrNull) { m_depth = depthOrNull; m_dirty |= DirtyTarget; }
    Surface* Target() const { return m_target.Get(); }
    Surface* Depth() const { return m_depth.Get(); }
    void    Clear(DWORD flags, D3DCOLOR color, f32 z, u32 stencil);
    void    SetViewport(const D3DVIEWPORT9& viewport);

    HRESULT SetRenderState(DWORD state, DWORD value);
    HRESULT SetStageState(DWORD stage, DWORD state, DWORD value);
    HRESULT SetSamplerState(DWORD sampler, DWORD state, DWORD value);
    DWORD   StageState(DWORD stage, DWORD state) const { return m_stageStates[stage & 7][state & 31]; }
    DWORD   SamplerState(DWORD sampler, DWORD state) const { return m_samplerStates[sampler & 7][state & 15]; }
    FixedVertices& GetFixedVertices() { return m_fixedVertices; }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture* texture);
    void    SetVertexShader(VertexShader* shader);
    void    SetPixelShader(PixelShader* shader);
    HRESULT SetVertexConstants(u32 first, const f32* data, u32 count);
    HRESULT SetPixelConstants(u32 first, const f32* data, u32 count);

    u32     RegisterLayout(const VertexLayout& layout);    // the same id for equal layouts, never 0
    void    SetLayout(u32 layoutId);    // 0: none
    void    SetStream(VertexBuffer* buffer, u32 stride);
    void    SetIndices(IndexBuffer* buffer);
    HRESULT Draw(DWORD type, u32 firstVertex, u32 primitiveCount);
    HRESULT DrawIndexed(DWORD type, s32 baseVertex, u32 minIndex, u32 vertexCount, u32 firstIndex, u32 primitiveCount);
    HRESULT DrawFromMemory(DWORD type, u32 primitiveCount, const void* data, u32 stride);
    void    Prepare();                               // builds the programs for the current states, without drawing

    Programs& GetPrograms() { UseContext(); return m_programs; }
    void    MarkTexturesDirty() { m_dirty |= DirtyTextures; }
    void    RemoveFramebuffers(u64 resourceId);      // those that have a surface of this resource
    void    ClearTextureBindings(GLuint name);
    void    ClearVertexArrayBinding(GLuint name) { if (m_boundVertexArray == name) m_boundVertexArray = 0; }
    void    BindForUpload(GLenum target, GLuint name);   // on a texture unit that draws don't use

private:
    friend struct StateEffects;
    // Flags for the state that has changed since the last draw.
    enum : u32 { DirtyTarget = 1, DirtyViewport = 2, DirtyBlend = 4, DirtyDepth = 8, DirtyRaster = 0x10,
                 DirtyMask = 0x20, DirtyStencil = 0x40, DirtyVertex = 0x80, DirtyFragment = 0x100,
                 DirtyTextures = 0x200, DirtySamplers = 0x400, DirtyAll = 0x7FF };

    ~Core();
    void    MakeCurrent();
    bool    CreateContext();
    void    CreateBlackTextures();
    HRESULT CreateBackBuffer();
    void    SetDefaults();
    void    Unbind();
    bool    ApplyChanges();
    void    ApplyTarget();
    void    ApplyViewport();
    void    ApplyStates();
    void    ApplyProgram();
    void    ApplyTextures();
    FixedVertexKey BuildFixedVertexKey() const;
    void    UpdatePackedStages();
    u32     GetCubeUnits() const;
    FragmentKey BuildFragmentKey();
    GLuint  GetSampler(u32 unit);
    GLuint  GetTextureName(u32 unit, bool isCube);
    void    BindTexture(u32 unit, bool isCube);
    void    BindSampler(u32 unit);
    GLuint  GetFramebuffer(Surface* color, Surface* depth);
    GLuint  CreateFramebuffer(Surface* color, Surface* depth);
    void    DeleteFramebuffer(GLuint name);
    void    BindFramebuffers(GLuint read, GLuint draw);
    void    BindVertices(Buffer& buffer, u32 stride, Buffer* indices);
    bool    CanDrawFromStream() const;
    const VertexLayout& GetLayout(u32 layoutId) const { return m_layouts[layoutId - 1]; }      // ids begin with 1
    bool    CanCopy(const Surface& source, const Surface& target) const;
    Surface& Resolve(Surface& source);
    u32     UploadScratchVertices(const void* data, u32 count, u32 stride);    // returns the first vertex's index
    HostRect GetPresentRect() const;         // the part of the window that shows the back buffer
    void    WaitForRefresh();
    void    ClearToBlack();
    void    PresentBlack();
    GLuint  CreatePresentPipeline(bool usesRamp);
    void    UploadGammaRamp();
    void    DrawBackBuffer(GLuint texture, const HostRect& rect, s32 windowHeight, bool usesRamp);
    void    ForgetDrawState();

    static Core* s_current;
    static std::vector<Core*> s_all;

    u32 m_users = 1, m_defaultPoolUsers = 0;
    PresentSetup m_setup = {};
    SDL_GLContext m_context = nullptr;
    SDL_Window* m_window = nullptr;                  // that the context is current on
    SDL_Window* m_hiddenWindow = nullptr;            // for the context while the device has no window
    bool m_isVideoStarted = false;

    Ref<Surface> m_backBuffer, m_autoDepth, m_resolved;
    D3DGAMMARAMP m_gamma = {};
    bool   m_isGammaChanged = true;
    bool   m_hasPresented = false;
    bool   m_waitsForRefresh = false;        // presenting waits for the screen because the driver doesn't
    std::chrono::steady_clock::time_point m_presentTime;     // when the last frame was due
    GLuint m_gammaTexture = 0;               // the gamma ramp, 256 x 1
    GLuint m_presentPipelines[2] = {};       // without and with the gamma ramp
    GLuint m_presentArray = 0;

    u32 m_dirty = DirtyAll;
    Ref<Surface> m_target, m_depth;
    D3DVIEWPORT9 m_viewport = {};
    DWORD m_renderStates[256] = {};
    DWORD m_stageStates[8][32] = {};
    DWORD m_samplerStates[8][16] = {};
    Ref<IDirect3DBaseTexture> m_textureRefs[8];
    Texture* m_textures[8] = {};
    u32 m_textureMask = 0, m_cubeMask = 0;           // a bit for each stage with a texture, and with a cube texture
    Ref<VertexShader> m_vertexShader;
    Ref<PixelShader> m_pixelShader;
    Registers<256> m_vertexConstants;
    Registers<32> m_pixelConstants;
    Registers<VertexSystemCount> m_vertexSystem;
    FixedVertices m_fixedVertices;
    Registers<PixelSystemCount> m_pixelSystem;
    std::vector<VertexLayout> m_layouts;
    u32 m_layoutId = 0;                              // 0: none
    Ref<VertexBuffer> m_stream;
    u32 m_stride = 0;
    Ref<IndexBuffer> m_indices;

    Programs m_programs;
    VertexProgram* m_vertexProgram = nullptr;
    FragmentProgram* m_fragmentProgram = nullptr;

    // The current state of OpenGL.
    struct FramebufferEntry { u64 colorKey, depthKey; GLuint name; };
    std::vector<FramebufferEntry> m_framebuffers;
    GLuint m_boundFramebuffer = 0;
    GLuint m_boundVertexArray = 0;
    GLuint m_boundPipeline = 0;
    u32    m_activeUnit = 0;
    GLuint m_boundTextures[8][2] = {};       // for each unit: the 2D texture, the cube texture
    GLuint m_blackTextures[2] = {};          // a 2D texture and a cube texture with 1 x 1 pixels
    GLuint m_boundSamplers[8] = {};
    u32    m_changedSamplers = 0xFF;         // a bit for each unit
    std::unordered_map<u64, GLuint> m_samplers;
    u32    m_changedStages = 0xFF;
    u32    m_packedStages[8] = {};
    std::unique_ptr<Buffer> m_scratchBuffer;     // vertices of DrawFromMemory, one draw after another
    u32    m_scratchUsed = 0;
};
