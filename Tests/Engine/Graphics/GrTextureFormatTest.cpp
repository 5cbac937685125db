#include "Base/rtl/Mem.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgMem.h"
#include "Tests/Engine/Graphics/GrScene.h"

// Which formats are painted, dyed and laid over one another is up to the files that they come from.

namespace {

constexpr u32 DYNAMIC = 0x40, PAINT = 0xE0C08040, GROUND = 0x902040A0;

class GrTextureFormats : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        GrTextureSetOpLimit(false);
    }
    void TearDown() override { GrTextureSetOpLimit(true); }

    static HandlePtr<HGrTexture> Make(u32 format, u32 color) {
        const ImgFormat to = ImgFormat(format);
        const std::vector<u32> texels(64, color);
        const u8* from = reinterpret_cast<const u8*>(texels.data());
        ImgMipChain level = ImgMemAlloc(to, {8, 8}, 1, nullptr);
        if (to != IMG_R_32F)                      // which nothing is turned into
            ImgBltConvert(level, nullptr, to, nullptr, &from, nullptr, IMG_ARGB_8888, nullptr, {8, 8}, 1, 0, nullptr);
        HandlePtr<HGrTexture> texture(GrTextureCreate(level, to, {8, 8}, 1, DYNAMIC));
        MemFree(level);
        return texture;
    }
    static u32 ColorOf(HGrTexture texture) {
        u32 texels[64];
        DdiTextureBlt(GrTextureGetDataId(texture), texels, IMG_ARGB_8888, 8 * sizeof(u32), 0);
        return texels[0];
    }
    static u32 Paint(u32 target, u32 source, u32 flags) {
        constexpr u32 lowerHalf = 1;
        const auto ground = Make(target, GROUND), paint = Make(source, PAINT);
        GrTextureBltFull(ground.get(), {0, 0}, paint.get(), flags);
        GrTextureAdjust(ground.get(), 0, 0.9f, 0.3f, 1, 1);
        const u32 color = ColorOf(ground.get());
        GrTextureUnpack(ground.get(), lowerHalf);
        EXPECT_EQ(ColorOf(ground.get()) >> 24, std::min(2 * (color >> 24), 255u));
        return color;
    }
};

}  // namespace

TEST_F(GrTextureFormats, EachTakesEachChange) {
    constexpr u32 blend = IMG_BLT_BLEND;
    for (u32 flags : {0u, blend, u32(IMG_BLT_ALPHA_ONLY), blend | IMG_BLT_COLOR_ONLY, blend | IMG_BLT_ALPHA_ONLY}) {
        const u32 expected = Paint(IMG_DXT5, IMG_DXT5, flags);
        for (u32 target = 0; target < IMG_FORMATS; ++target)
            for (u32 source = 0; source < IMG_FORMATS; ++source) {
                if (target == IMG_P_8 || source == IMG_P_8)     // files with a palette are turned into others
                    continue;
                const u32 color = Paint(target, source, flags);
                auto isWhole = [](u32 f) { return f == IMG_ARGB_8888 || f == IMG_ARGB_4444 || f == IMG_DXT3; };
                for (u32 shift = 0; shift < 32 && isWhole(target) && isWhole(source); shift += 8)
                    EXPECT_NEAR(color >> shift & 0xFF, expected >> shift & 0xFF, 24)
                        << target << " takes " << source << ", " << flags;
            }
    }
}
