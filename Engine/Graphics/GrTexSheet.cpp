/*
 * Places many small images in one large texture. Alloc reserves a rectangle and returns a texture
 * object that shares the sheet's data and holds on to the rectangle; AllocAndBlt also fills it
 * with pixels. The large texture is created by the first call that needs it, and the handle
 * functions at the end pass their work on to the sheet object.
 */
#include "Engine/Graphics/GrTexSheet.h"
#include "Base/Platform/Prop.h"

namespace {

// A texture that frees its rectangle of the sheet when it is destroyed.
class SheetTexture final : public CIGrTexture {
public:
    SheetTexture(GrRef<CIGrTextureData> data, std::shared_ptr<CIGrRectangleSheet> rectangles,
                 CIGrRectangleSheet::Node* node)
        : CIGrTexture(std::move(data), false), m_rectangles(std::move(rectangles)), m_node(node) {}
    // The node belongs to m_rectangles, which is a member and so still exists while this body
    // runs.
    ~SheetTexture() override { m_rectangles->Free(m_node); }

private:
    std::shared_ptr<CIGrRectangleSheet> m_rectangles;
    CIGrRectangleSheet::Node* m_node;
};

CGrTextureSheet* Get(HGrTextureSheet handle) {
    CGrTextureSheet* sheet = HandleGet(handle, HandleKey("grts"));
    ASSERT(sheet);
    return sheet;
}

}  // namespace

CGrTextureSheet::CGrTextureSheet(const ImgSize& size, ImgFormat format, u32 flags)
    : m_format(format), m_flags(flags), m_rectangles(std::make_shared<CIGrRectangleSheet>(size.width, size.height)) {}

CIGrTexture* CGrTextureSheet::GetTexture() {
    if (!m_texture) {
        // GR_TEX_DYNAMIC is required here: AddUser allows other data only one texture object, but
        // each allocation adds another.
        auto* data = new CIGrTexture2dData(m_flags | GR_TEX_DYNAMIC);
        // Holds the new data until the texture object has its own reference.
        GrRef<CIGrTextureData> reference(data);
        data->SetData(nullptr, m_format, {m_rectangles->Root().rect.Width(), m_rectangles->Root().rect.Height()}, 0, 0,
                      false);
        m_texture = new CIGrTexture(reference, false);
    }
    return m_texture.Get();
}

GrRef<CIGrTexture> CGrTextureSheet::Alloc(const ImgSize& size, GrRectU& rect) {
    CIGrRectangleSheet::Node* node = m_rectangles->Insert(size.width, size.height);
    // With no space left, `rect` keeps its old value.
    if (!node)
        return {};
    rect = node->rect;
    return GrRef<CIGrTexture>(new SheetTexture(GetTexture()->GetData(), m_rectangles, node));
}

GrRef<CIGrTexture> CGrTextureSheet::AllocAndBlt(const ImgSize& size, u8* const* levels, ImgFormat format,
                                                const ImgSize& imageSize, u32 levelCount, GrRectU& rect) {
    // The image may be larger than the rectangle but not smaller: 64 x 64 pixels will do for a 32
    // x 32 rectangle, 16 x 64 will not.
    ASSERT(imageSize.width >= size.width && imageSize.height >= size.height);
    ASSERT(!(m_flags & GR_TEX_SINGLE_LEVEL) || levelCount == 1);
    GrRef<CIGrTexture> texture = Alloc(size, rect);
    // Without a rectangle nothing is copied, and the caller gets the null reference.
    if (texture)
        Data().BltFromMemory(levels, format, imageSize, levelCount, {rect.left, rect.top}, size);
    return texture;
}

HGrTextureSheet GrTextureSheetCreate(const ImgSize& size) {
    ASSERT(PropIsInteractive());
    constexpr u32 flags = GR_TEX_RENDER_TARGET | GR_TEX_KEEP_LEVELS | GR_TEX_FIXED_DETAIL;
    return HandleCreate(new CGrTextureSheet(size, IMG_ARGB_8888, flags), "HGrTextureSheet", HandleKey("grts"));
}

HGrTexture GrTextureSheetAlloc(HGrTextureSheet sheet, const ImgSize& size, GrRectU& rect) {
    // This reference keeps the texture alive until the handle exists.
    GrRef<CIGrTexture> texture = Get(sheet)->Alloc(size, rect);
    return texture ? GrTextureWrap(texture.Get()) : nullptr;
}

bool GrTextureSheetCanFit(HGrTextureSheet sheet, const ImgSize& size) {
    return Get(sheet)->CanFit(size);
}

HGrTexture GrTextureSheetGetTexture(HGrTextureSheet sheet) {
    // This texture object has no rectangle of its own, so closing the handle frees no space in the
    // sheet.
    return GrTextureWrap(Get(sheet)->GetTexture());
}

bool GrTextureSheetIsFull(HGrTextureSheet sheet) {
    return Get(sheet)->IsFull();
}
