/*
 * Hashes login credentials for the auth server and encrypts payment text with a public RSA key.
 * GcPasswordDigest combines password and name into a digest, and GcPasswordProof hashes that
 * digest again with one number from each side. QrmEncrypt loads the deployed key and leaves the
 * padding and the arithmetic to QrmEncryptFor, which uses Sha1 and ApplyMask. No state is kept
 * between calls.
 */
#include "Net/Conn/GcCrypt.h"

#include "Base/Crypt/BigNum.h"
#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"
#include "Host/HostSystem.h"

#include <cstring>

void GcRandomBytes(u32 size, void* bytes) { HostRandomBytes(bytes, size); }

u32 GcRandomWord() {
    u32 word;
    HostRandomBytes(&word, sizeof word);
    return word;
}

void GcPasswordDigest(const char16_t* accountName, const char16_t* password, u8 (&digest)[CptDigestSize]) {
    constexpr size_t maxPasswordLength = 100, maxNameLength = 63;
    char16_t name[maxNameLength + 1];
    StrCopyLowerW(name, accountName, std::size(name));
    // Sizes are in bytes, two per UTF-16 unit, without terminators: a password of 8 units adds 16
    // bytes. Only its first 100 units count. The name is hashed in lower case, so its
    // capitalisation doesn't change the digest.
    const u32 sizes[] = {u32(std::min(StrLenW(password), maxPasswordLength) * 2), u32(StrLenW(name) * 2)};
    const void* const pieces[] = {password, name};
    CptHash(0, digest, 2, sizes, pieces);
}

void GcPasswordProof(u32 clientValue, u32 serverNonce, const u8 (&digest)[CptDigestSize], u8 (&proof)[CptDigestSize]) {
    const u32 sizes[] = {sizeof clientValue, sizeof serverNonce, CptDigestSize};
    const void* const pieces[] = {&clientValue, &serverNonce, digest};
    CptHash(0, proof, 3, sizes, pieces);
}

bool GcPasswordIsLongEnough(const char16_t* password) {
    constexpr size_t minLength = 7;
    return StrLenW(password) >= minLength;
}

namespace {

// Calculates a digest in the standard byte order.
void Sha1(u32 size, const void* data, u8 (&digest)[CptDigestSize]) {
    CptHashBytes(0, digest, size, data);
    // CptHashBytes stores each 32-bit word with its lowest byte first, so bytes 0 to 3 become 3 to
    // 0, and so on.
    for (u32 i = 0; i < CptDigestSize; i += 4)
        std::reverse(digest + i, digest + i + 4);
}

// The mask generation function MGF1: XORs the data with the digests of the seed and a big-endian counter.
void ApplyMask(std::span<u8> data, std::span<const u8> seed) {
    std::vector<u8> seedAndCounter(seed.begin(), seed.end());
    seedAndCounter.resize(seed.size() + 4);
    // Each round masks one digest's length. A block of 235 bytes takes 12 rounds with counters 0
    // to 11, and the last one uses only 15 bytes of its digest.
    for (size_t offset = 0; offset < data.size(); offset += CptDigestSize) {
        const u32 counter = u32(offset / CptDigestSize);
        for (u32 i = 0; i < 4; ++i)
            seedAndCounter[seed.size() + i] = u8(counter >> (24 - 8 * i));
        u8 digest[CptDigestSize];
        Sha1(u32(seedAndCounter.size()), seedAndCounter.data(), digest);
        for (size_t i = 0; i < CptDigestSize && offset + i < data.size(); ++i)
            data[offset + i] ^= digest[i];
    }
    explicit_bzero(seedAndCounter.data(), seedAndCounter.size());
}

}  // namespace

// Uses RSA with OAEP padding (PKCS #1), SHA-1 and an empty label. The padded message consists of a zero byte, the
// masked seed and the masked data block: the digest of the label, zeros, a one and the text.
bool QrmEncryptFor(const u8 (&modulus)[QrmSize], u8 (&encrypted)[QrmSize], const char16_t* first,
                   const char16_t* second) {
    // With digests of 20 bytes, the text can have 256 - 2 - 40 = 214 bytes, including the colon.
    constexpr u32 exponent = 65537, blockStart = 1 + CptDigestSize, maxTextSize = QrmSize - 2 - 2 * CptDigestSize;
    char text[maxTextSize + 2];
    size_t length = StrToUtf8(text, first, sizeof text - 1);
    text[length++] = ':';
    length += StrToUtf8(text + length, second, sizeof text - length);
    if (length > maxTextSize)
        return false;

    u8 message[QrmSize] = {};
    const std::span<u8> seed(message + 1, CptDigestSize), block(message + blockStart, QrmSize - blockStart);
    GcRandomBytes(CptDigestSize, seed.data());
    u8 label[CptDigestSize];
    Sha1(0, nullptr, label);
    std::ranges::copy(label, block.begin());
    // The one marks where the text begins, after zeros left from the initialisation. With 10 bytes
    // of text it is at index 224 of 235.
    block[block.size() - length - 1] = 1;
    std::copy_n(text, length, block.end() - length);
    // The order matters: the seed is masked with the block that is already masked, so the
    // recipient can recover the seed first and then the block.
    ApplyMask(block, seed);
    ApplyMask(seed, block);

    std::ranges::reverse(message);                      // BigNum stores the lowest byte first
    BigNum number;
    // The modulus isn't reversed here, so callers must pass it with the lowest byte first.
    number.ModExp(BigNum(QrmSize, message), BigNum(exponent), BigNum(QrmSize, modulus));
    u32 size;
    const u8* bytes = number.GetBytes(&size);
    std::ranges::fill(encrypted, 0);
    // The result can be shorter than the key. If it has 255 bytes, they start at index 1 and the
    // first byte stays zero.
    std::reverse_copy(bytes, bytes + size, encrypted + QrmSize - size);
    explicit_bzero(text, sizeof text);
    explicit_bzero(message, sizeof message);
    return true;
}

bool QrmEncrypt(u8 (&encrypted)[QrmSize], const char16_t* first, const char16_t* second) {
    u8 modulus[QrmSize];
    return DeployGetBytes(Deploy::PaymentKey, modulus, QrmSize) && QrmEncryptFor(modulus, encrypted, first, second);
}
