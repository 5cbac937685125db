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
    const bool isRim =
        std::fabs(x) > halfWidth - rimWidth || y < -0.77f || std::fabs(x) >= ShieldHalfWidth(y + rimWidth);
    const f32 light = 1 - 0.22f * (y + 1) - (x > 0 ? 0.08f : 0);
    if (isRim || IsInTower(x, y))
        return Colour{0.95f * light, 0.80f * light, 0.48f * light};
    return Colour{0.16f * light, 0.33f * light, 0.47f * light};
}

std::array<u32, HostIconSize * HostIconSize> Draw() {
    std::array<u32, HostIconSize * HostIconSize> pixels = {};
    for (s32 row = 0; row < s32(HostIconSize); ++row) {
        for (s32 column = 0; column < s32(HostIconSize); ++column) {
            Colour sum = {};
            f32 coveredSamples = 0;
            for (s32 sample = 0; sample < SAMPLES * SAMPLES; ++sample) {
                f32 x = (f32(column) + (f32(sample % SAMPLES) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
                f32 y = (f32(row) + (f32(sample / SAMPLES) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
                const std::optional<Colour> colour = GetColour(x, y);
                if (!colour)
                    continue;
                sum = {sum.r + colour->r, sum.g + colour->g, sum.b + colour->b};
                coveredSamples += 1;
            }
            if (!coveredSamples)
                continue;
            auto channel = [&](f32 value) { return u32(value / coveredSamples * 255 + 0.5f); };
            u32 alpha = u32(coveredSamples / (SAMPLES * SAMPLES) * 255 + 0.5f);
            pixels[size_t(row) * HostIconSize + size_t(column)] =
                alpha << 24 | channel(sum.r) << 16 | channel(sum.g) << 8 | channel(sum.b);
        }
    }
    return pixels;
}

}  // namespace

const u32* HostIconPixels() {
    static const auto pixels = Draw();
    return pixels.data();
}

// Returns a PNG file. Its rows aren't compressed: each is a block of its own, so it can't have more than 65,535 bytes.
std::string HostPngMake(const u32* pixels, u32 width, u32 height) {
    const auto toBigEndian = [](u32 value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    const auto makeChunk = [&](const std::string& content) {    // `content` begins with the type, four letters
        u32 crc = ~0u;
        for (const char byte : content) {
            crc ^= u8(byte);
            for (u32 i = 0; i < 8; ++i)
                crc = crc >> 1 ^ (0xEDB88320 & -(crc & 1));
        }
        return toBigEndian(u32(content.size() - 4)) + content + toBigEndian(~crc);
    };
    std::string data = "IDAT\x78\x01";
    u32 byteSum = 1, sumOfSums = 0;                   // Adler-32 checksum
    for (u32 y = 0; y < height; ++y) {
        std::string row(1, '\0');                     // no filter
        for (u32 x = 0; x < width; ++x, ++pixels)
            row += {char(*pixels >> 16), char(*pixels >> 8), char(*pixels), char(*pixels >> 24)};
        for (const char byte : row) {
            byteSum = (byteSum + u8(byte)) % 65521;
            sumOfSums = (sumOfSums + byteSum) % 65521;
        }
        const u16 rowSize = u16(row.size());
        data += {char(y + 1 == height), char(rowSize), char(rowSize >> 8), char(~rowSize), char(~rowSize >> 8)};
        data += row;
    }
    const std::string format = {8, 6, 0, 0, 0};       // 8 bits per channel, with alpha
    return "\x89PNG\r\n\x1A\n" + makeChunk("IHDR" + toBigEndian(width) + toBigEndian(height) + format) +
           makeChunk(data + toBigEndian(sumOfSums << 16 | byteSum)) + makeChunk("IEND");
}
