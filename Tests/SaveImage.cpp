#include "Tests/SaveImage.h"
#include "Host/HostIcon.h"

#include <filesystem>
#include <fstream>
#include <vector>

void SaveImage(const std::string& name, u32 width, u32 height, const u32* pixels) {
    std::vector<u32> opaque(pixels, pixels + size_t(width) * height);
    for (u32& pixel : opaque)
        pixel |= 0xFF000000;
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "pictures";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / (name + ".png"), std::ios::binary) << HostPngMake(opaque.data(), width, height);
}
