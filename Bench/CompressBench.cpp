/*
 * Splits 8 MiB of generated data into 64 independent blocks and runs both libraries over all of
 * them in each iteration. CompressTestData fills the buffers and sizes once before the
 * measurement. Compress then overwrites them with the same input, whereas Decompress only reads
 * them. Both report the size ratio from the sizes that the last compression left behind.
 */
#include "Base/compress/CmpApi.h"
#include "Bench/Compare.h"
#include "Bench/MixedData.h"

#include <zlib.h>

// Compression and decompression, compared with zlib at level 6. The counter "size" is the client's compressed size
// relative to zlib's.

namespace {

constexpr u32 TOTAL_SIZE = 8 << 20;
constexpr u32 BLOCK_SIZE = 128 << 10;           // the size of a typical file

// Block i starts at i times a fixed stride in each buffer, however small its compressed size is.
// The stride is BLOCK_SIZE for plain and ours, and compressBound(BLOCK_SIZE) for theirs.
struct CompressedData {
    std::vector<u8> plain, ours, theirs;
    std::vector<u32> ourSizes;
    std::vector<uLongf> theirSizes;
};

void CompressOurs(CompressedData& data) {
    for (u32 i = 0; i < data.ourSizes.size(); ++i)
        CmpCompress(&data.ours[i * BLOCK_SIZE], &data.ourSizes[i], &data.plain[i * BLOCK_SIZE], BLOCK_SIZE, nullptr, 0,
                    0);
}
void CompressTheirs(CompressedData& data) {
    const uLong maxTheirSize = compressBound(BLOCK_SIZE);
    for (u32 i = 0; i < data.theirSizes.size(); ++i) {
        // compress2 reads the capacity from this variable and replaces it with the compressed
        // size, so it must be reset before each call.
        data.theirSizes[i] = maxTheirSize;
        compress2(&data.theirs[i * maxTheirSize], &data.theirSizes[i], &data.plain[i * BLOCK_SIZE], BLOCK_SIZE, 6);
    }
}

CompressedData CompressTestData(const char* type) {
    CompressedData data;
    constexpr u32 blockCount = TOTAL_SIZE / BLOCK_SIZE;
    data.plain = MakeMixedData(type, TOTAL_SIZE);
    data.ours.resize(blockCount * BLOCK_SIZE);
    data.theirs.resize(blockCount * compressBound(BLOCK_SIZE));
    data.ourSizes.resize(blockCount);
    data.theirSizes.resize(blockCount);
    // Decompress needs valid input from both libraries before its first iteration, so both
    // compress here, outside the measured time.
    CompressOurs(data);
    CompressTheirs(data);
    return data;
}

// Compares the totals of all blocks, not the average of their ratios. Below 1, the client's output
// is smaller.
f64 GetSizeRatio(const CompressedData& data) {
    f64 ours = 0, theirs = 0;
    for (u32 i = 0; i < data.ourSizes.size(); ++i) {
        ours += data.ourSizes[i];
        theirs += f64(std::min<uLongf>(data.theirSizes[i], BLOCK_SIZE));    // larger ones would be stored uncompressed
    }
    return ours / theirs;
}

void Compress(benchmark::State& state, const char* type) {
    CompressedData data = CompressTestData(type);
    BenchCompare(state, [&] { CompressOurs(data); }, [&] { CompressTheirs(data); });
    state.counters["size"] = GetSizeRatio(data);
}

void Decompress(benchmark::State& state, const char* type) {
    const CompressedData data = CompressTestData(type);
    // One block is enough, because each decompressed block overwrites the previous one.
    std::vector<u8> plain(BLOCK_SIZE);
    const uLong maxTheirSize = compressBound(BLOCK_SIZE);
    BenchCompare(
        state,
        [&] {
            for (u32 i = 0; i < data.ourSizes.size(); ++i)
                if (!CmpDecompress(plain.data(), BLOCK_SIZE, &data.ours[i * BLOCK_SIZE], data.ourSizes[i]))
                    FATAL("The compressed data is corrupt");
        },
        [&] {
            for (u32 i = 0; i < data.theirSizes.size(); ++i) {
                // This is the capacity on entry and the decompressed size on return, so each block
                // starts with a fresh value.
                uLongf size = BLOCK_SIZE;
                uncompress(plain.data(), &size, &data.theirs[i * maxTheirSize], data.theirSizes[i]);
            }
        });
    state.counters["size"] = GetSizeRatio(data);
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
