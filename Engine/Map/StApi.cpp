#include "Engine/Map/StApi.h"
#include "Engine/Services/MsChunk.h"

#include <unordered_set>

// The Sight chunk: u32 0x53474854, u32 2, then these parts:
//     0    nodes {u32 low, high child    f32 split    u32 count, then u32 blockers}
//     1    blockers {u32 shape    f32 transform into the shape's space[3][4]    u32 key, or -1}
//     2    shapes {u32 count, then u32 solids}, solids {u32 flags    u32 count, then f32 planes[4]}
//     255  end
// Children, shapes and solids are offsets in their part. The root splits along x, its children along y.

namespace {

constexpr u32 SIGNATURE = 0x53474854, VERSION = 2;
constexpr u8  TAG_TREE = 0, TAG_BLOCKERS = 1, TAG_SHAPES = 2, TAG_END = 255;
constexpr u32 NO_KEY = 0xFFFFFFFF;
constexpr u32 MAX_DEPTH = 64;

enum SolidFlags : u32 { ONLY_IN_STATE_1 = 0x1, ONLY_IN_STATE_2 = 0x2, ALL_MASKS = SIGHT_CAMERA | SIGHT_SOUND };

MsReader ReaderAt(std::span<const u8> blob, u64 offset) {
    return MsReader(blob.subspan(size_t(std::min<u64>(offset, blob.size()))));
}

f32 GetDistance(const Plane& plane, const Vec3& point) { return Vec3Dot(plane.normal, point) + plane.distance; }

// The part of a segment that is behind all planes so far, from `enter` to `leave`. 0 is the start of the segment, and 1
// its end.
struct ClippedSegment {
    static constexpr f32 NOT_ENTERED = -1;
    f32  enter = NOT_ENTERED, leave = 1;
    bool startsOutside = false, endsOutside = false;            // in front of at least one plane, so outside the solid

    // Removes the part in front of a plane. The arguments are the distances of the segment's ends from the plane, which
    // are positive in front of it. Returns false if the whole segment is in front of the plane.
    bool Clip(f32 startDistance, f32 endDistance, bool isSphere) {
        constexpr f32 tiny = 1e-8f;
        const bool isStartOutside = startDistance > 0, isEndOutside = endDistance > 0;
        if (isStartOutside && isEndOutside)
            return false;
        startsOutside |= isStartOutside;
        endsOutside |= isEndOutside;

        const bool isCompletelyBehind = startDistance < 0 && endDistance < 0;
        if (isCompletelyBehind)
            return true;
        const bool movesOut = startDistance <= endDistance;
        if (!movesOut)
            enter = std::max(enter, (startDistance - tiny) / (startDistance - endDistance));
        else if (!isSphere)                       // a sphere only stops at planes that it moves towards
            leave = std::min(leave, (startDistance + tiny) / (startDistance - endDistance));
        return true;
    }
};

// Returns where the segment enters the solid, from 0 at its start to 1 at its end, or 1 if it doesn't enter it. The
// solid is the space behind all of its planes. A segment with a radius is a moving sphere.
f32 EnterSolid(const std::vector<Plane>& planes, const Vec3& from, const Vec3& to, f32 radius) {
    ClippedSegment part;
    for (const Plane& plane : planes)
        if (!part.Clip(GetDistance(plane, from) - radius, GetDistance(plane, to) - radius, radius != 0))
            return 1;
    // A sphere that touches the solid at the start is blocked immediately. A segment that starts inside isn't blocked:
    // a camera or a sound inside an object would otherwise reach nothing.
    if (!part.startsOutside)
        return radius > 0 ? 0 : 1;
    // A segment that ends inside has entered the solid, whatever rounding errors do to `enter` and `leave`.
    const bool missesSolid = part.enter >= part.leave && part.endsOutside;
    // The segment starts in front of a plane and ends behind it, which normally sets `enter`. If it hasn't, the segment
    // is too short to count.
    const bool hardlyMoves = part.enter <= ClippedSegment::NOT_ENTERED;
    if (missesSolid || hardlyMoves)
        return 1;
    return std::max(part.enter, 0.0f);
}

} // namespace

// Reads a node, and the offsets of its children, which are 0 if there are none. Returns false if the node is corrupt.
bool Sight::ReadNode(MsReader reader, Node& node, u32 (&children)[2]) const {
    for (u32& child : children)
        child = reader.Get<u32>();
    node.split = reader.Get<f32>();
    node.blockers = reader.GetMany<u32>(reader.Get<u32>());
    return !reader.HasFailed() && std::isfinite(node.split) &&
           std::ranges::all_of(node.blockers, [&](u32 blocker) { return blocker < m_blockers.size(); });
}

// Reads the nodes level by level, beginning with the root. Returns false if they aren't a tree.
bool Sight::ReadTree(std::span<const u8> blob) {
    if (blob.empty())
        return true;
    struct NodeRef { u32 offset, depth; };
    std::vector<NodeRef> nodes = {{0, 0}};        // in the order of their indices
    std::unordered_set<u32> childOffsets;
    for (size_t i = 0; i < nodes.size(); ++i) {
        Node node;
        u32 children[2];
        if (!ReadNode(ReaderAt(blob, nodes[i].offset), node, children) || nodes[i].depth > MAX_DEPTH)
            return false;
        for (u32 side = 0; side < 2; ++side) {
            if (!children[side])
                continue;
            // A child comes after its parent in the file, and has only one parent.
            if (children[side] <= nodes[i].offset || !childOffsets.insert(children[side]).second)
                return false;
            u32& childIndex = side == 0 ? node.low : node.high;
            childIndex = u32(nodes.size());
            nodes.push_back({children[side], nodes[i].depth + 1});
        }
        m_nodes.push_back(std::move(node));
    }
    return true;
}

// Reads the shape at this offset, which consists of solids. Returns false if it is corrupt.
bool Sight::ReadShape(std::span<const u8> shapes, u32 offset) {
    MsReader reader = ReaderAt(shapes, offset);
    std::vector<Solid> solids;
    for (const u32 solidOffset : reader.GetMany<u32>(reader.Get<u32>())) {
        MsReader solid = ReaderAt(shapes, solidOffset);
        const u32 flags = solid.Get<u32>();
        solids.push_back({flags, solid.GetMany<Plane>(solid.Get<u32>())});
        if (solid.HasFailed())
            return false;
    }
    m_shapes.push_back(std::move(solids));
    return !reader.HasFailed();
}

// Reads the blockers and their shapes. Many blockers have the same shape, which is only read once.
bool Sight::ReadBlockers(std::span<const u8> blob, std::span<const u8> shapes) {
    constexpr size_t recordSize = 56;
    if (blob.size() % recordSize)
        return false;
    MsReader reader(blob);
    while (reader.BytesLeft()) {
        Blocker& blocker = m_blockers.emplace_back();
        const u32 offset = reader.Get<u32>();
        const auto [shape, isNew] = m_shapeIndices.try_emplace(offset, u32(m_shapes.size()));
        if (isNew && !ReadShape(shapes, offset))
            return false;
        blocker.shape = shape->second;
        for (f32 (&row)[4] : blocker.toLocal)
            for (f32& value : row)
                value = reader.Get<f32>();
        blocker.key = reader.Get<u32>();
    }
    return true;
}

bool Sight::Import(std::span<const u8> data) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION)
        return false;
    std::span<const u8> parts[3];
    for (const u8 tag : {TAG_TREE, TAG_BLOCKERS, TAG_SHAPES}) {
        u32 length;
        if (!MsChunkExpectTag(MAP_BLOATED, reader, tag, &length))
            return false;
        parts[tag] = reader.Take(length);
    }
    return MsChunkExpectTag(MAP_BLOATED, reader, TAG_END) && ReadBlockers(parts[TAG_BLOCKERS], parts[TAG_SHAPES]) &&
           ReadTree(parts[TAG_TREE]);
}

void Sight::SetKeyState(u32 key, u32 state) {
    if (key != NO_KEY)
        for (Blocker& blocker : m_blockers)
            if (blocker.key == key)
                blocker.state = state;
}

Vec3 Sight::Blocker::ToLocal(const Vec3& point) const {
    const f32(&m)[3][4] = toLocal;
    const auto row = [&](u32 i) { return m[i][0] * point.x + m[i][1] * point.y + m[i][2] * point.z + m[i][3]; };
    return {row(0), row(1), row(2)};
}

// Tests the solids of a blocker. Some solids only exist in one of the blocker's states: those of a gate, for example,
// only exist while it is closed.
void Sight::Test(Blocker& blocker, Query& query) const {
    const Vec3 from = blocker.ToLocal(query.from), to = blocker.ToLocal(query.to);
    for (const Solid& solid : m_shapes[blocker.shape]) {
        const bool isMissing = (solid.flags & ONLY_IN_STATE_1 && blocker.state != 1) ||
                               (solid.flags & ONLY_IN_STATE_2 && blocker.state != 2);
        const bool isSelected = solid.flags & query.mask & ALL_MASKS;
        if (isSelected && !isMissing)
            query.nearest = std::min(query.nearest, EnterSolid(solid.planes, from, to, query.radius));
    }
}

void Sight::TestBlockers(const Node& node, Query& query) {
    for (const u32 index : node.blockers) {
        Blocker& blocker = m_blockers[index];
        const bool isTested = blocker.query == m_query;         // in another node
        if (isTested)
            continue;
        blocker.query = m_query;
        Test(blocker, query);
    }
}

// Cuts a segment at a node's split. `fromSide` and `toSide` are the distances of its ends from the split, which are
// positive on the high side. A segment that doesn't cross the split isn't cut: both parts are the whole segment.
Sight::SplitSegment Sight::CutSegment(const Segment& segment, f32 fromSide, f32 toSide) {
    const bool crossesSplit = (fromSide > 0) != (toSide > 0);
    if (!crossesSplit)
        return {.low = segment, .high = segment};
    const auto& [from, to] = segment;
    const Vec3 middle = from + (to - from) * (fromSide / (fromSide - toSide));
    if (fromSide > toSide)
        return {.low = {middle, to}, .high = {from, middle}};
    return {.low = {from, middle}, .high = {middle, to}};
}

// Tests all blockers in this node, and in those of its children that the segment touches. `segment` is the part of the
// query's segment in this node. `radius` is the query's radius, or 0 if that is negative.
void Sight::Walk(u32 nodeIndex, const Segment& segment, bool isAlongX, f32 radius, Query& query) {
    const Node& node = m_nodes[nodeIndex];
    TestBlockers(node, query);
    const f32 fromSide = (isAlongX ? segment.from.x : segment.from.y) - node.split;
    const f32 toSide = (isAlongX ? segment.to.x : segment.to.y) - node.split;
    const bool isOnlyHigh = fromSide > radius && toSide > radius;
    const bool isOnlyLow = fromSide <= -radius && toSide <= -radius;
    const SplitSegment parts = CutSegment(segment, fromSide, toSide);
    if (node.low && !isOnlyHigh)
        Walk(node.low, parts.low, !isAlongX, radius, query);
    if (node.high && !isOnlyLow)
        Walk(node.high, parts.high, !isAlongX, radius, query);
}

f32 Sight::TestSegment(const Vec3& from, const Vec3& to, u32 mask, f32 radius) {
    Query query = {from, to, mask ? mask : u32(SIGHT_SOUND), radius, 1};
    if (!m_nodes.empty()) {
        ++m_query;
        Walk(0, {from, to}, true, std::max(radius, 0.0f), query);
    }
    return query.nearest;
}
