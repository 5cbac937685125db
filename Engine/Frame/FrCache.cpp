#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"

#include <algorithm>
#include <bit>

namespace {

enum class Kind : u8 { Models, SelfDraw, OwnArea, ClipArea };

struct Command {
    Kind kind;
    u32 first;                              // of the models, or the frame's place in the frame list
    u32 count;
};

struct Cache {
    std::vector<CFrame*> order;             // from the lowest to the topmost
    std::vector<CFrame*> scratch;
    bool orderValid = false;
    s32 interfaceShown = 0;                 // hidden below 0

    std::vector<Command> commands;
    std::vector<HGrModel> models;           // the layers own them, and clear this list before they let one go
    std::vector<CFrame*> frames;
    bool replaying = false;
    bool stale = false;                     // while the commands run they only hear that they are out of date
    std::vector<HGrModel> released;         // meanwhile
    std::vector<std::vector<HGrModel>> buckets;
};
Cache& State() {
    static Cache cache;
    return cache;
}

// The highest level in the frame's subtree. Siblings of one priority share their level.
u32 Visit(CFrame& frame, u32 level) {
    Cache& cache = State();
    if (frame.flags & FR_HIDE_MASK)
        return 0;
    if (cache.interfaceShown >= 0 || !(frame.flags & FR_INTERFACE)) {
        frame.drawLevel = level;
        cache.order.push_back(&frame);
    }
    u32 highest = level, childLevel = level + 1;
    const CFrame* previous = nullptr;
    for (CFrame& child : frame.priorityChildren) {
        if (child.style & FRAME_STYLE_WINDOW)
            continue;
        if (previous && child.priority != previous->priority)
            childLevel = highest + 1;
        highest = std::max(highest, Visit(child, childLevel));
        previous = &child;
    }
    return highest;
}

// By level; frames of one level keep their order.
void SortByLevel(u32 highest) {
    Cache& cache = State();
    std::vector<u32> places(highest + 2);
    for (const CFrame* frame : cache.order)
        ++places[frame->drawLevel + 1];
    for (u32 i = 1; i < places.size(); ++i)
        places[i] += places[i - 1];
    cache.scratch.resize(cache.order.size());
    for (CFrame* frame : cache.order)
        cache.scratch[places[frame->drawLevel]++] = frame;
    cache.order.swap(cache.scratch);
}

void MakeOrder() {
    Cache& cache = State();
    cache.order.clear();
    std::vector<CFrame*> windows;
    for (CFrame& window : FrWindows()) {
        windows.push_back(&window);
        // A window's own ones, such as a question, stay above it when it is activated.
        std::ranges::stable_partition(windows, [&](const CFrame* other) {
            return other == &window || !FrContains(window, other);
        });
    }
    u32 highest = Visit(FrRoot(), 0);
    for (CFrame* window : windows)
        if (FrIsVisible(*window))
            highest = std::max(highest, Visit(*window, highest + 1));
    SortByLevel(highest);
    cache.orderValid = true;
}

void Clear() {
    Cache& cache = State();
    cache.commands.clear();
    cache.models.clear();
    cache.frames.clear();
    cache.stale = false;
}

bool Usable(FrameRect rect) {
    FrameSize screen = FrameGetScreenSize();
    return std::max(rect.left, 0.0f) < std::min(rect.right, screen.width) &&
           std::max(rect.bottom, 0.0f) < std::min(rect.top, screen.height);
}

FrameRect Area(const CFrame& frame, Kind kind) {
    return kind == Kind::OwnArea ? frame.ownArea : FrClipArea(frame);
}

// Frames of one level that share a viewport are drawn together: the first layer of each, then the second, and so on.
class ListMaker {
public:
    void Add(CFrame& frame) {
        if (frame.drawLevel != std::exchange(m_level, frame.drawLevel))
            Flush();
        constexpr struct { u32 layers; Kind area; } passes[] = {
            {0x00F, Kind::ClipArea}, {0x1F0, Kind::OwnArea}, {0x200, Kind::ClipArea}};
        const u32 filled = frame.models.Filled() | (frame.overlay && frame.overlay->model ? 1 : 0);
        m_bucket = 0;
        for (const auto& pass : passes) {
            bool selfDraw = pass.area == Kind::OwnArea && frame.style & FRAME_STYLE_VIEW;
            u32 layers = filled & pass.layers;
            if ((!selfDraw && !layers) || !SetArea(frame, pass.area))
                continue;
            if (selfDraw) {
                Flush();
                AddFrame(frame, Kind::SelfDraw);
            }
            for (; layers; layers &= layers - 1)
                AddLayer(frame, u32(std::countr_zero(layers)));
        }
    }

    void Flush() {
        for (auto& bucket : m_cache.buckets) {
            if (bucket.empty())
                continue;
            m_cache.commands.push_back({Kind::Models, u32(m_cache.models.size()), u32(bucket.size())});
            m_cache.models.insert(m_cache.models.end(), bucket.begin(), bucket.end());
            bucket.clear();
        }
    }

private:

    bool SetArea(CFrame& frame, Kind kind) {
        FrameRect area = Area(frame, kind);
        if (area == m_area)
            return m_usable;
        m_area = area;
        m_usable = Usable(area);
        if (m_usable) {
            Flush();
            AddFrame(frame, kind);
        }
        return m_usable;
    }

    void AddFrame(CFrame& frame, Kind kind) {
        m_cache.commands.push_back({kind, u32(m_cache.frames.size()), 1});
        m_cache.frames.push_back(&frame);
    }

    void AddLayer(const CFrame& frame, u32 layer) {
        std::span<const HGrModel> models = frame.models.Layer(layer);
        HGrModel overlay = !layer && frame.overlay ? frame.overlay->model : nullptr;
        if (m_bucket == m_cache.buckets.size())
            m_cache.buckets.emplace_back();
        auto& bucket = m_cache.buckets[m_bucket++];
        if (overlay)
            bucket.push_back(overlay);
        bucket.insert(bucket.end(), models.begin(), models.end());
    }

    Cache& m_cache = State();
    FrameRect m_area{-1, -1, -1, -1};
    bool m_usable = false;
    u32 m_level = 0;
    u32 m_bucket = 0;
};

void MakeCommands() {
    ListMaker maker;
    for (CFrame* frame : FrDrawOrder())
        maker.Add(*frame);
    maker.Flush();
}

GrViewport SetViewport(const CFrame& frame, Kind kind, GrViewport current) {
    FrameRect area = Area(frame, kind);
    FrameSize screen = FrameGetScreenSize();
    GrViewport viewport{std::max(area.left / screen.width, 0.0f), std::max(area.bottom / screen.height, 0.0f),
                        std::min(area.right / screen.width, 1.0f), std::min(area.top / screen.height, 1.0f)};
    if (viewport.left > viewport.right || viewport.bottom > viewport.top) {
        LogPrintf(LOG_PERF, "FrCache: ignored invalid %s viewport rect (%0.6f,%0.6f,%0.6f,%0.6f)",
                  kind == Kind::OwnArea ? "client" : "frame", viewport.left, viewport.bottom, viewport.right,
                  viewport.top);
        return current;
    }
    GrDevSetViewport(nullptr, viewport);
    return viewport;
}

void Replay(f32 seconds) {
    Cache& cache = State();
    constexpr GrViewport whole{0, 0, 1, 1};
    GrViewport viewport = whole;
    for (const Command& command : cache.commands) {
        if (command.kind == Kind::Models) {
            GrDevRenderModels(nullptr, command.count, &cache.models[command.first], 0);
            continue;
        }
        // A frame that ended during the replay is shown this last time.
        CFrame& frame = *cache.frames[command.first];
        if (command.kind != Kind::SelfDraw) {
            viewport = SetViewport(frame, command.kind, viewport);
        } else if (FrAlive(frame) && !(frame.flags & FR_NO_SELF_DRAW)) {
            FrameSelfDrawMsg msg{seconds, {viewport.left, viewport.bottom, viewport.right, viewport.top}};
            FrSend(frame, FRAME_MSG_SELF_DRAW, &msg);
        }
    }
    GrDevSetViewport(nullptr, whole);
}

}  // namespace

void FrOrderInvalidate() {
    State().orderValid = false;
    FrDrawListInvalidate();
    FrMouseAskHover();
}

void FrDrawListInvalidate() {
    Cache& cache = State();
    if (cache.replaying)
        cache.stale = true;
    else if (!cache.commands.empty())
        Clear();
}

const std::vector<CFrame*>& FrDrawOrder() {
    if (!State().orderValid)
        MakeOrder();
    return State().order;
}

u32 FrDrawLevel(const CFrame& frame) {
    FrDrawOrder();
    return frame.drawLevel;
}

void FrCacheFlagsChanged(u32 changed) {
    if (changed & (FR_HIDE_MASK | FR_INTERFACE))
        FrOrderInvalidate();
}

void FrCacheDraw(f32 seconds) {
    Cache& cache = State();
    FrDrawOrder();
    if (cache.commands.empty())
        MakeCommands();
    cache.replaying = true;
    Replay(seconds);
    cache.replaying = false;
    if (cache.stale)
        Clear();
    for (HGrModel model : std::exchange(cache.released, {}))
        HandleClose(model);
}

void FrReleaseModel(HGrModel model) {
    FrDrawListInvalidate();
    if (State().replaying)
        State().released.push_back(model);
    else
        HandleClose(model);
}

void FrCacheShutdown() {
    Clear();
    State() = {};
}

void FrameShowUi(bool show) {
    bool before = FrameIsUiShown();
    State().interfaceShown += show ? 1 : -1;
    if (before != FrameIsUiShown())
        FrOrderInvalidate();
}

bool FrameIsUiShown() { return State().interfaceShown >= 0; }
