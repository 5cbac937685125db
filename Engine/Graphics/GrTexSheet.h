#pragma once
#include "Engine/Graphics/GrRectSheet.h"
#include "Engine/Graphics/GrTex2d.h"

// Many small textures on one. Each allocated texture shows the whole sheet; its rectangle says where to look.
// It gives its place back when it goes, and may outlive the sheet object.
class CGrTextureSheet final : public CRefObject {
public:
    CGrTextureSheet(const ImgSize& size, ImgFormat format, u32 flags);

    GrRef<CIGrTexture> Alloc(const ImgSize& size, GrRectU& rect);             // null: no room
    GrRef<CIGrTexture> AllocAndBlt(const ImgSize& size, u8* const* levels, ImgFormat format, const ImgSize& imageSize,
                                   u32 levelCount, GrRectU& rect);
    CIGrTexture* GetTexture();
    bool CanFit(const ImgSize& size) { return m_places->CanFit(size.width, size.height); }
    bool IsFull() const { return m_places->IsFull(); }

private:
    CIGrTexture2dData& Data() { return static_cast<CIGrTexture2dData&>(*GetTexture()->GetData()); }

    const ImgFormat m_format;
    const u32       m_flags;
    std::shared_ptr<CIGrRectangleSheet> m_places;
    GrRef<CIGrTexture> m_texture;                 // made when first needed
};
