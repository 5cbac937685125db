#include "Base/rtl/Array.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

// Textures whose files are added to the archive after the textures were created.

namespace {

constexpr u32 DELAYED_FILE = 700, CORRUPT_FILE = 701;
constexpr GrRectU WHOLE = {0, 0, 8, 8};

class GrTextureFiles : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        archive.reset(FileOpenArchive(folder.Path(u"Textures.dat").c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        SetFlatView();
    }
    static void WriteFile(u32 id, const void* data, u32 size) {
        const HandlePtr<HFile> file(FileOpenId(id, ExeFileWrite));
        FileWrite(file.get(), data, size);
        while (FileNotifyArrivals()) {}
    }
    static void ReceiveDelayedFile(u32 color, ImgFormat format = IMG_ARGB_8888) {
        const std::vector<u32> texels(64, color);
        const u8* level = reinterpret_cast<const u8*>(texels.data());
        TArray<u8> file;
        ASSERT_TRUE(GrImageSaveMemory(file, "dds", &level, nullptr, format, {8, 8}, 1));
        WriteFile(DELAYED_FILE, file.Data(), file.Count());
    }
    static HandlePtr<HGrTexture> LoadTexture(u32 id, u32 flags = 0) {
        return HandlePtr<HGrTexture>(GrTextureCreateFromFile(FileIdToName(id), flags));
    }
    // Returns true if the texture gets this colour within a few seconds.
    bool WaitForColor(HGrTexture texture, u32 color) {
        const auto material = MakeMaterial(texture);
        const HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
        for (u32 frame = 0; frame < 200; ++frame) {
            Begin();
            Draw({quad.get()});
            if (frame % 20 == 19) {
                Capture("File");
                if (Near(At(0, 0), color))
                    return true;
            }
            WaitForThreads();
        }
        return false;
    }

    TestFolder folder;
    HandlePtr<HArchive> archive;
};

}  // namespace

TEST_F(GrTextureFiles, ChangesWaitForTheTextureFile) {
    const auto texture = LoadTexture(DELAYED_FILE, GR_TEX_DYNAMIC);
    constexpr f32 noColor = 0;
    GrTextureAdjust(texture.get(), 0, 1, 0, noColor, 1);
    ReceiveDelayedFile(0xFFFFFFFF);
    EXPECT_TRUE(WaitForColor(texture.get(), 0xFFFFFF));
}

// The copy is the only user of the source texture, which is destroyed while its file is being read.
TEST_F(GrTextureFiles, SourceOfPendingCopyMayBeReleased) {
    const auto copy = MakeTexture(2, 2, std::vector<u32>(4, 0xFF202020), GR_TEX_DYNAMIC);
    GrTextureBlt(copy.get(), {0, 0}, LoadTexture(DELAYED_FILE).get(), WHOLE, 0, 0);
    ReceiveDelayedFile(0xFF3060C0);
    EXPECT_TRUE(WaitForColor(copy.get(), 0x3060C0));
}

// Files that aren't needed any more must not delay the others.
TEST_F(GrTextureFiles, DestroyedMaterialDoesNotRequestItsFile) {
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromFile(FileIdToName(DELAYED_FILE), 0, nullptr, 0, nullptr, 0));
    GrMaterialIsReady(material.get());
    EXPECT_TRUE(FileGetPriority(DELAYED_FILE));
    material.reset();
    EXPECT_FALSE(FileGetPriority(DELAYED_FILE));
}

TEST_F(GrTextureFiles, CopyFromCorruptTextureIsIgnored) {
    WriteFile(CORRUPT_FILE, "nothing", 7);
    ReceiveDelayedFile(0xFF3060C0);
    const auto corrupt = LoadTexture(CORRUPT_FILE), good = LoadTexture(DELAYED_FILE);
    EXPECT_FALSE(WaitForColor(corrupt.get(), 0x3060C0));   // both files have been read now
    EXPECT_TRUE(WaitForColor(good.get(), 0x3060C0));
    const HandlePtr<HGrTexture> copy(GrTextureCreateEmpty(IMG_ARGB_8888, {8, 8}, 0, GR_TEX_DYNAMIC));
    EXPECT_FALSE(WaitForColor(copy.get(), 0x3060C0));      // the device has an empty texture now
    GrTextureBlt(copy.get(), {0, 0}, corrupt.get(), WHOLE, 0, 0);
    GrTextureBlt(copy.get(), {0, 0}, good.get(), WHOLE, 0, 0);
    EXPECT_TRUE(WaitForColor(copy.get(), 0x3060C0));
}

// The smaller levels of this format can't be generated.
TEST_F(GrTextureFiles, BumpMapKeepsMipLevelsFromFile) {
    constexpr u32 slopeToTheRight = 0x007F007F;
    ReceiveDelayedFile(slopeToTheRight, IMG_VU_88);
    EXPECT_TRUE(WaitForColor(LoadTexture(DELAYED_FILE).get(), 0xFF00FF));
}

// Plants are blended by their alpha. Colours that are already multiplied by it would leave dark rims.
TEST_F(GrTextureFiles, ConvertsPremultipliedColorsIfRequested) {
    constexpr u32 block = 0xCCCCCCCC;             // the colours are four fifths of the alpha
    ReceiveDelayedFile(block, IMG_DXT2);
    const auto unchanged = LoadTexture(DELAYED_FILE);
    EXPECT_TRUE(WaitForColor(unchanged.get(), 0xCE9A63));
    EXPECT_TRUE(WaitForColor(LoadTexture(DELAYED_FILE, GR_TEX_STRAIGHT_COLORS).get(), 0xFFC07B));
}

// The file is read again for another device, and for textures that need the pixels in memory.
TEST_F(GrTextureFiles, DiscardedPixelsAreReadAgainIfNeeded) {
    ReceiveDelayedFile(0xFF3060C0);
    const auto texture = LoadTexture(DELAYED_FILE, GR_TEX_DISCARDABLE);
    ASSERT_TRUE(WaitForColor(texture.get(), 0x3060C0));
    ReceiveDelayedFile(0xFF40C020);
    device.reset();
    GrScene::SetUp();
    EXPECT_TRUE(WaitForColor(texture.get(), 0x40C020));
    ReceiveDelayedFile(0xFFC03020);
    LoadTexture(DELAYED_FILE, GR_TEX_KEEP_PIXELS);
    EXPECT_TRUE(WaitForColor(texture.get(), 0xC03020));
}
