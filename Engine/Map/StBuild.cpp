#include "Base/rtl/File.h"
#include "Engine/Graphics/GrMatrix.h"
#include "Engine/Map/StApi.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Services/MsChunk.h"

#include <limits>
#include <map>

// Computes the Sight chunk. StApi.cpp describes its format.

namespace {

constexpr u32 SIGNATURE = 0x53474854, VERSION = 2;
constexpr u8  TAG_END = 255;
constexpr size_t MAX_NODE_ITEMS = 5;              // when a node has this many items, the next one splits it
constexpr f32 MIN_SPLIT_SIZE = 16;                // nodes must be larger than this to be split
constexpr u32 MAX_PLANES = 256;                   // of a solid; the time to find its corners grows with their cube
constexpr u32 NOT_WRITTEN = u32(-1);              // offset or index of what isn't in the chunk yet

struct Solid {
    u32 flags;
    std::vector<Plane> planes;
};
struct Shape {
    std::vector<Solid> solids;
    std::vector<Vec3> corners;                    // empty if the shape can't be used
    u32 offset = NOT_WRITTEN;
};
struct Item {
    Shape* shape;
    u32    key;
    GrMatrix34 placement;
    Rect   bounds;
    u32    index = NOT_WRITTEN;
};

constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();
constexpr f32 MAX_DISTANCE_OUTSIDE = 0.01f;       // points up to this distance from a solid still count as part of it

f32 GetDistance(const Plane& plane, const Vec3& point) { return Vec3Dot(plane.normal, point) + plane.distance; }

bool IsOnSolid(const std::vector<Plane>& planes, const Vec3& point) {
    return std::ranges::all_of(planes,
                               [&](const Plane& plane) { return GetDistance(plane, point) <= MAX_DISTANCE_OUTSIDE; });
}

struct LineRange { f32 start, end; };             // positions on a line, in lengths of its direction
// Finds the part of a line that is behind all planes. If the line misses the solid, `start` is larger than `end`.
// `direction` isn't longer than 1.
LineRange ClipLine(const std::vector<Plane>& planes, const Vec3& origin, const Vec3& direction) {
    constexpr f32 minSlope = 0.01f;               // other planes are ignored, because they are nearly parallel
    // `start` and `end` are on different planes. If `start` is beyond `end` by more than this, each of the two is more
    // than MAX_DISTANCE_OUTSIDE in front of the other one's plane. Then neither can be a corner, and the remaining
    // planes needn't be tested.
    constexpr f32 maxOverlap = MAX_DISTANCE_OUTSIDE / minSlope;
    LineRange range = {-INFINITE, INFINITE};
    for (const Plane& plane : planes) {
        // How much the distance from the plane grows with each step of `direction`
        const f32 slope = Vec3Dot(plane.normal, direction);
        if (slope >= minSlope)
            range.end = std::min(range.end, -GetDistance(plane, origin) / slope);
        else if (slope <= -minSlope)
            range.start = std::max(range.start, -GetDistance(plane, origin) / slope);
        if (range.start - range.end > maxOverlap)
            break;
    }
    return range;
}

// Returns a point on the line where two planes intersect: the one nearest to the origin of the model's coordinates.
// `direction` is the cross product of the normals.
Vec3 FindPointOnBoth(const Plane& a, const Plane& b, const Vec3& direction) {
    return Vec3Cross(a.normal * b.distance - b.normal * a.distance, direction) * (1 / Vec3LengthSq(direction));
}

// Adds the corners of a solid: the ends of the lines where two of its planes intersect. Returns false if there are
// none.
bool AddCorners(const std::vector<Plane>& planes, std::vector<Vec3>& corners) {
    if (planes.size() > MAX_PLANES)
        return false;
    const size_t previousCount = corners.size();
    for (size_t i = 0; i < planes.size(); ++i)
        for (size_t k = i + 1; k < planes.size(); ++k) {
            const Plane &a = planes[i], &b = planes[k];
            const Vec3 direction = Vec3Cross(a.normal, b.normal);
            const bool areParallel = Vec3LengthSq(direction) == 0;
            if (areParallel)
                continue;
            const Vec3 origin = FindPointOnBoth(a, b, direction);
            const LineRange range = ClipLine(planes, origin, direction);
            for (const f32 position : {range.start, range.end}) {
                const Vec3 corner = origin + direction * position;
                if (std::isfinite(position) && IsOnSolid(planes, corner))
                    corners.push_back(corner);
            }
        }
    return corners.size() > previousCount;
}

// Gives each solid its planes, and finds the corners of all solids. If the model can't be used, the result is an empty
// shape.
Shape MakeShape(const ModelCollisionShapes& source) {
    constexpr u32 validFlags = 0xF;
    if (source.flags.size() != source.planeCounts.size())
        return {};
    Shape shape;
    size_t firstPlane = 0;
    for (size_t i = 0; i < source.flags.size(); ++i) {
        const u32 planeCount = source.planeCounts[i];
        if (planeCount > source.planes.size() - firstPlane)
            return {};
        const auto first = source.planes.begin() + firstPlane;
        shape.solids.push_back({source.flags[i] & validFlags, {first, first + planeCount}});
        const bool hasCorners = AddCorners(shape.solids.back().planes, shape.corners);
        if (!hasCorners)
            return {};
        firstPlane += planeCount;
    }
    return shape;
}

struct Node {
    Rect rect;
    bool isAlongX;
    std::vector<Item*> items;
    std::unique_ptr<Node> low, high;
    u32  offset = 0;

    f32  GetSplit() const { return isAlongX ? (rect.left + rect.right) / 2 : (rect.top + rect.bottom) / 2; }
    static f32 GetArea(const Rect& r) { return r.Width() * r.Height(); }

    void Insert(Item& item) {
        constexpr f32 largeFraction = 0.25f;      // items that cover more of the node stay in it
        const f32 side = isAlongX ? rect.Width() : rect.Height();
        const bool isSplit = low != nullptr;
        const bool canSplit = items.size() >= MAX_NODE_ITEMS && side > MIN_SPLIT_SIZE;
        const bool isSmall = GetArea(item.bounds) <= largeFraction * GetArea(rect);
        if ((isSplit || canSplit) && isSmall) {
            if (!isSplit)
                Split();
            InsertIntoChildren(item);
        } else {
            items.push_back(&item);
        }
    }
    template <typename Visit>
    void ForEach(Visit&& visit) {                 // from the high side to the low one
        visit(*this);
        if (low) {
            high->ForEach(visit);
            low->ForEach(visit);
        }
    }

private:
    void Split() {
        Rect lowRect = rect, highRect = rect;
        if (isAlongX)
            lowRect.right = highRect.left = GetSplit();
        else
            lowRect.bottom = highRect.top = GetSplit();
        low = std::make_unique<Node>(Node{lowRect, !isAlongX, {}, nullptr, nullptr});
        high = std::make_unique<Node>(Node{highRect, !isAlongX, {}, nullptr, nullptr});
        for (Item* item : std::exchange(items, {}))
            InsertIntoChildren(*item);
    }
    void InsertIntoChildren(Item& item) {
        const f32 start = isAlongX ? item.bounds.left : item.bounds.top;
        const f32 end = isAlongX ? item.bounds.right : item.bounds.bottom;
        if (start < GetSplit())
            low->Insert(item);
        if (start >= GetSplit() || end > GetSplit())
            high->Insert(item);
    }
};

// Returns an object on the map, with the bounds of its corners.
std::unique_ptr<Item> CreateItem(Shape& shape, const PropSummary& object) {
    auto item = std::make_unique<Item>(Item{&shape, object.key, {}, {INFINITE, INFINITE, -INFINITE, -INFINITE}});
    f32 rows[3][4];
    ModelBuildMatrix(object.position, object.forward, object.up, object.scale, rows);
    GrMatrixSetRows(item->placement, rows[0], rows[1], rows[2]);
    for (const Vec3& corner : shape.corners) {
        const Vec3 point = item->placement.TransformPoint(corner);
        item->bounds = {std::min(item->bounds.left, point.x), std::min(item->bounds.top, point.y),
                        std::max(item->bounds.right, point.x), std::max(item->bounds.bottom, point.y)};
    }
    return item;
}

// Writes the offsets of the solids, followed by the solids.
void WriteShape(Shape& shape, TArray<u8>& out) {
    constexpr u32 offsetSize = 4, solidHeaderSize = 8;          // in bytes
    shape.offset = out.Count();
    MsWrite(out, u32(shape.solids.size()));
    u32 solidOffset = out.Count() + u32(shape.solids.size()) * offsetSize;
    for (const Solid& solid : shape.solids) {
        MsWrite(out, solidOffset);
        solidOffset += solidHeaderSize + u32(solid.planes.size() * sizeof(Plane));
    }
    for (const Solid& solid : shape.solids) {
        MsWrite(out, solid.flags);
        MsWrite(out, u32(solid.planes.size()));
        for (const Plane& plane : solid.planes)
            MsWrite(out, plane);
    }
}

// Writes an object on the map. Its shape must have been written before.
void WriteBlocker(const Item& item, TArray<u8>& out) {
    GrMatrix34 toLocal = item.placement;
    GrMatrixInvert(toLocal);
    MsWrite(out, item.shape->offset);
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 4; ++column)
            MsWrite(out, toLocal.m[row][column]);
    MsWrite(out, item.key);
}

// Writes the objects and their shapes. Also computes the offsets of the nodes, which WriteTree needs.
void WriteItems(Node& root, TArray<u8>& blockers, TArray<u8>& shapes) {
    constexpr u32 nodeSize = 16, blockerIndexSize = 4;          // in bytes
    u32 blockerCount = 0, nodeOffset = 0;
    root.ForEach([&](Node& node) {
        node.offset = nodeOffset;
        nodeOffset += nodeSize + u32(node.items.size()) * blockerIndexSize;
        for (Item* item : node.items) {
            if (item->index != NOT_WRITTEN)       // it is in several nodes
                continue;
            if (item->shape->offset == NOT_WRITTEN)
                WriteShape(*item->shape, shapes);
            WriteBlocker(*item, blockers);
            item->index = blockerCount++;
        }
    });
}

// Writes the three parts of the chunk. The nodes are written last, because they contain the numbers of the objects.
void WriteTree(Node& root, TArray<u8>& tree, TArray<u8>& blockers, TArray<u8>& shapes) {
    WriteItems(root, blockers, shapes);
    root.ForEach([&](Node& node) {
        MsWrite(tree, node.low ? node.low->offset : 0);
        MsWrite(tree, node.high ? node.high->offset : 0);
        MsWrite(tree, node.GetSplit());
        MsWrite(tree, u32(node.items.size()));
        for (const Item* item : node.items)
            MsWrite(tree, item->index);
    });
}

} // namespace

bool StReadFileSolids(const char16_t* model, ModelCollisionShapes& shapes) {
    const HandlePtr<HFile> file(ModelOpenCollision(model));
    if (file)
        ModelReadCollisionShapes(file.get(), shapes);
    return bool(file);
}

bool StBloat(const Rect& mapRect, std::span<const u8> stripped, const std::vector<PropSummary>& objects,
             TArray<u8>& out, bool& isComplete, SightSolidReader readSolids) {
    MsReader reader(stripped);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_END))
        return false;
    std::map<std::u16string, Shape> shapes;
    std::vector<std::unique_ptr<Item>> items;
    Node root{mapRect, true, {}, nullptr, nullptr};
    for (const PropSummary& object : objects) {
        if (object.flags & PROP_SEEN_THROUGH)
            continue;
        const auto [entry, isNew] = shapes.try_emplace(object.file);
        if (isNew) {
            ModelCollisionShapes solids;
            isComplete &= readSolids(object.file, solids);
            entry->second = MakeShape(solids);
        }
        Shape& shape = entry->second;
        if (shape.corners.empty())
            continue;
        items.push_back(CreateItem(shape, object));
        root.Insert(*items.back());
    }

    TArray<u8> parts[3];
    if (!items.empty())
        WriteTree(root, parts[0], parts[1], parts[2]);
    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    for (u8 tag = 0; tag < 3; ++tag) {
        const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, tag, out);
        out.AddMany(parts[tag].Data(), parts[tag].Count());
        MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
    }
    MsChunkWriteTag(MAP_BLOATED, TAG_END, out);
    return true;
}
