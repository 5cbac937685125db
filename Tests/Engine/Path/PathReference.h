#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Path/PathFile.h"
#include "Engine/Path/PathMap.h"

#include <vector>

// Finds walks and routes in the same way as the servers: from trapezoid to trapezoid, directly from the file's data and
// without any preprocessing. It is slow and simple. The client's results are compared with it, because the server moves
// a character back if its own result differs.
class PathReference {
public:
    explicit PathReference(std::span<const u8> bloated);

    using Corners = std::vector<MapPoint>;
    Corners Walk(const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight) const;
    Corners FindRoute(const MapPoint& start, const MapPoint& target, f32 lengthLimit) const;

    struct TrapezoidId {
        u32 plane = IPath::NONE, index = 0;
        auto operator<=>(const TrapezoidId&) const = default;
        explicit operator bool() const { return plane != IPath::NONE; }
    };
    using Trapezoid = IPath::PathFileMap::Trapezoid;
    const Trapezoid& Get(const TrapezoidId& id) const { return planes[id.plane].trapezoids[id.index]; }
    bool Contains(const TrapezoidId& id, const Vec2& point) const;
    TrapezoidId Locate(const MapPoint& point) const;            // empty for a point outside all trapezoids
    // Returns the trapezoids behind a slanted side, from top to bottom.
    std::vector<TrapezoidId> GetPortalNeighbours(const TrapezoidId& id, u16 portal, bool* isClosed = nullptr) const;

    std::vector<IPath::PathFileMap> planes;
};
