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

constexpr UiSheet CELLS = {ITEM_FILE_CELLS, {128, 128}, {52, 64}};            // its frames lie alike
constexpr UiSheet DIGITS = {ITEM_FILE_DIGITS, {128, 64}, {20, 20}};
constexpr UiSheet KEYS = {UI_FILE_KEY_LABELS, {128, 128}, {24, 24}};
constexpr UiSheet ICON = {0, {64, 64}, {52, 64}};
constexpr u32 DIGIT_IN_USE = 11;
enum : u32 { LAYER_BACKGROUND = 1, LAYER_ICON = 2, LAYER_FRAME = 4, LAYER_MARKS = 5, LAYER_COUNT = 6 };

// As a server delivers it, or only the part that is needed here.
bool HasFile(u32 file) {
    return FileArchiveHasStream(nullptr, file, 0) || FileArchiveHasStream(nullptr, file, MDL_STREAM_UI_IMAGE);
}

// Lies over an icon whose file is still being fetched. Create parameter: the file.
class CFetching : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        m_file = param.U32();
        FrameSetMouseFlags(frame, 0, ~0u);
        FrameSetPriority(frame, 1);
        FrameSetTimer(frame, 0, POLL_SECONDS);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiSheet{ITEM_FILE_FETCHING, {64, 64}, {56, 56}}.Draw(frame, content.client, 0, 0);
    }
    void OnTimer(const FrameTimerMsg&) override {
        constexpr f32 fadeSeconds = 0.75f;
        if (!HasFile(m_file))
            return FrameSetTimer(frame, 0, POLL_SECONDS);
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
        FrameInvalidate(FrameGetParent(frame));
    }

private:
    static constexpr f32 POLL_SECONDS = 0.1f;
    u32 m_file = 0;
};

class CItemImage {
public:
    explicit CItemImage(const FrameMsg& msg) : m_frame(msg.frame) {}

    static void OnClassMessage(const FrameMsg& msg, FrameArg) {
        if (msg.message == FRAME_MSG_PROC_FIRST_USE)
            s_art = std::make_unique<Art>();
        else if (msg.message == FRAME_MSG_PROC_RELEASE)
            s_art.reset();
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            for (u32 event : {u32(UI_MSG_ITEM_CHANGED), UI_MSG_ITEM_ICON_CHANGED, u32(PrMessageFlag)})
                FrameRegisterMessage(m_frame, event);
            if (const auto* record = a.Ref<FrameArg>().Ptr<const ItemImageCreateRecord>()) {
                m_flags = record->flags;
                Set({record->variant, record->item, record->source});
            }
            break;
        case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = m_desired; return 0;
        case UI_MSG_ITEM_CHANGED: OnItemChanged(a.Ref<ItemMsg>().item); break;
        case UI_MSG_ITEM_ICON_CHANGED: OnItemChanged(a.U32()); break;
        case PrMessageFlag:
            if (a.Ref<PrChange>().index == PrFlagShowRarity)
                FrameInvalidate(m_frame);
            break;
        case ITEM_IMAGE_GET_ITEM: return CtlAnswer(b, m_shown.item);
        case ITEM_IMAGE_GET_COUNT: return CtlAnswer(b, Count());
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
            m_desired = a.Ref<FrameSize>();
            FrameUpdateSize(m_frame);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr u32 CHILD_FETCHING = 0;
    struct Art {
        UiMaterial cells = UiMaterialFromFile(ITEM_FILE_CELLS), frames = UiMaterialFromFile(ITEM_FILE_CELL_FRAMES);
        UiMaterial digits = UiMaterialFromFile(DIGITS.file), keys = UiMaterialFromFile(KEYS.file);
        UiMaterial locked = UiMaterialFromFile(ITEM_FILE_LOCKED), guarded = UiMaterialFromFile(ITEM_FILE_PROTECTED);
    };
    static inline std::unique_ptr<Art> s_art;

    // Of the shown thing, whichever kind it is.
    struct Look { u32 model = 0, flags = 0; };
    Look GetLook() const {
        const u32 id = m_shown.item;
        switch (m_shown.source) {
        case ITEM_IMAGE_OF_PVP_ITEM: return {ConstItemPvpGetItem(id).modelFile, ConstItemPvpGetItem(id).flags};
        case ITEM_IMAGE_OF_PVP_UPGRADE:
            return {ConstItemPvpGetMod(id).modelFile, ConstItemPvpGetMod(id).flags & ITEM_COMPOSITE};
        default: return {ItCliGetItemInfo(id).model, ItCliGetItemInfo(id).flags};
        }
    }
    bool IsOfItem() const { return m_shown.source == ITEM_IMAGE_OF_ITEM; }
    bool IsEmpty() const { return !m_shown.item || (IsOfItem() && !ItCliItemExists(m_shown.item)); }
    u32 Count() const {
        return m_count != ITEM_IMAGE_OWN_COUNT ? u32(m_count) : IsOfItem() ? ItCliGetItemQuantity(m_shown.item) : 0;
    }

    void Set(const ItemImageSetRecord& record) {
        m_shown = record;
        if (record.source == ITEM_IMAGE_OF_PVP_ITEM && !GetLook().model)
            m_shown.item = 0;
        UpdateTooltip();
        UpdateFetching();
    }
    void OnItemChanged(u32 item) {
        if (IsOfItem() && item == m_shown.item)
            UpdateFetching();
    }
    void UpdateFetching() {
        FrameInvalidate(m_frame);
        if (HFrame fetching = FrameGetChild(m_frame, CHILD_FETCHING))
            FrameDestroy(fetching);
        const Look look = IsEmpty() ? Look{} : GetLook();
        const u32 file = look.flags & ITEM_COMPOSITE ? CompositeGetGeometry(look.model) : look.model;
        if (FileIsId(file) && !HasFile(file))
            FrameCreate(m_frame, FRAME_STYLE_FILL, CHILD_FETCHING, UiCtlInstance<CFetching>, file);
    }

    void UpdateTooltip() {
        if (m_flags & (ITEM_IMAGE_GHOST | ITEM_IMAGE_NO_TIP))
            return;
        const TipItemRecord tip = {m_shown.item};
        const TipItemCountRecord counted = {m_shown.item, u32(m_count)};
        if (m_shown.item && !IsOfItem())
            FrameSetTooltip(m_frame, 0, m_shown.source == ITEM_IMAGE_OF_PVP_ITEM ? GmTipPvpItemProc : GmTipPvpModProc,
                            &tip, sizeof tip);
        else if (m_shown.item && m_count != ITEM_IMAGE_OWN_COUNT)
            FrameSetTooltip(m_frame, TIP_ITEM_FOR_OWNER, GmTipItemCountProc, &counted, sizeof counted);
        else
            GmTipItemSet(m_frame, m_shown.item);
        PlaceTooltip();
    }
    void PlaceTooltip() {
        if (m_shown.item && !(m_flags & (ITEM_IMAGE_GHOST | ITEM_IMAGE_NO_TIP)))
            (m_flags & ITEM_IMAGE_TIP_LEFT ? ItemTipAtLeft : ItemTipAtRight)(m_frame);
    }

    GrColor RarityColor() const {
        const u32 flags = GetLook().flags;
        if (flags & ITEM_UNIQUE)
            return flags & ITEM_PVP ? 0xFFED1C24 : 0xFF00FF00;
        return flags & ITEM_UNCOMMON ? 0xFFAF78FF : flags & ITEM_RARE ? 0xFFFFD232 : UI_WHITE;
    }

    UiMaterial CreateIcon() const {
        if (m_flags & ITEM_IMAGE_LOCKED)
            return UiMaterial(HandleDuplicate(s_art->locked.get()));
        const u32 id = m_shown.item;
        const HandlePtr<HGrTexture> icon(IsOfItem() ? UiIconGetItemIcon(id)
                                         : m_shown.source == ITEM_IMAGE_OF_PVP_ITEM
                                             ? UiIconGetPvpItemIcon(id, m_shown.variant)
                                             : UiIconGetPvpUpgradeIcon(id));
        return icon ? UiMaterialFromTexture(icon.get()) : nullptr;
    }

    void Draw(const FrameContentMsg& content) {
        // Places are given in the 52 x 64 texels of a cell.
        const auto add = [&, scale = content.height / ITEM_CELL_SIZE.height](
                             const UiMaterial& material, const FrameRect& at, const Rect& uv, u32 layer,
                             GrColor color = UI_WHITE) {
            if (!material || !UiIsBuilding(content, layer))
                return;
            UiMesh mesh;
            mesh.AddRect({at.left * scale, at.bottom * scale, at.right * scale, at.top * scale}, uv);
            mesh.Draw(m_frame, material.get(), layer, color);
        };
        constexpr FrameRect whole = {0, 0, ITEM_CELL_SIZE.width, ITEM_CELL_SIZE.height};

        const u32 cell = m_flags & ITEM_IMAGE_LIFTED ? 2 : m_flags & ITEM_IMAGE_GREY ? 3 : 0;
        const bool showsRarity = !IsEmpty() && cell == 0 && PrGetFlag(PrFlagShowRarity);
        if (!(m_flags & (ITEM_IMAGE_ON_PICTURE | ITEM_IMAGE_BARE)))
            add(s_art->cells, whole, CELLS.Uv(cell), LAYER_BACKGROUND, showsRarity ? RarityColor() : UI_WHITE);
        const u32 border = m_flags & ITEM_IMAGE_GREY     ? 3
                           : m_flags & ITEM_IMAGE_GHOST  ? 2
                           : m_flags & ITEM_IMAGE_TARGET ? 1
                                                         : 0;
        add(s_art->frames, whole, CELLS.Uv(border), LAYER_FRAME);
        if (IsEmpty())
            return;

        add(CreateIcon(), whole, ICON.Uv(0), LAYER_ICON, m_flags & ITEM_IMAGE_GHOST ? 0xC0FFFFFF : UI_WHITE);
        if (m_flags & ITEM_IMAGE_PROTECTED)
            add(s_art->guarded, {20, 0, 52, 32}, UI_WHOLE_TEXTURE, LAYER_MARKS);
        else if (m_flags & ITEM_IMAGE_IN_USE)
            add(s_art->digits, {28, 4, 48, 24}, DIGITS.Uv(DIGIT_IN_USE), LAYER_MARKS);
        if (const std::optional<u32> key = GmKeyLabelCell(m_key))
            add(s_art->keys, {22, -2, 54, 30}, KEYS.Uv(*key), LAYER_MARKS);
        if (!(m_flags & ITEM_IMAGE_COUNT) || Count() < 2)
            return;
        constexpr u32 mostShown = 9999;
        constexpr f32 advance = 12;
        f32 left = 0;
        for (char digit : std::to_string(std::min(Count(), mostShown))) {
            add(s_art->digits, {left, 40, left + 20, 60}, DIGITS.Uv(u32(digit - '0')), LAYER_COUNT);
            left += advance;
        }
    }

    const HFrame m_frame;
    ItemImageSetRecord m_shown;
    u32 m_flags = 0;
    u32 m_key = 0;
    s32 m_count = ITEM_IMAGE_OWN_COUNT;
    FrameSize m_desired = {1, 1};
};

}  // namespace

intptr_t GmCtlItemImageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CItemImage>::Proc(msg, a, b);
}
