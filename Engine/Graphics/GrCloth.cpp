#include "Engine/Graphics/GrCloth.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDynInt.h"
#include "Engine/Graphics/GrModelInt.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace {

constexpr f32 STEP = 1.0f / 30;
constexpr f32 TINY = 1e-8f;
constexpr f32 MAX_MOVEMENT = 20, MIN_TURN_COSINE = 0.5f;  // more in one step is a jump: no one runs 600 units a second
constexpr f32 MIN_CONSTRAINT_LENGTH = 1e-6f;      // avoids divisions by 0

bool s_isEnabled = true;

struct Collider {
    GrClothCollider kind;
    u32  matrix;
    Vec3 point, direction;
    f32  radius;
};

struct Level {
    u32 particleCount = 0;
    std::vector<Vec3> positions, previousPositions;       // in the world
    std::vector<u16>  indices;                            // triangles of the front, then those of the back
    std::vector<GrClothConstraint> constraints;
};

// Returns the factor by which to multiply a particle's offset from an axis or a centre, so that its distance becomes
// `radius`. The current distance is approximated, which is accurate near the radius and avoids a square root.
f32 GetPushOutFactor(f32 distanceSquared, f32 radius) {
    return radius / ((distanceSquared + radius * radius) / (2 * radius) + TINY);
}

// Returns the cosine of the angle between two rotations.
f32 GetTurnCosine(const GrMatrix34& a, const GrMatrix34& b) {
    f32 sum = 0, lengthsA = 0, lengthsB = 0;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 3; ++column) {
            sum += a.m[row][column] * b.m[row][column];
            lengthsA += a.m[row][column] * a.m[row][column];
            lengthsB += b.m[row][column] * b.m[row][column];
        }
    return (3 * sum / std::sqrt(lengthsA * lengthsB) - 1) / 2;
}

// Returns a matrix between two others. A fraction of 0 returns the first one.
GrMatrix34 Interpolate(const GrMatrix34& from, const GrMatrix34& to, f32 fraction) {
    GrMatrix34 result = from;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 4; ++column)
            result.m[row][column] += (to.m[row][column] - from.m[row][column]) * fraction;
    result.flags |= to.flags;
    return result;
}

Vec3 GetOrigin(const GrMatrix34& m) {
    return {m.m[0][3], m.m[1][3], m.m[2][3]};
}

// Normalizes a vector with a fast approximation of the inverse square root.
Vec3 NormalizeApproximately(const Vec3& v) {
    f32 squared = Vec3LengthSq(v);
    f32 inverseLength = std::bit_cast<f32>((0xBE800000 - std::bit_cast<u32>(squared)) >> 1);
    return v * (inverseLength * (1.47f - 0.47f * squared * inverseLength * inverseLength));
}

class CGrCloth final : public CGrDynamicGeometry {
public:
    explicit CGrCloth(const GrClothDesc& desc);

    u32 GetDebugId() const override { return debugId; }
    FvfWord GetVertexFormat() const override { return format; }
    u32 GetVertexCount() const override {
        return s_isEnabled ? CurrentLevel().particleCount * (flags & GR_CLOTH_DOUBLE_SIDED ? 2 : 1) : 0;
    }
    u32 GetIndexCount() const override { return s_isEnabled ? u32(CurrentLevel().indices.size()) : 0; }
    void OutputVertices(u32 vertexCount, void* vertices, FvfWord outputFormat, u32 indexCount, u16* outIndices,
                        const GrMatrix34* matrices, const GrMatrix34&, bool& preTransformed, u32) override;

    Level& CurrentLevel() { return levels[levelIndex]; }
    const Level& CurrentLevel() const { return levels[levelIndex]; }
    void BuildLevel(Level& level, std::span<const Vec3> positions, std::span<const u16> indices);
    void SetLevel(u32 newLevelIndex);
    void SimulateStep(u32 iterations, CGrModel* model, u32 part, Vec3 acceleration, f32 inertia);

    const u32 flags;
    const u32 texSetCount;
    const FvfWord format;
    const u32 pinnedCount;
    u32  debugId = 0;
    bool isPlaced = false;                        // set by the first step, which moves the cloth into the world
    u32  levelIndex = 0, levelCount = 1;
    Level levels[2];
    f32  timeToNextStep = 0, timeSinceStep = 0;   // seconds
    f32  scale = 1;                               // of the model; already included in the lengths of the constraints
    GrMatrix34 matrix, previousMatrix;            // of the model in the last two steps
    std::vector<Vec3> normals, previousNormals;
    std::vector<Vec3> restPositions;              // relative to the model
    std::vector<Vec2> texCoords;
    std::vector<u32>  particleMatrices;
    std::vector<f32>  blendWeights;
    std::vector<GrClothRefine> refinements;
    std::vector<Collider> colliders;

private:
    void ScaleConstraints(f32 factor);
    void UpdateScale(const GrMatrix34& modelMatrix);
    void PlaceInWorld(const GrMatrix34& modelMatrix);
    void MoveRigidly(const GrMatrix34& from, const GrMatrix34& to);
    std::optional<Vec3> FollowModel(const GrMatrix34& newMatrix);
    void Integrate(const Vec3& acceleration);
    void SatisfyConstraints(u32 iterations, CGrModel* model, const std::vector<Vec3>& pinnedPositions);
    void ApplyConstraints();
    void ResolveCollisions(const Collider& collider, const GrMatrix34& matrix);
    void UpdateBounds();
    void UpdateNormals();
    u8* WriteVertices(u8* out, const std::vector<Vec3>& positions, const std::vector<Vec3>& drawnNormals,
                      f32 side) const;
};

CGrCloth::CGrCloth(const GrClothDesc& desc)
    : CGrDynamicGeometry(
          u32(desc.groupMatrixCounts.size()), desc.groupMatrixCounts.empty() ? nullptr : desc.groupMatrixCounts.data(),
          u32(desc.groupMatrices.size()), desc.groupMatrices.empty() ? nullptr : desc.groupMatrices.data()),
      flags(desc.flags), texSetCount(desc.texSetCount),
      format(GR_FVF_POSITION | GR_FVF_NORMAL | GrFvfTexSets(desc.texSetCount)), pinnedCount(desc.pinnedCount) {
    ASSERT(texSetCount >= 1 && texSetCount <= 4 && pinnedCount <= desc.vertexCount);
    GrMatrixIdentity(matrix);
    GrMatrixIdentity(previousMatrix);

    restPositions.resize(desc.vertexCount);
    texCoords.resize(size_t(desc.vertexCount) * texSetCount);
    auto* source = static_cast<const u8*>(desc.vertices);
    for (u32 i = 0; i < desc.vertexCount; ++i) {
        std::memcpy(&restPositions[i], source, sizeof(Vec3));
        std::memcpy(&texCoords[size_t(i) * texSetCount], source + sizeof(Vec3), texSetCount * sizeof(Vec2));
        source += sizeof(Vec3) + texSetCount * sizeof(Vec2);
    }
    particleMatrices.resize(flags & GR_CLOTH_BLENDED ? desc.vertexCount : pinnedCount);
    if (desc.matrices)
        std::copy_n(desc.matrices, particleMatrices.size(), particleMatrices.begin());
    normals.resize(desc.vertexCount);
    previousNormals.resize(desc.vertexCount);
    BuildLevel(levels[0], restPositions, desc.indices);
}

// Sets the rest positions of the particles, and the triangles. A double-sided cloth has a second set of vertices for
// its back.
void CGrCloth::BuildLevel(Level& level, std::span<const Vec3> positions, std::span<const u16> indices) {
    ASSERT(indices.size() % 3 == 0);
    const u32 count = u32(positions.size());
    ASSERT(std::all_of(indices.begin(), indices.end(), [&](u16 index) { return index < count; }));
    level.particleCount = count;
    level.positions.assign(positions.begin(), positions.end());
    level.previousPositions = level.positions;
    level.indices.assign(indices.begin(), indices.end());
    if (flags & GR_CLOTH_DOUBLE_SIDED)
        for (size_t i = 0; i < indices.size(); i += 3)
            for (size_t corner : {2, 1, 0})
                level.indices.push_back(u16(indices[i + corner] + count));
}

// Changes to another level without moving the cloth. Particles that only the new level has are calculated from the
// others.
void CGrCloth::SetLevel(u32 newLevelIndex) {
    newLevelIndex = std::min(newLevelIndex, levelCount - 1);
    if (newLevelIndex == levelIndex)
        return;
    const Level& oldLevel = levels[levelIndex];
    Level& newLevel = levels[newLevelIndex];
    timeToNextStep = 0;
    u32 sharedCount = std::min(oldLevel.particleCount, newLevel.particleCount);
    std::copy_n(oldLevel.positions.begin(), sharedCount, newLevel.positions.begin());
    std::copy_n(oldLevel.previousPositions.begin(), sharedCount, newLevel.previousPositions.begin());
    for (u32 i = sharedCount; i < newLevel.particleCount; ++i) {
        const GrClothRefine& refinement = refinements[i - sharedCount];
        Vec3 position;
        for (int k = 0; k < 3; ++k)
            position = position + oldLevel.positions[refinement.particles[k]] * refinement.weights[k];
        newLevel.positions[i] = newLevel.previousPositions[i] = position;
    }
    normals.resize(newLevel.particleCount);
    previousNormals.resize(newLevel.particleCount);
    levelIndex = newLevelIndex;
    UpdateNormals();                              // the cloth may be drawn before the next step
}

void CGrCloth::ScaleConstraints(f32 factor) {
    for (Level& level : levels)
        for (GrClothConstraint& constraint : level.constraints)
            constraint.length *= factor;
}

// Adapts the lengths of the constraints when the model changes its scale.
void CGrCloth::UpdateScale(const GrMatrix34& modelMatrix) {
    const f32 newScale = GrMatrixGetMaxScale(modelMatrix);
    if (std::abs(newScale - scale) > TINY && newScale > TINY) {
        ScaleConstraints(newScale / scale);
        scale = newScale;
    }
}

// Moves the particles from the model's space to the world.
void CGrCloth::PlaceInWorld(const GrMatrix34& modelMatrix) {
    matrix = previousMatrix = modelMatrix;
    scale = GrMatrixGetMaxScale(modelMatrix);
    if (scale != 1)
        ScaleConstraints(scale);
    Level& level = CurrentLevel();
    for (u32 i = 0; i < level.particleCount; ++i)
        level.positions[i] = level.previousPositions[i] = modelMatrix.TransformPoint(level.previousPositions[i]);
    isPlaced = true;
}

// Moves all particles rigidly, as if the cloth were attached to a model that moves from `from` to `to`.
void CGrCloth::MoveRigidly(const GrMatrix34& from, const GrMatrix34& to) {
    GrMatrix34 inverse = from, movement;
    GrMatrixInvert(inverse);
    GrMatrixMultiply(movement, to, inverse);
    for (std::vector<Vec3>* positions : {&CurrentLevel().positions, &CurrentLevel().previousPositions})
        for (Vec3& position : *positions)
            position = GetOrigin(to) + movement.TransformVector(position - GetOrigin(from));
}

// Simulation only covers one step, however much time has passed. For the remaining time, this moves the cloth rigidly
// with its model. Returns the model's movement during the simulated step, or nothing if the model has jumped: then the
// cloth has followed it all the way.
std::optional<Vec3> CGrCloth::FollowModel(const GrMatrix34& newMatrix) {
    const bool isFirstStep = !isPlaced;
    if (isFirstStep)
        PlaceInWorld(newMatrix);
    const f32 simulatedFraction = STEP / std::max(timeSinceStep, STEP);
    timeSinceStep = 0;
    const Vec3 movement = (GetOrigin(newMatrix) - GetOrigin(matrix)) * simulatedFraction;
    const bool hasJumped =
        isFirstStep || Vec3Length(movement) > MAX_MOVEMENT || GetTurnCosine(newMatrix, matrix) < MIN_TURN_COSINE;
    const GrMatrix34 stepStart = hasJumped ? newMatrix : Interpolate(matrix, newMatrix, 1 - simulatedFraction);
    MoveRigidly(matrix, stepStart);
    previousMatrix = stepStart;
    matrix = newMatrix;
    return hasJumped ? std::nullopt : std::optional(movement);
}

void CGrCloth::SimulateStep(u32 iterations, CGrModel* model, u32 part, Vec3 acceleration, f32 inertia) {
    debugId = model->debugId;
    const std::span<const GrMatrix34> partMatrices = model->GetPartMatrices(part);
    auto getMatrix = [&](u32 particle) -> const GrMatrix34& {
        ASSERT(particleMatrices[particle] < partMatrices.size());
        return partMatrices[particleMatrices[particle]];
    };
    ASSERT(!particleMatrices.empty() && particleMatrices.size() >= pinnedCount);
    const GrMatrix34 newMatrix = getMatrix(0);
    const std::optional<Vec3> movement = FollowModel(newMatrix);
    Level& level = CurrentLevel();
    if (!movement)
        level.previousPositions = level.positions;              // no velocity
    UpdateScale(newMatrix);

    // The model's velocity drags at the cloth.
    if (movement)
        acceleration = acceleration - *movement * (1 / (STEP * inertia));
    Integrate(acceleration);

    std::vector<Vec3> pinnedPositions(pinnedCount);
    for (u32 i = 0; i < pinnedCount; ++i)
        pinnedPositions[i] = getMatrix(i).TransformPoint(restPositions[i]);
    SatisfyConstraints(iterations, model, pinnedPositions);
    // After a jump, the constraints and collisions may have moved particles a long way. Don't let this become a
    // velocity.
    if (!movement)
        level.previousPositions = level.positions;
    UpdateBounds();
    UpdateNormals();
}

// Verlet integration: the velocity is the difference between the last two positions.
void CGrCloth::Integrate(const Vec3& acceleration) {
    Level& level = CurrentLevel();
    const Vec3 change = acceleration * (STEP * STEP);
    for (u32 i = 0; i < level.particleCount; ++i)
        level.previousPositions[i] = level.positions[i] * 2 - level.previousPositions[i] + change;
    level.positions.swap(level.previousPositions);
}

// Moves the particles to positions that satisfy all constraints. Each iteration brings them closer to such positions.
void CGrCloth::SatisfyConstraints(u32 iterations, CGrModel* model, const std::vector<Vec3>& pinnedPositions) {
    for (u32 iteration = 0; iteration < iterations; ++iteration) {
        ApplyConstraints();
        for (const Collider& collider : colliders)
            ResolveCollisions(collider, GrModelGetMatrix(model, collider.matrix));
        std::copy(pinnedPositions.begin(), pinnedPositions.end(), CurrentLevel().positions.begin());
    }
}

// Moves the two particles of each constraint closer together or farther apart, until their distance is almost the
// constraint's length. An approximation that is accurate near this length avoids a square root.
void CGrCloth::ApplyConstraints() {
    Vec3* positions = CurrentLevel().positions.data();
    for (const GrClothConstraint& constraint : CurrentLevel().constraints) {
        const f32 length = constraint.length;
        Vec3 &first = positions[constraint.first], &second = positions[constraint.second];
        const Vec3 offset = second - first;
        const f32 sum = Vec3LengthSq(offset) + length * length;       // about 2 * length * distance
        // Particles that are less than a unit apart get a smaller correction, so that they don't jump apart.
        const f32 inverseDistance = std::min(MathFastReciprocal(sum) * 2 * length, 1.0f);
        const f32 distance = MathFastReciprocal(2 * length) * sum;
        const f32 correction = 0.5f * inverseDistance * (distance - length);          // half for each particle
        first = first + offset * correction;
        second = second - offset * correction;
    }
}

// Moves the particles that are inside a collider to its surface.
void CGrCloth::ResolveCollisions(const Collider& collider, const GrMatrix34& colliderMatrix) {
    const Vec3 centre = colliderMatrix.TransformPoint(collider.point);
    const f32 radius = GrMatrixGetMaxScale(colliderMatrix) * collider.radius;
    Vec3 axis;
    if (collider.kind != GrClothCollider::Sphere)
        axis = Vec3NormalizeFast(colliderMatrix.TransformVector(collider.direction));

    Level& level = CurrentLevel();
    for (u32 i = pinnedCount; i < level.particleCount; ++i) {
        Vec3& position = level.positions[i];
        const Vec3 offset = position - centre;
        const f32 height = Vec3Dot(offset, axis);             // not for spheres, which have no axis
        switch (collider.kind) {
        case GrClothCollider::HalfCylinder: {
            const Vec3 fromAxis = offset - axis * height;
            f32 distanceSquared = Vec3LengthSq(fromAxis);
            if (height >= 0 && distanceSquared < radius * radius)
                position = centre + axis * height + fromAxis * GetPushOutFactor(distanceSquared, radius);
            break;
        }
        case GrClothCollider::Plane:
            if (height < 0)
                position = position - axis * height;
            break;
        case GrClothCollider::Sphere: {
            f32 distanceSquared = Vec3LengthSq(offset);
            if (distanceSquared < radius * radius)
                position = centre + offset * GetPushOutFactor(distanceSquared, radius);
            break;
        }
        }
    }
}

// Calculates the bounds in the model's space.
void CGrCloth::UpdateBounds() {
    GrMatrix34 toModel = matrix;
    if (toModel.flags & GR_MATRIX_NON_UNIFORM)
        GrMatrixInvert(toModel);
    else
        GrMatrixInvertOrthogonal(toModel);
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    Vec3 min{infinity, infinity, infinity}, max{-infinity, -infinity, -infinity};
    for (const Vec3& position : CurrentLevel().positions) {
        const Vec3 p = toModel.TransformPoint(position);
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    SetBounds(min, max);
}

// Calculates the normal of each particle from its triangles.
void CGrCloth::UpdateNormals() {
    const Level& level = CurrentLevel();
    normals.swap(previousNormals);
    std::fill(normals.begin(), normals.end(), Vec3{});
    size_t frontIndexCount = level.indices.size() / (flags & GR_CLOTH_DOUBLE_SIDED ? 2 : 1);
    for (size_t i = 0; i < frontIndexCount; i += 3) {
        const u16* corner = &level.indices[i];
        const Vec3& p0 = level.positions[corner[0]];
        const Vec3 normal = Vec3Cross(level.positions[corner[1]] - p0, level.positions[corner[2]] - p0);
        for (int k = 0; k < 3; ++k)
            normals[corner[k]] = normals[corner[k]] + normal;
    }
    if (flags & GR_CLOTH_UNIT_NORMALS)
        for (Vec3& normal : normals)
            normal = NormalizeApproximately(normal);
    // The cloth is drawn with a mixture of the previous and the current normals. Particles without a previous normal
    // would therefore be dark until the next step.
    for (size_t i = 0; i < normals.size(); ++i)
        if (previousNormals[i] == Vec3{})
            previousNormals[i] = normals[i];
}

void CGrCloth::OutputVertices(u32 vertexCount, void* vertices, FvfWord outputFormat, u32 indexCount, u16* outIndices,
                              const GrMatrix34* matrices, const GrMatrix34&, bool& preTransformed, u32) {
    ASSERT(outputFormat == format && vertexCount == GetVertexCount() && indexCount == GetIndexCount());
    preTransformed = true;
    const Level& level = CurrentLevel();
    const u32 count = level.particleCount;

    // Until the next step, the drawn cloth moves from the previous state to the current one.
    const f32 fraction = 1 - timeToNextStep / STEP;
    auto interpolate = [fraction](const Vec3& from, const Vec3& to) { return from + (to - from) * fraction; };
    GrMatrix34 fromWorld = Interpolate(previousMatrix, matrix, fraction), toDrawnModel;
    GrMatrixInvert(fromWorld);
    GrMatrixMultiply(toDrawnModel, matrices[particleMatrices.empty() ? 0 : particleMatrices[0]], fromWorld);

    static std::vector<Vec3> drawnPositions, drawnNormals;
    drawnPositions.resize(count);
    drawnNormals.resize(count);
    for (u32 i = 0; i < count; ++i) {
        Vec3& position = drawnPositions[i];
        if (i < pinnedCount) {                    // attached to the model
            position = matrices[particleMatrices[i]].TransformPoint(restPositions[i]);
        } else {
            position = toDrawnModel.TransformPoint(interpolate(level.previousPositions[i], level.positions[i]));
            if (!blendWeights.empty()) {
                const Vec3 skinned = matrices[particleMatrices[i]].TransformPoint(restPositions[i]);
                position = position + (skinned - position) * blendWeights[i - pinnedCount];
            }
        }
        const Vec3 normal = levelIndex == 0 ? interpolate(previousNormals[i], normals[i]) : normals[i];
        drawnNormals[i] = toDrawnModel.TransformVector(normal);
    }

    u8* backVertices = WriteVertices(static_cast<u8*>(vertices), drawnPositions, drawnNormals, 1);
    if (flags & GR_CLOTH_DOUBLE_SIDED)
        WriteVertices(backVertices, drawnPositions, drawnNormals, -1);
    std::copy(level.indices.begin(), level.indices.end(), outIndices);
}

// Writes the vertices of one side of the cloth. Returns the address after them.
u8* CGrCloth::WriteVertices(u8* out, const std::vector<Vec3>& positions, const std::vector<Vec3>& drawnNormals,
                            f32 side) const {
    const size_t texCoordSize = texSetCount * sizeof(Vec2);
    for (size_t i = 0; i < positions.size(); ++i) {
        const Vec3 vertex[2] = {positions[i], drawnNormals[i] * side};
        std::memcpy(out, vertex, sizeof vertex);
        std::memcpy(out + sizeof vertex, &texCoords[i * texSetCount], texCoordSize);
        out += sizeof vertex + texCoordSize;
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
    for (GrClothConstraint& constraint : target.constraints) {
        ASSERT(constraint.first < target.particleCount && constraint.second < target.particleCount);
        constraint.length = std::max(constraint.length * cloth->scale, MIN_CONSTRAINT_LENGTH);
    }
    // The movement of the cloth depends on the order of its constraints. Sort them, so that the caller's order has no
    // effect and successive constraints use neighbouring particles.
    std::sort(target.constraints.begin(), target.constraints.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : a.second < b.second;
    });
}

void GrClothAddCoarseLevel(HGrCloth handle, u32 particleCount, std::span<const u16> indices,
                           std::span<const GrClothRefine> refinements) {
    CGrCloth* cloth = Get(handle);
    const u32 fullCount = cloth->levels[0].particleCount;
    ASSERT(cloth->levelCount == 1 && particleCount >= cloth->pinnedCount && particleCount <= fullCount);
    ASSERT(refinements.size() == fullCount - particleCount);
    for (const GrClothRefine& refinement : refinements)
        for (u16 particle : refinement.particles)
            ASSERT(particle < particleCount);
    cloth->refinements.assign(refinements.begin(), refinements.end());
    cloth->BuildLevel(cloth->levels[1], std::span(cloth->restPositions).first(particleCount), indices);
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
    if (!s_isEnabled || (seconds < TINY && cloth->isPlaced))
        return;
    cloth->timeToNextStep -= seconds;
    cloth->timeSinceStep += seconds;
    if (cloth->timeToNextStep > 0)
        return;
    cloth->timeToNextStep = std::max(cloth->timeToNextStep + STEP, 0.0f);
    cloth->SimulateStep(iterations, GrModelGet(model), part, acceleration, inertia == 0 ? TINY : inertia);
}

void GrClothEnable(bool isEnabled) {
    s_isEnabled = isEnabled;
}
