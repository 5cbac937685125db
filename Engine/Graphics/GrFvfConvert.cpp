/*
 * Rewrites vertices from one format into another, component by component. ConvertFvf copies equal
 * formats as a block if no transform is requested. Otherwise it decides whether matrices apply,
 * then runs ConvertVertices, either through a matching entry of FAST_PATHS or with variable
 * formats. For each vertex, the loop first locates the source components and then writes the
 * target ones in bit order, which leaves both pointers at the next vertex. Components that the
 * source lacks become zero, but a packed frame can also be built from separate vectors.
 */
#include "Engine/Graphics/GrFvf.h"

#include <cstring>

namespace {

// The formats of a conversion. Frequent conversions have a type with constants, so that the compiler turns the loop
// below into simple copies. All others run the same loop with variables.
struct VariableFormats {
    FvfWord dst, src;
    bool    transform;
};

// The member names match those of VariableFormats, so ConvertVertices can read `formats.src` from
// either type.
template <FvfWord Dst, FvfWord Src, bool Transform>
struct FixedFormats {
    static constexpr FvfWord dst = Dst, src = Src;
    static constexpr bool    transform = Transform;
};

// These write to `target` and move it forward.
void Copy(u8*& target, const void* source, u32 size) {
    std::memcpy(target, source, size);
    target += size;
}

void Zero(u8*& target, u32 size) {
    std::memset(target, 0, size);
    target += size;
}

template <typename Formats>
[[gnu::always_inline]] inline void ConvertVertices(const Formats& formats, u8* target, const u8* source, u32 count,
                                                   const GrMatrix34* matrices) {
    constexpr u32 vectorSize = 12, texCoordSize = 8;
    constexpr FvfWord tangentFrame = GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL;

    for (; count > 0; --count) {
        // Find the components of the source vertex.
        const u8* position = source;
        // A missing component adds nothing, so its pointer equals that of the next one and must
        // not be read before its bit is tested. In 0x107, the normal is at 16 and the texture
        // coordinates, where `source` ends up, are at 28.
        source += formats.src & GR_FVF_POSITION ? vectorSize : 0;
        const u8* blendIndex = source;
        source += formats.src & GR_FVF_BLEND_INDEX ? 4 : 0;
        const u8* normal = source;
        source += formats.src & GR_FVF_NORMAL ? vectorSize : 0;
        const u8* diffuse = source;
        source += formats.src & GR_FVF_DIFFUSE ? 4 : 0;
        const u8* tangent = source;
        source += formats.src & GR_FVF_TANGENT ? vectorSize : 0;
        const u8* binormal = source;
        source += formats.src & GR_FVF_BINORMAL ? vectorSize : 0;
        const u8* packedFrame = source;
        source += formats.src & GR_FVF_PACKED_FRAME ? vectorSize : 0;

        const GrMatrix34* matrix = nullptr;
        // Without a transform, `matrices` isn't read and may be null. The index is below 256, so
        // its first byte is the whole value in little-endian order. A source without an index uses
        // matrices[0].
        if (formats.transform)
            matrix = &matrices[formats.src & GR_FVF_BLEND_INDEX ? *blendIndex : 0];

        auto readDirection = [&](const u8* component) {
            Vec3 direction;
            std::memcpy(&direction, component, sizeof(direction));
            return formats.transform ? matrix->TransformVector(direction) : direction;
        };
        // Writes nothing if the target lacks the component, and zeros if only the source lacks it.
        // The calls must follow the order of the bits, because each one writes at the current
        // `target`.
        auto writeDirection = [&](FvfWord flag, const u8* component) {
            if (!(formats.dst & flag))
                return;
            if (!(formats.src & flag))
                return Zero(target, vectorSize);
            Vec3 direction = readDirection(component);
            Copy(target, &direction, vectorSize);
        };

        if (formats.dst & GR_FVF_POSITION) {
            if (!(formats.src & GR_FVF_POSITION)) {
                Zero(target, vectorSize);
            } else if (formats.transform) {
                Vec3 p;
                std::memcpy(&p, position, sizeof(p));
                p = matrix->TransformPoint(p);
                Copy(target, &p, vectorSize);
            } else {
                Copy(target, position, vectorSize);
            }
        }
        if (formats.dst & GR_FVF_BLEND_INDEX)
            formats.src& GR_FVF_BLEND_INDEX ? Copy(target, blendIndex, 4) : Zero(target, 4);
        writeDirection(GR_FVF_NORMAL, normal);
        if (formats.dst & GR_FVF_DIFFUSE)
            formats.src& GR_FVF_DIFFUSE ? Copy(target, diffuse, 4) : Zero(target, 4);
        writeDirection(GR_FVF_TANGENT, tangent);
        writeDirection(GR_FVF_BINORMAL, binormal);
        // Three packed vectors of 4 bytes take as much space as one unpacked vector, hence
        // `vectorSize`. Building them needs normal, tangent and binormal together; if one is
        // missing, the whole frame is zero.
        if (formats.dst & GR_FVF_PACKED_FRAME) {
            if (formats.src & GR_FVF_PACKED_FRAME) {
                Copy(target, packedFrame, vectorSize);
            } else if ((formats.src & tangentFrame) == tangentFrame) {
                // Packed vectors can't be longer than 1, but the matrix of a large character would make them longer.
                const auto pack = [&](const u8* component) {
                    const Vec3 direction = readDirection(component);
                    return GrFvfPackVector(formats.transform ? Vec3Normalize(direction) : direction);
                };
                const u32 packed[3] = {pack(normal), pack(tangent), pack(binormal)};
                Copy(target, packed, vectorSize);
            } else {
                Zero(target, vectorSize);
            }
        }
        // `source` also moves past sets that the target drops, or later sets and the next vertex
        // would be read from the wrong place. From 0x305 to 0x105, set 1 is skipped; from 0x105 to
        // 0x705, sets 1 and 2 become zero.
        for (FvfWord set = GR_FVF_TEX0; set <= GR_FVF_TEX7; set <<= 1) {
            if (formats.dst & set)
                formats.src& set ? Copy(target, source, texCoordSize) : Zero(target, texCoordSize);
            source += formats.src & set ? texCoordSize : 0;
        }
    }
}

struct FastPath {
    FvfWord dst, src;
    bool    transform;
    void (*convert)(u8* target, const u8* source, u32 count, const GrMatrix34* matrices);
};

// The source format comes first here, as in the table below, but FastPath and FixedFormats take
// the target first. The lambda captures nothing, so it converts to a plain function pointer.
template <FvfWord Src, FvfWord Dst, bool Transform>
constexpr FastPath Fast() {
    return {Dst, Src, Transform, [](u8* target, const u8* source, u32 count, const GrMatrix34* matrices) {
                ConvertVertices(FixedFormats<Dst, Src, Transform>{}, target, source, count, matrices);
            }};
}

// The conversions that are frequent enough for a fast path: those for filling buffers, skinning in software and packing
// tangent frames. The numbers are the source format and the target format (bits of FvfWord).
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

void ConvertFvf(void* dst, u32 first, FvfWord dstFormat, const void* src, FvfWord srcFormat, u32 count,
                const GrMatrix34* matrices, bool transform) {
    size_t stride = GrFvfGetVertexSize(dstFormat);
    u8* target = static_cast<u8*>(dst) + first * stride;
    // Equal formats keep any blend index, so the matrices can still be applied later and the bytes
    // stay as they are. The buffers must not overlap.
    if (dstFormat == srcFormat && !transform) {
        std::memcpy(target, src, count * stride);
        return;
    }
    // Without a blend index in the result, the matrices have to be applied now.
    transform = transform || ((srcFormat & GR_FVF_BLEND_INDEX) && !(dstFormat & GR_FVF_BLEND_INDEX));
    // The lookup below needs this final value of `transform`: 0x107 to 0x105 with false becomes
    // true and finds the skinning entry, while 0x337 to 0x343 keeps its index and stays false. A
    // transformed result must not keep an index.
    ASSERT(!(transform && (dstFormat & GR_FVF_BLEND_INDEX)));

    const u8* source = static_cast<const u8*>(src);
    for (const FastPath& path : FAST_PATHS) {
        if (path.src == srcFormat && path.dst == dstFormat && path.transform == transform)
            return path.convert(target, source, count, matrices);
    }
    // The formats are tested at run time here, so a combination without an entry needs no code of
    // its own.
    ConvertVertices(VariableFormats{dstFormat, srcFormat, transform}, target, source, count, matrices);
}

void ConvertFvfPacked(void* dst, FvfWord dstFormat, const void* src, FvfWord srcFormat, u32 count,
                      const GrMatrix34* matrices) {
    // Passing false doesn't rule out matrices: from 0x337 to 0x341 the index is lost, so
    // ConvertFvf applies them and `matrices` must be valid.
    ConvertFvf(dst, 0, dstFormat, src, srcFormat, count, matrices, false);
}
