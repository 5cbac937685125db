#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnStacks.h"

namespace {

// The page of a collector, who exchanges a certain number of some item for a reward, or gives rewards for free.
class CCollect : public CVnItemPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCollect::Update>(UI_MSG_ITEM_ADDED, UI_MSG_ITEM_REMOVED, UI_MSG_ITEM_CHANGED,
                                  UI_MSG_VENDOR_REMAINING_CHANGED),
            CVnItemPage::Messages(),
        };
    }

    // Without a sample, the collector wants nothing, and the player just accepts a reward.
    void OnCreate(FrameArg param) override {
        constexpr u32 exchangeText = 970, acceptText = 971;
        const auto& offer = param.Ref<VendorOffer>();
        m_sample = offer.sample;
        m_request.Listen(frame, VENDOR_COLLECT, CHILD_NOTICE, VENDOR_SOUND_MADE);
        if (m_sample)
            AddSample();
        FrameSetFont(AddText(CHILD_SHORTFALL, nullptr), UI_FONT_FAINT);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_HELP, CtlTextMlProc, offer.text);
        AddButtons(m_sample ? exchangeText : acceptText, nullptr);
        AddDetail(VnItemProc, nullptr, VN_ITEM_PLAIN_FORM);
        AddItemList();
        AddItems(offer.list, VnItemProc, VN_ITEM_PLAIN_FORM);
        Update();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {420, 420}; }

    // Updates how many of the wanted items are missing, and whether the deal is possible.
    void Update() {
        constexpr u32 stillNeededText = 969;
        const u32 missingCount = GetMissingCount();
        FrameShow(Child(CHILD_SHORTFALL), missingCount);
        const TextArg itemName = {TextEncoded1, ItCliBuildItemName(m_sample, 0, 1)};
        CtlTextSetText(Child(CHILD_SHORTFALL),
                       TextEncodeIdArgs(stillNeededText, {{TextNum1, missingCount}, itemName}));
        SetDealPossible(GetSelectedItem() && !missingCount);
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 { CHILD_SAMPLE = CHILD_FIRST_FREE, CHILD_WANTED, CHILD_SHORTFALL };

    // Shows an example of the wanted items, and how many are wanted.
    void AddSample() {
        const ItemImageCreateRecord image = {.flags = ITEM_IMAGE_BARE, .item = m_sample};
        FrameCreate(frame, 0, CHILD_SAMPLE, GmCtlItemImageProc, &image);
        const HFrame count = AddText(CHILD_WANTED, TextEncodeNumber(GetWantedCount()), CTL_TEXT_MIDDLE);
        FrameSetFont(count, UI_FONT_BANNER);
    }
    u32 GetWantedCount() const { return m_sample ? std::max(ItCliGetItemQuantity(m_sample), 1u) : 0; }
    u32 GetMissingCount() const {
        const u32 wantedCount = GetWantedCount();
        return wantedCount - u32(std::min<u64>(FindWantedStacks().Total(), wantedCount));
    }
    // Returns the stacks of wanted items. Items that count as the same for collectors have the same key as the sample.
    VnStacks FindWantedStacks() const {
        const auto getKey =
            ItCliGetItemInfo(m_sample).flags & ITEM_FLAGGED_KEY ? ItCliGetCollectKeyFlagged : ItCliGetCollectKey;
        u32 wantedKey;
        const bool hasKey = getKey(m_sample, &wantedKey);
        return VnStacks([=](u32 item) {
            u32 key;
            return hasKey && getKey(item, &key) && key == wantedKey;
        });
    }

    void OnItemSelected(u32 item) override {
        CVnItemPage::OnItemSelected(item);
        Update();
    }
    // Returns the stacks with the wanted items. If the smallest stacks are too many for one request, uses as few stacks
    // as possible.
    std::vector<VnAmount> ChooseStacks() const {
        const VnStacks stacks = FindWantedStacks();
        std::vector<VnAmount> amounts = stacks.Choose(GetWantedCount());
        if (amounts.size() > TRADE_MAX_ITEMS)
            amounts = stacks.Choose(GetWantedCount(), true);
        return amounts;
    }
    static bool FitsRequest(std::span<const VnAmount> amounts) {
        const auto isSmall = [](const VnAmount& amount) { return amount.quantity <= UINT8_MAX; };
        return amounts.size() <= TRADE_MAX_ITEMS && std::ranges::all_of(amounts, isSmall);
    }
    // Exchanges the wanted items for the selected reward.
    void MakeDeal() override {
        const std::vector<VnAmount> amounts = ChooseStacks();
        if (!FitsRequest(amounts))
            return VnShowNotice(frame, CHILD_NOTICE, VN_TEXT_TOO_MANY_STACKS);
        const u32 reward = GetSelectedItem();
        if (!ItCliItemExists(reward) || GetMissingCount())
            return;
        std::vector<u32> items;
        std::vector<u8> quantities;
        for (const VnAmount& amount : amounts) {
            items.push_back(amount.item);
            quantities.push_back(u8(amount.quantity));
        }
        const TradeSide given = {.items = items, .quantities = quantities};
        const bool wasSent = CharCliRequestTransaction(VENDOR_COLLECT, given, {.items = {&reward, 1}});
        AddOrder(wasSent, reward, amounts);
    }

    // Places the wanted number, a sample of the item and the explanation next to each other. Returns their height.
    f32 PlaceHead(UiPlacer head) const {
        constexpr f32 gap = 8;
        constexpr u32 toTheRight = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH;
        if (m_sample) {
            head.Place(Child(CHILD_WANTED), toTheRight, {MARGINS_HEIGHT_EXACT, 0, ITEM_SLOT_SIZE.height});
            head.AddGap(MARGINS_LEFT, gap / 2);
            head.Place(Child(CHILD_SAMPLE), toTheRight, ExactSize(ITEM_SLOT_SIZE.width, ITEM_SLOT_SIZE.height));
            head.AddGap(MARGINS_LEFT, gap);
        }
        const f32 textHeight = head.Place(Child(CHILD_HELP), UiPlacer::STACK_WIDE).height;
        return std::max(textHeight, m_sample ? ITEM_SLOT_SIZE.height : 0);
    }

    // From the top: what the collector wants, the rewards, the selected reward, and the buttons.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 8, paneHeight = 104, minListHeight = 90;
        constexpr u32 atBottom = MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
        const f32 headHeight = PlaceHead(placer);
        placer.AddGap(MARGINS_TOP, headHeight + gap);
        placer.PlaceButtons({Child(CHILD_EXIT), Child(CHILD_DEAL)}, VENDOR_BUTTON_WIDTH);
        placer.Place(Child(CHILD_SHORTFALL), MARGINS_RIGHT | atBottom);
        placer.AddGap(MARGINS_BOTTOM, gap);
        // The space for the detail pane is reserved even while the pane is hidden.
        const bool hasRoom = placer.remaining.Height() - paneHeight - gap >= minListHeight;
        FrameShow(Child(CHILD_DETAIL), hasRoom && GetSelectedItem());
        UiPlacer pane = placer;
        pane.Place(Child(CHILD_DETAIL), MARGINS_FULL_WIDTH | atBottom, {MARGINS_HEIGHT_EXACT, 0, paneHeight});
        if (hasRoom)
            placer.AddGap(MARGINS_BOTTOM, paneHeight + gap);
        placer.Place(Child(CHILD_GOODS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    u32 m_sample = 0;                               // 0: the rewards are free
};

}  // namespace

intptr_t VnCollectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCollect>(msg, a, b); }
