#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/Blocks.h"
#include "Host/Direct3D/Core.h"

#include <cstring>

// sRGB plays no part anywhere: colours are used as they are stored.
static constexpr FormatInfo FORMATS[] = {
    {D3DFMT_A8R8G8B8, true, true, 4, false, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_X8R8G8B8, true, true, 4, false, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ONE}},
    {D3DFMT_R5G6B5, true, false, 2, false, GL_RGB8, GL_RGB, GL_UNSIGNED_SHORT_5_6_5,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ONE}},
    {D3DFMT_X1R5G5B5, true, false, 2, false, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ONE}},
    {D3DFMT_A1R5G5B5, true, false, 2, false, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_A4R4G4B4, true, false, 2, false, GL_RGBA4, GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV,
     {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_A8L8, true, false, 2, false, GL_RG8, GL_RG, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_GREEN}},
    {D3DFMT_L8, true, false, 1, false, GL_R8, GL_RED, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_ONE}},
    {D3DFMT_A8, true, false, 1, false, GL_R8, GL_RED, GL_UNSIGNED_BYTE, {GL_ZERO, GL_ZERO, GL_ZERO, GL_RED}},
    {D3DFMT_V8U8, true, false, 2, false, GL_RG8_SNORM, GL_RG, GL_BYTE, {GL_RED, GL_GREEN, GL_ONE, GL_ONE}},
    {D3DFMT_R32F, true, true, 4, false, GL_R32F, GL_RED, GL_FLOAT, {GL_RED, GL_ONE, GL_ONE, GL_ONE}},
    {D3DFMT_DXT1, true, false, 8, true, 0x83F1, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT2, true, false, 16, true, 0x83F2, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT3, true, false, 16, true, 0x83F2, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT4, true, false, 16, true, 0x83F3, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT5, true, false, 16, true, 0x83F3, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
};

// Left the choice, the software driver keeps the order of bytes in which pixels come. Its windows have the same, so
// textures and the finished picture are copied as they are. A card turns them in passing.
static GLenum FourBytes() {
    return AdapterGet().isSoftware ? GL_RGBA : GL_RGBA8;
}

const FormatInfo* FormatFind(D3DFORMAT format) {
    for (const FormatInfo& info : FORMATS) {
        if (info.format == format)
            return &info;
    }
    return nullptr;
}

u32 FormatPitch(const FormatInfo& format, u32 width) {
    return (format.blocks ? (width + 3) / 4 : width) * format.bytes;
}

u32 FormatRows(const FormatInfo& format, u32 height) {
    return format.blocks ? (height + 3) / 4 : height;
}

u64 ResourceId() {
    static u64 s_last = 0;
    return ++s_last;
}

Texture* TextureOf(IDirect3DBaseTexture* face) {
    if (!face)
        return nullptr;
    return face->GetType() == D3DRTYPE_CUBETEXTURE ? &static_cast<CubeTexture*>(face)->texture
                                                   : &static_cast<FlatTexture*>(face)->texture;
}

HRESULT FlatTexture::GetSurfaceLevel(UINT level, IDirect3DSurface** out) {
    if (!out || level >= texture.GetShape().levels)
        return D3DERR_INVALIDCALL;
    *out = new Surface(texture.GetCore(), texture, level);
    return D3D_OK;
}

Texture::Texture(Core& core, IDirect3DBaseTexture& face, const Shape& shape)
    : m_core(core), m_face(face), m_shape(shape), m_id(ResourceId()),
      m_isUnpacked(shape.format->blocks && !AdapterGet().readsBlocks) {
    m_core.AddUser(shape.pool);
    m_keepPixels = shape.pool == D3DPOOL_SYSTEMMEM || m_isUnpacked;       // unpacked, they can't be read back
    if (!(shape.usage & D3DUSAGE_RENDERTARGET))
        m_pixels.resize(Offset(shape.cubic ? 6 : 1, 0));
}

Texture::~Texture() {
    if (m_name) {
        m_core.Use();
        m_core.ForgetTexture(m_name);
        m_core.ForgetSurfaces(m_id);
        gl.DeleteTextures(1, &m_name);
    }
    m_core.RemoveUser(m_shape.pool);
}

// Faces lie one behind the other, each with all its levels.
size_t Texture::Offset(u32 face, u32 level) const {
    size_t whole = 0, before = 0;
    for (u32 i = 0; i < m_shape.levels; ++i) {
        if (i == level)
            before = whole;
        whole += size_t(Pitch(i)) * FormatRows(*m_shape.format, Height(i));
    }
    return whole * face + before;
}

static std::vector<u32> Unpack(const FormatInfo& format, const u8* blocks, u32 pitch, u32 width, u32 height) {
    std::vector<u32> texels(size_t(width) * height);
    BlocksUnpack(format.format, blocks, pitch, width, height, texels.data());
    return texels;
}

void Texture::SendWhole(u32 face, u32 level, const u8* pixels) {
    const FormatInfo& format = *m_shape.format;
    const u32 width = Width(level), height = Height(level), pitch = Pitch(level);
    auto send = [&](GLenum internal, GLenum layout, GLenum type, const void* data) {
        gl.TexImage2D(Target(face), GLint(level), GLint(internal), GLsizei(width), GLsizei(height), 0, layout, type,
                      data);
    };
    if (m_isUnpacked)
        send(FourBytes(), GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, Unpack(format, pixels, pitch, width, height).data());
    else if (format.blocks)
        gl.CompressedTexImage2D(Target(face), GLint(level), format.internal, GLsizei(width), GLsizei(height), 0,
                                GLsizei(pitch * FormatRows(format, height)), pixels);
    else
        send(format.internal == GL_RGBA8 ? FourBytes() : format.internal, format.layout, format.type, pixels);
}

bool Texture::Make() {
    m_core.Use();
    gl.GenTextures(1, &m_name);
    GLenum kind = m_shape.cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
    m_core.BindForUpload(kind, m_name);
    const FormatInfo& format = *m_shape.format;
    std::vector<u8> zeros(m_pixels.empty() ? size_t(Pitch(0)) * FormatRows(format, m_shape.height) : 0);
    while (gl.GetError() != GL_NO_ERROR) {
    }
    for (u32 face = 0; face < (m_shape.cubic ? 6u : 1u); ++face) {
        for (u32 level = 0; level < m_shape.levels; ++level) {
            SendWhole(face, level, m_pixels.empty() ? zeros.data() : m_pixels.data() + Offset(face, level));
        }
    }
    gl.TexParameteri(kind, GL_TEXTURE_MAX_LEVEL, GLint(m_shape.levels - 1));
    gl.TexParameteri(kind, GL_TEXTURE_BASE_LEVEL, GLint(m_level));
    static constexpr GLenum swizzles[] = {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B,
                                          GL_TEXTURE_SWIZZLE_A};
    for (u32 i = 0; i < 4; ++i)
        gl.TexParameteri(kind, swizzles[i], GLint(format.swizzle[i]));
    if (gl.GetError() == GL_OUT_OF_MEMORY) {
        GlLog("No memory for a texture of %u x %u", m_shape.width, m_shape.height);
        gl.DeleteTextures(1, &m_name);
        m_name = 0;
        return false;
    }
    m_dirty.clear();
    return true;
}

// What a rectangle of level 0 covers on a smaller level, widened to whole blocks
RECT Texture::LevelRect(const RECT& rect, u32 level) const {
    s32 width = s32(Width(level)), height = s32(Height(level)), round = (1 << level) - 1;
    RECT out = {rect.left >> level, rect.top >> level, (rect.right + round) >> level, (rect.bottom + round) >> level};
    if (m_shape.format->blocks)
        out = {out.left & ~3, out.top & ~3, (out.right + 3) & ~3, (out.bottom + 3) & ~3};
    return {out.left, out.top, std::min(out.right, width), std::min(out.bottom, height)};
}

void Texture::Send(u32 face, u32 level, const RECT& rect, const u8* pixels, u32 pitch) {
    const FormatInfo& format = *m_shape.format;
    GLsizei width = rect.Width(), height = rect.Height();
    if (width <= 0 || height <= 0)
        return;
    u32 unit = format.blocks ? 4 : 1;
    const u8* start = pixels + size_t(rect.top / s32(unit)) * pitch + size_t(rect.left / s32(unit)) * format.bytes;
    if (!format.blocks) {
        gl.PixelStorei(GL_UNPACK_ROW_LENGTH, GLint(pitch / format.bytes));
        gl.TexSubImage2D(Target(face), GLint(level), rect.left, rect.top, width, height, format.layout, format.type,
                         start);
        gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        return;
    }
    if (m_isUnpacked) {
        gl.TexSubImage2D(Target(face), GLint(level), rect.left, rect.top, width, height, GL_BGRA,
                         GL_UNSIGNED_INT_8_8_8_8_REV, Unpack(format, start, pitch, u32(width), u32(height)).data());
        return;
    }
    u32 rowBytes = FormatPitch(format, u32(width)), rows = FormatRows(format, u32(height));
    std::vector<u8> packed(size_t(rowBytes) * rows);
    for (u32 i = 0; i < rows; ++i)
        memcpy(packed.data() + size_t(i) * rowBytes, start + size_t(i) * pitch, rowBytes);
    gl.CompressedTexSubImage2D(Target(face), GLint(level), rect.left, rect.top, width, height, format.internal,
                               GLsizei(packed.size()), packed.data());
}

bool Texture::Upload() {
    if (!m_name) {
        if (!Make())
            return false;
    } else {
        m_core.Use();
        m_core.BindForUpload(m_shape.cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, m_name);
        for (const RECT& rect : m_dirty) {
            for (u32 face = 0; face < (m_shape.cubic ? 6u : 1u) && !m_pixels.empty(); ++face) {
                for (u32 level = 0; level < m_shape.levels; ++level)
                    Send(face, level, LevelRect(rect, level), m_pixels.data() + Offset(face, level), Pitch(level));
            }
        }
        m_dirty.clear();
    }
    if (!m_keepPixels && !m_locked)
        std::vector<u8>().swap(m_pixels);
    return true;
}

void Texture::TakeFrom(Texture& source) {
    if (!NeedsUpload() || Upload()) {
        m_core.Use();
        m_core.BindForUpload(m_shape.cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, m_name);
        for (const RECT& rect : source.m_dirty) {
            for (u32 face = 0; face < (m_shape.cubic ? 6u : 1u); ++face) {
                for (u32 level = 0; level < m_shape.levels; ++level)
                    Send(face, level, LevelRect(rect, level), source.m_pixels.data() + source.Offset(face, level),
                         source.Pitch(level));
            }
        }
    }
    source.m_dirty.clear();
}

bool Texture::ReadBack() {
    m_core.Use();
    m_core.BindForUpload(m_shape.cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, m_name);
    m_pixels.resize(Offset(m_shape.cubic ? 6 : 1, 0));
    for (u32 face = 0; face < (m_shape.cubic ? 6u : 1u); ++face) {
        for (u32 level = 0; level < m_shape.levels; ++level) {
            u8* pixels = m_pixels.data() + Offset(face, level);
            if (m_shape.format->blocks)
                gl.GetCompressedTexImage(Target(face), GLint(level), pixels);
            else
                gl.GetTexImage(Target(face), GLint(level), m_shape.format->layout, m_shape.format->type, pixels);
        }
    }
    return true;
}

u8* Texture::Pixels(u32 face, u32 level) {
    if (m_shape.usage & D3DUSAGE_RENDERTARGET)
        return nullptr;
    // What was dropped after the upload is wanted again: such a texture changes, so it keeps its memory from now on.
    if (m_pixels.empty()) {
        m_keepPixels = true;
        ReadBack();
    }
    return m_pixels.data() + Offset(face, level);
}

HRESULT Texture::Lock(u32 face, u32 level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    if (!locked || face >= (m_shape.cubic ? 6u : 1u) || level >= m_shape.levels || m_locked >> level & 1)
        return D3DERR_INVALIDCALL;
    RECT whole = {0, 0, s32(Width(level)), s32(Height(level))};
    RECT at = rect ? *rect : whole;
    if (at.left < 0 || at.top < 0 || at.right > whole.right || at.bottom > whole.bottom || at.left >= at.right ||
        at.top >= at.bottom || (m_shape.format->blocks && (at.left | at.top) & 3))
        return D3DERR_INVALIDCALL;
    u8* pixels = Pixels(face, level);
    if (!pixels)
        return D3DERR_INVALIDCALL;
    s32 unit = m_shape.format->blocks ? 4 : 1;
    locked->Pitch = s32(Pitch(level));
    locked->pBits = pixels + size_t(at.top / unit) * Pitch(level) + size_t(at.left / unit) * m_shape.format->bytes;
    m_locked |= 1u << level;
    if (!(flags & (D3DLOCK_NO_DIRTY_UPDATE | D3DLOCK_READONLY)))
        AddDirty(nullptr);
    return D3D_OK;
}

HRESULT Texture::Unlock(u32 face, u32 level) {
    if (face >= (m_shape.cubic ? 6u : 1u) || level >= m_shape.levels || !(m_locked >> level & 1))
        return D3DERR_INVALIDCALL;
    m_locked &= ~(1u << level);
    return D3D_OK;
}

HRESULT Texture::AddDirty(const RECT* rect) {
    RECT whole = {0, 0, s32(m_shape.width), s32(m_shape.height)};
    RECT add = rect ? *rect : whole;
    if (add.left < 0 || add.top < 0 || add.right > whole.right || add.bottom > whole.bottom || add.left >= add.right ||
        add.top >= add.bottom)
        return D3DERR_INVALIDCALL;
    auto inside = [](const RECT& a, const RECT& b) {
        return a.left >= b.left && a.top >= b.top && a.right <= b.right && a.bottom <= b.bottom;
    };
    for (const RECT& known : m_dirty) {
        if (inside(add, known))
            return D3D_OK;
    }
    std::erase_if(m_dirty, [&](const RECT& known) { return inside(known, add); });
    // A texture that changes all the time but isn't drawn: its memory is complete, so one large piece does as well.
    if (m_dirty.size() >= 64 && m_shape.pool != D3DPOOL_SYSTEMMEM)
        m_dirty.assign(1, whole);
    else
        m_dirty.push_back(add);
    m_core.TexturesChanged();
    return D3D_OK;
}

DWORD Texture::SetLevel(DWORD level) {
    DWORD old = m_level;
    if (m_shape.pool != D3DPOOL_MANAGED)
        return 0;
    m_level = std::min<u32>(level, m_shape.levels - 1);
    if (m_name && m_level != old) {
        m_core.Use();
        GLenum kind = m_shape.cubic ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
        m_core.BindForUpload(kind, m_name);
        gl.TexParameteri(kind, GL_TEXTURE_BASE_LEVEL, GLint(m_level));
    }
    return old;
}

Surface::Surface(Core& core, Texture& texture, u32 level)
    : m_core(core), m_texture(&texture), m_textureFace(&texture.Face()), m_level(level) {
    const Texture::Shape& shape = texture.GetShape();
    m_core.AddUser(shape.pool);
    m_desc = {shape.format->format, D3DRTYPE_SURFACE, shape.usage, shape.pool, D3DMULTISAMPLE_NONE, 0,
              texture.Width(level), texture.Height(level)};
    m_key = texture.Id() << 4 | level;
}

Surface::Surface(Core& core, const D3DSURFACE_DESC9& desc) : m_core(core), m_desc(desc), m_key(ResourceId() << 4) {
    m_core.AddUser(desc.Pool);
}

Surface::~Surface() {
    if (m_name) {
        m_core.Use();
        m_core.ForgetSurfaces(m_key >> 4);
        if (IsTexture()) {
            m_core.ForgetTexture(m_name);
            gl.DeleteTextures(1, &m_name);
        } else {
            gl.DeleteRenderbuffers(1, &m_name);
        }
    }
    m_textureFace = nullptr;
    m_core.RemoveUser(m_desc.Pool);
}

bool Surface::Make() {
    const FormatInfo* format = FormatFind(m_desc.Format);
    if (InMemory()) {
        m_pixels.resize(size_t(FormatPitch(*format, m_desc.Width)) * FormatRows(*format, m_desc.Height));
        return true;
    }
    m_core.Use();
    while (gl.GetError() != GL_NO_ERROR) {
    }
    if (IsTexture()) {
        gl.GenTextures(1, &m_name);
        m_core.BindForUpload(GL_TEXTURE_2D, m_name);
        gl.TexImage2D(GL_TEXTURE_2D, 0, GLint(FourBytes()), GLsizei(m_desc.Width), GLsizei(m_desc.Height), 0, GL_BGRA,
                      GL_UNSIGNED_INT_8_8_8_8_REV, nullptr);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
        return gl.GetError() == GL_NO_ERROR;
    }
    gl.GenRenderbuffers(1, &m_name);
    gl.BindRenderbuffer(GL_RENDERBUFFER, m_name);
    GLenum internal = m_desc.Format == D3DFMT_D24S8 ? GL_DEPTH24_STENCIL8
                    : m_desc.Format == D3DFMT_D16   ? GL_DEPTH_COMPONENT16
                    : m_desc.Format == D3DFMT_R32F  ? GL_R32F
                                                    : GL_RGBA8;
    gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, GLsizei(m_desc.MultiSampleType), internal,
                                      GLsizei(m_desc.Width), GLsizei(m_desc.Height));
    return gl.GetError() == GL_NO_ERROR;
}

HRESULT Surface::GetDesc(D3DSURFACE_DESC9* desc) {
    if (!desc)
        return D3DERR_INVALIDCALL;
    *desc = m_desc;
    return D3D_OK;
}

HRESULT Surface::GetDesc(D3DSURFACE_DESC8* desc) {
    if (!desc)
        return D3DERR_INVALIDCALL;
    const FormatInfo* format = FormatFind(m_desc.Format);
    u32 size = format ? FormatPitch(*format, m_desc.Width) * FormatRows(*format, m_desc.Height)
                      : m_desc.Width * m_desc.Height * (m_desc.Format == D3DFMT_D16 ? 2 : 4);
    *desc = {m_desc.Format,          m_desc.Type,  m_desc.Usage, m_desc.Pool, size,
             m_desc.MultiSampleType, m_desc.Width, m_desc.Height};
    return D3D_OK;
}

u8* Surface::Pixels() {
    return m_texture ? m_texture->Pixels(0, m_level) : m_pixels.data();
}

HRESULT Surface::LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    if (m_texture)
        return m_texture->Lock(0, m_level, locked, rect, flags);
    if (!locked || rect || !InMemory() || m_locked)
        return D3DERR_INVALIDCALL;
    *locked = {s32(FormatPitch(*FormatFind(m_desc.Format), m_desc.Width)), m_pixels.data()};
    m_locked = true;
    return D3D_OK;
}

HRESULT Surface::UnlockRect() {
    if (m_texture)
        return m_texture->Unlock(0, m_level);
    if (!m_locked)
        return D3DERR_INVALIDCALL;
    m_locked = false;
    return D3D_OK;
}

void Surface::Attach(GLenum attachment) {
    if (m_texture)
        gl.FramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D, m_texture->Name(), GLint(m_level));
    else if (IsTexture())
        gl.FramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D, m_name, 0);
    else
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, m_name);
}
