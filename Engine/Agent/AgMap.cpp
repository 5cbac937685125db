#include "Engine/Agent/AgMap.h"

#include <algorithm>
#include <cmath>

AgCells AgCells::Around(Vec2 centre, f32 radius) {
    const auto toFirstCell = [radius](f32 x) { return s32(std::ceil((x - radius) / AG_CELL_SIZE)) - 1; };
    const auto toEndCell = [radius](f32 x) { return s32(std::floor((x + radius) / AG_CELL_SIZE)) + 1; };
    return {toFirstCell(centre.x), toFirstCell(centre.y), toEndCell(centre.x), toEndCell(centre.y)};
}

// Call this only while the map has no agents, because it doesn't update their cells.
void AgMap::SetGrid(const AgCells& grid) {
    ASSERT(grid.x1 >= grid.x0 && grid.y1 >= grid.y0);
    m_grid = grid;
    for (std::vector<Cell>& layer : m_layers)
        layer.resize(size_t(grid.x1 - grid.x0) * size_t(grid.y1 - grid.y0));
}

AgCells AgMap::Clamp(const AgCells& cells) const {
    const auto clampX = [this](s32 value) { return std::clamp(value, m_grid.x0, m_grid.x1); };
    const auto clampY = [this](s32 value) { return std::clamp(value, m_grid.y0, m_grid.y1); };
    return {clampX(cells.x0), clampY(cells.y0), clampX(cells.x1), clampY(cells.y1)};
}

template <typename F>
void AgMap::ForEachIndex(const AgCells& cells, F&& visit) const {
    for (s32 y = cells.y0; y < cells.y1; ++y) {
        for (s32 x = cells.x0; x < cells.x1; ++x)
            visit(size_t(y - m_grid.y0) * size_t(m_grid.x1 - m_grid.x0) + size_t(x - m_grid.x0));
    }
}

// Changes the cells of an agent from `cells` to `newCells`, and updates `cells`. Returns true if they differ.
bool AgMap::Move(Layer layer, u32 agent, AgCells& cells, const AgCells& newCells) {
    const AgCells clamped = Clamp(newCells);
    if (clamped == cells)
        return false;
    std::vector<Cell>& layerCells = m_layers[layer];
    // The old cells can be outside the grid: a faulty server can create an agent before its map has been loaded.
    ForEachIndex(Clamp(cells), [&](size_t index) { std::erase(layerCells[index], agent); });
    ForEachIndex(clamped, [&](size_t index) {
        Cell& cell = layerCells[index];
        cell.insert(std::ranges::lower_bound(cell, agent), agent);
    });
    cells = clamped;
    return true;
}

std::vector<u32> AgMap::Find(Layer layer, const AgCells& cells) const {
    std::vector<u32> found;
    ForEachIndex(Clamp(cells), [&](size_t index) {
        const Cell& cell = m_layers[layer][index];
        found.insert(found.end(), cell.begin(), cell.end());
    });
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}
