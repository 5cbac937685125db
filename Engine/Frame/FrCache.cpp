#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace {

enum class CommandType : u8 { Models, SelfDraw, InnerClip, OuterClip };

struct Command {
    CommandType type;
    CFrame* frame = nullptr;                // for all types except Models
    u32 firstModel = 0, modelCount = 0;
};

struct Cache {
    std::vector<CFrame*> order;             // from the lowest to the topmost frame
    std::vector<CFrame*> scratch;
    bool isOrderValid = false;
    s32 interfaceShowCount = 0;             // the interface is hidden if this is below 0

    std::vector<Command> commands;
    std::vector<HGrModel> models;           // owned by the frames; cleared before one of them is closed
    bool isRunning = false;
    bool isStale = false;                   // the commands are out of date, but can't be cleared while they run
    std::vector<HGrModel> modelsToClose;    // after the commands have run
    std::vector<std::vector<HGrModel>> buckets;    // see CommandBuilder
};
Cache& State() {
    static Cache cache;
    return cache;
}

// Adds the frame and its children to the drawing order, and returns the highest level in this subtree. Siblings with
// the same priority share a level.
u32 AddToOrder(CFrame& frame, u32 level) {
    Cache& cache = State();
    if (frame.flags & FR_HIDE_MASK)
        return 0;
    // While the interface is hidden, skip its frames. Frames inside them that aren't part of it are still drawn.
    const bool isDrawn = cache.interfaceShowCount >= 0 || !(frame.flags & FR_INTERFACE);
    if (isDrawn) {
        frame.drawLevel = level;
        cache.order.push_back(&frame);
    }
    u32 highest = level, childLevel = level + 1;
    const CFrame* previous = nullptr;
    for (CFrame& child : frame.priorityChildren) {
        if (child.style & FRAME_STYLE_WINDOW)
            continue;
        if (previous && child.priority != previous->priority)
            childLevel = highest + 1;           // above everything inside the children of the previous priority
        highest = std::max(highest, AddToOrder(child, childLevel));
        previous = &child;
    }
    return highest;
}

// Sorts the drawing order by level. Frames on the same level keep their order. For thousands of frames, this counting
// sort is several times as fast as std::stable_sort.
void SortByLevel(u32 highest) {
    Cache& cache = State();
    std::vector<u32> frameCounts(highest + 1);      // on each level
    for (const CFrame* frame : cache.order)
        ++frameCounts[frame->drawLevel];
    std::vector<u32> positions(highest + 1);        // where the next frame of each level belongs
    std::exclusive_scan(frameCounts.begin(), frameCounts.end(), positions.begin(), 0u);
    cache.scratch.resize(cache.order.size());
    for (CFrame* frame : cache.order) {
        cache.scratch[positions[frame->drawLevel]] = frame;
        ++positions[frame->drawLevel];
    }
    cache.order.swap(cache.scratch);
}

// Moves the windows that belong to `container`, such as message boxes, in front of it. `windows` begins with the lowest
// one.
void RaiseContainedWindows(std::vector<CFrame*>& windows, const CFrame& container) {
    std::ranges::stable_partition(windows, [&container](const CFrame* window) {
        const bool isContained = window != &container && FrContains(container, window);
        return !isContained;
    });
}

void BuildOrder() {
    Cache& cache = State();
    cache.order.clear();
    std::vector<CFrame*> windows;
    // A window can be listed before the window that contains it. So after adding a window, take the windows inside it
    // that were added earlier, and move them in front of it.
    for (CFrame& window : FrGetWindows()) {
        windows.push_back(&window);
        RaiseContainedWindows(windows, window);
    }
    u32 highest = AddToOrder(FrRoot(), 0);
    for (CFrame* window : windows)
        if (FrIsVisible(*window))
            highest = std::max(highest, AddToOrder(*window, highest + 1));
    SortByLevel(highest);
    cache.isOrderValid = true;
}

void ClearCommands() {
    Cache& cache = State();
    cache.commands.clear();
    cache.models.clear();
    cache.isStale = false;
}

bool IsOnScreen(FrameRect rect) {
    FrameSize screen = FrameGetScreenSize();
    return std::max(rect.left, 0.0f) < std::min(rect.right, screen.width) &&
           std::max(rect.bottom, 0.0f) < std::min(rect.top, screen.height);
}

FrameRect GetClip(const CFrame& frame, CommandType type) {
    return type == CommandType::InnerClip ? frame.innerClip : FrGetOuterClip(frame);
}

// The layers of a frame, in groups that are clipped in the same way
constexpr u32 LOWER_LAYERS = 0x00F, INNER_LAYERS = 0x1F0, TOP_LAYER = 0x200;

// Builds the list of commands. Frames on the same level that share a viewport are drawn together: first the lowest
// layer of each frame, then the next one of each, and so on. Bucket n collects the models of the n-th filled layer of
// each frame.
class CommandBuilder {
public:
    void Add(CFrame& frame) {
        if (frame.drawLevel != m_level)
            Flush();
        m_level = frame.drawLevel;
        m_nextBucket = 0;
        AddLayers(frame, LOWER_LAYERS, CommandType::OuterClip);
        AddLayers(frame, INNER_LAYERS, CommandType::InnerClip);
        AddLayers(frame, TOP_LAYER, CommandType::OuterClip);
    }

    // Adds commands that draw the collected models.
    void Flush() {
        for (auto& bucket : m_cache.buckets) {
            if (bucket.empty())
                continue;
            m_cache.commands.push_back({.type = CommandType::Models,
                                        .firstModel = u32(m_cache.models.size()),
                                        .modelCount = u32(bucket.size())});
            m_cache.models.insert(m_cache.models.end(), bucket.begin(), bucket.end());
            bucket.clear();
        }
    }

private:
    // Adds the frame's models on these layers, which are all clipped to the same area. If the frame draws itself, the
    // command for that comes just before its inner layers, so that they appear on top.
    void AddLayers(CFrame& frame, u32 layerMask, CommandType clip) {
        const bool hasOverlay = frame.overlay && frame.overlay->model;
        const u32 overlayMask = hasOverlay ? 1u << 0 : 0;   // the overlay of a modal frame belongs to layer 0
        u32 layers = (frame.models.FilledLayers() | overlayMask) & layerMask;
        const bool drawsItself = clip == CommandType::InnerClip && frame.style & FRAME_STYLE_VIEW;
        const bool isEmpty = !layers && !drawsItself;
        if (isEmpty || !SetClip(frame, clip))
            return;
        if (drawsItself) {
            Flush();
            m_cache.commands.push_back({CommandType::SelfDraw, &frame});
        }
        for (; layers; layers &= layers - 1)    // for each set bit
            AddLayer(frame, u32(std::countr_zero(layers)));
    }

    // Adds a command that clips the following models, unless the clip area is the same as before. Returns false if that
    // area is empty or off the screen.
    bool SetClip(CFrame& frame, CommandType type) {
        FrameRect clip = GetClip(frame, type);
        if (clip == m_clip)
            return m_isOnScreen;
        m_clip = clip;
        m_isOnScreen = IsOnScreen(clip);
        if (m_isOnScreen) {
            Flush();
            m_cache.commands.push_back({type, &frame});
        }
        return m_isOnScreen;
    }

    void AddLayer(const CFrame& frame, u32 layer) {
        std::span<const HGrModel> models = frame.models.Layer(layer);
        HGrModel overlay = !layer && frame.overlay ? frame.overlay->model : nullptr;
        if (m_nextBucket == m_cache.buckets.size())
            m_cache.buckets.emplace_back();
        auto& bucket = m_cache.buckets[m_nextBucket];
        ++m_nextBucket;
        if (overlay)
            bucket.push_back(overlay);
        bucket.insert(bucket.end(), models.begin(), models.end());
    }

    Cache& m_cache = State();
    FrameRect m_clip{-1, -1, -1, -1};
    bool m_isOnScreen = false;
    u32 m_level = 0;
    u32 m_nextBucket = 0;                   // for the next filled layer of the current frame
};

void BuildCommands() {
    CommandBuilder builder;
    for (CFrame* frame : FrGetDrawOrder())
        builder.Add(*frame);
    builder.Flush();
}

// Returns the new viewport, or the current one if the frame's area is invalid.
GrViewport SetViewport(const CFrame& frame, CommandType type, GrViewport current) {
    FrameRect clip = GetClip(frame, type);
    FrameSize screen = FrameGetScreenSize();
    GrViewport viewport{std::max(clip.left / screen.width, 0.0f), std::max(clip.bottom / screen.height, 0.0f),
                        std::min(clip.right / screen.width, 1.0f), std::min(clip.top / screen.height, 1.0f)};
    if (viewport.left > viewport.right || viewport.bottom > viewport.top) {
        LogPrintf(LOG_PERF, "FrCache: ignored invalid %s viewport rect (%0.6f,%0.6f,%0.6f,%0.6f)",
                  type == CommandType::InnerClip ? "client" : "frame", viewport.left, viewport.bottom, viewport.right,
                  viewport.top);
        return current;
    }
    GrDevSetViewport(nullptr, viewport);
    return viewport;
}

void RunCommands(f32 seconds) {
    Cache& cache = State();
    constexpr GrViewport fullScreen{0, 0, 1, 1};
    GrViewport viewport = fullScreen;
    for (const Command& command : cache.commands) {
        if (command.type == CommandType::Models) {
            GrDevRenderModels(nullptr, command.modelCount, &cache.models[command.firstModel], 0);
            continue;
        }
        // An earlier command may have destroyed the frame. Its models are still drawn this time, so set their viewport.
        CFrame& frame = *command.frame;
        if (command.type != CommandType::SelfDraw) {
            viewport = SetViewport(frame, command.type, viewport);
        } else if (FrIsAlive(frame) && !(frame.flags & FR_NO_SELF_DRAW)) {
            FrameSelfDrawMsg msg{seconds, {viewport.left, viewport.bottom, viewport.right, viewport.top}};
            FrSend(frame, FRAME_MSG_SELF_DRAW, &msg);
        }
    }
    GrDevSetViewport(nullptr, fullScreen);
}

}  // namespace

void FrOrderInvalidate() {
    State().isOrderValid = false;
    FrDrawListInvalidate();
    FrMouseInvalidateHover();
}

void FrDrawListInvalidate() {
    Cache& cache = State();
    if (cache.isRunning)
        cache.isStale = true;
    else if (!cache.commands.empty())
        ClearCommands();
}

const std::vector<CFrame*>& FrGetDrawOrder() {
    if (!State().isOrderValid)
        BuildOrder();
    return State().order;
}

u32 FrGetDrawLevel(const CFrame& frame) {
    FrGetDrawOrder();
    return frame.drawLevel;
}

void FrCacheOnFlagsChanged(u32 changed) {
    if (changed & (FR_HIDE_MASK | FR_INTERFACE))
        FrOrderInvalidate();
}

void FrCacheDraw(f32 seconds) {
    Cache& cache = State();
    FrGetDrawOrder();                       // brings the order up to date
    if (cache.commands.empty())
        BuildCommands();
    cache.isRunning = true;
    RunCommands(seconds);
    cache.isRunning = false;
    if (cache.isStale)
        ClearCommands();
    for (HGrModel model : std::exchange(cache.modelsToClose, {}))
        HandleClose(model);
}

void FrReleaseModel(HGrModel model) {
    FrDrawListInvalidate();
    if (State().isRunning)
        State().modelsToClose.push_back(model);
    else
        HandleClose(model);
}

void FrCacheShutdown() {
    ClearCommands();
    State() = {};
}

void FrameShowUi(bool show) {
    bool wasShown = FrameIsUiShown();
    State().interfaceShowCount += show ? 1 : -1;
    if (wasShown != FrameIsUiShown())
        FrOrderInvalidate();
}

bool FrameIsUiShown() { return State().interfaceShowCount >= 0; }
