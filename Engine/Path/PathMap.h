#pragma once
#include "Base/rtl/PriQ.h"
#include "Engine/Path/PathApi.h"
#include "Engine/Path/PathObstacle.h"

#include <vector>

// Where one can walk. Each plane is cut into trapezoids with a level top and bottom; top is the larger y here. Their
// outlines are kept as edges, each a wall or the way into one other trapezoid, so that walking and searching needn't
// care which side of which trapezoid they are at. Trapezoids without height join those on one line.
//
// Routes have their own list of the ways into other trapezoids. It has the order in which servers try them, for of two
// routes as long as each other the first one is taken, and also those that are a mere point.

namespace IPath {

constexpr u32 NONE = 0xFFFFFFFF;

constexpr f32 Cross(const Vec2& a, const Vec2& b) { return a.x * b.y - a.y * b.x; }   // positive: b lies left of a

struct Edge {                                     // clockwise around its trapezoid
    Vec2 from, to;
    u32  beyond = NONE;                           // a trapezoid
    bool isClosed = false;                        // routes don't lead through it
};

struct Trapezoid {
    f32 top, bottom, topLeft, topRight, bottomLeft, bottomRight;
    u32 plane = 0;
    u32 firstEdge = 0, edgeCount = 0;
    u32 firstWay = 0, wayCount = 0;

    bool Contains(const Vec2& p) const;
    Vec2 Nearest(const Vec2& p) const;            // a little inside its slanted sides
};

// Leads from a point to its trapezoid.
struct QueryNode {
    enum Kind : u32 { SEGMENT, POINT, LEAF } kind;
    Vec2 point, direction;                        // a segment's is of length 1
    u32  children[2];                             // right and left of a segment, below and above a point; a trapezoid
};

struct PathMap {
    u32      root = NONE;
    PathProp prop;
    bool     isEnabled = true;
};

struct Position {
    Vec2 point;
    u32  trapezoid = NONE;
};

// What a search knows of a trapezoid
struct PathNode {
    CPriQNode queue;                              // while it waits to be looked at
    u32  search = 0;                              // the last one that reached it
    bool isDone;
    f32  length, estimate;                        // of the way to it, and of the whole way
    Vec2 entry;
    u32  parent, way;                             // where it came from
};

// Corners into a caller's array. Of two at one spot the later one stays, for it has the plane on which the way goes on.
class Corners {
public:
    explicit Corners(std::span<MapPoint> points) : m_points(points) {}
    void Add(const Vec2& point, u32 plane) {
        if (m_count && m_points[m_count - 1].Flat() == point)
            m_points[m_count - 1].plane = plane;
        else if (m_count < m_points.size())
            m_points[m_count++] = {point.x, point.y, plane};
    }
    u32 Count() const { return m_count; }

private:
    std::span<MapPoint> m_points;
    u32 m_count = 0;
};

} // namespace IPath

// Trapezoids, edges and nodes are numbered through all planes.
class PathContext {
public:
    // The point itself, or the nearest one on its plane if that is near
    IPath::Position Locate(const MapPoint& point);
    std::span<const IPath::Edge> Edges(u32 trapezoid) const {
        return std::span(edges).subspan(trapezoids[trapezoid].firstEdge, trapezoids[trapezoid].edgeCount);
    }
    std::span<const IPath::Edge> Ways(u32 trapezoid) const {
        return std::span(ways).subspan(trapezoids[trapezoid].firstWay, trapezoids[trapezoid].wayCount);
    }
    bool LeadsOn(const IPath::Edge& edge, u32 from) const {
        if (edge.beyond == IPath::NONE)
            return false;
        const u32 plane = trapezoids[edge.beyond].plane;
        return plane == trapezoids[from].plane || maps[plane].isEnabled;
    }

    MapGuid guid{};
    std::vector<IPath::PathMap>   maps;
    std::vector<IPath::Trapezoid> trapezoids;
    std::vector<IPath::Edge>      edges;
    std::vector<IPath::Edge>      ways;
    std::vector<IPath::QueryNode> nodes;
    PathObstacleGrid obstacles;
    bool isInSync = true;
    bool hasToldOfPlane = false;

    std::vector<IPath::PathNode> searched;        // by trapezoid
    u32 search = 0;

private:
    u32 FindTrapezoid(u32 root, const Vec2& point);
    u32 FindBufferTrapezoid(u32 root, const Vec2& point);

    std::vector<u32> m_stack;
    std::vector<u32> m_visits;                    // by node: the last descent that met it
    u32 m_descent = 0;
};
