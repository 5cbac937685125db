#include "Ui/Pregame/UiChOffer.h"
#include "Base/rtl/File.h"
#include "Game/Const/ConstStore.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/UiArt.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

constexpr u32 CAMPAIGN_TITLE = 81805;             // takes the item's name

// The first thing that the account lacks.
u32 ChooseItem(const UiOfferAccount& account) {
    const auto& [content, features, count] = account;
    const bool any = content & GcAllCampaigns, skills = count(27);
    const struct { u32 item; bool isOffered; } rows[] = {
        {31, !(content & GcCampaign1) && ~features & GcCampaign1Extras},
        {14, !(content & GcCampaign3)},
        {7, !(content & GcCampaign2)},
        {17, any && !(features & GcExpansion)},
        {87, any && count(91) < 2},
        {61, any && count(90) < 2},
        {62, any && !count(93)},
        {19, any && count(1) < 5},
        {56, any && !(features & GcMissions)},
        {49, any && !count(28) && !count(15) && !count(17) && !count(18)},
        {50, (content & GcCampaign1 || skills) && !count(29) && !count(15)},
        {51, (content & GcCampaign2 || skills) && !count(30) && !count(17)},
        {52, (content & GcCampaign3 || skills) && !count(31) && !count(18)},
        {53, (features & GcExpansion || skills) && !count(32)},
    };
    for (const auto& row : rows)
        if (row.isOffered)
            return row.item;
    return STORE_ITEMS;
}

constexpr UiOffer OFFERS[] = {
    {7, CAMPAIGN_TITLE, 0, 344374, 48}, {14, CAMPAIGN_TITLE, 0, 344376, 48}, {17, 82399, 0, 344378, 48},
    {19, 82394, 82397, 344382, 48},     {31, 82398, 0, 344372, 48},          {49, 82393, 82396, 344380, 48},
    {50, 82393, 82396, 344380, 48},     {51, 82393, 82396, 344380, 48},      {52, 82393, 82396, 344380, 48},
    {53, 82393, 82396, 344380, 48},     {56, 82392, 82395, 344370, 48},      {61, 87712, 82396, 350610, 48},
    {62, 87711, 82396, 350612, 48},     {87, 94065, 82397, 369091, 6},       {STORE_ITEMS, 33141, 0, 344384, 20},
};

// The first one whose bit is set counts.
constexpr struct {
    u32 bit, title, subtitle, picture, inset = 6;
    bool onlyWithoutExpansion = false, isTall = false;
} PROMOTIONS[] = {
    {0x4, 78771, 78769, 347724, 0, false, true}, {0x20, 90032, 0, 357496}, {0x8, 88095, 0, 350610},
    {0x40, 92292, 0, 361131},           {0x40000, 97696, 0, 373559},     {0x100, 92305, 0, 353692, 6, true},
    {0x80, 92301, 0, 368342},           {0x80000, 97847, 0, 375814},     {0x100, 92305, 0, 353692},
    {0x200, 93070, 0, 365006},          {0x800, 94065, 88094, 369091},   {0x1000, 0, 88094, 354845},
    {0x2000, 88093, 88094, 350610, 48}, {0x4000, 94707, 94706, 369579},  {0x8000, 94707, 94706, 369577},
    {0x10000, 94707, 94706, 369573},    {0x20000, 96311, 0, 371690},
};

class COffer : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 more = 60;
        m_offer = UiChooseOffer({GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount}, param.U32());
        AddButton(CHILD_BUTTON, more, FRAME_STYLE_SIZE_PARENT);
        const auto add = [&](u32 id, u32 text, u32 font) {
            const char16_t* coded = text == CAMPAIGN_TITLE
                ? TextEncodeIdArgs(text, {{TextCoded1, TextEncodeId(ConstStoreGetItem(m_offer.item).name)}})
                : TextEncodeId(text);
            if (text)
                FrameSetFont(AddText(id, coded, SIZES | CTL_TEXT_CENTRE), font);
        };
        add(CHILD_TITLE, m_offer.title, UI_FONT_BANNER);
        add(CHILD_SUBTITLE, m_offer.subtitle, UI_FONT_LABEL);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const u32 side = m_offer.isTall ? 512 : 256;
        const f32 left = m_offer.isTall ? f32(side) - Size().width : f32(m_offer.inset);
        if (UiIsBuilding(content, 0))
            FrameAddTextureQuad(frame, content.client, FileIdToName(m_offer.picture), {side, side}, {left, 0}, Size(),
                                UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_BUTTON && notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameNotifyParent(frame, UI_CH_OFFER_NOTIFY_CLICK);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = Size(); }

private:
    enum : u32 { CHILD_BUTTON, CHILD_TITLE, CHILD_SUBTITLE };
    UiOffer m_offer;

    FrameSize Size() const {
        return m_offer.isTall ? FrameSize{263, 392} : FrameSize{f32(256 - 2 * m_offer.inset), 256};
    }

    // Texts stand above the picture's subject, or where that is taken, over the button.
    void Arrange(UiPlacer& placer) override {
        constexpr u32 fromBottom = MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT;
        constexpr f32 margin = 15, tallPicture = 110;
        const bool isAtTop = m_offer.isTall || (!m_offer.isPromotion && m_offer.item <= 56);
        const bool isSubtitleAbove =
            !m_offer.isPromotion && (m_offer.item == 19 || m_offer.item == 56 || m_offer.item == 87);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, margin);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, m_offer.isTall ? margin : margin / 2);
        placer.AddGap(MARGINS_TOP, m_offer.isTall ? tallPicture : 0);
        placer.Place(Child(CHILD_BUTTON), fromBottom, {MARGINS_WIDTH_MIN, 100});
        placer.AddGap(MARGINS_BOTTOM, FontHeight() / 2);
        const bool isTitleFirst = isAtTop != isSubtitleAbove;
        for (u32 id : {isTitleFirst ? CHILD_TITLE : CHILD_SUBTITLE, isTitleFirst ? CHILD_SUBTITLE : CHILD_TITLE})
            placer.Place(Child(id), isAtTop ? UiPlacer::STACK_CENTRED : fromBottom);
    }
};

}  // namespace

UiOffer UiChooseOffer(const UiOfferAccount& account, u32 promotions) {
    const u32 item = ChooseItem(account);
    for (const auto& row : PROMOTIONS)
        if (promotions & row.bit && !(row.onlyWithoutExpansion && account.features & GcExpansion))
            return {item, row.title, row.subtitle, row.picture, row.inset, true, row.isTall};
    return *std::ranges::find(OFFERS, item, &UiOffer::item);
}

intptr_t UiChOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COffer>(msg, a, b); }
