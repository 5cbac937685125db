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
    TEXT_COMMA = 9, TEXT_PROFESSIONS = 767, TEXT_RANK_OF = 47348, TEXT_BAD_CODE, TEXT_FAILED, TEXT_NO_FILE,
    TEXT_CODE = 59953,
};

// Returns the version of a skill that is used on this map, including the variant that only some maps have.
u32 GetShownSkill(u32 skill) {
    constexpr u32 singleMap = 796, firstMap = 823, lastMap = 836;
    const u32 map = MsCliGetMapId();
    const bool mapHasVariant = GmSkMapShowsVariants() && (map == singleMap || (map >= firstMap && map <= lastMap));
    skill = GmSkGetShown(skill);
    return mapHasVariant && skill == SKILL_WITH_MAP_VARIANT ? SKILL_MAP_VARIANT : skill;
}

// Lists the attributes by rank, the lowest first. Those with the same rank are in the reverse of the template's order.
// Returns null if there are none.
const char16_t* ListAttributes(const SkillTemplate& source) {
    std::vector<u32> order(source.attributeCount);
    std::iota(order.rbegin(), order.rend(), 0);
    std::ranges::stable_sort(order, {}, [&](u32 i) { return source.ranks[i]; });
    const char16_t* text = nullptr;
    for (u32 i : order) {
        const char16_t* attribute = TextEncodeIdArgs(
            TEXT_RANK_OF,
            {{TextNum1, source.ranks[i]}, {TextCoded1, TextEncodeId(ConstAttribGetName(source.attributes[i]))}});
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

const char16_t* GetProfessionText(bool isWarning, u32 profession) {
    return isWarning ? TemplatesWrapWarning(GmSkProfessionText(profession)) : GmSkProfessionText(profession);
}

class Summary : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiStyleText(AddText(TITLE, nullptr, SIZES | FRAME_STYLE_HIDDEN), UI_FONT_LABEL, UI_COLOR_LABEL);
        for (u32 line : {PROFESSIONS, ATTRIBUTES, NOTICE})
            UiIgnoreMouse(FrameCreate(frame, SIZES | FRAME_STYLE_HIDDEN, line, CtlTextMlProc));
        if (HasStyle(SUMMARY_CODE_BUTTON))
            AddButton(CODE, TEXT_CODE, SIZES | FRAME_STYLE_HIDDEN);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CODE || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        TArray<char16_t> title;
        CtlTextGetLiteral(Child(TITLE), title);
        const std::u16string code = TemplatesEncode(m_shown);
        const TemplateCodeMsg open = {0, m_shown.kind, code.c_str(), title.Data()};
        FrameBroadcastMessage(UI_MSG_TEMPLATE_CODE_OPEN, &open);
    }

    void SetTitle(FrameArg coded) { SetLine(TITLE, coded.Ptr<char16_t>()); }
    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowProfessions();
    }
    void ShowTemplate(FrameArg a) {
        m_id = 0;
        Show(a.Ref<AnyTemplate>());
    }
    void OnTemplateChanged(u32 id) {
        if (id == m_id)
            ShowStored(id);
    }

private:
    enum : u32 { TITLE, PROFESSIONS, ATTRIBUTES, NOTICE, CODE, FIRST_ICON };
    // The icons are in columns, with an item above its upgrades.
    static constexpr u32 ROWS = 1 + EquipmentTemplate::MAX_UPGRADES;
    static constexpr u32 IconId(u32 column, u32 row) { return FIRST_ICON + column * ROWS + row; }

    // Places the icons, unless the page is only measured. Returns the size of all icons together.
    FrameSize PlaceIcons(const UiPlacer& placer, FrameSize icon) const {
        FrameSize totalSize;
        for (u32 column = 0; Child(IconId(column, 0)); ++column) {
            for (u32 row = 0; row < ROWS && Child(IconId(column, row)); ++row) {
                totalSize = {f32(column + 1) * icon.width, std::max(totalSize.height, f32(row + 1) * icon.height)};
                if (!placer.isMeasuring)
                    FrameSetRect(Child(IconId(column, row)),
                                 {f32(column) * icon.width, placer.remaining.top - f32(row + 1) * icon.height}, icon);
            }
        }
        return totalSize;
    }

    // The texts are above the icons. In a tooltip about skills, the icons determine the width.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 2, tipIconSize = 32, maxIconSize = 48, equipmentTipWidth = 400;
        const bool isTip = HasStyle(SUMMARY_IN_TOOLTIP), isSkills = m_shown.kind == TEMPLATE_SKILLS;
        const f32 iconSize = isTip ? tipIconSize : std::min(placer.remaining.Width() / SKILLBAR_SLOTS, maxIconSize);
        const FrameSize icon = isSkills ? FrameSize{iconSize, iconSize} : FrameSize{29.25f, 36};
        if (isTip) {
            placer.totalSize.width =
                std::min(placer.remaining.Width(), isSkills ? SKILLBAR_SLOTS * iconSize : equipmentTipWidth);
            placer.remaining.right = placer.totalSize.width;
        }
        for (u32 line : {TITLE, PROFESSIONS, ATTRIBUTES, NOTICE})
            if (placer.Place(Child(line), UiPlacer::STACK).height)
                placer.AddGap(MARGINS_TOP, gap);
        const FrameSize iconsSize = PlaceIcons(placer, icon);
        placer.totalSize.width = std::max(placer.totalSize.width, iconsSize.width);
        placer.AddGap(MARGINS_TOP, iconsSize.height);
        if (Child(CODE) && FrameIsShown(Child(CODE))) {
            placer.AddGap(MARGINS_TOP, FontHeight() / 2);
            placer.Place(Child(CODE), UiPlacer::STACK);
        }
    }

    void SetLine(u32 line, const char16_t* coded) {
        FrameShow(Child(line), coded);
        if (coded)
            Send(line, line == TITLE ? u32(CTL_TEXT_SET) : CTL_TEXT_ML_SET, coded);
        Rearrange();
    }
    void ShowStored(u32 id) {
        m_id = AcctCliTemplateExists(id) ? id : 0;
        AnyTemplate stored;
        const u32 result = m_id ? TemplatesLoad(m_id, stored) : u32(TEMPLATE_OK);
        Show(stored);
        SetLine(TITLE, m_id ? TextEncodePlain(AcctCliTemplateGetName(m_id)) : nullptr);
        if (result != TEMPLATE_OK)
            SetLine(NOTICE, TextEncodeId(GetErrorText(result)));
    }
    void Show(const AnyTemplate& shown) {
        SetLine(NOTICE, nullptr);
        if (m_shown == shown)
            return;
        m_shown = shown;
        for (u32 id = FIRST_ICON; id < IconId(SKILLBAR_SLOTS, 0); ++id)
            Close(id);
        if (Child(CODE))
            FrameShow(Child(CODE), shown.kind != TEMPLATE_INVALID);
        ShowProfessions();
        SetLine(ATTRIBUTES, ListAttributes(shown.skills));
        if (shown.kind == TEMPLATE_SKILLS)
            ShowSkills(shown.skills);
        else
            ShowEquipment(shown.equipment);
    }
    // The tooltips describe the skills at the ranks of the template.
    void ShowSkills(const SkillTemplate& source) {
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            const u32 skill = GetShownSkill(source.skills[slot]);
            const auto attributes = std::span(source.attributes).first(source.attributeCount);
            const auto attribute = std::ranges::find(attributes, ConstSkillGet(skill).attribute);
            const u32 rank = attribute == attributes.end() ? 0 : source.ranks[attribute - attributes.begin()];
            const HFrame icon = FrameCreate(frame, 0, IconId(slot, 0), GmCtlSkImageProc);
            FrameSendMessage(icon, SK_IMAGE_SET_SKILL, skill);
            if (!HasStyle(SUMMARY_IN_TOOLTIP))
                GmTipSkillSet(icon, {.skill = skill, .mode = SKILL_TIP_GIVEN_RANK, .rank = rank});
        }
    }
    // Adds a column of icons for each weapon and piece of armour.
    void ShowEquipment(const EquipmentTemplate& source) {
        u32 column = 0;
        for (const EquipmentTemplate::Item& item : std::span(source.items).first(source.itemCount)) {
            if (!item.item || item.slot >= EQUIP_COSTUME)
                continue;
            const auto addIcon = [&](u32 row, const ItemImageCreateRecord& image) {
                FrameCreate(frame, 0, IconId(column, row), GmCtlItemImageProc, &image);
            };
            addIcon(0, {0, item.color, item.item, ITEM_IMAGE_OF_PVP_ITEM});
            for (u32 i = 0; i < item.upgradeCount; ++i)
                addIcon(1 + i, {0, 0, item.upgrades[i], ITEM_IMAGE_OF_PVP_UPGRADE});
            ++column;
        }
    }
    // Shows the professions of a skill template, or the profession that the armour in an equipment template is for.
    void ShowProfessions() {
        constexpr u32 secondaryProblems =
            TEMPLATE_PROBLEM_SECONDARY | TEMPLATE_PROBLEM_CAMPAIGN | TEMPLATE_PROBLEM_CAMPAIGN_PVP;
        const bool isSkills = m_shown.kind == TEMPLATE_SKILLS;
        if (m_shown.kind == TEMPLATE_INVALID)
            return SetLine(PROFESSIONS, nullptr);
        // Without an agent, equipment is checked for the player's character.
        const u32 agent = m_agent || isSkills ? m_agent : CharCliGetOwnAgentId();
        const TemplateVerdict verdict = TemplatesCheck(agent, m_shown);
        const u32 primary = isSkills ? u32(m_shown.skills.primary) : verdict.primary;
        if (!isSkills && (!primary || primary == PROFESSION_UNKNOWN))
            return SetLine(PROFESSIONS, nullptr);
        const char16_t* text = primary ? GetProfessionText(verdict.problems & TEMPLATE_PROBLEM_PROFESSION, primary)
                                       : TextEncodeId(TEMPLATE_TEXT_NONE);
        if (AcctTemplateUsesSecondary(m_shown.skills)) {
            const char16_t* secondary =
                GetProfessionText(verdict.problems & secondaryProblems, u32(m_shown.skills.secondary));
            text = TextEncodeIdArgs(TEXT_PROFESSIONS, {{TextCoded1, text}, {TextCoded2, secondary}});
        }
        SetLine(PROFESSIONS, text);
    }

    AnyTemplate m_shown;
    u32 m_id = 0, m_agent = 0;

public:
    static constexpr UiMessage<Summary> MESSAGES[] = {
        {SUMMARY_SET_TITLE, &Summary::SetTitle},
        {SUMMARY_SET_AGENT, &Summary::SetAgent},
        {SUMMARY_SHOW, &Summary::ShowTemplate},
        {SUMMARY_SHOW_STORED, &Summary::ShowStored},
        {UI_MSG_TEMPLATE_CHANGED, &Summary::OnTemplateChanged},
        {UI_MSG_PROFESSIONS_CHANGED, &Summary::ShowProfessions},
    };
};

}  // namespace

intptr_t TemplatesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Summary>(msg, a, b); }

intptr_t TemplatesTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        UiTipInstallProc(a);
    } else if (msg.message == FRAME_MSG_CREATE) {
        const auto& tip = a.Ref<FrameArg>().Ref<TemplateTip>();
        const HFrame summary =
            FrameCreate(msg.frame, UI_STYLE_RESIZE_PARENT | u32(FRAME_STYLE_FILL) | SUMMARY_IN_TOOLTIP, 0,
                        TemplatesSummaryProc);
        FrameSendMessage(UiIgnoreMouse(summary), SUMMARY_SET_AGENT, tip.agent);
        FrameSendMessage(summary, SUMMARY_SHOW_STORED, tip.id);
    } else if (msg.message == FRAME_MSG_MEASURE) {
        UiCtlMeasureChild(msg.frame, 0, a.Ref<FrameMeasureMsg>());
    }
    return FrameDefaultProc(msg, a, b);
}
