#include "Engine/Path/PathObstacle.h"
#include "Base/rtl/Log.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnTypes.h"

#include <algorithm>

static constexpr f32 CELL = 1024;

void PathObstacleGrid::Write(const Rect& mapRect, std::span<const MapObstacle> obstacles, TArray<u8>& out) {
    constexpr f32 widestWalker = 100;             // its radius
    constexpr size_t mostInCell = 0xFF, most = 0xFFFF;
    const Vec2 size = mapRect.GetSize();
    const u32 columns = MathCeilU(size.x / CELL), rows = MathCeilU(size.y / CELL);
    std::vector<std::vector<MapObstacle>> cells(size_t(columns) * rows);
    size_t total = 0, leftOut = 0;
    for (const MapObstacle& obstacle : obstacles) {
        const f32 reach = obstacle.radius + widestWalker;
        const Vec2 at = {obstacle.centre.x - mapRect.left, mapRect.bottom - obstacle.centre.y};
        const Rect box = {std::max(at.x - reach, 0.0f), std::max(at.y - reach, 0.0f), std::min(at.x + reach, size.x),
                          std::min(at.y + reach, size.y)};
        if (!(obstacle.radius > 0 && box.left < box.right && box.top < box.bottom))
            continue;
        TrnRange{u32(box.left / CELL), u32(box.top / CELL), MathCeilU(box.right / CELL), MathCeilU(box.bottom / CELL)}
            .ForEach([&](u32 column, u32 row) {
                std::vector<MapObstacle>& cell = cells[row * columns + column];
                const bool hasRoom = cell.size() < mostInCell && total < most;
                if (hasRoom)
                    cell.push_back(obstacle);
                ++(hasRoom ? total : leftOut);
            });
    }
    if (leftOut)
        LogPrintf(LOG_ERROR, "Path: no room for %u obstacles", u32(leftOut));

    for (size_t count : {size_t(columns), size_t(rows), total})
        MsWrite(out, u16(count));
    size_t first = 0;
    for (const auto& cell : cells) {
        MsWrite(out, u8(cell.size()));
        MsWrite(out, u16(first));
        first += cell.size();
    }
    for (const auto& cell : cells)
        for (const MapObstacle& obstacle : cell)
            MsWrite(out, obstacle);
}

bool PathObstacleGrid::Read(MsReader& reader) {
    m_columns = reader.Get<u16>();
    m_rows = reader.Get<u16>();
    const u32 circles = reader.Get<u16>();
    for (u32 i = 0; i < m_columns * m_rows; ++i) {
        const Cell cell = {reader.Get<u8>(), reader.Get<u16>()};
        if (reader.HasFailed() || cell.first + cell.count > circles)
            return false;
        m_cells.push_back(cell);
    }
    m_circles = reader.GetMany<MapObstacle>(circles);
    return !reader.HasFailed() && std::ranges::all_of(m_circles, [](const MapObstacle& circle) {
        return circle.radius >= 0 && std::isfinite(Vec2LengthSq(circle.centre) + circle.radius * circle.radius);
    });
}

std::span<const MapObstacle> PathObstacleGrid::At(u32 column, u32 row) const {
    if (column >= m_columns || row >= m_rows)
        return {};
    const Cell& cell = m_cells[size_t(row) * m_columns + column];
    return Circles().subspan(cell.first, cell.count);
}

bool PathObstacleGrid::Covers(const Rect& mapRect, const Vec2& p) const {
    return p.x > mapRect.left && p.x < mapRect.right && p.y > mapRect.top && p.y < mapRect.bottom &&
           std::ranges::any_of(At(u32((p.x - mapRect.left) / CELL), u32((mapRect.bottom - p.y) / CELL)),
                               [&](const MapObstacle& c) { return Vec2LengthSq(c.centre - p) < c.radius * c.radius; });
}

f32 PathObstacleGrid::Sweep(const Rect& mapRect, const Vec2& start, const Vec2& velocity, f32 radius,
                            const Rect& within, MapObstacle& hit) const {
    hit = {{INFINITY, INFINITY}, 0};
    f32 soonest = INFINITY;
    const f32 speedSq = Vec2LengthSq(velocity);
    if (m_circles.empty() || !(speedSq > 0) || !std::isfinite(speedSq + Vec2LengthSq(start)))
        return soonest;
    GridWalker walker(mapRect, MathCeilU(mapRect.GetSize().x / CELL), MathCeilU(mapRect.GetSize().y / CELL));
    for (bool on = walker.StartClipped(start, Vec2Normalize(velocity), within); on && soonest == INFINITY;
         on = walker.Step())
        for (const MapObstacle& circle : At(walker.column, walker.row)) {
            const Vec2 toward = circle.centre - start;
            const f32 ahead = Vec2Dot(toward, velocity), reach = radius + circle.radius;
            const f32 gap = Vec2LengthSq(toward) - reach * reach, discriminant = ahead * ahead - speedSq * gap;
            if (ahead <= 0 || discriminant <= 0)
                continue;
            if (const f32 time = gap < 0 ? 0 : (ahead - std::sqrt(discriminant)) / speedSq; time < soonest) {
                soonest = time;
                hit = circle;
            }
        }
    return soonest;
}
