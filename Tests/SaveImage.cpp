#include "Tests/SaveImage.h"
#include "Host/HostIcon.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <vector>

void SaveImage(const std::string& name, u32 width, u32 height, const u32* pixels) {
    std::vector<u32> opaque(pixels, pixels + size_t(width) * height);
    for (u32& pixel : opaque)
        pixel |= 0xFF000000;
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "pictures";
    std::filesystem::create_directories(folder);
    // Benchmarks save images, too, without a test.
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    std::string fileName = (test ? test->name() + std::string("-") : "") + name + ".png";
    std::ranges::replace(fileName, '/', '-');       // separates the parameter in a test's name
    std::ofstream(folder / fileName, std::ios::binary) << HostPngMake(opaque.data(), width, height);
}
