#pragma once
#include "Engine/Graphics/GrTexInt.h"

#include <deque>

// A two-dimensional picture and the changes that still wait for it.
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

    // Null levels: loaded, but without pixels until something is drawn into it. With `take` the chain now belongs to
    // the texture, or is freed when it cannot be used as it is.
    void SetData(u8* const* levels, ImgFormat format, const ImgSize& size, u32 given, u32 wanted, bool take);
    void SetRenderTargetInfo(const ImgSize& size, ImgFormat format);

    // One level. Without pixels: null and IMG_NONE.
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
    void QueueOrBlit(CIGrTexture2dData& source, const Blit& blit);
    void QueueOrAdjust(const Adjust& adjust);
    void QueueOrUnpack(u32 variant);
    void QueueOrRemoveLevel(bool mark);
    void BltFromMemory(u8* const* levels, ImgFormat format, const ImgSize& imageSize, u32 levelCount,
                       const GrPointU& point, const ImgSize& rect);

    static void UpdateOps();                      // once a frame, as far as the frame's budget goes
    static void FlushDirty();

private:
    struct Op {
        enum Kind { BLIT, ADJUST, COPY, REMOVE_LEVEL, UNPACK } kind;
        CIGrTexture2dData* target;
        GrRef<CIGrTexture2dData> source;
        Blit   blit{};
        Adjust adjust{};
        u32    value = 0;
    };
    using OpPtr = std::shared_ptr<Op>;            // in the queue of its target and in that of its source

    bool CanRun(const Op* op) const;              // null: something new
    static bool HasBudget();
    void Queue(Op op);
    void RunOps(bool force);
    void Execute(const Op& op);
    void Leave(const OpPtr& op);

    void DoBlit(CIGrTexture2dData& source, const Blit& blit);
    void DoAdjust(const Adjust& adjust);
    void DoCopy(const CIGrTexture2dData& source);
    void DoRemoveLevel(bool mark);
    void DoUnpack(u32 variant);
    bool CanChange() const;
    void StraightenColors();                      // for whom they were asked to be so
    void BecomeDxt5();                            // which takes all changes; a file has the format that it has
    // Cleared, unless all of them are written next. True: there were none, and the devices must fetch them all.
    bool MakeLevels(bool isWrittenWhole);

    bool CanReload() const { return !m_levels && m_usable && (m_flags & GR_TEX_DISCARDABLE); }
    void Reload(bool wait);

    ImgMipChain m_levels = nullptr;
    GrRectU     m_dirty{};
    bool        m_isDirty = false;                // waits in the list of rectangles to send
    std::deque<OpPtr> m_queue;
};
