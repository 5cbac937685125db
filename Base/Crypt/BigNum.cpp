#include "Base/Crypt/BigNum.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <utility>

static_assert(std::endian::native == std::endian::little, "GetBytes returns the limbs as bytes");

void BigNum::Normalize() {
    while (!m_limbs.empty() && !m_limbs.back())
        m_limbs.pop_back();
}

void BigNum::SetBytes(u32 length, const void* bytes) {
    ASSERT(bytes || !length);
    m_limbs.assign((size_t(length) + 3) / 4, 0);
    if (length)
        std::memcpy(m_limbs.data(), bytes, length);
    Normalize();
}

const u8* BigNum::GetBytes(u32* length) const {
    *length = u32(m_limbs.size() * 4);
    return reinterpret_cast<const u8*>(m_limbs.data());
}

void BigNum::SetU32(u32 value) {
    m_limbs.assign(1, value);
    Normalize();
}

void BigNum::SetBitRange(u32 first, u32 count) {
    m_limbs.assign((size_t(first) + count + 31) / 32, 0);
    for (u32 bit = first; bit < first + count; ++bit)
        m_limbs[bit / 32] |= 1u << bit % 32;
    Normalize();
}

void BigNum::Copy(const BigNum& a) { m_limbs = a.m_limbs; }

int BigNum::Compare(const BigNum& a) const {
    if (m_limbs.size() != a.m_limbs.size())
        return m_limbs.size() > a.m_limbs.size() ? 1 : -1;
    for (size_t i = m_limbs.size(); i-- > 0;)
        if (m_limbs[i] != a.m_limbs[i])
            return m_limbs[i] > a.m_limbs[i] ? 1 : -1;
    return 0;
}

void BigNum::Mul(const BigNum& a, const BigNum& b) {
    // Adds the products of each limb of `a` and all limbs of `b`.
    Limbs product(a.m_limbs.size() + b.m_limbs.size(), 0);
    for (size_t i = 0; i < a.m_limbs.size(); ++i) {
        u64 carry = 0;
        for (size_t j = 0; j < b.m_limbs.size(); ++j) {
            carry += u64(a.m_limbs[i]) * b.m_limbs[j] + product[i + j];
            product[i + j] = u32(carry);
            carry >>= 32;
        }
        product[i + b.m_limbs.size()] = u32(carry);
    }
    m_limbs = std::move(product);
    Normalize();
}

void BigNum::Square(const BigNum& a) {
    // Each product of two different limbs occurs twice in the result. Add each of them once, and double the sum below.
    const size_t count = a.m_limbs.size();
    Limbs product(2 * count, 0);
    for (size_t i = 0; i < count; ++i) {
        u64 carry = 0;
        for (size_t j = i + 1; j < count; ++j) {
            carry += u64(a.m_limbs[i]) * a.m_limbs[j] + product[i + j];
            product[i + j] = u32(carry);
            carry >>= 32;
        }
        product[i + count] = u32(carry);
    }

    // Double the sum, and add the square of each limb, which covers two limbs of the result.
    u64 carry = 0;
    for (size_t i = 0; i < count; ++i) {
        const u64 square = u64(a.m_limbs[i]) * a.m_limbs[i];
        const u32 lowHalf = u32(square), highHalf = u32(square >> 32);
        u32 &lowLimb = product[2 * i], &highLimb = product[2 * i + 1];
        carry += 2 * u64(lowLimb) + lowHalf;
        lowLimb = u32(carry);
        carry >>= 32;
        carry += 2 * u64(highLimb) + highHalf;
        highLimb = u32(carry);
        carry >>= 32;
    }
    m_limbs = std::move(product);
    Normalize();
}

void BigNum::ShiftLeft(const BigNum& a, u32 bits) {
    ASSERT(bits < 32);
    m_limbs = a.m_limbs;
    u64 carry = 0;
    for (u32& limb : m_limbs) {
        carry |= u64(limb) << bits;
        limb = u32(carry);
        carry >>= 32;
    }
    if (carry)
        m_limbs.push_back(u32(carry));
}

void BigNum::ShiftRight(const BigNum& a, u32 bits) {
    ASSERT(bits < 32);
    m_limbs = a.m_limbs;
    for (size_t i = 0; i < m_limbs.size(); ++i) {
        u64 pair = m_limbs[i] | (i + 1 < m_limbs.size() ? u64(m_limbs[i + 1]) << 32 : 0);
        m_limbs[i] = u32(pair >> bits);
    }
    Normalize();
}

// Subtracts `factor` times the divisor. `limbs` has one limb more than the divisor.
static void SubtractMultiple(u32* limbs, std::span<const u32> divisor, u32 factor) {
    // The product of `factor` and a limb has two halves: the low one is subtracted from the current limb, and the high
    // one from the next.
    u64 carry = 0;
    for (size_t i = 0; i < divisor.size(); ++i) {
        carry += u64(factor) * divisor[i];
        const u32 subtrahend = u32(carry);
        const bool mustBorrow = limbs[i] < subtrahend;
        limbs[i] -= subtrahend;
        carry = (carry >> 32) + mustBorrow;
    }
    limbs[divisor.size()] -= u32(carry);
}

// Returns true if the divisor can be subtracted once more. `limbs` has one limb more than the divisor.
static bool IsAtLeast(const u32* limbs, std::span<const u32> divisor) {
    if (limbs[divisor.size()])
        return true;
    for (size_t i = divisor.size(); i-- > 0;)
        if (limbs[i] != divisor[i])
            return limbs[i] > divisor[i];
    return true;
}

// Estimates how many times the divisor fits into `limbs`, which has one limb more than the divisor. The highest bit of
// the divisor must be set. The estimate is never too large, and rarely too small. It fits into one limb, because the
// part that is divided is always less than the divisor times 2^32.
static u32 EstimateQuotientLimb(const u32* limbs, std::span<const u32> divisor) {
    const u64 highestTwo = u64(limbs[divisor.size()]) << 32 | limbs[divisor.size() - 1];
    const u64 roundedDivisor = u64(divisor.back()) + 1;
    return u32(highestTwo / roundedDivisor);
}

// Long division, with limbs as digits.
void BigNum::DivMod(BigNum* quotient, const BigNum& dividend, const BigNum& divisor, BigNum* remainder) {
    ASSERT(!divisor.m_limbs.empty() && divisor.m_limbs.back());
    ASSERT(!quotient || quotient != remainder);

    // Shift both numbers so that the highest bit of the divisor is set, as EstimateQuotientLimb requires.
    const u32 shift = u32(std::countl_zero(divisor.m_limbs.back()));
    BigNum shiftedDivisor, shiftedRemainder;
    shiftedDivisor.ShiftLeft(divisor, shift);
    shiftedRemainder.ShiftLeft(dividend, shift);
    const std::span<const u32> divisorLimbs = shiftedDivisor.m_limbs;
    Limbs& remainderLimbs = shiftedRemainder.m_limbs;       // the dividend at first
    const size_t divisorSize = divisorLimbs.size();
    Limbs quotientLimbs(remainderLimbs.size() >= divisorSize ? remainderLimbs.size() - divisorSize + 1 : 0);
    remainderLimbs.push_back(0);                            // for the first step, see below

    for (size_t i = quotientLimbs.size(); i-- > 0;) {
        // The part to divide in this step has one limb more than the divisor.
        u32* const current = &remainderLimbs[i];
        u32 quotientLimb = EstimateQuotientLimb(current, divisorLimbs);
        SubtractMultiple(current, divisorLimbs, quotientLimb);
        while (IsAtLeast(current, divisorLimbs)) {          // the estimate may have been too small
            SubtractMultiple(current, divisorLimbs, 1);
            ++quotientLimb;
        }
        quotientLimbs[i] = quotientLimb;
    }

    if (quotient) {
        quotient->m_limbs = std::move(quotientLimbs);
        quotient->Normalize();
    }
    if (remainder) {
        shiftedRemainder.Normalize();
        remainder->ShiftRight(shiftedRemainder, shift);
    }
}

void BigNum::Mod(const BigNum& dividend, const BigNum& modulus) { DivMod(nullptr, dividend, modulus, this); }

static constexpr size_t PAIRS_PER_LIMB = 16;

// Returns bits 2 * pair and 2 * pair + 1 of a number.
static u32 GetBitPair(std::span<const u32> limbs, size_t pair) {
    const u32 limb = limbs[pair / PAIRS_PER_LIMB];
    const size_t pairInLimb = pair % PAIRS_PER_LIMB;
    return (limb >> (2 * pairInLimb)) & 3;
}

void BigNum::ModExp(const BigNum& base, const BigNum& exponent, const BigNum& modulus) {
    BigNum powers[4];           // powers[i] is the base to the power of i
    powers[1].Mod(base, modulus);
    powers[2].Square(powers[1]);
    powers[2].Mod(powers[2], modulus);
    powers[3].Mul(powers[2], powers[1]);
    powers[3].Mod(powers[3], modulus);

    // Handle two bits of the exponent at a time, from the highest to the lowest.
    BigNum result(1);
    for (size_t pair = exponent.m_limbs.size() * PAIRS_PER_LIMB; pair-- > 0;) {
        const u32 bits = GetBitPair(exponent.m_limbs, pair);
        for (u32 squarings = 0; squarings < 2; ++squarings) {
            result.Square(result);
            result.Mod(result, modulus);
        }
        if (bits) {
            result.Mul(result, powers[bits]);
            result.Mod(result, modulus);
        }
    }
    m_limbs = std::move(result.m_limbs);
}

// Returns the next state of a small multiplicative random number generator.
//
// Multiplies the state by 48271, approximately modulo 2^31 - 1. Modulo 2^31 - 1, a product q * 2^31 + r equals q + r.
// The product's low 31 bits are r. q is about state / 44488, because 2^31 / 48271 is about 44488.
static u32 AdvanceGenerator(u32 state) {
    constexpr u32 low31Bits = 0x7FFFFFFF;
    const u32 product = state * 48271, quotient = state / 44488;
    return (product + quotient) & low31Bits;
}

void BigNum::Random(u32 bitCount, BigNum& seed) {
    ASSERT(this != &seed);
    m_limbs.assign((size_t(bitCount) + 31) / 32, 0);
    if (m_limbs.empty())
        return;
    if (seed.m_limbs.empty())
        seed.m_limbs.push_back(0);

    // Each limb of the seed is the state of a generator, which provides 16 bits in each step. The generators take
    // turns: each provides one limb of the result.
    seed.m_limbs[0] ^= 0x5DEECE66;          // otherwise a seed of 0 would provide only zeros
    size_t seedIndex = 0;
    for (u32& limb : m_limbs) {
        u32& state = seed.m_limbs[seedIndex];
        const u32 firstState = AdvanceGenerator(state), secondState = AdvanceGenerator(firstState);
        limb = (firstState & 0xFFFF) | secondState << 16;
        state = secondState;
        seedIndex = (seedIndex + 1) % seed.m_limbs.size();
    }
    if (bitCount % 32)
        m_limbs.back() &= (1u << bitCount % 32) - 1;
    Normalize();

    // Put the next generator first, so that the next call continues with it.
    std::rotate(seed.m_limbs.begin(), seed.m_limbs.begin() + std::ptrdiff_t(seedIndex), seed.m_limbs.end());
}
