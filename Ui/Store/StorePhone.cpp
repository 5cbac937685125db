#include "Base/Platform/Deploy.h"
#include "Base/rtl/SmoothedValue.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiApi.h"
#include "Ui/UiSkin.h"

// Paying for one entry by phone: the player calls or writes to a provider, and types the number that it answers.

namespace {

enum Option : u32 { BY_CALL, BY_MESSAGE, OPTIONS };

const char16_t* PriceText(u32 option) {
    const StoreCart& cart = StoreGetCart();
    return StorePriceText(cart.Price(cart.PhoneEntry(), StorePriceKind(STORE_PRICE_PHONE + option)));
}

// Create parameter: what the player is to dial.
class CHelp : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 captions[STEPS] = {63377, 63426, 63427, 63433, 63434, 63435}, close = 40;
        constexpr f32 width = 83.f / 512;
        for (u32 i = 0; i < STEPS; ++i) {
            AddImage(i, {STORE_FILE_PHONE_STEPS, {83, 60}, {f32(i) * width, 0, f32(i + 1) * width, 60.f / 64}});
            AddMarkup(STEPS + i, TextEncodeIdArgs(captions[i], {{TextStr1, param.Ptr<const char16_t>()}}), UI_FONT_BODY,
                      CTL_TEXT_ML_CENTRE);
        }
        AddButton(CHILD_CLOSE, close, SIZES | CTL_BTN_CANCEL | CTL_BTN_DEFAULT);
        FrameAddProc(frame, UiCtlDlgProc);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {COLUMNS * CELL.width, STEPS / COLUMNS * CELL.height + 32};
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_CLOSE || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        StoreClickSound();
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
    }

private:
    static constexpr u32 STEPS = 6, COLUMNS = 3, CHILD_CLOSE = 2 * STEPS;
    static constexpr FrameSize CELL = {160, 124};

    void Arrange(UiPlacer& placer) override {
        for (u32 i = 0; i < STEPS; ++i) {
            UiPlacer cell = placer;
            const f32 left = f32(i % COLUMNS) * CELL.width, top = placer.remaining.top - f32(i / COLUMNS) * CELL.height;
            cell.remaining = {left + STORE_GAP, top - CELL.height, left + CELL.width - STORE_GAP, top};
            cell.Place(Child(i), UiPlacer::STACK_CENTRED);
            cell.Place(Child(STEPS + i), UiPlacer::STACK_WIDE);
        }
        placer.PlaceButtons({Child(CHILD_CLOSE)}, 100);
    }
};

// Create parameter: the option.
class COption : public CStorePage {
public:
    static constexpr FrameSize SIZE = {180, 236};
    static constexpr u32 UPDATE = 64;

    void OnCreate(FrameArg param) override {
        constexpr u32 firstText = 71949;
        m_option = param.U32();
        AddImage(0, {m_option == BY_CALL ? STORE_FILE_PHONE_CALL : STORE_FILE_PHONE_MESSAGE, {128, 128}});
        FrameSetMouseFlags(AddMarkup(CHILD_PRICE, nullptr, UI_FONT_HEADING), 0, ~0u);
        AddLabel(2, firstText + m_option, UI_FONT_BODY, CTL_TEXT_CENTRE);
        FrameAddProc(frame, StoreBorderProc);
        FrameAddProc(frame, StoreHoverFrameProc);
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    void Update() { CtlTextMlSetText(Child(CHILD_PRICE), PriceText(m_option)); }
    static constexpr UiMessage<COption> MESSAGES[] = {{UPDATE, &COption::Update}};

private:
    static constexpr u32 CHILD_PRICE = 1;
    u32 m_option = 0;

    void Arrange(UiPlacer& placer) override {
        for (u32 id = 0; Child(id); ++id) {
            placer.Place(Child(id), UiPlacer::STACK_CENTRED);
            placer.AddGap(MARGINS_TOP, STORE_GAP);
        }
    }
};

// Create parameter: the option.
class CInstructions : public CStorePage {
public:
    static constexpr FrameSize SIZE = {575, 406};
    static constexpr u32 SHOW = 65;               // a: GcStorePhoneResult

    void OnCreate(FrameArg param) override {
        enum : u32 { SEND = 31, PROVIDER = 63046, HELP = 63256, TYPE_HERE = 78153 };
        m_option = param.U32();
        AddButton(CHILD_SEND, SEND, SIZES | CTL_BTN_DEFAULT);
        AddFilteredEdit(CHILD_NUMBER, NUMBER_SIZE, STORE_DIGITS);
        AddLabel(CHILD_NAME, TextIdNone, UI_FONT_LABEL);
        AddMarkup(CHILD_PRICE, nullptr, UI_FONT_LABEL);
        AddMarkup(CHILD_WHAT_TO_DO, nullptr, UI_FONT_LABEL);
        AddMarkup(CHILD_HELP, TextEncodeId(HELP));
        AddMarkup(CHILD_TYPE_HERE, TextEncodeId(TYPE_HERE));
        AddMarkup(CHILD_PROVIDER, TextEncodeId(PROVIDER), UI_FONT_FAINT);
        AddImage(CHILD_PHONE, {STORE_FILE_PHONE, {128, 128}});
        AddSeparator(CHILD_UPPER_LINE);
        AddSeparator(CHILD_LOWER_LINE);
        AddImage(CHILD_SIGN, {STORE_FILE_PHONE_PROVIDER, {128, 44}, {0, 0, 1, 44.f / 64}});
        AddImage(CHILD_NETWORKS, {STORE_FILE_PHONE_NETWORKS, {222, 27}, {0, 0, 222.f / 256, 27.f / 32}});
        for (u32 i = 0; i < std::size(LINKS); ++i)
            AddMarkup(FIRST_LINK + i, TextEncodeId(LINKS[i].text));
        FrameAddProc(frame, StoreBorderProc);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const u32 child = notify.childId;
        if (child == CHILD_NUMBER && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            Enable(CHILD_SEND, Send(CHILD_NUMBER, CTL_EDIT_GET_LENGTH));
        else if (child == CHILD_SEND && notify.code == CTL_BTN_NOTIFY_CLICK)
            Pay();
        else if (child == CHILD_HELP && notify.code == CTL_TEXT_ML_NOTIFY_CLICK && !Child(CHILD_HELP_WINDOW))
            FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, CHILD_HELP_WINDOW, UiDialog<CHelp>,
                        m_toDial.c_str());
        else if (child >= FIRST_LINK && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            UiApiOpenUrlTextW(Link(child - FIRST_LINK).c_str());
    }

    void Show(FrameArg a) {
        enum : u32 { CALL = 63045, WRITE = 77599 };
        const auto& answer = a.Ref<const GcStorePhoneResult>();
        if (const std::u16string_view country = answer.country; country == u"DE" || country == u"GB")
            m_isGerman = country == u"DE";
        const bool isCall = m_option == BY_CALL;
        m_toDial = isCall ? answer.secondText : answer.text;
        CtlTextMlSetText(Child(CHILD_WHAT_TO_DO),
                         TextEncodeIdArgs(isCall ? CALL : WRITE, {{TextStr1, m_toDial.c_str()}}));
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(ConstStoreGetItem(StoreGetCart().PhoneEntry()).name));
        CtlTextMlSetText(Child(CHILD_PRICE), PriceText(m_option));
        FrameShow(Child(CHILD_HELP), isCall);
        FrameShow(Child(CHILD_NETWORKS), isCall && !m_isGerman);
        for (u32 i = 0; i < std::size(LINKS); ++i)
            FrameShow(Child(FIRST_LINK + i), !Link(i).empty());
        FrameInvalidateLayout(frame);
        FocusWhenSeen(CHILD_NUMBER);
        Forget();
    }
    void Forget() {
        CtlEditSetText(Child(CHILD_NUMBER), u"");
        Enable(CHILD_SEND, false);
    }
    static constexpr UiMessage<CInstructions> MESSAGES[] = {{SHOW, &CInstructions::Show},
                                                            {STORE_MSG_PURCHASE_DONE, &CInstructions::Forget}};

private:
    enum : u32 {
        CHILD_SEND, CHILD_NUMBER, CHILD_NAME, CHILD_PRICE, CHILD_WHAT_TO_DO, CHILD_HELP, CHILD_TYPE_HERE,
        CHILD_PROVIDER, CHILD_PHONE, CHILD_SIGN, CHILD_NETWORKS, CHILD_HELP_WINDOW, CHILD_UPPER_LINE, CHILD_LOWER_LINE,
        FIRST_LINK,
    };
    static constexpr u32 NUMBER_SIZE = 18;
    static constexpr struct { u32 text; const char16_t* page; } LINKS[] = {
        {63436, u"terms"}, {63437, u"privacy"}, {68152, u"support"}};
    u32  m_option = 0;
    bool m_isGerman = false;
    std::u16string m_toDial;

    std::u16string Link(u32 i) const {
        return StorePhoneLink(DeployGet(Deploy::PhoneHost), LINKS[i].page, StoreGetCart().PhoneEntry(), m_option,
                              m_isGerman);
    }
    void Pay() {
        StoreClickSound();
        char16_t number[NUMBER_SIZE];
        CtlEditGetText(Child(CHILD_NUMBER), NUMBER_SIZE, number);
        Forget();
        FrameBroadcastMessage(STORE_MSG_WAIT);
        GcStoreRequest51(StorePurchaseCode(StoreGetCart().PhoneEntry()), m_option == BY_CALL, 1, number);
        explicit_bzero(number, sizeof number);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr u32 lowerLeft = MARGINS_LEFT | MARGINS_BOTTOM;
        placer.Place(Child(CHILD_SIGN), MARGINS_RIGHT | MARGINS_TOP);
        placer.Place(Child(CHILD_NAME), UiPlacer::STACK);
        placer.Place(Child(CHILD_PRICE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_UPPER_LINE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        UiPlacer links = placer;
        for (u32 i = 0; i < std::size(LINKS); ++i) {
            links.Place(Child(FIRST_LINK + i), lowerLeft | MARGINS_TAKE_WIDTH);
            links.AddGap(MARGINS_LEFT, 2 * STORE_GAP);
        }
        placer.Place(Child(CHILD_NETWORKS), MARGINS_RIGHT | MARGINS_BOTTOM);
        placer.AddGap(MARGINS_BOTTOM, 4 * STORE_GAP);
        placer.Place(Child(CHILD_PROVIDER), lowerLeft | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(CHILD_LOWER_LINE), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(CHILD_PHONE), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_LEFT, 3 * STORE_GAP);
        for (u32 id : {CHILD_WHAT_TO_DO, CHILD_HELP, CHILD_TYPE_HERE}) {
            placer.Place(Child(id), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, 1.5f * STORE_GAP);
        }
        placer.remaining.bottom = placer.remaining.top - 32;
        placer.Place(Child(CHILD_NUMBER), UiPlacer::ROW, ExactSize(200, 22));
        placer.AddGap(MARGINS_LEFT, STORE_GAP);
        placer.Place(Child(CHILD_SEND), UiPlacer::ROW, {MARGINS_WIDTH_MIN, 100});
    }
};

class CPhone : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            FrameCreate(frame, 0, option, UiCtlInstance<COption>, option);
            FrameCreate(frame, FRAME_STYLE_HIDDEN, OPTIONS + option, UiCtlInstance<CInstructions>, option);
        }
        RegisterMessages({FRAME_MSG_TICK, FRAME_MSG_APP_EVENT});
    }
    // The options stand side by side, and make way when one has its instructions.
    void OnTimeTick(const FrameTickMsg& tick) override {
        if (!FrameIsVisible(frame))
            return;
        m_aside.Step(tick.smoothed);
        const auto [width, height] = FrameGetGeometry(frame).size;
        const auto place = [&](u32 id, Vec2 from, Vec2 to, FrameSize size) {
            const Vec2 centre = from + (to - from) * m_aside.current;
            FrameSetRect(Child(id), {std::round(centre.x - size.width / 2), std::round(centre.y - size.height / 2)},
                         size);
        };
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            const f32 side = option == BY_CALL ? -1 : 1;
            place(option, {width / 2 + side * COption::SIZE.width * 0.7f, height / 2},
                  {(width - CInstructions::SIZE.width) / 2 - COption::SIZE.width / 2 - 2 * STORE_GAP,
                   height / 2 + side * (COption::SIZE.height / 2 + STORE_GAP)}, COption::SIZE);
            place(OPTIONS + option, {width / 2, -height}, {width / 2, height / 2}, CInstructions::SIZE);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId < OPTIONS && notify.code == CTL_BTN_NOTIFY_CLICK) {
            Choose(notify.childId);
        } else if (notify.childId == CHILD_WAIT && notify.code == DLG_MSG_NOTIFY_CANCEL) {
            Close(CHILD_WAIT);
            m_chosen = OPTIONS;
            FrameNotifyParent(frame, STORE_PHONE_NOTIFY_FAILED);
        }
    }
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code != GcEventStorePhoneOption || !m_unanswered || --m_unanswered || m_chosen == OPTIONS)
            return;
        Close(CHILD_WAIT);
        if (static_cast<const GcStorePhoneResult*>(event.data)->result != GcResultOk)
            return void(FrameNotifyParent(frame, STORE_PHONE_NOTIFY_FAILED, event.data));
        ShowInstructions();
        Send(OPTIONS + m_chosen, CInstructions::SHOW, event.data);
        m_aside.target = 1;
    }

    void Begin() {
        const bool hasChoice = StoreGetCart().HasPhonePrice(StoreGetCart().PhoneEntry());
        m_chosen = OPTIONS;
        m_aside.Set(0);
        ShowInstructions();
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            Send(option, COption::UPDATE);
            FrameShow(Child(option), hasChoice);
        }
        if (!hasChoice)
            Choose(BY_MESSAGE);
    }
    static constexpr UiMessage<CPhone> MESSAGES[] = {{STORE_PHONE_BEGIN, &CPhone::Begin}};

private:
    static constexpr u32 CHILD_WAIT = 2 * OPTIONS;                // after the options and their instructions
    u32 m_chosen = OPTIONS, m_unanswered = 0;
    SmoothedValue<f32> m_aside = {0.25f};

    void ShowInstructions() {
        for (u32 option : {BY_CALL, BY_MESSAGE})
            FrameShow(Child(OPTIONS + option), option == m_chosen);
    }
    void Choose(u32 option) {
        if (std::exchange(m_chosen, option) == option)
            return;
        AddWait(CHILD_WAIT, GcTypeStorePhoneOption);
        ++m_unanswered;
        GcStoreRequest52(StorePurchaseCode(StoreGetCart().PhoneEntry()), option == BY_CALL);
    }
};

}  // namespace

std::u16string StorePhoneLink(std::u16string_view host, const char16_t* page, u32 entry, u32 option, bool isGerman) {
    static constexpr struct { u32 first, last, ids[OPTIONS + 1]; } products[] = {
        {37, 42, {922, 912, 942}}, {19, 19, {921, 911, 941}}, {55, 55, {0, 2102, 2105}}, {49, 49, {0, 2122, 2123}},
        {50, 50, {0, 2124, 2125}}, {51, 51, {0, 2126, 2127}}, {52, 52, {0, 2128, 2129}}, {53, 53, {0, 2130, 2131}},
    };
    for (const auto& product : products)
        if (const u32 id = product.ids[isGerman ? OPTIONS : option];
            id && !host.empty() && StoreIsIn(entry, product.first, product.last))
            return u"https://" + std::u16string(host) + u"/" + page + StrFormatW(u".aspx?PaywinID=%u", id) +
                   (isGerman ? u"&langID=2" : u"");
    return {};
}

intptr_t StorePhoneProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CPhone>(msg, a, b); }
