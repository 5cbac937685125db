/*
 * Lets the player type a name and checks it against the rules for its type and script after each
 * change. The script list picks the rules: UpdateRules shows those that apply, then ValidateName
 * checks the text, marks bad characters and updates the summary and each rule's line. The owner is
 * notified after that, so it can ask for the text or its validity at once. The lines for the rules
 * are small controls of their own, which UiConditionSet updates.
 */
#include "Ui/Controls/UiNameCreator.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// One line with an icon and a text. Only Set changes its state; the icon is redrawn from m_isMet
// when the content is built again.
class CCondition : public CUiPage {
public:
    void OnCreate(FrameArg) override { AddText(CHILD_TEXT, nullptr, CTL_TEXT_MIDDLE); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // The icon is centred vertically: with a height of 30, it reaches from 5 to 25. Its 32 x
        // 32 cell is at x 32 of the texture, and at y 0 if the condition is met or 32 if not.
        const f32 middle = content.height / 2;
        if (UiIsBuilding(content, 0))
            FrameAddTextureQuad(frame, {0, middle - ICON_SIZE / 2, ICON_SIZE, middle + ICON_SIZE / 2},
                                FileIdToName(UI_FILE_CONDITION_ICONS), {64, 64}, {32, m_isMet ? 0.f : 32.f}, {32, 32},
                                UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void Set(bool isMet, const char16_t* text) {
        m_isMet = isMet;
        FrameInvalidate(frame);
        CtlTextSetText(Child(CHILD_TEXT), text);
    }

private:
    static constexpr u32 CHILD_TEXT = 1;
    static constexpr f32 ICON_SIZE = 20;
    bool m_isMet = false;

    void Arrange(UiPlacer& placer) override {
        // The text starts 26 units from the left, behind the icon, and the row is at least as high
        // as the icon.
        placer.AddGap(MARGINS_LEFT, ICON_SIZE + 6);
        placer.Place(Child(CHILD_TEXT), UiPlacer::ROW, {MARGINS_HEIGHT_MIN, 0, ICON_SIZE});
    }
};

// The rules, in the order in which they are displayed. For each script, `texts` has the id of the string for names that
// break the rule. The string with the next id is for names that follow it.
struct Rule {
    // Tested against both the rules in force and the failed ones.
    u32 mask;
    u32 texts[GM_SCRIPT_COUNT];
};
// A rule's index here is also its child's distance from FIRST_RULE, so the order can change
// without other edits.
constexpr Rule RULES[] = {
    {GM_RULE_TOO_LONG, {1179, 1179, 1179, 1179, 1179}},
    {GM_RULE_TOO_SHORT, {1181, 1181, 1181, 1181, 1181}},
    {GM_RULE_OUTER_BLANKS, {18430, 1185, 1191, 1187, 1189}},
    {GM_RULE_BLANKS_IN_A_ROW, {1191, 1191, 1191, 1191, 1191}},
    {GM_RULE_SERVER, {1205, 1205, 1205, 1205, 1205}},
    {GM_RULE_CHARACTERS, {1193, 1195, 1197, 1199, 1201}},
};

class CNameCreator : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNameCreator::OnFocus>(FRAME_MSG_FOCUS), On<&CNameCreator::GetText>(UI_NAME_GET_TEXT),
            On<&CNameCreator::GetLength>(UI_NAME_GET_LENGTH), On<&CNameCreator::IsValid>(UI_NAME_IS_VALID),
        };
    }

    // The list of scripts is only visible if the player's region has more than one.
    void OnCreate(FrameArg param) override {
        constexpr u32 textScript = 1165, textFirstScript = 1166;
        m_type = param.U32();
        ASSERT(m_type <= GM_NAME_GUILD_TAG);
        HFrame list = FrameCreate(frame, SIZES, CHILD_SCRIPT, UiDropListProc);
        AddEdit(CHILD_EDIT, UI_NAME_CAPACITY, SIZES | CTL_EDIT_INPUT_METHODS);
        AddText(CHILD_NOTE, nullptr);
        AddText(CHILD_LABEL, TextEncodeId(textScript));
        FrameCreate(frame, SIZES, CHILD_SUMMARY, CtlTextMlProc);
        for (u32 i = 0; i < std::size(RULES); ++i)
            FrameCreate(frame, SIZES, FIRST_RULE + i, UiConditionProc);

        // Each item carries its script as its value, so GetScript returns the script and not the
        // position in the list.
        const auto scripts = NameGetScripts(m_type, GcGetLoginRegion());
        for (u32 script : scripts)
            CtlDropListAddItem(list, TextEncodeId(textFirstScript + script), script);
        // Something must be selected before UpdateRules, which reads the script from the list.
        Send(CHILD_SCRIPT, CTL_DROP_LIST_SELECT, 0);
        FrameShow(list, scripts.size() > 1);
        FrameShow(Child(CHILD_LABEL), scripts.size() > 1);
        // UpdateRules only picks the visible rules; ValidateName fills in their texts, so it has
        // to follow.
        UpdateRules();
        ValidateName();
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        // A new script changes the rules, and the name has to be checked again. A new text needs
        // only the check. Other notifications end here, and the parent doesn't hear of them.
        if (notify.Is(CHILD_SCRIPT, CTL_DROP_LIST_NOTIFY_CHOSEN))
            UpdateRules();
        else if (!notify.Is(CHILD_EDIT, CTL_EDIT_NOTIFY_CHANGED))
            return;
        ValidateName();
        FrameNotifyParent(frame, UI_NAME_NOTIFY_CHANGED);
    }

    void OnFocus(bool hasFocus) {
        if (hasFocus)
            FrameSetFocus(Child(CHILD_EDIT));
    }
    void GetText(u32 capacity, char16_t* text) { CtlEditGetText(Child(CHILD_EDIT), capacity, text); }
    intptr_t GetLength(FrameArg, FrameArg b) { return Send(CHILD_EDIT, CTL_EDIT_GET_LENGTH, {}, b); }
    intptr_t IsValid(FrameArg, FrameArg b) { return CtlAnswer(b, m_isValid); }

private:
    // FIRST_RULE stays last: the six rules take the ids 5 to 10.
    enum : u32 { CHILD_SCRIPT, CHILD_EDIT, CHILD_NOTE, CHILD_LABEL, CHILD_SUMMARY, FIRST_RULE };
    u32 m_type = 0;
    bool m_isValid = false;

    u32 GetScript() const { return u32(CtlDropListGetValue(Child(CHILD_SCRIPT))); }

    // Shows the rules for the selected script.
    void UpdateRules() {
        constexpr u32 textFirstNote = 1174;
        const u32 script = GetScript(), rules = NameGetRuleSet(m_type, script);
        for (u32 i = 0; i < std::size(RULES); ++i)
            FrameShow(Child(FIRST_RULE + i), rules & RULES[i].mask);
        const bool hasNote = m_type != GM_NAME_GUILD_TAG && script != GM_SCRIPT_CHINESE;
        FrameShow(Child(CHILD_NOTE), hasNote);
        if (hasNote)
            CtlTextSetText(Child(CHILD_NOTE), TextEncodeId(textFirstNote + script));
        // Arrange leaves out hidden children, so a change of visibility needs a new layout.
        Rearrange();
    }

    // Checks the name, and shows the result next to the invalid characters, as a summary and for each rule.
    void ValidateName() {
        constexpr u32 maxLength = 33;
        const std::u16string name = CtlEditGetText(Child(CHILD_EDIT));
        // Receives the name with a `#` in place of each invalid character.
        char16_t marked[maxLength + 1];
        // Only the first 33 characters are checked, as marked has room for these and a null.
        const GmNameVerdict verdict =
            NameValidate(m_type, marked, name.substr(0, maxLength).c_str(), maxLength + 1, GetScript());
        m_isValid = !verdict.failedRules;
        // Gets the length of the whole name, not of the checked part: of 40 characters, the last 7
        // keep their initial mark.
        MarkInvalidCharacters(name.size(), marked);
        ShowSummary(verdict);
        for (u32 i = 0; i < std::size(RULES); ++i)
            ShowRule(i, !(verdict.failedRules & RULES[i].mask));
    }

    void MarkInvalidCharacters(size_t length, const char16_t* marked) {
        std::vector<u32> marks(length, 1);        // characters beyond the maximum length are invalid, too
        for (size_t i = 0; i < length && marked[i]; ++i)
            marks[i] = marked[i] == '#';
        // Only points to marks, which must exist until Send returns.
        const CtlEditMarks editMarks = {u32(marks.size()), marks.data()};
        Send(CHILD_EDIT, CTL_EDIT_SET_MARKS, &editMarks);
    }

    void ShowSummary(const GmNameVerdict& verdict) {
        enum : u32 { TEXT_BROKEN_RULES = 1171, TEXT_VALID = 1172, TEXT_TOO_LONG = 1173 };
        // Being too long takes precedence over the general text about broken rules.
        u32 text = TEXT_VALID;
        if (verdict.failedRules & GM_RULE_TOO_LONG)
            text = TEXT_TOO_LONG;
        else if (verdict.count)
            text = TEXT_BROKEN_RULES;
        CtlTextMlSetText(Child(CHILD_SUMMARY), TextEncodeIdArgs(text, {{TextNum1, verdict.count}}));
    }

    // Returns the id of a rule's text. The rule about the allowed characters has a special text for Asian guild tags.
    u32 GetRuleText(const Rule& rule, bool isMet) const {
        constexpr u32 textTagCharacters = 1203;
        const u32 script = GetScript();
        const bool isAsianGuildTag = script == GM_SCRIPT_LATIN_IN_ASIA && m_type == GM_NAME_GUILD_TAG;
        // For example, GM_RULE_OUTER_BLANKS with script 2 gives 1191 if broken and 1192 if met.
        u32 text = rule.texts[script];
        if (rule.mask == GM_RULE_CHARACTERS && isAsianGuildTag)
            text = textTagCharacters;
        return isMet ? text + 1 : text;               // the next string is for names that follow the rule
    }
    void ShowRule(u32 index, bool isMet) {
        const Rule& rule = RULES[index];
        const GmNameLimits limits = NameGetLengthLimits(m_type, GetScript());
        // The text of GM_RULE_TOO_LONG gets the maximum, that of the other rules the minimum.
        const u32 limit = rule.mask == GM_RULE_TOO_LONG ? limits.maximum : limits.minimum;
        const char16_t* text = TextEncodeIdArgs(GetRuleText(rule, isMet), {{TextNum1, limit}});
        UiConditionSet(Child(FIRST_RULE + index), isMet, text);
    }

    // Everything is in one column: the script, the name, and below them the summary and the rules.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 editWidth = 250;
        const f32 lineHeight = FontHeight();
        const auto addBelow = [&](f32 gap, u32 id) {
            // A hidden child takes no space, and its gap is left out, too.
            if (!FrameIsShown(Child(id)))
                return;
            placer.AddGap(MARGINS_TOP, gap);
            placer.Place(Child(id), UiPlacer::STACK);
        };
        // The label and the list are shown or hidden together, so one test is enough for both.
        if (FrameIsShown(Child(CHILD_LABEL))) {
            placer.Place(Child(CHILD_LABEL), UiPlacer::STACK);
            placer.Place(Child(CHILD_SCRIPT), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, lineHeight / 4);
        }
        placer.Place(Child(CHILD_EDIT), UiPlacer::STACK, {MARGINS_WIDTH_EXACT, editWidth});
        addBelow(lineHeight / 2, CHILD_SUMMARY);
        addBelow(lineHeight, CHILD_NOTE);
        for (u32 i = 0; i < std::size(RULES); ++i)
            addBelow(lineHeight / 2, FIRST_RULE + i);
    }
};

}  // namespace

intptr_t UiNameCreatorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CNameCreator>(msg, a, b);
}

std::u16string UiNameCreatorGetText(HFrame entry) {
    char16_t name[64];
    FrameSendMessage(entry, UI_NAME_GET_TEXT, std::size(name), name);
    return name;
}

intptr_t UiConditionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCondition>(msg, a, b); }

// The frame must have been created with UiConditionProc, because its instance is used as a
// CCondition.
void UiConditionSet(HFrame condition, bool isMet, const char16_t* encoded) {
    UiCall(condition, &CCondition::Set, isMet, encoded);
}
