#include "Ui/Game/Agent/GmNpc.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GdCli.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

enum : u32 {
    ICON_PLAIN = 11,
    ICON_BOTTOM_ROW = 12,
    ICON_SKILL = 27,
    ICON_WEB_PAGE = 28
};                                                  // values of NpcAnswerMsg::icon
constexpr u32 ANSWER_CLOSES = 128;
constexpr u32 NOTIFY_ANSWER = 6;                    // a: NpcAnswerMsg, without its text
constexpr u32 MAX_ANSWERS = 256;

// Returns the icon for a type of answer (NpcAnswerMsg::icon). The buttons at the bottom of the window have no icon, and
// answers about a skill show the skill's own image.
std::optional<UiSheetCell> FindIcon(u32 type) {
    struct TypeIcon { u32 type; UiSheetCell icon; };
    constexpr UiSheet large = {GM_FILE_ANSWER_ICONS, {256, 128}, {32, 32}},
                      small = {GM_FILE_ANSWER_MARKS, {128, 64}, {16, 16}};
    // Each icon is followed by the one for the highlighted answer.
    static constexpr TypeIcon icons[] = {
        {0, {large, 20}}, {1, {large, 12}}, {2, {large, 14}}, {3, {large, 2}}, {4, {large, 16}},
        {5, {large, 8}}, {6, {large, 10}}, {7, {large, 6}}, {8, {large, 22}}, {9, {large, 18}},
        {10, {large, 24}}, {ICON_PLAIN, {small, 0}}, {13, {small, 10}}, {14, {small, 12}}, {15, {small, 2}},
        {16, {large, 0}}, {17, {large, 2}}, {18, {small, 4}}, {19, {small, 20}}, {20, {small, 18}},
        {21, {small, 6}}, {22, {small, 8}}, {23, {large, 4}}, {24, {small, 10}}, {25, {small, 12}},
        {26, {small, 14}}, {ICON_WEB_PAGE, {small, 16}},
    };
    const auto found = std::ranges::find(icons, type, &TypeIcon::type);
    return found != std::end(icons) ? std::optional(found->icon) : std::nullopt;
}

// Returns the icon of an answer that is a link in the text. Only three of these answers have an icon of their own.
u32 GetLinkIcon(u32 answer) {
    switch (answer) {
    case 127: return 26;
    case ANSWER_CLOSES: return 15;
    case 130: return 21;
    }
    return ICON_PLAIN;
}

// The button of one answer. Create parameter: NpcAnswerMsg.
class CAnswer : public CUiPage {
public:
    // Next to the text is an icon: that of a skill, with a tooltip, or one for the type of answer.
    void OnCreate(FrameArg param) override {
        m_answer = param.Ref<const NpcAnswerMsg>();
        FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        AddMarkup(TEXT, m_answer.text);
        m_answer.text = nullptr;                    // it is only valid during this call
        const u32 skill = m_answer.skillOrPage;
        const bool hasSkill = m_answer.icon == ICON_SKILL && skill && skill < SKILL_COUNT;
        if (hasSkill)
            AddSkill(skill);
        else if (const std::optional<UiSheetCell> icon = FindIcon(m_answer.icon))
            AddIcon(ICON, *icon);
        ShowHighlight(false);
    }

    void OnMouseOver(bool isOver) override { ShowHighlight(isOver); }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft)
            SetPressed(true);
    }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && SetPressed(false) && mouse.inside)
            FrameNotifyParent(frame, NOTIFY_ANSWER, &m_answer);
    }

    void OnGetInsets(FrameRect& insets) override {
        insets = m_isPressed ? FrameRect{5, 3, 3, 5} : FrameRect{4, 4, 4, 4};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            FrameAddNineSlice(frame, content.frame,
                              FileIdToName(FrameIsMouseOver(frame) ? GM_FILE_ANSWER_HOVER : GM_FILE_ANSWER), {32, 32},
                              UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }

private:
    enum : u32 { TEXT, ICON, SKILL };

    void ShowHighlight(bool isHighlighted) const {
        enum : u32 { FONT = 3, FONT_HIGHLIGHTED = 5 };
        FrameSetFont(Child(TEXT), isHighlighted ? FONT_HIGHLIGHTED : FONT);
        Send(SKILL, SK_IMAGE_SET_HOVER, isHighlighted);
        if (Child(ICON)) {
            const u32 cell = FindIcon(m_answer.icon)->cell;
            Send(ICON, UI_CELL_SET, isHighlighted ? cell + 1 : cell);
        }
        FrameInvalidate(frame);
    }

    void AddSkill(u32 skill) {
        UiIgnoreMouse(Add(SKILL, GmCtlSkImageProc));
        Send(SKILL, SK_IMAGE_SET_SKILL, skill);
        GmTipSkillSet(frame, {skill});
        FrameSetTooltipPlacement(frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, {0, 0});
    }

    bool SetPressed(bool isPressed) {               // returns the previous state
        FrameInvalidateLayout(frame);
        return std::exchange(m_isPressed, isPressed);
    }

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(ICON), UiPlacer::ROW);
        placer.Place(Child(SKILL), UiPlacer::ROW, ExactSize(32, 32));
        placer.AddGap(MARGINS_LEFT, 4);
        placer.Place(Child(TEXT), ROW_REST);
    }

    NpcAnswerMsg m_answer = {};
    bool m_isPressed = false;
};

// The text, and below it the answers in this order: the first one from the server, the links in the text, and the other
// ones from the server.
class CBody : public CUiPage {
public:
    void OnCreate(FrameArg text) override {
        CtlTextMlSetColor(AddMarkup(TEXT, nullptr, CTL_TEXT_ML_REPORT_LINKS), UI_COLOR_TEXT);
        Send(TEXT, CTL_TEXT_ML_SET, text);
    }
    void AddAnswer(const NpcAnswerMsg& answer) {
        m_serverAnswers.push_back(Add(ANSWER, UiCtlInstance<CAnswer>, 0, &answer));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(ANSWER, NOTIFY_ANSWER))
            FrameNotifyParent(frame, NOTIFY_ANSWER, notify.a);
        else if (notify.Is(TEXT, CTL_TEXT_ML_NOTIFY_LINKS))
            CreateLinkAnswers(notify.a.Ref<const CtlTextMlLinks>());
    }

private:
    enum : u32 { TEXT, ANSWER };

    // Each link in the text also becomes an answer below it.
    void CreateLinkAnswers(const CtlTextMlLinks& textLinks) {
        for (HFrame answer : std::exchange(m_linkAnswers, {}))
            FrameDestroy(answer);
        for (const CtlTextMlLink& link : std::span(textLinks.links, std::min(textLinks.count, MAX_ANSWERS))) {
            const NpcAnswerMsg answer = {
                .icon = GetLinkIcon(link.id), .text = TextEncodePlain(link.text), .answer = link.id, .skillOrPage = 0};
            m_linkAnswers.push_back(Add(ANSWER, UiCtlInstance<CAnswer>, 0, &answer));
        }
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 250;
        placer.Place(Child(TEXT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        std::vector<HFrame> answers = m_serverAnswers;
        // The links come after the first answer from the server, if there is one.
        const auto linkPosition = answers.empty() ? answers.begin() : answers.begin() + 1;
        answers.insert(linkPosition, m_linkAnswers.begin(), m_linkAnswers.end());
        for (HFrame answer : answers) {
            placer.Place(answer, UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_EXACT, maxWidth});
            placer.AddGap(MARGINS_TOP, 4);
        }
    }

    std::vector<HFrame> m_serverAnswers, m_linkAnswers;
};

class CNpc : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNpc::AddAnswer>(UI_MSG_NPC_ANSWER), On<&CNpc::OnUrlAnswered>(UI_MSG_URL_DECLINED, UI_MSG_URL_OPENED),
        };
    }

    void OnCreate(FrameArg param) override {
        const auto& talk = param.Ref<const NpcTalkMsg>();
        m_isCharacter = talk.isCharacter;
        if (AgentViewIsLive(talk.agent))
            UiStyleText(AddText(NAME, m_isCharacter ? CharCliGetAgentName(talk.agent) : GdCliGetGadgetName(talk.agent)),
                        UI_FONT_HEADING);
        const CtlContent body = {0, UiCtlInstance<CBody>, talk.text};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &body);
    }

    void OnUrlAnswered() {
        if (m_answerAfterPage)
            SendAnswer(*m_answerAfterPage);
    }

    // If an answer opens a web page, it is sent after the player has decided whether to open the page.
    void OnChildNotify(const FrameNotify& notify) override {
        constexpr u32 lastPage = 51;
        if (notify.Is(BUTTON, CTL_BTN_NOTIFY_CLICK))
            return SendAnswer(FrameGetUserData(notify.frame).U32());
        if (!notify.Is(VIEW, NOTIFY_ANSWER))
            return;
        const NpcAnswerMsg chosen = notify.a.Ref<const NpcAnswerMsg>();
        const u32 page = chosen.skillOrPage;
        const bool opensPage = chosen.icon == ICON_WEB_PAGE && page && page <= lastPage;
        if (chosen.answer == ANSWER_CLOSES) {
            FrameClose(frame);
        } else if (opensPage) {
            m_answerAfterPage = chosen.answer;
            UiApiOpenUrl(page);
        } else {
            SendAnswer(chosen.answer);
        }
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 minWidth = 272, maxHeight = 350;
        f32 buttonsWidth = 0;
        for (HFrame button : m_buttons)
            buttonsWidth += std::max(FrameGetDesiredSize(button, {}).width, BUTTON_WIDTH);
        const f32 width = std::max(buttonsWidth, minWidth);
        CUiPage::OnMeasure({width, measure.height, measure.size});
        *measure.size = {width, std::min(measure.size->height, maxHeight)};
    }

private:
    enum : u32 { NAME, BUTTON, VIEW };
    static constexpr f32 BUTTON_WIDTH = 100;

    void AddAnswer(const NpcAnswerMsg& answer) {
        if (++m_answerCount > MAX_ANSWERS)
            return;
        if (answer.icon != ICON_BOTTOM_ROW)
            return UiCall(CtlViewGetContent(Child(VIEW)), &CBody::AddAnswer, answer);
        m_buttons.insert(m_buttons.begin(), Add(BUTTON, UiCtlBtnProc, CTL_BTN_BACKGROUND, answer.text));
        FrameSetUserData(m_buttons.front(), answer.answer);
    }

    // Only sends the first answer: if the server is slow, a second click could buy something twice. The server's reply
    // opens a new window.
    void SendAnswer(u32 answer) {
        if (m_isAnswered)
            return;
        // If the player's character is dead, nothing is sent, and the player can still answer later.
        m_isAnswered = m_isCharacter ? CharCliSendDialogAnswer(answer) : CharCliSendRequest89(answer);
    }

    void Arrange(UiPlacer& placer) override {
        if (placer.Place(Child(NAME), UiPlacer::STACK_WIDE).height > 0)
            placer.AddGap(MARGINS_TOP, FontHeight());
        // The buttons are in a row at the lower right.
        UiPlacer row = placer;
        f32 rowHeight = 0;
        for (HFrame button : m_buttons) {
            const FrameSize size = row.Place(button, MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_WIDTH,
                                             {MARGINS_WIDTH_MIN, BUTTON_WIDTH});
            rowHeight = std::max(rowHeight, size.height);
        }
        placer.AddGap(MARGINS_BOTTOM, rowHeight);
        placer.Place(Child(VIEW), FILL | MARGINS_TAKE_HEIGHT);
    }

    std::vector<HFrame> m_buttons;                  // from right to left
    std::optional<u32> m_answerAfterPage;           // sent after the player has decided whether to open a web page
    u32  m_answerCount = 0;
    bool m_isCharacter = true, m_isAnswered = false;
};

}  // namespace

intptr_t GmNpcProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNpc>(msg, a, b); }
