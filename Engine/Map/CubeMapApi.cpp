/*
 * Turns the CubeMap chunk into textures and hands them out for reflections. Import appends samples
 * in file order, and an image that can't be used still yields a sample, with a white texture. Get
 * and FindNearest search these samples and return duplicated handles, so the object keeps its own.
 */
#include "Engine/Map/CubeMapApi.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Services/MsChunk.h"

#include <limits>

// The CubeMap chunk:
//     "CUBE"    u32 2
//     tag 0: u16 count, then {u32 image size    f32 x, y, z    u32 flags (1: for the whole map)    image}
//     tag 255

namespace {

constexpr GrColor GREY = 0xFF808080, WHITE = 0xFFFFFFFF;

// A width of 0 fails too, because it has no bit set.
bool IsValidFaceSize(const ImgSize& size) {
    constexpr u32 maxSize = 2048;
    return size.width == size.height && std::has_single_bit(size.width) && size.width <= maxSize;
}

// Returns a white cube map if the image can't be used.
HandlePtr<HGrTextureCube> Decode(std::span<const u8> image) {
    ImgCubeChain cube = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    if (!GrImageLoadCubeMemory(image.size(), image.data(), &cube, &format, &size, &levels)) {
        LogPrintf(LOG_ERROR, "Failed to load cubeMap sample cube texture data.");
        return HandlePtr<HGrTextureCube>(GrTextureCubeCreateSolid(WHITE, 0));
    }
    HandlePtr<HGrTextureCube> texture(IsValidFaceSize(size) ? GrTextureCubeCreate(cube, format, size, levels, 0)
                                                            : GrTextureCubeCreateSolid(WHITE, 0));
    // Freed only now, because GrTextureCubeCreate reads the decoded faces.
    MemFree(cube);
    return texture;
}

} // namespace

bool CubeMap::Import(std::span<const u8> data) {
    // Stored in little-endian order, the signature's bytes 43 55 42 45 spell "CUBE".
    constexpr u32 signature = 0x45425543, version = 2;
    constexpr u8  tagSamples = 0, tagEnd = 255;
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u32>() != version ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, tagSamples))
        return false;
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count; ++i) {
        const u32 imageSize = reader.Get<u32>();
        const Vec3 position = reader.Get<Vec3>();
        const bool isForWholeMap = reader.Get<u32>() & 1;
        const std::span<const u8> image = reader.Take(imageSize);
        // One check covers all the reads above, before a truncated image reaches Decode. Samples
        // added earlier stay in m_samples.
        if (reader.HasFailed())
            return false;
        m_samples.push_back({position, Decode(image), isForWholeMap});
    }
    return MsChunkExpectTag(MAP_STRIPPED, reader, tagEnd);
}

HGrTextureCube CubeMap::Get(u32 kind) const {
    constexpr u32 wholeMap = 1;
    // Only the first sample is examined, so one for the whole map is found only if it leads the
    // chunk.
    if (kind != wholeMap || m_samples.empty() || !m_samples[0].isForWholeMap)
        return nullptr;
    return HandleDuplicate(m_samples[0].texture.get());
}

HGrTextureCube CubeMap::FindNearest(const Vec3& position) {
    const Sample* nearest = nullptr;
    f32 nearestDistance = std::numeric_limits<f32>::infinity();
    for (const Sample& sample : m_samples) {
        const f32 distance = Vec3LengthSq(sample.position - position);
        // Squared distances give the same order without a root. At equal distances the earlier
        // sample wins.
        if (distance < nearestDistance) {
            nearestDistance = distance;
            nearest = &sample;
        }
    }
    if (nearest)
        return HandleDuplicate(nearest->texture.get());
    // Created on first need, then shared by later calls.
    if (!m_grey)
        m_grey.reset(GrTextureCubeCreateSolid(GREY, 0));
    return HandleDuplicate(m_grey.get());
}
