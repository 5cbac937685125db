#include "Ui/Store/StoreControls.h"
#include "Base/Platform/OsTime.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/DlgNetCancel.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

namespace {

class CStoreImage : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        FrameSetMouseFlags(frame, 0, ~0u);
        Set(param.Ref<const StoreImage>());
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = m_image.size; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (m_isAvailable && UiIsBuilding(content, 1))
            StoreDrawImage(frame, content.client, m_image.file, 1, m_image.part);
    }
    void Set(const StoreImage& image) {
        m_image = image;
        FrameKillTimer(frame, 0);
        LoadFile();
        FrameInvalidate(frame);
        FrameUpdateSize(frame);
    }
    void OnTimer(const FrameTimerMsg&) override {
        LoadFile();
        if (m_isAvailable)
            FrameInvalidate(frame);
    }

private:
    StoreImage m_image;
    bool m_isAvailable = false;

    void LoadFile() {
        constexpr f32 pollSeconds = 0.25f;
        m_isAvailable = StoreFileLoad(m_image.file);
        if (!m_isAvailable && m_image.file)
            FrameSetTimer(frame, 0, pollSeconds);
    }
};

struct TabContent { u32 icon, text; };

class CTab : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTab::SetPulse>(STORE_TAB_SET_PULSE), On<&CTab::SetSelected>(STORE_TAB_SET_SELECTED),
        };
    }

    void OnCreate(FrameArg param) override {
        const auto& content = param.Ref<const TabContent>();
        m_icon = content.icon;
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        AddLabel(CHILD_TEXT, content.text, IsCategory() ? UI_FONT_LABEL : UI_FONT_BODY);
        AddImage(CHILD_ICON, {});
        FrameSetAlpha(AddImage(CHILD_GLOW, GetIconCell(CELL_GLOW)), 0);
        UpdateColors();
    }
    void OnEnable(bool) override { UpdateColors(); }
    void OnMouseOver(bool) override { UpdateColors(); }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    // The glow fades in and out again and again.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 tolerance = 0.1f;
        m_pulse.Step(tick.smoothed);
        if (std::abs(m_pulse.current - m_pulse.target) < tolerance)
            m_pulse.target = 1 - m_pulse.target;
        FrameSetAlpha(Child(CHILD_GLOW), std::clamp(m_pulse.current, 0.f, 1.f));    // it may overshoot
    }

    // Starts or stops the pulsing glow behind the icon.
    void SetPulse(bool isPulsing) {
        if (m_isPulsing == isPulsing)
            return;
        m_isPulsing = isPulsing;
        m_pulse.current = 0;
        m_pulse.target = 1;
        FrameSetAlpha(Child(CHILD_GLOW), 0);
        if (isPulsing)
            FrameRegisterMessage(frame, FRAME_MSG_TICK);
        else
            FrameUnregisterMessage(frame, FRAME_MSG_TICK);
    }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        UpdateColors();
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_ICON, CHILD_GLOW };
    enum : u32 { CELL_NORMAL, CELL_HOVERED, CELL_SELECTED, CELL_GLOW };
    u32  m_icon = 0;
    bool m_isSelected = false, m_isPulsing = false;
    SmoothedValue<f32> m_pulse = {0.5f};

    bool IsCategory() const { return m_icon == STORE_FILE_TAB_GAMES || m_icon == STORE_FILE_TAB_EXTRAS; }
    StoreImage GetIconCell(u32 cell) const {
        const f32 u = f32(cell % 2) / 2, v = f32(cell / 2) / 2;
        return {m_icon, {36, 36}, {u, v, u + 0.5f, v + 0.5f}};
    }
    // Shows the cell and the colours for the current state of the tab.
    void UpdateColors() {
        const bool isEnabled = FrameIsEnabled(frame), isHovered = isEnabled && FrameIsMouseOver(frame);
        u32 cell = m_isSelected ? CELL_SELECTED : CELL_NORMAL;
        if (isHovered)
            cell = CELL_HOVERED;
        StoreSetImage(Child(CHILD_ICON), GetIconCell(cell));
        FrameSetAlpha(Child(CHILD_ICON), isEnabled ? 1 : 0.45f);

        constexpr GrColor normalColor = 0xFFDCDCDC, disabledColor = 0xFF808080;
        GrColor color = isHovered ? UI_WHITE : normalColor;
        if (!isEnabled)
            color = disabledColor;
        CtlTextSetColor(Child(CHILD_TEXT), color);
    }
    // Categories have their icon on the left, other tabs on the right. The glow is drawn over the icon.
    void Arrange(UiPlacer& placer) override {
        const u32 side = IsCategory() ? MARGINS_LEFT : MARGINS_RIGHT;
        if (!placer.isMeasuring)
            placer.Place(Child(CHILD_GLOW), side | MARGINS_CENTRE);
        placer.Place(Child(CHILD_ICON), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.AddGap(side, STORE_GAP);
        placer.Place(Child(CHILD_TEXT), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
    }
};

class CSummary : public CStorePage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CSummary::Set>(STORE_SUMMARY_SET)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 labels[ROW_COUNT] = {34880, 34885, 34893, 34883, 34881};
        for (u32 row = 0; row < ROW_COUNT; ++row) {
            const u32 font = row == TOTAL_ROW ? UI_FONT_HEADING : UI_FONT_BODY;
            AddLabel(row, labels[row], font);
            FrameSetFont(AddText(GetAmountId(row), nullptr), font);
        }
        ShowRows({});
    }
    void Set(const GcStorePaymentResult& order) {
        ShowRows(order.amounts);
        for (u32 row = 0; row < ROW_COUNT; ++row)
            CtlTextSetText(Child(GetAmountId(row)), StoreAmountText(order.currency, order.amounts[row]));
        FrameUpdateSize(frame);
    }

private:
    static constexpr u32 ROW_COUNT = 5, TOTAL_ROW = 4;
    // Each row has a name on the left, whose id is the row, and an amount on the right.
    static constexpr u32 GetAmountId(u32 row) { return ROW_COUNT + row; }

    // The subtotal and the total are always shown, the other amounts only if there are any.
    void ShowRows(const f32 (&amounts)[ROW_COUNT]) {
        for (u32 row = 0; row < ROW_COUNT; ++row) {
            const bool isNeeded = row == 0 || row == TOTAL_ROW || amounts[row] > 0;
            FrameShow(Child(row), isNeeded);
            FrameShow(Child(GetAmountId(row)), isNeeded);
        }
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 width = 250;
        for (u32 row = 0; row < ROW_COUNT; ++row) {
            if (!FrameIsShown(Child(row)))
                continue;
            // The summary has a fixed width, so its size doesn't depend on the amounts.
            if (!placer.isMeasuring)
                placer.Place(Child(GetAmountId(row)), MARGINS_RIGHT | MARGINS_TOP);
            placer.Place(Child(row), UiPlacer::STACK);
            if (row != TOTAL_ROW)
                placer.AddGap(MARGINS_TOP, STORE_GAP);
        }
        placer.totalSize.width = width;
    }
};

struct Flight { FrameRect from, to; };

FrameRect InterpolateRect(const FrameRect& from, const FrameRect& to, f32 fraction) {
    return {std::lerp(from.left, to.left, fraction), std::lerp(from.bottom, to.bottom, fraction),
            std::lerp(from.right, to.right, fraction), std::lerp(from.top, to.top, fraction)};
}

// An image that moves.
class CFlight : public CUiCtl {
public:
    static constexpr UiBase BASE = {UiCtlInstance<CStoreImage>};

    // Moves the image along its path, then lets it fade out.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 nearlyDone = 0.98f;
        m_progress.Step(tick.smoothed);
        const f32 progress = m_progress.current;
        const FrameRect rect = InterpolateRect(m_flight.from, m_flight.to, progress);
        // The path winds around the straight line: first to the upper left of it, then to the lower right.
        const f32 detour = std::sin(TURN * progress) / 2;         // in sizes of the image at the start
        const f32 left = rect.left - detour * m_flight.from.Width();
        const f32 bottom = rect.bottom + detour * m_flight.from.Height();
        FrameSetRect(frame, {left, bottom}, rect.Size());
        if (progress <= nearlyDone)
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
    }
    void Start(const Flight& flight) {
        m_flight = flight;
        FrameRegisterMessage(frame, FRAME_MSG_TICK);
    }

private:
    Flight m_flight;
    SmoothedValue<f32> m_progress = {0.25f, 0, 1};
};

bool IsAccepted(u32 filter, u32 c) {
    const bool isDigit = c >= '0' && c <= '9', isLetter = (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
    switch (filter) {
    case STORE_FILTER_DIGITS: return isDigit;
    case STORE_FILTER_ALPHANUMERIC: return isDigit || isLetter;
    default: return c != ' ' || filter != STORE_FILTER_NO_SPACES;
    }
}

// Removes pasted characters that the filter doesn't accept, such as the spaces in a card number.
void RemoveRejected(HFrame edit, u32 filter) {
    std::u16string text = CtlEditGetText(edit);
    if (std::erase_if(text, [=](char16_t c) { return !IsAccepted(filter, c); }))
        CtlEditSetText(edit, text.c_str());
    text.resize(text.capacity());
    explicit_bzero(text.data(), text.size() * sizeof(char16_t));                  // may contain a secret
}

// Only lets an edit box accept characters that match its filter. `<` and `>` are never accepted, because they would be
// markup.
intptr_t FilterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 allFilters = 0x3;
    const u32 filter = msg.procFlags & allFilters;
    if (msg.message == FRAME_MSG_CHAR) {
        const u32 c = a.Ref<FrameKeyMsg>().code;
        const bool isMarkup = c == '<' || c == '>', isControl = c < ' ';          // such as backspace
        if (isMarkup || (!isControl && !IsAccepted(filter, c)))
            return 0;
    }
    // Pasted text doesn't arrive as characters, so it is cleaned afterwards.
    const bool hasTextChanged =
        msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == CTL_EDIT_NOTIFY_CHANGED;
    if (hasTextChanged && filter != STORE_FILTER_NONE)
        RemoveRejected(msg.frame, filter);
    return FrameDefaultProc(msg, a, b);
}

}  // namespace

StoreCart& StoreGetCart() {
    StoreCart* cart = nullptr;
    NotifyWindows(STORE_MSG_GET_CART, cart);
    ASSERT(cart);
    return *cart;
}

void StoreClickSound() { UiPlaySound(FileIdToName(STORE_SOUND_CLICK), false); }

OsCalendarTime StoreGetToday() {
    OsCalendarTime today;
    OsTimeSplitLocalFileTime(today, TimeGetFileTime());
    return today;
}

const char16_t* StoreAmountText(u32 currency, f32 amount) {
    enum : u32 { EURO = 2, POUND = 3, TEXT_DOLLAR = 33142, TEXT_EURO = 34889, TEXT_POUND = 34891 };
    std::u16string number = StrFromUtf8(StrFormat("%.2f", f64(amount)).c_str());
    if (currency == EURO)
        std::ranges::replace(number, u'.', u',');
    u32 text = TEXT_DOLLAR;
    if (currency == EURO)
        text = TEXT_EURO;
    else if (currency == POUND)
        text = TEXT_POUND;
    return TextEncodeIdArgs(text, {{TextStr1, number.c_str()}});
}

const char16_t* StorePriceText(const StorePrice& price) {
    constexpr u32 textReduced = 78936;
    const auto formatAmount = [&](u32 currency) { return StoreAmountText(currency, price.amounts[currency]); };
    if (!price.currency)
        return TextConcat(TextConcat(formatAmount(2), TextEncodePlain(u" / ")), formatAmount(3));
    if (price.regular <= 0)
        return formatAmount(price.currency);
    return TextEncodeIdArgs(textReduced, {{TextEncoded1, StoreAmountText(price.currency, price.regular)},
                                          {TextEncoded2, formatAmount(price.currency)}});
}

// Returns true if the image of the entry shows a box. The layouts with odd numbers are those of campaigns and skills,
// which are sold in boxes. The missions and the extras of the first campaign are exceptions.
static bool HasBoxImage(u32 entry) {
    if (entry == STORE_ENTRY_MISSIONS)
        return false;
    if (STORE_FIRST_CAMPAIGN_EXTRAS.Contains(entry))
        return true;
    return ConstStoreGetItem(entry).layout % 2;
}

// Returns the image that represents an entry. Some images don't use the whole texture.
StoreImage StoreGetCover(u32 entry, f32 height) {
    constexpr f32 textureSize = 256;
    FrameSize usedSize = {textureSize, textureSize};
    if (entry == STORE_ENTRY_ARENA)
        usedSize = {230, 230};
    else if (HasBoxImage(entry))
        usedSize = {185, textureSize};
    const u32 file = ConstStoreGetItem(entry).imageFiles[0];
    return {file, {std::round(height * usedSize.width / usedSize.height), height},
            {0, 0, usedSize.width / textureSize, usedSize.height / textureSize}};
}

void StoreDrawImage(HFrame frame, const FrameRect& rect, u32 file, u32 layer, const Rect& part, UiBlend blend) {
    UiMesh mesh;
    mesh.AddRect(rect, part);
    mesh.Draw(frame, UiMaterialFromFile(file, blend).get(), layer);
}

void StoreDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer) {
    FrameAddNineSlice(frame, rect, FileIdToName(STORE_FILE_HIGHLIGHT), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, layer);
}

void StoreSetImage(HFrame image, const StoreImage& newImage) {
    UiCall(image, &CStoreImage::Set, newImage);
}

// Draws a border around the frame's content.
intptr_t StoreBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 inset = 5;
    constexpr FrameRect overhang = {13, 16, 11, 26};              // how far the border extends beyond each side
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {inset, inset, inset, inset};
        return 0;
    }
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const u32 file = msg.procFlags & STORE_BORDER_CART ? STORE_FILE_CART_BORDER : STORE_FILE_BORDER;
        const FrameRect& inner = a.Ref<FrameContentMsg>().frame;
        const FrameRect outer = {inner.left - overhang.left, inner.bottom - overhang.bottom,
                                 inner.right + overhang.right, inner.top + overhang.top};
        FrameAddNineSlice(msg.frame, outer, FileIdToName(file), {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

// Highlights the frame while the pointer is over it.
intptr_t StoreHoverFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 5;
    constexpr f32 margin = 4;
    if (msg.message == FRAME_MSG_MOUSE_OVER)
        FrameInvalidate(msg.frame);
    const bool isBuilding = msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer);
    if (isBuilding && FrameIsMouseOver(msg.frame)) {
        const FrameRect& inner = a.Ref<FrameContentMsg>().client;
        const FrameRect outer = {inner.left - margin, inner.bottom - margin, inner.right + margin, inner.top + margin};
        StoreDrawHighlight(msg.frame, outer, layer);
    }
    return FrameDefaultProc(msg, a, b);
}

HFrame StoreTabCreate(HFrame parent, u32 id, StoreFile icon, u32 text) {
    const TabContent content = {icon, text};
    return FrameCreate(parent, UI_STYLE_RESIZE_PARENT, id, UiCtlInstance<CTab>, &content);
}

intptr_t StoreOrderSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CSummary>(msg, a, b);
}

void StoreFlyImage(HFrame parent, u32 id, const StoreImage& image, const FrameRect& from, const FrameRect& to) {
    if (HFrame previous = FrameGetChild(parent, id))
        FrameDestroy(previous);
    HFrame flyingImage = FrameCreate(parent, 0, id, UiCtlInstance<CFlight>, &image);
    FrameSetPriority(flyingImage, 6);
    UiCall(flyingImage, &CFlight::Start, {from, to});
}

void CStorePage::FocusAfterLayout(u32 id) {
    constexpr f32 retrySeconds = 0.05f;
    m_childToFocus = id;
    FrameSetTimer(frame, TIMER_FOCUS, retrySeconds);
}

// Tries to set the focus, and tries again if the frame has no layout yet.
void CStorePage::OnTimer(const FrameTimerMsg& timer) {
    const HFrame child = Child(m_childToFocus);
    if (timer.id == TIMER_FOCUS && FrameIsShown(frame) && FrameIsShown(child) &&
        !FrameContains(child, FrameGetFocus()) && !FrameSetFocus(child))
        FocusAfterLayout(m_childToFocus);
}

HFrame CStorePage::AddLabel(u32 id, u32 text, u32 font, u32 style) {
    HFrame label = AddText(id, TextEncodeId(text), style);
    FrameSetFont(label, font);
    return label;
}

HFrame CStorePage::AddMarkup(u32 id, const char16_t* encoded, u32 font, u32 style) {
    HFrame text = FrameCreate(frame, SIZES | style, id, CtlTextMlProc, encoded);
    FrameSetFont(text, font);
    return text;
}

HFrame CStorePage::AddImage(u32 id, const StoreImage& image) {
    return FrameCreate(frame, SIZES, id, UiCtlInstance<CStoreImage>, &image);
}

HFrame CStorePage::AddSeparator(u32 id) { return AddImage(id, {STORE_FILE_LINE, {16, 16}}); }

HFrame CStorePage::AddFilteredEdit(u32 id, u32 capacity, StoreFilter filter, u32 style) {
    HFrame edit = AddEdit(id, capacity, style);
    FrameAddProc(edit, FilterProc, filter);
    return edit;
}

// Shows that the store is waiting for the server.
void CStorePage::AddWaitBox(u32 id, u32 requestType) {
    constexpr u32 textWait = 41250;
    constexpr u32 style = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;
    Close(id);
    if (!requestType) {                           // the player can't cancel, so nothing closes the box but the answer
        HFrame box = AddText(id, TextEncodeId(textWait), style);
        FrameAddProc(box, UiCtlDlgProc, UI_DIALOG_NO_ESCAPE);
        return;
    }
    HFrame box = FrameCreate(frame, style, id, DlgNetCancelProc, requestType);
    FrameSendMessage(box, DLG_MSG_SET_TEXT, TextEncodeId(textWait));
    FrameShow(box, true);
}

HFrame CStorePage::AddList(u32 id) {
    const CtlContent list = {SIZES, CtlFrameListProc};
    return CtlViewGetContent(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &list));
}
