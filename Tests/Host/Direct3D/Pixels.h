#pragma once
#include "Host/Direct3D/D3DTypes.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

// Shared by the tests of Direct3D 8 and 9.

#define EXPECT_OK(call) EXPECT_EQ(call, D3D_OK)

// Pixels in the format 0xAARRGGBB, top row first.
struct Image {
    u32 width = 0, height = 0;
    std::vector<u32> pixels;

    u32 GetPixel(u32 x, u32 y) const { return pixels.at(size_t(y) * width + x); }

    // Saves the image to the build folder, enlarged so that single pixels are visible.
    void Save(const std::string& name) const {
        u32 scale = std::max(1u, 256 / std::max(width, height));
        Image large = {width * scale, height * scale, {}};
        for (u32 i = 0; i < large.width * large.height; ++i)
            large.pixels.push_back(GetPixel(i % large.width / scale, i / large.width / scale));
        SaveImage("Direct3D-" + name, large.width, large.height, large.pixels.data());
    }
};

// Releases the object automatically.
template <typename T>
struct Held {
    T* object = nullptr;
    Held() = default;
    Held(T* object) : object(object) {}
    Held(Held&& other) : object(std::exchange(other.object, nullptr)) {}
    Held& operator=(Held&& other) {
        std::swap(object, other.object);
        return *this;
    }
    ~Held() {
        if (object)
            object->Release();
    }
    T* operator->() const { return object; }
    operator T*() const { return object; }
    T** Out() { return &object; }
};

// Returns whether the difference in each channel is at most `tolerance`, of 255.
inline testing::AssertionResult IsNear(u32 pixel, u32 expected, u32 tolerance = 2) {
    for (u32 shift = 0; shift < 32; shift += 8) {
        s32 difference = s32(pixel >> shift & 0xFF) - s32(expected >> shift & 0xFF);
        if (u32(std::abs(difference)) > tolerance) {
            char text[64];
            snprintf(text, sizeof text, "%08X instead of %08X", pixel, expected);
            return testing::AssertionFailure() << text;
        }
    }
    return testing::AssertionSuccess();
}

// Keeps compiled programs in the build folder between runs, unless the test has its own cache.
inline void UseBuildCache() {
    static const std::string cache =
        (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "cache").string();
    std::filesystem::create_directories(cache);
    setenv("XDG_CACHE_HOME", cache.c_str(), 0);
}
