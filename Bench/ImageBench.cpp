#include "Bench/Compare.h"
#include "Engine/Image/ImgBlt.h"

#include <cmath>
#include <cstring>
#include <random>

#include <squish.h>
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

// Pixel formats, beside libsquish and stb for block compression and memcpy for plain conversions.

namespace {

constexpr u32 SIDE = 512;
constexpr u32 TIMES = 16;                       // plain conversions run over as much as a full screen with its textures

// Soft colours, hard edges and some noise, with a soft and a hard alpha, as textures have them.
std::vector<u32> MakePicture() {
    std::mt19937 random(1);
    std::vector<u32> pixels(SIDE * SIDE);
    for (u32 y = 0; y < SIDE; ++y)
        for (u32 x = 0; x < SIDE; ++x) {
            const f32 wave = std::sin(f32(x) / 23) * std::cos(f32(y) / 31);
            const bool brick = (x / 48 + y / 24 % 2 * 24 / 48) % 2 == 0 && x % 48 > 3 && y % 24 > 3;
            auto channel = [&](f32 base) {
                return u32(std::clamp(base + wave * 60 + (brick ? 40.f : 0.f) + f32(random() % 13), 0.f, 255.f));
            };
            const u32 alpha = y < SIDE / 2 ? x / 2 : brick ? 255 : 0;
            pixels[y * SIDE + x] = alpha << 24 | channel(90) << 16 | channel(110) << 8 | channel(70);
        }
    return pixels;
}

void Convert(void* target, ImgFormat targetFormat, const void* source, ImgFormat sourceFormat, u32 variant = 0,
             const ImgSize& size = {SIDE, SIDE}) {
    u8* to = static_cast<u8*>(target);
    const u8* from = static_cast<const u8*>(source);
    ImgBltConvert(&to, nullptr, targetFormat, nullptr, &from, nullptr, sourceFormat, nullptr, size, 1, variant,
                  nullptr);
}

struct Codec {
    ImgFormat format;
    int squish;
    u32 blockBytes;
};
constexpr Codec CODECS[] = {{IMG_DXT1, squish::kDxt1, 8}, {IMG_DXT5, squish::kDxt5, 16}};

void SwapRedAndBlue(std::vector<u32>& pixels) {
    for (u32& p : pixels)
        p = (p & 0xFF00FF00) | (p & 0xFF) << 16 | (p >> 16 & 0xFF);
}

void DecodeDxt(benchmark::State& state) {
    const Codec& codec = CODECS[state.range(0)];
    const std::vector<u32> picture = MakePicture();
    std::vector<u8> packed(SIDE * SIDE / 16 * codec.blockBytes);
    Convert(packed.data(), codec.format, picture.data(), IMG_ARGB_8888);
    std::vector<u32> ours(picture.size()), theirs(picture.size());
    BenchCompare(state, [&] { Convert(ours.data(), IMG_ARGB_8888, packed.data(), codec.format); },
                 [&] { squish::DecompressImage(reinterpret_cast<u8*>(theirs.data()), SIDE, SIDE, packed.data(), codec.squish); });
}
BENCHMARK(DecodeDxt)->Name("ImageDecode")->ArgName("DXT1/DXT5")->DenseRange(0, 1)->UseManualTime();

// Opaque pixels only count by colour.
f64 MeanError(const std::vector<u32>& picture, const std::vector<u8>& packed, const Codec& codec) {
    std::vector<u32> back(picture.size());
    Convert(back.data(), IMG_ARGB_8888, packed.data(), codec.format);
    f64 sum = 0;
    for (size_t i = 0; i < picture.size(); ++i)
        for (u32 shift = 0; shift < 32; shift += 8)
            sum += std::abs(int(picture[i] >> shift & 0xFF) - int(back[i] >> shift & 0xFF));
    return sum / f64(picture.size()) / 4;
}

void EncodeDxt(benchmark::State& state) {
    const Codec& codec = CODECS[state.range(0)];
    std::vector<u32> picture = MakePicture();
    if (codec.format == IMG_DXT1)
        for (u32& pixel : picture)
            pixel |= 0xFF000000;
    std::vector<u32> rgba = picture;
    SwapRedAndBlue(rgba);
    std::vector<u8> ours(SIDE * SIDE / 16 * codec.blockBytes), theirs(ours.size());
    BenchCompare(state, [&] { Convert(ours.data(), codec.format, picture.data(), IMG_ARGB_8888); }, [&] {
        u8* out = theirs.data();
        for (u32 y = 0; y < SIDE; y += 4)
            for (u32 x = 0; x < SIDE; x += 4, out += codec.blockBytes) {
                u32 block[16];
                for (u32 row = 0; row < 4; ++row)
                    std::memcpy(block + row * 4, &rgba[(y + row) * SIDE + x], 16);
                stb_compress_dxt_block(out, reinterpret_cast<u8*>(block), codec.format == IMG_DXT5, STB_DXT_NORMAL);
            }
    });
    state.counters["error"] = MeanError(picture, ours, codec);
    state.counters["theirs error"] = MeanError(picture, theirs, codec);
}
BENCHMARK(EncodeDxt)->Name("ImageEncode")->ArgName("DXT1/DXT5")->DenseRange(0, 1)->UseManualTime();

// memcpy moves as many bytes as the conversion reads and writes.
void ConvertPixels(benchmark::State& state) {
    static constexpr struct { ImgFormat target; u32 variant, touched; } cases[] = {
        {IMG_XRGB_8888, 0, 8}, {IMG_RGB_565, 0, 6}, {IMG_ARGB_4444, 0, 6}, {IMG_ARGB_8888, IMG_BLT_BLEND, 12},
    };
    const auto& c = cases[state.range(0)];
    std::vector<u32> picture;
    for (u32 i = 0; i < TIMES; ++i)
        for (u32 pixel : MakePicture())
            picture.push_back(pixel);
    std::vector<u32> target(picture.size(), 0xFF808080), copy(picture.size() * 2), source(picture.size() * 2);
    BenchCompare(state,
                 [&] { Convert(target.data(), c.target, picture.data(), IMG_ARGB_8888, c.variant, {SIDE, SIDE * TIMES}); },
                 [&] {
                     std::memcpy(copy.data(), source.data(), picture.size() * c.touched / 2);
                     benchmark::DoNotOptimize(copy.data());
                     benchmark::ClobberMemory();
                 });
}
BENCHMARK(ConvertPixels)->Name("ImageConvert")->ArgName("32/565/4444/blend")->DenseRange(0, 3)->UseManualTime();

}  // namespace
