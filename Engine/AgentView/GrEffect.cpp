#include "Engine/AgentView/GrEffect.h"

#include "Base/rtl/Random.h"

#include <algorithm>

namespace {

f32 Mix(f32 a, f32 b, f32 t) { return std::lerp(a, b, t); }
GrColor Mix(GrColor a, GrColor b, f32 t) {
    GrColor mixed = 0;
    for (u32 shift : {0, 8, 16, 24})
        mixed |= MathRoundU(std::lerp(f32(a >> shift & 0xFF), f32(b >> shift & 0xFF), t)) << shift;
    return mixed;
}

// Interpolates between the keys before and after `age`. The first and the last key also apply beyond them.
template <typename T>
T InterpolateKeys(std::span<const GrKey<T>> keys, f32 age) {
    size_t key = 0;
    while (key + 1 < keys.size() && keys[key + 1].seconds <= age)
        ++key;
    const GrKey<T> &from = keys[key], &to = keys[std::min(key + 1, keys.size() - 1)];
    const f32 span = to.seconds - from.seconds;
    const f32 fraction = span > 0 ? std::clamp((age - from.seconds) / span, 0.0f, 1.0f) : 0;
    return Mix(from.value, to.value, fraction);
}

}  // namespace

f32 GrRange::Random() const { return min == max ? min : min + RandomFloat() * (max - min); }

// Stores the values at regular intervals. A single key needs only one entry.
template <typename T>
void GrLifeTable<T>::Set(std::span<const GrKey<T>> keys, f32 lifetime, u32 maxEntries) {
    constexpr f32 entriesPerSecond = 60;
    ASSERT(!keys.empty() && lifetime > 0);
    const u32 lastEntry = keys.size() > 1 ? u32(std::min(lifetime * entriesPerSecond, f32(maxEntries - 1))) : 0;
    m_rate = f32(lastEntry) / lifetime;
    m_values.clear();
    for (u32 entry = 0; entry <= lastEntry; ++entry) {
        const f32 age = lastEntry ? f32(entry) / m_rate : 0;
        m_values.push_back(InterpolateKeys(keys, age));
    }
}
template class GrLifeTable<f32>;
template class GrLifeTable<GrColor>;

// Returns a vector with a random direction, and a random length in this range. If the minimum is 0, the vectors are
// evenly distributed in a ball whose radius is the maximum.
Vec3 RandomVectorInRange(const GrRange& length) {
    if (length.min == 0 && length.max == 0)
        return {};
    Vec3 v;
    do
        v = {GrRange{-1, 1}.Random(), GrRange{-1, 1}.Random(), GrRange{-1, 1}.Random()};
    while (Vec3LengthSq(v) > 1 || Vec3LengthSq(v) < 1e-6f);
    return length.min == 0 ? v * length.max : Vec3Normalize(v) * length.Random();
}

Vec3 RandomVectorInHemisphere(const GrRange& length, const Vec3& side) {
    const Vec3 v = RandomVectorInRange(length);
    return Vec3Dot(v, side) < 0 ? -v : v;
}

void CGrEffect::OutputVertices(u32 vertexCount, void* vertices, FvfWord word, u32 indexCount, u16* indices,
                               const GrMatrix34* matrices, const GrMatrix34& view, bool& preTransformed,
                               u32 drawFlags) {
    constexpr u32 halvesColors = 0x2000, needsOrder = 0xE0000;
    ASSERT(word == Vertex::FORMAT && vertexCount == GetVertexCount() && indexCount == GetIndexCount());
    const std::span out(static_cast<Vertex*>(vertices), vertexCount);
    Output(out.data(), indices, matrices[0], view, drawFlags & needsOrder);
    if (drawFlags & halvesColors)
        for (Vertex& vertex : out)
            vertex.color = vertex.color >> 1 & 0x7F7F7F7F;
    preTransformed = true;
}
