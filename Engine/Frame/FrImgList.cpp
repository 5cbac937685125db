#include "Engine/Frame/FrImgList.h"

#include "Engine/Frame/FrInternal.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 MAX_STATES = 2;
constexpr u32 MAX_PAGE = 512;
constexpr u32 TEXTURE_FLAGS = 112;          // dynamic, no levels

struct State {
    ImgFormat format;
    u32 stageOp;
    u32 textureFlags;
    std::vector<HandlePtr<HGrTexture>> pages;       // null until something is copied there
};

}  // namespace

class CFrameImageList : public CRefObject {
public:
    std::vector<State> states;
    std::vector<HandlePtr<HGrMaterial>> materials;  // by page, made on demand
    ImgSize cell, page;
    u32 used = 0;                                   // cells handed out so far
    std::vector<u32> free;
    u32 materialFlags = 0;
    u32 sortOrder = 0;

    struct Place { u32 page, x, y; };
    Place Find(u32 index) const {
        ASSERT(index < used && std::find(free.begin(), free.end(), index) == free.end());
        u32 perRow = page.width / cell.width, perPage = perRow * (page.height / cell.height);
        u32 inPage = index % perPage;
        return {index / perPage, inPage % perRow * cell.width, inPage / perRow * cell.height};
    }

    // A new page also needs a new material.
    HGrTexture Page(u32 state, u32 index) {
        ASSERT(state < states.size());
        auto& pages = states[state].pages;
        if (pages.size() <= index)
            pages.resize(index + 1);
        if (!pages[index]) {
            pages[index].reset(GrTextureCreateEmpty(states[state].format, page, 0, TEXTURE_FLAGS));
            if (index < materials.size())
                materials[index].reset();
        }
        return pages[index].get();
    }
    HGrTexture PageOrNull(u32 state, u32 index) const {
        const auto& pages = states[state].pages;
        return index < pages.size() ? pages[index].get() : nullptr;
    }
};

namespace {

CFrameImageList& Get(HFrameImageList handle) {
    CFrameImageList* list = HandleGet(handle, 0);
    ASSERT(list);
    return *list;
}

State MakeState(ImgFormat format, u32 stageOp, u32 textureFlags) {
    constexpr u32 always = 0x180;
    return {format, stageOp, textureFlags | always, {}};
}

HGrMaterial MakeMaterial(const CFrameImageList& list, u32 page) {
    HGrTexture textures[MAX_STATES];
    u32 ops[MAX_STATES], flags[MAX_STATES], count = 0;
    for (u32 i = 0; i < list.states.size(); ++i)
        if (HGrTexture texture = list.PageOrNull(i, page)) {
            textures[count] = texture;
            ops[count] = list.states[i].stageOp;
            flags[count++] = list.states[i].textureFlags;
        }
    return GrMaterialCreate(count, textures, ops, flags, nullptr, nullptr, FrMaterialFlags | list.materialFlags,
                            list.sortOrder);
}

u32 StateOf(u32 flags) { return flags & FRAME_IMAGE_STATE_1 ? 1 : 0; }

}  // namespace

HFrameImageList FrameImageListCreate(ImgFormat format, u32 stageOp, u32 textureFlags, const ImgSize& cellSize) {
    ASSERT(cellSize.width && cellSize.height);
    auto* list = new CFrameImageList;
    list->states.push_back(MakeState(format, stageOp, textureFlags));
    list->cell = cellSize;
    // One cell to a page; a page is never smaller than its cell.
    auto side = [](u32 cell) { return std::max(std::min(std::bit_ceil(cell), MAX_PAGE), cell); };
    list->page = {side(cellSize.width), side(cellSize.height)};
    return HandleCreate(list, "HFrameImageList", 0);
}

HFrameImageList FrameImageListCreateFromTexture(ImgFormat format, u32 stageOp, u32 textureFlags,
                                                const ImgSize& cellSize, const ImgSize& textureSize,
                                                const char16_t* textureName, u32 cellsInUse) {
    ASSERT(textureName && cellSize.width && cellSize.height);
    ASSERT(textureSize.width >= cellSize.width && textureSize.height >= cellSize.height);
    auto* list = new CFrameImageList;
    list->states.push_back(MakeState(format, stageOp, textureFlags));
    list->states[0].pages.emplace_back(GrTextureCreateFromFile(textureName, TEXTURE_FLAGS));
    list->cell = cellSize;
    list->page = textureSize;
    list->used = cellsInUse;
    return HandleCreate(list, "HFrameImageList", 0);
}

void FrameImageListPushState(HFrameImageList handle, ImgFormat format, u32 stageOp, u32 textureFlags) {
    CFrameImageList& list = Get(handle);
    ASSERT(list.states.size() < MAX_STATES);
    list.states.push_back(MakeState(format, stageOp, textureFlags));
}

void FrameImageListSetParams(HFrameImageList handle, u32 materialFlags, u32 sortOrder) {
    CFrameImageList& list = Get(handle);
    list.materialFlags = materialFlags;
    list.sortOrder = sortOrder;
}

FrameSize FrameImageListGetCellSize(HFrameImageList handle) {
    const CFrameImageList& list = Get(handle);
    return {f32(list.cell.width), f32(list.cell.height)};
}

u32 FrameImageListAllocCell(HFrameImageList handle) {
    CFrameImageList& list = Get(handle);
    if (list.free.empty())
        return list.used++;
    u32 cell = list.free.back();
    list.free.pop_back();
    return cell;
}

void FrameImageListFreeCell(HFrameImageList handle, u32 cell) {
    CFrameImageList& list = Get(handle);
    list.Find(cell);
    list.free.push_back(cell);
}

void FrameImageListBlit(HFrameImageList handle, u32 cell, HGrTexture image, const GrPointU& source, u32 mode,
                        u32 flags) {
    const ImgSize size = Get(handle).cell;
    FrameImageListBlitAt(handle, cell, {0, 0}, image,
                         {source.x, source.y, source.x + size.width, source.y + size.height}, mode, flags);
}

void FrameImageListBlitAt(HFrameImageList handle, u32 cell, const GrPointU& offset, HGrTexture image,
                          const GrRectU& source, u32 mode, u32 flags) {
    CFrameImageList& list = Get(handle);
    auto place = list.Find(cell);
    GrTextureBlt(list.Page(StateOf(flags), place.page), {place.x + offset.x, place.y + offset.y}, image, source, mode,
                 flags & FRAME_IMAGE_BLEND);
}

void FrameImageListCopyCell(HFrameImageList handle, u32 cell, HFrameImageList otherHandle, u32 otherCell, u32 flags) {
    CFrameImageList& other = Get(otherHandle);
    ASSERT(Get(handle).cell == other.cell);
    auto place = other.Find(otherCell);
    if (HGrTexture page = other.PageOrNull(0, place.page))
        FrameImageListBlit(handle, cell, page, {place.x, place.y}, 0, flags);
}

HGrMaterial FrameImageListGetCell(HFrameImageList handle, u32 cell, FrameSize& extent, Vec2& origin) {
    CFrameImageList& list = Get(handle);
    auto place = list.Find(cell);
    f32 width = f32(list.page.width), height = f32(list.page.height);
    extent = {f32(list.cell.width - 1) / width, f32(list.cell.height - 1) / height};
    origin = {(f32(place.x) + 0.5f) / width, (f32(place.y) + 0.5f) / height};
    if (list.materials.size() <= place.page)
        list.materials.resize(place.page + 1);
    auto& material = list.materials[place.page];
    if (!material) {
        // An empty cell is transparent.
        list.Page(0, place.page);
        material.reset(MakeMaterial(list, place.page));
    }
    return HandleDuplicate(material.get());
}

HGrTexture FrameImageListMakeCellTexture(HFrameImageList handle, u32 cell, FrameSize& extent, Vec2& origin) {
    CFrameImageList& list = Get(handle);
    auto place = list.Find(cell);
    ImgSize size{std::bit_ceil(list.cell.width), std::bit_ceil(list.cell.height)};
    origin = {0.5f / f32(size.width), 0.5f / f32(size.height)};
    extent = {f32(list.cell.width - 1) / f32(size.width), f32(list.cell.height - 1) / f32(size.height)};
    HGrTexture texture = GrTextureCreateEmpty(IMG_ARGB_8888, size, 0, TEXTURE_FLAGS);
    GrRectU source{place.x, place.y, place.x + list.cell.width, place.y + list.cell.height};
    for (u32 i = 0; i < list.states.size(); ++i)
        if (HGrTexture page = list.PageOrNull(i, place.page)) {
            HandlePtr<HGrTexture> scratch(GrTextureCreateEmpty(list.states[i].format, size, 0, TEXTURE_FLAGS));
            GrTextureBlt(scratch.get(), {0, 0}, page, source, 0, 0);
            GrTextureBltFull(texture, {0, 0}, scratch.get(), i ? u32(FRAME_IMAGE_BLEND) : 0);
        }
    return texture;
}
