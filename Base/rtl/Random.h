#pragma once
#include "Base/rtl/Types.h"

// Combines two multiply-with-carry generators. A seed of 0 means the default seed.
class CRandom {
public:
    static constexpr u32 DEFAULT_SEED0 = 0x1F123BB5;
    static constexpr u32 DEFAULT_SEED1 = 0x159A55E5;

    constexpr explicit CRandom(u32 seed0 = 0, u32 seed1 = 0) { Seed(seed0, seed1); }
    constexpr void Seed(u32 seed0, u32 seed1) {
        m_seed0 = seed0 ? seed0 : DEFAULT_SEED0;
        m_seed1 = seed1 ? seed1 : DEFAULT_SEED1;
        Reset();
    }
    constexpr void Reset() {
        m_state0 = m_seed0;
        m_state1 = m_seed1;
    }
    u32 NextU32();
    f32 NextFloat();    // in [0, 1)

private:
    u32 m_seed0 = 0, m_seed1 = 0, m_state0 = 0, m_state1 = 0;
};

// For sequences that must be reproducible: the same seed gives the same numbers on every machine.
class CRandomLcg {
public:
    static constexpr u32 DEFAULT_SEED = 123459876;

    constexpr explicit CRandomLcg(u32 seed = 0) { Seed(seed); }
    constexpr void Seed(u32 seed) {
        m_seed = seed ? seed : DEFAULT_SEED;
        Reset();
    }
    constexpr void Reset() { m_state = m_seed; }
    u32 NextU32();                      // 1 to 0x7FFFFFFF
    f32 NextFloat();
    u32 NextRange(u32 low, u32 high);   // `high` is included

private:
    u32 m_seed = 0, m_state = 0;
};

// These functions use the generator of the calling thread.
void RandomSeed(u32 seed0, u32 seed1);
u32 RandomU32();
u32 RandomRange(u32 low, u32 high);     // `high` is excluded
f32 RandomFloat();                      // in [0, 1)
f32 RandomFloatRange(f32 low, f32 high);
