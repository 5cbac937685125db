/*
 * Builds three windows through which the player's character gets a skill: by using a tome, by
 * capturing one from a list of agents, or by putting an offered skill into a slot of the bar. The
 * first two share a base class with a list and two buttons: a selection in the list decides
 * whether the accept button is enabled, and a click passes the chosen skill, or 0 for a refusal,
 * to the derived class, which sends the request. The third keeps a chosen slot instead of a chosen
 * skill. The windows change no skills themselves. They send requests and then update or close when
 * game messages report a change.
 */
#include "Ui/Game/Skill/GmSkLearn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliRequest.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Skill/GmCtlSkCard.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// Any flag on an entry keeps the accept button disabled, so a known skill stays visible in the
// list but can't be chosen.
constexpr u32 KNOWN = SK_ENTRY_DIM | SK_ENTRY_KNOWN;

// Returns true if the account has the campaign that the skill is from.
bool HasSkillCampaign(u32 skill) { return MsCliGetChapterMask() >> ConstSkillGet(skill).chapter & 1; }

// A list of skills above two buttons. Derived classes handle the player's choice.
class Chooser : public CUiPage {
public:
    // The test `childId <= CANCEL` covers both buttons because ACCEPT is 0 and CANCEL is 1, so
    // these two must stay first in the enum. The skill is read from the list before the frame is
    // destroyed, as the list is its child.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(LIST, SK_LIST_NOTIFY_SELECTED)) {
            UpdateAcceptButton(notify.a.Ref<SkListEntryRecord>());
        } else if (notify.childId <= CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnSkillChosen(notify.childId == ACCEPT ? SkListGetSelected(Child(LIST)).skill : 0);
            FrameDestroy(frame);
        }
    }

protected:
    // Derived classes number their own children from FIRST_DERIVED, which is 3, so that their ids
    // can't collide with those used here.
    enum : u32 { ACCEPT, CANCEL, LIST, FIRST_DERIVED };

    // Called with 0 when the player cancels. The window is destroyed right after a button click,
    // so an override has to send its request at once.
    virtual void OnSkillChosen(u32 skillOrNone) = 0;
    virtual void UpdateAcceptButton(const SkListEntryRecord& selected) {
        Enable(ACCEPT, selected.skill && !selected.flags);
    }

    // Must run before anything that uses the list, such as AddSkill or a derived class's Fill. The
    // accept button starts disabled and waits for the list to report a selection.
    void CreateContent(u32 acceptText, u32 cancelText, SkListKind kind, const char16_t* title) {
        AddButton(ACCEPT, acceptText, FRAME_STYLE_DISABLED);
        AddButton(CANCEL, cancelText);
        FrameCreate(frame, 0, LIST, GmCtlSkListProc);
        Send(LIST, SK_LIST_SET_AGENT, CharCliGetOwnAgentId());
        Send(LIST, SK_LIST_SET_KIND, kind);
        Send(LIST, SK_LIST_SET_TITLE, title);
    }
    // The flag depends on what the character has, not on the account's unlocked skills.
    void AddSkill(u32 skill) { SkListAdd(Child(LIST), {skill, CharCliIsSkillUnlocked(skill) ? KNOWN : 0}); }
    HFrame AddMarkup(u32 id, u32 text) {
        return FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, CtlTextMlProc, TextEncodeId(text));
    }
    // Call this last in Arrange: the list takes the full width and height that is left after the
    // buttons and everything placed earlier.
    void PlaceListAndButtons(UiPlacer& placer, f32 buttonWidth) {
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, buttonWidth);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, FontHeight() / 2);
        placer.Place(Child(LIST), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

// Teaches a skill from a tome in the inventory. The window depends on the item and on the
// character's professions, so it closes as soon as either no longer fits.
class Tome : public Chooser {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Tome::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSION_RECORD), On<&Tome::OnItemLost>(UI_MSG_ITEM_LOST),
            On<&Tome::Fill>(UI_MSG_SKILL_LEARNT, UI_MSG_SKILL_LOST, UI_MSG_SKILLS_REPLACED, UI_MSG_SKILL_UNLOCKED,
                            UI_MSG_SKILLS_CHANGED),
        };
    }

    void OnCreate(FrameArg tome) override {
        constexpr u32 textLearn = 58763, textHelp = 58764, textEliteSkills = 58898, textSkills = 58899;
        // Copied because the handlers for later messages still need the item, the profession and
        // the elite setting.
        m_tome = tome.Ref<SkTomeParams>();
        CreateContent(textLearn, UI_TEXT_CANCEL, SK_LIST_TOME,
                      TextEncodeIdArgs(m_tome.isElite ? textEliteSkills : textSkills,
                                       {{TextEncoded1, GmSkProfessionText(m_tome.profession)}}));
        AddMarkup(HELP, textHelp);
        Fill();
    }
    // Closes only if neither profession matches. For a tome of profession 3, a change to 3/5 or
    // 5/3 keeps the window open, and a change to 5/6 closes it.
    void OnProfessionsChanged(const ProfessionMsg& professions) {
        if (professions.agent == CharCliGetOwnAgentId() && professions.primary != m_tome.profession &&
            professions.secondary != m_tome.profession)
            FrameDestroy(frame);
    }
    void OnItemLost(const ItemMsg& lost) {
        if (lost.item == m_tome.item)
            FrameDestroy(frame);
    }

private:
    enum : u32 { HELP = FIRST_DERIVED };

    // Returns true if this type of tome can teach the skill.
    bool IsForTome(u32 skill) const {
        const SkillRecord& record = ConstSkillGet(skill);
        // The conversion to bool matters: the masked flag can be any power of two, and comparing
        // it directly with `isElite` would then fail even for an elite skill.
        const bool isElite = record.flags & SKILL_ELITE;
        return record.profession == m_tome.profession && isElite == m_tome.isElite;
    }
    // Rebuilds the whole list, at creation and after each message about changed skills. The
    // selection is read before the list is cleared and restored afterwards, so that the player
    // doesn't lose it when an update arrives.
    void Fill() {
        const u32 selected = SkListGetSelected(Child(LIST)).skill;
        Send(LIST, SK_LIST_CLEAR);
        // Starts at 1 because 0 stands for no skill.
        for (u32 skill = 1; skill < SKILL_COUNT; ++skill) {
            if (AcctCliGetUnlockedSkills().Get(skill) && IsForTome(skill) && HasSkillCampaign(skill))
                AddSkill(skill);
        }
        Send(LIST, SK_LIST_SELECT, selected);
    }
    // A refusal sends nothing, as the tome is simply not used.
    void OnSkillChosen(u32 skill) override {
        if (skill)
            ItCliUseSkillTome(m_tome.item, skill);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(HELP), UiPlacer::STACK_WIDE);
        PlaceListAndButtons(placer, 100);
    }

    SkTomeParams m_tome = {};
};

// Offers the skills of one capture. Unlike a tome, a refusal is also sent, both from the cancel
// button and when the window is asked to close.
class Capture : public Chooser {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Capture::OnSkillLearnt>(UI_MSG_SKILL_LEARNT), On<&Capture::OnCaptureEnd>(UI_MSG_SKILL_CAPTURE_END),
        };
    }

    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_FROM = 861, TEXT_CAPTURE = 863, TEXT_DECLINE = 864 };
        const auto& offer = param.Ref<SkillCaptureMsg>();
        CreateContent(TEXT_CAPTURE, TEXT_DECLINE, SK_LIST_CAPTURE, GetListTitle());
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, AGENTS, CtlFrameListProc);
        // The agent's id also serves as the id of its row in the list of names.
        for (u32 agent : offer.agents)
            CtlFrameListAddItem(Child(AGENTS), CTL_TEXT_SINGLE_LINE, agent, CtlTextMlProc, CharCliGetAgentName(agent));
        FrameSetFont(AddMarkup(CAPTION, TEXT_FROM), UI_FONT_HEADING);
        AddMarkup(STATUS, GetStatusText(offer));
        for (u32 skill : offer.skills)
            AddSkill(skill);
    }
    void OnQueryClose(u32&) override { OnSkillChosen(0); }
    // Marks the entry as known instead of removing it. The window stays open until the message for
    // the end of the capture arrives.
    void OnSkillLearnt(const SkillCopyMsg& learnt) { SkListSetFlags(Child(LIST), learnt.skill, KNOWN); }
    void OnCaptureEnd() { FrameDestroy(frame); }

private:
    enum : u32 { AGENTS = FIRST_DERIVED, CAPTION, STATUS };

    // The title names the player's professions, whose skills can be captured.
    static const char16_t* GetListTitle() {
        enum : u32 { TEXT_OF_BOTH = 868, TEXT_OF_ONE = 869 };
        const CharDefinition& player = CharCliGetPlayerDefinition(MsCliGetPlayerNumber());
        const char16_t* primary = GmSkProfessionText(player.profession);
        const char16_t* secondary = GmSkProfessionText(player.secondary);
        // The secondary profession can be 0, which selects the string for a single profession.
        // Both arguments are passed in either case.
        return TextEncodeIdArgs(player.secondary ? TEXT_OF_BOTH : TEXT_OF_ONE,
                                {{TextEncoded1, primary}, {TextEncoded2, secondary}});
    }
    static u32 GetStatusText(const SkillCaptureMsg& offer) {
        enum : u32 { TEXT_CHOOSE = 865, TEXT_ALL_KNOWN = 866, TEXT_NONE = 867 };
        // This test has to come first: `all_of` is true for an empty range, so an offer without
        // skills would otherwise be reported as one whose skills are all known.
        if (offer.skills.empty())
            return TEXT_NONE;
        return std::ranges::all_of(offer.skills, CharCliIsSkillUnlocked) ? TEXT_ALL_KNOWN : TEXT_CHOOSE;
    }

    void OnSkillChosen(u32 skill) override {
        if (skill)
            CharCliSendRequest96(skill);
        else
            CharCliSendRequest95();
    }
    // Also disables the button for a skill from a campaign that the account doesn't have.
    void UpdateAcceptButton(const SkListEntryRecord& selected) override {
        constexpr u32 textNeedsCampaign = 71304;
        // The base class decides first, and its result is read back from the button below. A known
        // skill or an empty selection is therefore already disabled and gets no tooltip about
        // campaigns.
        Chooser::UpdateAcceptButton(selected);
        const HFrame button = Child(ACCEPT);
        // Removes the text that an earlier selection may have left, before the early return.
        FrameClearTooltip(button);
        const bool needsCampaign = FrameIsEnabled(button) && !HasSkillCampaign(selected.skill);
        if (!needsCampaign)
            return;
        FrameEnable(button, false);
        const SkillRecord& record = ConstSkillGet(selected.skill);
        const char16_t* campaign = TextEncodeId(ConstChapterGetText3(record.chapter));
        UiTipSetText(button, TextEncodeIdArgs(textNeedsCampaign,
                                              {{TextEncoded1, TextEncodeId(record.name)}, {TextEncoded2, campaign}}));
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 indent = 20;
        placer.Place(Child(STATUS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CAPTION), UiPlacer::STACK_WIDE);
        // Works on a copy so that the indent applies to the names alone. The original placer then
        // gives up just the height that the names took, and the list below keeps its full width.
        UiPlacer indented = placer;
        indented.AddGap(MARGINS_LEFT, indent);
        placer.AddGap(MARGINS_TOP, indented.Place(Child(AGENTS), UiPlacer::STACK_WIDE).height);
        PlaceListAndButtons(placer, 120);
    }
};

// A skill image that is enlarged while the pointer is over it.
intptr_t HoverIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Names the skill image as the base procedure, so that the messages not handled here behave as
    // they do for a plain image.
    if (UiCtlAnswerBase(msg, a, GmCtlSkImageProc))
        return 0;
    if (msg.message == FRAME_MSG_MOUSE_OVER) {
        // `a` tells whether the pointer has entered or left. The priority is raised meanwhile so
        // that the enlarged image isn't covered by its neighbours, and the frame is invalidated so
        // that its content is built again at the new size.
        FrameSetPriority(msg.frame, bool(a));
        FrameInvalidate(msg.frame);
    } else if (msg.message == FRAME_MSG_CONTENT_BUILT && FrameIsMouseOver(msg.frame)) {
        // The image fills `client`, which now extends beyond the frame on all sides.
        constexpr f32 start = -0.1f, end = 1.1f;
        // Changes a copy and passes that on. For a frame of 50 by 50, `client` runs from -5 to 55
        // on both axes, so the image is 60 wide, or 1.2 times its normal size.
        FrameContentMsg grown = a.Ref<FrameContentMsg>();
        grown.client = {start * grown.width, start * grown.height, end * grown.width, end * grown.height};
        return FrameDefaultProc(msg, &grown, b);
    }
    return FrameDefaultProc(msg, a, b);
}

// Lets the player choose which slot of the bar an offered skill replaces. A click on an icon only
// marks the slot; the request is sent by the equip button.
class Place : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&Place::ShowBar>(UI_MSG_SKILLBAR_CHANGED)}; }

    void OnCreate(FrameArg param) override {
        constexpr u32 textTitle = 870, textLater = 873;
        const auto& offer = param.Ref<NpcSkillMsg>();
        const Texts& texts = offer.isUnlocked ? UNLOCKED_TEXTS : TEMPORARY_TEXTS;
        FrameSetFont(AddText(TITLE, TextEncodeId(textTitle), 0, u"TxtTitle"), UI_FONT_HEADING);
        AddText(GAINED, TextEncodeId(texts.gained), 0, u"TxtLearned");
        const u32 skill = offer.skill < SKILL_COUNT ? offer.skill : 0;      // an unknown skill is an empty slot
        AddCard(skill);
        AddText(NO_ROOM, TextEncodeId(texts.noFreeSlot), 0, u"TxtNoRoom");
        UiIgnoreMouse(FrameCreate(frame, 0, BORDER, UiWindowFrameProc, {}, u"IconBorder"));
        AddBarIcons();
        // Stays hidden until a slot is chosen, then shows the offered skill next to that slot's
        // icon.
        FrameCreate(frame, FRAME_STYLE_HIDDEN, NEW_ICON, GmCtlSkImageProc);
        Send(NEW_ICON, SK_IMAGE_SET_SKILL, skill);
        if (offer.isUnlocked)
            AddText(LATER, TextEncodeId(textLater), 0, u"TxtLater");
        // Disabled until SelectSlot has run, so a click can't send NO_SLOT as if it were a chosen
        // slot.
        FrameEnable(AddButton(EQUIP, texts.equip, CTL_BTN_DEFAULT, u"BtnEquip"), false);
        AddButton(CANCEL, texts.cancel, 0, u"BtnCancel");
        FrameApplyForm(frame, offer.isUnlocked ? u"GmSkillPlace" : u"GmSkillPlace-NotOwned");
        // Needs the icons from AddBarIcons. It also runs again whenever the bar changes.
        ShowBar();
    }
    // Closing the window counts as a refusal, which is sent as NO_SLOT. The cancel button
    // therefore calls FrameClose and sends no request of its own.
    void OnQueryClose(u32&) override { CharCliSendRequest66(NO_SLOT); }
    void OnChildNotify(const FrameNotify& notify) override {
        // The icons have the highest ids, so one comparison finds them. FIRST_ICON is 9, so child
        // 12 is slot 3.
        if (notify.childId >= FIRST_ICON && notify.code == FRAME_NOTIFY_MOUSE_DOWN) {
            SelectSlot(notify.childId - FIRST_ICON);
        } else if (notify.Is(EQUIP, CTL_BTN_NOTIFY_CLICK)) {
            CharCliSendRequest66(m_slot);
            FrameDestroy(frame);
        } else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameClose(frame);
        }
    }

private:
    // FIRST_ICON must stay last: the ids from it up to FIRST_ICON + 7 belong to the slots.
    enum : u32 { TITLE, GAINED, CARD, NO_ROOM, LATER, EQUIP, CANCEL, BORDER, NEW_ICON, FIRST_ICON };
    static constexpr u32 NO_SLOT = ~0u;

    // The dialog has different strings for skills that are unlocked and for those that are only available for a while.
    struct Texts { u32 gained, noFreeSlot, equip, cancel; };
    static constexpr Texts UNLOCKED_TEXTS = {.gained = 871, .noFreeSlot = 872, .equip = 874, .cancel = 875};
    static constexpr Texts TEMPORARY_TEXTS = {
        .gained = 56176, .noFreeSlot = 56177, .equip = 56175, .cancel = UI_TEXT_CANCEL,
    };

    void AddCard(u32 skill) const {
        const HFrame card = FrameCreate(frame, 0, CARD, GmCtlSkCardProc, {}, u"SkillInfo");
        FrameAddProc(card, UiWindowFrameProc, UI_FRAME_DETAILS);
        Send(CARD, SK_CARD_SET_AGENT, CharCliGetOwnAgentId());
        Send(CARD, SK_CARD_SET_SKILL, skill);
    }
    void AddBarIcons() {
        constexpr const char16_t* names[SKILLBAR_SLOTS] = {u"SkillIcon1", u"SkillIcon2", u"SkillIcon3", u"SkillIcon4",
                                                           u"SkillIcon5", u"SkillIcon6", u"SkillIcon7", u"SkillIcon8"};
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            const HFrame icon = FrameCreate(frame, 0, FIRST_ICON + slot, HoverIconProc, {}, names[slot]);
            FrameSetTooltipPlacement(icon, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                                     {-4, -4});
        }
    }

    // Leaves `m_slot` alone, so the player's choice is kept if the bar changes while the window is
    // open.
    void ShowBar() {
        const u32 player = CharCliGetOwnAgentId();
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
            const u32 skill = CharCliGetSkillbarSlot(player, slot).skill;
            Send(FIRST_ICON + slot, SK_IMAGE_SET_SKILL, skill);
            GmTipSkillSetFor(Child(FIRST_ICON + slot), skill, player);
        }
    }
    void SelectSlot(u32 selectedSlot) {
        m_slot = selectedSlot;
        // Goes through all slots, not just the new one, to clear the mark on a slot that was
        // chosen before.
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
            Send(FIRST_ICON + slot, SK_IMAGE_SET_REPLACED, slot == selectedSlot);
        const FrameGeometry icon = FrameGetGeometry(Child(FIRST_ICON + selectedSlot));
        // Keeps the icon's x and size and leaves a gap of 2. For an icon at y 100 with height 50,
        // the new image is at y 152.
        FrameSetRect(Child(NEW_ICON), {icon.position.x, icon.position.y + icon.size.height + 2}, icon.size);
        FrameShow(Child(NEW_ICON), true);
        Enable(EQUIP, true);
    }

    // From 0 to SKILLBAR_SLOTS - 1 once an icon has been clicked.
    u32 m_slot = NO_SLOT;
};

}  // namespace

intptr_t GmSkTomeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Tome>(msg, a, b); }
intptr_t GmSkPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Place>(msg, a, b); }
intptr_t GmSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Capture>(msg, a, b); }
