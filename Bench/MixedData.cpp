/*
 * Builds repeatable byte arrays that imitate several kinds of content. MakeMixedData picks a
 * generator by name, or joins a quarter from each. Text, images and models are appended in whole
 * files, pixels or meshes until the size is reached; then the excess is cut off, so the last item
 * can be incomplete. Fixed seeds and sorted paths give the same bytes in each run as long as the
 * source files don't change.
 */
#include "Bench/MixedData.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

using Bytes = std::vector<u8>;

template <typename T>
static void Append(Bytes& target, T value) {
    const auto* bytes = reinterpret_cast<const u8*>(&value);
    target.insert(target.end(), bytes, bytes + sizeof value);
}

// Returns text: the source files of two of this project's folders.
static Bytes MakeText(u32 size) {
    std::vector<std::filesystem::path> paths;
    for (const char* folder : {"Base", "Engine"})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
            if (entry.path().extension() == ".cpp")
                paths.push_back(entry.path());
    // The order of directory iteration is unspecified, so without sorting the text could differ
    // between machines.
    std::ranges::sort(paths);
    if (paths.empty())
        FATAL("Benchmarks must run in the project's folder");
    Bytes text;
    // Starts again with the first file if all of them together are too short.
    for (size_t i = 0; text.size() < size; i = (i + 1) % paths.size()) {
        std::ifstream file(paths[i], std::ios::binary);
        text.insert(text.end(), std::istreambuf_iterator<char>(file), {});
    }
    text.resize(size);
    return text;
}

// Returns 32-bit pixels: a stone wall with soft shading, noise and hard edges.
static Bytes MakeImages(u32 size) {
    std::mt19937 random(1);
    Bytes pixels;
    for (u32 i = 0; pixels.size() < size; ++i) {
        const u32 x = i % 256, y = i / 256;
        const f32 shading = std::sin(f32(x) / 23) * std::cos(f32(y) / 31) * 40;
        // Stones are 64 pixels wide and 32 high, including joints of 4 pixels, and every second
        // row is shifted by 32. At x = 32, y = 40 the sum is 64 and its remainder 0, so the pixel
        // belongs to a joint.
        const bool isStone = (x + y / 32 % 2 * 32) % 64 > 3 && y % 32 > 3;
        const s32 noise = isStone ? s32(random() % 5) : 0;
        // Stays between 20 and 174, so each channel fits into its 8 bits even with 20 added.
        const s32 brightness = s32(shading) + (isStone ? 130 : 60) + noise;
        Append(pixels, u32(0xFF000000 | u32(brightness + 20) << 16 | u32(brightness + 8) << 8 | u32(brightness)));
    }
    pixels.resize(size);
    return pixels;
}

// Returns hilly surfaces: vertices with a position, a normal and texture coordinates, then the indices of the
// triangles.
static Bytes MakeModels(u32 size) {
    // 64 x 64 gives 4096 vertices, so the indices fit into 16 bits.
    constexpr u32 side = 64;
    Bytes models;
    for (u32 modelNumber = 1; models.size() < size; ++modelNumber) {
        auto height = [modelNumber](f32 x, f32 y) {
            return 20 * std::sin(x / f32(5 + modelNumber % 7)) * std::cos(y / f32(9 + modelNumber % 5));
        };
        for (u32 i = 0; i < side * side; ++i) {
            const f32 x = f32(i % side), y = f32(i / side);
            // These differences span two units, so the normal is (-dx, -dy, 2) divided by its
            // length; the 4 below is 2 squared.
            const f32 dx = height(x + 1, y) - height(x - 1, y), dy = height(x, y + 1) - height(x, y - 1);
            const f32 length = std::sqrt(dx * dx + dy * dy + 4);
            for (f32 value : {x * 96, y * 96, height(x, y), -dx / length, -dy / length, 2 / length, x / side, y / side})
                Append(models, value);
        }
        // The end of each row is also joined to the start of the next one, which doesn't matter for compression.
        for (u32 i = 0; i < side * (side - 1) - 1; ++i)
            for (u32 corner : {i, i + 1, i + side, i + 1, i + side + 1, i + side})
                Append(models, u16(corner));
    }
    models.resize(size);
    return models;
}

static Bytes MakeRandom(u32 size) {
    std::mt19937 random(2);
    Bytes bytes(size);
    std::ranges::generate(bytes, [&] { return u8(random()); });
    return bytes;
}

Bytes MakeMixedData(const std::string& type, u32 size) {
    if (type == "text")
        return MakeText(size);
    if (type == "images")
        return MakeImages(size);
    if (type == "models")
        return MakeModels(size);
    if (type == "random")
        return MakeRandom(size);
    Bytes mixedData;
    for (auto make : {MakeText, MakeImages, MakeModels, MakeRandom}) {
        // The division rounds down: a size of 10 gives 8 bytes.
        const Bytes part = make(size / 4);
        mixedData.insert(mixedData.end(), part.begin(), part.end());
    }
    return mixedData;
}
