#pragma once
#include "Base/rtl/Types.h"

#include <cstdio>
#include <cstdlib>
#include <random>

// Returns the seed for the tests of this process: the value of TV_SEED or, without it, a random one, which the first
// call prints. To repeat a run, set TV_SEED to the printed value.
inline u32 TestSeed() {
    static const u32 seed = [] {
        if (const char* fixedSeed = std::getenv("TV_SEED"))
            return u32(std::strtoul(fixedSeed, nullptr, 0));
        const u32 newSeed = std::random_device()();
        printf("TV_SEED=%u\n", newSeed);
        return newSeed;
    }();
    return seed;
}
