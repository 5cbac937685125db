#pragma once
#include "Base/rtl/Math.h"

#include <vector>

// Which agents are near: a grid over the map whose cells know the agents that touch them. There are two layers, for
// those that others run into and for those that run into others.

constexpr f32 AG_CELL = 2048;                       // width of a cell

struct AgCells {                                    // from x0 and y0 up to but without x1 and y1
    s32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    bool operator==(const AgCells&) const = default;

    static AgCells Around(Vec2 centre, f32 radius); // a circle that ends on a cell's edge touches both sides
    Rect World() const { return {f32(x0) * AG_CELL, f32(y0) * AG_CELL, f32(x1) * AG_CELL, f32(y1) * AG_CELL}; }
};

class AgMap {
public:
    enum Layer { Bodies, Reaches, LayerCount };

    void SetGrid(const AgCells& grid);
    bool Move(Layer layer, u32 agent, AgCells& cells, const AgCells& newCells);     // whether anything changed
    std::vector<u32> Find(Layer layer, const AgCells& cells) const;                 // each once, in their order

private:
    using Cell = std::vector<u32>;                  // in order
    AgCells Clamp(const AgCells& cells) const;
    template <typename F>
    void ForEach(const AgCells& cells, F&& visit) const;

    AgCells m_grid;
    std::vector<Cell> m_layers[LayerCount];
};
