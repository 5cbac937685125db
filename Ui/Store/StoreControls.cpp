#include "Ui/Store/StoreControls.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/OsTime.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Controls/UiPlaceList.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

#include <numbers>
#include <set>

namespace {

std::set<u32> s_requestedFiles;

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
        AddLabel(CHILD_TEXT, look.text, IsCategory() ? UI_FONT_HEADING : UI_FONT_BODY);
        AddPicture(CHILD_SIGN, {});
        FrameSetAlpha(AddPicture(CHILD_GLOW, Cell(CELL_GLOW)), 0);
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
        if (!placer.measures)
            placer.Place(Child(CHILD_GLOW), side | MARGINS_CENTRE);
        placer.Place(Child(CHILD_SIGN), side | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.Gap(side, STORE_GAP);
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
        const GcStorePaymentResult nothing = {.currency = StoreGetCart().Currency()};
        Set(&nothing);
    }
    void Set(FrameArg a) {
        const auto& order = a.Ref<const GcStorePaymentResult>();
        for (u32 row = 0; row < ROWS; ++row) {
            for (u32 id : {row, ROWS + row})
                FrameShow(Child(id), row == 0 || row == TOTAL || order.amounts[row] > 0);
            CtlTextSetText(Child(ROWS + row), StoreAmountText(order.currency, order.amounts[row]));
        }
        FrameUpdateSize(frame);
    }
    static constexpr UiMessage<CSummary> MESSAGES[] = {{STORE_SUMMARY_SET, &CSummary::Set}};

private:
    static constexpr u32 ROWS = 5, TOTAL = 4;

    void Arrange(UiPlacer& placer) override {
        constexpr f32 width = 250;
        for (u32 row = 0; row < ROWS; ++row) {
            if (!FrameIsShown(Child(row)))
                continue;
            if (!placer.measures)
                placer.Place(Child(ROWS + row), MARGINS_RIGHT | MARGINS_TOP);
            placer.Place(Child(row), UiPlacer::STACK);
            placer.Gap(MARGINS_TOP, row == TOTAL ? 0 : STORE_GAP);
        }
        placer.total.width = width;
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
        const f32 loop = std::sin(2 * std::numbers::pi_v<f32> * h) / 2;
        const f32 left = between(&FrameRect::left), bottom = between(&FrameRect::bottom);
        FrameSetRect(frame, {left - loop * (from.right - from.left), bottom + loop * (from.top - from.bottom)},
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
    default: return c != '<' && c != '>' && (c != ' ' || filter != STORE_NO_BLANKS);
    }
}

intptr_t FilterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 allFilters = 0x3;
    if (msg.message == FRAME_MSG_CHAR)
        if (const u32 c = a.Ref<FrameKeyMsg>().code; c >= ' ' && !Accepts(msg.procFlags & allFilters, c))
            return 0;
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

bool StoreFileLoad(u32 file) {
    if (!FileIsId(file))
        return false;
    if (UiIsFileThere(file))
        return true;
    if (s_requestedFiles.insert(file).second)
        DnRequestFiles(1, &file, DN_HIGH);
    return false;
}

void StoreFilePrefetch(u32 category) {
    for (u32 entry : ConstStoreGetCategoryRun(category))
        if (const StoreItem& item = ConstStoreGetItem(entry); StoreGetCart().IsListed(entry))
            for (u32 file : item.pictureFiles)
                StoreFileLoad(file);
}

void StoreFileClear() { s_requestedFiles.clear(); }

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
    return {item.pictureFiles[0], {std::round(height * used.width / used.height), height},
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
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer)
        && FrameIsMouseOver(msg.frame))
        StoreDrawHighlight(msg.frame, a.Ref<FrameContentMsg>().frame, layer);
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
    FrameKillTimer(frame, TIMER_FOCUS);
    FrameSetTimer(frame, TIMER_FOCUS, pause);
}

void CStorePage::OnTimer(const FrameTimerMsg& timer) {
    const HFrame child = Child(m_toFocus);
    if (timer.id == TIMER_FOCUS && FrameIsShown(frame) && FrameIsShown(child)
        && !FrameContains(child, FrameGetFocus()) && !FrameSetFocus(child))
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

HFrame CStorePage::AddPicture(u32 id, const StorePicture& picture) {
    return FrameCreate(frame, SIZES, id, UiCtlInstance<CPicture>, &picture);
}

HFrame CStorePage::AddSeparator(u32 id) { return AddPicture(id, {STORE_FILE_LINE, {16, 16}}); }

HFrame CStorePage::AddFilteredEdit(u32 id, u32 capacity, StoreFilter filter, u32 style) {
    HFrame edit = AddEdit(id, capacity, style);
    FrameAddProc(edit, FilterProc, filter);
    return edit;
}

HFrame CStorePage::AddWait(u32 id) {
    constexpr u32 wait = 41250;
    Close(id);
    HFrame box = AddText(id, TextEncodeId(wait), FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW);
    FrameAddProc(box, UiCtlDlgProc, UI_DIALOG_NO_ESCAPE);
    return box;
}

HFrame CStorePage::AddList(u32 id) {
    const CtlContent list = {SIZES, CtlFrameListProc};
    return CtlViewGetContent(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &list));
}

void CStoreForm::AddRow(u32 label, std::initializer_list<u32> ids, f32 width) {
    AddLabel(FIRST_LABEL + *ids.begin(), label, UI_FONT_BODY, u32(CTL_TEXT_RIGHT) | CTL_TEXT_MIDDLE);
    m_rows.push_back({ids, width});
}

void CStoreForm::AddSign(u32 id, const StorePicture& picture) { m_rows.back().sign = AddPicture(id, picture); }

void CStoreForm::AddField(u32 id, u32 label, u32 capacity, StoreFilter filter, u32 style) {
    const bool isText = filter == STORE_ANY && !(style & CTL_EDIT_MASKED);
    AddFilteredEdit(id, capacity, filter, style | (isText ? u32(CTL_EDIT_INPUT_METHODS) : 0));
    AddRow(label, {id});
}

HFrame CStoreForm::AddNumbers(u32 id, u32 first, u32 last) {
    HFrame list = FrameCreate(frame, 0, id, UiDropListProc);
    for (u32 number = first; number <= last; ++number)
        CtlDropListAddItem(list, TextEncodePlain(StrFormatW(u"%u", number).c_str()), number);
    return list;
}

HFrame CStoreForm::AddMonths(u32 id) {
    HFrame list = FrameCreate(frame, 0, id, UiDropListProc);
    for (u32 month = 1; month <= 12; ++month)
        CtlDropListAddItem(list, ConstTimeGetMonthText(month, 0), month);
    return list;
}

void CStoreForm::ShowRows(std::initializer_list<u32> ids, bool show) {
    for (const Row& row : m_rows)
        if (std::ranges::count(ids, row.ids[0]) && IsShown(row.ids[0]) != show) {
            FrameShow(Child(FIRST_LABEL + row.ids[0]), show);
            for (u32 id : row.ids)
                FrameShow(Child(id), show);
            FrameUpdateSize(frame);
            FrameInvalidateLayout(frame);
        }
}

void CStoreForm::EnableRow(u32 id, bool enable) {
    FrameEnable(Child(id), enable);
    UiStyleText(Child(FIRST_LABEL + id), UI_FONT_BODY, enable ? UI_COLOR_TEXT : UI_COLOR_GREY);
}

void CStoreForm::ArrangeRows(UiPlacer& placer) {
    constexpr f32 between = 6, leastHeight = 26;
    const FrameSize room = {placer.left.right - placer.left.left, placer.left.top - placer.left.bottom};
    f32 labelWidth = 0;
    for (const Row& row : m_rows)
        labelWidth = std::max(labelWidth, FrameGetDesiredSize(Child(FIRST_LABEL + row.ids[0]), room).width);
    const f32 fieldsLeft = placer.left.left + labelWidth + STORE_GAP;
    for (const Row& row : m_rows) {
        if (!IsShown(row.ids[0]))
            continue;
        const f32 height = std::max(FrameGetDesiredSize(Child(row.ids[0]), room).height, leastHeight);
        const f32 y = placer.left.top - height;
        const FrameSize sign = row.sign && FrameIsShown(row.sign) ? FrameGetDesiredSize(row.sign, room) : FrameSize{};
        const f32 right = placer.left.right - (sign.width ? sign.width + STORE_GAP : 0);
        const f32 share = (right - fieldsLeft + STORE_GAP) / f32(row.ids.size()) - STORE_GAP;
        const f32 width = std::max(std::floor(row.width ? std::min(row.width, share) : share), 0.f);
        placer.Gap(MARGINS_TOP, height + between);
        if (placer.measures)
            continue;
        FrameSetRect(Child(FIRST_LABEL + row.ids[0]), {placer.left.left, y}, {labelWidth, height});
        for (f32 x = fieldsLeft; u32 id : row.ids) {
            FrameSetRect(Child(id), {x, y}, {width, height});
            x += width + STORE_GAP;
        }
        if (sign.width)
            FrameSetRect(row.sign, {right + STORE_GAP, y + std::round((height - sign.height) / 2)}, sign);
    }
}

u32 CStoreForm::Length(u32 id) const { return u32(Send(id, CTL_EDIT_GET_LENGTH)); }
u32 CStoreForm::Number(u32 list) const { return u32(CtlDropListGetValue(Child(list))); }

void CStoreForm::Read(u32 id, std::span<char16_t> out) const {
    out[0] = 0;
    if (IsShown(id))
        CtlEditGetText(Child(id), u32(out.size()), out.data());
}

void CStoreForm::Empty(std::initializer_list<u32> ids) {
    for (u32 id : ids)
        CtlEditSetText(Child(id), u"");
}

void CStoreForm::AddPlace(u32 otherCapacity, bool asksOtherCountry) {
    enum : u32 { TEXT_STATE = 36096, TEXT_COUNTRY = 36097, TEXT_OTHER = 40399 };
    UiCountryListCreate(frame, 0, COUNTRY);
    AddRow(TEXT_COUNTRY, {COUNTRY});
    if (asksOtherCountry)
        AddField(OTHER_COUNTRY, TEXT_OTHER, otherCapacity);
    UiStateListCreate(frame, 0, STATE);
    AddRow(TEXT_STATE, {STATE});
    AddField(OTHER_STATE, TEXT_OTHER, otherCapacity);
    CheckPlace();
}

bool CStoreForm::CheckPlace() {
    const std::u16string country = UiPlaceListGetCode(Child(COUNTRY));
    const bool hasStates = country == u"US", isOtherCountry = Child(OTHER_COUNTRY) && country == UI_PLACE_OTHER;
    const bool isOtherState = hasStates && UiPlaceListGetCode(Child(STATE)) == UI_PLACE_OTHER;
    ShowRows({OTHER_COUNTRY}, isOtherCountry);
    ShowRows({STATE}, hasStates);
    ShowRows({OTHER_STATE}, isOtherState);
    return isOtherState ? Length(OTHER_STATE) : isOtherCountry ? Length(OTHER_COUNTRY) : country != UI_PLACE_NONE;
}

void CStoreForm::ReadPlace(std::span<char16_t> country, std::span<char16_t> state,
                           std::span<char16_t> otherState) const {
    StrCopyW(country.data(), UiPlaceListGetCode(Child(COUNTRY)).c_str(), country.size());
    StrCopyW(state.data(), IsShown(STATE) ? UiPlaceListGetCode(Child(STATE)).c_str() : UI_PLACE_OTHER, state.size());
    Read(OTHER_STATE, otherState);
}
