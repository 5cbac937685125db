/*
 * Lists the heroes that a vendor offers and unlocks the selected one for reward points. Received
 * offers are stored in a map by hero id, and the rows show them through pointers into that map.
 * New offers, a new selection, a changed balance and an answer from the server lead to Update,
 * which redraws the rows and decides whether the button is enabled. An unlock is sent as a dialog
 * answer; the requested hero is remembered until the order is done, and its map entry is then
 * marked as unlocked.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Const/ConstHero.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Vendor/VnHeroDetail.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/Game/Vendor/VnUnlockPage.h"
#include "Ui/UiSkin.h"

#include <map>

namespace {

u32  GetCost(const VendorHero& offer) { return ConstHeroGet(offer.hero).cost; }
// A balance equal to the cost is enough.
bool CanPay(const VendorHero& offer) { return CharCliGetCounter(COUNTER_REWARD) >= GetCost(offer); }
const char16_t* GetName(const VendorHero& offer) { return TextEncodeId(ConstHeroGet(offer.hero).name); }

// Grey for an unlocked hero takes precedence over the colour for the balance, so a hero that the
// player owns isn't shown as too expensive.
void ShowCost(HFrame label, const VendorHero& offer, const char16_t* lockedText, const char16_t* unlockedText) {
    GrColor color = CanPay(offer) ? UI_COLOR_TEXT : UI_COLOR_WARNING;
    if (offer.isUnlocked)
        color = UI_COLOR_GREY;
    CtlTextSetText(label, offer.isUnlocked ? unlockedText : lockedText);
    CtlTextSetColor(label, color);
}

// A hero in the list. Create parameter: the VendorHero, which belongs to the page.
class Row : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg offer) override {
        constexpr u32 textNameAndProfession = 56262;          // on two lines
        // Keeps the pointer rather than a copy, so a change that the page makes to the entry shows
        // up at the next Update.
        m_offer = offer.Ptr<const VendorHero>();
        const char16_t* name = TextEncodeIdArgs(
            textNameAndProfession,
            {{TextEncoded1, GetName(*m_offer)}, {TextEncoded2, GmSkProfessionText(m_offer->profession)}});
        UiStyleText(UiIgnoreMouse(AddText(NAME, name, CTL_TEXT_MIDDLE)), UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
        // Starts without text. The page calls Update on its rows after it has added the offers.
        UiStyleText(UiIgnoreMouse(AddLine(COST, nullptr)), UI_FONT_BODY, {}, FONT_SHADOW_SOFT);
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 1, 0, 1}; }
    // Two lines of the name plus the gaps of 2 above and below from Arrange. A font height of 14
    // gives 2 * 14 + 4 = 32.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, 2 * FrameGetFontHeight(Child(NAME)) + 4};
    }

    void Update() {
        ShowCost(Child(COST), *m_offer, TextEncodeNumber(GetCost(*m_offer)), TextEncodeId(VN_TEXT_UNLOCKED));
    }

private:
    enum : u32 { NAME = UI_ROW_TEXT, COST };

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 2);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 4);
        // The cost takes its own width on the right first. The name is placed last because it
        // fills what remains.
        placer.Place(Child(COST), MARGINS_CENTRE | MARGINS_RIGHT | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_RIGHT, 4);
        placer.Place(Child(NAME), FILL);
    }

    const VendorHero* m_offer = nullptr;
};

class HeroPage : public CVnPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&HeroPage::OnOffersReceived>(UI_MSG_VENDOR_HEROES), On<&HeroPage::Update>(UI_MSG_COUNTER_CHANGED),
            CVnPage::Messages(),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textHelp = 54517, textUnlock = 35046, sizes = FRAME_STYLE_RELAYOUT_PARENT;
        FrameCreate(frame, sizes, HELP, CtlTextMlProc, TextEncodeId(textHelp));
        FrameCreate(frame, sizes | VN_REWARD_BALANCE, BALANCE, VnRewardPointsProc);
        AddText(COST, nullptr);
        AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT);
        FrameCreate(frame, sizes, DETAIL, VnHeroDetailProc);
        AddButton(ACCEPT, textUnlock);
        AddButton(CANCEL, VENDOR_TEXT_EXIT);
        m_request.Listen(frame, VENDOR_UNLOCK_HERO, NOTICE, 0);
        // Needs the children from above. There are no offers yet, so this hides the cost and
        // disables the button.
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_SELECTED)) {
            // The list's item ids are hero ids, and AddOffer stores an offer before it adds the
            // row, so the lookup finds an entry.
            ShowDetail(m_offers.at(notify.a.U32()));
            Update();
        } else if (notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            // Clicks the button instead of requesting the unlock here, so that both ways share one
            // path.
            if (notify.a.Ref<CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
                Send(ACCEPT, CTL_BTN_CLICK);
        } else if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
            RequestUnlock();
        } else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        }
    }

    // Merges the offers into the map. Heroes that a later message leaves out stay in the list.
    void OnOffersReceived(const VendorHeroesMsg& event) {
        for (const VendorHero& offer : event.heroes)
            AddOffer(offer);
        Update();
    }
    // Uses the remembered hero, not the selected one, because the player can select another row
    // while the request is pending.
    void OnOrderDone() override { m_offers[m_requestedHero].isUnlocked = true; }
    void OnAnswered() override { Update(); }

private:
    enum : u32 { HELP, BALANCE, COST, LIST, ACCEPT, CANCEL, NOTICE, DETAIL };

    const VendorHero* GetSelectedOffer() const {
        u32 hero = 0;
        return CtlFrameListGetSelection(Child(LIST), &hero) ? &m_offers.at(hero) : nullptr;
    }
    void AddOffer(const VendorHero& offer) {
        // Drops the id 0 and ids outside the hero table before anything looks them up with
        // ConstHeroGet.
        if (!offer.hero || offer.hero >= HERO_COUNT)
            return;
        // An offer for a known hero overwrites the entry in place. Its row keeps a valid pointer,
        // and no second row is added.
        const auto [entry, isNew] = m_offers.insert_or_assign(offer.hero, offer);
        if (isNew)
            CtlFrameListAddItem(Child(LIST), 0, offer.hero, UiCtlInstance<Row>, &entry->second);
    }
    void ShowDetail(const VendorHero& offer) {
        const VnHeroDetail detail = {offer.hero, offer.profession, offer.appearance[1], offer.appearance[0]};
        Send(DETAIL, VN_HERO_DETAIL_SET, &detail);
    }
    // The request is sent as an answer in the conversation with the vendor.
    void RequestUnlock() {
        // A hero must be selected here. Update enables the button only if that is so.
        m_requestedHero = GetSelectedOffer()->hero;
        // The hero's id goes into the low bits of the answer: hero 5 is sent as 0x0E000005.
        m_request.Sent(CharCliSendDialogAnswer(VN_ANSWER_HERO | m_requestedHero));
        Update();
    }
    void Update() {
        // All rows are updated, not just the selected one, because a new balance can change the
        // colour of any cost.
        for (const auto& [hero, offer] : m_offers)
            UiCall(CtlFrameListGetItem(Child(LIST), hero), &Row::Update);
        const VendorHero* offer = GetSelectedOffer();
        const bool canUnlock = offer && !offer->isUnlocked && CanPay(*offer);
        // The button stays disabled while a request is pending, so a second click can't send the
        // same request again.
        Enable(ACCEPT, canUnlock && !m_request.IsPending());
        FrameShow(Child(COST), offer);
        if (!offer)
            return;
        constexpr u32 textCost = 54516, textIsUnlocked = 54559;
        const char16_t* lockedText = TextEncodeIdArgs(textCost, {{TextNum1, GetCost(*offer)}});
        const char16_t* unlockedText = ItemFormatText(textIsUnlocked, GetName(*offer));
        ShowCost(Child(COST), *offer, lockedText, unlockedText);
    }
    // From the top: the explanation, the balance, the list, the selected hero, the cost, and the buttons.
    void Arrange(UiPlacer& placer) override {
        constexpr u32 fromBottom = MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
        const f32 lineHeight = FontHeight();
        placer.Place(Child(HELP), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(BALANCE), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_HEIGHT);
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, VENDOR_BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, lineHeight / 2);
        placer.Place(Child(COST), fromBottom | MARGINS_RIGHT);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, lineHeight);
        // Measuring ends here, as the details and the list only share the space that is left over.
        if (placer.isMeasuring)
            return;
        // Hide the details if they would need more than half of the space.
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height()};
        // With 400 left, details of up to 200 are shown and taller ones are hidden.
        const f32 detailHeight = FrameGetDesiredSize(Child(DETAIL), available).height;
        FrameShow(Child(DETAIL), detailHeight <= available.height / 2);
        placer.Place(Child(DETAIL), fromBottom | MARGINS_FULL_WIDTH);
        placer.Place(Child(LIST), FILL);
    }

    // The key is the hero's id. Rows point to the entries, so none may be erased while its row
    // exists. Insertions into a std::map don't move existing entries, whereas a growing vector
    // would leave the rows with dangling pointers.
    std::map<u32, VendorHero> m_offers;
    u32 m_requestedHero = 0;
};

}  // namespace

intptr_t VnUnlockHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<HeroPage>(msg, a, b); }
