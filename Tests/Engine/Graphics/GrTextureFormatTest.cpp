/*
 * Paints one small texture onto another for nearly every pair of formats, adjusts the result and
 * reads it back from the device. For each set of blit flags, a pair of DXT5 textures gives the
 * reference colour for formats that store all four channels well enough. Other pairs go through
 * the same calls, but only the doubling of their alpha is checked.
 */
#include "Base/rtl/Mem.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgMem.h"
#include "Tests/Engine/Graphics/GrScene.h"

// Textures can be painted, dyed and combined whatever the formats of their files are.

namespace {

constexpr u32 SOURCE_COLOR = 0xE0C08040, TARGET_COLOR = 0x902040A0;

class GrTextureFormats : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        // This setting belongs to neither the scene nor a texture, so TearDown has to switch it on
        // again for the tests that follow.
        GrTextureSetOpLimit(false);
    }
    void TearDown() override { GrTextureSetOpLimit(true); }

    static HandlePtr<HGrTexture> MakeFilledTexture(ImgFormat format, u32 color) {
        const std::vector<u32> texels(64, color);
        const u8* source = reinterpret_cast<const u8*>(texels.data());
        ImgMipChain level = ImgMemAlloc(format, {8, 8}, 1, nullptr);
        if (format != IMG_R_32F) {                // other formats can't be converted to it
            ImgBltConvert(level, nullptr, format, nullptr, &source, nullptr, IMG_ARGB_8888, nullptr, {8, 8}, 1, 0,
                          nullptr);
        }
        HandlePtr<HGrTexture> texture(GrTextureCreate(level, format, {8, 8}, 1, GR_TEX_DYNAMIC));
        MemFree(level);
        return texture;
    }
    static u32 GetColor(HGrTexture texture) {
        u32 texels[64];
        // Rows are 32 bytes apart. One texel is enough as the result, since both textures are
        // filled with a single colour.
        DdiTextureBlt(GrTextureGetDataId(texture), texels, IMG_ARGB_8888, 8 * sizeof(u32), 0);
        return texels[0];
    }
    // Makes all types of changes to a texture, and returns its colour.
    static u32 ApplyChanges(u32 targetFormat, u32 sourceFormat, u32 blitFlags) {
        constexpr u32 lowerHalf = 1;
        const auto target = MakeFilledTexture(ImgFormat(targetFormat), TARGET_COLOR);
        const auto source = MakeFilledTexture(ImgFormat(sourceFormat), SOURCE_COLOR);
        GrTextureBltFull(target.get(), {0, 0}, source.get(), blitFlags);
        GrTextureAdjust(target.get(), 0, 0.9f, 0.3f, 1, 1);
        // The caller needs the colour from before the unpacking. Unpacking the lower half doubles
        // alpha up to a limit of 255: 0x60 becomes 0xC0, while 0x90 would be 288 and becomes 255.
        const u32 color = GetColor(target.get());
        GrTextureUnpack(target.get(), lowerHalf);
        EXPECT_EQ(GetColor(target.get()) >> 24, std::min(2 * (color >> 24), 255u));
        return color;
    }
};

}  // namespace

TEST_F(GrTextureFormats, TexturesOfEveryFormatCanBePaintedAndDyed) {
    constexpr u32 blend = IMG_BLT_BLEND;
    for (u32 flags : {0u, blend, u32(IMG_BLT_ALPHA_ONLY), blend | IMG_BLT_COLOR_ONLY, blend | IMG_BLT_ALPHA_ONLY}) {
        const u32 expected = ApplyChanges(IMG_DXT5, IMG_DXT5, flags);
        for (u32 target = 0; target < IMG_FORMAT_COUNT; ++target)
            for (u32 source = 0; source < IMG_FORMAT_COUNT; ++source) {
                if (target == IMG_P_8 || source == IMG_P_8)     // textures have no palettes
                    continue;
                const u32 color = ApplyChanges(target, source, flags);
                auto hasAllChannels = [](u32 format) {
                    return format == IMG_ARGB_8888 || format == IMG_ARGB_4444 || format == IMG_DXT3;
                };
                // Shift 0 is blue and 24 is alpha. Neighbouring values of a 4 bit channel are 17
                // apart when widened to 8 bits, so the tolerance of 24 has room for one such step.
                for (u32 shift = 0; shift < 32 && hasAllChannels(target) && hasAllChannels(source); shift += 8)
                    EXPECT_NEAR(color >> shift & 0xFF, expected >> shift & 0xFF, 24)
                        << "format " << target << " from " << source << ", flags " << flags;
            }
    }
}
