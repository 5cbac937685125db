#include "Host/HostIcon.h"

#include <array>
#include <cmath>
#include <optional>

namespace {

struct Colour { f32 r, g, b; };

constexpr s32 SAMPLES = 4;                // on each side of a pixel

// Returns half the width of a shield at a height between -1 (top) and 1 (tip).
f32 ShieldHalfWidth(f32 y) {
    if (y < -0.86f || y > 0.94f)
        return 0;
    if (y < 0.1f)
        return 0.78f;
    f32 t = (y - 0.1f) / 0.84f;
    return 0.78f * std::sqrt(1 - t * t);
}

bool IsInTower(f32 x, f32 y) {
    f32 distance = std::fabs(x);
    if (y > -0.56f && y < -0.24f)         // battlements
        return distance < 0.4f && (y > -0.4f || distance < 0.1f || distance > 0.24f);
    if (y >= -0.24f && y < 0.52f) {         // shaft with a gate
        bool isGate = distance < 0.1f && (y > 0.28f || x * x + (y - 0.28f) * (y - 0.28f) < 0.01f);
        return distance < 0.24f + std::max(0.0f, y - 0.38f) && !isGate;
    }
    return false;
}

// Returns the colour of a point of the icon, or nothing outside the shield.
std::optional<Colour> GetColour(f32 x, f32 y) {
    constexpr f32 rimWidth = 0.09f;
    const f32 halfWidth = ShieldHalfWidth(y);
    if (std::fabs(x) >= halfWidth)
        return {};
    const bool isAtSide = std::fabs(x) > halfWidth - rimWidth;
    const bool isAtTop = y < -0.77f;                                    // the shield begins at -0.86
    const bool isAtTip = std::fabs(x) >= ShieldHalfWidth(y + rimWidth);
    const f32 light = 1 - 0.22f * (y + 1) - (x > 0 ? 0.08f : 0);        // darker towards the bottom and on the right
    if (isAtSide || isAtTop || isAtTip || IsInTower(x, y))
        return Colour{0.95f * light, 0.80f * light, 0.48f * light};
    return Colour{0.16f * light, 0.33f * light, 0.47f * light};
}

// Each pixel has SAMPLES x SAMPLES sample points. Converts the column of one of them to an x coordinate from -1 to 1,
// or its row to a y coordinate.
f32 GetSampleCoordinate(s32 pixel, s32 sampleInPixel) {
    return (f32(pixel) + (f32(sampleInPixel) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
}

// Returns a pixel with the average colour of its samples within the shield. The more of them there are, the more opaque
// it is.
u32 DrawPixel(s32 column, s32 row) {
    Colour sum = {};
    f32 coveredSamples = 0;
    for (s32 sample = 0; sample < SAMPLES * SAMPLES; ++sample) {
        const f32 x = GetSampleCoordinate(column, sample % SAMPLES);
        const f32 y = GetSampleCoordinate(row, sample / SAMPLES);
        const std::optional<Colour> colour = GetColour(x, y);
        if (!colour)
            continue;
        sum = {sum.r + colour->r, sum.g + colour->g, sum.b + colour->b};
        coveredSamples += 1;
    }
    if (!coveredSamples)
        return 0;
    auto channel = [&](f32 value) { return u32(value / coveredSamples * 255 + 0.5f); };
    const u32 alpha = u32(coveredSamples / (SAMPLES * SAMPLES) * 255 + 0.5f);
    return alpha << 24 | channel(sum.r) << 16 | channel(sum.g) << 8 | channel(sum.b);
}

std::array<u32, HostIconSize * HostIconSize> Draw() {
    std::array<u32, HostIconSize * HostIconSize> pixels = {};
    for (s32 row = 0; row < s32(HostIconSize); ++row) {
        for (s32 column = 0; column < s32(HostIconSize); ++column)
            pixels[size_t(row) * HostIconSize + size_t(column)] = DrawPixel(column, row);
    }
    return pixels;
}

}  // namespace

const u32* HostIconPixels() {
    static const auto pixels = Draw();
    return pixels.data();
}

static std::string ToBigEndian(u32 value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

static u32 Crc32(const std::string& content) {
    u32 crc = ~0u;
    for (const char byte : content) {
        crc ^= u8(byte);
        for (u32 i = 0; i < 8; ++i)
            crc = crc >> 1 ^ (0xEDB88320 & -(crc & 1));
    }
    return ~crc;
}

// Returns a chunk of a PNG file: the size, the type (four letters), the data and a checksum.
static std::string MakePngChunk(const std::string& typeAndData) {
    const u32 dataSize = u32(typeAndData.size() - 4);
    return ToBigEndian(dataSize) + typeAndData + ToBigEndian(Crc32(typeAndData));
}

// The checksum at the end of zlib data.
struct Adler32 {
    u32 byteSum = 1, sumOfSums = 0;

    void Add(const std::string& bytes) {
        for (const char byte : bytes) {
            byteSum = (byteSum + u8(byte)) % 65521;
            sumOfSums = (sumOfSums + byteSum) % 65521;
        }
    }
    u32 Get() const { return sumOfSums << 16 | byteSum; }
};

// Appends an uncompressed block to zlib data: whether it is the last one, the size, the inverted size, and the bytes.
static void AppendStoredBlock(std::string& zlibData, const std::string& bytes, bool isLast) {
    const u16 size = u16(bytes.size());
    const u16 invertedSize = u16(~size);
    zlibData += {char(isLast), char(size), char(size >> 8), char(invertedSize), char(invertedSize >> 8)};
    zlibData += bytes;
}

// Returns a PNG file. Its rows aren't compressed: each is a block of its own, so it can't have more than 65,535 bytes.
std::string HostPngMake(const u32* pixels, u32 width, u32 height) {
    std::string zlibData = "\x78\x01";                // the header of zlib data
    Adler32 checksum;
    for (u32 y = 0; y < height; ++y) {
        std::string row(1, '\0');                     // no filter
        for (u32 x = 0; x < width; ++x, ++pixels)
            row += {char(*pixels >> 16), char(*pixels >> 8), char(*pixels), char(*pixels >> 24)};
        checksum.Add(row);
        const bool isLastRow = y + 1 == height;
        AppendStoredBlock(zlibData, row, isLastRow);
    }
    zlibData += ToBigEndian(checksum.Get());
    const std::string format = {8, 6, 0, 0, 0};       // 8 bits per channel, with alpha
    return "\x89PNG\r\n\x1A\n" + MakePngChunk("IHDR" + ToBigEndian(width) + ToBigEndian(height) + format) +
           MakePngChunk("IDAT" + zlibData) + MakePngChunk("IEND");
}
