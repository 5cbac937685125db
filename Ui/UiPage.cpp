/*
 * Arranges the children of a page and offers helpers to create, show, question and close them. One
 * Arrange serves two passes: OnMeasure runs it with a measuring UiPlacer and reports the total
 * size, OnLayoutChildren runs it with one that positions the frames. A page whose form exists
 * skips both. Helpers that change the layout of a living page end in Rearrange. The free functions
 * at the end deal with message boxes, text styles, images and fades.
 */
#include "Ui/UiPage.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/DlgNetCancel.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

// Missing and hidden frames take no room and give a size of zero, so Arrange can name optional
// children without testing them. `size` goes in as the request and is returned as the Margins call
// leaves it.
FrameSize UiPlacer::Place(HFrame frame, u32 flags, MarginsSize size) {
    if (!frame || !FrameIsShown(frame))
        return {};
    if (isMeasuring)
        MarginsMeasureFrame(frame, flags, remaining, &size, totalSize);
    else
        MarginsPlaceFrame(frame, flags, remaining, &size);
    return {size.width, size.height};
}

// The row is as tall as its tallest button.
void UiPlacer::PlaceButtons(std::initializer_list<HFrame> fromTheRight, f32 minWidth) {
    constexpr f32 gap = 8;
    // The row works on its own copy of the remaining area, so the buttons use up width only there.
    // The caller's area then loses the height once: buttons 20 and 24 high take 24 from the
    // bottom.
    UiPlacer row({}, isMeasuring);
    row.remaining = remaining;
    f32 height = 0;
    for (HFrame button : fromTheRight) {
        const FrameSize size = row.Place(button, MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_WIDTH,
                                         {MARGINS_WIDTH_MIN, minWidth});
        height = std::max(height, size.height);
        row.AddGap(MARGINS_RIGHT, gap);
    }
    // The row lies above or below other content, so its width competes with the widest so far
    // instead of adding to it.
    totalSize.width = std::max(totalSize.width, row.totalSize.width);
    AddGap(MARGINS_BOTTOM, height);
}

void CUiPage::OnLayoutChildren(const FrameClientSizeMsg& size) {
    if (size.width <= 0 || size.height <= 0 || m_hasForm)
        return;
    UiPlacer placer(size.Size(), false);
    Arrange(placer);
}

void CUiPage::OnMeasure(const FrameMeasureMsg& measure) {
    if (m_hasForm)
        return;
    // Negative limits are treated as 0.
    UiPlacer placer({std::max(measure.width, 0.f), std::max(measure.height, 0.f)}, true);
    Arrange(placer);
    *measure.size = placer.totalSize;
}

// Without a form of that name the page keeps using Arrange.
void CUiPage::ApplyForm(const char16_t* name) {
    m_hasForm = FrameHasForm(name);
    if (m_hasForm)
        FrameApplyForm(frame, name);
}

void CUiPage::Rearrange() const {
    FrameInvalidateLayout(frame);
    FrameUpdateSize(frame);
}

// A missing child gives 0, which callers can't tell from a child that answers 0.
intptr_t CUiPage::Send(u32 id, u32 message, FrameArg a, FrameArg b) const {
    const HFrame child = Child(id);
    return child ? FrameSendMessage(child, message, a, b) : 0;
}

void CUiPage::Close(u32 id) const {
    const HFrame child = Child(id);
    if (!child)
        return;
    // Read before the child is destroyed, as its style can't be asked for afterwards.
    const bool affectsLayout = FrameTestStyle(child, SIZES);
    FrameDestroy(child);
    // Destroying the child may end the page as well, hence the test before its frame is used
    // again.
    if (affectsLayout && IsAlive())
        Rearrange();
}

void CUiPage::Show(u32 id, bool shown) const {
    // Does nothing if the state is already right, which spares a needless layout.
    if (const HFrame child = Child(id); child && FrameIsShown(child) != shown) {
        FrameShow(child, shown);
        Rearrange();
    }
}

void CUiPage::Enable(u32 id, bool enabled) const {
    if (const HFrame child = Child(id))
        FrameEnable(child, enabled);
}

void CUiPage::RegisterMessages(std::initializer_list<u32> messages) const {
    for (u32 message : messages)
        FrameRegisterMessage(frame, message);
}

void CUiPage::HandleDialogKeys() const {
    for (u32 key : {EvtKeyEnter, EvtKeyKeypadEnter, EvtKeyEscape})
        FrameRegisterHotkey(frame, key, key == EvtKeyEscape ? u32(FRAME_HOTKEY_ANY) : 0);
}

void CUiPage::EnableChildren(bool enable) const {
    CtlForEachChild(frame, [=](HFrame child) {
        // Children that are windows themselves keep their state.
        if (!FrameTestStyle(child, FRAME_STYLE_WINDOW))
            FrameEnable(child, enable);
    });
}

// The parent is told first, while the page's frame still exists. Callers must not use the page's
// frame after this.
void CUiPage::Finish(u32 code, FrameArg a) {
    FrameNotifyParent(frame, code, a);
    FrameDestroy(frame);
}

// Lays the page out again after each child. AddButton, AddText, AddEdit and AddList create theirs
// without this step.
HFrame CUiPage::Add(u32 id, FrameProc procedure, u32 style, FrameArg param, const char16_t* name) {
    const HFrame child = FrameCreate(frame, SIZES | style, id, procedure, param, name);
    Rearrange();
    return child;
}

HFrame CUiPage::AddButton(u32 id, u32 text, u32 style, const char16_t* name) {
    return FrameCreate(frame, SIZES | CTL_BTN_BACKGROUND | style, id, UiCtlBtnProc, TextEncodeId(text), name);
}

HFrame CUiPage::AddText(u32 id, const char16_t* encodedOrNull, u32 style, const char16_t* name) {
    return FrameCreate(frame, SIZES | style, id, CtlTextProc, encodedOrNull, name);
}

HFrame CUiPage::AddLine(u32 id, const char16_t* encodedOrNull, u32 style, const char16_t* name) {
    return Add(id, CtlTextProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | style, encodedOrNull, name);
}

HFrame CUiPage::AddMarkup(u32 id, const char16_t* encodedOrNull, u32 style, const char16_t* name) {
    return Add(id, CtlTextMlProc, style, encodedOrNull, name);
}

// Unlike the other helpers for single controls, this doesn't set SIZES, so Close won't rearrange
// the page for an edit box unless `style` contains it.
HFrame CUiPage::AddEdit(u32 id, u32 capacity, u32 style, const char16_t* name) {
    HFrame edit = FrameCreate(frame, CTL_EDIT_SELECT_ON_FOCUS | style, id, UiEditBoxClass, {}, name);
    FrameSendMessage(edit, CTL_EDIT_SET_MAX_LENGTH, capacity);
    return edit;
}

HFrame CUiPage::AddIcon(u32 id, const UiSheetCell& cell, u32 style) { return Add(id, UiSheetCellProc, style, &cell); }

// `id` names the scrolling view, but the result is the list inside it. Child(id) therefore gives
// the view, and GetList(id) the list.
HFrame CUiPage::AddList(u32 id, FrameProc list, u32 listStyle, const char16_t* name) {
    // A local whose address goes to FrameCreate: it is valid only until this method returns.
    const CtlContent content = {listStyle, list};
    FrameAddProc(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &content, name), UiWindowFrameProc);
    return GetList(id);
}

HFrame CUiPage::GetList(u32 viewId) const { return CtlViewGetContent(Child(viewId)); }

HFrame CUiPage::Ask(u32 id, const char16_t* question) const { return UiAsk(frame, id, question); }

void CUiPage::WaitForServer(u32 id, u32 requestType) {
    FrameEnable(frame, false);
    // While a waiting child with this id exists, further calls keep it, along with its first
    // request type.
    if (!Child(id))
        FrameCreate(frame, 0, id, DlgNetCancelProc, requestType);
    RegisterMessages({FRAME_MSG_APP_EVENT});
}

void UiLabelButtons(HFrame box) {
    constexpr struct { u32 style, message, label; } buttons[] = {
        {DLG_MSG_HAS_YES, DLG_MSG_LABEL_YES, UI_TEXT_YES}, {DLG_MSG_HAS_NO, DLG_MSG_LABEL_NO, UI_TEXT_NO},
        {DLG_MSG_HAS_OK, DLG_MSG_LABEL_OK, UI_TEXT_OK},    {DLG_MSG_HAS_CANCEL, DLG_MSG_LABEL_CANCEL, UI_TEXT_CANCEL},
    };
    FrameAddProc(box, UiCtlDlgProc);
    // Labels only the buttons that the box was created with, so its style must be complete before
    // this call.
    for (const auto& button : buttons)
        if (FrameTestStyle(box, button.style))
            FrameSendMessage(box, button.message, TextEncodeId(button.label));
}

HFrame UiAsk(HFrame parent, u32 id, const char16_t* question, u32 style) {
    // Replaces an earlier box with the same id, so that questions don't pile up.
    FrameDestroy(FrameGetChild(parent, id));
    const HFrame box = FrameCreate(parent, style, id, UiDlgFrameProc, question);
    UiLabelButtons(box);
    return box;
}

// Without a colour the text keeps the one it has. Effects of 0 send nothing, so this can't remove
// effects set earlier.
void UiStyleText(HFrame text, u32 font, std::optional<GrColor> color, u32 effects) {
    FrameSetFont(text, font);
    if (color)
        CtlTextSetColor(text, *color);
    if (effects)
        FrameSendMessage(text, CTL_TEXT_SET_EFFECTS, effects);
}

void UiDrawImage(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& size, u32 layer) {
    // The source area runs from {0, 0} to the full size, so the whole image is stretched over
    // `rect`.
    FrameAddTextureQuad(frame, rect, FileIdToName(file), size, {0, 0}, {f32(size.width), f32(size.height)},
                        UI_ART_BLEND, UI_ART_TEXTURE, layer);
}

void UiDrawBottomShadow(HFrame screen, const FrameContentMsg& content) {
    // With y pointing up, 0 to 128 is the band along the lower edge.
    constexpr f32 height = 128;
    if (UiIsBuilding(content, 0))
        UiDrawImage(screen, {0, 0, content.width, height}, UI_FILE_BOTTOM_SHADOW, {64, 64}, 0);
}

bool UiIsFileAvailable(u32 file) {
    u32 firstId, lastId;
    // A valid id isn't enough; the archive must know the file too. The two ids are only required
    // by the call and are then dropped.
    return FileIsId(file) && FileArchiveGetInfo(nullptr, file, &firstId, &lastId);
}

void UiFadeTo(HFrame frameOrNone, f32 alpha, f32 seconds) {
    // Starts from the present opacity, so a fade that interrupts another one doesn't jump.
    if (frameOrNone)
        FrameAnimateAlpha(frameOrNone, 0, FrameGetAlpha(frameOrNone), alpha, seconds);
}
