#include "Base/Crypt/BigNum.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

static_assert(std::endian::native == std::endian::little, "limbs are handed out as bytes");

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
    // Every product of two different limbs comes twice: once here, then doubled while the squares are added.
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
    u64 carry = 0;
    for (size_t i = 0; i < count; ++i) {
        u64 square = u64(a.m_limbs[i]) * a.m_limbs[i];
        carry += 2 * u64(product[2 * i]) + u32(square);
        product[2 * i] = u32(carry);
        carry = (carry >> 32) + 2 * u64(product[2 * i + 1]) + (square >> 32);
        product[2 * i + 1] = u32(carry);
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

void BigNum::DivMod(BigNum* quotient, const BigNum& a, const BigNum& m, BigNum* remainder) {
    ASSERT(!m.m_limbs.empty() && m.m_limbs.back());
    ASSERT(!quotient || quotient != remainder);

    // With the divisor's highest bit set, a quotient limb guessed from the top limbs is hardly ever too small.
    const u32 shift = u32(std::countl_zero(m.m_limbs.back()));
    BigNum divisor, rest;
    divisor.ShiftLeft(m, shift);
    rest.ShiftLeft(a, shift);
    const Limbs& d = divisor.m_limbs;
    Limbs& r = rest.m_limbs;
    const size_t n = d.size();
    const u64 top = u64(d.back()) + 1;
    Limbs result(r.size() >= n ? r.size() - n + 1 : 0);
    r.push_back(0);

    // Takes a multiple of the divisor off the window that starts at place.
    auto subtract = [&](size_t place, u32 factor) {
        u64 borrow = 0;
        for (size_t i = 0; i < n; ++i) {
            borrow += u64(factor) * d[i];
            u32 before = r[place + i];
            r[place + i] = before - u32(borrow);
            borrow = (borrow >> 32) + (before < u32(borrow));
        }
        r[place + n] -= u32(borrow);
    };
    auto reachesDivisor = [&](size_t place) {
        if (r[place + n])
            return true;
        for (size_t i = n; i-- > 0;)
            if (r[place + i] != d[i])
                return r[place + i] > d[i];
        return true;
    };
    for (size_t place = result.size(); place-- > 0;) {
        u32 guess = u32((u64(r[place + n]) << 32 | r[place + n - 1]) / top);
        subtract(place, guess);
        for (; reachesDivisor(place); ++guess)
            subtract(place, 1);
        result[place] = guess;
    }

    if (quotient) {
        quotient->m_limbs = std::move(result);
        quotient->Normalize();
    }
    if (remainder) {
        rest.Normalize();
        remainder->ShiftRight(rest, shift);
    }
}

void BigNum::Mod(const BigNum& a, const BigNum& m) { DivMod(nullptr, a, m, this); }

void BigNum::ModExp(const BigNum& base, const BigNum& exponent, const BigNum& m) {
    BigNum powers[4];           // of the base, for two bits of the exponent at a time
    powers[1].Mod(base, m);
    powers[2].Square(powers[1]);
    powers[2].Mod(powers[2], m);
    powers[3].Mul(powers[2], powers[1]);
    powers[3].Mod(powers[3], m);

    BigNum result(1);
    for (size_t i = exponent.m_limbs.size() * 16; i-- > 0;) {
        u32 bits = exponent.m_limbs[i / 16] >> (i % 16 * 2) & 3;
        for (u32 twice = 0; twice < 2; ++twice) {
            result.Square(result);
            result.Mod(result, m);
        }
        if (bits) {
            result.Mul(result, powers[bits]);
            result.Mod(result, m);
        }
    }
    m_limbs = std::move(result.m_limbs);
}

void BigNum::Random(u32 bits, BigNum& seed) {
    ASSERT(this != &seed);
    m_limbs.assign((size_t(bits) + 31) / 32, 0);
    if (m_limbs.empty())
        return;
    if (seed.m_limbs.empty())
        seed.m_limbs.push_back(0);

    // Each half limb is a step of a multiplicative generator that lives in the seed's own limbs.
    auto step = [](u32 x) { return (x * 48271 + x / 44488) & 0x7FFFFFFF; };
    size_t at = 0;
    for (size_t i = 0; i < m_limbs.size(); ++i) {
        u32& state = seed.m_limbs[at];
        if (i == 0)
            state ^= 0x5DEECE66;
        u32 low = step(state);
        state = step(low);
        m_limbs[i] = (low & 0xFFFF) | state << 16;
        at = (at + 1) % seed.m_limbs.size();
    }
    if (bits % 32)
        m_limbs.back() &= (1u << bits % 32) - 1;
    Normalize();
    std::rotate(seed.m_limbs.begin(), seed.m_limbs.begin() + std::ptrdiff_t(at), seed.m_limbs.end());
}
