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

constexpr u32 NEWS_FILE = 10;                     // in the archive
constexpr u32 FIRST_TERRITORY_BIT = 0x10000, TERRITORY_COUNT = 7;

constexpr TokenTable::Token FLAG_NAMES[] = {
    {u"LangEnglish", 0x1}, {u"LangKorean", 0x2}, {u"LangFrench", 0x4}, {u"LangGerman", 0x8}, {u"LangItalian", 0x10},
    {u"LangSpanish", 0x20}, {u"LangCHT", 0x40}, {u"LangCHS", 0x80}, {u"LangJPN", 0x100}, {u"LangPolish", 0x200},
    {u"LangRussian", 0x400},
    {u"LocAmerica", 0x10000}, {u"LocKorea", 0x20000}, {u"LocEurope", 0x40000}, {u"LocCHT", 0x80000},
    {u"LocJPN", 0x100000}, {u"LocCHS", 0x200000}, {u"LocCHN", 0x400000},
};

// Yearly events. If `until` is before `from`, the event ends in the next year. Its days in January then have a row of
// their own, because MotdFindEvent only finds events that have begun in the current year.
struct YearlyTime { u32 month, day, hour; };
constexpr struct { YearlyTime from, until; MotdEvent texts; } EVENTS[] = {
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

// Bonuses that change every week. `entry` identifies a bonus, `header` is its title, and the next string describes it.
constexpr struct { u32 entry, header; } WEEKLY[] = {
    {24, 100075},  {12, 100069}, {25, 100073}, {23, 100081}, {128, 100085}, {129, 100079}, {130, 100071}, {131, 100077},
    {132, 100083}, {28, 100057}, {9, 100065},  {14, 100063}, {92, 100067},  {6, 100059},   {30, 100061},
};

u32 GetSeconds(u32 year, const YearlyTime& time) {
    return TimeFileTimeToSeconds(OsTimeToFileTime({year, time.month, time.day, 0, time.hour, 0, 0}));
}

struct NewsEntry {
    const char16_t *header, *text;                // encoded strings
    bool isOpen;
};

// A header that shows or hides the text below it when it is clicked.
class CNewsEntry : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 handCursor = 1;
        const auto& entry = param.Ref<const NewsEntry>();
        FrameCreate(frame, 0, CHILD_BUTTON, UiCtlBtnExpandProc);
        CreateHeader(entry.header);
        FrameCreate(frame, FRAME_STYLE_HIDDEN | SIZES, CHILD_TEXT, CtlTextMlProc, entry.text);
        for (u32 child : {CHILD_BUTTON, CHILD_HEADER}) {
            FrameSetCursor(Child(child), handCursor);
            FrameSetDoubleClicks(Child(child), FRAME_DOUBLE_CLICKS_IGNORE);
        }
        if (entry.isOpen)
            SetOpen(true);
    }

    // The header and the arrow show or hide the text. Links in the text open their page.
    void OnChildNotify(const FrameNotify& notify) override {
        // If the header contains a link, a click there is reported as a link click, not as a pressed mouse button.
        const bool isHeaderClicked =
            notify.Is(CHILD_HEADER, FRAME_NOTIFY_MOUSE_DOWN) || notify.Is(CHILD_HEADER, CTL_TEXT_ML_NOTIFY_CLICK);
        if (isHeaderClicked || notify.Is(CHILD_BUTTON, FRAME_NOTIFY_MOUSE_DOWN)) {
            constexpr u32 pageSound = 175330;
            UiPlaySound(FileIdToName(pageSound), false);
            SetOpen(!m_isOpen);
        } else if (notify.Is(CHILD_TEXT, CTL_TEXT_ML_NOTIFY_CLICK)) {
            TArray<char16_t> address;
            CtlTextMlGetLinkText(Child(CHILD_TEXT), notify.a.U32(), address);
            if (address.Count() > 1)
                UiApiOpenUrlTextW(address.Data());
        }
    }

    // The header is above the text. Positions are counted from the bottom, so the text is placed first.
    void OnLayoutChildren(const FrameClientSizeMsg&) override {
        constexpr f32 arrowSize = 16, arrowOverhang = 3;
        f32 y = MARGIN;
        if (m_isOpen) {
            const FrameSize textSize = GetChildSize(CHILD_TEXT);
            FrameSetRect(Child(CHILD_TEXT), {INDENT, y}, textSize);
            y += textSize.height + MARGIN;
        }
        const FrameSize headerSize = GetChildSize(CHILD_HEADER);
        FrameSetRect(Child(CHILD_HEADER), {INDENT, y}, headerSize);
        FrameSetRect(Child(CHILD_BUTTON), {0, y + headerSize.height + arrowOverhang - arrowSize},
                     {arrowSize, arrowSize});
    }
    FrameSize GetSize() const {
        const FrameSize headerSize = GetChildSize(CHILD_HEADER);
        const f32 textHeight = m_isOpen ? GetChildSize(CHILD_TEXT).height + MARGIN : 0;
        return {INDENT + headerSize.width, headerSize.height + 2 * MARGIN + textHeight};
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = GetSize(); }

private:
    enum : u32 { CHILD_BUTTON, CHILD_HEADER, CHILD_TEXT };
    static constexpr f32 INDENT = 20, MARGIN = 10, MAX_WIDTH = 310;

    FrameSize GetChildSize(u32 id) const { return FrameGetDesiredSize(Child(id), {MAX_WIDTH, 0}); }

    void CreateHeader(const char16_t* text) {
        const bool isChinese = TextGetLanguage() == TextChineseTraditional;
        HFrame header = FrameCreate(frame, SIZES, CHILD_HEADER, CtlTextMlProc, text);
        FrameSetFont(header, isChinese ? UI_FONT_EMPHASIS : UI_FONT_LABEL);
        CtlTextMlSetColor(header, isChinese ? UI_WHITE : UI_COLOR_TEXT);
        FrameSendMessage(header, CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW | FONT_UNDERLINE);
        FrameSetMouseFlags(header, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER, 0);
    }

    void SetOpen(bool isOpen) {
        m_isOpen = isOpen;
        FrameShow(Child(CHILD_TEXT), isOpen);
        Send(CHILD_BUTTON, CTL_BTN_SET_CHECKED, isOpen);
        Rearrange();
    }

    bool m_isOpen = false;
};

class CNews : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CNews::BuildList>(ACT_MOTD_RELOAD)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 titleText = 33250, titleFont = 8;
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(titleText), 0, u"Announce"), titleFont);
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_LIST, UiViewProc, {}, u"List");
        FrameSetAlpha(frame, 0);
        BuildList();
        FrameApplyForm(frame, u"Motd");
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { BuildList(); }
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventHello)
            BuildList();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (content.layers & 1)
            FrameAddNineSlice(frame, content.frame, FileIdToName(UI_FILE_NEWS_PANEL), {128, 128}, UI_ART_BLEND,
                              UI_ART_TEXTURE, 0);
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_LIST };
    static constexpr f32 FADE_SECONDS = 0.25f;

    // Lists the news for the player's language and territory. Waits if the server hasn't sent the territory yet.
    void BuildList() {
        const std::optional<u32> territory = GetTerritory();
        if (!territory) {
            FrameRegisterMessage(frame, FRAME_MSG_APP_EVENT);
            return;
        }
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        m_list = CtlViewCreateContent(Child(CHILD_LIST), 0, CtlFrameListProc);
        m_count = 0;
        AddServerNews(1u << TextGetLanguage() | FIRST_TERRITORY_BIT << *territory);
        for (u32 row = 0; row < std::size(EVENTS); ++row)
            if (const MotdEvent* event = MotdFindEvent(row, TimeGetSeconds()))
                AddEntry(TextEncodeId(event->header), TextEncodeId(event->text));
        // The two bonuses of the week.
        AddWeeklyBonus(ConstEulaWeeklyEntryA());
        AddWeeklyBonus(ConstEulaWeeklyEntryB());
        UpdateVisibility();
    }
    // Returns the player's territory, or none while the server hasn't sent it. Returns the default one if there is no
    // connection, or if the territory is unknown.
    static std::optional<u32> GetTerritory() {
        constexpr u32 defaultTerritory = 0;
        constexpr s32 notReceived = -1;
        s32 territory;
        const bool isConnected = GcGetAuthHello(&territory) == 0;
        if (!isConnected)
            return defaultTerritory;
        if (territory == notReceived)
            return {};
        return u32(territory) < TERRITORY_COUNT ? u32(territory) : defaultTerritory;
    }
    // Fades in or out, because the panel is only visible if there is any news.
    void UpdateVisibility() {
        const f32 alpha = m_count ? 1.f : 0.f;
        if (FrameGetAlpha(frame) != alpha)
            FrameAnimateAlpha(frame, 0, FrameGetAlpha(frame), alpha, FADE_SECONDS);
    }

    // Adds the entries of the news file that are meant for this player.
    void AddServerNews(u32 playerFlags) {
        HandlePtr<HProfile> file(ProfileCreate());
        if (!ProfileAddFile(file.get(), FileIdToName(NEWS_FILE)))
            return;
        HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(file.get()));
        while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
            const bool isForChatFilter = StrCompareNIW(section, u"ChatFilter") == 0;
            if (isForChatFilter)
                continue;
            auto getValue = [&](const char16_t* key) { return ProfileGetString(file.get(), section, key, u""); };
            u32 exact, partial;                   // the player needs all `exact` flags, and one of the `partial` flags
            const bool isValid =
                MotdParseFlags(getValue(u"exact"), &exact) && MotdParseFlags(getValue(u"partial"), &partial);
            if (isValid && MotdFlagMatches(playerFlags, exact, partial))
                AddEntry(TextEncodePlain(getValue(u"header")), TextEncodePlain(getValue(u"text")));
        }
    }
    void AddWeeklyBonus(u32 entry) {
        for (const auto& weekly : WEEKLY)
            if (weekly.entry == entry)
                AddEntry(TextEncodeId(weekly.header), TextEncodeId(weekly.header + 1));
    }
    void AddEntry(const char16_t* header, const char16_t* text) {
        const NewsEntry entry = {header, text, m_count == 0};
        CtlFrameListAddItem(m_list, 0, m_count++, UiCtlInstance<CNewsEntry>, &entry);
    }

    HFrame m_list = 0;
    u32 m_count = 0;
};

}  // namespace

// Reads a list of flag names. Returns false if one of them is unknown.
bool MotdParseFlags(const char16_t* text, u32* flags) {
    static const TokenTable flagNames = [] {
        TokenTable table;
        table.Init(FLAG_NAMES);
        return table;
    }();
    *flags = 0;
    char16_t word[256];
    while (StrTokenW(&text, word, std::size(word), u" \t\"")) {
        const char16_t* cursor = word;
        s32 bit;
        if (!flagNames.MatchPrefix(&cursor, &bit)) {
            LogPrintfW(LOG_ERROR, u"Unknown flag token '%s' in MotD file", word);
            return false;
        }
        *flags |= u32(bit);
    }
    return true;
}

// A player has to have all `exact` flags, and one of the `partial` flags if there are any.
bool MotdFlagMatches(u32 mask, u32 exact, u32 partial) {
    return (mask & exact) == exact && (!partial || mask & partial);
}

const MotdEvent* MotdFindEvent(u32 row, u32 seconds) {
    ASSERT(row < std::size(EVENTS));
    const auto& event = EVENTS[row];
    OsCalendarTime date;
    OsTimeSplitFileTime(date, TimeSecondsToFileTime(seconds));
    // Only looks for an event that has begun this year. For the end of last year's event, there is another row.
    const bool endsNextYear = event.until.month < event.from.month;
    const u32 endYear = endsNextYear ? date.year + 1 : date.year;
    const u32 from = GetSeconds(date.year, event.from), until = GetSeconds(endYear, event.until);
    const bool isRunning = from < seconds && seconds < until;
    return isRunning ? &event.texts : nullptr;
}

intptr_t ActMotdProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {16, 16, 16, 16};
        return 0;
    }
    return UiCtlInstance<CNews>(msg, a, b);
}
