/*
 * Encrypts two copies of the same random data in place, one with each cipher, using the same key.
 * Both ciphers live outside the measured functions, so key setup isn't timed.
 */
#include "Base/Crypt/Rc4.h"
#include "Bench/Compare.h"
#include "Bench/MixedData.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/rc4.h>

// The stream cipher, compared with OpenSSL.

namespace {

constexpr u32 SIZE = 1 << 20;
constexpr u8 KEY[20] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};

void Rc4Stream(benchmark::State& state) {
    std::vector<u8> ours = MakeMixedData("random", SIZE), theirs = ours;
    Rc4 cipher(KEY, sizeof KEY);
    RC4_KEY key;
    RC4_set_key(&key, sizeof KEY, KEY);
    BenchCompare(state, [&] { cipher.Apply(ours.data(), ours.data(), SIZE); },
                 [&] { RC4(&key, SIZE, theirs.data(), theirs.data()); });
    // BenchCompare runs both equally often, so the buffers must still match.
    if (ours != theirs)
        state.SkipWithError("the ciphers have different results");
}
BENCHMARK(Rc4Stream)->UseManualTime();

}  // namespace
