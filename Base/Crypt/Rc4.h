#pragma once
#include "Base/rtl/Types.h"

// The RC4 stream cipher. Each call of Apply continues where the last one ended.
class Rc4 {
public:
    Rc4() = default;
    Rc4(const void* key, u32 length) { Start(key, length); }

    void Start(const void* key, u32 length);                   // at least 1 byte; only the first 256 are used
    void Apply(void* output, const void* input, size_t size);  // `output` may be `input`

private:
    u8 m_i = 0;
    u8 m_j = 0;
    u8 m_state[256];
};
