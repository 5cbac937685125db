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

class CPicture : public CUiPage {
public:
    static constexpr u32 SET = 64;                // a: StorePicture

    void OnCreate(FrameArg param) override {
        FrameSetMouseFlags(frame, 0, ~0u);
        Set(param, {});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = m_picture.size; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (m_isThere && UiIsBuilding(content, 1))
            StoreDrawPicture(frame, content.client, m_picture.file, 1, m_picture.part);
    }
    void OnTimer(const FrameTimerMsg&) override {
        constexpr f32 pollSeconds = 0.25f;
        m_isThere = StoreFileLoad(m_picture.file);
        if (!m_isThere && m_picture.file)
            FrameSetTimer(frame, 0, pollSeconds);
    }

    intptr_t Set(FrameArg a, FrameArg) {
        m_picture = a.Ref<const StorePicture>();
        FrameKillTimer(frame, 0);
        OnTimer({});
        FrameInvalidate(frame);
        FrameUpdateSize(frame);
        return 0;
    }
    intptr_t Poll(FrameArg, FrameArg) {
        OnTimer({});
        if (m_isThere)
            FrameInvalidate(frame);
        return 0;
    }
    static constexpr UiMessage<CPicture> MESSAGES[] = {{SET, &CPicture::Set}, {FRAME_MSG_TIMER, &CPicture::Poll}};

private:
    StorePicture m_picture;
    bool m_isThere = false;
};

struct TabLook { u32 sign, text; };

class CTab : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        const auto& look = param.Ref<const TabLook>();
        m_sign = look.sign;
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        AddLabel(CHILD_TEXT, look.text, IsCategory() ? UI_FONT_LABEL : UI_FONT_BODY);
        AddImage(CHILD_SIGN, {});
        FrameSetAlpha(AddImage(CHILD_GLOW, Cell(CELL_GLOW)), 0);
        Update();
    }
    void OnEnable(bool) override { Update(); }
    void OnMouseOver(bool) override { Update(); }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 nearEnough = 0.1f;
        m_pulse.Step(tick.smoothed);
        if (std::abs(m_pulse.current - m_pulse.target) < nearEnough)
            m_pulse.target = 1 - m_pulse.target;
        FrameSetAlpha(Child(CHILD_GLOW), std::clamp(m_pulse.current, 0.f, 1.f));    // it turns with some speed left
    }

    void SetPulse(FrameArg a) {
        if (std::exchange(m_pulses, bool(a)) == bool(a))
            return;
        m_pulse.current = 0;
        m_pulse.target = 1;
        FrameSetAlpha(Child(CHILD_GLOW), 0);
        (m_pulses ? FrameRegisterMessage : FrameUnregisterMessage)(frame, FRAME_MSG_TICK);
    }
    void SetChosen(FrameArg a) {
        m_isChosen = bool(a);
        Update();
    }
    static constexpr UiMessage<CTab> MESSAGES[] = {{STORE_TAB_SET_PULSE, &CTab::SetPulse},
                                                   {STORE_TAB_SET_CHOSEN, &CTab::SetChosen}};

private:
    enum : u32 { CHILD_TEXT, CHILD_SIGN, CHILD_GLOW };
    enum : u32 { CELL_PLAIN, CELL_POINTED_AT, CELL_CHOSEN, CELL_GLOW };
    u32  m_sign = 0;
    bool m_isChosen = false, m_pulses = false;
    SmoothedValue<f32> m_pulse = {0.5f};

    bool IsCategory() const { return m_sign == STORE_FILE_TAB_GAMES || m_sign == STORE_FILE_TAB_EXTRAS; }
    StorePicture Cell(u32 cell) const {
        const f32 u = f32(cell % 2) / 2, v = f32(cell / 2) / 2;
        return {m_sign, {36, 36}, {u, v, u + 0.5f, v + 0.5f}};
    }
    void Update() {
        const bool isEnabled = FrameIsEnabled(frame), isLit = isEnabled && FrameIsMouseOver(frame);
        StoreSetPicture(Child(CHILD_SIGN), Cell(isLit ? CELL_POINTED_AT : m_isChosen ? CELL_CHOSEN : CELL_PLAIN));
        FrameSetAlpha(Child(CHILD_SIGN), isEnabled ? 1 : 0.45f);
        const GrColor color = !isEnabled ? 0xFF808080 : isLit ? UI_WHITE : 0xFFDCDCDC;
        Send(CHILD_TEXT, CTL_TEXT_SET_COLOR, &color);
    }
    void Arrange(UiPlacer& placer) override {
        const u32 side = IsCategory() ? MARGINS_LEFT : MARGINS_RIGHT;
        if (!placer.isMeasuring)
            placer.Place(Child(CHILD_GLOW), side | MARGINS_CENTRE);
        placer.Place(Child(CHILD_SIGN), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.AddGap(side, STORE_GAP);
        placer.Place(Child(CHILD_TEXT), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
    }
};

class CSummary : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 labels[ROWS] = {34880, 34885, 34893, 34883, 34881};
        for (u32 row = 0; row < ROWS; ++row) {
            const u32 font = row == TOTAL ? UI_FONT_HEADING : UI_FONT_BODY;
            AddLabel(row, labels[row], font);
            FrameSetFont(AddText(ROWS + row, nullptr, SIZES), font);
        }
        Show({});
    }
    void Set(FrameArg a) {
        const auto& order = a.Ref<const GcStorePaymentResult>();
        Show(order.amounts);
        for (u32 row = 0; row < ROWS; ++row)
            CtlTextSetText(Child(ROWS + row), StoreAmountText(order.currency, order.amounts[row]));
        FrameUpdateSize(frame);
    }
    static constexpr UiMessage<CSummary> MESSAGES[] = {{STORE_SUMMARY_SET, &CSummary::Set}};

private:
    static constexpr u32 ROWS = 5, TOTAL = 4;

    void Show(const f32 (&amounts)[ROWS]) {
        for (u32 row = 0; row < ROWS; ++row)
            for (u32 id : {row, ROWS + row})
                FrameShow(Child(id), row == 0 || row == TOTAL || amounts[row] > 0);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 width = 250;
        for (u32 row = 0; row < ROWS; ++row) {
            if (!FrameIsShown(Child(row)))
                continue;
            if (!placer.isMeasuring)
                placer.Place(Child(ROWS + row), MARGINS_RIGHT | MARGINS_TOP);
            placer.Place(Child(row), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, row == TOTAL ? 0 : STORE_GAP);
        }
        placer.totalSize.width = width;
    }
};

struct Flight { FrameRect from, to; };

// Lies in front of a picture's procedure.
class CFlight : public CUiCtl {
public:
    static constexpr u32 START = 65;              // a: Flight

    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 arrived = 0.98f;
        m_progress.Step(tick.smoothed);
        const f32 h = m_progress.current;
        const auto& [from, to] = m_flight;
        const auto between = [=](f32 FrameRect::*side) { return std::lerp(from.*side, to.*side, h); };
        const f32 loop = std::sin(TURN * h) / 2;
        const f32 left = between(&FrameRect::left), bottom = between(&FrameRect::bottom);
        FrameSetRect(frame, {left - loop * from.Width(), bottom + loop * from.Height()},
                     {between(&FrameRect::right) - left, between(&FrameRect::top) - bottom});
        if (h <= arrived)
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
    }
    intptr_t Start(FrameArg a, FrameArg) {
        m_flight = a.Ref<const Flight>();
        return FrameRegisterMessage(frame, FRAME_MSG_TICK), 0;
    }
    static constexpr UiMessage<CFlight> MESSAGES[] = {{START, &CFlight::Start}};

private:
    Flight m_flight;
    SmoothedValue<f32> m_progress = {0.25f, 0, 1};
};

intptr_t FlightProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    UiCtlAnswerBase(msg, a, UiCtlInstance<CPicture>);
    return UiCtlInstance<CFlight>(msg, a, b);
}

bool Accepts(u32 filter, u32 c) {
    const bool isDigit = c >= '0' && c <= '9', isLetter = (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
    switch (filter) {
    case STORE_DIGITS: return isDigit;
    case STORE_LETTERS_AND_DIGITS: return isDigit || isLetter;
    default: return c != ' ' || filter != STORE_NO_BLANKS;
    }
}

// Takes out what was pasted and doesn't belong there, such as the blanks between the digits of a card's number.
void CleanUp(HFrame edit, u32 filter) {
    std::u16string text = CtlEditGetText(edit);
    if (std::erase_if(text, [=](char16_t c) { return !Accepts(filter, c); }))
        CtlEditSetText(edit, text.c_str());
    text.resize(text.capacity());
    explicit_bzero(text.data(), text.size() * sizeof(char16_t));                  // it may be a secret
}

intptr_t FilterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 allFilters = 0x3;
    const u32 filter = msg.procFlags & allFilters;
    if (msg.message == FRAME_MSG_CHAR)
        if (const u32 c = a.Ref<FrameKeyMsg>().code; c == '<' || c == '>' || (c >= ' ' && !Accepts(filter, c)))
            return 0;
    if (filter != STORE_ANY && msg.message == FRAME_MSG_NOTIFY_SELF &&
        a.Ref<FrameNotify>().code == CTL_EDIT_NOTIFY_CHANGED)
        CleanUp(msg.frame, filter);
    return FrameDefaultProc(msg, a, b);
}

}  // namespace

StoreCart& StoreGetCart() {
    StoreCart* cart = nullptr;
    FrameBroadcastMessage(STORE_MSG_GET_CART, {}, &cart);
    ASSERT(cart);
    return *cart;
}

void StoreClickSound() { UiPlaySound(FileIdToName(STORE_SOUND_CLICK), false); }

OsCalendarTime StoreToday() {
    OsCalendarTime today;
    OsTimeSplitLocalFileTime(today, TimeGetFileTime());
    return today;
}

const char16_t* StoreAmountText(u32 currency, f32 amount) {
    enum : u32 { EURO = 2, POUND = 3, TEXT_DOLLAR = 33142, TEXT_EURO = 34889, TEXT_POUND = 34891 };
    std::u16string number = StrFromUtf8(StrFormat("%.2f", f64(amount)).c_str());
    if (currency == EURO)
        std::ranges::replace(number, u'.', u',');
    return TextEncodeIdArgs(currency == EURO ? TEXT_EURO : currency == POUND ? TEXT_POUND : TEXT_DOLLAR,
                            {{TextStr1, number.c_str()}});
}

const char16_t* StorePriceText(const StorePrice& price) {
    constexpr u32 reduced = 78936;
    const auto in = [&](u32 currency) { return StoreAmountText(currency, price.amounts[currency]); };
    if (!price.currency)
        return TextConcat(TextConcat(in(2), TextEncodePlain(u" / ")), in(3));
    if (price.regular <= 0)
        return in(price.currency);
    return TextEncodeIdArgs(reduced, {{TextCoded1, StoreAmountText(price.currency, price.regular)},
                                      {TextCoded2, in(price.currency)}});
}

StorePicture StoreCover(u32 entry, f32 height) {
    constexpr f32 art = 256;
    const StoreItem& item = ConstStoreGetItem(entry);
    const bool isBox = entry != 56 && (StoreIsIn(entry, 37, 42) || item.layout % 2);
    const FrameSize used = entry == 54 ? FrameSize{230, 230} : FrameSize{isBox ? 185 : art, art};
    return {item.imageFiles[0], {std::round(height * used.width / used.height), height},
            {0, 0, used.width / art, used.height / art}};
}

void StoreDrawPicture(HFrame frame, const FrameRect& rect, u32 file, u32 layer, const Rect& part, UiBlend blend) {
    UiMesh mesh;
    mesh.AddRect(rect, part);
    mesh.Draw(frame, UiMaterialFromFile(file, blend).get(), layer);
}

void StoreDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer) {
    FrameAddNineSlice(frame, rect, FileIdToName(STORE_FILE_HIGHLIGHT), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, layer);
}

void StoreSetPicture(HFrame picture, const StorePicture& shown) { FrameSendMessage(picture, CPicture::SET, &shown); }

intptr_t StoreBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 inset = 5;
    if (msg.message == FRAME_MSG_GET_INSETS)
        return b.Ref<FrameRect>() = {inset, inset, inset, inset}, 0;
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const u32 file = msg.procFlags & STORE_BORDER_OF_CART ? STORE_FILE_CART_BORDER : STORE_FILE_BORDER;
        const FrameRect& inner = a.Ref<FrameContentMsg>().frame;
        const FrameRect outer = {inner.left - 13, inner.bottom - 16, inner.right + 11, inner.top + 26};
        FrameAddNineSlice(msg.frame, outer, FileIdToName(file), {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t StoreHoverFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 5;
    if (msg.message == FRAME_MSG_MOUSE_OVER)
        FrameInvalidate(msg.frame);
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer) &&
        FrameIsMouseOver(msg.frame)) {
        constexpr f32 beyond = 4;
        const FrameRect& inner = a.Ref<FrameContentMsg>().client;
        StoreDrawHighlight(msg.frame, {inner.left - beyond, inner.bottom - beyond, inner.right + beyond,
                                       inner.top + beyond}, layer);
    }
    return FrameDefaultProc(msg, a, b);
}

HFrame StoreTabCreate(HFrame parent, u32 id, StoreFile sign, u32 text) {
    const TabLook look = {sign, text};
    return FrameCreate(parent, UI_STYLE_SIZES, id, UiCtlInstance<CTab>, &look);
}

intptr_t StoreOrderSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CSummary>(msg, a, b);
}

void StoreFlyPicture(HFrame parent, u32 id, const StorePicture& picture, const FrameRect& from, const FrameRect& to) {
    if (HFrame earlier = FrameGetChild(parent, id))
        FrameDestroy(earlier);
    const Flight flight = {from, to};
    HFrame flying = FrameCreate(parent, 0, id, FlightProc, &picture);
    FrameSetPriority(flying, 6);
    FrameSendMessage(flying, CFlight::START, &flight);
}

void CStorePage::FocusWhenSeen(u32 id) {
    constexpr f32 pause = 0.05f;
    m_toFocus = id;
    FrameSetTimer(frame, TIMER_FOCUS, pause);
}

void CStorePage::OnTimer(const FrameTimerMsg& timer) {
    const HFrame child = Child(m_toFocus);
    if (timer.id == TIMER_FOCUS && FrameIsShown(frame) && FrameIsShown(child) &&
        !FrameContains(child, FrameGetFocus()) && !FrameSetFocus(child))
        FocusWhenSeen(m_toFocus);
}

HFrame CStorePage::AddLabel(u32 id, u32 text, u32 font, u32 style) {
    HFrame label = AddText(id, TextEncodeId(text), SIZES | style);
    FrameSetFont(label, font);
    return label;
}

HFrame CStorePage::AddMarkup(u32 id, const char16_t* coded, u32 font, u32 style) {
    HFrame text = FrameCreate(frame, SIZES | style, id, CtlTextMlProc, coded);
    FrameSetFont(text, font);
    return text;
}

HFrame CStorePage::AddImage(u32 id, const StorePicture& picture) {
    return FrameCreate(frame, SIZES, id, UiCtlInstance<CPicture>, &picture);
}

HFrame CStorePage::AddSeparator(u32 id) { return AddImage(id, {STORE_FILE_LINE, {16, 16}}); }

HFrame CStorePage::AddFilteredEdit(u32 id, u32 capacity, StoreFilter filter, u32 style) {
    HFrame edit = AddEdit(id, capacity, style);
    FrameAddProc(edit, FilterProc, filter);
    return edit;
}

void CStorePage::AddWait(u32 id, u32 requestType) {
    constexpr u32 wait = 41250;
    constexpr u32 style = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;
    Close(id);
    if (!requestType) {
        FrameAddProc(AddText(id, TextEncodeId(wait), style), UiCtlDlgProc, UI_DIALOG_NO_ESCAPE);
        return;
    }
    HFrame box = FrameCreate(frame, style, id, DlgNetCancelProc, requestType);
    FrameSendMessage(box, DLG_MSG_SET_TEXT, TextEncodeId(wait));
    FrameShow(box, true);
}

HFrame CStorePage::AddList(u32 id) {
    const CtlContent list = {SIZES, CtlFrameListProc};
    return CtlViewGetContent(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &list));
}
