/*
 * Derives the same key pair from a fixed seed on each use, so signatures match the public key
 * without a stored key.
 */
#include "Practice/Key.h"

namespace {

struct Keys {
    Keys() { CptSignKeyFromSeed(SEED, publicKey, secretKey); }

    // The other 24 bytes are zero. Changing any byte changes both keys.
    static constexpr u8 SEED[32] = {'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'};
    u8 publicKey[CptPublicKeySize], secretKey[CptSecretKeySize];
};

}  // namespace

std::string PracticePublicKey() {
    std::string digits;
    // The loop keeps the temporary Keys alive until it ends.
    for (u8 byte : Keys().publicKey)
        for (u32 digit : {byte >> 4, byte & 15})
            digits += "0123456789abcdef"[digit];
    return digits;
}

void PracticeSign(std::vector<u8>& image, const u32* build, u32 release) {
    u8 signature[CptSignatureSize];
    // Covers only the bytes before the append, so a second call would also sign the first
    // signature.
    CptSignImage(image.data(), u32(image.size()), build, release, Keys().secretKey, signature);
    image.insert(image.end(), signature, signature + CptSignatureSize);
}
