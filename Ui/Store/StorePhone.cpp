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

// Paying for a single entry by phone: the player calls a provider, or sends it a text message, and enters the number
// that the provider answers with.

namespace {

enum PaymentOption : u32 { BY_CALL, BY_MESSAGE, OPTION_COUNT };

const char16_t* GetPriceText(u32 option) {
    const StoreCart& cart = StoreGetCart();
    return StorePriceText(cart.Price(cart.PhoneEntry(), StorePriceType(STORE_PRICE_PHONE + option)));
}

// A window that explains the steps. Create parameter: the number that the player has to call.
class CHelp : public CStorePage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        constexpr u32 captions[STEPS] = {63377, 63426, 63427, 63433, 63434, 63435}, textClose = 40;
        constexpr f32 stepWidth = 83.f / 512;
        for (u32 i = 0; i < STEPS; ++i) {
            AddImage(i, {STORE_FILE_PHONE_STEPS, {83, 60}, {f32(i) * stepWidth, 0, f32(i + 1) * stepWidth, 60.f / 64}});
            AddMarkup(STEPS + i, TextEncodeIdArgs(captions[i], {{TextStr1, param.Ptr<const char16_t>()}}), UI_FONT_BODY,
                      CTL_TEXT_ML_CENTRE);
        }
        AddButton(CHILD_CLOSE, textClose, CTL_BTN_CANCEL | CTL_BTN_DEFAULT);
        FrameAddProc(frame, UiCtlDlgProc);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {COLUMNS * CELL_SIZE.width, STEPS / COLUMNS * CELL_SIZE.height + 32};
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            return;
        StoreClickSound();
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
    }

private:
    static constexpr u32 STEPS = 6, COLUMNS = 3, CHILD_CLOSE = 2 * STEPS;
    static constexpr FrameSize CELL_SIZE = {160, 124};

    void Arrange(UiPlacer& placer) override {
        for (u32 i = 0; i < STEPS; ++i) {
            UiPlacer cell = placer;
            const f32 left = f32(i % COLUMNS) * CELL_SIZE.width,
                      top = placer.remaining.top - f32(i / COLUMNS) * CELL_SIZE.height;
            cell.remaining = {left + STORE_GAP, top - CELL_SIZE.height, left + CELL_SIZE.width - STORE_GAP, top};
            cell.Place(Child(i), UiPlacer::STACK_CENTRED);
            cell.Place(Child(STEPS + i), UiPlacer::STACK_WIDE);
        }
        placer.PlaceButtons({Child(CHILD_CLOSE)}, 100);
    }
};

// A button for one of the options. Create parameter: the PaymentOption.
class COption : public CStorePage {
public:
    static constexpr FrameSize SIZE = {180, 236};

    void OnCreate(FrameArg param) override {
        constexpr u32 textFirstOption = 71949;
        m_option = param.U32();
        AddImage(0, {m_option == BY_CALL ? STORE_FILE_PHONE_CALL : STORE_FILE_PHONE_MESSAGE, {128, 128}});
        FrameSetMouseFlags(AddMarkup(CHILD_PRICE, nullptr, UI_FONT_HEADING), 0, ~0u);
        AddLabel(2, textFirstOption + m_option, UI_FONT_BODY, CTL_TEXT_CENTRE);
        FrameAddProc(frame, StoreBorderProc);
        FrameAddProc(frame, StoreHoverFrameProc);
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    void Update() { CtlTextMlSetText(Child(CHILD_PRICE), GetPriceText(m_option)); }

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

// Explains what the player has to do, and has a field for the provider's answer. Create parameter: the PaymentOption.
class CInstructions : public CStorePage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CInstructions::ClearNumber>(STORE_MSG_PURCHASE_DONE)}; }

    static constexpr FrameSize SIZE = {575, 406};

    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_SEND = 31, TEXT_PROVIDER = 63046, TEXT_HELP = 63256, TEXT_TYPE_HERE = 78153 };
        m_option = param.U32();
        AddButton(CHILD_SEND, TEXT_SEND, CTL_BTN_DEFAULT);
        AddFilteredEdit(CHILD_NUMBER, NUMBER_CAPACITY, STORE_FILTER_DIGITS);
        AddLabel(CHILD_NAME, TextIdNone, UI_FONT_LABEL);
        AddMarkup(CHILD_PRICE, nullptr, UI_FONT_LABEL);
        AddMarkup(CHILD_INSTRUCTIONS, nullptr, UI_FONT_LABEL);
        AddMarkup(CHILD_HELP, TextEncodeId(TEXT_HELP));
        AddMarkup(CHILD_TYPE_HERE, TextEncodeId(TEXT_TYPE_HERE));
        AddMarkup(CHILD_PROVIDER, TextEncodeId(TEXT_PROVIDER), UI_FONT_FAINT);
        AddImage(CHILD_PHONE, {STORE_FILE_PHONE, {128, 128}});
        AddSeparator(CHILD_UPPER_LINE);
        AddSeparator(CHILD_LOWER_LINE);
        AddImage(CHILD_ICON, StoreImageInTexture(STORE_FILE_PHONE_PROVIDER, {128, 44}, {128, 64}));
        AddImage(CHILD_NETWORKS, StoreImageInTexture(STORE_FILE_PHONE_NETWORKS, {222, 27}, {256, 32}));
        for (u32 i = 0; i < std::size(LINKS); ++i)
            AddMarkup(FIRST_LINK + i, TextEncodeId(LINKS[i].text));
        FrameAddProc(frame, StoreBorderProc);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_NUMBER, CTL_EDIT_NOTIFY_CHANGED))
            Enable(CHILD_SEND, Send(CHILD_NUMBER, CTL_EDIT_GET_LENGTH));
        else if (notify.Is(CHILD_SEND, CTL_BTN_NOTIFY_CLICK))
            Pay();
        else if (notify.Is(CHILD_HELP, CTL_TEXT_ML_NOTIFY_CLICK) && !Child(CHILD_HELP_WINDOW))
            FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, CHILD_HELP_WINDOW, UiCtlInstance<CHelp>,
                        m_numberOrWord.c_str());
        else if (notify.childId >= FIRST_LINK && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            UiApiOpenUrlTextW(GetLink(notify.childId - FIRST_LINK).c_str());
    }

    // Shows what the provider expects: a call to a number, or a text message with a word.
    void Show(const GcStorePhoneResult& answer) {
        enum : u32 { TEXT_CALL = 63045, TEXT_SEND_WORD = 77599 };
        UpdateCountry(answer.country);
        const bool isCall = m_option == BY_CALL;
        // The answer's second text is the number for calls, and its first text is the word for text messages.
        m_numberOrWord = isCall ? answer.secondText : answer.text;
        const u32 instructions = isCall ? TEXT_CALL : TEXT_SEND_WORD;
        CtlTextMlSetText(Child(CHILD_INSTRUCTIONS),
                         TextEncodeIdArgs(instructions, {{TextStr1, m_numberOrWord.c_str()}}));
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(ConstStoreGetItem(StoreGetCart().PhoneEntry()).name));
        CtlTextMlSetText(Child(CHILD_PRICE), GetPriceText(m_option));
        FrameShow(Child(CHILD_HELP), isCall);
        FrameShow(Child(CHILD_NETWORKS), isCall && !m_isGerman);
        for (u32 i = 0; i < std::size(LINKS); ++i)
            FrameShow(Child(FIRST_LINK + i), !GetLink(i).empty());
        FrameInvalidateLayout(frame);
        FocusAfterLayout(CHILD_NUMBER);
        ClearNumber();
    }
    void ClearNumber() {
        CtlEditSetText(Child(CHILD_NUMBER), u"");
        Enable(CHILD_SEND, false);
    }

private:
    enum : u32 {
        CHILD_SEND, CHILD_NUMBER, CHILD_NAME, CHILD_PRICE, CHILD_INSTRUCTIONS, CHILD_HELP, CHILD_TYPE_HERE,
        CHILD_PROVIDER, CHILD_PHONE, CHILD_ICON, CHILD_NETWORKS, CHILD_HELP_WINDOW, CHILD_UPPER_LINE, CHILD_LOWER_LINE,
        FIRST_LINK,
    };
    static constexpr u32 NUMBER_CAPACITY = 18;
    static constexpr struct { u32 text; const char16_t* page; } LINKS[] = {
        {63436, u"terms"}, {63437, u"privacy"}, {68152, u"support"}};
    u32  m_option = 0;
    bool m_isGerman = false;
    std::u16string m_numberOrWord;                // to call, or to send in a text message

    // For countries other than Germany and Great Britain, m_isGerman stays as it was.
    void UpdateCountry(std::u16string_view country) {
        if (country == u"DE")
            m_isGerman = true;
        else if (country == u"GB")
            m_isGerman = false;
    }
    std::u16string GetLink(u32 i) const {
        return StorePhoneLink(DeployGet(Deploy::PhoneHost), LINKS[i].page, StoreGetCart().PhoneEntry(), m_option,
                              m_isGerman);
    }
    void Pay() {
        StoreClickSound();
        char16_t number[NUMBER_CAPACITY];
        CtlEditGetText(Child(CHILD_NUMBER), NUMBER_CAPACITY, number);
        ClearNumber();
        NotifyWindows(STORE_MSG_WAIT);
        GcStoreRequest51(StorePurchaseCode(StoreGetCart().PhoneEntry()), m_option == BY_CALL, 1, number);
        explicit_bzero(number, sizeof number);
    }
    // The name and the price are at the top, and the links at the bottom. Between them are the phone on the left, and
    // the instructions and the field on the right.
    void Arrange(UiPlacer& placer) override {
        ArrangeHeader(placer);
        ArrangeLinks(placer);
        placer.Place(Child(CHILD_PHONE), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_LEFT, 3 * STORE_GAP);
        for (u32 id : {CHILD_INSTRUCTIONS, CHILD_HELP, CHILD_TYPE_HERE}) {
            placer.Place(Child(id), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, 1.5f * STORE_GAP);
        }
        ArrangeNumberRow(placer);
    }
    void ArrangeHeader(UiPlacer& placer) {
        placer.Place(Child(CHILD_ICON), MARGINS_RIGHT | MARGINS_TOP);
        placer.Place(Child(CHILD_NAME), UiPlacer::STACK);
        placer.Place(Child(CHILD_PRICE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_UPPER_LINE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
    }
    // From the bottom up: a row with the links and the logos of the phone networks, the provider, and a separator line.
    void ArrangeLinks(UiPlacer& placer) {
        constexpr u32 lowerLeft = MARGINS_LEFT | MARGINS_BOTTOM;
        UiPlacer links = placer;
        for (u32 i = 0; i < std::size(LINKS); ++i) {
            links.Place(Child(FIRST_LINK + i), lowerLeft | MARGINS_TAKE_WIDTH);
            links.AddGap(MARGINS_LEFT, 2 * STORE_GAP);
        }
        placer.Place(Child(CHILD_NETWORKS), MARGINS_RIGHT | MARGINS_BOTTOM);
        placer.AddGap(MARGINS_BOTTOM, 4 * STORE_GAP);
        placer.Place(Child(CHILD_PROVIDER), lowerLeft | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(CHILD_LOWER_LINE), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
    }
    void ArrangeNumberRow(UiPlacer& placer) {
        constexpr f32 rowHeight = 32;
        placer.remaining.bottom = placer.remaining.top - rowHeight;
        placer.Place(Child(CHILD_NUMBER), UiPlacer::ROW, ExactSize(200, 22));
        placer.AddGap(MARGINS_LEFT, STORE_GAP);
        placer.Place(Child(CHILD_SEND), UiPlacer::ROW, {MARGINS_WIDTH_MIN, 100});
    }
};

class CPhone : public CStorePage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&CPhone::Begin>(STORE_PHONE_BEGIN)}; }

    void OnCreate(FrameArg) override {
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            FrameCreate(frame, 0, option, UiCtlInstance<COption>, option);
            FrameCreate(frame, FRAME_STYLE_HIDDEN, GetInstructionsId(option), UiCtlInstance<CInstructions>, option);
        }
        RegisterMessages({FRAME_MSG_TICK, FRAME_MSG_APP_EVENT});
    }
    // At first, the options are side by side in the centre, and the instructions are below the window. When the player
    // has selected an option, the instructions slide to the centre, and the options to their left, one above the other.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr FrameSize optionSize = COption::SIZE, instructionsSize = CInstructions::SIZE;
        constexpr f32 distanceFromCentre = 0.7f * optionSize.width;               // leaves a gap between the options
        if (!FrameIsVisible(frame))
            return;
        m_instructionsSlide.Step(tick.smoothed);
        const auto [width, height] = FrameGetGeometry(frame).size;
        const Vec2 centre = {width / 2, height / 2}, belowWindow = {width / 2, -height};
        const f32 leftOfInstructions = (width - instructionsSize.width) / 2 - optionSize.width / 2 - 2 * STORE_GAP;
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            const f32 sign = option == BY_CALL ? -1 : 1;          // calls are on the left, and later below
            const Vec2 besideCentre = {width / 2 + sign * distanceFromCentre, height / 2};
            const f32 y = height / 2 + sign * (optionSize.height / 2 + STORE_GAP);
            SlideFrame(option, besideCentre, {leftOfInstructions, y}, optionSize);
            SlideFrame(GetInstructionsId(option), belowWindow, centre, instructionsSize);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId < OPTION_COUNT && notify.code == CTL_BTN_NOTIFY_CLICK) {
            SelectOption(notify.childId);
        } else if (notify.Is(CHILD_WAIT, DLG_MSG_NOTIFY_CANCEL)) {
            Close(CHILD_WAIT);
            m_selectedOption = OPTION_COUNT;
            FrameNotifyParent(frame, STORE_PHONE_NOTIFY_FAILED);
        }
    }
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code != GcEventStorePhoneOption || !m_pendingRequests)
            return;
        // Only the answer to the last request is for the selected option.
        --m_pendingRequests;
        if (m_pendingRequests || m_selectedOption == OPTION_COUNT)
            return;
        Close(CHILD_WAIT);
        const auto& answer = GcEventStorePhoneOption.Read(event.data);
        if (answer.result != GcResultOk) {
            FrameNotifyParent(frame, STORE_PHONE_NOTIFY_FAILED, &answer);
            return;
        }
        ShowInstructions();
        UiCall(Child(GetInstructionsId(m_selectedOption)), &CInstructions::Show, answer);
        m_instructionsSlide.target = 1;
    }

    // Starts from the beginning. If the entry has no price for calls, there is nothing to choose.
    void Begin() {
        const bool hasChoice = StoreGetCart().HasPhonePrice(StoreGetCart().PhoneEntry());
        m_selectedOption = OPTION_COUNT;
        m_instructionsSlide.Set(0);
        ShowInstructions();
        for (u32 option : {BY_CALL, BY_MESSAGE}) {
            UiCall(Child(option), &COption::Update);
            FrameShow(Child(option), hasChoice);
        }
        if (!hasChoice)
            SelectOption(BY_MESSAGE);
    }

private:
    static constexpr u32 CHILD_WAIT = 2 * OPTION_COUNT;           // after the options and their instructions
    u32 m_selectedOption = OPTION_COUNT, m_pendingRequests = 0;
    SmoothedValue<f32> m_instructionsSlide = {0.25f};             // 0: options only, 1: with the instructions

    static u32 GetInstructionsId(u32 option) { return OPTION_COUNT + option; }

    // Moves the centre of a child from one position to another, in step with the instructions.
    void SlideFrame(u32 id, Vec2 from, Vec2 to, FrameSize size) {
        const Vec2 centre = from + (to - from) * m_instructionsSlide.current;
        FrameSetRect(Child(id), {std::round(centre.x - size.width / 2), std::round(centre.y - size.height / 2)}, size);
    }
    void ShowInstructions() {
        for (u32 option : {BY_CALL, BY_MESSAGE})
            FrameShow(Child(GetInstructionsId(option)), option == m_selectedOption);
    }
    void SelectOption(u32 option) {
        if (m_selectedOption == option)
            return;
        m_selectedOption = option;
        AddWaitBox(CHILD_WAIT, GcTypeStorePhoneOption);
        ++m_pendingRequests;
        GcStoreRequest52(StorePurchaseCode(StoreGetCart().PhoneEntry()), option == BY_CALL);
    }
};

}  // namespace

// Returns the address of the provider's page for an entry, or an empty string if the entry isn't sold by phone.
std::u16string StorePhoneLink(std::u16string_view host, const char16_t* page, u32 entry, u32 option, bool isGerman) {
    // The provider has a different id for each way to pay for a product; 0 means that this way isn't available. In
    // Germany, calls and text messages have the same id.
    static constexpr struct { StoreEntryRange entries; u32 callId, messageId, germanId; } products[] = {
        {{37, 42}, 922, 912, 942}, {{19, 19}, 921, 911, 941}, {{55, 55}, 0, 2102, 2105}, {{49, 49}, 0, 2122, 2123},
        {{50, 50}, 0, 2124, 2125}, {{51, 51}, 0, 2126, 2127}, {{52, 52}, 0, 2128, 2129}, {{53, 53}, 0, 2130, 2131},
    };
    const auto* product = std::ranges::find_if(products, [=](const auto& row) { return row.entries.Contains(entry); });
    if (host.empty() || product == std::end(products))
        return {};
    u32 id = option == BY_CALL ? product->callId : product->messageId;
    if (isGerman)
        id = product->germanId;
    if (!id)
        return {};
    const std::u16string language = isGerman ? u"&langID=2" : u"";
    return u"https://" + std::u16string(host) + u"/" + page + StrFormatW(u".aspx?PaywinID=%u", id) + language;
}

intptr_t StorePhoneProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPhone>(msg, a, b); }
