/*
 * Keeps the pixels of Direct3D textures and surfaces in memory and moves them to and from OpenGL.
 * A lock hands out a pointer into the copy in memory and records what may have changed as
 * rectangles of level 0. Nothing reaches OpenGL until Upload, which creates the OpenGL texture the
 * first time and afterwards sends just the recorded rectangles, scaled to each level. It then
 * frees the copy unless the texture has to keep it, and a later lock reads the pixels back. A
 * surface is either a view of one texture level, sharing that texture's pixels and locks, or has
 * storage of its own, which Surface::Allocate creates.
 */
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/Blocks.h"
#include "Host/Direct3D/Core.h"

#include <cstring>

// The formats of GL_EXT_texture_compression_s3tc
static constexpr GLenum RGBA_DXT1 = 0x83F1, RGBA_DXT3 = 0x83F2, RGBA_DXT5 = 0x83F3;

// There is no sRGB conversion: colours are used as they are stored.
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
    {D3DFMT_DXT1, true, false, 8, true, RGBA_DXT1, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT2, true, false, 16, true, RGBA_DXT3, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT3, true, false, 16, true, RGBA_DXT3, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT4, true, false, 16, true, RGBA_DXT5, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
    {D3DFMT_DXT5, true, false, 16, true, RGBA_DXT5, 0, 0, {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}},
};

// Returns the internal format for pixels of four bytes. With GL_RGBA, the software driver keeps the byte order of the
// uploaded pixels. Its windows have the same order, so uploading and presenting only copy memory. Graphics cards
// reorder the bytes at no cost.
static GLenum GetFourByteFormat() {
    return AdapterGet().isSoftware ? GL_RGBA : GL_RGBA8;
}

// Returns null for formats that aren't in the table, such as the depth formats D3DFMT_D24S8 and
// D3DFMT_D16, so callers that accept those must check the result.
const FormatInfo* FormatFind(D3DFORMAT format) {
    for (const FormatInfo& info : FORMATS) {
        if (info.format == format)
            return &info;
    }
    return nullptr;
}

// For compressed formats, this is the size of a row of blocks, and a partly used block counts in
// full. A DXT1 level 10 pixels wide has (10 + 3) / 4 = 3 blocks, so 3 * 8 = 24 bytes. Other rows
// have no padding: 10 pixels of R5G6B5 take 20 bytes.
u32 FormatPitch(const FormatInfo& format, u32 width) {
    return (format.isCompressed ? (width + 3) / 4 : width) * format.elementSize;
}

// Counts the rows that have the length FormatPitch returns. A compressed level of 10 pixels in
// height has 3 rows of blocks, and one of 1 pixel still has a whole row.
u32 FormatRows(const FormatInfo& format, u32 height) {
    return format.isCompressed ? (height + 3) / 4 : height;
}

// Ids start at 1 and aren't reused, whereas OpenGL may give the name of a deleted object to a new
// one. Framebuffer keys are built from these ids, so a key can't come to mean a different
// resource.
u64 NewResourceId() {
    static u64 s_last = 0;
    return ++s_last;
}

Texture* TextureFromInterface(IDirect3DBaseTexture* object) {
    if (!object)
        return nullptr;
    // The casts check nothing at run time, so the reported type alone decides. Anything that isn't
    // a cube texture is taken to be a Texture2D.
    return object->GetType() == D3DRTYPE_CUBETEXTURE ? &static_cast<CubeTexture*>(object)->texture
                                                     : &static_cast<Texture2D*>(object)->texture;
}

// Each call creates another Surface. Surfaces of the same level are separate objects, but they
// share the pixels and the lock bit in `texture`.
HRESULT Texture2D::GetSurfaceLevel(UINT level, IDirect3DSurface** surface) {
    if (!surface || level >= texture.GetShape().levelCount)
        return D3DERR_INVALIDCALL;
    *surface = new Surface(texture.GetCore(), texture, level);
    return D3D_OK;
}

// Creates no OpenGL texture; the first Upload does that. The pixels in memory start as zeros.
Texture::Texture(Core& core, IDirect3DBaseTexture& owner, const Shape& shape)
    : m_core(core), m_interface(owner), m_shape(shape), m_id(NewResourceId()),
      m_isDecompressed(shape.format->isCompressed && !AdapterGet().usesCompressedTextures) {
    m_core.AddUser(shape.pool);
    // UploadDirtyRects reads the m_pixels of its source directly, without LoadPixels, so a texture
    // that serves as a source must not lose them.
    m_keepsPixels = shape.pool == D3DPOOL_SYSTEMMEM || m_isDecompressed;    // decompressed textures can't be read back
    // Allocate recognizes render targets by their empty m_pixels.
    if (!(shape.usage & D3DUSAGE_RENDERTARGET))
        m_pixels.resize(TotalSize());
}

Texture::~Texture() {
    if (m_name) {
        // The OpenGL calls below need the current context. The core must forget the name before it
        // is deleted, because OpenGL may hand out the same name again, and old bindings would then
        // seem to refer to the new texture.
        m_core.UseContext();
        m_core.ClearTextureBindings(m_name);
        m_core.RemoveFramebuffers(m_id);
        gl.DeleteTextures(1, &m_name);
    }
    m_core.RemoveUser(m_shape.pool);
}

// The faces follow each other, each with all of its levels from the largest to the smallest. With
// A8R8G8B8, 8 x 8 pixels and 4 levels, a face takes 256 + 64 + 16 + 4 = 340 bytes, so level 1 of
// face 2 begins at 2 * 340 + 256 = 936. `level` must be less than the level count.
size_t Texture::Offset(u32 face, u32 level) const {
    size_t faceSize = 0, levelOffset = 0;
    for (u32 i = 0; i < m_shape.levelCount; ++i) {
        // The sum so far covers just the larger levels, so this must come before the level's own
        // size is added. The loop still goes on to the last level, because the size of a whole
        // face is needed too.
        if (i == level)
            levelOffset = faceSize;
        faceSize += size_t(Pitch(i)) * FormatRows(*m_shape.format, Height(i));
    }
    return faceSize * face + levelOffset;
}

// The result has four bytes per pixel and no gaps between rows. `blocks` must point to the start
// of a block.
static std::vector<u32> Decompress(const FormatInfo& format, const u8* blocks, u32 pitch, u32 width, u32 height) {
    std::vector<u32> texels(size_t(width) * height);
    BlocksDecompress(format.format, blocks, pitch, width, height, texels.data());
    return texels;
}

// Returns the format in which OpenGL stores the texture.
GLenum Texture::InternalFormat() const {
    const GLenum format = m_shape.format->glInternalFormat;
    // Decompressed textures hold ordinary pixels of four bytes in OpenGL, whatever their Direct3D
    // format says.
    const bool hasFourBytes = m_isDecompressed || format == GL_RGBA8;
    return hasFourBytes ? GetFourByteFormat() : format;
}

// Creates a level of the OpenGL texture and uploads all of its pixels.
void Texture::UploadLevel(u32 face, u32 level, const u8* pixels) {
    const FormatInfo& format = *m_shape.format;
    const u32 width = Width(level), height = Height(level), pitch = Pitch(level);
    auto upload = [&](GLenum glFormat, GLenum glType, const void* data) {
        gl.TexImage2D(FaceTarget(face), GLint(level), GLint(InternalFormat()), GLsizei(width), GLsizei(height), 0,
                      glFormat, glType, data);
    };
    // This must be tested first, because isCompressed is also true for textures that are
    // decompressed here. The temporary vector lives until the call returns, and by then OpenGL has
    // copied the pixels.
    if (m_isDecompressed)
        upload(GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, Decompress(format, pixels, pitch, width, height).data());
    else if (format.isCompressed)
        gl.CompressedTexImage2D(FaceTarget(face), GLint(level), format.glInternalFormat, GLsizei(width),
                                GLsizei(height), 0, GLsizei(pitch * FormatRows(format, height)), pixels);
    else
        upload(format.glFormat, format.glType, pixels);
}

// Creates the OpenGL texture with all levels. Returns false if there isn't enough memory.
bool Texture::Allocate() {
    m_core.UseContext();
    gl.GenTextures(1, &m_name);
    const GLenum target = BindTarget();
    m_core.BindForUpload(target, m_name);
    const FormatInfo& format = *m_shape.format;
    // Render targets have no pixels in memory. They start black: all levels are filled from the same array of zeros,
    // which is large enough for the first one.
    const bool startsBlack = m_pixels.empty();
    std::vector<u8> zeros;
    if (startsBlack)
        zeros.resize(size_t(Pitch(0)) * FormatRows(format, m_shape.height));
    // Removes older errors, so that the check below sees only those of this texture.
    GlClearErrors();
    for (u32 face = 0; face < FaceCount(); ++face) {
        for (u32 level = 0; level < m_shape.levelCount; ++level)
            UploadLevel(face, level, startsBlack ? zeros.data() : m_pixels.data() + Offset(face, level));
    }
    // By default, OpenGL expects a chain of levels down to 1 x 1 pixel and treats a texture with
    // fewer as incomplete when it is drawn with mipmaps. With 3 levels, the last one is number 2.
    gl.TexParameteri(target, GL_TEXTURE_MAX_LEVEL, GLint(m_shape.levelCount - 1));
    // SetFirstLevel may have been called before the texture existed. It then only stored the
    // level, which takes effect here.
    gl.TexParameteri(target, GL_TEXTURE_BASE_LEVEL, GLint(m_firstLevel));
    static constexpr GLenum swizzles[] = {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B,
                                          GL_TEXTURE_SWIZZLE_A};
    // The swizzle supplies the channels that the stored format lacks. L8 is stored as red alone
    // and is read as (L, L, L, 1); A8 is read as (0, 0, 0, A).
    for (u32 i = 0; i < 4; ++i)
        gl.TexParameteri(target, swizzles[i], GLint(format.swizzle[i]));
    if (gl.GetError() == GL_OUT_OF_MEMORY) {
        GlLog("Not enough memory for a texture of %u x %u pixels", m_shape.width, m_shape.height);
        gl.DeleteTextures(1, &m_name);
        // With the name back at 0, the next Upload tries again from the pixels in memory, which
        // are still there, and the destructor has nothing to delete.
        m_name = 0;
        return false;
    }
    // All pixels have just been uploaded, including those in the rectangles.
    m_dirtyRects.clear();
    return true;
}

// Converts a rectangle of level 0 to the area that it covers on another level, extended to whole blocks.
RECT Texture::LevelRect(const RECT& rect, u32 level) const {
    // Left and top round down, right and bottom round up, so that pixels covered only in part are
    // included. On level 1, the columns 5 to 7 (exclusive) become 5 >> 1 = 2 to (7 + 1) >> 1 = 4.
    // Rounding 7 down would give 3 and lose column 3, which column 6 belongs to. In a compressed
    // texture, 2 to 4 is then extended to 0 to 4.
    s32 width = s32(Width(level)), height = s32(Height(level)), roundUp = (1 << level) - 1;
    RECT scaled = {rect.left >> level, rect.top >> level, (rect.right + roundUp) >> level,
                   (rect.bottom + roundUp) >> level};
    if (m_shape.format->isCompressed)
        scaled = {scaled.left & ~3, scaled.top & ~3, (scaled.right + 3) & ~3, (scaled.bottom + 3) & ~3};
    // Whole blocks can reach past the edge: in a level 10 pixels wide, a right side of 10 was
    // extended to 12. OpenGL accepts a partial block only if it ends exactly at the level's edge.
    return {scaled.left, scaled.top, std::min(scaled.right, width), std::min(scaled.bottom, height)};
}

// Returns where a pixel is in a level. In compressed textures, returns the position of its block.
size_t Texture::PixelOffset(s32 x, s32 y, u32 pitch) const {
    // `pitch` is the length of a row of blocks in compressed textures, so y has to be counted in
    // blocks as well. In DXT1 with a pitch of 64, the pixel (8, 4) is at 1 * 64 + 2 * 8 = 80.
    const s32 blockEdge = m_shape.format->isCompressed ? 4 : 1;
    return size_t(y / blockEdge) * pitch + size_t(x / blockEdge) * m_shape.format->elementSize;
}

// Uploads a part of a level. `pixels` and `pitch` belong to the whole level.
void Texture::UploadRect(u32 face, u32 level, const RECT& rect, const u8* pixels, u32 pitch) {
    const FormatInfo& format = *m_shape.format;
    GLsizei width = rect.Width(), height = rect.Height();
    // LevelRect can return an empty area. If a texture is 5 pixels wide, level 1 has 2, so column
    // 4 alone becomes 2 to 3 and is then cut to 2 to 2.
    if (width <= 0 || height <= 0)
        return;
    const u8* start = pixels + PixelOffset(rect.left, rect.top, pitch);
    if (!format.isCompressed) {
        // OpenGL wants the distance between rows in pixels, not bytes: a pitch of 1024 with 4
        // bytes per pixel is 256. This lets it read the rectangle directly from the whole level.
        gl.PixelStorei(GL_UNPACK_ROW_LENGTH, GLint(pitch / format.elementSize));
        gl.TexSubImage2D(FaceTarget(face), GLint(level), rect.left, rect.top, width, height, format.glFormat,
                         format.glType, start);
        // UploadLevel passes rows without gaps and relies on the default of 0, which means that
        // rows are as long as the uploaded width.
        gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        return;
    }
    // LevelRect has moved the left and top sides to multiples of 4, so `start` is the first pixel
    // of a block, as Decompress needs.
    if (m_isDecompressed) {
        gl.TexSubImage2D(FaceTarget(face), GLint(level), rect.left, rect.top, width, height, GL_BGRA,
                         GL_UNSIGNED_INT_8_8_8_8_REV, Decompress(format, start, pitch, u32(width), u32(height)).data());
        return;
    }
    // OpenGL expects compressed rows without gaps.
    u32 rowBytes = FormatPitch(format, u32(width)), rowCount = FormatRows(format, u32(height));
    // For an area 8 pixels wide in a DXT1 level of 64, each row copies 16 bytes and then skips to
    // the next one, 128 bytes further on.
    std::vector<u8> rows(size_t(rowBytes) * rowCount);
    for (u32 i = 0; i < rowCount; ++i)
        memcpy(rows.data() + size_t(i) * rowBytes, start + size_t(i) * pitch, rowBytes);
    gl.CompressedTexSubImage2D(FaceTarget(face), GLint(level), rect.left, rect.top, width, height,
                               format.glInternalFormat, GLsizei(rows.size()), rows.data());
}

// `source` is this texture itself or another one of the same format and size, with at least as
// many levels and its pixels in memory. This texture must already exist in OpenGL. Each rectangle
// applies to all faces and levels. Offsets come from the source, because its own level count
// determines where its faces begin. The callers clear the list.
void Texture::UploadDirtyRects(const Texture& source) {
    m_core.UseContext();
    m_core.BindForUpload(BindTarget(), m_name);
    for (const RECT& rect : source.m_dirtyRects) {
        for (u32 face = 0; face < FaceCount(); ++face) {
            for (u32 level = 0; level < m_shape.levelCount; ++level)
                UploadRect(face, level, LevelRect(rect, level), source.m_pixels.data() + source.Offset(face, level),
                           source.Pitch(level));
        }
    }
}

// Returns false only if Allocate fails.
bool Texture::Upload() {
    if (!m_name) {
        if (!Allocate())
            return false;
    } else {
        // Render targets and textures whose copy was freed have no pixels here that could be
        // uploaded.
        if (!m_pixels.empty())
            UploadDirtyRects(*this);
        m_dirtyRects.clear();
    }
    // While a level is locked, the caller still holds a pointer into m_pixels, so the memory has
    // to stay.
    if (!m_keepsPixels && !m_lockedLevels)
        std::vector<u8>().swap(m_pixels);                // unlike clear(), frees the memory
    return true;
}

void Texture::UploadChangesFrom(Texture& source) {
    // This texture's own pending changes go first. Uploaded afterwards, they would overwrite the
    // newer pixels from the source.
    if (!NeedsUpload() || Upload())
        UploadDirtyRects(source);
    // The next call then copies only what has changed since this one.
    source.m_dirtyRects.clear();
}

// Copies the pixels from OpenGL to memory. Not for decompressed textures, which always keep their pixels in memory.
void Texture::ReadBack() {
    m_core.UseContext();
    m_core.BindForUpload(BindTarget(), m_name);
    // The layout is the one that Offset describes, so locks and uploads can use the pixels as if
    // they had never been freed.
    m_pixels.resize(TotalSize());
    for (u32 face = 0; face < FaceCount(); ++face) {
        for (u32 level = 0; level < m_shape.levelCount; ++level) {
            u8* pixels = m_pixels.data() + Offset(face, level);
            if (m_shape.format->isCompressed)
                gl.GetCompressedTexImage(FaceTarget(face), GLint(level), pixels);
            else
                gl.GetTexImage(FaceTarget(face), GLint(level), m_shape.format->glFormat, m_shape.format->glType,
                               pixels);
        }
    }
}

// Returns null for render targets, which makes Lock fail for them. Otherwise the pointer leads to
// the first pixel of the level.
u8* Texture::LoadPixels(u32 face, u32 level) {
    if (m_shape.usage & D3DUSAGE_RENDERTARGET)
        return nullptr;
    // The copy in memory was freed after the upload. A texture that is needed again probably changes often, so it keeps
    // its copy from now on.
    if (m_pixels.empty()) {
        // Only Upload frees the pixels, and only once the OpenGL texture exists, so there is
        // always something to read back here.
        m_keepsPixels = true;
        ReadBack();
    }
    return m_pixels.data() + Offset(face, level);
}

// Returns true if the rectangle isn't empty and lies within a level.
bool Texture::IsInside(const RECT& rect, u32 level) const {
    // The right and bottom sides are exclusive: {0, 0, 4, 4} fits a level of 4 x 4 pixels.
    const bool isEmpty = rect.left >= rect.right || rect.top >= rect.bottom;
    return !isEmpty && rect.left >= 0 && rect.top >= 0 && rect.right <= s32(Width(level)) &&
           rect.bottom <= s32(Height(level));
}

// Marks the whole texture as changed. Callers that change only a part pass D3DLOCK_NO_DIRTY_UPDATE and call
// AddDirtyRect.
HRESULT Texture::Lock(u32 face, u32 level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    // There is one lock bit per level, not per face. While a level of one cube face is locked, the
    // same level of the other faces can't be locked.
    if (!locked || face >= FaceCount() || level >= m_shape.levelCount || m_lockedLevels >> level & 1)
        return D3DERR_INVALIDCALL;
    const RECT fullRect = {0, 0, s32(Width(level)), s32(Height(level))};
    const RECT area = rect ? *rect : fullRect;
    // Compressed blocks begin at multiples of 4.
    const bool isAligned = !m_shape.format->isCompressed || (area.left % 4 == 0 && area.top % 4 == 0);
    if (!IsInside(area, level) || !isAligned)
        return D3DERR_INVALIDCALL;
    // Comes after all checks, because it may have to read the whole texture back and make it keep
    // its copy from then on.
    u8* pixels = LoadPixels(face, level);
    if (!pixels)
        return D3DERR_INVALIDCALL;
    // The pitch is that of the whole level, even if only a part is locked. In compressed textures,
    // it leads to the next row of blocks.
    locked->Pitch = s32(Pitch(level));
    locked->pBits = pixels + PixelOffset(area.left, area.top, Pitch(level));
    m_lockedLevels |= 1u << level;
    if (!(flags & (D3DLOCK_NO_DIRTY_UPDATE | D3DLOCK_READONLY)))
        AddDirtyRect(nullptr);
    return D3D_OK;
}

// Uploads nothing. The changes wait in m_dirtyRects for the next Upload.
HRESULT Texture::Unlock(u32 face, u32 level) {
    if (face >= FaceCount() || level >= m_shape.levelCount || !(m_lockedLevels >> level & 1))
        return D3DERR_INVALIDCALL;
    m_lockedLevels &= ~(1u << level);
    return D3D_OK;
}

// Remembers that a part of the texture has to be uploaded. The list contains no rectangle that is inside another one.
HRESULT Texture::AddDirtyRect(const RECT* rect) {
    const RECT fullRect = {0, 0, s32(m_shape.width), s32(m_shape.height)};
    const RECT added = rect ? *rect : fullRect;
    if (!IsInside(added, 0))
        return D3DERR_INVALIDCALL;
    auto contains = [](const RECT& outer, const RECT& inner) {
        return inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right &&
               inner.bottom <= outer.bottom;
    };
    // If the area is already covered, nothing needs to be done: MarkTexturesDirty was called when
    // the covering rectangle was added.
    for (const RECT& dirtyRect : m_dirtyRects) {
        if (contains(dirtyRect, added))
            return D3D_OK;
    }
    // With {0, 0, 8, 8} and {16, 0, 24, 8} in the list, adding {0, 0, 32, 8} removes both.
    std::erase_if(m_dirtyRects, [&](const RECT& dirtyRect) { return contains(added, dirtyRect); });
    // A texture that changes often but isn't drawn would collect more and more rectangles, so mark all of it instead.
    // Textures in system memory keep their rectangles, because UpdateTexture must copy nothing else.
    constexpr size_t maxRects = 64;
    // The 65th rectangle replaces the list with the full area. Everything added later lies inside
    // that, so the list stays at one entry until it is cleared.
    if (m_dirtyRects.size() >= maxRects && m_shape.pool != D3DPOOL_SYSTEMMEM)
        m_dirtyRects.assign(1, fullRect);
    else
        m_dirtyRects.push_back(added);
    m_core.MarkTexturesDirty();
    return D3D_OK;
}

// Only managed textures have a first level; for others, this changes nothing and returns 0. Levels
// that are too high are reduced to the last one: with 4 levels, 9 becomes 3.
DWORD Texture::SetFirstLevel(DWORD level) {
    DWORD previousLevel = m_firstLevel;
    if (m_shape.pool != D3DPOOL_MANAGED)
        return 0;
    m_firstLevel = std::min<u32>(level, m_shape.levelCount - 1);
    // If there is no OpenGL texture yet, Allocate will set the level.
    if (m_name && m_firstLevel != previousLevel) {
        m_core.UseContext();
        m_core.BindForUpload(BindTarget(), m_name);
        gl.TexParameteri(BindTarget(), GL_TEXTURE_BASE_LEVEL, GLint(m_firstLevel));
    }
    return previousLevel;
}

// A view of a texture level. The reference keeps the texture alive as long as the surface. The key
// consists of the texture's id and the level, so all surfaces of one level have the same key.
Surface::Surface(Core& core, Texture& texture, u32 level)
    : m_core(core), m_texture(&texture), m_textureRef(&texture.GetInterface()), m_level(level) {
    const Texture::Shape& shape = texture.GetShape();
    m_core.AddUser(shape.pool);
    m_desc = {shape.format->format, D3DRTYPE_SURFACE, shape.usage, shape.pool, D3DMULTISAMPLE_NONE, 0,
              texture.Width(level), texture.Height(level)};
    m_framebufferKey = MakeFramebufferKey(texture.Id(), level);
}

// A surface without a texture. It has an id of its own, and its storage comes from Allocate.
Surface::Surface(Core& core, const D3DSURFACE_DESC9& desc)
    : m_core(core), m_desc(desc), m_framebufferKey(MakeFramebufferKey(NewResourceId(), 0)) {
    m_core.AddUser(desc.Pool);
}

Surface::~Surface() {
    if (m_name) {
        m_core.UseContext();
        m_core.RemoveFramebuffers(GetResourceId(m_framebufferKey));
        if (IsStoredAsTexture()) {
            m_core.ClearTextureBindings(m_name);
            gl.DeleteTextures(1, &m_name);
        } else {
            gl.DeleteRenderbuffers(1, &m_name);
        }
    }
    // This may destroy the texture, whose destructor still calls the core. Doing it here puts that
    // before this surface's RemoveUser; the member would otherwise be released only after the
    // destructor's body.
    m_textureRef = nullptr;
    m_core.RemoveUser(m_desc.Pool);
}

static GLenum GetRenderbufferFormat(D3DFORMAT format) {
    switch (format) {
    case D3DFMT_D24S8: return GL_DEPTH24_STENCIL8;
    case D3DFMT_D16: return GL_DEPTH_COMPONENT16;
    case D3DFMT_R32F: return GL_R32F;
    }
    // All other formats are stored with four bytes per pixel, including those without alpha.
    return GL_RGBA8;
}

bool Surface::Allocate() {
    // Null for depth formats. Only surfaces in memory use the result, so their format must be in
    // the table.
    const FormatInfo* format = FormatFind(m_desc.Format);
    if (IsInMemory()) {
        m_pixels.resize(size_t(FormatPitch(*format, m_desc.Width)) * FormatRows(*format, m_desc.Height));
        return true;
    }
    m_core.UseContext();
    GlClearErrors();
    if (IsStoredAsTexture()) {
        gl.GenTextures(1, &m_name);
        m_core.BindForUpload(GL_TEXTURE_2D, m_name);
        gl.TexImage2D(GL_TEXTURE_2D, 0, GLint(GetFourByteFormat()), GLsizei(m_desc.Width), GLsizei(m_desc.Height), 0,
                      GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, nullptr);
        // There is only level 0. With the default maximum, the texture would count as incomplete
        // when drawn with mipmaps.
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
        // After a failure, the name is kept and the destructor deletes it.
        return gl.GetError() == GL_NO_ERROR;
    }
    gl.GenRenderbuffers(1, &m_name);
    gl.BindRenderbuffer(GL_RENDERBUFFER, m_name);
    // The Direct3D type serves as the number of samples: D3DMULTISAMPLE_NONE is 0, and
    // D3DMULTISAMPLE_4_SAMPLES is 4.
    gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, GLsizei(m_desc.MultiSampleType),
                                      GetRenderbufferFormat(m_desc.Format), GLsizei(m_desc.Width),
                                      GLsizei(m_desc.Height));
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
    // This older structure also contains the size in bytes. Formats outside the table count 2
    // bytes per pixel for D16 and 4 otherwise: 640 x 480 pixels of D16 take 614400 bytes.
    u32 size = format ? FormatPitch(*format, m_desc.Width) * FormatRows(*format, m_desc.Height)
                      : m_desc.Width * m_desc.Height * (m_desc.Format == D3DFMT_D16 ? 2 : 4);
    *desc = {m_desc.Format,          m_desc.Type,  m_desc.Usage, m_desc.Pool, size,
             m_desc.MultiSampleType, m_desc.Width, m_desc.Height};
    return D3D_OK;
}

u8* Surface::LoadPixels() {
    return m_texture ? m_texture->LoadPixels(0, m_level) : m_pixels.data();
}

HRESULT Surface::LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) {
    if (m_texture)
        return m_texture->Lock(0, m_level, locked, rect, flags);
    // Surfaces without a texture can only be locked as a whole, and only if their pixels are in
    // memory.
    if (!locked || rect || !IsInMemory() || m_isLocked)
        return D3DERR_INVALIDCALL;
    *locked = {s32(FormatPitch(*FormatFind(m_desc.Format), m_desc.Width)), m_pixels.data()};
    m_isLocked = true;
    return D3D_OK;
}

HRESULT Surface::UnlockRect() {
    // The lock bit belongs to the texture, so a level can be unlocked through a different surface
    // than the one that locked it.
    if (m_texture)
        return m_texture->Unlock(0, m_level);
    if (!m_isLocked)
        return D3DERR_INVALIDCALL;
    m_isLocked = false;
    return D3D_OK;
}

// Applies to the framebuffer that is currently bound. A texture must have been uploaded before,
// because attaching the name 0 detaches instead.
void Surface::Attach(GLenum attachment) {
    if (m_texture)
        gl.FramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D, m_texture->Name(), GLint(m_level));
    else if (IsStoredAsTexture())
        gl.FramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D, m_name, 0);
    else
        gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, m_name);
}
