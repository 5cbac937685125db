#include "Base/compress/CmpApi.h"
#include "Bench/Compare.h"
#include "Bench/MixedData.h"

#include <zlib.h>

// Packing and unpacking, beside zlib at level 6. Data that zlib cannot make smaller is stored by both, and only packing
// it is measured. The size is the packed one beside zlib's.

namespace {

constexpr u32 SIZE = 8 << 20;
constexpr u32 PIECE = 128 << 10;                // a typical file

struct Packed {
    std::vector<u8> plain, ours, theirs;
    std::vector<u32> ourSizes;
    std::vector<uLongf> theirSizes;
};

void PackOurs(Packed& data) {
    for (u32 i = 0; i < data.ourSizes.size(); ++i)
        CmpCompress(&data.ours[i * PIECE], &data.ourSizes[i], &data.plain[i * PIECE], PIECE, nullptr, 0, 0);
}
void PackTheirs(Packed& data) {
    const uLong room = compressBound(PIECE);
    for (u32 i = 0; i < data.theirSizes.size(); ++i) {
        data.theirSizes[i] = room;
        compress2(&data.theirs[i * room], &data.theirSizes[i], &data.plain[i * PIECE], PIECE, 6);
    }
}

Packed Prepare(const char* kind) {
    Packed data;
    constexpr u32 pieces = SIZE / PIECE;
    data.plain = MakeMixedData(kind, SIZE);
    data.ours.resize(pieces * PIECE);
    data.theirs.resize(pieces * compressBound(PIECE));
    data.ourSizes.resize(pieces);
    data.theirSizes.resize(pieces);
    PackOurs(data);
    PackTheirs(data);
    return data;
}

f64 SizeRatio(const Packed& data) {
    f64 ours = 0, theirs = 0;
    for (u32 i = 0; i < data.ourSizes.size(); ++i) {
        ours += data.ourSizes[i];
        theirs += f64(std::min<uLongf>(data.theirSizes[i], PIECE));
    }
    return ours / theirs;
}

void Compress(benchmark::State& state, const char* kind) {
    Packed data = Prepare(kind);
    BenchCompare(state, [&] { PackOurs(data); }, [&] { PackTheirs(data); });
    state.counters["size"] = SizeRatio(data);
}

void Decompress(benchmark::State& state, const char* kind) {
    const Packed data = Prepare(kind);
    std::vector<u8> plain(PIECE);
    const uLong room = compressBound(PIECE);
    BenchCompare(
        state,
        [&] {
            for (u32 i = 0; i < data.ourSizes.size(); ++i)
                if (!CmpDecompress(plain.data(), PIECE, &data.ours[i * PIECE], data.ourSizes[i]))
                    FATAL("Packed data doesn't unpack");
        },
        [&] {
            for (u32 i = 0; i < data.theirSizes.size(); ++i) {
                uLongf size = PIECE;
                uncompress(plain.data(), &size, &data.theirs[i * room], data.theirSizes[i]);
            }
        });
    state.counters["size"] = SizeRatio(data);
}

BENCHMARK_CAPTURE(Compress, all, "all")->UseManualTime();
BENCHMARK_CAPTURE(Compress, text, "text")->UseManualTime();
BENCHMARK_CAPTURE(Compress, images, "images")->UseManualTime();
BENCHMARK_CAPTURE(Compress, models, "models")->UseManualTime();
BENCHMARK_CAPTURE(Decompress, all, "all")->UseManualTime();
BENCHMARK_CAPTURE(Decompress, text, "text")->UseManualTime();
BENCHMARK_CAPTURE(Decompress, images, "images")->UseManualTime();
BENCHMARK_CAPTURE(Decompress, models, "models")->UseManualTime();

}  // namespace
