#include "Base/rtl/File.h"
#include "Engine/Graphics/GrMatrix.h"
#include "Engine/Map/StApi.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Services/MsChunk.h"

#include <limits>
#include <map>

// Works out the Sight chunk; StApi.cpp tells its form.

namespace {

constexpr u32 SIGNATURE = 0x53474854, VERSION = 2;
constexpr u8  TAG_END = 255;
constexpr size_t CROWDED = 5;                     // things in a node that make it split
constexpr f32 SMALLEST_SIDE = 16;                 // of a node that may split
constexpr u32 MOST_PLANES = 256;                  // of a solid: the work grows with their cube

struct Solid {
    u32 flags;
    std::vector<Plane> planes;
};
struct Shape {
    std::vector<Solid> solids;
    std::vector<Vec3> corners;                    // empty: not to be used
    u32 offset = u32(-1);
};
struct Item {
    Shape* shape;
    u32    key;
    GrMatrix34 placement;
    Rect   bounds;
    u32    index = u32(-1);
};

// The ends of each line in which two planes meet, if they lie on the solid
bool AddCorners(const std::vector<Plane>& planes, std::vector<Vec3>& out) {
    constexpr f32 parallel = 0.01f, outside = 0.01f, infinite = std::numeric_limits<f32>::infinity();
    if (planes.size() > MOST_PLANES)
        return false;
    const auto height = [](const Plane& plane, const Vec3& point) {
        return Vec3Dot(plane.normal, point) + plane.distance;
    };
    const size_t before = out.size();
    for (const Plane& a : planes)
        for (const Plane& b : std::span(&a + 1, &planes.back() + 1)) {
            const Vec3 way = Vec3Cross(a.normal, b.normal);
            const Vec3 start = Vec3Cross(a.normal * b.distance - b.normal * a.distance, way) * (1 / Vec3LengthSq(way));
            f32 first = -infinite, last = infinite;
            for (const Plane& plane : planes) {
                if (const f32 slope = Vec3Dot(plane.normal, way); slope >= parallel)
                    last = std::min(last, -height(plane, start) / slope);
                else if (slope <= -parallel)
                    first = std::max(first, -height(plane, start) / slope);
                if (first - last > outside / parallel)
                    break;                        // both lie outside: most lines pass by the solid
            }
            for (const f32 end : {first, last}) {
                const Vec3 corner = start + way * end;
                if (std::isfinite(end) &&
                    std::ranges::all_of(planes, [&](const Plane& plane) { return height(plane, corner) <= outside; }))
                    out.push_back(corner);
            }
        }
    return out.size() > before;
}

Shape MakeShape(const ModelCollisionShapes& read) {
    Shape shape;
    if (read.flags.size() != read.planeCounts.size())
        return shape;
    constexpr u32 knownFlags = 0xF;
    size_t plane = 0;
    for (size_t i = 0; i < read.flags.size(); plane += read.planeCounts[i++]) {
        if (read.planeCounts[i] > read.planes.size() - plane)
            return {};
        const auto first = read.planes.begin() + plane;
        shape.solids.push_back({read.flags[i] & knownFlags, {first, first + read.planeCounts[i]}});
        if (!AddCorners(shape.solids.back().planes, shape.corners)) {
            shape.corners.clear();
            break;
        }
    }
    return shape;
}

struct Node {
    Rect rect;
    bool isAlongX;
    std::vector<Item*> items;
    std::unique_ptr<Node> low, high;
    u32  offset = 0;

    f32  Split() const { return isAlongX ? (rect.left + rect.right) / 2 : (rect.top + rect.bottom) / 2; }
    static f32 Area(const Rect& r) { return r.Width() * r.Height(); }

    void Insert(Item& item) {
        constexpr f32 large = 0.25f;              // of the node: such things stay in it
        const f32 side = isAlongX ? rect.Width() : rect.Height();
        if ((low || (items.size() >= CROWDED && side > SMALLEST_SIDE)) && Area(item.bounds) <= large * Area(rect)) {
            if (!low)
                Divide();
            Hand(item);
        } else {
            items.push_back(&item);
        }
    }
    template <typename Visit>
    void ForEach(Visit&& visit) {                 // the high side first
        visit(*this);
        if (low) {
            high->ForEach(visit);
            low->ForEach(visit);
        }
    }

private:
    void Divide() {
        Rect lowRect = rect, highRect = rect;
        (isAlongX ? lowRect.right : lowRect.bottom) = (isAlongX ? highRect.left : highRect.top) = Split();
        low = std::make_unique<Node>(Node{lowRect, !isAlongX, {}, nullptr, nullptr});
        high = std::make_unique<Node>(Node{highRect, !isAlongX, {}, nullptr, nullptr});
        for (Item* item : std::exchange(items, {}))
            Hand(*item);
    }
    void Hand(Item& item) {
        const f32 from = isAlongX ? item.bounds.left : item.bounds.top;
        const f32 to = isAlongX ? item.bounds.right : item.bounds.bottom;
        if (from < Split())
            low->Insert(item);
        if (from >= Split() || to > Split())
            high->Insert(item);
    }
};

void WriteShape(Shape& shape, TArray<u8>& out) {
    shape.offset = out.Count();
    MsWrite(out, u32(shape.solids.size()));
    u32 at = out.Count() + u32(shape.solids.size()) * 4;
    for (const Solid& solid : shape.solids) {
        MsWrite(out, at);
        at += 8 + u32(solid.planes.size() * sizeof(Plane));
    }
    for (const Solid& solid : shape.solids) {
        MsWrite(out, solid.flags);
        MsWrite(out, u32(solid.planes.size()));
        for (const Plane& plane : solid.planes)
            MsWrite(out, plane);
    }
}

void WriteTree(Node& root, TArray<u8>& tree, TArray<u8>& blockers, TArray<u8>& shapes) {
    u32 count = 0, at = 0;
    root.ForEach([&](Node& node) {
        node.offset = at;
        at += 16 + u32(node.items.size()) * 4;
        for (Item* item : node.items) {
            if (item->index != u32(-1))
                continue;
            if (item->shape->offset == u32(-1))
                WriteShape(*item->shape, shapes);
            item->index = count++;
            MsWrite(blockers, item->shape->offset);
            GrMatrix34 toLocal = item->placement;
            GrMatrixInvert(toLocal);
            for (u32 row = 0; row < 3; ++row)
                for (u32 column = 0; column < 4; ++column)
                    MsWrite(blockers, toLocal.m[row][column]);
            MsWrite(blockers, item->key);
        }
    });
    root.ForEach([&](Node& node) {
        MsWrite(tree, node.low ? node.low->offset : 0);
        MsWrite(tree, node.high ? node.high->offset : 0);
        MsWrite(tree, node.Split());
        MsWrite(tree, u32(node.items.size()));
        for (const Item* item : node.items)
            MsWrite(tree, item->index);
    });
}

} // namespace

bool StReadFileSolids(const char16_t* model, ModelCollisionShapes& out) {
    const HandlePtr<HFile> file(ModelOpenCollision(model));
    if (file)
        ModelReadCollisionShapes(file.get(), out);
    return bool(file);
}

bool StBloat(const Rect& mapRect, std::span<const u8> stripped, const std::vector<PropSummary>& things, TArray<u8>& out,
             bool& isComplete, StReadSolids readSolids) {
    MsReader reader(stripped);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_END))
        return false;
    std::map<std::u16string, Shape> shapes;
    std::vector<std::unique_ptr<Item>> items;
    Node root{mapRect, true, {}, nullptr, nullptr};
    for (const PropSummary& thing : things) {
        if (thing.flags & PROP_SEEN_THROUGH)
            continue;
        const auto [at, isNew] = shapes.try_emplace(thing.file);
        if (isNew) {
            ModelCollisionShapes solids;
            isComplete &= readSolids(thing.file, solids);
            at->second = MakeShape(solids);
        }
        Shape& shape = at->second;
        if (shape.corners.empty())
            continue;
        constexpr f32 infinite = std::numeric_limits<f32>::infinity();
        auto item = std::make_unique<Item>(Item{&shape, thing.key, {}, {infinite, infinite, -infinite, -infinite}});
        f32 rows[3][4];
        ModelBuildMatrix(thing.position, thing.forward, thing.up, thing.scale, rows);
        GrMatrixSetRows(item->placement, rows[0], rows[1], rows[2]);
        for (const Vec3& corner : shape.corners) {
            const Vec3 p = item->placement.TransformPoint(corner);
            item->bounds = {std::min(item->bounds.left, p.x), std::min(item->bounds.top, p.y),
                            std::max(item->bounds.right, p.x), std::max(item->bounds.bottom, p.y)};
        }
        root.Insert(*item);
        items.push_back(std::move(item));
    }

    TArray<u8> parts[3];
    if (!items.empty())
        WriteTree(root, parts[0], parts[1], parts[2]);
    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    for (u8 tag = 0; tag < 3; ++tag) {
        const u32 length = MsChunkWriteTag(MAP_BLOATED, tag, out);
        out.AddMany(parts[tag].Data(), parts[tag].Count());
        MsChunkPatchLength(MAP_BLOATED, length, out);
    }
    MsChunkWriteTag(MAP_BLOATED, TAG_END, out);
    return true;
}
