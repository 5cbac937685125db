/*
 * Checks hashing, RC4, key derivation and image signatures, mostly against published or pinned
 * values, so a change in output format shows up even when the code still agrees with itself.
 * Binary results are compared as hexadecimal text from ToHex, which keeps the byte order. The
 * signature test signs a small program with a key pair made from a constant seed, then verifies
 * the image with one input altered at a time.
 */
#include "Base/Crypt/Crypt.h"
#include "Base/Crypt/Signature.h"

#include <gtest/gtest.h>

#include <cstring>

static std::string ToHex(const void* data, size_t size) {
    std::string hex;
    for (size_t i = 0; i < size; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", static_cast<const u8*>(data)[i]);
        hex += digits;
    }
    return hex;
}

TEST(Crypt, DigestIsSha1WithReversedWords) {
    struct { std::string text, published; } cases[] = {
        {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
        {std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
    };
    for (const auto& c : cases) {
        u8 digest[CptDigestSize], standardDigest[CptDigestSize];
        CptHashBytes(0, digest, u32(c.text.size()), c.text.data());
        // i ^ 3 reverses the bytes within each group of four: 0 1 2 3 reads from 3 2 1 0, and 4
        // reads from 7.
        for (u32 i = 0; i < CptDigestSize; ++i)
            standardDigest[i] = digest[i ^ 3];
        EXPECT_EQ(ToHex(standardDigest, sizeof standardDigest), c.published);
    }
}

TEST(Crypt, HashDoesNotDependOnHowDataIsSplit) {
    std::string text;
    for (u32 i = 0; i < 300; ++i)
        text += char(i * 7);
    u8 whole[CptDigestSize], pieces[CptDigestSize];
    CptHashBytes(0, whole, u32(text.size()), text.data());
    for (u32 first = 0; first <= 200; ++first) {
        // The second piece is empty and has a null pointer, which must add nothing to the hash.
        // The last size is unsigned and would wrap if first went above 239; at 200 it is 39.
        u32 sizes[] = {first, 0, 61, u32(text.size()) - first - 61};
        const void* data[] = {text.data(), nullptr, text.data() + first, text.data() + first + 61};
        CptHash(0, pieces, 4, sizes, data);
        ASSERT_EQ(0, std::memcmp(whole, pieces, CptDigestSize)) << first;
    }
}

TEST(Crypt, Rc4MatchesPublishedTestVectors) {
    struct { const char *key, *text, *cipher; } cases[] = {
        {"Key", "Plaintext", "bbf316e8d940af0ad3"},
        {"Wiki", "pedia", "1021bf0420"},
        {"Secret", "Attack at dawn", "4543cb48deea40ac797757fb1333"},
    };
    for (const auto& c : cases) {
        HandlePtr<HCryptKey> key(CptKeyCreate(CptKeyRc4, u32(std::strlen(c.key)), c.key));
        TArray<u8> out;
        std::string cipher;
        // The key stream continues from call to call.
        for (const char* at = c.text; *at; ++at) {
            // Each call must leave only its own byte in out, as the result is appended. If the key
            // stream restarted, the "l" of "Plaintext" would become 87 instead of f3.
            CptCrypt(key.get(), out, 1, at);
            cipher += ToHex(out.Data(), out.Count());
        }
        EXPECT_EQ(cipher, c.cipher);
    }
}

TEST(Crypt, KeyDerivationAcceptsDataOfAnyLength) {
    TArray<u8> a, b, c;
    CptKeyDerive(CptKeyRc4, 8, "12345678", a);
    // Equal results show that short data is repeated until it fills 20 bytes.
    CptKeyDerive(CptKeyRc4, 20, "12345678123456781234", b);
    ASSERT_EQ(a.Count(), 20u);
    EXPECT_EQ(ToHex(a.Data(), 20), ToHex(b.Data(), 20));
    CptKeyDerive(CptKeyRc4, 21, "12345678123456781234\x01", c);
    // Byte 21 wraps around and is combined with the first one: "1" is 0x31, and 0x31 ^ 0x01 is
    // 0x30, which is "0".
    CptKeyDerive(CptKeyRc4, 20, "02345678123456781234", a);
    EXPECT_EQ(ToHex(a.Data(), 20), ToHex(c.Data(), 20));
    // Encrypted strings in archives depend on this key.
    EXPECT_EQ(ToHex(b.Data(), 20), "5472ba46717c737ba99dae519cd8d5fd6cf045ef");
}

TEST(CryptDeathTest, InvalidKeyTypeOrLengthIsFatal) {
    // This needs 2 to stay a value that differs from CptKeyRc4.
    EXPECT_EXIT(CptKeyCreate(2, 3, "key"), testing::ExitedWithCode(1), "kind == CptKeyRc4");
    EXPECT_EXIT(CptKeyCreate(CptKeyRc4, 0, "key"), testing::ExitedWithCode(1), "key && length");
}

TEST(Signature, AcceptsOnlySignedImageWithMatchingBuildAndKey) {
    u8 publicKey[CptPublicKeySize], secretKey[CptSecretKeySize];
    CptSignKeyFromSeed(reinterpret_cast<const u8*>("0123456789abcdef0123456789abcdef"), publicKey, secretKey);
    std::string hexKey = ToHex(publicKey, sizeof publicKey);
    std::u16string key(hexKey.begin(), hexKey.end());

    const std::string program = "a program that the server sends";
    const u32 build = 379663, olderBuild = 379662;
    u8 signature[CptSignatureSize];
    CptSignImage(program.data(), u32(program.size()), &build, 7, secretKey, signature);
    // The signature follows the program directly. On success CptVerifyImage returns the size
    // without it, and 0 means rejected.
    const std::string image = program + std::string(reinterpret_cast<char*>(signature), sizeof signature);
    u32 release = 0;
    auto verify = [&](const std::string& bytes, const u32* expectedBuild, const char16_t* expectedKey) {
        return CptVerifyImage(bytes.data(), u32(bytes.size()), expectedBuild, expectedKey, release);
    };
    EXPECT_EQ(verify(image, &build, key.c_str()), program.size());
    EXPECT_EQ(release, 7u);

    EXPECT_EQ(verify(image, &olderBuild, key.c_str()), 0u);
    EXPECT_EQ(verify(image, nullptr, key.c_str()), 0u);
    EXPECT_EQ(verify(program, &build, key.c_str()), 0u);
    EXPECT_EQ(verify("", &build, key.c_str()), 0u);
    // Flips one bit in each byte in turn, so the program and every byte of the signature are
    // covered.
    for (size_t i = 0; i < image.size(); ++i) {
        std::string changed = image;
        changed[i] ^= 4;
        EXPECT_EQ(verify(changed, &build, key.c_str()), 0u) << i;
    }
    std::u16string otherKey = key;
    // The replacement is another valid digit, so the key stays well formed and fails only because
    // it does not match.
    otherKey[0] = otherKey[0] == u'1' ? u'2' : u'1';
    // The cast gives nullptr the same type as the other elements; without it the list's type could
    // not be deduced.
    for (const char16_t* invalidKey : {otherKey.c_str(), u"", key.c_str() + 1, u"zz", (const char16_t*)nullptr})
        EXPECT_EQ(verify(image, &build, invalidKey), 0u);
}
