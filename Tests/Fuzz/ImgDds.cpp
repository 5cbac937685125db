/*
 * Runs the DDS probe and decoder on the input, and also decodes the faces if the probe reports a
 * cube.
 */
#include "Base/rtl/Mem.h"
#include "Engine/Image/ImgDds.h"
#include "Tests/Fuzz/ImgFuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t bytes) {
    // Shared by both functions: the probe sets it, and ImgFuzz calls the decoder only after a
    // successful probe.
    ImgDdsKind kind = IMG_DDS_PLAIN;
    const auto probe = [&](ImgBytes file, ImgFileInfo& info) { return ImgDdsProbe(file, info, kind); };
    const auto decode = [&](ImgBytes file, const ImgFileInfo& info, u8* const* levels, u32* palette) {
        ImgDdsDecode(file, info, levels, palette);
        if (kind != IMG_DDS_CUBE)
            return;
        const ImgCubeChain cube = ImgMemAllocCube(info.format, info.size, info.levels);
        ImgDdsDecodeCube(file, info, cube);
        MemFree(cube);
    };
    return ImgFuzz(data, bytes, probe, decode);
}
