#pragma once
#include "Engine/AgentView/AvDraw.h"
#include "Engine/Graphics/GrDynInt.h"

#include <span>
#include <vector>

// The base of clouds, lightning and streaks: a model's geometry that is calculated again for each frame. The
// descriptions of these effects come from model files, so invalid ones are rejected when they are added.

struct GrRange {
    f32 min = 0, max = 0;

    bool IsValid() const { return min <= max && std::fabs(min) < 1e6f && std::fabs(max) < 1e6f; }
    f32  Random() const;
};
template <typename T>
struct GrKey {
    f32 seconds;
    T   value;
};

// A value that changes over the life of a particle or bolt.
template <typename T>
class GrLifeTable {
public:
    explicit GrLifeTable(T value) : m_values{value} {}
    // Interpolates between the keys, which must be in the order of their times.
    void Set(std::span<const GrKey<T>> keys, f32 lifetime, u32 maxEntries);
    T At(f32 age) const { return m_values[std::min(size_t(age * m_rate + 0.5f), m_values.size() - 1)]; }

private:
    std::vector<T> m_values;
    f32 m_rate = 0;
};

Vec3 RandomVectorInRange(const GrRange& length);
Vec3 RandomVectorInHemisphere(const GrRange& length, const Vec3& side);

class CGrEffect : public CGrDynamicGeometry {
public:
    using CGrDynamicGeometry::CGrDynamicGeometry;
    using Vertex = GrColoredVertex;
    static constexpr u32 MAX_VERTICES = 0xFFFF;

    FvfWord GetVertexFormat() const final { return Vertex::FORMAT; }
    void OutputVertices(u32 vertexCount, void* vertices, FvfWord word, u32 indexCount, u16* indices,
                        const GrMatrix34* matrices, const GrMatrix34& view, bool& preTransformed, u32 drawFlags) final;

protected:
    // Writes the vertices in world coordinates.
    virtual void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view,
                        bool needsSorting) = 0;
};

template <typename Effect>
Effect& GrEffectGet(HGrGeometry handle) {
    auto* effect = dynamic_cast<Effect*>(GrHandleDeref(GR_ID_DYNAMIC, handle));
    ASSERT(effect);
    return *effect;
}
