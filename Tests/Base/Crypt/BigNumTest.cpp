/*
 * Checks BigNum arithmetic in two ways: against fixed results written as hexadecimal text, and
 * against identities such as product / b == a on pseudorandom operands. FromHex and ToHex
 * translate between that text and the little-endian bytes of a BigNum. Operands come from Random
 * with constant seeds, and a call also moves the seed on, so the order of the calls decides which
 * numbers a test sees. The death tests at the end expect the process to exit with code 1.
 */
#include "Base/Crypt/BigNum.h"

#include <gtest/gtest.h>

#include <cstring>

// Hexadecimal text, with the highest digit first.
static BigNum FromHex(std::string hex) {
    // Pairs are cut from the end, so an odd length needs a leading zero: "123" becomes "0123" and
    // then the bytes 23 01.
    if (hex.size() % 2)
        hex = "0" + hex;
    std::vector<u8> bytes;
    for (size_t i = hex.size(); i > 0; i -= 2)
        bytes.push_back(u8(std::stoi(hex.substr(i - 2, 2), nullptr, 16)));
    return BigNum(u32(bytes.size()), bytes.data());
}
static std::string ToHex(const BigNum& number) {
    u32 length;
    const u8* bytes = number.GetBytes(&length);
    std::string hex;
    for (u32 i = length; i-- > 0;) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", bytes[i]);
        hex += digits;
    }
    // GetBytes pads to whole 32-bit limbs, so leading zeros are dropped here. Zero has no bytes at
    // all and would give an empty string without the special case.
    size_t first = hex.find_first_not_of('0');
    return first == std::string::npos ? "0" : hex.substr(first);
}

TEST(BigNum, StoresLittleEndianBytesWithoutLeadingZeros) {
    u32 length;
    BigNum five(5, "\x01\x02\x03\x04\x05");
    const u8* bytes = five.GetBytes(&length);
    ASSERT_EQ(length, 8u);
    EXPECT_EQ(0, std::memcmp(bytes, "\x01\x02\x03\x04\x05\0\0\0", 8));
    BigNum(4, "\0\0\0\0").GetBytes(&length);
    EXPECT_EQ(length, 0u);
}

TEST(BigNum, DivisionReversesMultiplication) {
    // The third case is 2^127 / (2^95 + 1): the quotient is 2^32 - 1, and the remainder 2^95 -
    // 2^32 + 1 is still below the divisor.
    struct { const char *a, *m, *quotient, *remainder; } cases[] = {
        {"5", "7", "0", "5"},
        {"ffffffffffffffffffffffffffffffff", "ffffffff", "1000000010000000100000001", "0"},
        // The estimate for a limb of the quotient is too small by one or more.
        {"80000000000000000000000000000000", "800000000000000000000001", "ffffffff", "7fffffffffffffff00000001"},
        {"fffffffffffffffeffffffff00000000", "ffffffffffffffff", "ffffffffffffffff", "fffffffeffffffff"},
        {"123456789abcdef0123456789abcdef0fedcba98", "1", "123456789abcdef0123456789abcdef0fedcba98", "0"},
    };
    for (const auto& c : cases) {
        BigNum quotient, remainder;
        BigNum::DivMod(&quotient, FromHex(c.a), FromHex(c.m), &remainder);
        EXPECT_EQ(ToHex(quotient), c.quotient) << c.a;
        EXPECT_EQ(ToHex(remainder), c.remainder) << c.a;
        EXPECT_EQ(remainder.Compare(FromHex(c.m)), -1);
    }

    BigNum seed(12345), a, b, product, quotient, remainder;
    for (u32 i = 0; i < 500; ++i) {
        // The sizes grow at different rates, up to 3525 bits for a and 1537 for b, so the
        // quotient's length varies too.
        a.Random(32 + i * 7, seed);
        b.Random(40 + i * 3, seed);
        product.Mul(a, b);
        BigNum::DivMod(&quotient, product, b, &remainder);
        ASSERT_EQ(quotient.Compare(a), 0) << i;
        ASSERT_EQ(remainder.Compare(BigNum()), 0) << i;
    }
}

TEST(BigNum, SquareAndShiftsMatchMultiplication) {
    BigNum seed(99), a, square, product, shifted, power;
    for (u32 bits = 0; bits < 700; bits += 31) {
        a.Random(bits, seed);
        square.Square(a);
        product.Mul(a, a);
        EXPECT_EQ(square.Compare(product), 0) << bits;
        // The step of 31 makes the shift 0, then 31, 30 and so on down to 10, which stays below
        // the limit of 32.
        shifted.ShiftLeft(a, bits % 32);
        // power is reused, so SetBitRange must replace the bit from the previous round for this to
        // be a single power of two.
        power.SetBitRange(bits % 32, 1);
        product.Mul(a, power);
        EXPECT_EQ(shifted.Compare(product), 0) << bits;
        shifted.ShiftRight(shifted, bits % 32);
        EXPECT_EQ(shifted.Compare(a), 0) << bits;
    }
}

TEST(BigNum, CalculatesModularPowers) {
    // Exponents are hexadecimal too. In the fourth case the exponent is 256 and the modulus 2^61 -
    // 1, where 2^61 counts as 1. As 256 mod 61 is 12, the result is 2^12, or 1000.
    struct { const char *base, *exponent, *m, *result; } cases[] = {
        {"3", "0", "7", "1"},
        {"3", "2", "7", "2"},
        {"123456789", "2", "fedcba987", "4f51c1e8f"},
        {"2", "100", "1fffffffffffffff", "1000"},
        {"ffffffffffffffffffff", "1", "10001", "ffff"},
        {"6905269ed6f0b09f165c8ce36e2f24b43000de01b2ed40ed3addccb2c33be0ac"
         "79d679346d4ac7a5c3902b38963dc6e8534f45738d048ec0f1099c6c3e1b258",
         "d93936e1daca3c06f5ff0c03bb5d7385de08caa1a08179104a25e4664f5253a0"
         "2a3187853184ff27459142deccea264542a00403ce80c4b0a4042bb3d4341aad",
         "fd724452ccea71ff4a14876aeaff1a098ca5996666ceab360512bd1311072231"
         "1710cf5327ac435a7a97c643656412a9b8a1abcd1a6916c74da4f9fc3c6da5d7",
         "91b1903804acb686597f5233bd87d282d9a9d62625bceae4c3594d759d0a8789"
         "4dce7682d6bc8b1f3a520c78007e5e985634a7038a33b152d309c39d336cf317"},
    };
    for (const auto& c : cases) {
        BigNum result;
        result.ModExp(FromHex(c.base), FromHex(c.exponent), FromHex(c.m));
        EXPECT_EQ(ToHex(result), c.result) << c.base << "^" << c.exponent;
    }
}

TEST(BigNum, ModularPowersMatchRepeatedMultiplication) {
    BigNum seed(20, "a seed of 20 bytes..");
    for (u32 bits = 1; bits < 300; bits += 7) {
        BigNum m, base, power, expected(1);
        m.Random(bits, seed);
        m.Mul(m, BigNum(2));
        u32 size;
        std::vector<u8> odd(m.GetBytes(&size), m.GetBytes(&size) + size);
        // A random m of zero has no bytes, and odd[0] needs one. The modulus is then 1.
        odd.resize(std::max<size_t>(odd.size(), 1));
        odd[0] |= 1;
        m.SetBytes(u32(odd.size()), odd.data());
        base.Random(bits + 40, seed);
        const u32 exponent = 1000 + bits;
        for (u32 i = 0; i < exponent; ++i) {
            expected.Mul(expected, base);
            // Reducing after each multiplication keeps the number small and does not change the
            // final remainder.
            expected.Mod(expected, m);
        }
        power.ModExp(base, BigNum(exponent), m);
        EXPECT_EQ(ToHex(power), ToHex(expected)) << ToHex(m);
    }
}

TEST(BigNum, RandomNumbersAreReproducibleAndWithinBitLimit) {
    BigNum seed(20, "a seed of 20 bytes.."), again(20, "a seed of 20 bytes.."), a, b, c;
    a.Random(509, seed);
    b.Random(509, again);
    EXPECT_EQ(a.Compare(b), 0);
    // The first call has changed seed, so the same arguments now give another number.
    c.Random(509, seed);
    EXPECT_NE(a.Compare(c), 0);
    BigNum limit;
    limit.SetBitRange(509, 1);
    EXPECT_EQ(a.Compare(limit), -1);
}

TEST(BigNumDeathTest, DivisionByZeroIsFatal) {
    BigNum a(1), zero;
    EXPECT_EXIT(a.Mod(a, zero), testing::ExitedWithCode(1), "BigNum.cpp");
}

TEST(BigNumDeathTest, ShiftBy32BitsIsFatal) {
    BigNum a(1);
    EXPECT_EXIT(a.ShiftLeft(a, 32), testing::ExitedWithCode(1), "bits < 32");
}

TEST(BigNumDeathTest, UsingOneNumberForQuotientAndRemainderIsFatal) {
    BigNum a(1);
    // Passing a as both inputs is not what fails; the two outputs must be different objects.
    EXPECT_EXIT(BigNum::DivMod(&a, a, a, &a), testing::ExitedWithCode(1), "quotient != remainder");
}
