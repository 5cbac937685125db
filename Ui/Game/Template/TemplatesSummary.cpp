/*
 * Shows a skill or equipment template as lines of text above icons, in a window or a tooltip. The
 * template is either passed in or loaded by its id; both ways end in Show, which replaces the
 * lines and icons unless the template equals the previous one. A stored template is loaded again
 * when a message reports its change, and a change of agent or professions only updates the
 * profession line. The layout finds the icons by their child ids, so the code that creates them
 * must fill the columns without gaps.
 */
#include "Ui/Game/Template/TemplatesSummary.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCli.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

#include <numeric>

namespace {

enum : u32 {
    // The names after TEXT_RANK_OF count up from it: TEXT_BAD_CODE is 47349, TEXT_FAILED 47350 and
    // TEXT_NO_FILE 47351. A name inserted between them would shift the rest.
    TEXT_COMMA = 9, TEXT_PROFESSIONS = 767, TEXT_RANK_OF = 47348, TEXT_BAD_CODE, TEXT_FAILED, TEXT_NO_FILE,
    TEXT_CODE = 59953,
};

// Returns the version of a skill that is used on this map. Unlike GmSkGetShown, this function also knows
// SKILL_MAP_VARIANT, which is only used on some maps.
u32 GetShownSkill(u32 skill) {
    constexpr u32 singleMap = 796, firstMap = 823, lastMap = 836;
    const u32 map = MsCliGetMapId();
    // Can hold on map 796 and on maps 823 to 836, both ends included.
    const bool mapHasVariant = GmSkMapShowsVariants() && (map == singleMap || (map >= firstMap && map <= lastMap));
    // This replacement comes first, so the map's variant is chosen by its result and not by the
    // skill that was passed in.
    skill = GmSkGetShown(skill);
    return mapHasVariant && skill == SKILL_WITH_MAP_VARIANT ? SKILL_MAP_VARIANT : skill;
}

// Lists the attributes by rank, the lowest first. Those with the same rank are in the reverse of the template's order.
// Returns null if there are none.
const char16_t* ListAttributes(const SkillTemplate& source) {
    const auto getRank = [&](u32 index) { return source.ranks[index]; };
    std::vector<u32> order(source.attributeCount);          // indices in the template
    // With the ranks 12, 9 and 12, the order starts as 2, 1, 0 and is sorted to 1, 2, 0: the
    // second attribute, then the third, then the first.
    std::iota(order.rbegin(), order.rend(), 0);             // in reverse, which the sort keeps for equal ranks
    std::ranges::stable_sort(order, {}, getRank);
    // Stays null without attributes, and SetLine then hides the line.
    const char16_t* text = nullptr;
    for (u32 index : order) {
        const char16_t* name = TextEncodeId(ConstAttribGetName(source.attributes[index]));
        const char16_t* attribute = TextEncodeIdArgs(TEXT_RANK_OF, {{TextNum1, getRank(index)}, {TextEncoded1, name}});
        text = text ? TextConcat(TextAppendId(text, TEXT_COMMA), attribute) : attribute;
    }
    return text;
}

u32 GetErrorText(u32 result) {
    switch (result) {
    case TEMPLATE_BAD_CODE: return TEXT_BAD_CODE;
    case TEMPLATE_FILE_FAILED: return TEXT_NO_FILE;
    default: return TEXT_FAILED;
    }
}

// Callers pass masked problem bits as isWarning, and any set bit counts as true.
const char16_t* GetProfessionText(bool isWarning, u32 profession) {
    return isWarning ? TemplatesWrapWarning(GmSkProfessionText(profession)) : GmSkProfessionText(profession);
}

class Summary : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Summary::SetTitle>(SUMMARY_SET_TITLE), On<&Summary::SetAgent>(SUMMARY_SET_AGENT),
            On<&Summary::ShowTemplate>(SUMMARY_SHOW), On<&Summary::ShowStored>(SUMMARY_SHOW_STORED),
            On<&Summary::OnTemplateChanged>(UI_MSG_TEMPLATE_CHANGED),
            On<&Summary::ShowProfessions>(UI_MSG_PROFESSIONS_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        UiStyleText(AddText(TITLE, nullptr, FRAME_STYLE_HIDDEN), UI_FONT_LABEL, UI_COLOR_LABEL);
        // The lines stay hidden until SetLine gives them a text.
        for (u32 line : {PROFESSIONS, ATTRIBUTES, NOTICE})
            UiIgnoreMouse(FrameCreate(frame, SIZES | FRAME_STYLE_HIDDEN, line, CtlTextMlProc));
        if (HasStyle(SUMMARY_CODE_BUTTON))
            AddButton(CODE, TEXT_CODE, FRAME_STYLE_HIDDEN);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CODE, CTL_BTN_NOTIFY_CLICK))
            return;
        TArray<char16_t> title;
        CtlTextGetLiteral(Child(TITLE), title);
        // The code is made from the template on display, so this also works for one that isn't
        // stored. The message only holds pointers to the code and the title, which are gone when
        // this method returns.
        const std::u16string code = TemplatesEncode(m_shown);
        const TemplateCodeMsg open = {0, m_shown.kind, code.c_str(), title.Data()};
        NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, open);
    }

    void SetTitle(const char16_t* encoded) { SetLine(TITLE, encoded); }
    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowProfessions();
    }
    void ShowTemplate(const AnyTemplate& newTemplate) {
        // Drops the link to a stored template, or a later change of that one would replace what is
        // shown now.
        m_id = 0;
        Show(newTemplate);
    }
    void OnTemplateChanged(u32 id) {
        if (id == m_id)
            ShowStored(id);
    }

private:
    enum : u32 { TITLE, PROFESSIONS, ATTRIBUTES, NOTICE, CODE, FIRST_ICON };
    // The icons are in columns, with an item above its upgrades.
    static constexpr u32 ROWS = 1 + EquipmentTemplate::MAX_UPGRADES;
    // Each column has ROWS ids, used or not, so column 1 starts at FIRST_ICON + ROWS. A row number
    // of ROWS or more would run into the next column.
    static constexpr u32 IconId(u32 column, u32 row) { return FIRST_ICON + column * ROWS + row; }

    // Places the icons, unless the page is only measured. Each column begins at the top. Returns the size of all icons
    // together.
    FrameSize PlaceIcons(const UiPlacer& placer, FrameSize icon) const {
        FrameSize totalSize;
        // Stops at the first column without a top icon, so the columns after a gap wouldn't be
        // placed.
        for (u32 column = 0; Child(IconId(column, 0)); ++column) {
            totalSize.width = f32(column + 1) * icon.width;
            for (u32 row = 0; row < ROWS && Child(IconId(column, row)); ++row) {
                // The corner is the lower end of the icon, and y grows upwards: with icons 36 high
                // and the top at 200, row 0 is placed at 164 and row 1 at 128.
                const f32 heightToHere = f32(row + 1) * icon.height;
                totalSize.height = std::max(totalSize.height, heightToHere);
                const FramePoint corner = {f32(column) * icon.width, placer.remaining.top - heightToHere};
                if (!placer.isMeasuring)
                    FrameSetRect(Child(IconId(column, row)), corner, icon);
            }
        }
        return totalSize;
    }
    FrameSize GetIconSize(const UiPlacer& placer) const {
        constexpr f32 tipIconSize = 32, maxIconSize = 48;
        constexpr FrameSize equipmentIconSize = {29.25f, 36};
        if (m_shown.kind != TEMPLATE_SKILLS)
            return equipmentIconSize;
        if (HasStyle(SUMMARY_IN_TOOLTIP))
            return {tipIconSize, tipIconSize};
        // Divides the width among the slots: 30 per slot gives icons of 30, but 60 per slot gives
        // only 48.
        const f32 size = std::min(placer.remaining.Width() / SKILLBAR_SLOTS, maxIconSize);
        return {size, size};
    }
    // A tooltip about skills is as wide as their icons.
    void LimitTooltipWidth(UiPlacer& placer, FrameSize icon) const {
        constexpr f32 equipmentWidth = 400;
        const f32 maxWidth = m_shown.kind == TEMPLATE_SKILLS ? SKILLBAR_SLOTS * icon.width : equipmentWidth;
        // Has to happen before the lines are placed, so that they are laid out in the narrowed
        // space.
        const f32 width = std::min(placer.remaining.Width(), maxWidth);
        placer.totalSize.width = width;
        placer.remaining.right = width;
    }

    // The text is above the icons.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 2;
        const FrameSize icon = GetIconSize(placer);
        if (HasStyle(SUMMARY_IN_TOOLTIP))
            LimitTooltipWidth(placer, icon);
        // A gap only follows a line that takes up height, so an absent line leaves no hole.
        for (u32 line : {TITLE, PROFESSIONS, ATTRIBUTES, NOTICE})
            if (placer.Place(Child(line), UiPlacer::STACK).height)
                placer.AddGap(MARGINS_TOP, gap);
        const FrameSize iconsSize = PlaceIcons(placer, icon);
        placer.totalSize.width = std::max(placer.totalSize.width, iconsSize.width);
        // PlaceIcons doesn't move the placer, so the space of the icons is taken up here.
        // Otherwise the button would be placed over them.
        placer.AddGap(MARGINS_TOP, iconsSize.height);
        if (IsShown(CODE)) {
            placer.AddGap(MARGINS_TOP, FontHeight() / 2);
            placer.Place(Child(CODE), UiPlacer::STACK);
        }
    }

    // A null text hides the line. The title is a different control from the other lines, hence the
    // two messages. The page is arranged again in both cases, because what is below the line
    // moves.
    void SetLine(u32 line, const char16_t* encoded) {
        FrameShow(Child(line), encoded);
        if (encoded)
            Send(line, line == TITLE ? u32(CTL_TEXT_SET) : CTL_TEXT_ML_SET, encoded);
        Rearrange();
    }
    void ShowStored(u32 id) {
        AnyTemplate stored;
        // Covers id 0 as well as a template that no longer exists.
        if (!AcctCliTemplateExists(id)) {
            m_id = 0;
            Show(stored);                           // shows nothing
            SetLine(TITLE, nullptr);
            return;
        }
        // Set even if loading fails below, so that a later change of the template leads to another
        // attempt.
        m_id = id;
        const u32 result = TemplatesLoad(id, stored);
        Show(stored);
        SetLine(TITLE, TextEncodePlain(AcctCliTemplateGetName(id)));
        // Has to follow Show, which removes the notice.
        if (result != TEMPLATE_OK)
            SetLine(NOTICE, TextEncodeId(GetErrorText(result)));
    }
    void Show(const AnyTemplate& shown) {
        // Comes before the comparison, because an error from the previous template has to go even
        // if the contents are equal.
        SetLine(NOTICE, nullptr);
        if (m_shown == shown)
            return;
        // Set before the rest, because the profession line and the icon size are worked out from
        // m_shown.
        m_shown = shown;
        // Covers SKILLBAR_SLOTS columns with all their rows, whichever kind was shown. The old
        // icons have to go first, because the new ones use the same ids.
        for (u32 id = FIRST_ICON; id < IconId(SKILLBAR_SLOTS, 0); ++id)
            Close(id);
        // The button only exists with the style SUMMARY_CODE_BUTTON.
        if (Child(CODE))
            FrameShow(Child(CODE), shown.kind != TEMPLATE_INVALID);
        ShowProfessions();
        SetLine(ATTRIBUTES, ListAttributes(shown.skills));          // removes the line if it is about equipment
        if (shown.kind == TEMPLATE_SKILLS)
            ShowSkills(shown.skills);
        else
            ShowEquipment(shown.equipment);
    }
    // An attribute that the template doesn't list has rank 0.
    static u32 GetRank(const SkillTemplate& source, u32 attribute) {
        for (u32 i = 0; i < source.attributeCount; ++i)
            if (source.attributes[i] == attribute)
                return source.ranks[i];
        return 0;
    }
    // The tooltips describe the skills at the ranks of the template.
    void ShowSkills(const SkillTemplate& source) {
        // Each slot gets an icon, even an empty one, which keeps the columns free of gaps for
        // PlaceIcons.
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            const u32 skill = GetShownSkill(source.skills[slot]);
            // Looks up the attribute of the version that is shown, since the tooltip describes
            // that one.
            const u32 rank = GetRank(source, ConstSkillGet(skill).attribute);
            const HFrame icon = FrameCreate(frame, 0, IconId(slot, 0), GmCtlSkImageProc);
            FrameSendMessage(icon, SK_IMAGE_SET_SKILL, skill);
            if (!HasStyle(SUMMARY_IN_TOOLTIP))
                GmTipSkillSet(icon, {.skill = skill, .mode = SKILL_TIP_GIVEN_RANK, .rank = rank});
        }
    }
    // Adds a column for each weapon and piece of armour: the item at the top, and its upgrades below it.
    void ShowEquipment(const EquipmentTemplate& source) {
        // Only counts items that get icons. If the second of three items is skipped, the third
        // goes to column 1 and no gap is left.
        u32 column = 0;
        for (const EquipmentTemplate::Item& item : std::span(source.items).first(source.itemCount)) {
            if (!item.item || item.slot >= EQUIP_COSTUME)
                continue;
            AddItemIcon(IconId(column, 0),
                        {.variant = item.color, .item = item.item, .source = ITEM_IMAGE_OF_PVP_ITEM});
            // More than MAX_UPGRADES upgrades would take ids of the next column.
            for (u32 i = 0; i < item.upgradeCount; ++i)
                AddItemIcon(IconId(column, 1 + i), {.item = item.upgrades[i], .source = ITEM_IMAGE_OF_PVP_UPGRADE});
            ++column;
        }
    }
    void AddItemIcon(u32 id, const ItemImageCreateRecord& image) const {
        FrameCreate(frame, 0, id, GmCtlItemImageProc, &image);
    }

    void ShowProfessions() {
        switch (m_shown.kind) {
        case TEMPLATE_SKILLS: return SetLine(PROFESSIONS, FormatSkillProfessions());
        case TEMPLATE_EQUIPMENT: return SetLine(PROFESSIONS, FormatArmorProfession());
        default: return SetLine(PROFESSIONS, nullptr);
        }
    }
    // Returns the professions of a skill template. Those that the agent can't have are in a warning colour.
    const char16_t* FormatSkillProfessions() const {
        constexpr u32 secondaryProblems =
            TEMPLATE_PROBLEM_SECONDARY | TEMPLATE_PROBLEM_CAMPAIGN | TEMPLATE_PROBLEM_CAMPAIGN_PVP;
        const SkillTemplate& shown = m_shown.skills;
        // One check covers both professions: TEMPLATE_PROBLEM_PROFESSION marks the primary one,
        // and the three bits above mark the secondary one.
        const u32 problems = TemplatesCheck(m_agent, m_shown).problems;
        const char16_t* primary = TextEncodeId(TEMPLATE_TEXT_NONE);
        if (shown.primary)
            primary = GetProfessionText(problems & TEMPLATE_PROBLEM_PROFESSION, u32(shown.primary));
        if (!AcctTemplateUsesSecondary(shown))
            return primary;
        const char16_t* secondary = GetProfessionText(problems & secondaryProblems, u32(shown.secondary));
        return TextEncodeIdArgs(TEXT_PROFESSIONS, {{TextEncoded1, primary}, {TextEncoded2, secondary}});
    }
    // Returns the profession that the armour in an equipment template is for, or null if it is for any. Without an
    // agent, the template is checked for the player's character.
    const char16_t* FormatArmorProfession() const {
        const TemplateVerdict verdict = TemplatesCheck(m_agent ? m_agent : CharCliGetOwnAgentId(), m_shown);
        // 0 and PROFESSION_UNKNOWN both mean that there is no profession to name, and the null
        // hides the line.
        if (!verdict.primary || verdict.primary == PROFESSION_UNKNOWN)
            return nullptr;
        return GetProfessionText(verdict.problems & TEMPLATE_PROBLEM_PROFESSION, verdict.primary);
    }

    AnyTemplate m_shown;
    // m_id is 0 unless a stored template is shown.
    u32 m_id = 0, m_agent = 0;
};

}  // namespace

intptr_t TemplatesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Summary>(msg, a, b); }

intptr_t TemplatesTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        UiTipInstallProc(a);
    } else if (msg.message == FRAME_MSG_CREATE) {
        // The argument of the create message refers to another argument, which refers to the
        // tooltip's data, hence the two steps.
        const auto& tip = a.Ref<FrameArg>().Ref<TemplateTip>();
        const HFrame summary =
            FrameCreate(msg.frame, UI_STYLE_RESIZE_PARENT | u32(FRAME_STYLE_FILL) | SUMMARY_IN_TOOLTIP, 0,
                        TemplatesSummaryProc);
        // The agent is set first, so that the professions are already checked for it when the
        // template is shown.
        FrameSendMessage(UiIgnoreMouse(summary), SUMMARY_SET_AGENT, tip.agent);
        FrameSendMessage(summary, SUMMARY_SHOW_STORED, tip.id);
    } else if (msg.message == FRAME_MSG_MEASURE) {
        // The tooltip takes its size from the summary, its child 0.
        UiCtlMeasureChild(msg.frame, 0, a.Ref<FrameMeasureMsg>());
    }
    return FrameDefaultProc(msg, a, b);
}
