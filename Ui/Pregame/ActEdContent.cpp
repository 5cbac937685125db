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

constexpr u64 PLAYS_ON_TIME = 1ull << 62;         // of the content

bool PaysByTime(u32 kind) { return kind == 10 || kind == 12; }

struct Extra { u32 feature, text; };
constexpr Extra FIRST_EXTRAS[] = {{6, 112}, {0, 119}, {1, 114}, {2, 96}, {3, 94}, {4, 97}, {5, 98}};
constexpr Extra LAST_EXTRAS[] = {{21, 21704}, {21, 21802}, {26, 28151}, {25, 33272}, {14, 51666},
                                  {24, 54106}, {16, 71965}, {16, 71966}, {16, 71967}, {33, 72576}};
constexpr u32 FIRST_REGIONAL_FEATURE = 7;
constexpr struct { u32 regions, texts[7]; } REGIONAL_EXTRAS[] = {
    {0x02, {118, 117, 93, 95, 113, 116, 99}},
    {0x10, {8812, 9607, 9526, 9014, 8445, 8866, 9371}},
    {0x68, {8813, 9608, 8446, 9015, 8867, 9372, 9527}},
    {0x05, {31829, 31830, 31831, 31832, 31833, 31834, 31835}},
};

// The text of one that has been completed follows its own.
constexpr struct { u32 feature, completed, campaign, text; } EDITIONS[] = {
    {28, 60, 1, 43667}, {27, 59, 1, 110},   {31, 63, 1, 81097}, {23, 58, 2, 43667}, {30, 62, 1, 81097},
    {22, 57, 3, 43667}, {29, 61, 1, 81097}, {34, 56, 4, 79469}, {35, 36, 0, 82400}, {37, 38, 0, 82402},
};

// Runs of products whose texts follow each other.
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
    if (msg.message == FRAME_MSG_GET_INSETS)
        return b.Ref<FrameRect>() = {3, 3, 3, 3}, 0;
    return FrameDefaultProc(msg, a, b);
}

class CContent : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { MAJOR = 126, MINOR, STORE = 53716, BILLING = 59769 };
        const ActHoldings account = ActHoldings::OfAccount();
        const ActContentLists lists = ActListContent(account);
        ActAddBanner(frame, ACT_BANNER_SECOND);
        AddList(CHILD_MAJOR, MAJOR, u"TextMajor", u"ListMajor", lists.major);
        AddList(CHILD_MINOR, MINOR, u"TextMinor", u"ListMinor", lists.minor);
        if (PaysByTime(account.kind))
            FrameCreate(frame, 0, CHILD_BILLING, CtlTextMlProc, TextEncodeId(BILLING), u"ChinaBilling");
        else
            FrameCreate(frame, 0, CHILD_STORE, CtlTextMlProc, TextEncodeId(STORE), u"TextStore");
        FrameApplyForm(frame, u"ActEdContent");
        if (account.content & PLAYS_ON_TIME) {
            RegisterMessages({FRAME_MSG_APP_EVENT});
            GcGetAccountContent();
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 billingPage = 31;
        if (notify.childId == CHILD_STORE && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            FrameNotifyParent(frame, ACT_CONTENT_NOTIFY_STORE);
        else if (notify.childId == CHILD_BILLING && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
            UiApiOpenUrl(billingPage);
    }
    void OnEvent(const FrameAppEventMsg& event) override {
        enum : u32 { TIME_LEFT = 87, CARDS, CARD };
        if (event.code != GcEventContent)
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        const auto& time = *static_cast<const GcContentResult*>(event.data);
        if (time.result != GcResultOk)
            return;
        const auto seconds = [](u64 count, u32 each) { return u32(std::min<u64>(count * each, ~0u)); };
        if (time.minutes)
            Add(CHILD_MAJOR,
                TextEncodeIdArgs(TIME_LEFT, {{TextCoded1, ConstTimeFormatHoursMinutes(seconds(time.minutes, 60))}}));
        for (const auto& [hours, count] :
             std::span(time.entries).first(std::min<size_t>(time.count, std::size(time.entries))))
            Add(CHILD_MAJOR,
                TextEncodeIdArgs(count == 1 ? CARD : CARDS,
                                 {{TextNum1, count}, {TextCoded1, ConstTimeFormatDurationUnit(seconds(hours, 3600))}}));
        if (CtlFrameListIsEmpty(Child(CHILD_MAJOR)))
            Add(CHILD_MAJOR, TextEncodeId(ActHoldings::OfAccount().ExplainNothing()));
    }

private:
    enum : u32 { CHILD_MAJOR = 1, CHILD_MINOR = 3, CHILD_STORE = 5, CHILD_BILLING };

    void AddList(u32 id, u32 title, const char16_t* titleName, const char16_t* name,
                 std::span<const ActContentLine> lines) {
        FrameSetFont(AddText(id - 1, TextEncodeId(title), 0, titleName), UI_FONT_HEADING);
        const CtlContent content = {0, CtlFrameListProc};
        FrameAddProc(FrameCreate(frame, CTL_VIEW_VERTICAL, id, UiViewProc, &content, name), UiWindowFrameProc,
                     UI_FRAME_2);
        for (const ActContentLine& line : lines)
            Add(id, TextEncodeIdArgs(line.text, {{TextNum1, line.count}, {TextCoded1, TextEncodeId(line.argument)}}));
    }
    void Add(u32 list, const char16_t* coded) {
        CtlFrameListAddItem(CtlViewGetContent(Child(list)), SIZES, 0, LineProc, coded);
    }
};

}  // namespace

ActHoldings ActHoldings::OfAccount() {
    return {GcGetLoginRegion(), GcGetAccountKind(), GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount};
}

u32 ActHoldings::ExplainNothing() const {
    return PaysByTime(kind) ? 59770 : count(68) ? 82857 : count(70) ? 91381 : 123;
}

ActContentLists ActListContent(const ActHoldings& account) {
    enum : u32 { COUNTED = 120, NO_EXTRAS = 124, ONLY_AN_EDITION };
    const auto has = [&](u32 feature) { return account.features >> feature & 1; };
    ActContentLists lists;
    const std::pair<bool, u32> campaigns[] = {
        {account.content & GcCampaign1, 91}, {account.content & GcCampaign2, 92},
        {account.content & GcCampaign3, 51763}, {account.features & GcExpansion, 57877}};
    for (u32 i = 0; i < std::size(campaigns); ++i)
        if (campaigns[i].first)
            lists.major.push_back({campaigns[i].second, ConstChapterGetText1(i + 1)});

    const auto add = [&](Extra extra) {
        if (has(extra.feature))
            lists.minor.push_back({extra.text, ConstChapterGetText1(0)});
    };
    std::ranges::for_each(FIRST_EXTRAS, add);
    for (const auto& [regions, texts] : REGIONAL_EXTRAS)
        for (u32 i = 0; u32(account.region) < 32 && regions >> account.region & 1 && i < std::size(texts); ++i)
            add({FIRST_REGIONAL_FEATURE + i, texts[i]});
    std::ranges::for_each(LAST_EXTRAS, add);

    bool hasOpenEdition = false;
    for (const auto& edition : EDITIONS)
        if (has(edition.feature)) {
            lists.minor.push_back({edition.text + u32(has(edition.completed)), ConstChapterGetText1(edition.campaign)});
            hasOpenEdition |= !has(edition.completed);
        }
    for (const auto& run : PRODUCTS)
        for (u16 product = run.first; product <= run.last; ++product)
            if (const u32 count = account.count(product), text = run.text + product - run.first; count)
                lists.minor.push_back(run.showsCount ? ActContentLine{COUNTED, text, count} : ActContentLine{text});

    if (lists.major.empty() && hasOpenEdition)
        lists.major.push_back({ONLY_AN_EDITION});
    if (lists.major.empty() && !(account.content & PLAYS_ON_TIME))
        lists.major.push_back({account.ExplainNothing()});
    if (lists.minor.empty())
        lists.minor.push_back({NO_EXTRAS});
    return lists;
}

intptr_t ActEdContentProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CContent>(msg, a, b); }
