#pragma once
#include "Base/rtl/Types.h"

#include <cstdio>
#include <cstdlib>
#include <random>

// Returns a random seed for tests, and prints it. To repeat a run, set TV_SEED to the printed value.
inline u32 TestSeed() {
    const char* fixedSeed = std::getenv("TV_SEED");
    static const u32 seed = fixedSeed ? u32(std::strtoul(fixedSeed, nullptr, 0)) : std::random_device()();
    printf("TV_SEED=%u\n", seed);
    return seed;
}
