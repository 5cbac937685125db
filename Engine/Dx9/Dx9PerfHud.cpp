/*
 * Plots the samples of one performance graph over the frame, with a grid, labels, a legend and
 * check boxes, all in screen coordinates. A graph is created by its first sample, but it stores
 * samples only once Dx9PerfHudDraw has laid it out, because they are kept as pixel positions.
 * Drawing repeats the layout after a change of the back buffer's size, which discards the samples,
 * or of a toggle, which keeps them. Text is rendered to a texture once per block, and later
 * layouts only move the quads that show its lines.
 */
#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrId.h"
#include "Host/HostFont.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 WHITE = 0xFFFFFFFF, GREY = 0xFFC0C0C0, GRID = 0xFF7F7F7F;
constexpr u32 TEXT_WIDTH = 128, LINE_HEIGHT = 16;
// With a target 1024 pixels wide, the plot ends at 836 and the legend starts at 900. The values of
// the grid have the 64 pixels between them.
constexpr u32 SIDE_WIDTH = 192;                   // space next to the plot for labels, legend and toggles
constexpr u32 LEGEND_WIDTH = 120;                 // also of the toggles
constexpr u32 MARGIN = 4;                         // to the edges of the screen
constexpr u32 GRID_LINES = 10;
constexpr u32 POINT_STEP = 2;                     // pixels between two samples
constexpr u32 TOGGLE_HEIGHT = 20;

// Pixel coordinates. `lower` is greater than `upper`.
struct Box { f32 left, lower, right, upper; };

// The members must have the order that the FVF flags imply: position, colour, then texture
// coordinates in TextVertex. With XYZRHW, Direct3D takes the positions as pixels and doesn't
// transform them.
struct LineVertex {
    f32 x, y, z, rhw;
    u32 color;
    static constexpr DWORD FORMAT = D3DFVF_XYZRHW | D3DFVF_DIFFUSE;
};
struct TextVertex {
    f32 x, y, z, rhw;
    u32 color;
    f32 u, v;
    static constexpr DWORD FORMAT = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;
};

// Returns the lowest power of two that is enough for these lines.
u32 GetTextureHeight(size_t lineCount) {
    // Three lines need 48 pixels, so the height goes from 16 to 32 to 64. Without lines it stays
    // 16.
    u32 height = LINE_HEIGHT;
    while (height < lineCount * LINE_HEIGHT)
        height *= 2;
    return height;
}

// Lines of text, which are rendered once, to the alpha channel of a texture.
struct TextBlock {
    // The lines must be complete before the first call of AddQuad or Draw. Their number determines
    // the texture height and thus the coordinates of the quads, and the texture isn't rendered
    // again.
    std::vector<std::u16string> lines;
    DxRef<IDirect3DTexture9> texture;
    std::vector<TextVertex> quads;

    // Shows a line at this position.
    void AddQuad(f32 x, f32 y, size_t line, u32 color) {
        f32 step = f32(LINE_HEIGHT) / f32(GetTextureHeight(lines.size()));
        f32 x0 = x - 0.5f, y0 = y - 0.5f;             // pixel centres have integer coordinates
        f32 x1 = x0 + TEXT_WIDTH, y1 = y0 + LINE_HEIGHT;
        f32 v0 = f32(line) * step, v1 = v0 + step;
        TextVertex upperLeft = {x0, y0, 0, 1, color, 0, v0}, upperRight = {x1, y0, 0, 1, color, 1, v0};
        TextVertex lowerLeft = {x0, y1, 0, 1, color, 0, v1}, lowerRight = {x1, y1, 0, 1, color, 1, v1};
        quads.insert(quads.end(), {upperLeft, upperRight, lowerLeft, lowerLeft, upperRight, lowerRight});
    }

    void Draw(IDirect3DDevice9& device) {
        // Without quads, as in the toggle names of a graph that has no toggles, no texture is
        // created.
        if (quads.empty())
            return;
        if (!texture)
            RenderTexture(device);
        Dx9DevCheck(device.SetTexture(0, texture.Get()));
        device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, u32(quads.size() / 3), quads.data(), sizeof(TextVertex));
    }

private:
    // Draws all lines of text. The texture is white, and its alpha is the coverage of the text.
    void RenderTexture(IDirect3DDevice9& device) {
        u32 height = GetTextureHeight(lines.size());
        D3DLOCKED_RECT locked;
        // Direct3D keeps a copy of managed textures in system memory, so the text survives a reset
        // of the device.
        if (FAILED(device.CreateTexture(TEXT_WIDTH, height, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.Out(),
                                        nullptr)) ||
            FAILED(texture->LockRect(0, &locked, nullptr, 0)))
            return;
        // The vector starts out as zeros. White text drawn on it leaves the coverage in each
        // colour channel, so the low byte is enough for the alpha below: 0x808080 becomes
        // 0x80FFFFFF.
        std::vector<u32> pixels(TEXT_WIDTH * height);
        HostSurface surface = {reinterpret_cast<u8*>(pixels.data()), TEXT_WIDTH, height, TEXT_WIDTH * 4, 4};
        HostFont* font = HostFontCreate("Verdana", LINE_HEIGHT, false, false);
        for (size_t i = 0; i < lines.size(); ++i)
            HostFontDraw(surface, font, 0, s32(i * LINE_HEIGHT), nullptr, 0xFFFFFF, lines[i].c_str(),
                         u32(lines[i].size()));
        HostFontDestroy(font);
        for (u32 y = 0; y < height; ++y) {
            // Rows are addressed by the pitch, because the driver may make them longer than the
            // 128 pixels in use.
            u32* row = reinterpret_cast<u32*>(static_cast<u8*>(locked.pBits) + y * u32(locked.Pitch));
            for (u32 x = 0; x < TEXT_WIDTH; ++x)
                row[x] = (pixels[y * TEXT_WIDTH + x] & 0xFF) << 24 | 0xFFFFFF;
        }
        texture->UnlockRect(0);
    }
};

}  // namespace

// The device's copy of a graph. New samples replace the oldest ones, from left to right.
struct DdiPerfGraph {
    // Copies the description once, so later changes to it in the renderer don't show up here.
    // There must be at least one series, because AddSample reads the size of the first. The series
    // stay empty until LayoutPlot creates their points.
    explicit DdiPerfGraph(const GrPerfGraphInfo& info)
        : minimum(info.minimum), maximum(info.maximum), toggleCount(info.toggleCount), toggles(info.toggles),
          colors(info.colors, info.colors + info.seriesCount), samples(info.seriesCount) {
        titles.lines = {info.name, u"Legend", u"Toggles"};    // in the order of Title
        legend.lines.assign(info.seriesNames, info.seriesNames + info.seriesCount);
        if (toggleCount)
            toggleNames.lines.assign(info.toggleNames, info.toggleNames + toggleCount);
        f32 range = maximum - minimum;
        // A range that is a multiple of 10 gives whole steps: 0 to 100 is labelled 10, 20 and so
        // on up to 100. A range of 1 needs the decimals: 0.10, 0.20. The minimum gets no label.
        const char16_t* format = std::fmod(range, 10.0f) < 0.01f ? u"%0.0f" : u"%0.2f";
        for (u32 i = 1; i <= GRID_LINES; ++i)
            values.lines.push_back(StrFormatW(format, f64(minimum + range * f32(i) / GRID_LINES)));
    }

    void AddSample(const f32* values) {
        // True before the first layout and when the target is too narrow for a plot. The sample is
        // dropped then, which also prevents a division by zero in the modulo below.
        if (size_t(nextSample) >= samples[0].size())
            return;
        for (size_t i = 0; i < samples.size(); ++i) {
            // Values outside the range stick to the edge of the plot. As y grows downwards, the
            // fraction is inverted: in a plot from 154 to 614, a fraction of 0.25 gives 154 + 460
            // * 0.75 = 499. An empty range puts everything at the bottom.
            f32 fraction = maximum > minimum ? std::clamp((values[i] - minimum) / (maximum - minimum), 0.0f, 1.0f) : 0;
            samples[i][nextSample].y = plot.upper + (plot.lower - plot.upper) * (1 - fraction);
        }
        nextSample = (nextSample + 1) % u32(samples[0].size());
    }

    // Calculates all lines and text for a render target of this size.
    void Layout(const ImgSize& target) {
        // The stored points are pixels of the old size, so a new size starts the plot afresh. This
        // has to be compared before `layoutSize` is overwritten.
        if (layoutSize != target)
            LayoutPlot(target);
        layoutSize = target;
        needsLayout = false;
        lineVertices.clear();
        for (TextBlock* block : {&titles, &values, &legend, &toggleNames})
            block->quads.clear();

        // The plot, with a value next to each line of its grid
        f32 rowHeight = (plot.lower - plot.upper) / GRID_LINES;
        AddFrame(plot);
        for (u32 i = 0; i < GRID_LINES; ++i) {
            f32 y = plot.upper + rowHeight * f32(i);
            if (i > 0)
                AddLine(plot.left + 1, y, plot.right, y, GRID);
            // The values ascend but the rows go from top to bottom, so row 0 shows entry 9, the
            // maximum. Row 0 has no grid line because the frame is already there. Half a line
            // height centres the text on its grid line.
            values.AddQuad(std::floor(plot.right) + 1, std::floor(y) - LINE_HEIGHT / 2, GRID_LINES - 1 - i, WHITE);
        }
        titles.AddQuad(plot.left + 1, plot.upper - LINE_HEIGHT, TITLE_NAME, WHITE);
        LayoutLegend(target);
    }

    const f32 minimum, maximum;
    const u32 toggleCount;
    // Bit i is the state of toggle i.
    u32  toggles;
    bool needsLayout = true;
    ImgSize layoutSize;                           // size of the target
    Box  plot = {};
    u32  nextSample = 0;                          // where the next sample goes
    std::vector<u32> colors;
    // In pixels. All series have the same length and share `nextSample`. The x coordinates are
    // fixed by LayoutPlot, and AddSample changes only y.
    std::vector<std::vector<LineVertex>> samples;             // of each series
    // Two vertices for each separate line.
    std::vector<LineVertex> lineVertices;
    TextBlock titles, values, legend, toggleNames;

private:
    enum Title { TITLE_NAME, TITLE_LEGEND, TITLE_TOGGLES };

    // Adds the legend in the upper right corner, and the toggles below it.
    void LayoutLegend(const ImgSize& target) {
        const Box legendBox = {.left = f32(target.width) - (LEGEND_WIDTH + MARGIN),
                               .lower = plot.upper + f32(LINE_HEIGHT * colors.size()),
                               .right = f32(target.width) - MARGIN,
                               .upper = plot.upper};
        AddFrame(legendBox);
        titles.AddQuad(legendBox.left + 1, legendBox.upper - LINE_HEIGHT, TITLE_LEGEND, WHITE);
        for (size_t i = 0; i < colors.size(); ++i)
            legend.AddQuad(legendBox.left + 2, legendBox.upper + f32(LINE_HEIGHT * i), i, colors[i]);
        // The box starts one toggle height below the legend, which leaves room for its title. If
        // the legend ends at 186 and there are three toggles, the box goes from 206 to 266.
        if (toggleCount)
            LayoutToggles({.left = legendBox.left,
                           .lower = legendBox.lower + TOGGLE_HEIGHT * f32(toggleCount + 1),
                           .right = legendBox.right,
                           .upper = legendBox.lower + TOGGLE_HEIGHT});
    }

    void LayoutPlot(const ImgSize& target) {
        constexpr u32 heightPercent = 60;
        // The maximum keeps the unsigned subtraction from wrapping around: a target narrower than
        // SIDE_WIDTH gets a plot of width 0 without points. A target of 1024 x 768 gets 832 x 460
        // pixels, from y = 154 to 614.
        u32 width = std::max(target.width, SIDE_WIDTH) - SIDE_WIDTH, height = target.height * heightPercent / 100;
        f32 upper = f32((target.height - height) / 2);
        plot = {.left = MARGIN, .lower = upper + f32(height), .right = f32(width + MARGIN), .upper = upper};
        for (size_t i = 0; i < samples.size(); ++i) {
            samples[i].clear();
            // All points exist from the start, on the lower edge, so a new graph shows a flat line
            // that samples replace from the left. A width of 832 gives 416 points.
            for (u32 k = 0; k < width / POINT_STEP; ++k)
                samples[i].push_back({f32(MARGIN + k * POINT_STEP), plot.lower, 0, 1, colors[i]});
        }
        nextSample = 0;
    }
    void AddLine(f32 x0, f32 y0, f32 x1, f32 y1, u32 color) {
        lineVertices.push_back({x0, y0, 0, 1, color});
        lineVertices.push_back({x1, y1, 0, 1, color});
    }
    void AddFrame(const Box& box) {
        AddLine(box.left, box.upper, box.left, box.lower, WHITE);
        AddLine(box.left, box.lower, box.right, box.lower, WHITE);
        AddLine(box.right, box.lower, box.right, box.upper, WHITE);
        AddLine(box.right, box.upper, box.left, box.upper, WHITE);
    }
    void LayoutToggles(const Box& box) {
        constexpr u32 gap = 2, checkBoxSize = LINE_HEIGHT;
        // Gap, check box and gap add up to 20 pixels, which is also TOGGLE_HEIGHT, so the boxes
        // are evenly spaced in both directions.
        constexpr u32 checkBoxRight = gap + checkBoxSize, nameLeft = checkBoxRight + gap;
        AddFrame(box);
        titles.AddQuad(box.left + 1, box.upper - LINE_HEIGHT, TITLE_TOGGLES, WHITE);
        for (u32 i = 0; i < toggleCount; ++i) {
            f32 y = box.upper + gap + f32(TOGGLE_HEIGHT * i);
            Box checkBox = {
                .left = box.left + gap, .lower = y + checkBoxSize, .right = box.left + checkBoxRight, .upper = y};
            bool isOn = toggles >> i & 1;
            AddFrame(checkBox);
            if (isOn) {                           // a check mark
                // The mark is two strokes that meet a third of the way across, 2 pixels above the
                // lower edge.
                f32 lowestX = checkBox.left + (checkBox.right - checkBox.left) / 3;
                AddLine(checkBox.left + 1, (checkBox.upper + checkBox.lower) / 2, lowestX, checkBox.lower - 2, WHITE);
                AddLine(lowestX, checkBox.lower - 2, checkBox.right - 1, checkBox.upper + 1, WHITE);
            }
            toggleNames.AddQuad(box.left + nameLeft, y, i, isOn ? WHITE : GREY);
        }
    }
};

namespace {

// Returns null if the id is beyond the list, or if its graph hasn't been created or has been
// released.
DdiPerfGraph* FindCurrentGraph(const DdiPerfHud& hud) {
    return hud.currentGraphId < hud.graphs.size() ? hud.graphs[hud.currentGraphId].get() : nullptr;
}

}  // namespace

// Defined here because the header only declares DdiPerfGraph, and std::unique_ptr needs the
// complete type to delete it.
DdiPerfHud::DdiPerfHud() = default;
DdiPerfHud::~DdiPerfHud() = default;

std::unique_ptr<DdiPerfHud> Dx9PerfHudCreate() {
    return std::make_unique<DdiPerfHud>();
}

void Dx9PerfHudSample(DdiDeviceContext& context, const DdiPerfSample& packet) {
    auto& graphs = context.perfHud->graphs;
    if (graphs.size() <= packet.graphId)
        graphs.resize(packet.graphId + 1);
    std::unique_ptr<DdiPerfGraph>& graph = graphs[packet.graphId];
    if (!graph) {
        GrPerfGraphInfo info;
        GrPerfGraphGetInfo(packet.graphId, info);
        // The slot stays empty, so the next sample asks for the description again.
        if (!info.seriesCount)
            return;
        graph = std::make_unique<DdiPerfGraph>(info);
        // Ids can be reused. The mark makes the renderer report the graph's destruction, and
        // Dx9PerfHudRelease has to drop this copy before another graph gets the id.
        GrIdMarkDevice(context.deviceId, GR_ID_PERF_GRAPH, packet.graphId);
    }
    graph->AddSample(packet.values);
}

void Dx9PerfHudDraw(DdiDeviceContext& context) {
    DdiPerfHud& hud = *context.perfHud;
    if (!hud.isEnabled)
        return;
    // Finds a graph at the start, when the selected slot may still be empty.
    if (!FindCurrentGraph(hud))
        Dx9PerfHudSelect(hud, false);
    DdiPerfGraph* graph = FindCurrentGraph(hud);
    if (!graph)
        return;
    if (graph->needsLayout || graph->layoutSize != context.backBufferSize)
        graph->Layout(context.backBufferSize);

    IDirect3DDevice9& device = *context.device.Get();
    // Scenes can't be nested in Direct3D, so the frame's own scene must have ended before this.
    device.BeginScene();
    Dx9DevCheck(device.SetTexture(0, nullptr));
    // SetFVF replaces the vertex declaration, and DrawPrimitiveUP clears the source of stream 0.
    // Whatever is drawn next has to set both again.
    Dx9DevCheck(device.SetFVF(LineVertex::FORMAT));
    device.DrawPrimitiveUP(D3DPT_LINELIST, u32(graph->lineVertices.size() / 2), graph->lineVertices.data(),
                           sizeof(LineVertex));
    // A strip of n points has n - 1 lines. The check also keeps the unsigned subtraction from
    // wrapping around for an empty series.
    for (const auto& series : graph->samples)
        if (series.size() > 1)
            device.DrawPrimitiveUP(D3DPT_LINESTRIP, u32(series.size() - 1), series.data(), sizeof(LineVertex));
    Dx9DevCheck(device.SetFVF(TextVertex::FORMAT));
    for (TextBlock* block : {&graph->values, &graph->titles, &graph->legend, &graph->toggleNames})
        block->Draw(device);
    Dx9DevCheck(device.SetTexture(0, nullptr));
    device.EndScene();
}

// Selects the next or previous graph that exists.
void Dx9PerfHudSelect(DdiPerfHud& hud, bool isBackward) {
    u32 count = u32(hud.graphs.size());
    for (u32 i = 0; i < count; ++i) {
        // Adding `count - 1` is a step back without going below zero: with four graphs, 0 becomes
        // 3. The last pass returns to the starting graph, so a single graph stays selected. With
        // an empty list the loop doesn't run, and there is no modulo by zero.
        hud.currentGraphId = (hud.currentGraphId + (isBackward ? count - 1 : 1)) % count;
        if (hud.graphs[hud.currentGraphId])
            return;
    }
}

// The keys 0 to 9 and a to z switch the toggles of the current graph.
void Dx9PerfHudKey(DdiPerfHud& hud, u32 character) {
    DdiPerfGraph* graph = FindCurrentGraph(hud);
    bool isDigit = character >= '0' && character <= '9', isLetter = character >= 'a' && character <= 'z';
    if (!graph || (!isDigit && !isLetter))
        return;
    u32 toggle = isDigit ? character - '0' : character - 'a' + 10;
    // The key a is toggle 10. The modulo keeps the shift within the 32 bits, so w, which is 32,
    // switches bit 0 like the key 0.
    graph->toggles ^= 1u << toggle % 32;
    // Check marks and name colours are part of the vertices, so they have to be built again. The
    // samples stay because the size is the same.
    graph->needsLayout = true;
    GrPerfGraphSetToggles(hud.currentGraphId, graph->toggles);
}

void Dx9PerfHudRelease(DdiPerfHud& hud, u32 graphId) {
    if (graphId >= hud.graphs.size() || !hud.graphs[graphId])
        return;
    hud.graphs[graphId] = nullptr;
    // The slot has to be cleared first, or the search could end at the released graph. If no other
    // graph is left, the id stays and FindCurrentGraph returns null.
    if (hud.currentGraphId == graphId)
        Dx9PerfHudSelect(hud, false);
}
