#include "Game/Client/ChCliCounter.h"
#include "Game/Const/ConstItem.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnStacks.h"

namespace {

bool HasRecipe(u32 item) { return ItCliGetItemBaseId(item) != ITEM_NO_RECIPE; }

// The materials, gold and skill points that it takes to craft one item of a kind.
struct Recipe {
    explicit Recipe(u32 item) {
        if (!HasRecipe(item))
            return;
        const CraftEntry& entry = ConstItemGetCraftEntry(ItCliGetItemBaseId(item));
        gold = entry.gold;
        skillPoints = entry.skillPoints;
        const u64 materialFactor = ItCliGetItemFormulaCount(item);      // items can need several times the materials
        for (const CraftMaterial& material : entry.materials) {
            if (material.count)
                materials.push_back({material.kind, material.count * materialFactor});
        }
    }

    // Returns how many pieces the player can pay for.
    u64 GetAffordableCount() const {
        const auto getCount = [](u64 owned, u64 needed) { return needed ? owned / needed : UINT64_MAX; };
        u64 maxCount = std::min(getCount(VnGetRemaining(VN_GOLD), gold),
                                getCount(CharCliGetCounter(COUNTER_SKILL_POINTS), skillPoints));
        for (const Need& need : materials)
            maxCount = std::min(maxCount, getCount(VnStacks::OfMaterial(need.material).Total(), need.count));
        return maxCount;
    }

    struct Need { u32 material; u64 count; };
    u64 gold = 0, skillPoints = 0;
    std::vector<Need> materials;
};

// A number next to a small image: how much of a material is needed, or how many skill points.
struct Cost {
    u32 material;                                   // ITEM_NO_MATERIAL: skill points
    u64 needed, owned;
};
class CCost : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        AddText(CHILD_NUMBER, nullptr, CTL_TEXT_MIDDLE | CTL_TEXT_SINGLE_LINE);
        FrameSetMouseFlags(frame, FRAME_MOUSE_HOVER, FRAME_MOUSE_LEFT);
    }
    // Draws the icon for the material or for skill points, to the right of the number.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 1;
        if (!UiIsBuilding(content, layer))
            return;
        const f32 bottom = (content.height - ICON_SIZE) / 2;
        const FrameRect square = {content.width - ICON_SIZE, bottom, content.width, bottom + ICON_SIZE};
        if (m_material == ITEM_NO_MATERIAL)
            UiDrawImage(frame, square, ITEM_FILE_SKILL_POINT, {16, 16}, layer);
        else
            ITEM_SHEET_MATERIALS.Draw(frame, square, GetMaterialCell(m_material), layer);
    }

    // Shows the cost. It is in a warning colour if the player has too little, and the tooltip then says how much is
    // missing.
    void SetCost(const Cost& cost) {
        const u32 needed = u32(std::min<u64>(cost.needed, UINT32_MAX));
        const u32 missing = cost.owned < needed ? needed - u32(cost.owned) : 0;
        m_material = cost.material;
        CtlTextSetText(Child(CHILD_NUMBER), TextEncodeNumber(needed));
        CtlTextSetColor(Child(CHILD_NUMBER), GetNumberColor(missing > 0));
        UiTipSetText(frame, FormatTooltip(needed, missing));
        ItemTipAbove(frame);
        FrameInvalidate(frame);
    }

private:
    static constexpr u32 CHILD_NUMBER = 0;
    static constexpr f32 ICON_SIZE = 16;

    // Returns a cell of ITEM_SHEET_MATERIALS, whose last three images are in reverse order.
    static u32 GetMaterialCell(u32 material) {
        constexpr u32 firstReversed = 38, last = ITEM_KINDS - 1;
        return material < firstReversed ? material : firstReversed + last - material;
    }
    GrColor GetNumberColor(bool isShort) const {
        constexpr GrColor skillPointsWarning = 0xFFFF0000;
        if (m_material == ITEM_NO_MATERIAL)
            return isShort ? skillPointsWarning : UI_WHITE;
        return isShort ? UI_COLOR_WARNING : UI_COLOR_LABEL;
    }
    const char16_t* FormatTooltip(u32 needed, u32 missing) const {
        constexpr u32 skillPointsText = 69952, countText = 2506, neededText = 973, missingText = 974;
        const char16_t* name =
            m_material == ITEM_NO_MATERIAL ? TextEncodeId(skillPointsText) : ItCliGetMaterialName(m_material);
        const char16_t* neededAmount = TextEncodeIdArgs(countText, {{TextNum1, needed}, {TextEncoded1, name}});
        if (missing)
            return TextEncodeIdArgs(missingText, {{TextEncoded1, neededAmount}, {TextNum1, missing}});
        return TextEncodeIdArgs(neededText, {{TextEncoded1, neededAmount}});
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_RIGHT, ICON_SIZE + 2);
        placer.Place(Child(CHILD_NUMBER), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH,
                     {MARGINS_HEIGHT_MIN, 0, ICON_SIZE});
    }

    u32 m_material = ITEM_NO_MATERIAL;
};

class CCraftItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddPrice(GOLD_PRICE);
        for (u32 i = 0; i < COST_COUNT; ++i)
            FrameCreate(frame, SIZES | FRAME_STYLE_HIDDEN, CHILD_COSTS + i, UiCtlInstance<CCost>);
        CVnItem::OnCreate(item);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 paneHeight = 155;
        UiPlacer placer(measure.Available(), true);
        *measure.size = {measure.width,
                         IsPane() ? paneHeight : FontHeight() + std::max(ArrangeRow(placer), FontHeight())};
    }

private:
    static constexpr u32 CHILD_COSTS = CHILD_FIRST_FREE, COST_COUNT = 5;    // four materials and skill points
    static constexpr u32 EXACT_SIZE = MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT;
    static constexpr MarginsSize GOLD_SIZE = {EXACT_SIZE, 80, 16};

    bool DependsOn(u32 itemOrGold) const override {
        return itemOrGold == VN_GOLD || itemOrGold == m_item ||
               ItCliGetItemInfo(itemOrGold).type == ITEM_TYPE_MATERIAL;
    }

    // Updates the price and the other costs for the chosen quantity.
    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const Recipe recipe(m_item);
        const bool canAlwaysOrder = ItCliGetItemInfo(m_item).flags & ITEM_ALWAYS_ORDERED;
        u64 maxQuantity = 1;                        // if the item can be ordered whatever the player has
        if (!canAlwaysOrder)
            maxQuantity = std::min(recipe.GetAffordableCount(), GetMaxPerOrder());
        const u32 quantity = LimitQuantity(maxQuantity, isNewItem);
        ShowPrice(recipe.gold * quantity);
        ShowCosts(GetCosts(recipe, quantity));
        FrameInvalidateLayout(frame);
        NotifyDealPossible(maxQuantity > 0);
    }
    // Returns what the items cost in addition to gold.
    static std::vector<Cost> GetCosts(const Recipe& recipe, u32 quantity) {
        std::vector<Cost> costs;
        for (const Recipe::Need& need : recipe.materials)
            costs.push_back({.material = need.material,
                             .needed = need.count * quantity,
                             .owned = VnStacks::OfMaterial(need.material).Total()});
        if (recipe.skillPoints)
            costs.push_back({.material = ITEM_NO_MATERIAL,
                             .needed = recipe.skillPoints * quantity,
                             .owned = CharCliGetCounter(COUNTER_SKILL_POINTS)});
        return costs;
    }
    void ShowCosts(std::span<const Cost> costs) const {
        for (u32 i = 0; i < COST_COUNT; ++i) {
            const HFrame child = Child(CHILD_COSTS + i);
            FrameShow(child, i < costs.size());
            if (i < costs.size())
                UiCall(child, &CCost::SetCost, costs[i]);
        }
    }

    void ArrangeCosts(UiPlacer& placer, u32 verticalAlignment) {
        for (u32 i = 0; i < COST_COUNT; ++i) {
            if (placer.Place(Child(CHILD_COSTS + i), MARGINS_RIGHT | MARGINS_TAKE_WIDTH | verticalAlignment).width)
                placer.AddGap(MARGINS_RIGHT, 6);
        }
    }

    // Arranges the children of a row, and returns the height of the name.
    f32 ArrangeRow(UiPlacer& placer) {
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, gap / 2);
        placer.Place(Child(CHILD_GOLD), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH, GOLD_SIZE);
        ArrangeCosts(placer, MARGINS_CENTRE);
        placer.Place(Child(CHILD_IMAGE), UiPlacer::ROW, {EXACT_SIZE, 20, 24});
        placer.AddGap(MARGINS_LEFT, gap);
        return placer.Place(Child(CHILD_NAME), UiPlacer::ROW).height;
    }

    void Arrange(UiPlacer& placer) override {
        if (IsPane())
            ArrangePane(placer);
        else
            ArrangeRow(placer);
    }
    // The image, the name, the quantity and the costs are above the description.
    void ArrangePane(UiPlacer& placer) {
        const f32 headHeight = ITEM_SLOT_SIZE.height;
        UiPlacer head = placer;
        placer.AddGap(MARGINS_TOP, headHeight + FontHeight() / 2);
        placer.Place(Child(CHILD_DESCRIPTION), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
        head.remaining.bottom = std::max(head.remaining.bottom, head.remaining.top - headHeight);
        ArrangeHead(head);
    }
    // The gold is on the right, above the other costs. The quantity is to the left of both.
    void ArrangeHead(UiPlacer& head) {
        constexpr FrameSize quantitySize = {84, 28};
        const f32 gap = FontHeight() / 2;
        const f32 goldLeft = head.remaining.right - GOLD_SIZE.width;
        head.Place(Child(CHILD_GOLD), MARGINS_RIGHT | MARGINS_TOP, GOLD_SIZE);
        ArrangeCosts(head, MARGINS_BOTTOM);
        const f32 costsLeft = head.remaining.right;     // ArrangeCosts has taken their width from the remaining space
        const f32 quantityRight = std::min(costsLeft, goldLeft) - gap;
        head.remaining.right = std::max(quantityRight, head.remaining.left);
        head.Place(Child(CHILD_QUANTITY), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH,
                   {EXACT_SIZE, quantitySize.width, quantitySize.height});
        head.Place(Child(CHILD_IMAGE), UiPlacer::ROW, {EXACT_SIZE, ITEM_SLOT_SIZE.width, ITEM_SLOT_SIZE.height});
        head.AddGap(MARGINS_LEFT, gap);
        head.Place(Child(CHILD_NAME), UiPlacer::ROW);
    }
};

class CCraft : public CVnItemPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 craftText = 972, helpText = 975;
        constexpr FrameProc entry = VnEntry<CCraftItem>;
        m_request.Listen(frame, VENDOR_CRAFT, CHILD_NOTICE, VENDOR_SOUND_MADE);
        AddHelp(helpText);
        AddCarriedGold();
        AddButtons(craftText, u"BtnCraft");
        AddDetail(entry, u"Detail");
        AddItemList();
        for (const u32& item : param.Ref<VendorOffer>().list)
            if (HasRecipe(item))
                AddItems({&item, 1}, entry);
        FrameApplyForm(frame, u"VnCraft");
    }

private:
    // Returns the stacks that have the materials for `quantity` items.
    static std::vector<VnAmount> ChooseStacks(const Recipe& recipe, u8 quantity, bool useFewestStacks) {
        std::vector<VnAmount> amounts;
        for (const Recipe::Need& need : recipe.materials)
            std::ranges::copy(VnStacks::OfMaterial(need.material).Choose(need.count * quantity, useFewestStacks),
                              std::back_inserter(amounts));
        return amounts;
    }

    // The request contains whole stacks, but the crafter only takes what is needed. If the smallest stacks are too many
    // for one request, uses as few stacks as possible.
    void MakeDeal() override {
        const u32 item = GetSelectedItem();
        const u8 quantity = u8(GetQuantity());
        const Recipe recipe(item);
        constexpr bool smallestStacks = false, fewestStacks = true;
        std::vector<VnAmount> given = ChooseStacks(recipe, quantity, smallestStacks);
        if (given.size() > TRADE_MAX_ITEMS)
            given = ChooseStacks(recipe, quantity, fewestStacks);
        if (given.size() > TRADE_MAX_ITEMS)
            return VnShowNotice(frame, CHILD_NOTICE, VN_TEXT_TOO_MANY_STACKS);
        const u64 price = recipe.gold * quantity;
        if (!ItCliItemExists(item) || !VnGoldFitsRequest(price))
            return;
        std::vector<u32> stacks;
        for (const VnAmount& material : given)
            stacks.push_back(material.item);
        const TradeSide crafted = {.items = {&item, 1}, .quantities = {&quantity, 1}};
        const bool wasSent = CharCliRequestTransaction(VENDOR_CRAFT, {u32(price), stacks}, crafted);
        given.push_back({VN_GOLD, u32(price)});
        AddOrder(wasSent, item, given);
    }
};

}  // namespace

intptr_t VnCraftProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCraft>(msg, a, b); }
