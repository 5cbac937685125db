#include "Ui/Game/Item/ItemUi.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlScroll.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiSkin.h"

namespace {

FrameSize ArrangeRow(HFrame list, FrameSize room, bool onlyMeasures) {
    UiPlacer placer(room, onlyMeasures);
    CtlForEachChild(list, [&](HFrame item) { placer.Place(item, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH); });
    return placer.totalSize;
}
void LayOutRow(HFrame list, FrameSize size) { ArrangeRow(list, size, false); }
FrameSize MeasureRow(HFrame list, FrameSize available) { return ArrangeRow(list, available, true); }

}  // namespace

void ItemPlaySound(u32 file) { UiPlaySound(FileIdToName(file), false); }

HFrame ItemAddSpinner(HFrame parent, u32 childId, const char16_t* name) {
    HFrame spinner = FrameCreate(parent, CTL_SCROLL_SPINNER, childId, UiScrollProc, {}, name);
    constexpr CtlRange bothWays = {0, 1};
    FrameSendMessage(spinner, CTL_SCROLL_SET_RANGE, &bothWays);
    return spinner;
}

s32 ItemSpinnerStep(const FrameNotify& notify) {
    return notify.code == CTL_SCROLL_NOTIFY_BACK ? 1 : notify.code == CTL_SCROLL_NOTIFY_FORWARD ? -1 : 0;
}

void ItemEditSetNumber(HFrame edit, u32 number) {
    char16_t text[16];
    StrPrintfW(text, std::size(text), u"%u", number);
    if (CtlEditGetText(edit) != text)
        CtlEditSetText(edit, text);
}

u32 ItemEditGetNumber(HFrame edit) { return StrParseUintW(CtlEditGetText(edit).c_str(), nullptr, 10); }

void ItemArrangeImageRow(UiPlacer& placer, HFrame image, FrameSize size, HFrame name, HFrame description, f32 gap) {
    UiPlacer texts = placer;
    texts.Place(image, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, size.width, size.height});
    texts.AddGap(MARGINS_LEFT, gap);
    texts.totalSize = {};
    texts.Place(name, UiPlacer::STACK);
    texts.AddGap(MARGINS_TOP, gap);
    texts.Place(description, UiPlacer::STACK);
    placer.totalSize.width =
        std::max(placer.totalSize.width, placer.remaining.left + size.width + gap + texts.totalSize.width);
    placer.AddGap(MARGINS_TOP, std::max(size.height, texts.totalSize.height));
}

void ItemListArrangeAsRow(HFrame list) {
    FrameSendMessage(list, CTL_FRAME_LIST_SET_LAYOUT, CtlFromFunction(LayOutRow));
    FrameSendMessage(list, CTL_FRAME_LIST_SET_MEASURE, CtlFromFunction(MeasureRow));
}

bool ItemDragSource::IsDragStart(const FrameMouseMsg& move) const {
    constexpr f32 leastDistance = 3;
    return m_press && Vec2LengthSq(move.Point() - *m_press) >= leastDistance * leastDistance;
}

bool ItemDragSource::Release(const FrameMouseMsg& release) {
    return release.button == EvtButtonLeft && std::exchange(m_press, {}) && release.inside;
}

HFrame ItemDragSource::Begin(HFrame source, u32 kind, u32 item) { return Begin(source, kind, item, ITEM_SLOT_SIZE); }

HFrame ItemDragSource::Begin(HFrame source, u32 kind, u32 item, FrameSize size) {
    m_press.reset();
    const ItemImageCreateRecord image = {ITEM_IMAGE_BARE | ITEM_IMAGE_GHOST | ITEM_IMAGE_COUNT, 0, item};
    GmItemBeginDrag(source, 0, kind, item);         // ends any other drag, and that takes its picture along
    m_isCarrying = true;
    return FrameAttachToCursor(0, GmCtlItemImageProc, &image, size, {size.width / 2, size.height / 2});
}

bool ItemDragSource::End() {
    if (!std::exchange(m_isCarrying, false))
        return false;
    FrameDetachFromCursor();
    return true;
}
