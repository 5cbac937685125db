/*
 * Provides the fixture and helpers with which tests draw models into a window of 256 x 256 and
 * look at the resulting pixels. SetUp creates a device and makes it the default, which is why
 * later calls pass nullptr as the device. A test then sets a view, calls Begin, Draw and Capture
 * in this order, and reads colours with At and Near. The view has to be set before Draw, since
 * Draw captures it for the models.
 */
#pragma once
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

// Tests the whole renderer, from models to the image, with a small window.
class GrScene : public testing::Test {
protected:
    static constexpr u32 SIZE = 256;

    virtual GrDriver Driver() const { return GR_DRIVER_DX9; }
    // A failed ASSERT here makes gtest skip the test body. Driver() can be overridden because
    // SetUp runs after construction; a call from the constructor would not reach the derived
    // class. A derived SetUp must call this one before it creates objects.
    void SetUp() override {
        device.reset(GrDevCreate(Driver(), 0, nullptr));
        ASSERT_TRUE(device);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, SIZE);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, SIZE);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 3);
        GrDevSetProfile(device.get(), GR_PROFILE_WINDOWED);
        ASSERT_TRUE(GrDevValidate(device.get()));
        GrDevSetDefault(device.get());
        for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
            GrTransIdentity(stack);
    }

    // x points right, y up, from -1 to 1; z points away from the camera, up to 100.
    void SetFlatView() {
        GrTransIdentity(GR_TRANS_VIEW);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransOrtho(GR_TRANS_PROJECTION, {-1, -1, 1, 1}, 100);
    }
    // Up is negative z. Both stacks are reset first, so an earlier view has no influence, and the
    // world stack is not touched.
    void LookAt(const Vec3& eye, const Vec3& target) {
        GrTransIdentity(GR_TRANS_VIEW);
        GrTransLookAt(GR_TRANS_VIEW, eye, target, {0, 0, -1});
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 1000);
    }

    void Begin(GrColor background = 0xFF203040) {
        GrDevBeginFrame(nullptr);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, background);
    }
    void Draw(std::initializer_list<HGrModel> models) {
        std::vector<HGrModel> list(models);
        // The models are drawn with the view captured here. A model without one is taken to be in
        // screen coordinates, as a test of its own shows.
        GrModelsCaptureView(u32(list.size()), list.data());
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    }
    void Capture(const std::string& name) {
        // The buffer is cleared so that a failed screenshot does not leave the previous image. The
        // ASSERT below leaves only this method, and the test goes on with the zeros.
        pixels.assign(SIZE * SIZE, 0);
        u8* level = reinterpret_cast<u8*>(pixels.data());
        ASSERT_TRUE(GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {SIZE, SIZE}, &level));
        EXPECT_TRUE(GrDevEndScene(nullptr));
        SaveImage((Driver() == GR_DRIVER_DX8 ? "Renderer8-" : "Renderer-") + name, SIZE, SIZE, pixels.data());
    }

    // Returns the pixel at a point in the coordinates of SetFlatView, without alpha.
    u32 At(f32 x, f32 y) const {
        // For example, x = -0.25 and y = 0.25 give column 96 and row 96. Row 0 is at the top, so y
        // is reversed. x must be below 1 and y above -1: x = 1 would give the first column of the
        // next row.
        const u32 column = u32((x + 1) / 2 * SIZE), row = u32((1 - y) / 2 * SIZE);
        return pixels.at(row * SIZE + column) & 0xFFFFFF;
    }
    // Returns true if the channels differ by at most 6.
    static testing::AssertionResult Near(u32 a, u32 b) {
        // Alpha is not compared, so constants with alpha can be checked against the result of At.
        for (int shift : {0, 8, 16})
            if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > 6)
                return testing::AssertionFailure() << std::hex << a << " is not " << b;
        return testing::AssertionSuccess();
    }

    // Handles in tests and in derived fixtures are destroyed before this member, so the device
    // outlives the objects created on it.
    HandlePtr<HGrDevice> device;
    std::vector<u32> pixels;
};

// For tests that run with both versions of Direct3D: use TEST_P, and GR_ON_BOTH_DRIVERS for the suite.
class GrSceneOnBoth : public GrScene, public testing::WithParamInterface<GrDriver> {
protected:
    GrDriver Driver() const override { return GetParam(); }
};
// The prefix of the suite is empty, and the runs are named On9 and On8.
#define GR_ON_BOTH_DRIVERS(Suite)                                                                                      \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(GR_DRIVER_DX9, GR_DRIVER_DX8),                                   \
                             [](const auto& run) { return run.param == GR_DRIVER_DX8 ? "On8" : "On9"; })

// Creates a texture with one level, in which each given pixel covers 4 x 4 texels.
inline HandlePtr<HGrTexture> MakeTexture(u32 width, u32 height, const std::vector<u32>& pixels, u32 flags = 0) {
    std::vector<u32> texels(size_t(width) * height * 16);
    for (u32 y = 0; y < height * 4; ++y)
        for (u32 x = 0; x < width * 4; ++x)
            texels[y * width * 4 + x] = pixels.at(y / 4 * width + x / 4);
    const u8* level = reinterpret_cast<const u8*>(texels.data());
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {width * 4, height * 4}, 1, flags));
}
inline HandlePtr<HGrMaterial> MakeMaterial(HGrTexture texture, u32 op = 0, u32 layerFlags = 0, u32 flags = 0) {
    return HandlePtr<HGrMaterial>(GrMaterialCreate(1, &texture, &op, &layerFlags, nullptr, nullptr, flags, 0));
}
