/*
 * Provides cube textures made from images in memory or from files, and copies their pixels out one
 * face and level at a time. Images in memory go straight to SetData, while textures made from the
 * same file share one data object through a cache, and Decode passes the file's images to SetData.
 * As long as there are no faces, size, format and pixels all describe the same small DXT1
 * placeholder, so these answers have to stay in agreement.
 */
#include "Base/rtl/Mem.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Image/ImgMip.h"

#include <algorithm>
#include <utility>

namespace {

constexpr u32 PLACEHOLDER_SIDE = 4;
// One DXT1 block takes 8 bytes and covers 4 x 4 pixels, so this is a whole face of
// PLACEHOLDER_SIDE.
constexpr u8 PLACEHOLDER[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};   // DXT1, transparent

GrTextureCache& GetFileCache() {
    // Created on the first call and never deleted, so it outlives the destruction of static
    // objects at exit.
    static auto* files = new GrTextureCache("Cube texture '%s' file not found");
    return *files;
}

// Six square images that never change.
class CIGrTextureCubeData final : public CIGrTextureData {
public:
    explicit CIGrTextureCubeData(u32 flags) : CIGrTextureData(flags) {}
    // One MemFree releases the whole cube, so a cube that SetData takes over must come from the
    // same allocator.
    ~CIGrTextureCubeData() override { MemFree(m_faces); }

    GrRef<CIGrTextureData> Duplicate() override { FATAL("a cube texture is never copied"); }
    u32 GetKind() const override { return GR_TEXTURE_CUBE; }
    void AddFlags(u32 flags) override { m_flags |= flags; }

    void GetInfo(ImgSize& size, u32& levels, u32& flags) override {
        // A pending load has to end first, or the size and level count below could still be those
        // of the placeholder.
        FinishLoad();
        m_uploadPending = false;
        bool hasPixels = m_faces || (m_flags & GR_TEX_RENDER_TARGET);
        size = hasPixels ? m_size : ImgSize{PLACEHOLDER_SIDE, PLACEHOLDER_SIDE};
        levels = hasPixels ? m_levelCount : 1;
        flags = m_flags;
    }
    ImgFormat GetFormat() override { return m_faces || (m_flags & GR_TEX_RENDER_TARGET) ? m_format : IMG_DXT1; }

    // Sets the pixels once, as the destructor frees only one cube. With `takeOwnership`, `faces`
    // belongs to this object even if its images are copied, so the caller must not use or free it
    // afterwards.
    void SetData(const u8* const* const* faces, ImgFormat format, const ImgSize& size, u32 levelCount,
                 u32 wantedLevelCount, bool takeOwnership) {
        ASSERT(!m_faces);
        auto cube = (ImgCubeChain)(faces);
        m_levelCount = ChooseLevelCount(format, size, levelCount, wantedLevelCount);
        m_format = format;
        m_size = size;
        // Use the images as they are if that is allowed. Otherwise, copy them.
        if (takeOwnership && ImgMemValidateCube(cube, format, size, 0)) {
            m_faces = cube;
        } else {
            m_faces = ImgMemAllocCube(format, size, m_levelCount);
            // Copies only levels that exist on both sides: with 1 level given and 3 chosen, this
            // fills level 0 and the loop further down generates the other two.
            for (u32 face = 0; face < IMG_CUBE_FACES; ++face) {
                ImgBltConvert(m_faces[face], nullptr, format, nullptr, faces[face], nullptr, format, nullptr, size,
                              std::min(m_levelCount, levelCount), 0, nullptr);
            }
            if (takeOwnership)
                MemFree(cube);
        }
        for (u32 face = 0; face < IMG_CUBE_FACES && levelCount < m_levelCount; ++face)
            ImgMipGenerate(m_faces[face], format, size, nullptr, levelCount, m_levelCount);
        m_loaded = true;
        MarkFullDirty();
    }

    void SetPlaceholder() override {
        const u8* const level = PLACEHOLDER;
        // Pointers to a local variable are enough here, because SetData copies the pixels when it
        // doesn't take ownership.
        const u8* const* faces[IMG_CUBE_FACES] = {&level, &level, &level, &level, &level, &level};
        SetData(faces, IMG_DXT1, {PLACEHOLDER_SIDE, PLACEHOLDER_SIDE}, 1, 0, false);
    }

    // Returns null on success, otherwise a message with a place for the name. The decoded cube is
    // freed here if it is rejected; after SetData it must not be touched.
    const char* Decode(const void* bytes, u32 fileSize) override {
        ImgCubeChain cube = nullptr;
        ImgFormat format;
        ImgSize size;
        u32 levelCount = 0;
        if (!bytes || !GrImageLoadCubeMemory(fileSize, bytes, &cube, &format, &size, &levelCount))
            return "Cube texture '%s' format unrecognized";
        const char* fault = GrTextureCheckSize(size, true);
        if (!fault && size.width != size.height)      // devices support only square faces
            fault = "Cube texture '%s' format unrecognized";
        if (fault) {
            MemFree(cube);
            return fault;
        }
        SetData(cube, format, size, levelCount, levelCount, true);
        return nullptr;
    }

    const u8* GetFaceLevel(u32 face, u32 level, ImgFormat& format, ImgSize& size) const {
        ASSERT(face < IMG_CUBE_FACES && !(m_flags & GR_TEX_RENDER_TARGET));
        if (!m_faces) {
            format = IMG_DXT1;
            // Halves the side per level but stops at 1: levels 0 to 3 give 4, 2, 1 and 1. The same
            // block serves them all, since DXT1 stores even a single pixel as a full block.
            size.width = size.height = std::max(PLACEHOLDER_SIDE >> level, 1u);
            return PLACEHOLDER;
        }
        ASSERT(level < m_levelCount);
        format = m_format;
        size = ImgCalcLevelSize(m_size, level);
        return m_faces[face][level];
    }

private:
    ImgCubeChain m_faces = nullptr;
};

}  // namespace

HGrTextureCube GrTextureCubeCreate(const u8* const* const* faces, ImgFormat format, const ImgSize& size,
                                   u32 levelCount, u32 flags) {
    ASSERT(faces && levelCount > 0 && !(flags & GR_TEX_DYNAMIC));
    ASSERT(format < IMG_FORMAT_COUNT && !(ImgFmtGetFlags(format) & IMG_FMT_PALETTE));
    ASSERT(!GrTextureCheckSize(size, true) && size.width == size.height);
    auto* data = new CIGrTextureCubeData(flags);
    // Holds the data while SetData runs, until the texture has its own reference.
    GrRef<CIGrTextureData> reference(data);
    data->SetData(faces, format, size, levelCount, levelCount, flags & GR_TEX_TAKE_PIXELS);
    return GrTextureWrap(new CIGrTexture(reference, true), "HGrTextureCube");
}

HGrTextureCube GrTextureCubeCreateFromFile(const char16_t* name, u32 flags) {
    ASSERT(name && !(flags & (GR_TEX_CURSOR | GR_TEX_TAKE_PIXELS | GR_TEX_DYNAMIC)));
    bool hasMips = !(flags & GR_TEX_SINGLE_LEVEL);
    // The key includes the choice of mipmaps, so one file can have two entries, with and without
    // them.
    GrRef<CIGrTextureData> data(GetFileCache().Find(name, hasMips));
    bool isNew = !data;
    if (isNew)
        data = new CIGrTextureCubeData(flags);
    else
        data->AddFlags(flags);
    // Reuses the primary texture of cached data if there is one, so repeated requests for a file
    // can share a texture as well as its pixels.
    GrRef<CIGrTexture> texture(data->Primary() ? data->Primary() : new CIGrTexture(data, true));
    if (isNew)
        GetFileCache().Add(name, hasMips, data.Get());
    return GrTextureWrap(texture.Get(), "HGrTextureCube");
}

void GrTextureCubeFilesUpdate() {
    GetFileCache().Update();
}

// Converts one level of one face to the caller's format and pitch. It doesn't finish a pending
// load as GetInfo does, so without faces it delivers the placeholder.
void DdiTextureCubeBlt(u32 textureId, u32 face, void* pixels, ImgFormat format, u32 pitch, u32 level) {
    auto* data = GrIdDeref<CIGrTextureData>(GR_ID_TEXTURE, textureId);
    ASSERT(data->GetKind() == GR_TEXTURE_CUBE);
    ImgFormat sourceFormat;
    ImgSize size;
    const u8* source = static_cast<CIGrTextureCubeData*>(data)->GetFaceLevel(face, level, sourceFormat, size);
    u8* target = static_cast<u8*>(pixels);
    ImgBltConvert(&target, nullptr, format, &pitch, &source, nullptr, sourceFormat, nullptr, size, 1, 0, nullptr);
}
