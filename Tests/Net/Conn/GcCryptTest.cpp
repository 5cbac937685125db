/*
 * Checks password digests and proofs against fixed values, and card encryption by undoing it with
 * the matching private key. The decryption is written out here with BigNum and SHA-1, so that
 * padding and text can be checked separately.
 */
#include "Base/Crypt/BigNum.h"
#include "Base/Platform/Deploy.h"
#include "Net/Conn/GcCrypt.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

namespace {

std::string Sha1(std::string_view data) {
    std::string digest(CptDigestSize, 0);
    CptHashBytes(0, digest.data(), u32(data.size()), data.data());
    // CptHashBytes returns the digest as words with the lowest byte first. SHA-1 is written with
    // the highest first, so each group of four bytes is reversed.
    for (u32 i = 0; i < CptDigestSize; i += 4)
        std::reverse(&digest[i], &digest[i] + 4);
    return digest;
}

// Reverses the masking of OAEP.
std::string RemoveMask(std::string data, const std::string& seed) {
    std::string mask;
    // The mask is a chain of hashes of the seed and a four-byte counter, highest byte first. It
    // may end up longer than the data; the rest is unused.
    for (char counter = 0; mask.size() < data.size(); ++counter)
        mask += Sha1(seed + std::string(3, 0) + counter);
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = char(data[i] ^ mask[i]);
    return data;
}

// The private key that belongs to the practice servers' payment key, lowest byte first.
const std::string PRIVATE_KEY = Bytes(
    "d30d1e83b5bf88a02739bbb4e592b79f5f66078aa87d9148d39a2d3046e613ecdca42de130bd1825f923edcfc5e24e73758c"
    "fdfbe80c8c5a17cd328c6d8661d5ea55979c65e6783db280603e2769419bcae9c9697024f0a71db3b6eb973dd60354f39cb6"
    "ad828e3a38e25120d4630736ddc7865de7b057fb3f69e3091cf9d03bb4824c6be7a443e5b778e74eacd6c67c0ecb66ef3335"
    "d68dc9b65f8b5e61f4d7c796e4d979acaddc2bf7680a23eac6849d6f154bc45dc1dd8f86ddd68e11d28669e284627582aeb2"
    "e613a61ecb5c24a4ddaf7212b6c37458a4c0dc3595c6a735bdfa2594f1f163e099a842df80d1328092bc14f786f029295f11"
    "2ae653db2c14");

}  // namespace

TEST(GcCrypt, CalculatesPasswordDigestsAndProofs) {
    u8 digest[CptDigestSize], proof[CptDigestSize];
    auto toHex = [](const u8 (&bytes)[CptDigestSize]) { return Hex({bytes, bytes + CptDigestSize}); };
    GcPasswordDigest(u"Ann@Practice", u"Secret 1", digest);
    EXPECT_EQ(toHex(digest), "153179E5C24047EADA1398747EC529006C34A364");
    GcPasswordProof(0x01020304, 0x11223344, digest, proof);
    EXPECT_EQ(toHex(proof), "0CE6B34BCB10B5CF0DF12F30B06D7FE4D1ABB919");
    EXPECT_FALSE(GcPasswordIsLongEnough(u"123456"));
    EXPECT_TRUE(GcPasswordIsLongEnough(u"1234567"));
}

TEST(GcCrypt, PaymentServiceCanDecryptCard) {
    u8 modulus[QrmSize], encrypted[QrmSize], encryptedAgain[QrmSize];
    ASSERT_TRUE(DeployGetBytes(Deploy::PaymentKey, modulus, QrmSize));
    ASSERT_TRUE(QrmEncrypt(encrypted, u"4111 1111 1111 1111", u"12\u00e9"));
    ASSERT_TRUE(QrmEncrypt(encryptedAgain, u"4111 1111 1111 1111", u"12\u00e9"));
    // The padding contains a random seed, so the same card must never give the same bytes twice in
    // a row.
    EXPECT_FALSE(std::ranges::equal(encrypted, encryptedAgain));

    // BigNum takes the lowest byte first, as PRIVATE_KEY is stored.
    std::ranges::reverse(encrypted);
    BigNum number;
    number.ModExp(BigNum(QrmSize, encrypted), BigNum(QrmSize, PRIVATE_KEY.data()), BigNum(QrmSize, modulus));
    u32 size;
    const u8* bytes = number.GetBytes(&size);
    std::string message(bytes, bytes + size);
    // Restores zero bytes that the number lacks at its high end, which is the front after
    // reversing.
    message.resize(QrmSize);
    std::ranges::reverse(message);
    const std::string masked = message.substr(1 + CptDigestSize);
    // The masked block first reveals the seed, and the seed then reveals the block.
    const std::string seed = RemoveMask(message.substr(1, CptDigestSize), masked), block = RemoveMask(masked, seed);
    EXPECT_EQ(message[0], 0);
    EXPECT_EQ(Hex(block.substr(0, CptDigestSize)), Hex(Sha1("")));
    // Zeros fill the space between the label's hash and a byte of 1, after which the text begins.
    const size_t text = block.find('\1', CptDigestSize);
    EXPECT_EQ(block.substr(text + 1), "4111 1111 1111 1111:12\u00e9");
    // 210 + 1 + 5 = 216 characters exceed the 256 - 2 * 20 - 2 = 214 bytes that fit.
    EXPECT_FALSE(QrmEncrypt(encrypted, std::u16string(210, 'x').c_str(), u"12345"));
}
