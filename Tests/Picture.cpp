/*
 * Writes pixels as a PNG file without needing an image library. SavePicture lays out the rows,
 * Pack wraps them in an uncompressed zlib stream, and PutChunk adds the length and checksum that
 * PNG wants around each part. Multi-byte numbers go through PutBig, except for the block lengths
 * in Pack, which are stored low byte first.
 */
#include "Tests/Picture.h"

#include <array>
#include <filesystem>
#include <fstream>

namespace {

void PutBig(std::string& out, u32 value) {
    for (s32 shift = 24; shift >= 0; shift -= 8)
        out += char(value >> shift);
}

// The string must begin with the four-letter chunk kind. The checksum covers the kind, but the
// length does not, so "IEND" alone is written with length 0.
void PutChunk(std::string& out, const std::string& kindAndData) {
    static const auto table = [] {
        std::array<u32, 256> made = {};
        for (u32 i = 0; i < 256; ++i) {
            made[i] = i;
            for (s32 bit = 0; bit < 8; ++bit)
                made[i] = made[i] & 1 ? made[i] >> 1 ^ 0xEDB88320 : made[i] >> 1;
        }
        return made;
    }();
    u32 crc = ~0u;
    for (char c : kindAndData)
        crc = table[(crc ^ u8(c)) & 0xFF] ^ crc >> 8;
    PutBig(out, u32(kindAndData.size() - 4));
    out += kindAndData;
    PutBig(out, ~crc);
}

// A zlib stream of stored blocks.
std::string Pack(const std::string& data) {
    std::string out = "\x78\x01";
    // A stored block has a 16-bit length, hence the limit of 65535. For 100000 bytes the blocks
    // hold 65535 and 34465, and only the second is marked as last.
    for (size_t at = 0; at < data.size(); at += 65535) {
        u32 size = u32(std::min<size_t>(data.size() - at, 65535));
        out += char(at + size == data.size());
        // The length is followed by its complement, each cut to 16 bits.
        for (u32 value : {size, ~size}) {
            out += char(value);
            out += char(value >> 8);
        }
        out.append(data, at, size);
    }
    u32 low = 1, high = 0;
    for (char c : data) {
        // Adler-32 checksum of the uncompressed data. For the single byte 97 both sums are 98,
        // giving 0x00620062.
        low = (low + u8(c)) % 65521;
        high = (high + low) % 65521;
    }
    PutBig(out, high << 16 | low);
    return out;
}

}  // namespace

// Expects width * height pixels, row by row from the top. Red is in bits 16 to 23, green and blue
// below it, and the top byte is ignored: 0x00112233 is stored as 11 22 33.
void SavePicture(const std::string& name, u32 width, u32 height, const u32* pixels) {
    std::string rows;
    for (u32 y = 0; y < height; ++y) {
        // Each row starts with its filter type; 0 means the bytes are stored as they are.
        rows += '\0';
        for (u32 x = 0; x < width; ++x)
            for (s32 shift = 16; shift >= 0; shift -= 8)
                rows += char(pixels[size_t(y) * width + x] >> shift);
    }
    std::string header = "IHDR";
    PutBig(header, width);
    PutBig(header, height);
    header += std::string("\x08\x02\0\0\0", 5);       // 8 bits a channel, red green blue
    std::string file = "\x89PNG\r\n\x1A\n";
    PutChunk(file, header);
    PutChunk(file, "IDAT" + Pack(rows));
    PutChunk(file, "IEND");
    // The folder is next to the executable, so the working directory does not matter. A picture
    // with the same name is replaced.
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "pictures";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / (name + ".png"), std::ios::binary) << file;
}
