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

constexpr u32 GIFT = 5000;

constexpr struct Side {
    u32 counter;
    u32 requirement, enough, leansAway, few, otherAlliance, halfWay, noGuild, title, question;      // texts
} SIDES[] = {
    {COUNTER_FACTION_1, 1012, 1011, 1013, 1014, 1015, 1016, 1017, 1021, 1020},
    {COUNTER_FACTION_2, 1018, 31190, 31191, 31192, 31193, 31194, 31195, 1022, 1019},
};

// What the player signs with his name. Its parent hears of the signature in its place. Create parameter: the title.
class CDeed : public CUiPage {
public:
    enum : u32 { TITLE, QUESTION, SIGNATURE };

    void OnCreate(FrameArg title) override {
        constexpr u32 hint = 1009, longestName = 20;
        FrameSetFont(AddMarkup(TITLE, title.Ptr<char16_t>()), UI_FONT_HEADING);
        AddMarkup(QUESTION, nullptr);
        Add(SIGNATURE, UiCtlEditReleaseFocusProc, CTL_EDIT_INPUT_METHODS | CTL_EDIT_SELECT_ON_FOCUS);
        Send(SIGNATURE, CTL_EDIT_SET_MAX_LENGTH, longestName);
        Send(SIGNATURE, CTL_EDIT_SET_HINT, TextEncodeId(hint));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == SIGNATURE && notify.code >= FRAME_NOTIFY_USER)
            FrameNotifyParent(frame, notify.code);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 id : {TITLE, QUESTION, SIGNATURE}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, id == SIGNATURE ? FontHeight() / 2 : FontHeight());
        }
    }
};

// The player gives points to his alliance.
class CGift : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_GIVE = 1010, REQUIREMENT_FONT = 3 };
        m_faction = param.Ref<const VendorOffer>().values[0];
        AddButton(CANCEL, VENDOR_TEXT_EXIT, SIZES);
        if (m_faction >= std::size(SIDES))
            return;
        const char16_t* requirement = TextEncodeIdArgs(Texts().requirement, {{TextNum1, GIFT}, {TextNum2, GIFT}});
        UiStyleText(AddText(REQUIREMENT, requirement, SIZES | CTL_TEXT_RIGHT), REQUIREMENT_FONT);
        AddMarkup(STATUS, nullptr);
        FrameAddProc(Add(DEED, UiCtlInstance<CDeed>, 0, TextEncodeId(Texts().title)), UiWindowFrameProc, UI_FRAME_2);
        AddButton(GIVE, TEXT_GIVE, SIZES);
        m_request.Listen(frame, VENDOR_GUILD_FACTION, NOTICE, 0);
        Refresh();
        if (const char16_t* name = CharCliGetPlayerName(MsCliGetPlayerNumber()))
            FrameTextSetKeyed(frame, name, 0);
    }

    void OnTextReady(const FrameTextMsg& decoded) override {
        ChatNormalizeName(m_name, decoded.text, std::size(m_name));
        Refresh();
    }
    void OnMessage(u32 event, FrameArg a, FrameArg) {
        if (event == UI_MSG_VENDOR_RESULT)
            m_request.OnResult(a.Ref<const VendorMsg>());
        if (event == UI_MSG_VENDOR_DONE)
            m_request.OnDone(a.Ref<const VendorMsg>());
        if (Child(GIVE))
            Refresh();
    }
    static constexpr UiMessage<CGift> MESSAGES[] = {
        UI_MSG_VENDOR_RESULT, UI_MSG_VENDOR_DONE, UI_MSG_COUNTER_CHANGED, UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT,
        {UI_MSG_GUILD_FACTION_CHANGED, &CGift::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK) {
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        } else if (notify.childId == GIVE && notify.code == CTL_BTN_NOTIFY_CLICK) {
            m_request.Sent(CharCliSendRequest59(0, m_faction, GIFT));
            UpdateGive();
        } else if (notify.childId == DEED && notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            UpdateGive();
        } else if (notify.childId == DEED && notify.code == CTL_EDIT_NOTIFY_ENTER) {
            Send(GIVE, CTL_BTN_CLICK);
        }
    }

private:
    enum : u32 { STATUS, REQUIREMENT, DEED, GIVE, CANCEL, NOTICE };

    const Side& Texts() const { return SIDES[m_faction]; }

    u32 Standing() const {
        const u32 leaning = CharCliCompareCounters13(), points = CharCliGetCounter(Texts().counter);
        if (leaning != GUILD_NO_FACTION && leaning != m_faction)
            return Texts().leansAway;
        if (!GuCliGetOwnGuildIndex())
            return Texts().noGuild;
        if (GuCliGetAllianceFaction().faction != m_faction)
            return Texts().otherAlliance;
        return points >= GIFT ? Texts().enough : points >= GIFT / 2 ? Texts().halfWay : Texts().few;
    }

    void Refresh() const {
        const u32 standing = Standing(), leader = GuCliGetAllianceLeader();
        const char16_t* guild = GuCliGetGuildName(leader ? leader : GuCliGetOwnGuildIndex());     // it may stand alone
        const TextArg player = {TextStr1, m_name}, alliance = {TextStr2, guild ? guild : u""};
        CtlTextMlSetText(Child(STATUS), TextEncodeIdArgs(standing, {{TextNum1, GuCliGetAllianceFaction().amount},
                                                                    {TextNum2, CharCliGetCounter(Texts().counter)},
                                                                    {TextNum3, GIFT}, player, alliance}));
        CtlTextMlSetText(FrameGetChild(Child(DEED), CDeed::QUESTION),
                         TextEncodeIdArgs(Texts().question, {player, alliance}));
        Show(REQUIREMENT, standing == Texts().enough || standing == Texts().halfWay || standing == Texts().few);
        for (u32 id : {DEED, GIVE})
            Show(id, standing == Texts().enough);
        UpdateGive();
    }

    void UpdateGive() const {
        const bool isOpen = IsShown(GIVE) && !m_request.IsPending();
        Enable(DEED, isOpen);
        Enable(GIVE, isOpen && *m_name && CtlEditGetText(FrameGetChild(Child(DEED), CDeed::SIGNATURE)) == m_name);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 measuredWidth = 272;
        if (placer.isMeasuring)
            placer.remaining.right = placer.remaining.left + measuredWidth;
        for (u32 id : {STATUS, REQUIREMENT, DEED})
            if (placer.Place(Child(id), UiPlacer::STACK_WIDE).height > 0)
                placer.AddGap(MARGINS_TOP, FontHeight());
        placer.PlaceButtons({Child(CANCEL), Child(GIVE)}, VENDOR_BUTTON_WIDTH);
    }

    u32 m_faction = 0;
    char16_t m_name[20] = {};
    VnRequest m_request;
};

}  // namespace

intptr_t VnGuildAdjustFactionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CGift>(msg, a, b);
}
