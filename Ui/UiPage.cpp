#include "Ui/UiPage.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlEdit.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"

FrameSize UiPlacer::Place(HFrame frame, u32 flags, MarginsSize size) {
    if (!frame || !FrameIsShown(frame))
        return {};
    if (measures)
        MarginsMeasureFrame(frame, flags, left, &size, total);
    else
        MarginsPlaceFrame(frame, flags, left, &size);
    return {size.width, size.height};
}

void UiPlacer::Buttons(std::initializer_list<HFrame> fromTheRight, f32 leastWidth) {
    constexpr f32 between = 8;
    UiPlacer row({}, measures);
    row.left = left;
    f32 height = 0;
    for (HFrame button : fromTheRight) {
        const FrameSize size = row.Place(button, MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_WIDTH,
                                         {MARGINS_WIDTH_AT_LEAST, leastWidth});
        height = std::max(height, size.height);
        row.Gap(MARGINS_RIGHT, between);
    }
    total.width = std::max(total.width, row.total.width);
    Gap(MARGINS_BOTTOM, height);
}

void CUiPage::OnLayoutChildren(const FrameClientSizeMsg& size) {
    if (size.width <= 0 || size.height <= 0)
        return;
    UiPlacer placer(size.Size(), false);
    Arrange(placer);
}

void CUiPage::OnMeasure(const FrameMeasureMsg& measure) {
    UiPlacer placer({std::max(measure.width, 0.f), std::max(measure.height, 0.f)}, true);
    Arrange(placer);
    *measure.size = placer.total;
}

void CUiPage::Hears(std::initializer_list<u32> messages) const {
    for (u32 message : messages)
        FrameRegisterMessage(frame, message);
}

void CUiPage::TakeDialogKeys() const {
    for (u32 key : {EvtKeyEnter, EvtKeyKeypadEnter, EvtKeyEscape})
        FrameRegisterHotkey(frame, key, 0);
}

void CUiPage::EnableChildren(bool enable) const {
    CtlForEachChild(frame, [=](HFrame child) {
        if (!FrameTestStyle(child, FRAME_STYLE_WINDOW))
            FrameEnable(child, enable);
    });
}

void CUiPage::Finish(u32 code, FrameArg a) {
    FrameNotifyParent(frame, code, a);
    FrameDestroy(frame);
}

HFrame CUiPage::AddButton(u32 id, u32 text, u32 style, const char16_t* name) {
    return FrameCreate(frame, CTL_BTN_BACKGROUND | style, id, UiCtlBtnProc, TextEncodeId(text), name);
}

HFrame CUiPage::AddText(u32 id, const char16_t* codedOrNull, u32 style, const char16_t* name) {
    return FrameCreate(frame, style, id, CtlTextProc, codedOrNull, name);
}

HFrame CUiPage::AddEdit(u32 id, u32 capacity, u32 style, const char16_t* name) {
    HFrame edit = FrameCreate(frame, CTL_EDIT_SELECT_ON_FOCUS | style, id, UiEditBoxClass, {}, name);
    FrameSendMessage(edit, CTL_EDIT_SET_MAX_LENGTH, capacity);
    return edit;
}

void UiStyleText(HFrame text, u32 font, std::optional<GrColor> color, u32 effects) {
    FrameSetFont(text, font);
    if (color)
        FrameSendMessage(text, CTL_TEXT_SET_COLOR, &*color);
    if (effects)
        FrameSendMessage(text, CTL_TEXT_SET_EFFECTS, effects);
}

void UiDrawPicture(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& size, u32 layer) {
    FrameAddTextureQuad(frame, rect, FileIdToName(file), size, {0, 0}, {f32(size.width), f32(size.height)},
                        UI_ART_BLEND, UI_ART_TEXTURE, layer);
}

void UiDrawFoot(HFrame screen, const FrameContentMsg& content) {
    constexpr f32 height = 128;
    if (UiIsBuilding(content, 0))
        UiDrawPicture(screen, {0, 0, content.width, height}, UI_FILE_FOOT, {64, 64}, 0);
}

bool UiIsFileThere(u32 file) {
    u32 smallest, largest;
    return FileIsId(file) && FileArchiveGetInfo(nullptr, file, &smallest, &largest);
}

void UiFadeTo(HFrame frameOrNone, f32 alpha, f32 seconds) {
    if (frameOrNone)
        FrameAnimateAlpha(frameOrNone, 0, FrameGetAlpha(frameOrNone), alpha, seconds);
}
