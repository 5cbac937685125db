#pragma once
#include "Engine/Graphics/GrTexInt.h"

#include <deque>

// The pixels of a two-dimensional texture, and pending changes to them.
class CIGrTexture2dData final : public CIGrTextureData {
public:
    explicit CIGrTexture2dData(u32 flags) : CIGrTextureData(flags) {}
    ~CIGrTexture2dData() override;

    void RemoveUser(CIGrTexture* texture) override;
    GrRef<CIGrTextureData> Duplicate() override;
    void DiscardData() override;
    void Flush() override;
    void GetInfo(ImgSize& size, u32& levels, u32& flags) override;
    ImgFormat GetFormat() override;
    u32  GetKind() const override { return GR_TEXTURE_2D; }
    bool IsReady() const override { return m_loaded && m_queue.empty(); }
    bool DetachFromCache() override;
    void AddFlags(u32 flags) override;
    const char* Decode(const void* bytes, u32 size) override;
    void SetPlaceholder() override;

    // If `levels` is null, the texture has no pixels until something is drawn into it. If `takeOwnership` is true, the
    // texture keeps `levels` as its own pixels, or frees them if it can't use them directly.
    void SetData(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 wantedLevelCount,
                 bool takeOwnership);
    void SetRenderTargetInfo(const ImgSize& size, ImgFormat format);

    // Returns one level. If there are no pixels, it is null and the format is IMG_NONE.
    const u8* GetLevel(u32 level, ImgFormat& format, ImgSize& size);
    u8* const* GetLevels(ImgFormat& format, ImgSize& size);
    void AddDirtyRect(const GrRectU& rect);
    u32  SampleAlpha(const Vec2& uv, u32 level);
    bool SaveFile(const char16_t* name);

    struct Blit {
        GrPointU point;
        GrRectU  rect;
        u32      sourceLevel;
        u32      flags;                           // IMG_BLT_...
    };
    struct Adjust { f32 brightness, contrast, hue, saturation, value; };
    // Each of these carries out a change immediately, or queues it if the textures aren't ready or the frame's budget
    // is used up.
    void QueueOrBlit(CIGrTexture2dData& source, const Blit& blit);
    void QueueOrAdjust(const Adjust& adjust);
    void QueueOrUnpack(u32 variant);
    void QueueOrRemoveLevel(bool markDirty);
    void BltFromMemory(u8* const* levels, ImgFormat format, const ImgSize& imageSize, u32 levelCount,
                       const GrPointU& point, const ImgSize& rect);

    static void UpdateOps();                      // once per frame, within the frame's budget
    static void FlushDirty();

private:
    // A change to the pixels of `target`. Some changes read the pixels of another texture, `source`.
    struct Op {
        enum Kind { BLIT, ADJUST, COPY, REMOVE_LEVEL, UNPACK } kind;
        CIGrTexture2dData* target;
        GrRef<CIGrTexture2dData> source;
        Blit   blit{};
        Adjust adjust{};
        u32    value = 0;
    };
    using OpPtr = std::shared_ptr<Op>;            // in the queues of its target and its source

    // Returns true if the change is the next one for this texture, and its pixels are loaded. Null means a new change
    // that isn't in the queue.
    bool CanRun(const Op* op) const;
    static bool HasBudget();
    void Queue(Op op);
    void RunOps(bool force);
    bool RunEarlierOps(CIGrTexture2dData& other, const OpPtr& op, bool force);
    void Execute(const Op& op);
    void RemoveFromQueues(const OpPtr& op);
    bool IsNeededByOthers(const OpPtr& op) const;

    void DoBlit(CIGrTexture2dData& source, const Blit& blit);
    void CopyPixels(const CIGrTexture2dData& source, const Blit& blit, bool isWhole);
    void DoAdjust(const Adjust& adjust);
    void DoCopy(const CIGrTexture2dData& source);
    void DoRemoveLevel(bool markDirty);
    void DoUnpack(u32 variant);
    bool CanChange() const;
    void StraightenColors();                      // if the texture's flags require it
    void ConvertToDxt5();                         // a format that supports all changes, unlike that of some files
    // Allocates the levels if there are none yet. Returns true if it did: the devices must then fetch the whole
    // texture. The new levels are cleared unless `willBeOverwritten` is true.
    bool AllocateLevels(bool willBeOverwritten);

    bool CanReload() const { return !m_levels && m_usable && (m_flags & GR_TEX_DISCARDABLE); }
    void Reload(bool wait);
    void PrepareForUpload();

    ImgMipChain m_levels = nullptr;
    GrRectU     m_dirty{};                        // the part that devices have to fetch again, if `m_isDirty` is true
    bool        m_isDirty = false;                // in the list of changed textures
    std::deque<OpPtr> m_queue;                    // pending changes, in the order in which they were requested
};
