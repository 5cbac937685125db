#include "Engine/AgentView/GrLightning.h"

#include "Base/rtl/Random.h"

namespace {

constexpr u32 MAX_ENDS = 32;
constexpr GrRange MINUS_1_TO_1 = {-1, 1};

struct Source : GrBoltEnd {
    f32 interval, pendingSeconds;
    u32 targets;
};
struct Bolt {
    Vec3 start, end;
    u32  source, target;
    f32  lifetime, age = 0, phase = 0;
    std::vector<Vec2> offsets;          // from the straight line, as fractions of its length; includes both ends
};

class CGrLightning final : public CGrEffect {
public:
    explicit CGrLightning(const GrLightningDesc& desc) : CGrEffect(desc.transformSlot), desc(desc) {}

    u32 GetVertexCount() const override { return u32(bolts.size()) * (desc.segments + 1) * 2; }
    u32 GetIndexCount() const override { return u32(bolts.size()) * desc.segments * 6; }
    void GenerateShape(Bolt& bolt) const;
    void AdvanceBolts(f32 seconds);
    void Spawn(u32 source, u32 targetMask);
    void SpawnDue(u32 source, f32 seconds, u32 targetMask);

    const GrLightningDesc desc;
    std::vector<Source> sources;
    std::vector<GrBoltEnd> targets;
    std::vector<Bolt> bolts;
    GrLifeTable<GrColor> colors{0xFFFFFFFF};
    f32 secondsSinceShaped = 0, textureOffset = 0;

private:
    void Displace(std::vector<Vec2>& offsets, u32 from, u32 to) const;
    Vertex* WriteBolt(Vertex* vertex, const Bolt& bolt, const GrMatrix34& world, const Vec3& cameraPosition) const;
    void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view,
                bool needsSorting) override;
};

CGrLightning& Get(HGrLightning handle) { return GrEffectGet<CGrLightning>(handle); }

// Returns a random point of one end of a bolt. `other` is the position of the other end.
Vec3 GetRandomPoint(const GrBoltEnd& end, const Vec3& other) {
    switch (end.shape) {
    case GrBoltShape::Ring: {
        const f32 angle = GrRange{0, TURN}.Random();
        return end.position + Vec3{std::cos(angle), std::sin(angle), 0} * end.radius.Random();
    }
    case GrBoltShape::Hemisphere: return end.position + RandomVectorInHemisphere(end.radius, other - end.position);
    default: return end.position + RandomVectorInRange(end.radius);
    }
}

// Moves the point in the middle of two others to a random position near their centre, and does the same in both halves.
void CGrLightning::Displace(std::vector<Vec2>& offsets, u32 from, u32 to) const {
    if (to - from < 2)
        return;
    const u32 middle = from + (to - from) / 2;
    const f32 maxOffset = desc.jaggedness * f32(to - from) / f32(desc.segments);
    offsets[middle] =
        (offsets[from] + offsets[to]) * 0.5f + Vec2{MINUS_1_TO_1.Random(), MINUS_1_TO_1.Random()} * maxOffset;
    Displace(offsets, from, middle);
    Displace(offsets, middle, to);
}

void CGrLightning::GenerateShape(Bolt& bolt) const {
    bolt.offsets.resize(desc.segments + 2);
    Displace(bolt.offsets, 0, desc.segments + 1);
    bolt.phase = RandomFloat();
}

// Removes the bolts that are over. From time to time, gives the others a new shape.
void CGrLightning::AdvanceBolts(f32 seconds) {
    for (Bolt& bolt : bolts)
        bolt.age += seconds;
    std::erase_if(bolts, [](const Bolt& bolt) { return bolt.age > bolt.lifetime; });
    secondsSinceShaped += seconds;
    if (secondsSinceShaped * desc.reshapeRate >= 1) {
        secondsSinceShaped = 0;
        textureOffset = MINUS_1_TO_1.Random();
        for (Bolt& bolt : bolts)
            GenerateShape(bolt);
    }
}

// Adds the bolts that a source has emitted in this time.
void CGrLightning::SpawnDue(u32 source, f32 seconds, u32 targetMask) {
    f32& pendingSeconds = sources[source].pendingSeconds;
    pendingSeconds += seconds;
    while (pendingSeconds > sources[source].interval) {
        Spawn(source, targetMask);
        pendingSeconds -= sources[source].interval;
    }
}

// Adds a bolt from a source to one of its targets, chosen at random.
void CGrLightning::Spawn(u32 source, u32 targetMask) {
    const bool isFull = (bolts.size() + 1) * (desc.segments + 1) * 2 > MAX_VERTICES;
    u32 candidates = targetMask & sources[source].targets;
    if (!candidates || isFull)
        return;
    for (u32 skipped = RandomU32() % u32(std::popcount(candidates)); skipped; --skipped)
        candidates &= candidates - 1;                   // clears the lowest bit
    const u32 target = MathLowBit(candidates);
    const GrBoltEnd &from = sources[source], &to = targets[target];
    GenerateShape(bolts.emplace_back(Bolt{GetRandomPoint(from, to.position), GetRandomPoint(to, from.position), source,
                                          target, desc.lifetime.Random()}));
}

// Returns a horizontal vector that is as long as `path`, and at a right angle to it. If the path is vertical, any
// horizontal direction will do.
Vec3 GetPerpendicular(const Vec3& path) {
    const f32 length = Vec3Length(path), horizontalLength = Vec2Length({path.x, path.y});
    if (horizontalLength > length / 1000)
        return Vec3{path.y, -path.x, 0} * (length / horizontalLength);
    return {length, 0, 0};
}

// Writes the triangles of a strip whose vertices begin at `first`, and returns the end of the written indices. Every
// second triangle of a strip has its corners in the opposite order.
u16* WriteStrip(u16* index, u32 first, u32 triangleCount) {
    for (u32 triangle = 0; triangle < triangleCount; ++triangle) {
        const bool isReversed = triangle % 2;
        *index++ = u16(first + triangle);
        *index++ = u16(first + triangle + (isReversed ? 1u : 2u));
        *index++ = u16(first + triangle + (isReversed ? 2u : 1u));
    }
    return index;
}

// Writes a bolt as a strip of triangles that faces the camera, and returns the end of the written vertices. The strip
// begins and ends with one vertex, and has two at each bend.
CGrEffect::Vertex* CGrLightning::WriteBolt(Vertex* vertex, const Bolt& bolt, const GrMatrix34& world,
                                           const Vec3& cameraPosition) const {
    const Vec3 start = world.TransformPoint(bolt.start), path = world.TransformPoint(bolt.end) - start;
    // The bends are moved away from the straight line in these two directions.
    const Vec3 side = GetPerpendicular(path), otherSide = Vec3Cross(Vec3Normalize(path), side);
    // At a right angle to the bolt and to the line of sight
    const Vec3 width = Vec3Normalize(Vec3Cross(cameraPosition - start, path)) * desc.halfWidth;

    const f32 phase = desc.hasOwnPhases ? bolt.phase : 0;
    const f32 textureStart = std::fmod(-bolt.age * desc.scrollRate, 1.0f) + textureOffset + phase;
    const f32 textureLength = Vec3Length(path) / desc.repeatLength;
    const GrColor color = colors.At(bolt.age);

    *vertex++ = {start, color, {textureStart, 0.5f}};
    for (u32 i = 1; i <= desc.segments; ++i) {
        const f32 fraction = f32(i) / f32(desc.segments + 1);
        const Vec3 centre = start + path * fraction + side * bolt.offsets[i].y + otherSide * bolt.offsets[i].x;
        const f32 u = textureStart + textureLength * fraction;
        *vertex++ = {centre + width, color, {u, 0}};
        *vertex++ = {centre - width, color, {u, 1}};
    }
    *vertex++ = {start + path, color, {textureStart + textureLength, 0.5f}};
    return vertex;
}

void CGrLightning::Output(Vertex* vertex, u16* index, const GrMatrix34& world, const GrMatrix34& view, bool) {
    GrMatrix34 camera = view;
    GrMatrixInvert(camera);
    const Vec3 cameraPosition = camera.TransformPoint({});
    for (const Bolt& bolt : bolts)
        vertex = WriteBolt(vertex, bolt, world, cameraPosition);

    const u32 verticesPerBolt = 2 * (desc.segments + 1);
    for (u32 i = 0; i < bolts.size(); ++i)
        index = WriteStrip(index, i * verticesPerBolt, 2 * desc.segments);
}

}  // namespace

HGrLightning GrLightningCreate(const GrLightningDesc& desc) {
    if (!desc.lifetime.IsValid() || desc.lifetime.max <= 0 || desc.segments == 0 ||
        desc.segments >= CGrEffect::MAX_VERTICES / 2 || desc.repeatLength == 0 ||
        !std::isfinite(desc.reshapeRate + desc.scrollRate + desc.repeatLength + desc.halfWidth + desc.jaggedness))
        return nullptr;
    return HandleCreate<CGrGeometry>(new CGrLightning(desc), "HGrLightning", HandleKey("grgm"));
}

bool GrLightningAddSource(HGrLightning handle, const GrBoltEnd& end, f32 interval, u32 targetMask) {
    constexpr f32 minInterval = 0.01f;
    std::vector<Source>& sources = Get(handle).sources;
    if (sources.size() == MAX_ENDS || !end.radius.IsValid() || !std::isfinite(interval))
        return false;
    interval = std::max(interval, minInterval);
    sources.push_back({end, interval, RandomFloat() * interval, targetMask});
    return true;
}

bool GrLightningAddTarget(HGrLightning handle, const GrBoltEnd& end) {
    std::vector<GrBoltEnd>& targets = Get(handle).targets;
    if (targets.size() == MAX_ENDS || !end.radius.IsValid())
        return false;
    targets.push_back(end);
    return true;
}

void GrLightningSetSource(HGrLightning handle, u32 source, const Vec3& position) {
    CGrLightning& lightning = Get(handle);
    ASSERT(source < lightning.sources.size());
    const Vec3 movement = position - std::exchange(lightning.sources[source].position, position);
    for (Bolt& bolt : lightning.bolts)
        if (bolt.source == source)
            bolt.start += movement;
}

void GrLightningSetTarget(HGrLightning handle, u32 target, const Vec3& position) {
    CGrLightning& lightning = Get(handle);
    ASSERT(target < lightning.targets.size());
    const Vec3 movement = position - std::exchange(lightning.targets[target].position, position);
    for (Bolt& bolt : lightning.bolts)
        if (bolt.target == target)
            bolt.end += movement;
}

void GrLightningSetColors(HGrLightning handle, std::span<const GrKey<GrColor>> keys) {
    constexpr u32 maxEntries = 16;
    Get(handle).colors.Set(keys, Get(handle).desc.lifetime.max, maxEntries);
}

static void UpdateBounds(CGrLightning& lightning) {
    IAgentView::Box box;
    for (const Bolt& bolt : lightning.bolts) {
        box.Add(bolt.start);
        box.Add(bolt.end);
    }
    if (box.IsEmpty())
        lightning.ClearBounds();
    else
        lightning.SetBounds(box.min, box.max);
}

// Moves the bolts, and lets the sources in `sourceMask` emit new ones to the targets in `targetMask`.
bool GrLightningUpdate(HGrLightning handle, u32 sourceMask, f32 seconds, u32 targetMask) {
    CGrLightning& lightning = Get(handle);
    seconds = std::min(seconds, 1.0f);
    lightning.AdvanceBolts(seconds);
    const u32 existingTargets = u32((u64(1) << lightning.targets.size()) - 1);      // 64 bits, as there can be 32
    for (u32 i = 0; i < lightning.sources.size(); ++i) {
        if (sourceMask >> i & 1)
            lightning.SpawnDue(i, seconds, targetMask & existingTargets);
    }
    UpdateBounds(lightning);
    return !lightning.bolts.empty();
}
