#pragma once
#include "Engine/Graphics/GrRectSheet.h"
#include "Engine/Graphics/GrTex2d.h"

// A texture that contains many small images. Each allocated texture is the whole sheet, together with the rectangle
// that belongs to it. The rectangle becomes free when that texture is destroyed, which may be after the sheet object.
class CGrTextureSheet final : public CRefObject {
public:
    CGrTextureSheet(const ImgSize& size, ImgFormat format, u32 flags);

    GrRef<CIGrTexture> Alloc(const ImgSize& size, GrRectU& rect);             // null: no space
    GrRef<CIGrTexture> AllocAndBlt(const ImgSize& size, u8* const* levels, ImgFormat format, const ImgSize& imageSize,
                                   u32 levelCount, GrRectU& rect);
    CIGrTexture* GetTexture();
    bool CanFit(const ImgSize& size) { return m_rectangles->CanFit(size.width, size.height); }
    bool IsFull() const { return m_rectangles->IsFull(); }

private:
    CIGrTexture2dData& Data() { return static_cast<CIGrTexture2dData&>(*GetTexture()->GetData()); }

    const ImgFormat m_format;
    const u32       m_flags;
    std::shared_ptr<CIGrRectangleSheet> m_rectangles;
    GrRef<CIGrTexture> m_texture;                 // created on first use
};
