/*
 * Shows one skill through child frames for its icon, name, description, tag and stats. The setters
 * store the skill, flags or agent in m_entry and m_agent, and Refresh then rewrites the children
 * from that state, so it can run again whenever an attribute, a title or a preference changes the
 * text. The stat frames are rebuilt only when the skill changes. A left press goes to
 * SkListDragIfAllowed, which asks the parent before it starts a drag.
 */
#include "Ui/Game/Skill/GmCtlSkCard.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmCtlSkStat.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

class Card : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Card::SetAgent>(SK_CARD_SET_AGENT), On<&Card::SetFlags>(SK_CARD_SET_FLAGS),
            On<&Card::SetSkill>(SK_CARD_SET_SKILL), On<&Card::OnDragEnd>(FRAME_MSG_DRAG_END),
            On<&Card::OnAttributeChanged>(UI_MSG_ATTRIBUTE_CHANGED), On<&Card::Refresh>(UI_MSG_TITLE_CHANGED),
            On<&Card::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void SetAgent(u32 agent) {
        m_agent = agent;
        Refresh();
    }
    void SetFlags(u32 flags) {
        m_entry.flags = flags;
        Refresh();
    }
    // SkImageBeginDrag attached an image to the cursor, which has to go when the drag is over.
    void OnDragEnd() { FrameDetachFromCursor(); }
    void OnAttributeChanged(const AttributeMsg& attribute) {
        if (attribute.agent == m_agent)
            Refresh();
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagConciseSkillText)
            Refresh();
    }
    void OnCreate(FrameArg) override {
        const CtlContent description = {0, CtlTextMlProc};
        UiIgnoreMouse(FrameCreate(frame, 0, ICON, GmCtlSkImageProc, {}, u"ImgIcon"));
        FrameCreate(frame, CTL_VIEW_VERTICAL, DESCRIPTION, UiViewProc, &description, u"TxtDesc");
        FrameSetFont(AddText(NAME, nullptr, CTL_TEXT_SINGLE_LINE, u"TxtName"), UI_FONT_HEADING);
        FrameSetFont(AddText(TAG, nullptr, CTL_TEXT_SINGLE_LINE | CTL_TEXT_RIGHT, u"TxtTag"), UI_FONT_FAINT);
        Refresh();
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && m_entry.skill)
            SkListDragIfAllowed(frame, frame, m_entry, m_agent);
    }

private:
    // With four stat columns, the stats have the ids 1 to 4, DESCRIPTION is 5, TAG is 6 and NAME
    // is 7.
    enum : u32 { ICON, FIRST_STAT, DESCRIPTION = FIRST_STAT + SK_STAT_COLUMNS, TAG, NAME };

    // Shows another skill, with up to four costs and times.
    void SetSkill(u32 skill) {
        constexpr const char16_t* statNames[SK_STAT_COLUMNS] = {u"SkillStat1", u"SkillStat2", u"SkillStat3",
                                                                u"SkillStat4"};
        // Setting the same skill again keeps the stat frames and the scroll position.
        if (m_entry.skill == skill)
            return;
        m_entry.skill = skill;
        for (u32 column = 0; column < SK_STAT_COLUMNS; ++column) {
            // The card passes a stat its value only on creation, and the new skill may have none
            // in this column, so the old frame is closed first.
            Close(FIRST_STAT + column);
            const SkStat stat = {skill, SkStatGetKindInColumn(skill, column)};
            if (stat.kind != SK_STAT_NONE)
                FrameCreate(frame, 0, FIRST_STAT + column, GmCtlSkStatProc, &stat, statNames[column]);
        }
        Refresh();
        // A new description starts at the top. Refresh makes no such call itself, because it also
        // runs while the same skill stays on show.
        CtlViewSetVertScrollPos(Child(DESCRIPTION), 0);
    }
    void Refresh() {
        constexpr u32 textNothing = 1;
        const u32 skill = m_entry.skill;
        SkEntryShowImage(Child(ICON), m_entry);
        if (skill) {
            CtlTextMlSetText(Child(DESCRIPTION), GmSkGetDescriptionFor(skill, m_agent));
            CtlTextSetText(Child(NAME), TextEncodeId(ConstSkillGet(skill).name));
        } else {
            // Without a skill, this replaces the texts that the previous one left behind.
            CtlTextMlSetText(Child(DESCRIPTION), TextEncodeId(textNothing));
            CtlTextSetText(Child(NAME), TextEncodeId(textNothing));
        }
        const u32 tagText = SkEntryGetTagText(m_entry.flags);
        const bool hasTag = tagText != TextIdNone;
        CtlTextSetText(Child(TAG), hasTag ? TextEncodeId(tagText) : nullptr);
        FrameShow(Child(TAG), hasTag);
        FrameApplyForm(frame, hasTag ? u"GmCtlSkList-Description-Tag" : u"GmCtlSkList-Description-NoTag");
    }

    SkListEntryRecord m_entry;
    u32 m_agent = 0;
};

}  // namespace

intptr_t GmCtlSkCardProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Card>(msg, a, b); }

u32 SkEntryGetTagText(u32 flags) {
    constexpr u32 textKnown = 903, textUnlocked = 904;
    // Known wins over unlocked: flags with both bits give 903. With neither, the result is
    // TextIdNone, for which Refresh hides the tag.
    if (flags & SK_ENTRY_KNOWN)
        return textKnown;
    return flags & SK_ENTRY_UNLOCKED ? textUnlocked : TextIdNone;
}

void SkEntryShowImage(HFrame image, const SkListEntryRecord& entry) {
    FrameSendMessage(image, SK_IMAGE_SET_SKILL, entry.skill);
    FrameSendMessage(image, SK_IMAGE_SET_DIM, entry.flags & SK_ENTRY_DIM);
    FrameSendMessage(image, SK_IMAGE_SET_UNAVAILABLE, !GmSkIsSkillAvailable(entry.skill));
}

void SkListDragIfAllowed(HFrame listOrCard, HFrame source, const SkListEntryRecord& entry, u32 agent) {
    // Stays 0 if the parent doesn't answer, and then there is no drag.
    u32 isAllowed = 0;
    FrameNotifyParent(listOrCard, SK_LIST_NOTIFY_MAY_DRAG, {}, &isAllowed);
    // The parent may destroy the source while it handles a notification.
    if (!isAllowed || !FrameIsValid(source))
        return;
    FrameSize size = {56, 56};                      // the parent can change it
    FrameNotifyParent(listOrCard, SK_LIST_NOTIFY_DRAG_SIZE, {}, &size);
    // The second notification can destroy the source too, so this checks again. SkImageBeginDrag
    // sets only the skill of the new image, and SkEntryShowImage adds its dimmed and unavailable
    // states.
    if (FrameIsValid(source))
        SkEntryShowImage(SkImageBeginDrag(source, {entry.skill, agent, SKILL_FROM_LIST}, size), entry);
}
