/*
 * Shows one cost or time of a skill as a number with an icon to its right, and answers which of
 * them a skill has. Callers find the kind for a column with SkStatGetKindInColumn, which relies on
 * SkStatExists, and then create the control with that skill and kind. The control formats the
 * value once, when it is created, and keeps only the icon's cell, so another skill or kind needs a
 * new control.
 */
#include "Ui/Game/Skill/GmCtlSkStat.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"

namespace {

constexpr UiSheet ICONS = {9131, {128, 32}, {16, 16}};
constexpr f32 ICON_SIZE = 16;
constexpr s32 MAINTAINED = 0x20000;                 // first scale of maintained skills, instead of a duration
enum : u32 { TEXT_UNKNOWN = 3, TEXT_NEGATIVE = 5, TEXT_PERCENT = 858 };

enum Cell : u32 {                                   // of ICONS
    CELL_UPKEEP = 0, CELL_ENERGY = 1, CELL_ACTIVATION = 2, CELL_RECHARGE = 3, CELL_ADRENALINE = 4, CELL_SACRIFICE = 7,
    CELL_UNKNOWN = 8, CELL_STRAIN = 10,
};
struct IconAndTip {
    Cell cell;
    u32  tip;                                       // text id
};
IconAndTip GetIconAndTip(SkStatKind kind) {
    switch (kind) {
    case SK_STAT_ADRENALINE: return {CELL_ADRENALINE, 905};
    case SK_STAT_ENERGY: return {CELL_ENERGY, 907};
    case SK_STAT_SACRIFICE: return {CELL_SACRIFICE, 73188};
    case SK_STAT_ACTIVATION: return {CELL_ACTIVATION, 910};
    case SK_STAT_RECHARGE: return {CELL_RECHARGE, 908};
    case SK_STAT_UPKEEP: return {CELL_UPKEEP, 909};
    // This kind has no tip text. OnCreate takes TEXT_UNKNOWN as a sign to leave out the tooltip.
    case SK_STAT_STRAIN: return {CELL_STRAIN, TEXT_UNKNOWN};
    default: return {CELL_UNKNOWN, TEXT_UNKNOWN};
    }
}

// Maintained skills last until their caster ends them. They have MAINTAINED instead of a duration.
bool IsMaintained(const SkillRecord& record) {
    const SkillScale& duration = record.scales[0];
    return duration.atRank0 == MAINTAINED;
}

const char16_t* FormatValue(const SkStat& stat) {
    const SkillRecord& record = ConstSkillGet(stat.skill);
    switch (stat.kind) {
    case SK_STAT_ADRENALINE: return TextEncodeNumber(SkStatGetAdrenalineStrikes(stat.skill));
    case SK_STAT_ENERGY: return TextEncodeNumber(u32(ConstSkillGetEnergy(record.energyCode)));
    case SK_STAT_SACRIFICE:
        return TextEncodeIdArgs(TEXT_PERCENT, {{TextEncoded1, TextEncodeNumber(record.sacrificePercent)}});
    case SK_STAT_ACTIVATION: return GmSkFormatTime(record.activationSeconds);
    case SK_STAT_RECHARGE: return TextEncodeNumber(record.rechargeSeconds);
    case SK_STAT_UPKEEP: return TextEncodeIdArgs(TEXT_NEGATIVE, {{TextNum1, 1}});       // the same for all skills
    case SK_STAT_STRAIN: return TextEncodeNumber(record.stat9);
    default: return TextEncodeId(TEXT_UNKNOWN);
    }
}

class Stat : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& stat = param.Ref<SkStat>();
        const IconAndTip iconAndTip = GetIconAndTip(stat.kind);
        m_cell = iconAndTip.cell;
        // The number is child 0, which Arrange places to the left of the icon.
        FrameSetFont(AddText(0, FormatValue(stat), CTL_TEXT_SINGLE_LINE | CTL_TEXT_RIGHT), UI_FONT_EMPHASIS);
        if (iconAndTip.tip != TEXT_UNKNOWN)
            UiTipSetText(frame, TextEncodeIdArgs(iconAndTip.tip, {{TextEncoded1, FormatValue(stat)}}));
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // Centres the icon vertically: in a height of 20, it goes from 2 to 18.
        const f32 bottom = (content.height - ICON_SIZE) / 2;
        if (UiIsBuilding(content, 0))
            ICONS.Draw(frame, {content.width - ICON_SIZE, bottom, content.width, bottom + ICON_SIZE}, m_cell, 0);
    }

private:
    void Arrange(UiPlacer& placer) override {
        // Reserves 17 units on the right, for the icon that OnContentBuilt draws and 1 unit of
        // space. Without this, the number would run into the icon.
        placer.AddGap(MARGINS_RIGHT, ICON_SIZE + 1);
        placer.Place(Child(0), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        // The icon isn't a child, so the placer doesn't know its height. This keeps the control
        // from being lower than the icon.
        placer.totalSize.height = std::max(placer.totalSize.height, ICON_SIZE);
    }

    u32 m_cell = 0;
};

}  // namespace

intptr_t GmCtlSkStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Stat>(msg, a, b); }

u32 SkStatGetAdrenalineStrikes(u32 skill) {
    constexpr u32 adrenalinePerStrike = 25;
    // Rounds up, because a started strike has to be completed: 80 gives 104 / 25 = 4, and so does
    // 100. 0 stays 0, and anything above it costs at least one strike, which agrees with the test
    // in SkStatExists.
    return (ConstSkillGet(skill).adrenaline + adrenalinePerStrike - 1) / adrenalinePerStrike;
}

bool SkStatExists(const SkStat& stat) {
    const SkillRecord& record = ConstSkillGet(stat.skill);
    switch (stat.kind) {
    case SK_STAT_ADRENALINE: return record.adrenaline;
    case SK_STAT_ENERGY: return ConstSkillGetEnergy(record.energyCode) > 0;
    case SK_STAT_SACRIFICE: return record.sacrificePercent;
    case SK_STAT_ACTIVATION: return record.activationSeconds != 0;
    // SKILL_RECHARGE_NEVER is a marker and not a time, so it must not reach FormatValue, which
    // would print it as a number.
    case SK_STAT_RECHARGE: return record.rechargeSeconds && record.rechargeSeconds != SKILL_RECHARGE_NEVER;
    case SK_STAT_UPKEEP: return IsMaintained(record);
    // Both are needed: a skill with a value but without the flag doesn't show it.
    case SK_STAT_STRAIN: return record.stat9 && record.flags & SKILL_SHOWS_STRAIN;
    default: return false;
    }
}

SkStatKind SkStatGetKindInColumn(u32 skill, u32 column) {
    // The possible costs and times of each column. The first one that the skill has is shown.
    constexpr SkStatKind kindsByColumn[SK_STAT_COLUMNS][3] = {{SK_STAT_UPKEEP, SK_STAT_SACRIFICE, SK_STAT_STRAIN},
                                                              {SK_STAT_ENERGY, SK_STAT_ADRENALINE},
                                                              {SK_STAT_ACTIVATION},
                                                              {SK_STAT_RECHARGE}};
    // The column must be less than SK_STAT_COLUMNS. Shorter rows are filled up with 0, which is
    // SK_STAT_NONE, and SkStatExists returns false for that. A maintained skill that also has a
    // sacrifice shows only its upkeep, because that comes first.
    for (SkStatKind kind : kindsByColumn[column])
        if (SkStatExists({skill, kind}))
            return kind;
    return SK_STAT_NONE;
}
