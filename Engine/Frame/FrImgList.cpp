/*
 * Hands out numbered cells of equal size, keeps their pixels in page textures and builds the
 * materials that draw them. A cell's number alone fixes its page and its place there, and both
 * states share this layout. Textures and materials are made on demand: a blit creates the page it
 * writes to if needed, which drops that page's cached material, and the next FrameImageListGetCell
 * builds a new one. A cell must be in use before it is filled or fetched, and the second state
 * must be pushed before anything is copied to it.
 */
#include "Engine/Frame/FrImgList.h"

#include "Engine/Frame/FrInternal.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>
#include <bit>

namespace {

// Sizes the arrays in CreateMaterial. GetStateIndex can only select 0 or 1, so a higher limit
// needs more than a change here.
constexpr u32 MAX_STATES = 2;
constexpr u32 MAX_PAGE_LENGTH = 512;
constexpr u32 TEXTURE_FLAGS = 112;          // dynamic, without mipmaps

struct ImageState {
    ImgFormat format;
    u32 stageOp;
    // Layer flags for the material. The textures themselves are created with TEXTURE_FLAGS.
    u32 textureFlags;
    std::vector<HandlePtr<HGrTexture>> pages;       // null until something is copied to this page
};

}  // namespace

// Owns the pages and one cached material per page. A cached material contains the textures that
// its page has in the states; GetPage keeps this true by dropping the material when it adds a
// texture.
class CFrameImageList : public CRefObject {
public:
    std::vector<ImageState> states;
    std::vector<HandlePtr<HGrMaterial>> materials;  // by page; created when needed
    ImgSize cellSize, pageSize;
    u32 cellCount = 0;                              // including the free ones
    // May be in any order; the last one is reused first.
    std::vector<u32> freeCells;
    u32 materialFlags = 0;
    u32 sortOrder = 0;

    struct CellPosition { u32 page, x, y; };
    // Cells fill a page row by row. With 64x64 cells on 256x128 pages there are 4 columns and 8
    // cells per page, so cell 13 is number 5 on page 1, at x = 64, y = 64. A page must have room
    // for at least one cell, or this divides by zero.
    CellPosition GetCellPosition(u32 index) const {
        ASSERT(index < cellCount && std::find(freeCells.begin(), freeCells.end(), index) == freeCells.end());
        u32 columns = pageSize.width / cellSize.width, cellsPerPage = columns * (pageSize.height / cellSize.height);
        u32 indexInPage = index % cellsPerPage;
        return {index / cellsPerPage, indexInPage % columns * cellSize.width, indexInPage / columns * cellSize.height};
    }

    // Returns the page's texture. If it doesn't exist yet, creates it, and releases the page's old material, which
    // doesn't contain it.
    HGrTexture GetPage(u32 state, u32 pageIndex) {
        ASSERT(state < states.size());
        auto& pages = states[state].pages;
        if (pages.size() <= pageIndex)
            pages.resize(pageIndex + 1);
        if (!pages[pageIndex]) {
            pages[pageIndex].reset(GrTextureCreateEmpty(states[state].format, pageSize, 0, TEXTURE_FLAGS));
            if (pageIndex < materials.size())
                materials[pageIndex].reset();
        }
        return pages[pageIndex].get();
    }
    // Unlike GetPage, creates nothing: null means that this state has no image on the page, and
    // callers skip it.
    HGrTexture FindPage(u32 state, u32 pageIndex) const {
        const auto& pages = states[state].pages;
        return pageIndex < pages.size() ? pages[pageIndex].get() : nullptr;
    }
};

namespace {

CFrameImageList& Get(HFrameImageList handle) {
    CFrameImageList* list = HandleGet(handle, 0);
    ASSERT(list);
    return *list;
}

ImageState CreateState(ImgFormat format, u32 stageOp, u32 textureFlags) {
    return {format, stageOp, textureFlags | GR_LAYER_CLAMPED, {}};
}

// States without a texture for this page are left out and the rest move up, so `count` can be
// lower than the number of states. The order of the states is kept, which puts state 1 after state
// 0.
HGrMaterial CreateMaterial(const CFrameImageList& list, u32 page) {
    HGrTexture textures[MAX_STATES];
    u32 ops[MAX_STATES], flags[MAX_STATES], count = 0;
    for (u32 i = 0; i < list.states.size(); ++i)
        if (HGrTexture texture = list.FindPage(i, page)) {
            textures[count] = texture;
            ops[count] = list.states[i].stageOp;
            flags[count] = list.states[i].textureFlags;
            ++count;
        }
    return GrMaterialCreate(count, textures, ops, flags, nullptr, nullptr, FrMaterialFlags | list.materialFlags,
                            list.sortOrder);
}

u32 GetStateIndex(u32 flags) { return flags & FRAME_IMAGE_STATE_1 ? 1 : 0; }

}  // namespace

HFrameImageList FrameImageListCreate(ImgFormat format, u32 stageOp, u32 textureFlags, const ImgSize& cellSize) {
    ASSERT(cellSize.width && cellSize.height);
    auto* list = new CFrameImageList;
    list->states.push_back(CreateState(format, stageOp, textureFlags));
    list->cellSize = cellSize;
    // Each page holds one cell. Its dimensions are powers of two, unless the cell is larger than MAX_PAGE_LENGTH.
    auto getPageLength = [](u32 cell) { return std::max(std::min(std::bit_ceil(cell), MAX_PAGE_LENGTH), cell); };
    // A length of 48 gives 64, 300 gives 512 and 600 stays 600. The result is always less than
    // twice the cell, hence one column and one row.
    list->pageSize = {getPageLength(cellSize.width), getPageLength(cellSize.height)};
    return HandleCreate(list, "HFrameImageList", 0);
}

HFrameImageList FrameImageListCreateFromTexture(ImgFormat format, u32 stageOp, u32 textureFlags,
                                                const ImgSize& cellSize, const ImgSize& textureSize,
                                                const char16_t* textureName, u32 cellsInUse) {
    ASSERT(textureName && cellSize.width && cellSize.height);
    ASSERT(textureSize.width >= cellSize.width && textureSize.height >= cellSize.height);
    auto* list = new CFrameImageList;
    list->states.push_back(CreateState(format, stageOp, textureFlags));
    // The file becomes page 0 of state 0. `format` isn't used to load it, only for textures
    // created later.
    list->states[0].pages.emplace_back(GrTextureCreateFromFile(textureName, TEXTURE_FLAGS));
    list->cellSize = cellSize;
    list->pageSize = textureSize;
    // Cells below this number count as allocated. With 8 cells on the texture and 6 in use, the
    // next new cells are 6 and 7, still on the texture, and 8 starts an empty page 1.
    list->cellCount = cellsInUse;
    return HandleCreate(list, "HFrameImageList", 0);
}

void FrameImageListPushState(HFrameImageList handle, ImgFormat format, u32 stageOp, u32 textureFlags) {
    CFrameImageList& list = Get(handle);
    ASSERT(list.states.size() < MAX_STATES);
    // Existing materials can stay: the new state has no pages yet, and GetPage drops a material
    // once its page gets a texture here.
    list.states.push_back(CreateState(format, stageOp, textureFlags));
}

// These values are read when a page's material is created, so set them before the first
// FrameImageListGetCell.
void FrameImageListSetParams(HFrameImageList handle, u32 materialFlags, u32 sortOrder) {
    CFrameImageList& list = Get(handle);
    list.materialFlags = materialFlags;
    list.sortOrder = sortOrder;
}

FrameSize FrameImageListGetCellSize(HFrameImageList handle) {
    const CFrameImageList& list = Get(handle);
    return {f32(list.cellSize.width), f32(list.cellSize.height)};
}

// A reused cell still has its old pixels until something is copied over them.
u32 FrameImageListAllocCell(HFrameImageList handle) {
    CFrameImageList& list = Get(handle);
    if (list.freeCells.empty())
        return list.cellCount++;
    u32 cell = list.freeCells.back();
    list.freeCells.pop_back();
    return cell;
}

void FrameImageListFreeCell(HFrameImageList handle, u32 cell) {
    CFrameImageList& list = Get(handle);
    list.GetCellPosition(cell);    // asserts that the cell is in use
    list.freeCells.push_back(cell);
}

void FrameImageListBlit(HFrameImageList handle, u32 cell, HGrTexture image, const GrPointU& source, u32 mode,
                        u32 flags) {
    const ImgSize size = Get(handle).cellSize;
    FrameImageListBlitAt(handle, cell, {0, 0}, image,
                         {source.x, source.y, source.x + size.width, source.y + size.height}, mode, flags);
}

void FrameImageListBlitAt(HFrameImageList handle, u32 cell, const GrPointU& offset, HGrTexture image,
                          const GrRectU& source, u32 mode, u32 flags) {
    CFrameImageList& list = Get(handle);
    auto position = list.GetCellPosition(cell);
    // FRAME_IMAGE_STATE_1 only selects the target page; the blit itself just gets the blend bit.
    // The caller must keep the offset plus the source size within the cell, as nothing here limits
    // it.
    GrTextureBlt(list.GetPage(GetStateIndex(flags), position.page), {position.x + offset.x, position.y + offset.y},
                 image, source, mode, flags & FRAME_IMAGE_BLEND);
}

void FrameImageListCopyCell(HFrameImageList handle, u32 cell, HFrameImageList sourceHandle, u32 sourceCell, u32 flags) {
    CFrameImageList& source = Get(sourceHandle);
    ASSERT(Get(handle).cellSize == source.cellSize);
    auto position = source.GetCellPosition(sourceCell);
    // Only state 0 of the source is read, while `flags` selects the state to write. If the source
    // page doesn't exist, the target cell keeps its content.
    if (HGrTexture page = source.FindPage(0, position.page))
        FrameImageListBlit(handle, cell, page, {position.x, position.y}, 0, flags);
}

HGrMaterial FrameImageListGetCell(HFrameImageList handle, u32 cell, FrameSize& extent, Vec2& origin) {
    CFrameImageList& list = Get(handle);
    auto position = list.GetCellPosition(cell);
    f32 width = f32(list.pageSize.width), height = f32(list.pageSize.height);
    // Leave out half a texel at each edge, so that neighbouring cells don't bleed in.
    extent = {f32(list.cellSize.width - 1) / width, f32(list.cellSize.height - 1) / height};
    // On a page 256 wide, a 64 wide cell at x = 64 runs from 64.5 / 256 over 63 / 256 to 127.5 /
    // 256, from the centre of its first texel to that of its last.
    origin = {(f32(position.x) + 0.5f) / width, (f32(position.y) + 0.5f) / height};
    if (list.materials.size() <= position.page)
        list.materials.resize(position.page + 1);
    auto& material = list.materials[position.page];
    if (!material) {
        // The material needs a texture, even if nothing has been copied to this page yet. A new page is transparent.
        list.GetPage(0, position.page);
        // GetPage may have reset this same element, but it never resizes `materials`, so the
        // reference is still valid.
        material.reset(CreateMaterial(list, position.page));
    }
    return HandleDuplicate(material.get());
}

// Creates a texture that contains only this cell, with all states blended into it.
HGrTexture FrameImageListMakeCellTexture(HFrameImageList handle, u32 cell, FrameSize& extent, Vec2& origin) {
    CFrameImageList& list = Get(handle);
    auto position = list.GetCellPosition(cell);
    // Not limited by MAX_PAGE_LENGTH. A 48x20 cell gets a 64x32 texture, with its image in the
    // corner at 0, 0 and an extent of 47 / 64 by 19 / 32.
    ImgSize size{std::bit_ceil(list.cellSize.width), std::bit_ceil(list.cellSize.height)};
    origin = {0.5f / f32(size.width), 0.5f / f32(size.height)};
    extent = {f32(list.cellSize.width - 1) / f32(size.width), f32(list.cellSize.height - 1) / f32(size.height)};
    HGrTexture texture = GrTextureCreateEmpty(IMG_ARGB_8888, size, 0, TEXTURE_FLAGS);
    GrRectU source{position.x, position.y, position.x + list.cellSize.width, position.y + list.cellSize.height};
    for (u32 i = 0; i < list.states.size(); ++i) {
        HGrTexture page = list.FindPage(i, position.page);
        if (!page)
            continue;
        // Copy the cell out of its page first. A blend takes longer with a large source, which may have to be converted
        // as a whole.
        HandlePtr<HGrTexture> cellImage(GrTextureCreateEmpty(list.states[i].format, size, 0, TEXTURE_FLAGS));
        GrTextureBlt(cellImage.get(), {0, 0}, page, source, 0, 0);
        const bool isFirst = i == 0;
        // State 0 overwrites the new texture, and state 1 is blended over the result.
        GrTextureBltFull(texture, {0, 0}, cellImage.get(), isFirst ? 0 : u32(FRAME_IMAGE_BLEND));
    }
    return texture;
}
