#pragma once
#include "Base/rtl/Types.h"

#include <cstring>
#include <vector>

// An unsigned integer of any size, for key exchange and public-key cryptography. The result may be one of the operands,
// unless a comment says otherwise.
class BigNum {
public:
    BigNum() = default;
    explicit BigNum(u32 value) { SetU32(value); }
    BigNum(u32 length, const void* bytes) { SetBytes(length, bytes); }

    // Little-endian bytes. GetBytes returns 4 bytes for each limb (a 32-bit digit of the number). The pointer is valid
    // until the number changes.
    void SetBytes(u32 length, const void* bytes);
    const u8* GetBytes(u32* length) const;
    void SetU32(u32 value);
    void SetBitRange(u32 first, u32 count);     // sets bits first to first + count - 1 to 1 and all others to 0
    void Copy(const BigNum& a);

    int Compare(const BigNum& a) const;         // -1, 0 or 1

    void Mul(const BigNum& a, const BigNum& b);
    void Square(const BigNum& a);
    void ShiftLeft(const BigNum& a, u32 bits);  // 0 to 31 bits
    void ShiftRight(const BigNum& dividend, u32 bits);
    void Mod(const BigNum& a, const BigNum& modulus);
    void ModExp(const BigNum& base, const BigNum& exponent, const BigNum& modulus);
    static void DivMod(BigNum* quotient, const BigNum& dividend, const BigNum& divisor, BigNum* remainder);

    // Expands the seed into a number with at most this many bits, and changes the seed for the next call. The same seed
    // always gives the same number, so a secret is only as good as its seed.
    void Random(u32 bits, BigNum& seed);

private:
    // Wipes memory before it is freed, because it may contain keys and decrypted data.
    template <typename T>
    struct WipingAllocator : std::allocator<T> {
        template <typename U> struct rebind { using other = WipingAllocator<U>; };
        void deallocate(T* block, size_t count) {
            explicit_bzero(block, count * sizeof(T));
            std::allocator<T>::deallocate(block, count);
        }
    };
    using Limbs = std::vector<u32, WipingAllocator<u32>>;

    void Normalize();

    Limbs m_limbs;                              // least significant first; the last one is never 0
};
