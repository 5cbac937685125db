#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnStacks.h"

namespace {

class CCollect : public CVnItemPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 exchange = 970, accept = 971;
        const auto& offer = param.Ref<VendorOffer>();
        m_sample = offer.sample;
        m_request.Listen(frame, VENDOR_COLLECT, CHILD_NOTICE, VENDOR_SOUND_MADE);
        if (m_sample) {
            const ItemImageCreateRecord image = {ITEM_IMAGE_BARE, 0, m_sample};
            FrameCreate(frame, 0, CHILD_SAMPLE, GmCtlItemImageProc, &image);
            FrameSetFont(AddText(CHILD_WANTED, TextEncodeNumber(Wanted()), SIZES | CTL_TEXT_MIDDLE),
                         UI_FONT_BANNER);
        }
        FrameSetFont(AddText(CHILD_SHORTFALL, nullptr, FRAME_STYLE_SIZE_PARENT), UI_FONT_FAINT);
        FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, CHILD_HELP, CtlTextMlProc, offer.text);
        AddButtons(m_sample ? exchange : accept, nullptr);
        AddDetail(VnItemProc, nullptr, VN_ITEM_PLAIN_FORM);
        AddGoods();
        AddOffered(offer.list, VnItemProc, VN_ITEM_PLAIN_FORM);
        Update();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {420, 420}; }

    void Update() {
        constexpr u32 stillNeeded = 969;
        const u32 missing = Missing();
        FrameShow(Child(CHILD_SHORTFALL), missing);
        CtlTextSetText(
            Child(CHILD_SHORTFALL),
            TextEncodeIdArgs(stillNeeded, {{TextNum1, missing}, {TextCoded1, ItCliBuildItemName(m_sample, 0, 1)}}));
        SetPossible(Chosen() && !missing);
        FrameInvalidateLayout(frame);
    }
    static constexpr UiMessage<CCollect> MESSAGES[] = {
        {UI_MSG_VENDOR_RESULT, &CCollect::OnResult}, {UI_MSG_VENDOR_DONE, &CCollect::OnDone},
        {UI_MSG_ITEM_ADDED, &CCollect::Update},      {UI_MSG_ITEM_REMOVED, &CCollect::Update},
        {UI_MSG_ITEM_CHANGED, &CCollect::Update},    {UI_MSG_VENDOR_LEFT, &CCollect::Update},
    };

private:
    enum : u32 { CHILD_SAMPLE = CHILD_FIRST_FREE, CHILD_WANTED, CHILD_SHORTFALL };

    u32 Wanted() const { return m_sample ? std::max(ItCliGetItemQuantity(m_sample), 1u) : 0; }
    u32 Missing() const { return Wanted() - u32(std::min<u64>(Matching().Total(), Wanted())); }
    VnStacks Matching() const {
        const auto getKey =
            ItCliGetItemInfo(m_sample).flags & ITEM_FLAGGED_KEY ? ItCliGetCollectKeyFlagged : ItCliGetCollectKey;
        u32 wanted;
        const bool hasKey = getKey(m_sample, &wanted);
        return VnStacks([=](u32 item) {
            u32 key;
            return hasKey && getKey(item, &key) && key == wanted;
        });
    }

    void OnChosen(u32 item) override {
        CVnItemPage::OnChosen(item);
        Update();
    }
    void OnDeal() override {
        std::vector<u32> items;
        std::vector<u8> quantities;
        bool fits = true;
        const VnStacks owned = Matching();
        const std::vector<VnShare> shares = owned.Take(Wanted(), owned.Take(Wanted()).size() > TRADE_MAX_ITEMS);
        for (const VnShare& share : shares) {
            items.push_back(share.item);
            quantities.push_back(u8(share.quantity));
            fits &= share.quantity <= UINT8_MAX && items.size() <= TRADE_MAX_ITEMS;
        }
        if (!fits)
            return VnShowNotice(frame, CHILD_NOTICE, VN_TEXT_TOO_MANY_STACKS);
        if (const u32 reward = Chosen(); ItCliItemExists(reward) && !Missing())
            Ordered(CharCliRequestTransaction(VENDOR_COLLECT, {0, items, quantities}, {0, {&reward, 1}}), reward,
                    shares);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 8, paneHeight = 104, minListHeight = 90;
        constexpr u32 beside = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH;
        constexpr u32 atBottom = MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
        UiPlacer head = placer;
        if (m_sample) {
            head.Place(Child(CHILD_WANTED), beside, {MARGINS_HEIGHT_EXACT, 0, ITEM_SLOT_SIZE.height});
            head.AddGap(MARGINS_LEFT, gap / 2);
            head.Place(Child(CHILD_SAMPLE), beside,
                       {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, ITEM_SLOT_SIZE.width, ITEM_SLOT_SIZE.height});
            head.AddGap(MARGINS_LEFT, gap);
        }
        const f32 text = head.Place(Child(CHILD_HELP), UiPlacer::STACK_WIDE).height;
        placer.AddGap(MARGINS_TOP, std::max(text, m_sample ? ITEM_SLOT_SIZE.height : 0) + gap);
        placer.PlaceButtons({Child(CHILD_EXIT), Child(CHILD_DEAL)}, VENDOR_BUTTON_WIDTH);
        placer.Place(Child(CHILD_SHORTFALL), MARGINS_RIGHT | atBottom);
        placer.AddGap(MARGINS_BOTTOM, gap);
        const bool hasRoom = placer.remaining.Height() - paneHeight - gap >= minListHeight;
        FrameShow(Child(CHILD_DETAIL), hasRoom && Chosen());
        UiPlacer(placer).Place(Child(CHILD_DETAIL), MARGINS_FULL_WIDTH | atBottom,
                               {MARGINS_HEIGHT_EXACT, 0, paneHeight});
        placer.AddGap(MARGINS_BOTTOM, hasRoom ? paneHeight + gap : 0);     // also while it is hidden
        placer.Place(Child(CHILD_GOODS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    u32 m_sample = 0;                               // 0: the rewards are for nothing
};

}  // namespace

intptr_t VnCollectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCollect>(msg, a, b); }
