/*
 * Times decoding and encoding of DXT blocks and conversions between plain formats, each against an
 * alternative through BenchCompare. MakeImage supplies the input and Convert is the way into the
 * engine's converter. CODECS ties a format to its libsquish flag and block size, and the
 * benchmark's argument selects the entry. Encoding also reports the error of both results, since
 * speed alone says little about a lossy format.
 */
#include "Bench/Compare.h"
#include "Engine/Image/ImgBlt.h"

#include <cmath>
#include <cstring>
#include <random>

#include <squish.h>
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

// Conversions of pixel formats. Block compression is compared with libsquish and stb, and simple conversions with
// memcpy.

namespace {

constexpr u32 SIDE = 512;                       // width and height
constexpr u32 IMAGE_COUNT = 16;                 // for simple conversions: as much as a full screen and its textures

// Returns an image like a texture: soft colours, hard edges and some noise. Its alpha is smooth in one half, and either
// 0 or 255 in the other.
std::vector<u32> MakeImage() {
    // The fixed seed makes every call return the same image.
    std::mt19937 random(1);
    std::vector<u32> pixels(SIDE * SIDE);
    for (u32 y = 0; y < SIDE; ++y)
        for (u32 x = 0; x < SIDE; ++x) {
            const f32 wave = std::sin(f32(x) / 23) * std::cos(f32(y) / 31);
            // Every second column of 48 pixels has bricks, with gaps of 4 pixels. x = 100 is in
            // column 2 at offset 4, so it is in a brick; x = 50 is in column 1 and isn't.
            const bool isBrick = x / 48 % 2 == 0 && x % 48 > 3 && y % 24 > 3;
            auto channel = [&](f32 brightness) {
                return u32(
                    std::clamp(brightness + wave * 60 + (isBrick ? 40.f : 0.f) + f32(random() % 13), 0.f, 255.f));
            };
            const u32 hardAlpha = isBrick ? 255 : 0;
            // x / 2 runs from 0 to 255 across the 512 pixels.
            const u32 alpha = y < SIDE / 2 ? x / 2 : hardAlpha;
            pixels[y * SIDE + x] = alpha << 24 | channel(90) << 16 | channel(110) << 8 | channel(70);
        }
    return pixels;
}

void Convert(void* target, ImgFormat targetFormat, const void* source, ImgFormat sourceFormat, u32 variant = 0,
             const ImgSize& size = {SIDE, SIDE}) {
    u8* targetPixels = static_cast<u8*>(target);
    const u8* sourcePixels = static_cast<const u8*>(source);
    ImgBltConvert(&targetPixels, nullptr, targetFormat, nullptr, &sourcePixels, nullptr, sourceFormat, nullptr, size, 1,
                  variant, nullptr);
}

struct Codec {
    ImgFormat format;
    int squishFlags;
    // For 4 x 4 pixels: a 512 x 512 image takes 131,072 bytes as DXT1 and twice that as DXT5.
    u32 blockBytes;
};
constexpr Codec CODECS[] = {{IMG_DXT1, squish::kDxt1, 8}, {IMG_DXT5, squish::kDxt5, 16}};

// Alpha and green stay in place: 0x80112233 becomes 0x80332211. A second call restores the pixels.
void SwapRedAndBlue(std::vector<u32>& pixels) {
    for (u32& pixel : pixels)
        pixel = (pixel & 0xFF00FF00) | (pixel & 0xFF) << 16 | (pixel >> 16 & 0xFF);
}

void DecodeDxt(benchmark::State& state) {
    const Codec& codec = CODECS[state.range(0)];
    const std::vector<u32> image = MakeImage();
    std::vector<u8> compressed(SIDE * SIDE / 16 * codec.blockBytes);
    // Both decoders read the same blocks, made by the engine's encoder.
    Convert(compressed.data(), codec.format, image.data(), IMG_ARGB_8888);
    std::vector<u32> ours(image.size()), theirs(image.size());
    BenchCompare(
        state, [&] { Convert(ours.data(), IMG_ARGB_8888, compressed.data(), codec.format); },
        [&] {
            u8* pixels = reinterpret_cast<u8*>(theirs.data());
            squish::DecompressImage(pixels, SIDE, SIDE, compressed.data(), codec.squishFlags);
        });
}
BENCHMARK(DecodeDxt)->Name("ImageDecode")->ArgName("DXT1/DXT5")->DenseRange(0, 1)->UseManualTime();

// Returns the mean difference of all channels between the image and its compressed version.
f64 GetMeanError(const std::vector<u32>& image, const std::vector<u8>& compressed, const Codec& codec) {
    // Both encoders' results go through the same decoder, so a difference in the error comes from
    // the encoding.
    std::vector<u32> decompressed(image.size());
    Convert(decompressed.data(), IMG_ARGB_8888, compressed.data(), codec.format);
    f64 sum = 0;
    for (size_t i = 0; i < image.size(); ++i)
        for (u32 shift = 0; shift < 32; shift += 8)
            sum += std::abs(int(image[i] >> shift & 0xFF) - int(decompressed[i] >> shift & 0xFF));
    // Four channels for each pixel, so the result is in steps of 0 to 255.
    return sum / f64(image.size()) / 4;
}

void EncodeDxt(benchmark::State& state) {
    const Codec& codec = CODECS[state.range(0)];
    std::vector<u32> image = MakeImage();
    // The stb call for DXT1 ignores alpha, so the image is made opaque to keep alpha out of the
    // error.
    if (codec.format == IMG_DXT1)
        for (u32& pixel : image)
            pixel |= 0xFF000000;
    // stb reads bytes in the order red, green, blue, alpha. The swap happens before the timing.
    std::vector<u32> rgba = image;
    SwapRedAndBlue(rgba);
    std::vector<u8> ours(SIDE * SIDE / 16 * codec.blockBytes), theirs(ours.size());
    BenchCompare(state, [&] { Convert(ours.data(), codec.format, image.data(), IMG_ARGB_8888); }, [&] {
        u8* block = theirs.data();
        for (u32 y = 0; y < SIDE; y += 4)
            for (u32 x = 0; x < SIDE; x += 4, block += codec.blockBytes) {
                u32 pixels[16];
                // stb wants the 16 pixels in one piece, so four are copied from each row. This is
                // part of the measured time.
                for (u32 row = 0; row < 4; ++row)
                    std::memcpy(pixels + row * 4, &rgba[(y + row) * SIDE + x], 16);
                stb_compress_dxt_block(block, reinterpret_cast<u8*>(pixels), codec.format == IMG_DXT5, STB_DXT_NORMAL);
            }
    });
    // Uses the output of the timed runs, so it must follow BenchCompare.
    state.counters["error"] = GetMeanError(image, ours, codec);
    state.counters["theirs error"] = GetMeanError(image, theirs, codec);
}
BENCHMARK(EncodeDxt)->Name("ImageEncode")->ArgName("DXT1/DXT5")->DenseRange(0, 1)->UseManualTime();

// The alternative is a memcpy that reads and writes as many bytes in total as the conversion: `movedBytes` for each
// pixel.
void ConvertPixels(benchmark::State& state) {
    // Reading 4 bytes and writing 2 makes 6 for the 16-bit formats. Blending also reads the
    // target: 4 + 4 + 4 = 12.
    static constexpr struct { ImgFormat target; u32 variant, movedBytes; } cases[] = {
        {IMG_XRGB_8888, 0, 8}, {IMG_RGB_565, 0, 6}, {IMG_ARGB_4444, 0, 6}, {IMG_ARGB_8888, IMG_BLT_BLEND, 12},
    };
    const auto& c = cases[state.range(0)];
    std::vector<u32> image;
    for (u32 i = 0; i < IMAGE_COUNT; ++i)
        for (u32 pixel : MakeImage())
            image.push_back(pixel);
    // The memcpy buffers have 8 bytes per pixel, enough for the largest copy of 12 / 2 = 6.
    std::vector<u32> target(image.size(), 0xFF808080), copy(image.size() * 2), source(image.size() * 2);
    // The 16 images are stacked into one of 512 x 8,192 pixels.
    const ImgSize size = {SIDE, SIDE * IMAGE_COUNT};
    BenchCompare(
        state, [&] { Convert(target.data(), c.target, image.data(), IMG_ARGB_8888, c.variant, size); },
        [&] {
            // A copied byte is read once and written once, hence half of movedBytes.
            std::memcpy(copy.data(), source.data(), image.size() * c.movedBytes / 2);
            // Without these two lines the compiler could drop a copy that nobody reads.
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
        });
}
BENCHMARK(ConvertPixels)->Name("ImageConvert")->ArgName("32/565/4444/blend")->DenseRange(0, 3)->UseManualTime();

}  // namespace
