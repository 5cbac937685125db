/*
 * Lets a player donate a fixed amount of faction points to the alliance, for the faction that the
 * vendor offer names by number. Each refresh condenses the player's points, guild and alliance
 * into one status, which selects the text and decides whether the document and the button are
 * visible. The button becomes available once the player has signed the document, and a click on it
 * sends the request. The player's name arrives decoded some time after creation, so the page is
 * filled once without it and again when it comes.
 */
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrText.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiCtlSmall.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

constexpr u32 DONATION = 5000;                      // faction points

// Whether the player can donate and, if not, the first reason.
enum DonationStatus : u32 {
    // The values index Faction::statusTexts, so their order must match the order of the texts in
    // both rows of FACTIONS. STATUS_COUNT sizes that array and has to stay last.
    ENOUGH_POINTS, OTHER_FACTION_IS_LEADING, FEW_POINTS, OTHER_ALLIANCE, HALF_THE_POINTS, NO_GUILD, STATUS_COUNT,
};

// The row number is the faction's number in the vendor offer, in the client's guild data and in
// the request that is sent. Rows can't be reordered without breaking all three.
constexpr struct Faction {
    u32 counter;
    u32 requirementText;                            // explains the donation
    u32 statusTexts[STATUS_COUNT];
    u32 titleText, questionText;                    // of the document
} FACTIONS[] = {
    {COUNTER_FACTION_1, 1012, {1011, 1013, 1014, 1015, 1016, 1017}, 1021, 1020},
    {COUNTER_FACTION_2, 1018, {31190, 31191, 31192, 31193, 31194, 31195}, 1022, 1019},
};

// A document that the player signs by typing the character's name into an edit box. Passes the edit box's notifications
// on to its parent. Takes the title as an encoded string.
class CDeed : public CUiPage {
public:
    enum : u32 { TITLE, QUESTION, SIGNATURE };

    void OnCreate(FrameArg title) override {
        constexpr u32 hint = 1009, maxLength = 20;
        FrameSetFont(AddMarkup(TITLE, title.Ptr<char16_t>()), UI_FONT_HEADING);
        // Stays empty here because the question contains names. CDonation::Refresh fills it in
        // from outside, through the public id.
        AddMarkup(QUESTION, nullptr);
        Add(SIGNATURE, UiCtlEditReleaseFocusProc, CTL_EDIT_INPUT_METHODS | CTL_EDIT_SELECT_ON_FOCUS);
        Send(SIGNATURE, CTL_EDIT_SET_MAX_LENGTH, maxLength);
        Send(SIGNATURE, CTL_EDIT_SET_HINT, TextEncodeId(hint));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The parent gets the edit box's code under this document's own id, which is why CDonation
        // looks for edit codes coming from DEED.
        if (notify.childId == SIGNATURE && notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 id : {TITLE, QUESTION, SIGNATURE}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            // The gap goes below the control just placed: a full line after the title and the
            // question, half a line after the edit box.
            placer.AddGap(MARGINS_TOP, id == SIGNATURE ? FontHeight() / 2 : FontHeight());
        }
    }
};

// Donates faction points of the player to the alliance.
class CDonation : public CVnPage {
public:
    // Each of these events can change the result of GetStatus or a name in the texts, so all of
    // them lead to the same complete refresh.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDonation::RefreshForm>(UI_MSG_COUNTER_CHANGED, UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT,
                                        UI_MSG_GUILD_FACTION_CHANGED),
            CVnPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        m_faction = param.Ref<const VendorOffer>().values[0];
        AddButton(CANCEL, VENDOR_TEXT_EXIT);
        // CANCEL already exists at this point, so a page for an unknown faction can still be left.
        // It gets no other controls.
        const bool isFactionKnown = m_faction < std::size(FACTIONS);
        if (!isFactionKnown)
            return;
        AddDonationControls();
        m_request.Listen(frame, VENDOR_GUILD_FACTION, NOTICE, 0);
        // This first pass runs with an empty m_name, which keeps GIVE disabled until the name is
        // there.
        Refresh();
        // The strings contain the player's name, which has to be decoded. OnTextReady gets the result.
        if (const char16_t* name = CharCliGetPlayerName(MsCliGetPlayerNumber()))
            FrameTextSetKeyed(frame, name, 0);
    }

    void OnTextReady(const FrameTextMsg& decoded) override {
        // The normalized name is both shown in the texts and compared with the signature, so the
        // player has to type what the page displays.
        ChatNormalizeName(m_name, decoded.text, std::size(m_name));
        Refresh();
    }
    void OnAnswered() override { RefreshForm(); }
    // Events also reach a page for an unknown faction, where GetFaction would read past the end of
    // FACTIONS. A missing GIVE marks that case. OnTextReady can do without the test, as the name
    // is requested only after the controls have been created.
    void RefreshForm() {
        if (Child(GIVE))
            Refresh();
    }

    // Enter in the signature is turned into a click on GIVE instead of a direct call, so both ways
    // reach Donate through the button.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        else if (notify.Is(GIVE, CTL_BTN_NOTIFY_CLICK))
            Donate();
        else if (notify.Is(DEED, CTL_EDIT_NOTIFY_CHANGED))
            UpdateGiveButton();
        else if (notify.Is(DEED, CTL_EDIT_NOTIFY_ENTER))
            Send(GIVE, CTL_BTN_CLICK);
    }

private:
    enum : u32 { STATUS, REQUIREMENT, DEED, GIVE, CANCEL, NOTICE };

    // Valid only if OnCreate has found m_faction to be within the table.
    const Faction& GetFaction() const { return FACTIONS[m_faction]; }

    void AddDonationControls() {
        enum : u32 { TEXT_GIVE = 1010, REQUIREMENT_FONT = 3 };
        // This text mentions the amount twice.
        const char16_t* requirement =
            TextEncodeIdArgs(GetFaction().requirementText, {{TextNum1, DONATION}, {TextNum2, DONATION}});
        UiStyleText(AddText(REQUIREMENT, requirement, CTL_TEXT_RIGHT), REQUIREMENT_FONT);
        AddMarkup(STATUS, nullptr);
        const HFrame deed = Add(DEED, UiCtlInstance<CDeed>, 0, TextEncodeId(GetFaction().titleText));
        FrameAddProc(deed, UiWindowFrameProc, UI_FRAME_PANEL);
        AddButton(GIVE, TEXT_GIVE);
    }

    void Donate() {
        constexpr u32 unused = 0;
        // Sent has to come before the update, which asks m_request whether an answer is pending.
        m_request.Sent(CharCliSendRequest59(unused, m_faction, DONATION));      // donates the points
        UpdateGiveButton();
    }

    // The order of the tests decides which reason is shown. A player without a guild who has more
    // points for the other faction is told about the faction, not about the guild.
    DonationStatus GetStatus() const {
        const u32 leadingFaction = CharCliCompareCounters13();      // for which the player has more points
        if (leadingFaction != GUILD_NO_FACTION && leadingFaction != m_faction)
            return OTHER_FACTION_IS_LEADING;
        if (!GuCliGetOwnGuildIndex())
            return NO_GUILD;
        // Comes after the guild test, so that a player without a guild isn't told about a wrong
        // alliance.
        if (GuCliGetAllianceFaction().faction != m_faction)
            return OTHER_ALLIANCE;
        const u32 points = CharCliGetCounter(GetFaction().counter);
        if (points >= DONATION)
            return ENOUGH_POINTS;
        // With a donation of 5000, 2500 to 4999 points count as half and anything below 2500 as
        // few.
        return points >= DONATION / 2 ? HALF_THE_POINTS : FEW_POINTS;
    }

    // Returns the name of the guild that leads the alliance. A guild without an alliance leads itself.
    static const char16_t* GetLeadingGuildName() {
        const u32 leader = GuCliGetAllianceLeader();
        const char16_t* name = GuCliGetGuildName(leader ? leader : GuCliGetOwnGuildIndex());
        return name ? name : u"";
    }

    // Shows whether the player can donate. The document and the button are only visible if that is possible.
    void Refresh() const {
        const DonationStatus status = GetStatus();
        const TextArg alliancePoints = {TextNum1, GuCliGetAllianceFaction().amount};
        const TextArg playerPoints = {TextNum2, CharCliGetCounter(GetFaction().counter)};
        const TextArg player = {TextStr1, m_name};
        const TextArg leadingGuild = {TextStr2, GetLeadingGuildName()};
        const char16_t* statusText =
            TextEncodeIdArgs(GetFaction().statusTexts[status],
                             {alliancePoints, playerPoints, {TextNum3, DONATION}, player, leadingGuild});
        CtlTextMlSetText(Child(STATUS), statusText);
        // The question is updated even while the document is hidden, so it is current when the
        // document appears.
        CtlTextMlSetText(FrameGetChild(Child(DEED), CDeed::QUESTION),
                         TextEncodeIdArgs(GetFaction().questionText, {player, leadingGuild}));

        const bool canDonate = status == ENOUGH_POINTS;
        // The requirement is left out for the other statuses, because more points alone wouldn't
        // help there.
        const bool onlyNeedsPoints = status == HALF_THE_POINTS || status == FEW_POINTS;
        Show(REQUIREMENT, canDonate || onlyNeedsPoints);
        Show(DEED, canDonate);
        Show(GIVE, canDonate);
        // Has to follow the calls of Show, as it reads whether GIVE is shown.
        UpdateGiveButton();
    }

    // The player signs by typing the character's name exactly.
    void UpdateGiveButton() const {
        const bool isReady = IsShown(GIVE) && !m_request.IsPending();
        Enable(DEED, isReady);
        // Without the test for an empty m_name, an empty edit box would count as signed before the
        // name has been decoded.
        const bool isSigned = *m_name && CtlEditGetText(FrameGetChild(Child(DEED), CDeed::SIGNATURE)) == m_name;
        Enable(GIVE, isReady && isSigned);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 measuredWidth = 272;
        // Fixes the width while measuring, so the height results from texts wrapped at 272.
        if (placer.isMeasuring)
            placer.remaining.right = placer.remaining.left + measuredWidth;
        // A control that takes up no height gets no gap either, so it leaves no blank line behind.
        for (u32 id : {STATUS, REQUIREMENT, DEED})
            if (placer.Place(Child(id), UiPlacer::STACK_WIDE).height > 0)
                placer.AddGap(MARGINS_TOP, FontHeight());
        placer.PlaceButtons({Child(CANCEL), Child(GIVE)}, VENDOR_BUTTON_WIDTH);
    }

    u32 m_faction = 0;
    char16_t m_name[20] = {};
};

}  // namespace

intptr_t VnGuildAdjustFactionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDonation>(msg, a, b);
}
