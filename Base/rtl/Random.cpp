#include "Base/rtl/Random.h"

#include "Base/Platform/Prop.h"

#include <bit>

u32 CRandom::NextU32() {
    m_state1 = 36969 * (m_state1 & 0xFFFF) + (m_state1 >> 16);
    if (m_state1 == 0)
        m_state1 = DEFAULT_SEED1;
    m_state0 = 18000 * (m_state0 & 0xFFFF) + (m_state0 >> 16);
    if (m_state0 == 0)
        m_state0 = DEFAULT_SEED0;
    return m_state0 + (m_state1 << 16);
}

// The factor is just below 2^-32, so that the largest number stays below 1.
f32 CRandom::NextFloat() { return f32(NextU32()) * std::bit_cast<f32>(0x2F7FFFFFu); }

// Like the minimal standard generator, except that results that are out of range are corrected by adding 2^31, not
// 2^31 - 1. Don't change it, because all clients that share a seed must get the same numbers.
u32 CRandomLcg::NextU32() {
    m_state = m_state * 48271 - m_state / 44488 * 0x7FFFFFFF;
    if (m_state > 0x7FFFFFFF)
        m_state += 0x80000000;
    if (m_state == 0)
        m_state = DEFAULT_SEED;
    return m_state;
}

f32 CRandomLcg::NextFloat() { return f32(NextU32()) * 0x1p-31f; }

u32 CRandomLcg::NextRange(u32 low, u32 high) {
    ASSERT(low <= high);
    u32 count = high - low + 1;
    return low + (count ? NextU32() % count : NextU32());
}

namespace {

// Returns the generator of the current event context, so that a recording of its events can be played back with the
// same numbers. Threads without a context have their own.
CRandom& GetThreadRandom() {
    static thread_local CRandom threadRandom;
    PropTable* table = PropGetThreadTable();
    if (!table)
        return threadRandom;
    void*& slot = table->slots[PropRandom];
    if (!slot)
        slot = new CRandom;
    return *static_cast<CRandom*>(slot);
}

const bool s_registered = [] {
    PropRegisterDestroyer(PropRandom, [](void* random) { delete static_cast<CRandom*>(random); });
    return true;
}();

}

void RandomSeed(u32 seed0, u32 seed1) { GetThreadRandom().Seed(seed0, seed1); }
u32 RandomU32() { return GetThreadRandom().NextU32(); }
u32 RandomRange(u32 low, u32 high) {
    ASSERT(low < high);
    return low + RandomU32() % (high - low);
}
f32 RandomFloat() { return GetThreadRandom().NextFloat(); }
f32 RandomFloatRange(f32 low, f32 high) { return low + RandomFloat() * (high - low); }
