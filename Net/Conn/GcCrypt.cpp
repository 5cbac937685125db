#include "Net/Conn/GcCrypt.h"

#include "Base/Crypt/BigNum.h"
#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"
#include "Host/HostSystem.h"

#include <cstring>

void GcRandomBytes(u32 size, void* out) { HostRandomBytes(out, size); }

u32 GcRandomWord() {
    u32 word;
    HostRandomBytes(&word, sizeof word);
    return word;
}

void GcPasswordDigest(const char16_t* accountName, const char16_t* password, u8 (&out)[CptDigestSize]) {
    constexpr size_t passwordLength = 100, nameLength = 63;
    char16_t name[nameLength + 1];
    StrCopyLowerW(name, accountName, std::size(name));
    const u32 sizes[] = {u32(std::min(StrLenW(password), passwordLength) * 2), u32(StrLenW(name) * 2)};
    const void* const pieces[] = {password, name};
    CptHash(0, out, 2, sizes, pieces);
}

void GcPasswordProof(u32 clientValue, u32 serverNonce, const u8 (&digest)[CptDigestSize], u8 (&out)[CptDigestSize]) {
    const u32 sizes[] = {sizeof clientValue, sizeof serverNonce, CptDigestSize};
    const void* const pieces[] = {&clientValue, &serverNonce, digest};
    CptHash(0, out, 3, sizes, pieces);
}

bool GcPasswordIsLongEnough(const char16_t* password) {
    constexpr size_t tooShort = 6;
    return StrLenW(password) > tooShort;
}

namespace {

// The published order of a digest's bytes.
void Sha1(u32 size, const void* data, u8 (&out)[CptDigestSize]) {
    CptHashBytes(0, out, size, data);
    for (u32 i = 0; i < CptDigestSize; i += 4)
        std::reverse(out + i, out + i + 4);
}

// XORs a stream that a seed is stretched to.
void Mask(std::span<u8> data, std::span<const u8> seed) {
    std::vector<u8> counted(seed.begin(), seed.end());
    counted.resize(seed.size() + 4);
    for (size_t at = 0; at < data.size(); at += CptDigestSize) {
        const u32 counter = u32(at / CptDigestSize);
        for (u32 i = 0; i < 4; ++i)
            counted[seed.size() + i] = u8(counter >> (24 - 8 * i));
        u8 digest[CptDigestSize];
        Sha1(u32(counted.size()), counted.data(), digest);
        for (size_t i = 0; i < CptDigestSize && at + i < data.size(); ++i)
            data[at + i] ^= digest[i];
    }
    explicit_bzero(counted.data(), counted.size());
}

}  // namespace

// PKCS #1, OAEP with SHA-1 and no label: a zero, the masked seed, and the masked block of the label's digest, zeros, a
// one and the text.
bool QrmEncryptFor(const u8 (&modulus)[QrmSize], u8 (&out)[QrmSize], const char16_t* first, const char16_t* second) {
    constexpr u32 exponent = 65537, blockStart = 1 + CptDigestSize, mostText = QrmSize - 2 - 2 * CptDigestSize;
    char text[mostText + 2];
    size_t length = StrToUtf8(text, first, sizeof text - 1);
    text[length++] = ':';
    length += StrToUtf8(text + length, second, sizeof text - length);
    if (length > mostText)
        return false;

    u8 message[QrmSize] = {};
    const std::span<u8> seed(message + 1, CptDigestSize), block(message + blockStart, QrmSize - blockStart);
    GcRandomBytes(CptDigestSize, seed.data());
    u8 label[CptDigestSize];
    Sha1(0, nullptr, label);
    std::ranges::copy(label, block.begin());
    block[block.size() - length - 1] = 1;
    std::copy_n(text, length, block.end() - length);
    Mask(block, seed);
    Mask(seed, block);

    std::ranges::reverse(message);                      // numbers are kept from their lowest byte on
    BigNum number;
    number.ModExp(BigNum(QrmSize, message), BigNum(exponent), BigNum(QrmSize, modulus));
    u32 size;
    const u8* bytes = number.GetBytes(&size);
    std::ranges::fill(out, 0);
    std::reverse_copy(bytes, bytes + size, out + QrmSize - size);
    explicit_bzero(text, sizeof text);
    explicit_bzero(message, sizeof message);
    return true;
}

bool QrmEncrypt(u8 (&out)[QrmSize], const char16_t* first, const char16_t* second) {
    u8 modulus[QrmSize];
    return DeployGetBytes(Deploy::PaymentKey, modulus, QrmSize) && QrmEncryptFor(modulus, out, first, second);
}
