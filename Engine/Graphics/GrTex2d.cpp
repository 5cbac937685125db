#include "Engine/Graphics/GrTex2d.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Mem.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Image/ImgAdj.h"
#include "Engine/Image/ImgMip.h"
#include "Engine/Image/ImgSample.h"
#include "Engine/Image/ImgUnpack.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 CURSOR_SIDE = 32;
constexpr u32 PLACEHOLDER_SIDE = 4;
// A DXT1 block in which every pixel is transparent.
alignas(8) constexpr u8 PLACEHOLDER[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// The budget for the changes of a frame. A change costs 1, but blending a large image costs more.
constexpr u32 FRAME_BUDGET = 60, LARGE_BLEND_COST = 10, LARGE_SIDE = 64;

GrTextureCache& GetFileCache() {
    static auto* files = new GrTextureCache("Texture '%s' file not found");
    return *files;
}

constexpr std::nullptr_t NEW_CHANGE = nullptr;    // for CanRun: not in the queue, so it only runs if that is empty

std::vector<CIGrTexture2dData*> s_pending;        // have queued changes, in the order of the last request
std::vector<CIGrTexture2dData*> s_dirty;          // have changed rectangles
u32 s_spentBudget;
u32 s_budget = FRAME_BUDGET;

CIGrTexture* Get(HGrTexture handle) {
    CIGrTexture* texture = HandleGet(handle, HandleKey("grtx"));
    ASSERT(texture && texture->GetKind() == GR_TEXTURE_2D);
    return texture;
}

CIGrTexture2dData& GetTextureData(HGrTexture handle) {
    return static_cast<CIGrTexture2dData&>(*Get(handle)->GetData());
}

// Returns the pixels so that the caller can change them. If other textures share them, they are copied first.
CIGrTexture2dData& GetUniqueData(HGrTexture handle) {
    Get(handle)->MakeUnique();
    CIGrTexture2dData& data = GetTextureData(handle);
    ASSERT(data.Flags() & GR_TEX_DYNAMIC);
    return data;
}

void CheckFormatAndSize(ImgFormat format, const ImgSize& size) {
    ASSERT(format < IMG_FORMAT_COUNT && !(ImgFmtGetFlags(format) & IMG_FMT_PALETTE));
    ASSERT(!GrTextureCheckSize(size, false));
}

HGrTexture CreateTexture(CIGrTexture2dData* data) {
    return GrTextureWrap(new CIGrTexture(GrRef<CIGrTextureData>(data), !(data->Flags() & GR_TEX_DYNAMIC)));
}

}  // namespace

CIGrTexture2dData::~CIGrTexture2dData() {
    while (!m_queue.empty())
        RemoveFromQueues(OpPtr(m_queue.back()));
    std::erase(s_dirty, this);
    MemFree(m_levels);
}

// Returns whether a change from this texture's queue is still needed when this texture isn't used any more.
bool CIGrTexture2dData::IsNeededByOthers(const OpPtr& op) const {
    const CIGrTexture2dData* target = op->target;
    if (target == this)
        return false;
    if (target->m_users != 0)
        return true;
    // Later changes of the other texture may depend on this one.
    const bool hasLaterChanges = target->m_queue.back() != op;
    return hasLaterChanges;
}

void CIGrTexture2dData::RemoveUser(CIGrTexture* texture) {
    // When the last user is removed, drop the pending changes, beginning with the last one. But if a change copies
    // these pixels to a texture that still needs them, keep it and all changes before it.
    if (m_users == 1) {
        while (!m_queue.empty()) {
            OpPtr op = m_queue.back();
            if (IsNeededByOthers(op))
                break;
            RemoveFromQueues(op);
        }
    }
    CIGrTextureData::RemoveUser(texture);
}

void CIGrTexture2dData::SetData(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount,
                                u32 wantedLevelCount, bool takeOwnership) {
    ASSERT(!m_levels);
    auto* chain = const_cast<ImgMipChain>(levels);
    if ((m_flags & GR_TEX_CURSOR) && (size.width != CURSOR_SIDE || size.height != CURSOR_SIDE)) {
        LogPrintf(LOG_ERROR, "Cursor dimensions must be %ux%u", CURSOR_SIDE, CURSOR_SIDE);
        if (takeOwnership)
            MemFree(chain);
        return;
    }
    // Use the chain as it is if that is allowed. Otherwise, copy it.
    bool hasPixels = levels && !(m_flags & GR_TEX_RENDER_TARGET);
    bool useChain = hasPixels && takeOwnership && ImgMemValidate(chain, format, size, 0, false);
    m_levelCount = ChooseLevelCount(format, size, levelCount, wantedLevelCount);
    m_format = format;
    m_size = size;
    if (useChain) {
        m_levels = chain;
    } else if (hasPixels) {
        m_levels = ImgMemAlloc(format, size, m_levelCount, nullptr);
        ImgBltConvert(m_levels, nullptr, format, nullptr, levels, nullptr, format, nullptr, size,
                      std::min(m_levelCount, levelCount), 0, nullptr);
    }
    if (takeOwnership && !useChain)
        MemFree(chain);
    if (m_levels && levelCount > 0 && levelCount < m_levelCount)
        ImgMipGenerate(m_levels, m_format, m_size, nullptr, levelCount, m_levelCount);

    m_loaded = true;
    MarkFullDirty();
    RunOps(false);                                // changes that have waited for the pixels
}

void CIGrTexture2dData::SetPlaceholder() {
    const u8* block = PLACEHOLDER;
    MemFree(std::exchange(m_levels, nullptr));
    SetData(const_cast<u8* const*>(&block), IMG_DXT1, {PLACEHOLDER_SIDE, PLACEHOLDER_SIDE}, 1, 0, false);
}

const char* CIGrTexture2dData::Decode(const void* bytes, u32 size) {
    ImgMipChain levels = nullptr;
    ImgFormat format;
    ImgSize imageSize;
    u32 levelCount = 0;
    if (!bytes || !GrImageLoadMemory(size, bytes, &levels, nullptr, &format, &imageSize, &levelCount))
        return "Texture '%s' format unrecognized";
    if (const char* fault = GrTextureCheckSize(imageSize, false)) {
        GrImageFree(levels);
        return fault;
    }
    SetData(levels, format, imageSize, levelCount, levelCount, true);
    StraightenColors();
    return nullptr;
}

void CIGrTexture2dData::SetRenderTargetInfo(const ImgSize& size, ImgFormat format) {
    m_size = size;
    m_format = format;
    GrIdInvalidate(GR_ID_TEXTURE, Id());
}

void CIGrTexture2dData::Reload(bool wait) {
    ASSERT(m_file);
    m_loaded = false;
    m_file->cache.Reload(*m_file, wait);
}

void CIGrTexture2dData::DiscardData() {
    constexpr u32 keepsPixels = GR_TEX_KEEP_PIXELS | GR_TEX_DYNAMIC;
    ASSERT(m_queue.empty() && (m_flags & GR_TEX_DISCARDABLE) && !(m_flags & keepsPixels) && m_file);
    MemFree(std::exchange(m_levels, nullptr));
}

void CIGrTexture2dData::AddFlags(u32 flags) {
    // Pixels that have to be read or changed must be in memory, not only on the device.
    if ((m_flags & GR_TEX_DISCARDABLE) && (flags & (GR_TEX_DYNAMIC | GR_TEX_KEEP_PIXELS))) {
        bool isDiscarded = CanReload() && m_loaded;           // CanReload() is always false without the flag
        m_flags &= ~u32(GR_TEX_DISCARDABLE);
        if (isDiscarded)
            Reload(false);
    }
    m_flags |= flags;
    StraightenColors();
}

bool CIGrTexture2dData::DetachFromCache() {
    if (m_users > 1)
        return false;
    if (m_file && m_file->cache.IsWaiting(*m_file))
        m_file->cache.StopSharing(*m_file);          // pending changes still need the pixels
    else
        m_file.reset();
    return true;
}

// Loads the pixels if they aren't in memory, and carries out all pending changes.
void CIGrTexture2dData::PrepareForUpload() {
    constexpr bool force = true, wait = true;
    if (!CanRun(NEW_CHANGE)) {                    // the file isn't loaded yet, or changes are pending
        FinishLoad();
        RunOps(force);
    }
    if (CanReload()) {                            // the pixels have been discarded
        // Loading calls MarkFullDirty(), which would notify the device that is fetching the texture. It doesn't while
        // an upload is pending.
        m_uploadPending = true;
        Reload(wait);
    }
    m_uploadPending = false;
}

// Called when a device fetches the texture.
void CIGrTexture2dData::GetInfo(ImgSize& size, u32& levels, u32& flags) {
    PrepareForUpload();
    flags = m_flags;
    bool hasPixels = m_levels || (m_flags & GR_TEX_RENDER_TARGET);
    size = hasPixels ? m_size : ImgSize{PLACEHOLDER_SIDE, PLACEHOLDER_SIDE};
    levels = hasPixels ? m_levelCount : 1;
}

ImgFormat CIGrTexture2dData::GetFormat() {
    if (CanReload())
        Reload(true);
    return m_levels || (m_flags & GR_TEX_RENDER_TARGET) ? m_format : IMG_DXT1;
}

const u8* CIGrTexture2dData::GetLevel(u32 level, ImgFormat& format, ImgSize& size) {
    ASSERT(!(m_flags & GR_TEX_RENDER_TARGET));
    if (!m_levels) {
        format = IMG_NONE;
        size.width = size.height = std::max(PLACEHOLDER_SIDE >> level, 1u);
        return nullptr;
    }
    ASSERT(level < m_levelCount);
    format = m_format;
    size = ImgCalcLevelSize(m_size, level);
    return m_levels[level];
}

u8* const* CIGrTexture2dData::GetLevels(ImgFormat& format, ImgSize& size) {
    ASSERT(!(m_flags & GR_TEX_RENDER_TARGET));
    format = m_levels ? m_format : IMG_NONE;
    size = m_levels ? m_size : ImgSize{PLACEHOLDER_SIDE, PLACEHOLDER_SIDE};
    return m_levels;
}

void CIGrTexture2dData::AddDirtyRect(const GrRectU& rect) {
    if (m_uploadPending)
        return;
    if (m_isDirty) {
        m_dirty = {std::min(m_dirty.left, rect.left), std::min(m_dirty.top, rect.top),
                   std::max(m_dirty.right, rect.right), std::max(m_dirty.bottom, rect.bottom)};
        return;
    }
    m_dirty = rect;
    m_isDirty = true;
    s_dirty.push_back(this);
}

void CIGrTexture2dData::FlushDirty() {
    for (CIGrTexture2dData* data : std::exchange(s_dirty, {})) {
        data->m_isDirty = false;
        if (!data->m_uploadPending)               // otherwise, the devices fetch the whole texture
            GrIdNotifyTextureRect(data->Id(), data->m_dirty);
    }
}

u32 CIGrTexture2dData::SampleAlpha(const Vec2& uv, u32 level) {
    if (CanReload())
        Reload(true);
    Flush();
    ASSERT(m_levels);
    ImgFormat format;
    ImgSize size;
    const u8* pixels = GetLevel(std::min(level, m_levelCount - 1), format, size);
    return ImgSampleAlpha(pixels, format, size, uv.x, uv.y);
}

bool CIGrTexture2dData::SaveFile(const char16_t* name) {
    ASSERT(m_levels);
    return GrImageSaveFile(name, m_levels, nullptr, m_format, m_size, m_levelCount);
}

// Pending changes
//
// A change that reads another texture is in the queues of both textures, and only runs when it is the first one in
// both. Both textures then have the right content for it. Example: texture A has the queue [adjust A, copy A to B], and
// B has [copy A to B, adjust B]. To run the changes of B, RunOps first has to run those of A, which also copies A to B.

// A copy replaces all pixels of its target, so it doesn't have to wait until the target is loaded.
bool CIGrTexture2dData::CanRun(const Op* op) const {
    const Op* nextOp = m_queue.empty() ? nullptr : m_queue.front().get();
    const bool replacesPixels = op && op->kind == Op::COPY && op->target == this;
    return op == nextOp && (m_loaded || replacesPixels);
}

bool CIGrTexture2dData::HasBudget() {
    return s_spentBudget < s_budget;
}

// Adds a change to the queues of this texture and of the one that it reads, if any.
void CIGrTexture2dData::Queue(Op op) {
    ASSERT(op.source.Get() != this && !(m_flags & GR_TEX_RENDER_TARGET));
    ASSERT(!op.source || !(op.source->m_flags & GR_TEX_RENDER_TARGET));
    OpPtr sharedOp = std::make_shared<Op>(std::move(op));
    for (CIGrTexture2dData* data : {sharedOp->source.Get(), this}) {
        if (!data)
            continue;
        std::erase(s_pending, data);              // move it to the end of the list
        s_pending.push_back(data);
        data->m_queue.push_back(sharedOp);
    }
    MarkFullDirty();                              // when a device fetches the texture again, GetInfo runs the change
}

void CIGrTexture2dData::RemoveFromQueues(const OpPtr& op) {
    for (CIGrTexture2dData* data : {op->target, op->source.Get()}) {
        if (!data)
            continue;
        std::erase(data->m_queue, op);
        if (data->m_queue.empty())
            std::erase(s_pending, data);
    }
}

// If `force` is true, runs the changes of the other texture that come before `op`, the next change of this texture.
// This may also run `op` itself. Returns false if `op` still has to wait.
bool CIGrTexture2dData::RunEarlierOps(CIGrTexture2dData& other, const OpPtr& op, bool force) {
    if (force) {
        other.FinishLoad();
        other.RunOps(true);
    }
    const bool isStillPending = !m_queue.empty() && m_queue.front() == op;
    return !isStillPending || other.CanRun(op.get());
}

// Runs the pending changes until one has to wait. If `force` is true, ignores the budget and loads the files that are
// needed. This calls itself for the other textures that are involved in the changes. It always ends, because the oldest
// change of all textures is the first one in its queues, so it never has to wait for another change.
void CIGrTexture2dData::RunOps(bool force) {
    // Keep this object alive, because running a change may release it. A new object has no references yet. It must not
    // get one here, because releasing that would destroy the object.
    GrRef<CIGrTexture2dData> self(RefCount() > 0 ? this : nullptr);
    while (!m_queue.empty()) {
        OpPtr op = m_queue.front();
        if (!CanRun(op.get()) || (!force && !HasBudget()))
            return;
        // The other texture that is involved in the change, or null.
        GrRef<CIGrTexture2dData> other(op->target == this ? op->source.Get() : op->target);
        if (other && !other->CanRun(op.get())) {
            if (!RunEarlierOps(*other, op, force))
                return;
            // Now the other texture is ready for `op`, or `op` has already run. Look at the queue again.
            continue;
        }
        op->target->Execute(*op);
        RemoveFromQueues(op);
        op->source = {};                          // callers of this function may still hold the change
        if (other)
            other->RunOps(force);                 // its next changes may have waited for this one
    }
}

void CIGrTexture2dData::Execute(const Op& op) {
    switch (op.kind) {
        case Op::BLIT:         return DoBlit(*op.source, op.blit);
        case Op::ADJUST:       return DoAdjust(op.adjust);
        case Op::COPY:         return DoCopy(*op.source);
        case Op::REMOVE_LEVEL: return DoRemoveLevel(op.value);
        case Op::UNPACK:       return DoUnpack(op.value);
    }
}

void CIGrTexture2dData::Flush() {
    FinishLoad();
    RunOps(true);
}

void CIGrTexture2dData::UpdateOps() {
    // A texture that is waiting for another one keeps its position in the list. RunOps may also remove other textures
    // from the list.
    for (size_t i = 0; i < s_pending.size() && HasBudget();) {
        CIGrTexture2dData* data = s_pending[i];
        data->RunOps(false);
        if (i < s_pending.size() && s_pending[i] == data)
            ++i;
    }
}

void CIGrTexture2dData::QueueOrBlit(CIGrTexture2dData& source, const Blit& blit) {
    if (CanRun(NEW_CHANGE) && source.CanRun(NEW_CHANGE) && HasBudget())
        DoBlit(source, blit);
    else
        Queue({Op::BLIT, this, &source, blit, {}, 0});
}

void CIGrTexture2dData::QueueOrAdjust(const Adjust& adjust) {
    if (CanRun(NEW_CHANGE) && HasBudget())
        DoAdjust(adjust);
    else
        Queue({Op::ADJUST, this, {}, {}, adjust, 0});
}

void CIGrTexture2dData::QueueOrUnpack(u32 variant) {
    if (CanRun(NEW_CHANGE) && HasBudget())
        DoUnpack(variant);
    else
        Queue({Op::UNPACK, this, {}, {}, {}, variant});
}

void CIGrTexture2dData::QueueOrRemoveLevel(bool markDirty) {
    if (CanRun(NEW_CHANGE))
        DoRemoveLevel(markDirty);
    else
        Queue({Op::REMOVE_LEVEL, this, {}, {}, {}, markDirty});
}

GrRef<CIGrTextureData> CIGrTexture2dData::Duplicate() {
    ASSERT(!(m_flags & GR_TEX_DISCARDABLE));
    auto* copy = new CIGrTexture2dData(m_flags);
    GrRef<CIGrTextureData> reference(copy);
    copy->m_usable = m_usable;
    if (CanRun(NEW_CHANGE))
        copy->DoCopy(*this);
    else
        copy->Queue({Op::COPY, copy, this, {}, {}, 0});
    return reference;
}

bool CIGrTexture2dData::CanChange() const {
    ASSERT((m_flags & GR_TEX_DYNAMIC) && !(m_flags & GR_TEX_RENDER_TARGET));
    return m_usable && m_levels;
}

void CIGrTexture2dData::ConvertToDxt5() {
    if (m_levels) {
        ImgMipChain levels = ImgMemAlloc(IMG_DXT5, m_size, m_levelCount, nullptr);
        ImgBltConvert(levels, nullptr, IMG_DXT5, nullptr, m_levels, nullptr, m_format, nullptr, m_size, m_levelCount, 0,
                      nullptr);
        MemFree(std::exchange(m_levels, levels));
    }
    m_format = IMG_DXT5;
    MarkFullDirty();
}

void CIGrTexture2dData::StraightenColors() {
    if ((m_flags & GR_TEX_STRAIGHT_COLORS) && (m_format == IMG_DXT2 || m_format == IMG_DXT4))
        ConvertToDxt5();
}

void CIGrTexture2dData::DoAdjust(const Adjust& adjust) {
    constexpr u32 colorFlags = IMG_FMT_COLOR | IMG_FMT_LUMINANCE;
    if (!CanChange() || !(ImgFmtGetFlags(m_format) & colorFlags))
        return;
    ImgAdjMatrix matrix;
    ImgAdjMatrixIdentity(matrix);
    if (adjust.brightness != 0 || adjust.contrast != 1)
        ImgAdjBrightnessContrast(matrix, adjust.brightness, adjust.contrast);
    if (adjust.hue != 0 || adjust.saturation != 1 || adjust.value != 1)
        ImgAdjHueSaturation(matrix, adjust.hue, adjust.saturation, adjust.value);
    ImgAdjApply(m_levels, m_format, m_size, m_levelCount, matrix);
    AddDirtyRect({0, 0, m_size.width, m_size.height});
    ++s_spentBudget;
}

void CIGrTexture2dData::DoUnpack(u32 variant) {
    if (!CanChange())
        return;
    if (m_format != IMG_ARGB_8888 && m_format != IMG_DXT5)
        ConvertToDxt5();
    ImgUnpackLevels(m_levels, m_format, m_size, m_levelCount, ImgUnpackMode(variant));
    AddDirtyRect({0, 0, m_size.width, m_size.height});
    ++s_spentBudget;
}

// Removes the largest mip level.
void CIGrTexture2dData::DoRemoveLevel(bool markDirty) {
    if (!CanChange())
        return;
    ImgSize block = ImgFmtGetBlockSize(m_format);
    if (m_levelCount <= 1 || m_size.width == block.width || m_size.height == block.height) {
        LogPrintf(LOG_ERROR, "ProcessRemoveLevel(): Attempted to remove last level");
        return;
    }
    m_size = ImgCalcLevelSize(m_size, 1);
    --m_levelCount;
    m_levels = ImgMemResizeChain(m_levels, m_format, m_size, m_levelCount);
    if (markDirty)
        MarkFullDirty();
}

namespace {

struct Image {
    u8* const* levels;
    ImgFormat  format;
    ImgSize    size;
    u32        levelCount;
};

// Replaces an image with another one of the same size. Levels that only the target has are generated.
void CopyImage(const Image& target, const Image& source, u32 blitFlags) {
    const u32 copiedLevelCount = std::min(target.levelCount, source.levelCount);
    ImgBltConvert(target.levels, nullptr, target.format, nullptr, source.levels, nullptr, source.format, nullptr,
                  target.size, copiedLevelCount, blitFlags, nullptr);
    if (copiedLevelCount < target.levelCount)
        ImgMipGenerate(target.levels, target.format, target.size, nullptr, copiedLevelCount, target.levelCount);
}

// Copies a part of an image to `point`, in all levels of the target.
void CopyRect(const Image& target, const GrPointU& point, const Image& source, const GrRectU& rect, u32 blitFlags) {
    ImgBltRect(target.levels, nullptr, target.format, {point.x, point.y}, target.size, nullptr, source.levels, nullptr,
               source.format, {rect.left, rect.top, rect.right, rect.bottom}, source.size, nullptr, target.levelCount,
               blitFlags, nullptr);
}

}  // namespace

void CIGrTexture2dData::DoCopy(const CIGrTexture2dData& source) {
    ASSERT((m_flags & GR_TEX_DYNAMIC) && !(m_flags & GR_TEX_RENDER_TARGET));
    MemFree(std::exchange(m_levels, nullptr));
    m_size = source.m_size;
    m_format = source.m_format;
    m_usable = source.m_usable;
    m_levelCount = ChooseLevelCount(m_format, m_size, source.m_levelCount, 0);
    if (source.m_levels) {
        m_levels = ImgMemAlloc(m_format, m_size, m_levelCount, nullptr);
        CopyImage({m_levels, m_format, m_size, m_levelCount}, {source.m_levels, m_format, m_size, source.m_levelCount},
                  0);
    }
    m_loaded = true;
    MarkFullDirty();
}

bool CIGrTexture2dData::AllocateLevels(bool willBeOverwritten) {
    if (m_levels)
        return false;
    m_levels = ImgMemAlloc(m_format, m_size, m_levelCount, nullptr);
    for (u32 level = 0; level < m_levelCount && !willBeOverwritten; ++level)
        std::memset(m_levels[level], 0, ImgCalcLevelBytes(m_format, m_size, level));
    return true;
}

// Clips the rectangle to both textures. Returns false if nothing is left of it.
static bool ClipBlit(GrRectU& rect, const ImgSize& sourceSize, GrPointU& point, const ImgSize& targetSize) {
    point = {std::min(point.x, targetSize.width), std::min(point.y, targetSize.height)};
    rect.right = u32(std::min<u64>({rect.right, sourceSize.width, u64(rect.left) + targetSize.width - point.x}));
    rect.bottom = u32(std::min<u64>({rect.bottom, sourceSize.height, u64(rect.top) + targetSize.height - point.y}));
    return rect.left < rect.right && rect.top < rect.bottom;
}

static bool IsCopyPossible(ImgFormat target, ImgFormat source, u32 blitFlags, bool generatesLevels) {
    return ImgBltHasRoute(target, source, blitFlags) && (!generatesLevels || ImgMipIsPossible(target));
}

static u32 GetBlitCost(const ImgSize& sourceSize, u32 blitFlags) {
    if (!(blitFlags & IMG_BLT_BLEND))
        return 0;
    const bool isLarge = sourceSize.width > LARGE_SIDE || sourceSize.height > LARGE_SIDE;
    return isLarge ? LARGE_BLEND_COST : 1;
}

// Checks and clips the rectangle, and makes sure that the formats are compatible.
void CIGrTexture2dData::DoBlit(CIGrTexture2dData& source, const Blit& blit) {
    if (!m_usable)
        return;
    ASSERT(m_loaded && source.m_loaded);
    ASSERT((m_flags & GR_TEX_DYNAMIC) && !(m_flags & GR_TEX_RENDER_TARGET));
    if (!source.m_usable || !source.m_levels)
        return;
    if (m_levelCount == 0 || blit.sourceLevel >= source.m_levelCount) {
        LogPrintf(LOG_ERROR, "ProcessBlt(): Level offset beyond available level data");
        return;
    }
    const ImgSize sourceSize = ImgCalcLevelSize(source.m_size, blit.sourceLevel);
    Blit clipped = blit;
    if (!ClipBlit(clipped.rect, sourceSize, clipped.point, m_size)) {
        LogPrintf(LOG_ERROR, "ProcessBlt(): Rectangle entirely outside bounds");
        return;
    }
    const GrRectU& rect = clipped.rect;
    const bool isWhole = sourceSize == m_size && rect.left == 0 && rect.top == 0 && rect.right == sourceSize.width &&
                         rect.bottom == sourceSize.height;

    // If the formats don't support this copy, convert this texture to DXT5, which supports everything. If that isn't
    // enough, do the same with a copy of the source.
    const u32 copiedLevelCount = isWhole ? source.m_levelCount - blit.sourceLevel : 1;
    const bool generatesLevels = m_levelCount > copiedLevelCount;
    if (!IsCopyPossible(m_format, source.m_format, blit.flags, generatesLevels))
        ConvertToDxt5();
    if (!ImgBltHasRoute(m_format, source.m_format, blit.flags)) {
        ASSERT(source.m_format != IMG_DXT5);
        GrRef<CIGrTexture2dData> converted(new CIGrTexture2dData(m_flags));
        converted->DoCopy(source);
        converted->ConvertToDxt5();
        return DoBlit(*converted, blit);
    }
    CopyPixels(source, clipped, isWhole);
}

// Copies a rectangle that is inside both textures. `isWhole` is true if it covers both completely.
void CIGrTexture2dData::CopyPixels(const CIGrTexture2dData& source, const Blit& blit, bool isWhole) {
    const bool isNew = AllocateLevels(isWhole && !blit.flags);
    const Image targetImage = {m_levels, m_format, m_size, m_levelCount};
    const Image sourceImage = {source.m_levels + blit.sourceLevel, source.m_format,
                               ImgCalcLevelSize(source.m_size, blit.sourceLevel),
                               source.m_levelCount - blit.sourceLevel};
    if (isWhole)
        CopyImage(targetImage, sourceImage, blit.flags);
    else
        CopyRect(targetImage, blit.point, sourceImage, blit.rect, blit.flags);

    const GrPointU& point = blit.point;
    if (isNew)
        MarkFullDirty();
    else if (blit.sourceLevel != 0)
        AddDirtyRect({0, 0, m_size.width, m_size.height});    // more than necessary, but correct
    else
        AddDirtyRect({point.x, point.y, point.x + blit.rect.Width(), point.y + blit.rect.Height()});
    s_spentBudget += GetBlitCost(source.m_size, blit.flags);
}

void CIGrTexture2dData::BltFromMemory(u8* const* levels, ImgFormat format, const ImgSize& imageSize, u32 levelCount,
                                      const GrPointU& point, const ImgSize& rect) {
    ASSERT(m_loaded);
    const bool isNew = AllocateLevels(false);
    ImgBltRect(m_levels, nullptr, m_format, {point.x, point.y}, m_size, nullptr, levels, nullptr, format,
               {0, 0, rect.width, rect.height}, imageSize, nullptr, std::min(m_levelCount, levelCount), 0, nullptr);
    if (isNew)
        MarkFullDirty();
    else
        AddDirtyRect({point.x, point.y, point.x + rect.width, point.y + rect.height});
}

// Creation

HGrTexture GrTextureCreate(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags) {
    ASSERT(levels && levelCount > 0);
    CheckFormatAndSize(format, size);
    auto* data = new CIGrTexture2dData(flags);
    GrRef<CIGrTextureData> reference(data);
    data->SetData(const_cast<u8* const*>(levels), format, size, levelCount, levelCount, flags & GR_TEX_TAKE_PIXELS);
    return CreateTexture(data);
}

HGrTexture GrTextureCreateEmpty(ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags) {
    CheckFormatAndSize(format, size);
    ASSERT(levelCount == 0 || (flags & GR_TEX_KEEP_LEVELS));
    auto* data = new CIGrTexture2dData(flags | GR_TEX_DYNAMIC);
    GrRef<CIGrTextureData> reference(data);
    data->SetData(nullptr, format, size, 0, levelCount, false);
    return CreateTexture(data);
}

HGrTexture GrTextureCreateRenderTarget(const ImgSize& size, u32 alpha) {
    return GrTextureCreateRenderTargetFmt(size, alpha ? IMG_ARGB_8888 : IMG_XRGB_8888, 0);
}

HGrTexture GrTextureCreateRenderTargetFmt(const ImgSize& size, ImgFormat format, u32 highPriority) {
    u32 flags = GR_TEX_RENDER_TARGET | GR_TEX_KEEP_LEVELS | GR_TEX_FIXED_DETAIL;
    auto* data = new CIGrTexture2dData(flags | (highPriority ? u32(GR_TEX_HIGH_PRIORITY) : 0));
    GrRef<CIGrTextureData> reference(data);
    data->SetData(nullptr, format, size, 0, 1, false);
    return GrTextureWrap(new CIGrTexture(reference, false));
}

void GrTextureResizeRenderTarget(HGrTexture texture, const ImgSize& size, ImgFormat format) {
    CIGrTexture2dData& data = GetTextureData(texture);
    ASSERT(data.Flags() & GR_TEX_RENDER_TARGET);
    data.SetRenderTargetInfo(size, format);
}

// Textures from the same file share their pixels. Those that never change even share the texture object.
HGrTexture GrTextureCreateFromFile(const char16_t* name, u32 flags) {
    ASSERT(name && !(flags & GR_TEX_TAKE_PIXELS));
    bool hasMips = !(flags & GR_TEX_SINGLE_LEVEL);
    GrRef<CIGrTextureData> data(GetFileCache().Find(name, hasMips));
    bool isNew = !data;
    if (isNew)
        data = new CIGrTexture2dData(flags);
    else
        data->AddFlags(flags);

    GrRef<CIGrTexture> texture(data->Primary());              // the object that all users share, if there is one yet
    if ((flags & GR_TEX_DYNAMIC) || !texture)
        texture = new CIGrTexture(data, !(flags & GR_TEX_DYNAMIC));
    if (isNew)
        GetFileCache().Add(name, hasMips, data.Get());
    return GrTextureWrap(texture.Get());
}

// Changes

void GrTextureAdjust(HGrTexture texture, f32 brightness, f32 contrast, f32 hue, f32 saturation, f32 value) {
    GetUniqueData(texture).QueueOrAdjust({brightness, contrast, hue, saturation, value});
}

void GrTextureBlt(HGrTexture target, const GrPointU& point, HGrTexture source, const GrRectU& rect, u32 sourceLevel,
                  u32 flags) {
    GetUniqueData(target).QueueOrBlit(GetTextureData(source), {point, rect, sourceLevel, flags});
}

void GrTextureBltFull(HGrTexture target, const GrPointU& point, HGrTexture source, u32 flags) {
    GrTextureBlt(target, point, source, {0, 0, 0xFFFFFFFF, 0xFFFFFFFF}, 0, flags);
}

void GrTextureUnpack(HGrTexture texture, u32 variant) {
    GetUniqueData(texture).QueueOrUnpack(variant);
}

void GrTextureRemoveLevel(HGrTexture texture, bool markDirty) {
    GetUniqueData(texture).QueueOrRemoveLevel(markDirty);
}

u32 GrTextureSampleAlpha(HGrTexture texture, const Vec2& uv, u32 level) {
    return GetTextureData(texture).SampleAlpha(uv, level);
}

void GrTextureSetOpLimit(bool isEnabled) {
    s_budget = isEnabled ? FRAME_BUDGET : 0xFFFFFFFF;
}

void GrTextureBeginFrame() {
    s_spentBudget = 0;
}

void GrTextureUpdate() {
    GetFileCache().Update();
    CIGrTexture2dData::UpdateOps();
}

void GrTextureFlushDirty() {
    CIGrTexture2dData::FlushDirty();
}

// Functions for the back ends (GrServices.h)

namespace {

CIGrTextureData* ById(u32 textureId) {
    return GrIdDeref<CIGrTextureData>(GR_ID_TEXTURE, textureId);
}

// Returns the formats that replace one that the device doesn't support, the best first.
std::vector<ImgFormat> GetReplacements(ImgFormat format) {
    switch (format) {
        // With alpha
        case IMG_ARGB_8888: return {IMG_ARGB_4444};
        case IMG_ARGB_4444: return {IMG_ARGB_8888};
        case IMG_ARGB_1555:
        case IMG_A_8:
        case IMG_DXT2:
        case IMG_DXT3:
        case IMG_DXT4:
        case IMG_DXT5:      return {IMG_ARGB_4444, IMG_ARGB_8888};
        case IMG_AL_88:
        case IMG_AL_44:
        case IMG_AL_8:      return {IMG_AL_88, IMG_ARGB_4444, IMG_ARGB_8888};
        case IMG_DXTA:      return {IMG_DXT5, IMG_ARGB_4444, IMG_ARGB_8888};
        case IMG_P_8:       return {IMG_ARGB_1555, IMG_ARGB_4444, IMG_ARGB_8888};
        case IMG_DXT1:      return {IMG_DXT3, IMG_ARGB_1555, IMG_ARGB_4444, IMG_ARGB_8888};

        // Without alpha
        case IMG_RGB_888:   return {IMG_ARGB_8888, IMG_RGB_565, IMG_RGB_555, IMG_ARGB_1555, IMG_ARGB_4444};
        case IMG_XRGB_8888: return {IMG_RGB_565, IMG_RGB_555, IMG_ARGB_1555, IMG_ARGB_4444, IMG_RGB_888, IMG_ARGB_8888};
        case IMG_RGB_565:
            return {IMG_RGB_555, IMG_ARGB_1555, IMG_ARGB_4444, IMG_RGB_888, IMG_XRGB_8888, IMG_ARGB_8888};
        case IMG_RGB_555:
            return {IMG_ARGB_1555, IMG_RGB_565, IMG_ARGB_4444, IMG_RGB_888, IMG_XRGB_8888, IMG_ARGB_8888};
        case IMG_R_32F:
        case IMG_DXTL:
        case IMG_DXTN:
            return {IMG_RGB_565, IMG_RGB_555,   IMG_ARGB_1555, IMG_ARGB_4444,
                    IMG_RGB_888, IMG_XRGB_8888, IMG_ARGB_8888};
        case IMG_L_8:
            return {IMG_AL_88,     IMG_RGB_565, IMG_RGB_555,   IMG_ARGB_1555,
                    IMG_ARGB_4444, IMG_RGB_888, IMG_XRGB_8888, IMG_ARGB_8888};

        default:            return {};            // VU 88: no other format has signed values
    }
}

// Returns the format and its replacements.
std::vector<ImgFormat> GetCandidates(ImgFormat format) {
    ASSERT(format < IMG_FORMAT_COUNT);
    std::vector<ImgFormat> candidates = GetReplacements(format);
    candidates.insert(candidates.begin(), format);
    return candidates;
}

}  // namespace

void GrTextureDiscardById(u32 textureId) {
    ById(textureId)->DiscardData();
}

void GrTextureGetInfoById(u32 textureId, ImgSize& size, u32& levelCount, u32& flags) {
    ById(textureId)->GetInfo(size, levelCount, flags);
}

bool GrTextureGetCandidateById(u32 textureId, u32 candidate, ImgFormat& format, u32& bits) {
    std::vector<ImgFormat> list = GetCandidates(ById(textureId)->GetFormat());
    bool found = candidate < list.size();
    format = found ? list[candidate] : IMG_NONE;
    bits = found ? ImgFmtGetBitsPerPixel(format) : 0;
    return found;
}

u32 GrTextureGetKindById(u32 textureId) {
    return ById(textureId)->GetKind();
}

bool GrTextureIsIdValid(u32 textureId) {
    return GrIdIsValid(GR_ID_TEXTURE, textureId);
}

void DdiTextureBlt(u32 textureId, void* pixels, ImgFormat format, u32 pitch, u32 level) {
    CIGrTextureData* data = ById(textureId);
    ASSERT(data->GetKind() == GR_TEXTURE_2D);
    ImgFormat sourceFormat;
    ImgSize size;
    const u8* source = static_cast<CIGrTexture2dData*>(data)->GetLevel(level, sourceFormat, size);
    if (!source) {
        source = PLACEHOLDER;
        sourceFormat = IMG_DXT1;
        size = {std::min(size.width, PLACEHOLDER_SIDE), std::min(size.height, PLACEHOLDER_SIDE)};
    }
    u8* target = static_cast<u8*>(pixels);
    ImgBltConvert(&target, nullptr, format, &pitch, &source, nullptr, sourceFormat, nullptr, size, 1, 0, nullptr);
}

void DdiTextureBlt(u32 textureId, u8* const* levels, ImgFormat format, const GrPointU& point, const ImgSize& size,
                   const u32* pitches, const GrRectU& rect, u32 levelCount) {
    if (!GrTextureIsIdValid(textureId))
        return;
    CIGrTextureData* data = ById(textureId);
    ASSERT(data->GetKind() == GR_TEXTURE_2D);
    ImgFormat sourceFormat;
    ImgSize sourceSize;
    u8* const* source = static_cast<CIGrTexture2dData*>(data)->GetLevels(sourceFormat, sourceSize);
    if (source) {
        ImgBltRect(levels, nullptr, format, {point.x, point.y}, size, pitches, source, nullptr, sourceFormat,
                   {rect.left, rect.top, rect.right, rect.bottom}, sourceSize, nullptr, levelCount, 0, nullptr);
    }
}
