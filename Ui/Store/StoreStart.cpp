#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"

// The start page, the page of a promotion, and the tabs of the categories.

namespace {

constexpr FrameSize BANNER_SIZE = {1024, 256};
constexpr Rect STRIP_PART = {0, 0, 1, 0.75f};     // the used part of STORE_FILE_RULE
constexpr u32 NONE = TextIdNone;

// The lines of text on a banner form a column. Its top edge (from the bottom), its width and its right margin are
// fractions of the image's size.
struct BannerColumn { f32 top, width, margin; };
constexpr BannerColumn USUAL = {0.5f, 0.35f, 0.025f}, NARROW = {0.6f, 0.28333f, 0.05f}, WIDE = {0.47f, 0.4f, 0.025f};
enum : u32 { LARGE = 0x1, ACCENT = 0x2, BUTTON = 0x4 };
constexpr struct { u32 subline, headline; BannerColumn column; u32 style; } BANNERS[STORE_BANNER_COUNT] = {
    {NONE, NONE},
    {78769, 78771, {0.85f, 0.375f, 0.575f}},  {80948, 80949, NARROW, BUTTON}, {78770, 78772, NARROW, BUTTON},
    {NONE, 88095, {0.6f, 0.6f, 0.4f}, LARGE}, {NONE, 88928, {0.37f, 0.35f, 0.025f}},
    {NONE, 89037, {0.47f, 0.35f, 0.025f}},    {NONE, 90035, USUAL},           {NONE, 92286, USUAL},
    {NONE, 92295, USUAL},                     {93367, 92304, {0.45f, 0.75f, -0.16f}, LARGE},
    {NONE, 93056, USUAL},                     {NONE, 94066, USUAL},           {NONE, 94706, WIDE, ACCENT},
    {NONE, 94706, WIDE, ACCENT},              {NONE, 94706, WIDE, ACCENT},    {94703, 94699, WIDE, ACCENT},
    {94704, 94699, WIDE, ACCENT},             {94705, 94699, WIDE, ACCENT},   {NONE, 96305, USUAL},
    {NONE, 97690, USUAL},                     {NONE, 97841, USUAL},
};

HFrame MakeWhite(HFrame text) {
    CtlTextSetColor(text, UI_WHITE);
    return text;
}

class CBanner : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textMore = 80950, largestFont = UI_FONT_BANNER + 1;
        constexpr GrColor accentColor = 0xFFFFBA00;
        const StoreCart& cart = StoreGetCart();
        m_banner = StoreChooseBanner(cart.promotions, cart.account().features);
        const auto& design = BANNERS[m_banner.kind];
        HFrame image = AddImage(CHILD_IMAGE, {STORE_FILE_FIRST_BANNER + m_banner.kind, BANNER_SIZE});
        FrameSetPriority(image, -1);              // behind the text
        const u32 font = design.style & LARGE ? largestFont : UI_FONT_BANNER;
        const GrColor color = design.style & ACCENT ? accentColor : UI_WHITE;
        HFrame headline = AddLabel(CHILD_HEADLINE, design.headline, font, CTL_TEXT_CENTRE);
        UiStyleText(headline, font, color);
        if (design.subline != NONE)
            MakeWhite(AddLabel(CHILD_SUBLINE, design.subline, UI_FONT_BANNER, CTL_TEXT_CENTRE));
        if (design.style & BUTTON)
            AddButton(CHILD_BUTTON, textMore);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            StoreDrawImage(frame, content.client, STORE_FILE_BANNER_FILLER, 0);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, BANNER_SIZE.height}; }
    // The image is centred. Its text is in a column whose position depends on the image.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 headlineDescent = 10;       // empty space below its letters
        const f32 imageLeft = std::floor((size.width - BANNER_SIZE.width) / 2);
        FrameSetRect(Child(CHILD_IMAGE), {imageLeft, 0}, BANNER_SIZE);
        UiPlacer placer({}, false);
        placer.remaining = GetTextColumn(imageLeft);
        placer.Place(Child(CHILD_HEADLINE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, std::max(FontHeight() - headlineDescent, 0.f));
        placer.Place(Child(CHILD_SUBLINE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CHILD_BUTTON), UiPlacer::STACK_CENTRED);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_BUTTON, CTL_BTN_NOTIFY_CLICK))
            OnMouseDown({});
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        if (m_banner.entry == STORE_NO_ENTRY)
            return;
        NotifyWindows(STORE_MSG_OPEN_CATEGORY, ConstStoreGetItem(m_banner.entry).category);
        NotifyWindows(STORE_MSG_ENTRY_SELECTED, m_banner.entry);
    }

private:
    enum : u32 { CHILD_IMAGE, CHILD_HEADLINE, CHILD_SUBLINE, CHILD_BUTTON };
    StoreBanner m_banner;

    FrameRect GetTextColumn(f32 imageLeft) const {
        const BannerColumn& column = BANNERS[m_banner.kind].column;         // in fractions of the image's size
        const f32 right = imageLeft + BANNER_SIZE.width * (1 - column.margin);
        const f32 width = BANNER_SIZE.width * column.width;
        const f32 top = column.top * BANNER_SIZE.height;
        return {right - width, 0, right, top};
    }
};

// The title of a category. A click on it opens the category. Create parameter: the category.
class CHeader : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_SEE_ALL = 73492, TEXT_FIRST_CATEGORY = 73494 };
        m_category = param.U32();
        MakeWhite(AddLabel(0, TEXT_FIRST_CATEGORY + m_category, UI_FONT_HEADING));
        AddMarkup(1, TextEncodeId(TEXT_SEE_ALL));
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            StoreDrawImage(frame, content.client, STORE_FILE_RULE, 0, STRIP_PART);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, 34}; }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(1, CTL_TEXT_ML_NOTIFY_CLICK))
            OnMouseDown({});
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        StoreClickSound();
        NotifyWindows(STORE_MSG_OPEN_CATEGORY, m_category);
    }

private:
    u32 m_category = 0;

    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 50;
        const f32 width = placer.Place(Child(0), MARGINS_CENTRE).width;
        placer.remaining.left = std::floor((placer.remaining.right + width) / 2) + gap;
        placer.Place(Child(1), UiPlacer::ROW);
    }
};

// The entries that the start page shows. In the games category, these are all editions of the campaigns, sold
// separately and together.
constexpr u32 FEATURED_GAMES[] = {
    STORE_ENTRY_EVERYTHING, STORE_ENTRY_ALL_CAMPAIGNS,
    STORE_ENTRY_PAIR, 0, 1, 2, 3, 4, 5, 31, 32, 33, 34, 35, 36,                  // with the first campaign
    STORE_ENTRY_SECOND_PAIR, 7, 8, 9, 10, 11, 12,                                // with the second campaign
    STORE_ENTRY_THIRD_PAIR, STORE_ENTRY_THIRD_CAMPAIGN,
    16, STORE_ENTRY_EXPANSION, STORE_ENTRY_FIRST_AND_EXPANSION,
};
constexpr u32 SECOND_SERVICE = STORE_ENTRY_FIRST_SERVICE + 1;
constexpr u32 FEATURED_EXTRAS[] = {STORE_ENTRY_MAKEOVER, STORE_ENTRY_FIRST_SERVICE, STORE_ENTRY_CORE_SKILLS,
                                   STORE_ENTRY_ONE_HERO, STORE_ENTRY_ALL_HEROES,    STORE_ENTRY_SLOT};
// The extras during a promotion.
constexpr u32 FEATURED_SKILLS[] = {STORE_ENTRY_ONE_HERO,      STORE_ENTRY_CORE_SKILLS,  STORE_ENTRY_SKILLS,
                                   STORE_ENTRY_SECOND_SKILLS, STORE_ENTRY_THIRD_SKILLS, STORE_ENTRY_EXPANSION_SKILLS};
constexpr u32 FEATURED_PACKS[] = {STORE_ENTRY_COSTUMES_1, STORE_ENTRY_COSTUMES_2, STORE_ENTRY_COSTUMES_3};
constexpr u32 FEATURED_SERVICES[] = {STORE_ENTRY_SLOT,       STORE_ENTRY_MAKEOVER,      STORE_ENTRY_ONE_HERO,
                                     STORE_ENTRY_ALL_HEROES, STORE_ENTRY_FIRST_SERVICE, STORE_ENTRY_CORE_SKILLS};
constexpr u32 FEATURED_IN_SERIES_1[] = {SECOND_SERVICE,         STORE_ENTRY_FIRST_SERVICE, STORE_ENTRY_ONE_HERO,
                                        STORE_ENTRY_ALL_HEROES, STORE_ENTRY_MAKEOVER,      STORE_ENTRY_SLOT};
constexpr u32 FEATURED_IN_SERIES_3[] = {STORE_ENTRY_SLOT,       STORE_ENTRY_ONE_HERO, STORE_ENTRY_THREE_HEROES,
                                        STORE_ENTRY_ALL_HEROES, STORE_ENTRY_MAKEOVER, STORE_ENTRY_FIRST_SERVICE};

// Three promotions whose banners have the same headline.
enum : u32 { PROMOTED_SERIES_1 = 0x4000, PROMOTED_SERIES_2 = 0x8000, PROMOTED_SERIES_3 = 0x10000 };

// Returns the entries for the start page. The extras depend on the promotions that are active.
std::span<const u32> GetFeaturedEntries(u32 category, u32 promotions) {
    if (category == 0)
        return FEATURED_GAMES;
    if (promotions & STORE_PROMOTED_SKILLS)
        return FEATURED_SKILLS;
    if (promotions & STORE_PROMOTED_PACKS)
        return FEATURED_PACKS;
    if (promotions & STORE_PROMOTED_SERVICES)
        return FEATURED_SERVICES;
    if (promotions & PROMOTED_SERIES_1)
        return FEATURED_IN_SERIES_1;
    if (promotions & PROMOTED_SERIES_3)
        return FEATURED_IN_SERIES_3;
    return FEATURED_EXTRAS;
}

// A centred row of tiles. Create parameter: the category.
class CShelf : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        const StoreCart& cart = StoreGetCart();
        const u32 style = SIZES | STORE_TILE_UPRIGHT | (param.U32() ? 0u : STORE_TILE_LARGE);
        for (u32 entry : GetFeaturedEntries(param.U32(), cart.promotions))
            if (cart.IsListed(entry))
                FrameCreate(frame, style, m_tileCount++, StoreEntryTileProc, entry);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        UiPlacer row(size.Size(), true), placer(size.Size(), false);
        Arrange(row);
        placer.AddGap(MARGINS_LEFT, std::max(std::floor((size.width - row.totalSize.width) / 2), 0.f));
        Arrange(placer);
    }

private:
    u32 m_tileCount = 0;

    void Arrange(UiPlacer& placer) override {
        for (u32 id = 0; id < m_tileCount; ++id) {
            placer.AddGap(MARGINS_LEFT, id ? 2 * STORE_GAP : 0);
            placer.Place(Child(id), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        }
    }
};

class CStart : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textTitle = 73491;
        MakeWhite(AddLabel(CHILD_TITLE, textTitle, UI_FONT_BANNER, CTL_TEXT_MIDDLE));
        AddImage(CHILD_STRIP, {STORE_FILE_RULE, {}, STRIP_PART});
        FrameCreate(frame, 0, CHILD_BANNER, UiCtlInstance<CBanner>);
        HFrame list = AddList(CHILD_VIEW);
        for (u32 category = 0; category < STORE_CATEGORY_COUNT; ++category) {
            CtlFrameListAddItem(list, SIZES, 2 * category, UiCtlInstance<CHeader>, category);
            CtlFrameListAddItem(list, SIZES, 2 * category + 1, UiCtlInstance<CShelf>, category);
        }
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_STRIP, CHILD_BANNER, CHILD_VIEW };

    void Arrange(UiPlacer& placer) override {
        constexpr f32 titleHeight = 56;
        UiPlacer bar = placer;
        bar.AddGap(MARGINS_LEFT, 3 * STORE_GAP);
        bar.Place(Child(CHILD_TITLE), UiPlacer::STACK, {MARGINS_HEIGHT_EXACT, 0, titleHeight});
        placer.AddGap(MARGINS_TOP, titleHeight);
        placer.Place(Child(CHILD_STRIP), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, FontHeight()});
        placer.Place(Child(CHILD_BANNER), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_VIEW), FILL);
    }
};

// Draws a light behind the text that it is added to. The light fades out to the right.
intptr_t TextLightProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        FrameRect rect = a.Ref<FrameContentMsg>().client;
        const f32 margin = FrameGetFontHeight(FrameGetParent(msg.frame)) / 4;
        rect.bottom -= margin;
        rect.top += margin;
        StoreDrawImage(msg.frame, rect, STORE_FILE_STRIP, 0, STORE_MIRRORED, UI_BLEND_ADD);
    }
    return FrameDefaultProc(msg, a, b);
}

class CPromotion : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_INTRODUCTION = 63438, TEXT_CALL = 63730, TEXT_FIRST_TERMS = 63731, TEXT_TITLE = 63735,
            TEXT_SMALL_PRINT = 63736, TEXT_OFFER = 63737, TEXT_SLOGAN = 75236, TEXT_FIRST_PRICE = 75240,
        };
        // Two of the strings contain prices. Each has a version for every currency.
        const u32 currencyOffset = std::max(StoreGetCart().Currency(), 1u) - 1;
        FrameSetPriority(AddImage(CHILD_BANNER, {STORE_FILE_PROMOTION_BANNER, BANNER_SIZE}), -1);
        AddImage(CHILD_IMAGE, {STORE_FILE_PROMOTION, {256, 256}});
        AddButton(CHILD_OFFER, TEXT_OFFER);
        MakeWhite(AddLabel(CHILD_SLOGAN, TEXT_SLOGAN, UI_FONT_BANNER, CTL_TEXT_CENTRE));
        MakeWhite(AddLabel(CHILD_PRICE, TEXT_FIRST_PRICE + currencyOffset, UI_FONT_LABEL, CTL_TEXT_CENTRE));
        MakeWhite(AddLabel(CHILD_INTRODUCTION, TEXT_INTRODUCTION, UI_FONT_LABEL));
        FrameAddProc(MakeWhite(AddLabel(CHILD_TITLE, TEXT_TITLE, UI_FONT_LABEL)), TextLightProc);
        AddImage(CHILD_RULE, {STORE_FILE_RULE, {}, STRIP_PART});
        AddPoints();
        MakeWhite(AddLabel(CHILD_TERMS, TEXT_FIRST_TERMS + currencyOffset));
        FrameAddProc(MakeWhite(AddLabel(CHILD_CALL, TEXT_CALL, UI_FONT_LABEL)), TextLightProc);
        MakeWhite(AddLabel(CHILD_SMALL_PRINT, TEXT_SMALL_PRINT));
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 1))
            StoreDrawImage(frame, content.client, STORE_FILE_PROMOTION_BACKGROUND, 1);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_OFFER, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }

private:
    enum : u32 {
        CHILD_BANNER, CHILD_IMAGE, CHILD_OFFER, CHILD_SLOGAN, CHILD_PRICE, CHILD_INTRODUCTION, CHILD_TITLE,
        CHILD_TERMS, CHILD_CALL, CHILD_SMALL_PRINT, CHILD_RULE, FIRST_POINT,
    };
    static constexpr f32 BULLET_SIZE = 32;

    // Each point is a bullet, followed by a label.
    void AddPoints() {
        constexpr u32 pointTexts[] = {63494, 63611, 63728, 63729};
        u32 id = FIRST_POINT;
        for (u32 text : pointTexts) {
            AddImage(id, {STORE_FILE_PROMOTION_BULLET, {BULLET_SIZE, BULLET_SIZE}});
            MakeWhite(AddLabel(id + 1, text, UI_FONT_BODY, CTL_TEXT_MIDDLE));
            id += 2;
        }
    }

    // The banner is as wide as the page. Below it are the image on the right, and the text on the left.
    void Arrange(UiPlacer& placer) override {
        const f32 scale = placer.remaining.right / BANNER_SIZE.width;
        PlaceBannerTexts(placer, scale);
        placer.Place(Child(CHILD_BANNER), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, BANNER_SIZE.height * scale});
        placer.Place(Child(CHILD_RULE), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, std::round(24 * scale)});
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 2 * STORE_GAP);
        placer.Place(Child(CHILD_SMALL_PRINT), MARGINS_LEFT | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(CHILD_IMAGE), MARGINS_RIGHT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        PlaceWithGap(placer, CHILD_INTRODUCTION);
        PlaceWithGap(placer, CHILD_TITLE, UiPlacer::STACK_WIDE);
        PlacePoints(placer);
        PlaceWithGap(placer, CHILD_TERMS);
        PlaceWithGap(placer, CHILD_CALL, UiPlacer::STACK_WIDE);
    }

    // The lines of text on the banner have fixed positions on its image, and are scaled with it.
    void PlaceBannerTexts(const UiPlacer& placer, f32 scale) {
        // In pixels of the image, from its upper left corner.
        static constexpr struct { u32 id; f32 x, y, width; } texts[] = {
            {CHILD_SLOGAN, 28, 150, 364}, {CHILD_PRICE, 675, 40, 319}, {CHILD_OFFER, 720, 179, 220}};
        const f32 top = placer.remaining.top;
        for (const auto& text : texts) {
            UiPlacer part = placer;
            part.remaining = {text.x * scale, 0, (text.x + text.width) * scale, top - text.y * scale};
            part.Place(Child(text.id), UiPlacer::STACK_WIDE);
        }
    }
    void PlacePoints(UiPlacer& placer) {
        for (u32 bullet = FIRST_POINT; Child(bullet); bullet += 2) {
            const u32 text = bullet + 1;
            UiPlacer row = placer;
            row.AddGap(MARGINS_LEFT, 4 * STORE_GAP);              // the text is to the right of its bullet
            row.Place(Child(text), UiPlacer::STACK, {MARGINS_HEIGHT_EXACT, 0, BULLET_SIZE});
            PlaceWithGap(placer, bullet);
        }
    }
    void PlaceWithGap(UiPlacer& placer, u32 id, u32 flags = UiPlacer::STACK) {
        placer.Place(Child(id), flags);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
    }
};

class CCategoryTabs : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCategoryTabs::OnCategoryShown>(STORE_MSG_CATEGORY_SHOWN),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_GAMES = 32943, TEXT_EXTRAS };
        StoreTabCreate(frame, 0, STORE_FILE_TAB_GAMES, TEXT_GAMES);
        StoreTabCreate(frame, 1, STORE_FILE_TAB_EXTRAS, TEXT_EXTRAS);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            StoreDrawImage(frame, content.client, STORE_FILE_STRIP, 0, UI_WHOLE_TEXTURE, UI_BLEND_ADD);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            NotifyWindows(STORE_MSG_OPEN_CATEGORY, notify.childId);
    }
    void OnCategoryShown(u32 category) {
        for (u32 id = 0; id < STORE_CATEGORY_COUNT; ++id)
            Send(id, STORE_TAB_SET_SELECTED, id == category);
    }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 id = STORE_CATEGORY_COUNT; id-- > 0;) {
            placer.AddGap(MARGINS_RIGHT, 50);
            placer.Place(Child(id), ROW_RIGHT);
        }
    }
};

struct PromotionValue {
    u32  promotion, value;
    bool isForExpansionOwners = true;             // whether it also applies to players who have the expansion
};

// The kind of the banner for each promotion, the most important one first. The promotion of the expansion is more
// important for players who don't have it.
constexpr PromotionValue BANNER_KINDS[] = {
    {STORE_PROMOTED_SECOND_CAMPAIGN, 1},
    {STORE_PROMOTED_MAKEOVER, 4},
    {0x20, 7},
    {0x40, 8},
    {0x40000, 20},
    {STORE_PROMOTED_EXPANSION, 10, false},
    {0x80, 9},
    {0x80000, 21},
    {STORE_PROMOTED_EXPANSION, 10},
    {0x200, 11},
    {0x400, 12},
    {PROMOTED_SERIES_1, 16},
    {PROMOTED_SERIES_2, 17},
    {PROMOTED_SERIES_3, 18},
    {0x20000, 19},
};
constexpr u32 DEFAULT_BANNER_KIND = 12;

// The entry that a click on the banner opens. These rows are in a different order than BANNER_KINDS. If several
// promotions are active, the entry can therefore belong to a different one than the banner.
constexpr PromotionValue BANNER_ENTRIES[] = {
    {0x20, 73},
    {STORE_PROMOTED_MAKEOVER, STORE_ENTRY_MAKEOVER},
    {0x40, 76},
    {0x40000, 95},
    {STORE_PROMOTED_EXPANSION, STORE_ENTRY_EXPANSION, false},
    {0x80, STORE_ENTRY_COSTUMES_2},
    {0x80000, STORE_ENTRY_COSTUMES_3},
    {0x200, STORE_ENTRY_TRIO},
    {0x400, STORE_ENTRY_ONE_HERO},
    {0x20000, 92},
};

// Returns the value of the first promotion in the list that is active.
u32 FindPromotionValue(std::span<const PromotionValue> list, u32 promotions, bool hasExpansion, u32 defaultValue) {
    for (const PromotionValue& row : list) {
        if (hasExpansion && !row.isForExpansionOwners)
            continue;
        if (promotions & row.promotion)
            return row.value;
    }
    return defaultValue;
}

}  // namespace

// Returns the banner for the most important promotion that is active, and the entry that a click on it opens.
StoreBanner StoreChooseBanner(u32 promotions, u64 features) {
    constexpr u64 expansionFeature = 0x20000;
    const bool hasExpansion = features & expansionFeature;
    return {FindPromotionValue(BANNER_KINDS, promotions, hasExpansion, DEFAULT_BANNER_KIND),
            FindPromotionValue(BANNER_ENTRIES, promotions, hasExpansion, STORE_NO_ENTRY)};
}

intptr_t StoreStartProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStart>(msg, a, b); }

intptr_t StorePromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPromotion>(msg, a, b);
}

intptr_t StoreCategoryTabsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCategoryTabs>(msg, a, b);
}
