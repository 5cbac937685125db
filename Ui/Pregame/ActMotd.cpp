#include "Ui/Pregame/ActMotd.h"
#include "Base/Platform/OsTime.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Base/rtl/TokenTable.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstEula.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

constexpr u32 NEWS_FILE = 10;
constexpr u32 FIRST_TERRITORY_BIT = 0x10000, TERRITORIES = 7;

constexpr TokenTable::Token WORDS[] = {
    {u"LangEnglish", 0x1}, {u"LangKorean", 0x2}, {u"LangFrench", 0x4}, {u"LangGerman", 0x8}, {u"LangItalian", 0x10},
    {u"LangSpanish", 0x20}, {u"LangCHT", 0x40}, {u"LangCHS", 0x80}, {u"LangJPN", 0x100}, {u"LangPolish", 0x200},
    {u"LangRussian", 0x400},
    {u"LocAmerica", 0x10000}, {u"LocKorea", 0x20000}, {u"LocEurope", 0x40000}, {u"LocCHT", 0x80000},
    {u"LocJPN", 0x100000}, {u"LocCHS", 0x200000}, {u"LocCHN", 0x400000},
};

// Events of each year. One that ends before it begins ends in the next year.
struct Day { u32 month, day, hour; };
constexpr struct { Day from, until; MotdEvent texts; } EVENTS[] = {
    {{1, 24, 20}, {2, 7, 20}, {99835, 99836}},
    {{6, 20, 19}, {7, 4, 19}, {99845, 99846}},
    {{10, 11, 19}, {11, 2, 20}, {99855, 99856}},
    {{12, 12, 20}, {1, 2, 20}, {99859, 99860}},
    {{1, 1, 0}, {1, 2, 20}, {99859, 99860}},
    {{3, 7, 19}, {3, 21, 19}, {99837, 99838}},
    {{4, 1, 7}, {4, 2, 7}, {99839, 99840}},
    {{4, 3, 19}, {4, 17, 19}, {99841, 99842}},
    {{4, 15, 19}, {5, 6, 19}, {99843, 99844}},
    {{7, 17, 19}, {7, 31, 19}, {99847, 99848}},
    {{8, 18, 19}, {9, 1, 19}, {99849, 99850}},
    {{9, 6, 19}, {9, 20, 19}, {99851, 99852}},
    {{10, 1, 7}, {11, 1, 8}, {99853, 99854}},
    {{11, 14, 20}, {11, 28, 20}, {99857, 99858}},
};

// What is special this week: the header's text, followed by the body's.
constexpr struct { u32 entry, header; } WEEKLY[] = {
    {24, 100075},  {12, 100069}, {25, 100073}, {23, 100081}, {128, 100085}, {129, 100079}, {130, 100071}, {131, 100077},
    {132, 100083}, {28, 100057}, {9, 100065},  {14, 100063}, {92, 100067},  {6, 100059},   {30, 100061},
};

u32 SecondsOf(u32 year, const Day& day) {
    return TimeFileTimeToSeconds(OsTimeToFileTime({year, day.month, day.day, 0, day.hour, 0, 0}));
}

struct Entry {
    const char16_t *header, *text;                // coded
    bool isOpen;
};

// A line that opens and closes the text below it.
class CNewsEntry : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& entry = param.Ref<const Entry>();
        constexpr u32 headerFont = 7, chineseFont = 1, pointer = 1;
        const bool isChinese = TextGetLanguage() == TextChineseTraditional;
        FrameCreate(frame, 0, CHILD_BUTTON, UiCtlBtnExpandProc);
        HFrame header = FrameCreate(frame, SIZES, CHILD_HEADER, CtlTextMlProc, entry.header);
        FrameSetFont(header, isChinese ? chineseFont : headerFont);
        FrameSendMessage(header, CTL_TEXT_ML_SET_COLOR, isChinese ? &UI_WHITE : &UI_COLOR_TEXT);
        FrameSendMessage(header, CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW | FONT_UNDERLINE);
        FrameSetMouseFlags(header, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER, 0);
        FrameCreate(frame, FRAME_STYLE_HIDDEN | SIZES, CHILD_TEXT, CtlTextMlProc, entry.text);
        for (u32 child : {CHILD_BUTTON, CHILD_HEADER}) {
            FrameSetCursor(Child(child), pointer);
            FrameSetDoubleClicks(Child(child), FRAME_DOUBLE_CLICKS_IGNORE);
        }
        if (entry.isOpen)
            Open(true);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const bool isLink = notify.code == CTL_TEXT_ML_NOTIFY_CLICK;
        if ((notify.code == FRAME_NOTIFY_MOUSE_DOWN && notify.childId != CHILD_TEXT) ||
            (isLink && notify.childId == CHILD_HEADER)) {
            constexpr u32 turnPage = 175330;
            UiPlaySound(FileIdToName(turnPage), false);
            Open(!m_isOpen);
        } else if (isLink && notify.childId == CHILD_TEXT) {
            TArray<char16_t> address;
            CtlTextMlGetLinkText(Child(CHILD_TEXT), notify.a.U32(), address);
            if (address.Count() > 1)
                UiApiOpenUrlTextW(address.Data());
        }
    }

    void OnLayoutChildren(const FrameClientSizeMsg&) override {
        constexpr f32 arrow = 16, arrowAbove = 3;
        f32 y = MARGIN;
        if (m_isOpen) {
            const FrameSize text = SizeOf(CHILD_TEXT);
            FrameSetRect(Child(CHILD_TEXT), {INDENT, y}, text);
            y += text.height + MARGIN;
        }
        const FrameSize header = SizeOf(CHILD_HEADER);
        FrameSetRect(Child(CHILD_HEADER), {INDENT, y}, header);
        FrameSetRect(Child(CHILD_BUTTON), {0, y + header.height + arrowAbove - arrow}, {arrow, arrow});
    }
    FrameSize GetSize() const {
        const FrameSize header = SizeOf(CHILD_HEADER);
        return {INDENT + header.width,
                header.height + 2 * MARGIN + (m_isOpen ? SizeOf(CHILD_TEXT).height + MARGIN : 0)};
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = GetSize(); }

private:
    enum : u32 { CHILD_BUTTON, CHILD_HEADER, CHILD_TEXT };
    static constexpr f32 INDENT = 20, MARGIN = 10, WIDEST = 310;

    FrameSize SizeOf(u32 id) const { return FrameGetDesiredSize(Child(id), {WIDEST, 0}); }

    void Open(bool open) {
        m_isOpen = open;
        FrameShow(Child(CHILD_TEXT), open);
        Send(CHILD_BUTTON, CTL_BTN_SET_CHECKED, open);
        Rearrange();
    }

    bool m_isOpen = false;
};
intptr_t NewsEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNewsEntry>(msg, a, b); }

class CMotd : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 news = 33250, header = 8;
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(news), 0, u"Announce"), header);
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_LIST, UiViewProc, {}, u"List");
        FrameSetAlpha(frame, 0);
        Build();
        FrameApplyForm(frame, u"Motd");
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { Build(); }
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventHello)
            Build();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (content.layers & 1)
            FrameAddNineSlice(frame, content.frame, FileIdToName(UI_FILE_NEWS_PANEL), {128, 128}, UI_ART_BLEND,
                              UI_ART_TEXTURE, 0);
    }

    void Reload() {
        Build();
    }
    static constexpr UiMessage<CMotd> MESSAGES[] = {{ACT_MOTD_RELOAD, &CMotd::Reload}};

private:
    enum : u32 { CHILD_TITLE, CHILD_LIST };
    static constexpr f32 FADE_SECONDS = 0.25f;

    void Build() {
        s32 territory;
        const bool isUp = GcGetAuthHello(&territory) == 0;
        if (isUp && territory == -1) {            // it will tell soon
            FrameRegisterMessage(frame, FRAME_MSG_APP_EVENT);
            return;
        }
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        if (!isUp || u32(territory) >= TERRITORIES)
            territory = 0;
        m_list = CtlViewCreateContent(Child(CHILD_LIST), 0, CtlFrameListProc);
        m_count = 0;
        AddServerNews(1u << TextGetLanguage() | FIRST_TERRITORY_BIT << territory);
        for (u32 row = 0; row < std::size(EVENTS); ++row)
            if (const MotdEvent* event = MotdFindEvent(row, TimeGetSeconds()))
                Add(TextEncodeId(event->header), TextEncodeId(event->text));
        AddWeekly(ConstEulaWeeklyEntryA());
        AddWeekly(ConstEulaWeeklyEntryB());

        const f32 alpha = m_count ? 1.f : 0.f;
        if (FrameGetAlpha(frame) != alpha)
            FrameAnimateAlpha(frame, 0, FrameGetAlpha(frame), alpha, FADE_SECONDS);
    }

    void AddServerNews(u32 mask) {
        HandlePtr<HProfile> file(ProfileCreate());
        if (!ProfileAddFile(file.get(), FileIdToName(NEWS_FILE)))
            return;
        HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(file.get()));
        while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
            auto get = [&](const char16_t* key) { return ProfileGetString(file.get(), section, key, u""); };
            u32 exact, partial;
            if (StrCompareNIW(section, u"ChatFilter") == 0 || !MotdParseFlags(get(u"exact"), &exact) ||
                !MotdParseFlags(get(u"partial"), &partial) || !MotdFlagMatches(mask, exact, partial))
                continue;
            Add(TextEncodePlain(get(u"header")),
                TextEncodePlain(get(u"text")));
        }
    }
    void AddWeekly(u32 entry) {
        for (const auto& weekly : WEEKLY)
            if (weekly.entry == entry)
                Add(TextEncodeId(weekly.header), TextEncodeId(weekly.header + 1));
    }
    void Add(const char16_t* header, const char16_t* text) {
        const Entry entry = {header, text, m_count == 0};
        CtlFrameListAddItem(m_list, 0, m_count++, NewsEntryProc, &entry);
    }

    HFrame m_list = 0;
    u32 m_count = 0;
};

}  // namespace

bool MotdParseFlags(const char16_t* text, u32* mask) {
    static const TokenTable words = [] {
        TokenTable table;
        table.Init(WORDS);
        return table;
    }();
    *mask = 0;
    char16_t word[256];
    while (StrTokenW(&text, word, std::size(word), u" \t\"")) {
        const char16_t* cursor = word;
        s32 bit;
        if (!words.MatchPrefix(&cursor, &bit)) {
            LogPrintfW(LOG_ERROR, u"Unknown flag token '%s' in MotD file", word);
            return false;
        }
        *mask |= u32(bit);
    }
    return true;
}

bool MotdFlagMatches(u32 mask, u32 exact, u32 partial) {
    return (mask & exact) == exact && (!partial || mask & partial);
}

const MotdEvent* MotdFindEvent(u32 row, u32 seconds) {
    ASSERT(row < std::size(EVENTS));
    const auto& event = EVENTS[row];
    OsCalendarTime now;
    OsTimeSplitFileTime(now, TimeSecondsToFileTime(seconds));
    const bool endsNextYear = event.until.month < event.from.month;
    const u32 from = SecondsOf(now.year, event.from), until = SecondsOf(now.year + endsNextYear, event.until);
    return from < seconds && seconds < until ? &event.texts : nullptr;
}

intptr_t ActMotdProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {16, 16, 16, 16};
        return 0;
    }
    return UiCtlInstance<CMotd>(msg, a, b);
}
