#pragma once
#include "Base/rtl/Math.h"

#include <vector>

// A grid over the map that finds agents near each other. Each cell lists the agents that touch it, in two layers:
// `Bodies` has the agents that others can run into, `Reaches` those that can run into others.

constexpr f32 AG_CELL_SIZE = 2048;                  // width and height of a cell

struct AgCells {                                    // a rectangle of cells, without column x1 and row y1
    s32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    bool operator==(const AgCells&) const = default;

    static AgCells Around(Vec2 centre, f32 radius);     // includes the neighbouring cell if the circle touches it
    Rect ToRect() const {
        return {f32(x0) * AG_CELL_SIZE, f32(y0) * AG_CELL_SIZE, f32(x1) * AG_CELL_SIZE, f32(y1) * AG_CELL_SIZE};
    }
};

class AgMap {
public:
    enum Layer { Bodies, Reaches, LayerCount };

    void SetGrid(const AgCells& grid);
    // Moves an agent from `cells` to `newCells` and updates `cells`. Returns true if they differ.
    bool Move(Layer layer, u32 agent, AgCells& cells, const AgCells& newCells);
    std::vector<u32> Find(Layer layer, const AgCells& cells) const;     // each agent once, in ascending order

private:
    using Cell = std::vector<u32>;                  // agents in ascending order
    AgCells Clamp(const AgCells& cells) const;
    template <typename F>
    void ForEachIndex(const AgCells& cells, F&& visit) const;

    AgCells m_grid;
    std::vector<Cell> m_layers[LayerCount];
};
