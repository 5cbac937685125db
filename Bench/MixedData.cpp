#include "Bench/MixedData.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

using Bytes = std::vector<u8>;

template <typename T>
static void Append(Bytes& out, T value) {
    const auto* bytes = reinterpret_cast<const u8*>(&value);
    out.insert(out.end(), bytes, bytes + sizeof value);
}

// The project's own sources.
static Bytes MakeText(u32 size) {
    std::vector<std::filesystem::path> paths;
    for (const char* folder : {"Base", "Engine"})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
            if (entry.path().extension() == ".cpp")
                paths.push_back(entry.path());
    std::ranges::sort(paths);
    if (paths.empty())
        FATAL("The benches run in the project's folder");
    Bytes text;
    for (size_t i = 0; text.size() < size; i = (i + 1) % paths.size()) {
        std::ifstream file(paths[i], std::ios::binary);
        text.insert(text.end(), std::istreambuf_iterator<char>(file), {});
    }
    text.resize(size);
    return text;
}

// 32-bit pixels: stones with soft shading, some grain and hard edges.
static Bytes MakeImages(u32 size) {
    std::mt19937 random(1);
    Bytes pixels;
    for (u32 i = 0; pixels.size() < size; ++i) {
        const u32 x = i % 256, y = i / 256;
        const f32 light = std::sin(f32(x) / 23) * std::cos(f32(y) / 31) * 40;
        const bool stone = (x + y / 32 % 2 * 32) % 64 > 3 && y % 32 > 3;
        const s32 grain = stone ? s32(random() % 5) : 0;
        const s32 base = s32(light) + (stone ? 130 : 60) + grain;
        Append(pixels, u32(0xFF000000 | u32(base + 20) << 16 | u32(base + 8) << 8 | u32(base)));
    }
    pixels.resize(size);
    return pixels;
}

// Hills as vertices with a position, a normal and texture coordinates, then their triangles.
static Bytes MakeModels(u32 size) {
    constexpr u32 side = 64;
    Bytes models;
    for (u32 n = 1; models.size() < size; ++n) {
        auto height = [n](f32 x, f32 y) { return 20 * std::sin(x / f32(5 + n % 7)) * std::cos(y / f32(9 + n % 5)); };
        for (u32 i = 0; i < side * side; ++i) {
            const f32 x = f32(i % side), y = f32(i / side);
            const f32 dx = height(x + 1, y) - height(x - 1, y), dy = height(x, y + 1) - height(x, y - 1);
            const f32 length = std::sqrt(dx * dx + dy * dy + 4);
            for (f32 value : {x * 96, y * 96, height(x, y), -dx / length, -dy / length, 2 / length, x / side, y / side})
                Append(models, value);
        }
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

Bytes MakeMixedData(const std::string& kind, u32 size) {
    if (kind == "text")
        return MakeText(size);
    if (kind == "images")
        return MakeImages(size);
    if (kind == "models")
        return MakeModels(size);
    if (kind == "random")
        return MakeRandom(size);
    Bytes all;
    for (auto make : {MakeText, MakeImages, MakeModels, MakeRandom}) {
        const Bytes part = make(size / 4);
        all.insert(all.end(), part.begin(), part.end());
    }
    return all;
}
