#include "Ui/UiIcon.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsApi.h"
#include "Game/Const/ConstItemPvp.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCli.h"

#include <algorithm>
#include <vector>

namespace {

constexpr u32 SHEET_FILE = 104946, NO_SLOT_FILE = 122685;
constexpr u32 COPYABLE_TEXTURE = 0x50;              // texture flags, for copying textures into cells
constexpr u32 OPAQUE = GR_BLEND_REPLACE, BLEND = GR_BLEND_BY_ALPHA, FRAME_ALPHA = 0x12, TINTED = 0x100000;
constexpr ImgSize CELL = {56, 56};
constexpr GrPointU ICON_MARGIN = {4, 4};            // icons are 64 x 64

enum SheetCell : u32 { CELL_BORDER, CELL_EMPTY, CELL_ELITE, CELL_MARK_1, CELL_MARK_2, SHEET_CELLS };

// A cache of textures. It has few enough entries to search them one by one.
class UiIconCache {
public:
    explicit UiIconCache(size_t capacity) : m_capacity(capacity) {}

    // Returns the texture from the cache, or creates it. If the cache is full, the entry that hasn't been used for the
    // longest time makes room for it.
    template <typename Create>
    HandlePtr<HGrTexture> Get(u32 key, const Create& createTexture) {
        ASSERT(key);
        const auto entry = std::ranges::find(m_entries, key, &Entry::key);
        if (entry != m_entries.end()) {
            std::rotate(entry, entry + 1, m_entries.end());     // moves the entry to the end
        } else {
            HandlePtr<HGrTexture> texture(createTexture());
            // A texture whose file is still missing isn't cached, because it would keep the download going, and so
            // delay others, even when no window needs it any more.
            if (CompositeIsUiTexturePending(texture.get()))
                return texture;
            if (m_entries.size() == m_capacity)
                m_entries.erase(m_entries.begin());
            m_entries.push_back({key, std::move(texture)});
        }
        return HandlePtr<HGrTexture>(HandleDuplicate(m_entries.back().texture.get()));
    }
    void Remove(u32 key) { std::erase_if(m_entries, [&](const Entry& entry) { return entry.key == key; }); }
    void Clear() { m_entries.clear(); }

private:
    struct Entry {
        u32 key;
        HandlePtr<HGrTexture> texture;
    };
    const size_t m_capacity;
    std::vector<Entry> m_entries;                   // the most recently used one is the last
};

struct Icons {
    UiIconCache items{54}, pvpItems{54}, pvpUpgrades{54}, skills{64};
    HandlePtr<HFrameImageList> sheet;
    HandlePtr<HGrTexture> noSlot;
};
Icons& State() {
    // Never destroyed, because textures can't be closed after the renderer has shut down.
    static auto& icons = *new Icons;
    return icons;
}

void DrawOverlay(HFrameImageList list, u32 cell, SheetCell overlay, u32 flags) {
    ASSERT(State().sheet);
    FrameImageListCopyCell(list, cell, State().sheet.get(), overlay, FRAME_IMAGE_STATE_1 | flags);
}

void MakeGrey(HFrameImageList list, u32 cell) {
    FrameSize extent;
    Vec2 origin;
    const HandlePtr<HGrTexture> texture(FrameImageListMakeCellTexture(list, cell, extent, origin));
    GrTextureAdjust(texture.get(), 0, 1, 0, 0.25f, 1);
    FrameImageListBlit(list, cell, texture.get(), {0, 0}, 0, 0);
}

}  // namespace

HGrTexture UiIconGetItemIcon(u32 item) {
    if (!ItCliFindItemInfo(item))
        return nullptr;
    return State().items.Get(item, [&] { return CompositeLoadItemUiTexture(item); }).release();
}

HGrTexture UiIconGetPvpItemIcon(u32 index, u32 color) {
    ASSERT(index);
    const PvpItem& item = ConstItemPvpGetItem(index);
    const auto loadTexture = [&] {
        return CompositeLoadModelUiTexture(item.modelFile, item.flags, color, item.material);
    };
    return State().pvpItems.Get(index * PVP_ITEMS + color, loadTexture).release();
}

HGrTexture UiIconGetPvpUpgradeIcon(u32 index) {
    const PvpUpgrade& upgrade = ConstItemPvpGetMod(index);
    const auto loadTexture = [&] { return CompositeLoadModelUiTexture(upgrade.modelFile, upgrade.flags); };
    return State().pvpUpgrades.Get(index, loadTexture).release();
}

void UiIconReleaseItemIcon(u32 item) { State().items.Remove(item); }
void UiIconReleaseItemIcons() { State().items.Clear(); }

void UiIconItemChanged(u32 item) {
    UiIconReleaseItemIcon(item);
    NotifyWindows(UI_MSG_ITEM_ICON_CHANGED, item);
}

void UiIconCreateSkillFrameSheet() {
    ASSERT(!State().sheet);
    State().items.Clear();                          // item numbers have a new meaning in each world
    State().sheet.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, BLEND, FRAME_ALPHA, CELL, {256, 128},
                                                        FileIdToName(SHEET_FILE), SHEET_CELLS));
}

void UiIconRelease() {
    Icons& icons = State();
    icons.sheet.reset();
    icons.noSlot.reset();
    for (UiIconCache* cache : {&icons.items, &icons.pvpItems, &icons.pvpUpgrades, &icons.skills})
        cache->Clear();
}

// Returns a list of cells for skill icons. With UI_ICON_PLAIN, they are drawn as they are, otherwise they can be
// tinted.
HFrameImageList UiIconCreateSkillImage(u32 cellCount, u32 style) {
    const bool isPlain = style & UI_ICON_PLAIN;
    const HFrameImageList list =
        FrameImageListCreate(IMG_ARGB_8888, isPlain ? BLEND : OPAQUE, isPlain ? FRAME_ALPHA : TINTED, CELL);
    FrameImageListPushState(list, IMG_ARGB_8888, BLEND, isPlain ? FRAME_ALPHA : 0);
    FrameImageListSetParams(list, 2, 0);
    for (u32 i = 0; i < cellCount; ++i)
        FrameImageListAllocCell(list);
    return list;
}

// Draws the icon from the file, with its border.
static void DrawSkillFile(HFrameImageList list, u32 cell, u32 skill, u32 file) {
    const auto loadTexture = [&] { return GrTextureCreateFromFile(FileIdToName(file), COPYABLE_TEXTURE); };
    HandlePtr<HGrTexture> icon;
    if (FileArchiveHasStream(nullptr, file, 0))
        icon = State().skills.Get(skill, loadTexture);
    else
        icon.reset(loadTexture());                // a texture whose file is still missing must not be cached
    FrameImageListBlit(list, cell, icon.get(), ICON_MARGIN, 0, 0);
    DrawOverlay(list, cell, CELL_BORDER, 0);
    if (ConstSkillGet(skill).flags & SKILL_ELITE)
        DrawOverlay(list, cell, CELL_ELITE, FRAME_IMAGE_BLEND);
}

// Draws a crossed-out slot.
static void DrawNoSlot(HFrameImageList list, u32 cell) {
    HandlePtr<HGrTexture>& texture = State().noSlot;
    if (!texture)
        texture.reset(GrTextureCreateFromFile(FileIdToName(NO_SLOT_FILE), 0));
    FrameImageListBlit(list, cell, texture.get(), {0, 0}, 0, 0);
    DrawOverlay(list, cell, CELL_BORDER, 0);
}

// Draws a skill's icon with its border and marks into a cell, or an empty slot if `skill` is 0.
void UiIconDrawSkill(HFrameImageList list, u32 cell, u32 skill, u32 flags) {
    const u32 file = skill ? UiApiGetSkillIconFile(skill) : 0;
    if (flags & UI_ICON_NO_SLOT)
        DrawNoSlot(list, cell);
    else if (file)
        DrawSkillFile(list, cell, skill, file);
    else
        DrawOverlay(list, cell, CELL_EMPTY, 0);
    if (flags & UI_ICON_MARK_2)
        DrawOverlay(list, cell, CELL_MARK_2, FRAME_IMAGE_BLEND);
    if (flags & UI_ICON_MARK_1)
        DrawOverlay(list, cell, CELL_MARK_1, FRAME_IMAGE_BLEND);
    if (flags & UI_ICON_GREY)
        MakeGrey(list, cell);
}

void UiIconDrawImageFile(HFrameImageList list, u32 cell, const char16_t* file) {
    ASSERT(file && *file);
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(file, COPYABLE_TEXTURE));
    FrameImageListBlit(list, cell, texture.get(), {0, 0}, 0, 0);
    DrawOverlay(list, cell, CELL_BORDER, 0);
}

u32 UiApiGetSkillIconFile(u32 skill) { return ConstSkillGet(skill).iconFile; }
