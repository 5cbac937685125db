/*
 * Draws an item, a PvP item or a PvP upgrade as an icon in a cell, with a border, marks and a
 * quantity. Messages change the state held for each frame, and drawing builds the picture from
 * that state in numbered layers. Setting a new item replaces the record first, then refreshes the
 * tooltip and the download overlay, which both read it. While the icon's file is not in the
 * archive, a child frame covers the icon and polls for the file, then fades out and has the image
 * drawn again. The sheets for cells, borders, digits and keys are shared by all images, from the
 * first use of the class until its release.
 */
#include "Ui/Game/Item/GmCtlItemImage.h"

#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Const/ConstItemPvp.h"
#include "Ui/Controls/GmKeyLabel.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiIcon.h"
#include "Ui/UiMesh.h"

namespace {

// Two cells of 52 x 64 fit across the sheet and two down, so it has room for numbers 0 to 3, which
// the two enums below use.
constexpr UiSheet CELLS = {ITEM_FILE_CELLS, {128, 128}, {52, 64}};            // also for ITEM_FILE_CELL_FRAMES
constexpr UiSheet DIGITS = {ITEM_FILE_DIGITS, {128, 64}, {20, 20}};
constexpr UiSheet KEYS = {UI_FILE_KEY_LABELS, {128, 128}, {24, 24}};
// Has no file because it only supplies texture coordinates: an icon takes up 52 of the 64 texels
// of its texture's width. The material comes from CreateIcon.
constexpr UiSheet ICON = {0, {64, 64}, {52, 64}};
constexpr u32 DIGIT_IN_USE = 11;                    // the icon after the digits
enum : u32 { CELL_PLAIN = 0, CELL_LIFTED = 2, CELL_GREY = 3 };
enum : u32 { BORDER_PLAIN, BORDER_TARGET, BORDER_GHOST, BORDER_GREY };
// DrawCell submits the border before the icon is submitted, so the place of each part comes from
// its layer number and not from the order of the calls.
enum : u32 { LAYER_BACKGROUND = 1, LAYER_ICON = 2, LAYER_FRAME = 4, LAYER_MARKS = 5, LAYER_COUNT = 6 };

// Returns true if the archive has the whole file, or at least the image in it.
bool HasFile(u32 file) {
    return FileArchiveHasStream(nullptr, file, 0) || FileArchiveHasStream(nullptr, file, MDL_STREAM_UI_IMAGE);
}

// Covers an icon while its file is being downloaded, then fades out. Create parameter: the file.
class CDownloadOverlay : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        m_file = param.U32();
        UiIgnoreMouse(frame);
        FrameSetPriority(frame, 1);
        FrameSetTimer(frame, 0, POLL_SECONDS);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiSheet{ITEM_FILE_DOWNLOADING, {64, 64}, {56, 56}}.Draw(frame, content.client, 0, 0);
    }
    void OnTimer(const FrameTimerMsg&) override {
        constexpr f32 fadeSeconds = 0.75f;
        // The timer is set again only while the file is missing, so polling ends once the fade
        // begins.
        if (!HasFile(m_file))
            return FrameSetTimer(frame, 0, POLL_SECONDS);
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
        // The icon is made while the parent draws, so the parent has to draw again to pick up the
        // file that has just arrived.
        FrameInvalidate(FrameGetParent(frame));
    }

private:
    static constexpr f32 POLL_SECONDS = 0.1f;
    u32 m_file = 0;
};

class CItemImage {
public:
    explicit CItemImage(const FrameMsg& msg) : m_frame(msg.frame) {}

    // Drawing uses s_art without a check for null, so the sheets have to exist before the first
    // image draws and outlast the last one.
    static void OnClassMessage(const FrameMsg& msg, FrameArg) {
        if (msg.message == FRAME_MSG_PROC_FIRST_USE)
            s_art = std::make_unique<Art>();
        else if (msg.message == FRAME_MSG_PROC_RELEASE)
            s_art.reset();
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        // Cases that break also pass their message on to FrameDefaultProc. Those that return have
        // answered it completely.
        case FRAME_MSG_CREATE: OnCreate(a.Ref<FrameArg>()); break;
        case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = m_desiredSize; return 0;
        case UI_MSG_ITEM_CHANGED: OnItemChanged(UI_MSG_ITEM_CHANGED.Read(a).item); break;
        case UI_MSG_ITEM_ICON_CHANGED: OnItemChanged(UI_MSG_ITEM_ICON_CHANGED.Read(a)); break;
        case PrMessageFlag:
            // The preference affects nothing but the colour of the background, so a redraw is
            // enough.
            if (PrMessageFlag.Read(a).index == PrFlagShowRarity)
                FrameInvalidate(m_frame);
            break;
        case ITEM_IMAGE_GET_ITEM: return CtlAnswer(b, m_shown.item);
        case ITEM_IMAGE_GET_COUNT: return CtlAnswer(b, GetCount());
        case ITEM_IMAGE_SET_COUNT:
            m_count = a.S32();
            UpdateTooltip();
            return 0;
        case ITEM_IMAGE_SET_FLAGS:
            m_flags = a.U32();
            PlaceTooltip();
            FrameInvalidate(m_frame);
            return 0;
        case ITEM_IMAGE_SET_KEY:
            m_key = a.U32();
            FrameInvalidate(m_frame);
            return 0;
        case ITEM_IMAGE_SET: Set(a.Ref<ItemImageSetRecord>()); return 0;
        case ITEM_IMAGE_SET_SIZE:
            m_desiredSize = a.Ref<FrameSize>();
            FrameUpdateSize(m_frame);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr u32 CHILD_DOWNLOAD = 0;
    static constexpr FrameRect WHOLE_CELL = {0, 0, ITEM_CELL_SIZE.width, ITEM_CELL_SIZE.height};

    void OnCreate(FrameArg param) {
        FrameRegisterMessage(m_frame, UI_MSG_ITEM_CHANGED);
        FrameRegisterMessage(m_frame, UI_MSG_ITEM_ICON_CHANGED);
        FrameRegisterMessage(m_frame, PrMessageFlag);
        if (const auto* record = param.Ptr<const ItemImageCreateRecord>()) {
            // The flags come first because Set updates the tooltip, which depends on them.
            m_flags = record->flags;
            Set({record->variant, record->item, record->source});
        }
    }

    struct Art {
        UiMaterial cells = UiMaterialFromFile(ITEM_FILE_CELLS), frames = UiMaterialFromFile(ITEM_FILE_CELL_FRAMES);
        UiMaterial digits = UiMaterialFromFile(DIGITS.file), keys = UiMaterialFromFile(KEYS.file);
        UiMaterial lockIcon = UiMaterialFromFile(ITEM_FILE_LOCKED),
                   protectedIcon = UiMaterialFromFile(ITEM_FILE_PROTECTED);
    };
    static inline std::unique_ptr<Art> s_art;

    // The model and the item flags of what is shown.
    struct ModelInfo { u32 model = 0, flags = 0; };
    // The id means something different for each source, so it must be looked up in the table that
    // belongs to the source. Callers check IsEmpty first where the item may be gone.
    ModelInfo GetModelInfo() const {
        const u32 id = m_shown.item;
        switch (m_shown.source) {
        case ITEM_IMAGE_OF_PVP_ITEM: return {ConstItemPvpGetItem(id).modelFile, ConstItemPvpGetItem(id).flags};
        case ITEM_IMAGE_OF_PVP_UPGRADE:
            // Only the composite bit is kept, so RarityColor finds no rarity for an upgrade and
            // returns white.
            return {ConstItemPvpGetMod(id).modelFile, ConstItemPvpGetMod(id).flags & ITEM_COMPOSITE};
        default: return {ItCliGetItemInfo(id).model, ItCliGetItemInfo(id).flags};
        }
    }
    bool ShowsRealItem() const { return m_shown.source == ITEM_IMAGE_OF_ITEM; }
    // A real item can disappear while its id is still stored here. The image then counts as empty,
    // although m_shown.item is not 0.
    bool IsEmpty() const { return !m_shown.item || (ShowsRealItem() && !ItCliItemExists(m_shown.item)); }
    // A count that was set takes precedence over the real quantity. PvP items and upgrades have no
    // quantity of their own and give 0, so no digits are drawn for them.
    u32 GetCount() const {
        if (m_count != ITEM_IMAGE_ACTUAL_COUNT)
            return u32(m_count);
        return ShowsRealItem() ? ItCliGetItemQuantity(m_shown.item) : 0;
    }

    void Set(const ItemImageSetRecord& record) {
        m_shown = record;
        // A PvP item without a model is treated as no item at all. GetModelInfo reads m_shown, so
        // the record has to be stored before this test.
        if (record.source == ITEM_IMAGE_OF_PVP_ITEM && !GetModelInfo().model)
            m_shown.item = 0;
        UpdateTooltip();
        UpdateDownloadOverlay();
    }
    void OnItemChanged(u32 item) {
        // The source is checked as well, because the number of a PvP item or upgrade could equal
        // the id of a real item.
        if (ShowsRealItem() && item == m_shown.item)
            UpdateDownloadOverlay();
    }
    // Covers the icon until its file has been downloaded. The icon of a composite item is in the file of its geometry.
    void UpdateDownloadOverlay() {
        FrameInvalidate(m_frame);
        // An existing overlay polls for the file of the previous item, so it is replaced rather
        // than kept. The child id is then free for the new one.
        if (HFrame overlay = FrameGetChild(m_frame, CHILD_DOWNLOAD))
            FrameDestroy(overlay);
        // An empty image skips GetModelInfo, which would otherwise look up an item that does not
        // exist.
        const ModelInfo info = IsEmpty() ? ModelInfo{} : GetModelInfo();
        const u32 file = info.flags & ITEM_COMPOSITE ? CompositeGetGeometry(info.model) : info.model;
        if (FileIsId(file) && !HasFile(file))
            FrameCreate(m_frame, FRAME_STYLE_FILL, CHILD_DOWNLOAD, UiCtlInstance<CDownloadOverlay>, file);
    }

    // Sets the tooltip for the type of item that is shown, with the count if ITEM_IMAGE_SET_COUNT has set one.
    void UpdateTooltip() {
        if (m_flags & (ITEM_IMAGE_GHOST | ITEM_IMAGE_NO_TIP))
            return;
        // An image without an item takes the first branch whatever its source, so no PvP tooltip
        // is made for id 0.
        if (!m_shown.item || ShowsRealItem())
            SetItemTooltip();
        else
            SetPvpTooltip();
        PlaceTooltip();
    }
    void SetItemTooltip() const {
        // Any count that was set, even 0 or 1, selects the tooltip with a count. Otherwise the
        // tooltip is given just the item.
        const bool hasOwnersCount = m_count != ITEM_IMAGE_ACTUAL_COUNT;
        if (m_shown.item && hasOwnersCount) {
            const TipItemCountRecord record = {m_shown.item, u32(m_count)};
            FrameSetTooltip(m_frame, TIP_ITEM_FOR_OWNER, GmTipItemCountProc, &record, sizeof record);
        } else {
            GmTipItemSet(m_frame, m_shown.item);
        }
    }
    // For a PvP item or upgrade that the player could create.
    void SetPvpTooltip() const {
        const TipItemRecord record = {m_shown.item};
        const FrameProc tooltip = m_shown.source == ITEM_IMAGE_OF_PVP_ITEM ? GmTipPvpItemProc : GmTipPvpModProc;
        FrameSetTooltip(m_frame, 0, tooltip, &record, sizeof record);
    }
    // Separate from UpdateTooltip because new flags can move the tooltip to the other side while
    // the item stays the same.
    void PlaceTooltip() const {
        if (!m_shown.item || m_flags & (ITEM_IMAGE_GHOST | ITEM_IMAGE_NO_TIP))
            return;
        if (m_flags & ITEM_IMAGE_TIP_LEFT)
            ItemTipAtLeft(m_frame);
        else
            ItemTipAtRight(m_frame);
    }

    // Returns the colour of the cell's background.
    GrColor RarityColor() const {
        // The order of the tests decides when several flags are set: an item that is both unique
        // and rare gets the unique colour, and the PvP flag matters only for unique items.
        const u32 flags = GetModelInfo().flags;
        if (flags & ITEM_UNIQUE)
            return flags & ITEM_PVP ? 0xFFED1C24 : 0xFF00FF00;
        if (flags & ITEM_UNCOMMON)
            return 0xFFAF78FF;
        return flags & ITEM_RARE ? 0xFFFFD232 : UI_WHITE;
    }

    HGrTexture CreateIconTexture() const {
        switch (m_shown.source) {
        case ITEM_IMAGE_OF_PVP_ITEM: return UiIconGetPvpItemIcon(m_shown.item, m_shown.variant);
        case ITEM_IMAGE_OF_PVP_UPGRADE: return UiIconGetPvpUpgradeIcon(m_shown.item);
        default: return UiIconGetItemIcon(m_shown.item);
        }
    }
    UiMaterial CreateIcon() const {
        if (m_flags & ITEM_IMAGE_LOCKED)
            return UiMaterial(HandleDuplicate(s_art->lockIcon.get()));
        const HandlePtr<HGrTexture> icon(CreateIconTexture());
        // Without a texture the result is null, which DrawPart skips, so the cell appears with its
        // border but no icon.
        return icon ? UiMaterialFromTexture(icon.get()) : nullptr;
    }

    // Draws the cell with its border and, unless it is empty, the item with its markers and its quantity.
    void Draw(const FrameContentMsg& content) {
        DrawCell(content);
        if (IsEmpty())
            return;
        // The ghost colour has 0xC0 = 192 of 255 as its top byte, which makes the icon about three
        // quarters opaque.
        const GrColor iconColor = m_flags & ITEM_IMAGE_GHOST ? 0xC0FFFFFF : UI_WHITE;
        DrawPart(content, CreateIcon(), WHOLE_CELL, ICON.Uv(0), LAYER_ICON, iconColor);
        DrawMarks(content);
        // A quantity of 0 or 1 is not written on the icon, even if the flag asks for a count.
        if (m_flags & ITEM_IMAGE_COUNT && GetCount() >= 2)
            DrawCount(content);
    }

    // Draws a part of the image. `rect` is in texels of a cell, which is 52 x 64.
    void DrawPart(const FrameContentMsg& content, const UiMaterial& material, const FrameRect& rect, const Rect& uv,
                  u32 layer, GrColor color = UI_WHITE) const {
        // The layer test lets Draw submit every part each time, while only the layers being built
        // get a mesh.
        if (!material || !UiIsBuilding(content, layer))
            return;
        // The scale comes from the height alone, so the frame should keep the proportions of 52 to
        // 64. In a frame 128 high the scale is 2, and a rect of {20, 0, 52, 32} becomes {40, 0,
        // 104, 64}.
        const f32 scale = content.height / ITEM_CELL_SIZE.height;
        UiMesh mesh;
        mesh.AddRect({rect.left * scale, rect.bottom * scale, rect.right * scale, rect.top * scale}, uv);
        mesh.Draw(m_frame, material.get(), layer, color);
    }

    // Draws the background, which can show the item's rarity, and the border.
    void DrawCell(const FrameContentMsg& content) const {
        const u32 cell = GetBackground();
        // A lifted or grey cell keeps its own look and is not tinted. The test for an empty image
        // comes first, so RarityColor is not asked about a missing item.
        const bool showsRarity = !IsEmpty() && cell == CELL_PLAIN && PrGetFlag(PrFlagShowRarity);
        const GrColor cellColor = showsRarity ? RarityColor() : UI_WHITE;
        // These flags remove the background only; the border is still drawn.
        const bool hasBackground = !(m_flags & (ITEM_IMAGE_ON_BACKDROP | ITEM_IMAGE_BARE));
        if (hasBackground)
            DrawPart(content, s_art->cells, WHOLE_CELL, CELLS.Uv(cell), LAYER_BACKGROUND, cellColor);
        DrawPart(content, s_art->frames, WHOLE_CELL, CELLS.Uv(GetBorder()), LAYER_FRAME);
    }
    // Lifted wins over grey here, but GetBorder tests grey first. An image with both flags has a
    // lifted background and a grey border.
    u32 GetBackground() const {
        if (m_flags & ITEM_IMAGE_LIFTED)
            return CELL_LIFTED;
        return m_flags & ITEM_IMAGE_GREY ? CELL_GREY : CELL_PLAIN;
    }
    u32 GetBorder() const {
        if (m_flags & ITEM_IMAGE_GREY)
            return BORDER_GREY;
        if (m_flags & ITEM_IMAGE_GHOST)
            return BORDER_GHOST;
        return m_flags & ITEM_IMAGE_TARGET ? BORDER_TARGET : BORDER_PLAIN;
    }

    // Draws the icons for a protected item or one that is in use, and the key that uses the item.
    void DrawMarks(const FrameContentMsg& content) const {
        // Both icons belong in the lower right corner, so a protected item does not also show that
        // it is in use.
        if (m_flags & ITEM_IMAGE_PROTECTED)
            DrawPart(content, s_art->protectedIcon, {20, 0, 52, 32}, UI_WHOLE_TEXTURE, LAYER_MARKS);
        else if (m_flags & ITEM_IMAGE_IN_USE)
            DrawPart(content, s_art->digits, {28, 4, 48, 24}, DIGITS.Uv(DIGIT_IN_USE), LAYER_MARKS);
        if (const std::optional<u32> key = GmKeyLabelCell(m_key))
            DrawPart(content, s_art->keys, {22, -2, 54, 30}, KEYS.Uv(*key), LAYER_MARKS);
    }

    // Draws the quantity in the top left corner.
    void DrawCount(const FrameContentMsg& content) const {
        constexpr u32 maxShown = 9999;
        constexpr f32 advance = 12;
        f32 left = 0;
        // The digits are 20 wide but advance by 12, so neighbours overlap by 8: 250 is drawn at 0,
        // 12 and 24. Larger quantities show as 9999, whose last digit already ends at 36 + 20 =
        // 56, just past the cell's width of 52.
        for (char digit : std::to_string(std::min(GetCount(), maxShown))) {
            DrawPart(content, s_art->digits, {left, 40, left + 20, 60}, DIGITS.Uv(u32(digit - '0')), LAYER_COUNT);
            left += advance;
        }
    }

    const HFrame m_frame;
    ItemImageSetRecord m_shown;
    u32 m_flags = 0;
    u32 m_key = 0;
    // Until ITEM_IMAGE_SET_COUNT sets a number, this value makes GetCount ask for the real
    // quantity. Sending the same value again restores that.
    s32 m_count = ITEM_IMAGE_ACTUAL_COUNT;
    // Reported when the frame is measured, until ITEM_IMAGE_SET_SIZE replaces it.
    FrameSize m_desiredSize = {1, 1};
};

}  // namespace

intptr_t GmCtlItemImageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CItemImage>::Proc(msg, a, b);
}
