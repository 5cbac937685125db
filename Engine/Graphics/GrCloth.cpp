#include "Engine/Graphics/GrCloth.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDynInt.h"
#include "Engine/Graphics/GrModelInt.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr f32 STEP = 1.0f / 30;
constexpr f32 TINY = 1e-8f;
constexpr f32 JUMP = 20, TURN_COSINE = 0.5f;      // more in one step is a new place: nobody runs 600 units a second
constexpr f32 SHORTEST = 1e-6f;                   // a rest length of 0 would be divided by

bool s_enabled = true;

struct Collider {
    GrClothCollider kind;
    u32  matrix;
    Vec3 point, direction;
    f32  radius;
};

struct Level {
    u32 particleCount = 0;
    std::vector<Vec3> current, previous;          // in the world
    std::vector<u16>  indices;                    // with the back's triangles behind the front's
    std::vector<GrClothConstraint> constraints;
};

// Where a particle of mass 1 comes to lie at distance `radius` from an axis or a centre, as a factor of its offset;
// the length's first approximation around the radius spares the square root.
f32 PushOut(f32 distanceSquared, f32 radius) {
    return radius / ((distanceSquared + radius * radius) / (2 * radius) + TINY);
}

// Of the angle between two placements
f32 TurnCosine(const GrMatrix34& a, const GrMatrix34& b) {
    f32 sum = 0, lengthsA = 0, lengthsB = 0;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 3; ++column) {
            sum += a.m[row][column] * b.m[row][column];
            lengthsA += a.m[row][column] * a.m[row][column];
            lengthsB += b.m[row][column] * b.m[row][column];
        }
    return (3 * sum / std::sqrt(lengthsA * lengthsB) - 1) / 2;
}

// Returns a placement between two others; a share of 0 is the first one.
GrMatrix34 Between(const GrMatrix34& from, const GrMatrix34& to, f32 share) {
    GrMatrix34 between = from;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 4; ++column)
            between.m[row][column] += (to.m[row][column] - from.m[row][column]) * share;
    between.flags |= to.flags;
    return between;
}

Vec3 UnitApproximately(const Vec3& v) {
    f32 squared = Vec3LengthSq(v);
    f32 y = std::bit_cast<f32>((0xBE800000 - std::bit_cast<u32>(squared)) >> 1);
    return v * (y * (1.47f - 0.47f * squared * y * y));
}

class CGrCloth final : public CGrDynamicGeometry {
public:
    explicit CGrCloth(const GrClothDesc& desc);

    u32 GetDebugId() const override { return debugId; }
    FvfWord GetVertexFormat() const override { return word; }
    u32 GetVertexCount() const override {
        return s_enabled ? Now().particleCount * (flags & GR_CLOTH_DOUBLE_SIDED ? 2 : 1) : 0;
    }
    u32 GetIndexCount() const override { return s_enabled ? u32(Now().indices.size()) : 0; }
    void OutputVertices(u32 vertexCount, void* vertices, FvfWord outWord, u32 indexCount, u16* outIndices,
                        const GrMatrix34* matrices, const GrMatrix34&, bool& preTransformed, u32) override;

    Level& Now() { return levels[level]; }
    const Level& Now() const { return levels[level]; }
    void BuildLevel(Level& out, std::span<const Vec3> positions, std::span<const u16> indices);
    void SetLevel(u32 wanted);
    void Step(u32 iterations, CGrModel* model, u32 part, Vec3 acceleration, f32 inertia);

    const u32 flags;
    const u32 texSetCount;
    const FvfWord word;
    const u32 pinnedCount;
    u32  debugId = 0;
    bool placed = false;                          // the first step puts the cloth into the world
    u32  level = 0, levelCount = 1;
    Level levels[2];
    f32  untilStep = 0, sinceStep = 0;            // seconds
    f32  scale = 1;                               // of the model, already in the constraints' lengths
    GrMatrix34 matrix, previousMatrix;            // the model's in the last two steps
    std::vector<Vec3> normals, previousNormals;
    std::vector<Vec3> rest;                       // in the model
    std::vector<Vec2> texCoords;
    std::vector<u32>  particleMatrices;
    std::vector<f32>  blendWeights;
    std::vector<GrClothRefine> refine;
    std::vector<Collider> colliders;

private:
    void ScaleConstraints(f32 factor);
    void Integrate(const Vec3& acceleration);
    void Relax();
    void Collide(const Collider& collider, const GrMatrix34& place);
    void UpdateBounds();
    void UpdateNormals();
    u8*  Write(u8* out, const std::vector<Vec3>& positions, const std::vector<Vec3>& shown, f32 side) const;
};

CGrCloth::CGrCloth(const GrClothDesc& desc)
    : CGrDynamicGeometry(
          u32(desc.groupMatrixCounts.size()), desc.groupMatrixCounts.empty() ? nullptr : desc.groupMatrixCounts.data(),
          u32(desc.groupMatrices.size()), desc.groupMatrices.empty() ? nullptr : desc.groupMatrices.data()),
      flags(desc.flags), texSetCount(desc.texSetCount),
      word(GR_FVF_POSITION | GR_FVF_NORMAL | GrFvfTexSets(desc.texSetCount)), pinnedCount(desc.pinnedCount) {
    ASSERT(texSetCount >= 1 && texSetCount <= 4 && pinnedCount <= desc.vertexCount);
    GrMatrixIdentity(matrix);
    GrMatrixIdentity(previousMatrix);

    rest.resize(desc.vertexCount);
    texCoords.resize(size_t(desc.vertexCount) * texSetCount);
    auto* from = static_cast<const u8*>(desc.vertices);
    for (u32 i = 0; i < desc.vertexCount; ++i) {
        std::memcpy(&rest[i], from, sizeof(Vec3));
        std::memcpy(&texCoords[size_t(i) * texSetCount], from + sizeof(Vec3), texSetCount * sizeof(Vec2));
        from += sizeof(Vec3) + texSetCount * sizeof(Vec2);
    }
    particleMatrices.resize(flags & GR_CLOTH_BLENDED ? desc.vertexCount : pinnedCount);
    if (desc.matrices)
        std::copy_n(desc.matrices, particleMatrices.size(), particleMatrices.begin());
    normals.resize(desc.vertexCount);
    previousNormals.resize(desc.vertexCount);
    BuildLevel(levels[0], rest, desc.indices);
}

void CGrCloth::BuildLevel(Level& out, std::span<const Vec3> positions, std::span<const u16> indices) {
    ASSERT(indices.size() % 3 == 0);
    const u32 count = u32(positions.size());
    ASSERT(std::all_of(indices.begin(), indices.end(), [&](u16 index) { return index < count; }));
    out.particleCount = count;
    out.current.assign(positions.begin(), positions.end());
    out.previous = out.current;
    out.indices.assign(indices.begin(), indices.end());
    if (flags & GR_CLOTH_DOUBLE_SIDED)
        for (size_t i = 0; i < indices.size(); i += 3)
            for (size_t corner : {2, 1, 0})
                out.indices.push_back(u16(indices[i + corner] + count));
}

void CGrCloth::SetLevel(u32 wanted) {
    wanted = std::min(wanted, levelCount - 1);
    if (wanted == level)
        return;
    const Level& from = levels[level];
    Level& to = levels[wanted];
    untilStep = 0;
    u32 shared = std::min(from.particleCount, to.particleCount);
    std::copy_n(from.current.begin(), shared, to.current.begin());
    std::copy_n(from.previous.begin(), shared, to.previous.begin());
    for (u32 i = shared; i < to.particleCount; ++i) {
        const GrClothRefine& mix = refine[i - shared];
        Vec3 p;
        for (int k = 0; k < 3; ++k)
            p = p + from.current[mix.particles[k]] * mix.weights[k];
        to.current[i] = to.previous[i] = p;
    }
    normals.resize(to.particleCount);
    previousNormals.resize(to.particleCount);
    level = wanted;
    UpdateNormals();                              // it may be drawn before the next step
}

void CGrCloth::ScaleConstraints(f32 factor) {
    for (Level& each : levels)
        for (GrClothConstraint& constraint : each.constraints)
            constraint.length *= factor;
}

void CGrCloth::Step(u32 iterations, CGrModel* model, u32 part, Vec3 acceleration, f32 inertia) {
    debugId = model->debugId;
    const std::span<const GrMatrix34> palette = model->GetPartMatrices(part);
    auto matrixOf = [&](u32 particle) -> const GrMatrix34& {
        ASSERT(particleMatrices[particle] < palette.size());
        return palette[particleMatrices[particle]];
    };
    ASSERT(!particleMatrices.empty() && particleMatrices.size() >= pinnedCount);
    const GrMatrix34 place = matrixOf(0);
    Level& now = Now();

    bool moved = false;
    if (!placed) {
        placed = moved = true;
        matrix = previousMatrix = place;
        scale = GrMatrixGetMaxScale(place);
        if (scale != 1)
            ScaleConstraints(scale);
        for (u32 i = 0; i < now.particleCount; ++i)
            now.current[i] = now.previous[i] = place.TransformPoint(now.previous[i]);
    }

    // One step is simulated, however long the frame took. For the rest of its way and turn the cloth is carried along.
    const f32 simulated = STEP / std::max(std::exchange(sinceStep, 0), STEP);
    auto origin = [](const GrMatrix34& m) { return Vec3{m.m[0][3], m.m[1][3], m.m[2][3]}; };
    const Vec3 way = (origin(place) - origin(matrix)) * simulated;
    moved |= Vec3Length(way) > JUMP || TurnCosine(place, matrix) < TURN_COSINE;
    const GrMatrix34 start = moved ? place : Between(matrix, place, 1 - simulated);
    GrMatrix34 back = matrix, carry;
    GrMatrixInvert(back);
    GrMatrixMultiply(carry, start, back);
    for (std::vector<Vec3>* state : {&now.current, &now.previous})
        for (Vec3& p : *state)
            p = origin(start) + carry.TransformVector(p - origin(matrix));
    if (moved)
        now.previous = now.current;
    previousMatrix = start;
    matrix = place;

    const f32 newScale = GrMatrixGetMaxScale(place);
    if (std::abs(newScale - scale) > TINY && newScale > TINY) {
        ScaleConstraints(newScale / scale);
        scale = newScale;
    }

    // The model's velocity drags at the cloth.
    if (!moved)
        acceleration = acceleration - way * (1 / (STEP * inertia));
    Integrate(acceleration);

    std::vector<Vec3> pinned(pinnedCount);
    for (u32 i = 0; i < pinnedCount; ++i)
        pinned[i] = matrixOf(i).TransformPoint(rest[i]);
    for (u32 pass = 0; pass < iterations; ++pass) {
        Relax();
        for (const Collider& collider : colliders)
            Collide(collider, GrModelGetMatrix(model, collider.matrix));
        std::copy(pinned.begin(), pinned.end(), now.current.begin());
    }
    if (moved)
        now.previous = now.current;               // a jump gives no speed
    UpdateBounds();
    UpdateNormals();
}

void CGrCloth::Integrate(const Vec3& acceleration) {
    Level& now = Now();
    const Vec3 push = acceleration * (STEP * STEP);
    for (u32 i = 0; i < now.particleCount; ++i)
        now.previous[i] = now.current[i] * 2 - now.previous[i] + push;
    now.current.swap(now.previous);
}

void CGrCloth::Relax() {
    Vec3* p = Now().current.data();
    for (const GrClothConstraint& c : Now().constraints) {
        const Vec3 d = p[c.second] - p[c.first];
        const f32 sum = Vec3LengthSq(d) + c.length * c.length;          // about twice length times distance
        const f32 stiffness = std::min(MathFastReciprocal(sum) * 2 * c.length, 1.0f);
        const f32 g = 0.5f * stiffness * (MathFastReciprocal(2 * c.length) * sum - c.length);
        p[c.first] = p[c.first] + d * g;
        p[c.second] = p[c.second] - d * g;
    }
}

void CGrCloth::Collide(const Collider& collider, const GrMatrix34& place) {
    const Vec3 centre = place.TransformPoint(collider.point);
    const f32 radius = GrMatrixGetMaxScale(place) * collider.radius;
    Vec3 axis;
    if (collider.kind != GrClothCollider::Sphere)
        axis = Vec3NormalizeFast(place.TransformVector(collider.direction));

    Level& now = Now();
    for (u32 i = pinnedCount; i < now.particleCount; ++i) {
        Vec3& p = now.current[i];
        const Vec3 offset = p - centre;
        const f32 height = Vec3Dot(offset, axis);
        switch (collider.kind) {
        case GrClothCollider::HalfCylinder: {
            const Vec3 aside = offset - axis * height;
            f32 squared = Vec3LengthSq(aside);
            if (height >= 0 && squared < radius * radius)
                p = centre + axis * height + aside * PushOut(squared, radius);
            break;
        }
        case GrClothCollider::Plane:
            if (height < 0)
                p = p - axis * height;
            break;
        case GrClothCollider::Sphere: {
            f32 squared = Vec3LengthSq(offset);
            if (squared < radius * radius)
                p = centre + offset * PushOut(squared, radius);
            break;
        }
        }
    }
}

void CGrCloth::UpdateBounds() {
    GrMatrix34 toModel = matrix;
    if (toModel.flags & GR_MATRIX_NON_UNIFORM)
        GrMatrixInvert(toModel);
    else
        GrMatrixInvertOrthogonal(toModel);
    constexpr f32 FAR = std::numeric_limits<f32>::infinity();
    Vec3 min{FAR, FAR, FAR}, max{-FAR, -FAR, -FAR};
    for (const Vec3& particle : Now().current) {
        const Vec3 p = toModel.TransformPoint(particle);
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    SetBounds(min, max);
}

void CGrCloth::UpdateNormals() {
    const Level& now = Now();
    normals.swap(previousNormals);
    std::fill(normals.begin(), normals.end(), Vec3{});
    size_t front = now.indices.size() / (flags & GR_CLOTH_DOUBLE_SIDED ? 2 : 1);
    for (size_t i = 0; i < front; i += 3) {
        const u16* corner = &now.indices[i];
        const Vec3& p0 = now.current[corner[0]];
        const Vec3 normal = Vec3Cross(now.current[corner[1]] - p0, now.current[corner[2]] - p0);
        for (int k = 0; k < 3; ++k)
            normals[corner[k]] = normals[corner[k]] + normal;
    }
    if (flags & GR_CLOTH_UNIT_NORMALS)
        for (Vec3& normal : normals)
            normal = UnitApproximately(normal);
    for (size_t i = 0; i < normals.size(); ++i)
        if (previousNormals[i] == Vec3{})         // it is new, and would be dark until the next step
            previousNormals[i] = normals[i];
}

void CGrCloth::OutputVertices(u32 vertexCount, void* vertices, FvfWord outWord, u32 indexCount, u16* outIndices,
                              const GrMatrix34* matrices, const GrMatrix34&, bool& preTransformed, u32) {
    ASSERT(outWord == word && vertexCount == GetVertexCount() && indexCount == GetIndexCount());
    preTransformed = true;
    const Level& now = Now();
    const u32 count = now.particleCount;

    // Drawing goes from the last state but one to the last while the next step comes nearer.
    const f32 t = 1 - untilStep / STEP;
    auto between = [t](const Vec3& from, const Vec3& to) { return from + (to - from) * t; };
    GrMatrix34 shown = Between(previousMatrix, matrix, t), toDrawn;
    GrMatrixInvert(shown);
    GrMatrixMultiply(toDrawn, matrices[particleMatrices.empty() ? 0 : particleMatrices[0]], shown);

    static std::vector<Vec3> positions, drawnNormals;
    positions.resize(count);
    drawnNormals.resize(count);
    for (u32 i = 0; i < count; ++i) {
        if (i < pinnedCount) {
            positions[i] = matrices[particleMatrices[i]].TransformPoint(rest[i]);
        } else {
            positions[i] = toDrawn.TransformPoint(between(now.previous[i], now.current[i]));
            if (!blendWeights.empty()) {
                const Vec3 skinned = matrices[particleMatrices[i]].TransformPoint(rest[i]);
                positions[i] = positions[i] + (skinned - positions[i]) * blendWeights[i - pinnedCount];
            }
        }
        drawnNormals[i] = toDrawn.TransformVector(level == 0 ? between(previousNormals[i], normals[i]) : normals[i]);
    }

    u8* out = Write(static_cast<u8*>(vertices), positions, drawnNormals, 1);
    if (flags & GR_CLOTH_DOUBLE_SIDED)
        Write(out, positions, drawnNormals, -1);
    std::copy(now.indices.begin(), now.indices.end(), outIndices);
}

u8* CGrCloth::Write(u8* out, const std::vector<Vec3>& positions, const std::vector<Vec3>& shown, f32 side) const {
    const size_t coordSize = texSetCount * sizeof(Vec2);
    for (size_t i = 0; i < positions.size(); ++i) {
        const Vec3 pair[2] = {positions[i], shown[i] * side};
        std::memcpy(out, pair, sizeof pair);
        std::memcpy(out + sizeof pair, &texCoords[i * texSetCount], coordSize);
        out += sizeof pair + coordSize;
    }
    return out;
}

CGrCloth* Get(HGrCloth handle) {
    return static_cast<CGrCloth*>(GrHandleDeref(GR_ID_DYNAMIC, handle));
}

}  // namespace

HGrCloth GrClothCreate(const GrClothDesc& desc) {
    ASSERT(PropIsInteractive());
    return HandleCreate<CGrGeometry>(new CGrCloth(desc), "HGrCloth", HandleKey("grgm"));
}

void GrClothSetConstraints(HGrCloth handle, u32 level, std::span<const GrClothConstraint> constraints) {
    CGrCloth* cloth = Get(handle);
    ASSERT(level < cloth->levelCount);
    Level& target = cloth->levels[level];
    target.constraints.assign(constraints.begin(), constraints.end());
    for (GrClothConstraint& each : target.constraints) {
        ASSERT(each.first < target.particleCount && each.second < target.particleCount);
        each.length = std::max(each.length * cloth->scale, SHORTEST);
    }
    std::sort(target.constraints.begin(), target.constraints.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : a.second < b.second;
    });
}

void GrClothAddCoarseLevel(HGrCloth handle, u32 particleCount, std::span<const u16> indices,
                           std::span<const GrClothRefine> refine) {
    CGrCloth* cloth = Get(handle);
    const u32 full = cloth->levels[0].particleCount;
    ASSERT(cloth->levelCount == 1 && particleCount >= cloth->pinnedCount && particleCount <= full);
    ASSERT(refine.size() == full - particleCount);
    for (const GrClothRefine& mix : refine)
        for (u16 particle : mix.particles)
            ASSERT(particle < particleCount);
    cloth->refine.assign(refine.begin(), refine.end());
    cloth->BuildLevel(cloth->levels[1], std::span(cloth->rest).first(particleCount), indices);
    cloth->levelCount = 2;
}

void GrClothAddCollider(HGrCloth handle, GrClothCollider kind, u32 matrix, const Vec3& point, const Vec3& direction,
                        f32 radius) {
    ASSERT(kind <= GrClothCollider::Sphere);
    Get(handle)->colliders.push_back({kind, matrix, point, direction, radius});
}

void GrClothSetBlendWeights(HGrCloth handle, std::span<const f32> weights) {
    CGrCloth* cloth = Get(handle);
    ASSERT(cloth->flags & GR_CLOTH_BLENDED && weights.size() == cloth->levels[0].particleCount - cloth->pinnedCount);
    cloth->blendWeights.assign(weights.begin(), weights.end());
}

void GrClothSetLevel(HGrCloth handle, u32 level) {
    Get(handle)->SetLevel(level);
}

void GrClothStep(HGrCloth handle, u32 iterations, f32 seconds, HGrModel model, u32 part, const Vec3& acceleration,
                 f32 inertia) {
    CGrCloth* cloth = Get(handle);
    if (!s_enabled || (seconds < TINY && cloth->placed))
        return;
    cloth->untilStep -= seconds;
    cloth->sinceStep += seconds;
    if (cloth->untilStep > 0)
        return;
    cloth->untilStep = std::max(cloth->untilStep + STEP, 0.0f);
    cloth->Step(iterations, GrModelGet(model), part, acceleration, inertia == 0 ? TINY : inertia);
}

void GrClothEnable(bool on) {
    s_enabled = on;
}
