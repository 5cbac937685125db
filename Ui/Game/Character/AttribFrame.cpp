/*
 * Builds the character sheet of the player's own agent: a portrait, the name and professions, the
 * experience block and three tabbed pages. OnCreate makes all children once. After that, a
 * professions message rewrites just that one line, and a notification from the tabs records the
 * chosen page. That choice is kept outside the class, so it outlives the sheet and selects the
 * page the next time one is created.
 */
#include "Ui/Game/Character/AttribFrame.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Character/AttribPages.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

enum Page : u32 { PAGE_RECORD, PAGE_FACTIONS, PAGE_TITLES };
u32 s_lastPage = PAGE_FACTIONS;                     // restored when the sheet is opened again

class Sheet : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&Sheet::ShowProfessions>(UI_MSG_AGENT_PROFESSIONS)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 textFactions = 27539, textTitles = 27540, textRecord = 61659;
        const DollFocus focus = {DOLL_VIEW_BUST, true};
        const DollMouse mouse = {false, false, DOLL_VIEW_NONE};
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, STATS, AttribStatsProc);
        FrameCreate(frame, GM_AGENT_DOLL_FRAMED, DOLL, GmAgentDollProc);
        Send(DOLL, GM_AGENT_DOLL_SET_AGENT, CharCliGetOwnAgentId());
        Send(DOLL, GM_AGENT_DOLL_SET_POSE, &focus);
        Send(DOLL, GM_AGENT_DOLL_SET_MOUSE, &mouse);

        // Adding pages selects one of them, which changes s_lastPage.
        const u32 initialPage = s_lastPage;
        const HFrame tabs = FrameCreate(frame, 0, TABS, UiPageTabProc);
        const CtlContent record = {0, AttribRecordPageProc};
        CtlPageAdd(tabs, TextEncodeId(textFactions), 0, PAGE_FACTIONS, AttribFactionPageProc);
        CtlPageAdd(tabs, TextEncodeId(textTitles), 0, PAGE_TITLES, AttribTitlesPageProc);
        // This page is a scrolling view, so AttribRecordPageProc goes in as the view's content and
        // not as the page itself.
        CtlPageAdd(tabs, TextEncodeId(textRecord), CTL_VIEW_VERTICAL, PAGE_RECORD, UiViewProc, &record);
        // Undoes what adding the pages did to the variable, so it is right even if the selection
        // below reports no change.
        s_lastPage = initialPage;
        Send(TABS, CTL_PAGE_SELECT, initialPage);

        FrameSetFont(AddText(NAME, CharCliGetPlayerName(MsCliGetPlayerNumber()), CTL_TEXT_SINGLE_LINE),
                     UI_FONT_HEADING);
        FrameSetFont(AddText(PROFESSIONS, nullptr, CTL_TEXT_SINGLE_LINE), UI_FONT_LABEL);
        // The line was created without text, and the message only comes with a later change, so
        // fill it now.
        ShowProfessions();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(TABS, CTL_PAGE_NOTIFY_CHANGED))
            s_lastPage = notify.a.U32();
    }
    // Without a primary profession the text is null, even if there is a secondary one. With only a
    // primary, it is that name alone; with both, text 767 joins the two names.
    void ShowProfessions() {
        constexpr u32 textBoth = 767;
        const auto [primary, secondary] = AgentViewGetProfessions(CharCliGetOwnAgentId());
        const char16_t* text = primary ? GmSkProfessionText(primary) : nullptr;
        if (primary && secondary)
            text = TextEncodeIdArgs(textBoth, {{TextEncoded1, text}, {TextEncoded2, GmSkProfessionText(secondary)}});
        Send(PROFESSIONS, CTL_TEXT_SET, text);
    }

private:
    enum : u32 { STATS, DOLL, TABS, NAME, PROFESSIONS };

    // The portrait with the name and the professions next to it, then the experience, then the pages.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 dollSize = 52;
        // A copy, so that placing the portrait and the two lines uses up no space in `placer`
        // itself.
        UiPlacer head = placer;
        head.Place(Child(DOLL), MARGINS_TOP | MARGINS_LEFT | MARGINS_TAKE_WIDTH,
                   {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, dollSize, dollSize});
        head.AddGap(MARGINS_LEFT, 10);
        for (u32 line : {NAME, PROFESSIONS}) {
            head.AddGap(MARGINS_TOP, 6);
            head.Place(Child(line), UiPlacer::STACK);
        }
        // Skips the taller of the portrait and the text beside it. Two lines of height 15 take 2 *
        // (6 + 15) = 42, so the portrait decides and the gap is 52 + 2 = 54. Two of height 22 take
        // 56, and the gap is 58.
        placer.AddGap(MARGINS_TOP, std::max(dollSize, placer.remaining.top - head.remaining.top) + 2);
        placer.Place(Child(STATS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, 4);
        // Must come last, because the pages take all the space that is left.
        placer.Place(Child(TABS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

}  // namespace

intptr_t AttribFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Sheet>(msg, a, b); }
