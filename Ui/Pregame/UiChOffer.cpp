#include "Ui/Pregame/UiChOffer.h"
#include "Base/rtl/File.h"
#include "Game/Const/ConstStore.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/UiArt.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

constexpr u32 TEXT_CAMPAIGN_TITLE = 81805;        // contains the item's name

enum : u32 {                                      // entries of the store
    ITEM_SECOND_CAMPAIGN = 7, ITEM_THIRD_CAMPAIGN = 14, ITEM_EXPANSION = 17, ITEM_SLOT = 19, ITEM_FIRST_CAMPAIGN = 31,
    ITEM_CORE_SKILLS = 49, ITEM_FIRST_SKILLS, ITEM_SECOND_SKILLS, ITEM_THIRD_SKILLS, ITEM_EXPANSION_SKILLS,
    ITEM_MISSIONS = 56, ITEM_MAKEOVER = 61, ITEM_LAST_SERVICE = 62, ITEM_HERO = 87,
};

// Products of the account. The skills are sold for each campaign, and in larger packs.
enum : u16 {
    PRODUCT_SLOT = 1, PRODUCT_FIRST_SKILL_PACK = 15, PRODUCT_SECOND_SKILL_PACK = 17, PRODUCT_THIRD_SKILL_PACK = 18,
    PRODUCT_ARENA = 27, PRODUCT_CORE_SKILLS = 28, PRODUCT_FIRST_SKILLS, PRODUCT_SECOND_SKILLS, PRODUCT_THIRD_SKILLS,
    PRODUCT_EXPANSION_SKILLS, PRODUCT_MAKEOVER = 90, PRODUCT_FIRST_SERVICE = 91, PRODUCT_LAST_SERVICE = 93,
};

// Returns the next skills to offer: first the core skills, and then those of each campaign. Returns STORE_ITEMS if the
// account has all of them. Only call this for accounts that have the expansion, and all campaigns except perhaps the
// first one.
u32 ChooseSkills(const UiOfferAccount& account) {
    const auto hasProduct = [&](u16 product) { return account.getProductCount(product) > 0; };
    const bool hasFirstPack = hasProduct(PRODUCT_FIRST_SKILL_PACK);
    const bool hasSecondPack = hasProduct(PRODUCT_SECOND_SKILL_PACK);
    const bool hasThirdPack = hasProduct(PRODUCT_THIRD_SKILL_PACK);
    if (!hasProduct(PRODUCT_CORE_SKILLS) && !hasFirstPack && !hasSecondPack && !hasThirdPack)
        return ITEM_CORE_SKILLS;

    // The skills of a campaign are also useful to an account that only has the arena.
    const bool usesFirstSkills = account.contentMask & GcCampaign1 || hasProduct(PRODUCT_ARENA);
    if (usesFirstSkills && !hasProduct(PRODUCT_FIRST_SKILLS) && !hasFirstPack)
        return ITEM_FIRST_SKILLS;
    if (!hasProduct(PRODUCT_SECOND_SKILLS) && !hasSecondPack)
        return ITEM_SECOND_SKILLS;
    if (!hasProduct(PRODUCT_THIRD_SKILLS) && !hasThirdPack)
        return ITEM_THIRD_SKILLS;
    if (!hasProduct(PRODUCT_EXPANSION_SKILLS))
        return ITEM_EXPANSION_SKILLS;
    return STORE_ITEMS;
}

// Returns the first item of the store that the account doesn't have, or STORE_ITEMS if it has everything.
u32 ChooseItem(const UiOfferAccount& account) {
    constexpr u32 enoughServices = 2, enoughSlots = 5;
    const auto hasCampaign = [&](u64 campaign) { return bool(account.contentMask & campaign); };
    const auto getCount = [&](u16 product) { return account.getProductCount(product); };

    // The offer contains the first campaign and its extras, so it isn't shown to accounts that have all of the extras.
    const bool hasAllExtras = (account.featureMask & GcCampaign1Extras) == GcCampaign1Extras;
    if (!hasCampaign(GcCampaign1) && !hasAllExtras)
        return ITEM_FIRST_CAMPAIGN;
    if (!hasCampaign(GcCampaign3))
        return ITEM_THIRD_CAMPAIGN;
    if (!hasCampaign(GcCampaign2))
        return ITEM_SECOND_CAMPAIGN;
    if (!(account.featureMask & GcExpansion))
        return ITEM_EXPANSION;

    if (getCount(PRODUCT_FIRST_SERVICE) < enoughServices)
        return ITEM_HERO;
    if (getCount(PRODUCT_MAKEOVER) < enoughServices)
        return ITEM_MAKEOVER;
    if (!getCount(PRODUCT_LAST_SERVICE))
        return ITEM_LAST_SERVICE;
    if (getCount(PRODUCT_SLOT) < enoughSlots)
        return ITEM_SLOT;
    if (!(account.featureMask & GcMissions))
        return ITEM_MISSIONS;
    return ChooseSkills(account);
}

constexpr UiOffer OFFERS[] = {
    {ITEM_SECOND_CAMPAIGN, TEXT_CAMPAIGN_TITLE, 0, 344374, 48},
    {ITEM_THIRD_CAMPAIGN, TEXT_CAMPAIGN_TITLE, 0, 344376, 48},
    {ITEM_EXPANSION, 82399, 0, 344378, 48},
    {ITEM_SLOT, 82394, 82397, 344382, 48},
    {ITEM_FIRST_CAMPAIGN, 82398, 0, 344372, 48},
    {ITEM_CORE_SKILLS, 82393, 82396, 344380, 48},
    {ITEM_FIRST_SKILLS, 82393, 82396, 344380, 48},
    {ITEM_SECOND_SKILLS, 82393, 82396, 344380, 48},
    {ITEM_THIRD_SKILLS, 82393, 82396, 344380, 48},
    {ITEM_EXPANSION_SKILLS, 82393, 82396, 344380, 48},
    {ITEM_MISSIONS, 82392, 82395, 344370, 48},
    {ITEM_MAKEOVER, 87712, 82396, 350610, 48},
    {ITEM_LAST_SERVICE, 87711, 82396, 350612, 48},
    {ITEM_HERO, 94065, 82397, 369091, 6},
    {STORE_ITEMS, 33141, 0, 344384, 20},
};

// The first row whose bit is set in the account's promotions is used.
constexpr struct {
    u32 bit, title, subtitle, image, inset = 6;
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
        constexpr u32 moreText = 60;
        m_offer = UiChooseOffer({GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount}, param.U32());
        AddButton(CHILD_BUTTON, moreText);
        AddOfferText(CHILD_TITLE, m_offer.title, UI_FONT_BANNER);
        AddOfferText(CHILD_SUBTITLE, m_offer.subtitle, UI_FONT_LABEL);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const u32 textureSize = m_offer.isTall ? 512 : 256;
        const f32 left = m_offer.isTall ? f32(textureSize) - GetSize().width : f32(m_offer.inset);
        if (UiIsBuilding(content, 0))
            FrameAddTextureQuad(frame, content.client, FileIdToName(m_offer.picture), {textureSize, textureSize},
                                {left, 0}, GetSize(), UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_BUTTON, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, UI_CH_OFFER_NOTIFY_CLICK);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = GetSize(); }

private:
    enum : u32 { CHILD_BUTTON, CHILD_TITLE, CHILD_SUBTITLE };
    UiOffer m_offer;

    void AddOfferText(u32 id, u32 text, u32 font) {
        if (!text)
            return;
        const char16_t* encoded = nullptr;
        if (text == TEXT_CAMPAIGN_TITLE)
            encoded = TextEncodeIdArgs(text, {{TextEncoded1, TextEncodeId(ConstStoreGetItem(m_offer.item).name)}});
        else
            encoded = TextEncodeId(text);
        FrameSetFont(AddText(id, encoded, CTL_TEXT_CENTRE), font);
    }

    FrameSize GetSize() const {
        return m_offer.isTall ? FrameSize{263, 392} : FrameSize{f32(256 - 2 * m_offer.inset), 256};
    }

    // Only tall images and those of the items up to ITEM_MISSIONS have space for text at the top.
    bool HasTextsAtTop() const {
        const bool isEarlyItem = !m_offer.isPromotion && m_offer.item <= ITEM_MISSIONS;
        return m_offer.isTall || isEarlyItem;
    }
    bool IsSubtitleAboveTitle() const {
        const bool isSuitableItem =
            m_offer.item == ITEM_SLOT || m_offer.item == ITEM_MISSIONS || m_offer.item == ITEM_HERO;
        return !m_offer.isPromotion && isSuitableItem;
    }

    // The text is either at the top or above the button.
    void Arrange(UiPlacer& placer) override {
        constexpr u32 fromBottom = MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT;
        constexpr f32 margin = 15, tallImageTop = 110, buttonWidth = 100;
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, margin);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, m_offer.isTall ? margin : margin / 2);
        placer.AddGap(MARGINS_TOP, m_offer.isTall ? tallImageTop : 0);
        placer.Place(Child(CHILD_BUTTON), fromBottom, {MARGINS_WIDTH_MIN, buttonWidth});
        placer.AddGap(MARGINS_BOTTOM, FontHeight() / 2);

        HFrame upperText = Child(CHILD_TITLE), lowerText = Child(CHILD_SUBTITLE);
        if (IsSubtitleAboveTitle())
            std::swap(upperText, lowerText);
        if (HasTextsAtTop()) {
            placer.Place(upperText, UiPlacer::STACK_CENTRED);
            placer.Place(lowerText, UiPlacer::STACK_CENTRED);
        } else {                                  // from the bottom upwards
            placer.Place(lowerText, fromBottom);
            placer.Place(upperText, fromBottom);
        }
    }
};

}  // namespace

UiOffer UiChooseOffer(const UiOfferAccount& account, u32 promotions) {
    const u32 item = ChooseItem(account);
    for (const auto& row : PROMOTIONS)
        if (promotions & row.bit && !(row.onlyWithoutExpansion && account.featureMask & GcExpansion))
            return {item, row.title, row.subtitle, row.image, row.inset, true, row.isTall};
    return *std::ranges::find(OFFERS, item, &UiOffer::item);
}

intptr_t UiChOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COffer>(msg, a, b); }
