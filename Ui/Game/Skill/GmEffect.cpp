#include "Ui/Game/Skill/GmEffect.h"
#include "Base/rtl/Log.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliBuff.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Skill/GmEffectIcon.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiPage.h"

namespace {

// Ids of the icons, which are sorted by group. Each of the first three has a group of its own, with the same number.
// The icon for an effect has an id derived from its skill, or from its buff if the agent maintains the effect.
enum : u32 { PROGRESS, MORALE, VALUE, FIRST_SKILL };
constexpr u32 FIRST_SKILL_GROUP = FIRST_SKILL;

// Returns the group by which a skill's icon is sorted. It depends on the type of the skill: harmful effects come first.
// Types that aren't listed here share a group after the others, and unknown types are last.
u32 GetSkillGroup(u32 skill) {
    constexpr u32 types[] = {SKILL_TYPE_AILMENT,  SKILL_TYPE_CURSE, SKILL_TYPE_RITUAL,
                             SKILL_TYPE_SPELL,    SKILL_TYPE_PLAIN, SKILL_TYPE_POSTURE,
                             SKILL_TYPE_READYING, SKILL_TYPE_RUNE,  SKILL_TYPE_BLESSING};
    constexpr u32 otherTypesGroup = FIRST_SKILL_GROUP + u32(std::size(types)), unknownTypesGroup = otherTypesGroup + 1;
    const u32 type = ConstSkillGet(skill).type;
    const bool isUnknown = !type || type > SKILL_TYPE_LAST;
    if (isUnknown) {
        LogPrintf(LOG_ERROR, "GmEffect::ActivateEffect() ERROR: Skill type %u could not be assigned to a sort group. "
                  "(Skill: %u) \n PLEASE REPORT THIS ERROR IN THE FORUMS!", type, skill);
        return unknownTypesGroup;
    }
    const auto listedType = std::ranges::find(types, type);
    if (listedType == std::end(types))
        return otherTypesGroup;
    return FIRST_SKILL_GROUP + u32(listedType - types);
}

class Monitor : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Monitor::SetAgent>(EFFECTS_SET_AGENT), On<&Monitor::SetIconSize>(EFFECTS_SET_ICON_SIZE),
            On<&Monitor::OnCounterChanged>(UI_MSG_AGENT_VALUE, UI_MSG_MORALE),
            On<&Monitor::OnBuffAdded>(UI_MSG_BUFF_ADDED), On<&Monitor::OnUpkeepAdded>(UI_MSG_UPKEEP_ADDED),
        };
    }

    void SetIconSize(const f32& size) {
        if (m_maxIconSize == size)
            return;
        m_maxIconSize = size;
        Rearrange();
    }
    void OnCounterChanged() {
        if (!ShowsUpkeep())
            AddCounters();
    }
    void OnBuffAdded(const TargetBuffMsg& added) {
        if (!ShowsUpkeep() && added.agent == m_agent)
            AddEffect(*added.buff);
    }
    void OnUpkeepAdded(const SourceBuffMsg& added) {
        if (ShowsUpkeep() && added.agent == m_agent)
            AddUpkeep(*added.buff);
    }

    void OnCreate(FrameArg) override { UiIgnoreMouse(frame); }
    // Called when an icon has nothing left to show, or when its effect has changed. A changed icon moves to the end of
    // its group.
    void OnChildNotify(const FrameNotify& notify) override {
        const auto icon = std::ranges::find(m_icons, notify.frame, &Icon::frame);
        if (icon == m_icons.end())
            return;
        if (notify.code == EFFECT_ICON_NOTIFY_EMPTY) {
            m_icons.erase(icon);
            FrameDestroy(notify.frame);
            Rearrange();
        } else if (notify.code == EFFECT_ICON_NOTIFY_CHANGED) {
            const auto next = icon + 1;
            const bool isLastOfGroup = next == m_icons.end() || next->group != icon->group;
            if (isLastOfGroup)
                return;
            const Icon changedIcon = *icon;
            m_icons.erase(icon);
            Activate(changedIcon);
        }
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        const FramePoint centre = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
        const Corner corner = {centre.x >= FrameGetScreenSize().width / 2, centre.y < FrameGetScreenSize().height / 2};
        if (m_corner != corner) {
            m_corner = corner;
            FrameInvalidateLayout(frame);
        }
    }

    // Places the icons in lines along the longer side. The first one is in the corner that is nearest to a corner of
    // the screen.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const Grid grid = GetGrid(size.Size());
        for (u32 i = 0; i < m_icons.size(); ++i) {
            FrameSetRect(m_icons[i].frame, GetIconPosition(i, grid, size), {grid.cell, grid.cell});
            PlaceTooltip(m_icons[i].frame, grid.isTall);
        }
    }
    // Unless the size is fixed, the icons fill the whole shorter side, and the frame is only as long as they need. If
    // there is only room for a single cell, the frame has the size of that cell.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        if (HasStyle(EFFECTS_FIXED_SIZE)) {
            *measure.size = measure.Available();
            return;
        }
        const Grid grid = GetGrid(measure.Available());
        const u32 iconCount = u32(m_icons.size());
        const u32 cellsOnShorterSide = std::min(grid.across, iconCount);
        u32 cellsOnLongerSide = 1;
        if (grid.along > 1)
            cellsOnLongerSide = (iconCount + grid.across - 1) / grid.across;        // rounded up
        const f32 longerSide = f32(cellsOnLongerSide) * grid.cell;
        const f32 shorterSide = f32(cellsOnShorterSide) * grid.cell;
        *measure.size = grid.isTall ? FrameSize{shorterSide, longerSide} : FrameSize{longerSide, shorterSide};
    }

private:
    struct Icon { HFrame frame; u32 group; };
    struct Corner {
        bool isRight = false, isBottom = false;
        bool operator==(const Corner&) const = default;
    };
    struct Grid {
        bool isTall;
        f32  cell;
        u32  along, across;                         // numbers of cells that fit along the longer and the shorter side
    };

    // The frame shows either the effects on the agent, or those that the agent maintains on others.
    bool ShowsUpkeep() const { return HasStyle(EFFECTS_UPKEEP); }

    // The icons form lines along the longer side. If there is only room for a single line, it has all icons, even those
    // that are then outside of the frame.
    FramePoint GetIconPosition(u32 index, const Grid& grid, const FrameClientSizeMsg& client) const {
        const bool hasSingleLine = grid.across <= 1;
        const u32 indexInLine = hasSingleLine ? index : index % grid.along;
        const u32 line = hasSingleLine ? 0 : index / grid.along;
        // The distance from the corner where the first icon is.
        Vec2 offset = Vec2{f32(indexInLine), f32(line)} * grid.cell;
        if (grid.isTall)
            std::swap(offset.x, offset.y);
        FramePoint position = {offset.x, offset.y};
        if (m_corner.isRight)
            position.x = client.width - grid.cell - offset.x;
        if (!m_corner.isBottom)
            position.y = client.height - grid.cell - offset.y;
        return position;
    }
    // Places the icon's tooltip beside a tall grid, and otherwise above or below it, on the side that is away from the
    // nearest corner of the screen.
    void PlaceTooltip(HFrame icon, bool isGridTall) const {
        u32 inwardX = FRAME_TIP_RIGHT, outwardX = FRAME_TIP_LEFT;
        if (m_corner.isRight)
            std::swap(inwardX, outwardX);
        u32 inwardY = FRAME_TIP_BOTTOM, outwardY = FRAME_TIP_TOP;
        if (m_corner.isBottom)
            std::swap(inwardY, outwardY);
        const u32 tooltipCorner = isGridTall ? outwardX | inwardY : inwardX | outwardY;
        FrameSetTooltipPlacement(icon, inwardX | inwardY, tooltipCorner, {});
    }

    Grid GetGrid(FrameSize size) const {
        const auto [shorter, longer] = std::minmax(size.width, size.height);
        const f32 cell = std::max(std::min(shorter, m_maxIconSize), 1.f);
        return {size.height > size.width, cell, u32(std::max(longer / cell, 1.f)), u32(std::max(shorter / cell, 1.f))};
    }
    void Rearrange() {
        FrameInvalidateLayout(frame);
        FrameUpdateSize(frame);
    }

    // Replaces all icons with those of another agent.
    void SetAgent(u32 agent) {
        if (m_agent == agent)
            return;
        m_agent = agent;
        m_icons.clear();
        FrameDestroyChildren(frame);
        Rearrange();
        if (ShowsUpkeep()) {
            for (u32 cursor = 0; const SourceBuff* buff = CharCliBuffNextSource(agent, cursor);)
                AddUpkeep(*buff);
        } else {
            AddCounters();
            for (u32 cursor = 0; const TargetBuff* buff = CharCliBuffNextTarget(agent, cursor);)
                AddEffect(*buff);
        }
    }
    void AddCounters() {
        if (m_agent && CharCliGetKeyedValue(m_agent))
            AddIcon(VALUE, VALUE, GmEffectValueProc);
        if (m_agent && GmEffectHasMoraleChange(m_agent))
            AddIcon(MORALE, MORALE, GmEffectMoraleProc);
    }
    void AddEffect(const TargetBuff& buff) {
        if (!buff.skill || buff.skill >= SKILL_COUNT)
            return LogPrintf(LOG_ERROR, "Ignoring an effect of the unknown skill %u.", buff.skill);
        if (buff.skill == EFFECT_PROGRESS_SKILL) {
            AddIcon(PROGRESS, PROGRESS, GmEffectProgressProc);
        } else {
            const u32 child = FIRST_SKILL + buff.skill;
            AddIcon(child, GetSkillGroup(buff.skill), GmEffectSkillProc, buff.skill);
            Send(child, EFFECT_ICON_ADD_BUFF, &buff);
        }
        const bool isAilment = ConstSkillGet(buff.skill).type == SKILL_TYPE_AILMENT;
        if (!isAilment)
            GmHelpGuideNoteSkill(buff.skill);
    }
    void AddUpkeep(const SourceBuff& buff) {
        if (buff.skill && buff.skill < SKILL_COUNT)
            AddIcon(buff.id, 0, GmEffectUpkeepProc, buff.id);
    }
    void AddIcon(u32 child, u32 group, FrameProc procedure, u32 id = 0) {
        if (Child(child))
            return;
        const EffectIconParams params = {m_agent, id};
        const HFrame icon = FrameCreate(frame, FrameTestStyle(frame, EFFECTS_SMALL_POP), child, procedure, &params);
        Activate({icon, group});
    }
    // Adds an icon at the end of its group, and enlarges it for a moment.
    void Activate(const Icon& icon) {
        m_icons.insert(std::ranges::upper_bound(m_icons, icon.group, {}, &Icon::group), icon);
        FrameSetPriority(icon.frame, ++m_priority);
        FrameSendMessage(icon.frame, EFFECT_ICON_POP);
        Rearrange();
    }

    u32 m_agent = 0;
    std::vector<Icon> m_icons;                      // in the order in which they are displayed
    f32 m_maxIconSize = 52;
    s32 m_priority = 0;
    Corner m_corner;
};

}  // namespace

intptr_t GmEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Monitor>(msg, a, b); }
