#include "Base/rtl/Array.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Graphics/GrImage.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

// Textures of files that the archive gets while they are already wanted

namespace {

constexpr u32 LATE = 700, BROKEN = 701, DYNAMIC = 0x40;
constexpr GrRectU WHOLE = {0, 0, 8, 8};

class GrTextureFiles : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        archive.reset(FileOpenArchive(folder.Path(u"Textures.dat").c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        SetFlatView();
    }
    static void Write(u32 id, const void* data, u32 size) {
        const HandlePtr<HFile> file(FileOpenId(id, ExeFileWrite));
        FileWrite(file.get(), data, size);
        while (FileNotifyArrivals()) {}
    }
    static void Arrives(u32 color, ImgFormat format = IMG_ARGB_8888) {
        const std::vector<u32> texels(64, color);
        const u8* level = reinterpret_cast<const u8*>(texels.data());
        TArray<u8> file;
        ASSERT_TRUE(GrImageSaveMemory(file, "dds", &level, nullptr, format, {8, 8}, 1));
        Write(LATE, file.Data(), file.Count());
    }
    static HandlePtr<HGrTexture> FromFile(u32 id, u32 flags = 0) {
        return HandlePtr<HGrTexture>(GrTextureCreateFromFile(FileIdToName(id), flags));
    }
    // Whether the texture gets this colour within a few seconds
    bool Shows(HGrTexture texture, u32 color) {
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

TEST_F(GrTextureFiles, AChangeWaitsForItsFile) {
    const auto texture = FromFile(LATE, DYNAMIC);
    constexpr f32 noColor = 0;
    GrTextureAdjust(texture.get(), 0, 1, 0, noColor, 1);
    Arrives(0xFFFFFFFF);
    EXPECT_TRUE(Shows(texture.get(), 0xFFFFFF));
}

// The copy is then all that still needs the picture, which goes while it is being read.
TEST_F(GrTextureFiles, APictureMayOnlyBeWantedForACopy) {
    const auto copy = MakeTexture(2, 2, std::vector<u32>(4, 0xFF202020), DYNAMIC);
    GrTextureBlt(copy.get(), {0, 0}, FromFile(LATE).get(), WHOLE, 0, 0);
    Arrives(0xFF3060C0);
    EXPECT_TRUE(Shows(copy.get(), 0x3060C0));
}

// What one has left behind holds up nothing that is still to come.
TEST_F(GrTextureFiles, WhatIsGoneIsNotAwaited) {
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromFile(FileIdToName(LATE), 0, nullptr, 0, nullptr, 0));
    GrMaterialIsReady(material.get());
    EXPECT_TRUE(FileGetPriority(LATE));
    material.reset();
    EXPECT_FALSE(FileGetPriority(LATE));
}

TEST_F(GrTextureFiles, AnUnreadablePictureSpoilsNoCopy) {
    Write(BROKEN, "nothing", 7);
    Arrives(0xFF3060C0);
    const auto broken = FromFile(BROKEN), good = FromFile(LATE);
    EXPECT_FALSE(Shows(broken.get(), 0x3060C0));  // both have been read now
    EXPECT_TRUE(Shows(good.get(), 0x3060C0));
    const HandlePtr<HGrTexture> copy(GrTextureCreateEmpty(IMG_ARGB_8888, {8, 8}, 0, DYNAMIC));
    EXPECT_FALSE(Shows(copy.get(), 0x3060C0));    // and the device has an empty one
    GrTextureBlt(copy.get(), {0, 0}, broken.get(), WHOLE, 0, 0);
    GrTextureBlt(copy.get(), {0, 0}, good.get(), WHOLE, 0, 0);
    EXPECT_TRUE(Shows(copy.get(), 0x3060C0));
}

// Its smaller levels can't be made.
TEST_F(GrTextureFiles, ABumpMapHasTheLevelsOfItsFile) {
    constexpr u32 twoToTheRight = 0x007F007F;
    Arrives(twoToTheRight, IMG_VU_88);
    EXPECT_TRUE(Shows(FromFile(LATE).get(), 0xFF00FF));
}

// Ground cover blends them by their alpha: colours that have it in them already would leave dark rims.
TEST_F(GrTextureFiles, PlantsGetStraightColors) {
    constexpr u32 straight = 0x40000, block = 0xCCCCCCCC;           // four fifths of the alpha
    Arrives(block, IMG_DXT2);
    const auto asItIs = FromFile(LATE);
    EXPECT_TRUE(Shows(asItIs.get(), 0xCE9A63));
    EXPECT_TRUE(Shows(FromFile(LATE, straight).get(), 0xFFC07B));
}

// A picture whose texels live on the device alone is read again for another device, and for who wants to keep them.
TEST_F(GrTextureFiles, ADiscardedPictureIsReadAgain) {
    constexpr u32 discardable = 0x20000, kept = 2;
    Arrives(0xFF3060C0);
    const auto texture = FromFile(LATE, discardable);
    ASSERT_TRUE(Shows(texture.get(), 0x3060C0));
    Arrives(0xFF40C020);
    device.reset();
    GrScene::SetUp();
    EXPECT_TRUE(Shows(texture.get(), 0x40C020));
    Arrives(0xFFC03020);
    FromFile(LATE, kept);
    EXPECT_TRUE(Shows(texture.get(), 0xC03020));
}
