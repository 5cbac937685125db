#include "Engine/Graphics/GrFvf.h"

#include <cstring>

namespace {

// The formats of one conversion. The frequent ones are types, so that the loop below folds into straight copies;
// any other pair runs the same loop with the words as values.
struct AnyKey {
    FvfWord dst, src;
    bool    transform;
};

template <FvfWord Dst, FvfWord Src, bool Transform>
struct FixedKey {
    static constexpr FvfWord dst = Dst, src = Src;
    static constexpr bool    transform = Transform;
};

void Copy(u8*& to, const u8* from, u32 size) {
    std::memcpy(to, from, size);
    to += size;
}

void Zero(u8*& to, u32 size) {
    std::memset(to, 0, size);
    to += size;
}

template <typename Key>
[[gnu::always_inline]] inline void ConvertVertices(const Key& key, u8* to, const u8* from, u32 count,
                                                   const GrMatrix34* matrices) {
    constexpr u32 vector = 12, texSet = 8;
    constexpr FvfWord frame = GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;

    for (; count > 0; --count) {
        const u8* position = from;
        from += key.src & GR_FVF_POSITION ? vector : 0;
        const u8* blend = from;
        from += key.src & GR_FVF_BLEND_INDEX ? 4 : 0;
        const u8* normal = from;
        from += key.src & GR_FVF_NORMAL ? vector : 0;
        const u8* diffuse = from;
        from += key.src & GR_FVF_DIFFUSE ? 4 : 0;
        const u8* tangent = from;
        from += key.src & GR_FVF_TANGENT ? vector : 0;
        const u8* binormal = from;
        from += key.src & GR_FVF_BINORMAL ? vector : 0;
        const u8* packed = from;
        from += key.src & GR_FVF_PACKED_FRAME ? vector : 0;

        const GrMatrix34* matrix = nullptr;
        if (key.transform)
            matrix = &matrices[key.src & GR_FVF_BLEND_INDEX ? *blend : 0];

        auto direction = [&](const u8* at) {
            Vec3 v;
            std::memcpy(&v, at, sizeof(v));
            return key.transform ? matrix->TransformVector(v) : v;
        };
        auto writeDirection = [&](FvfWord component, const u8* at) {
            if (!(key.dst & component))
                return;
            if (!(key.src & component))
                return Zero(to, vector);
            Vec3 v = direction(at);
            Copy(to, reinterpret_cast<const u8*>(&v), vector);
        };

        if (key.dst & GR_FVF_POSITION) {
            if (!(key.src & GR_FVF_POSITION)) {
                Zero(to, vector);
            } else if (key.transform) {
                Vec3 p;
                std::memcpy(&p, position, sizeof(p));
                p = matrix->TransformPoint(p);
                Copy(to, reinterpret_cast<const u8*>(&p), vector);
            } else {
                Copy(to, position, vector);
            }
        }
        if (key.dst & GR_FVF_BLEND_INDEX)
            key.src & GR_FVF_BLEND_INDEX ? Copy(to, blend, 4) : Zero(to, 4);
        writeDirection(GR_FVF_NORMAL, normal);
        if (key.dst & GR_FVF_DIFFUSE)
            key.src & GR_FVF_DIFFUSE ? Copy(to, diffuse, 4) : Zero(to, 4);
        writeDirection(GR_FVF_TANGENT, tangent);
        writeDirection(GR_FVF_BINORMAL, binormal);
        if (key.dst & GR_FVF_PACKED_FRAME) {
            if (key.src & GR_FVF_PACKED_FRAME) {
                Copy(to, packed, vector);
            } else if ((key.src & frame) == frame) {
                // A byte holds no more than length 1, and the matrix of a large figure makes them longer.
                const auto pack = [&](const u8* at) {
                    return GrFvfPackVector(key.transform ? Vec3Normalize(direction(at)) : direction(at));
                };
                const u32 words[3] = {pack(normal), pack(tangent), pack(binormal)};
                Copy(to, reinterpret_cast<const u8*>(words), vector);
            } else {
                Zero(to, vector);
            }
        }
        for (FvfWord set = GR_FVF_TEX0; set <= GR_FVF_TEX7; set <<= 1) {
            if (key.dst & set)
                key.src & set ? Copy(to, from, texSet) : Zero(to, texSet);
            from += key.src & set ? texSet : 0;
        }
    }
}

struct FastPath {
    FvfWord dst, src;
    bool    transform;
    void (*convert)(u8* to, const u8* from, u32 count, const GrMatrix34* matrices);
};

template <FvfWord Src, FvfWord Dst, bool Transform>
constexpr FastPath Fast() {
    return {Dst, Src, Transform, [](u8* to, const u8* from, u32 count, const GrMatrix34* matrices) {
                ConvertVertices(FixedKey<Dst, Src, Transform>{}, to, from, count, matrices);
            }};
}

// What buffer fills, software skinning and frame packing ask for.
constexpr FastPath FAST_PATHS[] = {
    // drop the normal
    Fast<0x5, 0x1, false>(), Fast<0x105, 0x101, false>(), Fast<0x305, 0x301, false>(), Fast<0x705, 0x701, false>(),
    Fast<0xF05, 0xF01, false>(),
    // add a zero normal
    Fast<0x1, 0x5, false>(), Fast<0x101, 0x105, false>(), Fast<0x301, 0x305, false>(), Fast<0x701, 0x705, false>(),
    Fast<0xF01, 0xF05, false>(),
    // transform with the first matrix
    Fast<0x105, 0x105, true>(), Fast<0x305, 0x305, true>(), Fast<0x705, 0x705, true>(), Fast<0xF05, 0xF05, true>(),
    // skin
    Fast<0x7, 0x5, true>(), Fast<0x107, 0x105, true>(), Fast<0x307, 0x305, true>(), Fast<0x707, 0x705, true>(),
    Fast<0xF07, 0xF05, true>(), Fast<0x103, 0x101, true>(),
    // drop the texture sets
    Fast<0x105, 0x5, false>(), Fast<0x305, 0x5, false>(), Fast<0x705, 0x5, false>(), Fast<0xF05, 0x5, false>(),
    Fast<0x107, 0x5, true>(), Fast<0x307, 0x5, true>(), Fast<0x707, 0x5, true>(), Fast<0xF07, 0x5, true>(),
    // change the number of texture sets
    Fast<0x105, 0x705, false>(), Fast<0x305, 0x705, false>(), Fast<0x305, 0x105, false>(), Fast<0x105, 0x705, true>(),
    Fast<0x305, 0x705, true>(), Fast<0x305, 0x105, true>(),
    // pack the tangent frame
    Fast<0x135, 0x141, false>(), Fast<0x335, 0x341, false>(), Fast<0x337, 0x341, true>(), Fast<0x337, 0x343, false>(),
    Fast<0x735, 0x741, false>(), Fast<0x737, 0x741, true>(), Fast<0x737, 0x743, false>(), Fast<0xF37, 0xF41, true>(),
    Fast<0xF37, 0xF43, false>(), Fast<0xF35, 0xF41, false>(),
};

}  // namespace

void ConvertFvf(void* dst, u32 first, FvfWord dstWord, const void* src, FvfWord srcWord, u32 count,
                const GrMatrix34* matrices, bool transform) {
    size_t stride = GrFvfGetVertexSize(dstWord);
    u8* to = static_cast<u8*>(dst) + first * stride;
    if (dstWord == srcWord && !transform) {
        std::memcpy(to, src, count * stride);
        return;
    }
    transform = transform || ((srcWord & GR_FVF_BLEND_INDEX) && !(dstWord & GR_FVF_BLEND_INDEX));
    ASSERT(!(transform && (dstWord & GR_FVF_BLEND_INDEX)));

    const u8* from = static_cast<const u8*>(src);
    for (const FastPath& path : FAST_PATHS) {
        if (path.src == srcWord && path.dst == dstWord && path.transform == transform)
            return path.convert(to, from, count, matrices);
    }
    ConvertVertices(AnyKey{dstWord, srcWord, transform}, to, from, count, matrices);
}

void ConvertFvfPacked(void* dst, FvfWord dstWord, const void* src, FvfWord srcWord, u32 count,
                      const GrMatrix34* matrices) {
    ConvertFvf(dst, 0, dstWord, src, srcWord, count, matrices, false);
}
