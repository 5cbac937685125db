#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstTime.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Pregame/ActPage.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

namespace {

constexpr u64 HAS_PREPAID_TIME = 1ull << 62;      // bit of the content mask: the account plays with prepaid time

constexpr u32 NO_CAMPAIGN = 0;                    // for extras that don't belong to one

bool IsBilledByTime(u32 kind) { return kind == ACT_ACCOUNT_BILLED_BY_TIME || kind == ACT_ACCOUNT_BILLED_BY_TIME_2; }

// Returns the largest possible time if the result is too large.
u32 ToSeconds(u64 count, u32 unitSeconds) { return u32(std::min<u64>(count * unitSeconds, ~0u)); }

// An extra that an account can have. `feature` is the number of a bit in the feature mask.
struct Extra { u32 feature, text; };
constexpr Extra FIRST_EXTRAS[] = {{6, 112}, {0, 119}, {1, 114}, {2, 96}, {3, 94}, {4, 97}, {5, 98}};
constexpr Extra LAST_EXTRAS[] = {{21, 21704}, {21, 21802}, {26, 28151}, {25, 33272}, {14, 51666},
                                  {24, 54106}, {16, 71965}, {16, 71966}, {16, 71967}, {33, 72576}};
constexpr u32 FIRST_REGIONAL_FEATURE = 7;
// Extras whose strings depend on the region. The strings are for FIRST_REGIONAL_FEATURE and the features after it.
constexpr struct { u32 regionMask, texts[7]; } REGIONAL_EXTRAS[] = {
    {0x02, {118, 117, 93, 95, 113, 116, 99}},
    {0x10, {8812, 9607, 9526, 9014, 8445, 8866, 9371}},
    {0x68, {8813, 9608, 8446, 9015, 8867, 9372, 9527}},
    {0x05, {31829, 31830, 31831, 31832, 31833, 31834, 31835}},
};

// Special editions. `feature` and `completed` are bit numbers in the feature mask. The first bit is set if the account
// has the edition, and the second one if it also has all of the edition's extras. If both are set, the text is
// `text + 1`.
constexpr struct { u32 feature, completed, campaign, text; } EDITIONS[] = {
    {28, 60, 1, 43667}, {27, 59, 1, 110},   {31, 63, 1, 81097}, {23, 58, 2, 43667}, {30, 62, 1, 81097},
    {22, 57, 3, 43667}, {29, 61, 1, 81097}, {34, 56, 4, 79469}, {35, 36, 0, 82400}, {37, 38, 0, 82402},
};

// Ranges of products. The first product has this string, and the others have the strings after it.
constexpr struct { u16 first, last; u32 text; bool showsCount = false; } PRODUCTS[] = {
    {1, 2, 121, true},  {3, 5, 40826},      {6, 6, 40830},           {7, 7, 40829},           {8, 8, 40831},
    {9, 15, 44147},     {16, 16, 50974},    {17, 18, 54243},         {19, 19, 57315},         {20, 20, 59045},
    {21, 21, 61656},    {22, 22, 61658},    {23, 23, 61657},         {24, 24, 70137},         {25, 25, 68154},
    {26, 26, 72193},    {27, 27, 78164},    {28, 28, 78154},         {29, 29, 78156},         {30, 30, 78158},
    {31, 31, 78160},    {32, 32, 78162},    {33, 33, 78166},         {34, 34, 78227},         {37, 41, 81923},
    {87, 87, 83468},    {88, 88, 78164},    {89, 92, 87525, true},   {93, 93, 87529},         {94, 94, 87725},
    {95, 95, 87958},    {98, 99, 89046},    {101, 101, 89048},       {102, 104, 90036},       {105, 110, 92306},
    {111, 117, 93073},  {118, 118, 93712, true}, {119, 119, 94073, true}, {120, 120, 94074},  {121, 123, 96313},
    {124, 126, 97699},  {127, 128, 97764},  {129, 132, 97853},       {134, 134, 100281, true},
};

intptr_t LineProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        a.Ref<FrameProcQuery>().baseProc = CtlTextProc;
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {3, 3, 3, 3};
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

class CContentPage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CAMPAIGNS = 126, TEXT_EXTRAS, TEXT_STORE = 53716, TEXT_BILLING = 59769 };
        const ActHoldings account = ActHoldings::GetCurrent();
        const ActContentLists lists = ActListContent(account);
        ActAddBanner(frame, ACT_BANNER_SECOND);
        AddList(CHILD_CAMPAIGNS, TEXT_CAMPAIGNS, u"TextMajor", u"ListMajor", lists.campaigns);
        AddList(CHILD_EXTRAS, TEXT_EXTRAS, u"TextMinor", u"ListMinor", lists.extras);
        if (IsBilledByTime(account.kind))
            FrameCreate(frame, 0, CHILD_BILLING, CtlTextMlProc, TextEncodeId(TEXT_BILLING), u"ChinaBilling");
        else
            FrameCreate(frame, 0, CHILD_STORE, CtlTextMlProc, TextEncodeId(TEXT_STORE), u"TextStore");
        FrameApplyForm(frame, u"ActEdContent");
        if (account.contentMask & HAS_PREPAID_TIME) {
            RegisterMessages({FRAME_MSG_APP_EVENT});
            GcGetAccountContent();
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 billingUrl = 31;
        if (notify.Is(CHILD_STORE, CTL_TEXT_ML_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_CONTENT_NOTIFY_STORE);
        else if (notify.Is(CHILD_BILLING, CTL_TEXT_ML_NOTIFY_CLICK))
            UiApiOpenUrl(billingUrl);
    }
    // Adds the remaining playing time, and the prepaid cards that haven't been used yet.
    void OnEvent(const FrameAppEventMsg& event) override {
        constexpr u32 textTimeLeft = 87;
        if (event.code != GcEventContent)
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        const auto& playingTime = GcEventContent.Read(event.data);
        if (playingTime.result != GcResultOk)
            return;
        if (playingTime.minutes) {
            const char16_t* time = ConstTimeFormatHoursMinutes(ToSeconds(playingTime.minutes, 60));
            AddLine(CHILD_CAMPAIGNS, TextEncodeIdArgs(textTimeLeft, {{TextEncoded1, time}}));
        }
        AddUnusedCards(playingTime);
        // ActListContent leaves this list empty if an account with prepaid time has no campaign, because the remaining
        // time is usually added here. If nothing was added, say why the list is empty.
        if (CtlFrameListIsEmpty(Child(CHILD_CAMPAIGNS)))
            AddLine(CHILD_CAMPAIGNS, TextEncodeId(ActHoldings::GetCurrent().GetNoCampaignText()));
    }

private:
    enum : u32 { CHILD_CAMPAIGNS = 1, CHILD_EXTRAS = 3, CHILD_STORE = 5, CHILD_BILLING };

    void AddUnusedCards(const GcContentResult& playingTime) {
        enum : u32 { TEXT_CARDS = 88, TEXT_CARD };
        const size_t entryCount = std::min<size_t>(playingTime.count, std::size(playingTime.entries));
        for (const auto& [hours, cardCount] : std::span(playingTime.entries).first(entryCount)) {
            const u32 text = cardCount == 1 ? TEXT_CARD : TEXT_CARDS;
            const char16_t* duration = ConstTimeFormatDurationUnit(ToSeconds(hours, 3600));
            AddLine(CHILD_CAMPAIGNS, TextEncodeIdArgs(text, {{TextNum1, cardCount}, {TextEncoded1, duration}}));
        }
    }
    void AddList(u32 id, u32 title, const char16_t* titleName, const char16_t* name,
                 std::span<const ActContentLine> lines) {
        FrameSetFont(AddText(id - 1, TextEncodeId(title), 0, titleName), UI_FONT_HEADING);
        const CtlContent content = {0, CtlFrameListProc};
        HFrame view = FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &content, name);
        FrameAddProc(view, UiWindowFrameProc, UI_FRAME_PANEL);
        for (const ActContentLine& line : lines) {
            const char16_t* argument = TextEncodeId(line.argument);
            AddLine(id, TextEncodeIdArgs(line.text, {{TextNum1, line.count}, {TextEncoded1, argument}}));
        }
    }
    void AddLine(u32 list, const char16_t* encoded) {
        CtlFrameListAddItem(CtlViewGetContent(Child(list)), SIZES, 0, LineProc, encoded);
    }
};

}  // namespace

ActHoldings ActHoldings::GetCurrent() {
    return {GcGetLoginRegion(), GcGetAccountKind(), GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount};
}

u32 ActHoldings::GetNoCampaignText() const {
    constexpr u32 noCampaign = 123, timeTrialEnded = 59770, trialEnded = 82857, invitationExpired = 91381;
    constexpr u16 trialProduct = 68, invitationProduct = 70;
    if (IsBilledByTime(kind))
        return timeTrialEnded;
    if (getProductCount(trialProduct))
        return trialEnded;
    return getProductCount(invitationProduct) ? invitationExpired : noCampaign;
}

static bool HasFeature(const ActHoldings& account, u32 feature) { return account.featureMask >> feature & 1; }

// Bit n of the mask is for region n.
static bool IsInRegions(s32 region, u32 regionMask) {
    constexpr u32 bitCount = 32;
    return u32(region) < bitCount && regionMask >> region & 1;
}

// Each line has a string and the name of its campaign.
static std::vector<ActContentLine> ListCampaigns(const ActHoldings& account) {
    const struct { bool isOwned; u32 text; } campaigns[] = {
        {bool(account.contentMask & GcCampaign1), 91}, {bool(account.contentMask & GcCampaign2), 92},
        {bool(account.contentMask & GcCampaign3), 51763}, {bool(account.featureMask & GcExpansion), 57877}};
    std::vector<ActContentLine> lines;
    for (u32 i = 0; i < std::size(campaigns); ++i)
        if (campaigns[i].isOwned)
            lines.push_back({campaigns[i].text, ConstChapterGetText1(i + 1)});
    return lines;
}

// Adds the extras that the account has. Some are only listed in certain regions, or have other strings there.
static void AddExtras(std::vector<ActContentLine>& lines, const ActHoldings& account) {
    const u32 campaignName = ConstChapterGetText1(NO_CAMPAIGN);       // inserted if a string mentions a campaign
    const auto addIfOwned = [&](Extra extra) {
        if (HasFeature(account, extra.feature))
            lines.push_back({extra.text, campaignName});
    };
    std::ranges::for_each(FIRST_EXTRAS, addIfOwned);
    for (const auto& [regionMask, texts] : REGIONAL_EXTRAS) {
        if (!IsInRegions(account.region, regionMask))
            continue;
        for (u32 i = 0; i < std::size(texts); ++i)
            addIfOwned({FIRST_REGIONAL_FEATURE + i, texts[i]});
    }
    std::ranges::for_each(LAST_EXTRAS, addIfOwned);
}

// Adds the special editions that the account has. Returns true if the extras of one of them are still missing.
static bool AddEditions(std::vector<ActContentLine>& lines, const ActHoldings& account) {
    bool hasIncompleteEdition = false;
    for (const auto& edition : EDITIONS) {
        if (!HasFeature(account, edition.feature))
            continue;
        const bool isComplete = HasFeature(account, edition.completed);
        const u32 text = isComplete ? edition.text + 1 : edition.text;    // the next string is for the complete edition
        lines.push_back({text, ConstChapterGetText1(edition.campaign)});
        if (!isComplete)
            hasIncompleteEdition = true;
    }
    return hasIncompleteEdition;
}

// Adds everything that was bought in the store.
static void AddProducts(std::vector<ActContentLine>& lines, const ActHoldings& account) {
    constexpr u32 textWithCount = 120;
    for (const auto& range : PRODUCTS)
        for (u16 product = range.first; product <= range.last; ++product) {
            const u32 count = account.getProductCount(product);
            if (!count)
                continue;
            const u32 text = range.text + product - range.first;
            lines.push_back(range.showsCount ? ActContentLine{textWithCount, text, count} : ActContentLine{text});
        }
}

// Lists the campaigns and extras that the account has. An empty list gets a line that says so or explains why.
ActContentLists ActListContent(const ActHoldings& account) {
    enum : u32 { TEXT_NO_EXTRAS = 124, TEXT_ONLY_AN_EDITION };
    ActContentLists lists;
    lists.campaigns = ListCampaigns(account);
    AddExtras(lists.extras, account);
    const bool hasIncompleteEdition = AddEditions(lists.extras, account);
    AddProducts(lists.extras, account);

    // An account can have an edition without its campaign. If the edition is incomplete, a special text says so.
    if (lists.campaigns.empty() && hasIncompleteEdition)
        lists.campaigns.push_back({TEXT_ONLY_AN_EDITION});
    if (lists.campaigns.empty() && !(account.contentMask & HAS_PREPAID_TIME))
        lists.campaigns.push_back({account.GetNoCampaignText()});
    if (lists.extras.empty())
        lists.extras.push_back({TEXT_NO_EXTRAS});
    return lists;
}

intptr_t ActEdContentProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CContentPage>(msg, a, b);
}
