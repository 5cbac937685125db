#include "Host/HostIcon.h"

#include <array>
#include <cmath>

namespace {

struct Colour { f32 r, g, b; };

constexpr s32 SAMPLES = 4;                // on each side of a pixel

// A shield, given as its half width at a height between -1 (top) and 1 (tip).
f32 ShieldHalfWidth(f32 y) {
    if (y < -0.86f || y > 0.94f)
        return 0;
    if (y < 0.1f)
        return 0.78f;
    f32 t = (y - 0.1f) / 0.84f;
    return 0.78f * std::sqrt(1 - t * t);
}

bool InTower(f32 x, f32 y) {
    f32 side = std::fabs(x);
    if (y > -0.56f && y < -0.24f)         // battlements
        return side < 0.4f && (y > -0.4f || side < 0.1f || side > 0.24f);
    if (y >= -0.24f && y < 0.52f) {       // shaft with a gate
        bool gate = side < 0.1f && (y > 0.28f || x * x + (y - 0.28f) * (y - 0.28f) < 0.01f);
        return side < 0.24f + std::max(0.0f, y - 0.38f) && !gate;
    }
    return false;
}

std::array<u32, HostIconSize * HostIconSize> Draw() {
    std::array<u32, HostIconSize * HostIconSize> pixels = {};
    for (s32 row = 0; row < s32(HostIconSize); ++row) {
        for (s32 column = 0; column < s32(HostIconSize); ++column) {
            Colour sum = {};
            f32 covered = 0;
            for (s32 sample = 0; sample < SAMPLES * SAMPLES; ++sample) {
                f32 x = (f32(column) + (f32(sample % SAMPLES) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
                f32 y = (f32(row) + (f32(sample / SAMPLES) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
                f32 half = ShieldHalfWidth(y);
                if (std::fabs(x) >= half)
                    continue;
                bool rim = std::fabs(x) > half - 0.09f || y < -0.77f || std::fabs(x) >= ShieldHalfWidth(y + 0.09f);
                f32 light = 1 - 0.22f * (y + 1) - (x > 0 ? 0.08f : 0);
                Colour colour = {0.16f * light, 0.33f * light, 0.47f * light};
                if (rim || InTower(x, y))
                    colour = {0.95f * light, 0.80f * light, 0.48f * light};
                sum = {sum.r + colour.r, sum.g + colour.g, sum.b + colour.b};
                covered += 1;
            }
            if (!covered)
                continue;
            auto channel = [&](f32 value) { return u32(value / covered * 255 + 0.5f); };
            u32 alpha = u32(covered / (SAMPLES * SAMPLES) * 255 + 0.5f);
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

// The rows are stored as they are, each as a block of its own.
std::string HostPngMake(const u32* pixels, u32 width, u32 height) {
    const auto big = [](u32 value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    const auto chunk = [&](const std::string& content) {        // with its four-letter type in front
        u32 crc = ~0u;
        for (const char byte : content) {
            crc ^= u8(byte);
            for (u32 i = 0; i < 8; ++i)
                crc = crc >> 1 ^ (0xEDB88320 & -(crc & 1));
        }
        return big(u32(content.size() - 4)) + content + big(~crc);
    };
    std::string packed = "IDAT\x78\x01";
    u32 a = 1, b = 0;
    for (u32 y = 0; y < height; ++y) {
        std::string row(1, '\0');                     // no filter
        for (u32 x = 0; x < width; ++x, ++pixels)
            row += {char(*pixels >> 16), char(*pixels >> 8), char(*pixels), char(*pixels >> 24)};
        for (const char byte : row) {
            a = (a + u8(byte)) % 65521;
            b = (b + a) % 65521;
        }
        const u16 size = u16(row.size());
        packed += {char(y + 1 == height), char(size), char(size >> 8), char(~size), char(~size >> 8)};
        packed += row;
    }
    return "\x89PNG\r\n\x1A\n" + chunk("IHDR" + big(width) + big(height) + std::string{8, 6, 0, 0, 0}) +
           chunk(packed + big(b << 16 | a)) + chunk("IEND");
}
