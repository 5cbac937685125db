/*
 * Registers a new guild under a name and a tag that the player enters, for the price in the vendor
 * offer. A player who already has a guild sees only a text instead of the form. CRegistrar
 * recognizes the current layout by whether the FIELDS child exists, and rebuilds its children when
 * a player leaves a guild. Edits, answers and changes of the player's gold all lead to
 * UpdateAcceptButton, which alone decides whether the order can be sent.
 */
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// Both classes use these ids. NAME and TAG must stay the two lowest, because CNameFields takes
// every id up to TAG for an input field.
enum Field : u32 { NAME, TAG, NAME_LABEL, TAG_LABEL };

// The fields for the guild's name and tag. Passes UI_NAME_NOTIFY_CHANGED on to its parent.
class CNameFields : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetFocus(Add(NAME, UiNameCreatorProc, 0, u32(GM_NAME_GUILD)));
        Add(TAG, UiNameCreatorProc, 0, u32(GM_NAME_GUILD_TAG));
        UiStyleText(AddLine(NAME_LABEL, TextEncodeId(1025)), UI_FONT_LABEL, UI_COLOR_LABEL);
        UiStyleText(AddLine(TAG_LABEL, TextEncodeId(1026)), UI_FONT_LABEL, UI_COLOR_LABEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= TAG && notify.code == UI_NAME_NOTIFY_CHANGED)
            FrameNotifyParent(frame, UI_NAME_NOTIFY_CHANGED);
    }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 id : {NAME_LABEL, NAME, TAG_LABEL, TAG}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            // The larger gap of two lines separates the name from the tag's label. Elsewhere half
            // a line keeps a label close to its field.
            placer.AddGap(MARGINS_TOP, id == NAME ? 2 * FontHeight() : FontHeight() / 2);
        }
    }
};

class CRegistrar : public CVnPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRegistrar::OnGuildJoined>(UI_MSG_GUILD_JOINED), On<&CRegistrar::OnGuildLeft>(UI_MSG_GUILD_LEFT),
            On<&CRegistrar::UpdateAcceptButton>(UI_MSG_GOLD_CHANGED), CVnPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        // Has to be set before Build, which shows the price and compares it with the player's
        // gold.
        m_price = param.Ref<const VendorOffer>().price;
        m_request.Listen(frame, VENDOR_GUILD_REGISTER, NOTICE, 0);
        Build();
    }
    // Does nothing, so the page leaves the size in the message as it is.
    void OnMeasure(const FrameMeasureMsg&) override {}

    void OnResult(const VendorMsg& answer) override {
        // The answer is handled together with the entered name, which can only be read while the
        // form exists.
        if (IsFormShown())
            m_request.OnResult(answer, GetFieldText(NAME).c_str());
        UpdateAcceptButton();
    }
    void OnOrderDone() override { FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT); }
    void OnAnswered() override { UpdateAcceptButton(); }
    // The page shows the form to players without a guild, and only text to others. The player may join or leave a guild
    // while the page is open.
    void OnGuildJoined() {
        if (IsFormShown())
            FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
        else
            UpdateAcceptButton();
    }
    void OnGuildLeft() {
        // A form that is already shown isn't rebuilt, so it keeps what the player has typed.
        if (!IsFormShown())
            Build();
        UpdateAcceptButton();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK))
            return void(FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT));
        if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
            m_request.Sent(CharCliSendGuildRegister(m_price, GetFieldText(NAME).c_str(), GetFieldText(TAG).c_str()));
            UpdateAcceptButton();
        } else if (notify.Is(FIELDS, UI_NAME_NOTIFY_CHANGED)) {
            UpdateAcceptButton();
        }
    }

private:
    enum : u32 { ACCEPT, CANCEL, FIELDS, HAS_GUILD, PRICE, NOTICE };

    // The fields are not direct children: FIELDS is the scroll view, its content is the
    // CNameFields page, and that page owns them. Call this only while the form is shown.
    HFrame GetField(Field field) const { return FrameGetChild(CtlViewGetContent(Child(FIELDS)), field); }
    std::u16string GetFieldText(Field field) const { return UiNameCreatorGetText(GetField(field)); }

    bool IsFormShown() const { return Child(FIELDS); }
    void Build() {
        enum : u32 { TEXT_ACCEPT = 35, TEXT_HAS_GUILD = 1032 };
        // The old controls have to go first, because CANCEL and, after a change of layout, others
        // are created under ids used before.
        FrameDestroyChildren(frame);
        if (GuCliGetOwnGuildIndex()) {
            const char16_t* name = GuCliGetGuildName(0);
            AddText(HAS_GUILD, TextEncodeIdArgs(TEXT_HAS_GUILD, {{TextStr1, name ? name : u""}}));
        } else {
            const CtlContent fields = {0, UiCtlInstance<CNameFields>};
            Add(FIELDS, UiViewProc, CTL_VIEW_VERTICAL, &fields);
            FrameSendMessage(Add(PRICE, GmGoldProc, GOLD_PRICE), GOLD_SET, m_price);
            AddButton(ACCEPT, TEXT_ACCEPT);
        }
        AddButton(CANCEL, VENDOR_TEXT_EXIT);
        UpdateAcceptButton();
    }

    void UpdateAcceptButton() const {
        // The test for FIELDS must stay first. It ends the evaluation on a page without the form,
        // before GetField would look inside a view that isn't there. Gold equal to the price is
        // enough.
        Enable(ACCEPT, Child(FIELDS) && !m_request.IsPending() && ItCliGetGoldCharacter() >= m_price &&
                           FrameSendMessage(GetField(NAME), UI_NAME_IS_VALID) &&
                           FrameSendMessage(GetField(TAG), UI_NAME_IS_VALID));
    }

    void Arrange(UiPlacer& placer) override {
        // Serves both layouts. Buttons and price take their space from the bottom, and the fields
        // fill what remains, so they have to be placed last.
        placer.Place(Child(HAS_GUILD), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, VENDOR_BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, 4);
        placer.Place(Child(PRICE), MARGINS_BOTTOM | MARGINS_RIGHT | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(FIELDS), FILL);
    }

    u32 m_price = 0;
};

}  // namespace

intptr_t VnGuildRegisterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CRegistrar>(msg, a, b);
}
