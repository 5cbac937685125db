#include "Engine/Graphics/GrAsm.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/Direct3D/ShaderText.h"

#include <cstring>

// Reads the tokens of a shader and converts them to the source code of programs for different states.

extern "C" size_t LLVMFuzzerMutate(u8* data, size_t size, size_t maxSize);

static const char* const s_samples[] = {
    "vs_1_1\ndcl_position v0\ndcl_blendindices v1\ndcl_texcoord0 v7\ndef c0, 768, 0.5, 0, 1\nmul r0.x, v1.z, c0.x\n"
    "mov a0.x, r0.x\nm4x3 r1.xyz, v0, c[a0.x + 53]\nm4x4 oPos, r1, c2\nlit oD0, r1\nmov oT0.xy, v7\nmov oFog, c0.y",
    "vs_2_0\ndcl_position v0\nmova a0.y, v0.x\nnrm r0, v0\nsincos r1.xy, v0.x, c1, c2\nmad oPos, r0, c[a0.y + 7], r1",
    "ps_1_1\ndef c0, 1, 0, 0, 1\ntex t0\ntexm3x3pad t1, t0_bx2\ntexm3x3pad t2, t0_bx2\ntexm3x3vspec t3, t0_bx2\n"
    "lrp_x2_sat r0.rgb, c0, t3, v0\n+mov r0.a, 1-v1.a",
    "ps_1_3\ntex t0\ntexbem t1, t0\ntexreg2ar t2, t0\ntexdp3tex t3, t0\ncnd r0, r0.a, t2, t3",
    "ps_1_4\ntexcrd r0.xyz, t1\ntexld r1, t0\nphase\ntexld r2, r0\nbem r3.xy, r0, r1\ncmp r0, r3, r1, r2",
    "ps_2_0\ndcl t0\ndcl v0\ndcl_2d s0\ndcl_cube s1\ntexldp r0, t0, s0\ntexld r1, r0, s1\n"
    "dp2add r0, r0, r1, v0.x\nmov oC0, r0",
};

// Random values are hardly ever a valid shader. So start with the samples, and return to one of them from time to time.
extern "C" size_t LLVMFuzzerCustomMutator(u8* data, size_t size, size_t maxSize, unsigned seed) {
    if (size < 8 || seed % 50 == 0) {
        std::vector<u32> code;
        std::string error;
        if (!GrAsmShader(s_samples[seed / 50 % std::size(s_samples)], code, error))
            abort();
        size = std::min(code.size() * 4, maxSize);
        memcpy(data, code.data(), size);
    }
    return LLVMFuzzerMutate(data, size, maxSize);
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size < 4)
        return 0;
    // A copy of the exact size, so that reading past the end is detected
    std::vector<DWORD> code(size / 4);
    memcpy(code.data(), data, code.size() * 4);
    u32 wordCount = HostD3dShaderWords(code.data(), u32(code.size()));
    if (!wordCount)
        return 0;
    code.resize(wordCount);
    code.shrink_to_fit();
    ShaderCode shader;
    if (ShaderRead(code.data(), false, shader)) {
        VertexText text;
        VertexTextMake(shader, text);
    } else if (ShaderRead(code.data(), true, shader)) {
        for (u32 i = 0; i < 2; ++i) {
            FragmentKey key;
            key.cubes = key.projected = u8(-i);
            key.missing = i ? LinkAll : 0;
            key.alphaTest = i;
            PixelTextMake(shader, key);
        }
    }
    return 0;
}
