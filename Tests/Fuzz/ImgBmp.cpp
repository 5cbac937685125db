/*
 * Runs the BMP probe and decoder on the input through ImgFuzz.
 */
#include "Engine/Image/ImgBmp.h"
#include "Tests/Fuzz/ImgFuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t bytes) {
    return ImgFuzz(data, bytes, ImgBmpProbe, ImgBmpDecode);
}
