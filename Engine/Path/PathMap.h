#pragma once
#include "Base/rtl/PriQ.h"
#include "Engine/Path/PathApi.h"
#include "Engine/Path/PathObstacle.h"

#include <vector>

// The walkable area in memory. Each plane is divided into trapezoids whose top and bottom sides are horizontal; the top
// is the side with the larger y. The outline of a trapezoid is a list of edges. Each edge is either a wall or leads
// into a single other trapezoid, so walking works the same on every side of a trapezoid. Trapezoids without height
// connect others that only touch along a line.
//
// For routes, each trapezoid has a second list of edges, its exits. They are in the order in which the servers try
// them, because this order decides between equally long routes. Exits can also be single points.

namespace IPath {

constexpr u32 NONE = 0xFFFFFFFF;

constexpr f32 Cross(const Vec2& a, const Vec2& b) { return a.x * b.y - a.y * b.x; }   // positive if b is left of a

struct Edge {                                     // clockwise around its trapezoid
    Vec2 from, to;
    u32  neighbour = NONE;                        // the trapezoid behind it; NONE: a wall
    bool isClosed = false;                        // routes don't use it
};

struct Trapezoid {
    f32 top, bottom, topLeft, topRight, bottomLeft, bottomRight;
    u32 plane = 0;
    u32 firstEdge = 0, edgeCount = 0;
    u32 firstExit = 0, exitCount = 0;

    bool Contains(const Vec2& p) const;
    Vec2 Nearest(const Vec2& p) const;            // slightly inside the slanted sides
};

// A node of the tree that finds the trapezoid of a point.
struct QueryNode {
    enum Kind : u32 { SEGMENT, POINT, LEAF } kind;
    Vec2 point, direction;                        // only segments have a direction; its length is 1
    u32  children[2];                             // segment: right, left; point: below, above; leaf: its trapezoid
};

struct PathMap {                                  // a plane
    u32      root = NONE;
    PathProp prop;
    bool     isEnabled = true;
};

struct Position {
    Vec2 point;
    u32  trapezoid = NONE;
};

// The state of a trapezoid in a search.
struct PathNode {
    CPriQNode queue;                              // of the nodes that haven't been expanded yet
    u32  search = 0;                              // number of the last search that reached it
    bool isDone;
    f32  length, estimate;                        // of the route so far, and of the whole route
    Vec2 entry;
    u32  parent, exit;                            // the previous trapezoid, and its exit that leads here
};

// Writes the corners of a path to an array. If two consecutive corners are at the same position, only the second one is
// kept, because the path continues on the second one's plane.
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

// All planes share the lists of trapezoids, edges and nodes.
class PathContext {
public:
    // Returns the point itself if it is on its plane, otherwise the nearest point of the plane. `trapezoid` is NONE if
    // that is too far away.
    IPath::Position Locate(const MapPoint& point);
    std::span<const IPath::Edge> Edges(u32 trapezoid) const {
        return std::span(edges).subspan(trapezoids[trapezoid].firstEdge, trapezoids[trapezoid].edgeCount);
    }
    std::span<const IPath::Edge> Exits(u32 trapezoid) const {
        return std::span(exits).subspan(trapezoids[trapezoid].firstExit, trapezoids[trapezoid].exitCount);
    }
    // Returns false if the edge is a wall or leads from this trapezoid to a disabled plane.
    bool CanPass(const IPath::Edge& edge, u32 trapezoid) const {
        if (edge.neighbour == IPath::NONE)
            return false;
        const u32 plane = trapezoids[edge.neighbour].plane;
        return plane == trapezoids[trapezoid].plane || maps[plane].isEnabled;
    }

    MapGuid guid{};
    std::vector<IPath::PathMap>   maps;
    std::vector<IPath::Trapezoid> trapezoids;
    std::vector<IPath::Edge>      edges;
    std::vector<IPath::Edge>      exits;
    std::vector<IPath::QueryNode> nodes;
    PathObstacleGrid obstacles;
    bool isInSync = true;
    bool hasLoggedPlane = false;

    std::vector<IPath::PathNode> searchNodes;     // by trapezoid
    u32 lastSearch = 0;                           // its number

private:
    u32 FindTrapezoid(u32 root, const Vec2& point);
    u32 FindBufferTrapezoid(u32 root, const Vec2& point);

    std::vector<u32> m_stack;
    std::vector<u32> m_visits;                    // by node: number of the last descent that visited it
    u32 m_descent = 0;
};
