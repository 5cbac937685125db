#pragma once
#include "Base/rtl/Types.h"

#include <cstdio>
#include <cstdlib>
#include <random>

// Returns a random seed for tests, and prints it. To repeat a run, set TV_SEED.
inline u32 TestSeed() {
    const char* wanted = std::getenv("TV_SEED");
    const u32 seed = wanted ? u32(std::strtoul(wanted, nullptr, 0)) : std::random_device()();
    printf("TV_SEED=%u\n", seed);
    return seed;
}
